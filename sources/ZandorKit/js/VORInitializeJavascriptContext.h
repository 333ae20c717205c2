#pragma once

#include "ZandorKit/js/VORJSBGlobalContext.h"

// Gives scripts the public classes, such as VORNode and VORScene, those of colours, vectors and
// animations, and VORTransaction. A second call does nothing, and so does one with a reserved
// pointer.
void VORInitializeJavascriptContext(
    const HBRef<VORJSBGlobalContext>& context, const void* reserved = nullptr);
