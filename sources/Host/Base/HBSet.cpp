/*
 * Builds immutable and mutable sets on one hash table whose keys are compared by value. The
 * creating functions that start from members fill a fresh table through tableOf and move it into
 * the new object. The class records at the top supply equality, hash and description, and the
 * mutable class names the immutable one as its base. Description goes by way of an array of the
 * members.
 */
#include "Host/Base/HBSet.h"

#include "Host/Base/HBArray.h"
#include "Host/Base/HBString.h"

static bool equalSets(const HBObject* a, const HBObject* b)
{
    auto first = static_cast<const HBSet*>(a);
    auto second = static_cast<const HBSet*>(b);
    // With equal counts one direction is enough: neither set holds two equal members, so if all of
    // the first are in the second, none is left over.
    if (first->count() != second->count())
        return false;
    for (HBObject* member : *first) {
        if (!second->contains(member))
            return false;
    }
    return true;
}

// The order does not matter for equality, so it must not for the hash.
static size_t hashSet(const HBObject* object)
{
    // A sum gives {a, b} and {b, a} the same hash; overflow just wraps. An empty set hashes to 0.
    size_t hash = 0;
    for (HBObject* member : *static_cast<const HBSet*>(object))
        hash += HBHash(member);
    return hash;
}

static HBRef<HBString> describeSet(const HBObject* object)
{
    return HBCopyDescription(HBSetCreateArray(static_cast<const HBSet*>(object)).get());
}

constinit HBClass kHBSetClass{
    .name = "HBSet",
    .equal = equalSets,
    .hash = hashSet,
    .copyDescription = describeSet,
};

constinit HBClass kHBMutableSetClass{.name = "HBMutableSet", .base = &kHBSetClass};

HBObject* HBSet::member(const HBObject* equal) const
{
    auto key = equal ? table.findKey(equal) : nullptr;
    return key ? key->get() : nullptr;
}

template <class Members> static HBSet::Table tableOf(const Members* members)
{
    HBSet::Table table;
    table.reserve(size_t(members->count()));
    for (HBObject* member : *members)
        table.set(member);
    return table;
}

HBRef<HBSet> HBSetCreateWithArray(const HBArray* members)
{
    return HBCreate<HBSet>(members ? tableOf(members) : HBSet::Table());
}

HBRef<HBSet> HBSetCreateCopy(const HBSet* set)
{
    // An immutable set can stand for its own copy; a mutable one needs a table of its own, or
    // later changes would show in the copy.
    if (!HBCast<HBMutableSet>(set))
        return const_cast<HBSet*>(set);
    return HBCreate<HBSet>(tableOf(set));
}

HBRef<HBArray> HBSetCreateArray(const HBSet* set)
{
    std::vector<HBRef<HBObject>> members;
    members.reserve(size_t(set->count()));
    for (HBObject* member : *set)
        members.push_back(member);
    return HBArrayCreateWithVector(std::move(members));
}

HBRef<HBMutableSet> HBMutableSetCreate()
{
    return HBCreate<HBMutableSet>();
}

HBRef<HBMutableSet> HBSetCreateMutableCopy(const HBSet* set)
{
    return HBCreate<HBMutableSet>(tableOf(set));
}

bool HBMutableSet::add(HBObject* member)
{
    return member && table.set(member);
}

bool HBMutableSet::remove(const HBObject* member)
{
    return member && table.remove(member);
}

void HBMutableSet::removeAll()
{
    table.clear();
}
