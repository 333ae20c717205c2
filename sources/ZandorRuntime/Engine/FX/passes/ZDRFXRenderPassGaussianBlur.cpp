/*
 * Blurs a picture in two one-dimensional steps, since a Gaussian splits into a pass along the rows
 * and one along the columns. The outer pass draws nothing itself: it owns both steps, copies its
 * radius to them in willExecute and joins them in the graph. A step's setup compiles the shader
 * for its direction, and its execute draws a full-screen quad, for which setUniforms works out the
 * taps anew from the radius and the texel size.
 */
#include "ZandorRuntime/Engine/FX/passes/ZDRFXRenderPassGaussianBlur.h"

#include "Host/Base/HBFormat.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/Engine/FX/ZDRFXRenderGraph.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXRenderPassStep.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRFXUniforms.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgram.h"

#include <algorithm>
#include <cmath>

// A pair of neighbours is read at once, from the place between them that mixes them by their
// weights. The first tap is the middle, then pairs follow on both sides of it.
static constexpr int kMaxTapCount = 31;
static constexpr double kMaxDeviation = 14;

// These numbers tie the shader's names in kUniforms to the values in setUniforms, so both places
// must use the same ones.
enum : int64_t { kInverseSize = 6, kFactors = 8, kOffsets = 9, kTapCount = 11 };

namespace {

struct Blur : ZDRFXRenderPass {
    HBRef<ZDRFXRenderPass> horizontalStep, verticalStep;
};

struct BlurStep : ZDRFXRenderPass {
    // A bare pointer that setup reads later, so the string has to live at least until then.
    HBString* programName = nullptr;
    bool isVertical = false;
};

struct Taps {
    float factors[kMaxTapCount];
    ZDRVector2 offsets[kMaxTapCount];
    int count;
};

} // namespace

// Weights texel k by exp(-k² / 2d²) and folds texels k and k + 1 into one tap, so 21 taps cover 41
// texels. The direction holds one texel's size on one axis and 0 on the other, which turns
// distances in texels into texture coordinates.
static Taps makeTaps(double radius, const ZDRVector2& direction)
{
    Taps taps{{1}, {}, 1};
    double deviation = std::min(radius, kMaxDeviation);
    auto weightAt = [deviation](
                        double k) { return std::exp(-k * k / (2 * deviation * deviation)); };
    // Written as a negation so that a NaN radius also ends here, with the single middle tap of
    // weight 1 that leaves the picture as it is. A tiny deviation, such as 0.02, makes the
    // neighbour's weight underflow to 0.
    if (!(deviation > 0 && weightAt(1) > 0)) // a blur that has just begun, or none
        return taps;

    // Radius 10 gives 4 * 5 + 1 = 21 taps, reaching 20 texels or two deviations to either side;
    // radius 15 would give 33 and is held to 31. Limiting the radius to 100 first keeps a huge one
    // within the range of int. The count stays odd, so the loop, which adds two taps a round, ends
    // exactly on it.
    int count = std::min(4 * int(std::ceil(std::min(radius, 100.0) / 2)) + 1, kMaxTapCount);
    double total = 1;
    for (int k = 1; taps.count < count; k += 2) {
        double near = weightAt(k), far = weightAt(k + 1);
        // With both weights at 0 the division below would give NaN. At radius 0.05 this stops at k
        // = 3, leaving three taps.
        if (!(near > 0))
            break;
        // For deviation 1 the weights at 1 and 2 are about 0.607 and 0.135, so the tap lies at 1 +
        // 0.135 / 0.742 = 1.18 texels.
        double place = k + far / (near + far);
        for (double side : {1, -1}) {
            taps.factors[taps.count] = float(near + far);
            taps.offsets[taps.count++] = {side * place * direction.x, side * place * direction.y};
        }
        total += 2 * (near + far);
    }
    // Dividing by the sum makes the factors add up to 1, which keeps the brightness, however many
    // taps were made.
    for (int i = 0; i < taps.count; i++)
        taps.factors[i] = float(taps.factors[i] / total);
    return taps;
}

static void setUniforms(
    ZDRFXRenderPass* pass, ZDREngineContext* context, const ZDRFXUniforms& uniforms)
{
    ZDRVector2 texel = ZDRFXRenderPassGetTexelSize(pass, context, kZDRFramebufferColorSlot0Key);
    bool isVertical = static_cast<BlurStep*>(pass)->isVertical;
    Taps taps =
        makeTaps(pass->radius, isVertical ? ZDRVector2{0, texel.y} : ZDRVector2{texel.x, 0});
    uniforms.set(kInverseSize, texel);
    uniforms.set(kFactors, taps.factors, taps.count);
    uniforms.set(kOffsets, taps.offsets, taps.count);
    uniforms.set(kTapCount, taps.count);
}

