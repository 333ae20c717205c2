/*
 * Brings a loaded scene to the Y-up axis and to a wanted unit of length. The axis is changed by
 * one new node between the root and its children, the unit by multiplying the lengths in nodes,
 * geometries, skins, cameras, lights and animation keys by one factor. Scaler goes through the
 * scene's tree, then the library, then the animations, and one set of objects already met runs
 * through all three passes, so that what they share is scaled once. Animated values have no fixed
 * meaning, so the address that an animation writes to decides which of its numbers are lengths.
 */
#include "ZandorIO/Core/ZDRIOFinalizing.h"
#include "ZandorIO/ZDRLibrary.h"
#include "ZandorRuntime/Animation/ZDRAnimationChannel.h"
#include "ZandorRuntime/Animation/ZDRAnimationGroup.h"
#include "ZandorRuntime/Animation/ZDRAnimationManager.h"
#include "ZandorRuntime/Animation/ZDRKeyframeController.h"
#include "ZandorRuntime/Animation/ZDRKeyframedAnimation.h"
#include "ZandorRuntime/Controllers/ZDRMorph.h"
#include "ZandorRuntime/Controllers/ZDRMorpher.h"
#include "ZandorRuntime/Controllers/ZDRSkin.h"
#include "ZandorRuntime/Controllers/ZDRSkinner.h"
#include "ZandorRuntime/Core/ZDRCamera.h"
#include "ZandorRuntime/Core/ZDRGenericSource.h"
#include "ZandorRuntime/Core/ZDRLOD.h"
#include "ZandorRuntime/Core/ZDRLight.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Model/ZDRModelValueStorage.h"
#include "ZandorRuntime/Primitives/ZDRFloor.h"
#include "ZandorRuntime/Primitives/ZDRParametricGeometry.h"
#include "ZandorRuntime/Utils/ZDRSceneTools.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

// Which numbers of an animated value are lengths: a bit for each.
using Lengths = uint32_t;
constexpr Lengths kAllNumbers = ~0u;
// Bits 12, 13 and 14, for the elements m[12] to m[14] that hold the translation. The rest of the
// matrix is rotation and scale, which don't depend on the unit.
constexpr Lengths kTranslationOfMatrix = 7 << 12;

// The result is 0 for an address that is neither the matrix nor part of a position, such as a
// rotation. The pivot has transforms of its own that an animation can address, so the search goes
// on there.
Lengths lengthsIn(const ZDRTransforms* transforms, const ZDRModelTarget* target)
{
    if (target->targetAddress == &transforms->matrix)
        return target->baseType == kZDRBaseTypeMatrix4x4 ? kTranslationOfMatrix : 0;
    if (ZDRTransformGetIndexOfPositionVirtualAddress(transforms, target->targetAddress) >= 0)
        return kAllNumbers;
    return transforms->pivot ? lengthsIn(transforms->pivot->transforms, target) : 0;
}

bool isOneOf(const void* address, std::initializer_list<const void*> lengths)
{
    return std::find(lengths.begin(), lengths.end(), address) != lengths.end();
}

// Relies on the order of the parameter enumeration: the sizes run from kZDRParameterWidth to
// kZDRParameterPipeRadius. scaleGeometry goes through the same range, and the two must stay alike,
// or a size and its animation would end up in different units.
bool isSize(const ZDRParametricGeometry* geometry, const void* address)
{
    for (int32_t i = kZDRParameterWidth; i <= kZDRParameterPipeRadius; i++) {
        if (address == &geometry->parameters.values[size_t(i)])
            return true;
    }
    return false;
}

