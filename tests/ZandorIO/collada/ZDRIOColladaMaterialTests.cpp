/*
 * Loads documents with a single triangle and checks what becomes of its material: colours,
 * shininess, transparency, pictures, samplers, texture coordinates and shader profiles. Each test
 * fills the slots of an effect description, which one helper turns into a whole document, and then
 * reads the first material of the node "n" back through two accessors that pass null on. Some
 * tests edit the finished text where the description has no slot for what they need. Tests with
 * pictures write real files into a temporary folder, and most of them save the document beside
 * these.
 */
#include "PictureFiles.h"
#include "ZandorIO/ZDRSceneSourceOptions.h"
#include "ZandorIO/collada/ColladaText.h"
#include "ZandorRuntime/Core/ZDREffectCommonProfileBindInfo.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProfile.h"
#include "ZandorRuntime/FX/ZDRFXParameter.h"
#include "ZandorRuntime/FX/ZDRFXPass.h"
#include "ZandorRuntime/FX/ZDRFXTechnique.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"

#include <sys/stat.h>

// A material "m" with the effect "e", on a triangle.
struct EffectText {
    std::string slots; // of the shading element
    std::string shading = "phong";
    // Each is put where its name says; "more" follows the common profile and so can hold further
    // profiles. The tests fill these with designated initializers, which must keep the order of
    // declaration.
    std::string inTechnique = "", inProfile = "", inEffect = "", inInstance = "", more = "",
                afterShading = "";
};

static std::string makeDocument(const EffectText& effect, const std::string& libraries = "")
{
    // "m" is both the symbol on the triangles and the id of the material, and no bind_material is
    // written here. Extra libraries come before the effect under test, so that it is the last one
    // in the document.
    return colladaMeshDocument(
        colladaSimpleMesh({0, 0, 0, 1, 0, 0, 0, 1, 0},
            "<triangles count=\"1\" material=\"m\">" + colladaInput("VERTEX", "v", 0)
                + "<p>0 1 2</p></triangles>"),
        libraries + "<library_materials><material id=\"m\" name=\"m\"><instance_effect url=\"#e\">"
            + effect.inInstance + "</instance_effect></material></library_materials>"
            + "<library_effects><effect id=\"e\">" + effect.inEffect + "<profile_COMMON>"
            + effect.inProfile + "<technique sid=\"t\">" + effect.inTechnique + "<" + effect.shading
            + ">" + effect.slots + "</" + effect.shading + ">" + effect.afterShading
            + "</technique></profile_COMMON>" + effect.more + "</effect></library_effects>");
}

// Null at any step gives null, so that a failed load ends in a failed assertion of the caller
// instead of a crash.
static ZDRMaterial* materialOf(ZDRScene* scene)
{
    auto node = scene ? findNode(scene, "n") : nullptr;
    auto geometry = node ? ZDRNodeGetGeometry(node) : nullptr;
    return geometry ? ZDRGeometryGetMaterialAtIndex(geometry, 0) : nullptr;
}

static ZDREffectCommonProfile* profileOf(ZDRScene* scene)
{
    auto material = materialOf(scene);
    return material ? ZDRMaterialGetCommonProfile(material) : nullptr;
}

static std::string parameter(const char* name, const char* color)
{
    return "<newparam sid=\"" + std::string(name) + "\"><float4>" + color + "</float4></newparam>";
}

