/*
 * Bends a mesh to the pose of its joints. An update turns the joints' world matrices into one
 * matrix for each joint, in the space of the node. It then shows either the skin's prepared mesh,
 * which the GPU bends with those matrices, or a working copy bent on the CPU. Change counters tell
 * when bind matrices, bent mesh and joint boxes are out of date. Joints above the node are held
 * apart from the rest, and joints in another scene are read under that scene's lock. Archives
 * refer to the skin and the nodes by library ID.
 */
#include "ZandorRuntime/Controllers/ZDRSkinner.h"

#include "Host/Base/HBNumber.h"
#include "ZandorRuntime/Controllers/ZDRMorpher.h"
#include "ZandorRuntime/Controllers/ZDRSkin.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRMeshNormals.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRSceneInternal.h"
#include "ZandorRuntime/Core/ZDRVertexReader.h"
#include "ZandorRuntime/Foundation/ZDRArchiveLibrary.h"
#include "ZandorRuntime/Foundation/ZDRError.h"
#include "ZandorRuntime/Foundation/ZDRInstanceVariableList.h"

#include <algorithm>
#include <cfloat>
#include <unordered_set>
#include <utility>

// Skin, skeleton and joints

ZDRSkin* ZDRSkinnerGetSkin(const ZDRSkinner* skinner)
{
    return skinner->skin;
}

// Keeps skinnerCount in step with the skinners that hold the skin;
// ZDRSkinnerInputGeometryDidChange relies on it to know whether it may change the skin in place.
// Null takes the skin away.
void ZDRSkinnerSetSkin(ZDRSkinner* skinner, ZDRSkin* skin)
{
    if (skinner->skin == skin)
        return;
    // Holds the old skin until it has left the scenes below, even if this skinner was the last to
    // keep it.
    HBRef<ZDRSkin> old = std::exchange(skinner->skin, skin);
    if (old)
        old->skinnerCount--;
    if (skin)
        skin->skinnerCount++;
    ZDRSetIsInScenesOf(skinner, old, false);
    ZDRSetIsInScenesOf(skinner, skin, true);
    // A skin counts its changes from 1, so 0 makes both the bind matrices and the joint boxes be
    // computed anew.
    skinner->boxesChangeCount = skinner->bindChangeCount = 0;
}

HBRef<ZDRNode> ZDRSkinnerGetSkeleton(const ZDRSkinner* skinner)
{
    return skinner->skeleton.get();
}

void ZDRSkinnerSetSkeleton(ZDRSkinner* skinner, ZDRNode* skeleton)
{
    skinner->skeleton = skeleton;
    skinner->keptNodes.clear();
    skinner->keptNodesAreOld = true;
}

HBRef<HBArray> ZDRSkinnerGetJoints(const ZDRSkinner* skinner)
{
    if (skinner->jointsAbove.empty())
        return skinner->joints;
    auto joints = HBArrayCreateMutableCopy(skinner->joints);
    for (const auto& [index, above] : skinner->jointsAbove) {
        if (auto joint = above.get())
            joints->replace(index, joint);
    }
    return joints;
}

// Joint i goes with inverse bind matrix i of the skin, so the order matters. The same array set
// again is ignored, even if its contents have changed.
void ZDRSkinnerSetJoints(ZDRSkinner* skinner, HBArray* joints)
{
    if (skinner->joints == joints)
        return;
    skinner->joints = joints;
    // These entries are indices into the old array, and the matrices are the pose of the old
    // joints. With no matrices, updatePose knows that there is no pose to fall back on.
    skinner->jointsAbove.clear();
    skinner->jointMatrices.clear();
    skinner->keptNodesAreOld = true;
    if (joints) {
        for (ZDRNode* joint : HBEach<ZDRNode>(joints))
            ZDRNodeSetIsJoint(joint, true);
    }
}

static bool hasLostJoints(const ZDRSkinner* skinner)
{
    return std::ranges::any_of(
        skinner->jointsAbove, [](const auto& above) { return !above.joint.get(); });
}

static void keepAllJoints(ZDRSkinner* skinner)
{
    auto joints = ZDRSkinnerGetJoints(skinner); // from here on none can go
    if (hasLostJoints(skinner))
        return;
    skinner->joints = joints;
    skinner->jointsAbove.clear();
}

// A joint and a skinner below it that keep each other would never go.
static void letGoOfJointsAbove(ZDRSkinner* skinner, ZDRNode* node)
{
    // When one of the joints set apart is no longer above the node, all of them are held again,
    // and the walk below sets apart those that still are above it.
    if (std::ranges::any_of(skinner->jointsAbove, [node](const auto& above) {
            auto joint = above.joint.get();
            return joint && !ZDRNodeHasChildNode(joint, node);
        }))
        keepAllJoints(skinner);
    // Once the array is replaced, it may have been the last to hold a joint that the walk still
    // has to climb from.
    HBRef<HBArray> kept = skinner->joints; // until the way up is done
    for (ZDRNode* above = node; above && skinner->joints; above = above->parent) {
        if (!ZDRNodeIsJoint(above))
            continue;
        int64_t index;
        while ((index = skinner->joints->indexOfIdentical(above)) >= 0) {
            // A new array, because ZDRSkinnerGetJoints may have handed out the present one.
            auto joints = HBArrayCreateMutableCopy(skinner->joints);
            auto standIn = ZDRNodeCreate();
            // With the name, ZDRSkinnerTransposeSkeletonUsingNodeNames can still find a match for
            // the joint after it has gone.
            ZDRNodeSetName(standIn, ZDRNodeGetName(above));
            joints->replace(index, standIn);
            skinner->joints = joints;
            skinner->jointsAbove.push_back({index, above});
        }
    }
}

