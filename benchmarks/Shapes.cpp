// Solid letters beside those of OpenSceneGraph, and solid shapes of many points beside the mere
// triangles of GLU's tessellator.

#include "ZandorRuntime/Primitives/ZDRShape.h"
#include "ZandorRuntime/Primitives/ZDRTextGeometry.h"

#include <GL/glu.h>
#include <benchmark/benchmark.h>
#include <cmath>
#include <fontconfig/fontconfig.h>
#include <malloc.h>
#include <numbers>
#include <osgText/Font>
#include <osgText/Text3D>
#include <random>

// Both get their memory back at once: fresh pages would take longer than the work.
static const int memoryIsKept =
    mallopt(M_MMAP_THRESHOLD, 1 << 30) + mallopt(M_TRIM_THRESHOLD, 1 << 30);

// Letters

static std::string makeText()
{
    // There are 44 letters, and 7 has no factor in common with 44, so steps of 7 (a, h, o, v, ...)
    // reach all of them before one repeats. Every 50th character is a line break, which makes 40
    // lines of 49 letters in 2,000 characters.
    const std::string letters = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQR";
    std::string text;
    for (size_t i = 0; text.size() < 2000; i++)
        text += i % 50 == 49 ? '\n' : letters[i * 7 % letters.size()];
    return text;
}

// Each run has another depth, which nothing that was made before fits.
static double nextDepth()
{
    static int runs = 0;
    // Goes from 4 to 4.999 and starts over after 1,000 calls. The counter is shared by all the
    // letter benchmarks, so each carries on where the one before stopped.
    return 4 + 0.001 * (runs++ % 1000);
}

static void makeLetters(benchmark::State& state, double chamferRadius)
{
    std::string string = makeText();
    auto font = HTFontCreate("DejaVu Sans"_hb, 36);
    int64_t vertices = 0;
    for (auto _ : state) {
        auto text = ZDRTextGeometryCreate();
        ZDRTextGeometrySetString(text, HBStringCreate(string).get());
        ZDRTextGeometrySetFont(text, font);
        ZDRShapeGeometrySetFlatness(text, 0.05);
        ZDRShapeGeometrySetChamferRadius(text, chamferRadius);
        ZDRShapeGeometrySetExtrusionDepth(text, nextDepth());
        // The mesh is asked for inside the loop and after all the settings, so that its making is
        // timed and the count is that of the finished text.
        vertices = ZDRMeshSourceGetCount(ZDRMeshGetSourceWithSemanticAtIndex(
            ZDRGeometryGetMesh(text), kZDRMeshSemanticVertex, 0));
    }
    state.counters["vertices"] = double(vertices);
}
BENCHMARK_CAPTURE(makeLetters, straight, 0)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(makeLetters, chamfered, 1)->Unit(benchmark::kMillisecond);

// Asks fontconfig for the file of the font that makeLetters uses by name, since OpenSceneGraph is
// given a path. The match is the nearest font installed, so on a machine without DejaVu Sans this
// is the path of another one.
static std::string findFontFile()
{
    FcPattern* pattern = FcNameParse(reinterpret_cast<const FcChar8*>("DejaVu Sans:style=Book"));
    // Both substitutions have to be done before FcFontMatch, which expects a pattern completed by
    // the configuration and the defaults.
    FcConfigSubstitute(nullptr, pattern, FcMatchPattern);
    FcDefaultSubstitute(pattern);
    FcResult result;
    FcPattern* match = FcFontMatch(nullptr, pattern, &result);
    FcChar8* file = nullptr;
    FcPatternGetString(match, FC_FILE, 0, &file);
    // The name belongs to `match`, so it is copied before the match is destroyed.
    std::string path(reinterpret_cast<char*>(file));
    FcPatternDestroy(match);
    FcPatternDestroy(pattern);
    return path;
}

