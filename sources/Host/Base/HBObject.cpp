#include "Host/Base/HBObject.h"

#include "Host/Base/HBNumber.h"
#include "Host/Base/HBString.h"
#include "Host/Base/HBTable.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <utility>

static constexpr uint32_t kMaximumTypeCount = 4096;

static constinit std::mutex typeMutex;
static constinit std::atomic<HBClass*> types[kMaximumTypeCount];
static constinit uint32_t nextValueTypeID = kHBFirstFreeTypeID;
static constinit uint32_t nextIdentityTypeID = kHBFirstIdentityTypeID;

static bool isComparedByValue(const HBClass* type)
{
    while (type && !type->equal)
        type = type->base;
    return type != nullptr;
}

static uint32_t registerType(HBClass& type)
{
    std::lock_guard lock(typeMutex);
    uint32_t typeID = type.typeID.load(std::memory_order_relaxed);
    if (typeID)
        return typeID;
    bool byValue = isComparedByValue(&type);
    uint32_t& next = byValue ? nextValueTypeID : nextIdentityTypeID;
    if (next == (byValue ? kHBFirstIdentityTypeID : kMaximumTypeCount)) {
        std::fprintf(stderr, "HBObject: too many types\n");
        std::abort();
    }
    typeID = next++;
    types[typeID].store(&type, std::memory_order_release);
    type.typeID.store(typeID, std::memory_order_release);
    return typeID;
}

uint32_t HBClassGetTypeID(HBClass& type)
{
    uint32_t typeID = type.typeID.load(std::memory_order_acquire);
    return typeID ? typeID : registerType(type);
}

static HBClass* constantType(uint32_t typeID)
{
    switch (typeID) {
    case kHBStringTypeID:
        return &kHBStringClass;
    case kHBBooleanTypeID:
        return &kHBBooleanClass;
    case kHBNullTypeID:
        return &kHBNullClass;
    }
    return nullptr;
}

HBClass* HBClassWithTypeID(uint32_t typeID)
{
    if (typeID < kHBFirstFreeTypeID)
        return constantType(typeID);
    return typeID < kMaximumTypeCount ? types[typeID].load(std::memory_order_acquire) : nullptr;
}

bool HBClassIsKindOf(const HBClass* type, const HBClass* ancestor)
{
    for (; type; type = type->base) {
        if (type == ancestor)
            return true;
    }
    return false;
}

// The callback of the nearest record that has one.
template <class Callback>
static Callback inherited(const HBObject* object, Callback HBClass::*callback)
{
    for (HBClass* type = object->objectClass(); type; type = type->base) {
        if (type->*callback)
            return type->*callback;
    }
    return nullptr;
}

bool HBObject::tryRetain() const
{
    uint32_t old = state.load(std::memory_order_relaxed);
    do {
        if (old & kConstant)
            return true;
        if ((old & kDying) || !(old & kCount))
            return false;
    } while (!state.compare_exchange_weak(old, old + 1, std::memory_order_relaxed));
    return true;
}

uint32_t HBObject::retainCount() const
{
    return state.load(std::memory_order_relaxed) & kCount;
}

namespace {

// The boxes of the objects whose addresses fall into this stripe.
struct WeakStripe {
    std::mutex mutex;
    HBTable<const HBObject*, HBWeakBox*>* boxes = nullptr; // made at first use
};

constinit WeakStripe weakStripes[64];

WeakStripe& stripeOf(const HBObject* object)
{
    auto hash = HBByValue::mix(reinterpret_cast<uintptr_t>(object));
    return weakStripes[hash % std::size(weakStripes)];
}

} // namespace

// All weak references to one object share a box. The stripe's mutex guards everything in it.
struct HBWeakBox {
    WeakStripe& stripe;
    HBObject* object; // null once finalizing has begun
    size_t references;

    static HBWeakBox* take(HBObject* object);
    static void clear(const HBObject* object);
};

