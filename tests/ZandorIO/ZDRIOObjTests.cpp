/*
 * Writes small OBJ documents and material libraries into a temporary folder, opens them through
 * VORScene and checks the geometry, materials and pictures that come back. A test hands its text
 * to load(), which gives the geometry of the first node, and goes on from there to the mesh, its
 * elements and the material at an element's index. Libraries and pictures have to be in the folder
 * before load() is called, since the document refers to them by name. areaOf() turns a mesh into
 * one number that shows whether its faces were read as meant.
 */
#include "ZandorKit/Vorlane.h"
#include "ZandorRuntime/Core/MeshFixtures.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"

#include "LogLines.h"
#include "PictureFiles.h"
#include "TemporaryFolder.h"

#include <random>

// Writes the text as model.obj, so a second call in the same folder replaces the first document.
// Returns null when no scene comes back or the first node has no geometry.
static HBRef<ZDRGeometry> load(const TemporaryFolder& folder, const std::string& text)
{
    auto url = HBURLCreateWithFileSystemPath(folder.write("model.obj", text));
    auto scene = VORScene::sceneWithURL(url);
    auto node = scene ? scene->rootNode()->childNodes().at(0) : nullptr;
    return node && node->geometry() ? node->geometry()->geometryRef() : nullptr;
}

// Adds up signed areas: a triangle counts as positive when its corners run counterclockwise seen
// from +z, and as negative the other way round. Corners 1 2 3 of kSquare give (1, 0, 0) x (1, 1,
// 0) = (0, 0, 1), thus 0.5. A face that was turned over lowers the sum.
static double areaOf(ZDRMesh* mesh)
{
    ZDRVertexReader positions(ZDRMeshGetVertices(mesh));
    double area = 0;
    for (int64_t i = 0; i < ZDRMeshGetElementsCount(mesh); i++) {
        for (auto [a, b, c] : trianglesOf(ZDRMeshGetElementAtIndex(mesh, i))) {
            ZDRVector3 cross;
            ZDRVector3CrossProduct(positions.vector3(b) - positions.vector3(a),
                positions.vector3(c) - positions.vector3(a), &cross);
            area += cross.z / 2;
        }
    }
    return area;
}

static const std::string kSquare = "v 0 0 0\nv 1 0 0\nv 1 1 0\nv 0 1 0\n";

TEST(ZDRIOObj, GivesEachMaterialOfAGroupItsElement)
{
    TemporaryFolder folder;
    folder.write("the colours.mtl",
        "newmtl a\nKd 1 0 0\nNs 500\nnewmtl b b\nKd 0 0 1\nmap_Kd -s 2 2 1 missing\\picture.png\n");
    LogLines log;
    // Library and second material have spaces in their names, and usemap has to be passed over.
    // Group two names no material, so it goes on with b b.
    auto geometry = load(folder,
        "mtllib the colours.mtl\n" + kSquare
            + "usemtl a\nusemap off\ng one\nf 1 2 3\nusemtl b b\nf 1 3 4\ng two\nf 1 2 4");
    ASSERT_TRUE(geometry);
    std::string found;
    ZDRMesh* mesh = ZDRGeometryGetMesh(geometry);
    for (int64_t i = 0; i < ZDRMeshGetElementsCount(mesh); i++) {
        found += HBFormat("%@:%@ ", ZDREntityGetName(ZDRMeshGetElementAtIndex(mesh, i)),
            ZDRMaterialGetName(ZDRGeometryGetMaterialAtIndex(geometry, i)));
    }
    // The group that was read last comes first, while the materials inside group one keep their
    // order. The group names are expected with a space in front.
    EXPECT_EQ(found, " two:b b  one:a  one:b b ");
    EXPECT_EQ(ZDREffectCommonProfileGetFloatProperty(
                  ZDRMaterialGetCommonProfile(ZDRGeometryGetMaterialAtIndex(geometry, 1)), 8),
        1);
}

