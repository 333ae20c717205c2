#pragma once

#include "Host/Base/HBException.h"
#include "Host/Base/HBFunctionRef.h"
#include "Host/Base/HBLock.h"
#include "Host/Base/HBTable.h"
#include "ZandorKit/js/VORJSBClass.h"

// Rooted values enter their own addresses into a list, and leave it when they end.
#pragma GCC diagnostic ignored "-Wdangling-pointer"

#include <js/CallArgs.h>
#include <js/Exception.h>
#include <js/Object.h>
#include <js/Realm.h>
#include <js/RootingAPI.h>
#include <jsapi.h>

#include <deque>
#include <optional>
#include <unordered_map>

struct VORMember;
struct VORJSBRealm;

// Something that native code keeps: a value, or the anchor of a context.
struct VORJSBRoot {
    VORJSBRoot(VORJSBRealm& realm, JS::HandleValue value, bool endsRealm = false);

    const std::shared_ptr<VORJSBEngine> engine;
    VORJSBRealm* const endedRealm; // it ends with this root; else null
    JS::PersistentRootedValue value;
};

// The engine of one thread. The engine's library allows each thread one JSContext, in which every
// context of ours is a realm.
struct VORJSBEngine {
    VORJSBEngine(JSContext* context, bool isOwn);
    ~VORJSBEngine();
    static const std::shared_ptr<VORJSBEngine>& ofThread(); // made at the first call
    static const std::shared_ptr<VORJSBEngine>& ofThread(JSContext* context, bool isOwn);
    static VORJSBEngine* known(); // null until there is one, and when the thread ends

    JSContext* const context;
    const bool isOwn; // else that of the application, whose settings stay
    std::vector<VORJSBRealm*> realms;
    VORJSBRealm* enteredRealm() const; // that the engine is in; null when it is none of ours

    // The realm whose native code or executeBlock runs, and its context where the application keeps
    // it there.
    struct Current {
        VORJSBRealm* realm = nullptr;
        HBRef<VORJSBGlobalContext> kept;
    };
    Current current;
    uint32_t depth = 0; // of evaluations and calls, in both directions

    // Promises that have failed and that nobody handles, and functions that a FinalizationRegistry
    // wants to be called. An application that ends its JSContext ends these roots, too.
    using Objects = JS::PersistentRooted<JS::GCVector<JSObject*, 0, js::SystemAllocPolicy>>;
    Objects rejected, cleanups;
    bool isRunning() const { return rejected.initialized(); }

    // The objects whose script objects have been collected. Their end may call client code, which
    // the collector can't bear, so they wait for the next call of native code.
    std::vector<HBRef<HBObject>> finalized;
    std::vector<std::unique_ptr<VORJSBRealm>> finalizedRealms;
    void releaseFinalized();

    // What other threads have dropped, and contexts that have ended in the middle of a script. The
    // lock also guards what realms and contexts know of each other.
    HBMutex mutex{"dropped values of scripts"};
    std::vector<std::unique_ptr<VORJSBRoot>> dropped;
    std::atomic<bool> hasDropped = false;
    bool hasEnded = false;
    void releaseDropped();

    void collect();
    void end();
};

// For tests: collect at each call of native code, and move what is left. That finds what is kept
// without a root.
extern bool kVORJSBCollectsAtEachCall;

// Where errors of scripts go.
struct VORJSBErrorRoute {
    std::shared_ptr<const VORJSBExceptionHandler> handler; // null: the default one
    bool leadsToScript = false;                            // that has called native code
};

// A row of a class, or a property that the application exposes, as the functions behind a prototype
// find it.
struct VORJSBMember {
    VORJSBRealm& realm;
    HBClass* type;
    const VORMember* row;           // null: it is exposed
    const VORJSBProperty* property; // null: it is a row
};

