/*
 * Makes fonts with Pango and gets the outlines and names of their glyphs from HarfBuzz and
 * Fontconfig. One Pango context serves all of them. HTPangoGetContext and
 * HTPangoCreateFontDescription touch shared state without locking, so their caller must hold
 * kHTPangoLock, as HTFontCreate does. An HTFont owns a reference to its PangoFont until
 * finalize(), but may have none; then paths are empty and the full name is the one that was asked
 * for.
 */
#include "Host/Text/HTFont.h"

#include "Host/Base/HBFormat.h"
#include "Host/Base/HBTable.h"
#include "Host/Text/HTPangoInternal.h"

#include <algorithm>
#include <cmath>
#include <hb.h>
#include <memory>
#include <mutex>
#include <pango/pangoft2.h>

constinit HBMutex kHTPangoLock{"fonts"};

// Pango

// Neither hinted outlines nor pictures, which colour fonts have in their place.
static void keepShapes(FcPattern* pattern, void*)
{
    // Adding appends to the values a pattern already has, and the first one counts, so the old
    // ones must go first.
    for (const char* property : {FC_HINTING, FC_COLOR}) {
        FcPatternDel(pattern, property);
        FcPatternAddBool(pattern, property, FcFalse);
    }
}

static bool hasFonts()
{
    for (FcSetName set : {FcSetSystem, FcSetApplication}) {
        FcFontSet* fonts = FcConfigGetFonts(nullptr, set);
        if (fonts && fonts->nfont)
            return true;
    }
    return false;
}

static PangoContext* createContext()
{
    if (!hasFonts())
        return nullptr; // Pango would complain about it, and look for one without end
    PangoFontMap* map = pango_ft2_font_map_new();
    // At 72 dots per inch a point is one unit. Positions stay unrounded below, so that text keeps
    // its proportions at any scale.
    pango_ft2_font_map_set_resolution(PANGO_FT2_FONT_MAP(map), 72, 72);
    pango_fc_font_map_set_default_substitute(PANGO_FC_FONT_MAP(map), keepShapes, nullptr, nullptr);
    PangoContext* context = pango_font_map_create_context(map);
    pango_context_set_round_glyph_positions(context, false);
    return context;
}

// Hashes of the names and sizes that Pango was asked for. It keeps something of each.
static HBTable<uint32_t>& knownFonts()
{
    // Never destroyed, so it can still be used while the process ends.
    static auto& fonts = *new HBTable<uint32_t>;
    return fonts;
}

PangoContext* HTPangoGetContext()
{
    // Made at the first call and kept. If there are no fonts at that moment, it stays null for as
    // long as the process runs.
    static PangoContext* context = createContext();
    static constexpr size_t kMost = 512; // twice as many as Pango has at hand
    // Emptying the cache and the table together starts the count again. Fonts in use survive by
    // their own references, but the same request may then give another PangoFont, which is why
    // drawAlike() also compares patterns.
    if (context && knownFonts().size() >= kMost) {
        pango_fc_font_map_cache_clear(PANGO_FC_FONT_MAP(pango_context_get_font_map(context)));
        knownFonts().clear();
    }
    return context;
}

HTPangoRef<PangoFontDescription> HTPangoCreateFontDescription(const char* name, double size)
{
    HTPangoRef<PangoFontDescription> description(pango_font_description_from_string(name));
    constexpr double kSmallest = 1. / PANGO_SCALE, kLargest = 100000;
    // The comparison fails for NaN as well as for zero and negative sizes, and all of them become
    // 1 / 1024. The upper limit keeps the product at 102400000, within the range of an int.
    size = size >= kSmallest ? std::min(size, kLargest) : kSmallest; // also for no number
    pango_font_description_set_absolute_size(description.get(), size * PANGO_SCALE);
    // Counts towards the limit in HTPangoGetContext(); the same name and size count once.
    knownFonts().set(pango_font_description_hash(description.get()));
    return description;
}

// The type

static void finalize(HBObject* object)
{
    if (PangoFont* font = static_cast<HTFont*>(object)->pangoFont()) {
        // Letting go of the last reference can reach into the shared font map, so it needs the
        // lock.
        std::lock_guard lock(kHTPangoLock);
        g_object_unref(font);
    }
}

// Pango makes another one of a font that it has forgotten.
static bool drawAlike(PangoFont* a, PangoFont* b)
{
    // Two fonts without a PangoFont are alike, but one with and one without are not.
    return a == b
        || (a && b
            && FcPatternEqual(pango_fc_font_get_pattern(PANGO_FC_FONT(a)),
                pango_fc_font_get_pattern(PANGO_FC_FONT(b))));
}

static bool equal(const HBObject* a, const HBObject* b)
{
    auto font = static_cast<const HTFont*>(a), other = static_cast<const HTFont*>(b);
    return font->name->equals(other->name) && font->size == other->size
        && drawAlike(font->pangoFont(), other->pangoFont());
}

static size_t hash(const HBObject* object)
{
    auto font = static_cast<const HTFont*>(object);
    // The PangoFont is left out, which is allowed: equal fonts have equal names and sizes, and so
    // equal hashes.
    return HBHash(font->name) ^ std::hash<double>()(font->size);
}

static HBRef<HBString> copyDescription(const HBObject* object)
{
    auto font = static_cast<const HTFont*>(object);
    return HBStringCreateWithFormat("\"%@ %g pt.\"", font->name, font->size);
}

constinit HBClass kHTFontClass{.name = "HTFont",
    .finalize = finalize,
    .equal = equal,
    .hash = hash,
    .copyDescription = copyDescription};

