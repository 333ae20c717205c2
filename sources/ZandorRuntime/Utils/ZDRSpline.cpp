/*
 * Keeps the control points of a curve along with a few settings, and computes points on the curve.
 * Evaluation uses the control vertices alone; the type, the closed flag and the second points
 * don't affect it. It works in a buffer inside the spline, so one spline must not be evaluated on
 * two threads at once.
 */
#include "ZandorRuntime/Utils/ZDRSpline.h"

#include "Host/Base/HBFormat.h"
#include "ZandorRuntime/Foundation/ZDRType.h"

static HBRef<HBString> copyDescription(const HBObject* spline)
{
    return HBStringCreateWithFormat("<ZDRSpline %p>", static_cast<const void*>(spline));
}

constinit HBClass kZDRSplineContextClass{.name = "ZDRSpline", .copyDescription = copyDescription};

uint32_t ZDRSplineGetTypeID()
{
    return ZDRTypeRegister(kZDRSplineContextClass);
}

HBRef<ZDRSpline> ZDRSplineCreate()
{
    return HBCreate<ZDRSpline>();
}

HBRef<ZDRSpline> ZDRSplineCreateCopy(const ZDRSpline* spline)
{
    auto copy = ZDRSplineCreate();
    ZDRSplineCopy(spline, copy);
    return copy;
}

void ZDRSplineCopy(const ZDRSpline* source, ZDRSpline* destination)
{
    // The vectors are copied with their contents, so later edits of one spline don't reach the
    // other. The scratch buffer is left out, since each evaluation fills it anew.
    destination->controlVertices = source->controlVertices;
    destination->secondPoints = source->secondPoints;
    destination->isClosed = source->isClosed;
    destination->splineType = source->splineType;
}

void ZDRSplineClear(ZDRSpline* spline)
{
    spline->controlVertices.clear();
    spline->secondPoints.clear();
    spline->isClosed = false;
}

HBString* ZDRSplineGetName(const ZDRSpline* spline)
{
    return spline->name;
}

void ZDRSplineSetName(ZDRSpline* spline, HBString* name)
{
    spline->name = name;
}

int32_t ZDRSplineGetSplineType(const ZDRSpline* spline)
{
    return spline->splineType;
}

void ZDRSplineSetSplineType(ZDRSpline* spline, int32_t type)
{
    spline->splineType = type;
}

bool ZDRSplineGetIsClosed(const ZDRSpline* spline)
{
    return spline->isClosed;
}

void ZDRSplineSetIsClosed(ZDRSpline* spline, bool isClosed)
{
    spline->isClosed = isClosed;
}

uint32_t ZDRSplineGetControlVertexCount(const ZDRSpline* spline)
{
    return uint32_t(spline->controlVertices.size());
}

void ZDRSplineSetControlVertexCount(ZDRSpline* spline, uint32_t count)
{
    // Growing can move the storage, so pointers to vertices that were fetched before must be
    // fetched again.
    spline->controlVertices.resize(count);
}

ZDRVector3* ZDRSplineGetControlVertices(ZDRSpline* spline)
{
    // Points into the spline's own storage and is good for as many vertices as the current count,
    // until that changes.
    return spline->controlVertices.data();
}

ZDRVector3* ZDRSplineGetControlVertexAtIndex(ZDRSpline* spline, uint32_t index)
{
    return index < spline->controlVertices.size() ? &spline->controlVertices[index] : nullptr;
}

void ZDRSplineSetControlVertexAtIndex(ZDRSpline* spline, uint32_t index, const ZDRVector3& vertex)
{
    if (ZDRVector3* stored = ZDRSplineGetControlVertexAtIndex(spline, index))
        *stored = vertex;
}

bool ZDRSplineEvaluate(ZDRSpline* spline, ZDRVector3* point, double t)
{
    // Has to come before the loop below, where a size of 0 minus 1 would wrap around to a huge
    // count.
    if (spline->controlVertices.empty())
        return false;
    // With a null output the call only tells whether there is a curve to evaluate.
    if (!point)
        return true;
    // De Casteljau: each round leaves one point less.
    auto& points = spline->scratch;
    // Works on a copy, as the rounds overwrite the points. The buffer keeps its memory for the
    // next call.
    points = spline->controlVertices;
    for (size_t count = points.size() - 1; count; count--) {
        // Going upwards lets each point be overwritten in place, because points[i + 1] still has
        // its value from the round before. For x values 0, 4, 4 and t = 0.5, the first round
        // leaves 2, 4 and the second 3. A single vertex needs no round and is the answer for each
        // t.
        for (size_t i = 0; i < count; i++)
            ZDRVector3Lerp(points[i], points[i + 1], &points[i], t);
    }
    *point = points[0];
    return true;
}
