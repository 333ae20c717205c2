/*
 * Reads whole files into memory and answers questions about paths: existence, size, parent folder,
 * change stamp and type. A read goes from HBFileRead through readFile to readToEnd, which fill a
 * Buffer and pass errno values back; only HBFileRead turns these into an HBError. Most questions
 * rest on examine, which wraps stat and so follows symbolic links.
 */
#include "Host/Base/HBFile.h"

#include "Host/Base/HBTable.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <memory>
#include <strings.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

HBString* const kHBFileTypeCOLLADA = "model/vnd.collada+xml"_hb;

constinit const std::string_view kHBSystemFolders[5] = {
    "/lib", "/usr/lib", "/usr/share", "/usr/local/lib", "/usr/local/share"};

// A path with a zero character would name another file than the text shows: it names none.
static std::string systemPath(std::string_view path)
{
    // The system calls refuse an empty path with ENOENT, so such a file counts as missing.
    return path.find('\0') == path.npos ? std::string(path) : std::string();
}

namespace {

struct OpenFile {
    int number;
    ~OpenFile()
    {
        if (number >= 0)
            close(number);
    }
};

// A malloc block that grows as a file turns out to be longer than announced.
struct Buffer {
    // Null or a block from malloc, realloc or aligned_alloc, all of which free accepts.
    uint8_t* bytes = nullptr;
    size_t length = 0, capacity = 0;

    ~Buffer() { std::free(bytes); }

    // Large files come into large pages: taking thousands of small ones costs as much as reading.
    bool begin(size_t size)
    {
        // 2 MiB. From twice that on, the size is rounded up to whole pages, 5 MiB to 6, as
        // aligned_alloc wants a multiple of the alignment.
        static constexpr size_t kLargePage = size_t(2) << 20;
        if (size < 2 * kLargePage)
            return setCapacity(size);
        capacity = (size + kLargePage - 1) & ~(kLargePage - 1);
        bytes = static_cast<uint8_t*>(std::aligned_alloc(kLargePage, capacity));
        if (bytes)
            madvise(bytes, capacity, MADV_HUGEPAGE);
        return bytes;
    }
    bool setCapacity(size_t newCapacity)
    {
        // Never asks for 0 bytes, for which realloc may return null and look like a failure. When
        // it does fail, the old block is still held and the destructor frees it.
        auto moved = static_cast<uint8_t*>(std::realloc(bytes, std::max<size_t>(newCapacity, 1)));
        if (!moved)
            return false;
        bytes = moved;
        capacity = newCapacity;
        return true;
    }
};

} // namespace

static constexpr off_t kLargestFirstBlock = 1 << 30; // sizes may be announced that are not there

// 0 or the number of the error.
static int readToEnd(int file, Buffer& buffer)
{
    struct stat status;
    if (fstat(file, &status))
        return errno;
    if (S_ISCHR(status.st_mode) || S_ISBLK(status.st_mode))
        return ENODEV; // may never end
    // The extra byte lets a file of the announced size end without growing the block: 100 bytes
    // get room for 101, and the second read finds the end.
    if (!buffer.begin(size_t(std::clamp<off_t>(status.st_size, 0, kLargestFirstBlock)) + 1))
        return ENOMEM;
    while (true) {
        // Must come before the read: with no room left, read would return 0, which means the end
        // of the file here.
        if (buffer.length == buffer.capacity && !buffer.setCapacity(buffer.capacity * 2 + 4096))
            return ENOMEM;
        ssize_t count = read(file, buffer.bytes + buffer.length, buffer.capacity - buffer.length);
        if (!count)
            return 0;
        if (count > 0)
            buffer.length += size_t(count);
        else if (errno != EINTR)
            return errno;
    }
}

static int readFile(std::string_view path, Buffer& buffer)
{
    OpenFile file{open(systemPath(path).c_str(), O_RDONLY | O_CLOEXEC)};
    if (file.number < 0)
        return errno;
    int failure = readToEnd(file.number, buffer);
    // Gives back the unused room. A failed read keeps its own error; ENOMEM stands for a failed
    // shrink.
    return failure || buffer.setCapacity(buffer.length) ? failure : ENOMEM;
}

