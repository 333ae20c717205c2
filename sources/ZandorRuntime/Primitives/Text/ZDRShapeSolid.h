#pragma once

#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Primitives/Text/ZDRShapeConnectedComponent.h"
#include "ZandorRuntime/Primitives/Text/ZDRShapeParameters.h"

#include <span>

struct ZDRShapeOutlinePoint;

// The surfaces of a solid, in the order of their elements in a mesh.
enum ZDRShapeSurface {
    kZDRShapeFront,
    kZDRShapeBack,
    kZDRShapeSides,
    kZDRShapeFrontChamfer,
    kZDRShapeBackChamfer,
    kZDRShapeSurfaceCount,
};

// The triangles of a shape or glyph. No vertex belongs to two surfaces.
struct ZDRShapeSolid {
    struct Vertex {
        float position[3], normal[3];
        uint8_t textureAxes[2]; // x, y, z, and the same backwards
    };
    std::vector<Vertex> vertices;
    std::vector<uint32_t> indexes[kZDRShapeSurfaceCount];
    float low[3], high[3];
};

// Makes solids with the same depth and chamfer.
class ZDRShapeSolidBuilder {
public:
    explicit ZDRShapeSolidBuilder(const ZDRShapeParameters& parameters);

    bool has(int surface) const { return surfaces[surface]; }
    ZDRShapeSolid build(const std::vector<ZDRShapeConnectedComponent>& components) const;

private:
    using Outline = std::span<const ZDRShapeOutlinePoint>;
    struct ProfileSample {
        ZDRVector2 place, normal;
        bool isJoined; // with the one before
    };

    void readProfile(const ZDRShapeParameters& parameters);
    void addFaces(ZDRShapeSolid& solid, const std::vector<ZDRShapeTriangle>& triangles) const;
    void addSides(ZDRShapeSolid& solid, const ZDRShapeBoundary& boundary) const;
    void addChamfer(ZDRShapeSolid& solid, Outline outline, bool isBack) const;

    double half; // of the depth
    bool surfaces[kZDRShapeSurfaceCount];
    std::vector<ProfileSample> profile;
};

struct ZDRPlacedSolid {
    const ZDRShapeSolid* solid;
    ZDRVector2 place;
};

// One mesh of copies of solids, with an element for each surface of all of them or, when separate,
// of each. Empty, after an error log, when memory doesn't hold it.
HBRef<ZDRMesh> ZDRMeshCreateWithSolids(const ZDRShapeSolidBuilder& builder,
    std::span<const ZDRPlacedSolid> solids, bool separateElements);
