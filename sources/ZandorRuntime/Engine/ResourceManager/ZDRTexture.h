#pragma once

#include "ZandorRuntime/Engine/ResourceManager/ZDRRectanglePacker.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRVRAMResource.h"

extern HBClass kZDRTextureContextClass;

// A GL texture, or one rectangle of an atlas that many small images share. The renderer context
// deletes what it names.
struct ZDRTexture : ZDRVRAMResource {
    static constexpr HBClass& kClass = kZDRTextureContextClass;

    double width = 0, height = 0;          // texels
    double offsetX = 0, offsetY = 0;       // of the rectangle in its atlas
    bool hasMipmaps = true;                // only then a mip filter has an effect
    uint32_t targetMode = 0;               // GL_TEXTURE_2D, ...
    std::atomic<uint64_t> samplerHash = 0; // of the sampler that GL has applied last
    uint32_t format = 0;                   // GL's pixel format
    uint32_t serverStorageSize = 0;        // bytes
    HBRef<ZDRRectanglePacker> packer;      // the atlas, null for a texture of its own
    uint64_t lastUse = 0;                  // the resource manager's count of flushes
    HBRef<HBObject> clientStorage;         // kept while GL may read from it
};

uint32_t ZDRTextureGetTypeID();
HBRef<ZDRTexture> ZDRTextureCreate();

void ZDRTextureGetSize(const ZDRTexture* texture, double* width, double* height);
void ZDRTextureSetSize(ZDRTexture* texture, double width, double height);
void ZDRTextureGetOffset(const ZDRTexture* texture, double* x, double* y);
void ZDRTextureSetOffset(ZDRTexture* texture, double x, double y);
uint32_t ZDRTextureGetID(const ZDRTexture* texture);
void ZDRTextureSetID(ZDRTexture* texture, uint32_t name, uint32_t targetMode);
uint32_t ZDRTextureGetTargetMode(const ZDRTexture* texture);
uint32_t ZDRTextureGetFormat(const ZDRTexture* texture);
void ZDRTextureSetFormat(ZDRTexture* texture, uint32_t format);
uint32_t ZDRTextureGetServerStorageSize(const ZDRTexture* texture);
void ZDRTextureSetServerStorageSize(ZDRTexture* texture, uint32_t size);
HBObject* ZDRTextureGetClientStorage(const ZDRTexture* texture);
void ZDRTextureSetClientStorage(ZDRTexture* texture, HBObject* storage);
ZDRRectanglePacker* ZDRTextureGetPacker(const ZDRTexture* texture);
void ZDRTextureSetPacker(ZDRTexture* texture, ZDRRectanglePacker* packer);
bool ZDRTextureIsAttachment(const ZDRTexture* texture);
