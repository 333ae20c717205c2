// Finding nodes: by name, by what they carry, by key path, and by what a segment hits.

#include "ZandorKit/classes/VORHitTestResult.h"
#include "ZandorKit/classes/VORNodeInternal.h"

#include "Host/Base/HBLog.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXNodeHFFilterPass.h"
#include "ZandorRuntime/Utils/ZDRHitTest.h"

HBString* const VORHitTestRootNodeKey = "kHitTestRootNode"_hb;
HBString* const VORHitTestFirstFoundOnlyKey = "kHitTestFirstFoundOnly"_hb;
HBString* const VORHitTestSortResultsKey = "kHitTestSortResults"_hb;
HBString* const VORHitTestClipToZRangeKey = "kHitTestClipToZRange"_hb;
// The text says Skip where the constant says Ignore, and so does that of the next key.
// hitTestWithSegmentFromPoint hands the options on with their keys unchanged, so the runtime gets
// these very strings.
HBString* const VORHitTestIgnoreTransparentNodesKey = "kHitTestSkipTransparentNode"_hb;
HBString* const VORHitTestIgnoreHiddenNodesKey = "kHitTestSkipHiddenNode"_hb;
HBString* const VORHitTestBackFaceCullingKey = "kHitTestBackFaceCulling"_hb;
HBString* const VORHitTestBoundingBoxOnlyKey = "kHitTestBoundingBoxOnly"_hb;
HBString* const VORHitTestIgnoreChildNodesKey = "kHitTestIgnoreChildNodes"_hb;

// Compares all direct children before going deeper, then searches below one child after the other.
// With children A and B, a match somewhere below A wins over one right below B. A null name finds
// nothing, so nodes without a name can't be looked up this way.
HBRef<VORNode> VORNode::childNodeWithName(const HBRef<HBString>& name, bool recursively) const
{
    if (!name)
        return nullptr;
    auto children = childNodes();
    for (VORNode* child : children) {
        if (HBEqual(child->name(), name))
            return child;
    }
    if (!recursively)
        return nullptr;
    for (VORNode* child : children) {
        if (auto found = child->childNodeWithName(name))
            return found;
    }
    return nullptr;
}

// Also looks at the node itself. True when the test has asked to stop.
bool VORNode::collectNodesPassingTest(
    const VORNodeTest& test, bool recursively, std::vector<HBRef<VORNode>>* found) const
{
    HBRef<VORNode> node = const_cast<VORNode*>(this);
    bool stop = false;
    // The node is kept before stop is looked at, so a test that accepts a node and stops at once,
    // like the one in flattenedClone, still gets that node.
    if (test(node, &stop))
        found->push_back(node);
    if (stop || !recursively)
        return stop;
    // Parents come before their children in the result. True goes up through each level and ends
    // the search among the siblings there as well.
    for (VORNode* child : childNodes()) {
        if (child->collectNodesPassingTest(test, true, found))
            return true;
    }
    return false;
}

HBArrayOf<VORNode> VORNode::childNodesPassingTest(const VORNodeTest& test, bool recursively) const
{
    std::vector<HBRef<VORNode>> found;
    // Begins with the children, so the node itself isn't tested.
    for (VORNode* child : childNodes()) {
        if (child->collectNodesPassingTest(test, recursively, &found))
            break;
    }
    return HBArrayOf<VORNode>(found);
}

namespace {

struct Attribute {
    const VORClass& type;
    // A reference needs only the address of the key's variable, which a constexpr table can hold.
    // The pointer is read when the keys are compared.
    HBString* const& key;
    bool (*isCarriedBy)(const VORNode* node);
};

template <auto getter> bool carries(const VORNode* node)
{
    // Asks the getter and not the reserved field, since what the runtime node had from before is
    // fetched only when it is asked for.
    return (node->*getter)() != nullptr;
}

} // namespace

// A row is found by the address of its class in childNodesWithAttribute and by the text of its key
// in objectInChildNodesWithAttribute.
static constexpr Attribute kAttributes[] = {
    {kVORCameraClass, kZDRCameraKey, carries<&VORNode::camera>},
    {kVORLightClass, kZDRLightKey, carries<&VORNode::light>},
    {kVORGeometryClass, kZDRGeometryKey, carries<&VORNode::geometry>},
    {kVORMorpherClass, kZDRMorpherKey, carries<&VORNode::morpher>},
    {kVORSkinnerClass, kZDRSkinnerKey, carries<&VORNode::skinner>},
};

