#pragma once

#include "Host/Base/HBArray.h"
#include "Host/Base/HBDictionary.h"
#include "ZandorRuntime/Foundation/ZDRType.h"

struct ZDRAnimation;
struct ZDRAnimationChannel;
struct ZDREffectSlot;
struct ZDRScene;
struct ZDRValue;

extern HBClass kZDREntityContextClass;

// The head of every named runtime object. A type that begins with it names kZDREntityContextClass
// as its record's base. Everything here is read and changed under the lock of the entity's scene.
struct ZDREntity : HBObject {
    static constexpr HBClass& kClass = kZDREntityContextClass;

    HBObject* peerWrapper = nullptr; // not retained; only the functions below touch it
    HBRef<HBString> identifier;
    HBRef<HBString> name;                  // the attribute that nearly every entity has
    HBRef<HBMutableDictionary> attributes; // the others; null until the first one is set
    std::atomic<uint64_t> sceneID = 0;     // 0: in no scene; read without a lock to find the lock
    uint32_t sceneAttachCount = 0;         // how many places hold the entity in that scene
    uint32_t nameHash = 0;                 // the lower half of the name's; 0 without one
};

// True for the objects that can belong to a scene. Effect programs and single animations have the
// head, too, but never do.
bool HBTypeIsZDREntity(const HBObject* object);

// The attributes that the runtime knows. Archives store these texts.
extern HBString* const kZDRNameKey;                         // text
extern HBString* const kZDRAnimationsKey;                   // dictionary: key to animation channel
extern HBString* const kZDRShaderModifiersKey;              // array, on geometries and materials
extern HBString* const kZDRShaderModifiersUniformValuesKey; // dictionary: name to typed value
extern HBString* const kZDRGeometryKey; // only names the change; the node has a field for it
extern HBString* const kZDRCameraKey;
extern HBString* const kZDRLightKey;
extern HBString* const kZDRLightmapInfoKey;
extern HBString* const kZDRConstraintsKey;
extern HBString* const kZDRSkinnerKey;
extern HBString* const kZDRMorpherKey;
extern HBString* const kZDRRendererDelegateKey;
extern HBString* const kZDRFiltersKey;
extern HBString* const kZDRRenderingPriorityKey;
extern HBString* const kZDRPushBlockKey;
extern HBString* const kZDROpenCLProfileKey;
extern HBString* const kZDRPivotKey; // among the custom values

// The public object that stands for the entity, or null when there is none or it is going. It is
// not kept, so any thread may ask.
HBRef<HBObject> ZDREntityGetPeerWrapper(const ZDREntity* entity);
void ZDREntitySetPeerWrapper(ZDREntity* entity, HBObject* wrapper);
// Sets it unless there is another one that lives. Answers the one that holds.
HBRef<HBObject> ZDREntitySetPeerWrapperUnlessOneLives(ZDREntity* entity, HBObject* wrapper);
// For a wrapper that goes: another one may have taken its place.
void ZDREntityClearPeerWrapper(ZDREntity* entity, const HBObject* wrapper);

HBString* ZDREntityGetID(const ZDREntity* entity);
void ZDREntitySetID(ZDREntity* entity, HBString* identifier);
HBString* ZDREntityGetName(const ZDREntity* entity);
void ZDREntitySetName(ZDREntity* entity, HBString* name);

// A dictionary of all attributes, the name first. Null when none has ever been set.
HBRef<HBMutableDictionary> ZDREntityGetAttributes(const ZDREntity* entity);
// Replaces all attributes by those of the dictionary, or by none for null. Posts nothing.
void ZDREntitySetAttributes(ZDREntity* entity, const HBDictionary* attributes);
HBObject* ZDREntityGetAttribute(const ZDREntity* entity, const HBString* key);
bool ZDREntityHasAttribute(const ZDREntity* entity, const HBString* key);
// A value of null removes the attribute. With `post`, a change is announced to the engine.
void ZDREntitySetAttribute(ZDREntity* entity, HBString* key, HBObject* value, bool post = true);
HBMutableDictionary* ZDREntityGetSubAttributeDictionary(
    ZDREntity* entity, HBString* key, bool create);

// Custom values of the public layer.
HBObject* ZDREntityGetValueForKey(const ZDREntity* entity, const HBString* key);
void ZDREntitySetValueForKey(ZDREntity* entity, HBString* key, HBObject* value);

