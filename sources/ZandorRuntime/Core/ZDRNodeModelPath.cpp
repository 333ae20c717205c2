/*
 * Follows a path of words from a node to the value that it names, in the node itself or in
 * something that belongs to it. The tries run in a fixed order: the words of every entity,
 * attachments, plain members, transform words and then filters, and the first one that knows the
 * word ends the search. Attachments and filters get the path after their word, while the
 * transforms get it whole. A word that nobody takes is logged.
 */
#include "ZandorRuntime/Animation/ZDRAnimatableParamController.h"
#include "ZandorRuntime/Controllers/ZDRMorpher.h"
#include "ZandorRuntime/Core/ZDRCamera.h"
#include "ZandorRuntime/Core/ZDREntityModelPath.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRLight.h"
#include "ZandorRuntime/Core/ZDRNodeInternal.h"

#include <algorithm>

namespace {

// A word that leads to what is attached to the node.
struct Attachment {
    std::string_view word;
    HBObject* (*get)(const ZDRNode* node);
};

// Gives getters with different return types one signature, so that they fit in the table.
template <auto get> HBObject* attached(const ZDRNode* node)
{
    return get(node);
}

// "attributes" always leads to null, so the word is known but nothing is found.
constexpr Attachment kAttachments[] = {
    {"transform", attached<ZDRNodeGetTransform>},
    {"geometry", attached<ZDRNodeGetGeometry>},
    {"camera", attached<ZDRNodeGetCamera>},
    {"light", attached<ZDRNodeGetLight>},
    {"morpher", attached<ZDRNodeGetMorpher>},
    {"kernel",
        [](const ZDRNode* node) { return ZDREntityGetAttribute(node, kZDROpenCLProfileKey); }},
    {"attributes", [](const ZDRNode*) -> HBObject* { return nullptr; }},
};

constexpr std::string_view kTransformsWords[] = {
    "matrix", "translation", "position", "rotation", "scale", "pivot"};

constexpr ZDRModelWord kWords[] = {
    {"alpha", kZDRBaseTypeFloat, ZDRMember<&ZDRNode::opacity>},
    {"hidden", kZDRBaseTypeBool, ZDRMember<&ZDRNode::hidden>},
};

} // namespace

// False when the word is none of these. What isn't attached, or has no words, is not found.
static bool resolveAttachment(const ZDRNode* node, ZDRModelPath path, ZDRModelInfo* result)
{
    for (const Attachment& attachment : kAttachments) {
        if (attachment.word != path.word())
            continue;
        if (HBObject* object = attachment.get(node))
            ZDRResolveModelPath(object, path.next(), result);
        // Also when nothing is attached: "camera" on a node without one ends the search quietly
        // and isn't logged as unknown.
        return true;
    }
    return false;
}

void ZDRNodeResolveModelPath(HBObject* object, ZDRModelPath path, ZDRModelInfo* result)
{
    auto node = static_cast<ZDRNode*>(object);
    // The check for the end comes first, because the steps after it read a word.
    if (path.isAtEnd() || ZDRResolveEntityPath(node, path, result)
        || resolveAttachment(node, path, result)
        || ZDRResolveMemberPath(kWords, node, path, result))
        return;
    if (std::ranges::find(kTransformsWords, path.word()) != std::end(kTransformsWords)) {
        // The word isn't skipped, since the transforms look it up themselves: "position" arrives
        // here as it is, whereas "transform" is dropped on its way through the attachments.
        ZDRResolveModelPath(node->transforms, path, result);
        return;
    }
    HBObject* filters = ZDRNodeGetFiltersParamController(node);
    // "filters" needs a word after it and a controller to ask. Otherwise it is logged like an
    // unknown word.
    if (path.word() == "filters" && filters && !path.next().isAtEnd())
        ZDRResolveModelPath(filters, path.next(), result);
    else
        path.logUnknownWord("_ZDRModelPathResolveNode");
}
