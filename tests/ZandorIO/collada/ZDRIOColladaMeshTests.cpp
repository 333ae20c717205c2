/*
 * Loads documents with small meshes and compares the corners that come out with those written in
 * the text. Most tests go one way: build sources, vertices and primitives as text, wrap them in a
 * document, load it, and walk the elements through their indices. They look at values per corner
 * and not at the indices themselves, so that the loader may merge, split or reorder vertices. The
 * later tests turn to shared, missing and broken data, where the rest of the mesh or of the
 * document must survive.
 */
#include "PeakMemory.h"
#include "ZandorIO/collada/ColladaText.h"
#include "ZandorRuntime/Core/ZDREffectCommonProfileBindInfo.h"

#include <cmath>

// Eight positions, six normals, and twelve triangles with indices for both.
static std::string makeCube()
{
    std::vector<double> positions, normals, indexes;
    // Bit k of the number chooses the sign on axis k, so corner 5, binary 101, is (1, -1, 1).
    for (int i = 0; i < 8; i++) {
        for (int axis = 0; axis < 3; axis++)
            positions.push_back(i >> axis & 1 ? 1 : -1);
    }
    // Sides come in pairs for each axis, the negative one first: side 3 is the positive side of
    // axis 1.
    for (int side = 0; side < 6; side++) {
        int axis = side / 2, high = side % 2;
        for (int k = 0; k < 3; k++)
            normals.push_back(k == axis ? (high ? 1 : -1) : 0);
        // Adding a or b to a corner's number moves it along one of the two axes within the side.
        // Side 1 has base 1, a = 2 and b = 4, which gives the triangles 1 3 7 and 1 7 5.
        int a = 1 << (axis + 1) % 3, b = 1 << (axis + 2) % 3, base = high << axis;
        for (int corner : {base, base + a, base + a + b, base, base + a + b, base + b}) {
            indexes.push_back(corner);
            indexes.push_back(side);
        }
    }
    // Positions are at offset 0 and normals at offset 1, which is why the list alternates between
    // corner and side.
    return colladaSource("p", 3, positions) + colladaSource("n", 3, normals)
        + colladaVertices("v", colladaInput("POSITION", "p")) + "<triangles count=\"12\">"
        + colladaInput("VERTEX", "v", 0) + colladaInput("NORMAL", "n", 1) + "<p>"
        + colladaList(indexes) + "</p></triangles>";
}

TEST(ZDRIOColladaMeshes, GiveEachCornerOfACubeItsNormal)
{
    auto loaded = loadText(colladaMeshDocument(makeCube()));
    EXPECT_EQ(loaded.reports,
        (std::vector<LoadReport>{{0, 4, 0}, {0.5f, 12, 0}, {0.7f, 12, 0}, {1, 16, 0}}));
    auto mesh = meshOf(loaded.scene, "n");
    ASSERT_TRUE(mesh);
    // Each of the 8 positions meets three sides with different normals, which makes 24 vertices.
    // Corners that agree in both are shared, or there would be 36.
    EXPECT_EQ(ZDRMeshSourceGetCount(ZDRMeshGetVertices(mesh)), 24);
    uint32_t width = 0;
    auto indexes = ZDRMeshElementGetIndexes(ZDRMeshGetElementAtIndex(mesh, 0), &width);
    // 24 vertices fit into indices of one byte, so 12 triangles take 36 bytes.
    EXPECT_EQ(width, 1u);
    EXPECT_EQ(indexes->length(), 36);
    auto positions = cornersOf(mesh, 0, ZDRMeshGetVertices(mesh));
    auto normals = cornersOf(mesh, 0, ZDRMeshGetNormals(mesh));
    ASSERT_EQ(positions.size(), 36u);
    for (size_t i = 0; i < 36; i++) {
        // The document lists two triangles for each side, whose corners all lie on it.
        EXPECT_EQ(ZDRVector3Dot(positions[i], normals[i]), 1) << i;
        // i / 6 * 6 is the first corner of the same side, as a side has six.
        EXPECT_EQ(normals[i], normals[i / 6 * 6]) << i;
        // Twelve corners share an axis and six a side. Corner 30 has axis 2 and side 5, so its z
        // must be 1. Indexing from x relies on x, y and z lying one after the other in memory.
        EXPECT_EQ((&normals[i].x)[i / 12], i / 6 % 2 ? 1 : -1) << i;
    }
}