// What the bridge keeps beside the globals of a context. It lives as long as its anchor, a script
// object that each of the bridge's functions keeps: also in an application's own realm, which may
// live longer than our context for it.
struct VORJSBRealm {
    VORJSBRealm(const std::shared_ptr<VORJSBEngine>& engine, bool isOwn)
        : engine(engine)
        , isOwn(isOwn)
    {
    }
    // In the realm that the engine has entered.
    static VORJSBRealm& create(const std::shared_ptr<VORJSBEngine>& engine, bool isOwn);
    static VORJSBRealm* ofAnchor(JSObject* anchor);
    HBRef<VORJSBGlobalContext> contextObject();
    HBRef<VORJSBValue> wrap(JS::HandleValue value);
    void report(JS::HandleValue exception, JS::HandleObject stack);

    const std::shared_ptr<VORJSBEngine> engine;
    const bool isOwn;
    bool hasEnded = false;
    JS::Heap<JSObject*> anchor, global;
    VORJSBGlobalContext* bareContext = nullptr; // guarded by the engine's lock
    VORJSBErrorRoute errorRoute;
    HBRef<HBString> exceptionPlace;

    // The script objects of ours, which this doesn't keep.
    struct Known {
        JSObject* object = nullptr;
        bool isKept = false; // while somebody else holds our object
    };
    HBTable<const HBObject*, Known> objects;

    struct ClassObjects {
        JS::Heap<JSObject*> prototype, constructor;
    };
    std::unordered_map<const HBClass*, ClassObjects> classes;
    std::deque<VORJSBMember> members; // their addresses stay
};

// Enters the realm of a context, for all that its thread does with it from outside. False when the
// thread has ended; an HBException on another thread.
class VORJSBEntry {
public:
    explicit VORJSBEntry(const VORJSBGlobalContext* context);
    explicit VORJSBEntry(const VORJSBValue* value);
    explicit operator bool() const { return cx; }

    static void forget(VORJSBGlobalContext* context); // its realm has gone

    // The pending exception goes where errors go. Without one the application has ended the script.
    void fail();

    JS::HandleValue value() const { return *given; } // that it was made with

    JSContext* cx = nullptr;
    VORJSBRealm* realm = nullptr;

private:
    const JS::PersistentRootedValue* given = nullptr;
    std::optional<JSAutoRealm> entered;
};

// An error of a script on its way through native code to the script that has called it.
struct VORJSBException : HBException {
    VORJSBException(const HBRef<VORJSBValue>& value, const HBRef<VORJSBValue>& stack);
    const HBRef<VORJSBValue> value; // null when the application has ended the script
    const HBRef<VORJSBValue> stack; // of the script; null when there is none
};

// Makes a realm the current one, and gives back what was current and where errors went before.
class VORJSBScope {
public:
    VORJSBScope(VORJSBRealm& realm, VORJSBErrorRoute route)
        : realm(realm)
        , outerCurrent(std::exchange(realm.engine->current, {&realm, nullptr}))
        , outerRoute(std::exchange(realm.errorRoute, std::move(route)))
    {
    }
    ~VORJSBScope()
    {
        realm.errorRoute = std::move(outerRoute);
        realm.engine->current = std::move(outerCurrent);
    }
    VORJSBScope(const VORJSBScope&) = delete;
    VORJSBScope& operator=(const VORJSBScope&) = delete;

private:
    VORJSBRealm& realm;
    VORJSBEngine::Current outerCurrent;
    VORJSBErrorRoute outerRoute;
};

// Runs native code for a script. Exceptions of C++ become those of the script, since the engine's
// frames have no destructors. The block answers false when it has left one pending.
void VORJSBWillCallNative(VORJSBEngine& engine);
bool VORJSBRethrowToScript(JSContext* cx, VORJSBRealm& realm); // in a catch block; always false
template <class Block>
bool VORJSBValueFromBlock(JSContext* cx, VORJSBRealm& realm, const Block& block)
{
    VORJSBEngine& engine = *realm.engine;
    VORJSBWillCallNative(engine);
    VORJSBScope scope(realm, {nullptr, true});
    engine.depth++;
    bool hasFinished;
    try {
        hasFinished = block();
    } catch (...) {
        hasFinished = VORJSBRethrowToScript(cx, realm);
    }
    engine.depth--;
    return hasFinished;
}

// Runs a script or calls a function of it, from outside or from native code that a script has
// called. Null after an error.
HBRef<VORJSBValue> VORJSBRun(
    VORJSBEntry& entry, HBFunctionRef<bool(JS::MutableHandleValue result)> script);
