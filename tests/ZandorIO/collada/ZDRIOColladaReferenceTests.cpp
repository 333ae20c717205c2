/*
 * Follows references between elements and between files, and checks both what must be found and
 * what must be left alone. Most tests take the two triangles and the red material of
 * makeLibraries, refer to them with makeNode, and ask whether node "n" has its mesh. A reference
 * that cannot be followed must still leave a scene, just without that mesh. Tests with files write
 * them to a temporary folder first, since relative references start from the document's own place.
 */
#include "Host/Base/GermanLocale.h"
#include "Host/Base/HBArrayOf.h"
#include "LogLines.h"
#include "ZandorIO/ZDRIOHKZipWriter.h"
#include "ZandorIO/ZDRSceneSourceOptions.h"
#include "ZandorIO/collada/ColladaText.h"

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>

// The id "m" and the name "red" differ on purpose: bindings use the id, while a mesh without a
// binding can only match its symbol "red" to the name.
static const std::string kMaterials =
    "<library_materials><material id=\"m\" name=\"red\"><instance_effect url=\"#e\"/></material>"
    "</library_materials><library_effects><effect id=\"e\"><profile_COMMON><technique sid=\"t\">"
    "<lambert><diffuse><color>1 0 0 1</color></diffuse></lambert></technique></profile_COMMON>"
    "</effect></library_effects>";

static std::string makeLibraries()
{
    // The index pairs are position and normal. The second triangle uses the same three positions
    // in reverse order with the other normal, so each position is needed with two normals.
    std::string mesh = colladaSource("p", 3, {0, 0, 0, 1, 0, 0, 0, 1, 0})
        + colladaSource("n", 3, {0, 0, 1, 0, 1, 0})
        + colladaVertices("v", colladaInput("POSITION", "p"))
        + "<triangles count=\"2\" material=\"red\">" + colladaInput("VERTEX", "v", 0)
        + colladaInput("NORMAL", "n", 1) + "<p>0 0 1 0 2 0 2 1 1 1 0 1</p></triangles>";
    return "<library_geometries>" + colladaGeometry("g", mesh) + "</library_geometries>"
        + kMaterials;
}

// Takes the file part of the reference, which goes before both "#g" and "#m". Empty means the same
// document.
static std::string makeNode(const std::string& document)
{
    return colladaNode("n", document + "#g",
        "<bind_material><technique_common><instance_material symbol=\"red\" target=\"" + document
            + "#m\"/></technique_common></bind_material>");
}

// A failed ASSERT leaves only this helper, and the calling test goes on.
static void expectTriangles(const HBRef<ZDRScene>& scene)
{
    auto mesh = meshOf(scene, "n");
    ASSERT_TRUE(mesh);
    EXPECT_EQ(cornersOf(mesh, 0, ZDRMeshGetVertices(mesh)),
        (std::vector<ZDRVector3>{
            {0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 1, 0}, {1, 0, 0}, {0, 0, 0}}));
    // The last corner is position 0 with normal 1, which shows that the two indices were read
    // separately.
    EXPECT_EQ(cornersOf(mesh, 0, ZDRMeshGetNormals(mesh))[5], (ZDRVector3{0, 1, 0}));
    auto material = ZDRGeometryGetMaterialAtIndex(ZDRNodeGetGeometry(findNode(scene, "n")), 0);
    auto color = ZDREffectCommonProfileGetColor(
        ZDRMaterialGetCommonProfile(material), kZDREffectPropertyDiffuse);
    ASSERT_TRUE(color);
    EXPECT_EQ(*color, (ZDRColor4{1, 0, 0, 1}));
}

static std::string replace(std::string text, const std::string& from, const std::string& to)
{
    // Going on after the inserted text keeps a replacement that contains the searched text from
    // matching again. In "a&b" the match is at 1, and after "&amp;" goes in the search resumes at
    // 6, at the "b". The searched text must not be empty, as that would match forever.
    for (size_t at = 0; (at = text.find(from, at)) != text.npos; at += to.size())
        text.replace(at, from.size(), to);
    return text;
}

