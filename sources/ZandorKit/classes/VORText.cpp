/*
 * Makes extruded geometry from a string, a font and the settings of its layout. The setters store
 * into VORTextReserved through set<>(), and the VORValue entries in kMembers tie those fields to
 * the runtime's getters and setters. The VORStored specialisations say how strings, fonts and
 * frames are kept, compared and packed as a command's arguments. getParameters() gathers the
 * stored fields in one go, and copyTo() carries over the two that the member list leaves out of
 * copying.
 */
#include "ZandorKit/classes/VORText.h"

#include "Host/Base/HBFormat.h"
#include "ZandorKit/classes/VORExtrudedGeometryInternal.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <memory>
#include <optional>

using Frame = std::optional<HGRect>;

// The constructor makes this with make_unique, which value-initialises it, so numbers and flags
// without an initialiser start as 0 and false.
struct VORTextReserved : VORExtrudedGeometryReserved {
    // Plain or attributed, or null: kept() below lets nothing else in.
    HBRef<HBObject> string;
    HBRef<HTFont> font;
    float flatness;
    bool wrapped;
    Frame containerFrame; // nothing until one has been set
    // Indexes into alignmentModes() and truncationModes(): an alignmentMode of 3 is
    // kHCAlignmentCenter, a truncationMode of 3 is kHCTruncationMiddle.
    int32_t alignmentMode, truncationMode;
    bool separateElements;
};

template <> struct VORStored<HBRef<HBObject>> {
    using Text = HBRef<HBObject>;
    // Takes a copy, so that a mutable string which the caller changes later doesn't change the
    // text behind the setter's back. An object that is neither kind of string, such as a number,
    // is kept as null.
    static Text kept(const Text& text)
    {
        if (auto attributed = HBCast<HTAttributedString>(text))
            return HTAttributedStringCreateCopy(attributed);
        auto plain = HBCast<HBString>(text);
        return plain ? HBStringCreateCopy(plain) : nullptr;
    }
    static bool areEqual(const Text& a, const Text& b) { return HBEqual(a, b); }
    static bool canApply(const Text&) { return true; }
    static HBRef<HBObject> arguments(const Text& text) { return text; }
    static Text fromArguments(HBObject* text) { return text; }
    static Text fromRuntime(HBObject* text) { return text; }
    static HBObject* toRuntime(const Text& text) { return text; }
};

template <> struct VORStored<HBRef<HTFont>> {
    using Font = HBRef<HTFont>;
    static Font kept(const Font& font) { return font; }
    static bool areEqual(const Font& a, const Font& b) { return HBEqual(a, b); }
    static bool canApply(const Font&) { return true; }
    static HBRef<HBObject> arguments(const Font& font) { return font; }
    static Font fromArguments(HBObject* font) { return static_cast<HTFont*>(font); }
    static Font fromRuntime(HTFont* font) { return font; }
    static HTFont* toRuntime(const Font& font) { return font; }
};

template <> struct VORStored<Frame> {
    static Frame kept(const Frame& frame) { return frame; }
    static bool areEqual(const Frame& a, const Frame& b) { return a == b; }
    static bool canApply(const Frame&) { return true; }
    // Needs a frame, as an empty optional must not be dereferenced. The public setter wraps a
    // rectangle, and copyTo() leaves out a frame that is absent.
    static HBRef<HBObject> arguments(const Frame& frame) { return HBBoxCreate(*frame); }
    // Expects the box that arguments() made; the rectangle is read without a test.
    static Frame fromArguments(HBObject* frame) { return *HBBoxGet<HGRect>(frame); }
    static Frame fromRuntime(const Frame& frame) { return frame; }
    static const Frame& toRuntime(const Frame& frame) { return frame; }
};

// The runtime keeps a flag and a rectangle; here they become one optional. With the flag off the
// rectangle is ignored, whatever it holds.
static Frame containerFrame(const ZDRTextGeometry* geometry)
{
    if (!ZDRTextGeometryGetUseCustomContainerFrame(geometry))
        return std::nullopt;
    return ZDRTextGeometryGetCustomContainerFrame(geometry);
}

static void setContainerFrame(ZDRTextGeometry* geometry, const Frame& frame)
{
    // The flag goes on together with the rectangle, which would otherwise be read back as no frame
    // by containerFrame() above. Nothing here turns it off again, so a frame can be replaced but
    // not taken away.
    ZDRTextGeometrySetUseCustomContainerFrame(geometry, true);
    ZDRTextGeometrySetCustomContainerFrame(geometry, *frame);
}

