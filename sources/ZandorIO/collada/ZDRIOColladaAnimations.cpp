/*
 * Turns COLLADA animation elements into the runtime's animation groups, channels and keyframe
 * controllers. Each animation becomes a group. Its samplers are read into keys, and its channels
 * find their objects through the targets gathered in the import. Keys for plain values become
 * runtime channels at once, while those for node transformations are collected by node and turned
 * into channels after the last library has been read. Then groups get their durations and are
 * either played in the scene or put together into clips. The clip libraries have to be read before
 * the animation libraries, which look up the clips of each animation.
 */
#include "Host/Base/HBFormat.h"
#include "Host/Base/HBURL.h"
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
#include <numbers>

using Target = ZDRIOColladaTarget;
using ZDRIOCollada::copyText;
using ZDRIOCollada::getAttribute;
using ZDRIOCollada::getChild;
using ZDRIOCollada::getNumbers;
using ZDRIOCollada::Keys;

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

    // References have identifiers escaped, and some tools escape both.
    template <class T>
    static T* find(const std::unordered_map<std::string, T*>& elements, const daeURI& uri)
    {
        // Cuts all up to the '#', so "file.dae#a%20b" leaves "a%20b". Without a '#', npos + 1
        // wraps round to 0 and nothing is cut.
        std::string identifier = uri.originalStr();
        identifier.erase(0, identifier.find('#') + 1);
        // The decoded form goes first: "a%20b" looks for "a b", and only if there is none for
        // "a%20b" itself.
        auto found = elements.find(HBURLDecode(identifier));
        if (found == elements.end())
            found = elements.find(identifier);
        return found != elements.end() ? found->second : nullptr;
    }

    // The first input with this semantic decides. If its source isn't in the tables the result is
    // null, even if a later input would match.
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
    // The declared count can only shorten the list: 12 numbers with a count of 10 become 10, and 8
    // stay 8. A count that is missing or 0 leaves all of them.
    if (auto count = list ? static_cast<domFloat_array*>(list)->getCount() : 0)
        numbers.resize(std::min<size_t>(numbers.size(), count));
    return numbers;
}

// Those that the format leaves to the program are straight.
static Keys::Kind kindWithName(std::string_view name)
{
    return name == "STEP"   ? Keys::Step
        : name == "BEZIER"  ? Keys::Bezier
        : name == "HERMITE" ? Keys::Hermite
                            : Keys::Linear;
}

// Names that are missing are like the last one.
static std::vector<Keys::Kind> readKinds(domSource* source, size_t count)
{
    // The result has exactly `count` kinds, one for each key. Names beyond that are ignored: with
    // 4 keys, STEP BEZIER gives Step and three times Bezier. Without any names all are Linear.
    std::vector<Keys::Kind> kinds;
    auto list = getChild(source, "Name_array");
    if (list) {
        auto& names = static_cast<domName_array*>(list)->getValue();
        for (size_t i = 0; i < std::min(names.getCount(), count); i++)
            kinds.push_back(kindWithName(names[i] ? names[i] : ""));
    }
    kinds.resize(count, kinds.empty() ? Keys::Linear : kinds.back());
    return kinds;
}

// Before its first key a value rests. The runtime would go on backwards.
static void beginAtZero(Keys& keys)
{
    // Needs at least one key, which readKeys has checked. Times 1 2 with values 5 7 become 0 1 2
    // with 5 5 7, so that the value stays at 5 for the first second.
    if (keys.times[0] <= 0)
        return;
    // The numbers are copied out first, because a vector can't insert a range of its own elements
    // into itself.
    auto repeat = [](std::vector<double>& numbers, size_t count) {
        std::vector<double> first(numbers.begin(), numbers.begin() + ptrdiff_t(count));
        numbers.insert(numbers.begin(), first.begin(), first.end());
    };
    size_t stride = keys.width;
    repeat(keys.values, stride);
    // A tangent has a time and a value for each number, so one key takes up twice the stride here.
    // All lists must grow by the same one key to stay in step.
    if (keys.isBent()) {
        repeat(keys.in, 2 * stride);
        repeat(keys.out, 2 * stride);
    }
    keys.times.insert(keys.times.begin(), 0);
    keys.kinds.insert(keys.kinds.begin(), Keys::Linear);
}

