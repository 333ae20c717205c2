#include "ZandorIO/ZDRSceneSourceOptions.h"
#include "ZandorIO/collada/ColladaText.h"

// The code of each detailed error, and its line or 0.
struct Fault {
    int64_t code;
    int64_t line = 0;
    bool operator==(const Fault&) const = default;
};

struct Check {
    std::vector<LoadReport> reports;
    std::vector<Fault> faults;
    std::vector<std::string> messages;
};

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
                int64_t line = 0;
                HBNumberGet(fault->userInfo->get(VORConsistencyLineNumberErrorKey), &line);
                check.faults.push_back({fault->code, line});
                auto reason = fault->userInfo->get<HBString>(kHBErrorRecoverySuggestionKey);
                check.messages.emplace_back(reason ? reason->text() : "");
            }
        });
    return check;
}

static const std::string kTriangle =
    "<triangles count=\"1\">" + colladaInput("VERTEX", "v", 0) + "<p>0 1 2</p></triangles>";

static std::string withTriangle(const std::string& libraries, const std::string& primitives)
{
    return colladaMeshDocument(
        colladaSimpleMesh({0, 0, 0, 1, 0, 0, 0, 1, 0}, primitives), libraries);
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
    auto check = checkText(withTriangle("<library_images/>", kTriangle));
    EXPECT_EQ(check.messages, std::vector<std::string>());
    EXPECT_EQ(check.reports,
        (std::vector<LoadReport>{
            {0, 4, 0}, {0.1f, 8, 0}, {0.5f, 12, 0}, {0.7f, 12, 0}, {1, 16, 0}}));
}

TEST(Coherencytest, TellsWhatIsWrong)
{
    struct Case {
        std::string text;
        std::vector<Fault> faults;
        std::string message;
    };
    auto cameras = [](double second) {
        return "<library_cameras>" + camera("c", 40) + camera("c", second) + "</library_cameras>";
    };
    auto mesh = [](const std::string& source, const std::string& primitives) {
        return colladaMeshDocument(
            source + colladaVertices("v", colladaInput("POSITION", "p")) + primitives);
    };
    const std::vector<double> positions{0, 0, 0, 1, 0, 0, 0, 1, 0};
    const Case cases[] = {
        {withTriangle(cameras(50), kTriangle), {{1002}, {1002}},
            "Found 2 elements with the same ID \"c\""},
        {withTriangle(cameras(40), kTriangle), {}, ""},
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
        if (!message.empty() && !check.messages.empty()) {
            EXPECT_EQ(check.messages[0], message);
        }
        if (!faults.empty()) {
            EXPECT_EQ(
                check.reports, (std::vector<LoadReport>{{0, 4, 0}, {0.1f, 8, 0}, {1, -1, -5}}));
        }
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
    setenv("XDG_CONFIG_HOME", folder.path.c_str(), true);
    auto check = checkText(withTriangle("<library_images/>", kTriangle));
    ASSERT_FALSE(check.faults.empty());
    EXPECT_EQ(check.faults[0].code, 1005);
}
