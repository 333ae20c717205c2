#pragma once

#include "Host/Base/HBSet.h"
#include "ZandorRuntime/Core/ZDREntity.h"
#include "ZandorRuntime/Core/ZDRSceneMutex.h"
#include "ZandorRuntime/Math/ZDRVector3.h"

#include <vector>

struct ZDRAnimationManager;
struct ZDRConstraintManager;
struct ZDREnginePipeline;
struct ZDRFXDeformerManager;
struct ZDRModelValueStorage;
struct ZDRNode;

extern HBClass kZDRSceneContextClass;

// A world: a tree of nodes and the services that animate and draw it. Its lock is the lock of
// everything in it and is enough to read and change it; ZDRTransactionLock is for frames.
struct ZDRScene : ZDREntity {
    static constexpr HBClass& kClass = kZDRSceneContextClass;

    ZDRSceneMutex mutex;

    HBRef<ZDRNode> rootNode;
    HBRef<ZDRAnimationManager> animationManager;
    HBRef<ZDRConstraintManager> constraintManager;
    HBRef<ZDRModelValueStorage> modelValueStorage;
    HBRef<ZDRFXDeformerManager> deformerManager; // made on the first request
    HBRef<HBMutableSet> filteredNodes;           // null when no node has image filters
    HBRef<ZDREnginePipeline> enginePipeline;
    HBRef<ZDREffectSlot> background; // made on request
    // What several scenes show is animated by one of them. These animate something for this one.
    std::vector<uint64_t> animatingSceneIDs;
    int32_t frameDepth = 0; // frames that are drawing it, with the lock: its values are to stay

    double startTime = 0; // seconds
    double endTime = 0;
    double frameRate = 60;
    double playbackSpeed = 1;
    ZDRVector3 upAxis{0, 1, 0};
    float unit = 0; // 0: not known
};

uint32_t ZDRSceneGetTypeID();
HBRef<ZDRScene> ZDRSceneCreate();
void ZDRSceneWillDie(ZDRScene* scene); // called before its public scene goes; does nothing

// Entities name their scene by its ID. An ID is given out once in the life of the process. Null
// once the scene is being destroyed, except on the thread that does it, which still finds it while
// its nodes leave.
HBRef<ZDRScene> ZDRSceneGetSceneWithSceneID(uint64_t sceneID);

// Recursive. Code that can use a scope locks with ZDREntityLockScene.
void ZDRSceneLock(ZDRScene* scene);
bool ZDRSceneTryLock(ZDRScene* scene); // false when another thread has it
void ZDRSceneUnlock(ZDRScene* scene);

ZDRNode* ZDRSceneGetRootNode(const ZDRScene* scene);
void ZDRSceneSetRootNode(ZDRScene* scene, ZDRNode* node);

double ZDRSceneGetStartTime(const ZDRScene* scene);
void ZDRSceneSetStartTime(ZDRScene* scene, double seconds);
double ZDRSceneGetEndTime(const ZDRScene* scene);
void ZDRSceneSetEndTime(ZDRScene* scene, double seconds);
double ZDRSceneGetDuration(const ZDRScene* scene);
double ZDRSceneGetFrameRate(const ZDRScene* scene);
void ZDRSceneSetFrameRate(ZDRScene* scene, double framesPerSecond);
double ZDRSceneGetPlaybackSpeed(const ZDRScene* scene);
void ZDRSceneSetPlaybackSpeed(ZDRScene* scene, double speed);
float ZDRSceneGetUnit(const ZDRScene* scene);
void ZDRSceneSetUnit(ZDRScene* scene, float unit);
void ZDRSceneGetUpAxis(const ZDRScene* scene, ZDRVector3* axis);
void ZDRSceneSetUpAxis(ZDRScene* scene, const ZDRVector3& axis);

HBObject* ZDRSceneGetAttribute(const ZDRScene* scene, const HBString* key);
void ZDRSceneSetAttribute(ZDRScene* scene, HBString* key, HBObject* value);
bool ZDRSceneHasAttribute(const ZDRScene* scene, const HBString* key);
ZDREffectSlot* ZDRSceneGetBackgroundMap(ZDRScene* scene, bool create);

ZDRAnimationManager* ZDRSceneGetAnimationManager(const ZDRScene* scene);
void ZDRSceneSetAnimationManager(ZDRScene* scene, ZDRAnimationManager* manager);
ZDRConstraintManager* ZDRSceneGetControllerManager(const ZDRScene* scene);
ZDRModelValueStorage* ZDRSceneGetModelValueStorage(const ZDRScene* scene);
ZDRFXDeformerManager* ZDRSceneGetFXDeformerManager(ZDRScene* scene); // made when missing
void ZDRSceneSetFXDeformerManager(ZDRScene* scene, ZDRFXDeformerManager* manager);
ZDREnginePipeline* ZDRSceneGetEnginePipeline(const ZDRScene* scene);
HBSet* ZDRSceneGetRegisteredNodeFilters(const ZDRScene* scene); // null when no node has filters

// What the engine hears of a change. Events of one object are merged until the next frame.
enum ZDRPipelineEvent : int32_t {
    kZDRPipelineEventNodeShown = 0,
    kZDRPipelineEventAttachment = 2, // the key says which
    kZDRPipelineEventLight = 3,
    kZDRPipelineEventLightColor = 4, // from or to black
    kZDRPipelineEventLightAttached = 5,
    kZDRPipelineEventShading = 6,
    kZDRPipelineEventOpacity = 7,
    kZDRPipelineEventRenderingPriority = 8,
};
// Other scenes that show the object hear of it, too. Does nothing for a null scene.
void ZDRScenePostPipelineEvent(
    ZDRScene* scene, ZDRPipelineEvent event, HBObject* object, HBString* key = nullptr);

// Nodes tell their scene what they carry, and that they leave rendering.
void ZDRSceneRegisterNodeConstrains(ZDRScene* scene, ZDRNode* node);
void ZDRSceneRemoveNodeConstraints(ZDRScene* scene, ZDRNode* node);
// Shows the node at a place in the world, from which it goes to its own within the transaction that
// is being applied.
void ZDRSceneShowNodeComingFrom(ZDRScene* scene, ZDRNode* node, const ZDRMatrix4x4& place);
void ZDRSceneRegisterNodeFilters(ZDRScene* scene, ZDRNode* node);
void ZDRSceneNodeWillBeRemoved(ZDRScene* scene, ZDRNode* node);
