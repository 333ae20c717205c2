#pragma once

#include "ZandorRuntime/Core/ZDREntity.h"

extern HBClass kZDRMaterialContextClass;

struct ZDRMaterial : ZDREntity {
    static constexpr HBClass& kClass = kZDRMaterialContextClass;
};

void ZDRMaterialShadingDidUpdate(ZDRMaterial* material);
