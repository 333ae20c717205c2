#pragma once

#include "ZandorRuntime/Core/ZDREntity.h"
#include "ZandorRuntime/Math/ZDRColor4.h"
#include "ZandorRuntime/Math/ZDRVector3.h"

#include <memory>

struct ZDRProjectionInfos;

extern HBClass kZDRLightContextClass;

enum ZDRLightType : int32_t {
    kZDRLightTypeAmbient = 0,
    kZDRLightTypeDirectional = 1,
    kZDRLightTypeOmni = 2,
    kZDRLightTypeSpot = 3,
    kZDRLightTypeRim = 4,
};

// Distances, and full cone angles in degrees.
enum ZDRLightAttenuation : int32_t {
    kZDRLightAttenuationStart = 0,
    kZDRLightAttenuationEnd = 1,
    kZDRLightAttenuationFalloffExponent = 2,
    kZDRLightSpotInnerAngle = 3,
    kZDRLightSpotOuterAngle = 4,
    kZDRLightSpotFalloffExponent = 5,
};

// Lights the scene from its node's place and orientation.
struct ZDRLight : ZDREntity {
    static constexpr HBClass& kClass = kZDRLightContextClass;

    struct Fresnel {
        float exponent = 0;
        ZDRVector3 bias;
        ZDRVector3 direction{0, 0, 1};
    };

    ZDRColor4 color{1, 1, 1, 1};
    ZDRLightType type = kZDRLightTypeAmbient;
    float attenuation[6] = {0, 0, 2, 0, 45, 1}; // by ZDRLightAttenuation
    ZDRColor4 shadowColor{0, 0, 0, 0.5f};
    bool castShadow = false;
    uint8_t spotShadowMode = 0; // kept for importers
    float shadowSoftenFactor = 3;
    double zNear = 1; // of the shadow's view
    double zFar = 100;
    HBRef<ZDREffectSlot> gobo;        // a picture that the light projects
    std::unique_ptr<Fresnel> fresnel; // of rim lights, made by the first setter
};

uint32_t ZDRLightGetTypeID();
HBRef<ZDRLight> ZDRLightCreate();
// Shadow planes, softness and fresnel values start anew.
HBRef<ZDRLight> ZDRLightCreateCopy(ZDRLight* light);

ZDRLightType ZDRLightGetType(const ZDRLight* light);
void ZDRLightSetType(ZDRLight* light, ZDRLightType type);
const ZDRColor4& ZDRLightGetColor(const ZDRLight* light);
void ZDRLightSetColor(ZDRLight* light, const ZDRColor4& color);
float ZDRLightGetFloatAttenuation(const ZDRLight* light, ZDRLightAttenuation index);
void ZDRLightSetFloatAttenuation(ZDRLight* light, ZDRLightAttenuation index, float value);
bool ZDRLightUsesNonContantAttenuation(const ZDRLight* light);
ZDREffectSlot* ZDRLightGetGobo(ZDRLight* light, bool create);

bool ZDRLightGetCastShadow(const ZDRLight* light);
void ZDRLightSetCastShadow(ZDRLight* light, bool flag); // the effect passes are made anew
const ZDRColor4& ZDRLightGetShadowColor(const ZDRLight* light);
void ZDRLightSetShadowColor(ZDRLight* light, const ZDRColor4& color);
float ZDRLightGetShadowSoftenFactor(const ZDRLight* light);
void ZDRLightSetShadowSoftenFactor(ZDRLight* light, float factor);
double ZDRLightGetZNear(const ZDRLight* light);
void ZDRLightSetZNear(ZDRLight* light, double distance);
double ZDRLightGetZFar(const ZDRLight* light);
void ZDRLightSetZFar(ZDRLight* light, double distance);
uint8_t ZDRLightGetSpotShadowMode(const ZDRLight* light);
void ZDRLightSetSpotShadowMode(ZDRLight* light, uint8_t mode);

// Without fresnel values: 1, (0, 0, 0) and (0, 0, 1). Setting one of them makes the exponent 0.
float ZDRLightGetFresnelExponent(const ZDRLight* light);
ZDRVector3 ZDRLightGetFresnelBias(const ZDRLight* light);
ZDRVector3 ZDRLightGetFresnelDirection(const ZDRLight* light);
void ZDRLightSetFresnelExponent(ZDRLight* light, float exponent);
void ZDRLightSetFresnelBias(ZDRLight* light, const ZDRVector3& bias);
void ZDRLightSetFresnelDirection(ZDRLight* light, const ZDRVector3& direction);

// What selects the light's variant of a shader:
//   | hash of the gobo 24 | gobo 1 | black 1 | spot 2 | attenuation 2 | type 2 |
// Spot and attenuation: 0 none, 1 constant, 2 linear, 3 with an exponent.
enum ZDRHashedLight : uint32_t {
    kZDRHashedLightType = 0x3,
    kZDRHashedLightAttenuationShift = 2,
    kZDRHashedLightSpotShift = 4,
    kZDRHashedLightFalloff = 0x3, // either of the two, when shifted
    kZDRHashedLightIsBlack = 0x40,
    kZDRHashedLightHasGobo = 0x80,
    kZDRHashedLightGoboShift = 8,
};
uint32_t ZDRLightGetProgramHashCode(const ZDRLight* light);

// Three numbers (a, b, e) for the shader: a point at an angle to the spot's axis gets
// (a cos(angle) + b)^e, or with e = 0 all within the cone of cosine a.
void ZDRLightComputeSpotAttenuations(const ZDRLight* light, double* result);

// The view from the light, for shadows. Always true.
bool ZDRLightGetProjectionInfo(const ZDRLight* light, ZDRProjectionInfos* infos);
