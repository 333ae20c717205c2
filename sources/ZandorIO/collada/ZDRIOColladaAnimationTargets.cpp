// Documents name what an animation drives by the ID of an element, the scoped identifiers below it,
// and a member: "wheel/turn.ANGLE", "arm/pose(3)(0)". The runtime has key paths.

#include "Host/Base/HBFormat.h"
#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorIO/collada/ZDRIOColladaAnimationsInternal.h"
#include "ZandorIO/collada/ZDRIOColladaShininessInternal.h"

#include <algorithm>

using ZDRIOCollada::getAttribute;
using ZDRIOCollada::getChildren;

// Words

static std::string lowercase(std::string_view word)
{
    // The view is copied first, since the letters are changed in place. Only A to Z change, by
    // their distance of 32 in ASCII, so the result doesn't depend on the locale.
    std::string text(word);
    std::ranges::transform(text, text.begin(),
        [](char letter) { return letter >= 'A' && letter <= 'Z' ? char(letter + 32) : letter; });
    return text;
}

// For words that no element stands for. The table is searched with the word as written, and only
// then is it lowercased: "ANGLE" gives "w", "X" gives "x". The two spot angles map to themselves
// because lowercasing would spoil their capitals.
static std::string translate(std::string_view word)
{
    static constexpr std::pair<std::string_view, std::string_view> kWords[] = {{"ANGLE", "w"},
        {"ALPHA", "a"}, {"DOUBLE_SIDED", "doubleSided"}, {"focal_depth", "focalDistance"},
        {"sample_radius", "aperture"}, {"hotspot_beam", "spotInnerAngle"},
        {"falloff", "spotOuterAngle"}, {"spotInnerAngle", "spotInnerAngle"},
        {"spotOuterAngle", "spotOuterAngle"}};
    auto found = std::ranges::find(kWords, word, [](const auto& entry) { return entry.first; });
    return found != std::end(kWords) ? std::string(found->second) : lowercase(word);
}

// An ambient light has its colour in an <ambient>, too.
static std::string findColorPath(daeElement* color)
{
    // Slots of a material that have a colour of their own. Under another parent the path is just
    // "color".
    static constexpr std::string_view kSlots[] = {
        "ambient", "diffuse", "specular", "emission", "transparent", "reflective", "multiply"};
    // A colour in the diffuse element of a material gives "diffuse.color". In a light the
    // grandparent is technique_common, so the parent's name is dropped, and even a colour in an
    // ambient element gives "color".
    auto slot = color->getParent(), owner = slot ? slot->getParent() : nullptr;
    bool isOfLight = owner && owner->typeID() == domLight::domTechnique_common::ID();
    std::string name = slot && !isOfLight ? slot->getElementName() : "";
    if (name == "shadow")
        return "shadowColor";
    // "constant_diffuse" becomes "diffuse" before the slots are searched, and so gives
    // "diffuse.color".
    if (name.starts_with("constant_"))
        name = name.substr(std::string_view("constant_").size());
    return std::ranges::find(kSlots, name) != std::end(kSlots) ? name + ".color" : "color";
}

// The slot whose picture the element moves or weakens.
static std::string findSlot(daeElement* element)
{
    static constexpr std::pair<std::string_view, std::string_view> kOwnNames[] = {
        {"bump", "normal"}, {"constant_ambient", "ambient"}, {"constant_diffuse", "diffuse"}};
    // Climbs to the enclosing texture element, whose parent is named after the slot. Without one
    // the name is empty.
    while (element && std::string_view(element->getElementName()) != "texture")
        element = element->getParent();
    std::string slot = element ? element->getParent()->getElementName() : "";
    auto own = std::ranges::find(kOwnNames, slot, [](const auto& entry) { return entry.first; });
    return own != std::end(kOwnNames) ? std::string(own->second) : slot;
}

