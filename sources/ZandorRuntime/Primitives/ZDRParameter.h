#pragma once

#include "Host/Base/HBString.h"
#include "ZandorRuntime/Foundation/ZDRBaseType.h"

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
    kZDRParameterEnd
};

// What belongs to each parameter, wherever it is used.
struct ZDRParameterInfo {
    ZDRParameter parameter;
    ZDRBaseType type; // float or integer
    HBString* word;   // in key paths; null: it can't be animated
    uint64_t commandID;
};
// Where a parameter has two rows, the first is its own.
inline constexpr ZDRParameterInfo kZDRParameterInfos[] = {
    {kZDRParameterWidth, kZDRBaseTypeFloat, "width"_hb, 2},
    {kZDRParameterHeight, kZDRBaseTypeFloat, "height"_hb, 3},
    {kZDRParameterLength, kZDRBaseTypeFloat, "length"_hb, 4},
    {kZDRParameterWidthSegmentCount, kZDRBaseTypeInt, "widthSegmentCount"_hb, 5},
    {kZDRParameterHeightSegmentCount, kZDRBaseTypeInt, "heightSegmentCount"_hb, 6},
    {kZDRParameterLengthSegmentCount, kZDRBaseTypeInt, "lengthSegmentCount"_hb, 7},
    {kZDRParameterChamferRadius, kZDRBaseTypeFloat, "chamferRadius"_hb, 8},
    {kZDRParameterChamferSegmentCount, kZDRBaseTypeInt, "chamferSegmentCount"_hb, 9},
    {kZDRParameterRadius, kZDRBaseTypeFloat, "radius"_hb, 10},
    {kZDRParameterRadius, kZDRBaseTypeFloat, "capRadius"_hb, 18},
    {kZDRParameterSegmentCount, kZDRBaseTypeInt, "segmentCount"_hb, 11},
    {kZDRParameterRadialSpan, kZDRBaseTypeFloat, "radialSpan"_hb, 12},
    {kZDRParameterRadialSegmentCount, kZDRBaseTypeInt, "radialSegmentCount"_hb, 13},
    {kZDRParameterTopRadius, kZDRBaseTypeFloat, "topRadius"_hb, 14},
    {kZDRParameterBottomRadius, kZDRBaseTypeFloat, "bottomRadius"_hb, 15},
    {kZDRParameterInnerRadius, kZDRBaseTypeFloat, "innerRadius"_hb, 16},
    {kZDRParameterOuterRadius, kZDRBaseTypeFloat, "outerRadius"_hb, 17},
    {kZDRParameterCapSegmentCount, kZDRBaseTypeInt, "capSegmentCount"_hb, 19},
    {kZDRParameterRingRadius, kZDRBaseTypeFloat, "ringRadius"_hb, 20},
    {kZDRParameterPipeRadius, kZDRBaseTypeFloat, "pipeRadius"_hb, 21},
    {kZDRParameterRingSegmentCount, kZDRBaseTypeInt, "ringSegmentCount"_hb, 22},
    {kZDRParameterPipeSegmentCount, kZDRBaseTypeInt, "pipeSegmentCount"_hb, 23},
    {kZDRParameterPrimitiveType, kZDRBaseTypeInt, nullptr, 25},
    {kZDRParameterSphereType, kZDRBaseTypeInt, nullptr, 0},
};

constexpr const ZDRParameterInfo& ZDRParameterGetInfo(ZDRParameter parameter)
{
    const ZDRParameterInfo* info = kZDRParameterInfos;
    while (info->parameter != parameter)
        info++;
    return *info;
}

// False also for numbers that no parameter has.
constexpr bool ZDRParameterHasType(int64_t parameter, ZDRBaseType type)
{
    for (const ZDRParameterInfo& info : kZDRParameterInfos) {
        if (info.parameter == parameter)
            return info.type == type;
    }
    return false;
}
constexpr bool ZDRParameterIsFloat(int64_t parameter)
{
    return ZDRParameterHasType(parameter, kZDRBaseTypeFloat);
}
constexpr bool ZDRParameterIsInteger(int64_t parameter)
{
    return ZDRParameterHasType(parameter, kZDRBaseTypeInt);
}
