/*
 * Sends COLLADA texts and files through the consistency check of a scene source and compares the
 * progress reports and detailed errors with what is expected. Most tests put a document together
 * from the ColladaText.h pieces, hand it to checkText, which loads it with the check switched on,
 * and look at the Check that comes back. A load that passes ends with status 16; one with faults
 * ends with status -1 and code -5, after the same first two reports. One test runs the check alone
 * on files, and the last one changes the process environment under a suite name of its own.
 */
#include "ZandorIO/ZDRSceneSourceOptions.h"
#include "ZandorIO/collada/ColladaText.h"

#include <algorithm>

// The code of each detailed error, and its line or 0.
struct Fault {
    // In the cases below, 1000 goes with a reference that leads nowhere or in a circle, 1001 with
    // counts that disagree, and 1002 with clashing ids or a source that asks for more numbers than
    // it has.
    int64_t code;
    int64_t line = 0;
    bool operator==(const Fault&) const = default;
};

// There is one report per call of the callback, in order. Faults and messages grow together, so an
// index means the same error in both.
struct Check {
    std::vector<LoadReport> reports;
    std::vector<Fault> faults;
    std::vector<std::string> messages;
};

// The callback writes into a local variable by reference, so the reports have to arrive before the
// create call returns. The scene it returns is ignored.
static Check checkText(const std::string& text)
{
    Check check;
    auto options = HBDictionaryCreate({{kZDRIOSceneSourceCheckConsistency, kHBTrue}});
    auto source =
        ZDRSceneSourceCreateWithData(HBDataCreate(text.data(), int64_t(text.size())).get());
    ZDRSceneSourceCreateSceneAtIndex(source, 0, options,
        [&](float progress, ZDRSceneSourceStatus status, HBError* error, bool*) {
            check.reports.push_back({progress, status, error ? error->code : 0});
            auto details = error ? error->userInfo->get<HBArray>(VORDetailedErrorsKey) : nullptr;
            for (int64_t i = 0; details && i < details->count(); i++) {
                auto fault = details->at<HBError>(i);
                // Stays 0 when the error brings no line. The expected faults in TellsWhatIsWrong
                // give a code alone, so they match only errors without a line.
                int64_t line = 0;
                HBNumberGet(fault->userInfo->get(VORConsistencyLineNumberErrorKey), &line);
                check.faults.push_back({fault->code, line});
                auto reason = fault->userInfo->get<HBString>(kHBErrorRecoverySuggestionKey);
                // An error without a reason still adds an empty text, which keeps messages as long
                // as faults.
                check.messages.emplace_back(reason ? reason->text() : "");
            }
        });
    return check;
}

static const std::string kTriangle =
    "<triangles count=\"1\">" + colladaInput("VERTEX", "v", 0) + "<p>0 1 2</p></triangles>";

// The ids g, p, v, n and scene are already taken by the mesh, its node and the visual scene, so
// the libraries must not use them for something else.
static std::string withTriangle(const std::string& libraries, const std::string& primitives)
{
    return colladaMeshDocument(
        colladaSimpleMesh({0, 0, 0, 1, 0, 0, 0, 1, 0}, primitives), libraries);
}

// Two matrices for the given joints; the hip stands at the top, the knee below it.
static std::string withSkin(const std::string& skeleton, const std::string& joints)
{
    // Names are separated by single blanks without one at the end, so "hip knee" has one blank and
    // gives 2. The matrix source below stays at two whatever the joints are, which is how "hip"
    // alone gets a count that doesn't match.
    auto count = std::to_string(1 + std::ranges::count(joints, ' '));
    auto skin = "<library_controllers><controller id=\"c\"><skin source=\"#g\"><source id=\"j\">"
                "<Name_array id=\"ja\" count=\""
        + count + "\">" + joints
        + "</Name_array><technique_common><accessor source=\"#ja\" count=\"" + count
        + "\"><param type=\"name\"/></accessor></technique_common></source>"
        + colladaSource("m", 1, std::vector<double>(32), "count=\"2\" stride=\"16\"")
        + colladaSource("w", 1, {1}) + "<joints>" + colladaInput("JOINT", "j")
        + colladaInput("INV_BIND_MATRIX", "m") + "</joints><vertex_weights count=\"3\">"
        + colladaInput("JOINT", "j", 0) + colladaInput("WEIGHT", "w", 1)
        + "<vcount>1 1 1</vcount><v>0 0 0 0 0 0</v></vertex_weights></skin></controller>"
          "</library_controllers>";
    // The skeleton text decides where the search for joints starts. From #hip both joints are
    // found; from #knee the hip is out of reach, as it is the parent. The skin's own node stands
    // beside the hip, not above it.
    return colladaDocument("<library_geometries>"
            + colladaGeometry("g", colladaSimpleMesh({0, 0, 0, 1, 0, 0, 0, 1, 0}, kTriangle))
            + "</library_geometries>" + skin,
        "<node id=\"hip\" sid=\"hip\"><node id=\"knee\" sid=\"knee\"/></node>"
        "<node><instance_controller url=\"#c\">"
            + skeleton + "</instance_controller></node>");
}

