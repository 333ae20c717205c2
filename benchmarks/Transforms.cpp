// Products and inverses of matrices and transforms of points, beside Eigen and GLM.

#include "ZandorRuntime/Math/ZDRMatrix4x4.h"
#include "ZandorRuntime/Math/ZDRQuaternion.h"
#include "ZandorRuntime/Math/ZDRVector3Internal.h"

#include <benchmark/benchmark.h>

#include <eigen3/Eigen/Dense>
#include <glm/glm.hpp>
#include <glm/gtc/matrix_inverse.hpp>

#include <cstring>
#include <random>
#include <vector>

using EigenMatrix = Eigen::Matrix<double, 4, 4, Eigen::RowMajor>;

// The same numbers in each library's type.
template <class T> static T as(const ZDRMatrix4x4& m)
{
    // The copy below moves exactly sizeof m bytes, so a type of another size would be overrun or
    // left partly unset. The order of the numbers isn't checked: the row-major EigenMatrix reads
    // the first four as a row, GLM as a column, so GLM sees the transpose.
    static_assert(sizeof(T) == sizeof m);
    T result;
    // The cast says that raw bytes are meant; compilers may warn of a memcpy into a class with
    // constructors of its own, such as Eigen's.
    std::memcpy(static_cast<void*>(&result), &m, sizeof m);
    return result;
}

template <class T> static std::vector<T> as(const std::vector<ZDRMatrix4x4>& matrices)
{
    std::vector<T> results;
    for (const ZDRMatrix4x4& m : matrices)
        results.push_back(as<T>(m));
    return results;
}

// The generator is local and its seed fixed, so calls with the same count return the same
// matrices, and each library is timed on equal numbers.
static std::vector<ZDRMatrix4x4> makeAffine(int64_t count)
{
    std::mt19937 random(1);
    // Sizes from 0.5 to 2 stay away from zero. A scale of zero would leave a matrix without an
    // inverse, and the inversions below need one.
    std::uniform_real_distribution<double> number(-1, 1), size(0.5, 2);
    std::vector<ZDRMatrix4x4> matrices(count);
    for (ZDRMatrix4x4& m : matrices) {
        ZDRVector3 translation = {number(random), number(random), number(random)};
        ZDRVector3 scale = {size(random), size(random), size(random)};
        ZDRQuaternion rotation = {number(random), number(random), number(random), number(random)};
        // Four independent numbers hardly ever have length one, and only a unit quaternion stands
        // for a pure rotation.
        ZDRQuaternionNormalize(&rotation);
        ZDRMatrix4x4MakeAffine(&m, &translation, &rotation, &scale);
    }
    return matrices;
}

// World to clip space, for as many cameras.
static std::vector<ZDRMatrix4x4> makeProjections(int64_t count)
{
    // Each result is an affine matrix times the one projection, written over the affine matrix. It
    // is no longer affine, which matters to the choice of inverse below.
    std::vector<ZDRMatrix4x4> matrices = makeAffine(count);
    ZDRMatrix4x4 projection;
    ZDRMatrix4x4MakePerspective(&projection, 0, 60, 1, 100);
    for (ZDRMatrix4x4& m : matrices)
        ZDRMatrix4x4Mult(m, projection, &m);
    return matrices;
}

// Runs `calculate` for each index and counts the indices as items.
template <class Calculate> static void forEach(benchmark::State& state, Calculate calculate)
{
    // The count comes from Arg() where the benchmark is registered.
    int64_t count = state.range(0);
    for (auto _ : state) {
        for (int64_t i = 0; i < count; i++)
            calculate(i);
        // Makes the compiler assume that memory is read here, so it can't drop the stores of
        // `calculate`. This covers only memory whose address has escaped, hence DoNotOptimize on
        // the results in the callers.
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * count);
}

static void multiply(benchmark::State& state)
{
    // c starts as a copy of a only to have its memory allocated before the timing starts.
    auto a = makeAffine(state.range(0)), b = makeProjections(state.range(0)), c = a;
    benchmark::DoNotOptimize(c.data());
    forEach(state, [&](int64_t i) { ZDRMatrix4x4Mult(a[i], b[i], &c[i]); });
}

static void multiplyEigen(benchmark::State& state)
{
    auto a = as<EigenMatrix>(makeAffine(state.range(0)));
    auto b = as<EigenMatrix>(makeProjections(state.range(0))), c = a;
    benchmark::DoNotOptimize(c.data());
    forEach(state, [&](int64_t i) { c[i] = a[i] * b[i]; });
}

