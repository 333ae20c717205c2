/*
 * Builds meshes from single glyphs and from whole texts, and checks them as solids and as
 * pictures. The first tests pass glyphs through createMesh() and mostly hand the result to
 * SolidMesh, which merges vertices at one place, so that closedness, volume and holes can be
 * counted. The last test draws each Sample twice, once by Pango and once from the triangles of a
 * text geometry, and compares the two LetterPictures pixel by pixel. The numbers rely on DejaVu
 * fonts at size 36, on the glyph order of DejaVu Sans and on Pango and the geometry getting equal
 * settings.
 */
#include "SolidMesh.h"
#include "ZandorRuntime/Primitives/Text/ZDRTextFrame.h"
#include "ZandorRuntime/Primitives/ZDRTextGeometry.h"

#include <algorithm>
#include <cairo.h>
#include <gtest/gtest.h>
#include <memory>
#include <pango/pangocairo.h>
#include <random>
#include <set>

// Letters

static HBRef<ZDRMesh> createMesh(HTFont* font, uint16_t glyph, float depth, float chamferRadius)
{
    ZDRShapeParameters parameters;
    parameters.extrusionDepth = depth;
    parameters.chamferRadius = chamferRadius;
    auto shape = ZDRGlyphCreate(font, glyph, parameters);
    return ZDRMeshCreateShape(shape, parameters);
}

struct FaceArea {
    // turnedAway is a part of whole, not an addition to it.
    double whole = 0, turnedAway = 0;
};

// Takes the faces at z and at -z together.
static FaceArea areaOfFaces(const SolidMesh& mesh, double z)
{
    FaceArea area;
    for (auto [a, b, c] : mesh.triangles) {
        ZDRVector3 p = mesh.places[a], q = mesh.places[b], r = mesh.places[c];
        // Compared without a tolerance: triangles that leave the plane, such as those of the
        // sides, are not counted.
        if (std::abs(p.z) != z || q.z != p.z || r.z != p.z)
            continue;
        // Half the cross product is positive for corners that run counterclockwise seen from +z.
        // The back face looks the other way, so its sign is turned. The corners (0,0), (2,0),
        // (0,2) give 2 at the front, but -2 at the back, where they count as turned away.
        double size =
            ((q.x - p.x) * (r.y - p.y) - (q.y - p.y) * (r.x - p.x)) / 2 * (p.z > 0 ? 1 : -1);
        area.whole += std::abs(size);
        area.turnedAway += std::max(-size, 0.);
    }
    return area;
}

TEST(Letters, OfAllKindsAreClosed)
{
    const char* step = std::getenv("VORLANE_EVERY_LETTER"); // takes minutes; else some by chance
    unsigned seed = std::random_device()();
    // Prints the seed with a failure. Put in place of the random one, it picks the same glyphs
    // again.
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    // The index is the chamfer itself, 0, 1 or 3, so the slot for 2 stays unused.
    double whole = 0, turnedAway[4] = {}; // by chamfer
    for (HBString* name : {"DejaVu Sans"_hb, "DejaVu Sans Bold"_hb, "DejaVu Sans Mono"_hb,
             "DejaVu Sans Mono Bold"_hb, "DejaVu Serif"_hb, "DejaVu Serif Bold"_hb}) {
        auto font = HTFontCreate(name, 36);
        // Steps of 1 to 80 glyphs, about 40 on average, leave some 160 numbers for each font.
        for (uint32_t glyph = 0; glyph < 6500; glyph += step ? 1 : 1 + random() % 80) {
            // A glyph without an outline, such as a space, gives nothing to enclose.
            if (HTFontCreateGlyphPath(font, uint16_t(glyph))->elements().empty())
                continue;
            for (float chamfer : {0.f, 1.f, 3.f}) {
                // The mesh may go at the end of this statement, as SolidMesh copies its places and
                // triangles.
                SolidMesh mesh(createMesh(font, uint16_t(glyph), 8, chamfer).get());
                EXPECT_TRUE(mesh.isClosed()) << name->utf8() << " " << glyph << " " << chamfer;
                EXPECT_GT(mesh.volume(), 0) << name->utf8() << " " << glyph << " " << chamfer;
                // A depth of 8 around z = 0 puts the faces at 4 and -4.
                FaceArea area = areaOfFaces(mesh, 4);
                // Summed without a chamfer only, so that all three kinds are measured against the
                // same area.
                whole += chamfer > 0 ? 0 : area.whole;
                turnedAway[int(chamfer)] += area.turnedAway;
            }
        }
    }
    // Triangles of narrow places can fold under a chamfer.
    EXPECT_EQ(turnedAway[0], 0);
    EXPECT_LT(turnedAway[1], 0.001 * whole);
    EXPECT_LT(turnedAway[3], 0.002 * whole);
}

