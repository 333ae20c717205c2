/*
 * Runs a picture through a list of image filters on the GPU, one full-screen step at a time, each
 * step reading the last framebuffer and drawing into another. The framebuffers come from a pool in
 * an object that the FX context keeps: binding takes or makes one, freeing only marks it as
 * reusable, and deleting the targets empties the pool. Along with the picture goes the area that
 * it covers, which a blur widens and a crop cuts, so that each step draws no more than it has to.
 * The pass at the end puts a single blur with its own radius on the same path.
 */
#include "ZandorRuntime/Engine/FX/passes/ZDRFXImageFilters.h"

#include "Host/Filters/HFFilter.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/Engine/FX/ZDRFXContext.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXRenderPassGaussianBlur.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXRenderPassStep.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>
#include <cmath>
#include <epoxy/gl.h>

constinit HBClass kZDRFXImageFiltersContextClass{
    .name = "ZDRFXImageFilters",
    .create = HBCreateInstance<ZDRFXImageFilters>,
};

static constexpr ZDRFXRenderPassStepInfo::Uniform kUniforms[] = {{"textureSampler0"_hb, 1}};
static constexpr ZDRFXRenderPassStepInfo kCopy{
    .name = "Crop"_hb, .programName = "CopyTexture2D"_hb, .uniforms = kUniforms};
static constexpr ZDRFXRenderPassStepInfo kInvert{
    .name = "ColorInvert"_hb, .programName = "ColorInvert"_hb, .uniforms = kUniforms};

ZDRFXImageFilters* ZDRFXImageFiltersGetShared(ZDREngineContext* context)
{
    ZDRFXContext* fxContext = ZDREngineContextGetFXContext(context);
    // Made at the first call and set up at once, because the filters execute these steps directly.
    if (!fxContext->imageFilterContext) {
        auto filters = HBCreate<ZDRFXImageFilters>();
        filters->copy = ZDRFXRenderPassCreateStep(&kCopy);
        filters->invert = ZDRFXRenderPassCreateStep(&kInvert);
        for (bool isVertical : {false, true})
            filters->blurSteps[isVertical] = ZDRFXRenderPassCreateBlurStep(isVertical);
        for (ZDRFXRenderPass* step : {filters->copy.get(), filters->invert.get(),
                 filters->blurSteps[0].get(), filters->blurSteps[1].get()})
            ZDRFXRenderPassSetup(step, context);
        fxContext->imageFilterContext = filters;
    }
    return static_cast<ZDRFXImageFilters*>(fxContext->imageFilterContext.get());
}

// Framebuffers

void ZDRFXImageFiltersDeleteTargets(ZDRFXImageFilters* filters, ZDREngineContext* context)
{
    // Targets that are still taken go as well, so no framebuffer from ZDRFXImageFiltersBindTarget
    // may be used after this.
    for (const auto& target : filters->targets)
        ZDRRendererContextDeleteFramebuffer(
            ZDREngineContextGetRendererContext(context), target.framebuffer);
    filters->targets.clear();
}

static HBRef<ZDRFramebuffer> makeFramebuffer(
    ZDREngineContext* context, const ZDRVector2& size, bool hasDepth, uint32_t sampleCount)
{
    auto framebuffer = ZDRFramebufferCreateWithSize(size, 0, sampleCount);
    // With fewer than two samples the depth goes to a texture, which a later step can read.
    // Multisampled depth goes to a renderbuffer and has to be resolved into another target first.
    if (hasDepth)
        ZDRFramebufferAddRenderTarget(framebuffer, kZDRFramebufferDepthSlot0Key,
            ZDRRenderTargetCreate(kZDRRenderBufferTypeDepth, 0, sampleCount < 2).get());
    ZDRRendererContextSetupFramebuffer(ZDREngineContextGetRendererContext(context), framebuffer);
    return framebuffer;
}

static ZDRFramebuffer* takeTarget(
    ZDREngineContext* context, const ZDRVector2& size, bool hasDepth, uint32_t sampleCount)
{
    auto& targets = ZDRFXImageFiltersGetShared(context)->targets;
    // Size, depth and sample count must match exactly. A picture of a new size therefore adds to
    // the pool, which shrinks only when all targets are deleted.
    for (auto& target : targets) {
        const ZDRFramebuffer* framebuffer = target.framebuffer;
        if (target.isTaken || target.hasDepth != hasDepth || framebuffer->samples != sampleCount
            || framebuffer->width != size.x || framebuffer->height != size.y)
            continue;
        target.isTaken = true;
        return target.framebuffer;
    }
    // Callers get the framebuffer and not the pool's entry, since entries move when the vector
    // grows.
    targets.push_back({makeFramebuffer(context, size, hasDepth, sampleCount), hasDepth, true});
    return targets.back().framebuffer;
}