// The highest node above a joint that isn't above the other node as well. Null for a joint that is.
static ZDRNode* highestNodeBeside(const ZDRNode* node, ZDRNode* joint)
{
    // Brings both to the same depth, then climbs with both until they meet. With root > node and
    // root > A > B > joint, the joint climbs alone to A, then both reach root, and the result is
    // A. In separate trees both become null together, and the result is the root of the joint's
    // tree.
    int32_t depth = ZDRNodeGetDepth(node), jointDepth = ZDRNodeGetDepth(joint);
    for (; depth > jointDepth; depth--)
        node = node->parent;
    ZDRNode* highest = nullptr;
    for (; joint != node; joint = joint->parent) {
        highest = joint;
        if (jointDepth > depth)
            jointDepth--;
        else
            node = node->parent;
    }
    return highest;
}

// Under the lock of the joints.
static void keepWhatPlaces(const HBArray* joints, ZDRSkinner* skinner, const ZDRNode* node)
{
    std::vector<ZDRSkinner::KeptNode> kept;
    // Null counts as known from the start, so a joint above the node, which has no such highest
    // node, is skipped before its parent would be read. Joints of one skeleton mostly share their
    // highest node, which is kept once.
    std::unordered_set<const ZDRNode*> known{nullptr};
    for (ZDRNode* joint : HBEach<ZDRNode>(joints)) {
        ZDRNode* highest = highestNodeBeside(node, joint);
        if (known.insert(highest).second)
            kept.push_back({highest, highest->parent});
    }
    skinner->keptNodes.swap(kept); // the old ones go last
    skinner->keptNodesAreOld = false;
}

// A kept node with another parent than the one noted means that the skeleton has been attached
// elsewhere, so the list has to be made again.
static bool keepsWhatPlacesJoints(const ZDRSkinner* skinner)
{
    return !skinner->keptNodesAreOld
        && std::ranges::all_of(
            skinner->keptNodes, [](const auto& kept) { return kept.node->parent == kept.parent; });
}

// Pairs the nodes of two trees by their position among their siblings; names aren't compared.
// Pairs found before a mismatch stay in the map, so a caller must not use it after false.
static bool findClones(ZDRNode* old, ZDRNode* clone, ZDRNodeClones* clones)
{
    clones->set(old, clone);
    ZDRNode *child = old->firstChild, *cloned = clone->firstChild;
    for (; child && cloned; child = child->nextSibling, cloned = cloned->nextSibling) {
        if (!findClones(child, cloned, clones))
            return false;
    }
    // Reported just at the level where the numbers of children differ; the levels above return
    // false without another line.
    if (child || cloned)
        ZDRLogErr("Cannot update the joints, the two skeletons are not symmetrical");
    return !child && !cloned;
}

// Pairs the present skeleton with the new one, so it fails when there is no present one. Joints
// outside the skeleton's subtree get no clone, which makes the second form fail.
bool ZDRSkinnerTransposeSkeleton(ZDRSkinner* skinner, ZDRNode* skeleton)
{
    ZDRNodeClones clones;
    auto old = ZDRSkinnerGetSkeleton(skinner);
    return old && findClones(old, skeleton, &clones)
        && ZDRSkinnerTransposeSkeleton(skinner, skeleton, clones);
}

bool ZDRSkinnerTransposeSkeleton(
    ZDRSkinner* skinner, ZDRNode* skeleton, const ZDRNodeClones& clones)
{
    auto joints = HBMutableArrayCreate();
    auto current = ZDRSkinnerGetJoints(skinner);
    for (HBObject* joint : HBEach<HBObject>(current)) {
        ZDRNode* clone = clones.get(joint);
        if (!clone) {
            ZDRLogWarn("ZDRSkinnerTransposeSkeleton - unable to transpose every joints");
            return false;
        }
        joints->append(clone);
    }
    ZDRSkinnerSetJoints(skinner, joints);
    ZDRSkinnerSetSkeleton(skinner, skeleton);
    return true;
}

// Matches by name alone, so the two skeletons may differ in shape. One joint without a name, or
// with a name that isn't found, leaves the skinner as it was.
bool ZDRSkinnerTransposeSkeletonUsingNodeNames(ZDRSkinner* skinner, ZDRNode* skeleton)
{
    auto joints = HBMutableArrayCreate();
    auto current = ZDRSkinnerGetJoints(skinner);
    for (ZDRNode* joint : HBEach<ZDRNode>(current)) {
        const HBString* name = ZDRNodeGetName(joint);
        ZDRNode* found = name ? ZDRNodeGetNodeWithName(skeleton, name) : nullptr;
        if (!found) {
            ZDRLogErr(name ? "Cannot update the joints using node names: can't find node"
                           : "Cannot update the joints using node names: unammed joint found");
            return false;
        }
        joints->append(found);
    }
    ZDRSkinnerSetJoints(skinner, joints);
    ZDRSkinnerSetSkeleton(skinner, skeleton);
    return true;
}

// The mesh

static ZDRMesh* baseMeshOf(const ZDRSkinner* skinner)
{
    // Anything but null also means that there is a skin, which callers use without another check.
    ZDRGeometry* geometry = skinner->skin ? skinner->skin->baseGeometry.get() : nullptr;
    return geometry ? ZDRGeometryGetMesh(geometry) : nullptr;
}

// A deformer may change such a mesh in each frame.
static bool changesByItself(ZDRMesh* mesh)
{
    return mesh && ZDRMeshHasMutableSources(mesh);
}