TEST(Letters, HaveTheHolesOfTheirKind)
{
    auto font = HTFontCreate("DejaVu Sans"_hb, 36);
    // Each separate piece adds 2 and each hole takes 2 away: B is 2 - 2 * 2 = -2, i is two pieces
    // and gives 4, and % is a stroke and two rings, 2 + 0 + 0 = 2.
    for (auto [letter, expected] : {std::pair('C', 2), {'A', 0}, {'B', -2}, {'i', 4}, {'%', 2}}) {
        // In this font a glyph's number is the character code less 29: C is 67 and becomes 38.
        auto mesh = createMesh(font, uint16_t(letter - 29), 8, 0);
        SolidMesh solid(mesh);
        std::set<std::pair<uint32_t, uint32_t>> edges;
        for (const auto& triangle : solid.triangles) {
            // Neighbouring triangles run along their common edge in opposite directions. With the
            // smaller number first, the set holds it once.
            for (size_t i = 0; i < 3; i++)
                edges.insert(std::minmax({triangle[i], triangle[(i + 1) % 3]}));
        }
        EXPECT_EQ(
            int(solid.places.size()) - int(edges.size()) + int(solid.triangles.size()), expected)
            << letter;
    }
}

TEST(Letters, HaveNormalsThatAgreeWithTheirTriangles)
{
    auto font = HTFontCreate("DejaVu Sans"_hb, 36);
    // By the same offset of 29 these are the characters from ! (33) to ~ (126).
    for (uint16_t glyph = 4; glyph < 98; glyph++) {
        auto mesh = createMesh(font, glyph, 8, 0);
        ZDRVertexReader positions(
            ZDRMeshGetSourceWithSemanticAtIndex(mesh, kZDRMeshSemanticVertex, 0));
        ZDRVertexReader normals(
            ZDRMeshGetSourceWithSemanticAtIndex(mesh, kZDRMeshSemanticNormal, 0));
        for (int64_t i = 0; i < ZDRMeshGetElementsCount(mesh); i++) {
            // Positions and normals are read with the same index, so an element's corner number
            // serves both readers.
            ZDRIndexReader reader(ZDRMeshGetElementAtIndex(mesh, i), positions.count());
            reader.forEachTriangle([&](int64_t, uint32_t a, uint32_t b, uint32_t c) {
                ZDRVector3 cross;
                ZDRVector3CrossProduct(positions.vector3(b) - positions.vector3(a),
                    positions.vector3(c) - positions.vector3(a), &cross);
                for (uint32_t corner : {a, b, c}) {
                    // The cross product points to the side from which the corners run
                    // counterclockwise. A positive product with the normal means less than a right
                    // angle between them; a triangle without area gives 0 and fails.
                    EXPECT_GT(ZDRVector3Dot(cross, normals.vector3(corner)), 0) << glyph;
                    EXPECT_NEAR(ZDRVector3Length(normals.vector3(corner)), 1, 1e-6);
                }
            });
        }
    }
}

// Pictures

static constexpr int kWidth = 1100, kHeight = 800, kScale = 4;

