#pragma once

#include "Host/Base/HBString.h"

// Where the lines of a text begin. Natural: as its language runs.
extern HBString* const kHCAlignmentNatural;
extern HBString* const kHCAlignmentLeft;
extern HBString* const kHCAlignmentRight;
extern HBString* const kHCAlignmentCenter;
extern HBString* const kHCAlignmentJustified;

// Where an ellipsis stands for what has no room in a line.
extern HBString* const kHCTruncationNone;
extern HBString* const kHCTruncationStart;
extern HBString* const kHCTruncationEnd;
extern HBString* const kHCTruncationMiddle;