// The target's object tells the class, and the address is then compared with the fields of that
// class that are lengths. Another field, or an object of another class, gives 0 and its keys stay
// as they are. A new length in one of these classes has to be added here as well as where the
// object itself is scaled.
Lengths lengthsIn(const ZDRModelTarget* target)
{
    HBObject* object = target->target;
    const void* address = target->targetAddress;
    bool isLength = false;
    if (auto transforms = HBCast<ZDRTransforms>(object))
        return lengthsIn(transforms, target);
    if (auto node = HBCast<ZDRNode>(object))
        return lengthsIn(node->transforms, target);
    if (auto camera = HBCast<ZDRCamera>(object)) {
        const ZDRProjectionInfos& infos = camera->projectionInfos;
        isLength = isOneOf(address,
            {&infos.zNear, &infos.zFar, &infos.orthographicScale, &camera->focalDistance,
                &camera->focalSize});
    } else if (auto light = HBCast<ZDRLight>(object)) {
        isLength = isOneOf(address,
            {&light->zNear, &light->zFar, &light->attenuation[kZDRLightAttenuationStart],
                &light->attenuation[kZDRLightAttenuationEnd]});
    } else if (auto floor = HBCast<ZDRFloor>(object)) {
        isLength = isOneOf(address, {&floor->reflectionFallOffStart, &floor->reflectionFallOffEnd});
    } else if (auto geometry = HBCast<ZDRParametricGeometry>(object)) {
        isLength = isSize(geometry, address);
    }
    return isLength ? kAllNumbers : 0;
}

// Number `first` of a value is the one that bit 0 names, and those after it lie `distance` apart.
template <class Number>
void scaleNumbers(const ZDRSourceAccessor* accessor, Lengths lengths, int64_t first,
    int64_t distance, double factor)
{
    // How many numbers one value has: 12 bytes of float are 3. With `first` 1 and `distance` 2, a
    // value of six numbers has its numbers 1, 3 and 5 scaled, under bits 0, 1 and 2. For a matrix
    // with kTranslationOfMatrix, `first` 0 and `distance` 1, these are numbers 12, 13 and 14.
    auto count = ZDRSourceAccessorGetPlatformValueLength(accessor) / int64_t(sizeof(Number));
    for (int64_t i = 0; i < accessor->count; i++) {
        auto bytes = static_cast<char*>(ZDRSourceAccessorGetMutableValuePtrAtIndex(accessor, i));
        for (int64_t k = first, bit = 0; bytes && k < count; k += distance, bit++) {
            if (!(lengths >> bit & 1)) // no value has more than 16 numbers
                continue;
            // Copied in and out bytewise, since the address of a value need not be aligned for
            // Number.
            Number number;
            std::memcpy(&number, bytes + k * int64_t(sizeof number), sizeof number);
            number = Number(number * factor);
            std::memcpy(bytes + k * int64_t(sizeof number), &number, sizeof number);
        }
    }
}

// Works on a copy, so whoever else holds the source keeps the old numbers. Null means that there
// was nothing to copy, and the caller then leaves its source in place.
HBRef<ZDRGenericSource> createScaledSource(
    ZDRGenericSource* source, Lengths lengths, int64_t first, int64_t distance, double factor)
{
    auto scaled = source && source->accessor ? ZDRGenericSourceCreateMutableCopy(source) : nullptr;
    if (!scaled)
        return nullptr;
    ZDRBaseType type = scaled->accessor->baseType;
    // The width of a number follows from the type: 3 components in 24 bytes are doubles. A type
    // that fits neither test comes back as an unscaled copy.
    if (type == kZDRBaseTypeFloat)
        scaleNumbers<float>(scaled->accessor, lengths, first, distance, factor);
    else if (ZDRSizeOfBaseType(type) == ZDRBaseTypeGetComponentCount(type) * 8)
        scaleNumbers<double>(scaled->accessor, lengths, first, distance, factor);
    ZDRGenericSourceMakeImmutable(scaled);
    return scaled;
}

// Made for one conversion and used for all its passes. A second Scaler would know nothing of what
// the first has scaled and would multiply shared objects again.
class Scaler {
public:
    explicit Scaler(double factor)
        : factor(factor)
    {
    }

