/*
 * Creates and destroys the OpenGL objects behind a framebuffer. Setup makes one GL framebuffer per
 * pass over the buffer count, gives its render targets textures or renderbuffers, selects the draw
 * and read buffers and checks completeness. The attaching helpers act on whatever is bound to
 * GL_FRAMEBUFFER, so the bind comes before them and the unbind after the check. Sizes add up in
 * the framebuffer's counted totals, which setup reports to the statistics and deletion takes back
 * through the origin recorded at setup.
 */
#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContextInternal.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRFramebuffer.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>
#include <epoxy/gl.h>

static constexpr int kColorSlotCount = 8;

// 0, after an error log, for a slot that there is not. Slots are compared by address.
static GLenum attachmentOf(const HBString* slot)
{
    HBString* const colors[kColorSlotCount] = {kZDRFramebufferColorSlot0Key,
        kZDRFramebufferColorSlot1Key, kZDRFramebufferColorSlot2Key, kZDRFramebufferColorSlot3Key,
        kZDRFramebufferColorSlot4Key, kZDRFramebufferColorSlot5Key, kZDRFramebufferColorSlot6Key,
        kZDRFramebufferColorSlot7Key};
    auto color = std::find(std::begin(colors), std::end(colors), slot);
    // The position in the array is the attachment index, so the order of the keys matters: the
    // slot 3 key sits at index 3 and yields GL_COLOR_ATTACHMENT0 + 3.
    if (color != std::end(colors))
        return GL_COLOR_ATTACHMENT0 + GLenum(color - colors);
    if (slot == kZDRFramebufferDepthSlot0Key)
        return GL_DEPTH_ATTACHMENT;
    if (slot == kZDRFramebufferStencilSlot0Key)
        return GL_STENCIL_ATTACHMENT;
    ZDRLogErr("_convertSlotToAttachmentID : unknown slot");
    return 0;
}

// Gives the GL internal format for a target's storage type. An unlisted type logs a warning and
// falls back to GL_RGBA, so callers need no failure path. GL_RG16 and GL_RGBA16 are normalized
// formats; only the Float and Half cases store values outside 0 to 1.
static GLenum colorFormat(int16_t storageType)
{
    switch (storageType) {
    case kZDRBaseTypeNone:
    case kZDRBaseTypeInt:
    case kZDRBaseTypeChar:
        return GL_RGBA;
    case kZDRBaseTypeFloat:
        return GL_RGBA32F;
    case kZDRBaseTypeVector2:
        return GL_RG16;
    case kZDRBaseTypeShort:
    case kZDRBaseTypeUShort:
        return GL_RGBA16;
    case kZDRBaseTypeHalf:
        return GL_RGBA16F;
    }
    ZDRLogWarn("__GetGLInternalFormatFromStorageType unsupported type");
    return GL_RGBA;
}

static bool attachTexture(ZDRRendererContext* context, ZDRFramebuffer* framebuffer, HBString* slot,
    ZDRRenderTarget* target)
{
    GLenum attachment = attachmentOf(slot);
    if (attachment == GL_STENCIL_ATTACHMENT) {
        ZDRLogErr("ZDRRendererContextSetupRenderTarget::kZDRRenderBufferTypeStencilIndex not "
                  "implemented");
        return false;
    }
    ZDRTextureSampler* sampler = ZDRTextureSamplerNearest();
    // The pixel layout arguments are the same for every colour target; precision is chosen through
    // colorFormat, for example GL_RGBA32F for a Float target.
    auto texture = attachment == GL_DEPTH_ATTACHMENT
        ? ZDRRendererContextCreateDepthTextureWithSize(
            context, framebuffer->width, framebuffer->height, sampler)
        : ZDRRendererContextCreateTextureWithSize(context, framebuffer->width, framebuffer->height,
            sampler, false, target->forcesTextureRect, colorFormat(target->storageType), GL_BGRA,
            GL_UNSIGNED_INT_8_8_8_8_REV);
    // The texture names its own target mode because a rectangle texture cannot be attached as
    // GL_TEXTURE_2D. Level 0 is the one rendered to.
    glFramebufferTexture2D(
        GL_FRAMEBUFFER, attachment, texture->targetMode, GLuint(texture->name), 0);
    // The target keeps the size for the latest buffer, while the framebuffer sums over all of
    // them: two buffers of 4 MB leave 4 MB here and add 8 MB below.
    target->storageSize = texture->serverStorageSize;
    framebuffer->countedMemory += texture->serverStorageSize;
    return ZDRFramebufferAddTexture(framebuffer, texture, slot);
}

