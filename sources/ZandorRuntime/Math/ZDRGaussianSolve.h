#pragma once

// Solves `rows` = `variables` + 1 linear equations, of which one must follow from the others. The
// matrix is column-major, with the right-hand sides as its last column, and is destroyed. False,
// with zeros, when the equations do not determine the variables.
bool ZDRGaussianSolve(double* matrix, int rows, int variables, double* solution);
