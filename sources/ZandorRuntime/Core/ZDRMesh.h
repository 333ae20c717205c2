#pragma once

#include "ZandorRuntime/Core/ZDREntity.h"

extern HBClass kZDRMeshContextClass;

struct ZDRMesh : ZDREntity {
    static constexpr HBClass& kClass = kZDRMeshContextClass;
};
