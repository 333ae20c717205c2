#pragma once

#include "ZandorKit/materials/VORTextureSource.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRFramebuffer.h"
#include "ZandorRuntime/Math/ZDRVector2.h"

struct ZDREngineContext;
struct ZDRRendererContext;
struct ZDRTextureSampler;

extern HBClass kVORTextureSourceClass;

// Draws in one GL context what a texture slot shows. Only for the thread that draws there.
struct VORTextureSource : HBObject {
    static constexpr HBClass& kClass = kVORTextureSourceClass;

    // The picture for this frame. Null shows nothing.
    virtual HBRef<ZDRTexture> texture(
        ZDREngineContext* context, const ZDRTextureSampler* sampler) = 0;
    virtual void cleanup(ZDRRendererContext* renderer);

protected:
    bool prepareFramebuffer(ZDRRendererContext* renderer, const ZDRVector2& wanted);
    HBRef<ZDRTexture> presentTexture() const;
    void updateMipmaps(const ZDRTextureSampler* sampler) const;

    HBRef<ZDRFramebuffer> framebuffer;
    ZDRVector2 size;
};

double VORTextureSourceTime(const ZDREngineContext* context); // of the frame
HBRef<VORTextureSource> VORTextureLayerSourceCreate(const HBRef<VORLayer>& layer);