// Membership is counted: an entity that several places of one scene hold stays in it until each of
// them has set 0. 0 stands for no scene.
void ZDRSetSceneID(ZDREntity* entity, uint64_t sceneID);
uint64_t ZDRGetSceneID(const ZDREntity* entity);
// Null for what is no entity, is in no scene, or is in one that has gone.
HBRef<ZDRScene> ZDRGetScene(const HBObject* object);

// Locks the scene that the entity is in now, and gives back that same lock, whatever becomes of the
// entity meanwhile:  ZDREntityLockScene lock(entity);
// What is in no scene is changed by flushes alone, and they are kept out.
// Waits while another thread closes that scene.
class ZDREntityLockScene {
public:
    explicit ZDREntityLockScene(const HBObject* entity);
    ~ZDREntityLockScene();
    ZDREntityLockScene(const ZDREntityLockScene&) = delete;
    ZDREntityLockScene& operator=(const ZDREntityLockScene&) = delete;

private:
    void lock(HBRef<ZDRScene> found);
    void unlock();

    HBRef<ZDRScene> scene;
    bool keepsFlushesOut = false;
};

// Shader modifiers, on geometries and materials.
bool ZDREntityIsTypeSupportingShaderModifiers(const HBObject* object);
HBArray* ZDREntityGetShaderModifiers(const ZDREntity* entity);
void ZDREntitySetShaderModifiers(ZDREntity* entity, HBArray* modifiers);
bool ZDREntityHasShaderModifiers(const ZDREntity* entity, int32_t entryPoint);
// The base type that a modifier declares for the name, 0 when none does.
ZDRBaseType ZDREntityGetShaderModifierUniformType(const ZDREntity* entity, const HBString* name);

HBMutableDictionary* ZDREntityGetShaderModifierUniforms(const ZDREntity* entity);
// A stored value of the same type takes over the bytes, so that whoever holds it sees them. Null
// removes the name.
void ZDREntitySetShaderModifierUniformValue(ZDREntity* entity, HBString* name, ZDRValue* value);
// With `create`, a missing value is made as zero when a modifier declares the name.
ZDRValue* ZDREntityGetShaderModifierUniformValue(ZDREntity* entity, HBString* name, bool create);
// The texture slot that is stored as a uniform value. It may belong to something else: with
// `create`, one of the entity's own takes its place then.
ZDREffectSlot* ZDREntityGetCustomSlot(ZDREntity* entity, HBString* name, bool create);
// From then on a copy has values of its own, which are those of the original at first.
void ZDREntityStopSharingShaderModifierUniforms(ZDREntity* entity);

// Animations, as channels under keys. Their functions are in Animation/ZDREntityAnimations.cpp.
HBMutableDictionary* ZDREntityGetAnimations(const ZDREntity* entity);
// The channel says what the animation drives, and plays it from now on. Without one, one is made.
// An animation under the same key goes.
void ZDREntityAddAnimationForKey(
    ZDREntity* entity, ZDRAnimation* animation, ZDRAnimationChannel* channel, HBString* key);
// `immediate` keeps the dictionary of animations even when it is empty now.
void ZDREntityRemoveAnimationForKey(ZDREntity* entity, HBString* key, bool immediate = false);
void ZDREntityRemoveAllAnimations(ZDREntity* entity);
void ZDREntityAddAnimationsIntoScene(ZDREntity* entity, ZDRScene* scene);
void ZDREntityRemoveAnimationsFromScene(ZDREntity* entity, ZDRScene* scene); // it still has them

// What types use for their own copies, archives and finalizers.

// Shader modifiers, ID and attributes. Attached objects are shared; animations and custom values
// get dictionaries of their own.
void ZDREntityCopyTo(ZDREntity* source, ZDREntity* destination);

bool ZDREntityInitWithPropertyList(ZDREntity* entity, const HBDictionary* list);
// Drops what an archive holds under a known key but is of another kind than that key needs.
void ZDREntityCheckArchivedAttributes(ZDREntity* entity);
HBRef<HBMutableDictionary> ZDREntityCopyPropertyList(
    ZDREntity* entity, ZDRLibrary* library, HBDictionary* options);
