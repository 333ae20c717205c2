/*
 * Ties the parameters of a geometry to the functions that build its mesh and to its bounds. Each
 * kind has a table of default values, a function that reads the parameters and hands them to a
 * mesh builder, and a constant record that joins the two with functions for the box and the sphere
 * around it. The bounds come from the parameters alone, without a mesh, so they must be kept in
 * step by hand with the sizes and the placement that the builders use. Nothing is remembered
 * between calls.
 */
#include "ZandorRuntime/Primitives/ZDRParametricGeometry.h"
#include "ZandorRuntime/Primitives/ZDRPlaneMesh.h"
#include "ZandorRuntime/Primitives/ZDRPrimitiveMeshes.h"

#include <algorithm>
#include <cmath>

using Parameters = ZDRParametricGeometryParameters;
using Default = ZDRParametricGeometryCallBacks::Default;

// The element type is kept among the numeric parameters, so it is read as a count and cast back to
// the enumeration.
static ZDRMeshElementType typeOf(const Parameters& p)
{
    return ZDRMeshElementType(p.count(kZDRParameterPrimitiveType));
}

// Volumes. Spans, chamfers and half spheres don't change them.

static void getBoxAround(const ZDRVector3& halfSize, ZDRVector3* minimum, ZDRVector3* maximum)
{
    *minimum = -halfSize;
    *maximum = halfSize;
}

// Width goes along x, height along y and length along z, as in the mesh builders. Callers need the
// halves because a box around the origin reaches that far to both sides.
static ZDRVector3 halfOfBox(const Parameters& p)
{
    return {p.size(kZDRParameterWidth) / 2, p.size(kZDRParameterHeight) / 2,
        p.size(kZDRParameterLength) / 2};
}

// Of what is upright: a radius, and a height.
template <auto radiusOf>
static void getRoundBox(const Parameters& p, ZDRVector3* minimum, ZDRVector3* maximum)
{
    // The function is a template argument, so one body serves a plain radius, the outer radius of
    // a tube and the larger radius of a cone. A default cone gives max(0, 0.5) = 0.5 and reaches
    // from -0.5 to 0.5 on all three axes.
    double radius = radiusOf(p);
    getBoxAround({radius, p.size(kZDRParameterHeight) / 2, radius}, minimum, maximum);
}

// The farthest points lie on a rim, at the radius from the axis and half the height from the
// middle. Radius 0.5 and height 1 give hypot(0.5, 0.5), about 0.707.
template <auto radiusOf> static ZDRSphere getRoundSphere(const Parameters& p)
{
    return {{}, std::hypot(radiusOf(p), p.size(kZDRParameterHeight) / 2)};
}

// Makes a function out of a parameter, so that a single radius can be passed to the templates
// above in the same way as largerRadius.
template <ZDRParameter parameter> static double radius(const Parameters& p)
{
    return p.size(parameter);
}

// A cone may be wider at the top than at the bottom, so neither radius can be taken for granted as
// the outermost.
static double largerRadius(const Parameters& p)
{
    return std::max(p.size(kZDRParameterTopRadius), p.size(kZDRParameterBottomRadius));
}

// The kinds

static constexpr Default kPlaneParameters[] = {
    {kZDRParameterWidth, 1},
    {kZDRParameterHeight, 1},
    {kZDRParameterChamferRadius, 0},
    {kZDRParameterWidthSegmentCount, 1},
    {kZDRParameterHeightSegmentCount, 1},
    {kZDRParameterChamferSegmentCount, 10},
};

// The size called height lies along y here. A radius of 0 leaves the corners square, and the
// number of chamfer segments then has no effect.
static HBRef<ZDRMesh> createPlane(const Parameters& p)
{
    double width = p.size(kZDRParameterWidth), height = p.size(kZDRParameterHeight);
    double cornerRadius = p.size(kZDRParameterChamferRadius);
    // The builder of the plane does not test its sizes for infinity or NaN, and they would go
    // straight into its vertices. The builders of the other kinds make this test themselves.
    if (!std::isfinite(width) || !std::isfinite(height) || !std::isfinite(cornerRadius))
        return nullptr;
    return ZDRMeshCreatePlane(typeOf(p), p.count(kZDRParameterWidthSegmentCount),
        p.count(kZDRParameterHeightSegmentCount), p.count(kZDRParameterChamferSegmentCount), width,
        height, cornerRadius);
}

