// Animations drive values by their addresses. In a document a channel names the element that holds
// the value, its scoped identifier there, and which of its numbers it drives.

#include "Host/Base/HBFormat.h"
#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorIO/collada/ZDRIOColladaExportContextInternal.h"
#include "ZandorIO/collada/ZDRIOColladaKeysInternal.h"
#include "ZandorIO/collada/ZDRIOColladaShininessInternal.h"
#include "ZandorRuntime/Animation/ZDRAnimationChannel.h"
#include "ZandorRuntime/Animation/ZDRAnimationGroup.h"
#include "ZandorRuntime/Animation/ZDRKeyframedAnimation.h"
#include "ZandorRuntime/Core/ZDRCamera.h"
#include "ZandorRuntime/Core/ZDRGenericSource.h"
#include "ZandorRuntime/Core/ZDRLight.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Model/ZDRModelPath.h"
#include "ZandorRuntime/Model/ZDRModelTarget.h"

#include <algorithm>
#include <numbers>

using ZDRIOCollada::createXSNameStringFromString;
using ZDRIOCollada::Element;
using ZDRIOCollada::KeyClock;
using ZDRIOCollada::Keys;

// Turns the runtime's radians into the degrees that documents have for angles.
static constexpr double kDegrees = 180 / std::numbers::pi;

// What is driven

namespace {

// Where a value stands in the document.
struct Place {
    // Together they make the target of a channel: the identifier, a slash with the scoped
    // identifier of the address, and the component. For the y of a position the address is that of
    // the whole position, and the component is ".Y".
    std::string element;           // the identifier of the one that holds it
    const void* address = nullptr; // of what has the scoped identifier, or null
    std::string component{};       // ".X", "(3)(0)"
};

using Context = ZDRIOColladaExportContext;

// Works out the place of one value. It changes nothing in the scene, but settles in the context
// how the transform of a node is to be written.
struct Finder {
    Context& context;
    ZDRModelInfo value;

    std::optional<Place> refuse(const char* reason) const;
    bool choose(ZDRTransforms* transforms, Context::Mode mode) const;
    bool choose(ZDRTransforms* transforms, Context::Rotation rotation) const;
    std::optional<Place> findInTransforms(ZDRTransforms* transforms) const;
    std::optional<Place> findInMaterial(ZDRMaterial* material) const;
    std::optional<Place> copyComponentForAddress() const;
};

} // namespace

// Always returns none, so that callers can report and leave in one statement.
std::optional<Place> Finder::refuse(const char* reason) const
{
    context.ZDRIOError(reason);
    return std::nullopt;
}

bool Finder::choose(ZDRTransforms* transforms, Context::Mode mode) const
{
    // The first animated value of a transform settles the mode, and later ones have to agree.
    // After a driven position, a driven matrix of the same node is refused. So the order in which
    // animations are collected decides which of them is kept.
    Context::Mode& chosen = context.transformModes[transforms];
    if (!chosen)
        chosen = mode;
    if (chosen != mode)
        refuse("can't mix animated matrix and affine tranforms for a single node transform");
    return chosen == mode;
}

bool Finder::choose(ZDRTransforms* transforms, Context::Rotation rotation) const
{
    // A driven rotation needs the transform written in parts, so it can't go with a driven matrix
    // either.
    if (!choose(transforms, Context::kParts))
        return false;
    Context::Rotation& chosen = context.rotationModes[transforms];
    if (!chosen)
        chosen = rotation;
    if (chosen != rotation)
        refuse("can't mix euler and axisangle rotations");
    return chosen == rotation;
}

// The number's name when only one of a value's numbers is driven.
template <class T>
static std::string componentOf(
    const T& whole, const ZDRModelInfo& value, std::initializer_list<const char*> names)
{
    // The place is the distance in bytes divided by the size of the value. In a colour of four
    // floats, a float at byte 8 has place 2, ".B". For the whole colour, 16 * 4 is more than its
    // 16 bytes, so there is no name. The address has to lie within the whole.
    auto size = size_t(ZDRSizeOfBaseType(value.baseType));
    size_t place =
        size_t(static_cast<const char*>(value.address) - reinterpret_cast<const char*>(&whole))
        / size;
    return size * names.size() > sizeof(T) || place >= names.size() ? "" : names.begin()[place];
}

