/*
 * Builds the solid primitives out of parametric surfaces. Each public function checks its sizes,
 * returning null for those it can't use, and collects ZDRProfile records in a Surfaces object: the
 * sides, the lids and, for a partial sweep, the faces that close the cut. A record names one of
 * the generate functions and holds the sizes that it unpacks in its own order, so the two have to
 * agree. These functions turn a place on the surface, with u and v from 0 to 1 within a span, into
 * a position, a normal and a texture coordinate.
 */
#include "ZandorRuntime/Primitives/ZDRPrimitiveMeshes.h"

#include "ZandorRuntime/Primitives/ZDRGeosphere.h"
#include "ZandorRuntime/Primitives/ZDRProfileMesh.h"

#include <algorithm>
#include <cmath>
#include <numbers>

using std::numbers::pi;

// Curves about the axis

// From the rim of a disc, or of a ring, to its middle.
static ZDRProfilePoint generateRingProfile(const ZDRProfile& profile, int, double u)
{
    auto [outer, inner, height, unused] = profile.sizes;
    // The point consists of the distance from the axis, the height, the same two parts of the
    // normal, and the texture coordinate. The normal points straight down when the ring turns
    // back, otherwise up.
    return {outer * (1 - u) + inner * u, height, 0, profile.turnsBack ? -1. : 1., 1 - u};
}

static ZDRProfilePoint generateSphereProfile(const ZDRProfile& profile, int, double u)
{
    auto [radius, start, end, unused] = profile.sizes;
    // Start and end are shares of the way from the lower pole, 0, to the upper one, 1. A
    // hemisphere has 0.5 and 1, so u = 0 lies on the equator and u = 0.5 at pi / 4.
    double latitude = pi * ((end - 0.5) * u + (start - 0.5) * (1 - u));
    double cosine = std::cos(latitude), sine = std::sin(latitude);
    return {radius * cosine, radius * sine, cosine, sine, 1 - u};
}

// Runs downwards, and faces the axis, with a negative height.
static ZDRProfilePoint generateCylinderProfile(const ZDRProfile& profile, int, double u)
{
    auto [radius, height, unused, unused2] = profile.sizes;
    bool isInside = height < 0;
    // The coordinate is turned round along with the direction, so that the upper rim has 0 and the
    // lower rim 1 on both the inside and the outside.
    return {radius, (u - 0.5) * height, isInside ? -1. : 1., 0, isInside ? u : 1 - u};
}

static ZDRProfilePoint generateConeProfile(const ZDRProfile& profile, int, double u)
{
    auto [top, bottom, height, unused] = profile.sizes;
    // Goes from the bottom at u = 0 to the top at u = 1. With radii of 0 at the top and 0.5 at the
    // bottom, the distance halfway up is 0.25.
    return {top * u + bottom * (1 - u), (u - 0.5) * height, 1, 0, 1 - u};
}

static ZDRProfilePoint generateTorusProfile(const ZDRProfile& profile, int, double u)
{
    auto [ring, pipe, unused, unused2] = profile.sizes;
    // Starts and ends at -pi and pi, where the cosine is -1. The seam of the texture thus lies on
    // the inner side of the ring.
    double angle = (u - 0.5) * 2 * pi, cosine = std::cos(angle), sine = std::sin(angle);
    return {ring + pipe * cosine, pipe * sine, cosine, sine, 1 - u};
}

static ZDRProfilePoint generateCapsuleProfile(const ZDRProfile& profile, int span, double u)
{
    auto [radius, height, unused, unused2] = profile.sizes;
    // The part of the texture's height that one cap takes. With radius 0.5 and height 2 it is
    // 0.25: the coordinate falls from 1 to 0.75 on the lower cap, to 0.25 on the straight part and
    // to 0 on the upper cap.
    double share = radius / height;
    if (span == 1)
        return {radius, (u - 0.5) * (height - 2 * radius), 1, 0, share * u + (1 - share) * (1 - u)};
    bool isTop = span == 2;
    // The lower cap, span 0, runs from -pi / 2 to 0 and the upper one, span 2, from 0 to pi / 2,
    // so that the curve goes upwards without a gap through all three spans.
    double angle = (isTop ? u : u - 1) * pi / 2, cosine = std::cos(angle), sine = std::sin(angle);
    double middle = (isTop ? 0.5 : -0.5) * height + (isTop ? -radius : radius);
    return {radius * cosine, middle + radius * sine, cosine, sine,
        isTop ? share * (1 - u) : 1 - share * u};
}

