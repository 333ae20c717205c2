#include "ZandorKit/classes/VORLight.h"

#include "ZandorKit/classes/VOREntityInternal.h"
#include "ZandorRuntime/Core/ZDRLight.h"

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

HBString* const VORLightConstantAttenuationKey = "VORLightConstantAttenuationKey"_hb;
HBString* const VORLightLinearAttenuationKey = "VORLightLinearAttenuationKey"_hb;
HBString* const VORLightQuadraticAttenuationKey = "VORLightQuadraticAttenuationKey"_hb;
HBString* const VORLightFallOffAngleKey = "VORLightFallOffAngleKey"_hb;
HBString* const VORLightFallOffExponentKey = "VORLightFallOffExponentKey"_hb;
HBString* const VORLightHotspotBeamKey = "VORLightHotspotBeamKey"_hb;

constinit VORClass kVORLightClass{{
    .name = "VORLight",
    .base = &kVOREntityClass,
    .create = HBCreateInstance<VORLight>,
    .createCoreObject = VORCreateCoreObject<ZDRLightCreate>,
    .applyName = "_ZDRLightCommandApplyFunc(light) -",
}};

VORLight::VORLight()
    : VOREntity(std::make_unique<VOREntityReserved>())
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