std::optional<Place> Finder::findInTransforms(ZDRTransforms* transforms) const
{
    auto node = HBCast<ZDRNode>(ZDRTransformsGetParent(transforms));
    if (!node)
        return refuse("transform animation not supported");
    auto identifier = context.copyIDForEntity(node);
    bool isWhole = value.baseType == kZDRBaseTypeVector3 || value.baseType == kZDRBaseTypeVector4;
    ZDRTransforms::Parts* parts = ZDRTransformsGetParts(transforms);

    // The position is known by virtual addresses. Whichever number is driven, the address of the
    // first is given, so that x, y and z share one scoped identifier and differ only in the
    // component.
    int index = ZDRTransformGetIndexOfPositionVirtualAddress(transforms, value.address);
    if (index >= 0) {
        static constexpr const char* kNames[] = {".X", ".Y", ".Z"};
        if (!choose(transforms, Context::kParts))
            return std::nullopt;
        return Place{identifier, ZDRTransformGetPositionVirtualAddress(transforms, 0),
            isWhole ? "" : kNames[index]};
    }
    if (ZDRMemberHolds(transforms->matrix, value.address)) {
        if (!choose(transforms, Context::kMatrix))
            return std::nullopt;
        // The column comes first and then the row, as when addresses are read: number 13 of the
        // matrix is "(3)(1)".
        auto place = static_cast<const double*>(value.address) - transforms->matrix.m;
        bool isMatrix = value.baseType == kZDRBaseTypeMatrix4x4;
        return Place{identifier, &transforms->matrix,
            isMatrix ? "" : HBFormat("(%d)(%d)", place / 4, place % 4)};
    }
    if (ZDRMemberHolds(parts->scale, value.address)) {
        if (!choose(transforms, Context::kParts))
            return std::nullopt;
        return Place{
            identifier, &parts->scale, componentOf(parts->scale, value, {".X", ".Y", ".Z"})};
    }
    // Euler angles are tested apart from the rest because they are written as separate turns. A
    // whole quaternion takes the place of the axis and angle.
    bool isEuler = ZDRMemberHolds(parts->euler, value.address);
    if (!isEuler && !ZDRMemberHolds(parts->axisAngle, value.address)
        && !ZDRMemberHolds(parts->quaternion, value.address))
        return refuse("transform animation not supported");
    if (!choose(transforms, isEuler ? Context::kEuler : Context::kAxisAngle))
        return std::nullopt;
    // Each angle has its own address and so its own scoped identifier, and is the angle of its own
    // turn. A whole vector of them must not come here: add splits it first.
    if (isEuler)
        return Place{identifier, value.address, ".ANGLE"};
    return Place{identifier, &parts->axisAngle,
        isWhole ? "" : componentOf(parts->axisAngle, value, {".X", ".Y", ".Z", ".ANGLE"})};
}

std::optional<Place> Finder::findInMaterial(ZDRMaterial* material) const
{
    auto identifier = "effect_" + context.copyIDForEntity(material);
    auto profile = ZDRMaterialGetCommonProfile(material);
    if (!ZDRIOCollada::isWritten(profile, value.address))
        return refuse("an animated value of a material is not shown, and has no place");
    // A slot may be missing. Of its colour one number may be driven, but of a picture's transform
    // only the whole matrix.
    for (const ZDREffectSlot* slot : profile->slots) {
        if (slot && ZDRMemberHolds(slot->color, value.address))
            return Place{identifier, &slot->color,
                componentOf(slot->color, value, {".R", ".G", ".B", ".A"})};
        ZDRTransforms* transform = slot ? slot->imageTransform.get() : nullptr;
        if (transform && value.owner == transform && value.address == &transform->matrix
            && value.baseType == kZDRBaseTypeMatrix4x4)
            return Place{identifier, &transform->matrix};
    }
    // Other values of the profile, the material or a slot are found by their own address. A
    // picture's transform that none of these slots has gives none without an error line here, as
    // the caller goes on to the next material.
    return value.owner == profile || value.owner == material || HBCast<ZDREffectSlot>(value.owner)
        ? std::optional(Place{identifier, value.address})
        : std::nullopt;
}

