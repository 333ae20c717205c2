#include "Host/Base/HBFormat.h"
#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorIO/ZDRLibrary.h"
#include "ZandorIO/collada/ZDRIOColladaAnimationsInternal.h"
#include "ZandorRuntime/Animation/ZDRAnimationChannel.h"
#include "ZandorRuntime/Animation/ZDRAnimationGroup.h"
#include "ZandorRuntime/Animation/ZDRAnimationManager.h"
#include "ZandorRuntime/Animation/ZDRKeyframeController.h"
#include "ZandorRuntime/Animation/ZDRKeyframedAnimation.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"

#include <algorithm>
#include <cmath>
#include <functional>

using Curve = ZDRIOColladaCurve;
using Target = ZDRIOColladaTarget;
using ZDRIOCollada::copyText;
using ZDRIOCollada::getAttribute;
using ZDRIOCollada::getChild;
using ZDRIOCollada::getNumbers;

// Keys

namespace {

// The sources and samplers of one <animation>, by their IDs. The first of an ID keeps it.
struct Tables {
    std::unordered_map<std::string, domSource*> sources;
    std::unordered_map<std::string, domSampler*> samplers;

    explicit Tables(domAnimation* animation)
    {
        auto& sourceElements = animation->getSource_array();
        for (size_t i = 0; i < sourceElements.getCount(); i++)
            sources.emplace(getAttribute(sourceElements[i], "id"), sourceElements[i]);
        auto& samplerElements = animation->getSampler_array();
        for (size_t i = 0; i < samplerElements.getCount(); i++)
            samplers.emplace(getAttribute(samplerElements[i], "id"), samplerElements[i]);
    }

    template <class T>
    static T* find(const std::unordered_map<std::string, T*>& elements, const daeURI& uri)
    {
        std::string_view text = uri.originalStr();
        auto found = elements.find(std::string(text.substr(text.find('#') + 1)));
        return found != elements.end() ? found->second : nullptr;
    }

    domSource* findInput(domSampler* sampler, std::string_view semantic) const
    {
        auto& inputs = sampler->getInput_array();
        for (size_t i = 0; i < inputs.getCount(); i++) {
            if (inputs[i]->getSemantic() && semantic == inputs[i]->getSemantic())
                return find(sources, inputs[i]->getSource());
        }
        return nullptr;
    }
};

} // namespace

static std::vector<double> readNumbers(domSource* source)
{
    auto list = getChild(source, "float_array");
    auto numbers = getNumbers(list);
    if (auto count = list ? static_cast<domFloat_array*>(list)->getCount() : 0)
        numbers.resize(std::min<size_t>(numbers.size(), count));
    return numbers;
}

// Those that the format leaves to the program are straight.
static Curve::Kind kindWithName(std::string_view name)
{
    return name == "STEP"   ? Curve::Step
        : name == "BEZIER"  ? Curve::Bezier
        : name == "HERMITE" ? Curve::Hermite
                            : Curve::Linear;
}

// Names that are missing are like the last one.
static std::vector<Curve::Kind> readKinds(domSource* source, size_t count)
{
    std::vector<Curve::Kind> kinds;
    auto list = getChild(source, "Name_array");
    if (list) {
        auto& names = static_cast<domName_array*>(list)->getValue();
        for (size_t i = 0; i < std::min(names.getCount(), count); i++)
            kinds.push_back(kindWithName(names[i] ? names[i] : ""));
    }
    kinds.resize(count, kinds.empty() ? Curve::Linear : kinds.back());
    return kinds;
}

// Before its first key a value rests. The runtime would go on backwards.
static void beginAtZero(Curve& curve)
{
    if (curve.times[0] <= 0)
        return;
    auto repeat = [](std::vector<double>& numbers, size_t count) {
        std::vector<double> first(numbers.begin(), numbers.begin() + ptrdiff_t(count));
        numbers.insert(numbers.begin(), first.begin(), first.end());
    };
    size_t stride = curve.stride();
    repeat(curve.values, stride);
    if (curve.isBent()) {
        repeat(curve.inTangents, 2 * stride);
        repeat(curve.outTangents, 2 * stride);
    }
    curve.times.insert(curve.times.begin(), 0);
    curve.kinds.insert(curve.kinds.begin(), Curve::Linear);
}

