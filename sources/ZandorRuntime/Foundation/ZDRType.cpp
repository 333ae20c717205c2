/*
 * Calls generic operations on runtime objects through the table of function pointers that each
 * class may carry. Most calls here look up one word in the table of the object's own class, run it
 * if it is there, and otherwise fall back to a default such as false, null or a plain byte copy.
 * Traits and the shader notification are instead searched along the chain of base classes. The
 * last part turns objects into rows for the inspector, in which a member's address travels as a
 * number and is cast back when it is read.
 */
#include "ZandorRuntime/Foundation/ZDRType.h"

#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <cstring>

// Of the object's own type: words are not inherited, since each needs the members it was made for.
static const ZDRProtocolWords& wordsOf(const HBObject* object)
{
    // Static, so that the returned reference outlives the call. Its words are all null, which lets
    // callers test one word without first asking whether the type has a table.
    static constexpr ZDRProtocolWords kNone;
    auto words = object->objectClass()->protocols;
    return words ? *words : kNone;
}

// That of the nearest type that has it.
template <class Word> static Word inherited(const HBObject* object, Word ZDRProtocolWords::*word)
{
    // A null object starts with a null type, so the loop is skipped and the empty word comes back.
    // For a trait the empty word is Inherited, so an explicit No ends the search: No in a derived
    // type wins over Yes in its base.
    for (auto type = object ? object->objectClass() : nullptr; type; type = type->base) {
        if (type->protocols && type->protocols->*word != Word())
            return type->protocols->*word;
    }
    return {};
}

uint32_t ZDRTypeRegister(HBClass& type)
{
    return HBClassGetTypeID(type);
}

bool ZDRTypeConformsToProtocol(uint32_t typeID, int32_t protocol)
{
    auto type = HBClassWithTypeID(typeID);
    auto words = type ? type->protocols : nullptr;
    if (!words)
        return false;
    // One word stands for the whole protocol, and only the type's own table counts: a type derived
    // from a serializable one is not serializable until it has its own copyPropertyList. Unknown
    // protocol numbers reach the final false.
    switch (protocol) {
    case kZDRProtocolSerializable:
        return words->copyPropertyList;
    case kZDRProtocolAnimatable:
        return words->getValue;
    case kZDRProtocolIntrospection:
        return words->copyInstanceVariables;
    case kZDRProtocolBoundingVolumes:
        return words->getBoundingBox;
    case kZDRProtocolValueDidChange:
        return words->valueDidChange;
    case kZDRProtocolSceneID:
        return words->setSceneID;
    case kZDRProtocolSearchByID:
        return words->searchByID;
    }
    return false;
}

HBRef<HBObject> ZDRTypeCreateInstance(uint32_t typeID)
{
    auto type = HBClassWithTypeID(typeID);
    if (type && type->create) {
        // Running out of memory is turned into the same log and null as an unknown id or a type
        // without a create function. Other exceptions pass through to the caller.
        try {
            return type->create();
        } catch (const std::bad_alloc&) {
        }
    }
    ZDRLogErr("Failed to create instance of type %s", type ? type->name : "(null)");
    return nullptr;
}

bool ZDRHasTrait(const HBObject* object, ZDRTrait ZDRProtocolWords::*trait)
{
    // Both No and a search that ended with Inherited become false here.
    return inherited(object, trait) == ZDRTrait::Yes;
}

bool ZDRSupportsShaderModifiers(const HBObject* object)
{
    // The callback doubles as the mark: a type supports shader modifiers exactly when it or a base
    // has something to notify.
    return inherited(object, &ZDRProtocolWords::shadingDidUpdate);
}

void ZDRShadingDidUpdate(HBObject* object)
{
    if (auto didUpdate = inherited(object, &ZDRProtocolWords::shadingDidUpdate))
        didUpdate(object);
}

void ZDRSetValue(HBObject* object, void* address, const void* bytes, int64_t length)
{
    // The setter replaces the copy entirely, so a type that has one must store the bytes itself.
    // In the fallback the ranges may overlap, which memmove allows; length must not be negative,
    // since the cast would make it huge.
    if (auto setValue = wordsOf(object).setValue)
        setValue(object, address, bytes, length);
    else
        std::memmove(address, bytes, size_t(length));
}

void ZDRGetValue(HBObject* object, const void* address, void* bytes, int64_t length)
{
    if (auto getValue = wordsOf(object).getValue)
        getValue(object, address, bytes, length);
    else
        std::memmove(bytes, address, size_t(length));
}

int32_t ZDRGetValueSharedGroup(HBObject* object, const void* address)
{
    auto getGroup = wordsOf(object).getValueSharedGroup;
    // 0 means that the address belongs to no group, so callers must not treat two zeros as a
    // match.
    return getGroup ? getGroup(object, address) : 0;
}

bool ZDRValuesAreLinked(HBObject* object, const void* address, const void* other)
{
    auto areLinked = wordsOf(object).valuesAreLinked;
    return areLinked && areLinked(object, address, other);
}

void ZDRValueDidChange(HBObject* object, const void* address)
{
    if (auto didChange = wordsOf(object).valueDidChange)
        didChange(object, address);
}