// None, after an error line, for what a document can't animate.
std::optional<Place> Finder::copyComponentForAddress() const
{
    // The order matters: transforms that belong to something are settled here, so that those which
    // reach the later test have no parent.
    if (auto transforms = HBCast<ZDRTransforms>(value.owner);
        transforms && ZDRTransformsGetParent(transforms))
        return findInTransforms(transforms);
    if (auto profile = HBCast<ZDREffectCommonProfile>(value.owner); profile && profile->material)
        return findInMaterial(profile->material);
    // The identifier is that of the material's effect, so a slot that can't be followed to its
    // material has no place.
    if (auto slot = HBCast<ZDREffectSlot>(value.owner))
        return slot->profile && slot->profile->material ? findInMaterial(slot->profile->material)
                                                        : refuse("animation not supported");
    if (auto material = HBCast<ZDRMaterial>(value.owner))
        return findInMaterial(material);
    if (HBCast<ZDRTransforms>(value.owner)) { // it moves a picture
        // Such a transform has no parent to lead to its material, so the materials are tried in
        // turn until one of them has it.
        auto materials = ZDRLibraryCopyEntriesWithKind(
            context.library, HBClassGetTypeID(kZDRMaterialContextClass));
        for (ZDRMaterial* material : HBEach<ZDRMaterial>(materials)) {
            if (auto place = findInMaterial(material))
                return place;
        }
        return refuse("animation not supported");
    }
    if (auto light = HBCast<ZDRLight>(value.owner)) {
        auto identifier = context.copyIDForEntity(light);
        // Both colours may be driven by single numbers. Other values of a light have an address of
        // their own.
        for (const ZDRColor4* color : {&light->color, &light->shadowColor}) {
            if (ZDRMemberHolds(*color, value.address))
                return Place{
                    identifier, color, componentOf(*color, value, {".R", ".G", ".B", ".A"})};
        }
        return Place{identifier, value.address};
    }
    if (auto node = HBCast<ZDRNode>(value.owner))
        return Place{context.hasInnerNode(node) ? context.copyIDOfInnerNode(node)
                                                : context.copyIDForEntity(node),
            value.address};
    if (auto camera = HBCast<ZDRCamera>(value.owner))
        return Place{context.copyIDForEntity(camera), value.address};
    // There is no scoped identifier, only an index: with a stride of 4, a value 20 bytes behind
    // the first is "(5)". A stride of 0 counts as 1, so that nothing is divided by zero.
    if (auto source = HBCast<ZDRGenericSource>(value.owner)) {
        auto first =
            static_cast<const char*>(ZDRSourceAccessorGetValuePtrAtIndex(source->accessor, 0));
        int64_t distance = static_cast<const char*>(value.address) - first;
        return Place{context.copyIDForEntity(source), nullptr,
            HBFormat("(%d)", distance / std::max<int64_t>(source->accessor->stride, 1))};
    }
    return refuse("animation not supported");
}

// What is written

namespace {

// An <animation>: with a channel, or with others in it.
struct Animation {
    // For a curve the target and keys are filled and there are no members. For a group it is the
    // other way round. Much of the code below tells them apart by whether members is empty.
    std::string identifier, name{};
    std::string target{};
    // Says that four numbers are named R, G, B and A rather than X, Y, Z and ANGLE.
    bool isColor = false;
    // Stays null for single angles. finishCurves turns to turnAboutOneAxis only where it is set.
    ZDRTransforms* turned = nullptr; // when its values are an axis and an angle
    Keys keys{};
    KeyClock clock{}; // says when it is shown
    std::vector<Animation> members{};
};
using Animations = std::vector<Animation>;

struct AnimationWriter {
    Context& context;
    // Filled by collect and read by writeClips, which has to name the elements that were made for
    // a group, not the group.
    HBTable<const HBObject*, std::vector<std::string>> written{}; // what stands for each group

    ZDRModelInfo resolve(const ZDRAnimationChannel* channel) const;
    void addChannel(const ZDRAnimationChannel* channel, const ZDRAnimation* namesake,
        const KeyClock& clock, Animations& animations) const;
    void add(const ZDRModelInfo& value, Animation animation, Animations& animations) const;
    Animation partOf(const Animation& whole, size_t number) const;
    void turnAboutOneAxis(Animation& animation) const;
    Animations collect(ZDRAnimationGroup* group, const KeyClock& clock);

    bool splitCurves(const std::vector<Animation*>& curves) const;
    void joinCurves(Animations& animations) const;
    void finishCurves(Animations& animations) const;

    void writeKeyframeAnimationSources(const Animation& animation) const;
    void writeKeyframeAnimationSampler(const Animation& animation) const;
    void writeAnimation(const Animation& animation) const;
    void writeClips(const std::vector<ZDRAnimationGroup*>& clips) const;
};

} // namespace

static std::string xmlNameOf(const ZDREntity* entity, bool isIdentifier = false)
{
    const HBString* name = ZDREntityGetName(entity);
    return createXSNameStringFromString(name ? name->text() : "", isIdentifier);
}

// Objects of different kinds may have one ID. Then the library knows one of them, and the path may
// lead on only from the other, which the scene finds.
ZDRModelInfo AnimationWriter::resolve(const ZDRAnimationChannel* channel) const
{
    const HBArray* path = channel->targetPath;
    // A path that is missing, or doesn't begin with a string, gives a value without an address,
    // which addChannel reports.
    auto first = path ? path->at<HBString>(0) : nullptr;
    if (!first)
        return {};
    HBRef<HBObject> root = ZDRAnimationChannelGetTargetRoot(channel);
    bool isRooted = first->text().size() > 1 && first->hasPrefix("/");
    // Without a root of its own, a path that begins with "/" and a name starts at the scene. So
    // does that of a channel without a target. Otherwise it starts at the channel's target.
    if (!root)
        root = !isRooted && channel->target ? channel->target->target.get() : context.scene;
    auto place = ZDRHBTypeGetModelInfoAtSplittedPath(root, path, context.library, false);
    return place.address ? place : ZDRHBTypeGetModelInfoAtSplittedPath(root, path, nullptr, false);
}

