/*
 * Builds one effect out of seven steps and connects them in a graph. The small picture made first
 * feeds two branches: one derives the circles of near things, blurs them, joins them with the
 * unblurred ones and smooths the result a little, the other blurs the colours widely. The last
 * step reads both branches together with the sharp picture and its depth. Before a run the blur
 * radii are taken from the camera, and while the steps draw, callbacks compute the focus values
 * from that same camera, so that the steps agree on what is sharp.
 */
#include "ZandorRuntime/Core/ZDRCamera.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Engine/FX/ZDRFXRenderGraph.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXEffectPasses.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXRenderPassGaussianBlur.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXRenderPassStep.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRFXUniforms.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>

// Depth of field. A picture of a quarter of the size has in its alpha how far each thing is out of
// focus: its circle of confusion, from 0 to 1. Near things spread theirs over what is behind them.
// In the end each pixel mixes four pictures, from sharp to blurred.

namespace {

// The pass that stands for the whole effect. It keeps the blurs at hand because their radius is
// set anew before each run. willExecute casts to this type without a check, so it may be the
// callback of no other kind of pass.
struct DepthOfField : ZDRFXRenderPass {
    HBRef<ZDRFXRenderPass> nearCircles, colors; // the two large blurs
};

// Each step has its own program, so equal numbers don't clash. Samplers come first, from 1 on, and
// the rest follows: a step with two samplers goes on at 3, the one with four at 5. Another sampler
// would move the numbers behind it.
enum : int64_t {
    kDownSampleTexelSize = 3,
    kDownSampleCircles = 4,
    kNearCircles = 3,
    kSmallBlurTexelSize = 2,
    kResolveCircles = 5,
    kResolveLerpScale = 6,
    kResolveLerpBias = 7,
    kResolveTexelSize = 8,
};

} // namespace

static ZDRCamera* cameraOf(ZDREngineContext* context)
{
    ZDRNode* pointOfView = ZDREngineContextGetPointOfView(context);
    if (!pointOfView) {
        ZDRLogErr("DOF pass: no point of view");
        return nullptr;
    }
    ZDRCamera* camera = ZDRNodeGetCamera(pointOfView);
    if (!camera)
        ZDRLogErr("DOF pass: no camera");
    return camera;
}

// Scale and bias, which turn a value of the depth buffer into the circle of confusion: above 0 in
// front of what is in focus, below 0 behind it. The planes are those that drew the picture.
static ZDRVector3 circlesOf(const ZDRCamera* camera)
{
    double distance = camera->focalDistance;
    // A focus nearer than 1 counts as 1, so this is at most 10.
    double size = 10 / std::max(distance, 1.0);
    // The lower limit keeps the division below from failing when the focal size is 0.
    double band = std::max(camera->focalSize * size, 0.1);
    // Chosen so that the circle is -size * aperture at a distance of band behind the focus. With
    // distance 10, focal size 2 and aperture 0.125, size is 1, band is 2 and strength is 0.125 *
    // 12 / 2 = 0.75.
    double strength = size * camera->aperture * (distance + band) / band;

    // strength * (distance - z) / z, z being the distance from the eye. An orthographic camera has
    // the same blur before and behind: strength * (distance - z) / distance.
    const double* m = ZDRCameraGetCurrentFrameProjectionMatrix(camera).m;
    // The last element is 1 in an orthographic matrix and 0 in a perspective one. Both planes are
    // recovered from elements 10 and 14: here -0.02 and -1.02 give near 1 and far 101.
    if (m[15] == 1) {
        double zNear = (m[14] + 1) / m[10], zFar = (m[14] - 1) / m[10];
        return {-strength * (zFar - zNear) / distance, strength * (distance - zNear) / distance, 1};
    }
    // For a perspective matrix, -1.02 and -2.02 give the same planes, 1 and 101.
    double zNear = m[14] / (m[10] - 1), zFar = m[14] / (m[10] + 1);
    // The inverse of z is linear in the depth value, so scale and bias are enough. With near 1,
    // far 100, distance 10 and strength 0.75 they are -7.425 and 6.75: depth 0 gives 6.75, depth 1
    // gives -0.675, which is 0.75 * (10 - 100) / 100.
    return {-strength * (zFar - zNear) * distance / (zFar * zNear),
        strength * (distance - zNear) / zNear, 1};
}

static void setCircles(const ZDRFXUniforms& uniforms, ZDREngineContext* context, int64_t index)
{
    // Without a camera the uniform keeps its value; willExecute has already refused to run in that
    // case.
    if (const ZDRCamera* camera = cameraOf(context))
        uniforms.set(index, circlesOf(camera));
}

