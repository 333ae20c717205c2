#pragma once

#include "ZandorRuntime/Core/ZDRGeometry.h"

extern HBClass kZDRFloorContextClass;

// An endless plane that can reflect the scene.
struct ZDRFloor : ZDRGeometry {
    static constexpr HBClass& kClass = kZDRFloorContextClass;

    // Set by the floor's effect pass when it draws a mirrored picture of the scene.
    uint8_t hasReflectionPass = 0;
};

float ZDRFloorGetReflectionFallOffEnd(const ZDRFloor* floor); // a distance; 0: no falloff
