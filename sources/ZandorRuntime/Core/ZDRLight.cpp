/*
 * Keeps a light's parameters and tells the scene when a change calls for other shader code or
 * other passes. ZDRLightGetProgramHashCode condenses the light into the properties that choose a
 * shader; several setters compare its low byte before and after a write and post an event only if
 * it differs. The archive functions work in two stages, as a gobo's image can be bound only once
 * all images exist. The last functions turn angles and distances into numbers for shading and for
 * the shadow projection.
 */
#include "ZandorRuntime/Core/ZDRLight.h"

#include "Host/Base/HBNumber.h"
#include "ZandorRuntime/Core/ZDREffectSlotInternal.h"
#include "ZandorRuntime/Core/ZDRLightInternal.h"
#include "ZandorRuntime/Core/ZDRProjectionInfos.h"
#include "ZandorRuntime/Core/ZDRSceneInternal.h"
#include "ZandorRuntime/Foundation/ZDRError.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>
#include <cmath>
#include <cstring>

// The scene is held by a reference of its own until the event is posted.
static void postEvent(ZDRLight* light, ZDRPipelineEvent event)
{
    auto scene = ZDRGetScene(light);
    ZDRScenePostPipelineEvent(scene.get(), event, light);
}

// The gobo's share of the code never changes the shader's kind.
static uint8_t variantOf(const ZDRLight* light)
{
    // The cast to eight bits is what leaves the gobo out.
    return uint8_t(ZDRLightGetProgramHashCode(light));
}

static void setValue(HBObject* object, void* address, const void* bytes, int64_t length)
{
    auto light = static_cast<ZDRLight*>(object);
    // Must be taken before the write, or there would be nothing to compare with.
    uint8_t variant = variantOf(light);
    // Writes through the addresses from copyInstanceVariables end up here. These two fields go
    // through their setters, which also renew passes; copying the bytes first would make the
    // setters see no change and return early.
    if (address == &light->castShadow && length == 1)
        ZDRLightSetCastShadow(light, *static_cast<const uint8_t*>(bytes));
    else if (address == &light->type && length == sizeof light->type)
        ZDRLightSetType(light, ZDRLightType(*static_cast<const int32_t*>(bytes)));
    else
        std::memcpy(address, bytes, size_t(length));
    // Catches fields that were copied blindly, for example an attenuation end that has dropped to
    // its start.
    if (variant != variantOf(light))
        postEvent(light, kZDRPipelineEventLight);
}

// Hands out addresses inside the light, which are good only while the light lives. The attenuation
// values share one array but are listed under separate names.
static HBRef<HBArray> copyInstanceVariables(HBObject* object)
{
    auto light = static_cast<ZDRLight*>(object);
    float* attenuation = light->attenuation;
    auto own = ZDRInstanceVariablesCreate({
        {"Color"_hb, kZDRBaseTypeColor4, &light->color},
        {"type"_hb, kZDRBaseTypeInt, &light->type},
        {"castShadow"_hb, kZDRBaseTypeBool, &light->castShadow},
        {"shadowColor"_hb, kZDRBaseTypeColor4, &light->shadowColor},
        {"zNear"_hb, kZDRBaseTypeDouble, &light->zNear},
        {"zFar"_hb, kZDRBaseTypeDouble, &light->zFar},
        {"spotShadowMode"_hb, kZDRBaseTypeBool, &light->spotShadowMode},
        {"shadowSoftenFactor"_hb, kZDRBaseTypeFloat, &light->shadowSoftenFactor},
        {"attenuationStart"_hb, kZDRBaseTypeFloat, &attenuation[kZDRLightAttenuationStart]},
        {"attenuationEnd"_hb, kZDRBaseTypeFloat, &attenuation[kZDRLightAttenuationEnd]},
        {"attenuationFalloffExponent"_hb, kZDRBaseTypeFloat,
            &attenuation[kZDRLightAttenuationFalloffExponent]},
        {"spotInnerAngle"_hb, kZDRBaseTypeFloat, &attenuation[kZDRLightSpotInnerAngle]},
        {"spotOuterAngle"_hb, kZDRBaseTypeFloat, &attenuation[kZDRLightSpotOuterAngle]},
        {"spotFalloffExponent"_hb, kZDRBaseTypeFloat, &attenuation[kZDRLightSpotFalloffExponent]},
    });
    ZDRLight::Fresnel* fresnel = light->fresnel.get();
    // The Fresnel values are on the heap and exist only after one has been set, so until then they
    // are not listed.
    if (!fresnel)
        return own;
    auto ofFresnel = ZDRInstanceVariablesCreate({
        {"fresnelExponent"_hb, kZDRBaseTypeFloat, &fresnel->exponent},
        {"fresnelBias"_hb, kZDRBaseTypeVector3, &fresnel->bias},
        {"fresnelDirection"_hb, kZDRBaseTypeVector3, &fresnel->direction},
    });
    auto all = HBArrayCreateMutableCopy(own);
    all->appendArray(ofFresnel);
    return all;
}