TEST(ZDRIOColladaMaterials, TakeColoursFromWhereverTheyStand)
{
    const std::string named = "<diffuse><param ref=\"c\"/></diffuse>";
    const std::string red = parameter("c", "1 0 0 1"), blue = parameter("c", "0 0 1 1");
    const std::string green = "<setparam ref=\"c\"><float4>0 1 0 1</float4></setparam>";
    // The innermost declaration of a parameter wins: technique before profile, profile before
    // effect. A setparam of the instance beats the value in the effect. A colour of three numbers
    // gets alpha 1. Without a diffuse colour, black is expected beside emission or specular, but
    // white beside ambient.
    const std::pair<EffectText, ZDRColor4> cases[] = {
        {{.slots = "<diffuse><color>1 0 0 1</color></diffuse>"}, {1, 0, 0, 1}},
        {{.slots = "<diffuse><color>1 0 0</color></diffuse>"}, {1, 0, 0, 1}},
        {{.slots = "",
             .shading = "constant",
             .afterShading = "<extra><technique profile=\"any\"><constant_diffuse><color>1 0 0"
                             "</color></constant_diffuse></technique></extra>"},
            {1, 0, 0, 1}},
        {{.slots = named, .inTechnique = red, .inProfile = blue}, {1, 0, 0, 1}},
        {{.slots = named, .inProfile = red, .inEffect = blue}, {1, 0, 0, 1}},
        {{.slots = named, .inEffect = red}, {1, 0, 0, 1}},
        {{.slots = named, .inEffect = red, .inInstance = green}, {0, 1, 0, 1}},
        {{.slots = "<emission><color>1 0 0 1</color></emission>"}, {0, 0, 0, 1}},
        {{.slots = "<specular><color>1 0 0 1</color></specular>", .shading = "blinn"},
            {0, 0, 0, 1}},
        {{.slots = "<ambient><color>1 0 0 1</color></ambient>"}, {1, 1, 1, 1}},
    };
    for (size_t i = 0; i < std::size(cases); i++) {
        auto loaded = loadText(makeDocument(cases[i].first));
        auto profile = profileOf(loaded.scene);
        ASSERT_TRUE(profile) << i;
        auto color = ZDREffectCommonProfileGetColor(profile, kZDREffectPropertyDiffuse);
        ASSERT_TRUE(color) << i;
        EXPECT_EQ(*color, cases[i].second) << i;
    }
}

TEST(ZDRIOColladaMaterials, TellShininessFromExponents)
{
    // An exponent is divided by 100, so 20 gives 0.2 and the parameter's 30 gives 0.3. A blinn
    // value of 0.5 takes another way, as the same division would give 0.005 and not 0.0776.
    const std::tuple<const char*, const char*, double> cases[] = {
        {"blinn", "<float>0.5</float>", 0.0776}, {"blinn", "<float>20</float>", 0.2},
        {"phong", "<float>20</float>", 0.2}, {"phong", "<param ref=\"s\"/>", 0.3}};
    for (auto [shading, value, expected] : cases) {
        auto loaded =
            loadText(makeDocument({.slots = "<shininess>" + std::string(value) + "</shininess>",
                .shading = shading,
                .inProfile = "<newparam sid=\"s\"><float>30</float></newparam>"}));
        ASSERT_TRUE(profileOf(loaded.scene));
        // 0.0776 is a rounded number, hence the tolerance.
        EXPECT_NEAR(profileOf(loaded.scene)->shininess, expected, 1e-4) << shading << value;
    }
}

// Writes a material that no geometry uses; it matters just by being in the document. The name ends
// both ids, so that several of them can stand beside "m" and "e".
static std::string makeOtherMaterial(const std::string& name, const std::string& slots)
{
    return "<library_effects><effect id=\"e" + name
        + "\"><profile_COMMON><technique sid=\"t\"><lambert>" + slots
        + "</lambert></technique></profile_COMMON></effect></library_effects><library_materials>"
          "<material id=\"m"
        + name + "\"><instance_effect url=\"#e" + name + "\"/></material></library_materials>";
}

// Some tools write their opaque materials like this, others mean it.
TEST(ZDRIOColladaMaterials, AreOpaqueWhereNoneCouldBeSeen)
{
    // A neighbour that can be seen. Beside it, an alpha of 0 in the diffuse or transparent colour
    // is kept as meant; without it, the same alpha becomes 1.
    const std::string other = makeOtherMaterial("2", "");
    // With A_ONE the opacity is the alpha times the transparency, here 1 times 0, so nothing would
    // show. The expected values fit a count over all materials: 1 clear one of 2 keeps its 0, but
    // 2 of 3 turn the meaning over, so that 0 becomes 1 and 0.25 becomes 0.75.
    const std::string clear = "<transparent opaque=\"A_ONE\"><color>1 1 1 1</color></transparent>"
                              "<transparency><float>0</float></transparency>";
    // Here the alpha of the colour hides the material, and the transparency stays 1 in the
    // results.
    const std::string hidden = "<transparent opaque=\"A_ONE\"><color>0 0 0 0</color></transparent>";
    // The alpha of the diffuse colour, that of the transparent one, and the transparency.
    const std::tuple<std::string, std::string, std::array<float, 3>> cases[] = {
        {"<diffuse><color>1 0 0 0</color></diffuse>", "", {1, 1, 1}},
        {"<diffuse><color>1 0 0 0</color></diffuse>", other, {0, 1, 1}},
        {clear, "", {1, 1, 1}},
        {clear, other, {1, 1, 0}},
        {clear, other + makeOtherMaterial("3", clear), {1, 1, 1}},
        {"<transparency><float>0.25</float></transparency>",
            makeOtherMaterial("2", clear) + makeOtherMaterial("3", clear), {1, 1, 0.75}},
        {hidden, makeOtherMaterial("2", hidden), {1, 1, 1}},
        {hidden, other, {1, 0, 1}},
    };
    for (const auto& [slots, libraries, expected] : cases) {
        auto loaded = loadText(makeDocument({.slots = slots}, libraries));
        auto profile = profileOf(loaded.scene);
        ASSERT_TRUE(profile);
        // A property without a colour counts as opaque.
        auto alphaOf = [&](int32_t property) {
            auto color = ZDREffectCommonProfileGetColor(profile, property);
            return color ? color->a : 1;
        };
        EXPECT_EQ(expected,
            (std::array{alphaOf(kZDREffectPropertyDiffuse), alphaOf(kZDREffectPropertyTransparent),
                profile->transparency}))
            << slots << libraries;
    }
}