// One of its numbers, with an identifier of its own.
Animation AnimationWriter::partOf(const Animation& whole, size_t number) const
{
    // The first part keeps the identifier of the whole and the others get free ones. So the whole,
    // if it is written as well, needs another one, as in splitCurves.
    Animation part{number ? context.takeFreeID(whole.identifier) : whole.identifier, whole.name};
    part.keys = whole.keys.ofNumbers(number, 1);
    part.clock = whole.clock;
    return part;
}

// Some programs know turns about x, y and z, but none about their opposites.
static bool pointsBackwards(const ZDRVector3& axis)
{
    // Of an axis and its opposite at most one has a negative sum: (0, -1, 0) is turned round and
    // (0, 1, 0) is not. Where the sum is 0, as for (1, -1, 0), both stay as they are.
    return axis.x + axis.y + axis.z < 0;
}

static ZDRVector3 axisOf(const double* rotation)
{
    ZDRVector3 axis{rotation[0], rotation[1], rotation[2]};
    ZDRVector3Normalize(&axis);
    return axis;
}

static ZDRVector3 pointForwards(const ZDRVector3& axis)
{
    return pointsBackwards(axis) ? ZDRVector3() - axis : axis; // 0 stays 0, not -0
}

// Other programs know turns about one axis only. So only the angle is driven where it stays.
void AnimationWriter::turnAboutOneAxis(Animation& animation) const
{
    Keys& keys = animation.keys;
    ZDRVector3 own;
    bool isShared = true;
    // Each key has four numbers, the axis and then the angle. The first axis that isn't zero is
    // compared with all others. A zero axis fits any, as it turns nothing.
    for (size_t i = 0; i < keys.values.size(); i += 4) {
        ZDRVector3 other = axisOf(&keys.values[i]);
        if (ZDRVector3IsZero(own))
            own = other;
        isShared &= ZDRVector3IsZero(other) || ZDRVector3Length(own - other) < 1e-9;
    }
    ZDRVector3 axis = pointForwards(own);
    // That of another curve, or of the node at rest.
    const ZDRVector4* known = context.rotationAxes.find(animation.turned);
    // The turn has one axis in the document, so the curve must agree with an axis already settled
    // by another curve or, if the node is turned at rest, with that one. If it is not turned at
    // rest, the curve's own axis is free to be used.
    const auto& rest = known ? *known : ZDRTransformsGetAxisAngleRotation(animation.turned);
    if (known || rest.w != 0) {
        axis = pointForwards(axisOf(&rest.x));
        // Compared after both point forwards, so that a curve about (0, -1, 0) still fits an axis
        // of (0, 1, 0).
        isShared &= ZDRVector3IsZero(own) || ZDRVector3Length(pointForwards(own) - axis) < 1e-9;
    }
    // The curve keeps its four numbers and its target.
    if (!isShared || ZDRVector3IsZero(axis))
        return;
    // Later curves of the same transform are held to this axis. The angle is left at 0.
    context.rotationAxes.set(animation.turned, {axis.x, axis.y, axis.z, 0});
    keys = keys.ofNumbers(3, 1);
    // A turn about the opposite axis is the same turn by the opposite angle: 0 to 90 about (0, -1,
    // 0) becomes 0 to -90 about (0, 1, 0).
    if (pointsBackwards(own))
        keys.convert([](size_t, double angle) { return -angle; });
    // From now on nameNumbers finds "ANGLE" in the target and names the single number by it.
    animation.target += ".ANGLE";
}

// Where a document has other numbers for the same.
static void translate(const ZDRModelInfo& value, Keys& keys)
{
    auto profile = HBCast<ZDREffectCommonProfile>(value.owner);
    auto light = HBCast<ZDRLight>(value.owner);
    auto node = HBCast<ZDRNode>(value.owner);
    // The runtime has the columns of a matrix one after another, documents have the rows.
    if (keys.width == 16)
        keys.transposeMatrices();
    else if (light && value.address == &light->color && keys.width == 4)
        keys = keys.ofNumbers(0, 3);
    else if (node && value.address == &node->hidden)
        keys.convert([](size_t, double isHidden) { return 1 - isHidden; });
    else if (profile && value.address == &profile->shininess) {
        bool isBlinn = profile->lightingModel == kZDRLightingModelBlinn;
        keys.convert([&](size_t, double shininess) {
            return ZDRIOCollada::writtenShininess(shininess, isBlinn);
        });
    }
}

