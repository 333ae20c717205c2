/*
 * Draws with Cairo in a plane whose y axis points up. Each drawing operation takes the Cairo
 * context from begin(), makes its calls and closes with end(), so that a subclass can wrap its own
 * work around them. start() must have supplied a context before any of this unless a subclass
 * overrides begin(). Transforms go through apply(), which keeps ones that can't be inverted away
 * from Cairo.
 */
#include "Host/Graphics/HGContext.h"

#include "Host/Graphics/HGPath.h"

#include <cairo.h>
#include <cmath>
#include <utility>

static void finalize(HBObject* object)
{
    // If start() never ran the pointer is still null, which Cairo ignores here.
    cairo_destroy(static_cast<HGContext*>(object)->cairo);
}

constinit HBClass kHGContextClass{.name = "HGContext", .finalize = finalize};

void HGContext::start(cairo_t* context, const HGRect& area)
{
    cairo = context;
    cairo_set_line_width(cairo, 1);
    // Cairo's y points down, so the axis is flipped. Cairo applies the later call to a point
    // first: with an area at (0, 0) that is 100 high, y = 0 becomes -100 and then 100, the bottom
    // edge, while y = 100 becomes 0, the top.
    cairo_scale(cairo, 1, -1);
    cairo_translate(cairo, -area.x, -area.y - area.height);
}

void HGContext::save()
{
    cairo_save(begin());
    savedStates++;
    end();
}

// One restore too many would end all drawing.
void HGContext::restore()
{
    if (!savedStates)
        return;
    cairo_restore(begin());
    savedStates--;
    end();
}

static bool isInvertible(const cairo_matrix_t& matrix)
{
    // The determinant is 0 when the plane collapses to a line or point. NaN is not equal to 0, so
    // it takes the checks for finite numbers to catch it.
    double area = matrix.xx * matrix.yy - matrix.xy * matrix.yx;
    return area != 0 && std::isfinite(area) && std::isfinite(matrix.x0) && std::isfinite(matrix.y0);
}

// Cairo would refuse what can't be inverted, alone or with what is there, and all that follows.
void HGContext::apply(const HGTransform& transform, cairo_t* context)
{
    cairo_matrix_t matrix{
        transform.a, transform.b, transform.c, transform.d, transform.tx, transform.ty};
    cairo_matrix_t current, product;
    cairo_get_matrix(context, &current);
    cairo_matrix_multiply(&product, &matrix, &current);
    // Two harmless transforms can fail together: scaling by 1e-100 has the determinant 1e-200, but
    // twice in a row it would be 1e-400, which underflows to 0.
    if (isInvertible(matrix) && isInvertible(product)) {
        cairo_set_matrix(context, &product);
    } else {
        cairo_reset_clip(context);
        // Clipping to an empty path leaves no visible area. This lasts until an earlier state is
        // restored, and a path under construction is lost.
        cairo_new_path(context);
        cairo_clip(context);
    }
}

void HGContext::concatenate(const HGTransform& transform)
{
    apply(transform, begin());
    end();
}

HGRect HGContext::clipBoundingBox()
{
    double left, bottom, right, top;
    cairo_clip_extents(begin(), &left, &bottom, &right, &top);
    end();
    return {left, bottom, right - left, top - bottom};
}

void HGContext::setStrokeGray(double gray, double alpha)
{
    cairo_set_source_rgba(begin(), gray, gray, gray, alpha);
    end();
}

void HGContext::setColor(double red, double green, double blue, double alpha)
{
    // Only here does the order matter; a grey has three equal components.
    if (swapsRedAndBlue)
        std::swap(red, blue);
    cairo_set_source_rgba(begin(), red, green, blue, alpha);
    end();
}

void HGContext::setDashes(std::initializer_list<double> lengths)
{
    cairo_set_dash(begin(), lengths.begin(), int(lengths.size()), 0);
    end();
}

void HGContext::setBevelJoins()
{
    cairo_set_line_join(begin(), CAIRO_LINE_JOIN_BEVEL);
    end();
}

void HGContext::moveTo(double x, double y)
{
    cairo_move_to(begin(), x, y);
    end();
}

void HGContext::lineTo(double x, double y)
{
    cairo_line_to(begin(), x, y);
    end();
}

void HGContext::addPath(const HBRef<HGPath>& path)
{
    cairo_t* context = begin();
    // Where the previous element ended, which a quadratic curve needs as its first point.
    HGPoint start;
    for (const auto& [type, end, controls] : path->elements()) {
        auto [a, b] = controls;
        switch (type) {
        case HGPathElementType::Move:
            cairo_move_to(context, end.x, end.y);
            break;
        case HGPathElementType::Line:
            cairo_line_to(context, end.x, end.y);
            break;
        case HGPathElementType::QuadCurve: // as a cubic one
            // Each control point lies two thirds of the way from an end to the single one. From
            // (0, 0) over (3, 3) to (6, 0) they are (2, 2) and (4, 2).
            cairo_curve_to(context, start.x + (a.x - start.x) * 2 / 3,
                start.y + (a.y - start.y) * 2 / 3, end.x + (a.x - end.x) * 2 / 3,
                end.y + (a.y - end.y) * 2 / 3, end.x, end.y);
            break;
        case HGPathElementType::Curve:
            cairo_curve_to(context, a.x, a.y, b.x, b.y, end.x, end.y);
            break;
        case HGPathElementType::Close:
            cairo_close_path(context);
            break;
        }
        start = end;
    }
    this->end();
}

void HGContext::fillPath()
{
    cairo_fill(begin());
    end();
}

void HGContext::clip()
{
    cairo_clip(begin());
    end();
}

void HGContext::strokePath()
{
    cairo_stroke(begin());
    end();
}

void HGContext::strokeRect(const HGRect& rect)
{
    cairo_t* context = begin();
    // Drops a path begun earlier, which would otherwise be stroked along with the rectangle.
    cairo_new_path(context);
    cairo_rectangle(context, rect.x, rect.y, rect.width, rect.height);
    cairo_stroke(context);
    end();
}