// The font and the container frame are marked as not copied because their getters fill in for a
// missing value. A copy made through them would have a font or a frame set where the original has
// none; copyTo() takes the stored values instead.
static constexpr VORMember kMembers[] = {
    VORValue<&VORText::flatness, &VORText::setFlatness, &VORTextReserved::flatness,
        ZDRShapeGeometryGetFlatness, ZDRShapeGeometrySetFlatness>(
        "flatness"_hb, 5, "flatness"_hb, kVORMemberHidden),
    VORValue<&VORText::string, &VORText::setString, &VORTextReserved::string,
        ZDRTextGeometryGetString, ZDRTextGeometrySetString>(
        "string"_hb, 8, nullptr, kVORMemberHidden),
    VORValue<&VORText::font, &VORText::setFont, &VORTextReserved::font, ZDRTextGeometryGetFont,
        ZDRTextGeometrySetFont>("font"_hb, 9, nullptr, kVORMemberHidden | kVORMemberNotCopied),
    VORValue<&VORText::isWrapped, &VORText::setWrapped, &VORTextReserved::wrapped,
        ZDRTextGeometryGetWrapped, ZDRTextGeometrySetWrapped>(
        "wrapped"_hb, 10, nullptr, kVORMemberHidden),
    VORValue<&VORText::containerFrame, &VORText::setContainerFrame,
        &VORTextReserved::containerFrame, containerFrame, setContainerFrame>(
        "containerFrame"_hb, 11, nullptr, kVORMemberHidden | kVORMemberNotCopied),
    VORValue<&VORText::truncationMode, &VORText::setTruncationMode,
        &VORTextReserved::truncationMode, ZDRTextGeometryGetTruncationMode,
        ZDRTextGeometrySetTruncationMode>("truncationMode"_hb, 12, nullptr, kVORMemberHidden),
    VORValue<&VORText::alignmentMode, &VORText::setAlignmentMode, &VORTextReserved::alignmentMode,
        ZDRTextGeometryGetAlignmentMode, ZDRTextGeometrySetAlignmentMode>(
        "alignmentMode"_hb, 13, nullptr, kVORMemberHidden),
    VORValue<&VORText::wantsSeparateGeometryElements, &VORText::setWantsSeparateGeometryElements,
        &VORTextReserved::separateElements, ZDRTextGeometryGetUseSeparateGeometryElements,
        ZDRTextGeometrySetUseSeparateGeometryElements>(
        "_wantsSeparateGeometryElements"_hb, 14, nullptr, kVORMemberHidden),
    VORProperty<&VORText::textSize>("textSize"_hb, kVORMemberHidden),
    VORProperty<&VORText::chamferSegmentCount>("chamferSegmentCount"_hb, kVORMemberHidden),
};

constinit VORClass kVORTextClass{{
    .name = "VORText",
    .base = &kVORExtrudedGeometryClass,
    .members = kMembers,
    .create = HBCreateInstance<VORText>,
    .createCoreObject = VORCreateCoreObject<ZDRTextGeometryCreate>,
    .applyName = "_ZDRShapeAndTextCommandApplyFunc -",
}};

VORText::VORText()
    : VORExtrudedGeometry(std::make_unique<VORTextReserved>())
{
}

HBRef<VORText> VORText::text()
{
    return VORCreate<VORText>();
}

HBRef<VORText> VORText::textWithString(const HBRef<HBObject>& string, double extrusionDepth)
{
    auto result = text();
    result->setExtrusionDepth(extrusionDepth);
    result->setString(string);
    return result;
}

HBRef<VORText> VORText::textWithGeometryRef(ZDRTextGeometry* geometry)
{
    return VORWithCoreObject<VORText>(geometry);
}

// Text

HBRef<HBObject> VORText::string() const
{
    return get<&VORTextReserved::string>();
}

void VORText::setString(const HBRef<HBObject>& string)
{
    set<&VORTextReserved::string>(string);
}

HBRef<HTFont> VORText::font() const
{
    auto attributed = HBCast<HTAttributedString>(string());
    // Attributed text goes by its own fonts, so one set with setFont() doesn't show here. An empty
    // attributed string has no first part to ask and falls through to the stored font.
    if (attributed && !attributed->string->isEmpty())
        return attributed->parts()[0].font;
    auto font = get<&VORTextReserved::font>();
    return font ? font : ZDRTextGeometryGetDefaultFont();
}

void VORText::setFont(const HBRef<HTFont>& font)
{
    set<&VORTextReserved::font>(font);
}

double VORText::flatness() const
{
    return get<&VORTextReserved::flatness>();
}

void VORText::setFlatness(double flatness)
{
    // Stored as a float, so 0.6 reads back as about 0.60000002. Compare with a tolerance.
    set<&VORTextReserved::flatness>(flatness);
}

// Lines

HGRect VORText::containerFrame() const
{
    // No frame and a frame of default value look alike to the caller. Code that must tell them
    // apart reads the stored optional, as copyTo() and getParameters() do.
    return get<&VORTextReserved::containerFrame>().value_or(HGRect());
}

