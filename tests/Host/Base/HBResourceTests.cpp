/*
 * Checks where resources of the library and of an application are found, how texts are translated
 * and where the application's identifier comes from. The lookup for applications depends on the
 * place of the running program, so that test copies its own executable into a temporary folder and
 * runs it there with the expected folder in the environment.
 */
#include "Host/Base/HBFile.h"

#include "GermanLocale.h"
#include "TemporaryFolder.h"
#include "ZandorRuntime/Foundation/ZDRError.h"

#include <gtest/gtest.h>

#include <dlfcn.h>
#include <libintl.h>
#include <link.h>

// RTLD_NOLOAD gives a handle only if the library is already in the process, so this finds the copy
// under test and loads no other. The path is empty if that fails.
static std::filesystem::path findLibrary()
{
    link_map* library = nullptr;
    void* handle = dlopen("libvorlane.so.0", RTLD_NOW | RTLD_NOLOAD);
    return handle && !dlinfo(handle, RTLD_DI_LINKMAP, &library) ? library->l_name : "";
}

TEST(HBResource, OfTheLibraryLieBesideIt)
{
    // The library's name may be a symbolic link; its resources lie beside the real file.
    auto folder = std::filesystem::canonical(findLibrary()).parent_path() / "vorlane";
    auto file = folder / "HBResourceTests.txt";
    std::filesystem::create_directories(folder);
    std::ofstream(file) << "found";
    auto url = HBLibraryResourceCopyURL("HBResourceTests", "txt");
    // Removed before the checks, so that a failure leaves nothing behind. The last check then
    // shows that the file is looked for anew.
    std::filesystem::remove(file);
    ASSERT_TRUE(url);
    EXPECT_EQ(url->copyFileSystemPath()->text(), file.native());
    EXPECT_FALSE(HBLibraryResourceCopyURL("HBResourceTests", "txt"));
}

// The part of the test below that runs as a program at another place.
static void expectResourcesIn(const std::string& expected)
{
    // An empty `expected` means that there must be no folder at all.
    auto folder = HBApplicationResourceFolderCopyURL();
    ASSERT_EQ(folder != nullptr, expected != "");
    if (!folder)
        return;
    EXPECT_TRUE(folder->isFolder());
    EXPECT_EQ(folder->copyFileSystemPath()->text(), expected);
    auto url = HBApplicationResourceCopyURL("sub/a b", "txt");
    ASSERT_TRUE(url);
    EXPECT_EQ(url->copyFileSystemPath()->text(), expected + "/sub/a b.txt");
    EXPECT_FALSE(HBApplicationResourceCopyURL("missing", "txt"));
    // This file exists, but a path with ".." is refused. The next line forms the same path from a
    // name and an extension with the dot between them, and the one after it tries an absolute
    // path.
    EXPECT_FALSE(HBApplicationResourceCopyURL("sub/../sub/a b", "txt"));
    EXPECT_FALSE(HBApplicationResourceCopyURL("sub/", "./sub/a b.txt"));
    EXPECT_FALSE(HBApplicationResourceCopyURL("/etc/passwd", ""));
}

static int runProgram(const std::string& path, const std::string& expectedFolder)
{
    // The child process inherits this and thereby knows that it is the copy.
    setenv("EXPECTED_FOLDER", expectedFolder.c_str(), true);
    // As the only test, it would be left to the first of several processes.
    auto environment = "env -u GTEST_TOTAL_SHARDS -u GTEST_SHARD_INDEX ";
    return std::system(
        (environment + path + " --gtest_filter=HBResource.OfAnApplication*").c_str());
}

TEST(HBResource, OfAnApplicationLieBesideItOrInItsShare)
{
    // Only the copy has the variable, and without this branch each copy would start another. An
    // empty value is not null, so it leads here too.
    if (const char* expected = std::getenv("EXPECTED_FOLDER"))
        return expectResourcesIn(expected);

    TemporaryFolder folder;
    // Creates the folder and an empty file, which the copy then replaces. The name "editor"
    // decides which folder below share is used.
    std::string program = folder.write("bin/editor", "");
    std::filesystem::copy_file(
        "/proc/self/exe", program, std::filesystem::copy_options::overwrite_existing);
    std::filesystem::permissions(program, std::filesystem::perms::owner_all);

    EXPECT_EQ(runProgram(program, ""), 0);
    folder.write("share/editor/sub/a b.txt", "");
    EXPECT_EQ(runProgram(program, folder / "share/editor"), 0);
    folder.write("bin/resources/sub/a b.txt", "");
    // The folder in share is still there, so this also shows that the one beside the program comes
    // first.
    EXPECT_EQ(runProgram(program, folder / "bin/resources"), 0);
}

static std::string describeMalformedDocument()
{
    auto error = ZDRSceneSourceCreateMalformedDocumentError(false);
    return std::string(HBErrorCopyLocalizedDescription(error)->text());
}

TEST(HBResource, TextsComeFromTheApplicationsCatalogue)
{
    // No catalogue is bound yet, so the text stays as it is in the code.
    EXPECT_EQ(describeMalformedDocument(), "Could not load the scene");

    TemporaryFolder folder;
    GermanLocale locale;
    std::string source = folder.write("editor.po",
        "msgid \"\"\nmsgstr \"Content-Type: text/plain; charset=UTF-8\\n\"\n"
        "msgid \"Could not load the scene\"\nmsgstr \"Szene nicht lesbar: \u00c4\"\n");
    std::filesystem::create_directories(folder / "de/LC_MESSAGES");
    std::string catalogue = folder / "de/LC_MESSAGES/editor.mo";
    // Needs the msgfmt program, as gettext reads only compiled catalogues.
    ASSERT_EQ(std::system(("msgfmt -o " + catalogue + " " + source).c_str()), 0);
    bindtextdomain("editor", folder.path.c_str());
    textdomain("editor");

    EXPECT_EQ(describeMalformedDocument(), "Szene nicht lesbar: \u00c4");
    EXPECT_EQ(HBLocalizedString("Another text"_hb)->text(), "Another text");
    // gettext answers an empty text with the header of the catalogue, which must not appear here.
    EXPECT_EQ(HBLocalizedString(""_hb)->text(), "");
}

TEST(HBResource, AnApplicationHasTheIdentifierOfItsGApplication)
{
    EXPECT_FALSE(HBApplicationCopyIdentifier());
    // Looked up by name among the loaded libraries, so the test needs no headers of GIO, but GIO
    // has to be loaded already.
    auto make =
        reinterpret_cast<void* (*)(const char*, int)>(dlsym(RTLD_DEFAULT, "g_application_new"));
    auto setDefault =
        reinterpret_cast<void (*)(void*)>(dlsym(RTLD_DEFAULT, "g_application_set_default"));
    auto release = reinterpret_cast<void (*)(void*)>(dlsym(RTLD_DEFAULT, "g_object_unref"));
    void* application = make("org.example.Editor", 0);
    setDefault(application);
    // Copied before the release, because the default application does not hold a reference and is
    // gone after it.
    auto identifier = HBApplicationCopyIdentifier();
    release(application);
    ASSERT_TRUE(identifier);
    EXPECT_EQ(identifier->text(), "org.example.Editor");
}
