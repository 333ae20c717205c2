#pragma once

#include "Host/Base/HBString.h"

// Sizes are floats, counts and types are integers. The numbers are also those of commands.
enum ZDRParameter : int32_t {
    kZDRParameterWidth = 0,
    kZDRParameterHeight = 1,
    kZDRParameterLength = 2,
    kZDRParameterChamferRadius = 3, // of a plane: of its corners
    kZDRParameterRadius = 4,        // of a capsule: of its caps
    kZDRParameterTopRadius = 5,
    kZDRParameterBottomRadius = 6,
    kZDRParameterInnerRadius = 7,
    kZDRParameterOuterRadius = 8,
    kZDRParameterRingRadius = 9,
    kZDRParameterPipeRadius = 10,
    kZDRParameterWidthSegmentCount = 11,
    kZDRParameterHeightSegmentCount = 12,
    kZDRParameterLengthSegmentCount = 13,
    kZDRParameterChamferSegmentCount = 14,
    kZDRParameterRadialSegmentCount = 15,
    kZDRParameterCapSegmentCount = 16,
    kZDRParameterRingSegmentCount = 17,
    kZDRParameterPipeSegmentCount = 18,
    kZDRParameterPrimitiveType = 20, // a ZDRMeshElementType
    kZDRParameterRadialSpan = 21,    // the part of a full turn that is swept
    kZDRParameterSphereType = 22,    // a ZDRSphereType
    kZDRParameterSegmentCount = 23,
};
inline constexpr int32_t kZDRParameterEnd = 24;

constexpr bool ZDRParameterIsFloat(int64_t parameter)
{
    return (parameter >= 0 && parameter <= kZDRParameterPipeRadius)
        || parameter == kZDRParameterRadialSpan;
}
constexpr bool ZDRParameterIsInteger(int64_t parameter)
{
    return parameter >= 0 && parameter < kZDRParameterEnd && parameter != 19
        && !ZDRParameterIsFloat(parameter);
}

// What belongs to each parameter, wherever it is used.
struct ZDRParameterInfo {
    ZDRParameter parameter;
    HBString* word; // in key paths; null: it can't be animated
    uint64_t commandID;
};
// Where a parameter has two rows, the first is its own.
inline constexpr ZDRParameterInfo kZDRParameterInfos[] = {
    {kZDRParameterWidth, "width"_hb, 2},
    {kZDRParameterHeight, "height"_hb, 3},
    {kZDRParameterLength, "length"_hb, 4},
    {kZDRParameterWidthSegmentCount, "widthSegmentCount"_hb, 5},
    {kZDRParameterHeightSegmentCount, "heightSegmentCount"_hb, 6},
    {kZDRParameterLengthSegmentCount, "lengthSegmentCount"_hb, 7},
    {kZDRParameterChamferRadius, "chamferRadius"_hb, 8},
    {kZDRParameterChamferSegmentCount, "chamferSegmentCount"_hb, 9},
    {kZDRParameterRadius, "radius"_hb, 10},
    {kZDRParameterRadius, "capRadius"_hb, 18},
    {kZDRParameterSegmentCount, "segmentCount"_hb, 11},
    {kZDRParameterRadialSpan, "radialSpan"_hb, 12},
    {kZDRParameterRadialSegmentCount, "radialSegmentCount"_hb, 13},
    {kZDRParameterTopRadius, "topRadius"_hb, 14},
    {kZDRParameterBottomRadius, "bottomRadius"_hb, 15},
    {kZDRParameterInnerRadius, "innerRadius"_hb, 16},
    {kZDRParameterOuterRadius, "outerRadius"_hb, 17},
    {kZDRParameterCapSegmentCount, "capSegmentCount"_hb, 19},
    {kZDRParameterRingRadius, "ringRadius"_hb, 20},
    {kZDRParameterPipeRadius, "pipeRadius"_hb, 21},
    {kZDRParameterRingSegmentCount, "ringSegmentCount"_hb, 22},
    {kZDRParameterPipeSegmentCount, "pipeSegmentCount"_hb, 23},
    {kZDRParameterPrimitiveType, nullptr, 25},
    {kZDRParameterSphereType, nullptr, 0},
};

constexpr const ZDRParameterInfo& ZDRParameterGetInfo(ZDRParameter parameter)
{
    const ZDRParameterInfo* info = kZDRParameterInfos;
    while (info->parameter != parameter)
        info++;
    return *info;
}