// Empty for an element that no property stands for.
static std::string findPath(daeElement* element)
{
    // Keys are element names, or the name of the parent where the number stands in a float
    // element. Several keys may share a path: xmag and ymag both drive "orthographicScale". Where
    // the meaning of the number differs too, as with visibility and hidden, findConversion has to
    // know the same element.
    static constexpr std::pair<std::string_view, std::string_view> kPaths[] = {{"xfov", "xFov"},
        {"yfov", "yFov"}, {"xmag", "orthographicScale"}, {"ymag", "orthographicScale"},
        {"znear", "zNear"}, {"zfar", "zFar"}, {"focal_depth", "focalDistance"},
        {"sample_radius", "focalBlurRadius"}, {"focal_size", "focalSize"},
        {"focal_aperture", "aperture"}, {"lookat", "transform"},
        {"falloff_angle", "spotOuterAngle"}, {"falloff_exponent", "spotFalloffExponent"},
        {"innerAngle", "spotInnerAngle"}, {"attenuationStart", "attenuationStart"},
        {"attenuationEnd", "attenuationEnd"},
        {"attenuationFalloffExponent", "attenuationFalloffExponent"},
        {"shadowRadius", "shadowSoftenFactor"}, {"zNear", "zNear"}, {"zFar", "zFar"},
        {"shininess", "shininess"}, {"transparency", "transparency"},
        {"index_of_refraction", "indexOfRefraction"}, {"fresnelExponent", "fresnelExponent"},
        {"double_sided", "doubleSided"}, {"invertCulling", "cullMode"},
        {"litPerPixel", "litPerPixel"}, {"ambient_diffuse_lock", "lockAmbientWithDiffuse"},
        {"visibility", "hidden"}, {"opacity", "alpha"}};
    std::string_view name = element->getElementName();
    if (name == "color")
        return findColorPath(element);
    if (name == "newparam")
        return "kernel." + getAttribute(element, "sid");
    // Both belong to a picture, so the path begins with its slot: an intensity below the texture
    // of bump gives "normal.intensity".
    if (name == "intensity" || name == "transform")
        return findSlot(element) + (name == "intensity" ? ".intensity" : ".contentsTransform");
    // A float element says nothing by itself. Its parent does: the float in shininess is looked up
    // as "shininess".
    if (name == "float" && element->getParent())
        name = element->getParent()->getElementName();
    auto found = std::ranges::find(kPaths, name, [](const auto& entry) { return entry.first; });
    if (found != std::end(kPaths))
        return std::string(found->second);
    // The empty path makes findTarget fall back on the word of the address itself.
    ZDRIOLogWarn("kvcPathForElement: We do not know how to handle elements named %s", name);
    return {};
}

// Numbers that mean something else here.
static std::function<double(double)> findConversion(
    daeElement* element, const ZDRIOColladaImport& import)
{
    // Null means that the numbers are taken as they are. Whatever a function needs is captured by
    // value, so it doesn't look at the element again when keys are converted.
    std::string_view name = element->getElementName();
    // The path for visibility is "hidden", the opposite: 1 becomes 0, and 0 becomes 1.
    if (name == "visibility")
        return [](double isShown) { return isShown != 0 ? 0.0 : 1.0; };
    if (name == "xmag" || name == "ymag")
        return [scale = ZDRIO_COLLADA_GetScaleOfMagnification(element, import)](
                   double size) { return size * scale; };
    // How shininess is read depends on the lighting model, which is the element around shininess,
    // two levels above the number.
    auto owner = name == "float" ? element->getParent() : nullptr;
    if (!owner || std::string_view(owner->getElementName()) != "shininess" || !owner->getParent())
        return nullptr;
    bool isBlinn = std::string_view(owner->getParent()->getElementName()) == "blinn";
    return [isBlinn](double value) { return ZDRIOCollada::readShininess(value, isBlinn); };
}

// Elements

namespace {

// Finds the nearest element below another one, level by level, that has a scoped identifier. To
// walk down from there for each channel takes quadratic time. So elements are numbered in the order
// of their document, in which what lies below one follows it.
class ScopedElements {
public:
    // Looks only below the given element, not at the element itself, which must not be null. Among
    // several at the same level the first in the document wins.
    daeElement* find(daeElement* above, std::string_view sid); // or null

private:
    // The level counts from the element where the numbering of the tree began, which has 0. Only
    // differences within one tree matter.
    struct Place {
        size_t number, level;
        daeElement* element;
    };
    struct Namesakes {
        std::vector<Place> places;                                // in ascending order
        std::unordered_map<const daeElement*, daeElement*> found; // by what they were looked for in
    };
    // What lies below the element has numbers greater than its own and less than the end.
    struct Span {
        size_t number = 0, end = 0;
    };
    void addTree(daeElement* element, size_t level);
    static daeElement* findNearest(const std::vector<Place>& places, const Span& span);