static HBObject* searchByID(HBObject* object, HBObject* identifier)
{
    // Only the light itself is compared; its gobo is not searched.
    return ZDREqual(static_cast<ZDRLight*>(object)->identifier, identifier) ? object : nullptr;
}

// Archives

static HBString* const kGoboKey = "gobo"_hb;

// The type is the one value that an archive must have. A number outside the range of the enum is
// refused before the cast, so no unknown type gets into the light.
static bool readType(ZDRLight* light, const HBDictionary* list, HBRef<HBError>* error)
{
    HBString* key = "type"_hb;
    int32_t type;
    if (HBNumberGet(list->get(key), &type) && type >= kZDRLightTypeAmbient
        && type <= kZDRLightTypeRim) {
        light->type = ZDRLightType(type);
        return true;
    }
    std::string_view reason = list->contains(key) ? "could not decode the number" : "no value";
    return ZDRFailAsMalformed(error,
        "While deserializing a light: %s for the key %@ (serializedData : %@)", reason, key, list);
}

// Older archives have the outer angle, and the inner one as a fraction of it.
static void readOldSpotAngles(ZDRLight* light, const HBDictionary* list)
{
    float* attenuation = light->attenuation;
    // The outer angle has to be read first, as the inner one is computed from it: 60 with a
    // fraction of 0.5 gives an inner angle of 30.
    HBNumberGet(list->get("property3"_hb), &attenuation[kZDRLightSpotOuterAngle]);
    float fraction;
    if (HBNumberGet(list->get("property4"_hb), &fraction))
        attenuation[kZDRLightSpotInnerAngle] = fraction * attenuation[kZDRLightSpotOuterAngle];
}

static bool readColors(ZDRLight* light, const HBDictionary* list)
{
    // A missing colour keeps the value that the light already has; one that is there but can't be
    // decoded fails the whole light.
    HBObject* color = list->get("color"_hb);
    if (color && !ZDRColor4InitWithPropertyList(&light->color, color, nullptr, nullptr)) {
        ZDRLogErr("While deserializing a light: could not decode the color");
        return false;
    }
    HBObject* shadowColor = list->get("shadowColor"_hb);
    float grey;
    // A shadow colour may also be a single number: 0.5 becomes an opaque grey of 0.5, 0.5, 0.5.
    if (HBNumberGet(shadowColor, &grey)) {
        light->shadowColor = {grey, grey, grey, 1};
    } else if (shadowColor
        && !ZDRColor4InitWithPropertyList(&light->shadowColor, shadowColor, nullptr, nullptr)) {
        ZDRLogErr("While deserializing a light: could not decode the shadowcolor");
        return false;
    }
    return true;
}

// Reading and writing share this table, so the two can't drift apart. A key that is left out
// leaves a new light's own value in place, so the mark for omission fits only entries that start
// at zero.
static constexpr struct {
    HBString* key;
    ZDRLightAttenuation index;
    bool isOmittedWhenZero;
} kAttenuations[] = {
    {"spotOuterAngle"_hb, kZDRLightSpotOuterAngle, false},
    {"attenuationStart"_hb, kZDRLightAttenuationStart, true},
    {"attenuationEnd"_hb, kZDRLightAttenuationEnd, true},
    {"attenuationFalloffExponent"_hb, kZDRLightAttenuationFalloffExponent, false},
    {"spotInnerAngle"_hb, kZDRLightSpotInnerAngle, true},
    {"spotFalloffExponent"_hb, kZDRLightSpotFalloffExponent, false},
};