// Writes one group that reads the vertices "v" at offset 0. The count is taken on trust from the
// caller and isn't worked out from the lists.
static std::string primitives(const char* kind, int count, const std::string& lists)
{
    std::string name(kind);
    return "<" + name + " count=\"" + std::to_string(count) + "\">" + colladaInput("VERTEX", "v", 0)
        + lists + "</" + name + ">";
}

// Positions (0, 0, 0), (1, 0, 0) and so on, so that x is the document's index. They lie on an arc,
// so that polygons of them are convex.
TEST(ZDRIOColladaMeshes, ReadEveryKindOfPrimitive)
{
    std::vector<double> positions;
    // The y values are 0, -6, -10, -12, -12, -10 and -6, a bowl that is passed counterclockwise.
    for (int i = 0; i < 7; i++)
        positions.insert(positions.end(), {double(i), -double(i * (7 - i)), 0});
    struct Case {
        std::string primitives;
        std::vector<double> corners;
    };
    // Polygons and fans are expected as triangles around their first corner, so 0 1 2 3 becomes 0
    // 1 2 and 0 2 3. A line strip becomes separate lines, which repeats its inner corners.
    const Case cases[] = {
        {primitives("triangles", 1, "<p>2 1 0</p>"), {2, 1, 0}},
        {primitives("polylist", 2, "<vcount>4 3</vcount><p>0 1 2 3 4 5 6</p>"),
            {0, 1, 2, 0, 2, 3, 4, 5, 6}},
        {primitives("polygons", 2, "<p>0 1 2 3</p><p>4 5 6</p>"), {0, 1, 2, 0, 2, 3, 4, 5, 6}},
        {primitives("trifans", 1, "<p>0 1 2 3</p>"), {0, 1, 2, 0, 2, 3}},
        {primitives("lines", 1, "<p>3 5</p>"), {3, 5}},
        {primitives("linestrips", 1, "<p>0 1 2</p>"), {0, 1, 1, 2}},
    };
    for (const auto& [text, expected] : cases) {
        auto loaded = loadText(colladaMeshDocument(colladaSimpleMesh(positions, text)));
        auto mesh = meshOf(loaded.scene, "n");
        ASSERT_TRUE(mesh) << text;
        ASSERT_EQ(ZDRMeshGetElementsCount(mesh), 1) << text;
        std::vector<double> corners;
        // x alone tells which position of the document a corner came from.
        for (const auto& corner : cornersOf(mesh, 0, ZDRMeshGetVertices(mesh)))
            corners.push_back(corner.x);
        EXPECT_EQ(corners, expected) << text;
    }
}

TEST(ZDRIOColladaMeshes, JoinStripsWithoutTurningThemOver)
{
    std::vector<double> positions;
    for (int i = 0; i < 7; i++)
        positions.insert(positions.end(), {double(i), 0, 0});
    // The second strip has too few corners for a triangle and the third has none, so both must
    // vanish.
    auto text = primitives("tristrips", 4, "<p>0 1 2</p><p>3 4</p><p></p><p>3 4 5 6</p>");
    auto loaded = loadText(colladaMeshDocument(colladaSimpleMesh(positions, text)));
    auto mesh = meshOf(loaded.scene, "n");
    ASSERT_TRUE(mesh);
    auto element = ZDRMeshGetElementAtIndex(mesh, 0);
    ASSERT_TRUE(element);
    EXPECT_EQ(ZDRMeshElementGetType(element), kZDRMeshElementTriangleStrip);
    std::vector<double> places;
    for (int64_t i = 0; i < ZDRMeshElementGetIndexCount(element); i++)
        places.push_back(
            valueAt(ZDRMeshGetVertices(mesh), ZDRMeshElementGetIndex(element, i, 0)).x);
    // Repeated corners join the strips through triangles without area. In a strip every other
    // triangle is wound the other way, so the second strip must begin at an even place. 2 and 3
    // doubled would put it at place 5; one more 2 moves it to 6.
    EXPECT_EQ(places, (std::vector<double>{0, 1, 2, 2, 2, 3, 3, 4, 5, 6}));
}

