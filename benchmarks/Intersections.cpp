// Boxes against a frustum and a ray against triangles, beside the same work with the vectors of
// Eigen and GLM.

#include "ZandorRuntime/Math/ZDRFrustum.h"
#include "ZandorRuntime/Math/ZDRIntersection.h"

#include <benchmark/benchmark.h>

#include <eigen3/Eigen/Dense>
#define GLM_ENABLE_EXPERIMENTAL
#include <glm/gtx/intersect.hpp>

#include <random>
#include <vector>

// Compares the engine's box and ray tests with equivalents written on Eigen and GLM vectors.
// Templates generate the same input for each library from a fixed seed, and overloads of `dot`,
// `abs` and `meet` let one loop serve different vector types. The classifying benchmarks run boxes
// against the six faces of a cube, and the others count which triangles one ray hits.
static constexpr int kCount = 10000;

// The names that GLM's vectors bring along.
static double dot(const Eigen::Vector3d& a, const Eigen::Vector3d& b)
{
    return a.dot(b);
}

static Eigen::Vector3d abs(const Eigen::Vector3d& a)
{
    return a.cwiseAbs();
}

template <class Vector> struct Box {
    Vector center, halfExtents;
};

template <class Vector> struct Plane {
    Vector normal;
    double d;
};

// Some inside the cube from -1 to 1, some outside, some cut by its faces.
template <class Result, class Vector> static std::vector<Result> makeBoxes()
{
    // The fixed seed gives each vector type the same boxes.
    std::mt19937 random(1);
    std::uniform_real_distribution<double> place(-1.3, 1.3), size(0.01, 0.4);
    std::vector<Result> boxes(kCount);
    // Unpacks by position, so `Result` must have exactly two members, the centre first.
    for (auto& [center, halfExtents] : boxes) {
        // Braces evaluate from left to right, so the random numbers reach the same axes whatever
        // the type.
        center = Vector{place(random), place(random), place(random)};
        halfExtents = Vector{size(random), size(random), size(random)};
    }
    return boxes;
}

static void classify(benchmark::State& state)
{
    auto boxes = makeBoxes<ZDRAABB, ZDRVector3>();
    // Normals point into the cube: the first plane gives 1 - x, which is positive where x is below
    // 1.
    ZDRPlane planes[6] = {
        {-1, 0, 0, 1}, {1, 0, 0, 1}, {0, 1, 0, 1}, {0, -1, 0, 1}, {0, 0, -1, 1}, {0, 0, 1, 1}};
    // Makes the planes opaque to the optimizer, which could otherwise work their constants into
    // the loop.
    benchmark::DoNotOptimize(planes);
    for (auto _ : state) {
        for (const ZDRAABB& box : boxes)
            benchmark::DoNotOptimize(ZDRFrustumClassifyBox(planes, box));
    }
    state.SetItemsProcessed(state.iterations() * kCount);
}

// Returns 1 if the box is wholly outside some plane, 2 if it is outside none but cut by at least
// one, and 0 if it is inside all. For the plane 1 - x and a half extent of 0.2, a centre at x =
// 0.9 gives 0.1, within the reach of 0.2, so 2; a centre at 1.3 gives -0.3, so 1.
template <class Vector> static int classifyBox(const Plane<Vector>* planes, const Box<Vector>& box)
{
    int result = 0;
    for (int i = 0; i < 6; i++) {
        double center = dot(planes[i].normal, box.center) + planes[i].d;
        // The half extents projected on the normal: how far the box extends from its centre
        // towards the plane.
        double reach = dot(abs(planes[i].normal), box.halfExtents);
        if (center < -reach)
            return 1;
        // Does not end the loop, since a later plane may still put the box outside. Negating the
        // comparison also counts a box that just touches the plane as cut.
        if (!(center > reach))
            result = 2;
    }
    return result;
}

template <class Vector> static void classifyPeer(benchmark::State& state)
{
    auto boxes = makeBoxes<Box<Vector>, Vector>();
    Plane<Vector> planes[6] = {{Vector(-1, 0, 0), 1}, {Vector(1, 0, 0), 1}, {Vector(0, 1, 0), 1},
        {Vector(0, -1, 0), 1}, {Vector(0, 0, -1), 1}, {Vector(0, 0, 1), 1}};
    benchmark::DoNotOptimize(planes);
    for (auto _ : state) {
        for (const auto& box : boxes)
            benchmark::DoNotOptimize(classifyBox(planes, box));
    }
    state.SetItemsProcessed(state.iterations() * kCount);
}

template <class Vector> struct Triangle {
    Vector points[3];
};

template <class Vector> struct Ray {
    Vector origin, direction;
};

