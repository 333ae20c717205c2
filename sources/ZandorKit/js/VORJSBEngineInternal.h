#pragma once

#include "Host/Base/HBLock.h"
#include "ZandorKit/js/VORJSBGlobalContext.h"

// Rooted values enter their own addresses into a list, and leave it when they end.
#pragma GCC diagnostic ignored "-Wdangling-pointer"

#include <js/RootingAPI.h>
#include <jsapi.h>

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

    // An application that ends its JSContext ends this root, too.
    JS::PersistentRootedValue life;
    bool isRunning() const { return life.initialized(); }

    // In our own engine: promises that have failed and that nobody handles, and functions that a
    // FinalizationRegistry wants to be called.
    using ObjectList = JS::GCVector<JSObject*, 0, js::SystemAllocPolicy>;
    JS::PersistentRooted<ObjectList> rejected, cleanups;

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
