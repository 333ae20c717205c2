#pragma once

#include "ZandorRuntime/Core/ZDRTransforms.h"

#include <vector>

extern HBClass kZDRTransformsArrayContextClass;

// The transformation elements of a node in a document: moves, turns, scales and matrices, in their
// order. Animations find single ones by their names.
struct ZDRTransformsArray : HBObject {
    static constexpr HBClass& kClass = kZDRTransformsArrayContextClass;

    std::vector<HBRef<ZDRTransforms>> transforms;
    HBRef<HBMutableDictionary> transformsByIdentifier = HBMutableDictionaryCreate();
};

uint32_t ZDRTransformsArrayGetTypeID();
HBRef<ZDRTransformsArray> ZDRTransformsArrayCreate();
// The identifier may be null. The first of a name keeps it.
void ZDRTransformsArrayAppendTransforms(
    ZDRTransformsArray* array, ZDRTransforms* transforms, HBString* identifier);
ZDRTransforms* ZDRTransformsArrayGetTransformsWithIdentifier(
    const ZDRTransformsArray* array, const HBString* identifier);
ZDRTransforms* ZDRTransformsArrayGetTransformsAtIndex(
    const ZDRTransformsArray* array, int64_t index);
int64_t ZDRTransformsArrayGetTransformsCount(const ZDRTransformsArray* array);
// The node's matrix: the last element acts first.
ZDRMatrix4x4 ZDRTransformsArrayEval(const ZDRTransformsArray* array);
