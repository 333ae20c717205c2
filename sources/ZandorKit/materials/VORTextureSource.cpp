/*
 * Lets an application's drawing or a layer serve as a texture. Each gets an image proxy from the
 * resource cache, and that makes texture proxies around a VORTextureSource. For a frame the
 * runtime calls texture on the source, which prepares its framebuffer, draws when an update is due
 * and returns the color texture. DelegateSource does this for procedural contents; layers have a
 * source of their own that shares the framebuffer and mipmap steps of the base. After cleanup, the
 * next call sets up a framebuffer and draws again.
 */
#include "ZandorKit/materials/VORTextureSourceInternal.h"

#include "ZandorRuntime/Animation/ZDRAnimationManager.h"
#include "ZandorRuntime/Core/ZDRResourceCache.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRImageProxy.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRTextureProxy.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"

#include <cmath>
#include <epoxy/gl.h>

constinit HBClass kVORTextureSourceClass{.name = "VORTextureSource"};

void VORTextureSource::cleanup(ZDRRendererContext* renderer)
{
    ZDRRendererContextDropFramebuffer(renderer, framebuffer);
}

bool VORTextureSource::prepareFramebuffer(ZDRRendererContext* renderer, const ZDRVector2& wanted)
{
    // Put as a negation so that NaN is refused along with zero and negative sizes.
    if (!(wanted.x > 0 && wanted.y > 0))
        return false;
    if (framebuffer && wanted == size)
        return true;
    // This is virtual, so a subclass also forgets its last update here and draws into the new
    // framebuffer instead of showing it empty.
    cleanup(renderer);
    size = wanted;
    // Only the framebuffer is rounded up: 100.2 by 50 gives 101 by 50. size keeps 100.2, so that
    // the same wish next time counts as equal and nothing is rebuilt.
    framebuffer =
        ZDRFramebufferCreateWithSize({std::ceil(size.x), std::ceil(size.y)}, kZDRBaseTypeChar);
    // A failed setup leaves no framebuffer behind, so the result is false and the next call tries
    // again.
    if (!ZDRRendererContextSetupFramebuffer(renderer, framebuffer))
        cleanup(renderer);
    return framebuffer != nullptr;
}

HBRef<ZDRTexture> VORTextureSource::presentTexture() const
{
    return ZDRFramebufferGetTextureWithSlot(framebuffer, kZDRFramebufferColorSlot0Key);
}

void VORTextureSource::updateMipmaps(const ZDRTextureSampler* sampler) const
{
    auto texture = presentTexture();
    if (!texture || !ZDRTextureSamplerUseMipmaps(sampler))
        return;
    glBindTexture(texture->targetMode, GLuint(texture->name));
    glGenerateMipmap(texture->targetMode);
    glBindTexture(texture->targetMode, 0);
}

double VORTextureSourceTime(const ZDREngineContext* context)
{
    // The scene's animation time comes first, so that contents keep step with the animations
    // around them. The context's own time serves when there is no scene or manager.
    const ZDRAnimationManager* animations =
        context->scene ? ZDRSceneGetAnimationManager(context->scene) : nullptr;
    return animations ? ZDRAnimationManagerGetSystemTime(animations) : context->systemTime;
}

// Of the application

namespace {

struct DelegateSource : VORTextureSource {
    explicit DelegateSource(const HBRef<VORProceduralContents>& contents)
        : contents(contents)
    {
    }

    HBRef<ZDRTexture> texture(ZDREngineContext* context, const ZDRTextureSampler* sampler) override;
    void cleanup(ZDRRendererContext* renderer) override;

private:
    bool needsUpdate(double time) const;

    const HBRef<VORProceduralContents> contents;
    double lastUpdate = NAN; // none yet
    double nextUpdate = 0;
};

} // namespace

void DelegateSource::cleanup(ZDRRendererContext* renderer)
{
    VORTextureSource::cleanup(renderer);
    lastUpdate = NAN;
}

