#pragma once

#include "Host/Base/HBString.h"

// Numbers separated by white space, each perhaps with one comma after it. The first function stops
// at what is no number, and a single number fills all places; the second one reads 0 there.
void HBStringScanFloats(std::string_view text, double* numbers, int64_t count);
void HBStringScanHGFloats(std::string_view text, double* numbers, int64_t count);

// What follows the first occurrence of the prefix, null when nothing does.
HBRef<HBString> ZDRStringCreateSubstringAfterPrefix(const HBString* text, std::string_view prefix);
