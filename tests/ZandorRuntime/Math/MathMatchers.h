#pragma once

#include "ZandorRuntime/Math/ZDRMatrix4x4.h"
#include "ZandorRuntime/Math/ZDRQuaternion.h"

#include <gtest/gtest.h>

#include <cmath>

// Values that consist of doubles only, component by component: EXPECT_PRED3(near, a, b, 1e-9).
template <class T> testing::AssertionResult near(const T& a, const T& b, double tolerance = 1e-12)
{
    static_assert(sizeof(T) % sizeof(double) == 0);
    auto x = reinterpret_cast<const double*>(&a), y = reinterpret_cast<const double*>(&b);
    for (size_t i = 0; i < sizeof(T) / sizeof(double); i++) {
        if (!(std::abs(x[i] - y[i]) <= tolerance))
            return testing::AssertionFailure()
                << "component " << i << " is " << x[i] << " instead of " << y[i];
    }
    return testing::AssertionSuccess();
}
