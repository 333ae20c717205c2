#pragma once

#include "ZandorRuntime/Core/ZDRCamera.h"

// A word of the class record.
void ZDRCameraResolveModelPath(HBObject* camera, ZDRModelPath path, ZDRModelInfo* result);