// The area seen from above, positive if the corners run counterclockwise and 0 if they lie on a
// line. (0, 0), (2, 0), (0, 2) gives 2. z is ignored.
static double areaOf(const ZDRVector3& a, const ZDRVector3& b, const ZDRVector3& c)
{
    return ((b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x)) / 2;
}

// Polygons in the plane z = 5, and a place that they leave free.
TEST(ZDRIOColladaMeshes, FillPolygonsAndLeaveOutTheirHoles)
{
    struct Case {
        std::vector<double> places;
        std::string text;
        double area;
        ZDRVector3 free;
    };
    // The first is an L: a square of area 4 without its upper right quarter, so 3. It starts at
    // corner 1, from where a simple fan would contain the triangle 1 3 4 with area -0.5. The
    // second is a square of 16 with a hole of 4, so 12.
    const Case cases[] = {
        {{0, 0, 2, 0, 2, 1, 1, 1, 1, 2, 0, 2}, "<p>1 2 3 4 5 0</p>", 3, {1.5, 1.5, 5}},
        {{0, 0, 4, 0, 4, 4, 0, 4, 1, 1, 3, 1, 3, 3, 1, 3}, "<ph><p>0 1 2 3</p><h>4 5 6 7</h></ph>",
            12, {2, 2, 5}},
    };
    for (const auto& [places, text, area, free] : cases) {
        std::vector<double> positions;
        for (size_t i = 0; i < places.size(); i += 2)
            positions.insert(positions.end(), {places[i], places[i + 1], 5});
        auto loaded = loadText(
            colladaMeshDocument(colladaSimpleMesh(positions, primitives("polygons", 1, text))));
        auto mesh = meshOf(loaded.scene, "n");
        ASSERT_TRUE(mesh);
        auto corners = cornersOf(mesh, 0, ZDRMeshGetVertices(mesh));
        double sum = 0;
        for (size_t i = 0; i + 2 < corners.size(); i += 3) {
            auto a = corners[i], b = corners[i + 1], c = corners[i + 2];
            // A triangle that is turned over or has no area would fail here, and couldn't make up
            // for another in the sum.
            EXPECT_GT(areaOf(a, b, c), 0) << text;
            // The free place is inside a triangle if it lies to the left of all three edges.
            EXPECT_FALSE(areaOf(a, b, free) > 0 && areaOf(b, c, free) > 0 && areaOf(c, a, free) > 0)
                << text;
            sum += areaOf(a, b, c);
        }
        // With all areas positive, a gap would make the sum too small and an overlap too large.
        EXPECT_NEAR(sum, area, 1e-9) << text;
    }
}

