#pragma once

#include "ZandorRuntime/Foundation/ZDRType.h"

extern HBClass kZDRFXDeformerManagerContextClass;

struct ZDRFXDeformerManager : HBObject {
    static constexpr HBClass& kClass = kZDRFXDeformerManagerContextClass;
};

HBRef<ZDRFXDeformerManager> ZDRFXDeformerManagerCreate();
void ZDRFXDeformerManagerApply(ZDRFXDeformerManager* manager); // in each frame
