/*
 * Gives scripts VORTimingFunction: the constructor message takes a name, has the host compositor
 * make the function for it and wraps the result.
 */
#include "ZandorKit/js/VORJSTimingFunction.h"

static constexpr VORMember kMembers[] = {
    VORMessage<&VORJSTimingFunction::timingFunctionForJavascript>("constructor"_hb)};

constinit VORClass kVORJSTimingFunctionClass{
    {.name = "VORTimingFunction", .base = &kVORJSObjectClass, .members = kMembers}};

HBRef<VORJSTimingFunction> VORJSTimingFunction::timingFunctionWithFunction(
    const HBRef<HCMediaTimingFunction>& function)
{
    // A wrapper is made whatever the function is, even null.
    return HBCreate<VORJSTimingFunction>(function);
}

HBRef<VORJSTimingFunction> VORJSTimingFunction::timingFunctionForJavascript(
    const HBRef<HBString>& name)
{
    return timingFunctionWithFunction(HCMediaTimingFunctionCreateWithName(name));
}
