/*
 * Maps the words of a model path to the address and type of a light's values, so that they can be
 * read or written by name. Words common to entities go first, then the gobo's subtree, then the
 * table of the light's own members.
 */
#include "ZandorRuntime/Core/ZDREffectSlot.h"
#include "ZandorRuntime/Core/ZDREntityModelPath.h"
#include "ZandorRuntime/Core/ZDRLightInternal.h"

// A pointer to member cannot name one element of an array, so each index gets its own instance of
// this function, which fits the table like ZDRMember does.
template <ZDRLightAttenuation index> static void* attenuation(HBObject* light)
{
    return &static_cast<ZDRLight*>(light)->attenuation[index];
}

void ZDRLightResolveModelPath(HBObject* object, ZDRModelPath path, ZDRModelInfo* result)
{
    static constexpr ZDRModelWord kWords[] = {
        {"zNear", kZDRBaseTypeDouble, ZDRMember<&ZDRLight::zNear>},
        {"zFar", kZDRBaseTypeDouble, ZDRMember<&ZDRLight::zFar>},
        {"color", kZDRBaseTypeColor4, ZDRMember<&ZDRLight::color>},
        {"shadowColor", kZDRBaseTypeColor4, ZDRMember<&ZDRLight::shadowColor>},
        {"shadowSoftenFactor", kZDRBaseTypeFloat, ZDRMember<&ZDRLight::shadowSoftenFactor>},
        {"attenuationStart", kZDRBaseTypeFloat, attenuation<kZDRLightAttenuationStart>},
        {"attenuationEnd", kZDRBaseTypeFloat, attenuation<kZDRLightAttenuationEnd>},
        {"attenuationFalloffExponent", kZDRBaseTypeFloat,
            attenuation<kZDRLightAttenuationFalloffExponent>},
        {"spotInnerAngle", kZDRBaseTypeFloat, attenuation<kZDRLightSpotInnerAngle>},
        {"spotOuterAngle", kZDRBaseTypeFloat, attenuation<kZDRLightSpotOuterAngle>},
        {"spotFalloffExponent", kZDRBaseTypeFloat, attenuation<kZDRLightSpotFalloffExponent>},
    };
    auto light = static_cast<ZDRLight*>(object);
    if (path.isAtEnd() || ZDRResolveEntityPath(light, path, result))
        return;
    // Resolving through the gobo creates its slot if there is none, so even a lookup can change
    // the light.
    if (path.word() == "gobo")
        ZDRResolveModelPath(ZDRLightGetGobo(light, true), path.next(), result);
    else if (!ZDRResolveMemberPath(kWords, light, path, result))
        path.logUnknownWord("_ZDRModelPathResolveLight");
}
