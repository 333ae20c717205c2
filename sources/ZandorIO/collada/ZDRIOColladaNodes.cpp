/*
 * Builds ZDRNode trees from COLLADA <node> elements. ZDRIO_COLLADA_ReadNode makes one node, reads
 * its extras, transforms and instances, then calls itself for the child nodes and for the targets
 * of <instance_node>, which are read anew each time as copies. The import carries the shared
 * state: the nodes made from an element, the elements now being read and the count of copies, from
 * which hasRoom decides whether to go on. A node reads its own geometry before its children, and
 * the handing down of lightmaps relies on that.
 */
#include "Host/Base/HBDictionary.h"
#include "Host/Base/HBNumber.h"
#include "Host/Base/HBURL.h"
#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorIO/Core/ZDRIOURLLoading.h"
#include "ZandorIO/ZDRLibrary.h"
#include "ZandorIO/ZDRSceneSourceOptions.h"
#include "ZandorIO/collada/ZDRIOColladaImportInternal.h"
#include "ZandorIO/collada/ZDRIOColladaTypesInternal.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/FX/ZDRFXCLProfile.h"

using ZDRIOCollada::copyText;
using ZDRIOCollada::getAttribute;
using ZDRIOCollada::resolve;

// Room is left for the root, for one more node below it, and for children that hold a camera.
static constexpr size_t kMaximumDepth = kZDRMaximumArchivedDepth - 3;
// Twenty levels that each instance the next one twice already make 2^20 = 1,048,576 nodes at a
// small depth, so a limit on depth alone would not do.
static constexpr size_t kMaximumInstancedNodes = 1'000'000;

// Lightmaps

static ZDRImage* readLightmap(std::string_view path, ZDRIOColladaImport& import)
{
    // The path itself is the unique ID in the library, so an image that several nodes name is
    // loaded once. A failed load isn't kept and is tried again at the next mention.
    auto key = copyText(path);
    if (!key)
        return nullptr;
    if (auto known = ZDRLibraryGetEntryWithUniqueID(import.library, key))
        return HBCast<ZDRImage>(known);
    auto image = ZDRIOCreateImageFromURLAndPreloadIfNeeded(
        HBURLCreateWithFileSystemPath(path, false).get(), import.context);
    if (image)
        ZDRLibraryAddEntryWithUniqueID(import.library, key, nullptr, image);
    else
        ZDRIOLogWarn("Lightmap image at path %s not found, can't create lightmap info", path);
    return image;
}

// From lines such as "lightmap_path = /maps/room.png" and "uv_set = 1". Null without an image.
static HBRef<HBDictionary> createLightmapInfo(std::string_view text, ZDRIOColladaImport& import)
{
    auto info = HBMutableDictionaryCreate();
    auto take = [&](std::string_view separators) {
        // Cuts off the text up to a separator and drops the separator too. Both `min` calls cover
        // a text without one, which is then used up; remove_prefix past the end would be
        // undefined.
        size_t end = std::min(text.find_first_of(separators), text.size());
        auto piece = ZDRIOCollada::trim(text.substr(0, end));
        text.remove_prefix(std::min(end + 1, text.size()));
        return piece;
    };
    while (!text.empty()) {
        // For "lightmap_path = /a.png" the first call gives the key and the next one the rest of
        // the line, so a path may contain `=` or tabs. Unknown pieces are passed over. As each
        // call on a text that isn't empty removes at least one character, the loop ends.
        auto key = take("=\n\t\f");
        if (key == "lightmap_path") {
            if (auto image = readLightmap(take("\n"), import))
                info->set("image"_hb, image);
        } else if (key == "uv_set") {
            info->set("uv_set"_hb, HBNumberCreate(int32_t(HBParseInteger(take("\n")))).get());
        }
    }
    return info->get("image"_hb) ? info : nullptr;
}

// Nodes

namespace {

struct NodeReader {
    domNode* element;
    HBRef<ZDRNode> node;
    ZDRIOColladaImport& import;