static void setup(ZDRFXRenderPass* pass, ZDREngineContext*)
{
    static constexpr ZDRFXRenderPassStepInfo::Uniform kUniforms[] = {{"textureSampler0"_hb, 1},
        {"textureSampler1"_hb, 2}, {"u_invPixelSize"_hb, kInverseSize}, {"factors"_hb, kFactors},
        {"offsets"_hb, kOffsets}, {"n_sample"_hb, kTapCount}};
    auto step = static_cast<BlurStep*>(pass);
    HBString* vertexText = ZDRFXGLSLProgramGetVertexShaderSourceWithName(step->programName);
    HBString* text = ZDRFXGLSLProgramGetFragmentShaderSourceWithName(step->programName);
    HBRef<ZDRFXGLSLProgram> program;
    if (vertexText && text) {
        // The defines must precede the text that uses them. They size the arrays to what makeTaps
        // can fill and let one source serve both directions.
        auto fragmentText =
            HBStringCreateWithFormat("#define MAX_SAMPLE %d\n#define COMPONENT %@\n%@",
                kMaxTapCount, step->isVertical ? "y"_hb : "x"_hb, text);
        program = ZDRFXGLSLProgramCreateWithSources(vertexText, fragmentText.get());
        for (auto [name, index] : kUniforms)
            ZDRFXGLSLProgramSetUniformIndex(program, name, index);
    }
    ZDRFXRenderPassSetInput(pass, kZDRFXRenderPassProgramKey, program);
}

static bool execute(ZDRFXRenderPass* pass, ZDREngineContext* context, double)
{
    // The offsets fall between texels, so bilinear reading is what mixes the two neighbours;
    // nearest reading would give one of them the weight of both.
    return ZDRFXRenderPassDrawFullScreenQuad(
        pass, context, ZDRTextureSamplerBilinearNoAnisotropy(), setUniforms);
}

static HBRef<ZDRFXRenderPass> makeStep(HBRef<HBString> name, HBString* programName, bool isVertical)
{
    auto step = HBCreate<BlurStep>();
    step->name = std::move(name);
    step->programName = programName ? programName : "GaussianBlur"_hb;
    step->isVertical = isVertical;
    // The whole set is copied first, then two entries are replaced; the other way round the copy
    // would overwrite them.
    step->callbacks = kZDRFXRenderPassCopyCallbacks;
    step->callbacks.setup = setup;
    step->callbacks.execute = execute;
    return step;
}

HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateBlurStep(bool isVertical)
{
    return makeStep(nullptr, nullptr, isVertical);
}

static bool willExecute(ZDRFXRenderPass* pass, ZDREngineContext*, double)
{
    auto blur = static_cast<Blur*>(pass);
    // setUniforms reads the radius of the step, not of the outer pass, so a change to the latter
    // has to be handed down.
    for (ZDRFXRenderPass* step : {blur->horizontalStep.get(), blur->verticalStep.get()})
        ZDRFXRenderPassSetRadius(step, blur->radius);
    return true;
}

HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreate2PassesBlur(
    ZDRFXRenderGraph* graph, HBString* name, HBString* programName)
{
    auto blur = HBCreate<Blur>();
    blur->name = name ? name : "GaussianBlur"_hb;
    blur->radius = 10;
    blur->callbacks.willExecute = willExecute;
    blur->horizontalStep =
        makeStep(HBStringCreateWithFormat("%@ - horizontalPass", blur->name), programName, false);
    blur->verticalStep =
        makeStep(HBStringCreateWithFormat("%@ - verticalPass", blur->name), programName, true);

    HBString* color = kZDRFramebufferColorSlot0Key;
    ZDRFXRenderPassAddSubPass(blur, blur->verticalStep);
    ZDRFXRenderPassAddSubPass(blur, blur->horizontalStep);
    // The receiving pass comes first: the vertical step reads what the horizontal one has drawn.
    ZDRFXRenderGraphAddConnexion(graph, blur->verticalStep, color, blur->horizontalStep, color);
    ZDRFXRenderPassPublishInput(blur->horizontalStep, color, blur, color);
    ZDRFXRenderPassPublishOutput(blur->verticalStep, color, blur, color);
    return blur;
}