const ZDRParametricGeometryCallBacks kZDRPlaneCallBacks{
    .type = kZDRParametricPlane,
    .parameters = kPlaneParameters,
    .createMesh = createPlane,
    .getBoundingBox =
        [](const Parameters& p, ZDRVector3* minimum, ZDRVector3* maximum) {
            // The plane lies at z = 0, so its box has no depth.
            getBoxAround({p.size(kZDRParameterWidth) / 2, p.size(kZDRParameterHeight) / 2, 0},
                minimum, maximum);
        },
    .getBoundingSphere =
        [](const Parameters& p) {
            // Half the diagonal: a plane of 1 x 1 gets about 0.707. Rounded corners lie further
            // inwards and stay within it.
            return ZDRSphere{
                {}, std::hypot(p.size(kZDRParameterWidth), p.size(kZDRParameterHeight)) / 2};
        },
};

// The chamfer segments count for a whole rounded edge. The builder gives half of them to each of
// the two faces that meet there, so 10 become 5 on either side.
static constexpr Default kBoxParameters[] = {
    {kZDRParameterWidth, 1},
    {kZDRParameterHeight, 1},
    {kZDRParameterLength, 1},
    {kZDRParameterChamferRadius, 0},
    {kZDRParameterWidthSegmentCount, 1},
    {kZDRParameterHeightSegmentCount, 1},
    {kZDRParameterLengthSegmentCount, 1},
    {kZDRParameterChamferSegmentCount, 10},
};

// The material map is a field of its own, not a numeric parameter. It decides which faces share a
// mesh element.
static HBRef<ZDRMesh> createBox(const Parameters& p)
{
    return ZDRMeshCreateChamferBox(typeOf(p), p.count(kZDRParameterWidthSegmentCount),
        p.count(kZDRParameterHeightSegmentCount), p.count(kZDRParameterLengthSegmentCount),
        p.count(kZDRParameterChamferSegmentCount), p.boxMaterialMap, p.size(kZDRParameterWidth),
        p.size(kZDRParameterHeight), p.size(kZDRParameterLength),
        p.size(kZDRParameterChamferRadius));
}

const ZDRParametricGeometryCallBacks kZDRBoxCallBacks{
    .type = kZDRParametricBox,
    .parameters = kBoxParameters,
    .createMesh = createBox,
    .getBoundingBox = [](const Parameters& p, ZDRVector3* minimum,
                          ZDRVector3* maximum) { getBoxAround(halfOfBox(p), minimum, maximum); },
    .getBoundingSphere =
        [](const Parameters& p) {
            // The length of the half diagonal, which reaches the corners. The default cube of 1
            // gives the square root of 0.75, about 0.866.
            return ZDRSphere{{}, ZDRVector3Length(halfOfBox(p))};
        },
};

static constexpr Default kPyramidParameters[] = {
    {kZDRParameterWidth, 1},
    {kZDRParameterHeight, 1},
    {kZDRParameterLength, 1},
    {kZDRParameterWidthSegmentCount, 1},
    {kZDRParameterHeightSegmentCount, 1},
    {kZDRParameterLengthSegmentCount, 1},
};

// There is no chamfer to pass on: the builder sets the rounding of the base to 0 itself.
static HBRef<ZDRMesh> createPyramid(const Parameters& p)
{
    return ZDRMeshCreatePyramid(typeOf(p), p.count(kZDRParameterWidthSegmentCount),
        p.count(kZDRParameterHeightSegmentCount), p.count(kZDRParameterLengthSegmentCount),
        p.size(kZDRParameterWidth), p.size(kZDRParameterHeight), p.size(kZDRParameterLength));
}

const ZDRParametricGeometryCallBacks kZDRPyramidCallBacks{
    .type = kZDRParametricPyramid,
    .parameters = kPyramidParameters,
    .createMesh = createPyramid,
    .getBoundingBox =
        [](const Parameters& p, ZDRVector3* minimum, ZDRVector3* maximum) {
            // Unlike the other kinds, a pyramid stands on the plane y = 0 and isn't centred on the
            // origin. Twice the half height is therefore the top, and the bottom is 0.
            ZDRVector3 half = halfOfBox(p);
            *minimum = {-half.x, 0, -half.z};
            *maximum = {half.x, 2 * half.y, half.z};
        },
    .getBoundingSphere =
        [](const Parameters& p) {
            ZDRVector3 half = halfOfBox(p);
            // The centre is raised to half the height, so the corners of the base are as far away
            // as those of a box of the same size. The tip is nearer, at half the height.
            return ZDRSphere{{0, half.y, 0}, ZDRVector3Length(half)};
        },
};

