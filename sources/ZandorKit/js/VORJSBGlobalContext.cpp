/*
 * Creates script contexts or adopts the application's, runs scripts and blocks in them, and turns
 * native data into script values. A context leads to a realm of its thread's engine, and work on
 * that realm starts with a VORJSBEntry, which tests false when the realm can't be used. The value
 * makers share make(), which roots the result and hands failures to the entry. Errors given to
 * handleException go to the realm's report().
 */
#include "ZandorKit/js/VORJSBGlobalContext.h"

#include "Host/Base/HBLog.h"
#include "ZandorKit/js/VORJSBConversionsInternal.h"

#include <js/CompilationAndEvaluation.h>
#include <js/GlobalObject.h>
#include <js/RealmOptions.h>
#include <js/SourceText.h>

constinit HBClass kVORJSBGlobalContextClass{.name = "VORJSBGlobalContext"};

// Contexts

static constexpr JSClass kGlobalClass{
    "global", JSCLASS_GLOBAL_FLAGS, &JS::DefaultGlobalClassOps, nullptr, nullptr, nullptr};

HBRef<VORJSBGlobalContext> VORJSBGlobalContext::context()
{
    auto engine = VORJSBEngine::ofThread();
    ::JSContext* cx = engine->context;
    JS::RealmOptions options;
    // Scripts get WeakRef and FinalizationRegistry, but not the registry's cleanupSome method. The
    // engine collects the cleanup functions in its own list.
    options.creationOptions().setWeakRefsEnabled(JS::WeakRefSpecifier::EnabledWithoutCleanupSome);
    options.behaviors().setClampAndJitterTime(false);
    // Rooted, because setting up the classes allocates and may run the collector.
    JS::RootedObject global(
        cx, JS_NewGlobalObject(cx, &kGlobalClass, nullptr, JS::FireOnNewGlobalHook, options));
    if (!global)
        throw std::bad_alloc();
    // The standard classes go into the entered realm, so this has to come before them. It also
    // stays entered while the VORJSBRealm is created.
    JSAutoRealm entered(cx, global);
    if (!JS::InitRealmStandardClasses(cx))
        throw std::bad_alloc();
    return VORJSBRealm::create(engine, true).contextObject();
}

HBRef<VORJSBGlobalContext> VORJSBGlobalContext::contextWithJSGlobalContext(::JSContext* context)
{
    // Without an entered realm there is no global to attach to, so the answer is null. A thread
    // that already runs another JSContext gets an exception from ofThread instead.
    if (!context || !JS::CurrentGlobalOrNull(context))
        return nullptr;
    auto engine = VORJSBEngine::ofThread(context, false);
    // A global that already has a live realm of ours is used again, so a second call for it adds
    // no second realm.
    VORJSBRealm* known = engine->enteredRealm();
    return (known ? *known : VORJSBRealm::create(engine, false)).contextObject();
}

void VORJSBPrintException(const HBRef<VORJSBValue>& exception)
{
    auto place = exception->context()->exceptionPlace();
    HBConsoleLine(
        HBFormat("JS Exception %@%s", exception, place ? HBFormat(" (%@)", place) : std::string()));
}

VORJSBGlobalContext::VORJSBGlobalContext(VORJSBRealm* realm)
    : engine(realm->engine)
    , realm(realm)
    , defaultHandler(VORJSBPrintException)
{
    ::JSContext* cx = engine->context;
    JS::RootedValue anchor(cx, JS::ObjectValue(*realm->anchor));
    // With isOwn the realm ends when this root is dropped. A realm in the application's engine
    // gets a root that only keeps the anchor.
    root.reset(new VORJSBRoot(*realm, anchor, realm->isOwn));
    std::lock_guard lock(engine->mutex);
    // A bare pointer that holds no reference, which is why the destructor has to take it back.
    realm->bareContext = this;
}

VORJSBGlobalContext::~VORJSBGlobalContext()
{
    // The lock is released at the end of this body, before the members are destroyed. That order
    // matters, as VORJSBRootDeleter may take the same mutex.
    std::lock_guard lock(engine->mutex);
    // Another context may have registered itself for the realm since then, and its entry must
    // stay.
    if (realm && realm->bareContext == this)
        realm->bareContext = nullptr;
}

JSContext* VORJSBGlobalContext::JSContext() const
{
    VORJSBEntry entry(this);
    return entry.cx;
}

void VORJSBGlobalContext::garbageCollect()
{
    // Collects in rounds until the number of known script objects stops falling: a count of 10
    // that drops to 7 and then stays at 7 takes two rounds.
    if (VORJSBEntry entry(this); entry)
        engine->collect();
}

// Current context

HBRef<VORJSBGlobalContext> VORJSBGlobalContext::currentContext()
{
    // known() never starts an engine, so asking on a thread without scripts costs nothing and
    // answers null.
    VORJSBEngine* engine = VORJSBEngine::known();
    return engine && engine->current.realm ? engine->current.realm->contextObject() : nullptr;
}