TEST(ZDRIOObj, PaintsWithAMaterialThatIsCalledDefault)
{
    TemporaryFolder folder;
    folder.write("paint.mtl", "newmtl default\nKd 1 0 0\n");
    auto geometry = load(folder, "mtllib paint.mtl\nusemtl default\n" + kSquare + "f 1 2 3\n");
    ASSERT_TRUE(geometry);
    auto profile = ZDRMaterialGetCommonProfile(ZDRGeometryGetMaterialAtIndex(geometry, 0));
    // A material that isn't found gives white, whose green is 1, so 0 shows that the red of the
    // library was used.
    EXPECT_EQ(ZDREffectCommonProfileGetColor(profile, kZDREffectPropertyDiffuse)->g, 0);
}

TEST(ZDRIOObj, LetsLightThroughGlass)
{
    // Just d with a plain number above 0 lets light through. The word has to match as a whole, so
    // decal doesn't count as d, and d 0 is taken as opaque.
    const std::pair<const char*, float> cases[] = {
        {"d 0.4", 0.4f}, {"d -halo 0.4", 1}, {"d 0", 1}, {"decal x.png", 1}, {"Tr 0.4", 1}};
    for (auto [line, transparency] : cases) {
        TemporaryFolder folder;
        folder.write("glass.mtl", "newmtl glass\nKd 1 0 0\n" + std::string(line) + "\n");
        auto geometry = load(folder, "mtllib glass.mtl\nusemtl glass\n" + kSquare + "f 1 2 3\n");
        ASSERT_TRUE(geometry);
        EXPECT_EQ(
            ZDRMaterialGetCommonProfile(ZDRGeometryGetMaterialAtIndex(geometry, 0))->transparency,
            transparency)
            << line;
    }
}

// Libraries as tools write them: in any place, named again for each object, with other kinds of
// maps.
TEST(ZDRIOObj, FindsMaterialsAndPicturesBesideTheDocument)
{
    TemporaryFolder folder;
    auto picture = encodeBlackPicture("png", 8, 4);
    folder.write("maps/a wooden box.png", {picture.begin(), picture.end()});
    // Taken from parts/, the folder of the library, the path leads to the picture in maps/; taken
    // from the folder of the document it would lead outside. The options take one, three and one
    // values, which must be skipped to reach a file name that has spaces itself.
    folder.write("parts/wood.mtl",
        "newmtl W\xFCrfel\nKd 1 0 0\nmap_Kd -clamp on -o 1 1 1 -imfchan m ..\\maps\\a wooden "
        "box.png\n"
        "norm bumps.png\nNs 32\n");
    folder.write("other.mtl", "newmtl other\nKd 0 0 1\n");
    LogLines log;
    // The first usemtl stands before the library that defines its material, so a name can't be
    // settled when its line is read. No library defines none, which gives the material called
    // default.
    auto geometry = load(folder,
        kSquare
            + "usemtl W\xFCrfel\nf 1 2 3\nmtllib other.mtl C:\\work\\wood.mtl\nmtllib "
              "parts\\wood.mtl\nusemtl other\nf 1 3 4\nmtllib other.mtl\nusemtl none\nf 1 2 4\n");
    ASSERT_TRUE(geometry);
    ASSERT_EQ(ZDRGeometryGetMaterialsAndBindInfoCount(geometry), 3);
    std::string names;
    for (int i : {0, 1, 2})
        names += HBFormat("%@ ", ZDRMaterialGetName(ZDRGeometryGetMaterialAtIndex(geometry, i)));
    EXPECT_EQ(names, "W\u00FCrfel other default ");
    auto wood = ZDRMaterialGetCommonProfile(ZDRGeometryGetMaterialAtIndex(geometry, 0));
    auto image = ZDREffectCommonProfileGetImage(wood, kZDREffectPropertyDiffuse);
    ASSERT_TRUE(image);
    EXPECT_EQ(ZDRImageGetSize(image).x, 8);
    auto sampler = ZDREffectCommonProfileGetTextureSampler(wood, kZDREffectPropertyDiffuse);
    EXPECT_EQ(ZDRTextureSamplerGetWrapModeS(sampler), kZDRWrapModeRepeat);
    EXPECT_EQ(ZDREffectCommonProfileGetFloatProperty(wood, 8), 0.25f);
    EXPECT_EQ(log.take().size(), 1u); // "none"
}

