#include "Host/Base/HBNotificationCenter.h"

#include "Host/Base/HBTable.h"

#include <memory>
#include <mutex>

namespace {

struct Registration {
    const HBObject* address; // only compared
    HBWeak<HBObject> observer;
    const void* object;
    HBNotificationCallback callback; // null once removed
};

// The observers of one name, in order of registration. While posts walk the list it only grows, so
// that their positions stay valid; removed entries leave it after the last of them.
struct ObserverList {
    std::vector<Registration> registrations;
    int posts = 0;
    bool hasRemoved = false;

    void remove(Registration& entry)
    {
        entry.callback = nullptr;
        hasRemoved = true;
    }

    void tidy()
    {
        if (posts || !hasRemoved)
            return;
        std::erase_if(registrations, [](const Registration& entry) { return !entry.callback; });
        hasRemoved = false;
    }
};

struct ByText {
    static size_t hash(const HBString* name) { return HBStringGetHash(name); }
    static bool equal(const HBString* a, const HBString* b) { return a == b || HBEqual(a, b); }
};

} // namespace

struct HBNotificationCenter {
    std::mutex mutex;
    HBTable<HBRef<HBString>, std::unique_ptr<ObserverList>, ByText> lists;

    void remove(ObserverList& list, const HBObject* observer, const void* object);
    void callAll(ObserverList& list, std::unique_lock<std::mutex>& lock, HBString* name,
        const void* object, HBObject* payload);
};

HBNotificationCenter* HBNotificationCenterShared()
{
    static HBNotificationCenter* center = new HBNotificationCenter;
    return center;
}

// Most posts are heard by nobody. A bit here for each name that was ever waited for, several names
// to a bit, spares them the lock.
static constinit std::atomic<uint64_t> awaitedNames = 0;

static uint64_t bitOf(const HBString* name)
{
    return uint64_t(1) << HBStringGetHash(name) % 64;
}

void HBNotificationAddObserver(
    HBObject* observer, HBNotificationCallback callback, HBString* name, const void* object)
{
    if (!observer || !callback || !name)
        return;
    Registration registration{observer, observer, object, callback};
    auto key = HBStringCreateCopy(name);
    HBNotificationCenter* center = HBNotificationCenterShared();
    std::lock_guard lock(center->mutex);
    awaitedNames.fetch_or(bitOf(name), std::memory_order_relaxed);
    auto& list = center->lists[key];
    if (!list)
        list = std::make_unique<ObserverList>();
    list->registrations.push_back(std::move(registration));
}

void HBNotificationCenter::remove(ObserverList& list, const HBObject* observer, const void* object)
{
    for (Registration& entry : list.registrations) {
        if (entry.address == observer && (!object || entry.object == object))
            list.remove(entry);
    }
    list.tidy();
}

void HBNotificationRemoveObserver(HBObject* observer, HBString* name, const void* object)
{
    HBNotificationCenter* center = HBNotificationCenterShared();
    std::lock_guard lock(center->mutex);
    if (name) {
        if (auto list = center->lists.find(name))
            center->remove(**list, observer, object);
        return;
    }
    for (auto [key, list] : center->lists)
        center->remove(*list, observer, object);
}

void HBNotificationCenter::callAll(ObserverList& list, std::unique_lock<std::mutex>& lock,
    HBString* name, const void* object, HBObject* payload)
{
    size_t end = list.registrations.size();
    for (size_t i = 0; i < end; i++) {
        Registration& entry = list.registrations[i];
        if (!entry.callback || (entry.object && entry.object != object))
            continue;
        HBRef<HBObject> observer = entry.observer.get();
        HBNotificationCallback callback = entry.callback;
        if (!observer) {
            list.remove(entry); // died without removing itself
            continue;
        }
        lock.unlock();
        callback(this, observer, name, object, payload);
        observer = nullptr; // perhaps its last reference: not under the lock
        lock.lock();
    }
}

void HBNotificationPost(HBString* name, const void* object, HBObject* payload)
{
    if (!name || !(awaitedNames.load(std::memory_order_relaxed) & bitOf(name)))
        return;
    HBNotificationCenter* center = HBNotificationCenterShared();
    std::unique_lock lock(center->mutex);
    auto found = center->lists.find(name);
    if (!found)
        return;
    ObserverList& list = **found;
    list.posts++;
    center->callAll(list, lock, name, object, payload);
    list.posts--;
    list.tidy();
}