    void scaleTree(ZDRNode* root);
    void scaleLibrary(ZDRLibrary* library);
    void scaleAnimations(ZDRScene* scene, ZDRLibrary* library);

private:
    // Asks and records in one step, so a second call for the same object says no. Each caller asks
    // once, before it changes anything. Null is never first, which lets callers pass on what a
    // node may not have.
    bool isFirst(const HBObject* object) { return object && scaled.set(object); }
    void scaleNode(ZDRNode* node);
    void scaleTransforms(ZDRTransforms* transforms) const;
    void scaleGeometry(ZDRGeometry* geometry);
    void scaleLevelsOfDetail(ZDRGeometry* geometry);
    void scaleSkin(ZDRSkin* skin);
    void scaleMorph(ZDRMorph* morph);
    void scaleCamera(ZDRCamera* camera);
    void scaleLight(ZDRLight* light);
    void scaleKeys(const ZDRAnimation* animation, const ZDRModelTarget* target);
    void scaleGroup(ZDRAnimationGroup* group, ZDRLibrary* library);

    double factor;
    HBTable<const HBObject*> scaled; // what several places share is scaled once
};

// Keeps no record of its own and relies on scaleNode, which gets past its check once for each
// node. Rotation and scale stay, being free of the unit.
void Scaler::scaleTransforms(ZDRTransforms* transforms) const
{
    ZDRVector3 position;
    ZDRTransformsGetPosition(transforms, &position);
    if (!ZDRVector3IsZero(position))
        ZDRTransformsSetPosition(transforms, position * factor);
    if (transforms->pivot)
        scaleTransforms(transforms->pivot->transforms);
}

// Handles the node and what is attached to it, but not its children; scaleTree brings those.
void Scaler::scaleNode(ZDRNode* node)
{
    if (!isFirst(node))
        return;
    scaleTransforms(node->transforms);
    scaleGeometry(node->geometry);
    scaleCamera(ZDRNodeGetCamera(node));
    scaleLight(ZDRNodeGetLight(node));
    if (const ZDRSkinner* skinner = ZDRNodeGetSkinner(node))
        scaleSkin(ZDRSkinnerGetSkin(skinner));
    if (const ZDRMorpher* morpher = ZDRNodeGetMorpher(node))
        scaleMorph(ZDRMorpherGetMorph(morpher));
    // A fixed box has numbers of its own in the node, so scaling the geometry wouldn't reach it.
    if (node->flags & kZDRNodeHasFixedBox) {
        ZDRAABB box = node->box;
        box.center = box.center * factor;
        box.halfExtents = box.halfExtents * factor;
        ZDRNodeSetBoundingBox(node, &box);
    }
}

// A mesh that follows from parameters is shared with other scenes.
void Scaler::scaleGeometry(ZDRGeometry* geometry)
{
    // The check also ends the recursion through the levels of detail, where a geometry can turn up
    // again.
    if (!isFirst(geometry))
        return;
    // The sizes are scaled in place of the mesh: a width of 200 with a factor of 0.01 becomes 2.
    if (auto parametric = HBCast<ZDRParametricGeometry>(geometry)) {
        for (int32_t i = kZDRParameterWidth; i <= kZDRParameterPipeRadius; i++) {
            double size = ZDRParametricGeometryGetFloatValue(parametric, i);
            ZDRParametricGeometrySetFloatValue(parametric, i, size * factor);
        }
    } else if (auto floor = HBCast<ZDRFloor>(geometry)) {
        ZDRFloorSetReflectionFallOffStart(
            floor, float(ZDRFloorGetReflectionFallOffStart(floor) * factor));
        ZDRFloorSetReflectionFallOffEnd(
            floor, float(ZDRFloorGetReflectionFallOffEnd(floor) * factor));
    } else if (ZDRMesh* mesh = ZDRGeometryGetMesh(geometry); isFirst(mesh)) {
        // The mesh is recorded apart from its geometry, because two geometries can have the same
        // one.
        ZDRApplyScaleFactorOnGeometry(mesh, factor);
    }
    if (geometry->explicitBox) {
        ZDRAABB box = *geometry->explicitBox;
        box.center = box.center * factor;
        box.halfExtents = box.halfExtents * factor;
        ZDRGeometrySetBoundingBox(geometry, &box);
    }
    if (ZDRGeometryGetLOD(geometry))
        scaleLevelsOfDetail(geometry);
}

