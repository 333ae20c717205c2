#include "Host/Base/HBURL.h"
#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorIO/Core/ZDRIOURLLoading.h"
#include "ZandorIO/ZDRLibrary.h"
#include "ZandorIO/collada/ZDRIOColladaImportInternal.h"
#include "ZandorIO/collada/ZDRIOColladaTypesInternal.h"
#include "ZandorRuntime/Core/ZDRImage.h"

static void setSource(ZDRImage* image, HBURL* url)
{
    image->source = url;
    image->sourceKind = kZDRImageSourceURL;
}

// Of a path that may have blanks and the like.
static HBRef<HBURL> createURL(HBString* path)
{
    return HBURLCreate(ZDRIOCollada::unescapeAuthority(ZDRIOCollada::makeURIText(path->text())));
}

// "runtimePath" of our own documents names the picture as the application had it.
static HBRef<ZDRImage> readRuntimePath(HBString* path, const ZDRIOColladaImport& import)
{
    if (import.isOn(kZDRIOSceneSourceSkipImagePathResolution)) {
        auto image = ZDRImageCreate();
        ZDRImageSetAttribute(image, kZDRImageRuntimePath, path);
        return image;
    }
    auto url = createURL(path);
    return url ? ZDRIOCreateImageFromURLAndPreloadIfNeeded(url, import.context) : nullptr;
}

static HBRef<ZDRImage> readInitFrom(
    const daeURI& uri, HBRef<ZDRImage> image, const ZDRIOColladaImport& import)
{
    // An empty reference is resolved to the document itself.
    auto url = uri.originalStr().empty() ? nullptr
                                         : HBURLCreate(ZDRIOCollada::unescapeAuthority(uri.str()));
    if (!url) {
        ZDRIOLogWarn("Could not interpret the URL %s", uri.originalStr());
        return image;
    }
    if (!import.isOn(kZDRIOSceneSourceSkipImagePathResolution))
        return ZDRIOCreateImageFromURLAndPreloadIfNeeded(url, import.context);
    if (!image)
        image = ZDRImageCreate();
    setSource(image, url);
    return image;
}

// The place that our own writer noted beside the reference.
static void readLocation(
    const domExtra_Array& extras, HBRef<ZDRImage>& image, const ZDRIOColladaImport& import)
{
    auto location = ZDRIO_COLLADA_CopyExtraContentStringAtPath(extras, "location", "Vorlane");
    auto path = ZDRIO_COLLADA_CopyExtraContentStringAtPath(extras, "relativePath", "Vorlane");
    if (!location || !path)
        return;
    if (!image) {
        if (auto url = createURL(path))
            image = ZDRIOCreateImageFromURLAndPreloadIfNeeded(url, import.context);
        else
            ZDRIOLogWarn("Could not interpret (2) the URL %@", path);
    }
    if (!image)
        image = ZDRImageCreate();
    ZDRImageSetAttribute(image, kZDRImageLocation, location);
    ZDRImageSetAttribute(image, kZDRImageRelativePath, path);
}

ZDRImage* ZDRIO_COLLADA_ReadImage(domImage* element, ZDRIOColladaImport& import)
{
    if (!element)
        return nullptr;
    auto key = ZDRIO_COLLADA_CreateUniqueIDForEntity(element);
    if (auto known = ZDRLibraryGetEntryWithUniqueID(import.library, key))
        return HBCast<ZDRImage>(known);
    auto initFrom = element->getInit_from();
    if (!initFrom) {
        ZDRIOLogWarn("Could not initialize an image, an init_from element is needed");
        return nullptr;
    }

    const auto& extras = element->getExtra_array();
    HBRef<ZDRImage> image;
    if (auto path = ZDRIO_COLLADA_CopyExtraContentStringAtPath(extras, "runtimePath", "Vorlane"))
        image = readRuntimePath(path, import);
    if (!image || import.isOn(kZDRIOSceneSourceSkipImagePathResolution))
        image = readInitFrom(initFrom->getValue(), image, import);
    readLocation(extras, image, import);
    if (!image)
        return nullptr;

    ZDRIO_COLLADA_ReadEntityID(element, image);
    if (auto name = ZDRIOCollada::copyText(ZDRIOCollada::getAttribute(element, "name")))
        ZDREntitySetName(image, name);
    ZDRLibraryAddEntryWithUniqueID(import.library, key, element->getId(), image);
    return image;
}

void ZDRIO_COLLADA_ReadImageLibrary(
    const domLibrary_images_Array& libraries, ZDRIOColladaImport& import)
{
    for (size_t i = 0; i < libraries.getCount(); i++) {
        auto& images = libraries[i]->getImage_array();
        for (size_t k = 0; k < images.getCount(); k++)
            ZDRIO_COLLADA_ReadImage(images[k], import);
    }
}
