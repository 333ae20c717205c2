/*
 * Checks that a LOD hands its scene ID on to its geometry, and that the levels set on a geometry
 * turn up as packed bytes in the node that shows it.
 */
#include "ZandorRuntime/Core/ZDRLOD.h"

#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRNodeLODTable.h"

#include <gtest/gtest.h>

#include <cstring>

TEST(ZDRLOD, TakesItsGeometryIntoScenes)
{
    auto geometry = ZDRGeometryCreate();
    auto lod = ZDRLODCreate(geometry, kZDRLODScreenSpaceRadius, 50);
    ZDRSetSceneID(lod, 3);
    EXPECT_EQ(ZDRGetSceneID(geometry), 3u);
    ZDRSetSceneID(lod, 0);
    EXPECT_EQ(ZDRGetSceneID(geometry), 0u);
}

// The renderer reads these bytes.
TEST(ZDRLOD, LiesInATableOfTheNode)
{
    auto geometry = ZDRGeometryCreate(), simple = ZDRGeometryCreate();
    auto levels = HBMutableArrayCreate();
    levels->append(ZDRLODCreate(simple, kZDRLODWorldSpaceDistance, 1));
    levels->append(ZDRLODCreate(simple, kZDRLODScreenSpaceRadius, 0.1));
    levels->append(ZDRLODCreate(simple, kZDRLODWorldSpaceDistance, 3));
    ZDRGeometrySetLOD(geometry, levels);
    auto node = ZDRNodeCreate();
    ZDRNodeSetGeometry(node, geometry);
    ASSERT_TRUE(ZDRNodeHasGeometryLOD(node));

    // Eight bytes of head and twelve for each of three levels make 44. The floats are
    // little-endian, so 0x3f800000 for 1.0f starts with its zeros.
    const uint8_t expected[8 + 3 * 12] = {
        3, 0, 1, 0, 0, 0, 0, 0,                         // three levels, the middle one's type
        0x00, 0x00, 0x80, 0x3f, 0, 0, 0, 0, 0, 0, 0, 0, // 1.0f and no span yet
        0xcd, 0xcc, 0xcc, 0x3d, 0, 0, 0, 0, 0, 0, 0, 0, // 0.1f
        0x00, 0x00, 0x40, 0x40, 0, 0, 0, 0, 0, 0, 0, 0, // 3.0f
    };
    EXPECT_EQ(std::memcmp(node->levelOfDetailTable.get(), expected, sizeof expected), 0);

    // The geometry is changed after the node took it, so the node's answer has to follow later
    // changes.
    ZDRGeometrySetLOD(geometry, nullptr);
    EXPECT_FALSE(ZDRNodeHasGeometryLOD(node));
}