// Only a threshold that is a distance in the world is a length: 500 becomes 5 with a factor of
// 0.01, while one of another type keeps its number. The new levels are gathered in a list of their
// own and replace the old ones after the loop.
void Scaler::scaleLevelsOfDetail(ZDRGeometry* geometry)
{
    auto levels = HBMutableArrayCreate();
    for (ZDRLOD* lod : HBEach<ZDRLOD>(ZDRGeometryGetLOD(geometry))) {
        scaleGeometry(lod->geometry);
        bool isDistance = lod->thresholdType == kZDRLODWorldSpaceDistance;
        levels->append(ZDRLODCreate(
            lod->geometry, lod->thresholdType, lod->threshold * (isDistance ? factor : 1)));
    }
    ZDRGeometrySetLOD(geometry, levels);
}

// The inverse bind matrices have to follow the joints, whose nodes are scaled elsewhere. A joint
// at x = 100 has -100 in its inverse; with a factor of 0.01 they become 1 and -1 and still cancel
// out. If just one side were scaled, the skin would be torn away from its skeleton.
void Scaler::scaleSkin(ZDRSkin* skin)
{
    if (!isFirst(skin))
        return;
    auto scaleTranslation = [this](ZDRMatrix4x4* matrix) {
        for (int i = 12; i < 15; i++)
            matrix->m[i] *= factor;
    };
    // These matrices are changed in place, whereas the shape matrix is read, changed as a copy and
    // set.
    ZDRMatrix4x4* matrices = ZDRSkinGetInverseBindMatricesPtr(skin);
    for (int64_t i = 0; i < ZDRSkinGetJointsCount(skin); i++)
        scaleTranslation(&matrices[i]);
    ZDRMatrix4x4 shape = *ZDRSkinGetDefaultShapeMatrix(skin);
    scaleTranslation(&shape);
    ZDRSkinSetDefaultShapeMatrix(skin, shape);
    scaleGeometry(ZDRSkinGetBaseGeometry(skin));
}

// Each target is a geometry with vertices of its own, so it needs the same factor as the geometry
// that is morphed.
void Scaler::scaleMorph(ZDRMorph* morph)
{
    if (!isFirst(morph) || !ZDRMorphGetTargets(morph))
        return;
    for (ZDRGeometry* target : HBEach<ZDRGeometry>(ZDRMorphGetTargets(morph)))
        scaleGeometry(target);
}

void Scaler::scaleCamera(ZDRCamera* camera)
{
    if (!isFirst(camera))
        return;
    ZDRApplyScaleFactorOnCamera(camera, factor);
    ZDRProjectionInfos* infos = ZDRCameraGetProjectionInfosPtr(camera);
    // Done here on top of ZDRApplyScaleFactorOnCamera, so the two must not both take care of this
    // number.
    infos->orthographicScale *= factor;
    // A matrix of the author's own gives a point that is so much farther away the same place.
    if (infos->flags & kZDRProjectionCustomMatrix) {
        // Element 15 is included, unlike in a skin's matrices. With points scaled by s and this
        // column too, all four results, w among them, are s times what they were, and the division
        // by w takes s out again.
        for (int i = 12; i < 16; i++)
            infos->matrix.m[i] *= factor;
    }
}

