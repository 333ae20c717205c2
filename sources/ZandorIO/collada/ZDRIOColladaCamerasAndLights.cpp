/*
 * Turns camera and light elements into runtime objects and enters them in the import's library.
 * Both readers first look for the element's key there, so an element used by several nodes becomes
 * one object. What they create is filled from the common technique and then, unless strict
 * conformance is on, from the extras. The order matters, as later sources overwrite earlier ones.
 * A missing value mostly leaves the object's default alone, which is why numbers travel as
 * optionals.
 */
#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorIO/Core/ZDRIOUtils.h"
#include "ZandorIO/ZDRLibrary.h"
#include "ZandorIO/ZDRSceneSourceOptions.h"
#include "ZandorIO/collada/ZDRIOColladaImportInternal.h"
#include "ZandorRuntime/Core/ZDRCamera.h"
#include "ZandorRuntime/Core/ZDRLight.h"

#include <algorithm>
#include <cmath>

using ZDRIOCollada::copyText;
using ZDRIOCollada::getAttribute;
using ZDRIOCollada::getChild;
using ZDRIOCollada::getNumbers;

// Takes the first number if there are several. An element that is missing or has no numbers gives
// none, which callers can tell from a written 0.
static std::optional<double> findNumber(daeElement* parent, std::string_view name)
{
    auto numbers = getNumbers(getChild(parent, name));
    return numbers.empty() ? std::nullopt : std::optional(numbers[0]);
}

// The first of the paths that leads to a text.
static std::optional<double> findExtraNumber(const domExtra_Array& extras,
    std::initializer_list<const char*> paths, const char* profile = "*")
{
    // The order of the paths is their rank: once one has a text, the later ones aren't looked at.
    for (auto path : paths) {
        if (auto text = ZDRIO_COLLADA_CopyExtraContentCStringAtPath(extras, path, profile))
            return HBParseDouble(*text);
    }
    return std::nullopt;
}

static bool isNonzeroInteger(double number)
{
    // Same answer as cutting off the fraction and comparing with 0: 0.5 is off, 1 and -1 are on.
    return std::abs(number) >= 1;
}

static void readIdentity(daeElement* element, ZDREntity* entity)
{
    ZDRIO_COLLADA_ReadEntityID(element, entity);
    if (auto name = copyText(getAttribute(element, "name")))
        ZDREntitySetName(entity, name);
}

// Cameras

static void readPerspective(
    daeElement* perspective, ZDRProjectionInfos* infos, const ZDRIOColladaImport& import)
{
    ZDRProjectionInfosSetOrtho(infos, false);
    if (auto angle = findNumber(perspective, "xfov"))
        ZDRProjectionInfosSetXFov(infos, *angle);
    if (auto angle = findNumber(perspective, "yfov"))
        ZDRProjectionInfosSetYFov(infos, *angle);
    // Viewers have one field of view for windows of any shape.
    if (infos->xFov != 0 && import.isOn(kZDRIOSceneSourceTriggerOptionsForRealtimeViewer))
        ZDRProjectionInfosSetYFov(infos, 0);
}

// The runtime's scale is half of the shorter side, while xmag is half of the width and ymag half
// of the height. With a ratio of 2 an xmag of 10 means a height of 5, so the factor is 1 / 2; a
// ymag is the shorter side already and min gives 1. With a ratio of 0.5 it is the other way round.
double ZDRIO_COLLADA_GetScaleOfMagnification(
    daeElement* magnification, const ZDRIOColladaImport& import)
{
    double ratio = findNumber(magnification->getParent(), "aspect_ratio").value_or(1);
    // Our own writer picks the element of the shorter side, so its number is the scale already.
    // The negated test also takes NaN out, along with zero and negative ratios.
    if (import.isOn(kZDRIOSceneSourceWasExportedByVorlane) || !(ratio > 0))
        return 1;
    bool isWidth = std::string_view(magnification->getElementName()) == "xmag";
    return std::min(isWidth ? 1 / ratio : ratio, 1.0);
}

static void readOrthographic(
    daeElement* orthographic, ZDRProjectionInfos* infos, const ZDRIOColladaImport& import)
{
    ZDRProjectionInfosSetOrtho(infos, true);
    // If both are there, ymag counts and xmag is ignored.
    auto size = getChild(orthographic, "ymag");
    if (!size)
        size = getChild(orthographic, "xmag");
    if (auto numbers = getNumbers(size); !numbers.empty())
        ZDRProjectionInfosSetOrthographicScale(
            infos, numbers[0] * ZDRIO_COLLADA_GetScaleOfMagnification(size, import));
}

