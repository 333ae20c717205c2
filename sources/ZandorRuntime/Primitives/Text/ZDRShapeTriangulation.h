#pragma once

#include "ZandorRuntime/Primitives/Text/ZDRShapeConnectedComponent.h"

// Fills a region with triangles that are as little pointed as its outlines allow, for any number of
// threads at once. Of a vertex only the position counts, and outlines may run in any direction.
// They may touch; vertices at one place become one. Empty when edges cross, when there is nothing
// to fill, and when a coordinate is not finite.
std::vector<ZDRShapeTriangle> ZDRShapeConnectedComponentTriangulate(
    const ZDRShapeConnectedComponent& component);