void VORText::setContainerFrame(const HGRect& frame)
{
    // Even a default rectangle counts as a frame from here on, since the optional then has a
    // value.
    set<&VORTextReserved::containerFrame>(Frame(frame));
}

bool VORText::isWrapped() const
{
    return get<&VORTextReserved::wrapped>();
}

void VORText::setWrapped(bool wrapped)
{
    set<&VORTextReserved::wrapped>(wrapped);
}

// The runtime numbers the modes in the order of these lists.
static std::span<HBString* const> alignmentModes()
{
    // The first entry is also what find() and nameOf() fall back on, so it has to stay the
    // default. A reordering would change the meaning of stored numbers.
    static HBString* const kModes[] = {kHCAlignmentNatural, kHCAlignmentLeft, kHCAlignmentRight,
        kHCAlignmentCenter, kHCAlignmentJustified};
    return kModes;
}

static std::span<HBString* const> truncationModes()
{
    static HBString* const kModes[] = {
        kHCTruncationNone, kHCTruncationStart, kHCTruncationEnd, kHCTruncationMiddle};
    return kModes;
}

// Gives the index of the name in the list. A name that isn't there is logged through the %@ in the
// warning and becomes 0, so the setters don't keep the former mode but go back to the first:
// natural for alignment, none for truncation.
static int32_t find(
    std::span<HBString* const> modes, const HBRef<HBString>& mode, std::string_view warning)
{
    for (size_t i = 0; i < modes.size(); i++) {
        if (HBEqual(modes[i], mode))
            return int32_t(i);
    }
    ZDRLogWarn(warning, mode);
    return 0;
}

static HBString* nameOf(std::span<HBString* const> modes, int32_t mode)
{
    // A number outside the list gives the first name instead of reading past the end: of the five
    // alignments, 4 is justified, while 5 and -1 are both natural.
    return modes[mode >= 0 && size_t(mode) < modes.size() ? size_t(mode) : 0];
}

HBRef<HBString> VORText::alignmentMode() const
{
    return nameOf(alignmentModes(), get<&VORTextReserved::alignmentMode>());
}

void VORText::setAlignmentMode(const HBRef<HBString>& mode)
{
    set<&VORTextReserved::alignmentMode>(find(alignmentModes(), mode, "Unknown alignment mode %@"));
}

HBRef<HBString> VORText::truncationMode() const
{
    return nameOf(truncationModes(), get<&VORTextReserved::truncationMode>());
}

void VORText::setTruncationMode(const HBRef<HBString>& mode)
{
    set<&VORTextReserved::truncationMode>(
        find(truncationModes(), mode, "Unknown truncation mode %@"));
}

HGSize VORText::textSize() const
{
    VORVector3 low, high;
    // Width and height of the bounding box, without the depth: a box from (1, 2) to (11, 6) in x
    // and y gives 10 by 4. Where there is no box, the size is the default one.
    return getBoundingBoxMin(&low, &high) ? HGSize{high.x - low.x, high.y - low.y} : HGSize();
}

bool VORText::wantsSeparateGeometryElements() const
{
    return get<&VORTextReserved::separateElements>();
}

void VORText::setWantsSeparateGeometryElements(bool separate)
{
    set<&VORTextReserved::separateElements>(separate);
}

// Objects

HBRef<HBString> VORText::description() const
{
    return HBStringCreateWithFormat(
        "<%s | string=%@ extrusionDepth=%.3f> ", geometryDescription(), string(), extrusionDepth());
}

// The font and the frame answer also when none has been set.
void VORText::copyTo(VORAnimatable* copy) const
{
    auto text = static_cast<VORText*>(copy);
    // The stored font, not font(): null has to stay null, and the font of an attributed string's
    // first letter must not become the font that was set.
    text->setFont(get<&VORTextReserved::font>());
    // Setting a frame turns its use on in the copy, so an original without one must skip this.
    if (auto frame = get<&VORTextReserved::containerFrame>())
        text->setContainerFrame(*frame);
    VORExtrudedGeometry::copyTo(copy);
}

void VORText::getParameters(ZDRTextParameters* parameters) const
{
    // The base class fills in its share first, so that the text's own values stand if both write
    // the same field.
    VORExtrudedGeometry::getParameters(parameters);
    auto& own = state<VORTextReserved>();
    parameters->flatness = own.flatness;
    parameters->useSeparateGeometryElements = own.separateElements;
    ZDRTextLayout& layout = parameters->layout;
    layout.string = own.string;
    layout.font = own.font;
    layout.wrapped = own.wrapped;
    layout.alignmentMode = own.alignmentMode;
    layout.truncationMode = own.truncationMode;
    // The flag tells a missing frame from a default one, which the rectangle alone can't do.
    layout.useCustomContainerFrame = own.containerFrame.has_value();
    layout.containerFrame = own.containerFrame.value_or(HGRect());
}
