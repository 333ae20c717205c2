#pragma once

#include "ZandorRuntime/Core/ZDRGeometry.h"

extern HBClass kZDRFloorContextClass;

// An endless plane that can reflect the scene. Its own mesh is a square, which whoever draws the
// reflection stretches to the horizon.
struct ZDRFloor : ZDRGeometry {
    static constexpr HBClass& kClass = kZDRFloorContextClass;

    float reflectivity = 0.25f;       // 0: no reflection
    float reflectionBlur = 0;         // only kept
    float reflectionFallOffStart = 0; // distances from the floor
    float reflectionFallOffEnd = 0;   // 0: it reaches without end
    float reflectionJittering = 0.2f; // by a normal map
};

uint32_t ZDRFloorGetTypeID();
HBRef<ZDRFloor> ZDRFloorCreate();

float ZDRFloorGetReflectivity(const ZDRFloor* floor);
float ZDRFloorGetReflectionBlur(const ZDRFloor* floor);
float ZDRFloorGetReflectionFallOffStart(const ZDRFloor* floor);
float ZDRFloorGetReflectionFallOffEnd(const ZDRFloor* floor);
float ZDRFloorGetReflectionJittering(const ZDRFloor* floor);

// A step from or to 0 makes the engine choose its passes anew, except for the blur.
void ZDRFloorSetReflectivity(ZDRFloor* floor, float reflectivity);
void ZDRFloorSetReflectionBlur(ZDRFloor* floor, float blur);
void ZDRFloorSetReflectionFallOffStart(ZDRFloor* floor, float distance);
void ZDRFloorSetReflectionFallOffEnd(ZDRFloor* floor, float distance);
void ZDRFloorSetReflectionJittering(ZDRFloor* floor, float jittering);

// A flat box of twice that size, across the up axis of the floor's scene.
bool ZDRFloorGetBoundingBoxWithExtent(
    ZDRFloor* floor, ZDRVector3* minimum, ZDRVector3* maximum, double extent);

// The geometry list of an archive belongs to a floor when it has one of a floor's own words.
bool ZDRFloorIsInPropertyList(HBObject* list);