TEST(ZDRIOColladaMeshes, KeepMaterialsWithTheirElementsWhenOneIsDropped)
{
    std::string materials = "<library_materials>";
    for (const char* name : {"red", "green", "blue"})
        materials += "<material id=\"" + std::string(name) + "\" name=\"" + name + "\"/>";
    // The first space follows the name of the tag, so the material becomes its first attribute.
    auto group = [](const char* kind, const char* material, const char* lists) {
        std::string text = primitives(kind, 1, lists);
        return text.insert(text.find(' '), " material=\"" + std::string(material) + "\"");
    };
    // The "green" group uses index 3 although there are three positions, so it is the one to be
    // dropped. The lines name a material that the library doesn't have.
    auto text = group("lines", "nobody's", "<p>0 1</p>") + group("triangles", "red", "<p>0 1 2</p>")
        + group("polylist", "green", "<vcount>3</vcount><p>0 1 3</p>")
        + group("polygons", "blue", "<p>2 1 0</p>");
    auto loaded = loadText(colladaMeshDocument(
        colladaSimpleMesh({0, 0, 0, 1, 0, 0, 0, 1, 0}, text), materials + "</library_materials>"));
    auto mesh = meshOf(loaded.scene, "n");
    ASSERT_TRUE(mesh);
    ASSERT_EQ(ZDRMeshGetElementsCount(mesh), 3);
    auto geometry = ZDRNodeGetGeometry(findNode(loaded.scene, "n"));
    // An unknown material still takes up a place, here one without a name, so that the later ones
    // don't move.
    EXPECT_FALSE(ZDRMaterialGetName(ZDRGeometryGetMaterialAtIndex(geometry, 0)));
    for (int64_t i = 1; i < 3; i++) {
        // "red" begins at position 0 with y = 0, and "blue" at position 2 with y = 1. This shows
        // that the geometry moved up together with the material.
        EXPECT_EQ(cornersOf(mesh, i, ZDRMeshGetVertices(mesh))[0].y, i - 1) << i;
        auto name = ZDRMaterialGetName(ZDRGeometryGetMaterialAtIndex(geometry, i));
        ASSERT_TRUE(name) << i;
        // If just the element were dropped and not its material, "green" would stand at 2.
        EXPECT_EQ(name->text(), i == 1 ? "red" : "blue");
    }
}

TEST(ZDRIOColladaMeshes, FindPositionsBetweenOtherValues)
{
    // Position i starts at number 2 + 4 * i, so position 2 begins at number 10 and is (7, 8, 10).
    // The nines are fillers that must not turn up in the result.
    auto mesh = colladaSource("p", 3, {9, 9, 1, 2, 3, 9, 4, 5, 6, 9, 7, 8, 10, 9},
                    "count=\"3\" offset=\"2\" stride=\"4\"")
        + colladaVertices("v", colladaInput("POSITION", "p"))
        + primitives("triangles", 1, "<p>2 1 0</p>");
    auto loaded = loadText(colladaMeshDocument(mesh));
    ASSERT_TRUE(meshOf(loaded.scene, "n"));
    EXPECT_EQ(
        cornersOf(meshOf(loaded.scene, "n"), 0, ZDRMeshGetVertices(meshOf(loaded.scene, "n"))),
        (std::vector<ZDRVector3>{{7, 8, 10}, {4, 5, 6}, {1, 2, 3}}));
}

TEST(ZDRIOColladaMeshes, SkipNumbersWithoutANameBesideNamedOnes)
{
    std::string source = colladaSource("p", 4, {1, 9, 2, 3, 4, 9, 5, 6, 7, 9, 8, 10});
    // The search finds the first parameter that has no name attribute yet; each replacement hides
    // one from the next round. So the four get their names in order, and the second an empty one.
    for (const char* name : {"X", "", "Y", "Z"}) {
        static constexpr std::string_view kUnnamed = "<param type";
        source.replace(source.find(kUnnamed), kUnnamed.size(),
            "<param name=\"" + std::string(name) + "\" type");
    }
    auto mesh = source + colladaVertices("v", colladaInput("POSITION", "p"))
        + primitives("triangles", 1, "<p>0 1 2</p>");
    auto loaded = loadText(colladaMeshDocument(mesh));
    ASSERT_TRUE(meshOf(loaded.scene, "n"));
    // The second number of each four is left out, and Y and Z close up behind X.
    EXPECT_EQ(
        cornersOf(meshOf(loaded.scene, "n"), 0, ZDRMeshGetVertices(meshOf(loaded.scene, "n"))),
        (std::vector<ZDRVector3>{{1, 2, 3}, {4, 5, 6}, {7, 8, 10}}));
}

