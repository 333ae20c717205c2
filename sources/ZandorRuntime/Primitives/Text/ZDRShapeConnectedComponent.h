#pragma once

#include "ZandorRuntime/Primitives/Text/ZDRShapeBoundary.h"

// A filled region: an outline and the holes in it.
struct ZDRShapeConnectedComponent {
    std::vector<ZDRShapeBoundary> boundaries; // the outer one first
};
