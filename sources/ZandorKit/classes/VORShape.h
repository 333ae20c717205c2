#pragma once

#include "ZandorKit/classes/VORExtrudedGeometry.h"

struct ZDRShapeGeometry;

extern VORClass kVORShapeClass;

enum class VORChamferMode : int32_t { Both, Front, Back };

// A path as a solid. Outlines inside others are holes, and an outline that crosses itself is left
// out. Curves are as smooth as the path's flatness says.
struct VORShape : VORExtrudedGeometry {
    static constexpr VORClass& kClass = kVORShapeClass;

    static HBRef<VORShape> shape();
    static HBRef<VORShape> shapeWithPath(const HBRef<HGPath>& path, double extrusionDepth);
    static HBRef<VORShape> shapeWithGeometryRef(ZDRShapeGeometry* geometry); // that stands for it
    HBRef<VORShape> copy() const { return VORCopy(this); }

    HBRef<HGPath> path() const; // a copy
    void setPath(const HBRef<HGPath>& path);

    VORChamferMode chamferMode() const;
    void setChamferMode(VORChamferMode mode);

    HBRef<HBString> description() const override;

protected:
    VORShape();
    void getParameters(ZDRTextParameters* parameters) const override;
};
