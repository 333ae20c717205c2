#pragma once

#include "ZandorRuntime/Core/ZDREffectSlot.h"
#include "ZandorRuntime/FX/ZDREffectProfile.h"

struct ZDRFXProgram;
struct ZDRMaterial;

extern HBClass kZDREffectCommonProfileContextClass;

enum ZDRLightingModel : int32_t {
    kZDRLightingModelConstant = 0,
    kZDRLightingModelLambert = 1,
    kZDRLightingModelPhong = 2,
    kZDRLightingModelBlinn = 3,
    kZDRLightingModelNone = 4,
};
constexpr int32_t kZDRLightingModelCount = 5;

// Where the transparent slot has the opacity.
enum ZDRTransparencyMode : uint8_t {
    kZDRTransparencyModeAOne = 0,    // in its alpha
    kZDRTransparencyModeRGBZero = 1, // in its colours: black is opaque
};

enum ZDREffectCommonProfileFlag : uint16_t {
    kZDRCommonProfileAvoidsOverLighting = 0x1,
    kZDRCommonProfilePerPixelLitIsExplicit = 0x2, // archived only then
    kZDRCommonProfileEnableNormals = 0x4,
    kZDRCommonProfileNormalizeNormals = 0x8,
    kZDRCommonProfileWriteDepthInShader = 0x10,
    kZDRCommonProfileLinearDepth = 0x20,
    kZDRCommonProfileImagesCountValid = 0x40,
    kZDRCommonProfileOpacityValid = 0x80,
    kZDRCommonProfileOpaque = 0x100, // the answer, when the bit before is set
};

// The renderer's part: it has looked at the slots, and a bit for each whose proxy it runs.
constexpr uint16_t kZDRCommonProfileProxyCacheOfRenderer = 0x3FF;
constexpr uint16_t kZDRCommonProfileProxiesAreKnown = 0x1;

// How the built-in shaders light a surface, and with what content. Its hash codes choose the shader
// program, so every change that alters one of them is reported to the engine; the answers on
// opacity and images are kept until something they rest on changes. The floats are animated in
// place.
struct ZDREffectCommonProfile : ZDREffectProfile {
    static constexpr HBClass& kClass = kZDREffectCommonProfileContextClass;

    ZDRMaterial* material = nullptr; // whose profile it is; cleared when the material goes
    ZDRLightingModel lightingModel = kZDRLightingModelBlinn;
    HBRef<ZDREffectSlot> slots[kZDREffectSlotCount];
    float shininess = 1;
    float reflectivity = 1;
    float transparency = 1; // 1: opaque
    float indexOfRefraction = 1;
    float fresnelExponent = 0;
    uint8_t transparencyMode = kZDRTransparencyModeAOne;
    uint64_t imagesCount = 0;
    bool perPixelLit = true;
    bool lockAmbientWithDiffuse = false;
    uint16_t flags = 0;
    uint16_t proxyCache = 0; // the renderer's part: slots whose proxies have run
    HBRef<ZDRFXProgram> attachedProgram;
};

// From kZDREffectPropertyShininess on.
inline constexpr float ZDREffectCommonProfile::*kZDREffectCommonProfileFloats[] = {
    &ZDREffectCommonProfile::shininess,
    &ZDREffectCommonProfile::reflectivity,
    &ZDREffectCommonProfile::transparency,
    &ZDREffectCommonProfile::indexOfRefraction,
    &ZDREffectCommonProfile::fresnelExponent,
};

uint32_t ZDREffectCommonProfileGetTypeID();
HBRef<ZDREffectCommonProfile> ZDREffectCommonProfileCreate(ZDRMaterial* material); // not retained
// Leaves out how per-pixel lighting and normals are set.
void ZDREffectCommonProfileCopy(
    const ZDREffectCommonProfile* source, ZDREffectCommonProfile* destination);

// The slots. Reading a property that has none answers null, 0 or -1; a setter makes the slot.

ZDREffectSlot* ZDREffectCommonProfileGetEffectSlot(
    ZDREffectCommonProfile* profile, int32_t property, bool create);
const ZDRColor4* ZDREffectCommonProfileGetColor(
    const ZDREffectCommonProfile* profile, int32_t property);
void ZDREffectCommonProfileSetColor(
    ZDREffectCommonProfile* profile, int32_t property, const ZDRColor4* color);
ZDRImage* ZDREffectCommonProfileGetImage(const ZDREffectCommonProfile* profile, int32_t property);
void ZDREffectCommonProfileSetImage(
    ZDREffectCommonProfile* profile, int32_t property, ZDRImage* image);
ZDRImageProxy* ZDREffectCommonProfileGetImageProxy(
    const ZDREffectCommonProfile* profile, int32_t property);
void ZDREffectCommonProfileSetImageProxy(
    ZDREffectCommonProfile* profile, int32_t property, ZDRImageProxy* proxy);
ZDRTexture* ZDREffectCommonProfileGetTexture(
    const ZDREffectCommonProfile* profile, int32_t property);
void ZDREffectCommonProfileSetTexture(
    ZDREffectCommonProfile* profile, int32_t property, ZDRTexture* texture);
ZDRTextureSampler* ZDREffectCommonProfileGetTextureSampler(
    const ZDREffectCommonProfile* profile, int32_t property);
void ZDREffectCommonProfileSetTextureSampler(
    ZDREffectCommonProfile* profile, int32_t property, ZDRTextureSampler* sampler);
ZDRTransforms* ZDREffectCommonProfileGetImageTransforms(
    const ZDREffectCommonProfile* profile, int32_t property);