HBWeakBox* HBWeakBox::take(HBObject* object)
{
    WeakStripe& stripe = stripeOf(object);
    std::lock_guard lock(stripe.mutex);
    uint32_t state = object->state.load(std::memory_order_relaxed);
    if (state & HBObject::kDying && !(state & HBObject::kConstant))
        return nullptr;
    if (!stripe.boxes)
        stripe.boxes = new HBTable<const HBObject*, HBWeakBox*>;
    HBWeakBox*& box = (*stripe.boxes)[object];
    if (!box) {
        box = new HBWeakBox{stripe, object, 0};
        if (!(state & HBObject::kConstant))
            object->state.fetch_or(HBObject::kWeak, std::memory_order_relaxed);
    }
    box->references++;
    return box;
}

void HBWeakBox::clear(const HBObject* object)
{
    WeakStripe& stripe = stripeOf(object);
    std::lock_guard lock(stripe.mutex);
    if (HBWeakBox* box = stripe.boxes->get(object)) {
        box->object = nullptr;
        stripe.boxes->remove(object);
    }
}

HBWeakBox* HBWeakBoxTake(HBObject* object)
{
    return HBWeakBox::take(object);
}

void HBWeakBoxRetain(HBWeakBox* box)
{
    std::lock_guard lock(box->stripe.mutex);
    box->references++;
}

void HBWeakBoxRelease(HBWeakBox* box)
{
    std::unique_lock lock(box->stripe.mutex);
    if (--box->references)
        return;
    if (box->object)
        box->stripe.boxes->remove(box->object);
    lock.unlock();
    delete box;
}

HBObject* HBWeakBoxRead(HBWeakBox* box)
{
    std::lock_guard lock(box->stripe.mutex);
    return box->object && box->object->tryRetain() ? box->object : nullptr;
}

void HBObject::die() const
{
    // The reference that the finalizer holds: what it and its observers retain and release counts
    // from here and never reaches this function again.
    uint32_t old = state.fetch_add(kDying | 1, std::memory_order_relaxed);
    if (old & kWeak)
        HBWeakBox::clear(this);
    auto self = const_cast<HBObject*>(this);
    for (const HBClass* type = objectClass(); type; type = type->base) {
        if (type->finalize)
            type->finalize(self);
    }
    self->destroy();
}

bool HBEqual(const HBObject* a, const HBObject* b)
{
    if (a == b)
        return true;
    if (!a || !b)
        return false;
    auto equal = inherited(a, &HBClass::equal);
    return equal && equal == inherited(b, &HBClass::equal) && equal(a, b);
}

size_t HBHash(const HBObject* object)
{
    if (!object)
        return 0;
    auto hash = inherited(object, &HBClass::hash);
    return hash ? hash(object) : reinterpret_cast<size_t>(object) >> 4;
}

namespace {

// An object that is being described, within the one whose description asks for it.
class Described {
public:
    explicit Described(const HBObject* object)
        : object(object)
        , outer(std::exchange(innermost, this))
    {
    }
    ~Described() { innermost = outer; }

    // Not what is being described further out, and nothing deep inside: where many objects hold
    // each other, each way through them is described anew.
    static bool canBegin(const HBObject* object)
    {
        static constexpr int kMostLevels = 10;
        int level = 0;
        for (const Described* each = innermost; each; each = each->outer) {
            if (each->object == object || ++level == kMostLevels)
                return false;
        }
        return true;
    }

private:
    static constinit thread_local const Described* innermost;

    const HBObject* const object;
    const Described* const outer;
};

constinit thread_local const Described* Described::innermost = nullptr;

} // namespace

HBRef<HBString> HBCopyDescription(const HBObject* object)
{
    if (!object)
        return "(null)"_hb;
    auto describe = inherited(object, &HBClass::copyDescription);
    if (describe && Described::canBegin(object)) {
        Described self(object);
        if (HBRef<HBString> description = describe(object))
            return description;
    }
    return HBStringCreate("<" + std::string(object->objectClass()->name) + ">");
}

HBRef<HBString> HBCopyDebugDescription(const HBObject* object)
{
    auto describe = object ? inherited(object, &HBClass::copyDebugDescription) : nullptr;
    return describe ? describe(object) : HBCopyDescription(object);
}
