/*
 * Sorts elements into a tree of boxes by cutting each crowded box into eight octants. Insertion
 * fills the node it is given, then goes down into the octants that got something, handing each its
 * own smaller array. Which box an element belongs to is decided by the caller's test alone;
 * nothing here looks at positions.
 */
#include "ZandorRuntime/Utils/ZDROctree.h"

#include "Host/Base/HBFormat.h"
#include "ZandorRuntime/Foundation/ZDRType.h"

static constexpr int kLevelCount = 32;

constinit HBClass kZDROctreeContextClass{
    .name = "ZDROctree",
    .create = HBCreateInstance<ZDROctree>,
    .copyDescription = [](const HBObject*) -> HBRef<HBString> { return "<ZDROctree>"_hb; },
};

uint32_t ZDROctreeGetTypeID()
{
    return ZDRTypeRegister(kZDROctreeContextClass);
}

HBRef<ZDROctree> ZDROctreeCreate()
{
    return HBCreate<ZDROctree>();
}

HBRef<ZDROctree> ZDROctreeCreateWithBBOX(const ZDRVector3& min, const ZDRVector3& max)
{
    auto octree = ZDROctreeCreate();
    octree->min = min;
    octree->max = max;
    return octree;
}

static HBRef<ZDROctree> createOctant(const ZDROctree* octree, int i)
{
    // With a box from -1 to 1, octant 5 has bits 0 and 2 set and spans (0, -1, 0) to (1, 0, 1).
    ZDRVector3 middle = (octree->min + octree->max) * 0.5;
    return ZDROctreeCreateWithBBOX(
        {i & 1 ? middle.x : octree->min.x, i & 2 ? middle.y : octree->min.y,
            i & 4 ? middle.z : octree->min.z},
        {i & 1 ? octree->max.x : middle.x, i & 2 ? octree->max.y : middle.y,
            i & 4 ? octree->max.z : middle.z});
}

static void insert(
    ZDROctree* octree, const ZDROctreeTest& test, int64_t threshold, HBArray* elements, int level)
{
    // The level ends the descent for elements that no cut can separate, such as many at one point.
    if (elements->count() < threshold || level == kLevelCount) {
        octree->elements = elements;
        return;
    }
    HBRef<ZDROctree> octants[8];
    HBRef<HBMutableArray> taken[9]; // the last one: by none
    for (int i = 0; i < 8; i++)
        octants[i] = createOctant(octree, i);
    for (HBObject* element : *elements) {
        int i = 0;
        // The search stops at the first match, so an element that touches several octants is
        // stored once. When all eight refuse, i is 8 and picks the last list.
        while (i < 8 && test.compare(element, octants[i]->min, octants[i]->max))
            i++;
        if (!taken[i])
            taken[i] = HBMutableArrayCreate();
        taken[i]->append(element);
    }
    octree->elements = taken[8];
    for (int i = 0; i < 8; i++) {
        // Octants that took nothing are dropped here, which leaves null children.
        octree->children[i] = taken[i] ? octants[i] : nullptr;
        if (taken[i])
            insert(octants[i], test, threshold, taken[i], level + 1);
    }
}

void ZDROctreeInsertElements(
    ZDROctree* octree, const ZDROctreeTest& test, int64_t threshold, HBArray* elements)
{
    insert(octree, test, threshold, elements, 1);
}
