#pragma once

#include "ZandorKit/classes/VORObject.h"

extern VORClass kVORBoundingSphereClass;

// A sphere around something, as scripts see one.
struct VORBoundingSphere : VORObject {
    static constexpr VORClass& kClass = kVORBoundingSphereClass;

    // That of a node or geometry; null when it has none.
    template <class T> static HBRef<VORBoundingSphere> boundingSphereOf(const T* object)
    {
        auto sphere = HBCreate<VORBoundingSphere>();
        return object->getBoundingSphereCenter(&sphere->middle, &sphere->size) ? sphere : nullptr;
    }

    VORVector3 center() const { return middle; }
    void setCenter(const VORVector3& center) { middle = center; }
    double radius() const { return size; }
    void setRadius(double radius) { size = radius; }

    HBRef<HBString> description() const override;

private:
    VORVector3 middle;
    double size = 0;
};
