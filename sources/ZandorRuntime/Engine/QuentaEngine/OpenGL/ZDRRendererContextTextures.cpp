/*
 * Picks GL targets and sampling parameters for textures, binds them to units, unbinds them and
 * deletes them. ZDRRendererContextBindTexture takes one of two paths: with sampler objects it
 * finds or makes one in the context's cache, without them it writes the parameters into the
 * texture and keeps the sampler's hash there. Both paths go through setParameters, so they follow
 * the same wrap and filter rules. The context's unitTargets and unitsUsed record what was bound,
 * for the functions that unbind by unit. The first sampler object bound on a unit makes the
 * context keep the earlier one, until ZDRRendererContextRestoreSamplers puts it back.
 */
#include "ZandorRuntime/Core/ZDREffectSlot.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/Core/ZDRTransforms.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRComputeContext.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRGLState.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContextInternal.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRResourceManager.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>
#include <cassert>
#include <cfloat>
#include <epoxy/gl.h>

static bool isLegacy(const ZDRRendererContext* context)
{
    return context->profile == kZDRProfileLegacy;
}

// Types and targets

int32_t ZDRRendererContextInferTextureTypeForImageTypeAndTextureSampler(
    int32_t imageType, const ZDRTextureSampler* sampler)
{
    // A sampler that names a type overrules the image; a type of 0 leaves the choice to the image.
    if (sampler && sampler->textureType)
        return sampler->textureType;
    // An image type from 1D to cube becomes the texture type one number higher. Anything else
    // gives 0, for which the target lookup warns and falls back to GL_TEXTURE_2D.
    return imageType >= kZDRImageType1D && imageType <= kZDRImageTypeCube ? imageType + 1 : 0;
}

uint32_t ZDRRendererContextInferTextureTargetForImageTypeAndTextureSampler(
    int32_t imageType, const ZDRTextureSampler* sampler)
{
    switch (ZDRRendererContextInferTextureTypeForImageTypeAndTextureSampler(imageType, sampler)) {
    case kZDRTextureType1D:
        return GL_TEXTURE_1D;
    case kZDRTextureType2D:
        return GL_TEXTURE_2D;
    case kZDRTextureType3D:
        return GL_TEXTURE_3D;
    case kZDRTextureTypeCube:
        return GL_TEXTURE_CUBE_MAP;
    }
    ZDRLogWarn("ZDRRendererContextInferTextureTargetForImageTypeAndTextureSampler: called with "
               "kZDRTextureUntype type should be resolved before calling it, using GL_TEXTURE_2D "
               "as fallback");
    return GL_TEXTURE_2D;
}

uint32_t ZDRRendererContextInferTextureTargetForTextureSampler(const ZDRTextureSampler* sampler)
{
    // With no image at hand a flat one is assumed, so a null sampler or one without a type gives
    // GL_TEXTURE_2D.
    return ZDRRendererContextInferTextureTargetForImageTypeAndTextureSampler(
        kZDRImageType2D, sampler);
}

bool ZDRRendererContextTextureSamplerImpliesPow2TextureSize(const ZDRTextureSampler* sampler)
{
    return ZDRRendererContextInferTextureTargetForTextureSampler(sampler) == GL_TEXTURE_2D;
}

bool ZDRRendererContextTextureSamplerAllowsPacking(const ZDRTextureSampler* sampler)
{
    return !ZDRRendererContextTextureSamplerImpliesPow2TextureSize(sampler);
}

bool ZDRRendererContextTextureSupportsAllWrapsMode(ZDRRendererContext*, const ZDRTexture* texture)
{
    // Agrees with wrapModeInGL, which heeds the sampler's modes for GL_TEXTURE_2D alone.
    return texture->targetMode == GL_TEXTURE_2D;
}

// Samplers

static GLint wrapModeInGL(const ZDRRendererContext* context, uint32_t target, int32_t mode)
{
    if (target == GL_TEXTURE_CUBE_MAP)
        return GL_CLAMP_TO_EDGE;
    // The sampler's mode is ignored for these targets; rectangle textures, for one, can't repeat.
    // GL_CLAMP exists only outside the core profile, hence the choice by profile.
    if (target != GL_TEXTURE_2D)
        return isLegacy(context) ? GL_CLAMP : GL_CLAMP_TO_EDGE;
    switch (mode) {
    case kZDRWrapModeClamp:
        return GL_CLAMP_TO_EDGE;
    case kZDRWrapModeClampToBorder:
        return GL_CLAMP_TO_BORDER;
    case kZDRWrapModeMirror:
        return GL_MIRRORED_REPEAT;
    }
    return GL_REPEAT;
}