// One exporter writes tangents of one number for each value: how far the handle, a third of the way
// from the key, lies above or below it.
static void addTimesToTangents(Keys& keys)
{
    // For keys at 0, 3 and 6 seconds, the middle one with value 10, in 2 and out 1 gets the
    // handles (2, 8) and (4, 11). The first key has no time before it and the last none after it,
    // so those handles stay at the key's own time.
    size_t last = keys.times.size() - 1, stride = keys.width;
    // These are separate lists because the loop still reads the old tangents, which have half as
    // many numbers.
    std::vector<double> in, out;
    for (size_t i = 0; i < keys.values.size(); i++) {
        size_t key = i / stride;
        double time = keys.times[key];
        double before = key ? time - keys.times[key - 1] : 0;
        double after = key < last ? keys.times[key + 1] - time : 0;
        in.insert(in.end(), {time - before / 3, keys.values[i] - keys.in[i]});
        out.insert(out.end(), {time + after / 3, keys.values[i] + keys.out[i]});
    }
    keys.in = std::move(in);
    keys.out = std::move(out);
    std::ranges::replace(keys.kinds, Keys::Hermite, Keys::Linear);
}

// Gives nothing if there are no times or values, if the values can't be shared out evenly among
// the times, or if the times are unusable. Otherwise the width is the count of numbers for each
// key: 3 times and 9 values make it 3. Bad tangents don't cost the animation, only its curves.
static std::optional<Keys> readKeys(domSampler* sampler, const Tables& tables)
{
    Keys keys;
    keys.times = readNumbers(tables.findInput(sampler, "INPUT"));
    keys.values = readNumbers(tables.findInput(sampler, "OUTPUT"));
    size_t count = keys.times.size();
    if (!count || keys.values.empty())
        return std::nullopt;
    if (keys.values.size() % count) {
        ZDRIOLogWarn("inconsistent keyframe length\n");
        return std::nullopt;
    }
    keys.width = keys.values.size() / count;
    // NaN compares false with everything and could pass for sorted, so being finite is tested
    // separately. Equal neighbouring times are let through.
    if (!std::ranges::all_of(keys.times, [](double time) { return std::isfinite(time); })
        || !std::ranges::is_sorted(keys.times)) {
        ZDRIOLogWarn("Found an animation whose times don't ascend, leaving it out");
        return std::nullopt;
    }
    keys.kinds = readKinds(tables.findInput(sampler, "INTERPOLATION"), count);
    auto in = tables.findInput(sampler, "IN_TANGENT"),
         out = tables.findInput(sampler, "OUT_TANGENT");
    // Tangents matter only if both lists are there and some key is curved. The comparison relies
    // on the curved kinds coming from Bezier on in the enumeration.
    bool isBent = in && out
        && std::ranges::any_of(keys.kinds, [](Keys::Kind kind) { return kind >= Keys::Bezier; });
    if (isBent) {
        keys.in = readNumbers(in);
        keys.out = readNumbers(out);
        // With 9 values, tangents of 9 numbers have no times yet and are brought to 18. The check
        // that follows then accepts 18, whether made here or read as such, and turns down all
        // other lengths.
        if (keys.in.size() == keys.values.size() && keys.out.size() == keys.values.size())
            addTimesToTangents(keys);
        isBent =
            keys.in.size() == 2 * keys.values.size() && keys.out.size() == 2 * keys.values.size();
        if (!isBent)
            ZDRIOLogErr("invalid tangent buffer length");
    }
    // This has to come before beginAtZero, which copies two numbers for each value from the front
    // of the tangents and would run past a list that is too short.
    if (!isBent)
        keys.straighten();
    beginAtZero(keys);
    return keys;
}

// What is driven

static std::vector<ZDREntity*> findObjects(daeElement* element, const ZDRIOColladaImport& import)
{
    // A node, a weight target or a material may have become several objects, and all of them are
    // returned. The library is asked last and gives one object at most; an empty result means that
    // no channel is made.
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
    // An ID is good only if looking it up leads back to this very object. When two objects share
    // "arm", the lookup finds one of them, and the other must get a new ID.
    if (own && !own->isEmpty() && findEntry(import.library, own) == entity)
        return ZDREntityGetID(entity);
    std::string base(own && !own->isEmpty() ? own->text() : "animated");
    auto database = import.documents.dae().getDatabase();
    HBRef<HBString> free;
    // The number counts up before its first use, so the second object (number 1) tries "arm-2"
    // first. IDs of elements in the loaded documents are passed over as well, not only those in
    // the library.
    do
        free = HBStringCreate(base + "-" + std::to_string(++number));
    while (
        findEntry(import.library, free) || !database->idLookup(std::string(free->text())).empty());
    int64_t entryID = ZDRLibraryAddEntry(import.library, entity);
    ZDRLibraryTrackID(import.library, free, entryID, entity);
    // `free` is released on return, so the pointer handed out is the one that the entity holds.
    return ZDREntityGetID(entity);
}

