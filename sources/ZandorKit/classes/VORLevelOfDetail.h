#pragma once

#include "ZandorKit/classes/VORObject.h"
#include "ZandorRuntime/Core/ZDRLOD.h"

struct VORGeometry;

extern VORClass kVORLevelOfDetailClass;

// A geometry that stands in for another one when its node is far or small. Never changes.
struct VORLevelOfDetail : VORObject {
    static constexpr VORClass& kClass = kVORLevelOfDetailClass;

    // Drawn up to that projected radius in pixels. It reaches to the corners of the square around
    // the node's bounding sphere.
    static HBRef<VORLevelOfDetail> levelOfDetailWithGeometryScreenSpaceRadius(
        const HBRef<VORGeometry>& geometry, double radius);
    // Drawn from that distance on.
    static HBRef<VORLevelOfDetail> levelOfDetailWithGeometryWorldSpaceDistance(
        const HBRef<VORGeometry>& geometry, double distance);
    static HBRef<VORLevelOfDetail> levelOfDetailWithLODRef(ZDRLOD* levelOfDetail);
    HBRef<VORLevelOfDetail> copy() const { return VORCopy(this); } // shares the runtime's

    HBRef<VORGeometry> geometry() const;
    ZDRLODThresholdType thresholdMode() const;
    double thresholdValue() const;
    double screenSpaceRadius() const;  // 0 when the distance decides
    double worldSpaceDistance() const; // 0 when the radius decides

    HBRef<HBObject> coreObject() const override;
    HBRef<HBString> description() const override;

protected:
    explicit VORLevelOfDetail(ZDRLOD* levelOfDetail);

    HBRef<VORObject> createCopy() const override;
};
