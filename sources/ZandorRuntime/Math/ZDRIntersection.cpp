/*
 * Finds where lines, rays and segments meet planes, triangles, quads, boxes and spheres. For all
 * but spheres the input becomes origin + t direction, and a shared helper accepts the hit if t
 * lies in the range for that kind of line. Spheres are solved as a quadratic equation, and the
 * crossings are filtered afterwards. The pointers for points may be null; the return value tells
 * whether, or how often, something was hit.
 */
#include "ZandorRuntime/Math/ZDRIntersection.h"

#include <cmath>
#include <limits>

namespace {

// Points of a line are origin + t direction. A ray has those with t >= 0; with the distance from A
// to B as direction, a segment has those from 0 to 1.
struct Range {
    // Both ends belong to the range, and NaN is in none.
    double first, last;
    bool contains(double t) const { return t >= first && t <= last; }
};

} // namespace

// Finite on purpose: an infinite t, from a division by 0, is outside even the range of a whole
// line.
static constexpr double kFar = std::numeric_limits<double>::max();
static constexpr Range kLine = {-kFar, kFar};
static constexpr Range kRay = {0, kFar};
static constexpr Range kSegment = {0, 1};

// The direction keeps the segment's length, so that t = 1 is exactly its end; kSegment depends on
// that.
static ZDRRay3 lineOfSegment(const ZDRSegment3& segment)
{
    return {segment.a, segment.b - segment.a};
}

static bool meetsPlane(const ZDRRay3& line, Range range, const ZDRPlane& plane, ZDRVector3* point)
{
    double slope = ZDRVector3Dot(line.direction, plane.normal());
    // A parallel line never hits, not even when it lies in the plane.
    if (slope == 0)
        return false;
    // For the plane z = 2, with normal (0, 0, 1) and d = -2, a line from z = 0 with direction z =
    // 4 gives t = 0.5.
    double t = -(ZDRVector3Dot(plane.normal(), line.origin) + plane.d) / slope;
    if (!range.contains(t))
        return false;
    if (point)
        *point = line.origin + line.direction * t;
    return true;
}

bool ZDRIntersectionRay3Plane(const ZDRRay3& ray, const ZDRPlane& plane, ZDRVector3* point)
{
    return meetsPlane(ray, kRay, plane, point);
}

bool ZDRIntersectionLinePlane(const ZDRRay3& line, const ZDRPlane& plane, ZDRVector3* point)
{
    return meetsPlane(line, kLine, plane, point);
}

bool ZDRIntersectionSegment3Plane(
    const ZDRSegment3& segment, const ZDRPlane& plane, ZDRVector3* point)
{
    return meetsPlane(lineOfSegment(segment), kSegment, plane, point);
}

// The hit on a triangle when it lies in the range.
static bool meetsTriangle(
    const ZDRRay3& line, Range range, const ZDRTriangle3& triangle, ZDRVector3* point)
{
    double t;
    // t is read only after the call has succeeded.
    if (!ZDRIntersectionLineTriangle3At(line, triangle, &t) || !range.contains(t))
        return false;
    if (point)
        *point = line.origin + line.direction * t;
    return true;
}

bool ZDRIntersectionLineTriangle3(
    const ZDRRay3& line, const ZDRTriangle3& triangle, ZDRVector3* point)
{
    return meetsTriangle(line, kLine, triangle, point);
}

bool ZDRIntersectionSegment3Triangle3(
    const ZDRSegment3& segment, const ZDRTriangle3& triangle, ZDRVector3* point)
{
    return meetsTriangle(lineOfSegment(segment), kSegment, triangle, point);
}

