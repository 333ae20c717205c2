/*
 * Finds members of a class by name, first in its constant table, then among those declared at run
 * time, and then the same way in each base. Lookups take no lock; the mutex only keeps declaring
 * threads apart.
 */
#include "ZandorKit/classes/VORClass.h"

#include "Host/Base/HBLock.h"

struct VORClass::Declaration {
    VORMember member;
    const Declaration* before;
};

static const VORMember* memberOf(const VORClass& type, const HBString* name)
{
    // Rows flagged as inherited are passed over, so the search goes on to the base that defines
    // them.
    for (const VORMember& member : type.members) {
        if (!(member.flags & kVORMemberInherited) && member.name->equals(name))
            return &member;
    }
    for (auto declaration = type.declarations.load(std::memory_order_acquire); declaration;
         declaration = declaration->before) {
        if (declaration->member.name->equals(name))
            return &declaration->member;
    }
    return nullptr;
}

const VORMember* VORClassGetMember(const VORClass& type, const HBString* name)
{
    for (const VORClass* each = &type; each; each = each->superclass()) {
        if (const VORMember* member = memberOf(*each, name))
            return member;
    }
    return nullptr;
}

void VORDeclareMember(VORClass& type, const VORMember& member)
{
    static constinit HBMutex mutex{"declared properties"};
    std::lock_guard lock(mutex);
    // Checked under the lock, so that two threads declaring one name add it once.
    if (VORClassGetMember(type, member.name))
        return;
    HBRetain(member.name);
    // The release store pairs with the acquire load in memberOf: a reader that sees the new head
    // also sees its filled-in fields.
    type.declarations.store(
        new VORClass::Declaration{member, type.declarations}, std::memory_order_release);
}

ZDRBaseType VORBaseTypeOfPeerProperty(const VORClass& type, const HBString* name)
{
    const VORMember* member = VORClassGetMember(type, name);
    return member && member->baseType != kZDRBaseTypePtr ? member->baseType : kZDRBaseTypeNone;
}
