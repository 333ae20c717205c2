#pragma once

#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Math/ZDRMatrix4x4.h"
#include "ZandorRuntime/Math/ZDRVector2.h"

#include <array>
#include <optional>
#include <span>

// A point of a curve that is turned about the y axis.
struct ZDRProfilePoint {
    double radius, height;
    double normalOutwards, normalUpwards;
    double t; // the second texture coordinate, or for a disc the distance from the picture's middle
};

struct ZDRProfileVertex {
    ZDRVector3 position, normal;
    ZDRVector2 coordinate;
};

enum class ZDRProfileMapping { Wrapped, Mirrored, Disc };

// A surface as a grid: columns follow u, rows v, both from 0 to 1 in each span. Spans have their
// own segments and are not connected, so that normals can jump between them.
struct ZDRProfile {
    using Spans = std::array<int64_t, 3>; // segments; no span: -1
    static constexpr Spans one(int64_t segments) { return {segments, -1, -1}; }

    // One of the two, and what it asks for.
    ZDRProfilePoint (*curve)(const ZDRProfile& profile, int uSpan, double u) = nullptr;
    ZDRProfileVertex (*surface)(
        const ZDRProfile& profile, int uSpan, int vSpan, double u, double v) = nullptr;
    std::array<double, 4> sizes = {};
    int face = 0;

    Spans uSpans = one(1), vSpans = one(1);
    bool poleAtStart = false, poleAtEnd = false; // the first and the last column are one point each
    float sweep = 1;                             // v in the last row
    bool turnsBack = false;                      // the other way about the axis
    ZDRProfileMapping mapping = ZDRProfileMapping::Wrapped;

    std::optional<ZDRMatrix4x4> transform; // rigid
    int element = 0;                       // that gets the triangles
};

// Whether a mesh with so many vertices, and six indices for each, can be indexed and takes an
// eighth of the machine's memory at most: the graphics card gets a copy.
bool ZDRPrimitiveFitsMemory(double vertexCount);

// One mesh of all surfaces, with an element for each number up to the largest. A strip has no
// primitives. Null, after an error log, when there would be too many vertices or no memory.
HBRef<ZDRMesh> ZDRMeshCreateFromProfiles(
    ZDRMeshElementType type, std::span<const ZDRProfile> profiles);