// Colours have no place for their strength: both are animated as the colour that is shown.
static void applyIntensity(ZDRModelInfo& value, Keys& keys)
{
    auto slot = HBCast<ZDREffectSlot>(value.owner);
    // Without a written colour there is nothing to which the strength could be added, and value
    // and keys stay as they are.
    if (!slot || !slot->profile || !ZDRIOCollada::isWritten(slot->profile, &slot->color))
        return;
    // A copy to try numbers in, so that the slot in the scene isn't changed. For each number, show
    // puts it into the copy and reads back one component of the colour that results.
    auto moved = ZDREffectSlotCreate(nullptr, slot->property);
    moved->color = slot->color;
    moved->intensity = slot->intensity;
    auto show = [&](size_t component, float& driven, double number) {
        driven = float(number);
        ZDRColor4 shown = ZDREffectSlotGetColorWithIntensity(moved);
        return double((&shown.r)[component]);
    };
    // The strength has no place of its own, so its curve becomes one of the whole colour: each
    // number is repeated four times, and each copy is turned into one component. The value is
    // replaced as well, because add finds the place by it.
    if (value.address == &slot->intensity) {
        keys = keys.repeated(4);
        keys.convert([&](size_t i, double number) { return show(i, moved->intensity, number); });
        value = {slot, &slot->color, kZDRBaseTypeColor4};
    } else if (ZDRMemberHolds(slot->color, value.address) && slot->intensity != 1) {
        // When only some numbers are driven, counting starts at the first of these: for green
        // alone, number 0 of a key is component 1 of the colour.
        auto first = size_t(static_cast<float*>(value.address) - &slot->color.r);
        keys.convert([&](size_t i, double number) {
            return show(first + i, (&moved->color.r)[first + i], number);
        });
    }
}

void AnimationWriter::add(
    const ZDRModelInfo& value, Animation animation, Animations& animations) const
{
    auto transforms = HBCast<ZDRTransforms>(value.owner);
    ZDRTransforms::Parts* parts = transforms ? transforms->parts.get() : nullptr;
    // The angles are written as three separate turns, so a curve of all three becomes three
    // curves. Each goes through add again as a single number, and each gets its own place.
    if (parts && value.address == &parts->euler && value.baseType == kZDRBaseTypeVector3) {
        double* angles = &parts->euler.x;
        for (size_t i = 0; i < 3; i++)
            add({transforms, angles + i, kZDRBaseTypeDouble}, partOf(animation, i), animations);
        return;
    }
    auto place = Finder{context, value}.copyComponentForAddress();
    if (!place)
        return;
    animation.isColor = value.baseType == kZDRBaseTypeColor4;
    animation.target = place->element;
    // Gives "wheel/turn.ANGLE", for instance. Without an address, as for a number in a source, the
    // component follows the identifier directly.
    if (place->address)
        animation.target += "/" + context.copySIDForAddress(value.owner, place->address);
    animation.target += place->component;

    bool isWholeTurn = parts && place->address == &parts->axisAngle && place->component.empty();
    if (isWholeTurn)
        animation.turned = transforms;
    if (isWholeTurn || place->component == ".ANGLE") {
        // The angle is the last number of a key: number 3 of a whole turn, whose axis must not be
        // scaled, and number 0 where only the angle is driven.
        size_t angle = animation.keys.width - 1;
        animation.keys.convert(
            [&](size_t number, double v) { return number == angle ? v * kDegrees : v; });
    } else {
        translate(value, animation.keys);
    }
    animations.push_back(std::move(animation));
}

void AnimationWriter::addChannel(const ZDRAnimationChannel* channel, const ZDRAnimation* namesake,
    const KeyClock& clock, Animations& animations) const
{
    // Only keyframed animations have keys to copy. Others are passed over.
    auto animation = HBCast<ZDRKeyframedAnimation>(channel->animation);
    if (!animation)
        return;
    ZDRModelInfo value = resolve(channel);
    // The times of the animation are seen from within its group, whose clock is handed down by
    // collect.
    KeyClock inside = clock.inside(animation);
    Keys keys = value.address ? ZDRIOCollada::copyKeys(animation, value, inside) : Keys();
    if (keys.times.empty()) {
        ZDRLogWarn(
            "ZDRIO(warn) _writeAnimationChannel: animation not supported - won't be exported\n");
        return;
    }
    // Keys of a length that the value doesn't have are for another one.
    if (size_t(ZDRBaseTypeGetComponentCount(value.baseType)) != keys.width)
        return;
    // Has to come before add, as it may exchange the value for the colour of its slot.
    applyIntensity(value, keys);
    // The namesake's name is wanted as identifier. If it can't be had, the animation gets one of
    // its own. Forgetting the old one first gives each channel that plays the animation another. A
    // name that can be used is marked as taken, so that nothing else gets it.
    auto identifier = xmlNameOf(namesake, true);
    if (context.invalidID(identifier)) {
        context.forgetID(animation); // several channels may play it
        identifier = context.copyIDForEntity(animation);
    } else {
        context.takenIDs.set(identifier);
    }
    auto name = xmlNameOf(animation);
    Animation made{identifier, name.empty() ? xmlNameOf(namesake) : name};
    made.keys = std::move(keys);
    made.clock = inside;
    add(value, std::move(made), animations);
}

