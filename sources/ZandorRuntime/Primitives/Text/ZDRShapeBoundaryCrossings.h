#pragma once

#include "ZandorRuntime/Primitives/Text/ZDRShapeBoundary.h"

// Leaves out the outlines that cross or touch themselves. True when any cross or touch each other.
bool ZDRShapeResolveSelfIntersectingBoundaries(std::vector<ZDRShapeBoundary>* boundaries);
