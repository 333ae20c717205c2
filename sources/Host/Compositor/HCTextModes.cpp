/*
 * Defines the strings for alignment and truncation once; the header's extern declarations let
 * other sources link to these same pointers.
 */
#include "Host/Compositor/HCTextModes.h"

HBString* const kHCAlignmentNatural = "natural"_hb;
HBString* const kHCAlignmentLeft = "left"_hb;
HBString* const kHCAlignmentRight = "right"_hb;
HBString* const kHCAlignmentCenter = "center"_hb;
HBString* const kHCAlignmentJustified = "justified"_hb;

HBString* const kHCTruncationNone = "none"_hb;
HBString* const kHCTruncationStart = "start"_hb;
HBString* const kHCTruncationEnd = "end"_hb;
HBString* const kHCTruncationMiddle = "middle"_hb;
