/*
 * Checks URLs as texts that are refused, taken apart, resolved, edited and turned into file paths
 * and back. Most tests go through tables that pair a URL with the exact text expected of each
 * operation. The cases rest on two distinctions: a part that is absent differs from one that is
 * empty, and some parts keep their percent escapes while others are decoded.
 */
#include "Host/Base/HBURL.h"

#include <gtest/gtest.h>

#include <unistd.h>

// Makes an absent part show as "(null)", so that it cannot pass for an empty one in a comparison.
static std::string text(const HBRef<HBString>& string)
{
    return string ? std::string(string->text()) : "(null)";
}

TEST(HBURL, RefusesWhatIsNoURL)
{
    for (const char* bad :
        {"", "a b.png", "a\\b", "a%zz", "a%4", "a\tb", "a\x7F", "<a>", "a\"b", "a^b", "a`b", "{a}",
            "a|b", "a[1].png", "http://h/[1]", "http://[::1", "http://h]/", "http://[[::1]/"})
        EXPECT_FALSE(HBURLCreate(bad)) << bad;
    for (const char* good : {"a", "#node-1", "?q", "../a", "http://[::1]:80/a", "file:/a", "a:b"})
        EXPECT_TRUE(HBURLCreate(good)) << good;
}

struct PartsCase {
    const char *url, *scheme, *netLocation, *path, *query, *fragment, *file;
};

TEST(HBURL, FallsIntoItsParts)
{
    // Path and query keep their escapes, while the fragment and the file path are decoded: "#y%41"
    // gives "yA" but "x=%41" stays. The file path loses its final slash, and is null where an
    // escape stands for a zero byte, which would end a C string early.
    const PartsCase cases[] = {
        {"http://me@host:8080/a%20b?x=%41#y%41", "http", "me@host:8080", "/a%20b", "x=%41", "yA",
            "/a b"},
        {"file:///tmp/a%20b.dae#x%41", "file", "(null)", "/tmp/a%20b.dae", "(null)", "xA",
            "/tmp/a b.dae"},
        {"file:/tmp/", "file", "(null)", "/tmp/", "(null)", "(null)", "/tmp"},
        {"file://C:%5Cdir%5Cx.png", "file", "C:%5Cdir%5Cx.png", "", "(null)", "(null)", ""},
        {"caf\u00e9.png", "(null)", "(null)", "caf%C3%A9.png", "(null)", "(null)", "caf\u00e9.png"},
        {"#node-1", "(null)", "(null)", "", "(null)", "node-1", ""},
        {"file:///a%00b", "file", "(null)", "/a%00b", "(null)", "(null)", "(null)"},
    };
    for (const PartsCase& expected : cases) {
        SCOPED_TRACE(expected.url);
        auto url = HBURLCreate(expected.url);
        ASSERT_TRUE(url);
        EXPECT_EQ(text(url->copyScheme()), expected.scheme);
        EXPECT_EQ(text(url->copyNetLocation()), expected.netLocation);
        EXPECT_EQ(text(url->copyPath()), expected.path);
        EXPECT_EQ(text(url->copyQuery()), expected.query);
        EXPECT_EQ(text(url->copyFragment()), expected.fragment);
        EXPECT_EQ(text(url->copyFileSystemPath()), expected.file);
    }
}

// The examples of RFC 3986, 5.4, which every reader of relative references must agree on.
TEST(HBURL, ResolvesAgainstItsBase)
{
    auto base = HBURLCreate("http://a/b/c/d;p?q");
    // With the base folder "/b/c/", "../../../g" reaches the root after two steps, and the third
    // has no effect. A lone query replaces that of the base and keeps "d;p"; a lone fragment keeps
    // the query as well.
    const std::pair<const char*, const char*> cases[] = {
        {"g:h", "g:h"},
        {"g", "http://a/b/c/g"},
        {"./g/", "http://a/b/c/g/"},
        {"/g", "http://a/g"},
        {"//g", "http://g"},
        {"?y", "http://a/b/c/d;p?y"},
        {"g?y#s", "http://a/b/c/g?y#s"},
        {"#s", "http://a/b/c/d;p?q#s"},
        {".", "http://a/b/c/"},
        {"..", "http://a/b/"},
        {"../../../g", "http://a/g"},
        {"/./g", "http://a/g"},
        {"g..", "http://a/b/c/g.."},
        {"g;x=1/../y", "http://a/b/c/y"},
    };
    for (auto [reference, absolute] : cases)
        EXPECT_EQ(text(HBURLCreate(reference, base)->copyAbsoluteURL()->text()), absolute);
}

