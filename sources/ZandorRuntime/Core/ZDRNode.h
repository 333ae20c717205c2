#pragma once

#include "Host/Base/HBFunctionRef.h"
#include "ZandorRuntime/Core/ZDREntity.h"
#include "ZandorRuntime/Core/ZDRTransforms.h"
#include "ZandorRuntime/Foundation/ZDRMemory.h"
#include "ZandorRuntime/Math/ZDRAABB.h"

struct HBCallable;
struct ZDRAnimatableParamController;
struct ZDRCamera;
struct ZDRGeometry;
struct ZDRLight;
struct ZDRMesh;
struct ZDRMorpher;
struct ZDRNodeLODTable;
struct ZDRProjectionInfos;
struct ZDRRendererDelegate;
struct ZDRSkinner;

extern HBClass kZDRNodeContextClass;
extern HBPool kZDRNodePool;

// A dirty bit says that the cached value must be computed before use. The descendants of a node
// with a dirty world matrix or opacity are dirty, too, and the ancestors of a clean one are clean.
enum ZDRNodeFlag : uint32_t {
    kZDRNodeAlwaysRendered = 0x1, // the answer, unless the next bit is set
    kZDRNodeAlwaysRenderedDirty = 0x2,
    kZDRNodeSubtreeBoxDirty = 0x4,
    kZDRNodeHasFixedBox = 0x8,
    kZDRNodeLocalBoxDirty = 0x10, // what the node itself draws
    kZDRNodeWorldMatrixDirty = 0x20,
    kZDRNodeWorldOpacityDirty = 0x40,
    kZDRNodeIsJoint = 0x80,
    kZDRNodeHasLight = 0x100,
    kZDRNodeHasCamera = 0x200,
    kZDRNodeHasMorpher = 0x400,
    kZDRNodeHasSkinner = 0x800,
    kZDRNodeHasLightmapInfo = 0x1000,
    kZDRNodeHasFloor = 0x2000, // the geometry is a floor
    kZDRNodeHasRendererDelegate = 0x4000,
    kZDRNodeHasFilters = 0x8000,
    kZDRNodeHasLevelsOfDetail = 0x10000,
    kZDRNodeHasConstraints = 0x20000,
    kZDRNodeIsGizmo = 0x40000,          // left out of archives
    kZDRNodeWasSeen = 0x80000,          // its world matrix has been asked for since it appeared
    kZDRNodeMayHoldSkinners = 0x100000, // it or a node below it has or had one
};

// An element of the scene graph: a place in the space of its parent, and what is drawn, lit or seen
// there. Getters of world values and boxes fill caches, so reading needs the scene lock, too.
// Opacity and the hidden byte are animated by address.
struct ZDRNode : ZDREntity {
    static constexpr HBClass& kClass = kZDRNodeContextClass;
    static constexpr HBPool& kPool = kZDRNodePool;

    // What walks over the tree read: one cache line.
    alignas(64) ZDRNode* parent = nullptr; // not retained
    HBRef<ZDRNode> firstChild;
    HBRef<ZDRNode> nextSibling;
    HBRef<ZDRTransforms> transforms;
    HBRef<ZDRGeometry> geometry;
    uint64_t rendererElementSpan = 0; // owned by the renderer element store; 0: none
    uint32_t flags = kZDRNodeAlwaysRenderedDirty | kZDRNodeSubtreeBoxDirty | kZDRNodeLocalBoxDirty
        | kZDRNodeWorldMatrixDirty | kZDRNodeWorldOpacityDirty;
    float opacity = 1;
    float worldOpacity = 1;
    uint8_t hidden = 0;

    // Computed before anybody reads them. As members of unions they are left as the memory is, and
    // making a node does not touch it.
    union {
        ZDRMatrix4x4 worldMatrix;
    };
    union {
        ZDRAABB box; // of the node and its descendants, or of a leaf, in its own space
    };
    std::unique_ptr<ZDRNodeLODTable, ZDRFreed> levelOfDetailTable; // null without levels
    ZDRNode* previousSibling = nullptr; // not retained; that of the first child is the last one

protected:
    ZDRNode();
    ~ZDRNode();
};
static_assert(sizeof(ZDRNode) == 320);

