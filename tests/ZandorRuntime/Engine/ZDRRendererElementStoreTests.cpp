/*
 * Checks that the store gives a node one span with an element for each mesh element that has
 * indexes, and that spans can come back in random order without the count going wrong. Allocating
 * doesn't write the span into the node: the test puts it into rendererElementSpan, and
 * deallocating takes it from there and sets it to 0. A span of 0 therefore marks a node that has
 * no elements in the store.
 */
#include "ZandorRuntime/Engine/ZDRRendererElementStore.h"

#include "SceneRenderer.h"
#include "ZandorRuntime/Core/MeshFixtures.h"

#include <algorithm>
#include <random>

static HBRef<ZDRNode> makeNode(const std::vector<bool>& elementsAreEmpty, int materialCount)
{
    std::vector<HBRef<ZDRMeshElement>> elements;
    for (bool isEmpty : elementsAreEmpty) {
        elements.push_back(makeElement(kZDRMeshElementTriangles,
            isEmpty ? std::vector<uint32_t>{} : std::vector<uint32_t>{0, 1, 2}));
    }
    auto geometry = ZDRGeometryCreate();
    auto vertices = makeSource(kZDRMeshSemanticVertex, 3, {0, 0, 0, 1, 0, 0, 0, 1, 0});
    ZDRGeometrySetMesh(geometry, makeMesh({vertices}, elements).get());
    for (int i = 0; i < materialCount; i++)
        ZDRGeometryAppendMaterial(geometry, makeMaterial({1, 1, 1, 1}).get());
    auto node = ZDRNodeCreate();
    ZDRNodeSetGeometry(node, geometry);
    return node;
}

TEST(RendererElementStore, RepeatsMaterialsAndTheirTextureCoordinates)
{
    auto store = ZDRRendererElementStoreCreate();
    auto node = makeNode({false, false, true, false, false, false, false}, 4);
    ZDRGeometry* geometry = ZDRNodeGetGeometry(node);
    auto span = ZDRRendererElementStoreAllocateSpanForNode(store, node, kZDRNodeRenderableGeometry);
    // Materials repeat by the index of the mesh element modulo 4, and the empty element 2 still
    // uses up its turn: elements 0, 1, 3, 4, 5, 6 get materials 0, 1, 3, 0, 1, 2.
    const int expected[] = {0, 1, 3, 0, 1, 2};
    ASSERT_EQ(ZDRRendererElementSpanGetCount(span), std::size(expected));
    for (uint32_t i = 0; i < std::size(expected); i++) {
        auto element = ZDRRendererElementStoreGetElementInSpanAtIndex(store, span, i);
        EXPECT_EQ(element->material, geometry->materials->at(expected[i]));
        EXPECT_EQ(element->bindInfo, ZDRGeometryGetBindInfoAtIndex(geometry, expected[i]));
    }
    // Deallocating goes by the node's own span, so it has to be stored first.
    node->rendererElementSpan = span;
    ZDRRendererElementStoreDeallocateSpanForNode(store, node);
    EXPECT_EQ(node->rendererElementSpan, 0u);
}

TEST(RendererElementStore, GivesRoomBackInAnyOrder)
{
    std::mt19937 random{std::random_device()()};
    auto store = ZDRRendererElementStoreCreate();
    std::vector<HBRef<ZDRNode>> nodes;
    // The nodes have from 100 to 690 elements, none of them empty, since a vector<bool> made from
    // a size is all false.
    for (int i = 0; i < 60; i++)
        nodes.push_back(makeNode(std::vector<bool>(size_t(100 + 10 * i)), 1));
    // Counts up over the spans of the nodes, then down over the store's elements that have a node.
    // Ending at 0 shows that no element outside the spans still points to a node.
    auto check = [&](uint32_t expectedCount) {
        uint32_t count = 0;
        for (const auto& node : nodes) {
            auto span = node->rendererElementSpan;
            for (uint32_t i = 0; i < ZDRRendererElementSpanGetCount(span); i++, count++)
                ASSERT_EQ(
                    ZDRRendererElementStoreGetElementInSpanAtIndex(store, span, i)->node, node);
        }
        EXPECT_EQ(count, expectedCount);
        ZDRRendererElementStoreApplyForAllRendererElements(
            store, [&](const ZDRRendererElement* element) { count -= element->node != nullptr; });
        EXPECT_EQ(count, 0u);
    };
    for (int round = 0; round < 200; round++) {
        ZDRNode* node = nodes[random() % nodes.size()];
        if (node->rendererElementSpan)
            ZDRRendererElementStoreDeallocateSpanForNode(store, node);
        else
            node->rendererElementSpan =
                ZDRRendererElementStoreAllocateSpanForNode(store, node, kZDRNodeRenderableGeometry);
        check(ZDRRendererElementStoreGetElementCount(store));
    }
    // Some nodes have a span of 0 by now, so deallocating has to accept that too.
    for (const auto& node : nodes)
        ZDRRendererElementStoreDeallocateSpanForNode(store, node);
    auto hasStorage = [](const auto& page) { return page.elements != nullptr; };
    EXPECT_GT(store->pages.size(), 1u);
    // Pages that become empty stay in the list without their storage, except that one page keeps
    // its own.
    EXPECT_EQ(std::count_if(store->pages.begin(), store->pages.end(), hasStorage), 1);
}