// One exporter writes tangents of one number for each value: how far the handle, a third of the way
// from the key, lies above or below it.
static void addTimesToTangents(Curve& curve)
{
    size_t last = curve.times.size() - 1, stride = curve.stride();
    std::vector<double> in, out;
    for (size_t i = 0; i < curve.values.size(); i++) {
        size_t key = i / stride;
        double time = curve.times[key];
        double before = key ? time - curve.times[key - 1] : 0;
        double after = key < last ? curve.times[key + 1] - time : 0;
        in.insert(in.end(), {time - before / 3, curve.values[i] - curve.inTangents[i]});
        out.insert(out.end(), {time + after / 3, curve.values[i] + curve.outTangents[i]});
    }
    curve.inTangents = std::move(in);
    curve.outTangents = std::move(out);
    std::ranges::replace(curve.kinds, Curve::Hermite, Curve::Linear);
}

static std::optional<Curve> readCurve(domSampler* sampler, const Tables& tables)
{
    Curve curve;
    curve.times = readNumbers(tables.findInput(sampler, "INPUT"));
    curve.values = readNumbers(tables.findInput(sampler, "OUTPUT"));
    size_t count = curve.times.size();
    if (!count || curve.values.empty())
        return std::nullopt;
    if (curve.values.size() % count) {
        ZDRIOLogWarn("inconsistent keyframe length\n");
        return std::nullopt;
    }
    if (!std::ranges::all_of(curve.times, [](double time) { return std::isfinite(time); })
        || !std::ranges::is_sorted(curve.times)) {
        ZDRIOLogWarn("Found an animation whose times don't ascend, leaving it out");
        return std::nullopt;
    }
    curve.kinds = readKinds(tables.findInput(sampler, "INTERPOLATION"), count);
    auto in = tables.findInput(sampler, "IN_TANGENT"),
         out = tables.findInput(sampler, "OUT_TANGENT");
    bool isBent = in && out
        && std::ranges::any_of(curve.kinds, [](Curve::Kind kind) { return kind >= Curve::Bezier; });
    if (isBent) {
        curve.inTangents = readNumbers(in);
        curve.outTangents = readNumbers(out);
        if (curve.inTangents.size() == curve.values.size()
            && curve.outTangents.size() == curve.values.size())
            addTimesToTangents(curve);
        isBent = curve.inTangents.size() == 2 * curve.values.size()
            && curve.outTangents.size() == 2 * curve.values.size();
        if (!isBent)
            ZDRIOLogErr("invalid tangent buffer length");
    }
    if (!isBent)
        curve.straighten();
    beginAtZero(curve);
    return curve;
}

// What is driven

static std::vector<ZDREntity*> findObjects(daeElement* element, const ZDRIOColladaImport& import)
{
    auto copy = [](const auto& found) {
        return std::vector<ZDREntity*>(found->second.begin(), found->second.end());
    };
    if (auto found = import.nodes.find(element); found != import.nodes.end())
        return copy(found);
    if (auto found = import.weights.find(element); found != import.weights.end())
        return copy(found);
    if (auto found = import.materials.find(element); found != import.materials.end())
        return copy(found);
    auto entry = HBCast<ZDREntity>(ZDRLibraryGetEntryWithUniqueID(
        import.library, ZDRIO_COLLADA_CreateUniqueIDForEntity(element).get()));
    return entry ? std::vector{entry} : std::vector<ZDREntity*>();
}

static HBObject* findEntry(ZDRLibrary* library, HBString* identifier)
{
    auto entry = ZDRLibraryGetEntryWithUniqueID(library, identifier);
    return entry ? entry : ZDRLibraryGetEntryWithDocumentID(library, identifier);
}