void Scaler::scaleLight(ZDRLight* light)
{
    if (isFirst(light))
        ZDRApplyScaleFactorOnLight(light, factor);
}

// Goes on below a node even if that node was scaled before, as its children are checked one by
// one.
void Scaler::scaleTree(ZDRNode* root)
{
    ZDRNodeApplyHierarchy(root, [this](ZDRNode* node) {
        scaleNode(node);
        return kZDRNodeWalkOn;
    });
}

// Entries can be taken from the library without being in the scene.
void Scaler::scaleLibrary(ZDRLibrary* library)
{
    // Takes the entries of one class from the library and hands each to the block. The checks in
    // the functions called make it harmless that most kinds were already met in the scene's tree.
    auto apply = [library](HBClass& type, auto&& block) {
        auto entries = ZDRLibraryCopyEntriesWithKind(library, HBClassGetTypeID(type));
        for (HBObject* entry : *entries)
            block(entry);
    };
    apply(kZDRNodeContextClass, [this](HBObject* entry) {
        auto node = HBCast<ZDRNode>(entry);
        // An entry can be a node deep in a tree that isn't part of the scene. Climbing to the top
        // converts that tree as a whole, and looking up the top in the set avoids walking the same
        // tree again for every entry in it.
        while (node && node->parent)
            node = node->parent;
        if (node && !scaled.contains(node))
            scaleTree(node);
    });
    apply(kZDRGeometryContextClass,
        [this](HBObject* entry) { scaleGeometry(static_cast<ZDRGeometry*>(entry)); });
    apply(kZDRSkinContextClass, [this](HBObject* entry) { scaleSkin(HBCast<ZDRSkin>(entry)); });
    apply(kZDRMorphContextClass, [this](HBObject* entry) { scaleMorph(HBCast<ZDRMorph>(entry)); });
    apply(
        kZDRCameraContextClass, [this](HBObject* entry) { scaleCamera(HBCast<ZDRCamera>(entry)); });
    apply(kZDRLightContextClass, [this](HBObject* entry) { scaleLight(HBCast<ZDRLight>(entry)); });
}

// The keys keep their times and curves. Copies of an animation share them.
void Scaler::scaleKeys(const ZDRAnimation* animation, const ZDRModelTarget* target)
{
    auto keyframed = HBCast<ZDRKeyframedAnimation>(const_cast<ZDRAnimation*>(animation));
    ZDRKeyframeController* controller =
        keyframed ? ZDRKeyframedAnimationGetController(keyframed) : nullptr;
    // The target is examined before the controller is recorded. A controller met first without a
    // usable target therefore stays open, and can still be scaled when another animation leads to
    // it with one.
    Lengths lengths = controller && target ? lengthsIn(target) : 0;
    if (!lengths || !isFirst(controller))
        return;
    auto scale = [&](ZDRGenericSource* source, int64_t first, int64_t distance, auto set) {
        if (auto result = createScaledSource(source, lengths, first, distance, factor))
            set(controller, result);
    };
    const ZDRKeyframeSources sources = controller->sources;
    // For an animated position, a value has three numbers, all scaled. A tangent has six, in pairs
    // of time and value, so starting at 1 in steps of 2 takes x, y and z and leaves the times.
    scale(sources.values, 0, 1, ZDRKeyframeControllerSetValues);
    // Each number has a pair there: a time and a value.
    scale(sources.inTangents, 1, 2, ZDRKeyframeControllerSetInTangents);
    scale(sources.outTangents, 1, 2, ZDRKeyframeControllerSetOutTangents);
}

