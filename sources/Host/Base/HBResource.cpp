/*
 * Finds files that belong to the library or the application, and answers the application's
 * identifier and translated texts. The library's folder is found from the address of its own code,
 * the application's from the running program. Both lookups by name then go through the same check,
 * which keeps names inside the folder. Callers must expect null when something is not found.
 */
#include "Host/Base/HBFile.h"

#include <algorithm>
#include <cerrno>
#include <dlfcn.h>
#include <filesystem>
#include <gio/gio.h>
#include <libintl.h>

// Null for a name that leads out of the folder, and when there is no such file.
static HBRef<HBURL> copyURLInFolder(
    const std::filesystem::path& folder, std::string_view name, std::string_view extension)
{
    std::filesystem::path file(name);
    if (!extension.empty())
        file += "." + std::string(extension);
    // An absolute path would replace the folder when the two are joined. Whole components are
    // compared, so "a..b" is still a valid name.
    if (file.is_absolute() || std::find(file.begin(), file.end(), "..") != file.end())
        return nullptr;
    std::string path = folder / file;
    return HBFileExists(path) ? HBURLCreateWithFileSystemPath(path, HBFileIsFolder(path)) : nullptr;
}

// Installed as in the build folder, the resources lie in `vorlane` beside the library.
HBRef<HBURL> HBLibraryResourceCopyURL(std::string_view name, std::string_view extension)
{
    Dl_info library;
    // Any address within this library would do; dladdr answers the file it was loaded from.
    if (!dladdr(reinterpret_cast<void*>(copyURLInFolder), &library))
        return nullptr;
    std::filesystem::path path = HBFileGetRealPath(library.dli_fname).value_or("");
    return copyURLInFolder(path.parent_path() / "vorlane", name, extension);
}

static std::optional<std::filesystem::path> findApplicationFolder()
{
    std::error_code error;
    auto program = std::filesystem::read_symlink("/proc/self/exe", error).parent_path();
    // For /usr/bin/app these are /usr/bin/resources and then /usr/share/app; the first that exists
    // wins. The last name comes from how the program was called, not from the link.
    for (auto& folder :
        {program / "resources", program.parent_path() / "share" / program_invocation_short_name}) {
        if (HBFileIsFolder(folder.native()))
            return folder;
    }
    return {};
}

HBRef<HBURL> HBApplicationResourceFolderCopyURL()
{
    auto folder = findApplicationFolder();
    return folder ? HBURLCreateWithFileSystemPath(folder->native(), true) : nullptr;
}

HBRef<HBURL> HBApplicationResourceCopyURL(std::string_view name, std::string_view extension)
{
    auto folder = findApplicationFolder();
    return folder ? copyURLInFolder(*folder, name, extension) : nullptr;
}

HBRef<HBString> HBApplicationCopyIdentifier()
{
    GApplication* application = g_application_get_default();
    // Null without a default application, and also for one that has no identifier.
    const char* identifier = application ? g_application_get_application_id(application) : nullptr;
    return identifier ? HBStringCreate(identifier) : nullptr;
}

HBRef<HBString> HBLocalizedString(HBString* english)
{
    if (!english || english->isEmpty()) // for an empty text gettext answers the catalogue's header
        return english;
    // gettext answers its argument when there is no translation, so the English text comes back.
    if (auto translated = HBStringCreate(gettext(english->utf8())))
        return translated;
    return english;
}
