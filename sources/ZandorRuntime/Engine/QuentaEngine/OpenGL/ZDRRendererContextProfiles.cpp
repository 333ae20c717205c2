// Feeds the bound program: what a surface has, and the lights.

#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRLight.h"
#include "ZandorRuntime/Core/ZDRProjectionInfos.h"
#include "ZandorRuntime/Core/ZDRTransforms.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRFXUniforms.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRResourceManager.h"
#include "ZandorRuntime/Engine/ZDRRendererElementState.h"
#include "ZandorRuntime/FX/ZDRUniform.h"

#include <algorithm>
#include <cmath>
#include <epoxy/gl.h>

using Table = ZDRTextureUnitTable;

// The uniforms that a property has; -1 for none.
struct PropertyUniforms {
    // Indexes for ZDRFXUniforms, not GL locations; whether the bound program has the uniform is
    // asked separately with at().
    int16_t color, intensity, texture, matrix;
};
// Indexed by the property, so the rows must keep the order of the effect properties. The assertion
// below notices a missing row but not two that are swapped.
static constexpr PropertyUniforms kPropertyUniforms[] = {
    {kZDRUniformEmissionColor, kZDRUniformEmissionIntensity, kZDRUniformEmissionTexture,
        kZDRUniformEmissionTextureMatrix},
    {kZDRUniformAmbientColor, kZDRUniformAmbientIntensity, kZDRUniformAmbientTexture,
        kZDRUniformAmbientTextureMatrix},
    {kZDRUniformDiffuseColor, kZDRUniformDiffuseIntensity, kZDRUniformDiffuseTexture,
        kZDRUniformDiffuseTextureMatrix},
    {kZDRUniformSpecularColor, kZDRUniformSpecularIntensity, kZDRUniformSpecularTexture,
        kZDRUniformSpecularTextureMatrix},
    {kZDRUniformReflectiveColor, kZDRUniformReflectiveIntensity, kZDRUniformReflectiveTexture,
        kZDRUniformReflectiveTextureMatrix},
    {kZDRUniformTransparentColor, kZDRUniformTransparentIntensity, kZDRUniformTransparentTexture,
        kZDRUniformTransparentTextureMatrix},
    {kZDRUniformMultiplyColor, kZDRUniformMultiplyIntensity, kZDRUniformMultiplyTexture,
        kZDRUniformMultiplyTextureMatrix},
    {-1, kZDRUniformNormalIntensity, kZDRUniformNormalTexture, kZDRUniformNormalTextureMatrix},
};
static_assert(std::size(kPropertyUniforms) == kZDREffectSlotCount);

// Above what a material and its modifiers take, below what samplers of other kinds start with.
static constexpr int32_t kFirstGoboUnit = 17;

static ZDRFXUniforms uniformsOf(ZDRRendererContext* context)
{
    // The program can be null when none is bound; both entry points that feed uniforms return
    // early then.
    return {context, ZDRRendererContextBindedProgramObject(context)};
}

static ZDRTextureSampler* samplerOf(const ZDREffectSlot* slot)
{
    // The pointer is not owned: it lives as long as the slot keeps its sampler.
    return slot->textureSampler ? slot->textureSampler.get() : ZDRTextureSamplerGetDefault();
}

static HBRef<ZDRTexture> textureOf(
    ZDRRendererContext* context, ZDRResourceManager* manager, const ZDREffectSlot* slot)
{
    // A texture set directly wins over the image. With neither, the result is null and the
    // property falls back to its colour.
    if (slot->texture || !slot->image)
        return slot->texture;
    return ZDRResourceManagerMakeImageResident(manager, slot->image, samplerOf(slot), context);
}

// Surfaces

// What the program doesn't ask for isn't even read: with many materials, memory is the limit. The
// texture of transparency also decides how to blend.
static bool needsProperty(const ZDRFXUniforms& uniforms, int32_t property)
{
    const PropertyUniforms& indexes = kPropertyUniforms[property];
    return property == kZDREffectPropertyTransparent || uniforms.at(indexes.color) != -1
        || uniforms.at(indexes.texture) != -1 || uniforms.at(indexes.intensity) != -1
        || uniforms.at(indexes.matrix) != -1;
}

