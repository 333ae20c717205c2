#pragma once

// Floats, from (x, y) to (x + width, y + height).
struct ZDRRect {
    float x = 0, y = 0, width = 0, height = 0;
    bool operator==(const ZDRRect&) const = default;
};

inline ZDRRect ZDRRectMake(float x, float y, float width, float height)
{
    return {x, y, width, height};
}

inline bool ZDRRectIsEqualToRect(const ZDRRect& a, const ZDRRect& b)
{
    return a == b;
}

bool ZDRRectContainsRect(const ZDRRect& outer, const ZDRRect& inner); // edges may touch
void ZDRRectUnion(const ZDRRect& a, const ZDRRect& b, ZDRRect* result);
