/*
 * Solves linear equations by elimination with row exchanges, then substitutes backwards from the
 * last variable.
 */
#include "ZandorRuntime/Math/ZDRGaussianSolve.h"

#include <algorithm>
#include <cmath>

bool ZDRGaussianSolve(double* matrix, int rows, int variables, double* solution)
{
    constexpr double kSmallestPivot = 1e-6;
    auto entry = [=](int row, int column) -> double& { return matrix[column * rows + row]; };
    std::fill_n(solution, variables, 0.0);

    for (int k = 0; k < rows; k++) {
        int pivot = k;
        for (int row = k + 1; row < rows; row++) {
            // Dividing by the largest entry of the column keeps rounding errors small.
            if (std::abs(entry(row, k)) > std::abs(entry(pivot, k)))
                pivot = row;
        }
        for (int column = k; pivot != k && column <= variables; column++)
            std::swap(entry(k, column), entry(pivot, column));

        if (std::abs(entry(k, k)) < kSmallestPivot) {
            // In the last row the diagonal lies in the column of right-hand sides, so a value near
            // 0 there is no failure.
            if (k < variables)
                return false;
            continue;
        }
        for (int row = k + 1; row < rows; row++) {
            // Runs from right to left because every step needs entry(row, k), which the last step
            // clears.
            for (int column = rows - 1; column >= k; column--)
                entry(row, column) -= entry(k, column) * entry(row, k) / entry(k, k);
        }
    }
    // Row i now holds only variables from i on, and the later ones are already known.
    for (int i = variables - 1; i >= 0; i--) {
        double rest = entry(i, variables);
        for (int j = i + 1; j < variables; j++)
            rest -= entry(i, j) * solution[j];
        solution[i] = rest / entry(i, i);
    }
    return true;
}