static bool initWithPropertyList(
    HBObject* object, HBObject* archived, HBDictionary* options, HBRef<HBError>* error)
{
    auto light = static_cast<ZDRLight*>(object);
    auto list = HBCast<HBDictionary>(archived);
    if (!list)
        return false;
    ZDREntityInitWithPropertyList(light, list);
    // Comes before the loop over the current keys, so that these win in an archive that has both
    // forms.
    readOldSpotAngles(light, list);
    if (!readType(light, list, error))
        return false;
    int32_t castShadow;
    // Stored as a number and written only when true; without it the light stays as it was created.
    if (HBNumberGet(list->get("castShadow"_hb), &castShadow))
        light->castShadow = castShadow != 0;
    HBNumberGet(list->get("znear"_hb), &light->zNear);
    HBNumberGet(list->get("zfar"_hb), &light->zFar);
    HBNumberGet(list->get("shadowSoftenFactor"_hb), &light->shadowSoftenFactor);
    for (auto [key, index, isOmittedWhenZero] : kAttenuations)
        HBNumberGet(list->get(key), &light->attenuation[index]);
    // Only the slot's own values can be read now. Its image waits for finalizeDeserialization.
    if (auto gobo = list->get<HBDictionary>(kGoboKey))
        ZDREffectSlotReadAlone(ZDRLightGetGobo(light, true), gobo, options, error);
    return readColors(light, list);
}

// Once all images of the archive exist.
static bool finalizeDeserialization(
    HBObject* object, ZDRLibrary* library, HBObject* archived, HBRef<HBError>* error)
{
    // Looks at the same archived list a second time. A light without a gobo succeeds at once and
    // gets no slot.
    auto list = HBCast<HBDictionary>(archived);
    auto gobo = list ? list->get<HBDictionary>(kGoboKey) : nullptr;
    return !gobo
        || ZDREffectSlotBindImageAlone(
            ZDRLightGetGobo(static_cast<ZDRLight*>(object), true), gobo, library, error);
}

static void fillLibraryForSerialization(
    HBObject* object, ZDRLibrary* library, HBDictionary* options)
{
    ZDREffectSlotFillLibrary(static_cast<ZDRLight*>(object)->gobo, library, options);
}

static HBRef<HBObject> copyPropertyList(
    HBObject* object, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>* error)
{
    auto light = static_cast<ZDRLight*>(object);
    auto list = ZDREntityCopyPropertyList(light, library, options);
    list->set("type"_hb, HBNumberCreate(int32_t(light->type)));
    if (light->castShadow)
        list->set("castShadow"_hb, HBNumberCreate(int32_t(1)));
    // The distances are doubles in memory but floats in the archive, so 0.1 comes back as about
    // 0.1000000015.
    list->set("znear"_hb, HBNumberCreate(float(light->zNear)));
    list->set("zfar"_hb, HBNumberCreate(float(light->zFar)));
    for (auto [key, index, isOmittedWhenZero] : kAttenuations) {
        if (light->attenuation[index] != 0 || !isOmittedWhenZero)
            list->set(key, HBNumberCreate(light->attenuation[index]));
    }
    list->set("shadowSoftenFactor"_hb, HBNumberCreate(light->shadowSoftenFactor));
    list->set("color"_hb, ZDRColor4CopyPropertyList(&light->color));
    list->set("shadowColor"_hb, ZDRColor4CopyPropertyList(&light->shadowColor));
    ZDREffectSlotWriteAlone(light->gobo, kGoboKey, list, library, options, error);
    return list;
}

static constexpr ZDRProtocolWords protocols{
    .setValue = setValue,
    .resolveModelPath = ZDRLightResolveModelPath,
    .copyInstanceVariables = copyInstanceVariables,
    .searchByID = searchByID,
    .initWithPropertyList = initWithPropertyList,
    .copyPropertyList = copyPropertyList,
    .finalizeDeserialization = finalizeDeserialization,
    .fillLibraryForSerialization = fillLibraryForSerialization,
};