static std::string camera(const char* id, double angle)
{
    return "<camera id=\"" + std::string(id) + "\"><optics><technique_common><perspective><xfov>"
        + std::to_string(angle)
        + "</xfov><znear>1</znear><zfar>9</zfar></perspective></technique_common></optics></"
          "camera>";
}

TEST(Coherencytest, LetsFineDocumentsPass)
{
    // The empty image library is accepted here; the strict mode in the last test reports an error
    // for this same text.
    auto check = checkText(withTriangle("<library_images/>", kTriangle));
    EXPECT_EQ(check.messages, std::vector<std::string>());
    EXPECT_EQ(check.reports,
        (std::vector<LoadReport>{
            {0, 4, 0}, {0.1f, 8, 0}, {0.5f, 12, 0}, {0.7f, 12, 0}, {1, 16, 0}}));
}

TEST(Coherencytest, TellsWhatIsWrong)
{
    // An empty message means that the wording isn't compared, only the codes.
    struct Case {
        std::string text;
        std::vector<Fault> faults;
        std::string message;
    };
    // Both cameras have the id "c". With 40 and 40 they are equal copies and pass; with 40 and 50
    // they differ, and each of the two is reported.
    auto cameras = [](double second) {
        return "<library_cameras>" + camera("c", 40) + camera("c", second) + "</library_cameras>";
    };
    auto mesh = [](const std::string& source, const std::string& primitives) {
        return colladaMeshDocument(
            source + colladaVertices("v", colladaInput("POSITION", "p")) + primitives);
    };
    const std::vector<double> positions{0, 0, 0, 1, 0, 0, 0, 1, 0};
    // The copy of a mesh has copies of its sources.
    auto twice = colladaGeometry("z", colladaSimpleMesh(positions, kTriangle));
    // Two counts are chosen to overflow 64 bits. 6148914691236517206 triangles with 3 corners need
    // 2^64 + 2 indices, which wraps to 2, just as many as are given. 9223372036854775809 values
    // with stride 4 need 2^65 + 4 numbers, which wraps to 4 and would seem to fit into the 9
    // present. Both must be reported all the same.
    const Case cases[] = {
        {withTriangle(cameras(50), kTriangle), {{1002}, {1002}},
            "Found 2 elements with the same ID \"c\""},
        {withTriangle(cameras(40), kTriangle), {}, ""},
        {colladaDocument("<library_geometries>" + twice + twice + "</library_geometries>",
             colladaNode("n", "#z")),
            {}, ""},
        {withTriangle("<library_effects><effect id=\"e\"><profile_COMMON><technique sid=\"t\">"
                      "<phong><diffuse><texture texture=\"a\" texcoord=\"\"/></diffuse>"
                      "<transparent><texture texture=\"b\" texcoord=\"\"/></transparent></phong>"
                      "</technique></profile_COMMON></effect></library_effects>",
             kTriangle),
            {{1000}, {1000}}, "Unable to find an element with the ID \"a\""},
        {withSkin("<skeleton>#hip</skeleton>", "hip knee"), {}, ""},
        {withSkin("", "hip knee"), {}, ""},
        {withSkin("<skeleton>#knee</skeleton>", "hip knee"), {{1000}},
            "Cannot find a node with the SID \"hip\""},
        {withSkin("", "hip"), {{1001}}, "There must be one inverse bind matrix per joint"},
        {withTriangle("",
             "<triangles count=\"2\">" + colladaInput("VERTEX", "v", 0)
                 + "<p>0 1 2</p></triangles>"),
            {{1001}}, "The number of elements in the <p> tag (3) should be 6."},
        {withTriangle("",
             "<triangles count=\"6148914691236517206\">" + colladaInput("VERTEX", "v", 0)
                 + "<p>0 1</p></triangles>"),
            {{1002}, {1001}}, "Offset too large"},
        {mesh(colladaSource("p", 3, positions, "count=\"4\" stride=\"3\""), kTriangle), {{1002}},
            "The number of items in this source is 9 but should at least be 12."},
        {mesh(colladaSource("p", 3, positions, "count=\"9223372036854775809\" stride=\"4\""),
             kTriangle),
            {{1002}}, ""},
        {mesh(colladaSource("q", 3, positions), kTriangle), {{1000}}, ""},
        {colladaDocument(
             "", "<node id=\"a\"><node id=\"b\"><instance_node url=\"#a\"/></node></node>"),
            {{1000}}, "Circular reference between nodes detected"},
    };
    for (const auto& [text, faults, message] : cases) {
        auto check = checkText(text);
        EXPECT_EQ(check.faults, faults) << message << testing::PrintToString(check.messages);
        // EXPECT_EQ above doesn't stop the test, so messages can still be empty here although a
        // fault was expected.
        if (!message.empty() && !check.messages.empty()) {
            EXPECT_EQ(check.messages[0], message);
        }
        // Faults end the load right after the check: the reports at 0.5 and 0.7 are missing, and
        // the last one jumps to progress 1 with the error.
        auto end = faults.empty()
            ? std::vector<LoadReport>{{0.5f, 12, 0}, {0.7f, 12, 0}, {1, 16, 0}}
            : std::vector<LoadReport>{{1, -1, -5}};
        end.insert(end.begin(), {{0, 4, 0}, {0.1f, 8, 0}});
        EXPECT_EQ(check.reports, end) << message;
    }
}

