// The archive forms of vectors, colours and matrices.

#include "ZandorRuntime/Foundation/ZDRError.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Foundation/ZDRPropertyList.h"
#include "ZandorRuntime/Math/ZDRColor4.h"
#include "ZandorRuntime/Math/ZDRMatrix4x4.h"

// Treats the value as a plain run of doubles and takes their number from its size, so a matrix of
// 16 doubles gives a list of 16. This holds only for types made of nothing but doubles; any other
// member would be read as a number or upset the count.
template <class Value> static HBRef<HBArray> copyPropertyList(const Value* value)
{
    if (!value)
        return nullptr;
    return ZDRCreatePropertyListFromZDRFloatBuffer(
        reinterpret_cast<const double*>(value), sizeof(Value) / sizeof(double));
}

// Reads into a copy, so that a list with a bad element changes nothing.
template <class Value>
static bool initWithPropertyList(Value* value, HBObject* list, HBRef<HBError>* error)
{
    // A missing value or list gives false without touching `error`, unlike the colour reader
    // below.
    if (!value || !list)
        return false;
    Value read = *value;
    if (!ZDRInitZDRFloatArrayWithPropertyList(
            list, reinterpret_cast<double*>(&read), sizeof(Value) / sizeof(double), error))
        return false;
    *value = read;
    return true;
}

HBRef<HBArray> ZDRVector3CopyPropertyList(const ZDRVector3* vector)
{
    return copyPropertyList(vector);
}

bool ZDRVector3InitWithPropertyList(
    ZDRVector3* vector, HBObject* list, HBDictionary*, HBRef<HBError>* error)
{
    return initWithPropertyList(vector, list, error);
}

HBRef<HBArray> ZDRVector4CopyPropertyList(const ZDRVector4* vector)
{
    return copyPropertyList(vector);
}

bool ZDRVector4InitWithPropertyList(
    ZDRVector4* vector, HBObject* list, HBDictionary*, HBRef<HBError>* error)
{
    return initWithPropertyList(vector, list, error);
}

HBRef<HBArray> ZDRMatrix4x4CopyPropertyList(const ZDRMatrix4x4* m)
{
    return copyPropertyList(m);
}

bool ZDRMatrix4x4InitWithPropertyList(
    ZDRMatrix4x4* m, HBObject* list, HBDictionary*, HBRef<HBError>* error)
{
    return initWithPropertyList(m, list, error);
}

HBRef<HBArray> ZDRColor4CopyPropertyList(const ZDRColor4* color)
{
    // Colour components are floats, so the template for doubles cannot serve here. The four are
    // read as an array that starts at r, which requires them to lie next to each other in the
    // struct.
    return color ? ZDRCreatePropertyListFromFloatBuffer(&color->r, 4) : nullptr;
}

bool ZDRColor4InitWithPropertyList(
    ZDRColor4* color, HBObject* list, HBDictionary*, HBRef<HBError>* error)
{
    if (!color || !list)
        return ZDRFailAsMalformed(error, "Color deserialize: no color or no deserialized data");
    // As in the template, the colour changes only once all four components were read.
    ZDRColor4 read = *color;
    // The reader gets the caller's `error`; the log line comes on top of it.
    if (!ZDRInitFloatArrayWithPropertyList(list, &read.r, 4, error)) {
        ZDRLogErr("Color deserialize: could not read the float array");
        return false;
    }
    *color = read;
    return true;
}