constinit HBClass kZDRLightContextClass{
    .name = "ZDRLight",
    .base = &kZDREntityContextClass,
    .create = HBCreateInstance<ZDRLight>,
    .protocols = &protocols,
};

uint32_t ZDRLightGetTypeID()
{
    return ZDRTypeRegister(kZDRLightContextClass);
}

HBRef<ZDRLight> ZDRLightCreate()
{
    return HBCreate<ZDRLight>();
}

HBRef<ZDRLight> ZDRLightCreateCopy(ZDRLight* light)
{
    auto copy = ZDRLightCreate();
    copy->color = light->color;
    copy->type = light->type;
    std::ranges::copy(light->attenuation, copy->attenuation);
    copy->shadowColor = light->shadowColor;
    copy->castShadow = light->castShadow;
    // The copy gets a slot of its own, with itself as the owner, so later changes to one gobo
    // don't reach the other light.
    if (light->gobo)
        ZDREffectSlotCopy(light->gobo, ZDRLightGetGobo(copy, true));
    ZDREntityCopyTo(light, copy);
    return copy;
}

ZDRLightType ZDRLightGetType(const ZDRLight* light)
{
    return light->type;
}

void ZDRLightSetType(ZDRLight* light, ZDRLightType type)
{
    // Setting the same type again costs neither an event nor new passes.
    if (light->type == type)
        return;
    light->type = type;
    postEvent(light, kZDRPipelineEventLight);
    // Passes depend on the type only while the light casts shadows.
    if (light->castShadow)
        ZDRSceneInvalidatePasses(ZDRGetScene(light).get(), light);
}

const ZDRColor4& ZDRLightGetColor(const ZDRLight* light)
{
    return light->color;
}

void ZDRLightSetColor(ZDRLight* light, const ZDRColor4& color)
{
    if (ZDRColor4IsEqualToColor4(light->color, color))
        return;
    // The shader code knows only whether a light is black. Going from red to blue is thus stored
    // silently, while going from black to red posts an event. The old colour must be tested before
    // it is overwritten.
    bool touchesBlack = ZDRColor4IsBlack(light->color, true) || ZDRColor4IsBlack(color, true);
    light->color = color;
    if (touchesBlack)
        postEvent(light, kZDRPipelineEventLightColor);
}

float ZDRLightGetFloatAttenuation(const ZDRLight* light, ZDRLightAttenuation index)
{
    return light->attenuation[index];
}

void ZDRLightSetFloatAttenuation(ZDRLight* light, ZDRLightAttenuation index, float value)
{
    if (light->attenuation[index] == value)
        return;
    // Most changes keep the shader. With an omni light, a start of 5 and an exponent of 2, moving
    // the end from 10 to 20 stays at kind 3 and posts nothing; moving it to 5 leaves no range,
    // gives kind 1 and posts the event.
    uint8_t variant = variantOf(light);
    light->attenuation[index] = value;
    if (variant != variantOf(light))
        postEvent(light, kZDRPipelineEventLight);
}

bool ZDRLightUsesNonContantAttenuation(const ZDRLight* light)
{
    // Looks at the exponent and the end alone; the start plays no part.
    return light->attenuation[kZDRLightAttenuationFalloffExponent] > 0
        && light->attenuation[kZDRLightAttenuationEnd] > 0;
}

ZDREffectSlot* ZDRLightGetGobo(ZDRLight* light, bool create)
{
    // The slot is made on first demand. Callers that only want to look pass false and must expect
    // null.
    if (!light->gobo && create)
        light->gobo = ZDREffectSlotCreate(light, kZDREffectSlotGobo);
    return light->gobo;
}

void ZDRLightGoboDidComeOrGo(HBObject* owner)
{
    // The owner of a slot need not be a light; others are ignored.
    if (auto light = HBCast<ZDRLight>(owner))
        postEvent(light, kZDRPipelineEventLight);
}