static void setTexelSize(const ZDRFXUniforms& uniforms, const ZDRFXRenderPass* pass,
    ZDREngineContext* context, int64_t index)
{
    uniforms.set(index, ZDRFXRenderPassGetTexelSize(pass, context, kZDRFramebufferColorSlot0Key));
}

static void setDownSampleUniforms(
    ZDRFXRenderPass* pass, ZDREngineContext* context, const ZDRFXUniforms& uniforms)
{
    setCircles(uniforms, context, kDownSampleCircles);
    setTexelSize(uniforms, pass, context, kDownSampleTexelSize);
}

static void setNearCircleUniforms(
    ZDRFXRenderPass*, ZDREngineContext* context, const ZDRFXUniforms& uniforms)
{
    setCircles(uniforms, context, kNearCircles);
}

static void setSmallBlurUniforms(
    ZDRFXRenderPass* pass, ZDREngineContext* context, const ZDRFXUniforms& uniforms)
{
    setTexelSize(uniforms, pass, context, kSmallBlurTexelSize);
}

// From one picture to the next each takes a third of the circle.
static void setResolveUniforms(
    ZDRFXRenderPass* pass, ZDREngineContext* context, const ZDRFXUniforms& uniforms)
{
    // Scale times circle plus bias gives 1, 2, 3, -2 for a circle of 0, then 0, 1, 2, -1 at one
    // third, -1, 0, 1, 0 at two thirds and -2, -1, 0, 1 at 1. Limited to 0 to 1, the first three
    // fall to 0 one after the other and the fourth rises over the last third.
    static constexpr ZDRVector4 kScale{-3, -3, -3, 3}, kBias{1, 2, 3, -2};
    setTexelSize(uniforms, pass, context, kResolveTexelSize);
    setCircles(uniforms, context, kResolveCircles);
    uniforms.set(kResolveLerpScale, kScale);
    uniforms.set(kResolveLerpBias, kBias);
}

using Uniform = ZDRFXRenderPassStepInfo::Uniform;

// A sampler's number is its texture unit plus 1, so these tables have to match the connections
// made below: 1 reads what is connected to colour slot 0, 2 what is connected to slot 1, and so
// on.
static constexpr Uniform kDownSampleUniforms[] = {{"colorSampler"_hb, 1}, {"depthSampler"_hb, 2},
    {"InvRenderTargetSize"_hb, kDownSampleTexelSize}, {"CocScaleBias"_hb, kDownSampleCircles}};
static constexpr Uniform kGenerateNearUniforms[] = {
    {"downSampler"_hb, 1}, {"depthSampler"_hb, 2}, {"CocScaleBias"_hb, kNearCircles}};
static constexpr Uniform kComputeNearUniforms[] = {{"downSampler"_hb, 1}, {"blurSampler"_hb, 2}};
static constexpr Uniform kSmallBlurUniforms[] = {
    {"colorSampler"_hb, 1}, {"InvRenderTargetSize"_hb, kSmallBlurTexelSize}};
static constexpr Uniform kResolveUniforms[] = {{"colorSampler"_hb, 1}, {"smallBlurSampler"_hb, 2},
    {"largeBlurSampler"_hb, 3}, {"depthSampler"_hb, 4}, {"CocScaleBias"_hb, kResolveCircles},
    {"dofLerpScale"_hb, kResolveLerpScale}, {"dofLerpBias"_hb, kResolveLerpBias},
    {"InvRenderTargetSize"_hb, kResolveTexelSize}};

static constexpr ZDRFXRenderPassStepInfo kDownSample{.name = "DownSample4x"_hb,
    .programName = "dof-DownSample4x"_hb,
    .uniforms = kDownSampleUniforms,
    .setUniforms = setDownSampleUniforms,
    .scaleFactor = 0.25f};
static constexpr ZDRFXRenderPassStepInfo kGenerateNear{.name = "GenerateNearCoC"_hb,
    .programName = "dof-GenerateNearCoc"_hb,
    .uniforms = kGenerateNearUniforms,
    .setUniforms = setNearCircleUniforms,
    .scaleFactor = 0.25f};
// Needs no callback, since its uniforms are samplers alone.
static constexpr ZDRFXRenderPassStepInfo kComputeNear{.name = "ComputeNearCoC"_hb,
    .programName = "dof-ComputeNearCoc"_hb,
    .uniforms = kComputeNearUniforms,
    .scaleFactor = 0.25f};
