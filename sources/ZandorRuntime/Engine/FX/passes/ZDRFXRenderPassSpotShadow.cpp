#include "ZandorRuntime/Core/ZDRLight.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/Engine/FX/ZDRFXContext.h"
#include "ZandorRuntime/Engine/FX/ZDRFXRenderGraph.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXEffectPasses.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXRenderPassNodeTree.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXRenderPassStep.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRFXUniforms.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRTexture.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"
#include "ZandorRuntime/Engine/ZDRQuentaEngine.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Math/ZDRFilterKernels.h"

#include <algorithm>
#include <array>

// The shadows of one spot light. The scene is drawn as the light sees it, for the depths alone: the
// shadow map. Then all places of the picture are darkened that something covers there.

static HBString* const kLightKey = "light"_hb; // the light's node
static constexpr int32_t kSceneDepthUnit = 2;  // of the input "color-2"

enum : int64_t {
    kKernel = 5,
    kSoftenFactor,
    kInverseOfCamera,
    kViewOfLight,
    kLightDirection,
    kSpotAttenuation,
    kShadowColor,
    kHasSamples,
};

static constexpr int64_t kKernelSize = 32;

// Four rings of eight points, from the outside to the inside. The first eight decide alone where
// there is half shade, and thin things slip through between those of the outer ring. So every
// second one changes places with its neighbour on the ring of half the radius.
static const ZDRVector2* kernel()
{
    static const auto kernel = [] {
        std::array<ZDRVector2, kKernelSize> kernel;
        ZDRSetupDiscFilterKernel(kernel.data(), kKernelSize, 1, 1);
        for (size_t i = 1; i < 8; i += 2)
            std::swap(kernel[i], kernel[15 + i]);
        return kernel;
    }();
    return kernel.data();
}

// Into a picture, from places that count from the light: single precision would tear shadows apart
// far from the origin of the world.
static bool getViewProjection(const ZDREngineContext* context, ZDRNode* eye,
    const ZDRTexture* picture, const ZDRVector3& lightPlace, ZDRMatrix4x4* matrix)
{
    ZDRMatrix4x4 fromLight, fromWorld;
    if (!eye
        || !ZDRQuentaEngineGetViewProjection(
            context, eye, nullptr, {0, 0, picture->width, picture->height}, &fromWorld))
        return false;
    ZDRMatrix4x4MakeTranslation(&fromLight, lightPlace);
    ZDRMatrix4x4Mult(fromLight, fromWorld, matrix);
    return true;
}

static void setLight(const ZDRFXUniforms& uniforms, ZDRNode* node)
{
    ZDRVector3 direction;
    ZDRVector3Rotate({0, 0, 1}, ZDRNodeGetWorldMatrix(node), &direction);
    double attenuation[3];
    ZDRLightComputeSpotAttenuations(ZDRNodeGetLight(node), attenuation);
    uniforms.set(kLightDirection, direction);
    uniforms.set(kSpotAttenuation, ZDRVector3{attenuation[0], attenuation[1], attenuation[2]});
}