// Faces of boxes and pyramids

struct Face {
    // The directions of the face, in the coordinates of the solid. In all six faces right x up =
    // outwards, which keeps the triangles turned the same way.
    ZDRVector3 right, up, outwards;
    // Measured along right, up and outwards. In a box with width 2, height 3 and length 4, face 1
    // is 4 wide, 3 high and 2 deep.
    double width, height, depth;

    ZDRVector3 turn(const ZDRVector3& v) const { return right * v.x + up * v.y + outwards * v.z; }
};

static Face faceOf(const ZDRProfile& profile)
{
    auto [width, height, length, unused] = profile.sizes;
    static constexpr ZDRVector3 x{1, 0, 0}, y{0, 1, 0}, z{0, 0, 1}, left{-1, 0, 0}, down{0, -1, 0},
        back{0, 0, -1};
    switch (profile.face) {
    case 0:
        return {x, y, z, width, height, length};
    case 1:
        return {back, y, x, length, height, width};
    case 2:
        return {left, y, back, width, height, length};
    case 3:
        return {z, y, left, length, height, width};
    case 4:
        return {x, back, y, width, length, height};
    default:
        return {x, z, down, width, length, height};
    }
}

static ZDRProfileVertex generatePyramidProfile(
    const ZDRProfile& profile, int, int, double u, double v)
{
    Face face = faceOf(profile);
    // At right angles to the slope, which rises by the height while it goes inwards by half the
    // depth. With depth 2 and height 1 it leans up by 45 degrees.
    ZDRVector3 normal{0, face.depth / 2, face.height};
    ZDRVector3Normalize(&normal);
    return {
        face.turn({(v - 0.5) * face.width * (1 - u), face.height * u, face.depth / 2 * (1 - u)}),
        face.turn(normal), {v, 1 - u}};
}

// The part of an eighth of a sphere that is nearest to +z: at (0, 0) the normal points there, at
// (1, 1) to the corner. Along the sides it follows the roundings of the edges exactly.
static ZDRVector3 generateChamferCornerProfile(double x, double y)
{
    // Even angles, unlike the interpolation below: at y = 0.25 the sine is about 0.195, while
    // interpolating and normalizing would give about 0.187. The corner would then not meet the
    // rounded edge next to it.
    if (!x)
        return {0, std::sin(y * pi / 4), std::cos(y * pi / 4)};
    if (!y)
        return {std::sin(x * pi / 4), 0, std::cos(x * pi / 4)};
    static const double half = std::sqrt(1. / 2), third = std::sqrt(1. / 3);
    ZDRVector3 low, high, normal;
    // Interpolates between the four corners of the patch and brings the result back to length 1.
    // At x = 1 the x and z of the normal are equal, and at y = 1 its y and z, so the neighbouring
    // faces arrive at the same points there.
    ZDRVector3Lerp({0, 0, 1}, {0, half, half}, &low, y);
    ZDRVector3Lerp({half, 0, half}, {third, third, third}, &high, y);
    ZDRVector3Lerp(low, high, &normal, x);
    ZDRVector3Normalize(&normal);
    return normal;
}

// Along one side of a face. The spans are the flat middle and the roundings before and after it.
struct ChamferPosition {
    double middle; // of the rounding, or the flat position
    double bend;   // -1...1: how far towards the neighbouring face
    double coordinate;
};

