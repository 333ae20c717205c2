/*
 * Draws the stages of a shape into a graphics context, and can put them as pages into one PDF
 * file. The outline and the control points come from the shape's path, the rest from its
 * components, so the two kinds can be compared on top of each other. The drawing functions set
 * their own colours and can be called in any order, though triangles leave bevel joins set in the
 * context. Colours are half transparent, which keeps lines visible where they overlap.
 */
#include "ZandorRuntime/Primitives/Text/ZDRShapeDrawing.h"

#include "Host/Base/HBFormat.h"
#include "Host/Graphics/HGPDFContext.h"
#include "Host/Text/HTFrame.h"
#include "ZandorRuntime/Primitives/ZDRShape.h"

#include <algorithm>
#include <cmath>

static constexpr double kAlpha = 0.5;

static HGPoint point(const ZDRVector2& vector)
{
    return {vector.x, vector.y};
}

bool ZDRShapeWriteToFile(const ZDRShape* shape, std::string_view path, HBRef<HBError>* error)
{
    constexpr double kMargin = 25;
    // Without a path the page has just the margins. A box of 100 by 40 at 0 makes a page of 150 by
    // 90 that starts at -25.
    HGRect box = shape && shape->path ? shape->path->boundingBox() : HGRect();
    HGRect page{
        box.x - kMargin, box.y - kMargin, box.width + 2 * kMargin, box.height + 2 * kMargin};
    auto context = HGPDFContextCreate(path, page, "ZDRShape debug", "Vorlane");

    ZDRShapeDrawOutline(shape, context);
    HGPDFContextBeginNextPage(context);
    ZDRShapeDrawFlattenedOutline(shape, context);
    // The outlines are drawn again on the next two pages, as a background for the points and the
    // normals.
    HGPDFContextBeginNextPage(context);
    ZDRShapeDrawFlattenedOutline(shape, context);
    ZDRShapeDrawControlPoints(shape, context);
    HGPDFContextBeginNextPage(context);
    ZDRShapeDrawFlattenedOutline(shape, context);
    ZDRShapeDrawNormals(shape, context);
    HGPDFContextBeginNextPage(context);
    ZDRShapeDrawDelaunayTriangulation(shape, false, context);
    return HGPDFContextFinish(context, error);
}

void ZDRShapeDrawOutline(const ZDRShape* shape, HGContext* context)
{
    if (!shape || !shape->path)
        return;
    context->setStrokeGray(0.5, kAlpha);
    context->addPath(shape->path);
    context->strokePath();
}

// visit(component), with a colour of its own
template <class Visit>
static void forEachComponent(const ZDRShape* shape, HGContext* context, Visit&& visit)
{
    // Hues go round in four steps, so the fifth component is red like the first. The second, with
    // hue 0.25, gets red 0.5, green 1 and blue 0.
    for (size_t i = 0; shape && i < shape->components.size(); i++) {
        double red, green, blue;
        ZDRHSBToRGB(&red, &green, &blue, double(i) * 0.25, 1, 1);
        context->setColor(red, green, blue, kAlpha);
        visit(shape->components[i]);
    }
}

void ZDRShapeDrawFlattenedOutline(const ZDRShape* shape, HGContext* context)
{
    forEachComponent(shape, context, [context](const ZDRShapeConnectedComponent& component) {
        for (const ZDRShapeBoundary& boundary : component.boundaries) {
            auto path = HGPathCreate();
            for (const ZDRShapeVertex& vertex : boundary.vertices)
                path->lineTo(point(vertex.insetPosition));
            path->close();
            // The first boundary is the outer one. Its address tells it apart, so the loop has to
            // go by reference.
            if (&boundary != &component.boundaries[0])
                context->setDashes({9, 3});
            context->addPath(path);
            context->strokePath();
            // Back to solid lines, or the outer outline of the next component would be dashed too.
            context->setDashes({});
        }
    });
}

void ZDRShapeDrawControlPoints(const ZDRShape* shape, HGContext* context)
{
    if (!shape || !shape->path)
        return;
    int64_t number = 0;
    for (const HGPathElement& element : shape->path->elements()) {
        // Closing adds no point of its own and uses up no number: a move, a curve, a line and a
        // close give 0, 1 and 2.
        if (element.type == HGPathElementType::Close)
            continue;
        // Control points are gray, the ends of elements black.
        for (int i = 0; i < element.controlCount(); i++)
            ZDRDrawCircleAtPoint(true, context, element.controls[i]);
        ZDRDrawCircleAtPoint(false, context, element.end);
        ZDRDrawNumberAtPoint(number++, context, element.end);
    }
}

