/*
 * Checks how text becomes an extruded mesh: its elements, its layout in a frame, and when meshes
 * and layouts are reused or rebuilt. Most tests set parameters on a text from createText and then
 * ask for its mesh or bounding box, which brings the geometry up to date. Tests of reuse compare
 * meshes by identity and hold references to the earlier ones, so that a new mesh can't turn up at
 * the address of a freed one.
 */
#include "ZandorRuntime/Primitives/ZDRTextGeometry.h"

#include "SolidMesh.h"
#include "ZandorIO/SceneFixtures.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Model/ZDRModelPath.h"

#include <thread>

static HBRef<ZDRTextGeometry> createText(HBObject* string, double depth = 0, double chamfer = 0)
{
    auto text = ZDRTextGeometryCreate();
    ZDRTextGeometrySetString(text, string);
    ZDRTextGeometrySetFont(text, HTFontCreate("DejaVu Sans"_hb, 36).get());
    ZDRShapeGeometrySetExtrusionDepth(text, depth);
    ZDRShapeGeometrySetChamferRadius(text, chamfer);
    return text;
}

// Text without a bounding box has a size of zero, which is how the tests recognize empty geometry.
static ZDRVector3 sizeOf(ZDRGeometry* geometry)
{
    ZDRVector3 low, high;
    return ZDRGetBoundingBox(geometry, false, &low, &high) ? high - low : ZDRVector3();
}

TEST(ZDRTextGeometry, HasAnElementForEachSurface)
{
    struct Case {
        double depth, chamfer;
        bool separate;
        int64_t elements;
    };
    // Flat text has one element, and a chamfer without depth adds none. Depth makes it 3, chamfers
    // on both sides 5. Separate elements multiply that by the two letters: 5 * 2 = 10, and 1 * 2 =
    // 2 for flat text.
    for (Case each : {Case{0, 0, false, 1}, {0, 1, false, 1}, {1, 0, false, 3}, {1, 0.1, false, 5},
             {1, 0.1, true, 10}, {0, 0, true, 2}}) {
        auto text = createText("AB"_hb, each.depth, each.chamfer);
        ZDRTextGeometrySetUseSeparateGeometryElements(text, each.separate);
        EXPECT_EQ(ZDRMeshGetElementsCount(ZDRGeometryGetMesh(text)), each.elements);
    }
    auto shape = ZDRShapeGeometryCreate();
    auto path = HGPathCreate();
    path->addRect({0, 0, 10, 10});
    ZDRShapeGeometrySetPeerPath(shape, path);
    ZDRShapeGeometrySetExtrusionDepth(shape, 2);
    ZDRShapeGeometrySetChamferRadius(shape, 0.5);
    // A chamfer on one side adds one element to the 3 of an extruded shape, and the mesh must be
    // closed on the side without it too.
    for (int32_t mode : {kZDRShapeChamferFront, kZDRShapeChamferBack}) {
        ZDRShapeGeometrySetChamferMode(shape, mode);
        EXPECT_EQ(ZDRMeshGetElementsCount(ZDRGeometryGetMesh(shape)), 4);
        EXPECT_TRUE(SolidMesh(ZDRGeometryGetMesh(shape)).isClosed());
    }
}

TEST(ZDRTextGeometry, IsTheSameWithALineBreakAtItsEnd)
{
    auto line = createText("AB"_hb, 2), broken = createText("AB\n"_hb, 2);
    SolidMesh mesh(ZDRGeometryGetMesh(line)), brokenMesh(ZDRGeometryGetMesh(broken));
    // Keeps the comparison from passing with two empty meshes.
    EXPECT_GT(mesh.triangles.size(), 50);
    EXPECT_EQ(mesh.triangles, brokenMesh.triangles);
    EXPECT_EQ(mesh.places, brokenMesh.places);
}

