/*
 * Gives a light of the runtime its public face, with typed accessors, named properties and older
 * attribute keys that all end at the same values. The member table joins each value to its
 * accessors, its field in the reserved state and the runtime functions that read and write it. The
 * plain accessors name just the field, and the attribute methods go through the property names of
 * that table. The gobo stands apart: it is an object of its own, made on first use and rebuilt
 * when the light is synchronised with its runtime peer.
 */
#include "ZandorKit/classes/VORLight.h"

#include "Host/Base/HBFormat.h"
#include "ZandorKit/classes/VOREntityInternal.h"
#include "ZandorKit/materials/VORMaterialProperty.h"
#include "ZandorRuntime/Core/ZDRLight.h"

#include <algorithm>
#include <memory>

HBString* const VORLightTypeAmbient = "ambient"_hb;
HBString* const VORLightTypeDirectional = "directional"_hb;
HBString* const VORLightTypeOmni = "omni"_hb;
HBString* const VORLightTypeSpot = "spot"_hb;
HBString* const VORLightTypeRim = "rim"_hb;

HBString* const VORLightAttenuationStartKey = "VORLightAttenuationStartKey"_hb;
HBString* const VORLightAttenuationEndKey = "VORLightAttenuationEndKey"_hb;
HBString* const VORLightAttenuationFalloffExponentKey = "VORLightAttenuationFalloffExponentKey"_hb;
HBString* const VORLightSpotInnerAngleKey = "VORLightSpotInnerAngleKey"_hb;
HBString* const VORLightSpotOuterAngleKey = "VORLightSpotOuterAngleKey"_hb;
HBString* const VORLightSpotFalloffExponentKey = "VORLightSpotFalloffExponentKey"_hb;
HBString* const VORLightFresnelExponent = "VORLightFresnelExponent"_hb;
HBString* const VORLightFresnelBias = "VORLightFresnelBias"_hb;
HBString* const VORLightFresnelDirection = "VORLightFresnelDirection"_hb;
HBString* const VORLightShadowNearClippingKey = "VORLightShadowNearClippingKey"_hb;
HBString* const VORLightShadowFarClippingKey = "VORLightShadowFarClippingKey"_hb;

// None of these six keys is in the table of attributeWithKey, so reading one gives null and
// setting one does nothing.
HBString* const VORLightConstantAttenuationKey = "VORLightConstantAttenuationKey"_hb;
HBString* const VORLightLinearAttenuationKey = "VORLightLinearAttenuationKey"_hb;
HBString* const VORLightQuadraticAttenuationKey = "VORLightQuadraticAttenuationKey"_hb;
HBString* const VORLightFallOffAngleKey = "VORLightFallOffAngleKey"_hb;
HBString* const VORLightFallOffExponentKey = "VORLightFallOffExponentKey"_hb;
HBString* const VORLightHotspotBeamKey = "VORLightHotspotBeamKey"_hb;

// Most numbers are kept in single precision although the accessors speak in doubles: an
// attenuationStart of 0.1 is stored as about 0.1000000015. Only zNear and zFar have double fields.
struct VORLightReserved : VOREntityReserved {
    HBRef<HBString> type;
    HBRef<HGColor> color;
    HBRef<HGColor> shadowColor;
    float shadowRadius = 0;
    double zNear = 0, zFar = 0;
    float fresnelExponent = 0;
    VORVector3 fresnelBias, fresnelDirection;
    bool castsShadow = false;
    float attenuationStart = 0, attenuationEnd = 0, attenuationFalloffExponent = 0;
    float spotInnerAngle = 0, spotOuterAngle = 0, spotFalloffExponent = 0;
    HBRef<VORMaterialProperty> gobo; // null until it is asked for
};

// By the runtime's number of the type.
static HBString* const* typeNames()
{
    // The order must follow the runtime's type numbers, which are used as indices. The null at the
    // end answers for types without a name.
    static HBString* const names[] = {VORLightTypeAmbient, VORLightTypeDirectional,
        VORLightTypeOmni, VORLightTypeSpot, VORLightTypeRim, nullptr};
    return names;
}

