#pragma once

#include "Host/Base/HBArray.h"
#include "Host/Base/HBTable.h"
#include "ZandorRuntime/Engine/QuentaEngine/ZDRRendererElementProgramHashCode.h"
#include "ZandorRuntime/Engine/ZDRRendererElementStore.h"
#include "ZandorRuntime/Math/ZDRPlane.h"

struct ZDRDebugInfos;
struct ZDREngineContext;
struct ZDREngineNotificationQueue;
struct ZDRFXRenderPass;

extern HBClass kZDREnginePipelineContextClass;

// The sets of nodes that the engine looks at in each frame.
enum ZDREngineNodeSet : int32_t {
    kZDREngineNodesWithGeometry, // stays empty: renderer elements tell more
    kZDREngineNodesWithCamera,
    kZDREngineNodesWithLight,
    kZDREngineNodesWithSkinner,
    kZDREngineNodesWithMorpher,
    kZDREngineNodesWithRendererDelegate,
    kZDREngineNodeSetCount,
};

inline constexpr uint32_t kZDRMaximumRenderingDepth = 16;

// The engine's view of one scene, for all renderers that show it: which nodes draw, light and look,
// and the renderer elements of all that is visible. The scene's lock guards it.
struct ZDREnginePipeline : HBObject {
    static constexpr HBClass& kClass = kZDREnginePipelineContextClass;

    using NodeSet = HBTable<ZDRNode*>; // not retained: nodes leave when they leave the scene

    uint64_t sceneID = 0;
    HBRef<ZDREngineNotificationQueue> notificationQueue;
    HBRef<ZDRRendererElementStore> elementStore;
    NodeSet nodeSets[kZDREngineNodeSetCount];

    // What is drawn with a material. The rest tells, once it has changed, whether a further change
    // needs other programs: the codes of the material alone, without and with a light, and the
    // places of its pictures, of which geometries make something of their own.
    struct MaterialUse {
        ZDRRendererElement* firstElement = nullptr;
        HBRef<ZDRRendererElementProgramHashCode> hashCodes[2];
        uint64_t placesOfPictures = 0;
    };
    HBTable<const ZDRMaterial*, MaterialUse> materials; // not retained; elements keep them

    // Trees are drawn inside of others, for pictures that materials show and by delegates.
    struct Level {
        HBRef<ZDRRendererElementState> elementState;
        std::vector<ZDRRendererElementReference> visibleElements; // with room for all there are
        uint32_t visibleCount = 0;                                // of the last tree
    };
    Level levels[kZDRMaximumRenderingDepth];
    uint32_t depth = 0; // 0 at rest

    // The scene's own lights that are not black, in the order of the tree.
    HBRef<HBArray> lights = HBArrayCreate();
    std::atomic<bool> lightsAreDirty = true;
    bool hasLights = false;              // also black ones
    bool hasDirectLights = false;        // that are not ambient
    std::vector<uint8_t> lightHashCodes; // what the programs of elements depend on

    // So that each renderer finds out for itself. They only rise.
    uint64_t lightsChangeCount = 0;
    uint64_t programLightsChangeCount = 0; // only when other programs are needed
    uint64_t cameraChangeCount = 0;
};

// A tree to draw. The callbacks of elements get it, too.
struct ZDREngineSubTree {
    ZDREnginePipeline* pipeline;
    ZDREngineContext* engineContext;
    ZDRFXRenderPass* pass;
    ZDRNode* pointOfView = nullptr;
    ZDRNode* mirrorNode = nullptr;
    bool showsBoundingBoxes = false;
    bool showsBoundingSpheres = false;
    bool showsAxes = false;
    bool ignoresInfiniteFloors = false;
};

// What culling reads, and the elements that it finds.
struct ZDREngineCulling {
    const ZDRRendererElementStore* store = nullptr;
    ZDRPlane frustumPlanes[6];
    ZDRMatrix4x4 viewProjection;
    ZDRMatrix4x4 inverseView;
    ZDRPlane pointOfViewPlane; // the normal points where it looks
    double viewportWidth = 0, viewportHeight = 0;
    ZDRNode* root = nullptr;
    ZDRNode* mirrorNode = nullptr; // a floor that is left out
    bool leavesOutFloors = false;
    bool overridesMaterials = false; // then nodes with image filters are drawn plain
    ZDRRendererElementReference* elements = nullptr; // room for all of the store
    uint32_t elementCount = 0;
};

uint32_t ZDREnginePipelineGetTypeID();
HBRef<ZDREnginePipeline> ZDREnginePipelineCreate();
void ZDREnginePipelineStartObserving(ZDREnginePipeline* pipeline);
void ZDREnginePipelineStopObserving(ZDREnginePipeline* pipeline);
void ZDREnginePipelineReset(ZDREnginePipeline* pipeline);
ZDREngineNotificationQueue* ZDREnginePipelineGetNotificationQueue(
    const ZDREnginePipeline* pipeline);
ZDRRendererElementStore* ZDREnginePipelineGetRendererElementStore(
    const ZDREnginePipeline* pipeline);

// Sets of nodes, by the key of the attribute, which is compared by address. For another key the
// first answers kZDREngineNodeSetCount and the second null.
int32_t ZDREngineNodeSetForKey(const HBString* key);
ZDREnginePipeline::NodeSet* ZDREnginePipelineGetNodesForKey(
    ZDREnginePipeline* pipeline, const HBString* key);
int64_t ZDREnginePipelineGetValuesCountForKey(ZDREnginePipeline* pipeline, const HBString* key);
void ZDREnginePipelineRemoveNodesForKey(ZDREnginePipeline* pipeline, const HBString* key);
bool ZDREnginePipelineAddNodeForKeyIfAbsent(
    ZDREnginePipeline* pipeline, ZDRNode* node, const HBString* key);
bool ZDREnginePipelineRemoveNodeForKey(
    ZDREnginePipeline* pipeline, ZDRNode* node, const HBString* key);
void ZDREnginePipelineRemoveNodeForAllKeys(ZDREnginePipeline* pipeline, ZDRNode* node);

// Takes over what has changed since the last frame. Does nothing while a tree is drawn.
void ZDREnginePipelineApplyNotificationQueue(ZDREnginePipeline* pipeline);
void ZDREnginePipelineAddNodeToRendering(ZDREnginePipeline* pipeline, ZDRNode* node);
void ZDREnginePipelineUpdateNode(ZDREnginePipeline* pipeline, ZDRNode* node);
void ZDREnginePipelineRemoveNodeFromRendering(ZDREnginePipeline* pipeline, ZDRNode* node);
void ZDREnginePipelineSyncNodeAttribute(
    ZDREnginePipeline* pipeline, ZDRNode* node, const HBString* key);
void ZDREnginePipelineUpdateNodeRendererElements(
    ZDREnginePipeline* pipeline, ZDRNode* node, uint32_t syncFlags);

// Those of the scene, and the renderer's default light where the scene has none of its own.
HBArray* ZDREnginePipelineGetActiveLights(ZDREnginePipeline* pipeline, ZDREngineContext* context);
void ZDREnginePipelineInvalidateActiveLights(ZDREnginePipeline* pipeline);

// Culls, sorts and draws.
void ZDREnginePipelineRenderSubTree(const ZDREngineSubTree& tree, ZDRNode* root);
void ZDREnginePipelineCull(ZDREngineCulling& culling);
