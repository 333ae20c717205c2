#pragma once

#include "ZandorRuntime/Core/ZDREntity.h"

extern HBClass kZDRFXProgramContextClass;

// The base of effect programs.
struct ZDRFXProgram : ZDREntity {
    static constexpr HBClass& kClass = kZDRFXProgramContextClass;
};
