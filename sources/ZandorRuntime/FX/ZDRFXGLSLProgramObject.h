#pragma once

#include "ZandorRuntime/Engine/ResourceManager/ZDRVRAMResource.h"

extern HBClass kZDRFXGLSLProgramObjectContextClass;

// A linked GL program.
struct ZDRFXGLSLProgramObject : ZDRVRAMResource {
    static constexpr HBClass& kClass = kZDRFXGLSLProgramObjectContextClass;

    int64_t attachCount = 1; // effect programs that share it, because their texts are the same
};

uint32_t ZDRFXGLSLProgramObjectGetTypeID();
HBRef<ZDRFXGLSLProgramObject> ZDRFXGLSLProgramObjectCreateWithProgramID(uint32_t program);
uint32_t ZDRFXGLSLProgramObjectGetProgramID(const ZDRFXGLSLProgramObject* object);
