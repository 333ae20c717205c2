/*
 * Declares the pass of a technique and the draw instructions it can carry, which the GLSL profile
 * reads to choose a program.
 */
#pragma once

#include "ZandorRuntime/FX/ZDRFXProgram.h"

extern HBClass kZDRFXPassContextClass;

// The order matters: ZDRGLSLProfileEvaluateRendererElement takes passes up to kZDRFXDrawGeometry
// by comparing numbers.
enum ZDRFXDrawInstruction : uint32_t { // the words of documents
    kZDRFXDrawNone = 0,
    kZDRFXDrawGeometry = 1,
    kZDRFXDrawSceneGeometry = 2,
    kZDRFXDrawSceneImage = 3,
    kZDRFXDrawFullScreenQuad = 4,
    kZDRFXDrawFullScreenQuadPlusHalfPixel = 5,
};

// One step of a technique: a program, and what it draws.
struct ZDRFXPass : HBObject {
    static constexpr HBClass& kClass = kZDRFXPassContextClass;

    HBRef<ZDRFXProgram> program;
    // A pass whose instruction was never set still counts as drawing geometry in that comparison.
    ZDRFXDrawInstruction draw = kZDRFXDrawNone;
};

uint32_t ZDRFXPassGetTypeID();
HBRef<ZDRFXPass> ZDRFXPassCreate();
ZDRFXProgram* ZDRFXPassGetProgram(const ZDRFXPass* pass);
void ZDRFXPassSetProgram(ZDRFXPass* pass, ZDRFXProgram* program);
ZDRFXDrawInstruction ZDRFXPassGetDrawInstruction(const ZDRFXPass* pass);
void ZDRFXPassSetDrawInstruction(ZDRFXPass* pass, ZDRFXDrawInstruction instruction);
