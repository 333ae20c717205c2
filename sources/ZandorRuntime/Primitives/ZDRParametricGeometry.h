#pragma once

#include "ZandorRuntime/Core/ZDRGeometry.h"

extern HBClass kZDRParametricGeometryContextClass;

// A geometry whose mesh is built from a few parameters.
struct ZDRParametricGeometry : ZDRGeometry {
    static constexpr HBClass& kClass = kZDRParametricGeometryContextClass;
};

void ZDRParametricGeometryMaterialDidChange(ZDRParametricGeometry* geometry);