ZDRFramebuffer* ZDRFXImageFiltersBindTarget(
    ZDREngineContext* context, const ZDRVector2& size, bool hasDepth, uint32_t sampleCount)
{
    ZDRRendererContext* renderer = ZDREngineContextGetRendererContext(context);
    ZDRFramebuffer* target = takeTarget(context, size, hasDepth, sampleCount);
    ZDRRendererContextBindFramebuffer(renderer, target);
    // GL clears depth only while depth writes are on. With them off, a reused target would keep
    // the depths of the picture before.
    ZDRRendererContextSetEnableWriteToDepth(renderer, true);
    ZDRRendererContextClearFramebuffer(renderer);
    return target;
}

void ZDRFXImageFiltersUnbindTarget(ZDREngineContext* context)
{
    ZDRRendererContextUnbindFramebuffer(ZDREngineContextGetRendererContext(context));
}

void ZDRFXImageFiltersFreeTarget(ZDREngineContext* context, ZDRFramebuffer* framebuffer)
{
    // Only the mark changes: the pixels stay until the target is taken and cleared again. A
    // framebuffer that isn't in the pool is passed over, and freeing one twice does no more than
    // freeing it once.
    for (auto& target : ZDRFXImageFiltersGetShared(context)->targets) {
        if (target.framebuffer == framebuffer)
            target.isTaken = false;
    }
}

// Filters

static constexpr double kMaxRadius = 100, kMaxDeviation = 14; // of a filter, and of one blur

static double radiusOf(const HFFilter* filter, double scale)
{
    // The limit applies before the scale: a radius of 150 at scale 2 gives 200 pixels, not 100.
    // Zero, negative and NaN radii all give 0.
    double radius = filter->number("radius"_hb);
    return radius > 0 ? std::min(radius, kMaxRadius) * scale : 0;
}

// Cuts the area to a rectangle given in the filter's own pixels. When the two don't meet, the
// result is reversed: (0, 0, 50, 50) cut to x = 60, y = 0 and 10 by 10 gives (60, 0, 50, 10).
// Users have to test for that.
static ZDRVector4 crop(const ZDRVector4& area, const HGRect& r, double scale = 1)
{
    return {std::max(area.x, r.x * scale), std::max(area.y, r.y * scale),
        std::min(area.z, (r.x + r.width) * scale), std::min(area.w, (r.y + r.height) * scale)};
}

static ZDRVector4 grow(const HFFilter* filter, const ZDRVector4& area, double scale)
{
    double reach = 0;
    switch (filter->kind) {
    case HFFilterKind::GaussianBlur:
        // The radius serves as a standard deviation, beyond three of which a Gaussian is next to
        // nothing. Radius 10 at scale 1 reaches 33 pixels to each side.
        reach = std::ceil(3 * radiusOf(filter, scale)) + 3;
        break;
    case HFFilterKind::Crop:
        return crop(area, filter->rectangle("rectangle"_hb), scale);
    case HFFilterKind::ColorInvert:
        break;
    }
    return {area.x - reach, area.y - reach, area.z + reach, area.w + reach};
}

ZDRVector4 ZDRFXImageFiltersGrowArea(const HBArray* filters, ZDRVector4 area, double scale)
{
    // The order counts: a crop after a blur cuts off what the blur has added, while a blur after a
    // crop spreads beyond the crop's edge.
    for (int64_t i = 0; i < filters->count(); i++) {
        if (auto filter = filters->at<HFFilter>(i))
            area = grow(filter, area, scale);
    }
    return area;
}

static ZDRFramebuffer* runStep(ZDREngineContext* context, ZDRFXRenderPass* step,
    ZDRFramebuffer* source, const ZDRVector4& area)
{
    ZDRVector2 size;
    ZDRFramebufferGetSize(source, &size.x, &size.y);
    ZDRFramebuffer* result = ZDRFXImageFiltersBindTarget(context, size);
    ZDRVector4 visible = crop(area, {0, 0, size.x, size.y});
    // An area that is empty or lies outside leaves the result cleared. It also must not reach
    // glScissor, which refuses negative sizes.
    if (visible.x < visible.z && visible.y < visible.w) {
        auto x = GLint(std::floor(visible.x)), y = GLint(std::floor(visible.y));
        GLint box[4]; // the program's, which the core profile doesn't keep
        glGetIntegerv(GL_SCISSOR_BOX, box);
        glEnable(GL_SCISSOR_TEST);
        // Rounded outwards so that pixels covered in part are drawn: from 1.5 to 3.2 the box
        // starts at 1 and is 3 wide.
        glScissor(x, y, GLint(std::ceil(visible.z)) - x, GLint(std::ceil(visible.w)) - y);
        ZDRFXRenderPassSetInput(step, kZDRFramebufferColorSlot0Key,
            ZDRFramebufferGetTextureWithSlot(source, kZDRFramebufferColorSlot0Key));
        ZDRFXRenderPassExecute(step, context, 0);
        // The step is shared and outlives this picture, so it must not hold on to the texture.
        ZDRFXRenderPassSetInput(step, kZDRFramebufferColorSlot0Key, nullptr);
        glDisable(GL_SCISSOR_TEST);
        glScissor(box[0], box[1], box[2], box[3]);
    }
    ZDRFXImageFiltersUnbindTarget(context);
    return result;
}