// True when the property has a texture.
static bool setUpProperty(const ZDRFXUniforms& uniforms, ZDRResourceManager* manager,
    const ZDREffectCommonProfile* profile, Table* table, int32_t property)
{
    // A slot that isn't needed is treated like one that isn't there, so its image is never made
    // resident.
    const ZDREffectSlot* slot =
        needsProperty(uniforms, property) ? profile->slots[property].get() : nullptr;
    if (!slot)
        return false;
    const PropertyUniforms& indexes = kPropertyUniforms[property];
    HBRef<ZDRTexture> texture = textureOf(uniforms.renderer, manager, slot);
    if (texture) {
        // Units are given out in the order in which properties are set up, and properties without
        // a texture take none. If normal has none but diffuse and emission do, they get units 0
        // and 1. The entry holds the texture until the profile is unbound.
        int32_t unit = table->usedCount++;
        table->entries[unit] = {property, texture, unit, samplerOf(slot)};
        ZDRRendererContextBindTexture(uniforms.renderer, texture, samplerOf(slot), nullptr, unit);
        uniforms.setUnit(indexes.texture, unit);
        uniforms.set(indexes.intensity, slot->intensity);
    }
    // Asked first, so that the matrix isn't fetched in vain. Identity is written explicitly,
    // because a uniform keeps the value that the previous material left in it.
    if (uniforms.at(indexes.matrix) != -1) {
        uniforms.set(indexes.matrix,
            slot->imageTransform ? ZDRTransformsGetMatrix(slot->imageTransform)
                                 : kZDRMatrix4x4Identity);
    }
    // The colour comes with the intensity applied, which is why the uniform for intensity is set
    // only next to a texture.
    if (!texture)
        uniforms.set(indexes.color, ZDREffectSlotGetColorWithIntensity(slot));
    return texture != nullptr;
}

static void setUpNumbers(const ZDRFXUniforms& uniforms, const ZDREffectCommonProfile* profile)
{
    // A shininess of 0.5 becomes 64; from 1 upwards it stays at 128.
    uniforms.set(kZDRUniformShininess, 128 * std::min(profile->shininess, 1.0f));
    float n = profile->indexOfRefraction;
    // For an index of refraction of 1.5 this is (-0.5 / 2.5) squared = 0.04, so the shader gets
    // 0.04, 0.96 and the exponent. An index of 1 reflects nothing from the front.
    float r = (1 - n) / (1 + n) * ((1 - n) / (1 + n)); // reflected when seen from the front
    uniforms.set(kZDRUniformFresnel, ZDRVector3{r, 1 - r, profile->fresnelExponent});
}

// Whether the diffuse content lets the background through.
static bool diffuseHasAlpha(const ZDREffectCommonProfile* profile)
{
    const ZDREffectSlot* diffuse = profile->slots[kZDREffectPropertyDiffuse];
    if (!diffuse)
        return false;
    if (ZDREffectSlotHasContent(diffuse))
        return !ZDREffectCommonProfileContentIsOpaqueForEffectProperty(
            profile, kZDREffectPropertyDiffuse);
    // Without content there is just the colour, and its alpha counts only in the mode AOne: an
    // alpha of 0.5 gives true there and false in RGBZero.
    return profile->transparencyMode == kZDRTransparencyModeAOne && diffuse->color.a < 1;
}

