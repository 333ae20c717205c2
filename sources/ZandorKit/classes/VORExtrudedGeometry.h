#pragma once

#include "Host/Graphics/HGPath.h"
#include "ZandorKit/classes/VORGeometry.h"

struct ZDRTextParameters;

extern VORClass kVORExtrudedGeometryClass;

// Something flat that has got a depth: a text or a shape. It is centred on z = 0. Its surfaces take
// the geometry's materials in this order: front, back, sides, front chamfer, back chamfer. From
// files it comes back as a plain geometry.
struct VORExtrudedGeometry : VORGeometry {
    static constexpr VORClass& kClass = kVORExtrudedGeometryClass;

    double extrusionDepth() const;
    void setExtrusionDepth(double depth);

    // Rounds the edges, by half the depth at most.
    double chamferRadius() const;
    void setChamferRadius(double radius);
    // From where the side ends, (0, 1), to where the face begins, (1, 0). Null: a quarter circle.
    HBRef<HGPath> chamferProfile() const;
    void setChamferProfile(const HBRef<HGPath>& profile);

    // Longer straight lines are cut, for materials that move vertices. 0: none is.
    double discretizedStraightLineMaxLength() const;
    void setDiscretizedStraightLineMaxLength(double length);

    VORGeometryPrimitiveType primitiveType() const override; // kept, and of no effect
    void setPrimitiveType(VORGeometryPrimitiveType type) override;

    // What has been set counts at once.
    bool getBoundingBoxMin(VORVector3* minimum, VORVector3* maximum) const override;
    bool getBoundingSphereCenter(VORVector3* center, double* radius) const override;

protected:
    using VORGeometry::VORGeometry;

    virtual void getParameters(ZDRTextParameters* parameters) const;
};
