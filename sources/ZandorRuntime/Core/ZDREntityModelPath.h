#pragma once

#include "ZandorRuntime/Model/ZDRModelPath.h"

struct ZDREntity;

// What every entity knows before its own words: "customProperty" with a key, and the uniforms that
// shader modifiers declare. False when the path is neither.
bool ZDRResolveEntityPath(ZDREntity* entity, ZDRModelPath path, ZDRModelInfo* result);