class LetterPicture {
public:
    LetterPicture()
    {
        // Without smoothing a pixel is either covered or not, which lets at() answer with a bool.
        cairo_set_antialias(context, CAIRO_ANTIALIAS_NONE);
        // Drawing is done in units of the text. The picture is 275 units wide and 200 high, enough
        // for the samples with a width of 250.
        cairo_scale(context, kScale, kScale);
    }
    ~LetterPicture()
    {
        cairo_destroy(context);
        cairo_surface_destroy(surface);
    }
    bool at(int x, int y) const
    {
        // Rows may be padded, so they are reached by the stride and not by the width. Nothing
        // checks x and y, and callers have to stay inside the picture.
        const unsigned char* row =
            cairo_image_surface_get_data(surface) + y * cairo_image_surface_get_stride(surface);
        return row[x] != 0;
    }

    // Declared before the context, which is created from it.
    cairo_surface_t* surface = cairo_image_surface_create(CAIRO_FORMAT_A8, kWidth, kHeight);
    cairo_t* context = cairo_create(surface);
};

struct Sample {
    const char* text;
    double width; // 0: as wide as the text
    bool wrapped;
    // An alignment if wrapped, otherwise a truncation. Without a width it makes no difference to
    // Pango.
    int32_t mode;
};

static void drawWithPango(const Sample& sample, LetterPicture& picture)
{
    // A lambda without captures, whose type the pointers below can create by themselves; this
    // needs C++20.
    auto release = [](auto* object) { g_object_unref(object); };
    std::unique_ptr<PangoContext, decltype(release)> context(
        pango_cairo_create_context(picture.context));
    cairo_font_options_t* options = cairo_font_options_create();
    // Hinting and rounding would move outlines and advances to whole pixels, and the letters would
    // no longer lie where the unrounded geometry has them.
    cairo_font_options_set_hint_style(options, CAIRO_HINT_STYLE_NONE);
    cairo_font_options_set_hint_metrics(options, CAIRO_HINT_METRICS_OFF);
    pango_cairo_context_set_font_options(context.get(), options);
    cairo_font_options_destroy(options);
    pango_context_set_round_glyph_positions(context.get(), false);
    std::unique_ptr<PangoLayout, decltype(release)> layout(pango_layout_new(context.get()));
    PangoFontDescription* font = pango_font_description_from_string("DejaVu Sans");
    // An absolute size does not depend on the resolution, as one in points would, and so equals
    // the 36 given to HTFontCreate.
    pango_font_description_set_absolute_size(font, 36 * PANGO_SCALE);
    pango_layout_set_font_description(layout.get(), font);
    pango_font_description_free(font);
    pango_layout_set_text(layout.get(), sample.text, -1);
    // Without this call the layout has no limit and stays on one line.
    if (sample.width)
        pango_layout_set_width(layout.get(), int(sample.width * PANGO_SCALE));
    if (sample.wrapped) {
        pango_layout_set_alignment(layout.get(),
            sample.mode == kZDRTextAlignmentCenter ? PANGO_ALIGN_CENTER : PANGO_ALIGN_LEFT);
        pango_layout_set_justify(layout.get(), sample.mode == kZDRTextAlignmentJustified);
    } else if (sample.width) {
        pango_layout_set_ellipsize(layout.get(),
            sample.mode == kZDRTextTruncationStart     ? PANGO_ELLIPSIZE_START
                : sample.mode == kZDRTextTruncationEnd ? PANGO_ELLIPSIZE_END
                                                       : PANGO_ELLIPSIZE_MIDDLE);
    }
    pango_cairo_layout_path(picture.context, layout.get());
    cairo_fill(picture.context);
}

