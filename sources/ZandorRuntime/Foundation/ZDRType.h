#pragma once

#include "Host/Base/HBArray.h"
#include "Host/Base/HBDictionary.h"
#include "Host/Base/HBError.h"
#include "Host/Base/HBSet.h"
#include "ZandorRuntime/Foundation/ZDRBaseType.h"

struct ZDRAnimationWords;
struct ZDRLibrary; // the catalogue of loaded entries, ZandorIO/ZDRLibrary.h
class ZDRModelPath;
struct ZDRModelInfo;
struct ZDRSphere;
struct ZDRVector3;

// What a type says of itself and of those derived from it, until one of them says otherwise.
enum class ZDRTrait : int8_t { Inherited, No, Yes };

// What generic code can do with a runtime object. A type defines its record kZDR<Type>ContextClass
// with a constant table of these; null words have the defaults that the functions below state.
struct ZDRProtocolWords {
    // Members are read, written and compared by address: animations, key paths and the inspector.
    void (*setValue)(HBObject*, void* address, const void* bytes, int64_t length) = nullptr;
    void (*getValue)(HBObject*, const void* address, void* bytes, int64_t length) = nullptr;
    int32_t (*getValueSharedGroup)(HBObject*, const void* address) = nullptr;
    bool (*valuesAreLinked)(HBObject*, const void* address, const void* other) = nullptr;
    void (*valueDidChange)(HBObject*, const void* address) = nullptr;
    // Names the member to which a key path leads. What it is written with is in ZDRModelPath.h.
    void (*resolveModelPath)(HBObject*, ZDRModelPath path, ZDRModelInfo* result) = nullptr;
    HBRef<HBArray> (*copyInstanceVariables)(HBObject*) = nullptr;

    bool (*getBoundingBox)(
        HBObject*, bool flag, ZDRVector3* minimum, ZDRVector3* maximum) = nullptr;
    bool (*getBoundingSphere)(HBObject*, bool flag, ZDRSphere* sphere) = nullptr;

    // The object joins a scene, or leaves it, and what belongs to it does so, too.
    void (*setSceneID)(HBObject*, uint64_t sceneID, bool isIn) = nullptr;
    HBObject* (*searchByID)(HBObject*, HBObject* identifier) = nullptr;

    // The scene archive.
    bool (*initWithPropertyList)(
        HBObject*, HBObject* list, HBDictionary* options, HBRef<HBError>* error) = nullptr;
    HBRef<HBObject> (*copyPropertyList)(
        HBObject*, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>* error) = nullptr;
    bool (*finalizeDeserialization)(
        HBObject*, ZDRLibrary* library, HBObject* list, HBRef<HBError>* error) = nullptr;
    void (*fillLibraryForSerialization)(
        HBObject*, ZDRLibrary* library, HBDictionary* options) = nullptr;

    HBRef<HBObject> (*createCopy)(HBObject*) = nullptr;
    // Where a copy has the member at that address. For types whose members follow from each other:
    // what would follow from a value is tried on a copy.
    void* (*getAddressInCopy)(HBObject*, HBObject* copy, const void* address) = nullptr;

    const ZDRAnimationWords* animation = nullptr; // in which kinds of animations differ

    // These words hold for derived types, too.
    ZDRTrait joinsScenes = {};
    ZDRTrait keepsAttributes = {}; // any objects under keys, also such as lead back to it
    void (*shadingDidUpdate)(HBObject*) = nullptr; // types that can have shader modifiers
};

// The word of types that are complete as soon as they are read.
inline bool ZDRFinalizeNothing(HBObject*, ZDRLibrary*, HBObject*, HBRef<HBError>*)
{
    return true;
}

// What a type can be asked to do. Each is told by one word of its record.
enum ZDRProtocol : int32_t {
    kZDRProtocolSerializable = 0,    // copyPropertyList
    kZDRProtocolAnimatable = 1,      // getValue
    kZDRProtocolIntrospection = 2,   // copyInstanceVariables
    kZDRProtocolBoundingVolumes = 3, // getBoundingBox
    kZDRProtocolValueDidChange = 4,
    kZDRProtocolSceneID = 5,
    kZDRProtocolSearchByID = 6,
};

uint32_t ZDRTypeRegister(HBClass& type); // its id, given out at the first call
bool ZDRTypeConformsToProtocol(uint32_t typeID, int32_t protocol);
// With all fields at their defaults. Null, after an error log, when none can be made.
HBRef<HBObject> ZDRTypeCreateInstance(uint32_t typeID);

// False for null and for types that say nothing.
bool ZDRHasTrait(const HBObject* object, ZDRTrait ZDRProtocolWords::*trait);
bool ZDRSupportsShaderModifiers(const HBObject* object);
void ZDRShadingDidUpdate(HBObject* object); // what decides on the object's shaders has changed

// Members by address. Without the type's word the bytes are copied.
void ZDRSetValue(HBObject* object, void* address, const void* bytes, int64_t length);
void ZDRGetValue(HBObject* object, const void* address, void* bytes, int64_t length);
// Addresses of one group, other than 0, are changed together.
int32_t ZDRGetValueSharedGroup(HBObject* object, const void* address);
bool ZDRValuesAreLinked(HBObject* object, const void* address, const void* other);
void ZDRValueDidChange(HBObject* object, const void* address);

bool ZDRGetBoundingBox(HBObject* object, bool flag, ZDRVector3* minimum, ZDRVector3* maximum);
bool ZDRGetBoundingSphere(HBObject* object, bool flag, ZDRSphere* sphere);

// The object itself or one that it owns.
HBObject* ZDRSearchByID(HBObject* object, HBObject* identifier);

// The scene archive. Without its word a type can't be read, finalized or written, and has nothing
// to fill the library with.
bool ZDRInitWithPropertyList(
    HBObject* object, HBObject* list, HBDictionary* options, HBRef<HBError>* error);
HBRef<HBObject> ZDRCopyPropertyList(
    HBObject* object, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>* error);
bool ZDRFinalizeDeserialization(
    HBObject* object, ZDRLibrary* library, HBObject* list, HBRef<HBError>* error);
void ZDRFillLibraryForSerialization(HBObject* object, ZDRLibrary* library, HBDictionary* options);

HBRef<HBObject> ZDRCreateCopy(HBObject* object); // null, after an error log, without the word
bool ZDRMembersFollowFromEachOther(const HBObject* object);
void* ZDRGetAddressInCopy(HBObject* object, HBObject* copy, const void* address);

// What the inspector shows of an object: one row for each member.
struct ZDRInstanceVariable {
    HBString* name;
    ZDRBaseType type;
    const void* address;
    ZDRTypeSemantic semantic = kZDRTypeSemanticPlain; // or "object", "object slot"
    HBRef<HBObject> made = nullptr; // kept by the description, since nobody else does
};

// Descriptions are dictionaries with "name", "type", "address" and "semantic".
HBRef<HBArray> ZDRInstanceVariablesCreate(std::initializer_list<ZDRInstanceVariable> variables);
void* ZDRInstanceVariableDescriptionGetAddress(const HBDictionary* description);
// Also of the elements of arrays and dictionaries. Null for types that don't tell.
HBRef<HBArray> ZDRCopyInstanceVariables(HBObject* object);

// A reference to what is only borrowed; null stays null.
template <class T> [[nodiscard]] HBRef<T> ZDRRetain(T* object)
{
    return object;
}

bool ZDREqual(const HBObject* a, const HBObject* b); // false for null, also for two of them
HBRef<HBMutableArray> ZDRCreateMutableArrayWithContentsOfSet(const HBSet* set);