// A group with one member has no element of its own. What can't be written leaves nothing behind.
Animations AnimationWriter::collect(ZDRAnimationGroup* group, const KeyClock& clock)
{
    if (context.written.contains(group))
        return {};
    // Marked before its members are visited, so a group that is met again, even within itself, is
    // written once. This also keeps the members of clips from being written again among the
    // others.
    context.written.set(group);
    KeyClock inside = clock.inside(group);
    // The only member takes the group's name instead of its own, which addChannel gets as
    // namesake.
    bool isDiscarded = group->channels->count() + group->subGroups->count() == 1;
    Animations members;
    for (ZDRAnimationChannel* channel : HBEach<ZDRAnimationChannel>(group->channels))
        addChannel(channel, isDiscarded ? group : channel->animation.get(), inside, members);
    for (ZDRAnimationGroup* subGroup : HBEach<ZDRAnimationGroup>(group->subGroups)) {
        for (auto& member : collect(subGroup, inside))
            members.push_back(std::move(member));
    }
    // The members move into one element with the identifier of the group. If none of them could be
    // written, no element is made.
    if (!isDiscarded && !members.empty()) {
        Animation whole{context.copyIDForEntity(group), xmlNameOf(group)};
        whole.members = std::move(members);
        members.clear();
        members.push_back(std::move(whole));
    }
    // Either the group's own element or that of its only member. Looked up after the recursion,
    // which adds to the same table.
    auto& identifiers = written[static_cast<const HBObject*>(group)];
    for (const auto& member : members)
        identifiers.push_back(member.identifier);
    return members;
}

// Curves

// Other programs take one number for each name, and tell by it what the number is.
static std::vector<const char*> nameNumbers(const Animation& animation)
{
    static constexpr const char *kColor[] = {"R", "G", "B", "A"},
                                *kVector[] = {"X", "Y", "Z", "ANGLE"};
    const std::string& target = animation.target;
    // The search begins at the last slash, so a dot in the identifier before it isn't taken for a
    // component. A target without a slash has no component name. The returned name points into the
    // target, so it lasts only as long as that string stays unchanged.
    size_t width = animation.keys.width, dot = target.find('.', target.rfind('/'));
    if (dot != std::string::npos)
        return {target.c_str() + dot + 1};
    // A single number without a name, and a matrix, are each one parameter.
    if (width == 1 || width > 4)
        return {"TRANSFORM"};
    auto names = animation.isColor ? kColor : kVector;
    return {names, names + width};
}

// Lists the curves at all depths in the order of the document, which is also the order in which
// later ones win. The pointers lead into the lists of members and are good only until these
// change.
static void findCurves(Animations& animations, std::vector<Animation*>& curves)
{
    for (auto& animation : animations) {
        if (animation.members.empty())
            curves.push_back(&animation);
        findCurves(animation.members, curves);
    }
}

// Goes from the inside out, so that a group whose last curve has gone goes too.
static void removeEmpty(Animations& animations)
{
    std::erase_if(animations, [](Animation& animation) {
        bool isGroup = !animation.members.empty();
        removeEmpty(animation.members);
        return isGroup ? animation.members.empty() : animation.keys.times.empty();
    });
}

// Where another curve drives only one of its numbers, a value has a curve for each of them.
bool AnimationWriter::splitCurves(const std::vector<Animation*>& curves) const
{
    // All targets are gathered first, since the curve of a single number may come before or after
    // that of the whole value.
    HBTable<std::string> targets;
    for (const Animation* curve : curves)
        targets.set(curve->target);
    bool areSplit = false;
    for (Animation* curve : curves) {
        auto names = nameNumbers(*curve);
        auto targetOf = [&](const char* name) { return curve->target + "." + name; };
        // With curves for "wheel/place" and "wheel/place.Y", the first is split into ".X", ".Y"
        // and ".Z". Then joinCurves finds two curves with the same target.
        if (std::ranges::none_of(
                names, [&](const char* name) { return targets.contains(targetOf(name)); }))
            continue;
        // The group needs a new identifier, because its first part keeps that of the curve.
        Animation whole{context.takeFreeID(curve->identifier), curve->name};
        for (size_t i = 0; i < names.size(); i++) {
            whole.members.push_back(partOf(*curve, i));
            whole.members.back().target = targetOf(names[i]);
        }
        *curve = std::move(whole);
        // The entry now points to a group instead of a curve, so the caller has to gather the
        // curves again.
        areSplit = true;
    }
    return areSplit;
}