TEST(ZDRIOColladaMaterials, TurnTransparencyOverForToolsThatWriteIt)
{
    // The first tool's values are turned over up to 7.1.0 and taken as they are from 7.1.1, so the
    // limit lies between neighbouring versions. The long entry shows that text after the version
    // does no harm. 0.2 leaves the material visible, which keeps the rule of the test above out of
    // play.
    const std::pair<const char*, double> cases[] = {
        {"SketchUp 7.1.0", 0.8},
        {"SketchUp 7.1.1", 0.2},
        {"Blender 0.3.108", 0.8},
        {"Blender 2.79.0 commit date:2017-09-11, commit time:10:43, hash:f4dc9f9", 0.2},
        {"another 1.0", 0.2},
    };
    for (auto [tool, expected] : cases) {
        auto text = makeDocument({.slots = "<transparency><float>0.2</float></transparency>"});
        // The tool is named in the document's asset element, where the contributor stands before
        // the date of creation.
        text.insert(text.find("<created>"),
            "<contributor><authoring_tool>" + std::string(tool)
                + "</authoring_tool></contributor>");
        auto loaded = loadText(text);
        ASSERT_TRUE(profileOf(loaded.scene));
        EXPECT_FLOAT_EQ(profileOf(loaded.scene)->transparency, float(expected)) << tool;
    }
}

// Pictures

// Some tools write a colour as well.
static EffectText withPicture(const std::string& sampler = "")
{
    // The texture is found through a chain: it names the sampler "t", whose source is the surface
    // "s", which starts from the image "i". That image comes from the library below; without it
    // the chain ends in no picture.
    std::string surface =
        "<newparam sid=\"s\"><surface type=\"2D\"><init_from>i</init_from></surface>"
        "</newparam>";
    return {.slots = "<diffuse><color>1 0 0 1</color><texture texture=\"t\" texcoord=\"UV\"/>"
                     "</diffuse>",
        .inProfile = surface + "<newparam sid=\"t\"><sampler2D><source>s</source>" + sampler
            + "</sampler2D></newparam>"};
}

// The path is put into the XML as it is, so it must not contain characters that need escaping
// there. The extras land in a technique beside it and can name other places for the same picture.
static std::string imageLibrary(const std::string& path, const std::string& extras = "")
{
    return "<library_images><image id=\"i\"><init_from>" + path
        + "</init_from><extra><technique profile=\"Vorlane\">" + extras
        + "</technique></extra></image></library_images>";
}