static HBString* typeName(const ZDRLight* light)
{
    // As an unsigned number a negative type becomes very large, -1 for example 4294967295. The
    // minimum below then sends it, like any type beyond rim, to the null entry instead of outside
    // the array.
    auto type = uint32_t(ZDRLightGetType(light));
    return typeNames()[std::min<uint32_t>(type, kZDRLightTypeRim + 1)];
}

static void setTypeName(ZDRLight* light, HBString* name)
{
    // Stops at rim, so the null entry at the end is never compared and cannot become a type. A
    // name that matches none of the five leaves the runtime's type as it was.
    for (int32_t type = kZDRLightTypeAmbient; type <= kZDRLightTypeRim; type++) {
        if (HBEqual(name, typeNames()[type]))
            ZDRLightSetType(light, ZDRLightType(type));
    }
}

// The member table takes its runtime functions as template arguments, with only the light to pass
// to a getter. Fixing the index at compile time makes one such function for each value. The spot's
// angles and exponent go this way too, not just the distances.
template <ZDRLightAttenuation index> static float attenuation(const ZDRLight* light)
{
    return ZDRLightGetFloatAttenuation(light, index);
}

// The counterpart for writing. The value is already a float, as the fields behind these members
// are.
template <ZDRLightAttenuation index> static void setAttenuation(ZDRLight* light, float value)
{
    ZDRLightSetFloatAttenuation(light, index, value);
}

// The names are also the ones that attributeWithKey refers to, so renaming a property here means
// changing it there as well. Each VORValue has a number of its own, from 0 to 15, which does not
// follow the order of the entries. The gobo and the presentation light are plain properties
// without a setter.
static constexpr VORMember kMembers[] = {
    VORValue<&VORLight::type, &VORLight::setType, &VORLightReserved::type, typeName, setTypeName>(
        "type"_hb, 0, nullptr),
    VORValue<&VORLight::color, &VORLight::setColor, &VORLightReserved::color, ZDRLightGetColor,
        ZDRLightSetColor>("color"_hb, 1),
    VORInherited("name"_hb),
    VORValue<&VORLight::castsShadow, &VORLight::setCastsShadow, &VORLightReserved::castsShadow,
        ZDRLightGetCastShadow, ZDRLightSetCastShadow>("castsShadow"_hb, 15, nullptr),
    VORValue<&VORLight::shadowColor, &VORLight::setShadowColor, &VORLightReserved::shadowColor,
        ZDRLightGetShadowColor, ZDRLightSetShadowColor>("shadowColor"_hb, 2),
    VORValue<&VORLight::shadowRadius, &VORLight::setShadowRadius, &VORLightReserved::shadowRadius,
        ZDRLightGetShadowSoftenFactor, ZDRLightSetShadowSoftenFactor>(
        "shadowRadius"_hb, 12, "shadowSoftenFactor"_hb),
    VORProperty<&VORLight::presentationLight>("presentationLight"_hb),
    VORValue<&VORLight::attenuationStart, &VORLight::setAttenuationStart,
        &VORLightReserved::attenuationStart, attenuation<kZDRLightAttenuationStart>,
        setAttenuation<kZDRLightAttenuationStart>>("attenuationStart"_hb, 3),
    VORValue<&VORLight::attenuationEnd, &VORLight::setAttenuationEnd,
        &VORLightReserved::attenuationEnd, attenuation<kZDRLightAttenuationEnd>,
        setAttenuation<kZDRLightAttenuationEnd>>("attenuationEnd"_hb, 4),
    VORValue<&VORLight::attenuationFalloffExponent, &VORLight::setAttenuationFalloffExponent,
        &VORLightReserved::attenuationFalloffExponent,
        attenuation<kZDRLightAttenuationFalloffExponent>,
        setAttenuation<kZDRLightAttenuationFalloffExponent>>("attenuationFalloffExponent"_hb, 5),
    VORValue<&VORLight::spotInnerAngle, &VORLight::setSpotInnerAngle,
        &VORLightReserved::spotInnerAngle, attenuation<kZDRLightSpotInnerAngle>,
        setAttenuation<kZDRLightSpotInnerAngle>>("spotInnerAngle"_hb, 7),
    VORValue<&VORLight::spotOuterAngle, &VORLight::setSpotOuterAngle,
        &VORLightReserved::spotOuterAngle, attenuation<kZDRLightSpotOuterAngle>,
        setAttenuation<kZDRLightSpotOuterAngle>>("spotOuterAngle"_hb, 6),
    VORValue<&VORLight::fresnelExponent, &VORLight::setFresnelExponent,
        &VORLightReserved::fresnelExponent, ZDRLightGetFresnelExponent, ZDRLightSetFresnelExponent>(
        "fresnelExponent"_hb, 9, nullptr),
    VORValue<&VORLight::zNear, &VORLight::setZNear, &VORLightReserved::zNear, ZDRLightGetZNear,
        ZDRLightSetZNear>("zNear"_hb, 13),
    VORValue<&VORLight::zFar, &VORLight::setZFar, &VORLightReserved::zFar, ZDRLightGetZFar,
        ZDRLightSetZFar>("zFar"_hb, 14),

    VORValue<&VORLight::spotFalloffExponent, &VORLight::setSpotFalloffExponent,
        &VORLightReserved::spotFalloffExponent, attenuation<kZDRLightSpotFalloffExponent>,
        setAttenuation<kZDRLightSpotFalloffExponent>>(
        "spotFalloffExponent"_hb, 8, "spotFalloffExponent"_hb, kVORMemberHidden),
    VORValue<&VORLight::fresnelBias, &VORLight::setFresnelBias, &VORLightReserved::fresnelBias,
        ZDRLightGetFresnelBias, ZDRLightSetFresnelBias>(
        "fresnelBias"_hb, 10, nullptr, kVORMemberHidden),
    VORValue<&VORLight::fresnelDirection, &VORLight::setFresnelDirection,
        &VORLightReserved::fresnelDirection, ZDRLightGetFresnelDirection,
        ZDRLightSetFresnelDirection>("fresnelDirection"_hb, 11, nullptr, kVORMemberHidden),
    VORProperty<&VORLight::gobo>("gobo"_hb, kVORMemberHidden),
};

