/*
 * Ties the life of a realm to its anchor, a script object whose slot holds the VORJSBRealm. While
 * the collector reaches the anchor, tracing it keeps the global object, the prototypes and the
 * constructors alive; when it is collected, its finalizer takes the realm apart and leaves the
 * rest to the engine. The realm also finds or makes its context object, wraps script values for
 * native code, and sends exceptions either to the calling script or to a handler.
 */
#include "ZandorKit/js/VORJSBRealmInternal.h"

#include "ZandorKit/js/VORJSBRunInternal.h"

#include <js/ErrorReport.h>

VORJSBRealm* VORJSBRealm::ofAnchor(JSObject* anchor)
{
    return JS::GetMaybePtrFromReservedSlot<VORJSBRealm>(anchor, 0);
}

static void traceAnchor(JSTracer* tracer, JSObject* anchor)
{
    // Null for an anchor whose slot create has not filled yet.
    VORJSBRealm* realm = VORJSBRealm::ofAnchor(anchor);
    if (!realm)
        return;
    // Tracing also updates these pointers when the collector moves an object, so even the edge to
    // the anchor itself is needed.
    JS::TraceEdge(tracer, &realm->anchor, "anchor");
    JS::TraceEdge(tracer, &realm->global, "global");
    for (auto& [type, objects] : realm->classes) {
        JS::TraceEdge(tracer, &objects.prototype, "prototype");
        JS::TraceEdge(tracer, &objects.constructor, "constructor");
    }
}

static void finalizeAnchor(JS::GCContext*, JSObject* anchor)
{
    std::unique_ptr<VORJSBRealm> realm(VORJSBRealm::ofAnchor(anchor));
    if (!realm)
        return;
    // The rest of it may outlive the collector's memory.
    realm->anchor = realm->global = nullptr;
    realm->classes.clear();
    auto engine = realm->engine;
    std::erase(engine->realms, realm.get());
    // The context object can outlive the realm, and must find null instead of a dead pointer.
    realm->leaveContext();
    engine->finalizedRealms.push_back(std::move(realm));
}

static constexpr JSClassOps kAnchorOperations{nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
    finalizeAnchor, nullptr, nullptr, traceAnchor};
static constexpr JSClass kAnchorClass{"Anchor",
    JSCLASS_HAS_RESERVED_SLOTS(1) | JSCLASS_FOREGROUND_FINALIZE, &kAnchorOperations, nullptr,
    nullptr, nullptr};

VORJSBRealm& VORJSBRealm::create(const std::shared_ptr<VORJSBEngine>& engine, bool isOwn)
{
    JSContext* cx = engine->context;
    JS::RootedObject anchor(cx, JS_NewObjectWithGivenProto(cx, &kAnchorClass, nullptr));
    if (!anchor)
        throw std::bad_alloc();
    // The anchor owns the realm from the moment its slot is set; finalizeAnchor takes it back.
    auto realm = new VORJSBRealm(engine, isOwn);
    realm->anchor = anchor;
    realm->global = JS::CurrentGlobalOrNull(cx);
    engine->realms.push_back(realm);
    JS::SetReservedSlot(anchor, 0, JS::PrivateValue(realm));
    return *realm;
}

void VORJSBRealm::leaveContext()
{
    std::lock_guard lock(engine->mutex);
    if (bareContext)
        bareContext->realm = nullptr;
}

HBRef<VORJSBGlobalContext> VORJSBRealm::contextObject()
{
    {
        std::lock_guard lock(engine->mutex);
        // The last reference may be dropped on another thread at this very moment. tryRetain then
        // fails, and a new context object is made.
        if (bareContext && bareContext->tryRetain())
            return HBRef<VORJSBGlobalContext>::adopt(bareContext);
    }
    return HBCreate<VORJSBGlobalContext>(this);
}

HBRef<VORJSBValue> VORJSBRealm::wrap(JS::HandleValue value)
{
    VORJSBRootPointer root(new VORJSBRoot(*this, value));
    auto context = contextObject();
    if (value.isObject() && JS::IsCallable(&value.toObject()))
        return HBCreate<VORJSBFunctionValue>(context, std::move(root));
    return HBCreate<VORJSBValue>(context, std::move(root));
}

HBRef<HBString> VORJSBCreatePlace(const char* file, uint32_t line)
{
    if (!line)
        return nullptr;
    return file && *file ? HBStringCreateWithFormat("%s:%d", file, line)
                         : HBStringCreateWithFormat("line %d", line);
}

static HBRef<HBString> copyPlace(JSContext* cx, JS::HandleValue exception, JS::HandleObject stack)
{
    JS::ErrorReportBuilder builder(cx);
    // NoSideEffects keeps the report from running code of the script, such as a toString of the
    // thrown object.
    if (!builder.init(
            cx, JS::ExceptionStack(cx, exception, stack), JS::ErrorReportBuilder::NoSideEffects)) {
        // A failure to build the report must not stay pending as an error of its own.
        JS_ClearPendingException(cx);
        return nullptr;
    }
    const JSErrorReport& report = *builder.report();
    return VORJSBCreatePlace(report.filename, report.lineno);
}

void VORJSBRealm::report(JS::HandleValue exception, JS::HandleObject stack)
{
    JSContext* cx = engine->context;
    auto value = wrap(exception);
    if (errorRoute.leadsToScript) {
        JS::RootedValue frames(cx, JS::ObjectOrNullValue(stack));
        throw VORJSBException(value, stack ? wrap(frames) : nullptr);
    }
    VORJSBExceptionHandler called = value->context()->defaultExceptionHandler();
    // An error within a handler is printed and not handed to the handler again, which could go on
    // without end.
    if (errorRoute.isHandling)
        called = VORJSBPrintException;
    else if (errorRoute.handler)
        called = *errorRoute.handler;
    if (!called)
        return;
    // The destructor restores the outer state even if the handler throws, so after a nested error
    // the outer handler sees its own place again.
    struct Handling {
        VORJSBRealm& realm;
        HBRef<HBString> outerPlace;
        bool wasHandling;
        ~Handling()
        {
            realm.exceptionPlace = std::move(outerPlace);
            realm.errorRoute.isHandling = wasHandling;
        }
    } handling{*this, std::exchange(exceptionPlace, copyPlace(cx, exception, stack)),
        std::exchange(errorRoute.isHandling, true)};
    called(value);
}
