#pragma once

#include "ZandorRuntime/Primitives/Text/ZDRShapeConnectedComponent.h"

// Moves all edges of a region inwards at the same speed, as far as the radius, and notes in each
// vertex where it comes to and how far its edges have moved. Vertices that meet go on as one. All
// stop where an edge runs into the one across. Vertices that share their place with others stay.
void ZDRShapeConnectedComponentSkeletonize(ZDRShapeConnectedComponent& component, double radius);

// The way of a vertex between two meetings.
struct ZDRStraightSkeletonArc {
    ZDRVector2 start, end;
};
std::vector<ZDRStraightSkeletonArc> ZDRShapeConnectedComponentSkeletonizationCreateArcs(
    const ZDRShapeConnectedComponent& component, double radius);
