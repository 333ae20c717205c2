/*
 * Turns a string with its font, container frame and line settings into a mesh of letters. Setters
 * store their value through ZDRShapeGeometryChange, which drops the mesh if the value is another
 * one, and createMesh later builds from the parameters it is handed. On the way it lays the string
 * out in an HTFrame, kept in the geometry next to the layout it was made for, so that changes
 * outside the layout don't lay the text out again. To the runtime a text is a shape geometry with
 * its own words and copy function.
 */
#include "ZandorRuntime/Primitives/ZDRTextGeometry.h"

#include "ZandorRuntime/Primitives/Text/ZDRTextFrame.h"
#include "ZandorRuntime/Primitives/ZDRShapeGeometryInternal.h"

#include <cmath>
#include <iterator>

// Layout

// An empty one counts as none, and so does one that isn't finite.
static bool hasFrame(const ZDRTextLayout& layout)
{
    auto [x, y, width, height] = layout.containerFrame;
    // One test of the sum is enough: a NaN or an infinity in any of the four carries through, and
    // opposite infinities add up to NaN. Finite numbers whose sum overflows are refused as well.
    return layout.useCustomContainerFrame && layout.containerFrame != HGRect()
        && std::isfinite(x + y + width + height);
}

// Alignment counts only for wrapped text and truncation only for text that isn't wrapped. Both
// need a usable container frame; without one, entry 0 of the table applies.
static HTParagraphStyle styleOf(const ZDRTextLayout& layout)
{
    static constexpr HTAlignment kAlignments[] = {HTAlignment::Natural, HTAlignment::Left,
        HTAlignment::Right, HTAlignment::Center, HTAlignment::Justified};
    static constexpr HTLineBreaking kTruncations[] = {HTLineBreaking::None,
        HTLineBreaking::TruncateStart, HTLineBreaking::TruncateEnd, HTLineBreaking::TruncateMiddle};
    auto choose = [&layout](auto& table, int32_t mode) {
        // The setters store any number, so the range is checked before the table is indexed. With
        // a frame, alignment mode 3 gives Center, while 5 or -1 falls back to entry 0, Natural.
        bool isKnown = hasFrame(layout) && mode >= 0 && mode < std::ssize(table);
        return table[isKnown ? mode : 0];
    };
    if (layout.wrapped)
        return {choose(kAlignments, layout.alignmentMode), HTLineBreaking::Wrap};
    return {HTAlignment::Natural, choose(kTruncations, layout.truncationMode)};
}

static HBRef<HTAttributedString> createAttributedString(const ZDRTextLayout& layout)
{
    // An attributed string is used as it is: the layout's font, wrapping, alignment and truncation
    // have no effect on it.
    if (auto string = HBCast<HTAttributedString>(layout.string))
        return string;
    HBRef<HTFont> font = layout.font ? layout.font : ZDRTextGeometryGetDefaultFont();
    auto string = HBCast<HBString>(layout.string);
    return HTAttributedStringCreate(string ? string : ""_hb, font, styleOf(layout));
}

// Lays the text out again only if there is no frame yet or any part of the layout has changed. The
// geometry owns the result and lets go of it when another layout is asked for, so callers that
// need it longer have to keep a reference.
static HTFrame* ZDRTextGeometryComputeHTFrameIfNeeded(
    ZDRTextGeometry* geometry, const ZDRTextLayout& layout)
{
    if (!geometry->frame || geometry->frameLayout != layout) {
        auto string = createAttributedString(layout);
        // Only the size of the container matters here; createMesh uses its position. Without a
        // container, the frame is as large as the string measures.
        HGSize size = hasFrame(layout)
            ? HGSize{layout.containerFrame.width, layout.containerFrame.height}
            : HTAttributedStringGetSize(string);
        geometry->frame = HTFrameCreate(string, size.width, size.height);
        // Has to be stored together with the frame, since the next call judges by it whether the
        // frame still fits.
        geometry->frameLayout = layout;
    }
    return geometry->frame;
}

// Goes by the layout in the parameters, not the one in the geometry: the two may differ, and the
// frame is cached for the one that was asked for.
static HBRef<ZDRMesh> createMesh(ZDRShapeGeometry* geometry, const ZDRTextParameters& parameters)
{
    const ZDRTextLayout& layout = parameters.layout;
    auto frame = ZDRTextFrameCreate(
        ZDRTextGeometryComputeHTFrameIfNeeded(static_cast<ZDRTextGeometry*>(geometry), layout),
        parameters);
    HGPoint origin{layout.containerFrame.x, layout.containerFrame.y};
    return ZDRMeshCreateText(frame, parameters, parameters.useSeparateGeometryElements,
        hasFrame(layout) ? origin : HGPoint());
}

// The type

static void getParameters(const ZDRShapeGeometry* geometry, ZDRTextParameters* parameters)
{
    // The cast holds because these words are given to text geometries alone, in initialize().
    auto text = static_cast<const ZDRTextGeometry*>(geometry);
    parameters->layout = text->layout;
    parameters->useSeparateGeometryElements = text->useSeparateGeometryElements;
}

