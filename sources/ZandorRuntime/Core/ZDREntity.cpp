/*
 * Keeps the ID, name and attributes of scene objects. Shader modifiers, their uniform values,
 * animations and custom values are all attributes, each under its own key, and are reached through
 * ZDREntityGetAttribute and ZDREntitySetAttribute, which send the name to a field of its own.
 * Changes to shading go to ZDRShadingDidUpdate, changes to attributes to the notification centre
 * when the caller asks for it. Copies and archives work on the same attributes, and reading an
 * archive ends with a check of their kinds. The public wrapper stands apart, under locks of its
 * own.
 */
#include "ZandorRuntime/Core/ZDREntity.h"

#include "Host/Base/HBLock.h"
#include "ZandorRuntime/Core/ZDREffectSlot.h"
#include "ZandorRuntime/Core/ZDRNotificationCenter.h"
#include "ZandorRuntime/Core/ZDRSceneInternal.h"
#include "ZandorRuntime/FX/ZDRShaderModifier.h"
#include "ZandorRuntime/Foundation/ZDRArchiveLibrary.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Foundation/ZDRPropertyList.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"

#include <cassert>

static void finalize(HBObject* object)
{
    auto entity = static_cast<ZDREntity*>(object);
    ZDREntityRemoveAllAnimations(entity);
    ZDREntityForgetScenes(entity);
}

static constexpr ZDRProtocolWords protocols{
    .joinsScenes = ZDRTrait::Yes, .keepsAttributes = ZDRTrait::Yes};

constinit HBClass kZDREntityContextClass{
    .name = "ZDREntity", .finalize = finalize, .protocols = &protocols};

// These texts end up in archives as keys of the attributes, so changing one would cut off the
// values stored under it. They need not match the constants: the geometry is under "kMeshKey".
HBString* const kZDRNameKey = "kNameKey"_hb;
HBString* const kZDRAnimationsKey = "kAnimationsKey"_hb;
HBString* const kZDRShaderModifiersKey = "kShaderModifiers"_hb;
HBString* const kZDRShaderModifiersUniformValuesKey = "kShaderModifiersUniformValues"_hb;
HBString* const kZDRGeometryKey = "kMeshKey"_hb;
HBString* const kZDRCameraKey = "kCameraKey"_hb;
HBString* const kZDRLightKey = "kLightKey"_hb;
HBString* const kZDRLightmapInfoKey = "kLightmapInfoKey"_hb;
HBString* const kZDRConstraintsKey = "kConstraints"_hb;
HBString* const kZDRSkinnerKey = "kSkinnerKey"_hb;
HBString* const kZDRMorpherKey = "kMorpherKey"_hb;
HBString* const kZDRRendererDelegateKey = "rendererDelegate"_hb;
HBString* const kZDRFiltersKey = "kFilterKey"_hb;
HBString* const kZDRRenderingPriorityKey = "kRenderingPriorityKey"_hb;
HBString* const kZDRPushBlockKey = "kPushBlock"_hb;
HBString* const kZDROpenCLProfileKey = "OpenCLProfile"_hb;
HBString* const kZDRPivotKey = "kPivotKey"_hb;

static HBString* const kCustomValuesKey = "_kvc"_hb;
static HBString* const kArchivedIDKey = "kIDKey"_hb;

bool HBTypeIsZDREntity(const HBObject* object)
{
    // Goes by the trait in the class record, not by the class, so a type without joinsScenes is
    // not taken for an entity.
    return ZDRHasTrait(object, &ZDRProtocolWords::joinsScenes);
}

// The wrapper

namespace {

// Gives each mutex its label by default, so that an array of them needs no initializer for each
// element.
struct PeerMutex {
    HBMutex mutex{"public wrapper"};
};

// All entities share these sixteen. Two whose hashes are 3 and 19 get the same one, so code that
// holds the lock of one entity must not take that of another.
constinit PeerMutex peerMutexes[16];

} // namespace

// Under it the wrapper of the entity is read, set and cleared.
static HBMutex& peerMutexOf(const ZDREntity* entity)
{
    return peerMutexes[HBByValue::hash(entity) % std::size(peerMutexes)].mutex;
}

