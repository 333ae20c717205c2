/*
 * Feeds broken COLLADA documents to the loader and expects either a scene that can be played or a
 * proper error, within a limit on memory. One test uses a few handmade texts that can't be read as
 * a whole document. The other builds one rich document, makes sure that it loads intact, and then
 * loads many randomly damaged copies of it. makeRichDocument and makeMovements belong together,
 * since the animation targets name ids and sids of the document. The random engine is passed by
 * reference from round to round, so each copy depends on the draws before it.
 */
#include "LogLines.h"
#include "PeakMemory.h"
#include "ZandorIO/ZDRSceneSourceOptions.h"
#include "ZandorIO/collada/ColladaAnimationText.h"
#include "ZandorRuntime/FX/ZDRFXCLProfile.h"

#include <algorithm>
#include <random>

// A turn, a matrix, a scale below a view, a blended shape and a colour, and a clip of two of them.
static std::string makeMovements()
{
    // The targets must match makeRichDocument: the legs with their turn, hip matrix and knee
    // scale, the morph weights "u" and the colour of light "d". In the matrix, number 7 is the
    // shift along y; it eases from 0 to 3 while the other numbers go straight.
    return colladaAnimations(colladaAnimation("turn", "legs/r.ANGLE", colladaEasedWay({0}, {90}, 0))
               + colladaAnimation("lift", "legs/hip/m",
                   colladaEasedWay({1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1},
                       {1, 0, 0, 0, 0, 0, 1, 3, 0, 1, 0, 0, 0, 0, 0, 1}, 7))
               + colladaAnimation("grow", "legs/knee/s.X", {{0, 0.5, 2}, {1, 3, 2}, "STEP "})
               + colladaAnimation("smile", "u(0)", {{0, 1}, {0, 1}})
               + colladaAnimation("glow", "d/c", colladaEasedWay({0, 0, 0}, {1, 1, 1}, 1)))
        + "<library_animation_clips><animation_clip id=\"walk\" start=\"0.5\" end=\"2\">"
          "<instance_animation url=\"#turn\"/><instance_animation url=\"#lift\"/>"
          "</animation_clip></library_animation_clips>";
}

static void play(ZDRScene* scene)
{
    // The times are the start, a moment within the movements and one far behind their end. A new
    // frame is prepared before each of them. The scene must not be null.
    for (double time : {0.0, 0.7, 1e12}) {
        ZDRModelValueStoragePrepareNextFrame(ZDRSceneGetModelValueStorage(scene));
        ZDRAnimationManagerApply(ZDRSceneGetAnimationManager(scene), 0, time);
    }
}