// Adds up the component bits that GL really allocated for the bound renderbuffer, which may differ
// from those requested. A 24-bit depth and 8-bit stencil buffer of 100 by 50 pixels gives 32 *
// 5000 / 8 = 20000 bytes. Call it after storage is allocated and while the buffer is still bound.
static uint32_t renderbufferSize(int64_t pixels)
{
    GLint bits = 0;
    for (GLenum component :
        {GL_RENDERBUFFER_RED_SIZE, GL_RENDERBUFFER_GREEN_SIZE, GL_RENDERBUFFER_BLUE_SIZE,
            GL_RENDERBUFFER_ALPHA_SIZE, GL_RENDERBUFFER_DEPTH_SIZE, GL_RENDERBUFFER_STENCIL_SIZE}) {
        GLint size = 0;
        glGetRenderbufferParameteriv(GL_RENDERBUFFER, component, &size);
        bits += size;
    }
    return uint32_t(bits * pixels / 8);
}

static bool attachRenderbuffer(ZDRRendererContext* context, ZDRFramebuffer* framebuffer,
    ZDRRenderTarget* target, GLenum attachment, GLenum format)
{
    GLuint name = 0;
    GLint bound = 0, mostSamples = 0;
    glGenRenderbuffers(1, &name);
    // Remembered so that the caller's renderbuffer binding can be put back once storage is
    // allocated and measured.
    glGetIntegerv(GL_RENDERBUFFER_BINDING, &bound);
    glGetIntegerv(GL_MAX_SAMPLES, &mostSamples);
    context->stats.getCount += 2;
    ZDRRendererContextCountAlive(context, &ZDRRendererContextStats::rboCount, 1);

    auto width = GLsizei(framebuffer->width), height = GLsizei(framebuffer->height);
    // GL rejects a sample count above GL_MAX_SAMPLES, so a request for 16 on a driver that allows
    // 8 becomes 8.
    GLsizei samples = std::min(GLsizei(framebuffer->samples), GLsizei(mostSamples));
    glBindRenderbuffer(GL_RENDERBUFFER, name);
    if (samples < 2)
        glRenderbufferStorage(GL_RENDERBUFFER, format, width, height);
    else
        glRenderbufferStorageMultisample(GL_RENDERBUFFER, samples, format, width, height);
    // Samples multiply the pixel count, with 0 counted as 1. The product is widened to 64 bits
    // first so that large sizes do not overflow an int.
    target->storageSize = renderbufferSize(int64_t(width) * height * std::max(samples, 1));
    framebuffer->countedMemory += target->storageSize;
    // Renderbuffer bytes go into both totals, so this one is a part of countedMemory and not an
    // addition to it.
    framebuffer->countedRenderbufferMemory += target->storageSize;
    glBindRenderbuffer(GL_RENDERBUFFER, GLuint(bound));
    glFramebufferRenderbuffer(GL_FRAMEBUFFER, attachment, GL_RENDERBUFFER, name);
    return ZDRFramebufferAddRBO(framebuffer, name);
}

// False both for a slot with no target and for one that renders to a texture.
static bool hasRenderbuffer(const ZDRFramebuffer* framebuffer, HBString* slot)
{
    auto target = static_cast<ZDRRenderTarget*>(framebuffer->renderTargets->get(slot));
    return target && !target->rendersToTexture;
}

// Depth and stencil share one buffer: renderers know no others.
static bool attachTarget(ZDRRendererContext* context, ZDRFramebuffer* framebuffer, HBString* slot,
    ZDRRenderTarget* target)
{
    if (target->rendersToTexture)
        return attachTexture(context, framebuffer, slot, target);
    GLenum attachment = attachmentOf(slot);
    // Looks at the whole set of targets, so the result does not depend on which of the two slots
    // is visited first.
    bool hasBoth = hasRenderbuffer(framebuffer, kZDRFramebufferDepthSlot0Key)
        && hasRenderbuffer(framebuffer, kZDRFramebufferStencilSlot0Key);
    switch (attachment) {
    case 0:
        return false;
    case GL_DEPTH_ATTACHMENT:
        return hasBoth
            ? attachRenderbuffer(
                context, framebuffer, target, GL_DEPTH_STENCIL_ATTACHMENT, GL_DEPTH24_STENCIL8)
            : attachRenderbuffer(context, framebuffer, target, attachment, GL_DEPTH_COMPONENT24);
    case GL_STENCIL_ATTACHMENT:
        // When both are present the depth case creates the shared buffer, so there is nothing to
        // do here and its memory is counted once. A stencil target alone still gets a combined
        // depth and stencil buffer.
        return hasBoth
            || attachRenderbuffer(
                context, framebuffer, target, GL_DEPTH_STENCIL_ATTACHMENT, GL_DEPTH24_STENCIL8);
    }
    return attachRenderbuffer(
        context, framebuffer, target, attachment, colorFormat(target->storageType));
}