// The ID by which key paths find an object. What an element has become several times shares one:
// all but the first get their own. `number` tells them apart.
static HBString* identify(ZDREntity* entity, size_t number, const ZDRIOColladaImport& import)
{
    HBRef<HBString> own = ZDREntityGetID(entity);
    if (own && !own->isEmpty() && findEntry(import.library, own) == entity)
        return ZDREntityGetID(entity);
    std::string base(own && !own->isEmpty() ? own->text() : "animated");
    auto database = import.documents.dae().getDatabase();
    HBRef<HBString> free;
    do
        free = HBStringCreate(base + "-" + std::to_string(++number));
    while (
        findEntry(import.library, free) || !database->idLookup(std::string(free->text())).empty());
    int64_t entryID = ZDRLibraryAddEntry(import.library, entity);
    ZDRLibraryTrackID(import.library, free, entryID, entity);
    return ZDREntityGetID(entity);
}

// Groups

static double findLongest(const ZDRAnimationGroup* group)
{
    double longest = 0;
    for (ZDRAnimationChannel* member : HBEach<ZDRAnimationChannel>(group->channels)) {
        if (auto animation = member->animation.get())
            longest = std::max(longest, animation->duration);
    }
    for (ZDRAnimationGroup* member : HBEach<ZDRAnimationGroup>(group->subGroups))
        longest = std::max(longest, findLongest(member));
    return longest;
}

namespace {

struct AnimationReader {
    ZDRScene* scene;
    ZDRIOColladaImport& import;
    // By node, in the order in which they are found. What drives a node is played together, unless
    // it belongs to different clips.
    using Clips = std::vector<size_t>;
    std::vector<std::pair<domNode*, ZDRIOColladaMovements>> movements{};
    std::map<std::pair<domNode*, Clips>, size_t> places{}; // in there

    HBRef<ZDRAnimationGroup> readGroup(
        domAnimation* animation, bool isTopLevel, size_t index, Clips clips = {});
    void nameGroup(
        domAnimation* animation, bool isTopLevel, size_t index, ZDRAnimationGroup* group);
    void readChannel(
        domChannel* channel, const Tables& tables, const Clips& clips, ZDRAnimationGroup* group);