static void initialize(HBObject* object)
{
    // Static, because the geometry's words pointer must find them for as long as the geometry
    // lives.
    static constexpr ZDRShapeGeometryWords kWords{getParameters, createMesh};
    ZDRShapeGeometryInit(static_cast<ZDRTextGeometry*>(object), kWords);
}

static HBRef<HBObject> createCopy(HBObject* object)
{
    auto source = static_cast<ZDRTextGeometry*>(object);
    auto copy = ZDRTextGeometryCreate();
    ZDRGeometryCopy(source, copy);
    // Assigned directly and not through the setters, which would invalidate the copy's mesh.
    copy->shape = source->shape;
    copy->layout = source->layout;
    copy->useSeparateGeometryElements = source->useSeparateGeometryElements;
    // Both geometries share the frame until one of them is laid out differently. It goes with its
    // layout, or the copy would check it against the wrong one.
    copy->frame = source->frame;
    copy->frameLayout = source->frameLayout;
    return copy;
}

static constexpr ZDRProtocolWords protocols = ZDRShapeGeometryMakeProtocolWords(createCopy);

constinit HBClass kZDRTextGeometryContextClass{
    .name = "ZDRTextGeometry",
    .base = &kZDRShapeGeometryContextClass,
    .create = HBCreateInstance<ZDRTextGeometry>,
    .init = initialize,
    .protocols = &protocols,
};

uint32_t ZDRTextGeometryGetTypeID()
{
    return ZDRTypeRegister(kZDRTextGeometryContextClass);
}

HBRef<ZDRTextGeometry> ZDRTextGeometryCreate()
{
    return HBCreate<ZDRTextGeometry>();
}

HBRef<HTFont> ZDRTextGeometryGetDefaultFont()
{
    return HTFontCreate("Helvetica"_hb, 36);
}

// Parameters

HBObject* ZDRTextGeometryGetString(const ZDRTextGeometry* geometry)
{
    return geometry->layout.string;
}

HTFont* ZDRTextGeometryGetFont(const ZDRTextGeometry* geometry)
{
    // Null if none has been set. The default font is put in during layout and not stored here.
    return geometry->layout.font;
}

int32_t ZDRTextGeometryGetAlignmentMode(const ZDRTextGeometry* geometry)
{
    return geometry->layout.alignmentMode;
}

int32_t ZDRTextGeometryGetTruncationMode(const ZDRTextGeometry* geometry)
{
    return geometry->layout.truncationMode;
}

bool ZDRTextGeometryGetWrapped(const ZDRTextGeometry* geometry)
{
    return geometry->layout.wrapped;
}

bool ZDRTextGeometryGetUseCustomContainerFrame(const ZDRTextGeometry* geometry)
{
    return geometry->layout.useCustomContainerFrame;
}

HGRect ZDRTextGeometryGetCustomContainerFrame(const ZDRTextGeometry* geometry)
{
    return geometry->layout.containerFrame;
}

bool ZDRTextGeometryGetUseSeparateGeometryElements(const ZDRTextGeometry* geometry)
{
    return geometry->useSeparateGeometryElements;
}

void ZDRTextGeometrySetString(ZDRTextGeometry* geometry, HBObject* string)
{
    ZDRShapeGeometryChange(geometry, geometry->layout.string, string);
}

void ZDRTextGeometrySetFont(ZDRTextGeometry* geometry, HTFont* font)
{
    ZDRShapeGeometryChange(geometry, geometry->layout.font, font);
}

void ZDRTextGeometrySetAlignmentMode(ZDRTextGeometry* geometry, int32_t mode)
{
    ZDRShapeGeometryChange(geometry, geometry->layout.alignmentMode, mode);
}

void ZDRTextGeometrySetTruncationMode(ZDRTextGeometry* geometry, int32_t mode)
{
    ZDRShapeGeometryChange(geometry, geometry->layout.truncationMode, mode);
}

void ZDRTextGeometrySetWrapped(ZDRTextGeometry* geometry, bool wrapped)
{
    ZDRShapeGeometryChange(geometry, geometry->layout.wrapped, wrapped);
}

void ZDRTextGeometrySetUseCustomContainerFrame(ZDRTextGeometry* geometry, bool use)
{
    ZDRShapeGeometryChange(geometry, geometry->layout.useCustomContainerFrame, use);
}

void ZDRTextGeometrySetCustomContainerFrame(ZDRTextGeometry* geometry, const HGRect& frame)
{
    // Another frame drops the mesh even while useCustomContainerFrame is off and the text looks
    // the same.
    ZDRShapeGeometryChange(geometry, geometry->layout.containerFrame, frame);
}

void ZDRTextGeometrySetUseSeparateGeometryElements(ZDRTextGeometry* geometry, bool separate)
{
    // Not part of the layout: the mesh is built anew, but from the cached text frame.
    ZDRShapeGeometryChange(geometry, geometry->useSeparateGeometryElements, separate);
}
