#pragma once

#include "Host/Base/HBDate.h"
#include "Host/Base/HBFormat.h"
#include "ZandorKit/js/VORJSBValue.h"

#include <functional>

struct JSContext;
struct VORJSBEngine;

extern HBClass kVORJSBGlobalContextClass;

// A world of scripts: its globals, and the script objects that stand for ours.
//
//   auto context = VORJSBGlobalContext::context();
//   VORInitializeJavascriptContext(context);
//   auto sum = context->evaluateScript("1 + 2"_hb); // sum->numberValue() is 3
//
// It belongs to the thread that has made it, and so do its values: elsewhere their functions throw
// an HBException, but references may be dropped anywhere. It ends with the last reference to it and
// its values, and what its scripts held goes then. When its thread has ended, its values are
// undefined.
//
// A script that never ends hangs its thread. Who wants to end it sets an interrupt callback of the
// engine, to which JSContext() leads.
struct VORJSBGlobalContext : HBObject {
    static constexpr HBClass& kClass = kVORJSBGlobalContextClass;

    static HBRef<VORJSBGlobalContext> context(); // a new one

    // For a program that runs the engine itself: the one of the realm that it has entered, which
    // keeps all its settings. Such a program comes here before context(), since a thread has one
    // engine.
    static HBRef<VORJSBGlobalContext> contextWithJSGlobalContext(::JSContext* context);
    ::JSContext* JSContext() const; // null when its thread has ended

    // Null and a call of the handler when an error ends the script. The path is what errors call
    // the script. A promise that is ready runs before this returns; one that nobody handles is an
    // error, too.
    HBRef<VORJSBValue> evaluateScript(const HBRef<HBString>& script,
        const HBRef<HBString>& path = nullptr, const VORJSBExceptionHandler& handler = nullptr);

    HBRef<VORJSBValue> globalValue();
    void garbageCollect();

    // Errors of scripts
    //
    // They go to the handler in force, or else to the default one, which prints them with their
    // line. While a script calls one of our functions, errors go to that script instead. What fails
    // in a handler is only printed.
    VORJSBExceptionHandler exceptionHandler() const;
    void setExceptionHandler(VORJSBExceptionHandler handler);
    VORJSBExceptionHandler defaultExceptionHandler() const;
    void setDefaultExceptionHandler(VORJSBExceptionHandler handler);
    // File and line of the exception that a handler is called for, such as "Flower.js:3". Null when
    // there is none.
    HBRef<HBString> exceptionPlace() const;
    void handleException(const HBRef<VORJSBValue>& exception);

    // Hands an Error with this message to handleException.
    void throwException(const HBRef<HBString>& message);
    template <class... Arguments>
    void throwException(std::string_view format, const Arguments&... arguments)
    {
        throwException(HBStringCreateWithFormat(format, arguments...));
    }

    // The thread's context while a script calls our functions, and in executeBlock.
    static HBRef<VORJSBGlobalContext> currentContext();
    static void setCurrentContext(const HBRef<VORJSBGlobalContext>& context);
    // Makes it current for as long as the block runs, and the handler the one in force.
    void executeBlock(
        const std::function<void()>& block, const VORJSBExceptionHandler& handler = nullptr);

    // Values of this context

    HBRef<VORJSBValue> valueWithUndefined();
    HBRef<VORJSBValue> valueWithNull();
    HBRef<VORJSBValue> valueWithEmptyObject();
    HBRef<VORJSBValue> valueWithBool(bool value);
    HBRef<VORJSBValue> valueWithNumber(double number);
    HBRef<VORJSBValue> valueWithString(const HBRef<HBString>& string);
    HBRef<VORJSBValue> valueWithDate(const HBRef<HBDate>& date);
    HBRef<VORJSBValue> valueWithBlock(VORJSBBlock block); // a function that calls it
    HBRef<VORJSBValue> valueWithClass(HBClass& type);     // its constructor
    // What a script gets for the object: the same script object each time. Null is undefined.
    HBRef<VORJSBValue> valueWithObject(const HBRef<HBObject>& object);
    // Of a type that VORJSBValue::registerStructType knows.
    template <class T> HBRef<VORJSBValue> valueWithStruct(const T& value)
    {
        return valueWithStruct(HBBoxCreate(value));
    }
    HBRef<VORJSBValue> valueWithStruct(const HBRef<HBBox>& value);
    // The bits of a JS::Value, for a program that runs the engine itself.
    HBRef<VORJSBValue> valueWithJSValue(uint64_t value);

protected:
    friend struct VORJSBRealm;
    friend class VORJSBEntry;

    explicit VORJSBGlobalContext(VORJSBRealm* realm);
    ~VORJSBGlobalContext();

private:
    const std::shared_ptr<VORJSBEngine> engine;
    VORJSBRealm* realm; // null when its thread has ended
    VORJSBRootPointer root;
    VORJSBExceptionHandler defaultHandler;
};

// An Error with this message, which knows the line of the script that has called us.
HBRef<VORJSBValue> VORJSBErrorFromString(
    const HBRef<VORJSBGlobalContext>& context, const HBRef<HBString>& message);