uint32_t ZDRNodeGetTypeID();
HBRef<ZDRNode> ZDRNodeCreate();
// Shares the geometry and everything that is attached, and stands where the application has put the
// original, wherever an animation shows that one. With `recursive`, the children are copied.
HBRef<ZDRNode> ZDRNodeCreateCopy(ZDRNode* node, bool recursive);
void ZDRNodeCopyNode(ZDRNode* source, ZDRNode* destination);

HBString* ZDRNodeGetName(const ZDRNode* node);
void ZDRNodeSetName(ZDRNode* node, HBString* name);
HBString* ZDRNodeGetID(const ZDRNode* node);
void ZDRNodeSetID(ZDRNode* node, HBString* identifier);

// The tree. A child leaves the parent that it had and joins the new one's scene. One that is above
// its new parent is refused.

ZDRNode* ZDRNodeGetParent(const ZDRNode* node);
bool ZDRNodeHasChildren(const ZDRNode* node);
uint32_t ZDRNodeGetChildNodesCount(const ZDRNode* node);
ZDRNode* ZDRNodeGetChildNodeAtIndex(const ZDRNode* node, uint32_t index);      // null past the end
int32_t ZDRNodeGetIndexOfChildNode(const ZDRNode* node, const ZDRNode* child); // -1 when it is none
bool ZDRNodeHasChildNode(const ZDRNode* node, const ZDRNode* other); // or any descendant, or itself
int32_t ZDRNodeGetDepth(const ZDRNode* node);                        // 1 for a root

// A child that moves within its parent is not counted in the index.
void ZDRNodeAddChildNode(ZDRNode* parent, ZDRNode* child);
void ZDRNodeInsertChildNodeAtIndex(ZDRNode* parent, ZDRNode* child, uint32_t index);
void ZDRNodeInsertChildNodeAfterChild(ZDRNode* parent, ZDRNode* child, ZDRNode* previous);
void ZDRNodeRemoveFromParentNode(ZDRNode* node);

// Places.

ZDRTransforms* ZDRNodeGetTransform(const ZDRNode* node); // never null
void ZDRNodeSetTransform(ZDRNode* node, ZDRTransforms* transforms);
const ZDRMatrix4x4& ZDRNodeGetWorldMatrix(ZDRNode* node); // valid until the tree changes
void ZDRNodeComputeWorldMatrix(ZDRNode* node, ZDRMatrix4x4* matrix);
void ZDRNodeGetWorldPosition(ZDRNode* node, ZDRVector3* position);

// Visibility.

bool ZDRNodeIsHidden(const ZDRNode* node);
void ZDRNodeSetHidden(ZDRNode* node, bool hidden);
bool ZDRNodeIsHiddenOrIsHiddenByAncestor(const ZDRNode* node);
bool ZDRNodeIsHiddenOrTransparent(const ZDRNode* node);
float ZDRNodeGetAlpha(const ZDRNode* node);
void ZDRNodeSetAlpha(ZDRNode* node, float opacity);
float ZDRNodeGetWorldAlpha(ZDRNode* node); // times the opacities of all ancestors
int64_t ZDRNodeGetRenderingPriority(const ZDRNode* node);
void ZDRNodeSetRenderingPriority(ZDRNode* node, int64_t priority);
bool ZDRNodeIsAlwaysRendered(ZDRNode* node); // never culled, because its box says too little

// What is attached. Null removes it.