TEST(ZDRIOColladaMeshes, LetSetsOfCoordinatesShareASource)
{
    // Both sets read "t", but through offsets 1 and 2 with different indices. Set 0 takes 0, 1, 2
    // and set 1 takes 2, 1, 0, so one source has to give two different orders.
    auto text = colladaSource("t", 2, {1, 0, 2, 0, 3, 0})
        + colladaSimpleMesh({0, 0, 0, 1, 0, 0, 0, 1, 0},
            "<triangles count=\"1\">" + colladaInput("VERTEX", "v", 0)
                + colladaInput("TEXCOORD", "t", 1, 0) + colladaInput("TEXCOORD", "t", 2, 1)
                + "<p>0 0 2 1 1 1 2 2 0</p></triangles>");
    auto loaded = loadText(colladaMeshDocument(text));
    auto mesh = meshOf(loaded.scene, "n");
    ASSERT_TRUE(mesh);
    for (auto [set, first] : {std::pair{0, 1}, {1, 3}}) {
        auto places = cornersOf(
            mesh, 0, ZDRMeshGetSourceWithSemanticAtIndex(mesh, kZDRMeshSemanticTexcoord, set));
        EXPECT_EQ(places[0].x, first);
        EXPECT_EQ(places[1].x, 2);
        // The sets run 1, 2, 3 and 3, 2, 1, so the first and last values add up to 4.
        EXPECT_EQ(places[2].x, 4 - first);
    }
}

// Two triangles with sources of their own. The second has no colours, and calls its coordinates
// set 1.
TEST(ZDRIOColladaMeshes, ShowEachGroupWithItsOwnValues)
{
    // Each corner has one index for the position and one shared by the other inputs. The latter is
    // 0, as those sources hold a single value.
    auto group = [](const std::string& inputs) {
        return "<triangles count=\"1\">" + colladaInput("VERTEX", "v", 0) + inputs
            + "<p>0 0 1 0 2 0</p></triangles>";
    };
    auto text = colladaSource("n", 3, {0, 0, 1}) + colladaSource("m", 3, {0, 1, 0})
        + colladaSource("c", 3, {0.5, 0, 0}) + colladaSource("s", 2, {5, 0})
        + colladaSource("t", 2, {7, 0})
        + colladaSimpleMesh({0, 0, 0, 1, 0, 0, 0, 1, 0},
            group(colladaInput("NORMAL", "n", 1) + colladaInput("COLOR", "c", 1)
                + colladaInput("TEXCOORD", "s", 1, 0))
                + group(colladaInput("NORMAL", "m", 1) + colladaInput("TEXCOORD", "t", 1, 1)));
    auto loaded = loadText(colladaMeshDocument(text));
    auto mesh = meshOf(loaded.scene, "n");
    ASSERT_TRUE(mesh);
    ASSERT_EQ(ZDRMeshGetElementsCount(mesh), 2);
    auto geometry = ZDRNodeGetGeometry(findNode(loaded.scene, "n"));
    for (int i = 0; i < 2; i++) {
        auto valueOf = [&](ZDRMeshSourceSemantic semantic, int64_t set) {
            return cornersOf(mesh, i, ZDRMeshGetSourceWithSemanticAtIndex(mesh, semantic, set))[0];
        };
        EXPECT_EQ(
            valueOf(kZDRMeshSemanticNormal, 0), (i ? ZDRVector3{0, 1, 0} : ZDRVector3{0, 0, 1}));
        // The group without colours must show white, and not the colour of its neighbour.
        EXPECT_EQ(
            valueOf(kZDRMeshSemanticColor, 0), (i ? ZDRVector3{1, 1, 1} : ZDRVector3{0.5, 0, 0}));
        // The set is asked for instead of assumed, as the loader may number the sets in its own
        // way. What counts is that each element is bound to its own values.
        auto set = ZDREffectCommonProfileBindInfoGetPropertyUV(
            ZDRGeometryGetBindInfoAtIndex(geometry, i), kZDREffectPropertyDiffuse);
        EXPECT_EQ(valueOf(kZDRMeshSemanticTexcoord, set).x, i ? 7 : 5);
    }
}