namespace {

// The picture so far. What came before it serves again, but for the source.
class Picture {
public:
    Picture(ZDREngineContext* context, ZDRFramebuffer* source)
        : context(context)
        , source(source)
        , last(source)
    {
    }
    void run(ZDRFXRenderPass* step, const ZDRVector4& area)
    {
        // The last target is freed only after the step has read it; freed earlier, it could be
        // taken as the step's own output. A long chain thus alternates between two targets. The
        // source stays taken, as it belongs to the caller.
        ZDRFramebuffer* next = runStep(context, step, last, area);
        if (last != source)
            ZDRFXImageFiltersFreeTarget(context, last);
        last = next;
    }
    ZDRFramebuffer* target() const { return last; }

private:
    ZDREngineContext* const context;
    ZDRFramebuffer* const source;
    ZDRFramebuffer* last;
};

} // namespace

// Blurred n times by r / √n, a picture is blurred by r.
static void blur(
    const ZDRFXImageFilters* shared, double radius, const ZDRVector4& area, Picture* picture)
{
    // Variances add up, so the number of rounds grows with the square of the radius: 28 is (28 /
    // 14)² = 4 rounds of 14 each, every round along the rows and then the columns. A radius of 0
    // still makes one round, which keeps the division below defined.
    double count = std::max(1.0, std::ceil(std::pow(radius / kMaxDeviation, 2)));
    for (int i = 0; i < int(count); i++) {
        for (const auto& step : shared->blurSteps) {
            ZDRFXRenderPassSetRadius(step, float(radius / std::sqrt(count)));
            picture->run(step, area);
        }
    }
}

ZDRFramebuffer* ZDRFXImageFiltersApply(ZDREngineContext* context, const HBArray* filters,
    ZDRFramebuffer* source, const ZDRVector4& area, double scale)
{
    const ZDRFXImageFilters* shared = ZDRFXImageFiltersGetShared(context);
    ZDRVector4 reached = area;
    Picture picture(context, source);
    for (int64_t i = 0; i < filters->count(); i++) {
        HBRef<HFFilter> filter = filters->at<HFFilter>(i);
        if (!filter)
            continue;
        // Grown filter by filter as in ZDRFXImageFiltersGrowArea, so the caller passes the area of
        // the unfiltered picture. One that is already grown would be grown twice.
        reached = grow(filter, reached, scale);
        switch (filter->kind) {
        case HFFilterKind::GaussianBlur:
            blur(shared, radiusOf(filter, scale), reached, &picture);
            break;
        case HFFilterKind::Crop:
            picture.run(shared->copy, reached);
            break;
        case HFFilterKind::ColorInvert:
            picture.run(shared->invert, reached);
            break;
        }
    }
    return picture.target();
}

// A pass that draws one filter

namespace {

struct FilterPass : ZDRFXRenderPass {
    HBRef<HFFilter> filter;
};

} // namespace

// Draws into whatever framebuffer is bound: in executeFilter first the source target, then, after
// the unbind, the output of the pass.
static void copyTexture(ZDREngineContext* context, HBObject* texture)
{
    ZDRFXRenderPass* copy = ZDRFXImageFiltersGetShared(context)->copy;
    ZDRFXRenderPassSetInput(copy, kZDRFramebufferColorSlot0Key, texture);
    ZDRFXRenderPassExecute(copy, context, 0);
    ZDRFXRenderPassSetInput(copy, kZDRFramebufferColorSlot0Key, nullptr);
}

static bool executeFilter(ZDRFXRenderPass* pass, ZDREngineContext* context, double)
{
    auto input = HBCast<ZDRTexture>(ZDRFXRenderPassGetInput(pass, kZDRFramebufferColorSlot0Key));
    if (!input) {
        ZDRLogErr("no input in HFGaussianBlur pass");
        return false;
    }
    HFFilter* filter = static_cast<FilterPass*>(pass)->filter;
    // The pass's radius replaces the filter's at each run, so a value set on the filter itself
    // doesn't last.
    filter->setValue(pass->radius, "radius"_hb);
    // The filters read framebuffers, while the input is a bare texture, so it is copied into a
    // target of its size first.
    ZDRFramebuffer* source = ZDRFXImageFiltersBindTarget(context, {input->width, input->height});
    copyTexture(context, input);
    ZDRFXImageFiltersUnbindTarget(context);
    ZDRFramebuffer* result = ZDRFXImageFiltersApply(
        context, HBArrayCreate({filter}).get(), source, {0, 0, input->width, input->height});
    copyTexture(context, ZDRFramebufferGetTextureWithSlot(result, kZDRFramebufferColorSlot0Key));
    for (ZDRFramebuffer* target : {source, result})
        ZDRFXImageFiltersFreeTarget(context, target);
    return true;
}

HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateHFGaussianBlur()
{
    auto pass = HBCreate<FilterPass>();
    pass->name = "HFGaussianBlur"_hb;
    pass->radius = 10;
    pass->filter = HFFilterCreate("GaussianBlur"_hb);
    pass->callbacks.execute = executeFilter;
    pass->callbacks.copyRequiredOutputTargetSlots =
        kZDRFXRenderPassCopyCallbacks.copyRequiredOutputTargetSlots;
    return pass;
}
