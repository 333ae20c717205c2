#pragma once

#include "ZandorRuntime/Core/ZDREntity.h"

struct ZDRGeometry;

extern HBClass kZDRLODContextClass;

enum ZDRLODThresholdType : int32_t {
    kZDRLODWorldSpaceDistance = 0, // drawn from that distance on
    kZDRLODScreenSpaceRadius = 1,  // drawn up to that projected radius
};

// A geometry that stands in for another one when its node is far or small.
struct ZDRLOD : ZDREntity {
    static constexpr HBClass& kClass = kZDRLODContextClass;

    HBRef<ZDRGeometry> geometry;
    double threshold = 0;
    ZDRLODThresholdType thresholdType = kZDRLODWorldSpaceDistance;
};

uint32_t ZDRLODGetTypeID();
HBRef<ZDRLOD> ZDRLODCreate(ZDRGeometry* geometry, ZDRLODThresholdType type, double threshold);
ZDRGeometry* ZDRLODGetEntity(const ZDRLOD* lod);
double ZDRLODGetThreshold(const ZDRLOD* lod);
ZDRLODThresholdType ZDRLODGetThresholdType(const ZDRLOD* lod);
