/*
 * Keeps the books for a framebuffer that may consist of several buffers used in turn: GL names,
 * textures, sizes and the position in the rotation. Render targets are added first; then, for each
 * buffer, its FBO, renderbuffers and textures are registered and
 * ZDRFramebufferBufferValidateBuffer moves on to the next. After that, ZDRFramebufferSwap rotates
 * the buffers and the texture getters look back from the current one. Textures of all buffers lie
 * in one list, buffer after buffer. The GL objects behind the names are neither made nor deleted
 * here.
 */
#include "ZandorRuntime/Engine/ResourceManager/ZDRFramebuffer.h"

#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>

static void finalize(HBObject* object)
{
    auto framebuffer = static_cast<ZDRFramebuffer*>(object);
    // isAllocated is still set when ZDRFramebufferCleanup has not run since the last use. The call
    // below only forgets the names, so whoever deletes them in GL has to do so before the last
    // reference goes.
    if (framebuffer->isAllocated)
        ZDRLogErr("_ZDRFramebufferHBFinalize fbo not cleaned up - may leak");
    ZDRFramebufferCleanup(framebuffer);
}

constinit HBClass kZDRFramebufferContextClass{
    .name = "ZDRFramebuffer",
    .create = HBCreateInstance<ZDRFramebuffer>,
    .finalize = finalize,
};

HBRef<ZDRFramebuffer> ZDRFramebufferCreate()
{
    return ZDRFramebufferCreateWithBufferCount(1);
}

HBRef<ZDRFramebuffer> ZDRFramebufferCreateWithSize(
    const ZDRVector2& size, int16_t storageType, uint32_t samples)
{
    auto framebuffer = ZDRFramebufferCreate();
    ZDRFramebufferSetSize(framebuffer, size.x, size.y);
    ZDRFramebufferSetSamples(framebuffer, samples);
    // 0 and 1 samples are treated alike here.
    ZDRFramebufferAddRenderTarget(framebuffer, kZDRFramebufferColorSlot0Key,
        ZDRRenderTargetCreate(kZDRRenderBufferTypeColor, storageType, samples < 2).get());
    return framebuffer;
}

HBRef<ZDRFramebuffer> ZDRFramebufferCreateWithBufferCount(uint32_t count)
{
    auto framebuffer = HBCreate<ZDRFramebuffer>();
    framebuffer->bufferCount = count;
    return framebuffer;
}

void ZDRFramebufferAddRenderTarget(
    ZDRFramebuffer* framebuffer, HBString* slot, ZDRRenderTarget* target)
{
    framebuffer->renderTargets->set(slot, target);
}

HBDictionary* ZDRFramebufferGetRenderTargets(const ZDRFramebuffer* framebuffer)
{
    return framebuffer->renderTargets;
}

void ZDRFramebufferGetSize(const ZDRFramebuffer* framebuffer, double* width, double* height)
{
    *width = framebuffer->width;
    *height = framebuffer->height;
}

void ZDRFramebufferSetSize(ZDRFramebuffer* framebuffer, double width, double height)
{
    framebuffer->width = width;
    framebuffer->height = height;
}

uint32_t ZDRFramebufferGetSamples(const ZDRFramebuffer* framebuffer)
{
    return framebuffer->samples;
}

void ZDRFramebufferSetSamples(ZDRFramebuffer* framebuffer, uint32_t samples)
{
    framebuffer->samples = samples;
}

bool ZDRFramebufferGetDirty(const ZDRFramebuffer* framebuffer)
{
    return framebuffer->dirty;
}

void ZDRFramebufferSetDirty(ZDRFramebuffer* framebuffer, bool dirty)
{
    framebuffer->dirty = dirty;
}

uint32_t ZDRFramebufferGetBufferCount(const ZDRFramebuffer* framebuffer)
{
    return framebuffer->bufferCount;
}

// Fixes the number of textures and renderbuffers per buffer at the first use, which may be a mere
// ZDRFramebufferGetFBO. Render targets added later are not counted until ZDRFramebufferCleanup has
// reset the state.
static void allocateIfNeeded(ZDRFramebuffer* framebuffer)
{
    if (framebuffer->isAllocated)
        return;
    framebuffer->isAllocated = true;
    for (auto [slot, target] : *framebuffer->renderTargets) {
        if (static_cast<ZDRRenderTarget*>(target)->rendersToTexture)
            framebuffer->texturesPerBuffer++;
        else
            framebuffer->renderbuffersPerBuffer++;
    }
    // New entries are 0, which ZDRFramebufferGetFBO returns until a name is set.
    framebuffer->framebufferNames.resize(framebuffer->bufferCount);
}

void ZDRFramebufferSetFBO(ZDRFramebuffer* framebuffer, uint32_t name)
{
    allocateIfNeeded(framebuffer);
    // Once all buffers are set up, setupBuffer equals bufferCount and a further name is ignored.
    if (framebuffer->setupBuffer < framebuffer->bufferCount)
        framebuffer->framebufferNames[framebuffer->setupBuffer] = name;
}

uint32_t ZDRFramebufferGetFBO(ZDRFramebuffer* framebuffer)
{
    allocateIfNeeded(framebuffer);
    return framebuffer->bufferCount ? framebuffer->framebufferNames[framebuffer->currentBuffer] : 0;
}

