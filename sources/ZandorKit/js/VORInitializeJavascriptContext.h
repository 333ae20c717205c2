#pragma once

#include "ZandorKit/js/VORJSBGlobalContext.h"

// Gives scripts the public classes, such as VORNode and VORScene, those of colours, vectors and
// animations, and VORTransaction. A second call does nothing, and so does one with a reserved
// pointer.
//
// Object.getOwnPropertyNames(VORNode.prototype) lists what scripts can use. Other names, such as
// constraints or shaderModifiers, silently become members of the script's own object; VORJSBClass
// exposes more. Constants are texts of their own name, as "VORLightingModelConstant"; types of
// lights are "ambient", "directional", "omni", "spot" and "rim". The console and timers are the
// application's.
void VORInitializeJavascriptContext(
    const HBRef<VORJSBGlobalContext>& context, const void* reserved = nullptr);
