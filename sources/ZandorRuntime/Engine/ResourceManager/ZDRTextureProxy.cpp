/*
 * Lets other code supply the texture at the time of drawing. A proxy keeps a source object and a
 * set of callbacks, and a request for the texture passes the source on to getTexture. Without that
 * callback the result is null.
 */
#include "ZandorRuntime/Engine/ResourceManager/ZDRTextureProxy.h"

#include "ZandorRuntime/Engine/ResourceManager/ZDRTexture.h"
#include "ZandorRuntime/Foundation/ZDRType.h"

constinit HBClass kZDRTextureProxyContextClass{
    .name = "ZDRTextureProxy",
    .base = &kZDRVRAMResourceContextClass,
    .create = HBCreateInstance<ZDRTextureProxy>,
};

uint32_t ZDRTextureProxyGetTypeID()
{
    return ZDRTypeRegister(kZDRTextureProxyContextClass);
}

HBRef<ZDRTextureProxy> ZDRTextureProxyCreate()
{
    return HBCreate<ZDRTextureProxy>();
}

void ZDRTextureProxySetCallbacks(ZDRTextureProxy* proxy, const ZDRTextureProxyCallbacks* callbacks)
{
    // The struct is copied, so the caller's may go after the call. Null clears both callbacks.
    proxy->callbacks = callbacks ? *callbacks : ZDRTextureProxyCallbacks{};
}

ZDRTextureProxyCallbacks* ZDRTextureProxyGetCallbacks(ZDRTextureProxy* proxy)
{
    // Points into the proxy: valid while it lives, and writing through it changes the proxy.
    return &proxy->callbacks;
}

void ZDRTextureProxySetSource(ZDRTextureProxy* proxy, HBObject* source)
{
    proxy->proxySource = source;
}

HBObject* ZDRTextureProxyGetSource(const ZDRTextureProxy* proxy)
{
    return proxy->proxySource;
}

HBRef<ZDRTexture> ZDRTextureProxyGetTexture(
    const ZDRTextureProxy* proxy, ZDREngineContext* context, ZDRTextureSampler* sampler)
{
    auto getTexture = proxy->callbacks.getTexture;
    return getTexture ? getTexture(context, proxy->proxySource, sampler) : nullptr;
}
