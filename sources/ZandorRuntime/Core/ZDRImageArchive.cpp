// Images in scene archives: as a reference to a file, or with all their bytes.

#include "Host/Graphics/HGImageWriter.h"
#include "ZandorRuntime/Core/ZDRImageInternal.h"
#include "ZandorRuntime/Core/ZDRImageLoading.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Foundation/ZDRPropertyList.h"
#include "ZandorRuntime/Foundation/ZDRUtils.h"

HBString* const kZDRIOSerializationEnclosingFolderURLKey = "daeEnclosingFolderURL"_hb;
HBString* const kZDRIOSerializationDestinationURL = "VORSceneExportDestinationURL"_hb;
HBString* const kZDRIOSerializationExportDelegate = "kZDRIOSerializationExportDelegate"_hb;
HBString* const kZDRIOSceneSourceSkipImagePathResolution = "kSceneSourceSkipImagePathResolution"_hb;
HBString* const kZDRIOSerializationKeepsReferencesToFiles =
    "kCreatePropertyListShouldKeepReferencesToFilesOption"_hb;

// The writer here puts a picture under exactly one of these three keys. The reader also copes with
// lists that hold several of them: data win, and copyReference chooses between a path and a
// distant URL.
static HBString* const kPathKey = "imageRelativePath"_hb;
static HBString* const kDistantURLKey = "distantImageURL"_hb;
static HBString* const kDataKey = "imageData"_hb;

// The texts of the face attributes in face order, gathered so that readFaces can loop over them.
static HBString* const kFaceKeys[] = {"subImage-1"_hb, "subImage-2"_hb, "subImage-3"_hb,
    "subImage-4"_hb, "subImage-5"_hb, "subImage-6"_hb};

// Writing

// Against which paths are written, or null.
static HBURL* findDestination(const HBDictionary* options)
{
    // Options may be absent altogether, and then paths are written in full.
    if (!options)
        return nullptr;
    HBURL* destination = options->get<HBURL>(kZDRIOSerializationDestinationURL);
    return destination ? destination
                       : options->get<HBURL>(kZDRIOSerializationEnclosingFolderURLKey);
}

static HBRef<HBString> copyPath(const HBURL* file, const HBDictionary* options)
{
    HBURL* destination = findDestination(options);
    // Without a destination, or when the options forbid it, there is nothing to be relative to. An
    // empty relative path would name no file, so that case also falls through to the full path.
    if (destination
        && !ZDRDictionaryBooleanValueForKey(
            options, kZDRIOSceneSourceSkipImagePathResolution, false)) {
        auto relative = ZDRCopyRelativePathBetweenURLs(destination, file);
        if (!relative->isEmpty())
            return relative;
    }
    auto path = file->copyFileSystemPath();
    if (!path)
        ZDRLogErr("_ZDRImageCopyPropertyList error retrieving path");
    return path;
}

// False when there is no file to name.
static bool writeReference(ZDRImage* image, HBMutableDictionary* list, const HBDictionary* options)
{
    // The delegate comes first and is asked even for a picture without a URL. When no path comes
    // back, the image's own reference is named instead.
    auto delegate =
        options ? options->get<ZDRSceneExportDelegate>(kZDRIOSerializationExportDelegate) : nullptr;
    if (delegate) {
        auto path = ZDRExportImageAndGetRelativePath(image, findDestination(options), delegate);
        if (path) {
            list->set(kPathKey, path);
            return true;
        }
    }
    HBURL* url = ZDRImageGetReference(image);
    if (!url)
        return false;
    // The two keys hold different texts: a plain path under kPathKey, an absolute URL with its
    // escapes under kDistantURLKey. A URL without a scheme is therefore decoded first, and
    // "my%20wood.png" is stored as "my wood.png".
    if (url->isFileURL())
        list->set(kPathKey, copyPath(url, options));
    else if (url->copyScheme())
        list->set(kDistantURLKey, url->copyAbsoluteURL()->text());
    else // from a document whose place nobody knew
        list->set(kPathKey, HBStringCreate(HBURLDecode(url->text()->text())));
    return true;
}

// Tries the forms from the most faithful to the least: bytes already held, then the file as it
// stands, and only then a new TIFF encoding of the pixels. Null when none of them yields anything.
static HBRef<HBData> copyBytes(ZDRImage* image)
{
    if (HBData* data = ZDRImageGetData(image))
        return data;
    HBURL* url = ZDRImageGetURL(image);
    if (auto file = url ? ZDRCreateDataWithContentOfURL(url, nullptr) : nullptr)
        return file;
    auto picture = ZDRImageCopyHGImage(image);
    return picture ? HGImageCopyEncoded(picture, HGFileFormat::TIFF) : nullptr;
}

HBRef<HBObject> ZDRImageCopyPropertyList(
    HBObject* object, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>*)
{
    auto image = static_cast<ZDRImage*>(object);
    auto list = ZDREntityCopyPropertyList(image, library, options);
    // The texture that such an image stands for does not travel with it.
    list->get<HBMutableDictionary>("attributes"_hb)->remove(kZDRImageIsAttachment);
    // References are kept unless the options say otherwise, so null options also give an archive
    // that names files.
    bool embeds =
        !ZDRDictionaryBooleanValueForKey(options, kZDRIOSerializationKeepsReferencesToFiles, true);
    // With references kept, the bytes are written only if there is no file to name. With embedding
    // it is the other way round: the bytes come first and the reference steps in when they can't
    // be had. The test of embeds further down keeps writeReference from running again after it has
    // already failed here.
    if (!embeds && writeReference(image, list, options))
        return list;
    // A file that can't be read may only be away for now. The faces of a cube are attributes.
    if (auto bytes = copyBytes(image))
        list->set(kDataKey, bytes);
    else if ((!embeds || !writeReference(image, list, options)) && image->type != kZDRImageTypeCube)
        ZDRLogWarn("serialize ZDRImage: empty image");
    return list;
}