// False when there is no projection.
static bool readOptics(
    daeElement* technique, ZDRProjectionInfos* infos, const ZDRIOColladaImport& import)
{
    // The perspective wins if a technique has both. `projection` keeps the element that was found,
    // for the values below that both kinds have.
    auto projection = getChild(technique, "perspective");
    if (projection)
        readPerspective(projection, infos, import);
    else if ((projection = getChild(technique, "orthographic")))
        readOrthographic(projection, infos, import);
    else
        return false;
    if (auto ratio = findNumber(projection, "aspect_ratio"))
        ZDRProjectionInfosSetAspectRatio(infos, *ratio);
    // A near plane at 0 would leave a perspective without usable depth, so 1 takes its place.
    if (auto distance = findNumber(projection, "znear"))
        ZDRProjectionInfosSetZNear(infos, *distance != 0 ? *distance : 1);
    if (auto distance = findNumber(projection, "zfar"))
        ZDRProjectionInfosSetZFar(infos, *distance);
    return true;
}

ZDRCamera* ZDRIO_COLLADA_ReadCamera(domCamera* element, bool lookUpOnly, ZDRIOColladaImport& import)
{
    auto key = ZDRIO_COLLADA_CreateUniqueIDForEntity(element);
    // A known camera is returned even if lookUpOnly is set. That flag only keeps new ones from
    // being created.
    if (auto known = ZDRLibraryGetEntryWithUniqueID(import.library, key))
        return HBCast<ZDRCamera>(known);
    if (lookUpOnly)
        return nullptr;

    auto camera = ZDRCameraCreate();
    readIdentity(element, camera);
    auto technique = getChild(getChild(element, "optics"), "technique_common");
    // Without a common technique the camera stays, with default projection. Only a technique that
    // names no projection discards it.
    if (technique && !readOptics(technique, ZDRCameraGetProjectionInfosPtr(camera), import)) {
        ZDRIOLogWarn("Found a camera without either an orthographic specification or a perspective "
                     "one. Discarding the camera. Please ensure the document has been checked for "
                     "consistency.");
        return nullptr;
    }
    if (!import.isOn(kZDRIOSceneSourceStrictConformance)) {
        const auto& extras = element->getExtra_array();
        if (auto distance = findExtraNumber(extras, {"depth_of_field.focal_depth"}))
            ZDRCameraSetFocalDistance(camera, float(*distance));
        if (auto radius = findExtraNumber(extras, {"depth_of_field.sample_radius"}))
            ZDRCameraSetFocalBlurRadius(camera, float(*radius));
        // The element's presence is enough and its number isn't looked at. The writer leaves it
        // out when the flag is off.
        if (findExtraNumber(extras, {"automaticZRange"}, "Vorlane"))
            ZDRCameraGetProjectionInfosPtr(camera)->flags |= kZDRProjectionAutomaticZRange;
        if (auto size = findExtraNumber(extras, {"depth_of_field.focal_size"}))
            ZDRCameraSetFocalSize(camera, float(*size));
        if (auto aperture = findExtraNumber(extras, {"depth_of_field.focal_aperture"}))
            ZDRCameraSetAperture(camera, float(*aperture));
    }
    // Comes last, so a discarded camera never gets into the library. Another reference to it is
    // read, and warned about, again.
    ZDRLibraryAddEntryWithUniqueID(import.library, key, element->getId(), camera);
    return camera;
}

void ZDRIO_COLLADA_ReadCameraLibrary(
    const domLibrary_cameras_Array& libraries, ZDRIOColladaImport& import)
{
    for (size_t i = 0; i < libraries.getCount(); i++) {
        auto& cameras = libraries[i]->getCamera_array();
        // The result isn't needed here, as the library has the camera now.
        for (size_t k = 0; k < cameras.getCount(); k++)
            ZDRIO_COLLADA_ReadCamera(cameras[k], false, import);
    }
}

// Lights

