#pragma once

#include "Host/Base/HBString.h"
#include "ZandorRuntime/Math/ZDRVector3.h"

#include <vector>

extern HBClass kZDRSplineContextClass;

// A curve through space that a document brought along: one Bezier curve over all control vertices.
struct ZDRSpline : HBObject {
    static constexpr HBClass& kClass = kZDRSplineContextClass;

    std::vector<ZDRVector3> controlVertices;
    std::vector<ZDRVector3> secondPoints; // none, or one for each vertex; only copied
    bool isClosed = false;                // both only kept
    int32_t splineType = 0;
    std::vector<ZDRVector3> scratch;
    HBRef<HBString> name;
};

uint32_t ZDRSplineGetTypeID();
HBRef<ZDRSpline> ZDRSplineCreate();
HBRef<ZDRSpline> ZDRSplineCreateCopy(const ZDRSpline* spline);
void ZDRSplineCopy(const ZDRSpline* source, ZDRSpline* destination); // all but the name
void ZDRSplineClear(ZDRSpline* spline);                              // keeps type and name

HBString* ZDRSplineGetName(const ZDRSpline* spline);
void ZDRSplineSetName(ZDRSpline* spline, HBString* name);
int32_t ZDRSplineGetSplineType(const ZDRSpline* spline);
void ZDRSplineSetSplineType(ZDRSpline* spline, int32_t type);
bool ZDRSplineGetIsClosed(const ZDRSpline* spline);
void ZDRSplineSetIsClosed(ZDRSpline* spline, bool isClosed);

uint32_t ZDRSplineGetControlVertexCount(const ZDRSpline* spline);
void ZDRSplineSetControlVertexCount(ZDRSpline* spline, uint32_t count); // new ones are zero
ZDRVector3* ZDRSplineGetControlVertices(ZDRSpline* spline);
ZDRVector3* ZDRSplineGetControlVertexAtIndex(ZDRSpline* spline, uint32_t index); // null outside
void ZDRSplineSetControlVertexAtIndex(
    ZDRSpline* spline, uint32_t index, const ZDRVector3& vertex); // ignored outside

// The point at t, from 0 at the first vertex to 1 at the last. False without vertices. The output
// may be null.
bool ZDRSplineEvaluate(ZDRSpline* spline, ZDRVector3* point, double t);