TEST(ZDRIOObj, HasNoHighlightsOnWhatIsMatt)
{
    // Ks is the same in both cases, so the exponent alone decides whether there is a highlight.
    for (auto [exponent, red] : {std::pair{"0.000000", 0.0f}, {"10", 0.5f}}) {
        TemporaryFolder folder;
        folder.write("paint.mtl", "newmtl a\nNs " + std::string(exponent) + "\nKs 0.5 0.5 0.5\n");
        auto geometry = load(folder, "mtllib paint.mtl\nusemtl a\n" + kSquare + "f 1 2 3\n");
        ASSERT_TRUE(geometry);
        auto profile = ZDRMaterialGetCommonProfile(ZDRGeometryGetMaterialAtIndex(geometry, 0));
        EXPECT_EQ(ZDREffectCommonProfileGetColor(profile, kZDREffectPropertySpecular)->r, red);
    }
}

// Blender writes white for all materials. Ambient light would make dark ones pale.
TEST(ZDRIOObj, HasNoAmbientColorWhereToolsWriteWhite)
{
    // True means that the ambient color follows the diffuse one. A single component below 1 is
    // enough for Ka to be kept as a color of its own, and so is black.
    const std::pair<const char*, bool> cases[] = {
        {"Ka 1.000000 1.000000 1.000000", true}, {"Ka 1 1 0.9", false}, {"Ka 0 0 0", false}};
    for (auto [line, followsDiffuse] : cases) {
        TemporaryFolder folder;
        folder.write("paint.mtl", "newmtl a\n" + std::string(line) + "\nKd 0.1 0.05 0\n");
        auto geometry = load(folder, "mtllib paint.mtl\nusemtl a\n" + kSquare + "f 1 2 3\n");
        ASSERT_TRUE(geometry);
        auto profile = ZDRMaterialGetCommonProfile(ZDRGeometryGetMaterialAtIndex(geometry, 0));
        EXPECT_EQ(ZDREffectCommonProfileGetEnableLockAmbientWithDiffuse(profile), followsDiffuse)
            << line;
    }
}

// Programs write names as their system has them. Five bytes mean nothing in most of the codes.
TEST(ZDRIOObj, OpensWithNamesInAnyCode)
{
    for (const char* byte : {"\x81", "\x8D", "\x8F", "\x90", "\x9D"}) {
        const std::string name = std::string("\x83") + byte;
        TemporaryFolder folder;
        folder.write("paint.mtl", "newmtl " + name + "\nKd 1 0 0\nmap_Kd " + name + ".png\n");
        // With paint the library is found, and green 0 shows that the name was read alike in the
        // document and in the library. With the other name there is no library, and the scene
        // still has to open, in white.
        for (auto [library, green] : {std::pair{"paint", 0.0f}, std::pair{name.c_str(), 1.0f}}) {
            LogLines log;
            auto geometry = load(folder,
                "mtllib " + std::string(library) + ".mtl\no " + name + "\ng " + name + "\nusemtl "
                    + name + "\n" + kSquare + "f 1 2 3\n");
            ASSERT_TRUE(geometry);
            auto profile = ZDRMaterialGetCommonProfile(ZDRGeometryGetMaterialAtIndex(geometry, 0));
            auto color = ZDREffectCommonProfileGetColor(profile, kZDREffectPropertyDiffuse);
            EXPECT_EQ(*color, (ZDRColor4{1, green, green, 1}));
        }
    }
}

