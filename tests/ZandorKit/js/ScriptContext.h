#pragma once

#include "ZandorKit/Scripts.h"
#include "ZandorKit/js/VORJSBEngineInternal.h"

#include <string>

// A context with the public classes. The collector runs at each call of native code, which finds
// what is kept without a root, unless a test would take too long so.
class ScriptContext {
public:
    explicit ScriptContext(bool collectsAtEachCall = true)
        : context(VORJSBGlobalContext::context())
    {
        kVORJSBCollectsAtEachCall = collectsAtEachCall;
        VORInitializeJavascriptContext(context);
    }
    ~ScriptContext() { kVORJSBCollectsAtEachCall = false; }
    ScriptContext(const ScriptContext&) = delete;

    HBRef<VORJSBValue> evaluate(std::string_view script)
    {
        errors.clear();
        return context->evaluateScript(
            HBStringCreate(script), "test.js"_hb, [this](const HBRef<VORJSBValue>& exception) {
                errors += HBFormat("%@ at %@", exception, context->exceptionPlace());
            });
    }

    // Its result as text, or all errors.
    std::string run(std::string_view script)
    {
        auto result = evaluate(script);
        return errors.empty() && result ? std::string(result->stringValue()->text()) : errors;
    }

    HBRef<VORJSBGlobalContext> context;
    std::string errors;
};