    void readExtras(ZDRNode* parent);
    void readLightmapInfo(ZDRNode* parent);
    template <class Element, class Instances, class Attach>
    void readInstances(const Instances& instances, Attach&& attach);
    void readController();
    void readKernels();
    void readChildren();
};

void NodeReader::readLightmapInfo(ZDRNode* parent)
{
    auto text = ZDRIO_COLLADA_CopyExtraContentCStringAtPath(
        element->getExtra_array(), "user_properties", "*");
    // Text without a usable image gives null, and the node then turns to its parent as if it had
    // no text.
    if (auto info = text ? createLightmapInfo(*text, import) : nullptr)
        return ZDRNodeSetLightmapInfo(node, info);
    // That of a group is meant for what it holds.
    HBRef<HBDictionary> inherited =
        parent && !ZDRNodeGetGeometry(parent) ? ZDRNodeGetLightmapInfo(parent) : nullptr;
    if (inherited) {
        // Handed down, not shared: the first child without a lightmap of its own takes it, and
        // later ones find nothing at the parent.
        ZDRNodeSetLightmapInfo(node, inherited);
        ZDRNodeSetLightmapInfo(parent, nullptr);
    }
}

void NodeReader::readExtras(ZDRNode* parent)
{
    readLightmapInfo(parent);
    const auto& extras = element->getExtra_array();
    auto visibility = ZDRIO_COLLADA_CopyExtraContentCStringAtPath(extras, "visibility", "*");
    // A zero alone isn't enough, since text that is no number may parse to zero as well. Hence "0"
    // hides the node, while "1" and "true" leave it visible.
    if (visibility && !HBParseInteger(*visibility) && visibility->find('0') != visibility->npos)
        ZDRNodeSetHidden(node, true);
    if (auto order =
            ZDRIO_COLLADA_CopyExtraContentCStringAtPath(extras, "renderingOrder", "Vorlane"))
        ZDRNodeSetRenderingPriority(node, HBParseInteger(*order));
    if (auto opacity = ZDRIO_COLLADA_CopyExtraContentCStringAtPath(extras, "opacity", "*"))
        ZDRNodeSetAlpha(node, float(HBParseDouble(*opacity)));
}

// One hangs on the node itself, several on children with the names of what they show. `attach`
// answers whether there is anything to show.
template <class Element, class Instances, class Attach>
void NodeReader::readInstances(const Instances& instances, Attach&& attach)
{
    for (size_t i = 0; i < instances.getCount(); i++) {
        auto target = resolve<Element>(instances[i]->getUrl());
        if (!target)
            continue;
        // Judged by the count in the document, before the targets are resolved: if one of two
        // instances leads nowhere, the other still goes on a child.
        bool isOnly = instances.getCount() == 1;
        auto owner = isOnly ? node : ZDRNodeCreate();
        // A new child that has nothing to show is dropped here, since only the lines below add it
        // to the node.
        if (!attach(owner, target, instances[i]) || isOnly)
            continue;
        std::string name = getAttribute(target, "name");
        ZDRNodeSetName(owner, copyText(name.empty() ? getAttribute(target, "id") : name).get());
        // Such children count towards the limit on copies as well, but only when this element has
        // been read more than once.
        ZDRNodeAddChildNode(node, owner);
        import.instancedNodeCount += import.nodes[element].size() > 1;
    }
}

void NodeReader::readController()
{
    auto& instances = element->getInstance_controller_array();
    if (!instances.getCount())
        return;
    ZDRIO_COLLADA_ReadInstanceController(instances[0], node, import);
    if (instances.getCount() == 1)
        return;
    if (auto name = ZDRNodeGetName(node))
        ZDRIOLogWarn("Node %@: we do not handle multiple controller instances per node. Using the "
                     "first and skipping the others",
            name);
    else
        ZDRIOLogWarn("We do not handle multiple controller instances per node. Using the first and "
                     "skipping the others");
}

void NodeReader::readKernels()
{
    const auto& extras = element->getExtra_array();
    if (auto instance =
            ZDRIO_COLLADA_ExtraElementAtPath(extras, "OpenCL:instance_kernel", "OpenCL")) {
        if (auto profile = ZDRIO_COLLADA_CreateInstanceKernel(instance, import))
            ZDREntitySetAttribute(node, kZDROpenCLProfileKey, profile);
    }
    if (auto input = ZDRIO_COLLADA_ExtraElementAtPath(extras, "OpenCL:override_input", "OpenCL"))
        ZDRIO_COLLADA_ReadOverrideInput(input, node, import);
}

void NodeReader::readChildren()
{
    auto& children = element->getNode_array();
    for (size_t i = 0; i < children.getCount(); i++)
        ZDRIO_COLLADA_ReadNode(children[i], node, import);
    auto& instances = element->getInstance_node_array();
    for (size_t i = 0; i < instances.getCount(); i++) {
        if (auto target = resolve<domNode>(instances[i]->getUrl()))
            ZDRIO_COLLADA_ReadNode(target, node, import);
        else
            ZDRIOLogWarn("Could not create an instance_node, no URL specified. Please check the "
                         "document for consistency.");
    }
}

} // namespace

