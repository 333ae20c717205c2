#pragma once

#include "Host/Base/HBArrayOf.h"
#include "ZandorIO/ZDRSceneSource.h"
#include "ZandorKit/classes/VORScene.h"

extern VORClass kVORSceneSourceClass;

// Called while a scene loads, on the loading thread, with the progress from 0 to 1. An error comes
// with the status -1. Setting *stop to true abandons the load; loading another scene never ends.
using VORSceneSourceStatusHandler = ZDRSceneSourceStatusBlock;

// A document with a scene, and what can be found in it by the identifiers that it uses. What needs
// the scene loads it first. Options are those of VORSceneSourceKeys.h. Pictures that can't be found
// are left out, and warnings tell which: README.md says how to see them.
struct VORSceneSource : VORObject {
    static constexpr VORClass& kClass = kVORSceneSourceClass;

    // A document on the web is fetched from now on, in the background. The options count until
    // sceneWithOptions() is called, which has its own.
    static HBRef<VORSceneSource> sceneSourceWithURL(
        const HBRef<HBURL>& url, const HBRef<HBDictionary>& options = nullptr);
    static HBRef<VORSceneSource> sceneSourceWithData(
        const HBRef<HBData>& data, const HBRef<HBDictionary>& options = nullptr);

    // Null after an error. The scene of the last load when the options are the same. The last
    // argument is for scene classes of an application.
    HBRef<VORScene> sceneWithOptions(const HBRef<HBDictionary>& options = nullptr,
        HBRef<HBError>* error = nullptr, VORClass& type = kVORSceneClass);
    HBRef<VORScene> sceneWithOptions(const HBRef<HBDictionary>& options,
        const VORSceneSourceStatusHandler& handler, VORClass& type = kVORSceneClass);
    HBRef<VORScene> sceneAtIndex(int64_t index, const HBRef<HBDictionary>& options = nullptr,
        HBRef<HBError>* error = nullptr);
    int64_t sceneCount() const; // 1
    int64_t countOfScenes() const { return sceneCount(); }

    // The public object for what the document calls by that identifier, null when there is none or
    // it is of another class:  source->entryWithIdentifier<VORNode>("hook"_hb)
    // An image is an HGImage, or the HBURL it comes from. An animation is an HCAnimation, and can
    // be added to other nodes: it moves what has the same identifiers below the node. One that
    // moves a single object moves the node itself when it finds none.
    HBRef<HBObject> entryWithIdentifier(const HBRef<HBString>& identifier, HBClass& type);
    template <class T> HBRef<T> entryWithIdentifier(const HBRef<HBString>& identifier)
    {
        return HBCast<T>(entryWithIdentifier(identifier, T::kClass));
    }
    HBArrayOf<HBString> identifiersOfEntriesWithClass(HBClass& type);
    // The same under shorter names.
    HBRef<HBObject> entryWithID(const HBRef<HBString>& identifier, HBClass& type)
    {
        return entryWithIdentifier(identifier, type);
    }
    HBArrayOf<HBString> IDsOfEntriesWithClass(HBClass& type)
    {
        return identifiersOfEntriesWithClass(type);
    }
    // Those for which the test is true. Setting *stop to true ends the search.
    HBArrayOf<HBObject> entriesPassingTest(
        const std::function<bool(HBObject* entry, HBString* identifier, bool* stop)>& test);

    // Whether a COLLADA document can hold all that there is: not programs of an application. What
    // documents never hold doesn't count here. The second writeToURL in VORScene.h names it.
    bool canExportToColladaWithNoDataLoss();

    // What the document says of itself, and the memory that its geometries and textures take.
    HBRef<HBObject> propertyForKey(const HBRef<HBString>& key);
    HBRef<HBDictionary> copyPropertiesAtIndex(
        int64_t index, const HBRef<HBDictionary>& options = nullptr) const;

    // What is wrong with a COLLADA file, or null. The error has one for each fault under
    // VORDetailedErrorsKey, with its element or its line, unless the file is no COLLADA document.
    HBRef<HBError> performConsistencyCheck() const;

    HBRef<HBURL> url() const;
    HBRef<HBData> data() const;
    HBRef<ZDRSceneSource> sceneSourceRef() const;
    HBRef<ZDRLibrary> library() const; // of the last load
    int32_t sourceStatus() const;      // 0

    static HBArrayOf<HBString> sceneTypes();     // "model/vnd.collada+xml"
    static HBArrayOf<HBString> sceneFileTypes(); // "dae"

    HBRef<HBObject> coreObject() const override;
    HBRef<HBString> description() const override;

protected:
    VORSceneSource(HBRef<ZDRSceneSource> source, const HBRef<HBDictionary>& options);

private:
    HBRef<ZDRScene> createSceneRef(
        const HBRef<HBDictionary>& options, const VORSceneSourceStatusHandler& handler);
    ZDRLibrary* loadedLibrary();
};
