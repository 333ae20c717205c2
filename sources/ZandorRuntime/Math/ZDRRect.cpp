/*
 * Tests and joins rectangles by comparing their edges.
 */
#include "ZandorRuntime/Math/ZDRRect.h"

#include <algorithm>

bool ZDRRectContainsRect(const ZDRRect& outer, const ZDRRect& inner)
{
    return inner.x >= outer.x && inner.y >= outer.y
        && outer.x + outer.width >= inner.x + inner.width
        && outer.y + outer.height >= inner.y + inner.height;
}

void ZDRRectUnion(const ZDRRect& a, const ZDRRect& b, ZDRRect* result)
{
    // An empty rectangle still counts with its position: (0, 0, 0, 0) and (5, 5, 1, 1) give (0, 0,
    // 6, 6).
    float x = std::min(a.x, b.x), y = std::min(a.y, b.y);
    float right = std::max(a.x + a.width, b.x + b.width);
    float top = std::max(a.y + a.height, b.y + b.height);
    *result = {x, y, right - x, top - y};
}
