#pragma once

#include "Host/Base/HBError.h"
#include "Host/Graphics/HGContext.h"

struct ZDRColor4;
struct ZDRShape;

// Pictures of how a shape comes about, for developers. Without a shape nothing is drawn.

// A PDF file with a page for each stage: the path; the outlines after the chamfer's inset; the same
// with the path's points; the same with the normals; the triangles.
bool ZDRShapeWriteToFile(
    const ZDRShape* shape, std::string_view path, HBRef<HBError>* error = nullptr);

void ZDRShapeDrawOutline(const ZDRShape* shape, HGContext* context);
void ZDRShapeDrawFlattenedOutline(const ZDRShape* shape, HGContext* context); // holes are dashed
void ZDRShapeDrawControlPoints(const ZDRShape* shape, HGContext* context);    // numbered in order
void ZDRShapeDrawNormals(const ZDRShape* shape, HGContext* context);
void ZDRShapeDrawDelaunayTriangulation(const ZDRShape* shape, bool fill, HGContext* context);

void ZDRDrawCircleAtPoint(bool gray, HGContext* context, HGPoint point);
void ZDRDrawCrossAtPoint(bool gray, HGContext* context, HGPoint point);
void ZDRDrawNumberAtPoint(int64_t number, HGContext* context, HGPoint point);

// A hue runs from 0, red, to 1, red again, and on.
void ZDRHSBToRGB(
    double* red, double* green, double* blue, double hue, double saturation, double brightness);