// Groups

static double findLongest(const ZDRAnimationGroup* group)
{
    // Only the durations of animations in channels count, at any depth. Durations and time offsets
    // set on the groups themselves are not looked at. A group without channels gives 0.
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

// Reading goes in two steps. readGroup descends through the animations and only gathers what moves
// a node, since whether a node can move by parts depends on everything that drives it.
// addMovements decides that afterwards and makes the channels.
struct AnimationReader {
    ZDRScene* scene;
    ZDRIOColladaImport& import;
    // By node, in the order in which they are found. What drives a node is played together, unless
    // it belongs to different clips.
    using Clips = std::vector<size_t>;
    std::vector<std::pair<domNode*, ZDRIOColladaMovements>> movements{};
    // Holds indices, not pointers, because `movements` relocates its elements as it grows. The
    // same node under clips {0} and under {0, 1} has two places.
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
    void addValue(const Target& target, Keys keys, ZDRAnimationGroup* group);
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
    // Made at the first object, when the type of the value is known, and then used for all the
    // others.
    HBRef<ZDRKeyframeController> controller;
    auto objects = findObjects(target.object, import);
    for (size_t i = 0; i < objects.size(); i++) {
        // The count is kept in the import, so the limit is for all calls together and not for each
        // target. The warning is given once.
        if (import.channelCount++ >= kMaximumChannels) {
            if (import.warnings.insert("channels").second)
                ZDRIOLogWarn("The document animates too many objects, leaving out the others");
            return;
        }
        // For an object with the ID "arm" and the words "translation" and "y" the path is "/arm",
        // "translation", "y".
        auto path = HBMutableArrayCreate();
        path->append(
            HBStringCreate("/" + std::string(identify(objects[i], i, import)->text())).get());
        for (const auto& word : words)
            path->append(HBStringCreate(word).get());
        auto channel = ZDRAnimationChannelCreate();
        ZDRAnimationChannelSetTargetPath(channel, path);
        ZDRAnimationChannelSetSID(channel, copyText(target.sid).get());
        // Looks up what the path leads to, for its type. identify has to come before this, so that
        // the ID in the path belongs to the object. If nothing is found, the remaining objects of
        // this target are left out too.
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
static void transposeMatrices(Keys& keys)
{
    keys.transposeMatrices();
    // After transposing, the document's last row is at places 3, 7, 11 and 15. It is set to
    // exactly 0 0 0 1, whatever the keys had there. The translation has gone from 3, 7 and 11 to
    // 12, 13 and 14.
    keys.convert([](size_t place, double number) {
        return place == 15 ? 1 : place % 4 == 3 ? 0 : number;
    });
}

// A colour or another value that no transformation element has.
void AnimationReader::addValue(const Target& target, Keys keys, ZDRAnimationGroup* group)
{
    // Comes before any splitting, so that the parts hold converted numbers.
    if (target.convert)
        keys.convert([&target](size_t, double number) { return target.convert(number); });
    auto add = [&](const std::vector<std::string>& words, const Keys& part) {
        addChannels(
            target, words,
            [&](ZDRBaseType type) { return ZDRIO_COLLADA_CreateController(part, type); }, group);
    };
    // The loop at the end has letters for four numbers only, so wider keys must not be split
    // there.
    if (keys.width > 4) // its numbers have no names
        keys.straighten();
    if (keys.width == 16)
        transposeMatrices(keys);
    // The shortened ending matches both "color" and "Color". A single number is no colour, even
    // under such a name.
    bool isColor = !target.words.empty() && target.words.back().ends_with("olor") && keys.width > 1;
    bool isBentColor = isColor && keys.isBent(); // the runtime bends no whole ones
    if (!isBentColor && !ZDRIO_COLLADA_BendsApart(keys))
        return add(target.words, keys);
    // One channel for each number: a colour of three goes to r, g and b, each with its own keys.
    for (size_t i = 0; i < keys.width; i++) {
        auto words = target.words;
        words.emplace_back(1, (isColor ? "rgba" : "xyzw")[i]);
        add(words, keys.ofNumbers(i));
    }
}

void AnimationReader::readChannel(
    domChannel* channel, const Tables& tables, const Clips& clips, ZDRAnimationGroup* group)
{
    auto target = import.targets.find(channel);
    auto sampler = Tables::find(tables.samplers, channel->getSource());
    // A channel without a known target, sampler or usable keys is dropped here, and the rest of
    // its animation is still read.
    auto keys =
        sampler && target != import.targets.end() ? readKeys(sampler, tables) : std::nullopt;
    if (!keys)
        return;
    if (!target->second.transformation)
        return addValue(target->second, std::move(*keys), group);
    std::string_view kind = target->second.transformation->getElementName();
    int component = target->second.component;
    // A single component has 1 number, a matrix 16, and a rotation 4, its axis and then its angle.
    // The others have 3.
    size_t expected = component >= 0 ? 1 : kind == "matrix" ? 16 : kind == "rotate" ? 4 : 3;
    if (keys->width != expected) {
        ZDRIOLogWarn("inconsistent keyframe length\n");
        return;
    }
    // Angles are in degrees in the document, so 90 becomes about 1.571. In a whole rotation only
    // place 3 is the angle and the axis must stay as it is. Keys for the angle alone have just
    // place 0, which is why the component is asked first.
    if (kind == "rotate" && (component < 0 || component == 3))
        keys->convert([component](size_t place, double number) {
            static constexpr double kRadians = std::numbers::pi / 180;
            return component >= 0 || place == 3 ? number * kRadians : number;
        });
    auto node = static_cast<domNode*>(target->second.object);
    // If the pair is new, the index is that of the element appended next. Otherwise emplace
    // changes nothing and returns the earlier place.
    auto [place, isNew] = places.emplace(std::pair(node, clips), movements.size());
    if (isNew)
        movements.emplace_back(node, ZDRIOColladaMovements());
    auto& all = movements[place->second].second;
    if (ZDRIO_COLLADA_BendsApart(*keys)) {
        bool isMatrix = expected == 16;
        // `i` counts along the document's rows, while the component is a place in the runtime's
        // transposed matrix. So i = 3, the x translation, becomes 12, which addMovement names
        // "m41". Single numbers need no transposing themselves.
        for (int i = 0; i < (isMatrix ? 12 : int(expected)); i++) // the last row never changes
            all.push_back({&target->second, isMatrix ? 4 * (i % 4) + i / 4 : i,
                keys->ofNumbers(size_t(i)), group});
        return;
    }
    if (expected == 16)
        transposeMatrices(*keys);
    all.push_back({&target->second, component, std::move(*keys), group});
}

// The parts of a node's own transform.
void AnimationReader::addMovement(ZDRIOColladaMovement& movement)
{
    // These are references, and the axis case below rewrites the keys in place, so a movement can
    // go through here only once.
    auto& [target, component, keys, group] = movement;
    std::string_view kind = target->transformation->getElementName();
    std::vector<std::string> words;
    // A component below 0 stands for the whole value, which is addressed without a last word.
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
        // The angle in the element itself is overwritten by that of each key, which readChannel
        // has already put in radians. With the axis 1 1 0, the angles 0 and 1.57 become 1 1 0 0
        // and 1 1 0 1.57.
        auto axisAndAngle = getNumbers(target->transformation);
        axisAndAngle.resize(4);
        std::vector<double> values;
        for (double angle : keys.values) {
            axisAndAngle[3] = angle;
            values.insert(values.end(), axisAndAngle.begin(), axisAndAngle.end());
        }
        keys.values = std::move(values);
        keys.width = 4;
    }
    addChannels(
        *target, words,
        [&](ZDRBaseType type) { return ZDRIO_COLLADA_CreateController(keys, type); }, group);
}

void AnimationReader::addMovements(domNode* node, ZDRIOColladaMovements& all)
{
    // A node that has become no object has nothing to move.
    auto found = import.nodes.find(node);
    if (found == import.nodes.end())
        return;
    // The first object stands for all that the node has become, as they come from the same
    // element.
    auto resting = ZDRNodeGetTransform(found->second.front());
    if (!ZDRTransformsGetSourceIsNotAnimatable(resting)
        && ZDRIO_COLLADA_CanMoveByParts(node, resting, all)) {
        // Moving by parts keeps the keys as they are. Where that can't be done, all movements are
        // merged into one sampled controller for the whole matrix. Its channel goes into the group
        // of the first movement, even if the others come from different groups. The list is never
        // empty, since readChannel adds to it as soon as it makes a place.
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
    // Only animations at the top get a name from their file: the first one in a library of
    // "walk.dae" is "walk-1". Nested ones may stay without a name.
    if (name.empty() && isTopLevel && !animation->getId()) {
        std::string file = animation->getDocumentURI()->pathFileBase();
        name = (file.empty() ? "animation" : file) + "-" + std::to_string(index + 1);
    }
    // makeClip finds the group again by this unique ID. The entry is made before samplers are
    // asked for a name, so the group can end up with another name than its entry.
    ZDRLibraryAddEntryWithUniqueID(import.library,
        ZDRIO_COLLADA_CreateUniqueIDForEntity(animation).get(),
        name.empty() ? nullptr : name.c_str(), group);
    // Exporters that name no animations name what samples them.
    auto& samplers = animation->getSampler_array();
    // With several channels no single sampler could speak for the animation. If more than one
    // sampler has an ID, the last one wins.
    bool isOnly = animation->getChannel_array().getCount() == 1;
    for (size_t i = 0; getAttribute(animation, "id").empty() && isOnly && i < samplers.getCount();
         i++) {
        if (std::string other = getAttribute(samplers[i], "id"); !other.empty())
            name = other;
    }
    // This replaces the name attribute set above, which therefore lasts only if there is no ID and
    // no substitute for one.
    if (!name.empty())
        ZDRAnimationSetName(group, HBStringCreate(name).get());
}

HBRef<ZDRAnimationGroup> AnimationReader::readGroup(
    domAnimation* animation, bool isTopLevel, size_t index, Clips clips)
{
    auto group = ZDRAnimationGroupCreate();
    ZDRAnimationSetFillModeMask(group, kZDRFillModeBoth);
    nameGroup(animation, isTopLevel, index, group);
    // `clips` is a copy, so an animation adds its own clips to those of its parents and hands them
    // down without its siblings seeing them.
    if (auto own = import.clipsOfAnimations.find(animation); own != import.clipsOfAnimations.end())
        clips.insert(clips.end(), own->second.begin(), own->second.end());
    // The tables cover this animation alone, so a channel finds only samplers that are in the same
    // element.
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
    // The scene gets a copy, so that these settings don't reach the group in the library. Channels
    // or durations set on the original later would be missing from it, so play has to come after
    // those.
    auto copy = HBCast<ZDRAnimationGroup>(ZDRAnimationCreateCopy(group));
    ZDRAnimationSetIsSceneTimeBased(copy, true);
    ZDRAnimationSetRemoveOnCompletion(copy, false);
    // The name is also the key under which the manager gets the group, so there must be one.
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
        // The member is the group that nameGroup has put in the library, so the animations must
        // have been read by now. One that isn't found is logged and the clip goes on without it.
        auto member = HBCast<ZDRAnimationGroup>(ZDRLibraryGetEntryWithUniqueID(
            import.library, ZDRIO_COLLADA_CreateUniqueIDForEntity(clip.animations[i]).get()));
        if (member)
            ZDRAnimationGroupAppendSubGroup(group, member);
        else
            ZDRIOLogErr("failed to resolve referenced animation %@ at index %ld", name, int64_t(i));
    }
    ZDRAnimationSetName(group, name);
    // From 2 to 5 seconds the clip starts at offset 2 and lasts 3. If the end is 0 and the longest
    // animation takes 6, it lasts 4. A start at 8 would give -2, which is raised to 0.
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
                // The index is that of the clip being built, which is appended only after this
                // loop. Appending it earlier would make the index one too high. Instances that
                // don't resolve are skipped.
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
    // Keeps each group with its element, because channels are still added to the groups after they
    // have been read.
    std::vector<std::pair<domAnimation*, HBRef<ZDRAnimationGroup>>> groups;
    for (auto library : libraries) {
        auto& animations = library->getAnimation_array();
        for (size_t i = 0; i < animations.getCount(); i++)
            groups.emplace_back(animations[i], reader.readGroup(animations[i], true, i));
    }
    // Waits for all libraries, as several of them may drive the same node.
    for (auto& [node, movements] : reader.movements)
        reader.addMovements(node, movements);
    for (size_t i = 0; i < groups.size(); i++) {
        auto& [animation, group] = groups[i];
        // Has to follow addMovements, whose channels count too. If the longest is 0, the duration
        // is left as it was created.
        if (double duration = findLongest(group); duration != 0)
            ZDRAnimationSetDuration(group, duration);
        // What a clip refers to directly is left to that clip. Only animations at the top are
        // looked up here, so one that has just a nested member in a clip is still played.
        if (!import.clipsOfAnimations.contains(animation))
            reader.play(group, i);
    }
    // Comes last, because a clip without an end measures the finished channels of its members.
    for (const auto& clip : import.clips)
        reader.makeClip(clip);
}
