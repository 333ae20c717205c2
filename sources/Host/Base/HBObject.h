#pragma once

#include <atomic>
#include <cassert>
#include <cstddef>
#include <cstdint>
#include <new>
#include <type_traits>
#include <utility>

struct HBObject;
struct HBString;
struct HBPool;
struct ZDRProtocolWords;
template <class T> class HBRef;

// What the process knows of a type: one constant-initialized record each, defined beside the type.
// A callback that is null is inherited from the base record, and at last the default holds: nothing
// to initialize or finalize, equal when identical, hash of the address, "<Name>" as description.
struct HBClass {
    const char* name = "";
    HBClass* base = nullptr;
    HBRef<HBObject> (*create)() = nullptr; // HBCreateInstance<T>, for creation by type id

    void (*init)(HBObject*) = nullptr; // after construction, before anyone else sees the object
    // After the last release, on its thread, with all fields whole: first the type's own function,
    // then those of its bases, then the destructor.
    void (*finalize)(HBObject*) = nullptr;
    bool (*equal)(const HBObject*, const HBObject*) = nullptr; // two objects of one class family
    size_t (*hash)(const HBObject*) = nullptr;
    HBRef<HBString> (*copyDescription)(const HBObject*) = nullptr; // the text behind %@
    HBRef<HBString> (*copyDebugDescription)(const HBObject*) = nullptr;

    // The runtime storey's protocol words; null in a plain record.
    const ZDRProtocolWords* protocols = nullptr;

    // Given out at first use, except for the few types that have constant objects.
    std::atomic<uint32_t> typeID = 0;
};

// The id of a type: not zero and fixed for the process.
uint32_t HBClassGetTypeID(HBClass& type);

// Null for an id that was never given out.
HBClass* HBClassWithTypeID(uint32_t typeID);

bool HBClassIsKindOf(const HBClass* type, const HBClass* ancestor);

// The ids of the types that have constant objects: those carry them without code at start-up.
enum : uint32_t {
    kHBStringTypeID = 1,
    kHBBooleanTypeID = 2,
    kHBNullTypeID = 3,
    kHBFirstFreeTypeID = 4,
};

// The root of everything that can be counted, stored in collections and passed around. A type T
// derived from it names its record as T::kClass and is made with HBCreate<T>(arguments).
struct alignas(16) HBObject {
    HBObject(const HBObject&) = delete;
    HBObject& operator=(const HBObject&) = delete;

    void retain() const
    {
        if (!(state.load(std::memory_order_relaxed) & kConstant))
            state.fetch_add(1, std::memory_order_relaxed);
    }

    void release() const
    {
        if (state.load(std::memory_order_relaxed) & kConstant)
            return;
        if ((state.fetch_sub(1, std::memory_order_acq_rel) & (kDying | kCount)) == 1)
            die();
    }

    // A reference that the caller owns, or false once finalizing has begun. For bare pointers in a
    // table: call it under the lock under which dying objects leave the table.
    bool tryRetain() const;

    uint32_t typeID() const { return type; }
    HBClass* objectClass() const { return HBClassWithTypeID(type); }
    uint32_t retainCount() const; // for descriptions

protected:
    constexpr HBObject() = default;
    constexpr explicit HBObject(uint32_t constantTypeID)
        : state(kConstant)
        , type(constantTypeID)
    {
    }
    ~HBObject() = default;

private:
    template <class T> friend struct HBInstance;
    friend struct HBWeakBox;

    // | constant 1 | dying 1 | has weak references 1 | references 29 |
    static constexpr uint32_t kConstant = 1u << 31;
    static constexpr uint32_t kDying = 1u << 30;
    static constexpr uint32_t kWeak = 1u << 29;
    static constexpr uint32_t kCount = kWeak - 1;

    void die() const;
    virtual void destroy() { }

    mutable std::atomic<uint32_t> state = 1;
    uint32_t type = 0;
};
static_assert(sizeof(HBObject) == 16);

// Zeroed, except for the `tail` bytes behind it. Throws std::bad_alloc.
void* HBAllocateInstance(size_t size, size_t alignment, size_t tail = 0);
void HBFreeInstance(void* memory, size_t size, size_t alignment); // the size with the tail

// Any memory, aligned to 16. Small blocks made one after the other lie side by side and cost less
// than those of malloc. Throws std::bad_alloc.
void* HBAllocateBlock(size_t size);
void HBFreeBlock(void* memory, size_t size); // null does nothing