static bool meetsQuad(const ZDRRay3& line, Range range, const ZDRVector3& p1, const ZDRVector3& p2,
    const ZDRVector3& p3, const ZDRVector3& p4, ZDRVector3* point)
{
    ZDRPlane plane;
    ZDRVector3 hit;
    // The plane comes from the first three corners alone, so the fourth should lie in it.
    if (!ZDRPlaneMakeWithPoints(&plane, p1, p2, p3) || !meetsPlane(line, range, plane, &hit))
        return false;
    // The point is stored as soon as the plane is hit, before the quad itself is tested. Callers
    // must go by the return value.
    if (point)
        *point = hit;
    // The quad is split along the diagonal from p1 to p3. The order of the corners has to run
    // around its edge.
    return ZDRTriangle3ContainsPoint({{p1, p2, p3}}, hit)
        || ZDRTriangle3ContainsPoint({{p1, p3, p4}}, hit);
}

bool ZDRIntersectsRay3Quad(const ZDRRay3& ray, const ZDRVector3& p1, const ZDRVector3& p2,
    const ZDRVector3& p3, const ZDRVector3& p4, ZDRVector3* point)
{
    return meetsQuad(ray, kRay, p1, p2, p3, p4, point);
}

bool ZDRIntersectsSegment3Quad(const ZDRSegment3& segment, const ZDRVector3& p1,
    const ZDRVector3& p2, const ZDRVector3& p3, const ZDRVector3& p4, ZDRVector3* point)
{
    return meetsQuad(lineOfSegment(segment), kSegment, p1, p2, p3, p4, point);
}

namespace {

// A face of a box lies across one axis, at the box's minimum or maximum, and spans the two others.
struct Face {
    // Pointers to members let one loop handle all three axes.
    double ZDRVector3::*across;
    double ZDRVector3::*u;
    double ZDRVector3::*v;
    bool isMaximum;
};

} // namespace

// The order decides which point is reported.
static constexpr Face kFaces[] = {
    {&ZDRVector3::x, &ZDRVector3::y, &ZDRVector3::z, false},
    {&ZDRVector3::z, &ZDRVector3::x, &ZDRVector3::y, false},
    {&ZDRVector3::y, &ZDRVector3::z, &ZDRVector3::x, true},
    {&ZDRVector3::x, &ZDRVector3::y, &ZDRVector3::z, true},
    {&ZDRVector3::z, &ZDRVector3::x, &ZDRVector3::y, true},
    {&ZDRVector3::y, &ZDRVector3::z, &ZDRVector3::x, false},
};

static bool meetsBox(const ZDRRay3& line, Range range, const ZDRVector3& minimum,
    const ZDRVector3& maximum, ZDRVector3* point)
{
    auto spans = [&](double ZDRVector3::*axis, const ZDRVector3& hit) {
        // A box that is flat along an axis has no area on the faces that span it, so only its two
        // faces across that axis can be hit. Edges count as hits.
        return minimum.*axis < maximum.*axis && hit.*axis >= minimum.*axis
            && hit.*axis <= maximum.*axis;
    };
    for (const Face& face : kFaces) {
        double distance =
            (face.isMaximum ? maximum : minimum).*face.across - line.origin.*face.across;
        // Parallel lines give an infinity, or NaN when they lie in the face's plane; contains()
        // rejects both.
        double t = distance / line.direction.*face.across; // in no range when parallel
        if (!range.contains(t))
            continue;
        ZDRVector3 hit = line.origin + line.direction * t;
        if (spans(face.u, hit) && spans(face.v, hit)) {
            if (point)
                *point = hit;
            // The first face in the table wins, not the nearest. A segment from x = 5 to x = -5
            // through a box from 0 to 1 reports x = 0, where it leaves.
            return true;
        }
    }
    return false;
}

bool ZDRIntersectsRay3BoundingBox(
    const ZDRRay3& ray, const ZDRVector3& minimum, const ZDRVector3& maximum)
{
    return meetsBox(ray, kRay, minimum, maximum, nullptr);
}

