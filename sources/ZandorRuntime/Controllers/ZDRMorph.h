#pragma once

#include "ZandorRuntime/Core/ZDREntity.h"

extern HBClass kZDRMorphContextClass;

// The shapes between which morphers blend, with their weights.
struct ZDRMorph : ZDREntity {
    static constexpr HBClass& kClass = kZDRMorphContextClass;
};
