#pragma once

#include "Host/Base/HBObject.h"

struct ZDRImage;
struct ZDRRendererContext;
struct ZDRTexture;
struct ZDRTextureSampler;

extern HBClass kZDRResourceManagerContextClass;

// What the engine has on the GPU, once for all GL contexts that share objects.
struct ZDRResourceManager : HBObject {
    static constexpr HBClass& kClass = kZDRResourceManagerContextClass;
};

// The image as a texture for this sampler, uploaded by the first who asks. Null when it can't be.
ZDRTexture* ZDRResourceManagerMakeImageResident(ZDRResourceManager* manager, ZDRImage* image,
    ZDRTextureSampler* sampler, ZDRRendererContext* context);