static ChamferPosition placeInChamfer(int span, double t, double side, double radius)
{
    // The part of the texture that a rounding takes. For side 2 and radius 0.5 it is 0.25: span 1
    // covers 0 to 0.25, span 0 the middle up to 0.75, and span 2 the rest.
    double share = side ? radius / side : 0;
    if (span == 0)
        return {(t - 0.5) * (side - 2 * radius), 0, share * (1 - t) + (1 - share) * t};
    // The bend runs from -1 at the outer border to 0 at the flat middle, while the centre of the
    // rounding stays where it is.
    if (span == 1)
        return {radius - side / 2, t - 1, share * t};
    return {side / 2 - radius, t, (1 - share) * (1 - t) + t};
}

static ZDRProfileVertex generateChamferQuadProfile(
    const ZDRProfile& profile, int uSpan, int vSpan, double u, double v)
{
    Face face = faceOf(profile);
    double radius = profile.sizes[3];
    // v goes to the right and u upwards, so the spans are exchanged here.
    auto x = placeInChamfer(vSpan, v, face.width, radius);
    auto y = placeInChamfer(uSpan, u, face.height, radius);
    ZDRVector3 normal{0, 0, 1};
    if (x.bend || y.bend)
        normal = generateChamferCornerProfile(std::abs(x.bend), std::abs(y.bend));
    // The corner function knows just the quarter with positive x and y. The signs of the bends
    // mirror it into the other three.
    normal.x = std::copysign(normal.x, x.bend);
    normal.y = std::copysign(normal.y, y.bend);
    // The centres of the roundings lie one radius below the surface, and the normal leads back up
    // to it. With radius 0 a plain rectangle is left, which is how cut faces and the base of a
    // pyramid use this function.
    ZDRVector3 middle{x.middle, y.middle, face.depth / 2 - radius};
    return {
        face.turn(middle + normal * radius), face.turn(normal), {x.coordinate, 1 - y.coordinate}};
}

// Putting surfaces together

namespace {

// Collects the surfaces of one mesh. The add functions return a reference into a vector, so it has
// to be used before the next surface is added: growth may move the records.
class Surfaces {
public:
    explicit Surfaces(ZDRMeshElementType type)
        : type(type)
    {
    }

    // A curve that is turned about the axis.
    ZDRProfile& add(decltype(ZDRProfile::curve) curve, std::array<double, 4> sizes, int64_t columns,
        int64_t rows, double sweep = 1)
    {
        // Columns are counted along the curve and rows around the axis, which is why callers pass
        // the height segments before the radial ones. A sweep of 1 is a full turn.
        ZDRProfile& surface = append(sizes, columns, rows);
        surface.curve = curve;
        surface.sweep = float(sweep);
        return surface;
    }

    ZDRProfile& add(decltype(ZDRProfile::surface) function, std::array<double, 4> sizes, int face,
        int64_t columns, int64_t rows)
    {
        ZDRProfile& surface = append(sizes, columns, rows);
        surface.surface = function;
        surface.face = face;
        return surface;
    }

    // A disc, or a ring, that faces away from the plane y = 0.
    ZDRProfile& addRing(double outer, double inner, double height, int64_t segments, double sweep)
    {
        ZDRProfile& ring = add(generateRingProfile, {outer, inner, height, 0}, 1, segments, sweep);
        // Without a hole the curve ends on the axis, where all rows meet in one point.
        ring.poleAtEnd = !inner;
        ring.mapping = ZDRProfileMapping::Disc;
        ring.turnsBack = height < 0;
        // A partial ring that faces down is turned about the axis by its own sweep, by pi / 2 for
        // 0.25. A full ring would come back to itself and needs no turn.
        if (ring.turnsBack && sweep != 1)
            ring.transform = rotation({0, 2 * pi * sweep, 0});
        return ring;
    }

    // Closes a partial sweep with the last surface, where the sweep begins, and with a copy of it
    // where it ends.
    void addOtherSide(double radialSpan, const ZDRMatrix4x4& placeOfLast)
    {
        // Relies on the surface to be copied being the last one. The copy takes the next element
        // number, the one that append would have given it.
        ZDRProfile copy = surfaces.back();
        copy.element++;
        copy.transform = rotation({0, (1 - radialSpan) * 2 * pi, pi});
        // The place is passed in and not read from the last surface, because a hemisphere turns
        // its first disc further than the place that it hands on.
        ZDRMatrix4x4Mult(placeOfLast, *copy.transform, &*copy.transform);
        surfaces.push_back(copy);
    }

