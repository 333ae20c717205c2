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

    int32_t userCount = 1;  // stacks of animations
    uint32_t length = 0;    // of the model value, in bytes
    uint64_t timestamp = 0; // the frame in which the object was last written here
    bool isAway = false;    // the object has left the scene: nothing is written into it
    // Items of the same object whose values change with this one. Not retained.
    std::vector<ZDRModelValueStorageItem*> linkedItems;
    HBRef<ZDRModelTarget> target;
    HBRef<ZDRValue> modelValue; // as wide as the widest type asked for at the address
};

// The values that the application set, kept beside those on screen, which animations write into the
// objects. Used under the lock of the scene.
struct ZDRModelValueStorage : HBObject {
    static constexpr HBClass& kClass = kZDRModelValueStorageContextClass;

    struct AnimatedObject {
        std::vector<ZDRModelValueStorageItem*> items;
        // A copy that nothing animates, of an object whose members follow from each other. They
        // come back from it together, since one doesn't tell all that was set in another. It holds
        // for what changes with an item.
        HBRef<HBObject> model;
    };

    HBTable<const void*, HBRef<ZDRModelValueStorageItem>> items; // by address
    HBTable<const HBObject*, AnimatedObject> itemsByObject;
    uint64_t frame = 1;
    bool keepsNodesOnScreen = false; // while a ZDRModelValueScope writes
};

uint32_t ZDRModelValueStorageGetTypeID();
uint32_t ZDRModelValueStorageItemGetTypeID();
HBRef<ZDRModelValueStorage> ZDRModelValueStorageCreate();
HBRef<ZDRModelValueStorageItem> ZDRModelValueStorageCreateItem(ZDRModelTarget* target);

// Whether the item's value changes when the target is written.
bool ZDRModelValueStorageItemChangesWith(
    const ZDRModelValueStorageItem* item, const ZDRModelTarget* target);

void ZDRModelValueStoragePrepareNextFrame(ZDRModelValueStorage* storage);

// The item of the target's address, made from the model state of the object. It stays until it has
// been released as often as added.
ZDRModelValueStorageItem* ZDRModelValueStorageAddAndRetainModelValue(
    ZDRModelValueStorage* storage, ZDRModelTarget* target);
void ZDRModelValueStorageReleaseModelValue(
    ZDRModelValueStorage* storage, ZDRModelValueStorageItem* item);

// The application has set a value: all items that change with it follow, also when nothing animates
// the value itself. The object is left alone.
void ZDRModelValueStorageUpdateModelValueWithValue(
    ZDRModelValueStorage* storage, const ZDRModelInfo* description, const ZDRValue* value);
// What the object holds now becomes the model.
void ZDRModelValueStorageUpdateModelValueFromPresentationValue(
    ZDRModelValueStorage* storage, ZDRModelValueStorageItem* item);

// The value at a place as the application has set it, whatever is on screen.
HBRef<ZDRValue> ZDRModelValueStorageCopyModelValue(
    const ZDRModelValueStorage* storage, const ZDRModelInfo* description);
// A copy of an object whose members follow from each other, as the application has set it.
HBRef<HBObject> ZDRModelValueStorageCopyModelObject(
    const ZDRModelValueStorage* storage, HBObject* object);
HBRef<ZDRTransforms> ZDRModelValueStorageCopyModelTransforms( // with its pivot
    const ZDRModelValueStorage* storage, ZDRTransforms* transforms);

// For objects whose members follow from each other: hands on what changes with the member at that
// address of the destination, and sets a member of a model object.
void ZDRModelValueStorageCopyLinkedMembers(
    HBObject* source, HBObject* destination, const void* address);
void ZDRModelValueStorageSetLinkedMember(
    HBObject* model, void* address, const void* bytes, int64_t length);

// Write into the object: the model value, a value of the target's type, or the model value unless
// this value has been written in this frame, be it through a linked one.
void ZDRModelValueStorageUpdatePresentationValueFromModelValue(
    ZDRModelValueStorage* storage, ZDRModelValueStorageItem* item);
void ZDRModelValueStorageUpdatePresentationValueWithValue(ZDRModelValueStorage* storage,
    ZDRModelValueStorageItem* item, const void* bytes, int64_t length);
void ZDRModelValueStorageUpdatePresentationValueInNeeded(
    ZDRModelValueStorage* storage, ZDRModelValueStorageItem* item);

// An object leaves the scene that another one's animations drive, and gets its model values back.
// What it holds when it returns is the model, and the animations go on. Meanwhile it is under the
// lock of another scene.
void ZDRModelValueStorageSetIsAway(
    ZDRModelValueStorage* storage, const HBObject* object, bool isAway);

// Frame 0 makes the next write "if needed" restore this item.
void ZDRModelValueStorageSetTimestamp(
    ZDRModelValueStorage* storage, ZDRModelValueStorageItem* item, uint64_t frame);

// While it lives the objects hold the model values, for those who want the scene as the application
// has set it up: a file must not keep a pose in between. Afterwards they show what they did before,
// and no node has left the screen meanwhile.
class ZDRModelValueScope {
public:
    explicit ZDRModelValueScope(ZDRModelValueStorage* storage);
    ~ZDRModelValueScope();
    ZDRModelValueScope(const ZDRModelValueScope&) = delete;
    ZDRModelValueScope& operator=(const ZDRModelValueScope&) = delete;

private:
    struct Shown {
        HBRef<ZDRModelTarget> target;
        HBRef<ZDRValue> value;
    };
    HBRef<ZDRModelValueStorage> storage;
    std::vector<Shown> shown;
};
