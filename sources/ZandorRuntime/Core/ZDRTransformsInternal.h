#pragma once

#include "ZandorRuntime/Core/ZDRTransforms.h"

// A word of the class record.
void ZDRTransformsResolveModelPath(HBObject* transforms, ZDRModelPath path, ZDRModelInfo* result);
