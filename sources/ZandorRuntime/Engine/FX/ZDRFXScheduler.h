#pragma once

#include "ZandorRuntime/Engine/FX/ZDRFXContext.h"

// Which passes a frame has, and in which order they run.

void ZDRFXProcessPasses(ZDREngineContext* context, double time);
// The next frame chooses its passes anew. Any thread may ask for it.
void ZDRFXInvalidatePasses(ZDREngineContext* context);

// Refining a still picture: while jittering is on, each frame is drawn from a slightly other place,
// and the accumulation pass shows the mean of all since the last reset.
bool ZDRFXJitteringSupported(ZDREngineContext* context);
bool ZDRFXGetEnableJittering(ZDREngineContext* context);
void ZDRFXSetEnableJittering(ZDREngineContext* context, bool enable);
void ZDRFXJitteringReset(ZDREngineContext* context);
uint16_t ZDRFXJitteringGetCurrentIteration(ZDREngineContext* context);
uint16_t ZDRFXJitteringGetTotalIterations(); // after which the picture is finished
// Whether frames are shown while they are accumulated.
bool ZDRFXJitteringGetUpdatesMainFrameBuffer(ZDREngineContext* context);
void ZDRFXJitteringSetUpdatesMainFrameBuffer(ZDREngineContext* context, bool updates);
// Frames only show what has been accumulated.
bool ZDRFXGetJitteringPresentationMode(ZDREngineContext* context);
void ZDRFXSetJitteringPresentationMode(ZDREngineContext* context, bool flag);

// For other programs. Not 0 switches the moving half of SMAA off, or shows its edges or weights in
// place of the picture. The next graph reads them.
extern uint8_t ZDRSMAADisableTemporal;
extern uint8_t ZDRSMAAOutputEdges;
extern uint8_t ZDRSMAAOutputWeights;