// A skin that other skinners use stays as it is.
void ZDRSkinnerInputGeometryDidChange(ZDRSkinner* skinner, ZDRGeometry* geometry)
{
    if (!skinner->skin || !geometry || geometry == skinner->skin->baseGeometry)
        return;
    // A geometry that shares the mesh needs no change of the skin, only a new bent mesh.
    if (ZDRGeometryGetMesh(geometry) != baseMeshOf(skinner)) {
        // Setting the copy also lowers the count of the shared skin, so its last user may later
        // change it in place.
        if (skinner->skin->skinnerCount > 1)
            ZDRSkinnerSetSkin(skinner, ZDRSkinCreateCopy(skinner->skin).get());
        ZDRSkinSetBaseGeometry(skinner->skin, geometry);
    }
    // Makes the next bend start from a new working copy.
    skinner->bentMesh = nullptr;
}

bool ZDRSkinnerForcesSoftwareRendering(const ZDRSkinner* skinner)
{
    return skinner->forcesSoftwareRendering;
}

// Takes effect at the next update, when the mesh to show is chosen again.
void ZDRSkinnerSetForcesSoftwareRendering(ZDRSkinner* skinner, bool flag)
{
    skinner->forcesSoftwareRendering = flag;
}

// Null when the processor has to bend it.
static ZDRMesh* meshForGPU(const ZDRSkinner* skinner)
{
    // The prepared mesh is made from the base mesh at rest, so it can't follow a morpher or
    // sources that change.
    bool isLeftToTheProcessor = skinner->forcesSoftwareRendering || skinner->isMorphed
        || skinner->hasOwnProgram || !skinner->skin || changesByItself(baseMeshOf(skinner));
    // Asked for last, since the skin makes this mesh on demand. It may be null as well, and then
    // the CPU bends.
    return isLeftToTheProcessor ? nullptr : ZDRSkinGetMeshForGPU(skinner->skin);
}

// Goes by isMorphed as the last update left it, and may cause the skin to make its mesh for the
// GPU.
bool ZDRSkinnerUsesSoftwareRendering(const ZDRSkinner* skinner)
{
    return !meshForGPU(skinner);
}

ZDRMesh* ZDRSkinnerGetShownMesh(const ZDRSkinner* skinner)
{
    return skinner->shownMesh;
}

// Needs a skin. No joints at all counts as a failure even when the skin has none either, so after
// true the first joint can be read, as JointsLock does.
static bool hasAllJoints(const ZDRSkinner* skinner)
{
    // One error line for all skinners together, as this is asked in each update.
    static std::atomic<bool> hasTold = false;
    const ZDRSkin* skin = skinner->skin;
    int64_t count = skinner->joints ? skinner->joints->count() : 0;
    if (count && count == ZDRSkinGetJointsCount(skin))
        return true;
    if (!hasTold.exchange(true))
        ZDRLogErr("We did not succeed in locating all the joints, so do not update the geometry as "
                  "it might be worse if we use the wrong bones.");
    return false;
}

// Shape x inverse bind is the same in every pose, so it is multiplied once for each change of the
// skin, which saves a product per joint in each update.
static void updateBindMatrices(ZDRSkinner* skinner)
{
    const ZDRSkin* skin = skinner->skin;
    if (skinner->bindChangeCount == skin->changeCount)
        return;
    skinner->bindChangeCount = skin->changeCount;
    skinner->bindMatrices.resize(skin->inverseBindMatrices.size());
    for (size_t i = 0; i < skinner->bindMatrices.size(); i++) {
        ZDRMatrix4x4Mult(
            skin->defaultShapeMatrix, skin->inverseBindMatrices[i], &skinner->bindMatrices[i]);
    }
}

namespace {

// A character may have moved to another scene without its skeleton. A frame doesn't wait for that
// scene: when another thread has it, the character stays as it is. It does so, too, when a joint
// has gone.
class JointsLock {
public:
    // Needs at least one joint. When isOpen is false, the matrices of the joints must not be read.
    JointsLock(const ZDRSkinner* skinner, const ZDRNode* node)
        : joints(ZDRSkinnerGetJoints(skinner))
        , isOpen(!hasLostJoints(skinner))
    {
        // The first joint stands for all of them: they are taken to be in one scene. Nothing is
        // locked when that is the node's own scene, or when the joint is in no scene.
        auto joint = static_cast<ZDRNode*>(joints->at(0));
        if (!isOpen || !joint || ZDRGetSceneID(joint) == ZDRGetSceneID(node))
            return;
        scene = ZDRGetScene(joint);
        isOpen = !scene || ZDRSceneTryLock(scene);
    }
    ~JointsLock()
    {
        // After a failed try the scene is set but not locked, so isOpen decides. The early return
        // leaves the scene null.
        if (scene && isOpen)
            ZDRSceneUnlock(scene);
    }
    // A copy would unlock the scene a second time.
    JointsLock(const JointsLock&) = delete;
    JointsLock& operator=(const JointsLock&) = delete;

    // Must stay declared before isOpen: members are initialized in this order, and the joints have
    // to be held before the check for lost ones means anything.
    const HBRef<HBArray> joints;
    bool isOpen;

private:
    HBRef<ZDRScene> scene;
};

} // namespace

