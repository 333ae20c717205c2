#pragma once

#include "Host/Text/HTFrame.h"
#include "ZandorRuntime/Primitives/ZDRShapeGeometry.h"

extern HBClass kZDRTextGeometryContextClass;

// A string as solid letters. What it has in common with shapes is set as for them.
struct ZDRTextGeometry : ZDRShapeGeometry {
    static constexpr HBClass& kClass = kZDRTextGeometryContextClass;

    ZDRTextLayout layout;
    bool useSeparateGeometryElements = false;

    // The last layout, which depth and chamfer leave alone.
    HBRef<HTFrame> frame;
    ZDRTextLayout frameLayout;
};

HBRef<ZDRTextGeometry> ZDRTextGeometryCreate();
uint32_t ZDRTextGeometryGetTypeID();
HBRef<HTFont> ZDRTextGeometryGetDefaultFont(); // Helvetica with 36 units to the em

// Nobody changes a string that has been set.
HBObject* ZDRTextGeometryGetString(const ZDRTextGeometry* geometry);
HTFont* ZDRTextGeometryGetFont(const ZDRTextGeometry* geometry);
int32_t ZDRTextGeometryGetAlignmentMode(const ZDRTextGeometry* geometry);
int32_t ZDRTextGeometryGetTruncationMode(const ZDRTextGeometry* geometry);
bool ZDRTextGeometryGetWrapped(const ZDRTextGeometry* geometry);
bool ZDRTextGeometryGetUseCustomContainerFrame(const ZDRTextGeometry* geometry);
HGRect ZDRTextGeometryGetCustomContainerFrame(const ZDRTextGeometry* geometry);
bool ZDRTextGeometryGetUseSeparateGeometryElements(const ZDRTextGeometry* geometry);
void ZDRTextGeometrySetString(ZDRTextGeometry* geometry, HBObject* string);
void ZDRTextGeometrySetFont(ZDRTextGeometry* geometry, HTFont* font);
void ZDRTextGeometrySetAlignmentMode(ZDRTextGeometry* geometry, int32_t mode);
void ZDRTextGeometrySetTruncationMode(ZDRTextGeometry* geometry, int32_t mode);
void ZDRTextGeometrySetWrapped(ZDRTextGeometry* geometry, bool wrapped);
void ZDRTextGeometrySetUseCustomContainerFrame(ZDRTextGeometry* geometry, bool use);
void ZDRTextGeometrySetCustomContainerFrame(ZDRTextGeometry* geometry, const HGRect& frame);
void ZDRTextGeometrySetUseSeparateGeometryElements(ZDRTextGeometry* geometry, bool separate);
