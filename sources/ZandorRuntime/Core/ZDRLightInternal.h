#pragma once

#include "ZandorRuntime/Core/ZDRLight.h"

// A word of the class record.
void ZDRLightResolveModelPath(HBObject* light, ZDRModelPath path, ZDRModelInfo* result);

// When a gobo gets its first picture or loses the last. Only lights have a use for it.
void ZDRLightGoboDidComeOrGo(HBObject* owner);
