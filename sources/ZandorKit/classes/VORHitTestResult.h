#pragma once

#include "ZandorKit/classes/VORObject.h"

struct VORNode;
struct ZDRHitTestResult;

extern VORClass kVORHitTestResultClass;

// Where a hit test has met a face of a node. An edge belongs to the faces on both sides, and gives
// a result for each. Never changes.
struct VORHitTestResult : VORObject {
    static constexpr VORClass& kClass = kVORHitTestResultClass;

    // In the order given.
    static HBArrayOf<VORHitTestResult> hitTestResultsFromHitTestResultRef(const HBArray* results);

    HBRef<VORNode> node() const;
    int64_t geometryIndex() const;       // of the element of the node's geometry
    int64_t faceIndex() const;           // within that element
    VORVector3 localCoordinates() const; // in the node's space
    VORVector3 worldCoordinates() const;
    VORVector3 localNormal() const;
    VORVector3 worldNormal() const;
    HCTransform3D modelTransform() const; // from the node's space to the world
    ZDRVector2 textureCoordinatesWithMappingChannel(int64_t channel) const;

    HBRef<HBObject> coreObject() const override;
    HBRef<HBString> description() const override;

protected:
    explicit VORHitTestResult(ZDRHitTestResult* result);
};
