#pragma once

#include "ZandorRuntime/Core/ZDRTransforms.h"

struct ZDRStack;

extern HBClass kZDRTransformsStackContextClass;

// The matrices of nested spaces. Entries stay in their places after a pop and are used again, so
// that pushing allocates nothing in the long run.
struct ZDRTransformsStack : HBObject {
    static constexpr HBClass& kClass = kZDRTransformsStackContextClass;

    HBRef<ZDRStack> stack;
};

uint32_t ZDRTransformsStackGetTypeID();
HBRef<ZDRTransformsStack> ZDRTransformsStackCreate(); // its top is an identity

// The new top starts as the effective matrix of the old one.
void ZDRTransformsStackPush(ZDRTransformsStack* stack);
void ZDRTransformsStackPop(ZDRTransformsStack* stack);
void ZDRTransformsStackReset(ZDRTransformsStack* stack); // the next push starts with an identity

ZDRTransforms* ZDRTransformsStackGetTransforms(const ZDRTransformsStack* stack);
const ZDRMatrix4x4& ZDRTransformsStackGetMatrix4x4(const ZDRTransformsStack* stack);
void ZDRTransformsStackSetTransforms(ZDRTransformsStack* stack, ZDRTransforms* transforms);
void ZDRTransformsStackSetMatrix4x4(ZDRTransformsStack* stack, const ZDRMatrix4x4& matrix);

// top = matrix x top
void ZDRTransformsStackMultTransforms(ZDRTransformsStack* stack, ZDRTransforms* transforms);
void ZDRTransformsStackMultMatrix4x4(ZDRTransformsStack* stack, const ZDRMatrix4x4& matrix);