// Programs play one curve for each value, the last one. So those of which both are seen become one.
void AnimationWriter::joinCurves(Animations& animations) const
{
    std::vector<Animation*> curves;
    findCurves(animations, curves);
    if (splitCurves(curves)) {
        curves.clear();
        findCurves(animations, curves);
    }
    // The curve that counts so far for each target. Each new one takes its place, and is then
    // compared with the one it replaced.
    HBTable<std::string, Animation*> shown;
    for (Animation* curve : curves) {
        Animation* below = std::exchange(shown[curve->target], curve);
        // A value and its first number may have the same address.
        if (!below || below->keys.width != curve->keys.width)
            continue;
        // Both curves have to be alike in this before cover puts keys of both into one.
        ZDRIOCollada::bendAlike(below->keys, curve->keys);
        KeyClock &time = below->clock, &later = curve->clock;
        // The scene starts at 0, so a negative beginning counts as 0. If the one below runs from 1
        // to 3 and the later from 0 to 5, nothing of the first is seen, and the later needn't be
        // joined to it.
        if (std::max(later.from, 0.0) <= std::max(time.from, 0.0) && later.to >= time.to)
            continue; // the one below is never seen
        // The keys of the later one are laid over those below for the time in which it is shown.
        // The later curve is left without keys, and removeEmpty takes it away at the end.
        below->keys.cover(std::exchange(curve->keys, {}), later.from, later.to);
        // The joined curve is shown as long as either was: 0 to 4 and 2 to 6 give 0 to 6.
        time.from = std::min(time.from, later.from);
        time.to = std::max(time.to, later.to);
        time.last = std::max(time.last, later.last);
        // The exchange above had put the later curve here, which is now empty. Further curves must
        // be compared with the joined one.
        shown[curve->target] = below;
    }
    removeEmpty(animations);
}

// Where nothing moves any more, values needn't rest: later keys would make the scene longer.
void AnimationWriter::finishCurves(Animations& animations) const
{
    std::vector<Animation*> curves;
    findCurves(animations, curves);
    double end = ZDRSceneGetEndTime(context.scene);
    // The end is that of the scene, or later if a curve still moves then. Keys beyond the clock
    // don't count: with a scene of 2 seconds, a last key at 8 and a clock that stops at 5, it is
    // 5. No curve may be without keys here. addChannel refuses such ones, and joinCurves removes
    // those it emptied.
    for (const Animation* curve : curves)
        end = std::max(end, std::min(curve->keys.times.back(), curve->clock.last));
    for (Animation* curve : curves) {
        curve->keys.endAt(end);
        // Only now, after curves were joined: it changes the target and the number of values, by
        // which joinCurves matches them.
        if (curve->turned)
            turnAboutOneAxis(*curve);
        curve->keys.unifyKinds();
    }
}

// Writing

void AnimationWriter::writeKeyframeAnimationSources(const Animation& animation) const
{
    const Keys& keys = animation.keys;
    const auto& identifier = animation.identifier;
    static constexpr const char* kTime[] = {"TIME"};
    // The endings of these identifiers are repeated in writeKeyframeAnimationSampler, and have to
    // stay the same in both.
    ZDRIOCollada::writeSource(context, identifier + "-input", kTime, "float", keys.times);
    ZDRIOCollada::writeSource(context, identifier + "-output", nameNumbers(animation),
        keys.width == 16 ? "float4x4" : "float", keys.values);

    std::vector<std::string> names;
    // In the order of the kinds' numbers, which are used as index.
    static constexpr const char* kKinds[] = {"LINEAR", "STEP", "BEZIER"};
    for (auto kind : keys.kinds)
        names.emplace_back(kKinds[kind]);
    ZDRIOCollada::writeWords(
        context, identifier + "-interpolation", "Name_array", names, "INTERPOLATION", "name");
    if (!keys.isBent())
        return;
    // A tangent has two numbers for each driven one, so three numbers need the letters A to F. The
    // eight letters are enough for four numbers, which is the most a bent curve may have here.
    static constexpr const char* kLetters[] = {"A", "B", "C", "D", "E", "F", "G", "H"};
    auto letters = std::span(kLetters).first(2 * keys.width);
    ZDRIOCollada::writeSource(context, identifier + "-intangent", letters, "float", keys.in);
    ZDRIOCollada::writeSource(context, identifier + "-outtangent", letters, "float", keys.out);
}

