#pragma once

#include "ZandorKit/classes/VOREntity.h"

struct ZDRGeometry;

extern VORClass kVORGeometryClass;

// What a node draws.
struct VORGeometry : VOREntity {
    static constexpr VORClass& kClass = kVORGeometryClass;

    static HBRef<VORGeometry> geometry();
    static HBRef<VORGeometry> geometryWithGeometryRef(ZDRGeometry* geometry); // that stands for it
    HBRef<ZDRGeometry> geometryRef() const;
    void setGeometryRef(ZDRGeometry* geometry); // puts another one in its place
    HBRef<VORGeometry> presentationGeometry() const;
    HBRef<VORGeometry> copy() const { return VORCopy(this); }

    // The bounding volumes. False, with nothing written, when there is none; outputs may be null. A
    // fixed box takes the place of the computed one, and null removes it.
    virtual bool getBoundingBoxMin(VORVector3* minimum, VORVector3* maximum) const;
    void setBoundingBoxMin(const VORVector3* minimum, const VORVector3* maximum);
    virtual bool getBoundingSphereCenter(VORVector3* center, double* radius) const;

protected:
    VORGeometry();
    explicit VORGeometry(std::unique_ptr<VORObjectReserved> reserved); // for derived classes
};
