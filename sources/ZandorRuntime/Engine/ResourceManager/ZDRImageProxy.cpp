/*
 * Lets an application supply an image through callbacks: the proxy keeps a set of functions and a
 * source object, and each query is passed on to the matching function together with that source.
 * Callbacks and source are set after creation; a query without its callback falls back to null or
 * true.
 */
#include "ZandorRuntime/Engine/ResourceManager/ZDRImageProxy.h"

#include "Host/Base/HBFormat.h"
#include "ZandorRuntime/Core/ZDRNotificationCenter.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRTextureProxy.h"

static void finalize(HBObject* object)
{
    // Observers such as the resource manager key their tables by this address, so they must hear
    // of the death before the address can be used again.
    ZDRNotificationCenterPostWillDie(kZDRNotificationImageProxyWillDie, object);
}

static HBRef<HBString> copyDescription(const HBObject* proxy)
{
    return HBStringCreateWithFormat("<ZDRImageProxy %p>", static_cast<const void*>(proxy));
}

constinit HBClass kZDRImageProxyContextClass{
    .name = "ZDRImageProxy",
    .create = HBCreateInstance<ZDRImageProxy>,
    .finalize = finalize,
    .copyDescription = copyDescription,
};

uint32_t ZDRImageProxyGetTypeID()
{
    return ZDRTypeRegister(kZDRImageProxyContextClass);
}

HBRef<ZDRImageProxy> ZDRImageProxyCreate()
{
    return HBCreate<ZDRImageProxy>();
}

void ZDRImageProxySetCallbacks(ZDRImageProxy* proxy, const ZDRImageProxyCallbacks& callbacks)
{
    proxy->callbacks = callbacks;
}

void ZDRImageProxySetSource(ZDRImageProxy* proxy, HBObject* source)
{
    proxy->source = source;
}

HBObject* ZDRImageProxyGetSource(const ZDRImageProxy* proxy)
{
    return proxy->source;
}

HBRef<ZDRTextureProxy> ZDRImageProxyCopyTextureProxy(
    ZDRImageProxy* proxy, ZDRTextureSampler* sampler, ZDRRendererContext* context)
{
    // This callback takes the context first and the source last, unlike the other two, which begin
    // with the source.
    auto copy = proxy->callbacks.copyTextureProxy;
    return copy ? copy(context, sampler, proxy->source) : nullptr;
}

bool ZDRImageProxyIsOpaque(ZDRImageProxy* proxy, HBObject* argument)
{
    auto isOpaque = proxy->callbacks.isOpaque;
    return !isOpaque || isOpaque(proxy->source, argument);
}

bool ZDRImageProxyIsPremultiplied(ZDRImageProxy* proxy)
{
    auto isPremultiplied = proxy->callbacks.isPremultiplied;
    return !isPremultiplied || isPremultiplied(proxy->source);
}