// The second mesh lists its corners the other way round.
TEST(ZDRIOColladaMeshes, MayShareSourcesOrIdentifiers)
{
    // The id is "p" whatever x is, so two calls give two sources with the same name.
    auto source = [](double x) { return colladaSource("p", 3, {x, 0, 0, x + 1, 0, 0, x, 1, 0}); };
    auto mesh = [](const std::string& sources, const char* vertices, const char* corners) {
        return sources + colladaVertices(vertices, colladaInput("POSITION", "p"))
            + "<triangles count=\"1\">" + colladaInput("VERTEX", vertices, 0) + "<p>" + corners
            + "</p></triangles>";
    };
    // First, the second mesh has no source and borrows "p" from the first one, so x stays 0. Then
    // it brings its own "p" and "v" with x = 5, and these must go before those of the other mesh.
    const std::pair<std::string, double> cases[] = {
        {mesh("", "w", "2 1 0"), 0}, {mesh(source(5), "v", "2 1 0"), 5}};
    for (const auto& [second, x] : cases) {
        auto loaded = loadText(colladaDocument("<library_geometries>"
                + colladaGeometry("g", mesh(source(0), "v", "0 1 2")) + colladaGeometry("h", second)
                + "</library_geometries>",
            colladaNode("n", "#g") + colladaNode("m", "#h")));
        auto first = meshOf(loaded.scene, "n"), other = meshOf(loaded.scene, "m");
        ASSERT_TRUE(first && other) << second;
        // The first mesh is checked too, since the second could have changed what they share.
        EXPECT_EQ(cornersOf(first, 0, ZDRMeshGetVertices(first)),
            (std::vector<ZDRVector3>{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}));
        EXPECT_EQ(cornersOf(other, 0, ZDRMeshGetVertices(other)),
            (std::vector<ZDRVector3>{{x, 1, 0}, {x + 1, 0, 0}, {x, 0, 0}}));
    }
}

// The triangle has an index for each of its inputs, also for those that lead nowhere.
TEST(ZDRIOColladaMeshes, DoWithoutSourcesThatCantBeUsed)
{
    struct Case {
        std::string source, vertexInput, input;
    };
    // The bad inputs refer to nothing, to elements of another kind such as the vertices "v", or to
    // sources without numbers, from the triangles as well as from the vertices. The array isn't
    // constant because the last entry is filled below.
    Case cases[] = {
        {"", "", colladaInput("NORMAL", "nowhere", 1)},
        {"", colladaInput("NORMAL", "v"), colladaInput("NORMAL", "g", 1)},
        {colladaSource("n", 3, {}), "", colladaInput("NORMAL", "n", 1)},
        {colladaSource("n", 3, {}), colladaInput("NORMAL", "n"), colladaInput("COLOR", "n", 1)},
        {}, // more sources than any renderer takes
    };
    // All 40 sets read offset 1, so a corner still has two indices. Each source has one value,
    // which index 0 fits.
    for (int i = 0; i < 40; i++) {
        auto& many = cases[std::size(cases) - 1];
        many.source += colladaSource("t" + std::to_string(i), 2, {0, 0});
        many.input += colladaInput("TEXCOORD", "t" + std::to_string(i), 1, i);
    }
    const std::vector<double> triangle{0, 0, 0, 1, 0, 0, 0, 1, 0};
    for (const auto& [source, vertexInput, input] : cases) {
        // The pairs are 2 0, 1 0 and 0 0, which gives positions 2, 1, 0. If an input that can't be
        // used also lost its offset, the list would be read one by one, as 2, 0, 1.
        auto text = colladaSource("p", 3, triangle) + source
            + colladaVertices("v", colladaInput("POSITION", "p") + vertexInput)
            + "<triangles count=\"1\">" + colladaInput("VERTEX", "v", 0) + input
            + "<p>2 0 1 0 0 0</p></triangles>";
        auto loaded = loadText(colladaMeshDocument(text));
        auto mesh = meshOf(loaded.scene, "n");
        ASSERT_TRUE(mesh) << text;
        ASSERT_EQ(ZDRMeshGetElementsCount(mesh), 1) << text;
        EXPECT_EQ(cornersOf(mesh, 0, ZDRMeshGetVertices(mesh)),
            (std::vector<ZDRVector3>{{0, 1, 0}, {1, 0, 0}, {0, 0, 0}}))
            << text;
    }
}

