#include "ZandorRuntime/Math/ZDRFrustum.h"

#include "ZandorRuntime/Math/ZDRMatrix4x4.h"

#include <cmath>

// The plane's value at the box's centre, and how far the box reaches to both sides of it.
struct Side {
    double center, reach;
};

static inline Side sideOfPlane(const ZDRPlane& plane, const ZDRAABB& box)
{
    const ZDRVector3 &c = box.center, &h = box.halfExtents;
    return {plane.a * c.x + plane.b * c.y + plane.c * c.z + plane.d,
        std::abs(plane.a) * h.x + std::abs(plane.b) * h.y + std::abs(plane.c) * h.z};
}

double ZDRPlaneBoxClassify(const ZDRPlane& plane, const ZDRAABB& box)
{
    auto [center, reach] = sideOfPlane(plane, box);
    return std::abs(center) > reach ? center : 0;
}

int ZDRFrustumClassifyBox(const ZDRPlane* planes, const ZDRAABB& box)
{
    int result = kZDRFrustumInside;
    for (int i = 0; i < 6; i++) {
        auto [center, reach] = sideOfPlane(planes[i], box);
        if (center < -reach)
            return kZDRFrustumOutside;
        if (!(center > reach))
            result = kZDRFrustumIntersects;
    }
    return result;
}

int ZDRFrustumClassifyLocalBox(const ZDRPlane* planes, const ZDRAABB& box, const ZDRMatrix4x4& m)
{
    ZDRAABB transformed;
    ZDRAABBXFormMatrix4x4(box, m, &transformed);
    return ZDRFrustumClassifyBox(planes, transformed);
}

double ZDRFrustumBoxDistance(const ZDRPlane* planes, const ZDRAABB& box)
{
    double product = 1;
    for (int i = 0; i < 6; i++) {
        double value = ZDRPlaneBoxClassify(planes[i], box);
        if (value > 0)
            return value;
        product *= value;
    }
    return -product;
}

static int countCornersInside(const ZDRPlane& plane, const ZDRVector3* corners)
{
    int inside = 0;
    for (int i = 0; i < 8; i++) {
        const ZDRVector3& p = corners[i];
        inside += float(plane.a * p.x + plane.b * p.y + plane.c * p.z + plane.d) > 0;
    }
    return inside;
}

int ZDRGetOBBRelativePositionAgainstFrustum(const ZDRVector3& minimum, const ZDRVector3& maximum,
    const ZDRMatrix4x4& m, const ZDRPlane* planes, int* hint)
{
    ZDRAABB box;
    ZDRVector3 corners[8];
    ZDRAABBCreateFromExtrema(&box, minimum, maximum);
    ZDRAABBComputeCorners(box, &m, corners, 0);

    int result = kZDRFrustumInside;
    int first = hint ? *hint : 0;
    for (int i = 0; i < 6; i++) {
        int index = (first + i) % 6;
        int inside = countCornersInside(planes[index], corners);
        if (inside == 0) {
            if (hint)
                *hint = index;
            return kZDRFrustumOutside;
        }
        if (inside < 8)
            result = kZDRFrustumIntersects;
    }
    return result;
}
