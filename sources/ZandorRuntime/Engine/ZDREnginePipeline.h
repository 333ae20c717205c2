#pragma once

#include "ZandorRuntime/Foundation/ZDRType.h"

struct ZDREngineNotificationQueue;
struct ZDRNode;

extern HBClass kZDREnginePipelineContextClass;

// The engine's view of one scene.
struct ZDREnginePipeline : HBObject {
    static constexpr HBClass& kClass = kZDREnginePipelineContextClass;
};

HBRef<ZDREnginePipeline> ZDREnginePipelineCreate();
void ZDREnginePipelineStartObserving(ZDREnginePipeline* pipeline);
ZDREngineNotificationQueue* ZDREnginePipelineGetNotificationQueue(
    const ZDREnginePipeline* pipeline);
void ZDREnginePipelineRemoveNodeFromRendering(ZDREnginePipeline* pipeline, ZDRNode* node);
void ZDREnginePipelineReset(ZDREnginePipeline* pipeline);