TEST(ZDRIOColladaMaterials, FindPicturesBesideTheDocument)
{
    TemporaryFolder folder;
    for (auto name : {"my file.png", "maps/wood.png", "wood.png", "café.png", "100%.png"})
        folder.write(name, encodeBlackPicture("png", 1, 1));
    // Opening a pipe for reading normally waits for a writer, and there is none here. A loader
    // that opened it without looking at the kind of file would hang this test.
    ASSERT_EQ(mkfifo((folder / "pipe.png").c_str(), 0600), 0);
    struct Case {
        std::string text;
        // Null where no picture may be found.
        const char* file;
        std::string extras = "";
    };
    const Case cases[] = {
        {"my file.png", "my file.png"},
        {"my%20file.png", "my file.png"},
        {"maps\\wood.png", "maps/wood.png"},
        {"file://maps/wood.png", "maps/wood.png"},
        {"C:\\art\\wood.png", "wood.png"},
        {"file:///C:/art/wood.png", "wood.png"},
        {"\n   café.png\n", "café.png"},
        {"100%.png", "100%.png"},
        {"missing.png", nullptr},
        {"", nullptr},
        {"pipe.png", nullptr},
        {"wood.png", "my file.png", "<runtimePath>my file.png</runtimePath>"},
        {"wood.png", "wood.png", "<runtimePath>missing.png</runtimePath>"},
        {"missing.png", "my file.png",
            "<location>there</location><relativePath>my file.png</relativePath>"},
    };
    for (const auto& [text, file, extras] : cases) {
        // Each round overwrites the same document, so paths are resolved against the folder with
        // the pictures.
        auto loaded = loadFile(
            folder.write("a.dae", makeDocument(withPicture(), imageLibrary(text, extras))));
        auto profile = profileOf(loaded.scene);
        ASSERT_TRUE(profile) << text;
        auto image = ZDREffectCommonProfileGetImage(profile, kZDREffectPropertyDiffuse);
        // This has to stop the test on a mismatch, because the comparison below builds a path from
        // the file name, which must not be null there.
        ASSERT_EQ(image != nullptr, file != nullptr) << text;
        if (image) {
            EXPECT_EQ(ZDRImageGetURL(image)->copyFileSystemPath()->text(), folder / file) << text;
        }
    }
}

TEST(ZDRIOColladaMaterials, FindPicturesNowhereAboveTheAssetFolders)
{
    TemporaryFolder folder;
    for (auto name : {"a.png", "mine/b.png"})
        folder.write(name, encodeBlackPicture("png", 1, 1));
    auto mine = HBURLCreateWithFileSystemPath(folder / "mine", true);
    // Just the inner folder is given as a place for assets, although "a.png" really exists one
    // level above it.
    auto options = HBDictionaryCreate({{kZDRIOSceneSourceOverrideAssetURLs, kHBTrue},
        {kZDRIOSceneSourceAssetDirectoryURLs, HBArrayCreate({mine}).get()}});
    // "../b.png" is found since a file of that name lies in the asset folder. "../a.png" must
    // fail, and writing its slash as an escape must not change that.
    for (auto [path, isFound] : {std::pair{"b.png", true}, {"../b.png", true}, {"../a.png", false},
             {"..%2Fa.png", false}}) {
        auto loaded = loadText(makeDocument(withPicture(), imageLibrary(path)), options);
        auto profile = profileOf(loaded.scene);
        ASSERT_TRUE(profile) << path;
        EXPECT_EQ(
            ZDREffectCommonProfileGetImage(profile, kZDREffectPropertyDiffuse) != nullptr, isFound)
            << path;
    }
}

// Each of the last ones would end a process that trusts it.
TEST(ZDRIOColladaMaterials, FollowPathsToPictures)
{
    TemporaryFolder folder;
    folder.write("a.png", encodeBlackPicture("png", 1, 1));
    // These extras are traps: a parameter that refers to itself, so that following it would never
    // end; an element that merely has an id and a url; and an array with one number, too short for
    // the member that the last path asks for.
    auto text = makeDocument(withPicture(),
        imageLibrary("a.png",
            "<newparam id=\"circle\"><SIDREF>circle</SIDREF></newparam><instance_a id=\"text\" "
            "url=\"b\"/><float_array id=\"short\" count=\"1\">1</float_array>"));
    // A path starts at an id, or with a dot at the place where it stands, so "e/s" works but
    // "./e/s" doesn't: "e" is an id and not a sid. Empty steps, as in "s/" and "/s", lead nowhere.
    const std::pair<const char*, bool> cases[] = {{"s", true}, {"./s", true}, {"s/s", true},
        {"e/s", true}, {"./e/s", false}, {"x/s", false}, {"s/", false}, {"/s", false},
        {"circle", false}, {"text/s", false}, {"short.ANGLE", false}};
    for (auto [path, isFound] : cases) {
        std::string changed = text;
        // 8 is the length of "<source>", so just the "s" after it is replaced. The copy is fresh
        // in each round; otherwise the search would miss from the second round on.
        changed.replace(changed.find("<source>s<") + 8, 1, path);
        auto loaded = loadFile(folder.write("a.dae", changed));
        auto profile = profileOf(loaded.scene);
        // A path that leads nowhere costs the picture, but not the material.
        ASSERT_TRUE(profile) << path;
        EXPECT_EQ(
            ZDREffectCommonProfileGetImage(profile, kZDREffectPropertyDiffuse) != nullptr, isFound)
            << path;
    }
}