// With a mark, as some shells redirect what a program prints.
TEST(ZDRIOObj, ReadsTwoBytesForALetter)
{
    // Puts a zero byte before or after each character, which fits the ASCII text used here. The
    // braces around the two characters matter: in parentheses std::string would take the first one
    // as a count.
    auto widen = [](const std::string& text, bool isSwapped) {
        std::string wide = isSwapped ? "\xFE\xFF" : "\xFF\xFE";
        for (char c : text)
            wide += isSwapped ? std::string{'\0', c} : std::string{c, '\0'};
        return wide;
    };
    for (bool isSwapped : {false, true}) {
        TemporaryFolder folder;
        folder.write("paint.mtl", widen("newmtl a\nKd 1 0 0\n", isSwapped));
        auto geometry =
            load(folder, widen("mtllib paint.mtl\nusemtl a\n" + kSquare + "f 1 2 3\n", isSwapped));
        ASSERT_TRUE(geometry);
        EXPECT_EQ(areaOf(ZDRGeometryGetMesh(geometry)), 0.5);
        auto profile = ZDRMaterialGetCommonProfile(ZDRGeometryGetMaterialAtIndex(geometry, 0));
        EXPECT_EQ(ZDREffectCommonProfileGetColor(profile, kZDREffectPropertyDiffuse)->g, 0);
    }
}

TEST(ZDRIOObj, ReadsWhatOtherProgramsWrite)
{
    TemporaryFolder folder;
    auto area = [&](const std::string& text) {
        return areaOf(ZDRGeometryGetMesh(load(folder, text).get()));
    };
    EXPECT_NEAR(
        area("v 0 0 0\nv 2 0 0\nv 2 1 0\nv 1 1 0\nv 1 2 0\nv 0 2 0\nf 1 2 3 4 5 6\n"), 3, 1e-6);
    // Negative numbers count back from the last position, so -4 is the first of four, and the
    // backslash draws the next line into the face.
    EXPECT_NEAR(area(kSquare + "f -4 -3 -2 \\\n-1"), 1, 1e-6);
    EXPECT_NEAR(area(kSquare + "f 1 2\nf 1 2 3 4"), 1, 1e-6);
    EXPECT_NEAR(area(kSquare + "vt 0 0\nf 1/ 2/ 3/ 4/"), 1, 1e-6);
    // The number has to be read as 0: with corners 2 and 3 at x = 1 the area is (1 - x) / 2, thus
    // 0.5.
    for (const char* number : {"-inf", "-nan(ind)"})
        EXPECT_NEAR(area(kSquare + "v " + number + " 0 0\nf 5 2 3"), 0.5, 1e-6);
    EXPECT_NEAR(area("\xEF\xBB\xBF" + kSquare + "f 0 2 3 99"), 1, 1e-6); // the first and the last
    for (const char* end : {"\n", "\r\n", "\r"}) {
        std::string text = "v +1 1.5E1\t-2e-1 0.5 0.5 0.5\nv 0 0 0\nv 1 0 0\nf 1 2 3\n";
        // Steps over what was put in, or the line feed of a CR LF pair would be found again and
        // the loop would not end.
        for (size_t at = 0; (at = text.find('\n', at)) != text.npos; at += strlen(end))
            text.replace(at, 1, end);
        auto geometry = load(folder, text);
        ASSERT_TRUE(geometry);
        // Coordinates are kept as floats, hence the float nearest to -0.2 and not the double. The
        // three numbers after the position must not disturb it.
        auto first = ZDRVertexReader(ZDRMeshGetVertices(ZDRGeometryGetMesh(geometry))).vector3(0);
        EXPECT_EQ(first, (ZDRVector3{1, 15, double(-0.2f)}));
    }
}

TEST(ZDRIOObj, JoinsEqualCornersAndGivesFacesTheirOwnNormals)
{
    TemporaryFolder folder;
    // The first two faces have four different corners, and the third, without normals, needs three
    // of its own, which makes 7. Number 20 is the z of the last one, 6 * 3 + 2.
    auto geometry = load(folder,
        kSquare
            + "vt 0.25 0.75\nvn 1 0 0\nf 1/1/1 2/1/1 3/1/1\nf 1/1/1 3/1/1 4/1/1\nf 1/1 2/1 3/1\n");
    ASSERT_TRUE(geometry);
    ZDRMesh* mesh = ZDRGeometryGetMesh(geometry);
    auto normals = numbersOf(ZDRMeshGetNormals(mesh));
    ASSERT_EQ(normals.size(), 7u * 3);
    EXPECT_EQ(normals[0], 1);
    EXPECT_EQ(normals[20], 1); // up
    // An arrow whose second corner turns inwards.
    geometry = load(folder, "v 0 2 0\nv 1 1 0\nv 0 0 0\nv 3 1 0\nvn 1 0 0\nf 1 2 3 4\n");
    ASSERT_TRUE(geometry);
    EXPECT_EQ(numbersOf(ZDRMeshGetNormals(ZDRGeometryGetMesh(geometry)))[2], 1);
    auto coordinates = ZDRMeshGetSourceWithSemanticAtIndex(mesh, kZDRMeshSemanticTexcoord, 0);
    EXPECT_EQ(ZDRVertexReader(coordinates).vector2(0), (ZDRVector2{0.25, 0.25}));
}