TEST(HBURL, AFilePathSurvivesTheWayThereAndBack)
{
    // Characters with a meaning in URLs have to be escaped on the way in, and the two leading
    // slashes must not be taken for the start of a host.
    for (const char* path : {"/", "/tmp/100% #1?.png", "/tmp/caf\u00e9 [x]:y", "//tmp//a"}) {
        auto url = HBURLCreateWithFileSystemPath(path, false);
        EXPECT_TRUE(url->isFileURL());
        EXPECT_EQ(text(url->copyFileSystemPath()), path);
    }
    EXPECT_TRUE(HBURLCreateWithFileSystemPath("/tmp", true)->isFolder());
    // The argument decides whether it is a folder, not the slash at the end of the path.
    EXPECT_FALSE(HBURLCreateWithFileSystemPath("/tmp/", false)->isFolder());
}

TEST(HBURL, ARelativeFilePathStandsInTheWorkingFolder)
{
    ASSERT_EQ(chdir("/usr"), 0);
    // The colon must not make "a" a scheme. The URL's own path stays relative, and the working
    // folder comes in when the file path is asked for.
    auto url = HBURLCreateWithFileSystemPath("a:1/b.png", false);
    EXPECT_EQ(text(url->copyFileSystemPath()), "/usr/a:1/b.png");
    EXPECT_TRUE(url->isFileURL());
    EXPECT_FALSE(url->copyPath()->hasPrefix("/"));
}

struct EditCase {
    const char *url, *name, *extension, *parent, *withoutExtension, *appended;
};

TEST(HBURL, IsEditedByComponent)
{
    // The appended name is "100% #1é", whose percent sign, space, number sign and é are escaped.
    // Query and fragment survive appending and the removal of an extension, but not the step to
    // the parent. The parent of "../.." needs one more "..", since removing one would lead down
    // instead of up.
    const EditCase cases[] = {
        {"file:///a/b%20c.tar.gz", "b c.tar.gz", "gz", "file:///a/", "file:///a/b%20c.tar",
            "file:///a/b%20c.tar.gz/100%25%20%231%C3%A9"},
        {"file:///a/b.d/", "b.d", "d", "file:///a/", "file:///a/b/",
            "file:///a/b.d/100%25%20%231%C3%A9"},
        {"file:///", "", "(null)", "file:///", "file:///", "file:///100%25%20%231%C3%A9"},
        {"http://h", "", "(null)", "http://h/", "http://h", "http://h/100%25%20%231%C3%A9"},
        {".profile", ".profile", "(null)", "./", ".profile", ".profile/100%25%20%231%C3%A9"},
        {"../..", "..", "(null)", "../../../", "../..", "../../100%25%20%231%C3%A9"},
        {"/a/b.png?x#y", "b.png", "png", "/a/", "/a/b?x#y", "/a/b.png/100%25%20%231%C3%A9?x#y"},
    };
    for (const EditCase& expected : cases) {
        SCOPED_TRACE(expected.url);
        auto url = HBURLCreate(expected.url);
        EXPECT_EQ(text(url->copyLastPathComponent()), expected.name);
        EXPECT_EQ(text(url->copyPathExtension()), expected.extension);
        EXPECT_EQ(text(HBURLCreateByDeletingLastComponent(url)->text()), expected.parent);
        EXPECT_EQ(text(HBURLCreateByDeletingExtension(url)->text()), expected.withoutExtension);
        EXPECT_EQ(text(HBURLCreateByAppendingComponent(url, "100% #1\u00e9", false)->text()),
            expected.appended);
    }
}

TEST(HBURL, AppendsRelativePathsAndExtensions)
{
    auto folder = HBURLCreate("file:///a");
    // The dots are kept as they are, because appending does not resolve them.
    EXPECT_EQ(
        text(HBURLCreateByAppendingComponent(folder, "../c/d", true)->text()), "file:///a/../c/d/");
    EXPECT_EQ(text(HBURLCreateByAppendingExtension(folder, "png")->text()), "file:///a.png");
    auto url = HBURLCreate("/x/./a%20b/../c/");
    // Components are decoded, and neither the leading nor the final slash yields an empty one.
    EXPECT_EQ(HBURLGetPathComponents(url), (std::vector<std::string>{"x", ".", "a b", "..", "c"}));
}

TEST(HBURL, IsEqualByTextAndBase)
{
    // The bases are separate objects with the same text, so they have to be compared by content.
    auto base = HBURLCreate("file:///a/"), sameBase = HBURLCreate("file:///a/");
    auto url = HBURLCreate("x", base), same = HBURLCreate("x", sameBase), other = HBURLCreate("x");
    EXPECT_TRUE(HBEqual(url, same));
    EXPECT_EQ(HBHash(url), HBHash(same));
    EXPECT_FALSE(HBEqual(url, other));
}
