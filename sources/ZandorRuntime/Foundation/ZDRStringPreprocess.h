#pragma once

#include "Host/Base/HBDictionary.h"

// Resolves the conditional lines of a shader text on the CPU and replaces defined names, so that
// the GLSL compiler sees only the variant that a material needs.
//
// The dialect is not C. For authors of shader texts:
//
// - Known are #define, #undef, #if, #ifdef, #ifndef, #elif, #else and #endif. Lines with #version,
//   #extension, #pragma and #line are ordinary text, any other # line is dropped. So are empty
//   lines.
// - && and || bind equally, and tighter than comparisons. Comparisons inside them always stand in
//   parentheses: #if (USE_POSITION == 2) || (USE_VIEW == 2)
// - Write defined(X). Without parentheses it works only at the end of an expression.
// - No comment on a # line, except after a #define: a word such as `if` in it acts.
// - #define and #undef act even inside a skipped group.
// - A #define without a value or with a single identifier is resolved here. Any other one, also one
//   with arguments, is passed on to the GLSL compiler, which expands it; conditions know the name
//   from then on, with the leading integer of its value.
// - Once a line holds a defined name as a word, every occurrence of that text in the line is
//   replaced, also inside longer words. With texture2D defined, texture2DProj changes only in lines
//   that also hold texture2D.
// - An #else or #endif too many ends the text there, without an error.
// - Marker words of the shader generator (__DoLighting__ ...) stand inside the USE_... group that
//   goes with them, or they reach the GLSL compiler.
//
// `defines` gives names their values, both texts; it may be null. Errors in conditions are printed
// on standard output, and the condition is false unless one value other than 0 is left.
void ZDRStringPreprocess(
    HBMutableString* output, const HBString* source, const HBDictionary* defines);