void AnimationWriter::writeKeyframeAnimationSampler(const Animation& animation) const
{
    Element sampler(context.text, "sampler");
    context.text.attribute("id", animation.identifier + "-sampler");
    auto write = [&](const char* semantic, const char* source) {
        ZDRIOCollada::writeInput(context, semantic, animation.identifier + source);
    };
    write("INPUT", "-input");
    write("OUTPUT", "-output");
    write("INTERPOLATION", "-interpolation");
    // The same test as for the sources, so that the sampler doesn't refer to tangents that weren't
    // written.
    if (animation.keys.isBent()) {
        write("IN_TANGENT", "-intangent");
        write("OUT_TANGENT", "-outtangent");
    }
}

void AnimationWriter::writeAnimation(const Animation& animation) const
{
    Element element(context.text, "animation");
    context.text.attribute("id", animation.identifier);
    if (!animation.name.empty())
        context.text.attribute("name", animation.name);
    // A group has only its members. Sources, sampler and channel are written for curves, in the
    // order in which the schema wants them.
    for (const auto& member : animation.members)
        writeAnimation(member);
    if (!animation.members.empty())
        return;
    writeKeyframeAnimationSources(animation);
    writeKeyframeAnimationSampler(animation);
    Element channel(context.text, "channel");
    context.text.attribute("source", "#" + animation.identifier + "-sampler");
    context.text.attribute("target", animation.target);
}

void AnimationWriter::writeClips(const std::vector<ZDRAnimationGroup*>& clips) const
{
    if (clips.empty())
        return;
    Element library(context.text, "library_animation_clips");
    for (ZDRAnimationGroup* clip : clips) {
        Element element(context.text, "animation_clip");
        context.writeEntryIDAndNameAttributes(clip);
        auto write = [&](const char* name, double seconds) {
            // The shortest text that gives the same number again, with a point whatever the
            // locale. For a double it has at most 24 characters.
            char text[32];
            context.text.attribute(name,
                std::string_view(
                    text, size_t(std::to_chars(text, std::end(text), seconds).ptr - text)));
        };
        // A clip that begins at 2 and lasts 3 seconds has the start 2 and the end 5.
        write("start", clip->timeOffset);
        write("end", clip->timeOffset + clip->duration);
        for (ZDRAnimationGroup* group : HBEach<ZDRAnimationGroup>(clip->subGroups)) {
            // A group played by several clips was collected once, but its entry remains, so each
            // of them can name it. A group that left nothing behind has an empty list.
            if (auto identifiers = written.find(static_cast<const HBObject*>(group))) {
                for (const auto& identifier : *identifiers)
                    context.writeNodeAttribute("instance_animation", identifier);
            }
        }
    }
}

void ZDRIOCollada::writeAnimations(ZDRIOColladaExportContext& context)
{
    auto groups = ZDRLibraryCopyEntriesWithKind(
        context.library, HBClassGetTypeID(kZDRAnimationGroupContextClass));
    AnimationWriter writer{context};
    std::vector<ZDRAnimationGroup*> clips;
    auto collect = [&](ZDRAnimationGroup* group, Animations& list) {
        std::ranges::move(writer.collect(group, {}), std::back_inserter(list));
    };
    // Clips name their members, which stay apart, and come before what is to be seen.
    Animations animations, others;
    // Only the groups within a clip become animations. The clip itself is written by writeClips,
    // which names them.
    for (ZDRAnimationGroup* group : HBEach<ZDRAnimationGroup>(groups)) {
        if (!ZDRAnimationGroupIsAnimationClip(group))
            continue;
        clips.push_back(group);
        for (ZDRAnimationGroup* member : HBEach<ZDRAnimationGroup>(group->subGroups))
            collect(member, animations);
    }
    // Comes second: groups that a clip already had are marked as written and give nothing here.
    for (ZDRAnimationGroup* group : HBEach<ZDRAnimationGroup>(groups)) {
        if (!ZDRAnimationGroupIsAnimationClip(group))
            collect(group, others);
    }
    // Only these are joined. Joining could remove a curve whose identifier a clip refers to.
    writer.joinCurves(others);
    // They go to the end because the last curve of a value is the one that is played.
    std::ranges::move(others, std::back_inserter(animations));
    writer.finishCurves(animations);
    // Clips are then left out as well, as they would have nothing to name.
    if (animations.empty())
        return;
    {
        // The block closes this library before that of the clips is opened, which stands beside it
        // and not in it.
        Element library(context.text, "library_animations");
        for (const auto& animation : animations)
            writer.writeAnimation(animation);
    }
    writer.writeClips(clips);
}
