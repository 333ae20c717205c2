#pragma once

#include "ZandorIO/ZDRLibrary.h"
#include "ZandorKit/classes/VORAnimatableInternal.h"
#include "ZandorKit/classes/VORNode.h"
#include "ZandorKit/classes/VORScene.h"
#include "ZandorKit/materials/VORMaterialProperty.h"

struct VORSceneReserved : VORAnimatableReserved {
    HBRef<VORNode> rootNode; // null until it is asked for
    HBRef<VORMaterialProperty> background;
    HBRef<ZDRLibrary> library;
    HBRef<HBMutableDictionary> userAttributes; // null when there are none
};