// vertex x shape x inverse bind x joint's world x inverse of the node's world. False when there is
// no pose yet: the last one stays while the joints can't be read, and while the node has no size.
static bool updatePose(ZDRSkinner* skinner, ZDRNode* node)
{
    updateBindMatrices(skinner);
    size_t count = skinner->bindMatrices.size();
    // False after ZDRSkinnerSetJoints, which clears the matrices, and after a change to a skin
    // with another number of joints.
    bool hasPose = skinner->jointMatrices.size() == count;
    ZDRMatrix4x4 toNode;
    JointsLock lock(skinner, node);
    if (!lock.isOpen || !ZDRMatrix4x4Invert(ZDRNodeGetWorldMatrix(node), &toNode))
        return hasPose;
    skinner->jointMatrices.resize(count);
    const HBArray* joints = lock.joints;
    bool hasMoved = !hasPose;
    ZDRMatrix4x4 whole; // clearing one for each joint would take half of the time
    for (size_t i = 0; i < count; i++) {
        auto joint = static_cast<ZDRNode*>(joints->at(int64_t(i)));
        ZDRMatrix4x4Mult(skinner->bindMatrices[i], ZDRNodeGetWorldMatrix(joint), &whole);
        // Writes over one of its own factors, so ZDRMatrix4x4Mult has to allow that.
        ZDRMatrix4x4Mult(whole, toNode, &whole);
        ZDRJointMatrix matrix(whole);
        // Compared in the form that is kept, after the conversion. Since the matrices are relative
        // to the node, it is movement between joint and node that counts.
        hasMoved = hasMoved || !(matrix == skinner->jointMatrices[i]);
        skinner->jointMatrices[i] = matrix;
    }
    // Done here because the parents of the joints may be read only while the lock is open.
    if (!keepsWhatPlacesJoints(skinner))
        keepWhatPlaces(joints, skinner, node);
    // Goes up by one at most, however many joints have moved; bend compares it with the count it
    // used last.
    skinner->poseCount += hasMoved;
    // The exchange comes first so that the flag is cleared even when a joint has moved. It was set
    // when a box was asked for while the joints or the node couldn't be used.
    if (std::exchange(skinner->boxIsOld, false) || hasMoved)
        ZDRNodeBoundingBoxDidUpdate(node);
    return true;
}

// With a morpher, what it has made of the geometry. Null when the skin is one for other vertices.
static ZDRMesh* bend(ZDRSkinner* skinner, ZDRNode* node)
{
    ZDRMorpher* morpher = ZDRNodeGetMorpher(node);
    ZDRMesh* source = morpher ? ZDRMorpherGetMorphedMesh(morpher) : baseMeshOf(skinner);
    if (!ZDRSkinFitsMesh(skinner->skin, source))
        return nullptr;
    uint32_t blend = morpher ? morpher->blendCount : 0;
    // The working copy can be reused only while the source still consists of the same parts. A new
    // copy skips the comparison below and is always bent.
    if (!skinner->bentMesh || !skinner->bentFrom.areAllOf(source)) {
        skinner->bentMesh = ZDRMeshCreateWorkingCopy(source);
        // Nothing to do when pose and blend are those of the last time. A morpher tells of its
        // changes through blendCount; without one, a source with mutable data is bent each time.
        skinner->bentFrom = ZDRMeshParts(source);
    } else if (skinner->bentPose == skinner->poseCount && skinner->bentBlend == blend
        && (morpher || !changesByItself(source))) {
        return skinner->bentMesh;
    }
    skinner->bentPose = skinner->poseCount;
    skinner->bentBlend = blend;
    skinner->bending.bend(source, skinner->skin, skinner->jointMatrices, skinner->bentMesh);
    return skinner->bentMesh;
}

// The tangents of the mesh at rest are bent with it. Made later, they would be those of some pose.
static void addTangents(const ZDRSkinner* skinner, const ZDRNode* node)
{
    if (node->geometry && ZDRGeometryHasNormalMap(node->geometry))
        ZDRGeometryCreateTextureTangents(skinner->skin->baseGeometry);
}

// The GPU bends the mesh that it shows from then on; the CPU makes a new one.
static bool update(ZDRSkinner* skinner, ZDRNode* node)
{
    if (!baseMeshOf(skinner) || !hasAllJoints(skinner))
        return false;
    // Has to be set before meshForGPU, which reads it.
    skinner->isMorphed = ZDRNodeGetMorpher(node) != nullptr;
    // Before a mesh is chosen, so that what is prepared or copied from the base mesh can have the
    // tangents.
    addTangents(skinner, node);
    if (!updatePose(skinner, node))
        return false;
    ZDRMesh* prepared = meshForGPU(skinner);
    ZDRMesh* shown = prepared ? prepared : bend(skinner, node);
    // A mesh bent again in place keeps its address, so the node hears of a new geometry just when
    // another mesh is shown, or none.
    if (skinner->shownMesh != shown) {
        skinner->shownMesh = shown;
        ZDRNodeGeometryDidUpdate(node);
    } else if (changesByItself(baseMeshOf(skinner))) {
        ZDRNodeBoundingBoxDidUpdate(node);
    }
    return shown != nullptr;
}

bool ZDRSkinnerUpdateCurrentMesh(ZDRSkinner* skinner, ZDRNode* node)
{
    bool isShown = update(skinner, node);
    // Also when nothing could be shown, since new joints may have been set in the meantime.
    letGoOfJointsAbove(skinner, node);
    return isShown;
}

void ZDRSkinnerNodeDidMove(ZDRSkinner* skinner, ZDRNode* node)
{
    // Set before the returns below: if the other scene is busy now, the next pose makes the list.
    skinner->keptNodesAreOld = true;
    // JointsLock reads the first joint, so there has to be one.
    if (!skinner->joints || !skinner->joints->count())
        return;
    JointsLock lock(skinner, node);
    if (!lock.isOpen)
        return;
    keepWhatPlaces(lock.joints, skinner, node);
    letGoOfJointsAbove(skinner, node);
}

