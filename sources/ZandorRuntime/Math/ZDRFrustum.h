#pragma once

#include "ZandorRuntime/Math/ZDRAABB.h"
#include "ZandorRuntime/Math/ZDRPlane.h"

// A frustum is six planes in a row; the points on the positive side of all of them are inside.
enum { kZDRFrustumInside = 0, kZDRFrustumOutside = 1, kZDRFrustumIntersects = 2 };

// 0 when the plane cuts or touches the box, else the plane's value at the box's centre.
double ZDRPlaneBoxClassify(const ZDRPlane& plane, const ZDRAABB& box);

// One of the three constants. The second takes the box through a matrix first.
int ZDRFrustumClassifyBox(const ZDRPlane* planes, const ZDRAABB& box);
int ZDRFrustumClassifyLocalBox(const ZDRPlane* planes, const ZDRAABB& box, const ZDRMatrix4x4& m);

// The value of the first plane that has the whole box on its positive side. Without one, minus the
// product of all values: 0 when a plane cuts the box.
double ZDRFrustumBoxDistance(const ZDRPlane* planes, const ZDRAABB& box);

// The same for the box between two corners after it has been turned by m: tighter than the box
// around it. `hint`, if given, is the index of the plane to test first, 0 to 5, and is set to the
// one that rejects the box. A box that was out of view mostly still is, and for the same plane.
int ZDRGetOBBRelativePositionAgainstFrustum(const ZDRVector3& minimum, const ZDRVector3& maximum,
    const ZDRMatrix4x4& m, const ZDRPlane* planes, int* hint);
