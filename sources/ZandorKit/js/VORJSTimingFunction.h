/*
 * Declares an unchanging wrapper round one HCMediaTimingFunction: both factories lead to the
 * constructor that stores it, and hostObject() hands it back.
 */
#pragma once

#include "Host/Compositor/HCMediaTimingFunction.h"
#include "ZandorKit/js/VORJSObject.h"

extern VORClass kVORJSTimingFunctionClass;

// The VORTimingFunction of scripts.
struct VORJSTimingFunction : VORJSObject {
    static constexpr VORClass& kClass = kVORJSTimingFunctionClass;

    static HBRef<VORJSTimingFunction> timingFunctionWithFunction(
        const HBRef<HCMediaTimingFunction>& function);
    // Such as "easeIn".
    static HBRef<VORJSTimingFunction> timingFunctionForJavascript(const HBRef<HBString>& name);

    HBRef<HBObject> hostObject() const override { return function; }

protected:
    explicit VORJSTimingFunction(const HBRef<HCMediaTimingFunction>& function)
        : function(function)
    {
    }

private:
    // Const, so a wrapper that several owners share keeps its curve; another curve needs another
    // wrapper.
    const HBRef<HCMediaTimingFunction> function;
};