// A node without a geometry gets that of the skin, which the update itself doesn't see to.
void ZDRSkinnerMakeCurrentMesh(ZDRSkinner* skinner, ZDRNode* node)
{
    if (!node->geometry && skinner->skin && skinner->skin->baseGeometry)
        ZDRNodeSetGeometry(node, skinner->skin->baseGeometry);
    ZDRSkinnerUpdateCurrentMesh(skinner, node);
}

// Always the result of the CPU, even when the GPU draws the character, and without changing the
// shown mesh.
ZDRMesh* ZDRSkinnerGetSkinnedMesh(ZDRSkinner* skinner, ZDRNode* node)
{
    if (!baseMeshOf(skinner) || !hasAllJoints(skinner))
        return nullptr;
    // First, because bend takes the morpher's mesh and blend count as they are.
    if (ZDRMorpher* morpher = ZDRNodeGetMorpher(node))
        ZDRMorpherUpdateIfNeeded(morpher, node);
    return updatePose(skinner, node) ? bend(skinner, node) : nullptr;
}

// Gathers the matrices for the joints of one element, in the order the element numbers them. Each
// takes three rows of four floats, so 20 joints give 60 rows. An element that the prepared mesh
// doesn't know gets 0 rows.
const float* ZDRSkinnerGetJointMatricesForElement(
    ZDRSkinner* skinner, ZDRMeshElement* element, int64_t* rowCount)
{
    const auto* prepared = skinner->skin ? skinner->skin->prepared.get() : nullptr;
    const std::vector<int32_t>* joints =
        prepared ? prepared->jointsOfElements.find(element) : nullptr;
    // The indices of the element are good only for a full set of matrices.
    bool hasPose = skinner->jointMatrices.size() == skinner->bindMatrices.size();
    skinner->palette.resize(joints && hasPose ? joints->size() : 0);
    for (size_t i = 0; i < skinner->palette.size(); i++)
        skinner->palette[i] = skinner->jointMatrices[size_t((*joints)[i])];
    *rowCount = int64_t(skinner->palette.size()) * 3;
    // Points into a buffer that the next call for any element fills again.
    return reinterpret_cast<const float*>(skinner->palette.data());
}

// Most of them decide. Some may have a scale of 0, to hide what they move.
bool ZDRSkinnerMirrorsMesh(const ZDRSkinner* skinner, const ZDRMesh* mesh)
{
    // Other meshes, such as the one at rest, aren't bent by these matrices.
    if (mesh != skinner->shownMesh && mesh != skinner->bentMesh)
        return false;
    float volume = 0;
    // Adds up the determinants, which are negative for mirroring joints and 0 for hidden ones.
    // Scale counts as well: seven plain joints and one mirrored at double size give 7 - 8 = -1, so
    // the mesh counts as mirrored.
    for (const auto& [x, y, z] : skinner->jointMatrices)
        volume += x[0] * (y[1] * z[2] - y[2] * z[1]) + x[1] * (y[2] * z[0] - y[0] * z[2])
            + x[2] * (y[0] * z[1] - y[1] * z[0]);
    return volume < 0;
}

// Boxes

static void computeJointBoxes(ZDRSkinner* skinner)
{
    // Boxes the vertices of each joint in that joint's own space at rest. They don't depend on the
    // pose, so a new pose needs only the boxes moved, not the vertices. An influence with weight 0
    // widens the box too.
    const ZDRSkin* skin = skinner->skin;
    ZDRVertexReader positions(ZDRMeshGetVertices(baseMeshOf(skinner)));
    size_t count = skin->inverseBindMatrices.size();
    const ZDRVector3 far{FLT_MAX, FLT_MAX, FLT_MAX};
    // Starts inside out, so a joint without vertices ends with a negative extent, which isEmpty
    // looks for.
    std::vector<std::pair<ZDRVector3, ZDRVector3>> extrema(count, {far, -far});
    // Starting from 1 keeps 1 within the range, whatever the weights are.
    skinner->smallestSum = skinner->largestSum = 1;
    // The last entry of starts only closes the last vertex, hence the + 1. Influences beyond the
    // vertices of the mesh are left out.
    for (int64_t v = 0; v < positions.count() && size_t(v) + 1 < skin->starts.size(); v++) {
        ZDRVector3 shaped;
        ZDRVector3MultMatrix4x4(positions.vector3(v), skin->defaultShapeMatrix, &shaped);
        float sum = 0;
        // With starts 0, 2, 5, vertex 1 has the influences 2, 3 and 4. A vertex with none keeps
        // the sum 0.
        for (auto i = size_t(skin->starts[size_t(v)]); i < size_t(skin->starts[size_t(v) + 1]);
             i++) {
            auto joint = size_t(skin->joints[i]);
            ZDRVector3 p;
            ZDRVector3MultMatrix4x4(shaped, skin->inverseBindMatrices[joint], &p);
            auto& [low, high] = extrema[joint];
            low = {std::min(low.x, p.x), std::min(low.y, p.y), std::min(low.z, p.z)};
            high = {std::max(high.x, p.x), std::max(high.y, p.y), std::max(high.z, p.z)};
            sum += skin->weights[i];
        }
        skinner->smallestSum = std::min(skinner->smallestSum, sum);
        skinner->largestSum = std::max(skinner->largestSum, sum);
    }
    skinner->jointBoxes.resize(count);
    for (size_t i = 0; i < count; i++)
        ZDRAABBCreateFromExtrema(&skinner->jointBoxes[i], extrema[i].first, extrema[i].second);
}

