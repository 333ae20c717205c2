/*
 * Tests helpers for paths, C strings, version numbers, powers of two and processor features,
 * mostly with tables of inputs and results. The path tests build real folders and links on disk,
 * and the processor test takes its expectation from the Linux kernel. Where a failure is to be
 * reported, the log is captured and its lines are checked as well.
 */
#include "ZandorRuntime/Foundation/ZDRUtils.h"

#include "LogLines.h"
#include "TemporaryFolder.h"

#include <sstream>

struct RelativePathCase {
    const char *from, *to, *path;
};

TEST(ZDRUtils, FindsTheWayFromADocumentToAFile)
{
    // The part after the last slash of the start is dropped, so from /a/b/doc.dae two steps up
    // lead to the root. Whole components are compared: b and bc share nothing. Escapes are
    // decoded, and dots are resolved before comparing.
    const RelativePathCase cases[] = {
        {"file:///a/b/doc.dae", "file:///a/c/img.png", "../c/img.png"},
        {"file:///a/b/doc.dae", "file:///a/bc/i.png", "../bc/i.png"},
        {"file:///a/b/", "file:///a/b/t/i.png", "t/i.png"},
        {"file:///a/b/doc.dae", "file:///x/i.png", "../../x/i.png"},
        {"file:///doc.dae", "file:///x/a%20b.png", "x/a b.png"},
        {"file:///a/b/doc.dae", "file:///a/./b/../b/i.png", "i.png"},
    };
    for (const auto& [from, to, path] : cases) {
        auto reference = HBURLCreate(from), target = HBURLCreate(to);
        EXPECT_EQ(ZDRCopyRelativePathBetweenURLs(reference, target)->text(), path) << to;
    }
    LogLines log;
    // No relative path leads from a file to another scheme; the result is an empty string rather
    // than null, with one line in the log.
    auto file = HBURLCreate("file:///a/b.dae"), other = HBURLCreate("http://host");
    EXPECT_EQ(ZDRCopyRelativePathBetweenURLs(file, other)->text(), "");
    EXPECT_EQ(log.take().size(), 1u);
}

TEST(ZDRUtils, ResolvesLinksAlsoAboveAMissingFile)
{
    TemporaryFolder folder;
    // The temporary folder may itself lie behind a link, so the expected paths have to start from
    // its resolved form.
    std::string root = std::filesystem::canonical(folder.path);
    std::filesystem::create_directory(folder / "real");
    // The target is relative to the folder of the link, not to the working directory.
    std::filesystem::create_directory_symlink("real", folder / "link");
    auto resolve = [](const std::string& path) {
        return std::string(ZDRCopyResolvedPathFromPath(HBStringCreate(path).get())->text());
    };
    EXPECT_EQ(resolve(folder / "link"), root + "/real");
    // Only link exists here. It is replaced by its target, and the rest is tidied as text: ./ goes
    // away and x/.. cancels out.
    EXPECT_EQ(resolve(folder / "link/new/./x/../scene.zdr"), root + "/real/new/scene.zdr");
    EXPECT_EQ(resolve("/missing/"), "/missing");
    EXPECT_EQ(resolve("/"), "/");
    EXPECT_EQ(ZDRCopyResolvedPathFromPath(""_hb), nullptr);

    auto url = HBURLCreateWithFileSystemPath(folder / "link", true);
    auto resolved = ZDRCopyResolvedURLFromFileURL(url);
    EXPECT_TRUE(HBEqual(resolved, HBURLCreateWithFileSystemPath(root + "/real", true).get()));
    EXPECT_EQ(ZDRCopyResolvedURLFromFileURL(resolved), resolved);
}

TEST(ZDRUtils, ConvertsTextForCInterfaces)
{
    LogLines log;
    // The default encoding has no é and puts a space in its place, which counts as success and
    // logs nothing. An empty string, in contrast, is a failure.
    EXPECT_EQ(ZDRCreateCStringFromString("caf\u00e9"_hb), "caf ");
    EXPECT_EQ(
        ZDRCreateCStringFromStringWithEncoding("caf\u00e9"_hb, HBEncoding::UTF8), "caf\u00e9");
    EXPECT_EQ(log.take().size(), 0u);
    EXPECT_EQ(ZDRCreateCStringFromString(""_hb), std::nullopt);
    EXPECT_EQ(
        log.take(), std::vector<std::string>{"Vorlane: error, Conversion to C string failed"});
}

TEST(ZDRUtils, ReadsVersionsAsNumbers)
{
    // Each further part weighs a hundredth of the one before: 1.2.3 is 1 + 2/100 + 3/10000. Hence
    // 10.5 gives 10.05 and 1.10 gives 1.1. A part without leading digits counts as 0, and letters
    // after the digits are ignored.
    const std::pair<HBString*, double> cases[] = {{"1.2.3"_hb, 1.0203}, {"10.5"_hb, 10.05},
        {"1.10"_hb, 1.1}, {"0.12"_hb, 0.12}, {"2"_hb, 2}, {"x.3b"_hb, 0.03}, {nullptr, 0}};
    for (auto [text, version] : cases)
        EXPECT_DOUBLE_EQ(ZDRParseVersionNumber(text), version);
}

TEST(ZDRUtils, RoundsUpToPowersOfTwo)
{
    // Results stay between 1 and 1 << 30, because the next power, 1 << 31, no longer fits into an
    // int32_t. Larger inputs are therefore rounded down to that limit.
    const std::pair<int64_t, int32_t> cases[] = {{-5, 1}, {0, 1}, {1, 1}, {2, 2}, {3, 4},
        {1025, 2048}, {1 << 30, 1 << 30}, {(1 << 30) + 1, 1 << 30}, {INT64_MAX, 1 << 30}};
    for (auto [n, power] : cases)
        EXPECT_EQ(ZDRMakePowerOfTwo(n), power) << n;
}

TEST(ZDRUtils, KnowsTheProcessorAsTheKernelDoes)
{
    std::ifstream file("/proc/cpuinfo");
    std::string line;
    while (std::getline(file, line) && !line.starts_with("flags")) { }
    std::istringstream words(line);
    // The position of a name is the number of its bit, so the order matters. The kernel calls SSE3
    // "pni". Whole words are compared, which keeps "avx2" from counting as "avx".
    const char* const flags[] = {"sse2", "pni", "ssse3", "sse4_1", "sse4_2", "avx", "fma"};
    uint32_t expected = 0;
    for (std::string word; words >> word;) {
        for (int i = 0; i < 7; i++)
            expected |= word == flags[i] ? 1u << i : 0;
    }
    EXPECT_EQ(ZDRGetCPUCaps(), expected);
}
