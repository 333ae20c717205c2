/*
 * Keeps a set of non-negative indexes as sorted ranges that neither overlap nor touch. Up to one
 * range lives in the object itself; with more, the same field holds the address of a heap block.
 * The functions see both forms as one span through rangesOf and find their place in it by binary
 * search. Changes by range are clipped by validPart, work out which stored ranges they affect, and
 * hand the replacement to replaceRanges, which also keeps the total count. A span is void once its
 * set changes, since the block may move.
 */
#include "ZandorRuntime/Foundation/ZDRIndexSet.h"

#include "Host/Base/HBFormat.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <span>

// Ends are exclusive, so the highest index that a set can hold is one less than this.
static constexpr int64_t kMaximumEnd = std::numeric_limits<int64_t>::max();
// Stands in the length of `single` when its location is the address of a block. No stored range
// has a negative length, so the two forms can't be confused.
static constexpr int64_t kInBlock = -1;

namespace {

// The head of a block of ranges, which follow it.
struct Block {
    int64_t capacity;
    int64_t rangeCount;
    int64_t indexCount;

    // The ranges start right behind the head, in the same allocation, which resizeBlock makes
    // large enough for both.
    HBRange* ranges() { return reinterpret_cast<HBRange*>(this + 1); }
};

using Ranges = std::span<const HBRange>;

} // namespace

static Block* blockOf(const ZDRIndexSet* set)
{
    return set->single.length == kInBlock ? reinterpret_cast<Block*>(set->single.location)
                                          : nullptr;
}

static Ranges rangesOf(const ZDRIndexSet* set)
{
    if (!set)
        return {};
    if (Block* block = blockOf(set))
        return {block->ranges(), size_t(block->rangeCount)};
    // The span has no elements when the length is 0, so an empty set shows no range.
    return {&set->single, size_t(set->single.length > 0)};
}

// Can't overflow for stored ranges, as validPart caps their ends.
static int64_t endOf(const HBRange& range)
{
    return range.location + range.length;
}

static HBRange rangeBetween(int64_t start, int64_t end)
{
    return {start, end - start};
}

// What of a range can be in a set; of length 0 when nothing can.
static HBRange validPart(int64_t location, int64_t length)
{
    if (length < 1)
        return {};
    // Compared by subtraction because location + length could overflow. A range at -3 of length 5
    // ends at 2 and is cut to 0 and 1.
    int64_t end = location > kMaximumEnd - length ? kMaximumEnd : location + length;
    int64_t start = std::max<int64_t>(location, 0);
    return start < end ? rangeBetween(start, end) : HBRange{};
}

// Position of the first range that holds the index or lies behind it, or the number of ranges when
// there is none. Relies on the ranges being sorted and apart, as does firstStartingAfter.
static size_t firstEndingAfter(Ranges ranges, int64_t index)
{
    auto before = [=](const HBRange& range) { return endOf(range) <= index; };
    return size_t(std::ranges::partition_point(ranges, before) - ranges.begin());
}

static size_t firstStartingAfter(Ranges ranges, int64_t index)
{
    auto before = [=](const HBRange& range) { return range.location <= index; };
    return size_t(std::ranges::partition_point(ranges, before) - ranges.begin());
}

static Block* resizeBlock(Block* old, int64_t capacity)
{
    // With a null `old` this allocates anew. On failure the old block stays valid and the set
    // still refers to it, so throwing leaves the set as it was.
    auto block =
        static_cast<Block*>(std::realloc(old, sizeof(Block) + size_t(capacity) * sizeof(HBRange)));
    if (!block)
        throw std::bad_alloc();
    block->capacity = capacity;
    return block;
}

// Makes room but leaves the range count of an existing block to the caller. The block may move, so
// spans and pointers taken before are void afterwards.
static Block* blockWithRoom(ZDRIndexSet* set, int64_t rangeCount)
{
    Block* block = blockOf(set);
    if (block && rangeCount <= block->capacity)
        return block;
    int64_t doubled = 2 * (block ? block->capacity : 1);
    // Starts at 4 ranges and then at least doubles, so that adding many separate ranges doesn't
    // reallocate each time.
    Block* larger = resizeBlock(block, std::max({int64_t(4), doubled, rangeCount}));
    if (!block) {
        // Moves the range held in the object into the new block. This must happen before `single`
        // is overwritten with the address.
        larger->rangeCount = set->single.length > 0;
        larger->indexCount = set->single.length;
        larger->ranges()[0] = set->single;
    }
    set->single = {reinterpret_cast<int64_t>(larger), kInBlock};
    return larger;
}