void VORJSBGlobalContext::setCurrentContext(const HBRef<VORJSBGlobalContext>& context)
{
    VORJSBEngine* engine = VORJSBEngine::known();
    if (context)
        VORJSBEntry entry(context); // on its thread
    // The second field holds a reference, so the context outlives its caller's until the entry is
    // replaced or the engine ends. A null context clears both fields.
    if (engine)
        engine->current = {context ? context->realm : nullptr, context};
}

void VORJSBGlobalContext::executeBlock(
    const std::function<void()>& block, const VORJSBExceptionHandler& handler)
{
    // The block may drop the last outside reference to this context. Declared first, this one goes
    // last, after the scope and the entry.
    HBRef<VORJSBGlobalContext> kept = this;
    VORJSBEntry entry(this);
    // The block is skipped altogether then, which is how evaluateScript comes to answer null.
    if (!entry)
        return;
    if (handler) {
        VORJSBScope scope(*entry.realm, {std::make_shared<VORJSBExceptionHandler>(handler)});
        block();
    } else {
        VORJSBCurrentScope scope(*entry.realm);
        block();
    }
}

HBRef<VORJSBValue> VORJSBGlobalContext::evaluateScript(const HBRef<HBString>& script,
    const HBRef<HBString>& path, const VORJSBExceptionHandler& handler)
{
    HBRef<VORJSBValue> result;
    executeBlock(
        [&] {
            VORJSBEntry entry(this);
            // A missing text is reported inside the block, so that the handler given for this
            // evaluation is already in place.
            if (!script)
                return throwException("%@ is no text in UTF-8", path);
            JS::CompileOptions options(entry.cx);
            // The options only borrow the file name, so path must stay alive until the script has
            // run. Lines count from 1.
            options.setFileAndLine(path ? path->utf8() : nullptr, 1);
            result = VORJSBRun(entry, [&](JS::MutableHandleValue value) {
                JS::SourceText<mozilla::Utf8Unit> text;
                auto utf8 = script->text();
                // Borrowed means that the engine neither copies nor frees these bytes on taking
                // them; the string has to outlast the evaluation.
                return text.init(entry.cx, utf8.data(), utf8.size(), JS::SourceOwnership::Borrowed)
                    && JS::Evaluate(entry.cx, options, text, value);
            });
        },
        handler);
    return result;
}

// Errors

VORJSBExceptionHandler VORJSBGlobalContext::exceptionHandler() const
{
    VORJSBEntry entry(this);
    // Null stands both for a realm without a handler of its own and for one that can't be entered.
    return entry && entry.realm->errorRoute.handler ? *entry.realm->errorRoute.handler : nullptr;
}

void VORJSBGlobalContext::setExceptionHandler(VORJSBExceptionHandler handler)
{
    if (VORJSBEntry entry(this); entry) {
        // A new pointer rather than an assignment through the old one: whoever still shares the
        // old handler keeps it unchanged.
        entry.realm->errorRoute.handler =
            handler ? std::make_shared<VORJSBExceptionHandler>(std::move(handler)) : nullptr;
    }
}

VORJSBExceptionHandler VORJSBGlobalContext::defaultExceptionHandler() const
{
    // Belongs to this context object and not to the realm, so it needs no entry. It starts out as
    // VORJSBPrintException.
    return defaultHandler;
}

void VORJSBGlobalContext::setDefaultExceptionHandler(VORJSBExceptionHandler handler)
{
    defaultHandler = std::move(handler);
}

HBRef<HBString> VORJSBGlobalContext::exceptionPlace() const
{
    VORJSBEntry entry(this);
    return entry ? entry.realm->exceptionPlace : nullptr;
}

void VORJSBGlobalContext::handleException(const HBRef<VORJSBValue>& exception)
{
    VORJSBEntry entry(this);
    if (!entry || !exception)
        return;
    JS::RootedValue value(entry.cx);
    // When the conversion itself fails, its own pending exception is dealt with in place of the
    // given one.
    if (VORJSBToScript(entry.cx, *entry.realm, exception, &value))
        entry.realm->report(value, nullptr);
    else
        entry.fail();
}

void VORJSBGlobalContext::throwException(const HBRef<HBString>& message)
{
    // Builds an Error value and reports it; the message is not thrown as a C++ exception. If no
    // Error can be made, handleException gets null and does nothing.
    handleException(VORJSBErrorFromString(this, message));
}

// Values

// Null in a context whose thread has ended, and after an error.
template <class Function>
static HBRef<VORJSBValue> make(const VORJSBGlobalContext* context, const Function& function)
{
    VORJSBEntry entry(context);
    if (!entry)
        return nullptr;
    JS::RootedValue value(entry.cx);
    // The function fills the rooted value and answers true, or answers false and leaves the
    // failure to entry.fail().
    if (function(entry.cx, *entry.realm, &value))
        return entry.realm->wrap(value);
    entry.fail();
    return nullptr;
}

