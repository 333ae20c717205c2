/*
 * Gives the objects of an exported document their identifiers and writes the small pieces that the
 * other writers share. An object's identifier is made on the first request, kept in identifiers
 * and reserved in takenIDs, so later references repeat the same text. Scoped identifiers belong to
 * the addresses of values: copySIDForAddress creates them, and writeSIDAttribute only looks them
 * up. Whoever refers to a value must therefore ask for its scoped identifier before the element
 * with that value is written.
 */
#include "ZandorIO/collada/ZDRIOColladaExportContextInternal.h"

#include "Host/Base/HBUnicode.h"
#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorRuntime/Core/ZDRLight.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Foundation/ZDRError.h"
#include "ZandorRuntime/Math/ZDRMatrix4x4.h"

#include <libxml/chvalid.h>

#include <algorithm>

using ZDRIOCollada::createXSNameStringFromString;

// Names

static bool isLetter(char32_t c, bool isIdentifier)
{
    // Below 0x80, and for identifiers throughout, only A to Z and a to z count. An accented letter
    // passes in a name but not in an identifier.
    if (c < 0x80 || isIdentifier)
        return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
    return xmlIsBaseCharQ(c) || xmlIsIdeographicQ(c);
}

// After the first letter.
static bool isNameCharacter(char32_t c, bool isIdentifier)
{
    return (c >= '0' && c <= '9') || c == '-' || c == '_' || isLetter(c, isIdentifier)
        || (c >= 0x80 && !isIdentifier
            && (xmlIsCombiningQ(c) || xmlIsDigitQ(c) || xmlIsExtenderQ(c)));
}

// Replaces each character that isn't allowed by "_" and puts "_" before a first one that may only
// stand later: "3d box" becomes "_3d_box". As an identifier "Été" becomes "_t_", while as a name
// it stays whole. Empty text stays empty, which callers must handle.
std::string ZDRIOCollada::createXSNameStringFromString(std::string_view text, bool isIdentifier)
{
    std::string name, given = HBMakeValid(text);
    for (const char *at = given.data(), *end = at + given.size(); at != end;) {
        auto character = HBNextCharacter(at);
        bool isAllowed = isNameCharacter(character, isIdentifier);
        // A "_" at the start is let through as it is, so it isn't doubled.
        if (name.empty() && isAllowed && character != '_' && !isLetter(character, isIdentifier))
            name = "_";
        HBAppendCharacter(name, isAllowed ? character : U'_');
    }
    return name;
}

// Identifiers

// Those of effects follow from their materials, and those of some parts from what they belong to.
bool ZDRIOColladaExportContext::invalidID(const std::string& identifier) const
{
    // Identifiers with these endings are made by adding to another identifier. If an object took
    // "box-array", it could clash with the array that belongs to "box".
    static constexpr std::string_view kParts[] = {"-array", "-vertices", "-joints", "-matrices",
        "-weights", "-targets", "-input", "-output", "-interpolation", "-intangent", "-outtangent",
        "-sampler"};
    auto isPart = [&](std::string_view end) { return identifier.ends_with(end); };
    // The first test also catches the empty string, and names of which nothing but "_" is left.
    return identifier.find_first_not_of('_') == identifier.npos || identifier.starts_with("effect_")
        || std::ranges::any_of(kParts, isPart) || takenIDs.contains(identifier);
}

std::string ZDRIOColladaExportContext::takeFreeID(const std::string& wanted)
{
    // Tries the wanted text first, then counts up from 2: if "skin" is taken, it becomes "skin-2",
    // then "skin-3".
    std::string identifier = wanted;
    for (int i = 2; invalidID(identifier); i++)
        identifier = wanted + "-" + std::to_string(i);
    takenIDs.set(identifier);
    return identifier;
}

std::string ZDRIOColladaExportContext::takeID(HBObject* object, std::string identifier)
{
    // Nothing is checked here; the caller must have made sure that the identifier is free.
    takenIDs.set(identifier);
    identifiers.set(object, identifier);
    return identifier;
}

void ZDRIOColladaExportContext::forgetID(HBObject* object)
{
    // The old identifier stays in takenIDs, so the next request for this object has to settle on a
    // different one.
    identifiers.remove(object);
}

// Archives identify in this form what nobody has given an identifier. Its name says more.
static bool isMadeUp(const HBString* identifier)
{
    int64_t entryID;
    uint32_t type = 0;
    return ZDRLibraryGetEntryAndKindFromEntryIdentifier(identifier, &entryID, &type) && type;
}