static constexpr ZDRFXRenderPassStepInfo kSmallBlur{.name = "SmallBlur"_hb,
    .programName = "dof-Blur5x5"_hb,
    .uniforms = kSmallBlurUniforms,
    .setUniforms = setSmallBlurUniforms,
    .scaleFactor = 0.25f};
// Smoothly, since it reads between the texels of the sharp picture, too.
static constexpr ZDRFXRenderPassStepInfo kResolve{.name = "Resolve"_hb,
    .programName = "dof-Resolve"_hb,
    .uniforms = kResolveUniforms,
    .setUniforms = setResolveUniforms,
    .readsSmoothly = true};

// The large blurs work on a quarter of the size.
static bool willExecute(ZDRFXRenderPass* pass, ZDREngineContext* context, double)
{
    const ZDRCamera* camera = cameraOf(context);
    if (!camera)
        return false;
    auto effect = static_cast<DepthOfField*>(pass);
    // The camera's radius is meant for the full picture: 20 there is 5 here. Setting it before
    // each run lets it follow changes of the camera.
    for (ZDRFXRenderPass* blur : {effect->nearCircles.get(), effect->colors.get()})
        ZDRFXRenderPassSetRadius(blur, camera->focalBlurRadius / 4);
    return true;
}

HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateDOFPass(ZDRFXRenderGraph* graph)
{
    auto effect = HBCreate<DepthOfField>();
    effect->name = "DepthOfField"_hb;
    effect->callbacks.willExecute = willExecute;
    auto downSample = ZDRFXRenderPassCreateStep(&kDownSample);
    auto generateNear = ZDRFXRenderPassCreateStep(&kGenerateNear);
    auto computeNear = ZDRFXRenderPassCreateStep(&kComputeNear);
    auto smallBlur = ZDRFXRenderPassCreateStep(&kSmallBlur);
    auto resolve = ZDRFXRenderPassCreateStep(&kResolve);
    effect->nearCircles = ZDRFXRenderPassCreate2PassesBlur(graph, "BlurCoc"_hb);
    effect->colors =
        ZDRFXRenderPassCreate2PassesBlur(graph, "BlurColor"_hb, "GaussianBlurAlpha"_hb);
    // Has to agree with the factor of the steps around them and with the division of the radius in
    // willExecute.
    for (ZDRFXRenderPass* blur : {effect->nearCircles.get(), effect->colors.get()})
        ZDRFXRenderPassSetScaleFactor(blur, 0.25f);

    HBString *color = kZDRFramebufferColorSlot0Key, *second = kZDRFramebufferColorSlot1Key;
    // The receiving pass and its slot come first, then the pass that is read and its slot.
    ZDRFXRenderGraphAddConnexion(graph, generateNear, color, downSample, color);
    ZDRFXRenderGraphAddConnexion(graph, effect->nearCircles, color, generateNear, color);
    ZDRFXRenderGraphAddConnexion(graph, effect->colors, color, downSample, color);
    // The near circles arrive twice, as they are and blurred, because this step compares the two
    // pictures.
    ZDRFXRenderGraphAddConnexion(graph, computeNear, color, generateNear, color);
    ZDRFXRenderGraphAddConnexion(graph, computeNear, second, effect->nearCircles, color);
    ZDRFXRenderGraphAddConnexion(graph, smallBlur, color, computeNear, color);
    ZDRFXRenderGraphAddConnexion(graph, resolve, second, smallBlur, color);
    ZDRFXRenderGraphAddConnexion(
        graph, resolve, kZDRFramebufferColorSlot2Key, effect->colors, color);
    // In the order of the data: each step stands behind those whose output it reads.
    for (ZDRFXRenderPass* step : {downSample.get(), generateNear.get(), effect->nearCircles.get(),
             effect->colors.get(), computeNear.get(), smallBlur.get(), resolve.get()})
        ZDRFXRenderPassAddSubPass(effect, step);

    HBString* depth = kZDRFramebufferDepthSlot0Key;
    // The effect's own colour and depth are handed to the steps that read them. Depth arrives in a
    // colour slot, as an ordinary texture; in the last step that is slot 3, because the blurred
    // pictures take 1 and 2.
    ZDRFXRenderPassPublishInput(downSample, color, effect, color);
    ZDRFXRenderPassPublishInput(downSample, second, effect, depth);
    ZDRFXRenderPassPublishInput(generateNear, second, effect, depth);
    ZDRFXRenderPassPublishInput(resolve, color, effect, color);
    ZDRFXRenderPassPublishInput(resolve, kZDRFramebufferColorSlot3Key, effect, depth);
    ZDRFXRenderPassPublishOutput(resolve, color, effect, color);
    return effect;
}