bool ZDRLightGetCastShadow(const ZDRLight* light)
{
    return light->castShadow;
}

void ZDRLightSetCastShadow(ZDRLight* light, bool flag)
{
    if (light->castShadow == flag)
        return;
    light->castShadow = flag;
    // Two things change: the light's shader, and the set of passes that the scene has to draw.
    postEvent(light, kZDRPipelineEventLight);
    ZDRSceneInvalidatePasses(ZDRGetScene(light).get(), light);
}

const ZDRColor4& ZDRLightGetShadowColor(const ZDRLight* light)
{
    return light->shadowColor;
}

void ZDRLightSetShadowColor(ZDRLight* light, const ZDRColor4& color)
{
    // Not part of the program hash code, so no event is posted; the same goes for the soften
    // factor and the two distances below.
    light->shadowColor = color;
}

float ZDRLightGetShadowSoftenFactor(const ZDRLight* light)
{
    return light->shadowSoftenFactor;
}

void ZDRLightSetShadowSoftenFactor(ZDRLight* light, float factor)
{
    light->shadowSoftenFactor = factor;
}

double ZDRLightGetZNear(const ZDRLight* light)
{
    return light->zNear;
}

void ZDRLightSetZNear(ZDRLight* light, double distance)
{
    light->zNear = distance;
}

double ZDRLightGetZFar(const ZDRLight* light)
{
    return light->zFar;
}

void ZDRLightSetZFar(ZDRLight* light, double distance)
{
    light->zFar = distance;
}

uint8_t ZDRLightGetSpotShadowMode(const ZDRLight* light)
{
    return light->spotShadowMode;
}

void ZDRLightSetSpotShadowMode(ZDRLight* light, uint8_t mode)
{
    if (light->spotShadowMode == mode)
        return;
    light->spotShadowMode = mode;
    // The mode is missing from the program hash code, so comparing codes would not notice it and
    // the event is posted on every change.
    postEvent(light, kZDRPipelineEventLight);
}

float ZDRLightGetFresnelExponent(const ZDRLight* light)
{
    // Reading never creates the Fresnel block. The fallbacks of these three getters have to agree
    // with a fresh block, or setting one value would visibly change the other two.
    return light->fresnel ? light->fresnel->exponent : 1;
}

ZDRVector3 ZDRLightGetFresnelBias(const ZDRLight* light)
{
    return light->fresnel ? light->fresnel->bias : ZDRVector3{0, 0, 0};
}

ZDRVector3 ZDRLightGetFresnelDirection(const ZDRLight* light)
{
    return light->fresnel ? light->fresnel->direction : ZDRVector3{0, 0, 1};
}

static ZDRLight::Fresnel& fresnelOf(ZDRLight* light)
{
    // Created by whichever setter comes first and then kept, so addresses given out for its fields
    // stay good as long as the light does.
    if (!light->fresnel)
        light->fresnel = std::make_unique<ZDRLight::Fresnel>();
    return *light->fresnel;
}

void ZDRLightSetFresnelExponent(ZDRLight* light, float exponent)
{
    fresnelOf(light).exponent = exponent;
}

void ZDRLightSetFresnelBias(ZDRLight* light, const ZDRVector3& bias)
{
    fresnelOf(light).bias = bias;
}

void ZDRLightSetFresnelDirection(ZDRLight* light, const ZDRVector3& direction)
{
    fresnelOf(light).direction = direction;
}

// 1 constant, 2 linear, 3 with an exponent.
static uint32_t falloffKind(float exponent, float start, float end)
{
    // An exponent of 0 makes every power 1, and an empty or reversed range has no slope, so both
    // count as constant. From 0 to 10, an exponent of 1 gives 2 and an exponent of 3 gives 3. The
    // negated comparison also sends NaN to the constant case.
    return exponent == 0 || !(start < end) ? 1 : exponent == 1 ? 2 : 3;
}