static GLint minFilterInGL(const ZDRTextureSampler* sampler, bool hasMipmaps)
{
    // A filter that reads mipmaps makes a texture without them incomplete, and it would be sampled
    // as black. So the sampler's mipFilter counts only if the levels exist.
    int32_t mip = hasMipmaps ? sampler->mipFilter : kZDRFilterModeNone;
    bool isNearest =
        sampler->minFilter == kZDRFilterModeNone || sampler->minFilter == kZDRFilterModeNearest;
    bool isLinear = sampler->minFilter == kZDRFilterModeLinear;
    // An unknown minFilter gives plain GL_LINEAR, even where mipmaps exist.
    if (!isNearest && !isLinear)
        return GL_LINEAR;
    // In GL's names the first word is the filter within a level and the last the one between
    // levels: nearest with a linear mipFilter gives GL_NEAREST_MIPMAP_LINEAR.
    switch (mip) {
    case kZDRFilterModeNone:
        return isNearest ? GL_NEAREST : GL_LINEAR;
    case kZDRFilterModeNearest:
        return isNearest ? GL_NEAREST_MIPMAP_NEAREST : GL_LINEAR_MIPMAP_NEAREST;
    case kZDRFilterModeLinear:
        return isNearest ? GL_NEAREST_MIPMAP_LINEAR : GL_LINEAR_MIPMAP_LINEAR;
    }
    return GL_LINEAR;
}

static float largestAnisotropy(ZDRRendererContext* context)
{
    // Kept for the whole process, not for each context. -1 means not asked yet, 0 that the
    // extension is missing.
    static constinit std::atomic<float> largest = -1;
    if (largest < 0) {
        GLfloat value = 0;
        if (epoxy_has_gl_extension("GL_EXT_texture_filter_anisotropic"))
            glGetFloatv(GL_MAX_TEXTURE_MAX_ANISOTROPY_EXT, &value);
        context->stats.getCount++;
        largest = value;
    }
    return largest;
}

// A processor reads every texel that a pixel covers. When there are no mipmaps, that is nearly the
// whole picture for each pixel of something small.
static float wantedAnisotropy(
    const ZDRRendererContext* context, const ZDRTextureSampler* sampler, bool hasLevels)
{
    if (sampler->magFilter == kZDRFilterModeNearest)
        return 1; // drivers smooth all that is anisotropic
    // -1 leaves the choice to the code below; another value is taken as it is, also when a
    // processor draws.
    if (sampler->anisotropy != -1)
        return sampler->anisotropy;
    // FLT_MAX asks for as much as there is, and setParameters cuts it down: with a limit of 16 it
    // becomes 16, while a wish of 0 is raised to 1.
    return hasLevels || !context->drawsOnProcessor ? FLT_MAX : 1;
}

// Calls `set(name, value)` for each of GL's parameters but the border colour.
template <class Set>
static void setParameters(ZDRRendererContext* context, const ZDRTexture* texture,
    const ZDRTextureSampler* sampler, Set&& set)
{
    uint32_t target = texture->targetMode;
    set(GL_TEXTURE_WRAP_S, wrapModeInGL(context, target, sampler->wrapS));
    set(GL_TEXTURE_WRAP_T, wrapModeInGL(context, target, sampler->wrapT));
    set(GL_TEXTURE_WRAP_R, wrapModeInGL(context, target, sampler->wrapP));
    set(GL_TEXTURE_MAG_FILTER, sampler->magFilter < kZDRFilterModeLinear ? GL_NEAREST : GL_LINEAR);
    GLint minFilter = minFilterInGL(sampler, texture->hasMipmaps);
    set(GL_TEXTURE_MIN_FILTER, minFilter);
    float most = largestAnisotropy(context);
    // Without the extension GL would reject the parameter's name with an error, so it isn't sent
    // at all.
    if (most > 0) {
        // The filter in force decides, not hasMipmaps: a texture with levels whose sampler has no
        // mipFilter is read without them.
        bool hasLevels = minFilter != GL_NEAREST && minFilter != GL_LINEAR;
        set(GL_TEXTURE_MAX_ANISOTROPY_EXT,
            std::max(1.0f, std::min(most, wantedAnisotropy(context, sampler, hasLevels))));
    }
}

