#pragma once

#include "ZandorRuntime/Foundation/ZDRType.h"

struct ZDRRendererContext;
struct ZDRTextureProxy;
struct ZDRTextureSampler;

extern HBClass kZDRImageProxyContextClass;

// Each may be null. The first object is the proxy's source.
struct ZDRImageProxyCallbacks {
    HBRef<ZDRTextureProxy> (*copyTextureProxy)(
        ZDRRendererContext*, ZDRTextureSampler*, HBObject*) = nullptr;
    bool (*isOpaque)(HBObject*, HBObject* argument) = nullptr;
    bool (*isPremultiplied)(HBObject*) = nullptr;
};

// An image that the application renders itself. For each GL context that shows it, it makes a
// texture proxy. Its end is announced with kZDRNotificationImageProxyWillDie.
struct ZDRImageProxy : HBObject {
    static constexpr HBClass& kClass = kZDRImageProxyContextClass;

    ZDRImageProxyCallbacks callbacks;
    HBRef<HBObject> source;
};

uint32_t ZDRImageProxyGetTypeID();
HBRef<ZDRImageProxy> ZDRImageProxyCreate();
void ZDRImageProxySetCallbacks(ZDRImageProxy* proxy, const ZDRImageProxyCallbacks& callbacks);
void ZDRImageProxySetSource(ZDRImageProxy* proxy, HBObject* source);
HBObject* ZDRImageProxyGetSource(const ZDRImageProxy* proxy);

HBRef<ZDRTextureProxy> ZDRImageProxyCopyTextureProxy(
    ZDRImageProxy* proxy, ZDRTextureSampler* sampler, ZDRRendererContext* context);
// True for a proxy that doesn't say.
bool ZDRImageProxyIsOpaque(ZDRImageProxy* proxy, HBObject* argument);
bool ZDRImageProxyIsPremultiplied(ZDRImageProxy* proxy);
