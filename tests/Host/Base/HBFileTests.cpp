/*
 * Reads, writes and queries real files, mostly inside a temporary folder of the test's own. Small
 * helpers turn results into values that can be compared: data into a string, an error into its
 * POSIX code, a path into its permission bits. A failure shows as a false or empty result and, if
 * the caller passes a place for it, an error. Some cases lean on Linux paths such as
 * /proc/self/status and /dev/full.
 */
#include "Host/Base/HBFile.h"

#include "TemporaryFolder.h"

#include <gtest/gtest.h>

#include <sys/stat.h>
#include <unistd.h>

static std::string content(const HBRef<HBData>& data)
{
    // Keeps a failed read, "(null)", apart from an empty file, which gives "".
    return data ? std::string(data->bytes(), data->bytes() + data->length()) : "(null)";
}

static int64_t posixCode(const HBRef<HBError>& error)
{
    // An error of another domain gives 0 just as no error does, so a comparison with an errno
    // value fails for both.
    return error && HBEqual(error->domain, kHBErrorDomainPOSIX) ? error->code : 0;
}

static mode_t rights(const std::string& path)
{
    struct stat status;
    // stat follows links, so a link reports the rights of its target.
    return stat(path.c_str(), &status) ? 0 : status.st_mode & 0777;
}

static size_t countFiles(const std::filesystem::path& folder)
{
    // Counts direct entries only, a subfolder as one; a temporary file left behind would raise the
    // number.
    return size_t(std::distance(std::filesystem::directory_iterator(folder), {}));
}

TEST(HBFile, ReadsToTheEnd)
{
    TemporaryFolder folder;
    std::string large(3'000'000, 'x');
    EXPECT_EQ(content(HBFileRead(folder.write("large", large))), large);
    EXPECT_EQ(content(HBFileRead(folder.write("empty", ""))), "");
    EXPECT_NE(content(HBFileRead("/proc/self/status")), ""); // announces 0 bytes
    // The space, percent sign and number sign can't stand in a URL as they are, so the file is
    // found only if they are escaped on the way in and restored on the way out.
    auto url = HBURLCreateWithFileSystemPath(folder.write("50% #1", "by URL"), false);
    EXPECT_EQ(content(HBFileReadURL(url)), "by URL");
}

TEST(HBFile, TellsWhyItCannotRead)
{
    // The length 18 takes in the null after the 17 characters of the path. Cut off at that null,
    // the path would name a file that exists, so ENOENT shows that it isn't dropped silently.
    // /dev/zero must be refused up front, as reading it never comes to an end.
    const std::pair<std::string, int> cases[] = {{"/missing", ENOENT}, {"/usr", EISDIR},
        {std::string("/proc/self/status\0", 18), ENOENT}, {"/dev/zero", ENODEV}};
    for (auto& [path, code] : cases) {
        HBRef<HBError> error;
        EXPECT_FALSE(HBFileRead(path, &error));
        EXPECT_EQ(posixCode(error), code) << path;
        EXPECT_FALSE(HBFileRead(path));
    }
    HBRef<HBError> error;
    // The path part exists on this machine, so the URL must fail for not being a local one.
    auto remote = HBURLCreate("http://host/proc/self/status");
    EXPECT_FALSE(HBFileReadURL(remote, &error));
    EXPECT_TRUE(error);
}

TEST(HBFile, IsReplacedOnlyWhenComplete)
{
    TemporaryFolder folder;
    std::string path = folder.write("scene", "old");
    {
        // Goes out of scope without finish(), which drops what was written and leaves the old file
        // in place.
        HBFileWriter writer(path);
        EXPECT_TRUE(writer.write("new", 3));
        EXPECT_EQ(content(HBFileRead(path)), "old");
    }
    EXPECT_EQ(content(HBFileRead(path)), "old");

    HBFileWriter writer(path);
    EXPECT_TRUE(writer.write("ne", 2) && writer.write("w", 1) && writer.finish());
    EXPECT_EQ(content(HBFileRead(path)), "new");
    EXPECT_FALSE(writer.write("x", 1));
    // The one entry is "scene": neither the abandoned writer nor the finished one left a temporary
    // file.
    EXPECT_EQ(countFiles(folder.path), 1u);
}

TEST(HBFile, WritingKeepsRightsAndLinks)
{
    TemporaryFolder folder;
    auto data = HBDataCreate("new", 3);
    umask(027);
    EXPECT_TRUE(HBFileWrite(folder / "fresh", data));
    // A new file follows the mask: 0666 & ~027 = 0640.
    EXPECT_EQ(rights(folder / "fresh"), 0640u);

    std::string secret = folder.write("a/secret", "old");
    chmod(secret.c_str(), 0600);
    std::filesystem::create_symlink("a/secret", folder / "link");
    // Points to a file that isn't there yet. Writing through the link must create a/missing, not
    // put a file in the link's place.
    std::filesystem::create_symlink("a/missing", folder / "loose");
    EXPECT_TRUE(HBFileWrite(folder / "link", data));
    EXPECT_TRUE(HBFileWrite(folder / "loose", data));
    EXPECT_TRUE(std::filesystem::is_symlink(folder / "link"));
    EXPECT_TRUE(std::filesystem::is_symlink(folder / "loose"));
    EXPECT_EQ(content(HBFileRead(secret)), "new");
    EXPECT_EQ(content(HBFileRead(folder / "a/missing")), "new");
    // The rights of the replaced file win over the mask, which would have given 0640.
    EXPECT_EQ(rights(secret), 0600u);
}