constinit VORClass kVORLightClass{{
    .name = "VORLight",
    .base = &kVOREntityClass,
    .members = kMembers,
    .create = HBCreateInstance<VORLight>,
    .createCoreObject = VORCreateCoreObject<ZDRLightCreate>,
    .applyName = "_ZDRLightCommandApplyFunc(light) -",
}};

// Makes the public state only. The runtime's light comes from createCoreObject in the class above.
VORLight::VORLight()
    : VOREntity(std::make_unique<VORLightReserved>())
{
}

HBRef<VORLight> VORLight::light()
{
    return VORCreate<VORLight>();
}

HBRef<VORLight> VORLight::lightWithLightRef(ZDRLight* light)
{
    return VORWithCoreObject<VORLight>(light);
}

HBRef<ZDRLight> VORLight::lightRef() const
{
    return HBCast<ZDRLight>(coreObject());
}

HBRef<VORLight> VORLight::presentationLight() const
{
    return HBCast<VORLight>(presentationInstance());
}

HBRef<HBString> VORLight::description() const
{
    auto name = this->name();
    // An unnamed light leaves out the quotes: an omni light prints as "<VORLight: address |
    // type=omni>", one named lamp as "<VORLight: address 'lamp' | type=omni>".
    if (!name || name->isEmpty())
        return HBStringCreateWithFormat("<%s: %p | type=%@>", objectClass()->name, this, type());
    return HBStringCreateWithFormat(
        "<%s: %p '%@' | type=%@>", objectClass()->name, this, name, type());
}

// The gobo

HBRef<VORMaterialProperty> VORLight::gobo() const
{
    // A reference to the field, not a copy of it, so that the assignment below is remembered and
    // later calls return the same object.
    auto& gobo = state<VORLightReserved>().gobo;
    // The property is made on demand with this light as its parent. The parent has to be mutable,
    // hence the const_cast in a method that is const for its callers.
    if (!gobo)
        gobo = VORMaterialProperty::materialPropertyWithParent(
            const_cast<VORLight*>(this), kVORMaterialPropertyGobo);
    return gobo;
}

