/*
 * Writes the cameras and lights of a scene into their COLLADA libraries. Each light, and each
 * camera that needs it, gets an extra part behind the common one, for values that the format has
 * no place for. Element and Extra objects span the scope they are declared in, so the braces and
 * early returns here shape the nesting of the document. Numbers that can be animated are passed as
 * references to the fields themselves, since the context knows their ids by address.
 */
#include "ZandorIO/collada/ZDRIOColladaExportContextInternal.h"
#include "ZandorIO/collada/ZDRIOColladaKeysInternal.h"
#include "ZandorRuntime/Core/ZDRCamera.h"
#include "ZandorRuntime/Core/ZDRLight.h"

using ZDRIOCollada::Element;
using ZDRIOCollada::Extra;

// Cameras

// 0 leaves the angle to the other one, until an animation sets it.
static bool hasAngle(const ZDRIOColladaExportContext& context, const double& angle)
{
    // The address is the key, so callers must pass the field of the infos and not a copy of it.
    return angle != 0 || context.sids.contains(static_cast<const void*>(&angle));
}

// An angle that is 0 and not animated is left out if the other one is there. With xFov 60 and yFov
// 0 only xfov is written; with xFov 0 and yFov 40 only yfov. If both are 0, yfov gets the usual
// angle, as a perspective needs at least one.
static void writeFieldsOfView(ZDRIOColladaExportContext& context, const ZDRProjectionInfos& infos)
{
    bool hasX = hasAngle(context, infos.xFov);
    if (hasX)
        context.writeValue("xfov", infos.xFov);
    if (infos.yFov != 0 || (hasX && hasAngle(context, infos.yFov))) {
        context.writeValue("yfov", infos.yFov);
    } else if (!hasX) {
        // Not writeValue, which would write the 0 of the field. The id is still that of yFov, so
        // an animation of it finds its target.
        Element angle(context.text, "yfov");
        context.writeSIDAttribute(&infos.yFov);
        context.text.number(ZDRIOCollada::kUsualAngle);
    }
}

static void writeCamera(ZDRIOColladaExportContext& context, ZDRCamera* camera)
{
    Element element(context.text, "camera");
    context.writeEntryIDAndNameAttributes(camera);
    const HBString* name = ZDREntityGetName(camera);
    if (!name || name->text().empty()) // some programs don't look into cameras without one
        context.text.attribute("name", context.copyIDForEntity(camera));
    const ZDRProjectionInfos& infos = camera->projectionInfos;
    {
        bool isOrthographic = ZDRProjectionInfosGetOrtho(&infos);
        Element optics(context.text,
            {"optics", "technique_common", isOrthographic ? "orthographic" : "perspective"});
        // Other programs need the shape of the picture. Most are wide.
        static constexpr double kUsualRatio = 16 / 9.0;
        // A ratio of exactly 1 gives way to the usual one.
        double ratio = infos.aspectRatio != 1 ? infos.aspectRatio : kUsualRatio;
        // At a ratio of 0.5 the width is shorter and xmag is written, at 2 the height and ymag.
        // Our reader scales neither of them, so the number comes back unchanged.
        if (isOrthographic) // half of the shorter side
            context.writeValue(ratio < 1 ? "xmag" : "ymag", infos.orthographicScale);
        else
            writeFieldsOfView(context, infos);
        // Two angles already determine the ratio, and a third value could contradict them. An
        // orthographic camera has just one magnification here and needs the ratio for the other
        // side.
        bool hasBoth = hasAngle(context, infos.xFov) && hasAngle(context, infos.yFov);
        if (isOrthographic || !hasBoth)
            context.writeValue("aspect_ratio", ratio);
        context.writeValue("znear", infos.zNear);
        context.writeValue("zfar", infos.zFar);
    }
    // Without blur, distance and automatic planes there is no extra at all. Focal size and
    // aperture alone don't bring one about.
    bool hasFocus = camera->focalBlurRadius != 0 || camera->focalDistance != 0;
    bool fitsPlanes = infos.flags & kZDRProjectionAutomaticZRange;
    if (!hasFocus && !fitsPlanes)
        return;
    Extra extra(context.text);
    if (fitsPlanes)
        context.writeValue("automaticZRange", 1);
    if (!hasFocus)
        return;
    Element depthOfField(context.text, "depth_of_field");
    context.writeValue("focal_depth", camera->focalDistance);
    context.writeValue("sample_radius", camera->focalBlurRadius);
    context.writeValue("focal_size", camera->focalSize);
    context.writeValue("focal_aperture", camera->aperture);
}

void ZDRIOCollada::writeCameras(ZDRIOColladaExportContext& context)
{
    writeLibrary<ZDRCamera>(
        context, "library_cameras", [&](ZDRCamera* camera) { writeCamera(context, camera); });
}

