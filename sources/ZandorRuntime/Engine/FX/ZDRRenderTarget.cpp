/*
 * Describes one buffer of a framebuffer by its type, storage and whether it is a texture, and
 * defines the keys that name a framebuffer's slots. The keys also serve as input and output names
 * when passes are connected, and the last function turns such a key into a buffer type.
 */
#include "ZandorRuntime/Engine/FX/ZDRRenderTarget.h"

#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Foundation/ZDRType.h"

HBString* const kZDRFramebufferColorSlot0Key = "color-0"_hb;
HBString* const kZDRFramebufferColorSlot1Key = "color-1"_hb;
HBString* const kZDRFramebufferColorSlot2Key = "color-2"_hb;
HBString* const kZDRFramebufferColorSlot3Key = "color-3"_hb;
HBString* const kZDRFramebufferColorSlot4Key = "color-4"_hb;
HBString* const kZDRFramebufferColorSlot5Key = "color-5"_hb;
HBString* const kZDRFramebufferColorSlot6Key = "color-6"_hb;
HBString* const kZDRFramebufferColorSlot7Key = "color-7"_hb;
HBString* const kZDRFramebufferDepthSlot0Key = "depth-0"_hb;
HBString* const kZDRFramebufferStencilSlot0Key = "stencil-0"_hb;

constinit HBClass kZDRRenderTargetContextClass{
    .name = "ZDRRenderTarget",
    .create = HBCreateInstance<ZDRRenderTarget>,
};

uint32_t ZDRRenderTargetGetTypeID()
{
    return ZDRTypeRegister(kZDRRenderTargetContextClass);
}

// The forced rectangle texture and the storage size aren't arguments: they keep their initial
// values until their setters are called.
HBRef<ZDRRenderTarget> ZDRRenderTargetCreate(
    ZDRRenderBufferType bufferType, int16_t storageType, bool renderToTexture)
{
    auto target = HBCreate<ZDRRenderTarget>();
    target->bufferType = bufferType;
    target->storageType = storageType;
    target->rendersToTexture = renderToTexture;
    return target;
}

ZDRRenderBufferType ZDRRenderTargetGetBufferType(const ZDRRenderTarget* target)
{
    return target->bufferType;
}

int16_t ZDRRenderTargetGetStorageType(const ZDRRenderTarget* target)
{
    return target->storageType;
}

bool ZDRRenderTargetGetRenderToTexture(const ZDRRenderTarget* target)
{
    return target->rendersToTexture;
}

bool ZDRRenderTargetGetForceTextureRect(const ZDRRenderTarget* target)
{
    return target->forcesTextureRect;
}

void ZDRRenderTargetSetForceTextureRect(ZDRRenderTarget* target, bool force)
{
    target->forcesTextureRect = force;
}

uint32_t ZDRRenderTargetGetStorageSize(const ZDRRenderTarget* target)
{
    return target->storageSize;
}

void ZDRRenderTargetSetStorageSize(ZDRRenderTarget* target, uint32_t size)
{
    target->storageSize = size;
}

// Compares pointers, not characters, so callers should pass the keys defined above.
ZDRRenderBufferType ZDRRenderBufferGetBufferTypeForSlot(const HBString* slot)
{
    // The literals are repeated because the keys above are const but not constexpr, and so can't
    // initialise a constexpr array. A new colour key has to be added in both places.
    static constexpr HBString* colors[] = {"color-0"_hb, "color-1"_hb, "color-2"_hb, "color-3"_hb,
        "color-4"_hb, "color-5"_hb, "color-6"_hb, "color-7"_hb};
    for (HBString* color : colors) {
        if (slot == color)
            return kZDRRenderBufferTypeColor;
    }
    if (slot == kZDRFramebufferStencilSlot0Key)
        return kZDRRenderBufferTypeStencilIndex;
    // An unknown key, or null, is logged and then treated as depth, so the caller gets a valid
    // type but no sign of the failure.
    if (slot != kZDRFramebufferDepthSlot0Key)
        ZDRLogErr("_convertSlotToAttachmentID : unknown slot");
    return kZDRRenderBufferTypeDepth;
}