void ZDRShapeDrawNormals(const ZDRShape* shape, HGContext* context)
{
    constexpr double kLength = 15;
    auto add = [context](const ZDRVector2& start, const ZDRVector2& normal) {
        ZDRVector2 end = start + normal * kLength;
        context->moveTo(start.x, start.y);
        context->lineTo(end.x, end.y);
    };
    // The condition makes a copy of the components, or an empty list without a shape. Triangles in
    // the copy would still point to the shape's own vertices, but here just boundaries are read.
    for (const auto& component : shape ? shape->components : decltype(shape->components)()) {
        for (const ZDRShapeBoundary& boundary : component.boundaries) {
            for (const ZDRShapeVertex& vertex : boundary.vertices) {
                add(vertex.position, vertex.normalIn);
                if (vertex.hasTwoNormals)
                    add(vertex.position, vertex.normalOut);
            }
        }
    }
    // The lines have only been collected so far and are stroked together.
    context->setColor(0, 0, 1, kAlpha);
    context->strokePath();
}

void ZDRShapeDrawDelaunayTriangulation(const ZDRShape* shape, bool fill, HGContext* context)
{
    // Thin triangles have sharp corners, where mitred joins would stick out far beyond the
    // vertices.
    context->setBevelJoins();
    forEachComponent(shape, context, [=](const ZDRShapeConnectedComponent& component) {
        auto path = HGPathCreate();
        for (const ZDRShapeTriangle& triangle : component.triangles) {
            path->moveTo(point(triangle.vertices[0]->insetPosition));
            path->lineTo(point(triangle.vertices[1]->insetPosition));
            path->lineTo(point(triangle.vertices[2]->insetPosition));
            path->close();
        }
        // The outline is stroked in either case; filling comes first so that it doesn't cover the
        // lines.
        if (fill) {
            context->addPath(path);
            context->fillPath();
        }
        context->addPath(path);
        context->strokePath();
    });
}

// Marks

void ZDRDrawCircleAtPoint(bool gray, HGContext* context, HGPoint point)
{
    auto path = HGPathCreate();
    path->addEllipse({point.x - 1.5, point.y - 1.5, 3, 3});
    context->setStrokeGray(gray ? 0.5 : 0, kAlpha);
    context->addPath(path);
    context->strokePath();
}

void ZDRDrawCrossAtPoint(bool gray, HGContext* context, HGPoint point)
{
    const double reach = 3 * std::sqrt(2);
    context->setStrokeGray(gray ? 0.5 : 0, kAlpha);
    context->moveTo(point.x - reach, point.y + reach);
    context->lineTo(point.x + reach, point.y - reach);
    context->lineTo(point.x + reach, point.y + reach);
    context->lineTo(point.x - reach, point.y - reach);
    context->strokePath();
}

void ZDRDrawNumberAtPoint(int64_t number, HGContext* context, HGPoint point)
{
    context->setColor(0, 0, 0, kAlpha);
    // The offset of 2 keeps the number clear of the circle around the same point, which has a
    // radius of 1.5.
    HTDrawText(HBStringCreateWithFormat("%d", number).get(),
        HTFontCreate("Futura-Medium"_hb, 7).get(), {point.x + 2, point.y - 9}, context);
}

void ZDRHSBToRGB(
    double* red, double* green, double* blue, double hue, double saturation, double brightness)
{
    // Whole turns drop out, also below 0: a hue of 1.25 counts as 0.25 and -0.25 as 0.75. The
    // result runs from 0 to 6.
    double turn = (hue - std::floor(hue)) * 6;
    // How far each colour is from its full part of the wheel.
    auto part = [=](double start) {
        double distance = std::fmod(start + turn, 6);
        // Red starts at 5, green at 3 and blue at 1. For hue 0 these distances give -1, 1 and 1,
        // clamped to 0, 1 and 1: nothing is missing from red and all from the others. Without
        // saturation the three are equal to the brightness.
        double missing = std::clamp(std::min(distance, 4 - distance), 0., 1.);
        return brightness * (1 - saturation * missing);
    };
    *red = part(5);
    *green = part(3);
    *blue = part(1);
}