void ZDREffectCommonProfileSetImageTransforms(
    ZDREffectCommonProfile* profile, int32_t property, ZDRTransforms* transforms);
float ZDREffectCommonProfileGetIntensity(const ZDREffectCommonProfile* profile, int32_t property);
void ZDREffectCommonProfileSetIntensity(
    ZDREffectCommonProfile* profile, int32_t property, float intensity);
int64_t ZDREffectCommonProfileGetUVSet(const ZDREffectCommonProfile* profile, int32_t property);
void ZDREffectCommonProfileSetUVSet(
    ZDREffectCommonProfile* profile, int32_t property, int64_t uvSet);

// Shininess to fresnel exponent; 0 for other properties.
float ZDREffectCommonProfileGetFloatProperty(
    const ZDREffectCommonProfile* profile, int32_t property);
void ZDREffectCommonProfileSetFloatProperty(
    ZDREffectCommonProfile* profile, int32_t property, float value);

ZDRLightingModel ZDREffectCommonProfileGetLightingModel(const ZDREffectCommonProfile* profile);
// A number that is no lighting model is logged and changes nothing.
void ZDREffectCommonProfileSetLightingModel(ZDREffectCommonProfile* profile, int32_t model);
uint8_t ZDREffectCommonProfileGetTransparencyMode(const ZDREffectCommonProfile* profile);
void ZDREffectCommonProfileSetTransparencyMode(ZDREffectCommonProfile* profile, int32_t mode);
bool ZDREffectCommonProfileIsPerPixelLit(const ZDREffectCommonProfile* profile);
void ZDREffectCommonProfileSetPerPixelLit(ZDREffectCommonProfile* profile, bool flag);
bool ZDREffectCommonProfileGetAvoidsOverLighting(const ZDREffectCommonProfile* profile);
void ZDREffectCommonProfileSetAvoidsOverLighting(ZDREffectCommonProfile* profile, bool flag);
// The ambient colour is taken from the diffuse one.
bool ZDREffectCommonProfileGetEnableLockAmbientWithDiffuse(const ZDREffectCommonProfile* profile);
void ZDREffectCommonProfileSetEnableLockAmbientWithDiffuse(
    ZDREffectCommonProfile* profile, bool flag);

// For the engine's own passes; these report nothing.
bool ZDREffectCommonProfileGetEnableNormals(const ZDREffectCommonProfile* profile);
void ZDREffectCommonProfileSetEnableNormals(ZDREffectCommonProfile* profile, bool flag);
bool ZDREffectCommonProfileGetNormalizeNormals(const ZDREffectCommonProfile* profile);
void ZDREffectCommonProfileSetNormalizeNormals(ZDREffectCommonProfile* profile, bool flag);
bool ZDREffectCommonProfileGetWriteDepthInShader(const ZDREffectCommonProfile* profile);
void ZDREffectCommonProfileSetWriteDepthInShader(ZDREffectCommonProfile* profile, bool flag);
bool ZDREffectCommonProfileGetLinearDepth(const ZDREffectCommonProfile* profile);
void ZDREffectCommonProfileSetLinearDepth(ZDREffectCommonProfile* profile, bool flag);
ZDRFXProgram* ZDREffectCommonProfileGetAttachedProgram(const ZDREffectCommonProfile* profile);
void ZDREffectCommonProfileSetAttachedProgram(
    ZDREffectCommonProfile* profile, ZDRFXProgram* program);

// What the renderer asks.

bool ZDREffectCommonProfileIsOpaque(ZDREffectCommonProfile* profile);
bool ZDREffectCommonProfileContentIsOpaqueForEffectProperty(const ZDREffectCommonProfile* profile,
    int32_t property); // only the image; the colour may not be
bool ZDREffectCommonProfileContainsContentForEffectProperty(
    const ZDREffectCommonProfile* profile, int32_t property);
uint64_t ZDREffectCommonProfileGetImagesCount(ZDREffectCommonProfile* profile);

// What selects the profile's variant of a shader:
//   | lock ambient 1 | transparency mode 4 | linear depth 1 | depth in shader 1 | normalize 1 |
//   | normals 1 | avoids over-lighting 1 | double-sided material 1 | per pixel 1 | model 4 |
enum ZDRHashedProfile : uint16_t {
    kZDRHashedProfileModel = 0xF,
    kZDRHashedProfileIsLitPerPixel = 0x10,
    kZDRHashedProfileIsDoubleSided = 0x20,
    kZDRHashedProfileAvoidsOverLighting = 0x40,
    kZDRHashedProfileFlagsShift = 5, // the four of ZDREffectCommonProfileFlag
    kZDRHashedProfileTransparencyModeShift = 11,
    kZDRHashedProfileTransparencyMode = 0xF, // when shifted
    kZDRHashedProfileLocksAmbient = 0x8000,
};
uint16_t ZDREffectCommonProfileGetHashCode(const ZDREffectCommonProfile* profile);
// That of the slot; 16 for a float of 0 that switches its effect off.
uint32_t ZDREffectCommonProfileGetEffectPropertyHashCode(
    const ZDREffectCommonProfile* profile, int32_t property);

// Constants of the lighting models and properties.

const char* ZDREffectCommonProfileNameForLightingModel(int32_t model);    // null when there is none
int32_t ZDREffectCommonProfileLightingModelForName(const HBString* name); // -1 when there is none
bool ZDREffectCommonProfileIsEffectPropertyEnabledForLightingModel(int32_t model, int32_t property);
ZDRColor4 ZDREffectCommonProfileDefaultColorForEffectProperty(int32_t property);
float ZDREffectCommonProfileDefaultFloatValueForEffectProperty(int32_t property);
