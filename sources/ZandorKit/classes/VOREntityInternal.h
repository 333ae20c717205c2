#pragma once

#include "ZandorKit/classes/VORAnimatableInternal.h"
#include "ZandorKit/classes/VOREntity.h"

struct VOREntityReserved : VORAnimatableReserved {
    HBRef<HBString> name;
    HBRef<HBMutableDictionary> valuesForUndefinedKeys; // null until there is one
};