// Writes into the texture that is bound to the active unit, so the caller binds it first. The
// border colour is left to ZDRRendererContextBindTexture.
void ZDRRendererContextApplyTextureSampler(
    ZDRRendererContext* context, ZDRTexture* texture, const ZDRTextureSampler* sampler)
{
    assert(ZDRRendererContextIsLocked(context));
    setParameters(context, texture, sampler, [texture](GLenum name, auto value) {
        // GL takes enumerations as floats too, and their values are small enough to be exact in
        // one.
        glTexParameterf(texture->targetMode, name, GLfloat(value));
    });
}

static bool readsBorder(const ZDRTextureSampler* sampler)
{
    // wrapP doesn't count: only GL_TEXTURE_2D gets the border mode, and it has no third
    // coordinate.
    return sampler->wrapS == kZDRWrapModeClampToBorder
        || sampler->wrapT == kZDRWrapModeClampToBorder;
}

using Sampler = ZDRRendererContext::Sampler;

// A border colour that moves makes a new one for each frame.
static Sampler& findRoom(ZDRRendererContext* context)
{
    // Once 256 samplers exist they are reused in turn: a counter of 0 takes slot 0, 255 the last
    // one and 256 slot 0 again. The GL name stays and samplerName fills in the rest.
    constexpr size_t most = 256;
    if (context->samplers.size() < most) {
        Sampler& sampler = context->samplers.emplace_back();
        glGenSamplers(1, &sampler.name);
        return sampler;
    }
    return context->samplers[context->replacedSamplers++ % most];
}

static uint32_t samplerName(
    ZDRRendererContext* context, const ZDRTexture* texture, const ZDRTextureSampler* sampler)
{
    // Samplers that don't read the border share one key colour, so that differing but unused
    // colours don't each take a slot.
    ZDRColor4 border = readsBorder(sampler) ? sampler->borderColor : ZDRColor4{0, 0, 0, 0};
    // Target and mipmaps belong to the key because setParameters derives the wrap modes and the
    // filter from them, so one hash can need several GL samplers.
    for (const Sampler& known : context->samplers) {
        if (known.hash == sampler->hash && known.target == texture->targetMode
            && known.hasMipmaps == texture->hasMipmaps && known.borderColor == border)
            return known.name;
    }
    Sampler& made = findRoom(context);
    // Overwrites the key but carries the GL name over, which a reused slot must keep.
    made = {sampler->hash, border, texture->targetMode, texture->hasMipmaps, made.name};
    setParameters(context, texture, sampler,
        [&made](GLenum name, auto value) { glSamplerParameterf(made.name, name, GLfloat(value)); });
    // Sent even when nothing reads the border, since a reused sampler may still hold an old
    // colour.
    glSamplerParameterfv(made.name, GL_TEXTURE_BORDER_COLOR, &border.r);
    return made.name;
}

void ZDRRendererContextForgetSamplers(ZDRRendererContext* context)
{
    std::vector<uint32_t> names;
    for (const Sampler& sampler : context->samplers)
        names.push_back(sampler.name);
    context->samplers.clear();
    if (names.empty())
        return;
    // The function holds its own copy of the names, so the cache can be cleared before the
    // deletion runs.
    context->glContext->whenCurrent(
        [names] { glDeleteSamplers(GLsizei(names.size()), names.data()); });
}

// Binding

static void bindName(ZDRRendererContext* context, uint32_t target, uint32_t name)
{
    // Fixed-function GL draws with a texture only while its target is enabled on the unit, so
    // binding 0 must also disable it.
    if (isLegacy(context)) {
        if (name)
            glEnable(target);
        else
            glDisable(target);
    }
    glBindTexture(target, name);
    context->stats.texSwitches++;
}

// On the active unit. 0: the texture's own parameters count.
static void bindSampler(ZDRRendererContext* context, int32_t unit, uint32_t name)
{
    if (!context->hasSamplers)
        return;
    // Before the first bind on a unit the earlier sampler is kept. The bit in keptSamplers stops
    // later binds from overwriting it with one of the context's own. A unit beyond the array is
    // bound without being kept.
    if (size_t(unit) < std::size(context->applicationSamplers)
        && !(context->keptSamplers >> unit & 1)) {
        // GL answers for the active unit, so the caller must have made this unit active.
        glGetIntegerv(GL_SAMPLER_BINDING, &context->applicationSamplers[unit]);
        context->stats.getCount++;
        context->keptSamplers |= 1u << unit;
    }
    // Unlike glActiveTexture, this takes the plain number of the unit, without GL_TEXTURE0.
    glBindSampler(context->textureUnitOffset + uint32_t(unit), name);
}

