#pragma once

#include "ZandorIO/collada/ZDRIOColladaImportInternal.h"
#include "ZandorIO/collada/ZDRIOColladaKeysInternal.h"
#include "ZandorRuntime/Foundation/ZDRBaseType.h"

struct ZDRAnimationGroup;
struct ZDRKeyframeController;
struct ZDRTransforms;

// What the readers of animations share.

// Whether its numbers go ways that one curve of the runtime can't go together: more than three, or
// some that take their time differently.
bool ZDRIO_COLLADA_BendsApart(const ZDRIOCollada::Keys& keys);

// Null, after a warning, when the values aren't of that type.
HBRef<ZDRKeyframeController> ZDRIO_COLLADA_CreateController(
    const ZDRIOCollada::Keys& keys, ZDRBaseType type);

// One number of a node's transformation elements, or all of one, in the time of an animation.
struct ZDRIOColladaMovement {
    const ZDRIOColladaTarget* target;
    int component; // of the target's element, -1 for all of them
    ZDRIOCollada::Keys keys;
    ZDRAnimationGroup* group; // which plays it
};
using ZDRIOColladaMovements = std::vector<ZDRIOColladaMovement>;

// The letter of the axis, or none for any other one.
char ZDRIO_COLLADA_GetRotationAxis(daeElement* rotation);

// Whether the node's own translation, rotation and scale can be driven one by one. `resting` is the
// node's transform.
bool ZDRIO_COLLADA_CanMoveByParts(
    daeElement* node, ZDRTransforms* resting, const ZDRIOColladaMovements& movements);
// All movements together, as matrices of the node. Null, after a warning, when they take too long.
HBRef<ZDRKeyframeController> ZDRIO_COLLADA_CreateSampledController(
    domNode* node, const ZDRIOColladaMovements& movements, ZDRIOColladaImport& import);
