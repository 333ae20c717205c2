/*
 * Darkens the picture where the depth buffer shows that a place is hidden by its surroundings. A
 * first pass reads just the depth and computes the shading from a fixed set of sample points and
 * the camera's projection; a second multiplies the picture by it. The sample points are made once
 * and shared by all effects, while the projection is fetched whenever the uniforms are set.
 */
#include "Host/Base/HBRandom.h"
#include "ZandorRuntime/Core/ZDRCamera.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Engine/FX/ZDRFXRenderGraph.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXEffectPasses.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXRenderPassStep.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRFXUniforms.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"

#include <array>

// Around each visible place lie this many others, always the same. The more of them are behind
// something, the darker it is.
static constexpr int kSampleCount = 32;

enum : int64_t { kSamples = 13, kProjection = 15, kInverseProjection = 16 };

static const std::array<ZDRVector3, kSampleCount>& samples()
{
    static const auto samples = [] {
        // The constant seed gives the same points on each run, and the static keeps them from
        // frame to frame, so the shading doesn't flicker.
        HBRandom random(0);
        // Maps 0 to -1 and 2147483647 to 1. The coordinates are drawn independently and not
        // normalised, so the points fill a cube rather than a ball.
        auto next = [&random] { return 2 * float(random.next() / 2147483647.0) - 1; };
        std::array<ZDRVector3, kSampleCount> samples;
        for (ZDRVector3& sample : samples) {
            sample.x = next();
            sample.y = next();
            sample.z = next();
        }
        return samples;
    }();
    return samples;
}

static void setUniforms(ZDRFXRenderPass*, ZDREngineContext* context, const ZDRFXUniforms& uniforms)
{
    uniforms.set(kSamples, samples().data(), kSampleCount);
    const ZDRNode* pointOfView = ZDREngineContextGetPointOfView(context);
    const ZDRCamera* camera = pointOfView ? ZDRNodeGetCamera(pointOfView) : nullptr;
    // Without a camera there is no projection to send, so both matrices are left as they are.
    if (!camera)
        return;
    ZDRMatrix4x4 projection = ZDRCameraGetCurrentFrameProjectionMatrix(camera), inverse;
    // Inverted once here rather than for each pixel in the shader.
    ZDRMatrix4x4Invert(projection, &inverse);
    uniforms.set(kProjection, projection);
    uniforms.set(kInverseProjection, inverse);
}

static constexpr ZDRFXRenderPassStepInfo::Uniform kUniforms[] = {{"textureSampler0"_hb, 1},
    {"u_sphereSamples"_hb, kSamples}, {"u_projectionTransform"_hb, kProjection},
    {"u_inverseProjectionTransform"_hb, kInverseProjection}};
static constexpr ZDRFXRenderPassStepInfo kComputeAO{.name = "computeAO"_hb,
    .programName = "SSAOdepthOnly"_hb,
    .uniforms = kUniforms,
    .setUniforms = setUniforms};

HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateSSAOPass(ZDRFXRenderGraph* graph)
{
    HBString *color = kZDRFramebufferColorSlot0Key, *depth = kZDRFramebufferDepthSlot0Key;
    auto effect = ZDRFXRenderPassCreateWithName("SSAO"_hb, nullptr);
    auto compute = ZDRFXRenderPassCreateStep(&kComputeAO);
    auto multiply = ZDRFXRenderPassCreateWithName("Blur SSAO"_hb, &kZDRFXRenderPassCopyCallbacks);
    // Slot 0 holds the picture and slot 1 the shading, so a colour of 0.8 under a shading of 0.5
    // comes out as 0.4.
    ZDRFXRenderPassSetInput(
        multiply, kZDRFXRenderPassCombineRGBParameter, kZDRFXRenderPassOperationMult);

    ZDRFXRenderGraphAddConnexion(graph, multiply, kZDRFramebufferColorSlot1Key, compute, color);
    ZDRFXRenderPassAddSubPass(effect, multiply);
    // The effect's depth goes into the colour slot of the computing pass, which is where its
    // textureSampler0 reads; the colours of the picture don't enter into the shading.
    ZDRFXRenderPassPublishInput(compute, color, effect, depth);
    ZDRFXRenderPassPublishInput(multiply, color, effect, color);
    ZDRFXRenderPassPublishOutput(multiply, color, effect, color);
    return effect;
}
