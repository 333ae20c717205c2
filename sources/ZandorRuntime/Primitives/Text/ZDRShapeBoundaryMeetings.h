#pragma once

#include "ZandorRuntime/Primitives/Text/ZDRShapeBoundary.h"

// Which outlines cross or touch each other.
struct ZDRShapeBoundaryMeetings {
    std::vector<bool> withItself; // for each outline
    bool withOthers = false;
};
ZDRShapeBoundaryMeetings ZDRShapeBoundariesFindMeetings(
    const std::vector<ZDRShapeBoundary>& boundaries);
