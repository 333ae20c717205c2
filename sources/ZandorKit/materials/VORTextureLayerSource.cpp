#include "Host/Base/HBClock.h"
#include "Host/Base/HBNotificationCenter.h"
#include "ZandorKit/context/VORLayerInternal.h"
#include "ZandorKit/materials/VORTextureSourceInternal.h"
#include "ZandorKit/utils/VORConversions.h"
#include "ZandorRuntime/Core/ZDRNotificationCenter.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"

#include <algorithm>
#include <cmath>
#include <epoxy/gl.h>

static constinit HBClass layerSourceClass{
    .name = "VORTextureLayerSource", .base = &kVORTextureSourceClass};

namespace {

// A layer as a texture. A renderer of its own draws it while the frame around it waits.
struct LayerSource : VORTextureSource {
    static constexpr HBClass& kClass = layerSourceClass;

    explicit LayerSource(const HBRef<VORLayer>& layer);
    ~LayerSource();

    HBRef<ZDRTexture> texture(ZDREngineContext* context, const ZDRTextureSampler* sampler) override;
    void cleanup(ZDRRendererContext* context) override;

private:
    void hearOfLayer();
    void rememberScene(ZDRScene* scene);
    bool tryToDraw(ZDREngineContext* context, double time);
    void draw(ZDREngineContext* context, const HBRef<VORScene>& scene, double time);

    const HBRef<VORLayer> layer;
    HBRef<VORRenderer> renderer;
    bool isDrawing = false; // what the layer shows may show the layer
    // The first two in the time of the frames around it, the last one on the clock.
    double lastUpdate = NAN;
    double nextUpdate = INFINITY;
    double nextFrameTime = INFINITY;

    std::atomic<bool> isOutdated = true;
    HBMutex mutex{"scenes that show a layer"};
    std::vector<HBWeak<ZDRScene>> scenes;
};

} // namespace

HBRef<VORTextureSource> VORTextureLayerSourceCreate(const HBRef<VORLayer>& layer)
{
    return HBCreate<LayerSource>(layer);
}

LayerSource::LayerSource(const HBRef<VORLayer>& layer)
    : layer(layer)
{
    auto hear = [](HBNotificationCenter*, HBObject* source, HBString*, const void*, HBObject*) {
        static_cast<LayerSource*>(source)->hearOfLayer();
    };
    HBNotificationAddObserver(this, hear, kVORNeedsDisplayNotification, layer);
}

LayerSource::~LayerSource()
{
    HBNotificationRemoveObserver(this, nullptr, nullptr);
}

// Changes

// Views that show the layer draw again. To tell them once is enough until they have: the layer may
// be in the very scene that it shows.
void LayerSource::hearOfLayer()
{
    if (isOutdated.exchange(true))
        return;
    std::vector<HBRef<ZDRScene>> shown;
    {
        std::lock_guard lock(mutex);
        for (const auto& scene : scenes)
            shown.push_back(scene.get());
    }
    for (const auto& scene : shown) {
        if (scene)
            HBNotificationPost(kZDRSceneDidUpdateNotification, scene);
    }
}

void LayerSource::rememberScene(ZDRScene* scene)
{
    std::lock_guard lock(mutex);
    std::erase_if(scenes, [](const auto& known) { return !known.get(); });
    if (std::ranges::none_of(scenes, [=](const auto& known) { return known.get() == scene; }))
        scenes.push_back(HBWeak(scene));
}

// Frames

void LayerSource::cleanup(ZDRRendererContext* context)
{
    VORTextureSource::cleanup(context);
    renderer = nullptr;
    lastUpdate = NAN;
    isOutdated = true;
}

HBRef<ZDRTexture> LayerSource::texture(ZDREngineContext* context, const ZDRTextureSampler* sampler)
{
    rememberScene(context->scene);
    if (!isDrawing && !prepareFramebuffer(context->rendererContext, layer->drawableSize()))
        return nullptr;
    double time = VORTextureSourceTime(context);
    bool isDue = isDrawing || isOutdated || (time != lastUpdate && time >= nextUpdate);
    if (isDue && tryToDraw(context, time))
        updateMipmaps(sampler);
    else if (isDue)
        nextFrameTime = HBClockNow(); // the last picture stays until then
    ZDREngineContextSetNextFrameTime(context, nextFrameTime);
    return std::isnan(lastUpdate) ? nullptr : presentTexture();
}

// Another thread may draw what shows this, while it waits for the scene around this one. So nobody
// waits for a scene in a scene.
bool LayerSource::tryToDraw(ZDREngineContext* context, double time)
{
    auto shown = layer->scene();
    auto scene = shown ? shown->sceneRef() : nullptr;
    if (isDrawing || (scene && !ZDRSceneTryLock(scene)))
        return false;
    isDrawing = true;
    isOutdated = false;
    draw(context, shown, time);
    isDrawing = false;
    if (scene)
        ZDRSceneUnlock(scene);
    return true;
}

// Rows of textures come from the top.
static void copyUpsideDown(ZDRFramebuffer* from, ZDRFramebuffer* to, const ZDRVector2& size)
{
    auto width = GLint(size.x), height = GLint(size.y);
    glDisable(GL_SCISSOR_TEST);
    glBindFramebuffer(GL_READ_FRAMEBUFFER, ZDRFramebufferGetFBO(from));
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, ZDRFramebufferGetFBO(to));
    glBlitFramebuffer(0, 0, width, height, 0, height, width, 0, GL_COLOR_BUFFER_BIT, GL_NEAREST);
}

void LayerSource::draw(ZDREngineContext* context, const HBRef<VORScene>& scene, double time)
{
    ZDRVector2 whole = {std::ceil(size.x), std::ceil(size.y)};
    bool isNew = !renderer;
    if (isNew)
        renderer = HBCreate<VORRenderer>(nullptr, true);
    auto& own = VORRendererReserved::of(renderer);
    // Nobody else has it, so that this never waits. Locks that come later are held already.
    std::unique_lock lock(own.mutex, std::try_to_lock);
    if (isNew)
        own.initializeOffscreen(whole, context->rendererContext->glContext,
            HBDictionaryCreate({{VORRendererOffscreenSampleCount,
                HBNumberCreate(VORMultisamplingDefaultSampleCount())}}));
    if (!own.offscreenFramebuffer)
        return;
    own.engineContext()->sceneHasChanged = true;
    own.engineContext()->rendererContext->drawsTexture = true;
    // Whoever draws the layer by itself may hold its renderer's lock and wait for the scene. So
    // that lock isn't taken here. The layer may just get another scene.
    auto& shown = VORRendererReserved::of(layer->renderer());
    shown.advanceClock(time);
    own.follow(shown, scene, time);
    VORRendererFrame frame = VORLayerReserved::of(layer).drawWith(own, whole);
    copyUpsideDown(own.offscreenFramebuffer, framebuffer, whole);
    ZDRRendererContextUnbindFramebuffer(own.engineContext()->rendererContext);

    auto around = static_cast<VORRenderer*>(ZDREngineContextGetUserInfo(context));
    if (around)
        std::ranges::move(frame.animations,
            std::back_inserter(VORRendererReserved::of(around).animationsOfLayers));
    nextFrameTime = layer->isPlaying() ? HBClockNow() : renderer->nextFrameTime();
    lastUpdate = time;
    nextUpdate = time + std::max(nextFrameTime - HBClockNow(), 0.0);
}