    void addChannels(const Target& target, const std::vector<std::string>& words,
        const std::function<HBRef<ZDRKeyframeController>(ZDRBaseType)>& createController,
        ZDRAnimationGroup* group);
    void addValue(const Target& target, Curve curve, ZDRAnimationGroup* group);
    void addMovements(domNode* node, ZDRIOColladaMovements& movements);
    void addMovement(ZDRIOColladaMovement& movement);
    void play(ZDRAnimationGroup* group, size_t index);
    void makeClip(const ZDRIOColladaClip& clip);
};

// Each object has a channel of its own. They share the keys.
void AnimationReader::addChannels(const Target& target, const std::vector<std::string>& words,
    const std::function<HBRef<ZDRKeyframeController>(ZDRBaseType)>& createController,
    ZDRAnimationGroup* group)
{
    static constexpr size_t kMaximumChannels = 1'000'000;
    HBRef<ZDRKeyframeController> controller;
    auto objects = findObjects(target.object, import);
    for (size_t i = 0; i < objects.size(); i++) {
        if (import.channelCount++ >= kMaximumChannels) {
            if (import.warnings.insert("channels").second)
                ZDRIOLogWarn("The document animates too many objects, leaving out the others");
            return;
        }
        auto path = HBMutableArrayCreate();
        path->append(
            HBStringCreate("/" + std::string(identify(objects[i], i, import)->text())).get());
        for (const auto& word : words)
            path->append(HBStringCreate(word).get());
        auto channel = ZDRAnimationChannelCreate();
        ZDRAnimationChannelSetTargetPath(channel, path);
        ZDRAnimationChannelSetSID(channel, copyText(target.sid).get());
        auto place = ZDRModelTargetCreateWithLibraryAndAnimationChannel(import.library, channel);
        if (place && !controller)
            controller = createController(place->baseType);
        if (!place || !controller)
            return;
        auto animation = ZDRKeyframedAnimationCreate();
        ZDRKeyframedAnimationSetController(animation, controller);
        ZDRAnimationSetFillModeMask(animation, kZDRFillModeBoth);
        ZDRAnimationChannelSetAnimation(channel, animation);
        ZDRAnimationGroupAppendAnimationChannel(group, channel);
    }
}

// The runtime's matrices have the translation in the last row.
static void transposeMatrices(Curve& curve)
{
    for (size_t i = 0; i < curve.values.size(); i += 16) {
        double* m = &curve.values[i];
        for (int row = 0; row < 4; row++) {
            for (int column = 0; column < row; column++)
                std::swap(m[4 * row + column], m[4 * column + row]);
        }
        m[3] = m[7] = m[11] = 0;
        m[15] = 1;
    }
}

// A colour or another value that no transformation element has.
void AnimationReader::addValue(const Target& target, Curve curve, ZDRAnimationGroup* group)
{
    if (target.convert)
        curve.convert(target.convert);
    auto add = [&](const std::vector<std::string>& words, const Curve& part) {
        addChannels(
            target, words,
            [&](ZDRBaseType type) { return ZDRIO_COLLADA_CreateController(part, type); }, group);
    };
    if (curve.stride() > 4) // its numbers have no names
        curve.straighten();
    if (curve.stride() == 16)
        transposeMatrices(curve);
    bool isColor =
        !target.words.empty() && target.words.back().ends_with("olor") && curve.stride() > 1;
    if (!curve.bendsApart() && !(isColor && curve.isBent())) // the runtime bends no whole colours
        return add(target.words, curve);
    for (size_t i = 0; i < curve.stride(); i++) {
        auto words = target.words;
        words.emplace_back(1, (isColor ? "rgba" : "xyzw")[i]);
        add(words, curve.ofNumber(i));
    }
}

void AnimationReader::readChannel(
    domChannel* channel, const Tables& tables, const Clips& clips, ZDRAnimationGroup* group)
{
    auto target = import.targets.find(channel);
    auto sampler = Tables::find(tables.samplers, channel->getSource());
    auto curve =
        sampler && target != import.targets.end() ? readCurve(sampler, tables) : std::nullopt;
    if (!curve)
        return;
    if (!target->second.transformation)
        return addValue(target->second, std::move(*curve), group);
    std::string_view kind = target->second.transformation->getElementName();
    int component = target->second.component;
    size_t expected = component >= 0 ? 1 : kind == "matrix" ? 16 : kind == "rotate" ? 4 : 3;
    if (curve->stride() != expected) {
        ZDRIOLogWarn("inconsistent keyframe length\n");
        return;
    }
    if (kind == "rotate" && (component < 0 || component == 3))
        curve->convertToRadians(component < 0 ? 3 : 0);
    auto node = static_cast<domNode*>(target->second.object);
    auto [place, isNew] = places.emplace(std::pair(node, clips), movements.size());
    if (isNew)
        movements.emplace_back(node, ZDRIOColladaMovements());
    auto& all = movements[place->second].second;
    if (curve->bendsApart()) {
        bool isMatrix = expected == 16;
        for (int i = 0; i < (isMatrix ? 12 : int(expected)); i++) // the last row never changes
            all.push_back({&target->second, isMatrix ? 4 * (i % 4) + i / 4 : i,
                curve->ofNumber(size_t(i)), group});
        return;
    }
    if (expected == 16)
        transposeMatrices(*curve);
    all.push_back({&target->second, component, std::move(*curve), group});
}

// The parts of a node's own transform.
void AnimationReader::addMovement(ZDRIOColladaMovement& movement)
{
    auto& [target, component, curve, group] = movement;
    std::string_view kind = target->transformation->getElementName();
    std::vector<std::string> words;
    if (kind == "matrix") {
        words = {"transform"};
        if (component >= 0)
            words.push_back(
                "m" + std::to_string(component / 4 + 1) + std::to_string(component % 4 + 1));
    } else if (kind != "rotate") {
        words = {kind == "scale" ? "scale" : "translation"};
        if (component >= 0)
            words.emplace_back(1, "xyz"[component]);
    } else if (char axis = ZDRIO_COLLADA_GetRotationAxis(target->transformation)) {
        words = {"rotation", "euler", std::string(1, axis)};
    } else {
        // Without its axis an angle would lose it at 0.
        words = {"rotation", "axisAngle"};
        auto axisAndAngle = getNumbers(target->transformation);
        axisAndAngle.resize(4);
        std::vector<double> values;
        for (double angle : curve.values) {
            axisAndAngle[3] = angle;
            values.insert(values.end(), axisAndAngle.begin(), axisAndAngle.end());
        }
        curve.values = std::move(values);
    }
    addChannels(
        *target, words,
        [&](ZDRBaseType type) { return ZDRIO_COLLADA_CreateController(curve, type); }, group);
}

void AnimationReader::addMovements(domNode* node, ZDRIOColladaMovements& all)
{
    auto found = import.nodes.find(node);
    if (found == import.nodes.end())
        return;
    auto resting = ZDRNodeGetTransform(found->second.front());
    if (!ZDRTransformsGetSourceIsNotAnimatable(resting)
        && ZDRIO_COLLADA_CanMoveByParts(node, resting, all)) {
        for (auto& movement : all)
            addMovement(movement);
    } else if (auto controller = ZDRIO_COLLADA_CreateSampledController(node, all, import)) {
        addChannels(
            *all.front().target, {"transform", "matrix"}, [&](ZDRBaseType) { return controller; },
            all.front().group);
    }
}

void AnimationReader::nameGroup(
    domAnimation* animation, bool isTopLevel, size_t index, ZDRAnimationGroup* group)
{
    ZDRIO_COLLADA_ReadEntityID(animation, group);
    ZDRAnimationSetName(group, copyText(getAttribute(animation, "name")).get());
    std::string name = getAttribute(animation, "id");
    if (name.empty() && isTopLevel && !animation->getId()) {
        std::string file = animation->getDocumentURI()->pathFileBase();
        name = (file.empty() ? "animation" : file) + "-" + std::to_string(index + 1);
    }
    ZDRLibraryAddEntryWithUniqueID(import.library,
        ZDRIO_COLLADA_CreateUniqueIDForEntity(animation).get(),
        name.empty() ? nullptr : name.c_str(), group);
    // Exporters that name no animations name what samples them.
    auto& samplers = animation->getSampler_array();
    bool isOnly = animation->getChannel_array().getCount() == 1;
    for (size_t i = 0; getAttribute(animation, "id").empty() && isOnly && i < samplers.getCount();
         i++) {
        if (std::string other = getAttribute(samplers[i], "id"); !other.empty())
            name = other;
    }
    if (!name.empty())
        ZDRAnimationSetName(group, HBStringCreate(name).get());
}

HBRef<ZDRAnimationGroup> AnimationReader::readGroup(
    domAnimation* animation, bool isTopLevel, size_t index, Clips clips)
{
    auto group = ZDRAnimationGroupCreate();
    ZDRAnimationSetFillModeMask(group, kZDRFillModeBoth);
    nameGroup(animation, isTopLevel, index, group);
    if (auto own = import.clipsOfAnimations.find(animation); own != import.clipsOfAnimations.end())
        clips.insert(clips.end(), own->second.begin(), own->second.end());
    Tables tables(animation);
    auto& channels = animation->getChannel_array();
    for (size_t i = 0; i < channels.getCount(); i++)
        readChannel(channels[i], tables, clips, group);
    auto& members = animation->getAnimation_array();
    for (size_t i = 0; i < members.getCount(); i++)
        ZDRAnimationGroupAppendSubGroup(group, readGroup(members[i], false, index, clips).get());
    return group;
}

void AnimationReader::play(ZDRAnimationGroup* group, size_t index)
{
    auto copy = HBCast<ZDRAnimationGroup>(ZDRAnimationCreateCopy(group));
    ZDRAnimationSetIsSceneTimeBased(copy, true);
    ZDRAnimationSetRemoveOnCompletion(copy, false);
    if (!ZDRAnimationGetName(copy))
        ZDRAnimationSetName(copy, HBStringCreateWithFormat("unnamed animation #%d", index).get());
    ZDRAnimationManagerAddAnimationGroupToSceneForKey(
        ZDRSceneGetAnimationManager(scene), copy, scene, import.library, ZDRAnimationGetName(copy));
}

void AnimationReader::makeClip(const ZDRIOColladaClip& clip)
{
    auto group = ZDRAnimationGroupCreate();
    ZDRAnimationGroupSetIsAnimationClip(group, true);
    ZDRAnimationSetFillModeMask(group, kZDRFillModeBoth);
    auto name = copyText(clip.name.empty() ? clip.id : clip.name);
    if (name)
        ZDREntitySetID(group, name);
    ZDRLibraryAddEntry(import.library, group);
    for (size_t i = 0; i < clip.animations.size(); i++) {
        auto member = HBCast<ZDRAnimationGroup>(ZDRLibraryGetEntryWithUniqueID(
            import.library, ZDRIO_COLLADA_CreateUniqueIDForEntity(clip.animations[i]).get()));
        if (member)
            ZDRAnimationGroupAppendSubGroup(group, member);
        else
            ZDRIOLogErr("failed to resolve referenced animation %@ at index %ld", name, int64_t(i));
    }
    ZDRAnimationSetName(group, name);
    ZDRAnimationSetTimeOffset(group, clip.start);
    // Without an end it is as long as what it plays.
    double end = clip.end > clip.start ? clip.end : findLongest(group);
    ZDRAnimationSetDuration(group, std::max(end - clip.start, 0.0));
}

} // namespace