// Groups nest in two ways, as the animation of a channel and as subgroups, and both are followed.
// The check at the top keeps a group that is reached twice from being gone through again.
void Scaler::scaleGroup(ZDRAnimationGroup* group, ZDRLibrary* library)
{
    if (!isFirst(group))
        return;
    for (ZDRAnimationChannel* channel : HBEach<ZDRAnimationChannel>(group->channels)) {
        if (auto inner = HBCast<ZDRAnimationGroup>(channel->animation)) {
            scaleGroup(inner, library);
            continue;
        }
        // A channel that isn't bound yet has its target looked up in the library. The result
        // serves only to find the lengths and isn't stored in the channel.
        HBRef<ZDRModelTarget> target = channel->target;
        if (!target)
            target = ZDRModelTargetCreateWithLibraryAndAnimationChannel(library, channel);
        scaleKeys(channel->animation, target);
    }
    for (ZDRAnimationGroup* subGroup : HBEach<ZDRAnimationGroup>(group->subGroups))
        scaleGroup(subGroup, library);
}

void Scaler::scaleAnimations(ZDRScene* scene, ZDRLibrary* library)
{
    // These are the animations already attached to the scene. Here the target belongs to the stack
    // and holds for all the animations in it.
    if (const ZDRAnimationManager* manager = ZDRSceneGetAnimationManager(scene)) {
        for (auto [key, stack] : manager->stacks) {
            for (ZDRAnimationNode* node : stack->nodes)
                scaleKeys(node->animation, stack->target);
        }
    }
    if (library) {
        auto groups = ZDRLibraryCopyEntriesWithKind(library, ZDRAnimationGroupGetTypeID());
        for (ZDRAnimationGroup* group : HBEach<ZDRAnimationGroup>(groups))
            scaleGroup(group, library);
    }
    // Where an animation plays, the value that comes back after it is kept apart.
    ZDRModelValueStorage* storage = ZDRSceneGetModelValueStorage(scene);
    if (!storage)
        return;
    for (auto [address, item] : storage->items) {
        // Values that hold no length weren't changed by the scaling, so their stored counterparts
        // are left alone.
        if (lengthsIn(item->target))
            ZDRModelValueStorageUpdateModelValueFromPresentationValue(storage, item);
    }
}

} // namespace

// The up axis

// What the root itself shows is turned, too.
static void moveAttachments(ZDRNode* from, ZDRNode* to)
{
    // Held by references of their own, since `from` lets go of each object before `to` takes it,
    // and might have been its last owner.
    HBRef<ZDRGeometry> geometry = ZDRNodeGetGeometry(from);
    HBRef<ZDRLight> light = ZDRNodeGetLight(from);
    HBRef<ZDRCamera> camera = ZDRNodeGetCamera(from);
    HBRef<ZDRMorpher> morpher = ZDRNodeGetMorpher(from);
    HBRef<ZDRSkinner> skinner = ZDRNodeGetSkinner(from);
    auto move = [&](auto set, const auto& attached) {
        if (!attached)
            return;
        set(from, nullptr);
        set(to, attached);
    };
    move(ZDRNodeSetSkinner, skinner);
    move(ZDRNodeSetMorpher, morpher);
    move(ZDRNodeSetGeometry, geometry);
    move(ZDRNodeSetLight, light);
    move(ZDRNodeSetCamera, camera);
}

// Vertices that hang on the root follow the node that has taken its place.
static void replaceJoint(ZDRNode* root, ZDRNode* turned)
{
    ZDRNodeApplyHierarchy(root, [&](ZDRNode* node) {
        ZDRSkinner* skinner = ZDRNodeGetSkinner(node);
        auto joints = skinner ? ZDRSkinnerGetJoints(skinner) : nullptr;
        if (joints && joints->contains(root)) {
            // Every joint keeps its place in the list, because the inverse bind matrices are
            // matched to joints by index.
            auto replaced = HBMutableArrayCreate();
            for (HBObject* joint : *joints)
                replaced->append(joint == root ? turned : joint);
            ZDRSkinnerSetJoints(skinner, replaced);
        }
        if (skinner && ZDRSkinnerGetSkeleton(skinner) == root)
            ZDRSkinnerSetSkeleton(skinner, turned);
        return kZDRNodeWalkOn;
    });
}

