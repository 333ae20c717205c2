/*
 * Multiplies 4x4 matrices of doubles, with plain loops or with AVX, behind one entry point that
 * goes through ZDRRoutine. Both forms take a matrix as four rows of four consecutive numbers and
 * add the terms of an element in the same order. Both finish the whole product before they write,
 * so the result may be one of the factors. ZDRConcatBaseType puts the product behind a type tag
 * and hands other types on to addition.
 */
#include "ZandorRuntime/Math/ZDRMatrix4x4.h"

#include "ZandorRuntime/Foundation/ZDRBaseType.h"
#include "ZandorRuntime/Math/ZDRRoutine.h"

#include <immintrin.h>

void ZDRMatrix4x4Mult_C(const ZDRMatrix4x4& a, const ZDRMatrix4x4& b, ZDRMatrix4x4* result)
{
    ZDRMatrix4x4 product;
    for (int i = 0; i < 16; i += 4) {
        for (int j = 0; j < 4; j++) {
            product.m[i + j] = a.m[i] * b.m[j] + a.m[i + 1] * b.m[4 + j] + a.m[i + 2] * b.m[8 + j]
                + a.m[i + 3] * b.m[12 + j];
        }
    }
    *result = product;
}

// One row of the product: the rows of b, each times one element of the row of a.
[[gnu::target("avx"), gnu::always_inline]] static inline __m256d multiplyRow(
    const double* a, __m256d b0, __m256d b1, __m256d b2, __m256d b3)
{
    // Each broadcast repeats a pair of a's elements in both halves of a register. The mask 0b0000
    // then spreads the first of the pair over all four lanes, 0b1111 the second.
    __m256d a01 = _mm256_broadcast_pd(reinterpret_cast<const __m128d*>(a));
    __m256d a23 = _mm256_broadcast_pd(reinterpret_cast<const __m128d*>(a + 2));
    __m256d sum = _mm256_add_pd(_mm256_mul_pd(_mm256_permute_pd(a01, 0b0000), b0),
        _mm256_mul_pd(_mm256_permute_pd(a01, 0b1111), b1));
    sum = _mm256_add_pd(sum, _mm256_mul_pd(_mm256_permute_pd(a23, 0b0000), b2));
    return _mm256_add_pd(sum, _mm256_mul_pd(_mm256_permute_pd(a23, 0b1111), b3));
}

// Written out row by row: as a loop it is not much faster than the plain routine.
[[gnu::target("avx")]] void ZDRMatrix4x4Mult_AVX(
    const ZDRMatrix4x4& a, const ZDRMatrix4x4& b, ZDRMatrix4x4* result)
{
    __m256d b0 = _mm256_loadu_pd(b.m), b1 = _mm256_loadu_pd(b.m + 4);
    __m256d b2 = _mm256_loadu_pd(b.m + 8), b3 = _mm256_loadu_pd(b.m + 12);
    __m256d row0 = multiplyRow(a.m, b0, b1, b2, b3);
    __m256d row1 = multiplyRow(a.m + 4, b0, b1, b2, b3);
    __m256d row2 = multiplyRow(a.m + 8, b0, b1, b2, b3);
    __m256d row3 = multiplyRow(a.m + 12, b0, b1, b2, b3);
    _mm256_storeu_pd(result->m, row0);
    _mm256_storeu_pd(result->m + 4, row1);
    _mm256_storeu_pd(result->m + 8, row2);
    _mm256_storeu_pd(result->m + 12, row3);
}

void ZDRMatrix4x4Mult(const ZDRMatrix4x4& a, const ZDRMatrix4x4& b, ZDRMatrix4x4* result)
{
    ZDRRoutine<ZDRMatrix4x4Mult_C, ZDRMatrix4x4Mult_AVX>::call(a, b, result);
}

void ZDRConcatBaseType(ZDRBaseType type, const void* a, const void* b, void* result)
{
    // Matrices are joined by multiplication with a on the left, so here the order of the arguments
    // matters.
    if (type != kZDRBaseTypeMatrix4x4)
        return ZDRAddBaseType(type, a, b, result);
    ZDRMatrix4x4Mult(*static_cast<const ZDRMatrix4x4*>(a), *static_cast<const ZDRMatrix4x4*>(b),
        static_cast<ZDRMatrix4x4*>(result));
}