// Each document has a good geometry beside a bad one.
TEST(ZDRIOColladaMeshes, StayWholeBesideBrokenOnes)
{
    std::vector<double> triangle{0, 0, 0, 1, 0, 0, 0, 1, 0};
    // Its ids differ from those in the bad geometries, so it doesn't depend on them in any way.
    auto good = colladaGeometry("good",
        colladaSource("gp", 3, triangle) + colladaVertices("gv", colladaInput("POSITION", "gp"))
            + "<triangles count=\"1\">" + colladaInput("VERTEX", "gv", 0)
            + "<p>0 1 2</p></triangles>");
    auto withInput = [](const std::string& input) {
        return "<triangles count=\"1\">" + colladaInput("VERTEX", "v", 0) + input
            + "<p>0 1 2</p></triangles>";
    };
    // Several numbers sit at the limits of integers. The largest offsets become 0 when 1 is added
    // in 32 or 64 bits. The two vcounts 18446744073709551615 and 4 add up to 3 in 64 bits, which
    // is just the number of indices given. Other cases have indices outside the positions, a list
    // within a list, counts and strides beyond the nine numbers, no vertices, or no input at all.
    const std::string cases[] = {
        colladaSimpleMesh(triangle,
            withInput("<input semantic=\"NORMAL\" source=\"#p\" offset=\"4294967295\"/>")),
        colladaSimpleMesh(triangle,
            withInput(
                "<input semantic=\"NORMAL\" source=\"#p\" offset=\"18446744073709551615\"/>")),
        colladaSimpleMesh(
            triangle, withInput("<input semantic=\"NORMAL\" source=\"#nowhere\" offset=\"0\"/>")),
        colladaSimpleMesh(
            triangle, primitives("polylist", 1, "<vcount>2147483648</vcount><p>0 1 2</p>")),
        colladaSimpleMesh(triangle,
            primitives("polylist", 1, "<vcount>18446744073709551615 4</vcount><p>0 1 2</p>")),
        colladaSimpleMesh(triangle, primitives("triangles", 1, "<p>0 1 3</p>")),
        colladaSimpleMesh(triangle, primitives("triangles", 1, "<p>0 1 -1</p>")),
        colladaSimpleMesh(triangle, primitives("triangles", 1, "<p>0 1 <p>2</p></p>")),
        colladaSource("p", 3, triangle, "count=\"1000000000000\" stride=\"3\"")
            + colladaVertices("v", colladaInput("POSITION", "p")) + withInput(""),
        colladaSource("p", 3, triangle, "count=\"3\" stride=\"18446744073709551615\"")
            + colladaVertices("v", colladaInput("POSITION", "p")) + withInput(""),
        colladaSource("p", 3, triangle) + withInput(""),
        colladaSimpleMesh(triangle, "<triangles count=\"1\"><p>0 1 2</p></triangles>"),
    };
    PeakMemory memory;
    for (const auto& bad : cases) {
        // The bad geometry and its node come first, so giving up there would lose the good ones.
        // Nothing is asked of the bad mesh itself.
        auto loaded = loadText(colladaDocument(
            "<library_geometries>" + colladaGeometry("bad", bad) + good + "</library_geometries>",
            colladaNode("n", "#bad") + colladaNode("m", "#good")));
        auto mesh = meshOf(loaded.scene, "m");
        ASSERT_TRUE(mesh) << bad;
        EXPECT_EQ(cornersOf(mesh, 0, ZDRMeshGetVertices(mesh)).size(), 3u) << bad;
    }
    // Memory reserved for the trillion positions that one source claims would go far beyond this:
    // at 12 bytes each they would take 12 terabytes.
    EXPECT_LT(memory.megabytes(), 2048);
}
