#include "ZandorKit/js/VORJSBEngineInternal.h"

#include "Host/Base/HBException.h"
#include "ZandorKit/js/VORJSBRealmInternal.h"
#include "ZandorRuntime/Transactions/ZDRTransaction.h"

#include <js/Initialization.h>
#include <js/Promise.h>
#include <js/Stack.h>
#include <jsfriendapi.h>

#include <pthread.h>

#include <algorithm>

static constinit thread_local VORJSBEngine* engineHere = nullptr;

// Start and end of a thread's engine

static void startLibrary()
{
    static const bool hasStarted = [] {
        if (JS_IsInitialized())
            return true; // by the application, which ends it, too
        // Its own end at exit finds fault with a library that has not been shut down.
        return JS_Init() && !std::atexit(JS_ShutDown);
    }();
    if (!hasStarted)
        throw HBException("no scripts"_hb, "the script engine can't start"_hb);
}

// Half of the thread's stack. The rest is for native code that scripts call. A stack without a
// limit would let an endless recursion fill the memory.
static size_t stackForScripts()
{
    pthread_attr_t attributes;
    size_t size = 1 << 20;
    if (!pthread_getattr_np(pthread_self(), &attributes)) {
        pthread_attr_getstacksize(&attributes, &size);
        pthread_attr_destroy(&attributes);
    }
    return std::min<size_t>(size, 64 << 20) / 2;
}

static void trackRejection(JSContext*, bool, JS::HandleObject promise,
    JS::PromiseRejectionHandlingState state, void* engine)
{
    auto& rejected = static_cast<VORJSBEngine*>(engine)->rejected.get();
    if (state == JS::PromiseRejectionHandlingState::Unhandled)
        (void)rejected.append(promise);
    else
        rejected.eraseIf([&](JSObject* each) { return each == promise; });
}

static void keepCleanup(JSFunction* cleanup, JSObject*, void* engine)
{
    (void)static_cast<VORJSBEngine*>(engine)->cleanups.get().append(JS_GetFunctionObject(cleanup));
}

static JSContext* createContext()
{
    startLibrary();
    // A limit would only make the collector run all the time when a script comes near it.
    JSContext* context = JS_NewContext(UINT32_MAX);
    if (!context)
        throw std::bad_alloc();
    JS_SetNativeStackQuota(context, stackForScripts());
    if (!js::UseInternalJobQueues(context) || !JS::InitSelfHostedCode(context)) {
        JS_DestroyContext(context);
        throw std::bad_alloc();
    }
    return context;
}

// Script objects that an application has marked as its own live as long as somebody else holds the
// object that they stand for.
static void traceKeptObjects(JSTracer* tracer, void* engine)
{
    for (VORJSBRealm* realm : static_cast<VORJSBEngine*>(engine)->realms) {
        if (realm->hasEnded)
            continue;
        for (auto [native, known] : realm->objects) {
            if (!known.isKept || native->retainCount() < 2)
                continue;
            JSObject* object = known.object;
            js::UnsafeTraceManuallyBarrieredEdge(tracer, &object, "script object");
            if (object) // the engine's end takes all roots away
                known.object = object;
        }
    }
}

static void forgetCollectedObjects(JSTracer* tracer, void* engine)
{
    std::vector<const HBObject*> collected;
    for (VORJSBRealm* realm : static_cast<VORJSBEngine*>(engine)->realms) {
        for (auto [native, known] : realm->objects) {
            if (!JS_UpdateWeakPointerAfterGCUnbarriered(tracer, &known.object))
                collected.push_back(native);
        }
        for (const HBObject* native : collected)
            realm->objects.remove(native);
        collected.clear();
    }
}

VORJSBEngine::VORJSBEngine(JSContext* context, bool isOwn)
    : context(context)
    , isOwn(isOwn)
    , life(context)
{
    JS_AddExtraGCRootsTracer(context, traceKeptObjects, this);
    JS_AddWeakPointerZonesCallback(context, forgetCollectedObjects, this);
    if (isOwn) {
        rejected.init(context);
        cleanups.init(context);
        JS::SetPromiseRejectionTrackerCallback(context, trackRejection, this);
        JS::SetHostCleanupFinalizationRegistryCallback(context, keepCleanup, this);
        js::SetPreserveWrapperCallbacks(
            context, VORJSBKeepObject, [](JS::HandleObject) { return false; });
    }
}

VORJSBEngine::~VORJSBEngine() = default;