TEST(ZDRIOObj, KeepsPositionsAsTheyAreWhenCornersHaveNothingElse)
{
    TemporaryFolder folder;
    // The face doesn't use position 2, which stays all the same, so the indexes are the numbers of
    // the document less one.
    auto geometry = load(folder, kSquare + "f 4 1 3\n");
    ASSERT_TRUE(geometry);
    ZDRMesh* mesh = ZDRGeometryGetMesh(geometry);
    EXPECT_EQ(ZDRMeshSourceGetCount(ZDRMeshGetVertices(mesh)), 4);
    EXPECT_EQ(indexesOf(ZDRMeshGetElementAtIndex(mesh, 0)), (Indexes{3, 0, 2}));
}

// The tip of a cone, or all corners of a star.
TEST(ZDRIOObj, JoinsCornersOfAPositionWithManyNormals)
{
    std::string text = kSquare, faces;
    // Position 1 gets 100 normals, positions 2 and 3 one each, which makes 102 corners. The faces
    // are added twice, so the second hundred has to find the corners of the first.
    for (int i = 1; i <= 100; i++) {
        text += "vn " + std::to_string(i) + " 0 0\n";
        faces += HBFormat("f 1//%d 2//1 3//1\n", i);
    }
    TemporaryFolder folder;
    auto geometry = load(folder, text + faces + faces);
    ASSERT_TRUE(geometry);
    ZDRMesh* mesh = ZDRGeometryGetMesh(geometry);
    EXPECT_EQ(ZDRMeshSourceGetCount(ZDRMeshGetVertices(mesh)), 102);
    ZDRVertexReader normals(ZDRMeshGetNormals(mesh));
    auto corners = indexesOf(ZDRMeshGetElementAtIndex(mesh, 0));
    ASSERT_EQ(corners.size(), 600u);
    for (size_t i = 0; i < 200; i++)
        EXPECT_EQ(normals.vector3(corners[3 * i]).x, double(i % 100 + 1));
}

TEST(ZDRIOObj, SurvivesDamage)
{
    TemporaryFolder folder;
    folder.write("paint.mtl", "newmtl a\nKd 1 0 0\n");
    const std::string text = "mtllib paint.mtl\n" + kSquare
        + "vt 0 0\nvn 0 0 1\ng one\nusemtl a\nf 1/1/1 2/1/1 3/1/1 4/1/1\nf -1 -2 -3 \\\n-4\n";
    static constexpr const char* kWords[] = {
        "", "-1", "0", "4294967296", "99999999999999999999", "1e300", "nan", "/", "\n", "f ", "v "};
    uint32_t seed = std::random_device()();
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    int scenes = 0;
    LogLines log;
    for (int i = 0; i < 500; i++) {
        std::string damaged = text;
        // One to four places lose up to five characters and get a word instead. At most 20
        // characters go, so the text can't become empty and the remainder stays defined.
        for (size_t count = 1 + random() % 4; count; count--)
            damaged.replace(
                random() % damaged.size(), random() % 6, kWords[random() % std::size(kWords)]);
        HBRef<HBError> error;
        auto url = HBURLCreateWithFileSystemPath(folder.write("damaged.obj", damaged));
        auto scene = VORScene::sceneWithURL(url, nullptr, &error);
        // Exactly one of the two has to be there: a scene without an error, or an error without a
        // scene.
        EXPECT_NE(!scene, !error) << damaged;
        scenes += scene != nullptr;
        log.take();
    }
    EXPECT_GT(scenes, 100);
}
