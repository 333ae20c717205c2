// Nodes in scene archives.

#include "ZandorRuntime/Controllers/ZDRMorpher.h"
#include "ZandorRuntime/Controllers/ZDRSkin.h"
#include "ZandorRuntime/Controllers/ZDRSkinner.h"
#include "ZandorRuntime/Core/ZDRCamera.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRLight.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRNodeInternal.h"
#include "ZandorRuntime/Foundation/ZDRArchiveLibrary.h"
#include "ZandorRuntime/Foundation/ZDRError.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

// Archiving runs in two passes each way. For writing, the node first enters its light, camera,
// geometry, lightmap image and children in a library; its property list then names these by entry
// ID, so filling has to come first. Reading restores the node's own values, skinner and morpher
// from the list, but leaves plain numbers where attachments belong. Once the library holds its
// entries, the finalizing pass swaps those numbers for objects and completes the controllers.
static HBString* const kImageKey = "image"_hb;

// Writing

// Nothing is written for an object without an entry.
static void writeEntryID(
    HBMutableDictionary* list, HBString* key, ZDRLibrary* library, HBObject* object)
{
    // Zero stands for no entry, so a null object and one that was not added both leave the key
    // out. The ID is narrowed to 32 bits, the width that findEntry reads.
    if (int64_t entryID = object ? ZDRLibraryGetEntryID(library, object) : 0)
        list->set(key, HBNumberCreate(int32_t(entryID)));
}

// Writes a copy of the info with the image replaced by its entry ID. Without an entry for the
// image the whole info is left out, because resolveLightmapInfo fails the node when it can't find
// one.
static void writeLightmapInfo(
    HBMutableDictionary* attributes, ZDRLibrary* library, const HBDictionary* info)
{
    auto image = info ? info->get<ZDRImage>(kImageKey) : nullptr;
    if (!image)
        return;
    auto archived = HBDictionaryCreateMutableCopy(info);
    // Taken out first because writeEntryID may write nothing. The image object itself would then
    // stay in the archive, and the test below could not tell that the ID is missing.
    archived->remove(kImageKey);
    writeEntryID(archived, kImageKey, library, image);
    if (archived->contains(kImageKey))
        attributes->set(kZDRLightmapInfoKey, archived);
}

// Relies on the entity's list to hold a mutable dictionary under "attributes". The entry IDs go in
// there, where ZDRNodeFinalizeDeserialization looks for them; the node's own values go beside it.
HBRef<HBObject> ZDRNodeCopyPropertyList(
    HBObject* object, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>* error)
{
    auto node = static_cast<ZDRNode*>(object);
    auto list = ZDREntityCopyPropertyList(node, library, options);
    auto attributes = list->get<HBMutableDictionary>("attributes"_hb);
    writeEntryID(attributes, kZDRGeometryKey, library, node->geometry);
    writeEntryID(attributes, kZDRCameraKey, library, ZDRNodeGetCamera(node));
    writeEntryID(attributes, kZDRLightKey, library, ZDRNodeGetLight(node));
    writeLightmapInfo(attributes, library, ZDRNodeGetLightmapInfo(node));

    // Hidden and alpha are the node's own values, not those that come from its ancestors. The
    // world opacity is a cache and is not written.
    list->set("hidden"_hb, HBNumberCreate(int16_t(node->hidden)));
    list->set("alpha"_hb, HBNumberCreate(node->opacity));
    if (ZDRNodeIsJoint(node))
        list->set("isJoint"_hb, kHBTrue);
    list->set("transforms"_hb, ZDRCopyPropertyList(node->transforms, library, options, error));
    return list;
}

static void addToLibrary(HBObject* object, ZDRLibrary* library, HBDictionary* options)
{
    if (!object)
        return;
    ZDRLibraryAddEntry(library, object);
    ZDRFillLibraryForSerialization(object, library, options);
}

static void removeFromLibrary(HBObject* object, ZDRLibrary* library)
{
    if (int64_t entryID = object ? ZDRLibraryGetEntryID(library, object) : 0)
        ZDRLibraryRemoveEntry(library, object->typeID(), entryID);
}

