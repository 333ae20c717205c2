/*
 * Carries the asset element of a COLLADA document over to the scene and to two dictionaries.
 * Control enters at readAsset, which deals with the unit first and then, if there is an asset at
 * all, with the up axis, the contributors and the dates. A date text is taken in pieces from left
 * to right: parseTime eats the calendar and clock fields, and its caller goes on with the fraction
 * and the zone from where it stopped. The tool named by the contributors goes through findVersion
 * to invertsOpacity, whose answer is left in the context.
 */
#include "ZandorIO/collada/ZDRIOColladaAssetInternal.h"

#include "Host/Base/HBArray.h"
#include "Host/Base/HBDate.h"
#include "Host/Base/HBFormat.h"
#include "Host/Base/HBNumber.h"
#include "ZandorIO/ZDRSceneSourceOptions.h"
#include "ZandorRuntime/Core/ZDRScene.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <ctime>

namespace ZDRIOCollada {

// Dates

// The rest behind what the pattern takes, or null.
static const char* match(const char* text, const char* pattern, tm* time)
{
    *time = {};
    // strptime sets just the fields its pattern names, so without the clearing above a failed
    // pattern would leave its fields to the next one.
    return strptime(text, pattern, time);
}

static const char* parseTime(const char* text, tm* time)
{
    for (auto pattern : {"%H%M%S", "%T"}) {
        // "20080101T120000Z" would pass as 20:08:01 with "01T120000Z" left over. The digit at the
        // start of the rest gives it away, and the date patterns below get their turn.
        auto rest = match(text, pattern, time);
        // The first digits of a date look like a time.
        if (!rest || (*rest >= '0' && *rest <= '9'))
            continue;
        // A time alone has no day. It gets the current one in UTC, not in the local zone, since
        // the zone of the text is applied to it afterwards.
        time_t now = std::time(nullptr);
        tm today;
        gmtime_r(&now, &today);
        time->tm_year = today.tm_year;
        time->tm_mon = today.tm_mon;
        time->tm_mday = today.tm_mday;
        return rest;
    }
    // Both patterns need a time behind the date, so a bare "2008-01-01" gives null.
    for (auto pattern : {"%Y%m%dT%H%M%S", "%FT%T"}) {
        if (auto rest = match(text, pattern, time))
            return rest;
    }
    return nullptr;
}

HBRef<HBDate> createDateWithISO8601String(const char* text)
{
    tm time;
    text = parseTime(text, &time);
    if (!text)
        return nullptr;
    // Each digit weighs a tenth of the one before: ".25" adds 2 * 0.1 and 5 * 0.01. strptime reads
    // whole seconds only, hence the loop.
    double fraction = 0;
    if (*text == '.' || *text == ',') {
        double weight = 1;
        for (text++; *text >= '0' && *text <= '9'; text++)
            fraction += (*text - '0') * (weight /= 10);
    }
    double zone = 0;
    if (*text == '+' || *text == '-') {
        tm offset;
        // The hour alone must come last. It would also match "0130" and drop the 30 minutes
        // without a failure.
        if (!match(text + 1, "%H%M", &offset) && !match(text + 1, "%H:%M", &offset)
            && !match(text + 1, "%H", &offset))
            return nullptr;
        // "+01:00" gives 3600 and "-05:30" gives -19800. With "Z" or no zone at all it stays 0.
        zone = (offset.tm_hour * 3600 + offset.tm_min * 60) * (*text == '+' ? 1 : -1);
    }
    // tm counts years from 1900 and months from 0, the calendar here takes them as written.
    auto date = HBDateCreateWithCalendar({time.tm_year + 1900, time.tm_mon + 1, time.tm_mday,
        time.tm_hour, time.tm_min, time.tm_sec + fraction});
    // A zone east of Greenwich is ahead, so its offset is taken away: 12:00+01:00 is 11:00 in UTC.
    return HBDateCreate(date->seconds - zone);
}

// Authoring tools

// The last number with a dot between digits, as in "v2.79 (sub 0)", else the last word.
static std::string_view findVersion(std::string_view tool)
{
    static constexpr std::string_view kCharacters = "0123456789.";
    auto isDigit = [&](size_t at) {
        return at < tool.size() && tool[at] >= '0' && tool[at] <= '9';
    };
    // Walks from the last dot to the first. For a dot at 0, dot - 1 wraps to the largest size_t,
    // which isDigit rejects as out of range, and the loop ends on the next test.
    for (size_t dot = tool.size(); dot && (dot = tool.rfind('.', dot - 1)) != tool.npos;) {
        if (!isDigit(dot - 1) || !isDigit(dot + 1))
            continue;
        // Widens from the dot to both sides over digits and dots, so "7.1.6087" comes out whole
        // although only its last dot was found. If nothing else stands before it, npos + 1 wraps
        // to 0, the start of the text.
        size_t start = tool.find_last_not_of(kCharacters, dot) + 1;
        return tool.substr(start, tool.find_first_not_of(kCharacters, dot) - start);
    }
    return HBLastWord(tool);
}

bool invertsOpacity(std::string_view tool)
{
    auto text = HBStringCreate(tool);
    if (!text)
        return false;
    // The newest version that still counts as inverting. The arrays compare part by part from the
    // left, so 7.0.9 is within 7.1.0 while 7.1.1 is not.
    std::array<int32_t, 3> last{7, 1, 0};
    if (text->findIgnoringCase("SketchUp") == kHBNotFound) {
        if (text->findIgnoringCase("Blender") == kHBNotFound)
            return false;
        last = {0, 3, 108};
    }
    std::array<int32_t, 3> version{};
    auto parts = HBSplit(findVersion(tool), ".");
    for (size_t i = 0; i < std::min(parts.size(), version.size()); i++) {
        // from_chars doesn't accept a leading plus sign.
        auto part = parts[i].starts_with('+') ? parts[i].substr(1) : parts[i];
        auto result = std::from_chars(part.data(), part.data() + part.size(), version[i]);
        // A number too large for the type is newer than any limit. A part that isn't a number
        // leaves its 0 in place and counts as the lowest.
        if (result.ec == std::errc::result_out_of_range)
            return false;
    }
    return version <= last;
}

// The asset

static void readContributors(
    domAsset* asset, HBMutableDictionary* properties, HBMutableDictionary* context)
{
    auto list = HBMutableArrayCreate();
    std::string tool;
    for (auto child : getChildren(asset)) {
        if (std::string_view(child->getElementName()) != "contributor")
            continue;
        auto entry = HBMutableDictionaryCreate();
        // Declared outside the loop because the tool of the last contributor decides about opacity
        // below.
        tool = getText(getChild(child, "authoring_tool"));
        if (auto text = copyText(tool)) {
            entry->set(kZDRIOSceneSourceAssetAuthoringTool, text);
            context->set(kZDRIOSceneSourceAssetAuthoringTool, text);
            if (text->contains("Vorlane"))
                context->set(kZDRIOSceneSourceWasExportedByVorlane, kHBTrue);
        }
        entry->set(kZDRIOSceneSourceAssetAuthor, copyText(getText(getChild(child, "author"))));
        list->append(entry);
    }
    if (list->count())
        properties->set(kZDRIOSceneSourceAssetContributors, list);
    if (invertsOpacity(tool))
        context->set(kZDRIOSceneSourceInvertMaterialOpacity, kHBTrue);
}

static void readUpAxis(domAsset* asset, ZDRScene* scene, HBMutableDictionary* properties)
{
    auto element = getChild(asset, "up_axis");
    if (!element)
        return;
    std::string name = getText(element);
    // The comparisons are exact, so at most one component is 1. Any other text gives the zero
    // vector, and then neither scene nor properties are touched.
    ZDRVector3 axis{double(name == "X_UP"), double(name == "Y_UP"), double(name == "Z_UP")};
    if (axis == ZDRVector3())
        return;
    ZDRSceneSetUpAxis(scene, axis);
    properties->set(kZDRIOSceneSourceAssetUpAxis,
        HBStringCreateWithFormat("%.1f %.1f %.1f", axis.x, axis.y, axis.z));
}

static void readUnit(domAsset* asset, ZDRScene* scene, HBMutableDictionary* properties)
{
    auto unit = asset ? asset->getUnit().cast() : nullptr;
    auto meter = unit ? float(unit->getMeter()) : 1;
    // Written as a negation so that NaN is caught too.
    if (!(meter > 0) || !std::isfinite(meter))
        meter = 1;
    // The scene gets a unit in any case, 1 if the document has none. The properties only tell of
    // one that was written.
    ZDRSceneSetUnit(scene, meter);
    if (!unit)
        return;
    auto entry = HBMutableDictionaryCreate();
    entry->set(kZDRIOSceneSourceAssetUnitName, copyText(getAttribute(unit, "name")));
    entry->set(kZDRIOSceneSourceAssetUnitMeter, HBNumberCreate(meter));
    properties->set(kZDRIOSceneSourceAssetUnit, entry);
}

void readAsset(domCOLLADA* document, ZDRScene* scene, HBMutableDictionary* properties,
    HBMutableDictionary* context)
{
    auto asset = document->getAsset().cast();
    readUnit(asset, scene, properties);
    if (!asset)
        return;
    readUpAxis(asset, scene, properties);
    readContributors(asset, properties, context);
    const std::pair<std::string_view, HBString*> dates[] = {
        {"created", kZDRIOSceneSourceAssetCreated}, {"modified", kZDRIOSceneSourceAssetModified}};
    for (auto [name, key] : dates) {
        // A date that can't be read leaves its property out.
        if (auto date = createDateWithISO8601String(getText(getChild(asset, name)).c_str()))
            properties->set(key, date);
    }
}

} // namespace ZDRIOCollada