// Packs into separate bit fields all that selects a variant of the shader. Values that the shader
// merely takes as numbers, such as the exact colour or range, must stay out, or each small change
// would ask for another program.
uint32_t ZDRLightGetProgramHashCode(const ZDRLight* light)
{
    const float* attenuation = light->attenuation;
    float start = attenuation[kZDRLightAttenuationStart],
          end = attenuation[kZDRLightAttenuationEnd];
    uint32_t code = uint32_t(light->type) & kZDRHashedLightType;
    // Only these two types have a position from which distance can be measured. If start and end
    // are both 0, the field stays 0, which differs from the constant kind.
    bool hasPlace = light->type == kZDRLightTypeOmni || light->type == kZDRLightTypeSpot;
    if (hasPlace && (start > 0 || end > 0))
        code |= falloffKind(attenuation[kZDRLightAttenuationFalloffExponent], start, end)
            << kZDRHashedLightAttenuationShift;
    // A spot always gets a kind from 1 to 3 here, so its field is never 0.
    if (light->type == kZDRLightTypeSpot)
        code |= falloffKind(attenuation[kZDRLightSpotFalloffExponent],
                    attenuation[kZDRLightSpotInnerAngle], attenuation[kZDRLightSpotOuterAngle])
            << kZDRHashedLightSpotShift;
    if (ZDRColor4IsBlack(light->color, true))
        code |= kZDRHashedLightIsBlack;
    // An empty slot counts as no gobo. The shift binds tighter than the bitwise or, so only the
    // slot's own code is moved.
    if (light->gobo && ZDREffectSlotHasPicture(light->gobo))
        code |= kZDRHashedLightHasGobo
            | ZDREffectSlotGetHashCode(light->gobo) << kZDRHashedLightGoboShift;
    return code;
}

static float cosineOfHalf(float degrees)
{
    // The angles measure the whole cone, but shading compares against its axis, hence the half: 60
    // degrees give the cosine of 30, about 0.866. Cones wider than 180 degrees would go negative
    // and are cut to 0.
    float radians = degrees * 0.5f / 180 * float(M_PI);
    return std::max(std::cos(radians), 0.0f);
}

// Fills three numbers, so the result needs room for them. A scale and an offset map the cosine to
// the axis onto 0 at the outer cone and 1 at the inner one, and the exponent then shapes the
// slope.
void ZDRLightComputeSpotAttenuations(const ZDRLight* light, double* result)
{
    double inner = cosineOfHalf(light->attenuation[kZDRLightSpotInnerAngle]);
    double outer = cosineOfHalf(light->attenuation[kZDRLightSpotOuterAngle]);
    double exponent = light->attenuation[kZDRLightSpotFalloffExponent];
    // Cosines shrink as angles grow, so this asks for an outer cone that is truly wider, which
    // also keeps the division from meeting zero. For 60 and 120 degrees the cosines are 0.866 and
    // 0.5, the scale is about 2.732 and the offset about -1.366.
    if (exponent > 0 && outer < inner) {
        double scale = 1 / (inner - outer);
        result[0] = scale;
        result[1] = -scale * outer;
        result[2] = exponent;
    } else {
        // Without a slope the first number is the cosine of the wider cone, a hard edge. The zero
        // exponent tells this form from the other.
        result[0] = std::min(outer, inner);
        result[1] = result[2] = 0;
    }
}

bool ZDRLightGetProjectionInfo(const ZDRLight* light, ZDRProjectionInfos* infos)
{
    // Only these three bits are cleared, for a plain perspective with a fixed range; other flags
    // of the caller survive.
    infos->flags &= uint8_t(
        ~(kZDRProjectionOrthographic | kZDRProjectionAutomaticZRange | kZDRProjectionCustomMatrix));
    infos->aspectRatio = 1;
    // A distance of 0 counts as not set and is replaced by 1 for the near plane or 100 for the far
    // one.
    infos->zNear = light->zNear != 0 ? light->zNear : 1;
    infos->zFar = light->zFar != 0 ? light->zFar : 100;
    float angle = light->attenuation[kZDRLightSpotOuterAngle];
    // A perspective needs an angle strictly between 0 and 180 degrees, so anything else, such as a
    // spot of 180, falls back to 60. Both directions get the same angle, in line with the square
    // aspect ratio.
    infos->xFov = infos->yFov = angle > 0 && angle < 180 ? angle : 60;
    return true;
}