    // Runs on from one library to the next, so that spans of different libraries never overlap,
    // though they share the lists of namesakes.
    size_t count = 0;
    // Also tells which libraries have been numbered.
    std::unordered_map<const daeElement*, Span> spans;
    std::unordered_map<std::string, Namesakes> namesakes;
};

} // namespace

// Numbers are given on the way down and spans closed on the way up. An element with number 5 and
// two children without children gets the span 5 to 8, the children being 6 and 7. As numbers only
// grow, the places of each identifier stay sorted, which findNearest needs.
void ScopedElements::addTree(daeElement* element, size_t level)
{
    size_t number = count++;
    if (std::string sid = getAttribute(element, "sid"); !sid.empty())
        namesakes[sid].places.push_back({number, level, element});
    for (auto child : getChildren(element))
        addTree(child, level + 1);
    spans[element] = {number, count};
}

daeElement* ScopedElements::findNearest(const std::vector<Place>& places, const Span& span)
{
    const Place* nearest = nullptr;
    // Starts behind the element itself and stops at the end of its span. With the span 5 to 8 and
    // places at 3, 6 and 9, only 6 is looked at.
    for (auto place = std::ranges::upper_bound(places, span.number, {}, &Place::number);
         place != places.end() && place->number < span.end; ++place) {
        if (!nearest || place->level < nearest->level)
            nearest = &*place;
    }
    return nearest ? nearest->element : nullptr;
}

daeElement* ScopedElements::find(daeElement* above, std::string_view sid)
{
    auto library = above;
    // Climbs to an element that is numbered, or else to the one right below the root, which is
    // then numbered whole. This happens once for each library, so elements added to it later would
    // not be found.
    while (!spans.contains(library) && library->getParent() && library->getParent()->getParent())
        library = library->getParent();
    if (!spans.contains(library))
        addTree(library, 0);
    auto all = namesakes.find(std::string(sid));
    if (all == namesakes.end())
        return nullptr;
    // A failed search is remembered as well, as null, so that many channels with the same address
    // cost one search.
    auto [known, isNew] = all->second.found.try_emplace(above);
    if (isNew)
        known->second = findNearest(all->second.places, spans[above]);
    return known->second;
}

// Only what stands directly in a node counts, so a scale elsewhere isn't taken for one. A lookat
// isn't among them: findPath sends it to "transform" as a whole.
static bool isTransformation(daeElement* element)
{
    static constexpr std::string_view kNames[] = {"translate", "rotate", "scale", "matrix"};
    return element->getParent() && element->getParent()->typeID() == domNode::ID()
        && std::ranges::find(kNames, std::string_view(element->getElementName()))
        != std::end(kNames);
}

// "X" and "(0)" are the first number, "(3)(0)" is that of the last column in the first row. The
// last row has none. -1 for all of them, -2 for another word.
static int findComponent(daeElement* transformation, std::string_view member)
{
    if (member.empty())
        return -1;
    // The digit at a place of the member, or -1 when the member is too short or the digit isn't
    // below the limit.
    auto digit = [&](size_t place, int end) {
        int value = place < member.size() ? member[place] - '0' : -1;
        return value >= 0 && value < end ? value : -1;
    };
    std::string_view name = transformation->getElementName();
    if (name == "matrix") {
        // The column comes first: "(3)(0)" gives 4 * 3 + 0 = 12 and "(2)(1)" gives 9. A row of 3
        // is refused.
        int column = member.size() == 6 ? digit(1, 4) : -1, row = digit(4, 3);
        return column < 0 || row < 0 ? -2 : 4 * column + row;
    }
    // A rotation has its angle as fourth number: "(3)" and "ANGLE" both give 3 there, but -2 for a
    // translation or a scale.
    int count = name == "rotate" ? 4 : 3;
    if (member.size() == 3 && (member[0] == '(' || member[0] == '['))
        return digit(1, count) < 0 ? -2 : digit(1, count);
    static constexpr std::string_view kNames[] = {"x", "y", "z", "angle"};
    auto last = kNames + count;
    auto found = std::find(kNames, last, lowercase(member));
    return found == last ? -2 : int(found - kNames);
}

namespace {

// One finder serves all documents of an import, so that the numbering in scoped is shared by all
// channels.
struct TargetFinder {
    ZDRIOColladaImport& import;
    ScopedElements scoped{};

    daeElement* findObject(
        daeElement* channel, const std::string& identifier, std::string_view path);
    ZDRIOColladaTarget findTarget(std::string_view address, daeElement* channel);
    void findTargets(domAnimation* animation);
};

} // namespace