TEST(HBFile, AFailedWriteLeavesNothingBehind)
{
    TemporaryFolder folder;
    std::filesystem::create_directory(folder / "folder");
    // A link to itself, which can't be resolved and ends in ELOOP.
    std::filesystem::create_symlink("circle", folder / "circle");
    const std::pair<std::string, int> cases[] = {{folder / "missing/scene", ENOENT},
        {folder / "folder", EISDIR}, {"/dev/null", EINVAL}, {folder / "circle", ELOOP},
        {"/dev/full/scene", ENOTDIR}};
    auto data = HBDataCreate("new", 3);
    for (auto& [path, code] : cases) {
        HBRef<HBError> error;
        EXPECT_FALSE(HBFileWrite(path, data, &error));
        EXPECT_EQ(posixCode(error), code) << path;
        EXPECT_TRUE(error && error->userInfo->contains(kHBErrorDescriptionKey));
    }
    EXPECT_FALSE(HBFileWrite(folder / "nothing", static_cast<HBData*>(nullptr)));
    // These are "folder" and "circle" from above; no target and no temporary file was added.
    EXPECT_EQ(countFiles(folder.path), 2u);
}

TEST(HBFile, AnswersQuestionsAboutFiles)
{
    TemporaryFolder folder;
    std::string file = folder.write("a/b.dae", "12345");
    std::filesystem::create_symlink("a/b.dae", folder / "link");
    // The temporary folder may itself be reached through a link, so the expected path is resolved,
    // too.
    std::string real = std::filesystem::canonical(file);

    EXPECT_TRUE(HBFileExists(file) && HBFileIsReadable(file) && !HBFileIsFolder(file));
    EXPECT_TRUE(HBFileIsFolder(folder / "a"));
    EXPECT_EQ(HBFileGetSize(folder / "link"), 5);
    EXPECT_EQ(HBFileGetRealPath(folder / "link"), real);
    EXPECT_EQ(HBFileGetStamp(folder / "link"), HBFileGetStamp(file));
    double stamp = HBFileGetStamp(file);
    folder.write("a/b.dae", "1234567");
    EXPECT_NE(HBFileGetStamp(file), stamp);

    EXPECT_EQ(HBFileGetParentFolder(file), folder / "a");
    EXPECT_EQ(HBFileGetParentFolder(folder / "a/"), folder.path.string());
    // Cutting off the last part would give "a" here. The path a/.. means the temporary folder,
    // whose parent is wanted: three steps up from a/b.dae.
    EXPECT_EQ(HBFileGetParentFolder(folder / "a/.."),
        std::filesystem::path(real).parent_path().parent_path().parent_path().string());
    EXPECT_EQ(HBFileGetParentFolder("/"), std::nullopt);

    std::string missing = folder / "missing";
    EXPECT_FALSE(HBFileExists(missing) || HBFileIsReadable(missing) || HBFileIsFolder(missing));
    EXPECT_EQ(HBFileGetSize(missing), std::nullopt);
    EXPECT_EQ(HBFileGetRealPath(missing), std::nullopt);
    EXPECT_EQ(HBFileGetParentFolder(missing), std::nullopt);
    EXPECT_EQ(HBFileGetStamp(missing), 0);
}

TEST(HBFile, MakesFoldersWithTheirParents)
{
    TemporaryFolder folder;
    EXPECT_TRUE(HBFileMakeFolders(folder / "a/b/c/"));
    // Folders that are already there count as success.
    EXPECT_TRUE(HBFileMakeFolders(folder / "a/b"));
    EXPECT_TRUE(HBFileIsFolder(folder / "a/b/c"));
    folder.write("file", "");
    // A file in the folder's place, a file in a parent's place and an empty path.
    for (const std::string& path : {folder / "file", folder / "file/a", std::string()}) {
        HBRef<HBError> error;
        EXPECT_FALSE(HBFileMakeFolders(path, &error)) << path;
        EXPECT_NE(posixCode(error), 0);
    }
}

TEST(HBFile, HasATypeByItsExtensionOnly)
{
    HBRef<HBError> error;
    // Having no stored type is an answer, not a failure: the result is null and the error stays
    // unset. A missing file does set it.
    EXPECT_FALSE(HBFileCopyStoredType("/usr", &error));
    EXPECT_FALSE(error);
    EXPECT_FALSE(HBFileCopyStoredType("/missing", &error));
    EXPECT_EQ(posixCode(error), ENOENT);

    auto type = HBFileTypeCreateWithExtension("DAE");
    EXPECT_TRUE(HBFileTypeConformsTo(type, kHBFileTypeCOLLADA));
    EXPECT_FALSE(HBFileTypeCreateWithExtension("obj"));
    EXPECT_FALSE(HBFileTypeConformsTo(nullptr, nullptr));
}