HBRef<HBObject> ZDREntityGetPeerWrapper(const ZDREntity* entity)
{
    if (!entity)
        return nullptr;
    std::lock_guard lock(peerMutexOf(entity));
    // The entity doesn't own its wrapper, which may be on its way out in another thread. tryRetain
    // gets hold of it only if it still lives, and the lock keeps the pointer from being cleared or
    // replaced in between.
    bool alive = entity->peerWrapper && entity->peerWrapper->tryRetain();
    // tryRetain has already added the count, so the reference adopts it instead of adding a
    // second.
    return HBRef<HBObject>::adopt(alive ? entity->peerWrapper : nullptr);
}

void ZDREntitySetPeerWrapper(ZDREntity* entity, HBObject* wrapper)
{
    std::lock_guard lock(peerMutexOf(entity));
    entity->peerWrapper = wrapper;
}

HBRef<HBObject> ZDREntitySetPeerWrapperUnlessOneLives(ZDREntity* entity, HBObject* wrapper)
{
    std::lock_guard lock(peerMutexOf(entity));
    // Test and replacement happen under one lock, so when two threads each bring a wrapper, the
    // first one stays and both get it back. Either way one count has been added by the time of
    // adopt: by tryRetain for a living wrapper, by retain for the new one.
    if (!entity->peerWrapper || !entity->peerWrapper->tryRetain()) {
        entity->peerWrapper = wrapper;
        wrapper->retain();
    }
    return HBRef<HBObject>::adopt(entity->peerWrapper);
}

void ZDREntityClearPeerWrapper(ZDREntity* entity, const HBObject* wrapper)
{
    std::lock_guard lock(peerMutexOf(entity));
    // By the time an old wrapper says goodbye, a newer one may have taken its place. That one must
    // stay.
    if (entity->peerWrapper == wrapper)
        entity->peerWrapper = nullptr;
}

// ID, name and attributes

HBString* ZDREntityGetID(const ZDREntity* entity)
{
    return entity->identifier;
}

void ZDREntitySetID(ZDREntity* entity, HBString* identifier)
{
    entity->identifier = identifier;
}

HBString* ZDREntityGetName(const ZDREntity* entity)
{
    return entity->name;
}

static void postChange(ZDREntity* entity, HBString* key)
{
    ZDRNotificationCenterPostNotification(ZDRNotificationCenterGetSharedInstance(),
        kZDRNotificationEntityAttributeDidChange, entity, key);
}

// The entity has a copy of a name that can change: its hash would no longer hold.
static void setName(ZDREntity* entity, const HBString* name)
{
    entity->name = name ? HBStringCreateCopy(name) : nullptr;
    // The hash is taken from the copy and cut to 32 bits; without a name it is 0.
    entity->nameHash = name ? uint32_t(HBStringGetHash(entity->name)) : 0;
}

void ZDREntitySetName(ZDREntity* entity, HBString* name)
{
    // Compares objects, not texts: an equal name in another string is still stored and posted.
    if (entity->name == name)
        return;
    setName(entity, name);
    postChange(entity, kZDRNameKey);
}

static bool isNameKey(const HBString* key)
{
    // The constant itself is the quick case. Keys from an archive or an application are other
    // objects with the same text, so the text has to be compared too.
    return key == kZDRNameKey || key->equals(kZDRNameKey);
}

HBRef<HBMutableDictionary> ZDREntityGetAttributes(const ZDREntity* entity)
{
    // The caller gets a dictionary of its own, with the name put back in, and may add or remove
    // keys without touching the entity. With neither name nor attributes the result is null.
    if (!entity->name)
        return entity->attributes ? HBDictionaryCreateMutableCopy(entity->attributes) : nullptr;
    auto all = HBMutableDictionaryCreate();
    all->set(kZDRNameKey, entity->name);
    if (entity->attributes)
        all->setAll(entity->attributes);
    return all;
}

