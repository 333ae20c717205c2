#pragma once

#include "Host/Base/HBString.h"

struct ZDRRendererContext;

// Compiles and links the texts, either of which may be null, and gives the GL program's name, 0 on
// failure. Each text gets the header of the context's profile, which makes one text serve both,
// unless it is passed unchanged. On failure the error text gets the sources and logs of the stages
// that failed, and the log of the program.
//
// The fragment header of the core profile ends in a declaration. An `#extension` line, which must
// come first, stands between `#if __VERSION__ < 150` and `#endif`.
uint32_t ZDRCreateProgramObject(ZDRRendererContext* context, const HBString* vertexSource,
    const HBString* fragmentSource, bool passUnchanged, HBMutableString* errorString = nullptr);

const char* ZDRGLSLGetTypeName(uint32_t glType);

// Prints the active uniforms and attributes to standard output.
void ZDRGLSLIntrospectProgramObject(ZDRRendererContext* context, uint32_t program);
