/*
 * Keeps the values an application has set apart from those that animations write into the same
 * objects, and moves values between the two. Items are shared by address, counted by their users
 * and grouped by object, so that a change of one reaches the others it affects. Objects whose
 * members follow from each other get a whole model copy, from which their items are read back; for
 * other objects the items' own bytes are the model, and overlapping ranges are copied. A frame
 * counter compared with an item's timestamp tells whether the model has to be put back before an
 * animation writes, so the counter must advance between frames.
 */
#include "ZandorRuntime/Model/ZDRModelValueStorage.h"

#include "ZandorRuntime/Foundation/ZDRValue.h"
#include "ZandorRuntime/Math/ZDRMatrix4x4.h"

#include <algorithm>
#include <cstring>
#include <span>

using Item = ZDRModelValueStorageItem;

constinit HBClass kZDRModelValueStorageContextClass{.name = "ZDRModelValueStorage"};
constinit HBClass kZDRModelValueStorageItemContextClass{.name = "ZDRModelValueStorageItem"};

uint32_t ZDRModelValueStorageGetTypeID()
{
    return ZDRTypeRegister(kZDRModelValueStorageContextClass);
}

uint32_t ZDRModelValueStorageItemGetTypeID()
{
    return ZDRTypeRegister(kZDRModelValueStorageItemContextClass);
}

HBRef<ZDRModelValueStorage> ZDRModelValueStorageCreate()
{
    return HBCreate<ZDRModelValueStorage>();
}

// Places are built from the item's length, so it has to change together with the value. It is read
// first, as the move leaves nothing to ask.
static void setModelValue(Item* item, HBRef<ZDRValue> value)
{
    item->length = uint32_t(ZDRValueGetLength(value));
    item->modelValue = std::move(value);
}

// The item belongs to no storage yet. Its value has the size of the target's type, but the caller
// has to fill in the model state.
HBRef<Item> ZDRModelValueStorageCreateItem(ZDRModelTarget* target)
{
    auto item = HBCreate<Item>();
    item->target = target;
    setModelValue(item, ZDRValueCreate(target->baseType, 1));
    return item;
}

// Timestamps of earlier frames become stale at once, without a visit to the items.
void ZDRModelValueStoragePrepareNextFrame(ZDRModelValueStorage* storage)
{
    storage->frame++;
}

void ZDRModelValueStorageSetTimestamp(ZDRModelValueStorage*, Item* item, uint64_t frame)
{
    item->timestamp = frame;
}

// The model state of an object: what it holds, with the model values of all its items in place of
// what animations have written

namespace {

// A half-open range: 16 bytes at 0x100 end at 0x110, and a place that begins there is a neighbour,
// not an overlap.
struct Place {
    char* address;
    int64_t length;

    char* end() const { return address + length; }
};

} // namespace

static Place placeOf(const Item* item)
{
    // The item's length counts, not the size of the target's type, since the item may have been
    // widened after it was made.
    return {static_cast<char*>(item->target->targetAddress), item->length};
}

static char* modelOf(const Item* item)
{
    return static_cast<char*>(ZDRValueGetBytes(item->modelValue));
}

// Empty for an object without items, so that loops over it do nothing. The span looks into the
// object's vector and doesn't survive an item being added or removed.
static std::span<Item* const> itemsOf(const ZDRModelValueStorage* storage, const HBObject* object)
{
    auto animated = storage->itemsByObject.find(object);
    return animated ? std::span<Item* const>(animated->items) : std::span<Item* const>();
}

// Null for an object whose members stand for themselves, and for one that has no items.
static HBObject* modelObjectOf(const ZDRModelValueStorage* storage, const HBObject* object)
{
    auto animated = storage->itemsByObject.find(object);
    return animated ? animated->model.get() : nullptr;
}

// Whether writing one place changes the other. Types that derive members from each other, or whose
// addresses stand for something else, know that themselves.
static bool areLinked(HBObject* object, const Place& a, const Place& b)
{
    if (ZDRTypeConformsToProtocol(object->typeID(), kZDRProtocolAnimatable))
        return a.address == b.address || ZDRValuesAreLinked(object, a.address, b.address);
    // For 12 bytes at offset 0, a 4-byte member at 8 is linked, and one at 12 is not.
    return a.address < b.end() && b.address < a.end();
}

bool ZDRModelValueStorageItemChangesWith(const Item* item, const ZDRModelTarget* target)
{
    // Made from the target's own type, as there need not be an item for the target.
    Place place{static_cast<char*>(target->targetAddress), ZDRSizeOfBaseType(target->baseType)};
    return areLinked(target->target, placeOf(item), place);
}

