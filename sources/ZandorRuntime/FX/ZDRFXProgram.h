#pragma once

#include "ZandorRuntime/Core/ZDREntity.h"
#include "ZandorRuntime/FX/ZDRFXProgramDelegate.h"

extern HBClass kZDRFXProgramContextClass;

enum ZDRFXProgramProfile : uint32_t {
    kZDRFXProgramProfileCommon = 0, // GLSL that the engine has made for a common profile
    kZDRFXProgramProfileGLSL = 1,
    kZDRFXProgramProfileOpenCL = 2,
};

// What all descriptions of programs begin with. Each is built before it reaches a renderer, which
// makes the program objects of it. Its end is announced with kZDRNotificationProgramWillDie.
struct ZDRFXProgram : ZDREntity {
    static constexpr HBClass& kClass = kZDRFXProgramContextClass;

    ZDRFXProgramProfile profile = kZDRFXProgramProfileCommon;
    bool isOpaque = true;         // unless the delegate has a say
    bool isClientProgram = false; // its texts are compiled as they stand, without a header
    bool hasStandIn = true;       // the default program draws in its place when GL refuses it
    HBRef<ZDRFXProgramDelegate> delegate;
};

void ZDRFXProgramInitialize(ZDRFXProgram* program); // makes it opaque
ZDRFXProgramProfile ZDRFXProgramGetProfile(const ZDRFXProgram* program);
void ZDRFXProgramSetProfile(ZDRFXProgram* program, ZDRFXProgramProfile profile);
ZDRFXProgramDelegate* ZDRFXProgramGetDelegate(const ZDRFXProgram* program);
void ZDRFXProgramSetDelegate(ZDRFXProgram* program, ZDRFXProgramDelegate* delegate);
bool ZDRFXProgramIsClientProgram(const ZDRFXProgram* program);
void ZDRFXProgramSetClientProgram(ZDRFXProgram* program, bool flag);
bool ZDRFXProgramIsOpaque(const ZDRFXProgram* program);
void ZDRFXProgramSetOpaque(ZDRFXProgram* program, bool flag);