// Only for values that don't point into the script heap. The argument isn't rooted while make()
// enters the realm, and a collection there could move or free an object.
static HBRef<VORJSBValue> wrap(const VORJSBGlobalContext* context, const JS::Value& simple)
{
    return make(context, [&](::JSContext*, VORJSBRealm&, JS::MutableHandleValue value) {
        value.set(simple);
        return true;
    });
}

HBRef<VORJSBValue> VORJSBGlobalContext::globalValue()
{
    return make(this, [](::JSContext*, VORJSBRealm& realm, JS::MutableHandleValue value) {
        value.setObject(*realm.global);
        return true;
    });
}

HBRef<VORJSBValue> VORJSBGlobalContext::valueWithUndefined()
{
    return wrap(this, JS::UndefinedValue());
}

HBRef<VORJSBValue> VORJSBGlobalContext::valueWithNull()
{
    return wrap(this, JS::NullValue());
}

HBRef<VORJSBValue> VORJSBGlobalContext::valueWithBool(bool value)
{
    return wrap(this, JS::BooleanValue(value));
}

HBRef<VORJSBValue> VORJSBGlobalContext::valueWithNumber(double number)
{
    // NumberValue stores whole numbers that fit as int32: 3.0 becomes the integer 3, while 0.5 and
    // -0.0 stay doubles.
    return wrap(this, JS::NumberValue(number));
}

HBRef<VORJSBValue> VORJSBGlobalContext::valueWithJSValue(uint64_t value)
{
    std::optional<JS::RootedValue> rooted; // before anything can collect
    // A root enters itself into a list of its JSContext, which only the engine's own thread may
    // touch, and only while the engine runs.
    if (engine.get() == VORJSBEngine::known() && engine->isRunning())
        rooted.emplace(engine->context, JS::Value::fromRawBits(value));
    return make(this, [&](::JSContext*, VORJSBRealm&, JS::MutableHandleValue value) {
        value.set(*rooted);
        return true;
    });
}

HBRef<VORJSBValue> VORJSBGlobalContext::valueWithObject(const HBRef<HBObject>& object)
{
    return make(this, [&](::JSContext* cx, VORJSBRealm& realm, JS::MutableHandleValue value) {
        return VORJSBToScript(cx, realm, object, value);
    });
}

HBRef<VORJSBValue> VORJSBGlobalContext::valueWithString(const HBRef<HBString>& string)
{
    return valueWithObject(string);
}

HBRef<VORJSBValue> VORJSBGlobalContext::valueWithDate(const HBRef<HBDate>& date)
{
    return valueWithObject(date);
}

HBRef<VORJSBValue> VORJSBGlobalContext::valueWithEmptyObject()
{
    return make(this, [](::JSContext* cx, VORJSBRealm&, JS::MutableHandleValue value) {
        // A failed allocation becomes a null value here, so isObject() is false and make() takes
        // the error path.
        value.setObjectOrNull(JS_NewPlainObject(cx));
        return value.isObject();
    });
}

HBRef<VORJSBValue> VORJSBGlobalContext::valueWithBlock(VORJSBBlock block)
{
    return make(this, [&](::JSContext* cx, VORJSBRealm& realm, JS::MutableHandleValue value) {
        // The block can be moved out of the capture because make() calls this function at most
        // once.
        value.setObjectOrNull(VORJSBFunctionWithBlock(cx, realm, ""_hb, std::move(block)));
        return value.isObject();
    });
}

HBRef<VORJSBValue> VORJSBGlobalContext::valueWithClass(HBClass& type)
{
    return make(this, [&](::JSContext* cx, VORJSBRealm& realm, JS::MutableHandleValue value) {
        value.setObjectOrNull(VORJSBConstructorFor(cx, realm, type));
        return value.isObject();
    });
}

HBRef<VORJSBValue> VORJSBGlobalContext::valueWithStruct(const HBRef<HBBox>& value)
{
    return make(this, [&](::JSContext* cx, VORJSBRealm& realm, JS::MutableHandleValue script) {
        // False means that encoding failed. True with an undefined value means that the type isn't
        // registered, which gets an error of its own below.
        if (!VORJSBEncodeStruct(cx, realm, value, script))
            return false;
        if (script.isObject())
            return true;
        JS_ReportErrorUTF8(cx, "Unable to encode a struct of type: %s", value->valueType().name());
        return false;
    });
}

HBRef<VORJSBValue> VORJSBErrorFromString(
    const HBRef<VORJSBGlobalContext>& context, const HBRef<HBString>& message)
{
    return make(context, [&](::JSContext* cx, VORJSBRealm&, JS::MutableHandleValue error) {
        // Reporting lets the engine build a real Error object, which is then picked up as a value.
        // The "%s" keeps percent signs in the message from being read as a format.
        JS_ReportErrorUTF8(cx, "%s", message ? message->utf8() : "");
        bool isMade = JS_GetPendingException(cx, error);
        // The error is only wanted as a value; left pending, it would count as thrown.
        JS_ClearPendingException(cx);
        return isMade;
    });
}
