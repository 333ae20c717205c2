#pragma once

#include "Host/Base/HBObject.h"
#include "Host/Graphics/HGRect.h"

#include <vector>

extern HBClass kHGPathClass;

enum class HGPathElementType { Move, Line, QuadCurve, Curve, Close };

struct HGPathElement {
    HGPathElementType type;
    HGPoint end; // of a closing element, the beginning of its outline
    HGPoint controls[2];

    int controlCount() const
    {
        return type == HGPathElementType::Curve ? 2 : type == HGPathElementType::QuadCurve ? 1 : 0;
    }
};

// Outlines of lines and curves, with y up. Each begins with a move: where a line or curve follows
// no other, or a closed outline, that move is added. Equal only when identical.
struct HGPath : HBObject {
    static constexpr HBClass& kClass = kHGPathClass;

    void moveTo(HGPoint point);
    void lineTo(HGPoint point);
    void curveTo(HGPoint control, HGPoint end);
    void curveTo(HGPoint control1, HGPoint control2, HGPoint end);
    void close();

    void addRect(const HGRect& rect);
    void addEllipse(const HGRect& box);
    // Of a circle that touches the line from here to the corner and the one on to `end`, with a
    // line to where it begins.
    void addArc(HGPoint corner, HGPoint end, double radius);

    const std::vector<HGPathElement>& elements() const { return list; }
    HGRect boundingBox() const; // of all points, also those that control curves

    double flatness = 0.6; // how far lines in place of a curve may stray from it

protected:
    HGPath() = default;
    HGPath(const HGPath& other)
        : HBObject()
        , flatness(other.flatness)
        , list(other.list)
        , start(other.start)
    {
    }

private:
    void begin(HGPoint point);
    void turn(HGPoint centre, HGPoint a, HGPoint b, double angle);

    std::vector<HGPathElement> list;
    HGPoint start; // of the last outline
};

HBRef<HGPath> HGPathCreate();
HBRef<HGPath> HGPathCreateCopy(const HGPath* path);
