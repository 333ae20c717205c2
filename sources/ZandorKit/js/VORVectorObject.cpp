/*
 * Gives scripts vectors of two, three and four components. Each class has a table that joins
 * component names to the accessors of the shared template, and a constructor message that passes
 * plain numbers on to vectorObjectWithVector(), where create() makes the object and fills it. Only
 * the vector of three has arithmetic as well: dot() and length() share dotProduct(), and
 * multMatrix4x4() takes its transform from a matrix object.
 */
#include "ZandorKit/js/VORVectorObject.h"

#include "Host/Base/HBFormat.h"
#include "ZandorKit/js/VORMatrix4x4Object.h"

#include <cmath>

// The object is made empty and filled afterwards, so T must be constructible without arguments and
// have a setVector() that takes this vector.
template <class T> static HBRef<T> create(const auto& vector)
{
    auto object = HBCreate<T>();
    object->setVector(vector);
    return object;
}

// component is a pointer to a member, fixed at compile time, so each row gets a getter and a
// setter of its own.
template <class T, auto component> static constexpr VORMember row(HBString* name)
{
    return VORProperty<&T::template get<component>, &T::template set<component>>(name);
}

// Two components

static constexpr VORMember kMembers2[] = {
    VORMessage<&VORVector2Object::vectorForJavascript>("constructor"_hb),
    row<VORVector2Object, &ZDRVector2::x>("x"_hb),
    row<VORVector2Object, &ZDRVector2::y>("y"_hb),
};

constinit VORClass kVORVector2ObjectClass{
    {.name = "VORVector2", .base = &kVORJSObjectClass, .members = kMembers2}};

HBRef<VORVector2Object> VORVector2Object::vectorObjectWithVector(const ZDRVector2& vector)
{
    return create<VORVector2Object>(vector);
}

HBRef<VORVector2Object> VORVector2Object::vectorForJavascript(float x, float y)
{
    return vectorObjectWithVector({x, y});
}

HBRef<HBString> VORVector2Object::description() const
{
    return HBStringCreateWithFormat("vec2{%f %f}", vector().x, vector().y);
}

// Three components

static constexpr VORMember kMembers3[] = {
    VORMessage<&VORVector3Object::vectorForJavascript>("constructor"_hb),
    row<VORVector3Object, &VORVector3::x>("x"_hb),
    row<VORVector3Object, &VORVector3::y>("y"_hb),
    row<VORVector3Object, &VORVector3::z>("z"_hb),
    VORMessage<&VORVector3Object::dot>("dot"_hb),
    VORMessage<&VORVector3Object::multMatrix4x4>("multMatrix4x4"_hb),
    VORMessage<&VORVector3Object::length>("length"_hb),
};

constinit VORClass kVORVector3ObjectClass{
    {.name = "VORVector3", .base = &kVORJSObjectClass, .members = kMembers3}};

HBRef<VORVector3Object> VORVector3Object::vectorObjectWithVector(const VORVector3& vector)
{
    return create<VORVector3Object>(vector);
}

HBRef<VORVector3Object> VORVector3Object::vectorForJavascript(float x, float y, float z)
{
    return vectorObjectWithVector({x, y, z});
}

// Adds the x and y products first and z last. Floating point sums depend on their order, so
// another one could change the last digits. (1, 2, 3) and (4, 5, 6) give 18 + (4 + 10) = 32.
static double dotProduct(const VORVector3& a, const VORVector3& b)
{
    return a.z * b.z + (a.x * b.x + a.y * b.y);
}

float VORVector3Object::dot(const HBRef<VORVector3Object>& other) const
{
    return other ? float(dotProduct(vector(), other->vector())) : 0;
}

// The root of the vector's product with itself: (3, 4, 0) gives 0 + (9 + 16) = 25 and so 5.
// Nothing is cached, so it follows every change of a component.
float VORVector3Object::length() const
{
    return float(std::sqrt(dotProduct(vector(), vector())));
}

HBRef<VORVector3Object> VORVector3Object::multMatrix4x4(
    const HBRef<VORMatrix4x4Object>& transform) const
{
    // Starts as a copy, so that without a transform the result is a new vector with the same
    // numbers. This object itself is never changed.
    VORVector3 moved = vector();
    if (transform)
        ZDRVector3MultMatrix4x4(vector(), transform->transform(), &moved);
    return vectorObjectWithVector(moved);
}

HBRef<HBString> VORVector3Object::description() const
{
    return HBStringCreateWithFormat("vec3{%f %f %f}", vector().x, vector().y, vector().z);
}

// Four components

static constexpr VORMember kMembers4[] = {
    VORMessage<&VORVector4Object::vectorForJavascript>("constructor"_hb),
    row<VORVector4Object, &VORVector4::x>("x"_hb),
    row<VORVector4Object, &VORVector4::y>("y"_hb),
    row<VORVector4Object, &VORVector4::z>("z"_hb),
    row<VORVector4Object, &VORVector4::w>("w"_hb),
};

constinit VORClass kVORVector4ObjectClass{
    {.name = "VORVector4", .base = &kVORJSObjectClass, .members = kMembers4}};

HBRef<VORVector4Object> VORVector4Object::vectorObjectWithVector(const VORVector4& vector)
{
    return create<VORVector4Object>(vector);
}

HBRef<VORVector4Object> VORVector4Object::vectorForJavascript(float x, float y, float z, float w)
{
    return vectorObjectWithVector({x, y, z, w});
}

HBRef<HBString> VORVector4Object::description() const
{
    return HBStringCreateWithFormat(
        "vec4{%f %f %f %f}", vector().x, vector().y, vector().z, vector().w);
}
