#pragma once

#include "ZandorRuntime/Foundation/ZDRType.h"
#include "ZandorRuntime/Math/ZDRColor4.h"

extern HBClass kZDRTextureSamplerContextClass;

enum ZDRWrapMode : int32_t {
    kZDRWrapModeClamp = 1, // to the edge
    kZDRWrapModeRepeat = 2,
    kZDRWrapModeClampToBorder = 3,
    kZDRWrapModeMirror = 4,
};

enum ZDRFilterMode : int32_t {
    kZDRFilterModeNone = 0, // as mip filter: no mipmaps
    kZDRFilterModeNearest = 1,
    kZDRFilterModeLinear = 2,
};

enum ZDRTextureType : int32_t {
    kZDRTextureTypeOfImage = 0, // one more than the image's own type
    kZDRTextureType1D = 1,
    kZDRTextureType2D = 2,
    kZDRTextureType3D = 3,
    kZDRTextureTypeCube = 4,
};

// How a texture is read. Wraps and filters are given when a sampler is made; the border colour is
// animated in place.
struct ZDRTextureSampler : HBObject {
    static constexpr HBClass& kClass = kZDRTextureSamplerContextClass;

    int32_t wrapS = kZDRWrapModeClamp;
    int32_t wrapT = kZDRWrapModeClamp;
    int32_t wrapP = kZDRWrapModeClamp;
    int32_t minFilter = kZDRFilterModeLinear;
    int32_t magFilter = kZDRFilterModeLinear;
    int32_t mipFilter = kZDRFilterModeNone;
    ZDRColor4 borderColor{0, 0, 0, 1};
    float anisotropy = -1; // -1: the most that the renderer can do
    int32_t textureType = kZDRTextureTypeOfImage;
    uint64_t hash = 0; // of wraps, filters and anisotropy; 32 bits
};

uint32_t ZDRTextureSamplerGetTypeID();
HBRef<ZDRTextureSampler> ZDRTextureSamplerCreate();
HBRef<ZDRTextureSampler> ZDRTextureSamplerCreateWithOptions(int32_t minFilter, int32_t magFilter,
    int32_t mipFilter, int32_t wrapS, int32_t wrapT, int32_t wrapP);

// Shared, and never released.
ZDRTextureSampler* ZDRTextureSamplerGetDefault();
ZDRTextureSampler* ZDRTextureSamplerNearest();
ZDRTextureSampler* ZDRTextureSamplerBilinearNoAnisotropy();

int32_t ZDRTextureSamplerGetWrapModeS(const ZDRTextureSampler* sampler);
int32_t ZDRTextureSamplerGetWrapModeT(const ZDRTextureSampler* sampler);
int32_t ZDRTextureSamplerGetWrapModeP(const ZDRTextureSampler* sampler);
int32_t ZDRTextureSamplerGetMinFilter(const ZDRTextureSampler* sampler);
int32_t ZDRTextureSamplerGetMagFilter(const ZDRTextureSampler* sampler);
int32_t ZDRTextureSamplerGetMipFilter(const ZDRTextureSampler* sampler);
bool ZDRTextureSamplerUseMipmaps(const ZDRTextureSampler* sampler);
int32_t ZDRTextureSamplerGetTextureType(const ZDRTextureSampler* sampler);
const ZDRColor4* ZDRTextureSamplerGetBorderColor(const ZDRTextureSampler* sampler);
void ZDRTextureSamplerSetBorderColor(ZDRTextureSampler* sampler, const ZDRColor4& color);
float ZDRTextureSamplerGetAnisotropy(const ZDRTextureSampler* sampler);
void ZDRTextureSamplerSetAnisotropy(ZDRTextureSampler* sampler, float anisotropy);
uint32_t ZDRTextureSamplerHash(const ZDRTextureSampler* sampler);
