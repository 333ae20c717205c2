#pragma once

#include "Host/Base/HBString.h"

extern HBClass kZDRIndexSetContextClass;

// A set of non-negative indexes, kept as sorted ranges that neither overlap nor touch. A single
// range lies in the object itself, so that meshes can have a set for every vertex and every edge.
// Several threads may read a set while nobody changes it.
struct ZDRIndexSet : HBObject {
    static constexpr HBClass& kClass = kZDRIndexSetContextClass;

    // The single range, of length 0 when there is no index. Below 0 as length says that the
    // location is the address of a block with all ranges.
    HBRange single;
};

// Every set can be changed.
HBRef<ZDRIndexSet> ZDRIndexSetCreate();
HBRef<ZDRIndexSet> ZDRIndexSetCreateWithIndex(int64_t index);
HBRef<ZDRIndexSet> ZDRIndexSetCreateWithIndexesInRange(int64_t location, int64_t length);
HBRef<ZDRIndexSet> ZDRIndexSetCreateWithIndexSet(const ZDRIndexSet* other); // null: empty
HBRef<ZDRIndexSet> ZDRIndexSetCreateUnionOfIndexSets(const ZDRIndexSet* a, const ZDRIndexSet* b);
HBRef<ZDRIndexSet> ZDRIndexSetCreateIntersectionOfIndexSets(
    const ZDRIndexSet* a, const ZDRIndexSet* b);

inline HBRef<ZDRIndexSet> ZDRIndexSetCreateMutable()
{
    return ZDRIndexSetCreate();
}
inline HBRef<ZDRIndexSet> ZDRIndexSetCreateMutableCopy(const ZDRIndexSet* other)
{
    return ZDRIndexSetCreateWithIndexSet(other);
}

int64_t ZDRIndexSetGetCount(const ZDRIndexSet* set);
bool ZDRIndexSetContainsIndex(const ZDRIndexSet* set, int64_t index);
bool ZDRIndexSetIsEqualToIndexSet(const ZDRIndexSet* a, const ZDRIndexSet* b);

// The index asked for, or kHBNotFound.
int64_t ZDRIndexSetGetFirstIndex(const ZDRIndexSet* set);
int64_t ZDRIndexSetGetLastIndex(const ZDRIndexSet* set);
int64_t ZDRIndexSetGetIndexGreaterThanIndex(const ZDRIndexSet* set, int64_t index);
int64_t ZDRIndexSetGetIndexGreaterOrEqualThanIndex(const ZDRIndexSet* set, int64_t index);
int64_t ZDRIndexSetGetIndexLessThanIndex(const ZDRIndexSet* set, int64_t index);
int64_t ZDRIndexSetGetIndexLessOrEqualThanIndex(const ZDRIndexSet* set, int64_t index);

HBRange ZDRIndexSetGetLastRange(const ZDRIndexSet* set); // (0, 0) when empty

// Writes at most `capacity` indexes in ascending order and tells how many. With a range only those
// in it, and the range is moved past the last one written, ready for the next call.
int64_t ZDRIndexSetGetIndexes(
    const ZDRIndexSet* set, int64_t* buffer, int64_t capacity, HBRange* range = nullptr);

// A length below 1 changes nothing.
void ZDRIndexSetAddIndexesInRange(ZDRIndexSet* set, int64_t location, int64_t length);
void ZDRIndexSetRemoveIndexesInRange(ZDRIndexSet* set, int64_t location, int64_t length);
void ZDRIndexSetAddIndex(ZDRIndexSet* set, int64_t index);
void ZDRIndexSetRemoveIndex(ZDRIndexSet* set, int64_t index);

// A null `other` changes nothing.
void ZDRIndexSetAddIndexes(ZDRIndexSet* set, const ZDRIndexSet* other);
void ZDRIndexSetRemoveIndexes(ZDRIndexSet* set, const ZDRIndexSet* other);
void ZDRIndexSetRemoveAllIndexes(ZDRIndexSet* set);