    static ZDRMatrix4x4 rotation(const ZDRVector3& angles)
    {
        ZDRMatrix4x4 matrix;
        ZDRMatrix4x4MakeEulerRotation(&matrix, angles);
        return matrix;
    }

    HBRef<ZDRMesh> createMesh() const { return ZDRMeshCreateFromProfiles(type, surfaces); }

private:
    ZDRProfile& append(std::array<double, 4> sizes, int64_t columns, int64_t rows)
    {
        ZDRProfile& surface = surfaces.emplace_back();
        surface.sizes = sizes;
        surface.uSpans = ZDRProfile::one(std::max<int64_t>(columns, 0));
        surface.vSpans = ZDRProfile::one(std::max<int64_t>(rows, 0));
        // Gives each surface an element of its own. The box replaces this number when faces share
        // a material.
        surface.element = int(surfaces.size()) - 1;
        return surface;
    }

    ZDRMeshElementType type;
    std::vector<ZDRProfile> surfaces;
};

} // namespace

static bool areFinite(std::initializer_list<double> numbers)
{
    return std::all_of(
        numbers.begin(), numbers.end(), [](double number) { return std::isfinite(number); });
}

static bool arePositive(std::initializer_list<double> sizes)
{
    return areFinite(sizes)
        && std::all_of(sizes.begin(), sizes.end(), [](double size) { return size > 0; });
}

// From the inner to the outer radius, in the half-plane where sweeps begin.
static void addCutFaces(Surfaces& surfaces, double innerRadius, double outerRadius, double height,
    int64_t heightSegments, double radialSpan)
{
    // A full turn leaves no opening to close.
    if (radialSpan >= 1)
        return;
    // A flat rectangle: its depth and its rounding are both 0.
    std::array<double, 4> sizes{outerRadius - innerRadius, height, 0, 0};
    ZDRProfile& face = surfaces.add(generateChamferQuadProfile, sizes, 0, heightSegments, 1);
    ZDRMatrix4x4 place = Surfaces::rotation({0, pi / 2, 0});
    // The rectangle is centred on its origin, so it moves by the mean of the radii. From 0.25 to
    // 0.5 that is 0.375.
    ZDRMatrix4x4Translate(&place, {0, 0, (innerRadius + outerRadius) / -2});
    face.transform = place;
    surfaces.addOtherSide(radialSpan, place);
}

HBRef<ZDRMesh> ZDRMeshCreateSphere(
    ZDRMeshElementType type, int64_t segments, int32_t sphereType, double radius, double radialSpan)
{
    if (!arePositive({radius}) || !areFinite({radialSpan}))
        return nullptr;
    if (sphereType == kZDRSphereGeodesic)
        return ZDRMeshCreateGeosphere(type, segments, radius);
    bool isHalf = sphereType == kZDRSphereHemisphere;
    Surfaces surfaces(type);
    ZDRProfile& surface = surfaces.add(
        generateSphereProfile, {radius, isHalf ? 0.5 : 0, 1, 0}, segments, segments, radialSpan);
    // A hemisphere begins at the equator, where the curve is a full circle and not a point.
    surface.poleAtStart = !isHalf;
    surface.poleAtEnd = true;
    if (radialSpan == 1)
        return surfaces.createMesh();
    // The cut through a sphere is a half disc, and through a hemisphere a quarter, hence the
    // sweeps. The height of 0 keeps addRing from turning the disc round.
    ZDRProfile& disc = surfaces.addRing(radius, 0, 0, segments, isHalf ? 0.25 : 0.5);
    ZDRMatrix4x4 place = Surfaces::rotation({-pi / 2, -pi / 2, 0});
    disc.transform = place;
    if (isHalf) // else it would lie below the equator
        ZDRMatrix4x4Mult(place, Surfaces::rotation({pi / 2, 0, 0}), &*disc.transform);
    surfaces.addOtherSide(radialSpan, place);
    return surfaces.createMesh();
}