ZDRGeometry* ZDRNodeGetGeometry(const ZDRNode* node);
void ZDRNodeSetGeometry(ZDRNode* node, ZDRGeometry* geometry);
ZDRGeometry* ZDRNodeGetFloor(const ZDRNode* node); // the geometry if it is a floor
ZDRLight* ZDRNodeGetLight(const ZDRNode* node);
void ZDRNodeSetLight(ZDRNode* node, ZDRLight* light);
ZDRCamera* ZDRNodeGetCamera(const ZDRNode* node);
void ZDRNodeSetCamera(ZDRNode* node, ZDRCamera* camera);
bool ZDRNodeHasCamera(const ZDRNode* node);
ZDRMorpher* ZDRNodeGetMorpher(const ZDRNode* node);
void ZDRNodeSetMorpher(ZDRNode* node, ZDRMorpher* morpher);
ZDRSkinner* ZDRNodeGetSkinner(const ZDRNode* node);
void ZDRNodeSetSkinner(ZDRNode* node, ZDRSkinner* skinner);
HBDictionary* ZDRNodeGetLightmapInfo(const ZDRNode* node);
void ZDRNodeSetLightmapInfo(ZDRNode* node, HBDictionary* info);
ZDRRendererDelegate* ZDRNodeGetRendererDelegate(const ZDRNode* node);
void ZDRNodeSetRendererDelegate(ZDRNode* node, ZDRRendererDelegate* delegate);
HBArray* ZDRNodeGetConstraints(const ZDRNode* node);
void ZDRNodeSetConstraints(ZDRNode* node, HBArray* constraints);
HBArray* ZDRNodeGetFilters(const ZDRNode* node);
void ZDRNodeSetFilters(ZDRNode* node, HBArray* filters);
ZDRAnimatableParamController* ZDRNodeGetFiltersParamController(const ZDRNode* node);
HBCallable* ZDRNodeGetPushBlock(const ZDRNode* node); // for the public layer
void ZDRNodeSetPushBlock(ZDRNode* node, HBCallable* block);
bool ZDRNodeIsJoint(const ZDRNode* node);
void ZDRNodeSetIsJoint(ZDRNode* node, bool flag);
bool ZDRNodeIsGizmo(const ZDRNode* node);
void ZDRNodeSetIsGizmo(ZDRNode* node, bool flag);

enum ZDRNodeRenderable : int32_t {
    kZDRNodeRenderableNone = 0,
    kZDRNodeRenderableGeometry = 1,
    kZDRNodeRenderableDelegate = 2,
    kZDRNodeRenderableFilters = 3,
};
ZDRNodeRenderable ZDRNodeGetRenderableAttributeKey(const ZDRNode* node);
ZDRMesh* ZDRNodeGetPresentationMesh(const ZDRNode* node); // morphed or skinned where that is needed
bool ZDRNodeHasGeometryLOD(const ZDRNode* node);

// What is drawn has changed, or only the list of its levels of detail.
void ZDRNodeGeometryDidUpdate(ZDRNode* node);
void ZDRNodeGeometryLODDidUpdate(ZDRNode* node);

// Bounding volumes, in the node's own space. False, with an empty box, when there is none.

bool ZDRNodeGetLocalBoundingBox(ZDRNode* node, ZDRAABB* box);
bool ZDRNodeGetBoundingBox(ZDRNode* node, bool recursive, ZDRAABB* box);
bool ZDRNodeGetBoundingBoxOmittingFloor(ZDRNode* node, ZDRAABB* box);
// A fixed box is the answer whatever the node and its descendants do. Null releases it.
void ZDRNodeSetBoundingBox(ZDRNode* node, const ZDRAABB* box);
void ZDRNodeBoundingBoxDidUpdate(ZDRNode* node);

// Searches in the node and its descendants, parents first.

ZDRNode* ZDRNodeGetNodeWithID(ZDRNode* node, const HBObject* identifier);
ZDRNode* ZDRNodeGetNodeWithName(ZDRNode* node, const HBString* name);
HBRef<HBMutableArray> ZDRNodeCopyNodesWithAttribute(ZDRNode* node, HBString* key, bool firstOnly);
// `goOn` set to false leaves out the node's descendants and later siblings.
HBRef<HBMutableArray> ZDRNodeCopyChildNodesPassingTest(
    ZDRNode* node, HBFunctionRef<bool(ZDRNode* node, bool* goOn)> test, bool recursive);

