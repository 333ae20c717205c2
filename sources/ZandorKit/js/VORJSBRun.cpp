// Scripts call native code, and native code runs scripts.

#include "ZandorKit/js/VORJSBConversionsInternal.h"
#include "ZandorRuntime/Transactions/ZDRTransactionInternal.h"

#include <js/Promise.h>
#include <jsfriendapi.h>

bool kVORJSBCollectsAtEachCall = false;

// Entering

VORJSBEntry::VORJSBEntry(const VORJSBGlobalContext* context)
{
    VORJSBEngine* engine = context->engine.get();
    if (engine != VORJSBEngine::known()) {
        std::lock_guard lock(engine->mutex);
        if (!context->realm || engine->hasEnded)
            return;
        throw HBException(
            "wrong thread"_hb, "a script context belongs to the thread that made it"_hb);
    }
    if (!context->realm || !engine->isRunning())
        return;
    engine->releaseFinalized();
    if (!engine->depth)
        engine->releaseDropped();
    realm = context->realm;
    cx = engine->context;
    entered.emplace(cx, realm->global);
}

VORJSBEntry::VORJSBEntry(const VORJSBValue* value)
    : VORJSBEntry(value->owner.get())
{
    given = &value->root->value;
}

bool VORJSBEntry::isPossible(const VORJSBValue* value)
{
    return value->root->engine.get() == VORJSBEngine::known();
}

// Errors

VORJSBException::VORJSBException(const HBRef<VORJSBValue>& value, const HBRef<VORJSBValue>& stack)
    : HBException(
        "script error"_hb, value ? HBCopyDescription(value) : HBRef("the script was ended"_hb))
    , value(value)
    , stack(stack)
{
}

void VORJSBEntry::fail()
{
    JS::ExceptionStack exception(cx);
    if (JS_IsExceptionPending(cx) && JS::StealPendingExceptionStack(cx, &exception))
        realm->report(exception.exception(), exception.stack());
    else if (realm->errorRoute.leadsToScript)
        throw VORJSBException(nullptr, nullptr);
}

// From scripts to native code

void VORJSBWillCallNative(VORJSBEngine& engine)
{
    if (kVORJSBCollectsAtEachCall) {
        JS::PrepareForFullGC(engine.context);
        JS::NonIncrementalGC(engine.context, JS::GCOptions::Shrink, JS::GCReason::API);
    }
    if (!engine.finalized.empty())
        engine.releaseFinalized();
}

bool VORJSBRethrowToScript(JSContext* cx, VORJSBRealm& realm)
{
    try {
        throw;
    } catch (const VORJSBException& exception) {
        JS::RootedValue value(cx);
        JS::RootedObject stack(cx);
        if (exception.stack && exception.stack->context() == realm.contextObject())
            stack = &JS::Value::fromRawBits(exception.stack->JSValue()).toObject();
        if (exception.value && VORJSBToScript(cx, realm, exception.value, &value))
            JS::SetPendingExceptionStack(cx, JS::ExceptionStack(cx, value, stack));
    } catch (const std::bad_alloc&) {
        JS_ReportOutOfMemory(cx);
    } catch (const std::exception& exception) {
        JS_ReportErrorUTF8(cx, "%s", HBFormat("%s", exception.what()).c_str());
    } catch (...) {
        JS_ReportErrorUTF8(cx, "native code has failed");
    }
    return false;
}

// From native code to scripts

namespace {

// What a script leaves open would hold up the changes of all threads.
struct OpenTransactions {
    const int64_t depth = ZDRTransactionGetCurrentDepth();
    const int32_t lockCount = ZDRTransactionGetStack().lockCount;

    void closeLaterOnes() const
    {
        while (ZDRTransactionGetStack().lockCount > lockCount)
            ZDRTransactionUnlock();
        while (ZDRTransactionGetCurrentDepth() > depth)
            ZDRTransactionCommit();
    }
};

} // namespace

// What nobody has caught in a promise is an error like any other.
static void reportRejected(VORJSBEngine& engine)
{
    JSContext* cx = engine.context;
    // A handler may run scripts that leave others.
    JS::Rooted<VORJSBEngine::ObjectList> rejected(cx, std::move(engine.rejected.get()));
    JS::RootedObject promise(cx);
    for (size_t i = 0; i < rejected.length(); i++) {
        promise = rejected[i];
        JSAutoRealm entered(cx, promise);
        JS::RootedValue reason(cx, JS::GetPromiseResult(promise));
        if (VORJSBRealm* realm = engine.enteredRealm())
            realm->report(reason, nullptr);
    }
}

// What the script has left to be done when it has ended.
static void runJobs(VORJSBEngine& engine)
{
    JSContext* cx = engine.context;
    while (!engine.cleanups.get().empty()) {
        JS::RootedObject cleanup(cx, engine.cleanups.get().popCopy());
        JSAutoRealm entered(cx, cleanup);
        js::EnqueueJob(cx, cleanup);
    }
    js::RunJobs(cx);
    JS::ClearKeptObjects(cx); // a WeakRef keeps its object until then
}

HBRef<VORJSBValue> VORJSBRun(
    VORJSBEntry& entry, HBFunctionRef<bool(JS::MutableHandleValue result)> script)
{
    JSContext* cx = entry.cx;
    VORJSBEngine& engine = *entry.realm->engine;
    const bool isOutermost = !engine.depth;
    const OpenTransactions open;
    JS::RootedValue result(cx);
    JS::ExceptionStack exception(cx);

    engine.depth++;
    bool hasFinished = script(&result);
    bool hasException =
        !hasFinished && JS_IsExceptionPending(cx) && JS::StealPendingExceptionStack(cx, &exception);
    if (isOutermost && engine.isOwn)
        runJobs(engine);
    engine.depth--;

    if (isOutermost && (!hasFinished || !engine.rejected.get().empty()))
        open.closeLaterOnes();
    if (hasException)
        entry.realm->report(exception.exception(), exception.stack());
    else if (!hasFinished && entry.realm->errorRoute.leadsToScript)
        throw VORJSBException(nullptr, nullptr);
    if (isOutermost) {
        reportRejected(engine);
        engine.releaseFinalized();
        engine.releaseDropped();
    }
    return hasFinished ? entry.realm->wrap(result) : nullptr;
}