// Empty when the skin, the mesh and the joints don't go together. Otherwise the boxes stay valid
// until they are computed again, after a change of the skin or the mesh.
std::span<const ZDRAABB> ZDRSkinnerGetJointBoxes(ZDRSkinner* skinner)
{
    ZDRMesh* mesh = baseMeshOf(skinner);
    if (!mesh || !ZDRSkinFitsMesh(skinner->skin, mesh) || !hasAllJoints(skinner))
        return {};
    ZDRMeshState state(mesh);
    if (skinner->boxesChangeCount != skinner->skin->changeCount || skinner->boxesFrom != state) {
        computeJointBoxes(skinner);
        skinner->boxesChangeCount = skinner->skin->changeCount;
        skinner->boxesFrom = state;
    }
    return skinner->jointBoxes;
}

static bool isEmpty(const ZDRAABB& box)
{
    return box.halfExtents.x < 0;
}

// Where weights don't add up to 1, vertices are pulled towards the node's origin or away from it.
static void scaleByWeights(const ZDRSkinner* skinner, ZDRAABB* box)
{
    static constexpr float kRounding = 1e-4f;
    if (isEmpty(*box)
        || (skinner->smallestSum > 1 - kRounding && skinner->largestSum < 1 + kRounding))
        return;
    // The box itself stands for the sum 1. A sum between the two ends gives a box between theirs,
    // so the ends are enough. With center 10, half extent 2 and sums from 0.5 to 1, the box 8 to
    // 12 is merged with 4 to 6 and becomes 4 to 12.
    ZDRAABB scaled = *box;
    for (float sum : {skinner->smallestSum, skinner->largestSum})
        ZDRAABBMerge(
            &scaled, {box->center * double(sum), box->halfExtents * std::abs(double(sum))});
    *box = scaled;
}

void ZDRSkinnerGetBoundingBox(ZDRSkinner* skinner, ZDRNode* node, ZDRAABB* box)
{
    // The early returns below leave the box invalid, except where the last one is given.
    ZDRAABBInvalidate(box);
    ZDRMatrix4x4 toNode;
    auto jointBoxes = ZDRSkinnerGetJointBoxes(skinner);
    if (jointBoxes.empty())
        return;
    // Remembered so that updatePose announces a new box as soon as the node can be inverted again.
    skinner->boxIsOld = !ZDRMatrix4x4Invert(ZDRNodeGetWorldMatrix(node), &toNode);
    if (skinner->boxIsOld)
        return;
    // The joint boxes describe the base mesh at rest. Where vertices change in other ways, the
    // bent mesh itself is measured, which costs a bend on the CPU.
    if (ZDRNodeGetMorpher(node) || changesByItself(baseMeshOf(skinner))) {
        ZDRVector3 minimum, maximum;
        ZDRMesh* mesh = ZDRSkinnerGetSkinnedMesh(skinner, node);
        if (mesh && ZDRGetBoundingBox(mesh, false, &minimum, &maximum))
            ZDRAABBCreateFromExtrema(box, minimum, maximum);
        return;
    }
    JointsLock lock(skinner, node);
    // The joints can't be read now: the last box serves, and updatePose asks for a new one later.
    if (!lock.isOpen) {
        skinner->boxIsOld = true;
        *box = skinner->box;
        return;
    }
    for (size_t i = 0; i < jointBoxes.size(); i++) {
        if (isEmpty(jointBoxes[i]))
            continue;
        auto joint = static_cast<ZDRNode*>(lock.joints->at(int64_t(i)));
        ZDRMatrix4x4 matrix;
        // The joint boxes already include shape and inverse bind, so just the rest of the product
        // in updatePose is left. With weights that add up to 1, a bent vertex is a mean of points
        // in these moved boxes, and so lies within the merged one.
        ZDRMatrix4x4Mult(ZDRNodeGetWorldMatrix(joint), toNode, &matrix);
        ZDRAABB moved;
        ZDRAABBXFormMatrix4x4(jointBoxes[i], matrix, &moved);
        ZDRAABBMerge(box, moved);
    }
    scaleByWeights(skinner, box);
    skinner->box = *box;
}

// Archives

// The deepest node above all joints, or the first joint.
static ZDRNode* commonAncestorOf(const HBArray* joints)
{
    // Starts at the first joint and only ever climbs, so joints already passed stay below it.
    // Needs at least one joint.
    auto common = static_cast<ZDRNode*>(joints->at(0));
    for (ZDRNode* joint : HBEach<ZDRNode>(joints)) {
        // A node counts as above itself, so a joint over all the others is the result.
        auto isAbove = [](const ZDRNode* above, const ZDRNode* node) {
            while (node && node != above)
                node = node->parent;
            return node != nullptr;
        };
        while (common && !isAbove(common, joint))
            common = common->parent;
    }
    // Joints in separate trees have no such node.
    return common ? common : static_cast<ZDRNode*>(joints->at(0));
}

// fillLibrary and copyPropertyList both use this, so the node whose ID is written is one that was
// put in the library.
static HBRef<ZDRNode> archivedSkeletonOf(const ZDRSkinner* skinner)
{
    auto skeleton = ZDRSkinnerGetSkeleton(skinner);
    auto joints = ZDRSkinnerGetJoints(skinner);
    if (skeleton || !joints || !joints->count())
        return skeleton;
    return commonAncestorOf(joints);
}