// Reading

// Faces come as property lists of their own. False when there are none.
static bool readFaces(ZDRImage* image, HBDictionary* options)
{
    // Until this loop has run, the attributes hold the archived lists. Each is swapped for an
    // image read by the same function that reads its parent, so a face may have a path or data of
    // its own.
    for (HBString* key : kFaceKeys) {
        HBRef<HBObject> archived = ZDREntityGetAttribute(image, key);
        // Gaps are allowed: a single readable face is enough to make the image a cube.
        if (!archived)
            continue;
        auto face = ZDRImageCreate();
        bool isRead = HBCast<HBDictionary>(archived)
            && ZDRImageInitWithPropertyList(face, archived, options, nullptr);
        // An entry that can't be read is set to null, so that no raw property list stays where a
        // face is expected.
        ZDREntitySetAttribute(image, key, isRead ? face.get() : nullptr, false);
        if (isRead)
            image->type = kZDRImageTypeCube;
    }
    if (image->type != kZDRImageTypeCube)
        return false;
    // A cube has no source of its own from which validity could be found out later, so the answer
    // and the fact that it is known are set together.
    image->flags |= kZDRImageValid | kZDRImageValidityKnown;
    return true;
}

static HBRef<HBURL> resolvePath(const HBString* path, const HBDictionary* options)
{
    auto url = path ? HBURLCreateWithFileSystemPath(path->text(), false) : nullptr;
    return url ? ZDRIOCopyResolvedImageURL(url, options) : nullptr;
}

static HBRef<HBURL> copyReference(const HBDictionary* list, const HBDictionary* options)
{
    auto path = list->get<HBString>(kPathKey);
    auto folder = options ? options->get<HBURL>(kZDRIOSerializationEnclosingFolderURLKey) : nullptr;
    auto distant = list->get<HBString>(kDistantURLKey);
    // A relative path means little without a folder, so a distant URL is preferred then. With no
    // folder, "wood.png" beside a distant URL gives the URL, but "/textures/wood.png" still gives
    // the path.
    if (path && (folder || !distant || path->hasPrefix("/")))
        return HBURLCreateWithPathInFolder(path->text(), folder);
    return distant ? HBURLCreate(distant->text()) : nullptr;
}

static HBRef<HBURL> resolveSource(
    const ZDRImage* image, HBURL* reference, const HBDictionary* options)
{
    auto pathIn = [image](HBString* key) {
        return HBCast<HBString>(ZDREntityGetAttribute(image, key));
    };
    // The first place where a file is found wins: the runtime path, then the reference from the
    // archive, then the relative path of the document.
    if (auto url = resolvePath(pathIn(kZDRImageRuntimePath), options))
        return url;
    if (auto url = reference ? ZDRIOCopyResolvedImageURL(reference, options) : nullptr)
        return url;
    return resolvePath(pathIn(kZDRImageRelativePath), options);
}

bool ZDRImageInitWithPropertyList(
    HBObject* object, HBObject* value, HBDictionary* options, HBRef<HBError>*)
{
    auto image = static_cast<ZDRImage*>(object);
    auto list = HBCast<HBDictionary>(value);
    if (!list)
        return false;
    // The attributes must be in place first, since both the faces and the search for the file read
    // them.
    ZDREntityInitWithPropertyList(image, list);
    ZDREntitySetAttribute(image, kZDRImageIsAttachment, nullptr, false);
    // An archive may hold objects of other kinds under these keys; they are dropped here.
    for (HBString* key : {kZDRImageRuntimePath, kZDRImageRelativePath, kZDRImageLocation}) {
        if (!HBCast<HBString>(ZDREntityGetAttribute(image, key)))
            ZDREntitySetAttribute(image, key, nullptr, false);
    }
    // For a cube, data or a path in the same list are not looked at.
    if (readFaces(image, options))
        return true;
    if (auto data = list->get<HBData>(kDataKey)) {
        // A copy, since a slice would keep the whole archive.
        ZDRImageSetSource(image, kZDRImageSourceData, HBDataCreateCopy(data).get());
        ZDRImageCacheBitmap(image);
        return true;
    }
    // Kept apart from the resolved URL, because it is still needed when the file isn't found.
    auto reference = copyReference(list, options);
    auto url = resolveSource(image, reference, options);
    ZDRImageSetSource(image, kZDRImageSourceURL, url);
    if (url) {
        // Filed under the resolved URL and not the archived one, so that different ways to name
        // one file lead to the same image.
        ZDRImageCacheImageWithSource(image, url);
    } else {
        ZDRLogErr("failed to load image %@", list);
        // A missing file does not make reading fail. The image keeps the name that it was given,
        // so a later save can write it again.
        image->reference = reference;
    }
    return true;
}
