#pragma once

#include "Host/Base/HBDictionary.h"
#include "ZandorRuntime/Engine/FX/ZDRRenderTarget.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRTexture.h"
#include "ZandorRuntime/Math/ZDRVector2.h"

extern HBClass kZDRFramebufferContextClass;

// An off-screen framebuffer and what GL has made for it. With several buffers, one is drawn into
// while others keep what earlier frames drew; a swap goes on to the next.
struct ZDRFramebuffer : HBObject {
    static constexpr HBClass& kClass = kZDRFramebufferContextClass;

    HBRef<HBMutableDictionary> renderTargets = HBMutableDictionaryCreate(); // by slot
    double width = 0, height = 0;
    uint32_t samples = 0; // below 2: single-sampled
    bool dirty = true;
    uint32_t bufferCount = 1;

    // Made on first use, from the render targets that there are then.
    bool isAllocated = false;
    uint32_t texturesPerBuffer = 0, renderbuffersPerBuffer = 0;
    std::vector<uint32_t> framebufferNames;  // one for each buffer
    std::vector<uint32_t> renderbufferNames; // those of buffer 0, of buffer 1, ...
    std::vector<HBRef<ZDRTexture>> textures; // the same
    // By slot, the index in a buffer's textures.
    HBTable<HBRef<HBString>, uint32_t, HBObjectsByValue> textureSlots;

    uint32_t textureMemory = 0, renderbufferMemory = 0; // of one buffer, in bytes

    // GL framebuffers belong to one GL context, the rest to its group.
    ZDRGLOrigin origin;
    uint32_t countedMemory = 0; // bytes of all buffers, in the figures of who has set it up
    uint32_t countedRenderbufferMemory = 0;

    uint32_t currentBuffer = 0; // bound and drawn into
    uint32_t setupBuffer = 0;   // gets its GL objects next
    uint32_t swapCount = 0;
};

HBRef<ZDRFramebuffer> ZDRFramebufferCreate();
HBRef<ZDRFramebuffer> ZDRFramebufferCreateWithBufferCount(uint32_t count);
// For colours, in a texture unless there are several samples.
HBRef<ZDRFramebuffer> ZDRFramebufferCreateWithSize(
    const ZDRVector2& size, int16_t storageType = 0, uint32_t samples = 0);

void ZDRFramebufferAddRenderTarget(
    ZDRFramebuffer* framebuffer, HBString* slot, ZDRRenderTarget* target);
HBDictionary* ZDRFramebufferGetRenderTargets(const ZDRFramebuffer* framebuffer);
void ZDRFramebufferGetSize(const ZDRFramebuffer* framebuffer, double* width, double* height);
void ZDRFramebufferSetSize(ZDRFramebuffer* framebuffer, double width, double height);
uint32_t ZDRFramebufferGetSamples(const ZDRFramebuffer* framebuffer);
void ZDRFramebufferSetSamples(ZDRFramebuffer* framebuffer, uint32_t samples);
bool ZDRFramebufferGetDirty(const ZDRFramebuffer* framebuffer);
void ZDRFramebufferSetDirty(ZDRFramebuffer* framebuffer, bool dirty);
uint32_t ZDRFramebufferGetBufferCount(const ZDRFramebuffer* framebuffer);

// What GL has made. The names go to the buffer that is being set up; the last function ends its
// set-up.
void ZDRFramebufferSetFBO(ZDRFramebuffer* framebuffer, uint32_t name);
bool ZDRFramebufferAddRBO(ZDRFramebuffer* framebuffer, uint32_t name);
bool ZDRFramebufferAddTexture(ZDRFramebuffer* framebuffer, ZDRTexture* texture, HBString* slot);
void ZDRFramebufferBufferValidateBuffer(ZDRFramebuffer* framebuffer);

uint32_t ZDRFramebufferGetFBO(ZDRFramebuffer* framebuffer); // of the current buffer; 0: none yet
const std::vector<uint32_t>& ZDRFramebufferGetRBOs(const ZDRFramebuffer* framebuffer);
const std::vector<HBRef<ZDRTexture>>& ZDRFramebufferGetTextures(const ZDRFramebuffer* framebuffer);

void ZDRFramebufferSwap(ZDRFramebuffer* framebuffer);
// From the buffer last swapped away from. Null when there is no such texture.
ZDRTexture* ZDRFramebufferGetTextureWithSlot(
    const ZDRFramebuffer* framebuffer, const HBString* slot);
// From the buffer drawn into so many swaps ago.
ZDRTexture* ZDRFramebufferGetPreviousTextureWithSlot(
    const ZDRFramebuffer* framebuffer, const HBString* slot, uint32_t swapsAgo);

// Forgets all names and textures, which the renderer context has deleted.
void ZDRFramebufferCleanup(ZDRFramebuffer* framebuffer);