TEST(ZDRTextGeometry, IsLaidOutInItsFrame)
{
    auto text = createText("one two three four"_hb);
    double natural = sizeOf(text).x;
    EXPECT_GT(natural, 300);
    ZDRTextGeometrySetWrapped(text, true);
    // Wrapping has no effect as long as there is no frame to wrap in.
    EXPECT_EQ(sizeOf(text).x, natural);
    ZDRTextGeometrySetCustomContainerFrame(text, {1000, 500, 100, 90});
    EXPECT_EQ(sizeOf(text).x, natural); // until the frame counts
    ZDRTextGeometrySetUseCustomContainerFrame(text, true);
    ZDRVector3 low, high;
    ZDRGetBoundingBox(text, false, &low, &high);
    // The frame spans 1000 to 1100 in x and 500 to 590 in y, and the text has to lie inside it.
    EXPECT_TRUE(low.x >= 1000 && high.x <= 1100 && low.y >= 500 && high.y <= 590);
    EXPECT_EQ(text->frame->lines.size(), 2); // of four
    ZDRTextGeometrySetWrapped(text, false);
    EXPECT_NEAR(sizeOf(text).x, natural, 0.01); // neither wrapped nor truncated
    ZDRTextGeometrySetTruncationMode(text, kZDRTextTruncationEnd);
    EXPECT_LT(sizeOf(text).x, 100);
    // A frame of infinite height is ignored altogether, so its width of 100 no longer truncates
    // the text either.
    ZDRTextGeometrySetCustomContainerFrame(text, {0, 0, 100, INFINITY});
    EXPECT_NEAR(sizeOf(text).x, natural, 0.01); // as if there were none
}

TEST(ZDRTextGeometry, TakesFontsFromAttributedText)
{
    auto large = HTFontCreate("DejaVu Sans"_hb, 72);
    auto text = createText(HTAttributedStringCreate("A"_hb, large).get());
    // The size of 72 in the attributed string wins over the 36 that createText sets on the
    // geometry, hence twice the height.
    EXPECT_NEAR(sizeOf(text).y, 2 * sizeOf(createText("A"_hb).get()).y, 0.01);
    EXPECT_EQ(sizeOf(createText(nullptr).get()), ZDRVector3());
}

TEST(ZDRTextGeometry, IsBuiltOnceForTheSameParameters)
{
    auto text = createText("AB"_hb, 1);
    HBRef<ZDRMesh> mesh = ZDRGeometryGetMesh(text);
    HBRef<HTFrame> frame = text->frame;
    // Setting the value that is already there must not discard the mesh.
    ZDRShapeGeometrySetExtrusionDepth(text, 1);
    EXPECT_EQ(ZDRGeometryGetMesh(text), mesh);
    ZDRShapeGeometrySetExtrusionDepth(text, 2);
    EXPECT_NE(ZDRGeometryGetMesh(text), mesh);
    EXPECT_EQ(text->frame, frame); // the layout doesn't depend on it
}

TEST(ZDRTextGeometry, TakesOverTheMeshThatWasMeasuredAhead)
{
    for (bool separate : {false, true}) {
        auto text = createText("AB"_hb);
        HBRef<ZDRMesh> old = ZDRGeometryGetMesh(text);
        auto wanted = ZDRShapeGeometryGetZDRKitParameters(text);
        wanted.extrusionDepth = 5;
        wanted.useSeparateGeometryElements = separate;
        ZDRVector3 low, high;
        // Measuring with parameters that the text doesn't have yet builds their mesh and leaves it
        // in pendingMesh. The text itself is unchanged until the setters below bring it to the
        // same parameters, and then the getter hands out the measured mesh and clears pendingMesh.
        ASSERT_TRUE(ZDRShapeGeometryGetBoundingBox(text, wanted, &low, &high));
        EXPECT_EQ(low.z, -2.5);
        EXPECT_EQ(high.z, 2.5);
        HBRef<ZDRMesh> measured = text->pendingMesh;
        ZDRShapeGeometrySetExtrusionDepth(text, 5);
        ZDRTextGeometrySetUseSeparateGeometryElements(text, separate);
        EXPECT_EQ(ZDRGeometryGetMesh(text), measured);
        // Front, back and sides make 3 elements, or 6 when the two letters are separate.
        EXPECT_EQ(ZDRMeshGetElementsCount(measured), separate ? 6 : 3);
        EXPECT_FALSE(text->pendingMesh);
    }
}

// Strings come and go, and new ones get the addresses of old ones.
TEST(ZDRTextGeometry, MeasuresEachStringAnew)
{
    auto text = createText("A"_hb);
    auto parameters = ZDRShapeGeometryGetZDRKitParameters(text);
    double width = 0;
    for (int length = 1; length < 20; length++) {
        // The assignment drops the previous string, whose memory the next one may get. Were
        // strings told apart by address, the width would then stay that of the shorter text
        // instead of growing by an H.
        parameters.layout.string = HBStringCreate(std::string(size_t(length), 'H'));
        ZDRVector3 low, high;
        ASSERT_TRUE(ZDRShapeGeometryGetBoundingBox(text, parameters, &low, &high));
        EXPECT_GT(high.x - low.x, width + 10);
        width = high.x - low.x;
    }
}