// An instance can lead back to where it stands, and a few that double each other to any number.
static bool hasRoom(domNode* element, ZDRIOColladaImport& import)
{
    // An element is in openNodes only while it is being read, so meeting it there again means a
    // cycle, while two neighbours may instance the same target. The limit on copies concerns
    // elements that were read before; the first reading of an element isn't stopped by it.
    const char* reason = nullptr;
    if (import.openNodes.contains(element))
        reason = "Found a node that instances itself, leaving the instance out";
    else if (import.openNodes.size() >= kMaximumDepth)
        reason = "The nodes are nested too deeply, leaving out the lowest ones";
    else if (import.instancedNodeCount >= kMaximumInstancedNodes && import.nodes.contains(element))
        reason = "The document instances too many nodes, leaving out the others";
    // insert tells whether the reason is new, so each is logged once per import.
    if (reason && import.warnings.insert(reason).second)
        ZDRIOLogWarn("%s", reason);
    return !reason;
}

ZDRNode* ZDRIO_COLLADA_ReadNode(domNode* element, ZDRNode* parent, ZDRIOColladaImport& import)
{
    if (!hasRoom(element, import))
        return nullptr;
    NodeReader reader{element, ZDRNodeCreate(), import};
    auto node = reader.node.get();
    // The first node of an element is no copy; each later one adds one to the count. This has to
    // be tested before the push, after which `made` is never empty.
    auto& made = import.nodes[element];
    import.instancedNodeCount += !made.empty();
    // Between the insertion below and the erase at the end no path may return early, or the
    // element would stay open and later instances of it would be taken for cycles.
    made.push_back(node);
    import.openNodes.insert(element);

    bool isStrict = import.isOn(kZDRIOSceneSourceStrictConformance);
    if (!isStrict)
        reader.readExtras(parent);
    ZDRLibraryAddEntryWithUniqueID(import.library,
        ZDRIO_COLLADA_CreateUniqueIDForEntity(element).get(), element->getId(), node);
    if (element->getType() == NODETYPE_JOINT)
        ZDRNodeSetIsJoint(node, true);
    ZDRNodeSetName(node, copyText(getAttribute(element, "name")).get());
    ZDRIO_COLLADA_ReadEntityID(element, node);
    ZDRIO_COLLADA_ReadNodeTransforms(element, node, import);

    reader.readInstances<domGeometry>(element->getInstance_geometry_array(),
        [&](ZDRNode* owner, domGeometry*, domInstance_geometry* instance) {
            ZDRIO_COLLADA_ReadGeometryInstance(instance, owner, import);
            return true;
        });
    reader.readInstances<domCamera>(element->getInstance_camera_array(),
        [&](ZDRNode* owner, domCamera* target, domInstance_camera*) {
            auto camera = ZDRIO_COLLADA_ReadCamera(target, true, import);
            ZDRNodeSetCamera(owner, camera);
            return camera != nullptr;
        });
    reader.readInstances<domLight>(element->getInstance_light_array(),
        [&](ZDRNode* owner, domLight* target, domInstance_light*) {
            auto light = ZDRIO_COLLADA_ReadLight(target, true, import);
            ZDRNodeSetLight(owner, light);
            return light != nullptr;
        });
    reader.readController();
    if (!isStrict && !import.isOn(kZDRIOSceneSourceUseSafeMode))
        reader.readKernels();
    reader.readChildren();
    // The parent gets the node once everything below it has been read. Without a parent, placing
    // the node is left to the caller.
    if (parent)
        ZDRNodeAddChildNode(parent, node);
    import.openNodes.erase(element);
    return node;
}
