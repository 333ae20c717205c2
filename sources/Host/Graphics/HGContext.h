#pragma once

#include "Host/Base/HBObject.h"
#include "Host/Graphics/HGRect.h"

#include <initializer_list>

struct _cairo;

struct HGPath;

extern HBClass kHGContextClass;

// What one draws into, a bitmap or a page, from one thread at a time. The origin lies at the lower
// left and y points up. Lines are 1 wide and black at first.
struct HGContext : HBObject {
    static constexpr HBClass& kClass = kHGContextClass;

    void save(); // transform, clip and colour
    void restore();
    void concatenate(const HGTransform& transform); // applied before what is there
    HGRect clipBoundingBox();

    void setStrokeGray(double gray, double alpha);
    void setColor(double red, double green, double blue, double alpha); // of lines and areas
    void setDashes(std::initializer_list<double> lengths); // of lines and gaps; none: whole lines
    void setBevelJoins(); // of lines, which have sharp corners at first
    void moveTo(double x, double y);
    void lineTo(double x, double y);
    void addPath(const HBRef<HGPath>& path);
    void strokePath(); // and forgets it, as all that draws does
    void fillPath();
    void clip(); // to the path, until what was saved is restored
    void strokeRect(const HGRect& rect);

    _cairo* cairo = nullptr;

protected:
    HGContext() = default;

    // Around everything that uses the Cairo context.
    virtual _cairo* begin() { return cairo; }
    virtual void end() { }

    // Concatenates. Under a transform that can't be inverted nothing is visible.
    static void apply(const HGTransform& transform, _cairo* context);

    // Takes over a Cairo context that shows this part of the plane.
    void start(_cairo* context, const HGRect& area);

    bool swapsRedAndBlue = false; // Cairo's own pictures have blue in the first byte

private:
    int32_t savedStates = 0;
};