// Routes fragment outputs to the colour attachments of the bound framebuffer, which stores this
// state itself.
static void chooseDrawBuffers(const ZDRFramebuffer* framebuffer)
{
    // Zero is GL_NONE, so unused slots stay as gaps. Targets in slots 0 and 2 give attachment 0,
    // GL_NONE, attachment 2 and a count of 3, which keeps output 2 on slot 2.
    GLenum buffers[kColorSlotCount] = {};
    GLsizei count = 0;
    GLenum first = GL_NONE;
    for (auto [slot, target] : *framebuffer->renderTargets) {
        GLenum attachment = attachmentOf(static_cast<const HBString*>(slot));
        // Leaves out depth, stencil and the 0 of an unknown slot.
        if (attachment < GL_COLOR_ATTACHMENT0
            || attachment >= GL_COLOR_ATTACHMENT0 + kColorSlotCount)
            continue;
        auto index = GLsizei(attachment - GL_COLOR_ATTACHMENT0);
        buffers[index] = attachment;
        count = std::max(count, index + 1);
        first = first ? std::min(first, attachment) : attachment;
    }
    // With no colour target both drawing and reading are set to GL_NONE, as a depth-only
    // framebuffer needs; otherwise reads come from the lowest colour slot used.
    if (count)
        glDrawBuffers(count, buffers);
    else
        glDrawBuffer(GL_NONE);
    glReadBuffer(first);
}

static bool checkStatus(const char* function, int line)
{
    GLenum status = glCheckFramebufferStatus(GL_FRAMEBUFFER);
    // Every format must take a string, an int and a hexadecimal value in that order, since one log
    // call serves them all.
    static constexpr struct {
        GLenum status;
        const char* format;
    } kFailures[] = {
        {GL_FRAMEBUFFER_INCOMPLETE_ATTACHMENT, "%s:%d incomplete attachment (%x)"},
        {GL_FRAMEBUFFER_INCOMPLETE_MISSING_ATTACHMENT, "%s:%d missing attachment (%x)"},
        {0x8CD9, "%s:%d incomplete dimensions (%x)"},
        {0x8CDA, "%s:%d incomplete format (%x)"},
        {GL_FRAMEBUFFER_INCOMPLETE_DRAW_BUFFER, "%s:%d incomplete draw buffer (%x)"},
        {GL_FRAMEBUFFER_INCOMPLETE_READ_BUFFER, "%s:%d incomplete read buffer (%x)"},
        {GL_FRAMEBUFFER_UNSUPPORTED, "%s:%d framebuffer unsupported (%x)"},
        {GL_FRAMEBUFFER_INCOMPLETE_MULTISAMPLE, "%s:%d incomplete multisample ext (%x)"},
    };
    if (status == GL_FRAMEBUFFER_COMPLETE)
        return true;
    auto failure = std::find_if(std::begin(kFailures), std::end(kFailures),
        [status](const auto& known) { return known.status == status; });
    ZDRLogErr(failure == std::end(kFailures) ? "%s:%d unknown error (%x)" : failure->format,
        function, line, status);
    return false;
}

static bool setUpBuffer(ZDRRendererContext* context, ZDRFramebuffer* framebuffer)
{
    if (ZDRFramebufferGetFBO(framebuffer)) {
        ZDRLogErr("ZDRRendererContextSetupFramebuffer invoked twice on a Framebuffer");
        return false;
    }
    GLuint name = 0;
    glGenFramebuffers(1, &name);
    ZDRRendererContextCountAlive(context, &ZDRRendererContextStats::fboCount, 1);
    // The name must be stored before the bind below, which reads it back from the framebuffer.
    ZDRFramebufferSetFBO(framebuffer, name);
    ZDRRendererContextBindFramebuffer(context, framebuffer);
    // The &= does not short-circuit, so the remaining targets are still attached after one fails.
    bool isAttached = true;
    for (auto [slot, target] : *framebuffer->renderTargets)
        isAttached &= attachTarget(context, framebuffer,
            const_cast<HBString*>(static_cast<const HBString*>(slot)),
            static_cast<ZDRRenderTarget*>(target));
    if (!framebuffer->renderTargets->count())
        ZDRLogErr("ZDRRendererContextSetupFramebuffer - framebuffer has no target");
    chooseDrawBuffers(framebuffer);
    bool isComplete = checkStatus(__func__, __LINE__);
    // Reached after a failed attachment or check too, which keeps the framebuffer stack balanced.
    ZDRRendererContextUnbindFramebuffer(context);
    return isAttached && isComplete;
}