// Applications take over the children of the root and leave the root, so its own transform can't do
// it.
static void turnTree(ZDRNode* root, const ZDRMatrix4x4& turn)
{
    // The turn comes after the root's transform.
    const ZDRMatrix4x4& matrix = ZDRTransformsGetMatrix(ZDRNodeGetTransform(root));
    // A child's point passes through the new node first and the root's matrix M after it. For the
    // outcome to be M followed by the turn, the new node must hold M, the turn and the inverse of
    // M, in that order. With M a shift by (0, 0, 5) and Z up, a child at the origin goes to (0, 0,
    // 5), (0, 5, 0) and (0, 5, -5); the root then shifts it to (0, 5, 0), which is its old place
    // turned.
    ZDRMatrix4x4 inverse, inRoot = turn;
    if (!ZDRMatrix4x4IsIdentity(matrix) && ZDRMatrix4x4Invert(matrix, &inverse)) {
        ZDRMatrix4x4Mult(matrix, turn, &inRoot);
        ZDRMatrix4x4Mult(inRoot, inverse, &inRoot);
    }
    // Gathered before the new node is added, so that it isn't among the children it takes over,
    // and so that the root's list isn't changed while it is walked.
    std::vector<HBRef<ZDRNode>> children;
    ZDRNodeApplyChildren(root, [&](ZDRNode* child) { children.emplace_back(child); });
    auto turned = ZDRNodeCreate();
    ZDRTransformsSetTransformMatrix(ZDRNodeGetTransform(turned), inRoot);
    ZDRNodeAddChildNode(root, turned);
    for (ZDRNode* child : children)
        ZDRNodeAddChildNode(turned, child);
    moveAttachments(root, turned);
    replaceJoint(root, turned);
}

static void makeYUp(ZDRScene* scene)
{
    // (x, y, z) becomes (-y, x, z), or (x, z, -y).
    static constexpr ZDRMatrix4x4 kFromXUp{{0, 1, 0, 0, -1, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1}};
    static constexpr ZDRMatrix4x4 kFromZUp{{1, 0, 0, 0, 0, 0, -1, 0, 0, 1, 0, 0, 0, 0, 0, 1}};
    ZDRVector3 up;
    ZDRSceneGetUpAxis(scene, &up);
    // The limit of 0.9 leaves room for an axis that isn't exact. With (1, 0, 0) the first matrix
    // is taken, with (0, 0, 1) the second.
    if (up.y < 0.9)
        turnTree(ZDRSceneGetRootNode(scene), up.x > 0.9 ? kFromXUp : kFromZUp);
    ZDRSceneSetUpAxis(scene, {0, 1, 0});
}

// A `unit` of 0 leaves the lengths and the scene's unit as they are. Otherwise the factor is the
// old unit divided by the new: from 0.01 to 1 it is 0.01, and a length of 250 becomes 2.5. The
// axis comes first, so the node that turnTree adds is part of the tree by then and has its
// translation scaled like any other.
void ZDRIOConvertUpAxisAndUnit(ZDRScene* scene, ZDRLibrary* library, bool toYUp, float unit)
{
    if (toYUp)
        makeYUp(scene);
    if (unit == 0)
        return;
    // A document can say anything: one that has no length in metres keeps its numbers.
    double factor = double(ZDRSceneGetUnit(scene)) / double(unit);
    // The test for a finite number rules out a division that overflowed, and a factor of 1 would
    // change nothing.
    if (factor > 0 && factor != 1 && std::isfinite(factor)) {
        Scaler scaler(factor);
        scaler.scaleTree(ZDRSceneGetRootNode(scene));
        if (library)
            scaler.scaleLibrary(library);
        scaler.scaleAnimations(scene, library);
    }
    // Set even if no number was scaled, so the scene states the wanted unit in any case.
    ZDRSceneSetUnit(scene, unit);
}
