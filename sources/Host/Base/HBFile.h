#pragma once

#include "Host/Base/HBData.h"
#include "Host/Base/HBError.h"
#include "Host/Base/HBURL.h"

// To the file's end, whatever size was announced. Errors in the POSIX domain, 2 for a missing file.
HBRef<HBData> HBFileRead(std::string_view path, HBRef<HBError>* error = nullptr);
HBRef<HBData> HBFileReadURL(const HBURL* url, HBRef<HBError>* error = nullptr);

// A file that is complete or not there at all: written beside the target, which finish() replaces.
// A new file gets ordinary rights, a replaced one keeps its own; through a symbolic link the target
// is replaced, not the link.
class HBFileWriter {
public:
    explicit HBFileWriter(std::string_view path);
    ~HBFileWriter(); // without finish(): nothing is left behind
    HBFileWriter(const HBFileWriter&) = delete;
    HBFileWriter& operator=(const HBFileWriter&) = delete;

    bool write(const void* bytes, int64_t length); // false from the first failure on
    bool finish(HBRef<HBError>* error = nullptr);
    // For libraries that write by path.
    const std::string& temporaryPath() const { return temporary; }

private:
    void sendToDisk();

    std::string target, temporary;
    int64_t unsent = 0; // bytes
    int file = -1;
    int failure = 0; // errno of the first failure
};

// No data is an error, and no file.
bool HBFileWrite(std::string_view path, const HBData* data, HBRef<HBError>* error = nullptr);
template <class T>
bool HBFileWrite(std::string_view path, const HBRef<T>& data, HBRef<HBError>* error = nullptr)
{
    return HBFileWrite(path, data.get(), error);
}

bool HBFileExists(std::string_view path);
bool HBFileIsFolder(std::string_view path);
bool HBFileIsReadable(std::string_view path); // by this process
std::optional<int64_t> HBFileGetSize(std::string_view path);
std::optional<std::string> HBFileGetRealPath(std::string_view path);
std::optional<std::string> HBFileGetParentFolder(std::string_view path); // none for a missing file
// Another number for every file and after every change; 0 when the file can't be examined.
double HBFileGetStamp(std::string_view path);
bool HBFileMakeFolders(std::string_view path, HBRef<HBError>* error = nullptr);

// Files store no type here: null without an error, and POSIX error 2 for a missing file.
HBRef<HBString> HBFileCopyStoredType(std::string_view path, HBRef<HBError>* error = nullptr);
extern HBString* const kHBFileTypeCOLLADA; // "model/vnd.collada+xml"
HBRef<HBString> HBFileTypeCreateWithExtension(std::string_view extension);
bool HBFileTypeConformsTo(const HBString* type, const HBString* other); // equality

// Folders of the system's libraries, which safe mode denies.
extern const std::string_view kHBSystemFolders[5];

// Found relative to the loaded library, in the build folder as in an installed one.
HBRef<HBURL> HBLibraryResourceCopyURL(std::string_view name, std::string_view extension);
// In the folder `resources` beside the executable, else in ../share/<program name>. Null for a name
// that begins with "/" or has a ".." component.
HBRef<HBURL> HBApplicationResourceCopyURL(std::string_view name, std::string_view extension);
HBRef<HBURL> HBApplicationResourceFolderCopyURL();
HBRef<HBString> HBApplicationCopyIdentifier(); // of the process's GApplication, else null

// gettext in the application's own domain: the English text is the key, and the answer when there
// is no translation.
HBRef<HBString> HBLocalizedString(HBString* english);