// The projection of a node with a camera, or of the shadows of one with a light. False, with
// nothing written, for others. The viewport is (x, y, width, height). With a mirror node, what lies
// behind the mirror is clipped.
bool ZDRNodeGetProjectionInfos(ZDRNode* node, ZDRProjectionInfos* infos);
bool ZDRNodeGetProjectionMatrix(ZDRNode* node, const ZDRVector4* viewport, bool fitZRange,
    ZDRScene* scene, ZDRNode* mirror, ZDRMatrix4x4* matrix, double* zNear = nullptr,
    double* zFar = nullptr);

// Walks. Parents come before their children, and the starting node first. The tree must not change
// meanwhile.

enum ZDRNodeWalk : int32_t {
    kZDRNodeWalkOn = 0,
    kZDRNodeWalkSkipChildren = 1,
    kZDRNodeWalkStop = 2,
};

// Fetches the cache line that a walk reads of a node that it will visit next, or nothing for null,
// and that of the node 12 places further in memory: siblings mostly lie side by side.
inline void ZDRNodeWillVisit(const ZDRNode* node)
{
    auto line = reinterpret_cast<uintptr_t>(node) + 64; // where `parent` lies
    __builtin_prefetch(reinterpret_cast<const void*>(line));
    __builtin_prefetch(reinterpret_cast<const void*>(line + 12 * sizeof(ZDRNode)));
}

template <class Block> void ZDRNodeApplyChildren(ZDRNode* node, Block&& block)
{
    for (ZDRNode* child = node->firstChild; child;) {
        ZDRNode* next = child->nextSibling;
        block(child);
        child = next;
    }
}

// block(child, &stop). True when it was stopped.
template <class Block> bool ZDRNodeApplyChildrenInterruptible(ZDRNode* node, Block&& block)
{
    bool stop = false;
    for (ZDRNode* child = node->firstChild; child && !stop; child = child->nextSibling)
        block(child, &stop);
    return stop;
}

// The block answers one of ZDRNodeWalk. True when it was stopped.
template <class Block> bool ZDRNodeApplyHierarchy(ZDRNode* start, Block&& block)
{
    for (ZDRNode* node = start; node;) {
        ZDRNodeWillVisit(node->nextSibling);
        int32_t answer = block(node);
        if (answer == kZDRNodeWalkStop)
            return true;
        if (node->firstChild && answer != kZDRNodeWalkSkipChildren) {
            node = node->firstChild;
            continue;
        }
        while (node != start && !node->nextSibling)
            node = node->parent;
        node = node == start ? nullptr : node->nextSibling.get();
    }
    return false;
}

template <class Block> bool ZDRNodeApplyHierarchySkippingHiddenNodes(ZDRNode* start, Block&& block)
{
    return ZDRNodeApplyHierarchy(start, [&](ZDRNode* node) -> int32_t {
        return node->hidden ? kZDRNodeWalkSkipChildren : block(node);
    });
}

// Callbacks around and at each node; each may be null. Their answers:
enum ZDRNodeIteration : int64_t {
    kZDRNodeIterationContinue = 0,
    kZDRNodeIterationSkipNode = 1, // from willIterateSubtree: leave out `process` only
    kZDRNodeIterationSkipChildren = 2,
    // Parents first: ends the whole walk. Children first: leaves out the later siblings.
    kZDRNodeIterationStop = 3,
};

struct ZDRNodeIterateCallbacks {
    int64_t (*willIterateSubtree)(ZDRNode* node, void* userInfo);
    int64_t (*process)(ZDRNode* node, void* userInfo);
    // Called for every node that was entered, also after a stop.
    void (*didIterateSubtree)(ZDRNode* node, void* userInfo);
};

void ZDRNodeIterateTree(
    ZDRNode* node, const ZDRNodeIterateCallbacks& callbacks, bool postOrder, void* userInfo);