// The kind of sphere is a number in the same table as the sizes. A radial span of 1 is a full
// turn.
static constexpr Default kSphereParameters[] = {
    {kZDRParameterSphereType, kZDRSphereLongitudinal},
    {kZDRParameterRadius, 0.5},
    {kZDRParameterSegmentCount, 48},
    {kZDRParameterRadialSpan, 1},
};

// The one segment count is used both from pole to pole and around the axis. For a geodesic sphere
// it goes to another builder, which gets no radial span.
static HBRef<ZDRMesh> createSphere(const Parameters& p)
{
    return ZDRMeshCreateSphere(typeOf(p), p.count(kZDRParameterSegmentCount),
        p.count(kZDRParameterSphereType), p.size(kZDRParameterRadius),
        p.size(kZDRParameterRadialSpan));
}

const ZDRParametricGeometryCallBacks kZDRSphereCallBacks{
    .type = kZDRParametricSphere,
    .parameters = kSphereParameters,
    .createMesh = createSphere,
    .getBoundingBox =
        [](const Parameters& p, ZDRVector3* minimum, ZDRVector3* maximum) {
            // Hemispheres and partial sweeps get the box of the whole sphere, so the bounds don't
            // depend on the sphere type or the span.
            double radius = p.size(kZDRParameterRadius);
            getBoxAround({radius, radius, radius}, minimum, maximum);
        },
    .getBoundingSphere =
        [](const Parameters& p) {
            return ZDRSphere{{}, p.size(kZDRParameterRadius)};
        },
};

static constexpr Default kCylinderParameters[] = {
    {kZDRParameterRadius, 0.5},
    {kZDRParameterHeight, 1},
    {kZDRParameterRadialSegmentCount, 48},
    {kZDRParameterHeightSegmentCount, 1},
    {kZDRParameterRadialSpan, 1},
};

// The counts go in the order radial, height. They are both integers, so the compiler wouldn't
// notice if they were exchanged.
static HBRef<ZDRMesh> createCylinder(const Parameters& p)
{
    return ZDRMeshCreateCylinder(typeOf(p), p.count(kZDRParameterRadialSegmentCount),
        p.count(kZDRParameterHeightSegmentCount), p.size(kZDRParameterRadius),
        p.size(kZDRParameterHeight), p.size(kZDRParameterRadialSpan));
}

const ZDRParametricGeometryCallBacks kZDRCylinderCallBacks{
    .type = kZDRParametricCylinder,
    .parameters = kCylinderParameters,
    .createMesh = createCylinder,
    .getBoundingBox = getRoundBox<radius<kZDRParameterRadius>>,
    .getBoundingSphere = getRoundSphere<radius<kZDRParameterRadius>>,
};

// A top radius of 0 makes a pointed cone. The builder accepts 0 for one of the two radii but
// returns null when both are 0.
static constexpr Default kConeParameters[] = {
    {kZDRParameterTopRadius, 0},
    {kZDRParameterBottomRadius, 0.5},
    {kZDRParameterHeight, 1},
    {kZDRParameterRadialSegmentCount, 48},
    {kZDRParameterHeightSegmentCount, 1},
};

// A cone has no radial span, and its builder makes a full turn.
static HBRef<ZDRMesh> createCone(const Parameters& p)
{
    return ZDRMeshCreateCone(typeOf(p), p.count(kZDRParameterRadialSegmentCount),
        p.count(kZDRParameterHeightSegmentCount), p.size(kZDRParameterTopRadius),
        p.size(kZDRParameterBottomRadius), p.size(kZDRParameterHeight));
}

const ZDRParametricGeometryCallBacks kZDRConeCallBacks{
    .type = kZDRParametricCone,
    .parameters = kConeParameters,
    .createMesh = createCone,
    .getBoundingBox = getRoundBox<largerRadius>,
    .getBoundingSphere = getRoundSphere<largerRadius>,
};

static constexpr Default kTubeParameters[] = {
    {kZDRParameterInnerRadius, 0.25},
    {kZDRParameterOuterRadius, 0.5},
    {kZDRParameterHeight, 1},
    {kZDRParameterRadialSegmentCount, 48},
    {kZDRParameterHeightSegmentCount, 1},
    {kZDRParameterRadialSpan, 1},
};