// One document with something for every reader.
static std::string makeRichDocument()
{
    std::vector<double> positions;
    // A grid of three columns and two rows, with z alternating between 0 and 1: point 4 is (1, 1,
    // 0).
    for (int i = 0; i < 6; i++)
        positions.insert(positions.end(), {double(i % 3), double(i / 3), double(i % 2)});
    // The second mesh uses coordinates of the first, and its polygons have normals of their own.
    auto mesh = [&](const std::string& id) {
        // The id goes before each source name, so "a" gives "ap", "an" and so on. The name "at" is
        // fixed, so mesh "a" must be in the document for the others to work. The triangle has
        // three offsets, thus 3 * 3 indices; the polylist shares one offset between position and
        // normal, thus 4 + 3. One of the polygons has a hole.
        return colladaGeometry(id,
            colladaSource(id + "p", 3, positions) + colladaSource(id + "o", 3, positions)
                + colladaSource(id + "n", 3, {0, 0, 1, 0, 1, 0})
                + colladaSource(id + "t", 2, {0, 0, 1, 0, 1, 1})
                + colladaVertices(id + "v", colladaInput("POSITION", id + "p"))
                + "<triangles count=\"1\" "
                  "material=\"m\">"
                + colladaInput("VERTEX", id + "v", 0) + colladaInput("NORMAL", id + "n", 1)
                + colladaInput("TEXCOORD", "at", 2, 0) + "<p>0 0 0 1 1 1 2 0 2</p></triangles>"
                + "<polylist count=\"2\">" + colladaInput("VERTEX", id + "v", 0)
                + colladaInput("NORMAL", id + "o", 0)
                + "<vcount>4 3</vcount><p>0 1 4 3 1 2 5</p></polylist><polygons count=\"2\">"
                + colladaInput("VERTEX", id + "v", 0)
                + "<p>0 1 4 3</p><ph><p>0 2 5 3</p><h>1 4 0</h></ph></polygons><tristrips "
                  "count=\"1\">"
                + colladaInput("VERTEX", id + "v", 0) + "<p>0 1 2 3</p></tristrips>");
    };
    // The controllers cover a morph from "a" to "b" and a skin on "a". The skin's vcount adds up
    // to 6 pairs of joint and weight, one or more per vertex except the fifth, which has none. The
    // second vertex has the pairs 0 1 and -1 2: weight 0.5 for the hip, and 0.2 for joint -1,
    // which in COLLADA stands for the bind shape.
    auto libraries = "<library_geometries>" + mesh("a") + mesh("b") + "</library_geometries>"
        + "<library_images><image "
          "id=\"i\"><init_from>missing.png</init_from></image></library_images>"
          "<library_effects><effect id=\"e\"><newparam sid=\"c\"><float4>1 0 0 "
          "1</float4></newparam>"
          "<profile_COMMON><newparam sid=\"s\"><surface "
          "type=\"2D\"><init_from>i</init_from></surface>"
          "</newparam><newparam "
          "sid=\"t\"><sampler2D><source>s</source><wrap_s>CLAMP</wrap_s></sampler2D>"
          "</newparam><technique sid=\"q\"><phong><ambient><param "
          "ref=\"c\"/></ambient><diffuse><texture "
          "texture=\"t\" "
          "texcoord=\"UV\"/></diffuse><shininess><float>20</float></shininess></phong>"
          "<extra><technique "
          "profile=\"FCOLLADA\"><spec_level><float>0.5</float></spec_level></technique>"
          "</extra></technique></profile_COMMON><profile_GLSL><code sid=\"x\">void main() { "
          "}</code>"
          "<newparam sid=\"k\"><float3>1 2 3</float3></newparam><technique sid=\"w\"><pass><shader "
          "stage=\"VERTEXPROGRAM\"><name source=\"x\">main</name><bind symbol=\"k\"><param "
          "ref=\"k\"/>"
          "</bind></shader></pass></technique></profile_GLSL></effect></library_effects>"
          "<library_materials><material id=\"m\"><instance_effect url=\"#e\"/></material>"
          "</library_materials><library_controllers><controller id=\"o\"><morph "
          "source=\"#a\"><source "
          "id=\"w\"><IDREF_array count=\"1\">b</IDREF_array></source>"
        + colladaSource("u", 1, {0.5}) + "<targets>" + colladaInput("MORPH_TARGET", "w")
        + colladaInput("MORPH_WEIGHT", "u")
        + "</targets></morph></controller><controller id=\"k\"><skin source=\"#a\"><source "
          "id=\"j\"><Name_array id=\"jn\" count=\"2\">hip knee</Name_array></source><source "
          "id=\"bm\"><float_array id=\"bm-array\" count=\"32\">1 0 0 0 0 1 0 0 0 0 1 0 0 0 0 1 1 0 "
          "0 0 "
          "0 1 0 -1 0 0 1 0 0 0 0 1</float_array><technique_common><accessor source=\"#bm-array\" "
          "count=\"2\" stride=\"16\"><param type=\"float4x4\"/></accessor></technique_common>"
          "</source>"
        + colladaSource("l", 1, {1, 0.5, 0.2, 0}) + "<joints>" + colladaInput("JOINT", "j")
        + colladaInput("INV_BIND_MATRIX", "bm") + "</joints><vertex_weights count=\"6\">"
        + colladaInput("JOINT", "j", 0) + colladaInput("WEIGHT", "l", 1)
        + "<vcount>1 2 1 1 0 1</vcount><v>0 0 0 1 -1 2 1 3 1 0 1 1</v></vertex_weights></skin>"
          "</controller></library_controllers><library_cameras><camera id=\"c\"><optics>"
          "<technique_common><perspective><yfov>40</yfov></perspective></technique_common>"
          "</optics></camera></library_cameras><library_lights><light id=\"d\"><technique_common>"
          "<spot><color sid=\"c\">1 1 1</color></spot></technique_common></light></library_lights>"
          "<library_nodes><node id=\"legs\"><translate>1 0 0</translate><rotate sid=\"r\">0 1 0 "
          "20</rotate>"
          "<node sid=\"hip\"><matrix sid=\"m\">1 0 0 0 0 1 0 0 0 0 1 0 0 0 0 1</matrix><node "
          "sid=\"knee\">"
          "<lookat>0 0 1 0 0 0 0 1 0</lookat><scale sid=\"s\">1 2 1</scale></node></node></node>"
          "<extra><technique profile=\"OpenCL\"><kernel id=\"f\"><code sid=\"c\">kernel void f() { "
          "}"
          "</code><name source=\"c\">f</name></kernel></technique></extra></library_nodes>"
        + makeMovements();
    // The kernel's parameter "o" holds the source "os", and the override at the end makes that
    // source the positions of the geometry, in place of those stored in the mesh.
    auto kernel =
        "<node id=\"u\"><instance_geometry url=\"#a\"/><extra><technique profile=\"OpenCL\">"
        "<OpenCL:instance_kernel url=\"#f\"><technique><newparam sid=\"o\"><source id=\"os\">"
        "<technique_common><accessor count=\"4\"><param type=\"float\"/><param type=\"float\"/>"
        "<param type=\"float\"/></accessor></technique_common></source></newparam><bind "
        "symbol=\"r\"><OpenCL:param ref=\"o\"/></bind></technique></OpenCL:instance_kernel>"
        "<OpenCL:override_input semantic=\"POSITION\" source=\"#os\"/></technique></extra></node>";
    // Node "z" instances "x" twice, so camera, light, morph and skin each occur in more than one
    // place. The skeleton refers to the legs, which stand in the node library and not in the
    // scene.
    auto others = "<node id=\"x\"><instance_camera url=\"#c\"/><instance_light url=\"#d\"/>"
                  "<instance_controller url=\"#o\"/><node id=\"y\"><instance_controller url=\"#k\">"
                  "<skeleton>#legs</skeleton></instance_controller></node></node><node id=\"z\">"
                  "<instance_node url=\"#x\"/><instance_node url=\"#x\"/></node>";
    // The symbol "m" matches the material attribute of the triangles, and "UV" matches the
    // texcoord name in the effect, which is tied here to coordinate set 0.
    return colladaDocument(libraries,
        colladaNode("n", "#a",
            "<bind_material><technique_common><instance_material symbol=\"m\" target=\"#m\">"
            "<bind_vertex_input semantic=\"UV\" input_semantic=\"TEXCOORD\" input_set=\"0\"/>"
            "</instance_material></technique_common></bind_material>")
            + others + kernel);
}