// The lights share a program object, so each sends everything.
static void setUniforms(
    ZDRFXRenderPass* pass, ZDREngineContext* context, const ZDRFXUniforms& uniforms)
{
    uniforms.set(kShadowColor, ZDRColor4{0, 0, 0, 0}); // no shadow
    auto texture = [pass](const HBString* key) {
        return HBCast<ZDRTexture>(ZDRFXRenderPassGetInput(pass, key));
    };
    auto map = texture(kZDRFramebufferColorSlot1Key), depth = texture(kZDRFramebufferColorSlot2Key);
    auto node = HBCast<ZDRNode>(ZDRFXRenderPassGetInput(pass, kLightKey));
    const ZDRLight* light = node ? ZDRNodeGetLight(node) : nullptr;
    if (!depth)
        return ZDRLogErr("spotShadow pass: no input depth target");
    if (!map)
        return ZDRLogErr("spotShadow pass: no input light depth target");
    if (!light)
        return ZDRLogErr("spotShadow pass: no input light");
    ZDRVector3 place;
    ZDRMatrix4x4GetTranslation(ZDRNodeGetWorldMatrix(node), &place);
    ZDRMatrix4x4 ofCamera, inverse = kZDRMatrix4x4Identity, ofLight;
    if (!getViewProjection(context, ZDRQuentaEngineGetEye(context), depth, place, &ofCamera)
        || !getViewProjection(context, node, map, place, &ofLight))
        return ZDRLogErr("execute spot shadow: no camera");
    ZDRMatrix4x4Invert(ofCamera, &inverse);
    uniforms.set(kInverseOfCamera, inverse);
    uniforms.set(kViewOfLight, ofLight);
    setLight(uniforms, node);
    // In pixels of the viewport: the picture may be drawn larger, for some of the lights.
    const ZDRFXContext* fxContext = context->fxContext;
    uniforms.set(kSoftenFactor,
        light->shadowSoftenFactor
            / float(std::max({1.0, fxContext->viewportWidth, fxContext->viewportHeight})));
    uniforms.set(kKernel, kernel(), kKernelSize);
    uniforms.set(kHasSamples, float(fxContext->sampleCount > 1));
    uniforms.set(kShadowColor, light->shadowColor);
    // Between two depths there is nothing, also where the scene is drawn larger than the picture.
    ZDRRendererContextBindTexture(
        uniforms.renderer, depth, ZDRTextureSamplerNearest(), nullptr, kSceneDepthUnit);
}

static constexpr ZDRFXRenderPassStepInfo::Uniform kUniforms[] = {{"colorSampler"_hb, 1},
    {"lightDepthSampler"_hb, 2}, {"depthSampler"_hb, kSceneDepthUnit + 1}, {"kernel"_hb, kKernel},
    {"softenFactor"_hb, kSoftenFactor}, {"camera_MVP_i"_hb, kInverseOfCamera},
    {"light_MVP"_hb, kViewOfLight}, {"u_lightDir"_hb, kLightDirection},
    {"u_lightSpotAtt"_hb, kSpotAttenuation}, {"shadowColor"_hb, kShadowColor},
    {"hasSamples"_hb, kHasSamples}};
static constexpr ZDRFXRenderPassStepInfo kCastSpotShadow{.name = "Cast spot shadow"_hb,
    .programName = "spotShadow"_hb,
    .uniforms = kUniforms,
    .setUniforms = setUniforms};

static HBRef<ZDRFXRenderPass> makeShadowMap(ZDRNode* lightNode)
{
    auto material = ZDRMaterialCreate();
    ZDREffectCommonProfile* profile = ZDRMaterialGetCommonProfile(material);
    static constexpr ZDRColor4 kWhite{1, 1, 1, 1};
    ZDREffectCommonProfileSetLightingModel(profile, kZDRLightingModelNone);
    ZDREffectCommonProfileSetColor(profile, kZDREffectPropertyDiffuse, &kWhite);

    auto map = ZDRFXRenderPassCreateWithName(
        "Render mesh from light"_hb, &kZDRFXRenderPassNodeTreeCallbacks);
    ZDRFXRenderPassSetInput(map, kZDRFXRenderPassPointOfView, lightNode);
    ZDRFXRenderPassSetInput(map, kZDRFXRenderPassIgnoreInfiniteFloor, kHBTrue);
    ZDRFXRenderPassSetInput(map, kZDRFXRenderPassMaterialKey, material);
    return map;
}

HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateSpotShadowPass(
    ZDRFXRenderGraph* graph, ZDRNode* lightNode)
{
    HBString *color = kZDRFramebufferColorSlot0Key, *depth = kZDRFramebufferDepthSlot0Key;
    auto group = ZDRFXRenderPassCreateWithName("Spot shadow group"_hb, nullptr);
    auto map = makeShadowMap(lightNode);
    auto cast = ZDRFXRenderPassCreateStep(&kCastSpotShadow);
    ZDRFXRenderPassSetInput(cast, kLightKey, lightNode);

    ZDRFXRenderGraphAddConnexion(graph, cast, kZDRFramebufferColorSlot1Key, map, depth);
    ZDRFXRenderPassAddSubPass(group, cast);
    ZDRFXRenderPassPublishInput(cast, color, group, color);
    ZDRFXRenderPassPublishInput(cast, kZDRFramebufferColorSlot2Key, group, depth);
    ZDRFXRenderPassPublishOutput(cast, color, group, color);
    return group;
}
