// Scenes from files and into them.

#include "Host/Base/HBFile.h"
#include "ZandorIO/ZDRSceneArchive.h"
#include "ZandorKit/classes/VORSceneInternal.h"
#include "ZandorKit/classes/VORSceneSourceKeys.h"
#include "ZandorKit/utils/VORLog.h"
#include "ZandorRuntime/Core/ZDRScene.h"

// Of the given class. The last error says why there is none.
static HBRef<VORScene> load(const HBRef<ZDRSceneSource>& source, const HBRef<HBDictionary>& options,
    HBRef<HBError>* error, VORClass& type)
{
    int64_t index = 0;
    if (options)
        VORUnboxInteger(options->get(VORSceneSourceSceneIndexKey), &index);
    HBRef<HBError> lastError;
    auto scene = ZDRSceneSourceCreateSceneAtIndex(
        source, index, options, [&](float, ZDRSceneSourceStatus, HBError* reported, bool*) {
            if (reported)
                lastError = reported;
        });
    if (!scene) {
        if (error)
            *error = lastError;
        return nullptr;
    }
    auto loaded = HBCast<VORScene>(VORAnimatable::withCoreObject(type, scene));
    loaded->setLibrary(ZDRSceneSourceGetLibrary(source));
    return loaded;
}

static HBRef<HBDictionary> withIndex(const HBRef<HBDictionary>& options, int64_t index)
{
    auto result = options ? HBDictionaryCreateMutableCopy(options) : HBMutableDictionaryCreate();
    result->set(VORSceneSourceSceneIndexKey, HBNumberCreate(index));
    return result;
}

HBRef<VORScene> VORScene::sceneWithURL(const HBRef<HBURL>& url, const HBRef<HBDictionary>& options,
    HBRef<HBError>* error, VORClass& type)
{
    return url ? load(ZDRSceneSourceCreateWithURL(url), options, error, type) : nullptr;
}

HBRef<VORScene> VORScene::sceneWithURL(
    const HBRef<HBURL>& url, int64_t index, const HBRef<HBDictionary>& options, VORClass& type)
{
    return sceneWithURL(url, withIndex(options, index), nullptr, type);
}

HBRef<VORScene> VORScene::sceneWithData(
    const HBRef<HBData>& data, const HBRef<HBDictionary>& options, VORClass& type)
{
    return data ? load(ZDRSceneSourceCreateWithData(data), options, nullptr, type) : nullptr;
}

HBRef<VORScene> VORScene::sceneWithData(
    const HBRef<HBData>& data, int64_t index, const HBRef<HBDictionary>& options, VORClass& type)
{
    return sceneWithData(data, withIndex(options, index), type);
}

HBRef<VORScene> VORScene::sceneNamed(const HBRef<HBString>& name, VORClass& type)
{
    if (!name)
        return nullptr;
    std::string_view text = name->text(), extension = "dae";
    size_t dot = text.rfind('.');
    if (dot != text.npos && text.find('/', dot) == text.npos) {
        extension = text.substr(dot + 1);
        text = text.substr(0, dot);
    }
    return sceneWithURL(HBApplicationResourceCopyURL(text, extension), nullptr, nullptr, type);
}

HBRef<VORScene> VORScene::sceneForJavascript(const HBRef<HBObject>& argument)
{
    HBRef<HBURL> url = HBCast<HBURL>(argument);
    if (auto text = HBCast<HBString>(argument)) {
        url = HBURLCreate(text->text());
        if (!url || !url->copyScheme())
            url = HBURLCreateWithFileSystemPath(text->text());
    }
    if (!url)
        return scene();
    if (auto loaded = sceneWithURL(url))
        return loaded;
    VORKitLogWarn("failed to load scene at %@", url);
    return scene();
}

bool VORScene::writeToURL(const HBRef<HBURL>& url, const HBRef<HBDictionary>& options,
    const HBRef<HBObject>& delegate, VORSceneExportProgressHandler progress)
{
    if (!url)
        return false;
    VORTransaction::flush();
    auto all = options ? HBDictionaryCreateMutableCopy(options) : HBMutableDictionaryCreate();
    all->setIfAbsent(VORSceneSourceFormat, VORSceneSourceFormatCOLLADA);

    // The writer is done before the file is: what it reports as the end may still fail.
    ZDRSceneExportProgressBlock report;
    if (progress) {
        report = [&](float done, HBError* error, bool* stop) {
            if (done < 1 || error)
                progress(done, error, stop);
        };
    }
    auto scene = HBCast<ZDRScene>(coreObject());
    ZDREntityLockScene lock(scene);
    if (!ZDRIOWriteSceneToURL(url, scene, all, delegate, report))
        return false;
    bool stop = false;
    if (progress)
        progress(1, nullptr, &stop);
    return true;
}