void ZDRRendererContextRestoreSamplers(ZDRRendererContext* context)
{
    // Shifting the mask ends the loop after the highest kept unit and leaves the mask empty for
    // the next round. A mask of 5, binary 101, restores units 0 and 2.
    for (uint32_t unit = 0; context->keptSamplers; unit++, context->keptSamplers >>= 1) {
        if (context->keptSamplers & 1) {
            glBindSampler(
                context->textureUnitOffset + unit, GLuint(context->applicationSamplers[unit]));
        }
    }
}

void ZDRRendererContextBindTexture(ZDRRendererContext* context, ZDRTexture* texture,
    ZDRTextureSampler* sampler, const HBString*, int32_t unit)
{
    assert(ZDRRendererContextIsLocked(context));
    uint32_t target = texture->targetMode;
    glActiveTexture(GL_TEXTURE0 + context->textureUnitOffset + uint32_t(unit));
    bindName(context, target, uint32_t(texture->name));
    // unitsUsed is one past the highest recorded unit: after binds on 0 and 3 it is 4. Units
    // beyond the array are bound but not recorded, so unbinding by unit passes over them.
    if (size_t(unit) < std::size(context->unitTargets)) {
        context->unitTargets[unit] = target;
        context->unitsUsed = std::max(context->unitsUsed, uint32_t(unit) + 1);
    }
    // A sampler object overrules the texture's own parameters, so for a null sampler 0 has to be
    // bound to let those count again.
    if (context->hasSamplers)
        return bindSampler(context, unit, sampler ? samplerName(context, texture, sampler) : 0);
    if (!sampler)
        return;
    // Parameters written into a texture stay with it, so they are sent again only when another
    // sampler is used.
    if (texture->samplerHash.load(std::memory_order_relaxed) != sampler->hash) {
        ZDRRendererContextApplyTextureSampler(context, texture, sampler);
        texture->samplerHash.store(sampler->hash, std::memory_order_relaxed);
    }
    // Sent at each bind, apart from the hash test, because setParameters leaves this colour out.
    if (readsBorder(sampler))
        glTexParameterfv(target, GL_TEXTURE_BORDER_COLOR, &sampler->borderColor.r);
}

void ZDRRendererContextUnbindTexture(
    ZDRRendererContext* context, const ZDRTexture* texture, int32_t unit)
{
    if (!texture || unit >= context->maxTextureUnits)
        return;
    glActiveTexture(GL_TEXTURE0 + context->textureUnitOffset + uint32_t(unit));
    bindName(context, texture->targetMode, 0);
    bindSampler(context, unit, 0);
    // Clears the record so that unbinding all units doesn't unbind this one again. unitsUsed may
    // stay too high, since empty units are skipped.
    if (size_t(unit) < std::size(context->unitTargets))
        context->unitTargets[unit] = 0;
}

void ZDRRendererContextUnbindTextureUnit(ZDRRendererContext* context, uint32_t unit)
{
    if (unit >= std::size(context->unitTargets))
        return;
    // Reads and clears the record in one step. 0 means that nothing is recorded here, and GL isn't
    // called.
    if (uint32_t target = std::exchange(context->unitTargets[unit], 0)) {
        glActiveTexture(GL_TEXTURE0 + context->textureUnitOffset + unit);
        bindName(context, target, 0);
        bindSampler(context, int32_t(unit), 0);
    }
}

void ZDRRendererContextUnbindTextureUnits(ZDRRendererContext* context)
{
    for (uint32_t unit = 0; unit < context->unitsUsed; unit++)
        ZDRRendererContextUnbindTextureUnit(context, unit);
    context->unitsUsed = 0;
}

