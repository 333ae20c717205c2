/*
 * Checks text and shape geometry: default settings, measuring, fonts, copies, and when the mesh is
 * built. Settings live on the VORText or VORShape, and asking for a size or a box builds a pending
 * mesh ahead of the transaction. A flush hands that mesh to the runtime, where meshOf() and the
 * presentation geometry see it. Many tests therefore compare answers from before and after a
 * flush.
 */
#include "ZandorKit/Vorlane.h"

#include "LogLines.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Primitives/ZDRTextGeometry.h"

#include <cfloat>
#include <gtest/gtest.h>

// The mesh that the runtime holds, which lags behind the settings until the next flush.
static ZDRMesh* meshOf(const HBRef<VORGeometry>& geometry)
{
    return ZDRGeometryGetMesh(geometry->geometryRef().get());
}

// Extent along z, or 0 if the geometry has no box; low and high are read just when they have been
// filled.
static double depthOf(const HBRef<VORGeometry>& geometry)
{
    VORVector3 low, high;
    return geometry->getBoundingBoxMin(&low, &high) ? high.z - low.z : 0;
}

TEST(VORText, BeginsWithPlainSettings)
{
    auto text = VORText::text();
    EXPECT_EQ(text->extrusionDepth(), 0);
    EXPECT_EQ(text->chamferRadius(), 0);
    // Compared as a float, because 0.6 stored as a float and widened again isn't the double 0.6.
    EXPECT_EQ(float(text->flatness()), 0.6f);
    EXPECT_EQ(text->discretizedStraightLineMaxLength(), FLT_MAX);
    EXPECT_FALSE(text->string() || text->chamferProfile() || text->isWrapped());
    EXPECT_TRUE(text->font()->name->equals("Helvetica"));
    EXPECT_EQ(text->font()->size, 36);
    EXPECT_EQ(text->alignmentMode(), kHCAlignmentNatural);
    EXPECT_EQ(text->truncationMode(), kHCTruncationNone);
    EXPECT_EQ(text->containerFrame(), HGRect());
    EXPECT_EQ(text->textSize(), HGSize());
    // A negative depth is raised to 0.
    EXPECT_EQ(VORText::textWithString("A"_hb, -2)->extrusionDepth(), 0);
}

// Far from the rest, an empty one doesn't count among what there is.
TEST(VORText, HasNoBoxWithoutLetters)
{
    auto sphere = VORNode::nodeWithGeometry(VORSphere::sphereWithRadius(1));
    // A text without a string, a shape without a path and a geometry without data.
    for (HBRef<VORGeometry> empty : {HBRef<VORGeometry>(VORText::text()),
             HBRef<VORGeometry>(VORShape::shape()), VORGeometry::geometry()}) {
        EXPECT_FALSE(empty->getBoundingBoxMin(nullptr, nullptr));
        EXPECT_FALSE(empty->getBoundingSphereCenter(nullptr, nullptr));
        auto node = VORNode::nodeWithGeometry(empty);
        node->setPosition({100, 0, 0});
        sphere->addChildNode(node);
    }
    VORTransaction::flush();
    VORVector3 low, high;
    for (const auto& node : {sphere, sphere->presentationNode()}) {
        ASSERT_TRUE(node->getBoundingBoxMin(&low, &high));
        // The empty nodes sit at x = 100. If one counted as a point, high.x would be 100 instead
        // of 1 and the sphere around it far larger.
        EXPECT_EQ(high, (VORVector3{1, 1, 1}));
        double radius;
        ASSERT_TRUE(node->getBoundingSphereCenter(&low, &radius));
        EXPECT_EQ(radius, 1);
    }
}

TEST(VORText, IsMeasuredBeforeItIsDrawn)
{
    auto text = VORText::textWithString("AB"_hb, 5);
    // Measuring doesn't wait for a flush: the depth is right here while the runtime's mesh is
    // still without elements.
    EXPECT_EQ(depthOf(text), 5);
    EXPECT_GT(text->textSize().width, 30);
    EXPECT_EQ(ZDRMeshGetElementsCount(meshOf(text)), 0); // nothing has reached the runtime
    EXPECT_EQ(depthOf(text->presentationGeometry()), 0);
    text->setWantsSeparateGeometryElements(true);
    EXPECT_EQ(depthOf(text), 5);
    // Has to be taken after the last setting and the measuring, since a changed setting calls for
    // another mesh, and before the flush that hands it over.
    HBRef<ZDRMesh> measured = HBCast<ZDRTextGeometry>(text->geometryRef())->pendingMesh;
    VORTransaction::flush();
    // The very mesh that was measured is used, so the letters aren't built twice.
    EXPECT_EQ(meshOf(text), measured);
    EXPECT_EQ(ZDRMeshGetElementsCount(measured), 6);
    EXPECT_EQ(depthOf(text->presentationGeometry()), 5);
}