void ZDREntitySetAttributes(ZDREntity* entity, const HBDictionary* attributes)
{
    // Replaces the name as well: attributes without one leave the entity nameless, and null clears
    // both. Nothing is posted.
    setName(entity, attributes ? attributes->get<HBString>(kZDRNameKey) : nullptr);
    entity->attributes = attributes ? HBDictionaryCreateMutableCopy(attributes) : nullptr;
    // The name lives in its field alone; a second one in the dictionary could fall out of step
    // with it.
    if (entity->attributes)
        entity->attributes->remove(kZDRNameKey);
}

HBObject* ZDREntityGetAttribute(const ZDREntity* entity, const HBString* key)
{
    if (isNameKey(key))
        return entity->name;
    return entity->attributes ? entity->attributes->get(key) : nullptr;
}

bool ZDREntityHasAttribute(const ZDREntity* entity, const HBString* key)
{
    return ZDREntityGetAttribute(entity, key) != nullptr;
}

void ZDREntitySetAttribute(ZDREntity* entity, HBString* key, HBObject* value, bool post)
{
    // Compares objects, so a dictionary that was changed in place and is set again is neither
    // stored nor posted. Null for a key that isn't there ends here too, before an empty dictionary
    // is made for it.
    if (ZDREntityGetAttribute(entity, key) == value)
        return;
    if (isNameKey(key)) {
        setName(entity, HBCast<HBString>(value));
    } else {
        if (!entity->attributes)
            entity->attributes = HBMutableDictionaryCreate();
        entity->attributes->set(key, value);
    }
    if (post)
        postChange(entity, key);
}

HBMutableDictionary* ZDREntityGetSubAttributeDictionary(
    ZDREntity* entity, HBString* key, bool create)
{
    auto dictionary = HBCast<HBMutableDictionary>(ZDREntityGetAttribute(entity, key));
    if (dictionary || !create)
        return dictionary;
    auto made = HBMutableDictionaryCreate();
    // The attribute keeps the new dictionary alive once the local reference is gone, so the plain
    // pointer returned stays good as long as the attribute does.
    ZDREntitySetAttribute(entity, key, made);
    return made;
}

HBObject* ZDREntityGetValueForKey(const ZDREntity* entity, const HBString* key)
{
    // Custom values have a dictionary of their own under one attribute, so their keys can't clash
    // with those that the entity uses itself.
    auto values = HBCast<HBDictionary>(ZDREntityGetAttribute(entity, kCustomValuesKey));
    return values ? values->get(key) : nullptr;
}

void ZDREntitySetValueForKey(ZDREntity* entity, HBString* key, HBObject* value)
{
    ZDREntityGetSubAttributeDictionary(entity, kCustomValuesKey, true)->set(key, value);
}

// Shader modifiers

bool ZDREntityIsTypeSupportingShaderModifiers(const HBObject* object)
{
    return ZDRSupportsShaderModifiers(object);
}

HBArray* ZDREntityGetShaderModifiers(const ZDREntity* entity)
{
    return HBCast<HBArray>(ZDREntityGetAttribute(entity, kZDRShaderModifiersKey));
}

void ZDREntitySetShaderModifiers(ZDREntity* entity, HBArray* modifiers)
{
    assert(HBArrayHoldsOnly<ZDRShaderModifier>(modifiers));
    ZDREntitySetAttribute(entity, kZDRShaderModifiersKey, modifiers);
    // Sent even if the same array is set again, where ZDREntitySetAttribute returns early.
    ZDRShadingDidUpdate(entity);
}

bool ZDREntityHasShaderModifiers(const ZDREntity* entity, int32_t entryPoint)
{
    const HBArray* modifiers = ZDREntityGetShaderModifiers(entity);
    for (int64_t i = 0; modifiers && i < modifiers->count(); i++) {
        auto modifier = modifiers->at<ZDRShaderModifier>(i);
        if (modifier && ZDRShaderModifierGetEntryPoint(modifier) == entryPoint)
            return true;
    }
    return false;
}