static HBRef<HBObject> copyPropertyList(
    HBObject* object, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>*)
{
    auto skinner = static_cast<ZDRSkinner*>(object);
    auto list = ZDREntityCopyPropertyList(skinner, library, options);
    if (!list)
        list = HBMutableDictionaryCreate();
    // An ID of 0 means that the library doesn't have the object, so fillLibrary has to come before
    // this.
    int64_t skeletonID = ZDRLibraryGetEntryID(library, archivedSkeletonOf(skinner).get());
    bool isComplete = skeletonID && skinner->skin && ZDRLibraryGetEntryID(library, skinner->skin);
    auto joints = ZDRSkinnerGetJoints(skinner);
    auto jointIDs = HBMutableArrayCreate();
    for (int64_t i = 0; joints && i < joints->count(); i++) {
        int64_t jointID = ZDRLibraryGetEntryID(library, joints->at(i));
        isComplete &= jointID != 0;
        jointIDs->append(HBNumberCreate(int32_t(jointID)));
    }
    // Asked only when everything was found, as that proves there is a skin.
    if (isComplete && !ZDRSkinCanBeArchived(skinner->skin)) {
        ZDRLogWarn("Left out a skin that doesn't fit its geometry");
        return nullptr;
    }
    if (!isComplete) {
        ZDRLogErr("ZDRSkinner serialization: lib entry not found");
        return nullptr;
    }
    list->set("skeletonID"_hb, HBNumberCreate(int32_t(skeletonID)));
    list->set("joints"_hb, jointIDs);
    list->set("skinID"_hb, HBNumberCreate(ZDRLibraryGetEntryID(library, skinner->skin)));
    return list;
}

// Only checks the kind of list, which finalizeDeserialization then casts without a check. The
// objects it refers to are looked up there, with the library at hand.
static bool initWithPropertyList(HBObject*, HBObject* list, HBDictionary*, HBRef<HBError>*)
{
    return HBCast<HBDictionary>(list) != nullptr;
}

template <class T> static T* findEntry(ZDRLibrary* library, HBObject* number)
{
    // Stays 0 when the number is missing or unreadable; after the error line, the lookup goes on
    // with that. An entry of another type gives null.
    int32_t archivedID = 0;
    if (!number)
        ZDRLogErr("ZDRSkinner deserialization: lib entry not found");
    else if (!HBNumberGet(number, &archivedID))
        ZDRLogErr("ZDRSkinner deserialization: Could not get a valid number value");
    uint32_t type = HBClassGetTypeID(T::kClass);
    return HBCast<T>(
        ZDRLibraryGetEntry(library, type, ZDRLibraryGetRemappedID(library, archivedID, type)));
}

static bool finalizeDeserialization(
    HBObject* object, ZDRLibrary* library, HBObject* value, HBRef<HBError>* error)
{
    auto skinner = static_cast<ZDRSkinner*>(object);
    auto list = static_cast<HBDictionary*>(value);
    auto skeleton = findEntry<ZDRNode>(library, list->get("skeletonID"_hb));
    if (!skeleton)
        return ZDRFailAsMalformed(
            error, "Skinner deserialization: cannot find the specified skeleton");
    auto joints = HBMutableArrayCreate();
    auto numbers = list->get<HBArray>("joints"_hb);
    for (int64_t i = 0; numbers && i < numbers->count(); i++) {
        if (auto joint = findEntry<ZDRNode>(library, numbers->at(i)))
            joints->append(joint);
    }
    // A missing joint can't just be skipped: those after it would move up and take the wrong
    // matrices.
    if (!numbers || joints->count() != numbers->count())
        return ZDRFailAsMalformed(error, "Skinner deserialization: cannot find a joint");
    auto skin = findEntry<ZDRSkin>(library, list->get("skinID"_hb));
    if (!skin)
        return ZDRFailAsMalformed(error, "Skinner deserialization: cannot find the skin");
    // Set only when all was found, so a failure leaves the skinner without half of its parts.
    ZDRSkinnerSetSkeleton(skinner, skeleton);
    ZDRSkinnerSetJoints(skinner, joints);
    ZDRSkinnerSetSkin(skinner, skin);
    return true;
}

static void fillLibrary(HBObject* object, ZDRLibrary* library, HBDictionary* options)
{
    auto skinner = static_cast<ZDRSkinner*>(object);
    if (skinner->skin) {
        ZDRLibraryAddEntry(library, skinner->skin);
        ZDRFillLibraryForSerialization(skinner->skin, library, options);
    }
    // With the nodes that place them, unless these are part of the scene.
    auto add = [library](ZDRNode* node) {
        // Stops at the first node that the library has, so ancestors shared by many joints are
        // added once.
        for (; node && !ZDRLibraryGetEntryID(library, node); node = node->parent)
            ZDRLibraryAddEntry(library, node);
    };
    auto joints = ZDRSkinnerGetJoints(skinner);
    for (ZDRNode* joint : HBEach<ZDRNode>(joints))
        add(joint);
    add(archivedSkeletonOf(skinner).get());
}

// The type

static void finalize(HBObject* object)
{
    // Lowers the skin's count of skinners and takes it out of the scenes. Otherwise the skin would
    // seem shared, and a later change of geometry would copy it for nothing.
    ZDRSkinnerSetSkin(static_cast<ZDRSkinner*>(object), nullptr);
}

static HBRef<HBString> copyDescription(const HBObject*)
{
    return "<ZDRSkinner>"_hb;
}

// Geometries of their own don't keep two characters apart: the first one that is drawn prepares the
// skin for both.
static void setSceneID(HBObject* object, uint64_t sceneID, bool isIn)
{
    if (ZDRSkin* skin = static_cast<ZDRSkinner*>(object)->skin)
        ZDRSetIsInScene(skin, sceneID, isIn);
}

// The skinner itself comes before its skin when both have the identifier.
static HBObject* searchByID(HBObject* object, HBObject* identifier)
{
    auto skinner = static_cast<ZDRSkinner*>(object);
    if (ZDREqual(skinner->identifier, identifier))
        return skinner;
    return skinner->skin && ZDREqual(skinner->skin->identifier, identifier) ? skinner->skin.get()
                                                                            : nullptr;
}

