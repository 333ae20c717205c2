#pragma once

#include "ZandorRuntime/Core/ZDRMeshSource.h"

#include <cstring>

// The way in which loops over many vertices read a source. Address, distance and type are resolved
// once, and nothing outside the data is ever read. Normals, tangents, colours, weights and texture
// coordinates in integers have unit scale: the largest number of the type reads as 1.
//
// Valid while the source's data stays as it is. A null source reads as an empty one.
class ZDRVertexReader {
public:
    explicit ZDRVertexReader(const ZDRMeshSource* source);

    int64_t count() const { return valueCount; } // what the data really holds
    int64_t componentCount() const { return components; }

    // Missing components are 0. So is a value past the end, but a colour there is all ones.
    ZDRVector2 vector2(int64_t index) const
    {
        ZDRVector2 value;
        read(index, &value.x, 2);
        return value;
    }
    ZDRVector3 vector3(int64_t index) const
    {
        ZDRVector3 value;
        read(index, &value.x, 3);
        return value;
    }
    ZDRVector4 vector4(int64_t index) const
    {
        ZDRVector4 value;
        read(index, &value.x, 4);
        return value;
    }
    void read(int64_t index, double* numbers, int numberCount) const
    {
        if (floats < numberCount || uint64_t(index) >= uint64_t(valueCount)) [[unlikely]]
            return readAny(index, numbers, numberCount);
        for (int i = 0; i < numberCount; i++) {
            float number;
            std::memcpy(&number, base + index * stride + i * 4, 4);
            numbers[i] = number;
        }
    }

    // For the tightest loops. The second looks at nothing: the first must be true, and the index
    // below count().
    bool holdsFloats(int numberCount) const { return floats >= numberCount; }
    ZDRVector3 floatVector3(int64_t index) const
    {
        const uint8_t* value = base + index * stride;
        float x, y, z;
        std::memcpy(&x, value, 4);
        std::memcpy(&y, value + 4, 4);
        std::memcpy(&z, value + 8, 4);
        return {x, y, z};
    }

private:
    void readAny(int64_t index, double* numbers, int numberCount) const;

    const uint8_t* base = nullptr;
    int64_t stride = 0;
    int64_t valueCount = 0;
    int64_t components = 0;
    int64_t floats = 0; // components that are floats: those are read without further ado
    double unit = 1;    // the stored number that stands for 1
    double absent = 0;
    ZDRBaseType type = kZDRBaseTypeNone;
};

// The counterpart for a mutable source, whose data must not grow meanwhile. Integers with unit
// scale are rounded and clamped to what they can hold. The rest is as in
// ZDRMeshSourceSetValueAtIndexAsVector3; values past the end are ignored.
class ZDRVertexWriter {
public:
    explicit ZDRVertexWriter(ZDRMeshSource* source);

    int64_t count() const { return valueCount; }
    int64_t componentCount() const { return components; }

    void set(int64_t index, const ZDRVector2& value) { write(index, &value.x, 2); }
    void set(int64_t index, const ZDRVector3& value) { write(index, &value.x, 3); }
    void set(int64_t index, const ZDRVector4& value) { write(index, &value.x, 4); }
    void write(int64_t index, const double* numbers, int64_t numberCount);

private:
    uint8_t* base = nullptr;
    int64_t stride = 0;
    int64_t valueCount = 0;
    int64_t components = 0;
    double unit = 1; // the stored number that stands for 1
    ZDRMeshSourceSemantic semantic = kZDRMeshSemanticVertex;
    ZDRBaseType type = kZDRBaseTypeNone;
};
