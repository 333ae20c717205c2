/*
 * Judges whether a parsed COLLADA document holds together, and mends small things on the way. The
 * checks run in stages over the element database, each returning a number of faults, and the first
 * stage with faults ends the run. Faults are also collected as errors in detailedErrors when the
 * caller wants them, and come back inside one general error. Two checks change the document: exact
 * copies of an element with the same ID are removed, and so are unresolved vertex inputs that a
 * mesh can do without. Lookups that the skin check repeats are cached in the object.
 */
#include "ZandorIO/collada/CoherencytestInternal.h"

#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorIO/ZDRSceneSourceOptions.h"
#include "ZandorRuntime/Foundation/ZDRError.h"

#include <dom.h>

#include <algorithm>

namespace ZDRIOCollada {

// Each stage relies on what those before it have found to be fine.
bool Coherencytest::runChecks(HBRef<HBError>* error)
{
    // Without an error to fill there is no list, and faults are merely counted.
    if (error)
        detailedErrors = HBMutableArrayCreate();
    int faults = CHECK_schema();
    if (!faults)
        faults = CHECK_counts();
    // The checks of one stage are added up rather than chained, so a fault in one does not hide
    // those of the others from the caller.
    if (!faults)
        faults = CHECK_unique_id() + CHECK_links();
    if (!faults)
        faults = CHECK_texture() + CHECK_skin() + CHECK_Circular_Reference();
    // The error proper has the general text; what went wrong in detail is found only in the
    // attached list.
    if (faults && error)
        *error = HBErrorCreateByAdding(ZDRSceneSourceCreateMalformedDocumentError(true).get(),
            HBDictionaryCreate({{VORDetailedErrorsKey, detailedErrors.get()}}).get());
    return !faults;
}

// Messages

static std::string findID(daeElement* element)
{
    // The search begins with the element itself and climbs to the root. An empty result means that
    // nothing on that path has an ID.
    for (; element; element = element->getParent()) {
        if (std::string id = getAttribute(element, "id"); !id.empty())
            return id;
    }
    return {};
}

// Starts from the general error's user info, so that title and reason stay the same for each
// fault, and puts the specific text in as the recovery suggestion. The element must not be null.
// Its ID may be that of an ancestor, since findID climbs.
HBRef<HBError> Coherencytest::createError(daeElement* element, int64_t code, HBString* reason)
{
    auto general = ZDRSceneSourceCreateMalformedDocumentError(true);
    auto info = HBDictionaryCreateMutableCopy(general->userInfo);
    info->set(kHBErrorRecoverySuggestionKey, reason);
    info->set(VORConsistencyElementTypeErrorKey, HBStringCreate(element->getTypeName()));
    info->set(VORConsistencyElementIDErrorKey, copyText(findID(element)));
    return HBErrorCreate(kZDRVorlaneErrorDomain, code, info);
}

// For a float_array without an ID inside a source with the ID "a" this gives "(type=float_array,
// no ID found, closest ancestor with ID = a)".
std::string elementStringDescription(daeElement* element)
{
    std::string type = "(type=" + std::string(element->getTypeName());
    // The element's own ID has to be ruled out first: findID looks at the element too, and only
    // after this test is its result sure to be an ancestor's.
    if (std::string id = getAttribute(element, "id"); !id.empty())
        return type + ", ID=" + id + ")";
    std::string ancestor = findID(element);
    return ancestor.empty() ? type + ", no ID found)"
                            : type + ", no ID found, closest ancestor with ID = " + ancestor + ")";
}

void warnAbout(daeElement* element, std::string_view message)
{
    // The description is built only if it will be logged. A warning adds nothing to the faults.
    if (ZDRIOShouldLogWarn())
        ZDRIOLogWarn("[Coherency check] %s %s", elementStringDescription(element), message);
}

// Identifiers

// The elements of each document that share an identifier, in the order of the text.
static std::vector<std::vector<daeElement*>> groupByID(DAE* dae)
{
    std::vector<std::vector<daeElement*>> groups;
    for (int i = 0; i < dae->getDocCount(); i++) {
        // Made anew for each document, so the same ID in two documents is no clash. The values are
        // indexes into groups, which runs on across the documents.
        std::unordered_map<std::string, size_t> places;
        std::vector<daeElement*> waiting{dae->getDoc(i)->getDomRoot()};
        while (!waiting.empty()) {
            auto element = waiting.back();
            waiting.pop_back();
            if (const char* id = element->getID(); id && *id) {
                // groups.size() is the index a new group is about to get. If the ID is known,
                // insert changes nothing and returns the existing place.
                auto [place, isNew] = places.insert({id, groups.size()});
                if (isNew)
                    groups.emplace_back();
                groups[place->second].push_back(element);
            }
            auto children = getChildren(element);
            // The list is a stack, so children go in backwards: the first child is then taken out
            // first, which gives the order of the text.
            waiting.insert(waiting.end(), children.rbegin(), children.rend());
        }
    }
    std::erase_if(groups, [](const auto& group) { return group.size() < 2; });
    return groups;
}

// Elements that share an ID are tolerated if they are equal: the later one is removed and no fault
// is counted. Those that differ stay and are faults, because a reference to the ID would be
// ambiguous.
int Coherencytest::CHECK_unique_id()
{
    int faults = 0;
    std::unordered_set<daeElement*> copies;
    // What lies inside a copy disappears together with it, so it must neither count as a duplicate
    // nor be removed a second time.
    auto isInCopy = [&](daeElement* element) {
        while (element && !copies.contains(element))
            element = element->getParent();
        return element != nullptr;
    };
    for (auto& group : groupByID(dae)) {
        std::erase_if(group, isInCopy);
        // Goes from the back, so that erasing an entry leaves the indexes still to come untouched.
        // With A, an equal A and a different B, step 2 keeps B, step 1 drops the second A, and A
        // and B remain as faults.
        for (size_t i = group.size(); i-- > 1;) {
            if (daeElement::compare(*group[i], *group[i - 1]) == 0) {
                copies.insert(group[i]);
                group.erase(group.begin() + std::ptrdiff_t(i));
            }
        }
        for (size_t i = 0; group.size() > 1 && i < group.size(); i++)
            faults += addError(group[0], kRange, "Found %d elements with the same ID \"%s\""_hb,
                group.size(), group[0]->getID());
    }
    // Removal waits until the groups are done with, since they hold plain pointers to elements
    // that may lie inside a copy.
    removeElements({copies.begin(), copies.end()});
    return faults;
}

// References

int Coherencytest::checkResolvableURI(daeElement* element, const daeURI& uri)
{
    // A null element means that the URI leads nowhere. The type of what it leads to is not looked
    // at here.
    return uri.getElement().cast()
        ? 0
        : addError(element, kReference, "Unable to resolve the URI %s"_hb, uri.str());
}

int Coherencytest::CHECK_vertices_inputs()
{
    int faults = 0;
    for (auto input : dae->getDatabase()->typeLookup<domInputLocal>()) {
        if (input->getSource().getElement().cast())
            continue;
        auto parent = input->getParent();
        // A mesh can be loaded without, say, the normals listed in its vertices, so such an input
        // is dropped with a warning. Positions, and inputs that belong to any other parent, cannot
        // be spared and count as faults.
        if (!parent || parent->typeID() != domVertices::ID()
            || getAttribute(input, "semantic") == "POSITION") {
            faults += checkResolvableURI(input, input->getSource());
            continue;
        }
        ZDRIOLogWarn("Ignoring a non-required invalid input");
        parent->removeChildElement(input);
    }
    return faults;
}

int Coherencytest::CHECK_links()
{
    auto database = dae->getDatabase();
    int faults = 0;
    // The type_identity argument carries just the element type, which the call could not name
    // otherwise; getURI picks the attribute to follow.
    auto check = [&]<class T>(std::type_identity<T>, auto getURI) {
        for (auto element : database->typeLookup<T>())
            faults += checkResolvableURI(element, getURI(element));
    };
    // The return type is spelled out because a deduced one would copy the URI.
    auto source = [](auto element) -> const daeURI& { return element->getSource(); };
    auto url = [](auto element) -> const daeURI& { return element->getUrl(); };
    check(std::type_identity<domAccessor>(), source);
    check(std::type_identity<domChannel>(), source);
    for (auto array : database->typeLookup<domIDREF_array>()) {
        const auto& references = array->getValue();
        // An array that no accessor points to has not had its count compared with its contents by
        // CHECK_Source, so the smaller number limits the loop.
        for (size_t i = 0; i < std::min<uint64_t>(references.getCount(), array->getCount()); i++) {
            std::string id = references[i].getID();
            if (!findElementWithID(array, id))
                faults += addError(
                    array, kReference, "Unable to find an element with the ID \"%s\""_hb, id);
        }
    }
    check(std::type_identity<domInputLocalOffset>(), source);
    // Inputs without an offset are handled apart, because some of them may be removed instead of
    // reported.
    faults += CHECK_vertices_inputs();
    check(std::type_identity<domInstance_controller::domSkeleton>(),
        [](auto element) -> const daeURI& { return element->getValue(); });
    check(std::type_identity<domSkin>(), source);
    check(std::type_identity<domMorph>(), source);
    check(std::type_identity<domInstance_material>(),
        [](auto element) -> const daeURI& { return element->getTarget(); });
    check(std::type_identity<domInstanceWithExtra>(), url);
    check(std::type_identity<domInstance_camera>(), url);
    check(std::type_identity<domInstance_light>(), url);
    check(std::type_identity<domInstance_node>(), url);
    check(std::type_identity<domInstance_force_field>(), url);
    check(std::type_identity<domInstance_physics_material>(), url);
    check(std::type_identity<domInstance_physics_model>(), url);
    check(std::type_identity<domInstance_controller>(), url);
    check(std::type_identity<domInstance_geometry>(), url);
    check(std::type_identity<domInstance_effect>(), url);
    return faults;
}

static daeElement* TextureGetEffect(daeElement* texture)
{
    // Ends with null if the texture is not inside an effect.
    while (texture && texture->typeID() != domEffect::ID())
        texture = texture->getParent();
    return texture;
}

// The name is that of a parameter or, as some tools write it, of an image.
int Coherencytest::CHECK_texture()
{
    int faults = 0;
    for (auto texture :
        dae->getDatabase()->typeLookup<domCommon_color_or_texture_type::domTexture>()) {
        std::string name = getAttribute(texture, "texture");
        auto effect = TextureGetEffect(texture);
        // It is a fault only if both lookups fail, first below the effect and then by ID. A
        // texture without a name or outside an effect is passed over.
        if (!name.empty() && effect && !findAtPath(effect, "./" + name)
            && !findElementWithID(texture, name))
            faults += addError(
                texture, kReference, "Unable to find an element with the ID \"%s\""_hb, name);
    }
    return faults;
}

// Skins

const std::vector<daeElement*>& Coherencytest::cacheRootNodes()
{
    // An empty list stands for one not yet gathered, so a document without scene nodes is searched
    // again on each call.
    if (rootNodes.empty()) {
        for (auto scene : dae->getDatabase()->typeLookup<domVisual_scene>()) {
            for (size_t i = 0; i < scene->getNode_array().getCount(); i++)
                rootNodes.push_back(scene->getNode_array()[i]);
        }
    }
    return rootNodes;
}

static domSource* findInputSource(domSkin::domJoints* joints, std::string_view semantic)
{
    domSource* source = nullptr;
    for (size_t i = 0; joints && i < joints->getInput_array().getCount(); i++) {
        auto input = joints->getInput_array()[i];
        // The loop does not stop at a match, so the last input with the semantic decides. Null
        // comes back if there are no joints or no such input.
        if (HBStringCreate(getAttribute(input, "semantic"))->equalsIgnoringCase(semantic))
            source = resolve<domSource>(input->getSource());
    }
    return source;
}

static uint64_t countValues(domSource* source)
{
    // Takes the number the accessor states, not the length of the array; a missing accessor counts
    // as 0.
    auto technique = source->getTechnique_common();
    return technique && technique->getAccessor() ? technique->getAccessor()->getCount() : 0;
}

// Those of the element and of all below it.
const std::unordered_set<std::string>& Coherencytest::findSIDs(daeElement* root)
{
    // The entry is made before the walk, and isNew tells whether the walk is still needed.
    // CHECK_skin_joints asks once per joint name and root, so without the cache a large skeleton
    // would be walked for each joint.
    auto [found, isNew] = sids.try_emplace(root);
    std::vector<daeElement*> waiting;
    if (isNew)
        waiting.push_back(root);
    while (!waiting.empty()) {
        auto element = waiting.back();
        waiting.pop_back();
        found->second.insert(getAttribute(element, "sid"));
        auto children = getChildren(element);
        waiting.insert(waiting.end(), children.begin(), children.end());
    }
    return found->second;
}

int Coherencytest::CHECK_skin_joints(domInstance_controller* instance, domSkin* skin)
{
    auto joints = findInputSource(skin->getJoints(), "JOINT");
    auto matrices = findInputSource(skin->getJoints(), "INV_BIND_MATRIX");
    // A skin that lacks either input has nothing to compare and passes.
    if (!joints || !matrices)
        return 0;
    int faults = 0;
    if (countValues(joints) != countValues(matrices))
        faults += addError(skin, kCount, "There must be one inverse bind matrix per joint"_hb);
    // Names are matched with SIDs below the skeleton roots. Joints given as IDREFs need no search
    // here, since CHECK_links has already looked up their IDs.
    auto names = joints->getName_array();
    if (!names) {
        if (!joints->getIDREF_array())
            faults += addError(skin, kChild,
                "A skin must have either a name array or an IDREF array to store its joints."_hb);
        return faults;
    }
    std::vector<daeElement*> roots;
    for (size_t i = 0; i < instance->getSkeleton_array().getCount(); i++) {
        if (auto root = instance->getSkeleton_array()[i]->getValue().getElement().cast())
            roots.push_back(root);
    }
    // If the instance names no skeleton that resolves, a joint may be anywhere in the visual
    // scenes.
    if (roots.empty())
        roots = cacheRootNodes();
    for (size_t i = 0; i < names->getValue().getCount(); i++) {
        std::string name = names->getValue()[i];
        bool isThere =
            std::ranges::any_of(roots, [&](auto root) { return findSIDs(root).contains(name); });
        if (!isThere)
            faults +=
                addError(instance, kReference, "Cannot find a node with the SID \"%s\""_hb, name);
    }
    return faults;
}

int Coherencytest::CHECK_skin()
{
    int faults = 0;
    for (auto instance : dae->getDatabase()->typeLookup<domInstance_controller>()) {
        auto controller = resolve<domController>(instance->getUrl());
        if (!controller)
            continue;
        if (auto morph = controller->getMorph()) {
            // The result is ignored on purpose of its meaning: this call only logs warnings and
            // returns 0.
            if (auto geometry = resolve<domGeometry>(morph->getSource()))
                CHECK_material_symbols(geometry, instance, instance->getBind_material());
        }
        if (auto skin = controller->getSkin().cast())
            faults += CHECK_skin_joints(instance, skin);
    }
    return faults;
}

// Cycles

static std::vector<daeElement*> getInstancedChildren(domNode* node)
{
    // An instanced node counts as a child like a nested one, which is how a cycle can arise at
    // all. Targets that do not resolve are left out.
    std::vector<daeElement*> children;
    for (size_t i = 0; i < node->getNode_array().getCount(); i++)
        children.push_back(node->getNode_array()[i]);
    for (size_t i = 0; i < node->getInstance_node_array().getCount(); i++) {
        if (auto target = resolve<domNode>(node->getInstance_node_array()[i]->getUrl()))
            children.push_back(target);
    }
    return children;
}

// Instances can form chains of any length, so the way down is kept in a list of its own.
int Coherencytest::CHECK_Circular_Reference()
{
    struct Step {
        daeElement* node;
        std::vector<daeElement*> children;
        size_t next = 0;
    };
    // In progress means that the node is on the current way down; done means that everything below
    // it has been visited.
    enum State { kInProgress, kDone };
    std::unordered_map<daeElement*, State> states;
    std::vector<Step> way;
    int faults = 0;
    // If A instances B and B instances A, A is met again while in progress, and that is a cycle.
    // If B and C both instance D, D is already done the second time, which is fine and saves
    // walking it again. The cast holds because the nodes come from node arrays or from
    // resolve<domNode>.
    auto enter = [&](daeElement* node) {
        auto [state, isNew] = states.insert({node, kInProgress});
        if (isNew)
            way.push_back({node, getInstancedChildren(static_cast<domNode*>(node))});
        else if (state->second == kInProgress)
            faults += addError(node, kReference, "Circular reference between nodes detected"_hb);
    };
    for (int i = 0; i < dae->getDocCount(); i++) {
        auto root = daeSafeCast<domCOLLADA>(dae->getDoc(i)->getDomRoot());
        if (!root || !root->getScene())
            continue;
        auto instance = root->getScene()->getInstance_visual_scene();
        auto scene = instance ? resolve<domVisual_scene>(instance->getUrl()) : nullptr;
        if (!scene)
            return 0;
        for (size_t k = 0; k < scene->getNode_array().getCount(); k++) {
            enter(scene->getNode_array()[k]);
            while (!way.empty()) {
                auto& step = way.back();
                if (step.next < step.children.size()) {
                    // The index moves on before enter runs. enter may grow the list and move its
                    // steps, so step must not be used after this call.
                    enter(step.children[step.next++]);
                } else {
                    // Has to come before pop_back, which destroys the step that this refers to.
                    states[step.node] = kDone;
                    way.pop_back();
                }
            }
        }
    }
    return faults;
}

} // namespace ZDRIOCollada
