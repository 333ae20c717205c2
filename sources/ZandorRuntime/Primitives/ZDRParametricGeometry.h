#pragma once

#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Math/ZDRSphere.h"
#include "ZandorRuntime/Primitives/ZDRParameter.h"

#include <array>
#include <span>

struct ZDRSharedMesh;

extern HBClass kZDRParametricGeometryContextClass;

struct ZDRParametricGeometryParameters {
    union Value {
        int32_t count = 0;
        float size;
    };
    std::array<Value, kZDRParameterEnd> values;
    // Eight fields of 4 bits, for the materials of a box's faces: the same number, the same
    // material.
    uint32_t boxMaterialMap = 0;

    double size(ZDRParameter parameter) const { return double(values[size_t(parameter)].size); }
    int32_t count(ZDRParameter parameter) const { return values[size_t(parameter)].count; }
};

enum ZDRParametricGeometryType : uint32_t {
    kZDRParametricPlane,
    kZDRParametricBox,
    kZDRParametricPyramid,
    kZDRParametricSphere,
    kZDRParametricCylinder,
    kZDRParametricCone,
    kZDRParametricTube,
    kZDRParametricCapsule,
    kZDRParametricTorus,
};

// In what the kinds of shapes differ.
struct ZDRParametricGeometryCallBacks {
    struct Default {
        ZDRParameter parameter;
        double value;
    };

    ZDRParametricGeometryType type;
    std::span<const Default> parameters; // that its mesh is built from, besides the primitive type
    HBRef<ZDRMesh> (*createMesh)(const ZDRParametricGeometryParameters& parameters);
    void (*getBoundingBox)(const ZDRParametricGeometryParameters& parameters, ZDRVector3* minimum,
        ZDRVector3* maximum);
    ZDRSphere (*getBoundingSphere)(const ZDRParametricGeometryParameters& parameters);
};

extern const ZDRParametricGeometryCallBacks kZDRPlaneCallBacks, kZDRBoxCallBacks,
    kZDRPyramidCallBacks, kZDRSphereCallBacks, kZDRCylinderCallBacks, kZDRConeCallBacks,
    kZDRTubeCallBacks, kZDRCapsuleCallBacks, kZDRTorusCallBacks;

// A geometry whose mesh is built from a few parameters when it is asked for, and dropped when one
// changes. Geometries of equal parameters show the same mesh, in all scenes.
struct ZDRParametricGeometry : ZDRGeometry {
    static constexpr HBClass& kClass = kZDRParametricGeometryContextClass;

    ZDRParametricGeometryParameters parameters;
    const ZDRParametricGeometryCallBacks* kind = nullptr;
    ZDRSharedMesh* sharedMesh = nullptr; // null when its mesh is no shared one
    bool isRefused = false;              // these parameters make no mesh
    bool needsTangents = false;          // a material has asked for them

protected:
    ~ZDRParametricGeometry();
};

uint32_t ZDRParametricGeometryGetTypeID();
// With one white material. Without parameters it has the defaults of its kind.
HBRef<ZDRParametricGeometry> ZDRParametricGeometryCreate(
    const ZDRParametricGeometryParameters* parameters, const ZDRParametricGeometryCallBacks& kind);
HBRef<ZDRParametricGeometry> ZDRParametricGeometryCreateCopy(ZDRParametricGeometry* geometry);
void ZDRParametricGeometryCopy(ZDRParametricGeometry* source, ZDRParametricGeometry* destination);

// 0, and no change, for a number that is no parameter of that type. Setters tell whether the value
// is another one.
double ZDRParametricGeometryGetFloatValue(const ZDRParametricGeometry* geometry, int64_t parameter);
bool ZDRParametricGeometrySetFloatValue(
    ZDRParametricGeometry* geometry, int64_t parameter, double value);
int64_t ZDRParametricGeometryGetIntValue(const ZDRParametricGeometry* geometry, int64_t parameter);
bool ZDRParametricGeometrySetIntValue(
    ZDRParametricGeometry* geometry, int64_t parameter, int64_t value);

void ZDRParametricGeometryInvalidate(ZDRParametricGeometry* geometry); // drops the mesh
void ZDRParametricGeometryMaterialDidChange(ZDRParametricGeometry* geometry);
// From here on its meshes have texture tangents. Nobody is told of the new mesh.
void ZDRParametricGeometryCreateTextureTangents(ZDRParametricGeometry* geometry);

int64_t ZDRParametricGeometryGetSharedMeshCount(); // how many there are, for tests and tools
