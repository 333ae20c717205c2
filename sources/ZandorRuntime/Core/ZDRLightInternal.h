#pragma once

#include "ZandorRuntime/Core/ZDRLight.h"

// A word of the class record.
void ZDRLightResolveModelPath(HBObject* light, ZDRModelPath path, ZDRModelInfo* result);