TEST(ZDRIOColladaReferences, LeadToAnyNameInAnyLocale)
{
    // German writes a decimal comma, so a number parser that heeds the locale would stop at the
    // point in "0.5" and give 0. That is why the colour is changed from a whole number below.
    GermanLocale locale;
    auto text = replace(makeLibraries(), "id=\"m\"", "id=\"Dark Red & so\"");
    text = replace(
        replace(text, "id=\"g\"", "id=\"K\u00f6rper\""), "1 0 0 1</color>", "0.5 0 0 1</color>");
    auto node = replace(makeNode(""), "#m", "#Dark Red & so");
    // The geometry's id holds the letter itself and the reference its UTF-8 bytes as percent
    // escapes, while the material's reference has bare spaces. The space before "Left Arm" must be
    // gone from the node's name.
    node = replace(replace(node, "#g", "#K%C3%B6rper"), "name=\"n\"", "name=\" Left Arm\"");
    // Ampersands are escaped last, once the names are in place, so that each is escaped exactly
    // once.
    auto loaded =
        loadText(colladaDocument(replace(text, "&", "&amp;"), replace(node, "&", "&amp;")));
    ASSERT_TRUE(meshOf(loaded.scene, "Left Arm"));
    auto geometry = ZDRNodeGetGeometry(findNode(loaded.scene, "Left Arm"));
    auto color = ZDREffectCommonProfileGetColor(
        ZDRMaterialGetCommonProfile(ZDRGeometryGetMaterialAtIndex(geometry, 0)),
        kZDREffectPropertyDiffuse);
    ASSERT_TRUE(color);
    EXPECT_EQ(*color, (ZDRColor4{0.5f, 0, 0, 1}));
}

TEST(ZDRIOColladaReferences, TellThingsOfOneNameByTheirKinds)
{
    auto text = colladaDocument(makeLibraries(), makeNode(""));
    // Geometry, material and effect all end up with the id "x". Only the kind of thing that each
    // reference asks for can tell them apart.
    for (std::string name : {"g", "m", "e"})
        text = replace(
            replace(text, "id=\"" + name + "\"", "id=\"x\""), "\"#" + name + "\"", "\"#x\"");
    expectTriangles(loadText(text).scene);
}

TEST(ZDRIOColladaReferences, LeadIntoOtherFiles)
{
    TemporaryFolder folder;
    folder.write("my parts.dae", colladaDocument(makeLibraries(), ""));
    auto safe = HBDictionaryCreate({{kZDRIOSceneSourceUseSafeMode, kHBTrue}});
    expectTriangles(
        loadFile(folder.write("a.dae", colladaDocument(makeLibraries(), makeNode("")))).scene);
    // Both the geometry and its material come from the other file, whose name has an unescaped
    // space. Safe mode must not stop this.
    auto path = folder.write("b.dae", colladaDocument("", makeNode("my parts.dae")));
    expectTriangles(loadFile(path).scene);
    expectTriangles(loadFile(path, safe).scene);
    // Without a binding, the material is found by its name.
    auto unbound = colladaDocument("", colladaNode("n", "my parts.dae#g"));
    expectTriangles(loadFile(folder.write("c.dae", unbound)).scene);
}

TEST(ZDRIOColladaReferences, EndWithoutTheFilesThatAreMissing)
{
    TemporaryFolder folder;
    // Two documents that need each other, and one that needs nothing.
    folder.write("b.dae", colladaDocument("", makeNode("a.dae")));
    // With "b.dae" the two files refer to each other, and with "a.dae" the file refers to itself,
    // so following references must come to an end. /dev/zero can be opened but has no end, so
    // reading it whole would never finish.
    for (auto other : {"missing.dae", "b.dae", "a.dae", "/dev/zero"}) {
        auto loaded = loadFile(folder.write("a.dae", colladaDocument("", makeNode(other))));
        ASSERT_TRUE(loaded.scene) << other;
        EXPECT_FALSE(meshOf(loaded.scene, "n")) << other;
    }
}

