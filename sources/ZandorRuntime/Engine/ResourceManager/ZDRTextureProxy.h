#pragma once

#include "ZandorRuntime/Engine/ResourceManager/ZDRVRAMResource.h"

struct ZDREngineContext;
struct ZDRTexture;
struct ZDRTextureSampler;

extern HBClass kZDRTextureProxyContextClass;

// Each may be null. The object is the proxy's source.
struct ZDRTextureProxyCallbacks {
    // What is drawn with in this frame.
    HBRef<ZDRTexture> (*getTexture)(ZDREngineContext*, HBObject*, ZDRTextureSampler*) = nullptr;
    // What the source has on the GPU must go. It may delete through the renderer context and issues
    // no other GL.
    void (*cleanup)(ZDRRendererContext*, HBObject*) = nullptr;
};

// A texture that somebody else draws, for one GL context. Its resource source is the image proxy
// that made it.
struct ZDRTextureProxy : ZDRVRAMResource {
    static constexpr HBClass& kClass = kZDRTextureProxyContextClass;

    ZDRTextureProxyCallbacks callbacks;
    HBRef<HBObject> proxySource;
};

uint32_t ZDRTextureProxyGetTypeID();
HBRef<ZDRTextureProxy> ZDRTextureProxyCreate();
void ZDRTextureProxySetCallbacks(
    ZDRTextureProxy* proxy, const ZDRTextureProxyCallbacks* callbacks);        // null: none
ZDRTextureProxyCallbacks* ZDRTextureProxyGetCallbacks(ZDRTextureProxy* proxy); // those inside
void ZDRTextureProxySetSource(ZDRTextureProxy* proxy, HBObject* source);
HBObject* ZDRTextureProxyGetSource(const ZDRTextureProxy* proxy);
HBRef<ZDRTexture> ZDRTextureProxyGetTexture(
    const ZDRTextureProxy* proxy, ZDREngineContext* context, ZDRTextureSampler* sampler);
