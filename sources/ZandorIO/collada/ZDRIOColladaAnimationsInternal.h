#pragma once

#include "ZandorIO/collada/ZDRIOColladaImportInternal.h"
#include "ZandorRuntime/Foundation/ZDRBaseType.h"

struct ZDRAnimationGroup;
struct ZDRKeyframeController;
struct ZDRTransforms;

// What the readers of animations share.

// The keys of a channel, as the document has them.
struct ZDRIOColladaCurve {
    enum Kind : uint8_t { Linear, Step, Bezier, Hermite };

    std::vector<double> times;  // ascending, the first one not above 0
    std::vector<double> values; // as many for each key
    std::vector<Kind> kinds;    // of the ways that begin at the keys
    // A time and a number for each value. Empty when nothing is bent.
    std::vector<double> inTangents, outTangents;

    size_t stride() const { return values.size() / times.size(); }
    bool isBent() const { return !inTangents.empty(); }
    void straighten();
    void convert(double (*change)(double));
    void convertToRadians(size_t component);
    // Whether its numbers go ways that one curve of the runtime can't go together: more than three,
    // or some that take their time differently.
    bool bendsApart() const;
    ZDRIOColladaCurve ofNumber(size_t index) const;
};

// Null, after a warning, when the values aren't of that type.
HBRef<ZDRKeyframeController> ZDRIO_COLLADA_CreateController(
    const ZDRIOColladaCurve& curve, ZDRBaseType type);

// One number of a node's transformation elements, or all of one, in the time of an animation.
struct ZDRIOColladaMovement {
    const ZDRIOColladaTarget* target;
    int component; // of the target's element, -1 for all of them
    ZDRIOColladaCurve curve;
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