// Some tools give a node the identifier of what it shows.
daeElement* TargetFinder::findObject(
    daeElement* channel, const std::string& identifier, std::string_view path)
{
    auto element = ZDRIOCollada::findElementWithID(channel, identifier);
    // The first scoped identifier, "turn" in "turn.ANGLE", decides whether this is the right
    // element. If it isn't found below, a node with the same identifier is preferred. Without such
    // a node the first element stays.
    std::string_view sid = path.substr(0, path.find_first_of("./"));
    if (!element || sid.empty() || scoped.find(element, sid))
        return element;
    auto node = ZDRIOCollada::findNamesake(element, domNode::ID());
    return node ? node : element;
}

// An object without an element behind it stands for an address that leads nowhere.
ZDRIOColladaTarget TargetFinder::findTarget(std::string_view address, daeElement* channel)
{
    ZDRIOColladaTarget target;
    // Cuts the address into identifier, path and bracketed member. "arm/pose(3)(0)" gives "arm",
    // "pose" and "(3)(0)". "wheel/turn.ANGLE" gives "wheel", "turn.ANGLE" and no member, as the
    // word after the dot is dealt with in the loop. Where a separator is missing, the position is
    // the length of the address, so the parts behind it are empty.
    size_t end = std::min(address.find_first_of("([/"), address.size());
    size_t memberStart = std::min(address.find_first_of("([", end), address.size());
    std::string_view path = address.substr(end, memberStart - end);
    path = path.substr(path.empty() ? 0 : 1);
    std::string member(address.substr(memberStart));
    daeElement* element = findObject(channel, std::string(address.substr(0, end)), path);
    target.object = element;

    for (std::string_view word : HBSplit(path, ".")) {
        // Each part leads further down. Once a part isn't found the element is null and stays so,
        // and the remaining words are taken as names of members.
        for (std::string_view part : HBSplit(word, "/"))
            element = element && !part.empty() ? scoped.find(element, part) : nullptr;
        if (element && target.sid.empty())
            target.sid = word;
        if (element && isTransformation(element)) {
            // From here on the node is what is driven, and the element tells which part of its
            // transform. For "wheel/turn.ANGLE" the next word finds no element below the rotation
            // and becomes the member.
            target.transformation = element;
            target.object = element->getParent();
        } else if (target.transformation) {
            member = word;
        } else if (std::string found = element ? findPath(element) : ""; !found.empty()) {
            // The words of the path add up: a colour in diffuse followed by "R" gives "diffuse",
            // "color" and "r".
            target.convert = findConversion(element, import);
            for (std::string_view piece : HBSplit(found, "."))
                target.words.emplace_back(piece);
        } else if (!word.empty()) {
            target.words.push_back(translate(word));
        }
    }
    if (target.transformation) {
        target.component = findComponent(target.transformation, member);
        // A number that the transformation doesn't have voids the whole target. Its object is then
        // null, and findTargets passes over the channel.
        if (target.component < -1)
            target = {};
    } else if (!member.empty()) {
        target.words.push_back(translate(member));
    }
    return target;
}

void TargetFinder::findTargets(domAnimation* animation)
{
    auto& channels = animation->getChannel_array();
    for (size_t i = 0; i < channels.getCount(); i++) {
        std::string address = getAttribute(channels[i], "target");
        auto target = address.empty() ? ZDRIOColladaTarget() : findTarget(address, channels[i]);
        if (!target.object)
            continue;
        // Has to happen before the target is moved away in the next statement.
        if (target.transformation)
            import.drivenElements.insert(target.transformation);
        import.targets.emplace(channels[i].cast(), std::move(target));
    }
    // Animations may be nested to any depth, and channels may stand at each level.
    auto& members = animation->getAnimation_array();
    for (size_t i = 0; i < members.getCount(); i++)
        findTargets(members[i]);
}

void ZDRIO_COLLADA_FindAnimationTargets(ZDRIOColladaImport& import)
{
    // Goes through all documents of the import, as each may have several animation libraries.
    TargetFinder finder{import};
    for (auto root : import.documents.roots()) {
        auto& libraries = root->getLibrary_animations_array();
        for (size_t i = 0; i < libraries.getCount(); i++) {
            auto& animations = libraries[i]->getAnimation_array();
            for (size_t k = 0; k < animations.getCount(); k++)
                finder.findTargets(animations[k]);
        }
    }
}