// Copies the bytes that two places have in common.
static void copyShared(const Place& from, const char* source, const Place& to, char* destination)
{
    // The buffers hold the bytes of their places but may lie elsewhere, hence the offsets. From 16
    // bytes at 100 to 4 bytes at 108 the common part is 108 to 112: source + 8 goes to destination
    // + 0.
    char* begin = std::max(from.address, to.address);
    char* end = std::min(from.end(), to.end());
    if (begin < end) {
        std::memcpy(destination + (begin - to.address), source + (begin - from.address),
            size_t(end - begin));
    }
}

// Compares bytes, not numbers: 0 and -0 differ and are written, while a NaN with the same bits is
// left alone. Values longer than a matrix don't fit the buffer and are written without a look.
static void writeUnlessThere(HBObject* object, void* address, const ZDRValue* value)
{
    char present[sizeof(ZDRMatrix4x4)];
    int64_t length = ZDRValueGetLength(value);
    if (length <= int64_t(sizeof present)) {
        ZDRGetValue(object, address, present, length);
        if (!std::memcmp(present, ZDRValueGetBytes(value), size_t(length)))
            return;
    }
    ZDRSetValue(object, address, ZDRValueGetBytes(value), length);
}

static void writeModelValue(const ZDRModelValueStorage* storage, const Item* item)
{
    HBObject* object = item->target->target;
    // With a model object the item's own bytes aren't used: the member and all that changes with
    // it come over together.
    if (HBObject* model = modelObjectOf(storage, object))
        ZDRModelValueStorageCopyLinkedMembers(model, object, placeOf(item).address);
    else
        writeUnlessThere(object, placeOf(item).address, item->modelValue);
}

HBRef<HBObject> ZDRModelValueStorageCopyModelObject(
    const ZDRModelValueStorage* storage, HBObject* object)
{
    // The copy starts with what is on screen, so members that no item affects keep their present
    // values. While the first item of an object is being made there is no model yet, but no item
    // in the list either, so the loop doesn't touch the null.
    auto copy = ZDRCreateCopy(object);
    HBObject* model = modelObjectOf(storage, object);
    for (Item* item : itemsOf(storage, object))
        ZDRModelValueStorageCopyLinkedMembers(
            model, copy, ZDRGetAddressInCopy(object, copy, placeOf(item).address));
    return copy;
}

static void readModel(
    const ZDRModelValueStorage* storage, HBObject* object, const Place& place, char* bytes)
{
    // The stored model object won't do here, as it is kept up only for what changes with an item.
    // A fresh copy answers for any member.
    if (ZDRMembersFollowFromEachOther(object)) {
        auto model = ZDRModelValueStorageCopyModelObject(storage, object);
        ZDRGetValue(model, ZDRGetAddressInCopy(object, model, place.address), bytes, place.length);
        return;
    }
    // Screen bytes first, then the items' bytes over them. If only the first 4 bytes of a 16-byte
    // vector are animated, these come from the item and the other 12 from the object.
    ZDRGetValue(object, place.address, bytes, place.length);
    for (Item* item : itemsOf(storage, object)) {
        if (areLinked(object, placeOf(item), place))
            copyShared(placeOf(item), modelOf(item), place, bytes);
    }
}

HBRef<ZDRValue> ZDRModelValueStorageCopyModelValue(
    const ZDRModelValueStorage* storage, const ZDRModelInfo* description)
{
    auto value = ZDRValueCreate(description->baseType, 1);
    Place place{static_cast<char*>(description->address), ZDRValueGetLength(value)};
    readModel(storage, description->owner, place, static_cast<char*>(ZDRValueGetBytes(value)));
    return value;
}

// After a change of the model object.
static void readLinkedItems(
    const ZDRModelValueStorage* storage, HBObject* object, HBObject* model, const Place& place)
{
    for (Item* item : itemsOf(storage, object)) {
        Place own = placeOf(item);
        if (areLinked(object, own, place)) {
            // Each item is read at its full length, because a linked member may change in bytes
            // that lie outside the place written.
            ZDRGetValue(
                model, ZDRGetAddressInCopy(object, model, own.address), modelOf(item), own.length);
        }
    }
}

// Everything that changes with the place follows, also when nothing animates the place itself.
static void writeModel(
    const ZDRModelValueStorage* storage, HBObject* object, const Place& place, const char* bytes)
{
    if (HBObject* model = modelObjectOf(storage, object)) {
        // The model has to be set before the items are read back, since it works out the members
        // that follow.
        ZDRModelValueStorageSetLinkedMember(
            model, ZDRGetAddressInCopy(object, model, place.address), bytes, place.length);
        readLinkedItems(storage, object, model, place);
        return;
    }
    for (Item* item : itemsOf(storage, object)) {
        if (areLinked(object, placeOf(item), place))
            copyShared(place, bytes, placeOf(item), modelOf(item));
    }
}

