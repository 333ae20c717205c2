#include "Host/Base/HBFile.h"
#include "Host/Base/HBFormat.h"
#include "Host/Base/HBLock.h"
#include "Host/Graphics/HGImageWriter.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRImageLoading.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Foundation/ZDRUtils.h"

constinit HBClass kZDRSceneExportDelegateClass{.name = "ZDRSceneExportDelegate"};

// "box_textures" beside "box.dae", else the document's own folder.
static std::string makeFolder(const std::string& parent, std::string_view name)
{
    std::string folder = HBFormat("%s%s_textures/", parent, name);
    return HBFileMakeFolders(folder) ? folder : parent;
}

static bool holds(const std::string& path, const HBData* file)
{
    return HBFileGetSize(path) == file->length() && HBEqual(HBFileRead(path).get(), file);
}

// Into the first file that is free, or already has these bytes: a document that is saved again
// names its old pictures. Those that have changed stay, since older documents may name them.
static bool writeOnce(
    const HBData* file, const std::string& start, std::string* path, HBRef<HBError>* error)
{
    // Threads may save documents of one name.
    static constinit HBMutex mutex{"pictures beside documents"};
    std::lock_guard lock(mutex);
    int number = 0;
    do
        *path = HBFormat("%s%d.png", start, ++number);
    while (HBFileExists(*path) && !holds(*path, file));
    return HBFileExists(*path) || HBFileWrite(*path, file, error);
}

// Null, after an error line, when the picture can't be written.
static HBRef<HBURL> writePicture(
    const HBRef<HGImage>& picture, HBURL* documentURL, HBRef<HBError>* error)
{
    auto parent = documentURL->isFolder() ? HBRef<HBURL>(documentURL)
                                          : HBURLCreateByDeletingLastComponent(documentURL);
    auto parentPath = parent ? parent->copyFileSystemPath() : nullptr;
    auto name = HBURLCreateByDeletingExtension(documentURL)->copyLastPathComponent();
    auto file = HGImageCopyEncoded(picture, HGFileFormat::PNG);
    if (!parentPath || !name || !file)
        return nullptr;
    std::string folder = makeFolder(HBFormat("%s/", parentPath), name->text()), path;
    HBRef<HBError> failure;
    if (writeOnce(file, HBFormat("%s%s_texture", folder, name), &path, &failure))
        return HBURLCreateWithFileSystemPath(path);
    ZDRLogErr("can't write the picture %s: %@", path, failure);
    HBSetError(error, [&] { return failure; });
    return nullptr;
}

HBRef<HBString> ZDRExportImageAndGetRelativePath(
    ZDRImage* image, HBURL* documentURL, ZDRSceneExportDelegate* delegate, HBRef<HBError>* error)
{
    HBURL* original = ZDRImageGetURL(image);
    if (!documentURL || (original && !delegate))
        return nullptr;
    auto picture = ZDRImageCopyHGImage(image);
    if (!picture) {
        ZDRLogErr("no picture to export for %@ in %@", image, documentURL);
        return nullptr;
    }
    auto written = delegate ? delegate->writeImage(picture, documentURL, original) : nullptr;
    if (written && written->copyScheme() && !written->isFileURL())
        written = nullptr; // no way leads there from a document
    if (!written && !original)
        written = writePicture(picture, documentURL, error);
    return written ? ZDRCopyRelativePathBetweenURLs(documentURL, written) : nullptr;
}
