#pragma once

#include "ZandorRuntime/Foundation/ZDRType.h"

extern HBClass kZDREngineNotificationQueueContextClass;

// What has changed in a scene since the last frame. Any thread may add to it.
struct ZDREngineNotificationQueue : HBObject {
    static constexpr HBClass& kClass = kZDREngineNotificationQueueContextClass;
};

void ZDREngineNotificationQueueEnqueueEvent(
    ZDREngineNotificationQueue* queue, int32_t code, HBObject* entity, HBString* key);