// Where the opacity is the same all over the surface, the blend colour has it. Else the program
// writes colours that are multiplied already.
static void setUpBlending(ZDRRendererContext* context, const ZDREffectCommonProfile* profile,
    bool blendsInShader, float opacity)
{
    // The source factor is one because the shader has applied the opacity; applying it here again
    // would darken the surface.
    if (blendsInShader) {
        ZDRRendererContextSetBlendFunc(context, GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
        return;
    }
    const ZDREffectSlot* slot = profile->slots[kZDREffectPropertyTransparent];
    bool isRGBZero = profile->transparencyMode == kZDRTransparencyModeRGBZero && context->blends;
    // A missing slot must mean opaque, and that is 0 in RGBZero but an alpha of 1 otherwise.
    ZDRColor4 c = slot ? slot->color : ZDRColor4{0, 0, 0, isRGBZero ? 0.0f : 1.0f};
    float t = profile->transparency;
    if (!isRGBZero) {
        // With a transparency of 0.8, an opacity of 0.5 and an alpha of 1 the constant is 0.4: the
        // surface counts for 0.4 and the background for 0.6.
        glBlendColor(0, 0, 0, t * opacity * c.a);
        ZDRRendererContextSetBlendFunc(context, GL_CONSTANT_ALPHA, GL_ONE_MINUS_CONSTANT_ALPHA);
        return;
    }
    // The weights add up to 1, so white has a luminance of 1. In this mode colour means what is
    // let through: for pure red with both transparency and opacity at 1, the constant is (0, 1, 1,
    // 0.787), and the red of the background stays while its green and blue are replaced.
    float luminance = 0.212671f * c.r + 0.71516f * c.g + 0.072169f * c.b;
    glBlendColor((1 - t * c.r) * opacity, (1 - t * c.g) * opacity, (1 - t * c.b) * opacity,
        (1 - t * luminance) * opacity);
    ZDRRendererContextSetBlendFunc(context, GL_CONSTANT_COLOR, GL_ONE_MINUS_CONSTANT_COLOR);
}

void ZDRRendererContextBindCommonProfile(ZDRRendererContext* context, ZDRResourceManager* manager,
    ZDREffectCommonProfile* profile, Table* table, bool constantAlpha, float opacity)
{
    ZDRFXUniforms uniforms = uniformsOf(context);
    if (!uniforms.program)
        return;
    // Starts the units from 0 again. The entries of the profile before should have been released
    // by unbinding, since they are overwritten from here on.
    table->usedCount = 0;
    for (int32_t property :
        {kZDREffectPropertyNormal, kZDREffectPropertyDiffuse, kZDREffectPropertyEmission,
            kZDREffectPropertyFilter, kZDREffectPropertyAmbient, kZDREffectPropertySpecular})
        setUpProperty(uniforms, manager, profile, table, property);
    setUpNumbers(uniforms, profile);
    if (context->hasEnvironmentMapping)
        setUpProperty(uniforms, manager, profile, table, kZDREffectPropertyReflective);
    // Kept for unbinding, which has to know whether a blend colour was set; the opaque case below
    // replaces it.
    table->transparency = profile->transparencyMode;
    bool hasTransparentTexture =
        setUpProperty(uniforms, manager, profile, table, kZDREffectPropertyTransparent);

    // The surface needs all three: full opacity, an opacity that is constant, and a profile that
    // is opaque in itself. Returning here leaves blend function and blend colour alone.
    if (opacity >= 1 && constantAlpha && ZDREffectCommonProfileIsOpaque(profile)) {
        table->transparency = Table::kIsOpaque;
        return;
    }
    // In the mode AOne the opacity is multiplied in already: 0.8 and 0.5 give 0.4. In the other
    // mode the shader gets 0.8 and finds the 0.5 in the uniform for node opacity.
    float t = profile->transparency;
    uniforms.set(kZDRUniformTransparency,
        profile->transparencyMode == kZDRTransparencyModeAOne ? t * opacity : t);
    uniforms.set(kZDRUniformNodeOpacity, opacity);
    // One constant can't express an opacity that varies over the surface, so a transparent
    // texture, a diffuse alpha or an opacity that isn't constant each move the work into the
    // shader.
    setUpBlending(context, profile,
        hasTransparentTexture || diffuseHasAlpha(profile) || !constantAlpha, opacity);
}

void ZDRRendererContextBindProfile(ZDRRendererContext* context, ZDRResourceManager* manager,
    ZDREffectProfile* profile, Table* table, bool, bool constantAlpha, float opacity)
{
    // A GLSL profile gets no uniforms or textures here; its program is expected to write colours
    // that are multiplied by their alpha.
    if (profile->kind == kZDREffectProfileGLSL)
        ZDRRendererContextSetBlendFunc(context, GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
    else if (auto common = HBCast<ZDREffectCommonProfile>(profile))
        ZDRRendererContextBindCommonProfile(
            context, manager, common, table, constantAlpha, opacity);
}

void ZDRRendererContextUnbindCommonProfile(
    ZDRRendererContext*, const ZDREffectCommonProfile*, Table* table)
{
    // Drops the references that binding took. The count goes to 0 afterwards, so a second call
    // finds no entries to release.
    for (int32_t i = 0; i < table->usedCount; i++) {
        table->entries[i].texture = nullptr;
        table->entries[i].sampler = nullptr;
    }
    table->usedCount = 0;
    if (table->transparency != Table::kIsOpaque)
        glBlendColor(0, 0, 0, 0);
}

void ZDRRendererContextUnbindProfile(
    ZDRRendererContext* context, const ZDREffectProfile* profile, Table* table)
{
    auto common = HBCast<ZDREffectCommonProfile>(profile);
    // Other profiles put nothing into the table when bound, so there is nothing to take back.
    if (!common)
        return;
    ZDRRendererContextUnbindCommonProfile(context, common, table);
    ZDRRendererContextUnbindTextureUnits(context);
}

// Lights

static double largestScale(const ZDRMatrix4x4& matrix)
{
    ZDRVector3 scale;
    ZDRMatrix4x4GetScale(matrix, &scale);
    // One number has to do for a distance in any direction; when the axes are scaled differently,
    // the largest decides and the light reaches farther rather than less far.
    return std::max({scale.x, scale.y, scale.z});
}

// Distances are those of the eye's space. The shader multiplies and adds; then the result falls
// from 1 at the start to 0 at the end.
static void setAttenuation(const ZDRFXUniforms& uniforms, int64_t index, const ZDRLight* light)
{
    auto scale = float(
        largestScale(ZDRRendererContextGetMatrix4x4(uniforms.renderer, kZDRTransformStackView)));
    float start = std::max(0.0f, light->attenuation[kZDRLightAttenuationStart] * scale);
    float end = std::max(0.0f, light->attenuation[kZDRLightAttenuationEnd] * scale);
    float exponent = light->attenuation[kZDRLightAttenuationFalloffExponent];
    // The strict comparison also keeps the divisions below from dividing by zero.
    bool falls = exponent > 0 && start < end;
    double spot[3] = {};
    if (light->type == kZDRLightTypeSpot)
        ZDRLightComputeSpotAttenuations(light, spot);
    // With a start of 10 and an end of 30 the first two numbers are -0.05 and 1.5: at a distance
    // of 10 the sum is 1, at 20 it is 0.5 and at 30 it is 0. Without a falloff the exponent is 0
    // and the first number is the larger distance. The last three stay 0 unless the light is a
    // spot.
    const float numbers[] = {falls ? -1 / (end - start) : std::max(start, end),
        falls ? 1 + start / (end - start) : 0, falls ? exponent : 0, float(spot[0]), float(spot[1]),
        float(spot[2])};
    uniforms.set(index, numbers, std::size(numbers));
}

// From the eye's space to the picture, whose first row is at the top.
static ZDRMatrix4x4 goboMatrix(
    const ZDRLight* light, const ZDRMatrix4x4& inverseLightMatrix, const ZDREffectSlot* gobo)
{
    ZDRProjectionInfos projection;
    ZDRLightGetProjectionInfo(light, &projection);
    ZDRMatrix4x4 matrix, product, toPicture = kZDRMatrix4x4Identity;
    // Matrices are applied from left to right: from the eye to the light, through its projection,
    // then the transform of the image, and the picture last.
    ZDRMatrix4x4Mult(
        inverseLightMatrix, ZDRProjectionInfosGetMatrix(&projection, nullptr), &matrix);
    if (gobo->imageTransform) {
        ZDRMatrix4x4Mult(matrix, ZDRTransformsGetMatrix(gobo->imageTransform), &product);
        matrix = product;
    }
    // Maps -1 to 1 onto 0 to 1 and turns y over: y = 1 becomes 0, the top row, and y = -1 becomes
    // 1. The halves in the translation are multiplied by w, so this also holds before the division
    // by w.
    toPicture.m[0] = toPicture.m[12] = toPicture.m[13] = 0.5;
    toPicture.m[5] = -0.5;
    ZDRMatrix4x4Mult(matrix, toPicture, &product);
    return product;
}

static ZDRImage* whitePixel()
{
    static const uint8_t kWhite[] = {255, 255, 255, 255};
    // Made on the first call, which C++ guards against several threads, and leaked on purpose so
    // that it outlives all users.
    static ZDRImage* const image =
        ZDRImageCreateWithHGImage(HGImageCreate({1, 1, 4}, kWhite, sizeof kWhite).get()).leak();
    return image;
}

// What can't be read, or is a cube, leaves the light as it is.
static void setGobo(const ZDRFXUniforms& uniforms, int64_t first, const ZDRLight* light,
    const ZDRMatrix4x4& inverseLightMatrix, int32_t index, ZDRResourceManager* manager)
{
    const ZDREffectSlot* gobo = light->gobo;
    if (!gobo || uniforms.at(first + kZDRLightUniformGobo) == -1)
        return;
    // Each light has its own unit, such as 19 for index 2, so gobos collide neither with each
    // other nor with the textures of materials.
    int32_t unit = kFirstGoboUnit + index;
    ZDRTextureSampler* sampler = samplerOf(gobo);
    HBRef<ZDRTexture> texture = textureOf(uniforms.renderer, manager, gobo);
    // The sampler in the shader is for 2D textures, so a texture of another kind can't be bound to
    // it.
    if (!texture || texture->targetMode != GL_TEXTURE_2D) {
        sampler = ZDRTextureSamplerNearest();
        texture =
            ZDRResourceManagerMakeImageResident(manager, whitePixel(), sampler, uniforms.renderer);
    }
    if (texture && unit < uniforms.renderer->maxTextureUnits) {
        ZDRRendererContextBindTexture(uniforms.renderer, texture, sampler, nullptr, unit);
        uniforms.setUnit(first + kZDRLightUniformGobo, unit);
    }
    uniforms.set(first + kZDRLightUniformGoboMatrix, goboMatrix(light, inverseLightMatrix, gobo));
}

void ZDRRendererContextSetLight(ZDRRendererContext* context, ZDRLight* light,
    const ZDRMatrix4x4& lightMatrix, const ZDRMatrix4x4* inverseLightMatrix, int32_t index,
    ZDRResourceManager* manager)
{
    ZDRFXUniforms uniforms = uniformsOf(context);
    // Lights beyond the maximum are ignored, as the uniforms reserved for lights end there.
    if (index >= kZDRMaximumLightCount || !uniforms.program)
        return;
    // Each light has a block of kZDRLightUniformCount uniforms, and the members are offsets within
    // it. Light 2 starts two blocks after the first.
    int64_t first = kZDRUniformFirstLight + kZDRLightUniformCount * index;
    uniforms.set(first + kZDRLightUniformType, int32_t(light->type));
    uniforms.set(first + kZDRLightUniformColor, light->color);
    if (light->type != kZDRLightTypeAmbient) {
        ZDRVector3 place;
        ZDRMatrix4x4GetTranslation(lightMatrix, &place);
        // The translation of the matrix is taken as a direction here, so only where it points
        // matters and not its length.
        if (light->type == kZDRLightTypeDirectional)
            ZDRVector3Normalize(&place); // a direction stands there
        uniforms.set(first + kZDRLightUniformPosition, place);
    }
    setAttenuation(uniforms, first + kZDRLightUniformProperties, light);
    if (light->type == kZDRLightTypeRim) {
        uniforms.set(first + kZDRLightUniformFresnelExponent, ZDRLightGetFresnelExponent(light));
        uniforms.set(first + kZDRLightUniformFresnelBias, ZDRLightGetFresnelBias(light));
        uniforms.set(first + kZDRLightUniformFresnelDirection, ZDRLightGetFresnelDirection(light));
    }
    if (light->type == kZDRLightTypeSpot && inverseLightMatrix) {
        // The third column of the inverse is the z axis of the light as seen from the eye; an
        // identity matrix gives (0, 0, 1). Normalizing removes the scale. Without an inverse
        // matrix a spot gets neither direction nor gobo.
        const double* m = inverseLightMatrix->m;
        ZDRVector3 backwards{m[2], m[6], m[10]};
        ZDRVector3Normalize(&backwards);
        uniforms.set(first + kZDRLightUniformDirection, backwards);
        setGobo(uniforms, first, light, *inverseLightMatrix, index, manager);
    }
}