// Fonts round the places of letters to thousandths.
TEST(VORText, LooksTheSameInAnySize)
{
    struct Look {
        double width, height;
        int64_t triangles;
    };
    auto lookOf = [](double size) {
        // Depth and flatness grow with the font: 7.2 and 0.18 at size 36, 0.004 and 0.0001 at
        // 0.02. So the shapes are similar, and sizes divided by the font size, like the number of
        // triangles, should agree.
        auto text = VORText::textWithString("Rag8"_hb, size / 5);
        text->setFont(HTFontCreate("DejaVu Sans"_hb, size));
        text->setFlatness(0.005 * size);
        VORTransaction::flush();
        Look look{text->textSize().width / size, text->textSize().height / size, 0};
        for (int64_t i = 0; i < text->geometryElementCount(); i++)
            look.triangles += text->geometryElementAtIndex(i)->primitiveCount();
        return look;
    };
    Look expected = lookOf(36);
    for (double size : {1., 0.1, 0.02}) {
        Look look = lookOf(size);
        EXPECT_NEAR(look.width, expected.width, 0.05 * expected.width) << size;
        EXPECT_NEAR(look.height, expected.height, 0.05 * expected.height) << size;
        EXPECT_NEAR(look.triangles, expected.triangles, 0.03 * expected.triangles) << size;
    }
}

TEST(VORText, KeepsToAFixedBox)
{
    auto text = VORText::textWithString("AB"_hb, 5);
    const VORVector3 low{-1, -2, -3}, high{1, 2, 3};
    text->setBoundingBoxMin(&low, &high);
    // The box that was set wins over the letters: 3 - -3 = 6 deep, and 2 by 4 for the text size.
    // Passing null for both corners returns to what is measured.
    EXPECT_EQ(depthOf(text), 6);
    EXPECT_EQ(text->textSize(), (HGSize{2, 4}));
    text->setBoundingBoxMin(nullptr, nullptr);
    EXPECT_EQ(depthOf(text), 5);
}

TEST(VORText, TakesItsFontFromAttributedText)
{
    auto large = HTFontCreate("DejaVu Sans"_hb, 72), small = HTFontCreate("DejaVu Sans"_hb, 9);
    auto text = VORText::textWithString(HTAttributedStringCreate("A"_hb, large), 0);
    text->setFont(small);
    // The font in the string goes before the one set on the text, which is still remembered and
    // comes back when the string has no letters to take one from.
    EXPECT_TRUE(HBEqual(text->font(), large));
    text->setString(HTAttributedStringCreate(""_hb, large));
    EXPECT_TRUE(HBEqual(text->font(), small));
}

TEST(VORText, CopiesWhatHasBeenSet)
{
    auto text = VORText::textWithString("AB"_hb, 5);
    auto copy = text->copy();
    EXPECT_TRUE(HBEqual(copy->string(), "AB"_hb));
    EXPECT_EQ(depthOf(copy), 5);
    VORTransaction::flush();
    // Copying mustn't turn a frame that was never set into a custom one, or the copy would be laid
    // out in an empty box.
    EXPECT_FALSE(HBCast<ZDRTextGeometry>(copy->geometryRef())->layout.useCustomContainerFrame);
    text->setContainerFrame({1, 2, 300, 400});
    EXPECT_EQ(text->copy()->containerFrame(), (HGRect{1, 2, 300, 400}));
    EXPECT_EQ(copy->containerFrame(), HGRect());
    text->setExtrusionDepth(1);
    EXPECT_EQ(copy->extrusionDepth(), 5);
}

TEST(VORText, TakesTheRoomThatItNeedsOnceItsFrameIsGone)
{
    auto text = VORText::textWithString("AB"_hb, 0);
    HGSize size = text->textSize();
    EXPECT_GT(size.width, 30);
    text->setContainerFrame({0, 0, 100, 1});
    EXPECT_EQ(text->textSize(), HGSize()); // no line has room in it
    // An empty frame counts as none, so the text is again as large as its letters need.
    text->setContainerFrame({});
    EXPECT_EQ(text->textSize(), size);
}

TEST(VORShape, TakesTheFlatnessOfItsPath)
{
    auto path = HGPathCreate();
    path->addEllipse({0, 0, 100, 100});
    auto shape = VORShape::shapeWithPath(path, 2);
    VORTransaction::flush();
    int64_t coarse = ZDRMeshElementGetCount(ZDRMeshGetElementAtIndex(meshOf(shape), 0));
    // The shape doesn't follow later changes to the path, so the count stays as it was until the
    // path is set again.
    path->flatness = 0.01;
    VORTransaction::flush();
    EXPECT_EQ(ZDRMeshElementGetCount(ZDRMeshGetElementAtIndex(meshOf(shape), 0)), coarse);
    shape->setPath(path);
    // Asking for the depth also builds the pending mesh that is fetched next, so it has to come
    // first.
    EXPECT_EQ(depthOf(shape), 2);
    HBRef<ZDRMesh> measured = HBCast<ZDRShapeGeometry>(shape->geometryRef())->pendingMesh;
    VORTransaction::flush();
    // A smaller flatness lets the outline stray less from the curve, which takes more and shorter
    // edges and thus more triangles.
    EXPECT_GT(ZDRMeshElementGetCount(ZDRMeshGetElementAtIndex(meshOf(shape), 0)), 2 * coarse);
    EXPECT_EQ(meshOf(shape), measured);
}
