#pragma once

#include "ZandorKit/classes/VORGeometry.h"
#include "ZandorRuntime/Primitives/ZDRParameter.h"

struct VORParametricGeometryReserved;

extern VORClass kVORParametricGeometryClass;

// A ready-made shape, centred on the origin and upright, with one white material. Equal shapes
// share their mesh. Sizes that make no shape, such as a radius of 0, show nothing.
//
// In a file it is a plain geometry: it comes back without sizes.
struct VORParametricGeometry : VORGeometry {
    static constexpr VORClass& kClass = kVORParametricGeometryClass;

    VORGeometryPrimitiveType primitiveType() const override;
    void setPrimitiveType(VORGeometryPrimitiveType type) override;

    // What has been set counts at once.
    bool getBoundingBoxMin(VORVector3* minimum, VORVector3* maximum) const override;
    bool getBoundingSphereCenter(VORVector3* center, double* radius) const override;

    HBRef<HBString> description() const override;

protected:
    VORParametricGeometry();

    double size(ZDRParameter parameter) const;
    void setSize(ZDRParameter parameter, double size);
    int64_t count(ZDRParameter parameter) const;
    void setCount(ZDRParameter parameter, int64_t count);

    void copyTo(VORAnimatable* copy) const override;
    void syncPeerModel() override;

private:
    template <class T> void change(ZDRParameter parameter, T value);
};