TEST(ZDRIOColladaMaterials, FindTheParametersOfPicturesWhereverTheyStand)
{
    TemporaryFolder folder;
    folder.write("a.png", encodeBlackPicture("png", 1, 1));
    auto usual = withPicture();
    // The same two parameters move through three scopes, each tried with both ways of naming the
    // image, which makes six documents.
    for (auto place : {&EffectText::inProfile, &EffectText::inTechnique, &EffectText::inEffect}) {
        EffectText effect{.slots = usual.slots};
        effect.*place = usual.inProfile;
        for (const char* reference :
            {"<init_from>i</init_from>", "<init_planar><all ref=\"i\"/></init_planar>"}) {
            auto text = makeDocument(effect, imageLibrary("a.png"));
            // The "i<" at the end singles out the surface's element, as the image in the library
            // has an init_from too, with "a.png" in it.
            text.replace(text.find("<init_from>i<"), strlen("<init_from>i</init_from>"), reference);
            auto loaded = loadFile(folder.write("a.dae", text));
            ASSERT_TRUE(profileOf(loaded.scene));
            EXPECT_TRUE(
                ZDREffectCommonProfileGetImage(profileOf(loaded.scene), kZDREffectPropertyDiffuse))
                << reference;
        }
    }
}

TEST(ZDRIOColladaMaterials, ReadHowTexturesAreFiltered)
{
    struct Case {
        std::string sampler;
        std::array<int32_t, 6> expected; // minification, magnification, mipmaps, S, T, P
    };
    // An empty sampler gives 2 throughout. NONE turns mipmaps off with 0, but as a minification
    // filter it gives the same 2 as no entry. A minification filter that mentions mipmaps gives
    // the plain 2 as well, and leaves the mipmaps to their own element.
    const Case cases[] = {
        {"", {2, 2, 2, 2, 2, 2}},
        {"<wrap_s>MIRROR</wrap_s><wrap_t>BORDER</wrap_t><minfilter>LINEAR_MIPMAP_LINEAR</minfilter>"
         "<magfilter>NEAREST</magfilter><mipfilter>NONE</mipfilter>",
            {2, 1, 0, 4, 3, 2}},
        {"<wrap_s>CLAMP</wrap_s><minfilter>NONE</minfilter><mipfilter>NEAREST</mipfilter>",
            {2, 2, 1, 1, 2, 2}},
    };
    TemporaryFolder folder;
    folder.write("a.png", encodeBlackPicture("png", 1, 1));
    for (const auto& [sampler, expected] : cases) {
        auto loaded = loadFile(
            folder.write("a.dae", makeDocument(withPicture(sampler), imageLibrary("a.png"))));
        auto s = ZDREffectCommonProfileGetTextureSampler(
            profileOf(loaded.scene), kZDREffectPropertyDiffuse);
        ASSERT_TRUE(s) << sampler;
        // The order is that of the comment on the expected numbers. What a sampler doesn't mention
        // must keep its default, as the third wrap mode does in each case.
        EXPECT_EQ(
            (std::array{s->minFilter, s->magFilter, s->mipFilter, s->wrapS, s->wrapT, s->wrapP}),
            expected)
            << sampler;
    }
}

TEST(ZDRIOColladaMaterials, BindEachTextureToItsCoordinates)
{
    std::vector<double> places{0, 0, 1, 0, 0, 1};
    auto mesh = colladaSource("p", 3, {0, 0, 0, 1, 0, 0, 0, 1, 0}) + colladaSource("a", 2, places)
        + colladaSource("b", 2, places) + colladaVertices("v", colladaInput("POSITION", "p"))
        + "<triangles count=\"1\" material=\"m\">" + colladaInput("VERTEX", "v", 0)
        + colladaInput("TEXCOORD", "a", 0, 0) + colladaInput("TEXCOORD", "b", 0, 3)
        + "<p>0 1 2</p></triangles>";
    // The sets are numbered 0 and 3 in the document but 0 and 1 in the geometry, so a binding to 3
    // must give 1. Set 7 doesn't exist and falls back to 0.
    for (auto [set, expected] : {std::pair{0, 0}, {3, 1}, {7, 0}}) {
        auto text = makeDocument(withPicture());
        // 6 is the length of "<mesh>", so the tags stay and just the content is exchanged.
        size_t begin = text.find("<mesh>") + 6;
        text.replace(begin, text.find("</mesh>") - begin, mesh);
        // "UV" is the name that the texture in the effect gives its coordinates; the binding ties
        // it to one numbered set. The document has no image library, so the binding is expected
        // even though the picture is missing.
        text.insert(text.find("</instance_geometry>"),
            "<bind_material><technique_common><instance_material symbol=\"m\" target=\"#m\">"
            "<bind_vertex_input semantic=\"UV\" input_semantic=\"TEXCOORD\" input_set=\""
                + std::to_string(set)
                + "\"/></instance_material></technique_common></bind_material>");
        auto loaded = loadText(text);
        ASSERT_TRUE(materialOf(loaded.scene));
        auto bindInfo =
            ZDRGeometryGetBindInfoAtIndex(ZDRNodeGetGeometry(findNode(loaded.scene, "n")), 0);
        EXPECT_EQ(ZDREffectCommonProfileBindInfoGetPropertyUV(bindInfo, kZDREffectPropertyDiffuse),
            expected)
            << set;
    }
}