ZDRBaseType ZDREntityGetShaderModifierUniformType(const ZDREntity* entity, const HBString* name)
{
    const HBArray* modifiers = ZDREntityGetShaderModifiers(entity);
    for (int64_t i = 0; modifiers && i < modifiers->count(); i++) {
        auto modifier = modifiers->at<ZDRShaderModifier>(i);
        ZDRBaseType type =
            modifier ? ZDRShaderModifierGetUniformType(modifier, name) : kZDRBaseTypeNone;
        // The first modifier that knows the name decides; a later one that gives it another type
        // is not asked.
        if (type != kZDRBaseTypeNone)
            return type;
    }
    return kZDRBaseTypeNone;
}

HBMutableDictionary* ZDREntityGetShaderModifierUniforms(const ZDREntity* entity)
{
    return HBCast<HBMutableDictionary>(
        ZDREntityGetAttribute(entity, kZDRShaderModifiersUniformValuesKey));
}

static HBObject* objectOf(const ZDRValue* value)
{
    // The bytes of an object value hold a pointer to the object, hence the second step.
    return *static_cast<HBObject**>(ZDRValueGetBytes(value));
}

static bool isObject(const ZDRValue* value)
{
    return ZDRValueGetTypeSemantic(value) == kZDRTypeSemanticObject;
}

static bool haveSameType(const ZDRValue* a, const ZDRValue* b)
{
    return ZDRValueGetType(a) == ZDRValueGetType(b)
        && ZDRValueGetTypeSemantic(a) == ZDRValueGetTypeSemantic(b)
        && ZDRValueGetCount(a) == ZDRValueGetCount(b);
}

void ZDREntitySetShaderModifierUniformValue(ZDREntity* entity, HBString* name, ZDRValue* value)
{
    // A null value only takes something away, so no dictionary is made for it.
    HBMutableDictionary* uniforms = ZDREntityGetSubAttributeDictionary(
        entity, kZDRShaderModifiersUniformValuesKey, value != nullptr);
    if (!uniforms)
        return;
    auto stored = uniforms->get<ZDRValue>(name);
    // With the same type, semantic and count, the stored value is overwritten and stays the same
    // object, so pointers to it remain good. A single float replaces a single float this way,
    // while one in place of a colour becomes a new entry. ZDRValueInitFrom takes the object itself
    // for object values, but the address of the bytes for others.
    if (value && stored && haveSameType(stored, value))
        ZDRValueInitFrom(stored, isObject(value) ? objectOf(value) : ZDRValueGetBytes(value));
    else
        uniforms->set(name, value);
    if (value && isObject(value))
        ZDRShadingDidUpdate(entity); // the picture may lie in another place
}

ZDRValue* ZDREntityGetShaderModifierUniformValue(ZDREntity* entity, HBString* name, bool create)
{
    HBMutableDictionary* uniforms = ZDREntityGetShaderModifierUniforms(entity);
    if (auto stored = uniforms ? uniforms->get<ZDRValue>(name) : nullptr)
        return stored;
    // A value is made only for a name that one of the modifiers declares, as nothing else tells
    // its type. Without create, or for an unknown name, the result is null.
    ZDRBaseType type =
        create ? ZDREntityGetShaderModifierUniformType(entity, name) : kZDRBaseTypeNone;
    if (type == kZDRBaseTypeNone)
        return nullptr;
    auto made = ZDRValueCreate(type, 1);
    // Nothing is stored under the name yet, so the new value itself enters the dictionary, which
    // keeps it alive for the caller.
    ZDREntitySetShaderModifierUniformValue(entity, name, made);
    return made;
}

ZDREffectSlot* ZDREntityGetCustomSlot(ZDREntity* entity, HBString* name, bool create)
{
    ZDRValue* stored = ZDREntityGetShaderModifierUniformValue(entity, name, false);
    auto slot = stored && isObject(stored) ? HBCast<ZDREffectSlot>(objectOf(stored)) : nullptr;
    // Without create, any slot found will do. With it, only a custom slot does: another kind, such
    // as one that belongs to a profile, would not report to this entity and is replaced below.
    if (!create || (slot && slot->property == kZDREffectSlotCustom))
        return slot;
    auto made = ZDREffectSlotCreate(entity, kZDREffectSlotCustom);
    auto value = ZDRValueCreateWithSemantic(kZDRBaseTypePtr, kZDRTypeSemanticObject, 1);
    ZDRValueInitFrom(value, made.get());
    ZDREntitySetShaderModifierUniformValue(entity, name, value);
    return made;
}

