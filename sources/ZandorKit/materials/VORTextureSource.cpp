#include "ZandorKit/materials/VORTextureSource.h"

#include "ZandorRuntime/Animation/ZDRAnimationManager.h"
#include "ZandorRuntime/Core/ZDRResourceCache.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/Engine/FX/ZDRRenderTarget.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRFramebuffer.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRImageProxy.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRTexture.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRTextureProxy.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"

#include <cmath>
#include <epoxy/gl.h>

static constinit HBClass textureDelegateSourceClass{.name = "VORTextureDelegateSource"};

// The contents in one GL context. Only for the thread that draws.
struct VORTextureDelegateSource : HBObject {
    static constexpr HBClass& kClass = textureDelegateSourceClass;

    HBRef<VORProceduralContents> contents;
    HBRef<ZDRFramebuffer> framebuffer;
    ZDRVector2 size;
    double lastUpdate = NAN; // none yet
    double nextUpdate = 0;

    HBRef<ZDRTexture> texture(ZDREngineContext* context, const ZDRTextureSampler* sampler);
    void cleanup(ZDRRendererContext* renderer);

private:
    bool prepareFramebuffer(ZDRRendererContext* renderer);
    bool needsUpdate(double time);
};

void VORTextureDelegateSource::cleanup(ZDRRendererContext* renderer)
{
    if (framebuffer)
        ZDRRendererContextDeleteFramebuffer(renderer, framebuffer);
    framebuffer = nullptr;
    lastUpdate = NAN;
}

bool VORTextureDelegateSource::prepareFramebuffer(ZDRRendererContext* renderer)
{
    ZDRVector2 wanted = contents->contentSize();
    if (!(wanted.x > 0 && wanted.y > 0))
        return false;
    if (framebuffer && wanted == size)
        return true;
    cleanup(renderer);
    size = wanted;
    framebuffer = ZDRFramebufferCreate();
    ZDRFramebufferSetSize(framebuffer, std::ceil(size.x), std::ceil(size.y));
    ZDRFramebufferAddRenderTarget(framebuffer, kZDRFramebufferColorSlot0Key,
        ZDRRenderTargetCreate(kZDRRenderBufferTypeColor, kZDRBaseTypeChar, true).get());
    if (!ZDRRendererContextSetupFramebuffer(renderer, framebuffer))
        cleanup(renderer);
    return framebuffer != nullptr;
}

bool VORTextureDelegateSource::needsUpdate(double time)
{
    if (std::isnan(lastUpdate))
        return true;
    return time != lastUpdate && (time > nextUpdate || contents->needsUpdate());
}

HBRef<ZDRTexture> VORTextureDelegateSource::texture(
    ZDREngineContext* context, const ZDRTextureSampler* sampler)
{
    ZDRRendererContext* renderer = context->rendererContext;
    if (!prepareFramebuffer(renderer))
        return nullptr;
    const ZDRAnimationManager* animations =
        context->scene ? ZDRSceneGetAnimationManager(context->scene) : nullptr;
    double time = animations ? ZDRAnimationManagerGetSystemTime(animations) : context->systemTime;
    HBRef<ZDRTexture> texture =
        ZDRFramebufferGetTextureWithSlot(framebuffer, kZDRFramebufferColorSlot0Key);
    if (!needsUpdate(time))
        return texture;

    ZDRRendererContextBindFramebuffer(renderer, framebuffer);
    glViewport(0, 0, GLsizei(std::ceil(size.x)), GLsizei(std::ceil(size.y)));
    contents->drawInContext(renderer->glContext, time);
    ZDRRendererContextUnbindFramebuffer(renderer);
    if (ZDRTextureSamplerUseMipmaps(sampler) && texture) {
        glBindTexture(texture->targetMode, GLuint(texture->name));
        glGenerateMipmap(texture->targetMode);
        glBindTexture(texture->targetMode, 0);
    }
    lastUpdate = time;
    nextUpdate = time + contents->nextFrameTime();
    return texture;
}

// The runtime's side

static HBRef<ZDRTexture> getTexture(
    ZDREngineContext* context, HBObject* source, ZDRTextureSampler* sampler)
{
    return static_cast<VORTextureDelegateSource*>(source)->texture(context, sampler);
}

static void cleanup(ZDRRendererContext* renderer, HBObject* source)
{
    static_cast<VORTextureDelegateSource*>(source)->cleanup(renderer);
}

static HBRef<ZDRTextureProxy> copyTextureProxy(
    ZDRRendererContext*, ZDRTextureSampler*, HBObject* contents)
{
    static constexpr ZDRTextureProxyCallbacks callbacks{getTexture, cleanup};
    auto source = HBCreate<VORTextureDelegateSource>();
    source->contents = static_cast<VORProceduralContents*>(contents);
    auto proxy = ZDRTextureProxyCreate();
    ZDRTextureProxySetSource(proxy, source);
    ZDRTextureProxySetCallbacks(proxy, &callbacks);
    return proxy;
}

static bool isOpaque(HBObject* contents, HBObject*)
{
    return static_cast<VORProceduralContents*>(contents)->isOpaque();
}

static bool isPremultiplied(HBObject*)
{
    return true;
}

HBRef<ZDRImageProxy> VORImageProxyForContents(const HBRef<VORProceduralContents>& contents)
{
    ZDRResourceCache* cache = ZDRResourceCacheGetSharedInstance();
    if (auto known = HBCast<ZDRImageProxy>(ZDRResourceCacheGetResource(cache, contents)))
        return known;
    auto proxy = ZDRImageProxyCreate();
    ZDRImageProxySetSource(proxy, contents);
    ZDRImageProxySetCallbacks(proxy, {copyTextureProxy, isOpaque, isPremultiplied});
    ZDRResourceCacheAddResource(cache, contents, proxy);
    return proxy;
}