void VORLight::copyTo(VORAnimatable* copy) const
{
    // Looks at the field because calling gobo() for the test would create one on every light that
    // is copied. On the copy, gobo() is called on purpose: it makes the property that is to
    // receive the values.
    if (state<VORLightReserved>().gobo)
        static_cast<VORLight*>(copy)->gobo()->copyPropertiesFrom(gobo());
    VOREntity::copyTo(copy);
}

// The public property is there when the runtime has one, for copies.
void VORLight::syncPeerModel()
{
    VOREntity::syncPeerModel();
    // The old property has to go first, or gobo() below would find it and return it unchanged.
    state<VORLightReserved>().gobo = nullptr;
    // The call is made for its effect on the field. copyTo tests only that field, so without this
    // a gobo known just to the runtime would be missing from copies.
    if (ZDRLightGetGobo(lightRef().get(), false))
        gobo();
}

// Attributes

// The properties that stand behind the keys. Those of the shadow's view take single precision.
struct Attribute {
    HBString* key;
    HBString* property;
    // Matters for setting only: attributeForKey narrows every number it returns.
    bool isNarrowed = false;
};

static const Attribute* attributeWithKey(const HBString* key)
{
    // Pointers into this table are handed out, so it has to be static.
    static const Attribute attributes[] = {
        {VORLightAttenuationStartKey, "attenuationStart"_hb},
        {VORLightAttenuationEndKey, "attenuationEnd"_hb},
        {VORLightAttenuationFalloffExponentKey, "attenuationFalloffExponent"_hb},
        {VORLightSpotInnerAngleKey, "spotInnerAngle"_hb},
        {VORLightSpotOuterAngleKey, "spotOuterAngle"_hb},
        {VORLightSpotFalloffExponentKey, "spotFalloffExponent"_hb},
        {VORLightFresnelExponent, "fresnelExponent"_hb},
        {VORLightFresnelBias, "fresnelBias"_hb},
        {VORLightFresnelDirection, "fresnelDirection"_hb},
        {VORLightShadowNearClippingKey, "zNear"_hb, true},
        {VORLightShadowFarClippingKey, "zFar"_hb, true},
    };
    auto found = std::find_if(std::begin(attributes), std::end(attributes),
        [key](const Attribute& attribute) { return HBEqual(attribute.key, key); });
    // Null stands for an unknown key, and both callers return early on it.
    return found == std::end(attributes) ? nullptr : found;
}

HBRef<HBObject> VORLight::attributeForKey(const HBRef<HBString>& key) const
{
    const Attribute* attribute = attributeWithKey(key);
    if (!attribute)
        return nullptr;
    // Goes through the property's name, so the value comes boxed, whatever its type.
    auto value = valueForKey(attribute->property);
    auto number = HBCast<HBNumber>(value);
    // Numbers are answered in single precision, also where the property holds a double: a zNear of
    // 0.1 reads as about 0.1000000015 by its key. The fresnel bias and direction are no numbers
    // and pass unchanged.
    return number ? HBRef<HBObject>(HBNumberCreate(float(number->doubleValue()))) : value;
}

void VORLight::setAttribute(const VORBoxed& value, const HBRef<HBString>& key)
{
    const Attribute* attribute = attributeWithKey(key);
    if (!attribute)
        return;
    // Filled by VORUnboxNumber and read only when that call succeeds.
    double number;
    // The present value tells which type the property has, which a null value cannot.
    bool isNumber = HBCast<HBNumber>(valueForKey(attribute->property)) != nullptr;
    // Null resets a number to 0 and a vector to a default VORVector3, not to what a new light
    // starts with: null for the outer angle key sets the angle to 0. A number for the two clipping
    // keys is rounded to float first, so 0.1 is stored as about 0.1000000015, the same as
    // attributeForKey answers. Anything else is passed on as it is, including a value for a
    // clipping key that is not a number.
    if (!value.object)
        setValue(isNumber ? VORBoxValue(0.) : VORBoxValue(VORVector3()), attribute->property);
    else if (attribute->isNarrowed && VORUnboxNumber(value.object, &number))
        setValue(float(number), attribute->property);
    else
        setValue(value, attribute->property);
}

// Plain values

HBRef<HBString> VORLight::type() const
{
    return get<&VORLightReserved::type>();
}

// Takes one of the VORLightType names. The runtime knows types by number, and setTypeName in the
// member table translates.
void VORLight::setType(const HBRef<HBString>& type)
{
    set<&VORLightReserved::type>(type);
}