HBRef<ZDRMesh> ZDRMeshCreateCylinder(ZDRMeshElementType type, int64_t radialSegments,
    int64_t heightSegments, double radius, double height, double radialSpan)
{
    if (!arePositive({radius, height}) || !areFinite({radialSpan}))
        return nullptr;
    Surfaces surfaces(type);
    surfaces.add(
        generateCylinderProfile, {radius, height}, heightSegments, radialSegments, radialSpan);
    // The sign of the height chooses the side to which a lid faces. The elements are the side 0,
    // the top 1, the bottom 2, and for a partial sweep the cut faces 3 and 4.
    surfaces.addRing(radius, 0, height / 2, radialSegments, radialSpan);
    surfaces.addRing(radius, 0, height / -2, radialSegments, radialSpan);
    addCutFaces(surfaces, 0, radius, height, heightSegments, radialSpan);
    return surfaces.createMesh();
}

HBRef<ZDRMesh> ZDRMeshCreateCone(ZDRMeshElementType type, int64_t radialSegments,
    int64_t heightSegments, double topRadius, double bottomRadius, double height)
{
    // The sum rules out two radii of 0 but would let 1 and -0.5 pass, so both are also tested one
    // by one. The negated form turns away NaN as well.
    if (!arePositive({height, topRadius + bottomRadius}) || !(topRadius >= 0 && bottomRadius >= 0))
        return nullptr;
    Surfaces surfaces(type);
    ZDRProfile& side = surfaces.add(
        generateConeProfile, {topRadius, bottomRadius, height}, heightSegments, radialSegments);
    side.poleAtStart = !bottomRadius;
    side.poleAtEnd = !topRadius;
    // A tip gets no lid, so in a pointed cone the bottom is element 1, not 2 as in a truncated
    // one.
    if (topRadius)
        surfaces.addRing(topRadius, 0, height / 2, radialSegments, 1);
    if (bottomRadius)
        surfaces.addRing(bottomRadius, 0, height / -2, radialSegments, 1);
    return surfaces.createMesh();
}

HBRef<ZDRMesh> ZDRMeshCreateTube(ZDRMeshElementType type, int64_t radialSegments,
    int64_t heightSegments, double innerRadius, double outerRadius, double height,
    double radialSpan)
{
    if (!arePositive({innerRadius, outerRadius, height}) || !areFinite({radialSpan})
        || innerRadius > outerRadius)
        return nullptr;
    Surfaces surfaces(type);
    surfaces.add(
        generateCylinderProfile, {outerRadius, height}, heightSegments, radialSegments, radialSpan);
    // The negative height makes this the inner wall, which faces the axis.
    surfaces
        .add(generateCylinderProfile, {innerRadius, -height}, heightSegments, radialSegments,
            radialSpan)
        .mapping = ZDRProfileMapping::Mirrored;
    surfaces.addRing(outerRadius, innerRadius, height / 2, radialSegments, radialSpan);
    surfaces.addRing(outerRadius, innerRadius, height / -2, radialSegments, radialSpan);
    addCutFaces(surfaces, innerRadius, outerRadius, height, heightSegments, radialSpan);
    return surfaces.createMesh();
}

HBRef<ZDRMesh> ZDRMeshCreateCapsule(ZDRMeshElementType type, int64_t radialSegments,
    int64_t heightSegments, int64_t capSegments, double capRadius, double height)
{
    // Twice the radius may equal the height. The straight part then has length 0 and the capsule
    // is a sphere.
    if (!arePositive({capRadius, height}) || 2 * capRadius > height)
        return nullptr;
    Surfaces surfaces(type);
    ZDRProfile& surface =
        surfaces.add(generateCapsuleProfile, {capRadius, height}, capSegments, radialSegments);
    // Replaces the single span from add by three, in the order in which generateCapsuleProfile
    // counts them: lower cap, straight part, upper cap.
    surface.uSpans = {std::max<int64_t>(capSegments, 0), std::max<int64_t>(heightSegments, 0),
        std::max<int64_t>(capSegments, 0)};
    surface.poleAtStart = surface.poleAtEnd = true;
    return surfaces.createMesh();
}