// Memory for the instances of one type, in neighbouring addresses that are used again. A type that
// wants one has a member `static constexpr HBPool& kPool`, and initializes every field: this memory
// is not zeroed.
void* HBPoolTake(HBPool& pool, size_t size, size_t alignment);
void HBPoolGive(HBPool& pool, void* memory);

// The complete object behind a counted T: it adds only how to destroy and free it.
template <class T> struct HBInstance final : T {
    template <class... Arguments>
    explicit HBInstance(Arguments&&... arguments)
        : T(std::forward<Arguments>(arguments)...)
    {
        // References find the root without knowing the type.
        assert(static_cast<HBObject*>(this) == static_cast<void*>(this));
        this->HBObject::type = HBClassGetTypeID(T::kClass);
    }

    static void* allocate()
    {
        if constexpr (requires { T::kPool; })
            return HBPoolTake(T::kPool, sizeof(HBInstance), alignof(HBInstance));
        else
            return HBAllocateInstance(sizeof(HBInstance), alignof(HBInstance));
    }

    static void free(void* memory, size_t tail = 0)
    {
        if constexpr (requires { T::kPool; })
            HBPoolGive(T::kPool, memory);
        else
            HBFreeInstance(memory, sizeof(HBInstance) + tail, alignof(HBInstance));
    }

    void destroy() override
    {
        size_t tail = 0;
        if constexpr (requires { this->tailSize(); })
            tail = this->tailSize();
        this->~HBInstance();
        free(this, tail);
    }
};

inline void HBRetain(const HBObject* object)
{
    if (object)
        object->retain();
}

inline void HBRelease(const HBObject* object)
{
    if (object)
        object->release();
}

// Keeps an object. Made from a borrowed pointer it retains; a temporary does not turn back into
// one, so that nobody holds a pointer to what has just been released. A field of this type needs
// only the name of T, whose first base is an HBObject.
template <class T> class HBRef {
public:
    constexpr HBRef() = default;
    constexpr HBRef(std::nullptr_t) { }
    HBRef(T* object)
        : object(object)
    {
        HBRetain(base(object));
    }
    HBRef(const HBRef& other)
        : HBRef(other.object)
    {
    }
    HBRef(HBRef&& other) noexcept
        : object(other.leak())
    {
    }
    template <class U>
    requires(!std::is_same_v<U, T> && std::is_convertible_v<U*, T*>) HBRef(const HBRef<U>& other)
        : HBRef(static_cast<T*>(other.get()))
    {
    }
    template <class U>
    requires(!std::is_same_v<U, T> && std::is_convertible_v<U*, T*>) HBRef(HBRef<U>&& other)
    noexcept
        : object(other.leak())
    {
    }
    ~HBRef() { HBRelease(base(object)); }

    // The new object is kept before the old one goes: both may hang on the same last reference.
    HBRef& operator=(HBRef other) noexcept
    {
        std::swap(object, other.object);
        return *this;
    }

    // Takes over a reference that the caller owns.
    static HBRef adopt(T* owned)
    {
        HBRef reference;
        reference.object = owned;
        return reference;
    }

    // Hands the reference out; the caller owns it.
    [[nodiscard]] T* leak() { return std::exchange(object, nullptr); }

    T* get() const { return object; }
    T* operator->() const { return object; }
    T& operator*() const { return *object; }
    operator T*() const& { return object; }
    operator T*() && = delete; // keep it in a variable first, or pass .get()
    explicit operator bool() const& { return object != nullptr; }
    explicit operator bool() && { return object != nullptr; }

    friend bool operator==(const HBRef& a, const HBRef& b) { return a.object == b.object; }
    friend bool operator==(const HBRef& a, T* b) { return a.object == b; }
    friend bool operator==(const HBRef& a, std::nullptr_t) { return !a.object; }

private:
    static const HBObject* base(const T* object)
    {
        return reinterpret_cast<const HBObject*>(object);
    }

    T* object = nullptr;
};

template <class T, class U>
requires(!std::is_same_v<T, U>) bool operator==(const HBRef<T>& a, const HBRef<U>& b)
{
    return a.get() == b.get();
}