bool ZDRRendererContextBindEffectSlot(ZDRRendererContext* context, ZDRResourceManager* manager,
    ZDREffectSlot* slot, int32_t samplerLocation, int32_t unit, int32_t matrixLocation)
{
    ZDRTextureSampler* sampler =
        slot->textureSampler ? slot->textureSampler.get() : ZDRTextureSamplerGetDefault();
    // A texture already in the slot wins over its image, which is made resident only when there is
    // none.
    HBRef<ZDRTexture> texture = slot->texture;
    if (!texture && slot->image)
        texture = ZDRResourceManagerMakeImageResident(manager, slot->image, sampler, context);
    // The matrix is sent before the test for a texture, so it is set even when the function
    // returns false.
    if (matrixLocation != -1) {
        ZDRMatrix4x4 matrix = slot->imageTransform ? ZDRTransformsGetMatrix(slot->imageTransform)
                                                   : kZDRMatrix4x4Identity;
        ZDRRendererContextSetMatrix4x4UniformAtLocation(context, matrixLocation, &matrix, 1);
    }
    if (!texture)
        return false;
    ZDRRendererContextBindTexture(context, texture, sampler, nullptr, unit);
    ZDRRendererContextSetIntUniformAtLocation(context, samplerLocation, unit);
    return true;
}

bool ZDRRendererContextExecuteSlotTextureProxy(ZDRRendererContext* context,
    ZDRResourceManager* manager, ZDREngineContext* engineContext, ZDREffectSlot* slot)
{
    if (!slot->imageProxy)
        return false;
    ZDRGLStateScope scope;
    // Making the proxy's image may draw with this same context. The caller's states are put aside,
    // drawing starts from the reset ones, and the pop below must match this push.
    ZDRRendererContextPushAllStates(context);
    ZDRRendererContextResetAllStates(context);
    ZDRRendererContextSetFrontFace(context, true); // what asks for it may be a reflection
    auto texture = ZDRResourceManagerMakeImageProxyResident(
        manager, slot->imageProxy, slot->textureSampler, context, engineContext);
    // From here on ZDRRendererContextBindEffectSlot finds the result as the slot's texture.
    ZDREffectSlotSetTexture(slot, texture);
    ZDRRendererContextPopAllStates(context);
    return true;
}

// Making empty ones, and deleting

uint32_t ZDRRendererContextComputeInternalSize(
    uint32_t target, int64_t width, int64_t height, int64_t depth)
{
    // GL answers questions about levels for single faces, not for the whole cube, so one face is
    // measured and taken six times.
    if (target == GL_TEXTURE_CUBE_MAP)
        return 6
            * ZDRRendererContextComputeInternalSize(
                GL_TEXTURE_CUBE_MAP_POSITIVE_X, width, height, depth);
    // Sums the bits of a texel in level 0 of the bound texture; components that the format lacks
    // add 0. With 8 bits in each of four components, 256 x 256 x 1 texels give 32 * 65536 / 8 =
    // 262144 bytes.
    GLint bits = 0;
    for (GLenum component : {GL_TEXTURE_RED_SIZE, GL_TEXTURE_GREEN_SIZE, GL_TEXTURE_BLUE_SIZE,
             GL_TEXTURE_ALPHA_SIZE, GL_TEXTURE_DEPTH_SIZE}) {
        GLint size = 0;
        glGetTexLevelParameteriv(target, 0, component, &size);
        bits += size;
    }
    return uint32_t(int64_t(bits) * width * height * depth / 8);
}

static void deleteName(uint32_t name)
{
    glDeleteTextures(1, &name);
}

void ZDRRendererContextDeleteTexture(ZDRRendererContext*, ZDRTexture* texture)
{
    // A locked texture or an attachment is left whole, without a message, and the caller isn't
    // told.
    if (ZDRVRAMResourceLockCount(texture) || texture->isAttachment)
        return;
    texture->clientStorage = nullptr;
    // The pointer is cleared as it is handed over, so a second call can't release the same memory
    // again.
    ZDRComputeReleaseMemory(std::exchange(texture->computeMemory, nullptr));
    if (!texture->name)
        return;
    // Counts are taken from the texture's origin, not from the context passed in, which isn't
    // used. The size becomes signed before the minus, so that it can't wrap around.
    ZDRGLOriginCountAlive(
        texture->origin, &ZDRRendererContextStats::texMemory, -int64_t(texture->serverStorageSize));
    ZDRGLOriginCountAlive(texture->origin, &ZDRRendererContextStats::texCount, -1);
    ZDRVRAMResourceDeleteInGL(texture, deleteName);
}