static std::string damage(std::string text, std::mt19937& random)
{
    // The first seven entries are the ones put in place of a number, so their order matters. They
    // include 2^32 - 1 and 2^64 - 1, the largest unsigned values of 32 and 64 bits.
    static constexpr const char* kWords[] = {"0", "-1", "4294967295", "18446744073709551615",
        "1e300", "INF", "", "#", "a", "NORMAL", "<p>", "</p>", "<source>", "&amp;", "\xFF",
        "\" \""};
    // Returns 0 for a count of 0, as earlier damage may have emptied the text and a remainder by 0
    // is undefined. The plain remainder gives the same choices with each standard library, which
    // the standard distributions don't promise.
    auto pick = [&](size_t count) { return count ? random() % count : 0; };
    for (size_t i = 0, times = 1 + pick(3); i < times; i++) {
        // Three times out of four the stretch has at most 11 characters, otherwise at most 399.
        size_t at = pick(text.size()), length = pick(random() % 4 ? 12 : 400);
        switch (pick(5)) {
        case 0: // another number
            // Without a digit after this place, the search gives npos; the minimum turns that into
            // the end of the text, the length becomes 0, and the word is appended.
            at = std::min(text.find_first_of("0123456789", at), text.size());
            length = std::min(text.find_first_not_of("0123456789.", at), text.size()) - at;
            text.replace(at, length, kWords[pick(7)]);
            break;
        case 1:
            text.replace(at, length, kWords[pick(std::size(kWords))]);
            break;
        case 2:
            text.erase(at, length);
            break;
        case 3:
            text.insert(pick(text.size()), text.substr(at, length));
            break;
        case 4: { // a whole element twice, or away
            size_t begin = std::min(text.find('<', at), text.size());
            // Reaches to the end of the next "/>", which may belong to a child further in. When
            // there is none, end becomes the size of the text; for texts shorter than two
            // characters the unsigned subtraction wraps, and adding 2 brings it back.
            size_t end = std::min(text.find("/>", begin), text.size() - 2) + 2;
            if (random() % 2)
                text.insert(end, text.substr(begin, end - begin));
            else
                text.erase(begin, end - begin);
        }
        }
    }
    return text;
}

