/*
 * Registers the texture class with the runtime and gives access to a texture's fields through
 * plain functions. They make no GL calls: a setter changes the record alone, so whoever changes
 * the GL object must keep size, format and storage size in step with it. Name and target are set
 * together, as one GL object goes with one target.
 */
#include "ZandorRuntime/Engine/ResourceManager/ZDRTexture.h"

#include "ZandorRuntime/Foundation/ZDRType.h"

constinit HBClass kZDRTextureContextClass{
    .name = "ZDRTexture",
    .base = &kZDRVRAMResourceContextClass,
    .create = HBCreateInstance<ZDRTexture>,
};

uint32_t ZDRTextureGetTypeID()
{
    return ZDRTypeRegister(kZDRTextureContextClass);
}

HBRef<ZDRTexture> ZDRTextureCreate()
{
    return HBCreate<ZDRTexture>();
}

void ZDRTextureGetSize(const ZDRTexture* texture, double* width, double* height)
{
    *width = texture->width;
    *height = texture->height;
}

void ZDRTextureSetSize(ZDRTexture* texture, double width, double height)
{
    texture->width = width;
    texture->height = height;
}

void ZDRTextureGetOffset(const ZDRTexture* texture, double* x, double* y)
{
    *x = texture->offsetX;
    *y = texture->offsetY;
}

void ZDRTextureSetOffset(ZDRTexture* texture, double x, double y)
{
    texture->offsetX = x;
    texture->offsetY = y;
}

uint32_t ZDRTextureGetID(const ZDRTexture* texture)
{
    // The field has 64 bits because all GPU resources share it. A name set through ZDRTextureSetID
    // has 32, so the cast loses nothing.
    return uint32_t(texture->name);
}

void ZDRTextureSetID(ZDRTexture* texture, uint32_t name, uint32_t targetMode)
{
    texture->name = name;
    texture->targetMode = targetMode;
}

uint32_t ZDRTextureGetTargetMode(const ZDRTexture* texture)
{
    return texture->targetMode;
}

uint32_t ZDRTextureGetFormat(const ZDRTexture* texture)
{
    return texture->format;
}

void ZDRTextureSetFormat(ZDRTexture* texture, uint32_t format)
{
    texture->format = format;
}

uint32_t ZDRTextureGetServerStorageSize(const ZDRTexture* texture)
{
    return texture->serverStorageSize;
}

void ZDRTextureSetServerStorageSize(ZDRTexture* texture, uint32_t size)
{
    texture->serverStorageSize = size;
}

HBObject* ZDRTextureGetClientStorage(const ZDRTexture* texture)
{
    return texture->clientStorage;
}

void ZDRTextureSetClientStorage(ZDRTexture* texture, HBObject* storage)
{
    // The texture holds a reference, so replacing the storage may free the former one. Do that
    // only when GL has finished reading from it.
    texture->clientStorage = storage;
}

ZDRRectanglePacker* ZDRTextureGetPacker(const ZDRTexture* texture)
{
    return texture->packer;
}

void ZDRTextureSetPacker(ZDRTexture* texture, ZDRRectanglePacker* packer)
{
    texture->packer = packer;
}

bool ZDRTextureIsAttachment(const ZDRTexture* texture)
{
    return texture->isAttachment;
}