static void makeLettersWithOSG(benchmark::State& state, bool chamfered)
{
    std::string string = makeText();
    osg::ref_ptr<osgText::Font> font = osgText::readRefFontFile(findFontFile());
    size_t vertices = 0;
    for (auto _ : state) {
        osg::ref_ptr<osgText::Style> style = new osgText::Style;
        // OpenSceneGraph takes the thickness as a share of the character size: a depth of 4 at
        // size 36 is 0.111. Dividing by 36 gives these letters the depth that makeLetters would
        // use.
        style->setThicknessRatio(float(nextDepth() / 36));
        if (chamfered) {
            osg::ref_ptr<osgText::Bevel> bevel = new osgText::Bevel;
            bevel->roundedBevel2(0.25f);
            // Also a share of the size: 1/36 of 36 is one unit, like the chamfer radius of 1 in
            // makeLetters.
            bevel->setBevelThickness(1.f / 36);
            style->setBevel(bevel);
        }
        osg::ref_ptr<osgText::Text3D> text = new osgText::Text3D;
        text->setFont(font);
        text->setCharacterSize(36);
        text->setStyle(style);
        text->setText(string);
        benchmark::DoNotOptimize(text->getBoundingBox());
        // Starts again in each run, so that the counter gives the vertices of one text and not the
        // sum over all runs.
        vertices = 0;
        for (char letter : string) {
            osgText::Glyph3D* glyph =
                font->getGlyph3D(osgText::FontResolution(32, 32), unsigned(letter));
            if (glyph && letter != '\n')
                vertices += glyph->getGlyphGeometry(style)->getVertexArray()->getNumElements();
        }
    }
    state.counters["vertices"] = double(vertices);
}
BENCHMARK_CAPTURE(makeLettersWithOSG, straight, false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(makeLettersWithOSG, chamfered, true)->Unit(benchmark::kMillisecond);

// Shapes of 10,000 points

enum Outline { Circle, RoughCircle, Rows };

static std::vector<HGPoint> makeOutline(Outline outline)
{
    constexpr int kCount = 10000;
    // The fixed seed gives the same rough circle on every call, so makeShape and
    // makeTrianglesWithGLU work on equal points.
    std::mt19937 random(1);
    std::uniform_real_distribution<> radii(0.8, 1);
    std::vector<HGPoint> points;
    for (int i = 0; i < kCount; i++) {
        if (outline == Rows) { // one straight, one bent
            // x runs from 0 to 4999 along the straight row and then from 4999 back to 0 along the
            // bent one. Turning back keeps the outline from crossing itself when it is closed.
            double x = i < kCount / 2 ? i : kCount - 1 - i;
            // Zero at x = 0 and highest in the middle: 2500 * 2500 * 1e-4 = 625, so the bent row
            // rises from 2000 to 2625.
            double bend = x * (kCount / 2. - x) * 1e-4;
            points.push_back({x, i < kCount / 2 ? 0 : 2000 + bend});
        } else {
            double angle = 2 * std::numbers::pi * i / kCount;
            // The rough radius jumps between 800 and 1000 from point to point, but the angle only
            // grows, so this outline doesn't cross itself either.
            double radius = 1000 * (outline == Circle ? 1 : radii(random));
            points.push_back({radius * std::cos(angle), radius * std::sin(angle)});
        }
    }
    return points;
}

static void makeShape(benchmark::State& state, Outline outline)
{
    ZDRShapeParameters parameters;
    parameters.path = HGPathCreate();
    for (HGPoint point : makeOutline(outline))
        parameters.path->lineTo(point);
    parameters.path->close();
    parameters.extrusionDepth = 1;
    // The path is ready before the loop; the shape and its mesh are both made anew in each run.
    for (auto _ : state)
        benchmark::DoNotOptimize(ZDRMeshCreateShape(ZDRShapeCreate(parameters).get(), parameters));
}
BENCHMARK_CAPTURE(makeShape, circle, Circle)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(makeShape, rough, RoughCircle)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(makeShape, rows, Rows)->Unit(benchmark::kMillisecond);

static void makeTrianglesWithGLU(benchmark::State& state, Outline outline)
{
    std::vector<HGPoint> points = makeOutline(outline);
    // Holds addresses of elements of `points`, which must therefore not grow or move while these
    // are in use.
    std::vector<void*> corners;
    GLUtesselator* tessellator = gluNewTess();
    // GLU takes all its callbacks as one untyped kind of function pointer. The plus sign before
    // each lambda turns it into a plain function pointer, without which the cast would not
    // compile.
    auto setCallback = [tessellator](GLenum which, auto function) {
        gluTessCallback(tessellator, which, reinterpret_cast<_GLUfuncptr>(function));
    };
    setCallback(
        GLU_TESS_BEGIN, +[](GLenum) {});
    setCallback(
        GLU_TESS_EDGE_FLAG, +[](GLboolean) {}); // asks for single triangles
    // The DATA form also passes on the pointer given to gluTessBeginPolygon, which is how the
    // callback reaches `corners` without a global. No combine callback is set: GLU needs one for
    // new points where edges cross, and these outlines have no crossings.
    setCallback(
        GLU_TESS_VERTEX_DATA, +[](void* corner, void* corners) {
            static_cast<std::vector<void*>*>(corners)->push_back(corner);
        });
    for (auto _ : state) {
        // Keeps the capacity, so after the first run the vector no longer has to grow.
        corners.clear();
        // All the points lie in the xy plane; with the normal given, GLU need not work it out from
        // them.
        gluTessNormal(tessellator, 0, 0, 1);
        gluTessBeginPolygon(tessellator, &corners);
        gluTessBeginContour(tessellator);
        for (HGPoint& point : points) {
            double location[] = {point.x, point.y, 0};
            gluTessVertex(tessellator, location, &point);
        }
        gluTessEndContour(tessellator);
        gluTessEndPolygon(tessellator);
        benchmark::DoNotOptimize(corners.data());
    }
    gluDeleteTess(tessellator);
    // The vector was last cleared at the start of the final run, so this counts one run. Three
    // corners make a triangle because the edge flag callback rules out strips and fans.
    state.counters["triangles"] = double(corners.size()) / 3;
}
BENCHMARK_CAPTURE(makeTrianglesWithGLU, circle, Circle)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(makeTrianglesWithGLU, rough, RoughCircle)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(makeTrianglesWithGLU, rows, Rows)->Unit(benchmark::kMillisecond);

BENCHMARK_MAIN();
