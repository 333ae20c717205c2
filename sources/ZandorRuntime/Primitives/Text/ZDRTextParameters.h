#pragma once

#include "Host/Text/HTFont.h"
#include "ZandorRuntime/Primitives/Text/ZDRShapeParameters.h"

enum ZDRTextAlignmentMode : int32_t {
    kZDRTextAlignmentNatural = 0,
    kZDRTextAlignmentLeft = 1,
    kZDRTextAlignmentRight = 2,
    kZDRTextAlignmentCenter = 3,
    kZDRTextAlignmentJustified = 4,
};

enum ZDRTextTruncationMode : int32_t {
    kZDRTextTruncationNone = 0,
    kZDRTextTruncationStart = 1,
    kZDRTextTruncationEnd = 2,
    kZDRTextTruncationMiddle = 3,
};

// How a text is broken into lines. The modes need a frame: wrapped lines are aligned in it, others
// truncated.
struct ZDRTextLayout {
    HBRef<HBObject> string; // text, or attributed text, which brings its fonts and styles
    HBRef<HTFont> font;     // null: Helvetica with 36 units
    int32_t alignmentMode = kZDRTextAlignmentNatural;
    int32_t truncationMode = kZDRTextTruncationNone;
    bool wrapped = false;
    bool useCustomContainerFrame = false;
    HGRect containerFrame;

    bool operator==(const ZDRTextLayout&) const = default; // the very same objects
};

struct ZDRTextParameters : ZDRShapeParameters {
    ZDRTextLayout layout;
    bool useSeparateGeometryElements = false; // for each letter

    bool operator==(const ZDRTextParameters&) const = default;
};