HBRef<HTFont> HTFontCreate(const HBRef<HBString>& givenName, double size)
{
    HBRef<HBString> name = givenName ? HBStringCreateCopy(givenName) : HBRef<HBString>(""_hb);
    PangoFont* font = nullptr;
    {
        // The lock ends with this block, before the object is made. The new font keeps the size as
        // given, even where Pango gets one within its limits.
        std::lock_guard lock(kHTPangoLock);
        if (PangoContext* context = HTPangoGetContext()) {
            auto description = HTPangoCreateFontDescription(name->utf8(), size);
            // The reference that this returns passes to the HTFont, so none is added.
            font = pango_font_map_load_font(
                pango_context_get_font_map(context), context, description.get());
        }
    }
    return HBCreate<HTFont>(name, size, font);
}

HBRef<HTFont> HTFontCreateWithPangoFont(PangoFont* font)
{
    std::string name;
    double size;
    {
        std::lock_guard lock(kHTPangoLock);
        HTPangoRef<PangoFontDescription> description(pango_font_describe_with_absolute_size(font));
        size = double(pango_font_description_get_size(description.get())) / PANGO_SCALE;
        // Without this the size would be part of the name, as in "Sans 12px", though it is kept on
        // its own.
        pango_font_description_unset_fields(description.get(), PANGO_FONT_MASK_SIZE);
        std::unique_ptr<char, void (*)(void*)> text(
            pango_font_description_to_string(description.get()), g_free);
        name = text.get();
        // The caller keeps its reference, so the HTFont needs another for finalize() to give up.
        g_object_ref(font);
    }
    auto string = HBStringCreate(name);
    return HBCreate<HTFont>(string ? string.get() : ""_hb, size, font);
}

// Glyphs

static hb_font_t* harfBuzzFont(const HTFont* font)
{
    return font->pangoFont() ? pango_font_get_hb_font(font->pangoFont()) : nullptr;
}

static HGPoint point(float x, float y)
{
    // The fonts that Pango hands to HarfBuzz are scaled by PANGO_SCALE: 1536 becomes 1.5. Both
    // sides have y up, so nothing is turned over.
    return {double(x) / PANGO_SCALE, double(y) / PANGO_SCALE};
}

static hb_draw_funcs_t* createPen()
{
    // Each function passes one step of an outline on to the HGPath that HTFontCreateGlyphPath
    // gives as drawing data.
    hb_draw_funcs_t* pen = hb_draw_funcs_create();
    hb_draw_funcs_set_move_to_func(
        pen,
        [](hb_draw_funcs_t*, void* path, hb_draw_state_t*, float x, float y, void*) {
            static_cast<HGPath*>(path)->moveTo(point(x, y));
        },
        nullptr, nullptr);
    hb_draw_funcs_set_line_to_func(
        pen,
        [](hb_draw_funcs_t*, void* path, hb_draw_state_t*, float x, float y, void*) {
            static_cast<HGPath*>(path)->lineTo(point(x, y));
        },
        nullptr, nullptr);
    hb_draw_funcs_set_quadratic_to_func(
        pen,
        [](hb_draw_funcs_t*, void* path, hb_draw_state_t*, float controlX, float controlY, float x,
            float y,
            void*) { static_cast<HGPath*>(path)->curveTo(point(controlX, controlY), point(x, y)); },
        nullptr, nullptr);
    hb_draw_funcs_set_cubic_to_func(
        pen,
        [](hb_draw_funcs_t*, void* path, hb_draw_state_t*, float control1X, float control1Y,
            float control2X, float control2Y, float x, float y, void*) {
            static_cast<HGPath*>(path)->curveTo(
                point(control1X, control1Y), point(control2X, control2Y), point(x, y));
        },
        nullptr, nullptr);
    hb_draw_funcs_set_close_path_func(
        pen,
        [](hb_draw_funcs_t*, void* path, hb_draw_state_t*, void*) {
            static_cast<HGPath*>(path)->close();
        },
        nullptr, nullptr);
    return pen;
}

HBRef<HGPath> HTFontCreateGlyphPath(const HTFont* font, uint16_t glyph)
{
    auto path = HGPathCreate();
    // Taken before `pen` is made and held while HarfBuzz draws. One pen serves all fonts, since
    // the path comes with each call.
    std::lock_guard lock(kHTPangoLock);
    static hb_draw_funcs_t* const pen = createPen();
    if (hb_font_t* shapes = harfBuzzFont(font))
        hb_font_get_glyph_shape(shapes, glyph, pen, path.get());
    return path;
}

HBRef<HBString> HTFontCopyGlyphName(const HTFont* font, uint16_t glyph)
{
    // Stays empty if there is no font. HarfBuzz cuts a longer name to fit and makes one from the
    // number, such as gid12, where the font has none.
    char name[128] = "";
    {
        std::lock_guard lock(kHTPangoLock);
        if (hb_font_t* shapes = harfBuzzFont(font))
            hb_font_glyph_to_string(shapes, glyph, name, sizeof name);
    }
    auto string = HBStringCreate(name);
    return string ? string : HBRef<HBString>(""_hb);
}

HBRef<HBString> HTFontCopyFullName(const HTFont* font)
{
    std::string name;
    if (font->pangoFont()) {
        std::lock_guard lock(kHTPangoLock);
        // Points into the pattern, which keeps ownership, so the text is copied while the lock is
        // held.
        FcChar8* text;
        if (FcPatternGetString(
                pango_fc_font_get_pattern(PANGO_FC_FONT(font->pangoFont())), FC_FULLNAME, 0, &text)
            == FcResultMatch)
            name = reinterpret_cast<const char*>(text);
    }
    auto string = HBStringCreate(name);
    // Without a PangoFont, or where its pattern has no full name, the font's own name takes its
    // place.
    return string && !string->isEmpty() ? string : HBRef<HBString>(font->name);
}