HBRef<HGColor> VORLight::color() const
{
    return get<&VORLightReserved::color>();
}

void VORLight::setColor(const HBRef<HGColor>& color)
{
    set<&VORLightReserved::color>(color);
}

double VORLight::attenuationStart() const
{
    return get<&VORLightReserved::attenuationStart>();
}

// Start and end are set independently. Neither setter compares its value with the other, so they
// can be called in either order.
void VORLight::setAttenuationStart(double distance)
{
    set<&VORLightReserved::attenuationStart>(distance);
}

double VORLight::attenuationEnd() const
{
    return get<&VORLightReserved::attenuationEnd>();
}

void VORLight::setAttenuationEnd(double distance)
{
    set<&VORLightReserved::attenuationEnd>(distance);
}

double VORLight::attenuationFalloffExponent() const
{
    return get<&VORLightReserved::attenuationFalloffExponent>();
}

void VORLight::setAttenuationFalloffExponent(double exponent)
{
    set<&VORLightReserved::attenuationFalloffExponent>(exponent);
}

double VORLight::spotInnerAngle() const
{
    return get<&VORLightReserved::spotInnerAngle>();
}

// Degrees go on as they are: neither this setter nor setAttenuation converts them to radians.
void VORLight::setSpotInnerAngle(double degrees)
{
    set<&VORLightReserved::spotInnerAngle>(degrees);
}

double VORLight::spotOuterAngle() const
{
    return get<&VORLightReserved::spotOuterAngle>();
}

void VORLight::setSpotOuterAngle(double degrees)
{
    set<&VORLightReserved::spotOuterAngle>(degrees);
}

double VORLight::spotFalloffExponent() const
{
    return get<&VORLightReserved::spotFalloffExponent>();
}

void VORLight::setSpotFalloffExponent(double exponent)
{
    set<&VORLightReserved::spotFalloffExponent>(exponent);
}

bool VORLight::castsShadow() const
{
    return get<&VORLightReserved::castsShadow>();
}

// The type is not looked at, so this can be set before the light is made a spot.
void VORLight::setCastsShadow(bool casts)
{
    set<&VORLightReserved::castsShadow>(casts);
}

HBRef<HGColor> VORLight::shadowColor() const
{
    return get<&VORLightReserved::shadowColor>();
}

void VORLight::setShadowColor(const HBRef<HGColor>& color)
{
    set<&VORLightReserved::shadowColor>(color);
}

double VORLight::shadowRadius() const
{
    return get<&VORLightReserved::shadowRadius>();
}

// The runtime's name for this value is the shadow soften factor, as the member table shows.
void VORLight::setShadowRadius(double radius)
{
    set<&VORLightReserved::shadowRadius>(radius);
}

double VORLight::zNear() const
{
    return get<&VORLightReserved::zNear>();
}

// Keeps double precision in the field, unlike the same value set by VORLightShadowNearClippingKey,
// which is rounded to float on the way.
void VORLight::setZNear(double distance)
{
    set<&VORLightReserved::zNear>(distance);
}

double VORLight::zFar() const
{
    return get<&VORLightReserved::zFar>();
}

void VORLight::setZFar(double distance)
{
    set<&VORLightReserved::zFar>(distance);
}

double VORLight::fresnelExponent() const
{
    return get<&VORLightReserved::fresnelExponent>();
}

void VORLight::setFresnelExponent(double exponent)
{
    set<&VORLightReserved::fresnelExponent>(exponent);
}

VORVector3 VORLight::fresnelBias() const
{
    return get<&VORLightReserved::fresnelBias>();
}

// The bias and the direction are the two attributes that are vectors, which is why setAttribute
// needs a second kind of reset value.
void VORLight::setFresnelBias(const VORVector3& bias)
{
    set<&VORLightReserved::fresnelBias>(bias);
}

VORVector3 VORLight::fresnelDirection() const
{
    return get<&VORLightReserved::fresnelDirection>();
}

// The vector is passed on as given: nothing here brings it to unit length.
void VORLight::setFresnelDirection(const VORVector3& direction)
{
    set<&VORLightReserved::fresnelDirection>(direction);
}