static void drawAsMesh(const Sample& sample, LetterPicture& picture)
{
    auto text = ZDRTextGeometryCreate();
    ZDRTextGeometrySetString(text, HBStringCreate(sample.text).get());
    ZDRTextGeometrySetFont(text, HTFontCreate("DejaVu Sans"_hb, 36).get());
    // At a scale of 4 this is 0.2 pixels, little enough for curves to fall on the same pixels.
    ZDRShapeGeometrySetFlatness(text, 0.05);
    ZDRTextGeometrySetWrapped(text, sample.wrapped);
    // Both setters get the same number, as in drawWithPango(), where wrapped decides which meaning
    // it has.
    ZDRTextGeometrySetAlignmentMode(text, sample.mode);
    ZDRTextGeometrySetTruncationMode(text, sample.mode);
    ZDRTextGeometrySetCustomContainerFrame(text, {0, 0, sample.width, kHeight / kScale});
    // The frame above is set even with a width of 0; this switch keeps it from being used then.
    ZDRTextGeometrySetUseCustomContainerFrame(text, sample.width > 0);
    ZDRMesh* mesh = ZDRGeometryGetMesh(text);
    // In the mesh y grows upwards, in the picture downwards, so each y is taken from the top. That
    // is the upper edge of the container, 200, or the height of the text if there is no container.
    double top = kHeight / kScale;
    if (!sample.width)
        top = HTAttributedStringGetSize(HTAttributedStringCreate(HBStringCreate(sample.text).get(),
                                            HTFontCreate("DejaVu Sans"_hb, 36).get())
                                            .get())
                  .height;
    SolidMesh solid(mesh);
    for (const auto& triangle : solid.triangles) {
        for (uint32_t corner : triangle)
            cairo_line_to(picture.context, solid.places[corner].x, top - solid.places[corner].y);
        cairo_close_path(picture.context);
        // Closing leaves the pen at the first corner. Without a new path, the next triangle would
        // begin with a line from there.
        cairo_new_sub_path(picture.context);
    }
    cairo_fill(picture.context);
}

TEST(Letters, LookAsPangoDrawsThem)
{
    const char* words = "one two three four five six seven";
    // Besides plain words there are marks above and below a letter, right-to-left text mixed with
    // Latin, and a tab.
    const Sample samples[] = {
        {"AVA office", 0, false, 0},
        {"q\u0323\u0303 \u00e9", 0, false, 0},
        {"\u0633\u064e\u0644\u0627\u0645 abc", 0, false, 0},
        {"a\tb", 0, false, 0},
        {words, 250, true, kZDRTextAlignmentLeft},
        {words, 250, true, kZDRTextAlignmentCenter},
        {words, 250, true, kZDRTextAlignmentJustified},
        {words, 250, false, kZDRTextTruncationStart},
        {words, 250, false, kZDRTextTruncationEnd},
        {words, 250, false, kZDRTextTruncationMiddle},
    };
    for (const Sample& sample : samples) {
        LetterPicture expected, actual;
        drawWithPango(sample, expected);
        drawAsMesh(sample, actual);
        int lit = 0, different = 0, inside = 0;
        // The outermost pixels are left out, because the neighbours of each differing pixel are
        // read below.
        for (int y = 1; y < kHeight - 1; y++) {
            for (int x = 1; x < kWidth - 1; x++) {
                lit += expected.at(x, y);
                if (expected.at(x, y) == actual.at(x, y))
                    continue;
                different++;
                // Stays true if all nine expected pixels around this one are alike, so that it is
                // not at the edge of a letter. The index i runs over the square: 0 is up left, 4
                // the pixel itself, 5 its right neighbour.
                bool isInside = true;
                for (int i = 0; i < 9; i++)
                    isInside &= expected.at(x + i % 3 - 1, y + i / 3 - 1) == expected.at(x, y);
                inside += isInside;
            }
        }
        // Two empty pictures would agree perfectly, so the expected one has to show something.
        EXPECT_GT(lit, 1000) << sample.text;
        // Edges may differ by rounding, up to one pixel in a hundred lit ones: 5000 lit pixels
        // allow 50.
        EXPECT_LE(different, lit / 100) << sample.text << " " << sample.mode;
        // A difference away from any edge means a missing, additional or displaced part, and not
        // one is allowed.
        EXPECT_EQ(inside, 0) << sample.text << " " << sample.mode;
    }
}