void VORJSBEngine::end()
{
    current = {};
    releaseDropped();
    if (isOwn) {
        rejected.reset(); // lists of objects must not outlive the engine
        cleanups.reset();
        JS_DestroyContext(context);
    } else if (isRunning()) {
        life.reset();
        JS_RemoveExtraGCRootsTracer(context, traceKeptObjects, this);
        JS_RemoveWeakPointerZonesCallback(context, forgetCollectedObjects);
    }
    engineHere = nullptr;
    std::vector<std::unique_ptr<VORJSBRoot>> late;
    {
        std::lock_guard lock(mutex);
        hasEnded = true;
        late.swap(dropped);
    }
    releaseFinalized();
}

namespace {

struct ThreadEngine {
    std::shared_ptr<VORJSBEngine> engine;
    bool hasEnded = false;

    ~ThreadEngine()
    {
        hasEnded = true;
        if (engine)
            engine->end();
    }
};

} // namespace

static ThreadEngine& engineOfThread()
{
    // What ends with the scripts still posts changes: the transactions of the thread end later.
    ZDRTransactionGetCurrent();
    static thread_local ThreadEngine engine;
    if (engine.hasEnded)
        throw HBException("no scripts"_hb, "this thread is ending"_hb);
    return engine;
}

VORJSBEngine* VORJSBEngine::known()
{
    return engineHere;
}

const std::shared_ptr<VORJSBEngine>& VORJSBEngine::ofThread()
{
    ThreadEngine& thread = engineOfThread();
    bool isRunning = engineHere && engineHere->isRunning();
    return isRunning ? thread.engine : ofThread(createContext(), true);
}

const std::shared_ptr<VORJSBEngine>& VORJSBEngine::ofThread(JSContext* context, bool isOwn)
{
    ThreadEngine& thread = engineOfThread();
    if (engineHere && engineHere->isRunning()) {
        if (engineHere->context != context)
            throw HBException("no scripts"_hb, "this thread has another script engine"_hb);
        return thread.engine;
    }
    if (engineHere) // its application has ended it
        engineHere->end();
    thread.engine = std::make_shared<VORJSBEngine>(context, isOwn);
    engineHere = thread.engine.get();
    return thread.engine;
}

VORJSBRealm* VORJSBEngine::enteredRealm() const
{
    JSObject* global = JS::CurrentGlobalOrNull(context);
    for (VORJSBRealm* realm : realms) {
        if (realm->global == global && !realm->hasEnded)
            return realm;
    }
    return nullptr;
}

// Collecting

void VORJSBEngine::releaseFinalized()
{
    while (!finalized.empty() || !finalizedRealms.empty()) {
        auto objects = std::exchange(finalized, {});
        auto realms = std::exchange(finalizedRealms, {});
    }
}

void VORJSBEngine::releaseDropped()
{
    if (!hasDropped.exchange(false))
        return;
    std::vector<std::unique_ptr<VORJSBRoot>> roots;
    {
        std::lock_guard lock(mutex);
        roots.swap(dropped);
    }
    bool hasEndedRealm = false;
    for (auto& root : roots) {
        if (root->endedRealm)
            hasEndedRealm = root->endedRealm->hasEnded = true;
    }
    roots.clear();
    if (hasEndedRealm && isRunning()) {
        JS_GC(context);
        releaseFinalized();
    }
}

// An object that goes takes the last reference to others along, whose script objects can go only
// then.
void VORJSBEngine::collect()
{
    auto count = [&] {
        size_t count = 0;
        for (VORJSBRealm* realm : realms)
            count += realm->objects.size();
        return count;
    };
    for (size_t before = SIZE_MAX, now = count(); now < before;) {
        before = now;
        JS_GC(context);
        releaseFinalized();
        now = count();
    }
}

VORJSBRoot::VORJSBRoot(VORJSBRealm& realm, JS::HandleValue value, bool endsRealm)
    : engine(realm.engine)
    , endedRealm(endsRealm ? &realm : nullptr)
    , value(realm.engine->context, value)
{
}

void VORJSBRootDeleter::operator()(VORJSBRoot* root) const
{
    std::unique_ptr<VORJSBRoot> owned(root);
    auto engine = root->engine;
    bool isHere = engine.get() == engineHere;
    if (isHere && !root->endedRealm)
        return;
    {
        std::lock_guard lock(engine->mutex);
        if (engine->hasEnded)
            return; // nothing refers to it any more
        engine->dropped.push_back(std::move(owned));
        engine->hasDropped = true;
    }
    if (isHere && !engine->depth)
        engine->releaseDropped();
}