static int64_t countIndexes(Ranges ranges)
{
    int64_t count = 0;
    for (const HBRange& range : ranges)
        count += range.length;
    return count;
}

// Puts others in place of the ranges from `first` to before `last`.
static void replaceRanges(ZDRIndexSet* set, size_t first, size_t last, Ranges with)
{
    if (first == last && with.empty())
        return;
    Ranges ranges = rangesOf(set);
    size_t rangeCount = ranges.size() - (last - first) + with.size();
    // A set that has a block keeps it, even when one range or none is left.
    if (!blockOf(set) && rangeCount <= 1) {
        set->single = with.empty() ? HBRange{} : with[0];
        return;
    }
    // Counted before blockWithRoom, which may free the memory that `ranges` looks at. For the same
    // reason `with` must not point into this set.
    int64_t added = countIndexes(with) - countIndexes(ranges.subspan(first, last - first));
    Block* block = blockWithRoom(set, int64_t(rangeCount));
    HBRange* target = block->ranges();
    // The tail moves first, or the new ranges could overwrite it. The two places may overlap,
    // hence memmove.
    std::memmove(target + first + with.size(), target + last,
        (size_t(block->rangeCount) - last) * sizeof(HBRange));
    std::ranges::copy(with, target + first);
    block->rangeCount = int64_t(rangeCount);
    block->indexCount += added;
}

// Serves as the class's finalizer and also empties a living set, so it leaves a valid empty set
// behind. Freeing null does nothing when there is no block.
static void removeAll(HBObject* object)
{
    auto set = static_cast<ZDRIndexSet*>(object);
    std::free(blockOf(set));
    set->single = {};
}

static HBRef<HBString> describe(const HBObject* object)
{
    auto set = static_cast<const ZDRIndexSet*>(object);
    Ranges ranges = rangesOf(set);
    if (ranges.empty())
        return HBStringCreate("indexSet (no index)");
    std::string text = HBFormat("indexSet [number of indexes: %lu (in %lu ranges), indexes: (",
        ZDRIndexSetGetCount(set), ranges.size());
    for (const HBRange& range : ranges) {
        if (&range != &ranges[0])
            text += ' ';
        text += std::to_string(range.location);
        // Ends are shown inclusive: indexes 0 to 2 and 5 give "0-2 5" between the inner
        // parentheses.
        if (range.length > 1)
            text += '-' + std::to_string(endOf(range) - 1);
    }
    return HBStringCreate(text + ")]");
}

constinit HBClass kZDRIndexSetContextClass{
    .name = "ZDRIndexSet",
    .finalize = removeAll,
    .copyDescription = describe,
};

// The target is emptied first, so the two sets must not be the same. The copy gets its own block,
// with room for just the ranges there are.
static void copyIndexes(ZDRIndexSet* set, const ZDRIndexSet* other)
{
    removeAll(set);
    Block* block = blockOf(other);
    if (!block) {
        set->single = other->single;
        return;
    }
    Block* copy = resizeBlock(nullptr, block->rangeCount);
    copy->rangeCount = block->rangeCount;
    copy->indexCount = block->indexCount;
    std::ranges::copy(rangesOf(other), copy->ranges());
    set->single = {reinterpret_cast<int64_t>(copy), kInBlock};
}

HBRef<ZDRIndexSet> ZDRIndexSetCreate()
{
    return HBCreate<ZDRIndexSet>();
}

HBRef<ZDRIndexSet> ZDRIndexSetCreateWithIndex(int64_t index)
{
    return ZDRIndexSetCreateWithIndexesInRange(index, 1);
}

HBRef<ZDRIndexSet> ZDRIndexSetCreateWithIndexesInRange(int64_t location, int64_t length)
{
    auto set = ZDRIndexSetCreate();
    set->single = validPart(location, length);
    return set;
}

HBRef<ZDRIndexSet> ZDRIndexSetCreateWithIndexSet(const ZDRIndexSet* other)
{
    auto set = ZDRIndexSetCreate();
    if (other)
        copyIndexes(set, other);
    return set;
}