HBArrayOf<VORNode> VORNode::childNodesWithAttribute(
    const VORClass& attribute, bool recursively) const
{
    for (const Attribute& each : kAttributes) {
        // Classes are compared by identity. A subclass of one in the table matches no row and ends
        // in the empty result below.
        if (&each.type == &attribute) {
            return childNodesPassingTest(
                [&](const HBRef<VORNode>& node, bool*) { return each.isCarriedBy(node); },
                recursively);
        }
    }
    return HBArrayOf<VORNode>(std::vector<HBRef<VORNode>>());
}

// Unlike childNodesWithAttribute, this starts at the node itself, which comes first in the result
// if it carries the attribute. A key that isn't in the table gives an empty result.
HBArrayOf<VORNode> VORNode::objectInChildNodesWithAttribute(
    const HBRef<HBString>& key, bool firstOnly) const
{
    std::vector<HBRef<VORNode>> found;
    for (const Attribute& each : kAttributes) {
        if (!HBEqual(each.key, key))
            continue;
        auto test = [&](const HBRef<VORNode>& node, bool* stop) {
            // With firstOnly the first hit is kept and ends the search, so there is one node at
            // most. Without it stop stays false and the whole tree is visited.
            bool isFound = each.isCarriedBy(node);
            *stop = isFound && firstOnly;
            return isFound;
        };
        collectNodesPassingTest(test, true, &found);
    }
    return HBArrayOf<VORNode>(found);
}

// Key paths

// The node behind nodeNamed(x) or children[n] at the beginning of a key path. Null when the path
// begins in another way or there is no such node.
HBRef<VORNode> VORNode::nodeAtSpecialKey(const HBString* keyPath, HBRef<HBString>* rest) const
{
    std::string_view name;
    if (!keyPath)
        return nullptr;
    // For "nodeNamed(arm).position" the name is "arm" and the rest is "position". The search is
    // that of childNodeWithName: it leaves out this node, and of several nodes with the name it
    // takes the first it meets.
    if (VORKitSplitSpecialKey(keyPath->text(), "nodeNamed(", ')', &name, rest))
        return childNodeWithName(HBStringCreate(name));
    int64_t index = 0;
    if (!VORKitSplitIndexedKey(keyPath->text(), "children[", &index, rest))
        return nullptr;
    return objectInChildNodesAtIndex(index);
}

static constexpr std::string_view kFilters = "filters.";

VORFilterValue::VORFilterValue(HBObject* filters, const HBString* keyPath)
{
    // Leaving here keeps the type at kZDRBaseTypeNone, which callers have to check before they use
    // the filter or the key.
    if (!filters || !keyPath || !keyPath->text().starts_with(kFilters))
        return;
    // Of "filters.blur.radius" the first 8 characters go, and "blur.radius" is looked up among the
    // filters.
    auto rest = HBStringCreate(keyPath->text().substr(kFilters.size()));
    type = kZDRHFFilterParamControllerCallbacks.describe(filters, rest, &filter, &key);
}

// The dot counts: "filters" alone isn't such a path and is handled like other keys. A path that
// does match is not passed on to VOREntity, even if no filter is found.
static bool isFilterPath(const HBString* keyPath)
{
    return keyPath && keyPath->text().starts_with(kFilters);
}

HBRef<HBObject> VORNode::valueForKeyPath(const HBRef<HBString>& keyPath) const
{
    HBRef<HBString> rest;
    if (isFilterPath(keyPath)) {
        VORFilterValue place(filters().get(), keyPath);
        // Holds 32 bytes, aligned for doubles. The value that is read must fit, as four floats do
        // with 16.
        double values[4] = {};
        if (place.type == kZDRBaseTypeNone)
            return nullptr;
        kZDRHFFilterParamControllerCallbacks.get(place.filter, place.key, values, place.type);
        return VORHKValueFromTypedBytes(values, place.type);
    }
    auto node = nodeAtSpecialKey(keyPath, &rest);
    if (!node)
        return VOREntity::valueForKeyPath(keyPath);
    // Without a rest the path ends at the node, which is then the value itself.
    return rest ? node->valueForKeyPath(rest) : HBRef<HBObject>(node);
}