TEST(ZDRTextGeometry, CopiesWithAllParameters)
{
    auto text = createText("AB"_hb, 2, 0.5);
    ZDRTextGeometrySetUseSeparateGeometryElements(text, true);
    ZDRTextGeometrySetWrapped(text, true);
    auto copy = HBCast<ZDRTextGeometry>(ZDRGeometryCreateCopy(text));
    ASSERT_TRUE(copy);
    EXPECT_EQ(ZDRShapeGeometryGetZDRKitParameters(copy), ZDRShapeGeometryGetZDRKitParameters(text));
    // Equal parameters let the copy share the mesh. Changing the depth of the copy afterwards must
    // leave the original at 2.
    EXPECT_EQ(ZDRGeometryGetMesh(copy), ZDRGeometryGetMesh(text));
    EXPECT_EQ(ZDRGeometryGetMaterialsAndBindInfoCount(copy), 1);
    ZDRShapeGeometrySetExtrusionDepth(copy, 3);
    EXPECT_EQ(sizeOf(text).z, 2);
    EXPECT_EQ(sizeOf(copy).z, 3);
}

TEST(ZDRTextGeometry, ComesBackFromFilesAsAPlainGeometry)
{
    TemporaryFolder folder;
    auto scene = ZDRSceneCreate();
    auto node = ZDRNodeCreate();
    ZDRSceneSetRootNode(scene, node);
    ZDRNodeSetGeometry(node, createText("AB"_hb, 2).get());
    ASSERT_TRUE(save(scene, folder / "text.zdr"));
    auto loaded = loadFile(folder / "text.zdr").scene;
    ASSERT_TRUE(loaded);
    ZDRGeometry* geometry = ZDRNodeGetGeometry(ZDRSceneGetRootNode(loaded));
    // The file keeps the mesh with its depth and 3 elements, but not the text it was made from.
    EXPECT_FALSE(HBCast<ZDRTextGeometry>(geometry));
    EXPECT_EQ(sizeOf(geometry).z, 2);
    EXPECT_EQ(ZDRMeshGetElementsCount(ZDRGeometryGetMesh(geometry)), 3);
}

TEST(ZDRTextGeometry, IsAnimatedByKeyPath)
{
    auto text = createText("AB"_hb, 2);
    for (HBString* path : {"extrusionDepth"_hb, "chamferRadius"_hb, "flatness"_hb}) {
        ZDRModelInfo info{};
        EXPECT_TRUE(ZDRResolveModelPath(text, ZDRModelPath(path->text(), false), &info));
        float value = 0.25;
        HBRef<ZDRMesh> old = ZDRGeometryGetMesh(text);
        // Writes through the resolved address instead of a setter, and the text must notice that
        // too. The value has to be a float, as its bytes are stored with their size.
        ZDRSetValue(info.owner, info.address, &value, sizeof value);
        EXPECT_NE(ZDRGeometryGetMesh(text), old) << path->utf8();
    }
    EXPECT_EQ(text->shape.flatness, 0.25f);
    // The depth was the first of the three paths to be set to 0.25.
    EXPECT_EQ(sizeOf(text).z, 0.25);
    ZDRModelInfo info{};
    ZDRResolveModelPath(text, ZDRModelPath("firstMaterial.diffuse.color", false), &info);
    EXPECT_TRUE(info.address);
}

TEST(ZDRTextGeometry, IsBuiltOnSeveralThreads)
{
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; i++) {
        threads.emplace_back([i] {
            // Five strings take turns on each of the four threads, so the threads lay out equal
            // texts at the same time. The first thread has a chamfer of 0.
            for (int k = 0; k < 20; k++) {
                auto text =
                    createText(HBStringCreate("Text " + std::to_string(k % 5)).get(), 1, 0.1 * i);
                EXPECT_GT(sizeOf(text).x, 50);
            }
        });
    }
    for (std::thread& thread : threads)
        thread.join();
}

TEST(ZDRTextGeometryAlone, IsEmptyWithoutFonts)
{
    TemporaryFolder folder;
    // Fontconfig reads this variable when it is initialized, so it has to be set before the
    // process creates its first font.
    setenv(
        "FONTCONFIG_FILE", folder.write("fonts.conf", "<fontconfig></fontconfig>").c_str(), true);
    auto text = createText("AB"_hb, 1, 0.1);
    EXPECT_EQ(sizeOf(text), ZDRVector3());
    // The font keeps the name that was asked for even though there are no glyphs, and text
    // measured with it has no width.
    EXPECT_TRUE(text->layout.font->name->equals("DejaVu Sans"));
    EXPECT_EQ(
        HTAttributedStringGetSize(HTAttributedStringCreate("AB"_hb, text->layout.font).get()).width,
        0);
}
