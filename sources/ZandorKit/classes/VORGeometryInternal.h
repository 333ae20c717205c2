#pragma once

#include "ZandorKit/classes/VOREdgeAntialiasingOptions.h"
#include "ZandorKit/classes/VORGeometry.h"
#include "ZandorKit/materials/VORShadableHelperInternal.h"

#include <memory>
#include <optional>

struct ZDRMesh;

// Of all geometries. Derived classes add theirs.
struct VORGeometryReserved : VORShadableReserved {
    struct Box {
        VORVector3 minimum, maximum;
    };
    std::unique_ptr<Box> fixedBox;                            // null when there is none
    std::optional<std::vector<HBRef<VORMaterial>>> materials; // none until they are asked for
    HBArrayOf<VORLevelOfDetail> levelsOfDetail;               // as the application gave them
    HBRef<VOREdgeAntialiasingOptions> edgeAntialiasing;       // null until it is asked for
};