static void readLightKind(daeElement* kind, ZDRLightType type, ZDRLight* light)
{
    ZDRLightSetType(light, type);
    auto color = getNumbers(getChild(kind, "color"));
    // A colour with fewer than three numbers is ignored and the light keeps its own.
    if (color.size() >= 3)
        ZDRLightSetColor(light, {float(color[0]), float(color[1]), float(color[2]), 1});

    // The runtime has one exponent in place of the three terms.
    static constexpr std::pair<std::string_view, float> kTerms[] = {
        {"constant_attenuation", 0}, {"linear_attenuation", 1}, {"quadratic_attenuation", 2}};
    // The terms go up, so the highest one that isn't 0 wins: 1, 0 and 0.5 give the exponent 2. How
    // large a term is doesn't matter. If all are missing or 0, the exponent stays as it was.
    for (auto [name, exponent] : kTerms) {
        if (findNumber(kind, name).value_or(0) != 0)
            ZDRLightSetFloatAttenuation(light, kZDRLightAttenuationFalloffExponent, exponent);
    }
    if (auto angle = findNumber(kind, "falloff_angle"))
        ZDRLightSetFloatAttenuation(light, kZDRLightSpotOuterAngle, float(*angle));
    if (auto exponent = findNumber(kind, "falloff_exponent"))
        ZDRLightSetFloatAttenuation(light, kZDRLightSpotFalloffExponent, float(*exponent));
}

// One tool multiplies colours by the power of its lamps, which is hundreds of watts. Up to 1 they
// are as others write them.
static void divideColorByPower(const domExtra_Array& extras, ZDRLight* light)
{
    // Must run after readLightKind has set the colour. A power of 200 brings a component of 100
    // back to 0.5. The alpha isn't part of the brightness and stays.
    auto power = findExtraNumber(extras, {"energy"}, "blender");
    if (!power || !(*power > 1))
        return;
    const ZDRColor4& color = light->color;
    auto divide = [&](float part) { return float(double(part) / *power); };
    ZDRLightSetColor(light, {divide(color.r), divide(color.g), divide(color.b), color.a});
}

// What modelling programs write.
static void readToolExtras(const domExtra_Array& extras, ZDRLight* light)
{
    divideColorByPower(extras, light);
    // Any text there counts as a shadow, whatever type it names.
    if (ZDRIO_COLLADA_CopyExtraContentCStringAtPath(extras, "shadow_attributes.type", "*"))
        ZDRLightSetCastShadow(light, true);
    // A missing flag counts as on, so a tool that writes only the distances still gets its
    // attenuation.
    bool isAttenuated =
        isNonzeroInteger(findExtraNumber(extras, {"use_far_attenuation"}).value_or(1));
    if (auto end = findExtraNumber(extras, {"far_attenuation_end", "attenuation_far_end"})) {
        // The far end also bounds the light's depth range, and does so even when attenuation is
        // off.
        ZDRLightSetZFar(light, *end);
        if (isAttenuated)
            ZDRLightSetFloatAttenuation(light, kZDRLightAttenuationEnd, float(*end));
    }
    auto start = findExtraNumber(extras, {"far_attenuation_start", "attenuation_far_start"});
    if (start && isAttenuated)
        ZDRLightSetFloatAttenuation(light, kZDRLightAttenuationStart, float(*start));
    if (auto near = findExtraNumber(extras, {"near_attenuation_start", "attenuation_near_start"}))
        ZDRLightSetZNear(light, *near);
    // The tools' names for the two cones: "falloff" is the outer angle, "hotspot_beam" the inner
    // one.
    if (auto angle = findExtraNumber(extras, {"falloff"}))
        ZDRLightSetFloatAttenuation(light, kZDRLightSpotOuterAngle, float(*angle));
    if (auto angle = findExtraNumber(extras, {"hotspot_beam"}))
        ZDRLightSetFloatAttenuation(light, kZDRLightSpotInnerAngle, float(*angle));
}

static constexpr const char* kOwnProfile = "Vorlane";

// Callers may use the numbers only after true, since their arrays aren't initialized.
static bool readVector(const domExtra_Array& extras, const char* path, float* numbers, int count)
{
    auto text = ZDRIO_COLLADA_CopyExtraContentCStringAtPath(extras, path, kOwnProfile);
    return text && ZDRIOReadFloatVectorFromCString(*text, numbers, count);
}

// zNear and zFar go to the same fields that readToolExtras fills from attenuation distances. This
// runs later, so the written planes win.
static void readOwnShadow(const domExtra_Array& extras, ZDRLight* light)
{
    auto find = [&](const char* path) { return findExtraNumber(extras, {path}, kOwnProfile); };
    if (auto flag = find("shadow.enable"))
        ZDRLightSetCastShadow(light, isNonzeroInteger(*flag));
    float color[4];
    if (readVector(extras, "shadow.color", color, 4))
        ZDRLightSetShadowColor(light, {color[0], color[1], color[2], color[3]});
    if (auto flag = find("shadow.shadowSpot"))
        ZDRLightSetSpotShadowMode(light, isNonzeroInteger(*flag));
    if (auto radius = find("shadow.shadowRadius"))
        ZDRLightSetShadowSoftenFactor(light, float(*radius));
    if (auto distance = find("shadow.zNear"))
        ZDRLightSetZNear(light, *distance);
    if (auto distance = find("shadow.zFar"))
        ZDRLightSetZFar(light, *distance);
}