HBRef<ZDRMesh> ZDRMeshCreateTorus(ZDRMeshElementType type, int64_t ringSegments,
    int64_t pipeSegments, double ringRadius, double pipeRadius, double radialSpan)
{
    if (!arePositive({ringRadius, pipeRadius}) || !areFinite({radialSpan}))
        return nullptr;
    Surfaces surfaces(type);
    surfaces.add(
        generateTorusProfile, {ringRadius, pipeRadius}, pipeSegments, ringSegments, radialSpan);
    if (radialSpan == 1)
        return surfaces.createMesh();
    ZDRMatrix4x4 place = Surfaces::rotation({0, pi, -pi / 2});
    ZDRMatrix4x4Translate(&place, {0, 0, -ringRadius});
    // The ends of the pipe are full discs with the pipe's own number of segments, moved out from
    // the axis by the ring radius.
    surfaces.addRing(pipeRadius, 0, 0, pipeSegments, 1).transform = place;
    surfaces.addOtherSide(radialSpan, place);
    return surfaces.createMesh();
}

// With a map, the first face that shows the same material.
static int elementOfFace(int face, uint32_t materialMap)
{
    // Four bits for each face, with face 0 in the lowest.
    auto material = [materialMap](int face) { return materialMap >> 4 * face & 0xF; };
    int first = materialMap ? 0 : face;
    // Ends at the face itself at the latest. With the map 0x222100, face 4 has material 2, which
    // face 3 shows first, so the result is 3.
    while (material(first) != material(face))
        first++;
    return first;
}

HBRef<ZDRMesh> ZDRMeshCreateChamferBox(ZDRMeshElementType type, int64_t widthSegments,
    int64_t heightSegments, int64_t lengthSegments, int64_t chamferSegments, uint32_t materialMap,
    double width, double height, double length, double chamferRadius)
{
    if (!areFinite({width, height, length, chamferRadius})
        || std::min({width, height, length, chamferRadius}) < 0)
        return nullptr;
    // A box of 1 x 2 x 3 with a radius of 2 gets 0.5, at which the roundings of its shortest sides
    // meet.
    double radius = std::min(chamferRadius, std::min({width, height, length}) / 2);
    // Two faces share a rounding, so each takes half of the segments, but at least one. Without a
    // radius, -1 takes the place of the count.
    int64_t rounding = radius ? std::max<int64_t>(chamferSegments / 2, 1) : -1;
    Surfaces surfaces(type);
    for (int i = 0; i < 6; i++) {
        // Columns go along the up direction from faceOf and rows along its right: the height and
        // the length for faces 1 and 3, the length and the width for 4 and 5.
        int64_t columns = i < 4 ? heightSegments : lengthSegments;
        int64_t rows = i == 1 || i == 3 ? lengthSegments : widthSegments;
        ZDRProfile& face = surfaces.add(
            generateChamferQuadProfile, {width, height, length, radius}, i, columns, rows);
        face.uSpans[1] = face.uSpans[2] = face.vSpans[1] = face.vSpans[2] = rounding;
        face.element = elementOfFace(i, materialMap);
    }
    return surfaces.createMesh();
}

HBRef<ZDRMesh> ZDRMeshCreatePyramid(ZDRMeshElementType type, int64_t widthSegments,
    int64_t heightSegments, int64_t lengthSegments, double width, double height, double length)
{
    if (!areFinite({width, height, length}))
        return nullptr;
    // Negative sizes are accepted here and lose their sign, unlike in a box, which is refused.
    std::array<double, 4> sizes{std::abs(width), std::abs(height), std::abs(length), 0};
    Surfaces surfaces(type);
    for (int i = 0; i < 4; i++) {
        int64_t rows = i % 2 ? lengthSegments : widthSegments;
        surfaces.add(generatePyramidProfile, sizes, i, heightSegments, rows).poleAtEnd = true;
    }
    // Face 5 lies half the height below the origin. With a height of 0 the base comes to y = 0,
    // where the four sides begin.
    sizes[1] = 0;
    surfaces.add(generateChamferQuadProfile, sizes, 5, lengthSegments, widthSegments);
    return surfaces.createMesh();
}
