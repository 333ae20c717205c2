/*
 * Wraps plain vector structs as script objects. The template holds the value and does the reading,
 * writing and boxing once for all three sizes; each concrete struct adds its class record, its
 * factories and its text.
 */
#pragma once

#include "ZandorKit/js/VORJSObject.h"

// Declared only, since the signature below needs no more than the name; the code that calls
// transform() has to include the full header.
struct VORMatrix4x4Object;

extern VORClass kVORVector2ObjectClass;
extern VORClass kVORVector3ObjectClass;
extern VORClass kVORVector4ObjectClass;

// The vectors of scripts. Those that they get from a property are copies: a change of one only
// counts when it is assigned again.
template <class T> struct VORVectorObject : VORJSObject {
    T vector() const { return value; }
    void setVector(const T& vector) { value = vector; }

    // component is a pointer to a member of T, such as &ZDRVector2::x, so one template serves x,
    // y, z and w.
    template <auto component> double get() const { return value.*component; }
    template <auto component> void set(double number) { value.*component = number; }

    HBRef<HBObject> hostObject() const override { return HBBoxCreate(value); }

private:
    // The factories fill it through setVector() before they hand the object out.
    T value;
};

struct VORVector2Object : VORVectorObject<ZDRVector2> {
    // Hides the kClass inherited from VORJSObject; without it this type would stand for the common
    // base class.
    static constexpr VORClass& kClass = kVORVector2ObjectClass;
    static HBRef<VORVector2Object> vectorObjectWithVector(const ZDRVector2& vector);
    static HBRef<VORVector2Object> vectorForJavascript(float x, float y);

    HBRef<HBString> description() const override;
};

struct VORVector3Object : VORVectorObject<VORVector3> {
    static constexpr VORClass& kClass = kVORVector3ObjectClass;
    static HBRef<VORVector3Object> vectorObjectWithVector(const VORVector3& vector);
    static HBRef<VORVector3Object> vectorForJavascript(float x, float y, float z);

    float dot(const HBRef<VORVector3Object>& other) const; // null is zero
    float length() const;
    // The point that the transform moves it to.
    HBRef<VORVector3Object> multMatrix4x4(const HBRef<VORMatrix4x4Object>& transform) const;

    HBRef<HBString> description() const override;
};

struct VORVector4Object : VORVectorObject<VORVector4> {
    static constexpr VORClass& kClass = kVORVector4ObjectClass;
    static HBRef<VORVector4Object> vectorObjectWithVector(const VORVector4& vector);
    static HBRef<VORVector4Object> vectorForJavascript(float x, float y, float z, float w);

    HBRef<HBString> description() const override;
};