// What our own writer adds.
static void readOwnExtras(const domExtra_Array& extras, ZDRLight* light)
{
    // Mirrors what writeOwnValues writes. The falloff exponent here replaces the 0, 1 or 2 that
    // readLightKind made of the terms, so an exponent of 1.5 survives the way out and back.
    static constexpr std::pair<const char*, ZDRLightAttenuation> kAttenuations[] = {
        {"attenuationStart", kZDRLightAttenuationStart},
        {"attenuationEnd", kZDRLightAttenuationEnd},
        {"attenuationFalloffExponent", kZDRLightAttenuationFalloffExponent},
        {"spotParameters.outerAngle", kZDRLightSpotOuterAngle},
        {"spotParameters.falloffExponent", kZDRLightSpotFalloffExponent},
        {"spotParameters.innerAngle", kZDRLightSpotInnerAngle}};
    for (auto [path, slot] : kAttenuations) {
        if (auto value = findExtraNumber(extras, {path}, kOwnProfile))
            ZDRLightSetFloatAttenuation(light, slot, float(*value));
    }
    readOwnShadow(extras, light);
    if (auto exponent = findExtraNumber(extras, {"fresnel.exponent"}, kOwnProfile))
        ZDRLightSetFresnelExponent(light, float(*exponent));
    float vector[3];
    if (readVector(extras, "fresnel.bias", vector, 3))
        ZDRLightSetFresnelBias(light, {vector[0], vector[1], vector[2]});
    if (readVector(extras, "fresnel.direction", vector, 3))
        ZDRLightSetFresnelDirection(light, {vector[0], vector[1], vector[2]});
}

// A spot is as bright at its edge as in the middle, says the format. The soft edge that an inner
// angle asks for needs an exponent.
static void setDefaultSpotExponent(daeElement* technique, ZDRLight* light)
{
    // Has to run after the extras, since the inner angle comes from them. An exponent in the
    // common part is left as it is, and so is the default of a light that has an inner angle.
    auto spot = getChild(technique, "spot");
    if (spot && !findNumber(spot, "falloff_exponent")
        && ZDRLightGetFloatAttenuation(light, kZDRLightSpotInnerAngle) == 0)
        ZDRLightSetFloatAttenuation(light, kZDRLightSpotFalloffExponent, 0);
}

ZDRLight* ZDRIO_COLLADA_ReadLight(domLight* element, bool lookUpOnly, ZDRIOColladaImport& import)
{
    auto key = ZDRIO_COLLADA_CreateUniqueIDForEntity(element);
    if (auto known = ZDRLibraryGetEntryWithUniqueID(import.library, key))
        return HBCast<ZDRLight>(known);
    auto technique = getChild(element, "technique_common");
    // Unlike a camera, a light without the common technique isn't created at all.
    if (lookUpOnly || !technique)
        return nullptr;

    auto light = ZDRLightCreate();
    readIdentity(element, light);
    static constexpr std::pair<std::string_view, ZDRLightType> kKinds[] = {
        {"point", kZDRLightTypeOmni}, {"spot", kZDRLightTypeSpot},
        {"ambient", kZDRLightTypeAmbient}, {"directional", kZDRLightTypeDirectional}};
    // A technique is expected to have one kind. With several, each is read and the type of the
    // last in this table stays.
    for (auto [name, type] : kKinds) {
        if (auto kind = getChild(technique, name))
            readLightKind(kind, type, light);
    }
    // Extras of other tools come before our own, so that exact values from our writer have the
    // last word on fields that both set.
    if (!import.isOn(kZDRIOSceneSourceStrictConformance)) {
        readToolExtras(element->getExtra_array(), light);
        readOwnExtras(element->getExtra_array(), light);
    }
    setDefaultSpotExponent(technique, light);
    // Entered once it is complete; later references to the element get this same light through the
    // lookup at the top.
    ZDRLibraryAddEntryWithUniqueID(import.library, key, element->getId(), light);
    return light;
}

void ZDRIO_COLLADA_ReadLightLibrary(
    const domLibrary_lights_Array& libraries, ZDRIOColladaImport& import)
{
    for (size_t i = 0; i < libraries.getCount(); i++) {
        auto& lights = libraries[i]->getLight_array();
        // Lights that a node has already brought in are found by their key and not read twice.
        for (size_t k = 0; k < lights.getCount(); k++)
            ZDRIO_COLLADA_ReadLight(lights[k], false, import);
    }
}