static void multiplyGLM(benchmark::State& state)
{
    auto a = as<glm::dmat4>(makeAffine(state.range(0)));
    auto b = as<glm::dmat4>(makeProjections(state.range(0))), c = a;
    benchmark::DoNotOptimize(c.data());
    // The factors are swapped because GLM holds the transposes, and the transpose of a * b is that
    // of b times that of a.
    forEach(state, [&](int64_t i) { c[i] = b[i] * a[i]; });
}

static void transform(benchmark::State& state)
{
    ZDRMatrix4x4 m = makeAffine(1)[0];
    std::vector<ZDRVector3> points(state.range(0), {1, 2, 3}), results = points;
    for (auto _ : state) {
        // One call takes the whole array, so the loop and the count of items stand here instead of
        // in forEach.
        ZDRVector3MultMatrix4x4(points.data(), state.range(0), m, results.data());
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

static void transformEigen(benchmark::State& state)
{
    // Affine3d multiplies column vectors and wants the translation in the last column; the
    // transpose moves it there from the last row.
    Eigen::Affine3d m(as<EigenMatrix>(makeAffine(1)[0]).transpose());
    std::vector<Eigen::Vector3d> points(state.range(0), {1, 2, 3}), results = points;
    benchmark::DoNotOptimize(results.data());
    forEach(state, [&](int64_t i) { results[i] = m * points[i]; });
}

static void transformGLM(benchmark::State& state)
{
    auto m = as<glm::dmat4>(makeAffine(1)[0]);
    std::vector<glm::dvec3> points(state.range(0), {1, 2, 3}), results = points;
    benchmark::DoNotOptimize(results.data());
    // A fourth coordinate of 1 makes the translation count. It stays 1 under an affine matrix, so
    // it can be dropped without a division.
    forEach(state, [&](int64_t i) { results[i] = glm::dvec3(m * glm::dvec4(points[i], 1)); });
}

using Make = std::vector<ZDRMatrix4x4>(int64_t count);

static void invert(benchmark::State& state, Make* make)
{
    auto a = make(state.range(0)), b = a;
    benchmark::DoNotOptimize(b.data());
    forEach(state, [&](int64_t i) { ZDRMatrix4x4Invert(a[i], &b[i]); });
}

static void invertAffineEigen(benchmark::State& state)
{
    auto a = as<EigenMatrix>(makeAffine(state.range(0))), b = a;
    benchmark::DoNotOptimize(b.data());
    // Nothing in the type tells Eigen that the matrix is affine, so this is its general 4x4
    // inverse.
    forEach(state, [&](int64_t i) { b[i] = a[i].inverse(); });
}

static void invertAffineGLM(benchmark::State& state)
{
    auto a = as<glm::dmat4>(makeAffine(state.range(0))), b = a;
    benchmark::DoNotOptimize(b.data());
    // Holds only while the last row of GLM's matrix is 0, 0, 0, 1, so it must not be given the
    // matrices of makeProjections.
    forEach(state, [&](int64_t i) { b[i] = glm::affineInverse(a[i]); });
}

static void invertProjectionEigen(benchmark::State& state)
{
    auto a = as<EigenMatrix>(makeProjections(state.range(0))), b = a;
    benchmark::DoNotOptimize(b.data());
    forEach(state, [&](int64_t i) { b[i] = a[i].partialPivLu().inverse(); });
}

// A matrix is 16 doubles or 128 bytes, so the three arrays take 24 KiB for 64 matrices and 384 KB
// for 1000.
BENCHMARK(multiply)->Arg(64)->Arg(1000);
BENCHMARK(multiplyEigen)->Arg(64)->Arg(1000);
BENCHMARK(multiplyGLM)->Arg(64)->Arg(1000);
BENCHMARK(transform)->Arg(1000)->Arg(10000)->Arg(100000);
BENCHMARK(transformEigen)->Arg(1000)->Arg(10000)->Arg(100000);
BENCHMARK(transformGLM)->Arg(1000)->Arg(10000)->Arg(100000);
// Passes makeAffine as `make`; the capture further down times the same function with
// makeProjections.
BENCHMARK_CAPTURE(invert, affine, makeAffine)->Arg(1000);
BENCHMARK(invertAffineEigen)->Arg(1000);
BENCHMARK(invertAffineGLM)->Arg(1000);
BENCHMARK_CAPTURE(invert, projection, makeProjections)->Arg(1000);
BENCHMARK(invertProjectionEigen)->Arg(1000);

BENCHMARK_MAIN();