static HBRef<ZDRValue> copyUniform(ZDREntity* entity, const ZDRValue* value)
{
    auto copy = ZDRValueCreateCopy(value);
    auto slot = isObject(value) ? HBCast<ZDREffectSlot>(objectOf(value)) : nullptr;
    // Plain values, and slots that aren't custom, need no more than the copied value.
    if (!slot || slot->property != kZDREffectSlotCustom)
        return copy;
    // A custom slot tells its owner of changes, so the entity needs one that names it as owner.
    // With the old slot, changes would go on being reported to the other entity.
    auto own = ZDREffectSlotCreate(entity, kZDREffectSlotCustom);
    ZDREffectSlotCopy(slot, own);
    // ZDREffectSlotCopy leaves the intensity out.
    ZDREffectSlotSetIntensity(own, slot->intensity);
    ZDRValueInitFrom(copy, own.get());
    return copy;
}

void ZDREntityStopSharingShaderModifierUniforms(ZDREntity* entity)
{
    const HBDictionary* shared = ZDREntityGetShaderModifierUniforms(entity);
    if (!shared)
        return;
    // After ZDREntityCopyTo, source and copy hold the same dictionary of uniforms. A new one is
    // filled here and set in its place, so the other entity keeps its values, and later changes to
    // one no longer show in the other.
    auto own = HBMutableDictionaryCreate();
    for (auto [name, value] : *shared)
        own->set(name, copyUniform(entity, static_cast<ZDRValue*>(value)));
    ZDREntitySetAttribute(entity, kZDRShaderModifiersUniformValuesKey, own);
}

HBMutableDictionary* ZDREntityGetAnimations(const ZDREntity* entity)
{
    return HBCast<HBMutableDictionary>(ZDREntityGetAttribute(entity, kZDRAnimationsKey));
}

// Copies and archives

void ZDREntityCopyTo(ZDREntity* source, ZDREntity* destination)
{
    if (HBArray* modifiers = ZDREntityGetShaderModifiers(source))
        ZDREntitySetShaderModifiers(destination, modifiers);
    ZDREntitySetID(destination, ZDREntityGetID(source));
    // Also replaces the modifiers set above, with the same array; setting them first was what
    // reported the shading change.
    ZDREntitySetAttributes(destination, source->attributes);
    // The attributes of the source don't contain its name, so the call above has just cleared that
    // of the destination. This must therefore come after it.
    setName(destination, source->name);
    // The uniform values stay shared: the working copies of skinned and morphed geometries must
    // keep showing those of the original.
    for (HBString* key : {kZDRAnimationsKey, kCustomValuesKey}) {
        // These two get dictionaries of their own, so that an animation or custom value added to
        // the copy doesn't appear on the source. A value found here comes from the source's
        // attributes, so the destination has some by now, too.
        if (auto values = HBCast<HBDictionary>(ZDREntityGetAttribute(source, key)))
            destination->attributes->set(key, HBDictionaryCreateMutableCopy(values));
    }
}

namespace {

struct KnownAttribute {
    HBString* key;
    HBClass* kind; // of a usable archived value; null: there is none
};

} // namespace