// A segment wholly inside meets no face and gives false; ZDRBoundingBoxContainsSegment3 finds that
// case.
bool ZDRIntersectsSegment3BoundingBox(const ZDRSegment3& segment, const ZDRVector3& minimum,
    const ZDRVector3& maximum, ZDRVector3* point)
{
    return meetsBox(lineOfSegment(segment), kSegment, minimum, maximum, point);
}

bool ZDRBoundingBoxContainsPoint(
    const ZDRVector3& minimum, const ZDRVector3& maximum, const ZDRVector3& point)
{
    return point.x >= minimum.x && point.x <= maximum.x && point.y >= minimum.y
        && point.y <= maximum.y && point.z >= minimum.z && point.z <= maximum.z;
}

bool ZDRBoundingBoxContainsSegment3(
    const ZDRVector3& minimum, const ZDRVector3& maximum, const ZDRSegment3& segment)
{
    // A box is convex, so a segment is inside when both its ends are.
    return ZDRBoundingBoxContainsPoint(minimum, maximum, segment.a)
        && ZDRBoundingBoxContainsPoint(minimum, maximum, segment.b);
}

namespace {

// The points where a line with unit direction enters and leaves the sphere, and how far along it
// they are. A tangent has one.
struct Crossing {
    double t;
    ZDRVector3 point;
};

} // namespace

static int crossSphere(const ZDRRay3& line, const ZDRSphere& sphere, Crossing* crossings)
{
    ZDRVector3 fromCenter = line.origin - sphere.center;
    // With a unit direction the equation is t² + 2bt + c = 0. From x = -5 along x towards a sphere
    // of radius 3 around 0, b is -5, c is 16 and the discriminant 9, so t is 2 and 8. Any other
    // length of the direction would give wrong crossings.
    double b = ZDRVector3Dot(fromCenter, line.direction);
    double c = ZDRVector3Dot(fromCenter, fromCenter) - sphere.radius * sphere.radius;
    double discriminant = b * b - c;
    // Squaring hides a negative radius, so it is tested here. The negated comparison rejects NaN.
    if (sphere.radius < 0 || !(discriminant >= 0))
        return 0;
    double half = std::sqrt(discriminant);
    // Both entries are filled even for a tangent, with the smaller t first.
    for (int i = 0; i < 2; i++) {
        double t = i == 0 ? -b - half : -b + half;
        crossings[i] = {t, line.origin + line.direction * t};
    }
    return half == 0 ? 1 : 2;
}

// The ray's direction must already have length 1, since it goes to crossSphere unchanged.
int ZDRIntersectionRay3Sphere(
    const ZDRRay3& ray, const ZDRSphere& sphere, ZDRVector3* first, ZDRVector3* second)
{
    Crossing crossings[2];
    int crossed = crossSphere(ray, sphere, crossings), found = 0;
    for (int i = 0; i < crossed; i++) {
        if (crossings[i].t < 0)
            continue;
        // Results are filled in the order found: a ray that starts inside the sphere stores the
        // point where it leaves in `first`.
        ZDRVector3* result = found++ == 0 ? first : second;
        if (result)
            *result = crossings[i].point;
    }
    return found;
}

int ZDRIntersectionSegment3Sphere(
    const ZDRSegment3& segment, const ZDRSphere& sphere, ZDRVector3* first, ZDRVector3* second)
{
    ZDRRay3 line;
    Crossing crossings[2];
    ZDRVector3* results[] = {first, second};
    // lineOfSegment won't do here: its direction has the segment's length, while crossSphere needs
    // length 1.
    ZDRRay3MakeWithSegment(&line, segment);
    int crossed = crossSphere(line, sphere, crossings), found = 0;
    for (int i = 0; i < crossed; i++) {
        if (!ZDRSegment3ContainsPoint(segment, crossings[i].point))
            continue;
        found++;
        // Unlike for a ray, each crossing keeps its place: a segment that starts inside and leaves
        // sets only `second` and returns 1.
        if (results[i])
            *results[i] = crossings[i].point;
    }
    return found;
}
