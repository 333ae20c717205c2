#include "Host/Base/HBFile.h"

#include <atomic>
#include <cerrno>
#include <cstdio>
#include <fcntl.h>
#include <filesystem>
#include <sys/stat.h>
#include <unistd.h>

// Where a write through the path ends: symbolic links are followed, also to a file still missing.
static std::string followLinks(std::filesystem::path path)
{
    std::error_code error;
    for (int links = 0; links < 40; links++) {
        auto next = std::filesystem::read_symlink(path, error);
        if (error)
            return path;
        path = path.parent_path() / next;
    }
    return path;
}

// A new name in the target's folder. It keeps the extension, by which some libraries choose a form.
static std::string nameBeside(const std::string& target)
{
    static constinit std::atomic<unsigned> counter = 0;
    std::filesystem::path path(target);
    std::string name = ".vorlane-" + std::to_string(getpid()) + "-" + std::to_string(counter++);
    return path.parent_path() / (name + path.extension().string());
}

// Gives the file the owner and rights of the one that it will replace. Where the group can't be
// kept, its members get no more than everybody.
static void takeOverRights(int file, const struct stat& old)
{
    mode_t mode = old.st_mode & 0777;
    if (fchown(file, old.st_uid, old.st_gid) && fchown(file, uid_t(-1), old.st_gid))
        mode = (mode & 0707) | (mode & 07) << 3;
    fchmod(file, mode);
}

HBFileWriter::HBFileWriter(std::string_view path)
    : target(path.find('\0') == path.npos ? followLinks(path) : std::string())
{
    struct stat old;
    bool replaces = !stat(target.c_str(), &old);
    if (!replaces && errno != ENOENT)
        failure = errno;
    else if (replaces && !S_ISREG(old.st_mode))
        failure = S_ISDIR(old.st_mode) ? EISDIR : EINVAL; // a device must not become a file
    else if (replaces && access(target.c_str(), W_OK))
        failure = errno;
    for (int attempt = 0; !failure && file < 0; attempt++) {
        temporary = nameBeside(target);
        file = open(temporary.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
        if (file < 0 && (errno != EEXIST || attempt == 100))
            failure = errno;
    }
    if (file >= 0 && replaces)
        takeOverRights(file, old);
}

HBFileWriter::~HBFileWriter()
{
    if (file < 0)
        return;
    close(file);
    unlink(temporary.c_str());
}

bool HBFileWriter::write(const void* bytes, int64_t length)
{
    auto next = static_cast<const char*>(bytes);
    if (file < 0 && !failure)
        failure = EBADF;
    while (!failure && length > 0) {
        ssize_t count = ::write(file, next, size_t(length));
        if (count < 0 && errno != EINTR)
            failure = errno;
        if (count > 0) {
            next += count;
            length -= count;
            unsent += count;
        }
    }
    sendToDisk();
    return !failure;
}

// The disk works while we do, or finish() would have to wait for a large file.
void HBFileWriter::sendToDisk()
{
    static constexpr int64_t kStep = 8 << 20;
    if (unsent < kStep)
        return;
    unsent = 0;
    sync_file_range(file, 0, 0, SYNC_FILE_RANGE_WRITE);
}

bool HBFileWriter::finish(HBRef<HBError>* error)
{
    write(nullptr, 0);
    // On the disk before it takes the old file's place.
    if (!failure && (fsync(file) || std::rename(temporary.c_str(), target.c_str())))
        failure = errno;
    if (!failure)
        close(std::exchange(file, -1));
    else
        HBSetError(error, [this] { return HBErrorCreatePOSIX(failure); });
    return !failure;
}

bool HBFileWrite(std::string_view path, const HBData* data, HBRef<HBError>* error)
{
    if (!data) {
        HBSetError(error, [] { return HBErrorCreatePOSIX(EINVAL); });
        return false;
    }
    HBFileWriter writer(path);
    writer.write(data->bytes(), data->length());
    return writer.finish(error);
}
