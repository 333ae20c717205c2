#pragma once

#include "ZandorKit/classes/VOREntityInternal.h"
#include "ZandorKit/classes/VORGeometry.h"

// Of all geometries. Derived classes add theirs.
struct VORGeometryReserved : VOREntityReserved {
    struct Box {
        VORVector3 minimum, maximum;
    };
    std::unique_ptr<Box> fixedBox; // null when there is none
};