HBRef<ZDRIndexSet> ZDRIndexSetCreateUnionOfIndexSets(const ZDRIndexSet* a, const ZDRIndexSet* b)
{
    auto set = ZDRIndexSetCreateWithIndexSet(a);
    ZDRIndexSetAddIndexes(set, b);
    return set;
}

HBRef<ZDRIndexSet> ZDRIndexSetCreateIntersectionOfIndexSets(
    const ZDRIndexSet* a, const ZDRIndexSet* b)
{
    auto set = ZDRIndexSetCreate();
    Ranges first = rangesOf(a);
    Ranges second = rangesOf(b);
    // Walks both lists once. Where two ranges don't overlap, the length is 0 or less and nothing
    // is added. The range that ends first is passed, since it can't meet what follows in the other
    // list. With 0-4 and 8-9 against 3-8, this adds 3-4 and then 8.
    for (size_t i = 0, j = 0; i < first.size() && j < second.size();) {
        int64_t start = std::max(first[i].location, second[j].location);
        int64_t end = std::min(endOf(first[i]), endOf(second[j]));
        ZDRIndexSetAddIndexesInRange(set, start, end - start);
        (endOf(first[i]) < endOf(second[j]) ? i : j)++;
    }
    return set;
}

int64_t ZDRIndexSetGetCount(const ZDRIndexSet* set)
{
    Block* block = blockOf(set);
    return block ? block->indexCount : set->single.length;
}

bool ZDRIndexSetContainsIndex(const ZDRIndexSet* set, int64_t index)
{
    return index >= 0 && ZDRIndexSetGetIndexGreaterOrEqualThanIndex(set, index) == index;
}

bool ZDRIndexSetIsEqualToIndexSet(const ZDRIndexSet* a, const ZDRIndexSet* b)
{
    // Comparing ranges is enough because touching ones are merged: equal sets have equal ranges,
    // whether in a block or not. Null equals null but not an empty set.
    return a == b || (a && b && std::ranges::equal(rangesOf(a), rangesOf(b)));
}

int64_t ZDRIndexSetGetFirstIndex(const ZDRIndexSet* set)
{
    Ranges ranges = rangesOf(set);
    return ranges.empty() ? kHBNotFound : ranges.front().location;
}

int64_t ZDRIndexSetGetLastIndex(const ZDRIndexSet* set)
{
    Ranges ranges = rangesOf(set);
    return ranges.empty() ? kHBNotFound : endOf(ranges.back()) - 1;
}

HBRange ZDRIndexSetGetLastRange(const ZDRIndexSet* set)
{
    Ranges ranges = rangesOf(set);
    return ranges.empty() ? HBRange{} : ranges.back();
}

int64_t ZDRIndexSetGetIndexGreaterOrEqualThanIndex(const ZDRIndexSet* set, int64_t index)
{
    Ranges ranges = rangesOf(set);
    size_t at = firstEndingAfter(ranges, index);
    // The index itself when the range found holds it, else the start of that range. With 2-4 and
    // 8-9, 3 gives 3 and 6 gives 8.
    return at == ranges.size() ? kHBNotFound : std::max(index, ranges[at].location);
}

int64_t ZDRIndexSetGetIndexLessOrEqualThanIndex(const ZDRIndexSet* set, int64_t index)
{
    Ranges ranges = rangesOf(set);
    size_t after = firstStartingAfter(ranges, index);
    // The last range that starts at or before the index is the one before `after`. With 2-4 and
    // 8-9, 6 gives 4.
    return after == 0 ? kHBNotFound : std::min(index, endOf(ranges[after - 1]) - 1);
}

int64_t ZDRIndexSetGetIndexGreaterThanIndex(const ZDRIndexSet* set, int64_t index)
{
    // The largest integer is turned away because adding 1 to it would overflow.
    return index == kMaximumEnd ? kHBNotFound
                                : ZDRIndexSetGetIndexGreaterOrEqualThanIndex(set, index + 1);
}

int64_t ZDRIndexSetGetIndexLessThanIndex(const ZDRIndexSet* set, int64_t index)
{
    return index <= 0 ? kHBNotFound : ZDRIndexSetGetIndexLessOrEqualThanIndex(set, index - 1);
}