static ZDRMatrix4x4 matrixFrom(const ZDRJointMatrix& joint)
{
    // Each of x, y and z holds one column of the full matrix, and the last column stays that of
    // the identity. A move by 5 along x is in x[3] and goes to m[12].
    ZDRMatrix4x4 matrix = kZDRMatrix4x4Identity;
    for (int i = 0; i < 4; i++) {
        matrix.m[i * 4] = double(joint.x[i]);
        matrix.m[i * 4 + 1] = double(joint.y[i]);
        matrix.m[i * 4 + 2] = double(joint.z[i]);
    }
    return matrix;
}

// Of the joints as they were last, and of the element that was drawn last.
static void appendMatrices(const ZDRSkinner* skinner, ZDRInstanceVariableList* list)
{
    for (size_t i = 0; i < skinner->jointMatrices.size(); i++) {
        ZDRMatrix4x4 matrix = matrixFrom(skinner->jointMatrices[i]), forNormals = matrix;
        ZDRMatrix4x4ComputeNormalMatrix(matrix, &forNormals);
        list->append("verticesJointsMatrices", i, kZDRBaseTypeMatrix4x4, &matrix);
        list->append("normalsJointsMatrices", i, kZDRBaseTypeMatrix4x4, &forNormals);
    }
    size_t rowCount = 0;
    for (const ZDRJointMatrix& matrix : skinner->palette) {
        // Numbers the rows on through all joints, as ZDRSkinnerGetJointMatricesForElement lays
        // them out: the second joint starts at row 3.
        for (auto row : {matrix.x, matrix.y, matrix.z}) {
            ZDRVector4 numbers{row[0], row[1], row[2], row[3]};
            list->append("jointMatricesBuffer", rowCount++, kZDRBaseTypeVector4, &numbers);
        }
    }
}

static HBRef<HBArray> copyInstanceVariables(HBObject* object)
{
    auto skinner = static_cast<ZDRSkinner*>(object);
    auto attributes = ZDREntityGetAttributes(skinner);
    auto skeleton = ZDRSkinnerGetSkeleton(skinner);
    auto joints = ZDRSkinnerGetJoints(skinner);
    // Without a skin this is 0, the value that ZDRSkinnerSetSkin leaves in both counters, so
    // nothing shows as dirty after a skin is taken away.
    uint32_t changeCount = skinner->skin ? skinner->skin->changeCount : 0;
    const std::pair<HBString*, bool> states[] = {
        {"meshCreated"_hb, skinner->shownMesh},
        {"meshReady"_hb, !skinner->jointMatrices.empty()},
        {"meshDirty"_hb, skinner->bindChangeCount != changeCount},
        {"bboxDirty"_hb, skinner->boxesChangeCount != changeCount},
    };
    ZDRInstanceVariableList list;
    list.append({
        {"attributes"_hb, kZDRBaseTypePtr, attributes.get(), kZDRTypeSemanticObject, attributes},
        {"skin"_hb, kZDRBaseTypePtr, &skinner->skin, kZDRTypeSemanticObjectSlot},
        {"skeleton"_hb, kZDRBaseTypePtr, skeleton.get(), kZDRTypeSemanticObject, skeleton},
        {"joints"_hb, kZDRBaseTypePtr, joints.get(), kZDRTypeSemanticObject, joints},
    });
    for (const auto& [name, isSet] : states)
        list.append(name, kZDRBaseTypeBool, &isSet);
    list.append({
        {"forceSoftwareRendering"_hb, kZDRBaseTypeBool, &skinner->forcesSoftwareRendering},
        {"skinnedGeometry"_hb, kZDRBaseTypePtr, &skinner->bentMesh, kZDRTypeSemanticObjectSlot},
    });
    appendMatrices(skinner, &list);
    return list.rows;
}

static constexpr ZDRProtocolWords protocols{
    .copyInstanceVariables = copyInstanceVariables,
    .setSceneID = setSceneID,
    .searchByID = searchByID,
    .initWithPropertyList = initWithPropertyList,
    .copyPropertyList = copyPropertyList,
    .finalizeDeserialization = finalizeDeserialization,
    .fillLibraryForSerialization = fillLibrary,
};

constinit HBClass kZDRSkinnerContextClass{
    .name = "ZDRSkinner",
    .base = &kZDREntityContextClass,
    .create = HBCreateInstance<ZDRSkinner>,
    .finalize = finalize,
    .copyDescription = copyDescription,
    .protocols = &protocols,
};

uint32_t ZDRSkinnerGetTypeID()
{
    return ZDRTypeRegister(kZDRSkinnerContextClass);
}

HBRef<ZDRSkinner> ZDRSkinnerCreate()
{
    return HBCreate<ZDRSkinner>();
}

HBRef<ZDRSkinner> ZDRSkinnerCreateWith(ZDRSkin* skin)
{
    auto skinner = ZDRSkinnerCreate();
    ZDRSkinnerSetSkin(skinner, skin);
    return skinner;
}

// The copy shares the skin and the joint nodes but has its own array. Pose and bent mesh aren't
// taken over; its first update makes them.
HBRef<ZDRSkinner> ZDRSkinnerCreateCopy(ZDRSkinner* skinner)
{
    auto copy = ZDRSkinnerCreateWith(skinner->skin);
    copy->skeleton = skinner->skeleton;
    if (skinner->joints)
        copy->joints = HBArrayCreateMutableCopy(skinner->joints);
    copy->jointsAbove = skinner->jointsAbove;
    // The copy isn't below those joints yet as far as is known here, so it holds them itself
    // unless one has gone. Its next update lets go of those above its node.
    keepAllJoints(copy);
    ZDREntityCopyTo(skinner, copy);
    return copy;
}