// Lights

// Documents have three terms in place of the exponent. Those of a light that doesn't fade would
// make it fade elsewhere.
static void writeFading(ZDRIOColladaExportContext& context, const ZDRLight* light)
{
    float exponent = light->attenuation[kZDRLightAttenuationFalloffExponent];
    // Exponent 2 gives the quadratic term, 1 or 0.5 the linear one, and 0 the constant one. An
    // exponent of 1.5 also becomes quadratic; its exact value goes to the extra part in
    // writeOwnValues.
    int term = !ZDRLightUsesNonContantAttenuation(light) || exponent == 0 ? 0
        : exponent > 1                                                    ? 2
                                                                          : 1;
    static constexpr const char* kTerms[] = {
        "constant_attenuation", "linear_attenuation", "quadratic_attenuation"};
    // All three terms are written, one as 1 and the others as 0, so that nothing depends on the
    // defaults of another program.
    for (int i = 0; i < 3; i++)
        context.writeValue(kTerms[i], i == term ? 1 : 0);
}

static void writeKind(ZDRIOColladaExportContext& context, const ZDRLight* light)
{
    // The light's type is the index, so the order must follow ZDRLightType. The last type shares
    // the ambient element with the first; a type added to the enum needs an entry here.
    static constexpr const char* kKinds[] = {"ambient", "directional", "point", "spot", "ambient"};
    Element element(context.text, {"technique_common", kKinds[light->type]});
    context.writeColor("color", light->color, 3);
    // Ambient and directional lights have only a colour in the format.
    if (light->type != kZDRLightTypeOmni && light->type != kZDRLightTypeSpot)
        return;
    writeFading(context, light);
    if (light->type == kZDRLightTypeSpot) {
        context.writeValue("falloff_angle", light->attenuation[kZDRLightSpotOuterAngle]);
        context.writeValue("falloff_exponent", light->attenuation[kZDRLightSpotFalloffExponent]);
    }
}

// Takes a reference to the light's own field, because its address leads to the id that animations
// use.
static void writeVector(
    ZDRIOColladaExportContext& context, const char* name, const ZDRVector3& vector)
{
    Element element(context.text, name);
    context.writeSIDAttribute(&vector);
    for (double component : {vector.x, vector.y, vector.z})
        context.text.number(component);
}

// These names are the paths that readOwnExtras and readOwnShadow look for in the import, such as
// "shadow.zNear" or "spotParameters.innerAngle". A name changed on one side only is lost on the
// way back without a warning. Values that the common part has as well are repeated, because there
// the exponent is rounded to a term and the angles are written for spots only.
static void writeOwnValues(ZDRIOColladaExportContext& context, const ZDRLight* light)
{
    Extra extra(context.text);
    const auto& attenuation = light->attenuation;
    context.writeValue("attenuationStart", attenuation[kZDRLightAttenuationStart]);
    context.writeValue("attenuationEnd", attenuation[kZDRLightAttenuationEnd]);
    context.writeValue(
        "attenuationFalloffExponent", attenuation[kZDRLightAttenuationFalloffExponent]);
    {
        Element shadow(context.text, "shadow");
        context.writeValue("enable", light->castShadow);
        context.writeColor("color", light->shadowColor, 4);
        context.writeValue("shadowSpot", light->spotShadowMode);
        context.writeValue("shadowRadius", light->shadowSoftenFactor);
        context.writeValue("zNear", light->zNear);
        context.writeValue("zFar", light->zFar);
    }
    // Left out for a light without one, so that reading the document doesn't give it one.
    if (const auto* fresnel = light->fresnel.get()) {
        Element element(context.text, "fresnel");
        context.writeValue("exponent", fresnel->exponent);
        writeVector(context, "bias", fresnel->bias);
        writeVector(context, "direction", fresnel->direction);
    }
    {
        Element spot(context.text, "spotParameters");
        context.writeValue("outerAngle", attenuation[kZDRLightSpotOuterAngle]);
        context.writeValue("falloffExponent", attenuation[kZDRLightSpotFalloffExponent]);
        context.writeValue("innerAngle", attenuation[kZDRLightSpotInnerAngle]);
    }
    // Some programs take the last colour within a light for its own, also that of the shadow.
    context.writeColor("color", light->color, 3);
}

void ZDRIOCollada::writeLights(ZDRIOColladaExportContext& context)
{
    writeLibrary<ZDRLight>(context, "library_lights", [&](ZDRLight* light) {
        // The attributes must be written before the first child, while the start tag is still
        // open.
        Element element(context.text, "light");
        context.writeEntryIDAndNameAttributes(light);
        writeKind(context, light);
        writeOwnValues(context, light);
    });
}
