/*
 * Draws the stages of a shape into a PDF file, draws its triangles into a bitmap, and turns hues
 * into colours. createFrame() supplies the shape for the first two: a square with a square hole,
 * whose coordinates the bitmap test relies on for its pixels.
 */
#include "ZandorRuntime/Primitives/Text/ZDRShapeDrawing.h"

#include "Host/Graphics/HGBitmap.h"
#include "TemporaryFolder.h"
#include "ZandorRuntime/Primitives/ZDRShape.h"

#include <iterator>

static HBRef<ZDRShape> createFrame()
{
    ZDRShapeParameters parameters;
    parameters.path = HGPathCreate();
    parameters.path->addRect({10, 10, 100, 100});
    parameters.path->addRect({40, 40, 40, 40});
    return ZDRShapeCreate(parameters);
}

TEST(ZDRShapeDrawing, WritesAPageForEachStage)
{
    TemporaryFolder folder;
    // A null shape has to give a file with the same five pages.
    for (const HBRef<ZDRShape>& shape : {createFrame(), HBRef<ZDRShape>()}) {
        std::string path = folder / "shape.pdf";
        EXPECT_TRUE(ZDRShapeWriteToFile(shape, path));
        std::ifstream stream(path, std::ios::binary);
        std::string file(std::istreambuf_iterator<char>(stream), {});
        // Reads the number of pages from the raw bytes of the file, which works as long as the
        // page tree is written as plain text.
        EXPECT_NE(file.find("/Count 5"), file.npos);
    }
    EXPECT_FALSE(ZDRShapeWriteToFile(createFrame().get(), folder / "missing/shape.pdf"));
}

TEST(ZDRShapeDrawing, DrawsTrianglesWhereTheyAre)
{
    auto bitmap = HGBitmapCreate(120, 120);
    ZDRShapeDrawDelaunayTriangulation(createFrame().get(), false, bitmap);
    auto isLit = [&](int64_t x, int64_t y) { // y up
        // Rows are stored from the top, so (10, 60) is looked up in row 59, at the last of the
        // four bytes of its pixel.
        return bitmap->bytes()[(119 - y) * bitmap->layout.bytesPerRow + 4 * x + 3] != 0;
    };
    // These lie on the sides of both squares and halfway between their corners: (25, 25) is the
    // middle of (10, 10) and (40, 40).
    for (auto [x, y] : {std::pair(10, 60), {60, 10}, {40, 60}, {25, 25}, {95, 95}, {25, 95}})
        EXPECT_TRUE(isLit(x, y)) << x << " " << y;
    // (30, 15) is inside the frame but on no edge, so only the outlines of triangles may be drawn.
    // The first two are in the hole.
    for (auto [x, y] : {std::pair(60, 60), {50, 70}, {5, 60}, {30, 15}})
        EXPECT_FALSE(isLit(x, y)) << x << " " << y;
}

TEST(ZDRShapeDrawing, TurnsHuesIntoColours)
{
    struct Case {
        double hue, saturation, brightness, red, green, blue;
    };
    // Hues go round: 1 is red like 0, and 1.25 is the same as 0.25. In the last case the weaker
    // colours get 0.8 * (1 - 0.5) = 0.4.
    for (const Case& each : {Case{0, 1, 1, 1, 0, 0}, {0.25, 1, 1, 0.5, 1, 0}, {0.5, 1, 1, 0, 1, 1},
             {0.75, 1, 1, 0.5, 0, 1}, {1, 1, 1, 1, 0, 0}, {1.25, 1, 1, 0.5, 1, 0},
             {0, 0.5, 0.8, 0.8, 0.4, 0.4}}) {
        double red, green, blue;
        ZDRHSBToRGB(&red, &green, &blue, each.hue, each.saturation, each.brightness);
        EXPECT_NEAR(red, each.red, 1e-12) << each.hue;
        EXPECT_NEAR(green, each.green, 1e-12) << each.hue;
        EXPECT_NEAR(blue, each.blue, 1e-12) << each.hue;
    }
}
