#pragma once

#include "Host/Base/HBData.h"
#include "ZandorKit/classes/VORObject.h"
#include "ZandorRuntime/Core/ZDRMeshSource.h"

extern VORClass kVORGeometrySourceClass;

// What the values of a source are to the vertices.
extern HBString* const VORGeometrySourceSemanticVertex; // positions
extern HBString* const VORGeometrySourceSemanticNormal;
// With an alpha below 1 they hide what lies behind, unless a shader modifier has a line
// "#pragma transparent".
extern HBString* const VORGeometrySourceSemanticColor;
extern HBString* const VORGeometrySourceSemanticTexcoord;

// How the vectors of a source lie in its data: componentsPerVector numbers side by side, of 1, 2 or
// 4 bytes as integers, 2, 4 or 8 as floats.
struct VORGeometrySourceLayout {
    int64_t vectorCount = 0;
    bool floatComponents = true;
    int64_t componentsPerVector = 3;
    int64_t bytesPerComponent = 4;
    int64_t dataOffset = 0; // of the first vector
    int64_t dataStride = 0; // from one to the next; 0: they follow each other
};

// One value for each vertex of a geometry. Never changes.
struct VORGeometrySource : VORObject {
    static constexpr VORClass& kClass = kVORGeometrySourceClass;

    // Null, after an error line, when the data is too short for the layout or GL has no such
    // numbers. Data that can change is copied.
    static HBRef<VORGeometrySource> geometrySourceWithData(const HBRef<HBData>& data,
        const HBRef<HBString>& semantic, const VORGeometrySourceLayout& layout);
    static HBRef<VORGeometrySource> geometrySourceWithVertices(
        const VORVector3* vertices, int64_t count);
    static HBRef<VORGeometrySource> geometrySourceWithNormals(
        const VORVector3* normals, int64_t count);
    static HBRef<VORGeometrySource> geometrySourceWithTextureCoordinates(
        const ZDRVector2* coordinates, int64_t count);
    static HBRef<VORGeometrySource> geometrySourceWithMeshSource(ZDRMeshSource* source);

    HBRef<HBData> data() const;
    HBRef<HBString> semantic() const; // null for what only the runtime uses
    int64_t vectorCount() const;
    bool floatComponents() const;
    int64_t componentsPerVector() const;
    int64_t bytesPerComponent() const;
    int64_t dataOffset() const;
    int64_t dataStride() const;

    HBRef<ZDRMeshSource> meshSource() const;
    HBRef<HBObject> coreObject() const override;
    HBRef<HBString> description() const override;

protected:
    explicit VORGeometrySource(ZDRMeshSource* source);
};

// An unknown semantic counts as that of positions.
ZDRMeshSourceSemantic VORGeometrySourceSemanticToMeshSourceSemantic(const HBString* semantic);
HBString* VORGeometrySemanticForMeshSourceSemantic(ZDRMeshSourceSemantic semantic); // or null
