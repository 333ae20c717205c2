#pragma once

#include "Host/Base/HBTable.h"
#include "ZandorRuntime/Model/ZDRModelTarget.h"

#include <vector>

struct ZDRTransforms;
struct ZDRValue;

extern HBClass kZDRModelValueStorageContextClass;
extern HBClass kZDRModelValueStorageItemContextClass;

// The value that the application has set at one address, while something animates it.
struct ZDRModelValueStorageItem : HBObject {
    static constexpr HBClass& kClass = kZDRModelValueStorageItemContextClass;

    int32_t userCount = 1; // stacks and constraints
    // Other items of the object lie in the same group of values: one can change the other.
    uint8_t sharedGroup = 0;
    uint64_t timestamp = 0; // the frame in which the object was last written at this address
    HBRef<ZDRModelTarget> target;
    HBRef<ZDRValue> modelValue; // as wide as the widest type asked for at the address
};

// The values that the application set, kept beside those on screen, which animations and
// constraints write into the objects. Used under the lock of the scene.
struct ZDRModelValueStorage : HBObject {
    static constexpr HBClass& kClass = kZDRModelValueStorageContextClass;

    HBTable<const void*, HBRef<ZDRModelValueStorageItem>> items; // by address
    // The items of each object whose values are linked.
    HBTable<const HBObject*, std::vector<ZDRModelValueStorageItem*>> groups;
    uint64_t frame = 1;
};

uint32_t ZDRModelValueStorageGetTypeID();
uint32_t ZDRModelValueStorageItemGetTypeID();
HBRef<ZDRModelValueStorage> ZDRModelValueStorageCreate();
HBRef<ZDRModelValueStorageItem> ZDRModelValueStorageCreateItem(ZDRModelTarget* target);

void ZDRModelValueStoragePrepareNextFrame(ZDRModelValueStorage* storage);

// The item of the target's address, made from what the object holds. It stays until it has been
// released as often as added.
ZDRModelValueStorageItem* ZDRModelValueStorageAddAndRetainModelValue(
    ZDRModelValueStorage* storage, ZDRModelTarget* target);
void ZDRModelValueStorageReleaseModelValue(
    ZDRModelValueStorage* storage, ZDRModelValueStorageItem* item);

// The application has set a value of the owner, at an address that has an item or is linked with
// some. The object itself is left alone.
void ZDRModelValueStorageUpdateModelValueWithValue(
    ZDRModelValueStorage* storage, HBObject* owner, void* address, const ZDRValue* value);
// What the object holds now becomes the model.
void ZDRModelValueStorageUpdateModelValueFromPresentationValue(
    ZDRModelValueStorage* storage, ZDRModelValueStorageItem* item);

// Write into the object: its model value, a value of the target's type, or the model value unless
// this address or a linked one has been written in this frame.
void ZDRModelValueStorageUpdatePresentationValueFromModelValue(
    ZDRModelValueStorage* storage, ZDRModelValueStorageItem* item);
void ZDRModelValueStorageUpdatePresentationValueWithValue(ZDRModelValueStorage* storage,
    ZDRModelValueStorageItem* item, const void* bytes, int64_t length);
void ZDRModelValueStorageUpdatePresentationValueInNeeded(
    ZDRModelValueStorage* storage, ZDRModelValueStorageItem* item);

// Frame 0 makes the next restore "if needed" write this item.
void ZDRModelValueStorageSetTimestamp(
    ZDRModelValueStorage* storage, ZDRModelValueStorageItem* item, uint64_t frame);