template <class T, class... Arguments>
HBRef<T> HBConstruct(void* memory, size_t tail, Arguments&&... arguments)
{
    T* object;
    try {
        object = new (memory) HBInstance<T>(std::forward<Arguments>(arguments)...);
    } catch (...) {
        HBInstance<T>::free(memory, tail);
        throw;
    }
    if (T::kClass.init)
        T::kClass.init(object);
    return HBRef<T>::adopt(object);
}

// Makes a counted T. The caller owns the only reference.
template <class T, class... Arguments> HBRef<T> HBCreate(Arguments&&... arguments)
{
    return HBConstruct<T>(HBInstance<T>::allocate(), 0, std::forward<Arguments>(arguments)...);
}

// The same with `tail` more bytes in the one block, right behind the T, whose tailSize() tells
// their number again.
template <class T, class... Arguments>
HBRef<T> HBCreateWithTail(size_t tail, Arguments&&... arguments)
{
    static_assert(requires(const T& object) { object.tailSize(); });
    static_assert(!requires { T::kPool; } && sizeof(HBInstance<T>) == sizeof(T));
    void* memory = HBAllocateInstance(sizeof(T), alignof(T), tail);
    return HBConstruct<T>(memory, tail, std::forward<Arguments>(arguments)...);
}

template <class T> HBRef<HBObject> HBCreateInstance()
{
    return HBCreate<T>();
}

// The object as a T, or null when it is null or of another type. Derived types count as T.
template <class T> T* HBCast(HBObject* object)
{
    if (!object)
        return nullptr;
    if (object->typeID() == T::kClass.typeID.load(std::memory_order_relaxed)
        || HBClassIsKindOf(object->objectClass(), &T::kClass))
        return static_cast<T*>(object);
    return nullptr;
}

template <class T> const T* HBCast(const HBObject* object)
{
    return HBCast<T>(const_cast<HBObject*>(object));
}

template <class T, class U> T* HBCast(const HBRef<U>& object)
{
    return HBCast<T>(object.get());
}

template <class T, class U> HBRef<T> HBCast(HBRef<U>&& object)
{
    T* cast = HBCast<T>(object.get());
    if (cast)
        (void)object.leak();
    return HBRef<T>::adopt(cast);
}

// The same object, or both null, or equal as their type decides. One null is not equal.
bool HBEqual(const HBObject* a, const HBObject* b);
// Takes references, too, also temporary ones.
template <class A, class B>
requires(!std::is_pointer_v<A> || !std::is_pointer_v<B>) bool HBEqual(const A& a, const B& b)
{
    return HBEqual(static_cast<const HBObject*>(a), static_cast<const HBObject*>(b));
}
size_t HBHash(const HBObject* object);

// Types whose objects can equal each other have the lower ids. All others are equal when identical.
inline constexpr uint32_t kHBFirstIdentityTypeID = 1024;
inline bool HBIsComparedByValue(const HBObject* object)
{
    return object->typeID() < kHBFirstIdentityTypeID;
}

HBRef<HBString> HBCopyDescription(const HBObject* object);
HBRef<HBString> HBCopyDebugDescription(const HBObject* object);

// The shared record behind all weak references to one object.
struct HBWeakBox;
HBWeakBox* HBWeakBoxTake(HBObject* object);
void HBWeakBoxRetain(HBWeakBox* box);
void HBWeakBoxRelease(HBWeakBox* box);
HBObject* HBWeakBoxRead(HBWeakBox* box); // a reference that the caller owns, or null

// Does not keep its object and reads null once finalizing has begun. Any thread may read it while
// no other writes it.
template <class T> class HBWeak {
public:
    HBWeak() = default;
    HBWeak(T* object)
        : box(object ? HBWeakBoxTake(object) : nullptr)
    {
    }
    HBWeak(const HBRef<T>& object)
        : HBWeak(object.get())
    {
    }
    HBWeak(const HBWeak& other)
        : box(other.box)
    {
        if (box)
            HBWeakBoxRetain(box);
    }
    HBWeak(HBWeak&& other) noexcept
        : box(std::exchange(other.box, nullptr))
    {
    }
    HBWeak& operator=(HBWeak other) noexcept
    {
        std::swap(box, other.box);
        return *this;
    }
    ~HBWeak()
    {
        if (box)
            HBWeakBoxRelease(box);
    }

    HBRef<T> get() const
    {
        return HBRef<T>::adopt(box ? static_cast<T*>(HBWeakBoxRead(box)) : nullptr);
    }

private:
    HBWeakBox* box = nullptr;
};