void ReadAnimationClipLibrary(domLibrary_animation_clips* clipLibrary, ZDRIOColladaImport& import)
{
    auto& clips = clipLibrary->getAnimation_clip_array();
    for (size_t i = 0; i < clips.getCount(); i++) {
        ZDRIOColladaClip clip{getAttribute(clips[i], "id"), getAttribute(clips[i], "name"),
            clips[i]->getStart(), clips[i]->getEnd(), {}};
        auto& instances = clips[i]->getInstance_animation_array();
        for (size_t k = 0; k < instances.getCount(); k++) {
            if (auto animation = ZDRIOCollada::resolve<domAnimation>(instances[k]->getUrl())) {
                clip.animations.push_back(animation);
                import.clipsOfAnimations[animation].push_back(import.clips.size());
            }
        }
        import.clips.push_back(std::move(clip));
    }
}

void ReadAnimationLibraries(const std::vector<domLibrary_animations*>& libraries, ZDRScene* scene,
    ZDRIOColladaImport& import)
{
    AnimationReader reader{scene, import};
    std::vector<std::pair<domAnimation*, HBRef<ZDRAnimationGroup>>> groups;
    for (auto library : libraries) {
        auto& animations = library->getAnimation_array();
        for (size_t i = 0; i < animations.getCount(); i++)
            groups.emplace_back(animations[i], reader.readGroup(animations[i], true, i));
    }
    for (auto& [node, movements] : reader.movements)
        reader.addMovements(node, movements);
    for (size_t i = 0; i < groups.size(); i++) {
        auto& [animation, group] = groups[i];
        if (double duration = findLongest(group); duration != 0)
            ZDRAnimationSetDuration(group, duration);
        if (!import.clipsOfAnimations.contains(animation))
            reader.play(group, i);
    }
    for (const auto& clip : import.clips)
        reader.makeClip(clip);
}
