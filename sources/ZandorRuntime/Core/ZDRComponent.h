#pragma once

#include "ZandorRuntime/Foundation/ZDRBaseType.h"

// Single components of vertex values, of the types that sources store.

bool ZDRComponentTypeIsKnown(ZDRBaseType type);
double ZDRComponentRead(ZDRBaseType type, const void* address);
// Integers are cut toward zero; what their type can't hold is clamped and not-a-number becomes 0.
void ZDRComponentWrite(ZDRBaseType type, void* address, double value);
// What stands for 1 where values have unit scale: the largest number of 8 and 16 bits, else 1.
double ZDRComponentUnit(ZDRBaseType type);

// IEEE half floats without subnormals. The mantissa is cut off, and what is too large becomes the
// largest finite one.
uint16_t ZDRHalfFromFloat(float value);
float ZDRFloatFromHalf(uint16_t half);