// The filter itself changes with the command.
void VORNode::setValueForKeyPath(const VORBoxed& value, const HBRef<HBString>& keyPath)
{
    HBRef<HBString> rest;
    if (isFilterPath(keyPath)) {
        VORFilterValue place(filters().get(), keyPath);
        auto values = ZDRValueCreate(place.type, 1);
        // A path that leads nowhere, or a value that can't be written as the filter's type, is
        // dropped without a command or a message.
        if (place.type != kZDRBaseTypeNone
            && VORWriteValueToTypedBytes(value.object, values->storage, place.type))
            post<VORNode>(kVORNodeSetFilterValue, values, keyPath);
        return;
    }
    auto node = nodeAtSpecialKey(keyPath, &rest);
    // A path that ends at a node, such as "children[0]", names nothing that could be set on it, so
    // it goes to VOREntity like an ordinary key.
    if (node && rest)
        node->setValueForKeyPath(value, rest);
    else
        VOREntity::setValueForKeyPath(value, keyPath);
}

VORAnimationTarget VORNode::animationTargetForKeyPath(const HBRef<HBString>& keyPath) const
{
    HBRef<HBString> rest;
    auto node = nodeAtSpecialKey(keyPath, &rest);
    // The rest is resolved by the node that was found, so an animation added here can have a
    // descendant's property as its target.
    return node && rest ? node->animationTargetForKeyPath(rest)
                        : VOREntity::animationTargetForKeyPath(keyPath);
}

// Descriptions

HBRef<HBString> VORNode::description() const
{
    std::string text = HBFormat("<%s: %p", objectClass()->name, this);
    if (auto name = this->name(); name && !name->isEmpty())
        text += HBFormat(" '%@'", name);
    if (VORVector3 p = position(); p != VORVector3())
        text += HBFormat(" pos(%f %f %f)", p.x, p.y, p.z);
    // An angle about a zero axis turns nothing, so (0, 0, 0, 1.5) is left out just as a zero angle
    // is.
    if (VORVector4 r = rotation(); r.w != 0 && VORVector3{r.x, r.y, r.z} != VORVector3())
        text += HBFormat(" rot(%f %f %f %f)", r.x, r.y, r.z, r.w);
    if (VORVector3 s = scale(); s != VORVector3{1, 1, 1})
        text += HBFormat(" scale(%f %f %f)", s.x, s.y, s.z);
    auto light = this->light();
    auto camera = this->camera();
    auto geometry = this->geometry();
    if (light || camera || geometry)
        text += " |";
    if (light)
        text += HBFormat(" light=%@", light);
    if (camera)
        text += HBFormat(" camera=%@", camera);
    if (geometry)
        text += HBFormat(" geometry=%@", geometry);
    int64_t count = countOfChildNodes();
    text += count == 0 ? " | no child"
        : count == 1   ? " | 1 child"
                       : HBFormat(" | %d children", count);
    return HBStringCreate(text + ">");
}

void VORNode::dump(const std::string& indent) const
{
    HBPrint("%s%@ {\n", indent, this);
    for (VORNode* child : childNodes())
        child->dump("\t" + indent);
    HBPrint("%s}\n", indent);
}

void VORNode::dump() const
{
    HBLogLine(HBFormat("dump node tree (%@)", name()));
    dump("");
    HBLogLine("------------------------------------------------------");
}

// Hits

HBArrayOf<VORHitTestResult> VORNode::hitTestWithSegmentFromPoint(
    const VORVector3& from, const VORVector3& to, const HBRef<HBDictionary>& options) const
{
    auto scene = sceneRef();
    if (!scene)
        return {};
    ZDREntityLockScene lock(scene);
    // A copy, because the root is replaced below and the caller's dictionary must stay as it was.
    auto runtimeOptions =
        options ? HBDictionaryCreateMutableCopy(options) : HBMutableDictionaryCreate();
    auto root = options ? options->get<VORNode>(VORHitTestRootNodeKey) : nullptr;
    // The runtime needs its own object here, not the public node. Without a root in the options
    // the search begins at this node.
    runtimeOptions->set(kZDRHitTestRootNode, (root ? root : this)->coreObject());
    // Null stands for the world. Both ends are given in this node's space, even when the options
    // name another root.
    ZDRSegment3 segment{convertPositionToNode(from, nullptr), convertPositionToNode(to, nullptr)};
    auto results = ZDRSceneCreateHitTestResultsWithSegment(scene, segment, runtimeOptions);
    return results ? VORHitTestResult::hitTestResultsFromHitTestResultRef(results)
                   : HBArrayOf<VORHitTestResult>();
}