TEST(Coherencytest, ForgivesWhatToolsAreKnownToWrite)
{
    // The sampler's source "s" names nothing in the document, and that must not be reported
    // either.
    auto effect = [](const std::string& slots) {
        return "<library_effects><effect id=\"e\"><profile_COMMON><newparam sid=\"t\"><sampler2D>"
               "<source>s</source></sampler2D></newparam><technique sid=\"q\"><phong>"
            + slots + "</phong></technique></profile_COMMON></effect></library_effects>";
    };
    const std::string texture = "<texture texture=\"t\" texcoord=\"\"/>";
    const std::string cases[] = {
        "<library_effects/><library_materials/>",
        "<library_animations><animation/></library_animations>",
        "<library_images><image id=\"my image\"><init_from>a b%.png</init_from></image>"
        "</library_images>",
        effect("<diffuse>" + texture + "\n" + texture + "</diffuse>"),
        effect("<diffuse><color>1 0 0 1</color></diffuse><emission><color>0 0 0 1</color>"
               "</emission>"),
        "<library_nodes><node id=\"o\" layer=\"0 1\"><extra><technique profile=\"a\">"
        "<camera><wrong/></camera></technique></extra><node/></node></library_nodes>",
        "<library_nodes><node id=\"50%\"><instance_node url=\"#n\"/></node>"
        "<node><instance_node url=\"#50%\"/></node></library_nodes>",
    };
    for (const auto& libraries : cases) {
        // Each fault adds a message, even an empty one, so no messages means no faults.
        auto check = checkText(withTriangle(libraries, kTriangle));
        EXPECT_EQ(check.messages, std::vector<std::string>()) << libraries;
    }
}

TEST(Coherencytest, ReadsFilesWithoutLoadingThem)
{
    TemporaryFolder folder;
    auto fine = withTriangle("", kTriangle);
    // The check alone stops at 0.1 with status 8, without the later steps of a load. A mesh
    // without primitives passes too. Half a document and a path that was never written fail with
    // different codes and progress.
    const std::pair<std::string, std::vector<LoadReport>> cases[] = {
        {folder.write("a.dae", fine), {{0.1f, 8, 0}}},
        {folder.write("b.dae", withTriangle("", "")), {{0.1f, 8, 0}}},
        {folder.write("c.dae", fine.substr(0, fine.size() / 2)), {{0, -1, -1}}},
        {folder / "missing.dae", {{1, -1, 2}}},
    };
    for (const auto& [path, expected] : cases) {
        std::vector<LoadReport> reports;
        auto source = ZDRSceneSourceCreateWithURL(urlOf(path).get());
        ZDRSceneSourcePerformConsistencyCheck(
            source, [&](float progress, ZDRSceneSourceStatus status, HBError* error, bool*) {
                reports.push_back({progress, status, error ? error->code : 0});
            });
        EXPECT_EQ(reports, expected) << path;
    }
}

TEST(Coherencytest, KnowsLinesInLongDocuments)
{
    auto text = withTriangle(std::string(70000 - 1, '\n') + "<library_cameras/>\n", kTriangle);
    auto check = checkText(text);
    ASSERT_EQ(check.faults.size(), 1u);
    EXPECT_EQ(check.faults[0].code, 1005);
    EXPECT_NEAR(double(check.faults[0].line), 70001, 1);
}

// Nodes that instance each other, 100,000 deep.
TEST(Coherencytest, FollowsLongChains)
{
    std::string nodes;
    // Node i refers to node i + 1, and the empty n100000 added below ends the chain, so there is
    // neither a missing node nor a circle. A check that calls itself for each link would go
    // 100,000 calls deep.
    for (int i = 0; i < 100000; i++)
        nodes += "<node id=\"n" + std::to_string(i) + "\"><instance_node url=\"#n"
            + std::to_string(i + 1) + "\"/></node>";
    auto text =
        colladaDocument("<library_nodes>" + nodes + "<node id=\"n100000\"/></library_nodes>",
            "<node id=\"first\"><instance_node url=\"#n0\"/></node>");
    EXPECT_EQ(checkText(text).messages, std::vector<std::string>());
}

// The preference is read from the user's folder.
TEST(CoherencytestAlone, IsStrictOnRequest)
{
    TemporaryFolder folder;
    folder.write("vorlane.conf", "[Vorlane]\nUseIOStrictMode=true\n");
    // The file and the variable must both be in place before checkText. The variable replaces an
    // earlier value and holds for the whole process.
    setenv("XDG_CONFIG_HOME", folder.path.c_str(), true);
    auto check = checkText(withTriangle("<library_images/>", kTriangle));
    ASSERT_FALSE(check.faults.empty());
    EXPECT_EQ(check.faults[0].code, 1005);
}
