/*
 * Builds outlines as a list of elements and finds the box around their points. Rectangles,
 * ellipses and arcs are put together from moveTo, lineTo, curveTo and close, so they keep the same
 * rule: an outline begins with a Move. begin() upholds it by looking at the last element, and
 * `start` remembers where the outline began, for close() and for what is drawn after it. Round
 * shapes come from turn(), as cubic curves.
 */
#include "Host/Graphics/HGPath.h"

#include <algorithm>
#include <cmath>
#include <numbers>

constinit HBClass kHGPathClass{.name = "HGPath"};

HBRef<HGPath> HGPathCreate()
{
    return HBCreate<HGPath>();
}

HBRef<HGPath> HGPathCreateCopy(const HGPath* path)
{
    return HBCreate<HGPath>(*path);
}

void HGPath::moveTo(HGPoint point)
{
    start = point;
    // A move right after a move replaces it, so no two stand in a row.
    if (!list.empty() && list.back().type == HGPathElementType::Move)
        list.back().end = point;
    else
        list.push_back({HGPathElementType::Move, point, {}});
}

void HGPath::begin(HGPoint point)
{
    if (list.empty())
        moveTo(point);
    else if (list.back().type == HGPathElementType::Close)
        moveTo(start);
}

void HGPath::lineTo(HGPoint point)
{
    // The first point of an empty path becomes a move alone, without a line of no length behind
    // it.
    if (list.empty())
        return moveTo(point);
    begin(point);
    list.push_back({HGPathElementType::Line, point, {}});
}

void HGPath::curveTo(HGPoint control, HGPoint end)
{
    begin(control);
    list.push_back({HGPathElementType::QuadCurve, end, {control}});
}

void HGPath::curveTo(HGPoint control1, HGPoint control2, HGPoint end)
{
    begin(control1);
    list.push_back({HGPathElementType::Curve, end, {control1, control2}});
}

void HGPath::close()
{
    // Closing twice, or closing an empty path, adds nothing. The element ends at `start`, so the
    // end of the last element is where the pen stands even after closing.
    if (!list.empty() && list.back().type != HGPathElementType::Close)
        list.push_back({HGPathElementType::Close, start, {}});
}

void HGPath::addRect(const HGRect& rect)
{
    moveTo({rect.x, rect.y});
    lineTo({rect.x + rect.width, rect.y});
    lineTo({rect.x + rect.width, rect.y + rect.height});
    lineTo({rect.x, rect.y + rect.height});
    close();
}

// From centre + a towards centre + b, and on.
void HGPath::turn(HGPoint centre, HGPoint a, HGPoint b, double angle)
{
    // One cubic stays close to a circle only over a short angle, so each piece is at most a
    // quarter turn. The 1e-9 keeps a rounding error from adding a piece: 2 pi gives 4 pieces with
    // a reach of 4 / 3 * tan(pi / 8), about 0.552.
    int pieces = int(std::ceil(angle / (std::numbers::pi / 2) - 1e-9));
    double step = angle / pieces, reach = 4. / 3 * std::tan(step / 4);
    for (int i = 0; i < pieces; i++) {
        // The point at that angle, moved along the tangent by `ahead`. As a and b may differ in
        // length, the same numbers draw ellipses.
        auto around = [&](double angle, double ahead) {
            double sine = std::sin(angle), cosine = std::cos(angle);
            double forA = cosine - ahead * sine, forB = sine + ahead * cosine;
            return HGPoint{centre.x + forA * a.x + forB * b.x, centre.y + forA * a.y + forB * b.y};
        };
        curveTo(around(i * step, reach), around((i + 1) * step, -reach), around((i + 1) * step, 0));
    }
}

void HGPath::addEllipse(const HGRect& box)
{
    double rx = box.width / 2, ry = box.height / 2;
    HGPoint centre{box.x + rx, box.y + ry};
    moveTo({centre.x + rx, centre.y});
    turn(centre, {rx, 0}, {0, ry}, 2 * std::numbers::pi);
    close();
}

void HGPath::addArc(HGPoint corner, HGPoint end, double radius)
{
    begin(corner);
    HGPoint from = list.back().end;
    HGPoint back{from.x - corner.x, from.y - corner.y}, on{end.x - corner.x, end.y - corner.y};
    double sine = back.x * on.y - back.y * on.x, cosine = back.x * on.x + back.y * on.y;
    double angle = std::atan2(std::abs(sine), cosine); // between the lines
    // The distance from the corner to where the circle touches, as a fraction of the line back. At
    // a right angle, with radius 10 and a line of 40, it is 10 / 1 / 40 = 0.25.
    double length = radius / std::tan(angle / 2) / std::hypot(back.x, back.y);
    // Points on one line, points that coincide and a radius that is not positive leave no circle
    // to draw, only the line.
    if (sine == 0 || !(radius > 0) || !std::isfinite(length))
        return lineTo(corner);
    HGPoint ahead{-back.x * length, -back.y * length}; // from where the circle begins to the corner
    HGPoint touch{corner.x - ahead.x, corner.y - ahead.y};
    double scale = radius / std::hypot(ahead.x, ahead.y);
    HGPoint b{ahead.x * scale, ahead.y * scale}, a{b.y, -b.x}; // a circle that turns left
    if (sine > 0)
        a = {-a.x, -a.y};
    lineTo(touch);
    turn({touch.x - a.x, touch.y - a.y}, a, b, std::numbers::pi - angle);
}

HGRect HGPath::boundingBox() const
{
    if (list.empty())
        return {};
    // Starting from a point of the path, not from zero, keeps the origin out of the box.
    HGPoint low = list[0].end, high = low;
    auto include = [&](HGPoint point) {
        low = {std::min(low.x, point.x), std::min(low.y, point.y)};
        high = {std::max(high.x, point.x), std::max(high.y, point.y)};
    };
    for (const HGPathElement& element : list) {
        include(element.end);
        for (int i = 0; i < element.controlCount(); i++)
            include(element.controls[i]);
    }
    return {low.x, low.y, high.x - low.x, high.y - low.y};
}
