/*
 * Lets tests compare vectors, boxes and similar values with a tolerance and names the first
 * component that is off.
 */
#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

inline constexpr double kPi = std::numbers::pi;

// Compares values that consist of doubles component by component.
template <class T>
testing::AssertionResult isNear(const T& value, const T& expected, double tolerance = 1e-12)
{
    static_assert(sizeof(T) % sizeof(double) == 0);
    auto a = reinterpret_cast<const double*>(&value),
         b = reinterpret_cast<const double*>(&expected);
    for (size_t i = 0; i < sizeof(T) / sizeof(double); i++) {
        // Written as a negation so that NaN fails, since any comparison with it is false.
        if (!(std::abs(a[i] - b[i]) <= tolerance))
            return testing::AssertionFailure()
                << "component " << i << " is " << a[i] << " instead of " << b[i];
    }
    return testing::AssertionSuccess();
}