// A skinner and a morpher get no entry of their own. They only add what they refer to, since their
// archives lie within the node's attributes.
void ZDRNodeFillLibraryForSerialization(
    HBObject* object, ZDRLibrary* library, HBDictionary* options)
{
    auto node = static_cast<ZDRNode*>(object);
    if (ZDRNodeIsGizmo(node))
        return;
    addToLibrary(ZDRNodeGetLight(node), library, options);
    addToLibrary(ZDRNodeGetCamera(node), library, options);
    addToLibrary(node->geometry, library, options);

    // A COLLADA document describes the skin's own geometry instead.
    auto format = options ? options->get<HBString>(VORSceneSourceFormat) : nullptr;
    // Has to follow the adding of the geometry above and precede the skinner, so that what the
    // skinner adds is kept. Without an entry, ZDRNodeCopyPropertyList writes no geometry key for
    // this node.
    if (format && format->equals("dae") && node->geometry && ZDRNodeGetSkinner(node)) {
        removeFromLibrary(node->geometry, library);
        removeFromLibrary(ZDRGeometryGetMesh(node->geometry), library);
    }
    if (ZDRSkinner* skinner = ZDRNodeGetSkinner(node))
        ZDRFillLibraryForSerialization(skinner, library, options);
    if (ZDRMorpher* morpher = ZDRNodeGetMorpher(node))
        ZDRFillLibraryForSerialization(morpher, library, options);
    if (HBDictionary* info = ZDRNodeGetLightmapInfo(node))
        addToLibrary(info->get<ZDRImage>(kImageKey), library, options);

    for (ZDRNode* child = node->firstChild; child; child = child->nextSibling) {
        // Tested here although the function begins with the same test: addToLibrary enters the
        // child before it asks the child for its contents, so the child's own test would come too
        // late to keep it out.
        if (!ZDRNodeIsGizmo(child))
            addToLibrary(child, library, options);
    }
}

// Reading

// Archives of older versions have "kZDRNameKey" where it reads "kNameKey" now.
static HBRef<HBDictionary> renameOldKeys(const HBDictionary* attributes)
{
    static constexpr std::string_view oldPrefix = "kZDR";
    auto renamed = HBMutableDictionaryCreate();
    for (auto [key, value] : *attributes) {
        // Keys that are no strings, or lack the old prefix, are taken over as they are. The result
        // is a new dictionary even when nothing was renamed.
        auto name = HBCast<HBString>(key);
        if (!name || !name->hasPrefix(oldPrefix)) {
            renamed->set(key, value);
            continue;
        }
        // "kZDRLightKey" loses its first four characters, and "k" + "LightKey" gives "kLightKey".
        auto newName = HBStringCreate("k" + std::string(name->text().substr(oldPrefix.size())));
        renamed->set(newName, value);
    }
    return renamed;
}

// Takes a controller's own archive out of the attributes and attaches what it describes. False when
// it can't be read; the node does without it then.
template <class Controller>
static bool readController(ZDRNode* node, HBString* key, HBRef<Controller> (*create)(),
    void (*attach)(ZDRNode*, Controller*), HBDictionary* options, HBRef<HBError>* error)
{
    // Retained, because the attribute is cleared before the archive is read. Clearing it first
    // also means that a failed read leaves no raw property list under the key that is meant for
    // the controller.
    HBRef<HBObject> archived = ZDREntityGetAttribute(node, key);
    if (!archived)
        return true;
    ZDREntitySetAttribute(node, key, nullptr, false);
    HBRef<Controller> controller = create();
    if (!ZDRInitWithPropertyList(controller, archived, options, error))
        return false;
    attach(node, controller);
    return true;
}

// Fails for a value that is no dictionary and for unreadable transforms. An unreadable skinner or
// morpher is only dropped. Geometry, camera, light and lightmap are still unresolved afterwards.
bool ZDRNodeInitWithPropertyList(
    HBObject* object, HBObject* value, HBDictionary* options, HBRef<HBError>* error)
{
    auto node = static_cast<ZDRNode*>(object);
    auto list = HBCast<HBDictionary>(value);
    if (!list)
        return false;
    ZDREntityInitWithPropertyList(node, list);
    if (auto attributes = ZDREntityGetAttributes(node)) {
        // The controllers below are looked up under the present names, so renaming comes first.
        ZDREntitySetAttributes(node, renameOldKeys(attributes).get());
        ZDREntityCheckArchivedAttributes(node);
    }
    // A morph without the skin that it influences would show the wrong shape.
    if (!readController(node, kZDRSkinnerKey, ZDRSkinnerCreate, ZDRNodeSetSkinner, options, error))
        ZDREntitySetAttribute(node, kZDRMorpherKey, nullptr, false);
    // After a failed skinner this finds nothing, as the morpher's archive has just been removed.
    // The answer is ignored because a node without its morph is still usable.
    readController(node, kZDRMorpherKey, ZDRMorpherCreate, ZDRNodeSetMorpher, options, error);

    int16_t hidden = 0;
    HBNumberGet(list->get("hidden"_hb), &hidden);
    // Any number but 0 hides the node: an archived 2 is stored as 1.
    node->hidden = hidden != 0;
    HBNumberGet(list->get("alpha"_hb), &node->opacity);
    ZDRNodeSetIsJoint(node, HBIsTrue(list->get("isJoint"_hb)));

    HBObject* transforms = list->get("transforms"_hb);
    // A list without transforms leaves the node those it has.
    if (transforms && !ZDRInitWithPropertyList(node->transforms, transforms, options, error)) {
        ZDRLogErr("Could not read a node's transforms");
        return false;
    }
    return true;
}

// Once all entries of the archive exist