bool ZDRFramebufferAddRBO(ZDRFramebuffer* framebuffer, uint32_t name)
{
    allocateIfNeeded(framebuffer);
    // One renderbuffer target and two buffers allow two names. The cast comes before the
    // multiplication so that the product can't wrap at 32 bits.
    if (framebuffer->renderbufferNames.size()
        >= size_t(framebuffer->renderbuffersPerBuffer) * framebuffer->bufferCount) {
        ZDRLogErr("ZDRFramebufferAddRBO - RBO index out of bounds");
        return false;
    }
    framebuffer->renderbufferNames.push_back(name);
    return true;
}

bool ZDRFramebufferAddTexture(ZDRFramebuffer* framebuffer, ZDRTexture* texture, HBString* slot)
{
    allocateIfNeeded(framebuffer);
    size_t count = framebuffer->textures.size();
    if (count >= size_t(framebuffer->texturesPerBuffer) * framebuffer->bufferCount) {
        ZDRLogErr("ZDRFramebufferAddRBO - reach maximum texture count");
        return false;
    }
    // With two textures per buffer, the third one has count 2 and gets index 0 again, so each
    // buffer must add its textures in the same order of slots. The divisor can't be zero: the
    // limit above would then be zero as well and the call would have returned.
    framebuffer->textureSlots.set(slot, uint32_t(count % framebuffer->texturesPerBuffer));
    framebuffer->textures.push_back(texture);
    return true;
}

// Starts from zero each time, so that validating several buffers doesn't add the same targets up
// again.
static void recountMemory(ZDRFramebuffer* framebuffer)
{
    framebuffer->textureMemory = framebuffer->renderbufferMemory = 0;
    for (auto [slot, object] : *framebuffer->renderTargets) {
        auto target = static_cast<ZDRRenderTarget*>(object);
        (target->rendersToTexture ? framebuffer->textureMemory : framebuffer->renderbufferMemory) +=
            target->storageSize;
    }
}

// Call it once after each buffer's objects are registered. With three buffers, currentBuffer goes
// from 0 to 1, 2 and back to 0, so during setup ZDRFramebufferGetFBO returns the buffer being set
// up, and drawing then starts with the first.
void ZDRFramebufferBufferValidateBuffer(ZDRFramebuffer* framebuffer)
{
    framebuffer->setupBuffer++;
    bool isLast = framebuffer->setupBuffer >= framebuffer->bufferCount;
    framebuffer->currentBuffer = isLast ? 0 : framebuffer->currentBuffer + 1;
    recountMemory(framebuffer);
}

const std::vector<uint32_t>& ZDRFramebufferGetRBOs(const ZDRFramebuffer* framebuffer)
{
    return framebuffer->renderbufferNames;
}

const std::vector<HBRef<ZDRTexture>>& ZDRFramebufferGetTextures(const ZDRFramebuffer* framebuffer)
{
    return framebuffer->textures;
}

void ZDRFramebufferSwap(ZDRFramebuffer* framebuffer)
{
    framebuffer->swapCount++;
    if (framebuffer->bufferCount)
        framebuffer->currentBuffer = (framebuffer->currentBuffer + 1) % framebuffer->bufferCount;
}

static ZDRTexture* textureOfBuffer(
    const ZDRFramebuffer* framebuffer, uint32_t buffer, const HBString* slot)
{
    // With two textures per buffer, index 1 of buffer 1 is entry 3. An entry that has not been
    // added yet gives null.
    size_t at =
        size_t(buffer) * framebuffer->texturesPerBuffer + framebuffer->textureSlots.get(slot);
    return at < framebuffer->textures.size() ? framebuffer->textures[at].get() : nullptr;
}

ZDRTexture* ZDRFramebufferGetTextureWithSlot(
    const ZDRFramebuffer* framebuffer, const HBString* slot)
{
    // After a swap the current buffer is the one to draw into, so the finished picture is one swap
    // back. Before the first swap there is only buffer 0 to offer.
    return framebuffer->swapCount ? ZDRFramebufferGetPreviousTextureWithSlot(framebuffer, slot, 1)
                                  : textureOfBuffer(framebuffer, 0, slot);
}

ZDRTexture* ZDRFramebufferGetPreviousTextureWithSlot(
    const ZDRFramebuffer* framebuffer, const HBString* slot, uint32_t swapsAgo)
{
    uint32_t count = framebuffer->bufferCount;
    if (!count)
        return nullptr;
    // Going back no further than the swaps made ends at buffer 0, where drawing began. With three
    // buffers and four swaps, currentBuffer is 1; two swaps ago gives (1 + 3 - 2) % 3 = 2. Adding
    // count keeps the unsigned difference from falling below zero.
    uint32_t back = std::min(swapsAgo, framebuffer->swapCount) % count;
    return textureOfBuffer(framebuffer, (framebuffer->currentBuffer + count - back) % count, slot);
}

// Size, samples, render targets and buffer count stay, so the framebuffer can be set up again from
// the start.
void ZDRFramebufferCleanup(ZDRFramebuffer* framebuffer)
{
    framebuffer->framebufferNames.clear();
    framebuffer->renderbufferNames.clear();
    for (const auto& texture : framebuffer->textures) {
        if (!texture)
            ZDRLogErr("ZDRFramebufferCleanup - invalid texture found");
    }
    framebuffer->textures.clear();
    framebuffer->textureSlots.clear();
    // allocateIfNeeded counts upwards from these values, so they have to be zero before it runs
    // again.
    framebuffer->texturesPerBuffer = framebuffer->renderbuffersPerBuffer = 0;
    framebuffer->isAllocated = false;
    framebuffer->countedMemory = framebuffer->countedRenderbufferMemory = 0;
    framebuffer->currentBuffer = framebuffer->setupBuffer = framebuffer->swapCount = 0;
}