bool ZDRGetBoundingBox(HBObject* object, bool flag, ZDRVector3* minimum, ZDRVector3* maximum)
{
    auto getBox = wordsOf(object).getBoundingBox;
    // Without the word nothing is written to minimum and maximum, so they may be read only after
    // true.
    return getBox && getBox(object, flag, minimum, maximum);
}

bool ZDRGetBoundingSphere(HBObject* object, bool flag, ZDRSphere* sphere)
{
    auto getSphere = wordsOf(object).getBoundingSphere;
    return getSphere && getSphere(object, flag, sphere);
}

HBObject* ZDRSearchByID(HBObject* object, HBObject* identifier)
{
    // Null is accepted here, unlike in wordsOf, which reads the object's class at once.
    auto search = object ? wordsOf(object).searchByID : nullptr;
    return search ? search(object, identifier) : nullptr;
}

bool ZDRInitWithPropertyList(
    HBObject* object, HBObject* list, HBDictionary* options, HBRef<HBError>* error)
{
    auto init = wordsOf(object).initWithPropertyList;
    // A missing word gives false without touching error, so callers can't rely on an error being
    // there after a failure.
    return init && init(object, list, options, error);
}

HBRef<HBObject> ZDRCopyPropertyList(
    HBObject* object, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>* error)
{
    auto copy = wordsOf(object).copyPropertyList;
    return copy ? copy(object, library, options, error) : nullptr;
}

bool ZDRFinalizeDeserialization(
    HBObject* object, ZDRLibrary* library, HBObject* list, HBRef<HBError>* error)
{
    auto finalize = wordsOf(object).finalizeDeserialization;
    // A missing word counts as failure. Types with nothing left to do therefore need
    // ZDRFinalizeNothing in their table rather than a null word.
    return finalize && finalize(object, library, list, error);
}

void ZDRFillLibraryForSerialization(HBObject* object, ZDRLibrary* library, HBDictionary* options)
{
    if (auto fill = wordsOf(object).fillLibraryForSerialization)
        fill(object, library, options);
}

HBRef<HBObject> ZDRCreateCopy(HBObject* object)
{
    if (auto copy = wordsOf(object).createCopy)
        return copy(object);
    ZDRLogErr("object %@ doesn't conform to the copying protocol", object);
    return nullptr;
}

bool ZDRMembersFollowFromEachOther(const HBObject* object)
{
    return wordsOf(object).getAddressInCopy;
}

void* ZDRGetAddressInCopy(HBObject* object, HBObject* copy, const void* address)
{
    // Called without a test, since no default address would make sense. Ask
    // ZDRMembersFollowFromEachOther first; it checks this very word.
    return wordsOf(object).getAddressInCopy(object, copy, address);
}

static HBRef<HBDictionary> describe(const ZDRInstanceVariable& variable)
{
    auto address = int64_t(reinterpret_cast<intptr_t>(variable.address));
    return HBDictionaryCreate({
        {"name"_hb, variable.name},
        {"type"_hb, HBNumberCreate(int32_t(variable.type)).get()},
        {"address"_hb, HBNumberCreate(address).get()},
        {"semantic"_hb, HBNumberCreate(int32_t(variable.semantic)).get()},
        {"made"_hb, variable.made},
    });
}

HBRef<HBArray> ZDRInstanceVariablesCreate(std::initializer_list<ZDRInstanceVariable> variables)
{
    std::vector<HBRef<HBObject>> descriptions;
    for (const auto& variable : variables)
        descriptions.push_back(describe(variable));
    return HBArrayCreateWithVector(std::move(descriptions));
}

void* ZDRInstanceVariableDescriptionGetAddress(const HBDictionary* description)
{
    int64_t address = 0;
    HBNumberGet(description->get("address"_hb), &address);
    return reinterpret_cast<void*>(intptr_t(address));
}

HBRef<HBArray> ZDRCopyInstanceVariables(HBObject* object)
{
    if (!object)
        return nullptr;
    std::vector<HBRef<HBObject>> descriptions;
    // Containers are handled before the type's words are asked. Each row's address is the element
    // itself and not the slot that holds it, hence the semantic "object". An array of two elements
    // gives rows named "0" and "1".
    if (auto array = HBCast<HBArray>(object)) {
        for (int64_t i = 0; i < array->count(); i++) {
            auto name = HBStringCreateWithFormat("%ld", i);
            descriptions.push_back(
                describe({name, kZDRBaseTypePtr, array->at(i), kZDRTypeSemanticObject}));
        }
        return HBArrayCreateWithVector(std::move(descriptions));
    }
    if (auto dictionary = HBCast<HBDictionary>(object)) {
        for (auto [key, value] : *dictionary) {
            auto name = HBCopyDescription(key);
            descriptions.push_back(
                describe({name, kZDRBaseTypePtr, value, kZDRTypeSemanticObject}));
        }
        return HBArrayCreateWithVector(std::move(descriptions));
    }
    auto copyVariables = wordsOf(object).copyInstanceVariables;
    return copyVariables ? copyVariables(object) : nullptr;
}

bool ZDREqual(const HBObject* a, const HBObject* b)
{
    // HBEqual is reached only with two objects, so it never sees a null from here.
    return a && b && HBEqual(a, b);
}

HBRef<HBMutableArray> ZDRCreateMutableArrayWithContentsOfSet(const HBSet* set)
{
    auto array = HBMutableArrayCreate();
    for (HBObject* member : *set)
        array->append(member);
    return array;
}
