/*
 * Animates the depth and chamfer of a text by key path and checks the geometry after each
 * evaluated time.
 */
#include "SolidMesh.h"
#include "ZandorRuntime/Animation/AnimatedScene.h"
#include "ZandorRuntime/Primitives/ZDRTextGeometry.h"

struct AnimatedText : AnimatedScene {
    HBRef<ZDRTextGeometry> text = ZDRTextGeometryCreate();

    AnimatedText()
    {
        ZDRTextGeometrySetString(text, "AB"_hb);
        ZDRTextGeometrySetFont(text, HTFontCreate("DejaVu Sans"_hb, 36).get());
        ZDRNodeSetGeometry(node, text);
    }
};

TEST_F(AnimatedText, GrowsInDepth)
{
    add(makeAnimation(0.f, 10.f), "geometry.extrusionDepth", "depth"_hb);
    for (double time : {0.25, 0.5, 0.75}) {
        evaluate(time);
        ZDRVector3 low, high;
        ASSERT_TRUE(ZDRGetBoundingBox(text, false, &low, &high));
        // The depth runs from 0 to 10 in a straight line, so it is 2.5 at a time of 0.25.
        EXPECT_NEAR(high.z - low.z, 10 * time, 1e-5);
    }
}

TEST_F(AnimatedText, StaysClosedWhileItsChamferSwingsBelowZero)
{
    ZDRShapeGeometrySetExtrusionDepth(text, 4);
    add(makeAnimation(1.f, -1.f), "geometry.chamferRadius", "chamfer"_hb);
    // The radius is 0.2 at 0.4, 0 at 0.5 and -0.2 at 0.6, so the times surround the change of
    // sign.
    for (double time : {0.1, 0.4, 0.5, 0.6, 0.9}) {
        evaluate(time);
        SolidMesh mesh(ZDRGeometryGetMesh(text));
        EXPECT_GT(mesh.triangles.size(), 50);
        EXPECT_TRUE(mesh.isClosed()) << time;
    }
}
