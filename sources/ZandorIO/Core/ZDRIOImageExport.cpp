#include "Host/Base/HBFile.h"
#include "Host/Base/HBFormat.h"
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

// Null, after an error line, when the picture can't be written.
static HBRef<HBURL> writePicture(const HBRef<HGImage>& picture, HBURL* documentURL)
{
    static constinit std::atomic<int> count = 0;
    auto parent = documentURL->isFolder() ? HBRef<HBURL>(documentURL)
                                          : HBURLCreateByDeletingLastComponent(documentURL);
    auto parentPath = parent ? parent->copyFileSystemPath() : nullptr;
    auto name = HBURLCreateByDeletingExtension(documentURL)->copyLastPathComponent();
    auto file = HGImageCopyEncoded(picture, HGFileFormat::PNG);
    if (!parentPath || !name || !file)
        return nullptr;
    std::string folder = makeFolder(HBFormat("%s/", parentPath), name->text()), path;
    do
        path = HBFormat("%s%s_texture%d.png", folder, name, ++count);
    while (HBFileExists(path));
    HBRef<HBError> error;
    if (HBFileWrite(path, file, &error))
        return HBURLCreateWithFileSystemPath(path);
    ZDRLogErr("can't write the picture %s: %@", path, error);
    return nullptr;
}

HBRef<HBString> ZDRExportImageAndGetRelativePath(
    ZDRImage* image, HBURL* documentURL, ZDRSceneExportDelegate* delegate)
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
        written = writePicture(picture, documentURL);
    return written ? ZDRCopyRelativePathBetweenURLs(documentURL, written) : nullptr;
}
