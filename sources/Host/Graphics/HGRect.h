#pragma once

struct HGPoint {
    double x = 0, y = 0;
    bool operator==(const HGPoint&) const = default;
};

struct HGSize {
    double width = 0, height = 0;
    bool operator==(const HGSize&) const = default;
};

struct HGRect {
    double x = 0, y = 0, width = 0, height = 0;
    bool operator==(const HGRect&) const = default;
};

// Takes (x, y) to (a x + c y + tx, b x + d y + ty).
struct HGTransform {
    double a = 1, b = 0, c = 0, d = 1, tx = 0, ty = 0;
};