// The inner radius goes before the outer one. The builder returns null if the inner one is larger.
static HBRef<ZDRMesh> createTube(const Parameters& p)
{
    return ZDRMeshCreateTube(typeOf(p), p.count(kZDRParameterRadialSegmentCount),
        p.count(kZDRParameterHeightSegmentCount), p.size(kZDRParameterInnerRadius),
        p.size(kZDRParameterOuterRadius), p.size(kZDRParameterHeight),
        p.size(kZDRParameterRadialSpan));
}

// The hole doesn't matter for the bounds, so they depend on the outer radius and the height.
const ZDRParametricGeometryCallBacks kZDRTubeCallBacks{
    .type = kZDRParametricTube,
    .parameters = kTubeParameters,
    .createMesh = createTube,
    .getBoundingBox = getRoundBox<radius<kZDRParameterOuterRadius>>,
    .getBoundingSphere = getRoundSphere<radius<kZDRParameterOuterRadius>>,
};

// The height includes both caps: with radius 0.5 and height 2, a straight part of 1 is left
// between them. The builder returns null if twice the radius exceeds the height.
static constexpr Default kCapsuleParameters[] = {
    {kZDRParameterRadius, 0.5},
    {kZDRParameterHeight, 2},
    {kZDRParameterRadialSegmentCount, 48},
    {kZDRParameterCapSegmentCount, 24},
    {kZDRParameterHeightSegmentCount, 1},
};

// The builder takes the height segments before the cap segments, the other way round than the
// table above lists them.
static HBRef<ZDRMesh> createCapsule(const Parameters& p)
{
    return ZDRMeshCreateCapsule(typeOf(p), p.count(kZDRParameterRadialSegmentCount),
        p.count(kZDRParameterHeightSegmentCount), p.count(kZDRParameterCapSegmentCount),
        p.size(kZDRParameterRadius), p.size(kZDRParameterHeight));
}

const ZDRParametricGeometryCallBacks kZDRCapsuleCallBacks{
    .type = kZDRParametricCapsule,
    .parameters = kCapsuleParameters,
    .createMesh = createCapsule,
    .getBoundingBox = getRoundBox<radius<kZDRParameterRadius>>,
    .getBoundingSphere =
        [](const Parameters& p) {
            // The poles are the farthest points, since the round caps curve inwards from them. The
            // defaults give 1, while the rim of a cylinder of that size would need hypot(0.5, 1),
            // about 1.118.
            return ZDRSphere{{}, p.size(kZDRParameterHeight) / 2};
        },
};

// The ring radius reaches from the axis to the middle of the pipe, not to the outside of the ring.
static constexpr Default kTorusParameters[] = {
    {kZDRParameterRingRadius, 0.5},
    {kZDRParameterPipeRadius, 0.25},
    {kZDRParameterRingSegmentCount, 48},
    {kZDRParameterPipeSegmentCount, 24},
    {kZDRParameterRadialSpan, 1},
};

static HBRef<ZDRMesh> createTorus(const Parameters& p)
{
    return ZDRMeshCreateTorus(typeOf(p), p.count(kZDRParameterRingSegmentCount),
        p.count(kZDRParameterPipeSegmentCount), p.size(kZDRParameterRingRadius),
        p.size(kZDRParameterPipeRadius), p.size(kZDRParameterRadialSpan));
}

// The distance from the axis to the outermost point: 0.5 + 0.25 = 0.75 by default. The box and the
// sphere share it.
static double sizeOfTorus(const Parameters& p)
{
    return p.size(kZDRParameterRingRadius) + p.size(kZDRParameterPipeRadius);
}

const ZDRParametricGeometryCallBacks kZDRTorusCallBacks{
    .type = kZDRParametricTorus,
    .parameters = kTorusParameters,
    .createMesh = createTorus,
    .getBoundingBox =
        [](const Parameters& p, ZDRVector3* minimum, ZDRVector3* maximum) {
            double size = sizeOfTorus(p);
            // The ring lies flat around the y axis, so it is as high as the pipe is thick. By
            // default the half sizes are 0.75, 0.25 and 0.75.
            getBoxAround({size, p.size(kZDRParameterPipeRadius), size}, minimum, maximum);
        },
    .getBoundingSphere =
        [](const Parameters& p) {
            return ZDRSphere{{}, sizeOfTorus(p)};
        },
};
