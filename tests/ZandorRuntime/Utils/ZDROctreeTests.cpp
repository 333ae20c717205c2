/*
 * Fills octrees with boxed points and walks them down to the leaves, checking that no point is
 * lost or doubled and that splitting comes to an end.
 */
#include "ZandorRuntime/Utils/ZDROctree.h"

#include "Host/Base/HBBox.h"

#include <gtest/gtest.h>

#include <random>

// Returns zero for a point inside the box, borders included, and one for a point outside.
static int compare(HBObject* element, const ZDRVector3& min, const ZDRVector3& max)
{
    const ZDRVector3& p = *HBBoxGet<ZDRVector3>(element);
    return !(p.x >= min.x && p.x <= max.x && p.y >= min.y && p.y <= max.y && p.z >= min.z
        && p.z <= max.z);
}

static int64_t countLeaves(const ZDROctree* octree)
{
    int64_t count = 0;
    bool isLeaf = true;
    for (const auto& child : octree->children) {
        if (child) {
            count += countLeaves(child);
            isLeaf = false;
        }
    }
    // What an inner box holds is not counted, so the total is right only if each element has moved
    // down into exactly one leaf.
    if (!isLeaf)
        return count;
    EXPECT_LT(octree->elements->count(), 10);
    for (HBObject* element : *octree->elements)
        EXPECT_EQ(compare(element, octree->min, octree->max), 0);
    return octree->elements->count();
}

TEST(ZDROctree, HasEachElementInOneSmallLeaf)
{
    auto seed = std::random_device()();
    // The seed changes with each run; the trace prints it on failure so that the same points can
    // be made again.
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    std::uniform_real_distribution<> place(-1, 1);
    auto points = HBMutableArrayCreate();
    for (int i = 0; i < 1000; i++)
        points->append(HBBoxCreate(ZDRVector3{place(random), place(random), place(random)}).get());
    auto octree = ZDROctreeCreate();
    ZDROctreeInsertElements(octree, {compare}, 10, points);
    EXPECT_EQ(countLeaves(octree), 1000);
}

TEST(ZDROctree, EndsWithElementsAtOnePlace)
{
    auto points = HBMutableArrayCreate();
    // Ten equal points reach the limit of 10 but no split can part them, so something other than
    // the count has to stop the splitting.
    for (int i = 0; i < 10; i++)
        points->append(HBBoxCreate(ZDRVector3{0.3, 0.3, 0.3}).get());
    auto octree = ZDROctreeCreateWithBBOX({0, 0, 0}, {1, 1, 1});
    ZDROctreeInsertElements(octree, {compare}, 10, points);
    const ZDROctree* box = octree;
    int level = 1;
    // On each axis 0.3 lies in the lower half of 0 to 1, then in the upper half of 0 to 0.5. With
    // equal coordinates only the children 0 and 7 can come up. The loop follows the one that
    // exists, so the next box is not null.
    for (; box->children[0] || box->children[7]; level++) {
        const ZDROctree* next = nullptr;
        for (const auto& child : box->children)
            next = child ? child.get() : next;
        box = next;
    }
    EXPECT_GT(level, 1);
    EXPECT_TRUE(octree->children[0]); // the lower half of all three axes
}
