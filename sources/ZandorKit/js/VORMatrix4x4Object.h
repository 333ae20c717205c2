#pragma once

#include "ZandorKit/js/VORJSObject.h"

extern VORClass kVORMatrix4x4ObjectClass;

// The VORTransform of scripts, the identity to begin with. m41, m42 and m43 are its translation.
struct VORMatrix4x4Object : VORJSObject {
    static constexpr VORClass& kClass = kVORMatrix4x4ObjectClass;

    static HBRef<VORMatrix4x4Object> matrixObjectWithMatrix(const HCTransform3D& transform);
    // Row by row. What is missing is that of the identity.
    static HBRef<VORMatrix4x4Object> matrixForJavascript(const HBRef<HBArray>& numbers);

    HCTransform3D transform() const { return value; }
    void setTransform(const HCTransform3D& transform) { value = transform; }
    template <size_t index> double get() const { return value.m[index]; }
    template <size_t index> void set(double number) { value.m[index] = number; }

    void makeIdentity();
    void makeScale(float x, float y, float z);
    void makeTranslation(float x, float y, float z);
    HBRef<VORMatrix4x4Object> invert() const; // a new one; the identity when there is no inverse

    HBRef<HBObject> hostObject() const override { return HBBoxCreate(value); }
    HBRef<HBString> description() const override;

private:
    HCTransform3D value = kHCTransform3DIdentity;
};
