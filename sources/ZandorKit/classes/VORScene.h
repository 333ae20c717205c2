#pragma once

#include "Host/Base/HBError.h"
#include "Host/Base/HBURL.h"
#include "ZandorKit/classes/VORAnimatable.h"

#include <functional>

struct HBData;
struct VORExportOperation;
struct VORExportOperationDelegate;
struct VORMaterialProperty;
struct VORNode;
struct ZDRLibrary;
struct ZDRSceneExportDelegate;

extern VORClass kVORSceneClass;

// Attributes of a scene besides the application's own: seconds and frames per second.
extern HBString* const VORSceneStartTimeAttributeKey;
extern HBString* const VORSceneEndTimeAttributeKey;
extern HBString* const VORSceneFrameRateAttributeKey; // the playback speed changes with it

// Called with the progress from 0 to 1, or with an error. Setting `stop` ends the work.
using VORSceneExportProgressHandler =
    std::function<void(float progress, HBError* error, bool* stop)>;

// A world: a tree of nodes with a clock. Its own values change at once, not in transactions.
// Scenes can show the same geometries and materials. They are then drawn one after the other, also
// on several threads. The memory of closed ones stays with the process and is used again.
struct VORScene : VORAnimatable {
    static constexpr VORClass& kClass = kVORSceneClass;

    static HBRef<VORScene> scene();                            // with an empty root node
    static HBRef<VORScene> sceneWithSceneRef(ZDRScene* scene); // the one that stands for it

    // Loaded ones, null after an error. Options are those of VORSceneSourceKeys.h. The last
    // argument is for scene classes of an application.
    static HBRef<VORScene> sceneWithURL(const HBRef<HBURL>& url,
        const HBRef<HBDictionary>& options = nullptr, HBRef<HBError>* error = nullptr,
        VORClass& type = kVORSceneClass);
    static HBRef<VORScene> sceneWithData(const HBRef<HBData>& data,
        const HBRef<HBDictionary>& options = nullptr, VORClass& type = kVORSceneClass);
    // The index has no effect: it is always the main scene of a document.
    static HBRef<VORScene> sceneWithURL(const HBRef<HBURL>& url, int64_t index,
        const HBRef<HBDictionary>& options = nullptr, VORClass& type = kVORSceneClass);
    static HBRef<VORScene> sceneWithData(const HBRef<HBData>& data, int64_t index,
        const HBRef<HBDictionary>& options = nullptr, VORClass& type = kVORSceneClass);
    // A resource of the application, ".dae" unless the name says otherwise.
    static HBRef<VORScene> sceneNamed(const HBRef<HBString>& name, VORClass& type = kVORSceneClass);
    // For scripts: the argument is a path, a URL or null.
    static HBRef<VORScene> sceneForJavascript(const HBRef<HBObject>& argument);

    // To add a loaded model to another scene, put its root below a node there. The model's scene
    // then has an empty root.
    HBRef<VORNode> rootNode() const;
    void setRootNode(const HBRef<VORNode>& node);

    double startTime() const; // seconds
    void setStartTime(double seconds);
    double endTime() const;
    void setEndTime(double seconds);
    double frameRate() const;
    void setFrameRate(double framesPerSecond);
    float playbackSpeed() const;
    void setPlaybackSpeed(float speed);

    HBRef<HBObject> attributeForKey(const HBRef<HBString>& key) const;
    void setAttribute(const VORBoxed& value, const HBRef<HBString>& key);

    // A picture behind everything, or six around it, but no layer. Colours are those of renderers.
    HBRef<VORMaterialProperty> background() const;

    // On the clock of the scene instead of the system's.
    void addSceneAnimation(const HBRef<HCAnimation>& animation, const HBRef<HBString>& key,
        const HBRef<VORAnimatable>& target);