static bool meet(const Ray<Eigen::Vector3d>& ray, const Triangle<Eigen::Vector3d>& triangle,
    Eigen::Vector3d* point)
{
    const Eigen::Vector3d* p = triangle.points;
    Eigen::Vector3d u = p[1] - p[0], v = p[2] - p[0], w = ray.origin - p[0];
    // The weights of the hit point are kept multiplied by the determinant, which puts off the
    // division until a hit is certain. For corners (-1, -1, 0), (1, -1, 0) and (-1, 1, 0) and the
    // ray used below, the determinant is -4, both weights are 2 and t is 100: a hit right on the
    // edge.
    Eigen::Vector3d directionV = ray.direction.cross(v);
    double determinant = u.dot(directionV);
    // Moving the sign into the weights lets one set of comparisons serve triangles facing either
    // way.
    double sign = std::copysign(1, determinant), size = std::abs(determinant);
    double weightU = w.dot(directionV) * sign;
    if (!(weightU >= 0 && weightU <= size))
        return false;
    Eigen::Vector3d wu = w.cross(u);
    double weightV = ray.direction.dot(wu) * sign;
    // A ray parallel to the triangle, or a triangle without area, has size 0 and could pass the
    // other tests with zero weights; this keeps it from the division.
    if (!(weightV >= 0 && weightU + weightV <= size && size > 0))
        return false;
    double t = v.dot(wu) / determinant;
    // A negative t lies behind the origin. `point` is written only on a hit.
    if (t < 0)
        return false;
    *point = ray.origin + ray.direction * t;
    return true;
}

static bool meet(
    const Ray<glm::dvec3>& ray, const Triangle<glm::dvec3>& triangle, glm::dvec3* point)
{
    const glm::dvec3* p = triangle.points;
    glm::dvec2 weights;
    double t;
    // The test on `t` drops hits behind the origin, as the Eigen version does.
    if (!glm::intersectRayTriangle(ray.origin, ray.direction, p[0], p[1], p[2], weights, t)
        || t < 0)
        return false;
    *point = ray.origin + ray.direction * t;
    return true;
}

static bool meet(const ZDRRay3& ray, const ZDRTriangle3& triangle, ZDRVector3* point)
{
    return ZDRIntersectionRay3Triangle3(ray, triangle, point);
}

// The ray runs along the z axis; the triangles, with edges of about 1, lie up to a tenth of the
// argument beside it.
template <class Vector, class Ray, class Triangle>
static void meetTriangles(benchmark::State& state)
{
    std::mt19937 random(1);
    // An argument of 1 spreads the triangles by 0.1, close around the ray; 50 spreads them by 5,
    // so many more are missed.
    double spread = double(state.range(0)) / 10;
    std::uniform_real_distribution<double> place(-spread, spread), corner(-1, 1);
    std::vector<Triangle> triangles(kCount);
    for (Triangle& triangle : triangles) {
        double x = place(random), y = place(random), z = place(random);
        for (Vector& point : triangle.points)
            point = Vector{x + corner(random), y + corner(random), z + corner(random)};
    }
    // Starts at z = -100, well before any triangle, as they reach no further than 6 from zero.
    Ray ray = {Vector{0, 0, -100}, Vector{0, 0, 1}};
    benchmark::DoNotOptimize(ray);
    int64_t hits = 0;
    for (auto _ : state) {
        Vector point;
        // Reset in each pass, so the counter shows the hits of one pass, which can be compared
        // between the libraries.
        hits = 0;
        for (const Triangle& triangle : triangles) {
            hits += meet(ray, triangle, &point);
            benchmark::DoNotOptimize(point);
        }
    }
    state.counters["hits"] = double(hits);
    state.SetItemsProcessed(state.iterations() * kCount);
}

static void meetTrianglesEigen(benchmark::State& state)
{
    using Vector = Eigen::Vector3d;
    meetTriangles<Vector, Ray<Vector>, Triangle<Vector>>(state);
}

static void meetTrianglesGLM(benchmark::State& state)
{
    using Vector = glm::dvec3;
    meetTriangles<Vector, Ray<Vector>, Triangle<Vector>>(state);
}

static void meetTriangles(benchmark::State& state)
{
    // The explicit arguments select the template of the same name, not this function.
    meetTriangles<ZDRVector3, ZDRRay3, ZDRTriangle3>(state);
}

BENCHMARK(classify);
BENCHMARK(classifyPeer<Eigen::Vector3d>);
BENCHMARK(classifyPeer<glm::dvec3>);
BENCHMARK(meetTriangles)->Arg(1)->Arg(50);
BENCHMARK(meetTrianglesEigen)->Arg(1)->Arg(50);
BENCHMARK(meetTrianglesGLM)->Arg(1)->Arg(50);

BENCHMARK_MAIN();
