#pragma once

#include "Host/Base/HBTable.h"
#include "ZandorRuntime/Controllers/ZDRMeshBending.h"
#include "ZandorRuntime/Controllers/ZDRMeshParts.h"
#include "ZandorRuntime/Core/ZDREntity.h"
#include "ZandorRuntime/Math/ZDRAABB.h"
#include "ZandorRuntime/Math/ZDRMatrix4x4.h"

struct ZDRDebugInfos;
struct ZDRGeometry;
struct ZDRMesh;
struct ZDRMeshElement;
struct ZDRNode;
struct ZDRSkin;

extern HBClass kZDRSkinnerContextClass;

// Bends a node's geometry with the joints of a skeleton: on the GPU, or on the CPU where that can't
// be, and always when the node blends shapes as well. The node keeps its geometry; it shows another
// mesh.
struct ZDRSkinner : ZDREntity {
    static constexpr HBClass& kClass = kZDRSkinnerContextClass;

    HBRef<ZDRSkin> skin;
    HBWeak<ZDRNode> skeleton; // the root of the joints
    // The highest nodes above the joints, without those that are above the skinner's own node, too:
    // they and the skinner would keep each other. They are looked for again when one of them has
    // another parent, or when the skinner's node has moved.
    struct KeptNode {
        HBRef<ZDRNode> node;
        const ZDRNode* parent;
    };
    std::vector<KeptNode> keptNodes;
    bool keptNodesAreOld = true;

    // Of ZDRNode, in the skin's order. Joints above the skinner's own node keep it and are not kept
    // by it: empty nodes with their names have their places.
    HBRef<HBArray> joints;
    struct JointAbove {
        int64_t index;
        HBWeak<ZDRNode> joint;
    };
    std::vector<JointAbove> jointsAbove;

    bool forcesSoftwareRendering = false;
    bool isMorphed = false;     // the node has a morpher
    bool hasOwnProgram = false; // one of its materials has a program of the application

    // From the vertices to the joints at rest, which only a change of the skin changes, and to the
    // node's space, as they were last. Without a pose there are none of these.
    std::vector<ZDRMatrix4x4> bindMatrices;
    uint32_t bindChangeCount = 0;
    std::vector<ZDRJointMatrix> jointMatrices;
    uint32_t poseCount = 0;              // goes up when a joint has moved
    std::vector<ZDRJointMatrix> palette; // of the element that was asked for last

    HBRef<ZDRMesh> shownMesh; // null: the node's own, at rest
    HBRef<ZDRMesh> bentMesh;  // by the CPU
    ZDRMeshParts bentFrom;
    uint32_t bentPose = 0, bentBlend = 0; // pose, and what the morpher counted, when it was bent
    ZDRMeshBending bending;

    // What each joint moves, and within what the weights of a vertex add up to.
    std::vector<ZDRAABB> jointBoxes;
    float smallestSum = 1, largestSum = 1;
    uint32_t boxesChangeCount = 0; // of the skin
    ZDRMeshState boxesFrom;
    ZDRAABB box;           // of all of them, as it was last
    bool boxIsOld = false; // the node was asked while the joints' places couldn't be had
};

uint32_t ZDRSkinnerGetTypeID();
HBRef<ZDRSkinner> ZDRSkinnerCreate();
HBRef<ZDRSkinner> ZDRSkinnerCreateWith(ZDRSkin* skin);
HBRef<ZDRSkinner> ZDRSkinnerCreateCopy(ZDRSkinner* skinner); // shares skin and joints

ZDRSkin* ZDRSkinnerGetSkin(const ZDRSkinner* skinner);
void ZDRSkinnerSetSkin(ZDRSkinner* skinner, ZDRSkin* skin);
HBRef<ZDRNode> ZDRSkinnerGetSkeleton(const ZDRSkinner* skinner);
void ZDRSkinnerSetSkeleton(ZDRSkinner* skinner, ZDRNode* skeleton);
HBRef<HBArray> ZDRSkinnerGetJoints(const ZDRSkinner* skinner);
void ZDRSkinnerSetJoints(ZDRSkinner* skinner, HBArray* joints);

// Move the joints to another skeleton: one built in the same way, or one whose nodes have the same
// names. False, after a log line and with nothing changed, when it isn't.
bool ZDRSkinnerTransposeSkeleton(ZDRSkinner* skinner, ZDRNode* skeleton);
bool ZDRSkinnerTransposeSkeletonUsingNodeNames(ZDRSkinner* skinner, ZDRNode* skeleton);
// To a copied one, where it is known which node is the clone of which.
using ZDRNodeClones = HBTable<HBObject*, ZDRNode*>;
bool ZDRSkinnerTransposeSkeleton(
    ZDRSkinner* skinner, ZDRNode* skeleton, const ZDRNodeClones& clones);

void ZDRSkinnerInputGeometryDidChange(ZDRSkinner* skinner, ZDRGeometry* geometry);
// The node has left its place in a tree, or has got one. What places the joints stays as long as
// the skinner, also when the rest of the character goes before the next frame.
void ZDRSkinnerNodeDidMove(ZDRSkinner* skinner, ZDRNode* node);
bool ZDRSkinnerForcesSoftwareRendering(const ZDRSkinner* skinner);
void ZDRSkinnerSetForcesSoftwareRendering(ZDRSkinner* skinner, bool flag);
bool ZDRSkinnerUsesSoftwareRendering(const ZDRSkinner* skinner);

// In each frame. False when there is nothing to bend, or too few joints.
bool ZDRSkinnerUpdateCurrentMesh(ZDRSkinner* skinner, ZDRNode* node);
void ZDRSkinnerMakeCurrentMesh(ZDRSkinner* skinner, ZDRNode* node); // before the first frame
ZDRMesh* ZDRSkinnerGetShownMesh(const ZDRSkinner* skinner);         // null: the node's own
// As it is seen, bent by the CPU, for who has to know each vertex. Changes nothing that is shown.
ZDRMesh* ZDRSkinnerGetSkinnedMesh(ZDRSkinner* skinner, ZDRNode* node);

// The rows of the joints' matrices that bend this element on the GPU: three for each joint, of four
// floats each. Valid until the next call.
const float* ZDRSkinnerGetJointMatricesForElement(
    ZDRSkinner* skinner, ZDRMeshElement* element, int64_t* rowCount);
// Whether this mesh is bent, and into a mirror image, as seen in the node's space.
bool ZDRSkinnerMirrorsMesh(const ZDRSkinner* skinner, const ZDRMesh* mesh);
// Around the joints, in the node's space. Not valid when the skinner can't bend the node.
void ZDRSkinnerGetBoundingBox(ZDRSkinner* skinner, ZDRNode* node, ZDRAABB* box);
// What each joint moves, in its own space. Not valid for those that move nothing.
std::span<const ZDRAABB> ZDRSkinnerGetJointBoxes(ZDRSkinner* skinner);
// The same as red lines over the picture.
void ZDRSkinnerDrawDebug(ZDRSkinner* skinner, ZDRDebugInfos* debugInfos, ZDRNode* node);