static constexpr long kMaximumMegabytes = 2048;

TEST(DamagedDocuments, GiveAnErrorWhereThereIsNoWholeOne)
{
    std::string nodes, entities = "<!ENTITY e0 \"0123456789\">";
    for (int i = 0; i < 100000; i++)
        nodes += "<node>";
    // Each entity holds ten references to the one before. With 10 characters in e0, e8 stands for
    // 10^9 characters, though the document itself stays small.
    for (int i = 1; i <= 8; i++) {
        entities += "<!ENTITY e" + std::to_string(i) + " \"";
        for (int k = 0; k < 10; k++)
            entities += "&e" + std::to_string(i - 1) + ";";
        entities += "\">";
    }
    auto fine = colladaDocument("", "<node name=\"&e8;\"/>");
    // In order: a document cut off near its end, 100,000 nodes that are never closed, the nested
    // entities, another root element, and no text at all. The entity case drops the XML
    // declaration, since that may only stand at the very beginning.
    const std::string cases[] = {
        fine.substr(0, fine.size() - 20),
        colladaDocument("", nodes),
        "<!DOCTYPE COLLADA [" + entities + "]>" + fine.substr(fine.find("<COLLADA")),
        "<html><body/></html>",
        "",
    };
    PeakMemory memory;
    for (const auto& text : cases)
        EXPECT_EQ(loadText(text).reports, (std::vector<LoadReport>{{0, 4, 0}, {0, -1, -1}}))
            << text.substr(0, 200);
    // Checked once after the loop, so the peak covers all cases together.
    EXPECT_LT(memory.megabytes(), kMaximumMegabytes);
}

TEST(DamagedDocuments, GiveASceneOrAnError)
{
    const char* count = std::getenv("VORLANE_DAMAGED_DOCUMENTS");
    PeakMemory memory;
    // The fixed seed makes each run damage the document in the same way.
    std::mt19937 random(24);
    auto text = makeRichDocument();
    auto options = HBDictionaryCreate({{kZDRIOSceneSourceCheckConsistency, kHBTrue}});
    auto whole = loadText(text).scene;
    // If the intact document didn't load, errors from the damaged ones would prove nothing. The
    // checks that follow make sure that the attributes and animations have really been read.
    ASSERT_TRUE(whole);
    for (auto attribute :
        {kZDRCameraKey, kZDRLightKey, kZDRMorpherKey, kZDRSkinnerKey, kZDROpenCLProfileKey})
        EXPECT_GT(
            ZDRNodeCopyNodesWithAttribute(ZDRSceneGetRootNode(whole), attribute, true)->count(), 0);
    EXPECT_EQ(ZDRSceneGetAnimationManager(whole)->stacks.size(), 7u);
    LogLines log;
    int scenes = 0;
    // The environment variable sets the number of rounds, otherwise 1000. It must be well above
    // 100, because more than 100 scenes are required at the end; text that isn't a number counts
    // as 0 rounds.
    for (int i = 0; i < (count ? std::atoi(count) : 1000); i++) {
        auto damaged = damage(text, random);
        // Every eighth round, from the first on, loads with the consistency check, the others
        // without.
        auto loaded = loadText(damaged, i % 8 ? nullptr : options.get());
        ASSERT_FALSE(loaded.reports.empty());
        // The last status must agree with the result: 16 with a scene, -1 without one. The line
        // before stops the test when there is no report, as back() needs one.
        ASSERT_EQ(loaded.scene ? 16 : -1, loaded.reports.back().status) << damaged;
        if (loaded.scene)
            play(loaded.scene);
        scenes += loaded.scene != nullptr;
        log.take();
        ASSERT_LT(memory.megabytes(), kMaximumMegabytes) << damaged;
    }
    // Damage that stopped nearly every document from loading would leave play with hardly anything
    // to test.
    EXPECT_GT(scenes, 100);
}