HBRef<HBData> HBFileRead(std::string_view path, HBRef<HBError>* error)
{
    Buffer buffer;
    if (int failure = readFile(path, buffer)) {
        HBSetError(error, [&] { return HBErrorCreatePOSIX(failure); });
        return nullptr;
    }
    // The data object gets the block, and the null left behind keeps Buffer's destructor from
    // freeing it too.
    return HBDataCreateTakingOver(std::exchange(buffer.bytes, nullptr), int64_t(buffer.length));
}

HBRef<HBData> HBFileReadURL(const HBURL* url, HBRef<HBError>* error)
{
    auto path = url->isFileURL() ? url->copyFileSystemPath() : nullptr;
    if (path)
        return HBFileRead(path->text(), error);
    // A file URL without a usable path counts as a missing file, any other URL as an unsupported
    // protocol.
    HBSetError(
        error, [&] { return HBErrorCreatePOSIX(url->isFileURL() ? ENOENT : EPROTONOSUPPORT); });
    return nullptr;
}

static std::optional<struct stat> examine(std::string_view path)
{
    struct stat status;
    if (stat(systemPath(path).c_str(), &status))
        return {};
    return status;
}

bool HBFileExists(std::string_view path)
{
    return examine(path).has_value();
}

bool HBFileIsFolder(std::string_view path)
{
    auto status = examine(path);
    return status && S_ISDIR(status->st_mode);
}

bool HBFileIsReadable(std::string_view path)
{
    return !access(systemPath(path).c_str(), R_OK);
}

std::optional<int64_t> HBFileGetSize(std::string_view path)
{
    auto status = examine(path);
    return status ? std::optional<int64_t>(status->st_size) : std::nullopt;
}

std::optional<std::string> HBFileGetRealPath(std::string_view path)
{
    std::unique_ptr<char, decltype(&std::free)> real(
        realpath(systemPath(path).c_str(), nullptr), std::free);
    return real ? std::optional<std::string>(real.get()) : std::nullopt;
}

std::optional<std::string> HBFileGetParentFolder(std::string_view path)
{
    if (!HBFileExists(path))
        return {};
    std::error_code error;
    auto whole = std::filesystem::absolute(path, error);
    if (!whole.has_filename())
        whole = whole.parent_path(); // of "/a/" it is "/a"
    // The parent of "." or ".." can't be had by cutting off the last part, so the real path is
    // used: in "/a/b", "." becomes "/a/b" and the answer is "/a". The root has no relative path
    // and so no parent.
    if (whole.filename() == "." || whole.filename() == "..")
        whole = HBFileGetRealPath(path).value_or("");
    return whole.has_relative_path() ? std::optional(whole.parent_path().string()) : std::nullopt;
}

double HBFileGetStamp(std::string_view path)
{
    auto status = examine(path);
    if (!status)
        return 0;
    uint64_t hash = 0;
    // The inode number tells a file replaced by renaming from the old one, even at equal size and
    // time.
    for (int64_t feature : {int64_t(status->st_ino), int64_t(status->st_size),
             int64_t(status->st_mtim.tv_sec), int64_t(status->st_mtim.tv_nsec)})
        hash = HBByValue::mix(hash ^ uint64_t(feature));
    // Shifting leaves 53 bits, which a double holds exactly; adding 1 keeps 0 free for failure.
    return double((hash >> 11) + 1); // as many bits as it can hold
}

bool HBFileMakeFolders(std::string_view path, HBRef<HBError>* error)
{
    std::error_code failure;
    std::filesystem::create_directories(systemPath(path), failure);
    // Asks for the error and not the returned value, which is also false when the folders were
    // there already.
    if (failure)
        HBSetError(error, [&] { return HBErrorCreatePOSIX(failure.value()); });
    return !failure;
}

HBRef<HBString> HBFileCopyStoredType(std::string_view path, HBRef<HBError>* error)
{
    if (!HBFileExists(path))
        HBSetError(error, [] { return HBErrorCreatePOSIX(ENOENT); });
    return nullptr;
}

HBRef<HBString> HBFileTypeCreateWithExtension(std::string_view extension)
{
    // "dae" and "DAE" match, ".dae" does not. The copy supplies the closing zero that strcasecmp
    // needs.
    return strcasecmp(std::string(extension).c_str(), "dae") ? nullptr : kHBFileTypeCOLLADA;
}

bool HBFileTypeConformsTo(const HBString* type, const HBString* other)
{
    // A null type, as unknown extensions have, conforms to nothing, not even to another null.
    return type && HBEqual(type, other);
}