TEST(ZDRIOColladaReferences, StayInTheAssetFoldersWhenOnlyTheseAreSearched)
{
    TemporaryFolder folder;
    for (auto name : {"mine/parts/a.dae", "shared/a.dae", "theirs/a.dae", "mine-too/a.dae"})
        folder.write(name, colladaDocument(makeLibraries(), ""));
    // The link lies inside an allowed folder but its target does not, so judging by the path as
    // written would let it through.
    std::filesystem::create_symlink(folder / "theirs/a.dae", folder / "mine/link.dae");
    HBArrayOf<HBURL> shared{HBURLCreateWithFileSystemPath(folder / "shared", true)};
    auto options = HBDictionaryCreate({{kZDRIOSceneSourceOverrideAssetURLs, kHBTrue},
        {kZDRIOSceneSourceAssetDirectoryURLs, shared.get()}});
    struct Case {
        std::string other;
        bool isInText, isFound;
    };
    // "mine-too" begins with the name of an allowed folder, so comparing paths as bare text would
    // accept it. A document loaded from text has no folder of its own, and "a.dae" is then found
    // in the shared one.
    const Case cases[] = {
        {"parts/a.dae", false, true}, // the document's own folder is one of them
        {"../shared/a.dae", false, true},
        {"../theirs/a.dae", false, false},
        {"..%2Ftheirs%2Fa.dae", false, false},
        {"file://" + folder / "theirs/a.dae", false, false},
        {"../mine-too/a.dae", false, false},
        {"link.dae", false, false},
        {"a.dae", true, true},
        {"../theirs/a.dae", true, false},
    };
    for (const auto& [other, isInText, isFound] : cases) {
        auto text = colladaDocument("", makeNode(other));
        auto file = folder.write("mine/b.dae", text);
        auto plain = loadFile(file),
             loaded = isInText ? loadText(text, options) : loadFile(file, options);
        // Without the options the same reference finds its mesh, so a miss below comes from the
        // restriction and not from a bad path.
        EXPECT_TRUE(isInText || meshOf(plain.scene, "n")) << other;
        EXPECT_EQ(meshOf(loaded.scene, "n") != nullptr, isFound) << other;
    }
}

TEST(ZDRIOColladaReferences, NeverReachTheNetwork)
{
    // Non-blocking, so that accept returns at once with an error when nobody has connected.
    int server = socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    // The port is still 0, which lets the system choose a free one; getsockname reads it back for
    // the address in the document.
    socklen_t length = sizeof address;
    ASSERT_EQ(bind(server, reinterpret_cast<sockaddr*>(&address), length), 0);
    ASSERT_EQ(listen(server, 8), 0);
    ASSERT_EQ(getsockname(server, reinterpret_cast<sockaddr*>(&address), &length), 0);
    auto url = "http://127.0.0.1:" + std::to_string(ntohs(address.sin_port)) + "/parts.dae";
    LogLines log;
    EXPECT_TRUE(loadText(colladaDocument("", makeNode(url))).scene);
    // The system queues connections to a listening socket by itself, so one made during loading
    // would still be waiting here.
    EXPECT_LT(accept(server, nullptr, nullptr), 0);
    EXPECT_NE(testing::PrintToString(log.take()).find(url), std::string::npos); // it was looked at
    close(server);
}

TEST(ZDRIOColladaReferences, UnpackNothing)
{
    TemporaryFolder folder;
    auto files = [&] {
        std::vector<std::string> names;
        for (const auto& file : std::filesystem::recursive_directory_iterator(folder.path))
            names.push_back(file.path());
        // Directory iteration has no fixed order, so the lists are sorted before they can be
        // compared.
        std::ranges::sort(names);
        return names;
    };
    auto text = colladaDocument(makeLibraries(), "");
    ZDRIOHKZipWriter zip;
    // The entry's name climbs out of its folder, so unpacking by name would put a file somewhere
    // else.
    zip.add("../../out.dae"_hb, HBDataCreate(text.data(), int64_t(text.size())).get());
    auto archive = zip.finish(1);
    // The length is passed along because an archive can contain zero bytes, which would end a
    // plain C string early.
    folder.write("in/parts.zae",
        {reinterpret_cast<const char*>(archive->bytes()), size_t(archive->length())});
    auto path = folder.write("in/a.dae", colladaDocument("", makeNode("parts.zae")));
    // Taken after the last file is written, so any difference must come from loading.
    auto before = files();
    auto loaded = loadFile(path);
    EXPECT_TRUE(loaded.scene);
    EXPECT_EQ(files(), before);
}