// An archive can hold anything under a key, whereas the rest of the code counts on certain kinds.
// A value that doesn't fit is dropped without an error; keys that the table doesn't list are left
// alone.
void ZDREntityCheckArchivedAttributes(ZDREntity* entity)
{
    static const KnownAttribute known[] = {
        {kZDRNameKey, &kHBStringClass},
        {kZDRRenderingPriorityKey, &kHBNumberClass},
        {kCustomValuesKey, &kHBDictionaryClass},
        {kZDRGeometryKey, &kHBNumberClass}, // entries of the archive, until they are resolved
        {kZDRCameraKey, &kHBNumberClass},
        {kZDRLightKey, &kHBNumberClass},
        {kZDRSkinnerKey, &kHBDictionaryClass},
        {kZDRMorpherKey, &kHBDictionaryClass},
        {kZDRLightmapInfoKey, &kHBDictionaryClass},
        {kZDRAnimationsKey, nullptr},
        {kZDRConstraintsKey, nullptr},
        {kZDRShaderModifiersKey, nullptr},
        {kZDRShaderModifiersUniformValuesKey, nullptr},
        {kZDRFiltersKey, nullptr},
        {kZDRRendererDelegateKey, nullptr},
        {kZDRPushBlockKey, nullptr},
        {kZDROpenCLProfileKey, nullptr},
        {"defaultLight"_hb, &kHBBooleanClass},
        {"delegationBlock"_hb, nullptr},
    };
    for (const KnownAttribute& attribute : known) {
        HBObject* value = ZDREntityGetAttribute(entity, attribute.key);
        // Whatever is removed lies in the dictionary, so the dictionary exists. The name can't get
        // here: its field holds a string, which passes the test.
        if (value && !(attribute.kind && HBClassIsKindOf(value->objectClass(), attribute.kind)))
            entity->attributes->remove(attribute.key);
    }
    // ZDREntitySetValueForKey writes into this dictionary, so it has to be a mutable one, whatever
    // the archive delivered.
    if (auto values = HBCast<HBDictionary>(ZDREntityGetAttribute(entity, kCustomValuesKey)))
        entity->attributes->set(kCustomValuesKey, HBDictionaryCreateMutableCopy(values));
}

bool ZDREntityInitWithPropertyList(ZDREntity* entity, const HBDictionary* list)
{
    auto identifier = list->get<HBString>("id"_hb);
    if (list->contains("entity-name"_hb)) { // from before there were attributes
        ZDREntitySetName(entity, list->get<HBString>("entity-name"_hb));
        ZDREntitySetID(entity, list->get<HBString>("entity-ID"_hb));
        // Sends the search for the ID on to the attributes below. An ID found there takes the
        // place of "entity-ID".
        identifier = nullptr;
    } else if (identifier) {
        ZDREntitySetID(entity, identifier);
    }

    // Sets the name along with the rest, so what the attributes say about it overrides an
    // "entity-name" read above.
    if (auto attributes = list->get<HBDictionary>("attributes"_hb))
        ZDREntitySetAttributes(entity, attributes);
    if (!identifier) {
        if (auto archived = HBCast<HBString>(ZDREntityGetAttribute(entity, kArchivedIDKey)))
            ZDREntitySetID(entity, archived);
        // The ID has its own field now, so its attribute goes.
        ZDREntitySetAttribute(entity, kArchivedIDKey, nullptr);
    }
    // Has to wait until the attributes are in place, as it checks what the entity holds, not the
    // list.
    ZDREntityCheckArchivedAttributes(entity);
    return true;
}

HBRef<HBMutableDictionary> ZDREntityCopyPropertyList(
    ZDREntity* entity, ZDRLibrary* library, HBDictionary* options)
{
    auto attributes = ZDREntityGetAttributes(entity);
    if (!attributes)
        attributes = HBMutableDictionaryCreate();
    // Taken out of the copy only, so the entity keeps them. They don't go into the archive as
    // attributes.
    for (HBString* key :
        {kZDRCameraKey, kZDRLightKey, kZDRLightmapInfoKey, kZDRConstraintsKey, kZDRAnimationsKey})
        attributes->remove(key);

    auto archived = ZDRCreatePropertyListFromDictionary(attributes, options, library);
    auto list = HBMutableDictionaryCreate();
    if (HBString* identifier = ZDRLibraryGetArchivedID(library, entity)) {
        // The ID is written twice: reading prefers "id" and falls back on the attribute. An ID
        // attribute that is already there is not replaced.
        archived->setIfAbsent(kArchivedIDKey, identifier);
        list->set("id"_hb, identifier);
    }
    list->set("attributes"_hb, archived);
    return list;
}
