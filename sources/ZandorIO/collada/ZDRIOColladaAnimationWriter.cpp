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
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Model/ZDRModelPath.h"
#include "ZandorRuntime/Model/ZDRModelTarget.h"

#include <algorithm>
#include <numbers>

using ZDRIOCollada::createXSNameStringFromString;
using ZDRIOCollada::Element;
using ZDRIOCollada::Keys;

static constexpr double kDegrees = 180 / std::numbers::pi;

// What is driven

namespace {

// Where a value stands in the document.
struct Place {
    std::string element;           // the identifier of the one that holds it
    const void* address = nullptr; // of what has the scoped identifier, or null
    std::string component{};       // ".X", "(3)(0)"
};

using Context = ZDRIOColladaExportContext;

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

std::optional<Place> Finder::refuse(const char* reason) const
{
    context.ZDRIOError(reason);
    return std::nullopt;
}

bool Finder::choose(ZDRTransforms* transforms, Context::Mode mode) const
{
    Context::Mode& chosen = context.transformModes[transforms];
    if (!chosen)
        chosen = mode;
    if (chosen != mode)
        refuse("can't mix animated matrix and affine tranforms for a single node transform");
    return chosen == mode;
}

bool Finder::choose(ZDRTransforms* transforms, Context::Rotation rotation) const
{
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
    bool isEuler = ZDRMemberHolds(parts->euler, value.address);
    if (!isEuler && !ZDRMemberHolds(parts->axisAngle, value.address)
        && !ZDRMemberHolds(parts->quaternion, value.address))
        return refuse("transform animation not supported");
    if (!choose(transforms, isEuler ? Context::kEuler : Context::kAxisAngle))
        return std::nullopt;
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
    for (const ZDREffectSlot* slot : profile->slots) {
        if (slot && ZDRMemberHolds(slot->color, value.address))
            return Place{identifier, &slot->color,
                componentOf(slot->color, value, {".R", ".G", ".B", ".A"})};
        ZDRTransforms* transform = slot ? slot->imageTransform.get() : nullptr;
        if (transform && value.owner == transform && value.address == &transform->matrix
            && value.baseType == kZDRBaseTypeMatrix4x4)
            return Place{identifier, &transform->matrix};
    }
    return value.owner == profile || value.owner == material || HBCast<ZDREffectSlot>(value.owner)
        ? std::optional(Place{identifier, value.address})
        : std::nullopt;
}

// None, after an error line, for what a document can't animate.
std::optional<Place> Finder::copyComponentForAddress() const
{
    if (auto transforms = HBCast<ZDRTransforms>(value.owner);
        transforms && ZDRTransformsGetParent(transforms))
        return findInTransforms(transforms);
    if (auto profile = HBCast<ZDREffectCommonProfile>(value.owner); profile && profile->material)
        return findInMaterial(profile->material);
    if (auto slot = HBCast<ZDREffectSlot>(value.owner))
        return slot->profile && slot->profile->material ? findInMaterial(slot->profile->material)
                                                        : refuse("animation not supported");
    if (auto material = HBCast<ZDRMaterial>(value.owner))
        return findInMaterial(material);
    if (HBCast<ZDRTransforms>(value.owner)) { // it moves a picture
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
    std::string identifier, name{};
    std::string target{};
    bool isColor = false;
    Keys keys{};
    std::vector<Animation> members{};
};
using Animations = std::vector<Animation>;

struct AnimationWriter {
    Context& context;
    HBTable<const HBObject*, std::vector<std::string>> written{}; // what stands for each group

    ZDRModelInfo resolve(const ZDRAnimationChannel* channel) const;
    void addChannel(const ZDRAnimationChannel* channel, const ZDRAnimation* namesake,
        const ZDRIOCollada::KeyClock& clock, Animations& animations) const;
    void add(const ZDRModelInfo& value, Keys keys, const std::string& identifier,
        const std::string& name, Animations& animations) const;
    void addRotation(ZDRTransforms* transforms, Animation& animation) const;
    Animations collect(ZDRAnimationGroup* group, const ZDRIOCollada::KeyClock& clock);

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
    auto first = path ? path->at<HBString>(0) : nullptr;
    if (!first)
        return {};
    HBRef<HBObject> root = ZDRAnimationChannelGetTargetRoot(channel);
    bool isRooted = first->text().size() > 1 && first->hasPrefix("/");
    if (!root)
        root = !isRooted && channel->target ? channel->target->target.get() : context.scene;
    auto place = ZDRHBTypeGetModelInfoAtSplittedPath(root, path, context.library, false);
    return place.address ? place : ZDRHBTypeGetModelInfoAtSplittedPath(root, path, nullptr, false);
}

// Other programs know turns about one axis only. So only the angle is driven where it stays.
void AnimationWriter::addRotation(ZDRTransforms* transforms, Animation& animation) const
{
    Keys& keys = animation.keys;
    auto axisOf = [](const double* rotation) -> ZDRVector3 {
        ZDRVector3 axis{rotation[0], rotation[1], rotation[2]};
        ZDRVector3Normalize(&axis);
        return axis;
    };
    const auto& rest = ZDRTransformsGetAxisAngleRotation(transforms);
    ZDRVector3 axis = rest.w != 0 ? axisOf(&rest.x) : ZDRVector3();
    bool isShared = true;
    for (size_t i = 0; i < keys.values.size(); i += 4) {
        ZDRVector3 other = axisOf(&keys.values[i]);
        if (ZDRVector3IsZero(axis))
            axis = other;
        isShared &= ZDRVector3IsZero(other) || ZDRVector3Length(axis - other) < 1e-9;
    }
    keys.convert([](size_t number, double v) { return number == 3 ? v * kDegrees : v; });
    if (!isShared || ZDRVector3IsZero(axis) || context.rotationAxes.contains(transforms))
        return;
    context.rotationAxes.set(transforms, {axis.x, axis.y, axis.z, 0});
    keys = keys.ofNumbers(3, 1);
    animation.target += ".ANGLE";
}

// Documents multiply matrices from the other side.
static void transpose(Keys& keys)
{
    for (size_t i = 0; i < keys.values.size(); i += 16) {
        for (size_t row = 0; row < 4; row++) {
            for (size_t column = 0; column < row; column++)
                std::swap(keys.values[i + 4 * row + column], keys.values[i + 4 * column + row]);
        }
    }
}

// Where a document has other numbers for the same.
static void translate(const ZDRModelInfo& value, Keys& keys)
{
    auto profile = HBCast<ZDREffectCommonProfile>(value.owner);
    auto light = HBCast<ZDRLight>(value.owner);
    auto node = HBCast<ZDRNode>(value.owner);
    if (keys.width == 16)
        transpose(keys);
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
    if (!slot || !slot->profile || !ZDRIOCollada::isWritten(slot->profile, &slot->color))
        return;
    auto moved = ZDREffectSlotCreate(nullptr, slot->property);
    moved->color = slot->color;
    moved->intensity = slot->intensity;
    auto show = [&](size_t component, float& driven, double number) {
        driven = float(number);
        ZDRColor4 shown = ZDREffectSlotGetColorWithIntensity(moved);
        return double((&shown.r)[component]);
    };
    if (value.address == &slot->intensity) {
        keys = keys.repeated(4);
        keys.convert([&](size_t i, double number) { return show(i, moved->intensity, number); });
        value = {slot, &slot->color, kZDRBaseTypeColor4};
    } else if (ZDRMemberHolds(slot->color, value.address) && slot->intensity != 1) {
        auto first = size_t(static_cast<float*>(value.address) - &slot->color.r);
        keys.convert([&](size_t i, double number) {
            return show(first + i, (&moved->color.r)[first + i], number);
        });
    }
}

void AnimationWriter::add(const ZDRModelInfo& value, Keys keys, const std::string& identifier,
    const std::string& name, Animations& animations) const
{
    auto transforms = HBCast<ZDRTransforms>(value.owner);
    ZDRTransforms::Parts* parts = transforms ? transforms->parts.get() : nullptr;
    if (parts && value.address == &parts->euler && value.baseType == kZDRBaseTypeVector3) {
        double* angles = &parts->euler.x;
        for (size_t i = 0; i < 3; i++)
            add({transforms, angles + i, kZDRBaseTypeDouble}, keys.ofNumbers(i, 1),
                i ? context.takeFreeID(identifier) : identifier, name, animations);
        return;
    }
    auto place = Finder{context, value}.copyComponentForAddress();
    if (!place)
        return;
    Animation animation{identifier, name};
    animation.isColor = value.baseType == kZDRBaseTypeColor4;
    animation.keys = std::move(keys);
    animation.target = place->element;
    if (place->address)
        animation.target += "/" + context.copySIDForAddress(value.owner, place->address);
    animation.target += place->component;

    if (parts && place->address == &parts->axisAngle && place->component.empty()) {
        addRotation(transforms, animation);
    } else if (place->component == ".ANGLE") {
        animation.keys.convert([](size_t, double angle) { return angle * kDegrees; });
    } else {
        translate(value, animation.keys);
    }
    animations.push_back(std::move(animation));
}

void AnimationWriter::addChannel(const ZDRAnimationChannel* channel, const ZDRAnimation* namesake,
    const ZDRIOCollada::KeyClock& clock, Animations& animations) const
{
    auto animation = HBCast<ZDRKeyframedAnimation>(channel->animation);
    if (!animation)
        return;
    ZDRModelInfo value = resolve(channel);
    double speed = animation->speed != 0 ? std::abs(animation->speed) : 1;
    Keys keys = value.address ? ZDRIOCollada::copyKeys(animation, value,
                    {clock.start + clock.scale * animation->beginTime, clock.scale / speed})
                              : Keys();
    if (keys.times.empty()) {
        ZDRLogWarn(
            "ZDRIO(warn) _writeAnimationChannel: animation not supported - won't be exported\n");
        return;
    }
    // Keys of a length that the value doesn't have are for another one.
    if (size_t(ZDRBaseTypeGetComponentCount(value.baseType)) != keys.width)
        return;
    applyIntensity(value, keys);
    auto identifier = xmlNameOf(namesake, true);
    if (context.invalidID(identifier)) {
        context.forgetID(animation); // several channels may play it
        identifier = context.copyIDForEntity(animation);
    } else {
        context.takenIDs.set(identifier);
    }
    auto name = xmlNameOf(animation);
    add(value, std::move(keys), identifier, name.empty() ? xmlNameOf(namesake) : name, animations);
}

// A group with one member has no element of its own. What can't be written leaves nothing behind.
Animations AnimationWriter::collect(ZDRAnimationGroup* group, const ZDRIOCollada::KeyClock& clock)
{
    if (context.written.contains(group))
        return {};
    context.written.set(group);
    double speed = group->speed != 0 ? std::abs(group->speed) : 1;
    ZDRIOCollada::KeyClock inside{
        clock.start + clock.scale * group->beginTime, clock.scale / speed};
    bool isDiscarded = group->channels->count() + group->subGroups->count() == 1;
    Animations members;
    for (ZDRAnimationChannel* channel : HBEach<ZDRAnimationChannel>(group->channels))
        addChannel(channel, isDiscarded ? group : channel->animation.get(), inside, members);
    for (ZDRAnimationGroup* subGroup : HBEach<ZDRAnimationGroup>(group->subGroups)) {
        for (auto& member : collect(subGroup, inside))
            members.push_back(std::move(member));
    }
    if (!isDiscarded && !members.empty()) {
        Animation whole{context.copyIDForEntity(group), xmlNameOf(group)};
        whole.members = std::move(members);
        members.clear();
        members.push_back(std::move(whole));
    }
    auto& identifiers = written[static_cast<const HBObject*>(group)];
    for (const auto& member : members)
        identifiers.push_back(member.identifier);
    return members;
}

// Writing

// Other programs take one number for each name, and tell by it what the number is.
static std::vector<const char*> nameNumbers(const Animation& animation)
{
    static constexpr const char *kColor[] = {"R", "G", "B", "A"},
                                *kVector[] = {"X", "Y", "Z", "ANGLE"};
    const std::string& target = animation.target;
    size_t width = animation.keys.width, dot = target.find('.', target.rfind('/'));
    if (dot != std::string::npos)
        return {target.c_str() + dot + 1};
    if (width == 1 || width > 4)
        return {"TRANSFORM"};
    auto names = animation.isColor ? kColor : kVector;
    return {names, names + width};
}

void AnimationWriter::writeKeyframeAnimationSources(const Animation& animation) const
{
    const Keys& keys = animation.keys;
    const auto& identifier = animation.identifier;
    static constexpr const char* kTime[] = {"TIME"};
    ZDRIOCollada::writeSource(context, identifier + "-input", kTime, "float", keys.times);
    ZDRIOCollada::writeSource(context, identifier + "-output", nameNumbers(animation),
        keys.width == 16 ? "float4x4" : "float", keys.values);

    std::vector<std::string> names;
    static constexpr const char* kKinds[] = {"LINEAR", "STEP", "BEZIER"};
    for (auto kind : keys.kinds)
        names.emplace_back(kKinds[kind]);
    ZDRIOCollada::writeWords(
        context, identifier + "-interpolation", "Name_array", names, "INTERPOLATION", "name");
    if (!keys.isBent())
        return;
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
            char text[32];
            context.text.attribute(name,
                std::string_view(
                    text, size_t(std::to_chars(text, std::end(text), seconds).ptr - text)));
        };
        write("start", clip->timeOffset);
        write("end", clip->timeOffset + clip->duration);
        for (ZDRAnimationGroup* group : HBEach<ZDRAnimationGroup>(clip->subGroups)) {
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
    Animations animations;
    std::vector<ZDRAnimationGroup*> clips;
    auto collect = [&](ZDRAnimationGroup* group) {
        for (auto& animation : writer.collect(group, {}))
            animations.push_back(std::move(animation));
    };
    for (ZDRAnimationGroup* group : HBEach<ZDRAnimationGroup>(groups)) {
        if (!ZDRAnimationGroupIsAnimationClip(group)) {
            collect(group);
            continue;
        }
        clips.push_back(group);
        for (ZDRAnimationGroup* member : HBEach<ZDRAnimationGroup>(group->subGroups))
            collect(member);
    }
    if (animations.empty())
        return;
    {
        Element library(context.text, "library_animations");
        for (const auto& animation : animations)
            writer.writeAnimation(animation);
    }
    writer.writeClips(clips);
}