// Writes indexes in ascending order until the buffer is full or the wanted range ends. A given
// range is moved past the last index written, so repeated calls fetch a large set in pieces until
// one answers 0.
int64_t ZDRIndexSetGetIndexes(
    const ZDRIndexSet* set, int64_t* buffer, int64_t capacity, HBRange* range)
{
    HBRange wanted = range ? validPart(range->location, range->length) : HBRange{0, kMaximumEnd};
    Ranges ranges = rangesOf(set);
    int64_t count = 0;
    size_t at = firstEndingAfter(ranges, wanted.location);
    for (; at < ranges.size() && ranges[at].location < endOf(wanted) && count < capacity; at++) {
        int64_t end = std::min(endOf(ranges[at]), endOf(wanted));
        int64_t index = std::max(ranges[at].location, wanted.location);
        while (index < end && count < capacity)
            buffer[count++] = index++;
    }
    if (range && count > 0) {
        // Measured from the caller's own location, not from the clipped one. With indexes 0 to 9,
        // a range at 0 of length 10 and room for 4, the range is then at 4 with length 6.
        int64_t passed = buffer[count - 1] - range->location + 1;
        range->location += passed;
        range->length -= passed;
    }
    return count;
}

void ZDRIndexSetAddIndexesInRange(ZDRIndexSet* set, int64_t location, int64_t length)
{
    HBRange added = validPart(location, length);
    if (!added.length)
        return;
    // Ranges that only touch the new one become part of it, too.
    Ranges ranges = rangesOf(set);
    // Shifted by one on both sides to catch neighbours: adding 3-5 to 0-2 and 6-8 finds both
    // ranges and leaves the single range 0-8. When none is found, first equals last and is the
    // place to insert.
    size_t first = firstEndingAfter(ranges, added.location - 1);
    size_t last = firstStartingAfter(ranges, endOf(added));
    if (first < last) {
        added = rangeBetween(std::min(added.location, ranges[first].location),
            std::max(endOf(added), endOf(ranges[last - 1])));
    }
    replaceRanges(set, first, last, {&added, 1});
}

void ZDRIndexSetRemoveIndexesInRange(ZDRIndexSet* set, int64_t location, int64_t length)
{
    HBRange removed = validPart(location, length);
    if (!removed.length)
        return;
    Ranges ranges = rangesOf(set);
    size_t first = firstEndingAfter(ranges, removed.location);
    size_t last = firstStartingAfter(ranges, endOf(removed) - 1);
    // At most two pieces survive, one before and one behind the removed part: taking 3-4 out of
    // 0-9 leaves 0-2 and 5-9. Ranges in between vanish whole.
    HBRange rest[2];
    size_t restCount = 0;
    if (first < last && ranges[first].location < removed.location)
        rest[restCount++] = rangeBetween(ranges[first].location, removed.location);
    if (first < last && endOf(ranges[last - 1]) > endOf(removed))
        rest[restCount++] = rangeBetween(endOf(removed), endOf(ranges[last - 1]));
    replaceRanges(set, first, last, {rest, restCount});
}

void ZDRIndexSetAddIndex(ZDRIndexSet* set, int64_t index)
{
    ZDRIndexSetAddIndexesInRange(set, index, 1);
}

void ZDRIndexSetRemoveIndex(ZDRIndexSet* set, int64_t index)
{
    ZDRIndexSetRemoveIndexesInRange(set, index, 1);
}

void ZDRIndexSetAddIndexes(ZDRIndexSet* set, const ZDRIndexSet* other)
{
    if (!other || other == set)
        return;
    // An empty set takes over the ranges at once instead of merging them one by one.
    if (rangesOf(set).empty()) {
        copyIndexes(set, other);
        return;
    }
    for (const HBRange& range : rangesOf(other))
        ZDRIndexSetAddIndexesInRange(set, range.location, range.length);
}

void ZDRIndexSetRemoveIndexes(ZDRIndexSet* set, const ZDRIndexSet* other)
{
    // Needs its own path, as the loop below would walk over ranges that it is changing.
    if (other == set) {
        removeAll(set);
        return;
    }
    for (const HBRange& range : rangesOf(other))
        ZDRIndexSetRemoveIndexesInRange(set, range.location, range.length);
}

void ZDRIndexSetRemoveAllIndexes(ZDRIndexSet* set)
{
    removeAll(set);
}
