// Scenes from files and into them.

#include "Host/Base/HBFile.h"
#include "ZandorIO/ZDRSceneArchive.h"
#include "ZandorKit/classes/VORSceneInternal.h"
#include "ZandorKit/classes/VORSceneSource.h"
#include "ZandorKit/classes/VORSceneSourceKeys.h"
#include "ZandorKit/utils/VORLog.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Foundation/ZDRError.h"

#include <cerrno>

// Null options become an empty dictionary, so callers can set entries without a check, and the
// caller's own dictionary is never changed.
static HBRef<HBMutableDictionary> copyOptions(const HBRef<HBDictionary>& options)
{
    return options ? HBDictionaryCreateMutableCopy(options) : HBMutableDictionaryCreate();
}

// An index that the options already hold is replaced: index 2 wins over a 0 in there.
static HBRef<HBDictionary> withIndex(const HBRef<HBDictionary>& options, int64_t index)
{
    auto result = copyOptions(options);
    result->set(VORSceneSourceSceneIndexKey, HBNumberCreate(index));
    return result;
}

HBRef<VORScene> VORScene::sceneWithURL(const HBRef<HBURL>& url, const HBRef<HBDictionary>& options,
    HBRef<HBError>* error, VORClass& type)
{
    // The options go in twice: the source reads them when it is made, to decide on a download, and
    // again for the load itself.
    auto source = VORSceneSource::sceneSourceWithURL(url, options);
    if (source)
        return source->sceneWithOptions(options, error, type);
    // Reached when there was no URL to make a source from. A file that can't be read has a source,
    // and its error comes from sceneWithOptions().
    HBSetError(error, [] { return HBErrorCreatePOSIX(ENOENT); });
    return nullptr;
}

HBRef<VORScene> VORScene::sceneWithURL(
    const HBRef<HBURL>& url, int64_t index, const HBRef<HBDictionary>& options, VORClass& type)
{
    return sceneWithURL(url, withIndex(options, index), nullptr, type);
}

HBRef<VORScene> VORScene::sceneWithData(
    const HBRef<HBData>& data, const HBRef<HBDictionary>& options, VORClass& type)
{
    auto source = VORSceneSource::sceneSourceWithData(data, options);
    return source ? source->sceneWithOptions(options, nullptr, type) : nullptr;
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
    // A dot counts only when no slash follows it. "ship.zdr" becomes "ship" and "zdr", while
    // "v1.2/ship" stays whole and gets "dae".
    if (dot != text.npos && text.find('/', dot) == text.npos) {
        extension = text.substr(dot + 1);
        text = text.substr(0, dot);
    }
    return sceneWithURL(HBApplicationResourceCopyURL(text, extension), nullptr, nullptr, type);
}

HBRef<VORScene> VORScene::sceneForJavascript(const HBRef<HBObject>& argument)
{
    HBRef<HBURL> url = HBCast<HBURL>(argument);
    // A text with a scheme stays a URL. One without, such as "models/ship.dae", is taken for a
    // path. What is neither text nor URL leaves url null.
    if (auto text = HBCast<HBString>(argument)) {
        url = HBURLCreate(text->text());
        if (!url || !url->copyScheme())
            url = HBURLCreateWithFileSystemPath(text->text());
    }
    if (!url)
        return scene();
    if (auto loaded = sceneWithURL(url))
        return loaded;
    // A script gets scene() in place of null, so this log line is the only sign of a failed load.
    VORKitLogErr("failed to load scene at %@", url);
    return scene();
}

// Without a format in the options the name decides, since whoever opens the file goes by it.
static HBRef<HBMutableDictionary> withFormat(
    const HBRef<HBDictionary>& options, const HBURL* url, HBString* usualFormat)
{
    auto result = copyOptions(options);
    auto extension = url ? url->copyPathExtension() : nullptr;
    // The order of precedence is the caller's format, then the extension, then the usual format,
    // since setIfAbsent() keeps what is there. "ship.DAE" gives "dae" even where "zdr" is usual.
    for (HBString* format : {VORSceneSourceFormatCOLLADA, VORSceneSourceFormatZDR}) {
        if (extension && extension->equalsIgnoringCase(format->text()))
            result->setIfAbsent(VORSceneSourceFormat, format);
    }
    result->setIfAbsent(VORSceneSourceFormat, usualFormat);
    return result;
}

bool VORScene::writeToURL(const HBRef<HBURL>& url, const HBRef<HBDictionary>& options)
{
    return writeToURL(url, withFormat(options, url, VORSceneSourceFormatZDR), nullptr);
}

bool VORScene::writeToURL(const HBRef<HBURL>& url, const HBRef<HBDictionary>& options,
    const HBRef<ZDRSceneExportDelegate>& delegate, VORSceneExportProgressHandler progress)
{
    if (!url) { // what was written with blanks is none
        bool stop = false;
        if (progress)
            progress(0, ZDRErrorCreate(0, "there is no URL to save at"_hb, nullptr).get(), &stop);
        return false;
    }
    // This comes before the scene is locked and written, so that changes still pending in a
    // transaction are part of what is saved.
    VORTransaction::flush();
    auto all = withFormat(options, url, VORSceneSourceFormatCOLLADA);
    // The writer works with the core library, not with the public source object, so one replaces
    // the other. That happens in the copy, and the caller's options keep their source.
    if (auto source = all->get<VORSceneSource>(VORSceneSourceInputSource))
        all->set(kZDRIOSerializationLibrary, source->library());
    all->remove(VORSceneSourceInputSource);

    // The writer is done before the file is: what it reports as the end may still fail.
    ZDRSceneExportProgressBlock report;
    if (progress) {
        // A plain 1 is held back here and sent below once the writer has returned true. The lambda
        // refers to locals, so it must not outlive this call.
        report = [&](float done, HBError* error, bool* stop) {
            if (done < 1 || error)
                progress(done, error, stop);
        };
    }
    auto scene = HBCast<ZDRScene>(coreObject());
    // Held until the function returns, so the last progress call runs under the lock, too.
    ZDREntityLockScene lock(scene);
    if (!ZDRIOWriteSceneToURL(url, scene, all, delegate, report))
        return false;
    bool stop = false;
    if (progress)
        progress(1, nullptr, &stop);
    return true;
}
