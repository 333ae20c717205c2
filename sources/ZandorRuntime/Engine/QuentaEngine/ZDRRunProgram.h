#pragma once

#include "ZandorRuntime/Core/ZDREffectSlot.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgram.h"

enum ZDRRendererContextProfile : uint32_t;

extern HBClass kZDRRunProgramContextClass;

// What the engine's programs have for each element. The colours are those of the effect properties,
// in their order.
enum ZDRRunValue : int32_t {
    kZDRRunModelViewProjection = 0, // four texels
    kZDRRunModelView = 1,           // four
    kZDRRunNormal = 2,              // three: the last column counts for places only
    kZDRRunOrientation = 3,         // one, as all that follow
    kZDRRunFirstColor = 4,
    kZDRRunValueCount = kZDRRunFirstColor + kZDREffectPropertyNormal,
};
constexpr uint32_t kZDRRunMatrices = (1 << kZDRRunOrientation) - 1; // the bits of those before
constexpr int32_t kZDRRunMostTexels = 4 + 4 + 3 + (kZDRRunValueCount - kZDRRunOrientation);

// Does what a generated program does, for as many elements as one call to GL has instances. What is
// a uniform there comes from the texture `u_run`, where the elements stand one after the other,
// each with its values in their order. The uniform `u_runStart` tells which is the call's first.
struct ZDRRunProgram : HBObject {
    static constexpr HBClass& kClass = kZDRRunProgramContextClass;

    HBRef<ZDRFXGLSLProgram> program; // null: GL has refused it
    uint32_t values = 0;             // a bit for each ZDRRunValue that it reads
    int32_t texelCount = 0;          // of an element
};

// That of a generated program, which keeps it. Made at the first call, with the same profile.
ZDRRunProgram* ZDRRunProgramOf(ZDRFXGLSLProgram* program, ZDRRendererContextProfile profile);