bool ZDRRendererContextSetupFramebuffer(ZDRRendererContext* context, ZDRFramebuffer* framebuffer)
{
    if (!(framebuffer->width >= 1 && framebuffer->height >= 1)) {
        ZDRLogErr("_createTextureForRenderTarget - fbo size is zero");
        return false;
    }
    // Totals from before the loop, so that only the growth is reported: from 8 MB to 12 MB adds 4
    // MB.
    uint32_t memory = framebuffer->countedMemory;
    uint32_t renderbufferMemory = framebuffer->countedRenderbufferMemory;
    if (!memory)
        framebuffer->origin = ZDRRendererContextGetOrigin(context);
    bool isComplete = true;
    // setUpBuffer refuses a buffer that already has a name, so with a count above 1 the validate
    // call has to leave an unnamed one current for the next pass.
    for (uint32_t i = 0; i < framebuffer->bufferCount; i++) {
        isComplete &= setUpBuffer(context, framebuffer);
        ZDRFramebufferBufferValidateBuffer(framebuffer);
    }
    // Reported even when setup failed, because what was created still exists until deletion.
    ZDRRendererContextCountAlive(
        context, &ZDRRendererContextStats::fboMemory, framebuffer->countedMemory - memory);
    ZDRRendererContextCountAlive(context, &ZDRRendererContextStats::rboMemory,
        framebuffer->countedRenderbufferMemory - renderbufferMemory);
    return isComplete;
}

void ZDRRendererContextDeleteFramebuffer(ZDRRendererContext* context, ZDRFramebuffer* framebuffer)
{
    const ZDRGLOrigin& origin = framebuffer->origin;
    // The cast comes before the minus because negating an unsigned 100 would give a huge positive
    // number.
    ZDRGLOriginCountAlive(
        origin, &ZDRRendererContextStats::fboMemory, -int64_t(framebuffer->countedMemory));
    ZDRGLOriginCountAlive(origin, &ZDRRendererContextStats::rboMemory,
        -int64_t(framebuffer->countedRenderbufferMemory));
    for (const auto& texture : framebuffer->textures)
        ZDRRendererContextDeleteTexture(context, texture);

    std::vector<uint32_t> renderbuffers = framebuffer->renderbufferNames, names;
    // A name of 0 marks a buffer without a GL framebuffer, so it is neither counted nor deleted.
    for (uint32_t name : framebuffer->framebufferNames) {
        if (name)
            names.push_back(name);
    }
    ZDRGLOriginCountAlive(
        origin, &ZDRRendererContextStats::rboCount, -int64_t(renderbuffers.size()));
    ZDRGLOriginCountAlive(origin, &ZDRRendererContextStats::fboCount, -int64_t(names.size()));
    // Renderbuffers are shared between contexts of a share group, so any of its contexts can
    // delete them. The lambda holds its own copy of the names and does not rely on the
    // framebuffer, which is cleaned up below.
    if (!renderbuffers.empty())
        HGLShareGroupWhenCurrent(origin.shareGroup, [renderbuffers] {
            glDeleteRenderbuffers(GLsizei(renderbuffers.size()), renderbuffers.data());
        });
    // Framebuffer objects are not shared between contexts, so these must be deleted in the one
    // that made them.
    if (auto glContext = origin.glContext.get(); glContext && !names.empty())
        glContext->whenCurrent(
            [names] { glDeleteFramebuffers(GLsizei(names.size()), names.data()); });
    ZDRFramebufferCleanup(framebuffer);
}

// Accepts an empty reference, and leaves the caller's reference null in either case.
void ZDRRendererContextDropFramebuffer(
    ZDRRendererContext* context, HBRef<ZDRFramebuffer>& framebuffer)
{
    if (framebuffer)
        ZDRRendererContextDeleteFramebuffer(context, framebuffer);
    framebuffer = nullptr;
}
