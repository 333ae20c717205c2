#pragma once

#include "ZandorKit/classes/VORMember.h"
#include "ZandorRuntime/Transactions/ZDRTransaction.h"

struct VORClass;

struct VORClassInfo {
    const char* name;
    VORClass* base = nullptr;
    std::span<const VORMember> members = {};
    HBRef<HBObject> (*create)() = nullptr;           // HBCreateInstance<T>
    HBRef<HBObject> (*createCoreObject)() = nullptr; // null: that of the base
    // A more special class that stands for a runtime object, or null.
    VORClass* (*classForCoreObject)(HBObject* coreObject) = nullptr;

    // For the commands that no row of the table stands for. False: unknown.
    ZDRCommandApplyFunction apply = nullptr;
    const char* applyName = nullptr; // for the error line about an unknown one
};

HBRef<HBString> VORObjectCopyDescription(const HBObject* object);

// The record of a public class. An application's own class has one, too: copies are of that class
// then, and scenes can be opened as one. Nodes come back from files as VORNode.
//
//   static constexpr VORMember kMembers[] = {VORCustomProperty<double>("mass"_hb)};
//
//   constinit VORClass kShipClass{{
//       .name = "Ship",
//       .base = &kVORNodeClass,
//       .members = kMembers,
//       .create = HBCreateInstance<Ship>,
//   }};
struct VORClass : HBClass {
    constexpr explicit VORClass(const VORClassInfo& info)
        : HBClass{.name = info.name,
            .base = info.base,
            .create = info.create,
            .copyDescription = VORObjectCopyDescription}
        , members(info.members)
        , createCoreObject(info.createCoreObject)
        , classForCoreObject(info.classForCoreObject)
        , apply(info.apply)
        , applyName(info.applyName)
    {
        for (size_t i = 0; i < members.size(); i++) {
            if (members[i].flags & kVORMemberStored)
                storedMembers |= uint64_t(1) << i; // fails to compile past the 64th
        }
    }

    VORClass* superclass() const { return static_cast<VORClass*>(base); }

    const std::span<const VORMember> members;
    HBRef<HBObject> (*const createCoreObject)();
    VORClass* (*const classForCoreObject)(HBObject*);
    const ZDRCommandApplyFunction apply;
    const char* const applyName;
    uint64_t storedMembers = 0; // a bit for each row of a plain value

    struct Declaration;
    std::atomic<const Declaration*> declarations = nullptr; // the last one, with those before it
};

// Of the class or one of its bases; null for an unknown name.
const VORMember* VORClassGetMember(const VORClass& type, const HBString* name);

// Adds a custom property to a class that has none of that name, for the life of the process.
void VORDeclareMember(VORClass& type, const VORMember& member);
template <class T> void VORDeclareProperty(VORClass& type, HBString* name)
{
    VORDeclareMember(type, VORCustomProperty<T>(name));
}

// The layout of a property's values; none for objects, messages and unknown names.
ZDRBaseType VORBaseTypeOfPeerProperty(const VORClass& type, const HBString* name);