    // Saves what has been set up to now. The options name the format under VORSceneSourceFormat.
    // Without it the URL does by its extension, ".dae" or ".zdr", and any other name gets the
    // library's own format.
    //
    // That has single precision. Left out are constraints, filters, gizmos, levels of detail, GLSL,
    // border colours, how floors blur and jitter, the fresnel term of rim lights, custom
    // projections, the values of custom properties and the scene's own attributes; the speed and
    // timing function of animations, and those on the system's clock or without a value to start
    // from. Ready-made shapes come back as plain meshes.
    //
    // Pictures from files are named, not copied: in another folder they are missing. The option
    // kZDRIOSerializationKeepsReferencesToFiles (ZDRImageLoading.h) puts them in when it is false.
    bool writeToURL(const HBRef<HBURL>& url, const HBRef<HBDictionary>& options = nullptr);
    // The same, but any other name gets a COLLADA document. The delegate (ZDRImageLoading.h) writes
    // the pictures, so it can copy them beside a document, which holds none. Without a delegate
    // only those from memory are written.
    //
    // A COLLADA document also leaves out attributes, points, floors, backgrounds, pictures that
    // lights project, surroundings of six pictures, anisotropy, the playback speed, and of
    // animations the time offset, how often they repeat and that they reverse. Letters stay in
    // names, blanks and signs become "_", and each camera gets a name. Rim lights come back as
    // ambient ones, and a pivot as a node. Other programs show unlit materials white or black. A
    // scene that was loaded with VORSceneSourceCreateLightIfAbsentKey needs that option again.
    //
    // Blender plays turns about x, y or z, one of them for each node. It doesn't turn the movement
    // of top-level nodes to its own up axis: what moves there should hang below a common node. Of a
    // shape, a camera and a light on one node only the first moves: give each its own node. And it
    // never ends opening a document where a material, camera or light that is used twice, as on a
    // cylinder, has a number that moves, such as its shininess.
    bool writeToURL(const HBRef<HBURL>& url, const HBRef<HBDictionary>& options,
        const HBRef<ZDRSceneExportDelegate>& delegate, VORSceneExportProgressHandler progress = {});

    // The same and more on a queue of the application: VORExportOperation.h. A movie shows the time
    // from the scene's start to its end, in 30 pictures a second, on black unless the scene has a
    // picture behind it. A bundle is a folder that a browser draws, with the page
    // examples/Bundle.html; the size is for a page of your own. It is shown without GLSL of the
    // application, backgrounds, floors, shadows, constraints, movement, levels of detail, filters,
    // blur, and pictures that lights project.
    HBRef<VORExportOperation> exportAsMovieOperationWithDestinationURL(const HBRef<HBURL>& url,
        const ZDRVector2& size, const HBRef<HBDictionary>& attributes = nullptr,
        const HBRef<VORExportOperationDelegate>& delegate = nullptr, void* userInfo = nullptr);
    HBRef<VORExportOperation> exportAsCOLLADAOperationWithDestinationURL(const HBRef<HBURL>& url,
        const HBRef<HBDictionary>& attributes = nullptr,
        const HBRef<VORExportOperationDelegate>& delegate = nullptr, void* userInfo = nullptr);
    HBRef<VORExportOperation> exportAsWebGLOperationWithDestinationURL(const HBRef<HBURL>& url,
        const ZDRVector2& size, const HBRef<HBDictionary>& attributes = nullptr,
        const HBRef<VORExportOperationDelegate>& delegate = nullptr, void* userInfo = nullptr);

    // For several reads of presentation objects in one state. Frames wait meanwhile.
    void lock() const;
    void unlock() const;

    HBRef<ZDRLibrary> library() const; // of the document it was loaded from
    void setLibrary(ZDRLibrary* library);

    // The names of nodes are keys: "hook.position".
    HBRef<HBObject> valueForUndefinedKey(const HBRef<HBString>& key) const override;
    VORAnimationTarget animationTargetForKeyPath(const HBRef<HBString>& keyPath) const override;

protected:
    VORScene();

    HBRef<VORObject> createCopy() const override; // null: there is nothing to copy
    void syncPeerModel() override;

private:
    HBRef<VORNode> nodeWithName(const HBRef<HBString>& name) const;
};
