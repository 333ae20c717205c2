#pragma once

#include "ZandorRuntime/Model/ZDRModelPath.h"

struct ZDREntity;

// What every entity knows before its own words: "customProperty" with a key, and the uniforms that
// shader modifiers declare. False when the path is neither.
bool ZDRResolveEntityPath(ZDREntity* entity, ZDRModelPath path, ZDRModelInfo* result);

// A value of a ZDRGenericSource, by its number: "[3]", "weights(3)" or "3".
void ZDRResolveSourceIndexPath(HBObject* source, ZDRModelPath path, ZDRModelInfo* result);
