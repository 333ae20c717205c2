#pragma once

#include "Host/Base/HBException.h"
#include "Host/Base/HBFunctionRef.h"
#include "ZandorKit/js/VORJSBRealmInternal.h"

#include <js/CallArgs.h>
#include <js/Exception.h>
#include <js/Object.h>
#include <js/Realm.h>

#include <optional>

// Enters the realm of a context, for all that its thread does with it from outside. False when the
// thread has ended; an HBException on another thread.
class VORJSBEntry {
public:
    explicit VORJSBEntry(const VORJSBGlobalContext* context);
    explicit VORJSBEntry(const VORJSBValue* value);
    explicit operator bool() const { return cx; }
    static bool isPossible(const VORJSBValue* value); // false on another thread

    // The pending exception goes where errors go. Without one the application has ended the script.
    void fail();

    JS::HandleValue value() const { return *given; } // the one it was made with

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

// Makes a realm the current one, and gives back what was current before.
class VORJSBCurrentScope {
public:
    explicit VORJSBCurrentScope(VORJSBRealm& realm)
        : realm(realm)
        , outerCurrent(std::exchange(realm.engine->current, {&realm, nullptr}))
    {
    }
    ~VORJSBCurrentScope() { realm.engine->current = std::move(outerCurrent); }
    VORJSBCurrentScope(const VORJSBCurrentScope&) = delete;
    VORJSBCurrentScope& operator=(const VORJSBCurrentScope&) = delete;

protected:
    VORJSBRealm& realm;

private:
    VORJSBEngine::Current outerCurrent;
};

// The same with another way for errors.
class VORJSBScope : VORJSBCurrentScope {
public:
    VORJSBScope(VORJSBRealm& realm, VORJSBErrorRoute route)
        : VORJSBCurrentScope(realm)
        , outerRoute(std::exchange(realm.errorRoute, std::move(route)))
    {
    }
    ~VORJSBScope() { realm.errorRoute = std::move(outerRoute); }

private:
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