void ZDRModelValueStorageUpdateModelValueWithValue(
    ZDRModelValueStorage* storage, const ZDRModelInfo* description, const ZDRValue* value)
{
    // A longer value must not run into the members behind the described one, and a shorter one has
    // no more bytes to give.
    int64_t length = std::min(ZDRValueGetLength(value), ZDRSizeOfBaseType(description->baseType));
    writeModel(storage, description->owner, {static_cast<char*>(description->address), length},
        static_cast<const char*>(ZDRValueGetBytes(value)));
}

void ZDRModelValueStorageUpdateModelValueFromPresentationValue(
    ZDRModelValueStorage* storage, Item* item)
{
    if (item->isAway)
        return;
    HBObject* object = item->target->target;
    Place place = placeOf(item);
    if (HBObject* model = modelObjectOf(storage, object)) {
        // Here the object is the source and the model the destination, the reverse of what
        // writeModelValue does.
        ZDRModelValueStorageCopyLinkedMembers(
            object, model, ZDRGetAddressInCopy(object, model, place.address));
        readLinkedItems(storage, object, model, place);
        return;
    }
    ZDRGetValue(object, place.address, modelOf(item), place.length);
    writeModel(storage, object, place, modelOf(item));
}

// Items

static void unlink(Item* item)
{
    // The list is emptied before the loop, and each partner forgets the item in turn. Links are
    // plain pointers, so none may be left when an item goes.
    for (Item* other : std::exchange(item->linkedItems, {}))
        std::erase(other->linkedItems, item);
}

// Links go both ways and depend on the lengths, so an item must have its final value and no old
// links when it gets here; otherwise partners would be listed twice or missed.
static void link(const ZDRModelValueStorage* storage, Item* item)
{
    HBObject* object = item->target->target;
    for (Item* other : itemsOf(storage, object)) {
        if (other == item || !areLinked(object, placeOf(item), placeOf(other)))
            continue;
        item->linkedItems.push_back(other);
        other->linkedItems.push_back(item);
    }
}

// A vector and its first component lie at one address.
static void widen(ZDRModelValueStorage* storage, Item* item, ZDRBaseType type)
{
    // Values only grow: a 4-byte item asked for as a 16-byte vector becomes 16 bytes long and
    // stays so after that user has gone.
    auto wider = ZDRValueCreate(type, 1);
    if (ZDRValueGetLength(wider) <= ZDRValueGetLength(item->modelValue))
        return;
    Place place{placeOf(item).address, ZDRValueGetLength(wider)};
    // Has to come before the item changes, since its old bytes are part of the model state being
    // read. The links are made anew afterwards because the longer place may reach more items.
    readModel(storage, item->target->target, place, static_cast<char*>(ZDRValueGetBytes(wider)));
    unlink(item);
    setModelValue(item, wider);
    link(storage, item);
}

Item* ZDRModelValueStorageAddAndRetainModelValue(
    ZDRModelValueStorage* storage, ZDRModelTarget* target)
{
    // The item keeps its first target; a later one at the same address only adds a user and
    // perhaps width.
    if (auto known = storage->items.find(target->targetAddress)) {
        Item* item = *known;
        item->userCount++;
        widen(storage, item, target->baseType);
        return item;
    }
    auto item = ZDRModelValueStorageCreateItem(target);
    HBObject* object = target->target;
    Place place = placeOf(item);
    ZDRModelValueStorage::AnimatedObject& animated = storage->itemsByObject[object];
    if (ZDRMembersFollowFromEachOther(object)) {
        // Made anew for each added item, as the old model may be out of date for members that no
        // item affected so far. The values of earlier items are carried over by the copy.
        animated.model = ZDRModelValueStorageCopyModelObject(storage, object);
        ZDRGetValue(animated.model, ZDRGetAddressInCopy(object, animated.model, place.address),
            modelOf(item), place.length);
    } else {
        // The item isn't in the object's list yet, so its unfilled bytes can't be laid over the
        // result.
        readModel(storage, object, place, modelOf(item));
    }
    animated.items.push_back(item);
    storage->items.set(target->targetAddress, item);
    link(storage, item);
    return item;
}

