#pragma once

#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"

struct ZDRFXGLSLProgram;
struct ZDRRendererElementProgramHashCode;

// Makes the program that draws all elements with this hash code: the uber shader with what they
// need and nothing else, the code of their lights, and their shader modifiers at their places.
HBRef<ZDRFXGLSLProgram> ZDRUberShaderCreateProgram(
    ZDRRendererContextProfile profile, const ZDRRendererElementProgramHashCode* hashCode);