// The entry that an archived number names. False when it is no number of an entry.
template <class T> static bool findEntry(ZDRLibrary* library, const HBObject* archivedID, T** entry)
{
    int32_t number;
    if (!HBNumberGet(archivedID, &number))
        return false;
    uint32_t typeID = HBClassGetTypeID(T::kClass);
    // The archived number is translated to the ID that the library uses for this type. A number
    // without an entry, or an entry of another type, still answers true, with a null entry, so
    // callers can tell a gap from a malformed archive.
    int64_t entryID = ZDRLibraryGetRemappedID(library, number, typeID);
    *entry = entryID ? HBCast<T>(ZDRLibraryGetEntry(library, typeID, entryID)) : nullptr;
    return true;
}

// Replaces an archived number by the object it names. An attribute that is absent or no number
// counts as nothing to do.
template <class T>
static bool resolveAttachment(ZDRNode* node, HBString* key, void (*attach)(ZDRNode*, T*),
    ZDRLibrary* library, HBRef<HBError>* error)
{
    HBRef<HBNumber> archivedID = HBCast<HBNumber>(ZDREntityGetAttribute(node, key));
    if (!archivedID)
        return true;
    // The number must go even if an object follows: geometry is kept in a field of the node, so
    // attaching it would not overwrite this attribute.
    ZDREntitySetAttribute(node, key, nullptr, false);
    T* entry;
    if (!findEntry(library, archivedID, &entry)) {
        ZDRLogErr("Node deserialization: cannot retrieve the object ID");
        return ZDRFailAsMalformed(error);
    }
    // A missing entry costs the node this attachment, but does not fail the archive.
    if (entry)
        attach(node, entry);
    else
        ZDRLogWarn("Node<->attribute inconsistency finalizing deserialization");
    return true;
}

static bool resolveLightmapInfo(ZDRNode* node, ZDRLibrary* library, HBRef<HBError>* error)
{
    HBRef<HBDictionary> archived =
        HBCast<HBDictionary>(ZDREntityGetAttribute(node, kZDRLightmapInfoKey));
    if (!archived)
        return true;
    ZDREntitySetAttribute(node, kZDRLightmapInfoKey, nullptr, false);
    ZDRImage* image;
    if (!findEntry(library, archived->get(kImageKey), &image)) {
        ZDRLogErr("Node deserialization: cannot retrieve the lightmap image ID");
        return ZDRFailAsMalformed(error);
    }
    if (!image) {
        ZDRLogErr("Node deserialization: cannot retrieve the lightmap image");
        return ZDRFailAsMalformed(error);
    }
    // The other keys of the info are kept; only the ID gives way to the image.
    auto info = HBDictionaryCreateMutableCopy(archived);
    info->set(kImageKey, image);
    ZDRNodeSetLightmapInfo(node, info);
    return true;
}

// Both controllers are finalized before either is detached. One that fails is removed from the
// node and makes the answer false; a controller that the node doesn't have counts as a success.
static bool finalizeControllers(
    ZDRNode* node, ZDRLibrary* library, const HBDictionary* attributes, HBRef<HBError>* error)
{
    ZDRSkinner* skinner = ZDRNodeGetSkinner(node);
    ZDRMorpher* morpher = ZDRNodeGetMorpher(node);
    bool hasSkinner = !skinner
        || ZDRFinalizeDeserialization(skinner, library, attributes->get(kZDRSkinnerKey), error);
    bool hasMorpher = !morpher
        || ZDRFinalizeDeserialization(morpher, library, attributes->get(kZDRMorpherKey), error);
    if (!hasMorpher)
        ZDRNodeSetMorpher(node, nullptr);
    // The skinner makes its mesh last, when a failed morpher is already gone. The second test is
    // needed because hasSkinner is also true without a skinner.
    if (!hasSkinner)
        ZDRNodeSetSkinner(node, nullptr);
    else if (skinner)
        ZDRSkinnerMakeCurrentMesh(skinner, node);
    return hasSkinner && hasMorpher;
}

bool ZDRNodeFinalizeDeserialization(
    HBObject* object, ZDRLibrary* library, HBObject* value, HBRef<HBError>* error)
{
    auto node = static_cast<ZDRNode*>(object);
    auto list = HBCast<HBDictionary>(value);
    auto attributes = list ? list->get<HBDictionary>("attributes"_hb) : nullptr;
    if (!attributes)
        return true;
    // The order matters: ZDRNodeSetGeometry hands the geometry to the skinner and morpher, which
    // are finalized last. The first failure ends the chain and leaves the rest unresolved. The
    // keys are renamed again because this is the raw list, not the node's attributes.
    return resolveAttachment(node, kZDRGeometryKey, ZDRNodeSetGeometry, library, error)
        && resolveAttachment(node, kZDRCameraKey, ZDRNodeSetCamera, library, error)
        && resolveAttachment(node, kZDRLightKey, ZDRNodeSetLight, library, error)
        && resolveLightmapInfo(node, library, error)
        && finalizeControllers(node, library, renameOldKeys(attributes).get(), error);
}