// Nothing is written into the object here, so it keeps what it shows when the last user goes.
void ZDRModelValueStorageReleaseModelValue(ZDRModelValueStorage* storage, Item* item)
{
    if (--item->userCount > 0)
        return;
    unlink(item);
    const HBObject* object = item->target->target;
    std::vector<Item*>& items = storage->itemsByObject[object].items;
    std::erase(items, item);
    // The model copy goes with the entry.
    if (items.empty())
        storage->itemsByObject.remove(object);
    // The table holds the reference that keeps the item, so this comes after everything that reads
    // its fields.
    storage->items.remove(item->target->targetAddress);
}

// What is on screen

static void write(const Item* item, const void* bytes, int64_t length)
{
    ZDRSetValue(item->target->target, item->target->targetAddress, bytes, length);
}

// Puts the model value back. All of the object's values that change with others follow now or not
// at all: what is written from here on in this frame may have changed them.
static void restore(const ZDRModelValueStorage* storage, Item* item)
{
    if (item->isAway)
        return;
    // Stamped before the loop below, which would otherwise write this item a second time.
    item->timestamp = storage->frame;
    writeModelValue(storage, item);
    if (item->linkedItems.empty())
        return;
    for (Item* other : itemsOf(storage, item->target->target)) {
        if (other->linkedItems.empty() || other->timestamp == storage->frame)
            continue;
        other->timestamp = storage->frame;
        writeModelValue(storage, other);
    }
}

void ZDRModelValueStorageUpdatePresentationValueInNeeded(ZDRModelValueStorage* storage, Item* item)
{
    if (item->timestamp != storage->frame)
        restore(storage, item);
}

void ZDRModelValueStorageUpdatePresentationValueFromModelValue(
    ZDRModelValueStorage* storage, Item* item)
{
    restore(storage, item);
}

void ZDRModelValueStorageUpdatePresentationValueWithValue(
    ZDRModelValueStorage* storage, Item* item, const void* bytes, int64_t length)
{
    if (item->isAway)
        return;
    // A whole value without links replaces everything the restore would write. Otherwise the model
    // must be there first: 4 bytes written into a 16-byte item would leave 12 from the previous
    // frame. Later writes in the same frame build on the earlier ones.
    bool isWhole = item->linkedItems.empty() && length == item->length;
    if (item->timestamp != storage->frame && !isWhole)
        restore(storage, item);
    item->timestamp = storage->frame;
    write(item, bytes, length);
}

void ZDRModelValueStorageSetIsAway(
    ZDRModelValueStorage* storage, const HBObject* object, bool isAway)
{
    for (Item* item : itemsOf(storage, object)) {
        if (item->isAway == isAway)
            continue;
        if (isAway)
            writeModelValue(storage, item);
        // The flag must be cleared before the update, which ignores items that are away.
        item->isAway = isAway;
        if (!isAway)
            ZDRModelValueStorageUpdateModelValueFromPresentationValue(storage, item);
    }
}

// Among values of one object a matrix comes after the angles and positions that it holds, and is
// written only when these did not make it already.
static void sortForWriting(std::vector<Item*>& items)
{
    // Lengths 16, 4, 16 become 4, 16, 16, and equal ones keep their order.
    std::ranges::stable_sort(items, {}, [](const Item* item) { return placeOf(item).length; });
}

ZDRModelValueScope::ZDRModelValueScope(ZDRModelValueStorage* storage)
    : storage(storage)
{
    std::vector<Item*> items;
    for (auto [address, item] : storage->items) {
        if (!item->isAway)
            items.push_back(item);
    }
    sortForWriting(items);

    // All are read before the first one is written, since some change with each other.
    for (const Item* item : items) {
        // The copy only lends its type and size; its bytes are replaced by those on screen.
        auto value = ZDRValueCreateCopy(item->modelValue);
        ZDRGetValue(item->target->target, item->target->targetAddress, ZDRValueGetBytes(value),
            ZDRValueGetLength(value));
        // Holds the target rather than the item, which may be released while the scope lives.
        shown.push_back({item->target, value});
    }
    // What the application changes while a file is written is seen as ever.
    storage->keepsNodesOnScreen = true;
    for (const Item* item : items)
        writeModelValue(storage, item);
    storage->keepsNodesOnScreen = false;
}

ZDRModelValueScope::~ZDRModelValueScope()
{
    storage->keepsNodesOnScreen = true;
    // The list is still sorted by length, so a matrix already made by its parts isn't written
    // again. Timestamps are untouched throughout, and the frame goes on as if nothing had
    // happened.
    for (const Shown& each : shown)
        writeUnlessThere(each.target->target, each.target->targetAddress, each.value);
    storage->keepsNodesOnScreen = false;
}