std::string ZDRIOColladaExportContext::copyIDForEntity(ZDREntity* entity)
{
    if (auto known = identifiers.find(entity))
        return *known;
    const HBString* given = ZDREntityGetID(entity);
    if (given && isMadeUp(given))
        given = nullptr;
    // The given identifier comes before the name, and each is used only if it is still free after
    // conversion. A second entity called "Box" with no identifier of its own doesn't become
    // "Box-2" but falls through to its kind and a number.
    for (const HBString* text : {given, static_cast<const HBString*>(ZDREntityGetName(entity))}) {
        auto identifier = createXSNameStringFromString(text ? text->text() : "", true);
        if (!invalidID(identifier))
            return takeID(entity, identifier);
    }
    auto kind = ZDRLibraryGetStringForType(entity->typeID());
    std::string identifier, prefix(kind ? kind->text() : "scene");
    // The counter is shared with copyIDForHBType and moves on with each try, so numbers have gaps
    // but aren't tried twice.
    do
        identifier = prefix + std::to_string(identifierCount++);
    while (invalidID(identifier));
    return takeID(entity, identifier);
}

std::string ZDRIOColladaExportContext::copyIDForHBType(HBObject* object)
{
    if (auto known = identifiers.find(object))
        return *known;
    std::string identifier, prefix = prefixes.empty() ? "ID" : prefixes.back();
    // Each candidate ends in a number, so no reserved ending can match and takenIDs alone is
    // asked. This also lets a prefix that begins with "effect_" through.
    do
        identifier = prefix + std::to_string(identifierCount++);
    while (takenIDs.contains(identifier));
    return takeID(object, identifier);
}

bool ZDRIOColladaExportContext::hasInnerNode(const ZDRNode* node)
{
    return !ZDRTransformsPivotIsIdentity(node->transforms);
}

std::string ZDRIOColladaExportContext::copyIDOfInnerNode(const ZDRNode* node)
{
    // The transforms object stands for the inner node, so its identifier is distinct from the
    // node's own and stays the same across calls.
    return copyIDForHBType(node->transforms);
}

std::string ZDRIOColladaExportContext::copyID(HBObject* object)
{
    auto entity = HBCast<ZDREntity>(object);
    return entity ? copyIDForEntity(entity) : copyIDForHBType(object);
}

std::string ZDRIOColladaExportContext::copySIDForAddress(HBObject* owner, const void* address)
{
    // The first call for an address fixes the text. The address is the key, so the value must not
    // move while the document is written.
    if (auto known = sids.find(address))
        return known->text;
    auto light = HBCast<ZDRLight>(owner);
    std::string sid = light && address == &light->attenuation[kZDRLightSpotInnerAngle]
        ? "spotInnerAngle"
        : light && address == &light->attenuation[kZDRLightSpotOuterAngle]
        ? "spotOuterAngle"
        : "SID_" + std::to_string(sidCount++);
    sids.set(address, SID{sid});
    return sid;
}

void ZDRIOColladaExportContext::writeSIDAttribute(const void* address)
{
    // Written once at most, even if the same value is written again. As an attribute it has to
    // come before the element's numbers.
    auto sid = sids.empty() ? nullptr : sids.find(address);
    if (!sid || sid->isWritten)
        return;
    text.attribute("sid", sid->text);
    sid->isWritten = true;
}

// Elements

void ZDRIOColladaExportContext::writeEntryIDAndNameAttributes(ZDREntity* entity)
{
    text.attribute("id", copyIDForEntity(entity));
    const HBString* given = ZDREntityGetName(entity);
    // Unlike the identifier, the name need not be unique and may hold letters beyond ASCII.
    auto name = createXSNameStringFromString(given ? given->text() : "", false);
    if (!name.empty())
        text.attribute("name", name);
}

void ZDRIOColladaExportContext::writeNodeAttribute(
    const char* element, const std::string& identifier)
{
    ZDRIOCollada::Element instance(text, element);
    text.attribute("url", "#" + identifier);
}

// Documents multiply matrices from the other side.
void ZDRIOColladaExportContext::writeMatrix(const ZDRMatrix4x4& matrix)
{
    // Goes row by row through a matrix held column by column: the fourth number written is m[12].
    for (int row = 0; row < 4; row++) {
        for (int column = 0; column < 4; column++)
            text.number(matrix.m[4 * column + row]);
    }
}

void ZDRIOColladaExportContext::writeColor(
    const char* name, const ZDRColor4& color, int componentCount)
{
    ZDRIOCollada::Element element(text, name);
    // The color's address is the key, so callers must pass the member itself and not a copy.
    writeSIDAttribute(&color);
    const float components[] = {color.r, color.g, color.b, color.a};
    for (int i = 0; i < componentCount; i++)
        text.number(components[i]);
}

void ZDRIOColladaExportContext::ZDRIOError(const std::string& message)
{
    auto description = HBStringCreate(message);
    ZDRIOLogErr("%@", description);
    // Replaces an earlier error, so only the last one remains for the caller.
    error = ZDRErrorCreate(0, description, nullptr);
}