TEST(ZDRIOColladaMaterials, BringShadersUnlessSafetyForbidsIt)
{
    EffectText effect{.slots = ""};
    // The parameters stand in different scopes: "far" in the effect, "near" in the GLSL profile
    // with 6, and again in the instance with 7.
    effect.inEffect = "<newparam sid=\"far\"><float>5</float></newparam>";
    effect.inInstance = "<setparam ref=\"near\"><float>7</float></setparam>";
    effect.more =
        "<profile_GLSL><code sid=\"code\"><![CDATA[a < b]]></code>"
        "<newparam sid=\"tint\"><semantic>TINT</semantic><float3>1 2 0.1</float3></newparam>"
        "<newparam sid=\"near\"><float>6</float></newparam><technique sid=\"t\"><pass "
        "sid=\"p\"><draw>SCENE_IMAGE</draw>"
        "<shader stage=\"VERTEXPROGRAM\"><name source=\"code\">main</name>"
        "<bind symbol=\"color\"><param ref=\"tint\"/></bind></shader></pass></technique>"
        "</profile_GLSL>";
    // With this option, the same document must load without its GLSL profile.
    auto safe = HBDictionaryCreate({{kZDRIOSceneSourceUseSafeMode, kHBTrue}});
    auto loaded = loadText(makeDocument(effect), safe);
    EXPECT_FALSE(ZDRMaterialGetProfile(materialOf(loaded.scene), kZDREffectProfileGLSL, false));

    loaded = loadText(makeDocument(effect));
    auto profile = HBCast<ZDRFXGLSLProfile>(
        ZDRMaterialGetProfile(materialOf(loaded.scene), kZDREffectProfileGLSL, false));
    ASSERT_TRUE(profile);
    // The code is in a CDATA section because its "<" would otherwise begin a tag.
    EXPECT_TRUE(ZDRFXGLSLProfileGetSourceWithID(profile, "code"_hb)->equals("a < b"));
    auto tint = ZDRFXGLSLProfileGetParameterWithID(profile, "tint"_hb);
    ASSERT_TRUE(tint);
    EXPECT_TRUE(ZDRFXParameterGetSemantic(tint)->equals("TINT"));
    auto value = HBCast<ZDRValue>(ZDRFXParameterGetValue(tint));
    ASSERT_TRUE(value);
    // The exact comparison holds for a number kept in double precision; 0.1 as a float would
    // differ from it.
    EXPECT_EQ(static_cast<ZDRVector3*>(ZDRValueGetBytes(value))->z, 0.1);
    // "far" must be reachable through the profile although the effect declares it, and "near" must
    // have the 7 of the instance, not the 6 of the profile.
    for (auto [name, expected] : {std::pair("far"_hb, 5), {"near"_hb, 7}}) {
        auto parameter = ZDRFXGLSLProfileGetParameterWithID(profile, name);
        ASSERT_TRUE(parameter) << name->text();
        value = HBCast<ZDRValue>(ZDRFXParameterGetValue(parameter));
        ASSERT_TRUE(value) << name->text();
        EXPECT_EQ(*static_cast<float*>(ZDRValueGetBytes(value)), expected) << name->text();
    }
    auto technique = ZDRFXGLSLProfileGetTechniqueWithID(profile, "t"_hb);
    ASSERT_TRUE(technique);
    auto pass = ZDRFXTechniqueGetPassAtIndex(technique, 0);
    EXPECT_EQ(ZDRFXPassGetDrawInstruction(pass), kZDRFXDrawSceneImage);
}
