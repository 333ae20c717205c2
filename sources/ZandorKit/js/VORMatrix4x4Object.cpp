/*
 * Gives scripts a 4 by 4 matrix whose sixteen numbers they read and write as m11 to m44. The table
 * maps these names to places 0 to 15 of one array, row after row. Identity, scale and translation
 * are written into the object itself, while invert() leaves it alone and returns another.
 */
#include "ZandorKit/js/VORMatrix4x4Object.h"

#include "Host/Base/HBFormat.h"

#include <algorithm>

// The index of a name is (row - 1) * 4 + (column - 1): m43 is 3 * 4 + 2 = 14.
template <size_t index> static constexpr VORMember row(HBString* name)
{
    return VORProperty<&VORMatrix4x4Object::get<index>, &VORMatrix4x4Object::set<index>>(name);
}

// clang-format off
static constexpr VORMember kMembers[] = {
    VORMessage<&VORMatrix4x4Object::matrixForJavascript>("constructor"_hb),
    row<0>("m11"_hb), row<1>("m12"_hb), row<2>("m13"_hb), row<3>("m14"_hb),
    row<4>("m21"_hb), row<5>("m22"_hb), row<6>("m23"_hb), row<7>("m24"_hb),
    row<8>("m31"_hb), row<9>("m32"_hb), row<10>("m33"_hb), row<11>("m34"_hb),
    row<12>("m41"_hb), row<13>("m42"_hb), row<14>("m43"_hb), row<15>("m44"_hb),
    VORMessage<&VORMatrix4x4Object::makeIdentity>("makeIdentity"_hb),
    VORMessage<&VORMatrix4x4Object::invert>("invert"_hb),
    VORMessage<&VORMatrix4x4Object::makeScale>("makeScale"_hb),
    VORMessage<&VORMatrix4x4Object::makeTranslation>("makeTranslation"_hb),
};
// clang-format on

constinit VORClass kVORMatrix4x4ObjectClass{
    {.name = "VORTransform", .base = &kVORJSObjectClass, .members = kMembers}};

HBRef<VORMatrix4x4Object> VORMatrix4x4Object::matrixObjectWithMatrix(const HCTransform3D& transform)
{
    auto object = HBCreate<VORMatrix4x4Object>();
    object->value = transform;
    return object;
}

HBRef<VORMatrix4x4Object> VORMatrix4x4Object::matrixForJavascript(const HBRef<HBArray>& numbers)
{
    // The list overwrites the identity from the front: [2] changes m11 alone, and m22, m33 and m44
    // stay 1.
    HCTransform3D transform = kHCTransform3DIdentity;
    // A null list counts as empty, and numbers after the sixteenth are ignored.
    int64_t count = numbers ? std::min<int64_t>(numbers->count(), std::size(transform.m)) : 0;
    for (int64_t i = 0; i < count; i++) {
        // Set anew for each element, so one that VORUnbox leaves unwritten becomes 0 and not the
        // number before it.
        float number = 0;
        VORUnbox(numbers->at(i), &number);
        transform.m[i] = number;
    }
    return matrixObjectWithMatrix(transform);
}

void VORMatrix4x4Object::makeIdentity()
{
    value = kHCTransform3DIdentity;
}

void VORMatrix4x4Object::makeScale(float x, float y, float z)
{
    ZDRMatrix4x4MakeScale(&value, {x, y, z});
}

void VORMatrix4x4Object::makeTranslation(float x, float y, float z)
{
    ZDRMatrix4x4MakeTranslation(&value, {x, y, z});
}

HBRef<VORMatrix4x4Object> VORMatrix4x4Object::invert() const
{
    // Read only when the call below reports success.
    HCTransform3D inverse;
    return matrixObjectWithMatrix(
        ZDRMatrix4x4Invert(value, &inverse) ? inverse : kHCTransform3DIdentity);
}

HBRef<HBString> VORMatrix4x4Object::description() const
{
    const double* m = value.m;
    return HBStringCreateWithFormat("mat4x4{%f %f %f %f\n%f %f %f %f\n%f %f %f %f\n%f %f %f %f}",
        m[0], m[1], m[2], m[3], m[4], m[5], m[6], m[7], m[8], m[9], m[10], m[11], m[12], m[13],
        m[14], m[15]);
}