bool DelegateSource::needsUpdate(double time) const
{
    // Has to come first: after a cleanup nextUpdate may still lie ahead, though there is no
    // picture to show until then.
    if (std::isnan(lastUpdate))
        return true;
    // One time is drawn once, even if the contents ask for more. After a picture at 2.0 with an
    // interval of 0.5, the time 2.5 isn't late enough by itself, but anything after it is.
    return time != lastUpdate && (time > nextUpdate || contents->needsUpdate());
}

HBRef<ZDRTexture> DelegateSource::texture(
    ZDREngineContext* context, const ZDRTextureSampler* sampler)
{
    ZDRRendererContext* renderer = context->rendererContext;
    if (!prepareFramebuffer(renderer, contents->contentSize()))
        return nullptr;
    double time = VORTextureSourceTime(context);
    if (!needsUpdate(time))
        return presentTexture();

    ZDRRendererContextBindFramebuffer(renderer, framebuffer);
    contents->drawInContext(renderer->glContext, time);
    ZDRRendererContextUnbindFramebuffer(renderer);
    // Needs the finished picture, since the smaller levels are computed from it.
    updateMipmaps(sampler);
    lastUpdate = time;
    // The contents give an interval, not a point in time. If it is infinite, only their
    // needsUpdate brings another picture.
    nextUpdate = time + contents->nextFrameTime();
    return presentTexture();
}

// The runtime's side

static HBRef<ZDRTexture> getTexture(
    ZDREngineContext* context, HBObject* source, ZDRTextureSampler* sampler)
{
    return static_cast<VORTextureSource*>(source)->texture(context, sampler);
}

static void cleanup(ZDRRendererContext* renderer, HBObject* source)
{
    static_cast<VORTextureSource*>(source)->cleanup(renderer);
}

static HBRef<ZDRTextureProxy> createTextureProxy(const HBRef<VORTextureSource>& source)
{
    // Static, because the proxy gets its address and uses it after this function has returned.
    static constexpr ZDRTextureProxyCallbacks callbacks{getTexture, cleanup};
    auto proxy = ZDRTextureProxyCreate();
    ZDRTextureProxySetSource(proxy, source);
    ZDRTextureProxySetCallbacks(proxy, &callbacks);
    return proxy;
}

static bool isPremultiplied(HBObject*)
{
    return true;
}

// The contents are those of a slot, and there is one proxy for them.
static HBRef<ZDRImageProxy> proxyFor(HBObject* contents, const ZDRImageProxyCallbacks& callbacks)
{
    ZDRResourceCache* cache = ZDRResourceCacheGetSharedInstance();
    if (auto known = HBCast<ZDRImageProxy>(ZDRResourceCacheGetResource(cache, contents)))
        return known;
    auto proxy = ZDRImageProxyCreate();
    ZDRImageProxySetSource(proxy, contents);
    ZDRImageProxySetCallbacks(proxy, callbacks);
    ZDRResourceCacheAddResource(cache, contents, proxy);
    return proxy;
}

HBRef<ZDRImageProxy> VORImageProxyForContents(const HBRef<VORProceduralContents>& contents)
{
    return proxyFor(contents,
        {[](ZDRRendererContext*, ZDRTextureSampler*, HBObject* contents) {
             // Each call makes a new source, so each texture proxy has its own framebuffer and
             // update times. The cast fits because proxyFor made these contents the proxy's
             // source.
             return createTextureProxy(
                 HBCreate<DelegateSource>(static_cast<VORProceduralContents*>(contents)));
         },
            [](HBObject* contents, HBObject*) {
                return static_cast<VORProceduralContents*>(contents)->isOpaque();
            },
            isPremultiplied});
}

HBRef<ZDRImageProxy> VORImageProxyForLayer(const HBRef<VORLayer>& layer)
{
    return proxyFor(layer,
        {[](ZDRRendererContext*, ZDRTextureSampler*, HBObject* layer) {
             return createTextureProxy(VORTextureLayerSourceCreate(static_cast<VORLayer*>(layer)));
         },
            [](HBObject* layer, HBObject*) { return static_cast<VORLayer*>(layer)->isOpaque(); },
            isPremultiplied});
}
