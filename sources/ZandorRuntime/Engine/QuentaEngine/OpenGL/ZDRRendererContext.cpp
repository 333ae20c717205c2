/*
 * Makes renderer contexts, ties them to GL contexts and keeps their settings.
 * ZDRRendererContextSetGLContext is the centre: it drops what belonged to the old GL context,
 * reads what the new one can do and tells the resource manager registry of both. Creation with a
 * GL context and finalizing go through it as well. The switches and values further down are only
 * stored here, without a GL call, whereas the questions about extensions and version ask GL and
 * need its context current.
 */
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"

#include "ZandorRuntime/Engine/ResourceManager/ZDRResourceManagerRegistry.h"
#include "ZandorRuntime/Foundation/ZDRPropertyList.h"

#include <algorithm>
#include <cstdlib>
#include <epoxy/gl.h>

static void finalize(HBObject* object)
{
    // Setting null takes the same path as a change of GL context, so there is one place that lets
    // go of GL objects. Without a GL context it returns at once.
    ZDRRendererContextSetGLContext(static_cast<ZDRRendererContext*>(object), nullptr);
}

constinit HBClass kZDRRendererContextContextClass{
    .name = "ZDRRendererContext",
    .create = HBCreateInstance<ZDRRendererContext>,
    .finalize = finalize,
};

HBRef<ZDRRendererContext> ZDRRendererContextCreate()
{
    auto context = HBCreate<ZDRRendererContext>();
    // The stacks are null in a fresh instance. They don't depend on GL, so they exist before there
    // is a GL context and outlast a change of it.
    for (auto& stack : context->transformStacks)
        stack = ZDRTransformsStackCreate();
    return context;
}

HBRef<ZDRRendererContext> ZDRRendererContextCreateWithOptions(HBDictionary*)
{
    return ZDRRendererContextCreate();
}

HBRef<ZDRRendererContext> ZDRRendererContextCreateWithGLContext(HGLContext* glContext)
{
    auto context = ZDRRendererContextCreate();
    ZDRRendererContextSetGLContext(context, glContext);
    return context;
}

static void readPixelFormat(ZDRRendererContext* context, const HGLPixelFormat* format)
{
    // Without multisampling the format may say 0 samples, which still takes the memory of one.
    // With 32 colour bits and 4 samples a pixel takes 32 / 8 * 4 = 16 bytes. The sample count
    // itself is kept as the format gives it.
    uint32_t samples = uint32_t(std::max(format->samples, 1));
    context->profile = format->profile == kHGLProfile3_2Core ? kZDRProfileCore : kZDRProfileLegacy;
    context->sampleCount = uint32_t(format->samples);
    context->backBufferBytesPerPixel = uint32_t(format->colorBits) / 8 * samples;
    context->depthBufferBytesPerPixel =
        uint32_t(format->depthBits + format->stencilBits) / 8 * samples;
}

static bool isNameOfProcessor(std::string_view renderer)
{
    // Only the start is compared, because Mesa puts details such as versions after the name.
    return renderer.starts_with("llvmpipe") || renderer.starts_with("softpipe");
}

// Mesa on the processor takes memory for the vertices of each draw and gives it back. glibc returns
// that to the system, which has to clear it anew for the next draw, until the program has once
// freed a block as large as this one: just below the largest size that counts for it. Limits that
// the program or its environment has set stay as they are.
static void keepFreedMemory()
{
    // The volatile pointer keeps the compiler from dropping the pair of calls, which has no other
    // visible effect.
    void* volatile block = std::malloc((32 << 20) - (64 << 10)); // never touched
    std::free(block);
}

static void readCapabilities(ZDRRendererContext* context)
{
    // This needs no current GL context, so the profile and the sizes are right even when the lock
    // below fails. The fields after it then keep what they had.
    readPixelFormat(context, context->glContext->pixelFormat);
    HGLContextLock lock(context->glContext);
    if (!lock)
        return;
    context->drawsOnProcessor =
        isNameOfProcessor(reinterpret_cast<const char*>(glGetString(GL_RENDERER)));
    if (context->drawsOnProcessor) {
        // The allocator belongs to the whole process, so one time is enough for all contexts.
        static constinit std::once_flag once;
        std::call_once(once, keepFreedMemory);
    }
    // epoxy gives ten times the major version plus the minor one, so 32 is OpenGL 3.2.
    context->drawsRuns = epoxy_gl_version() >= 32;
    glGetIntegerv(GL_MAX_TEXTURE_IMAGE_UNITS, &context->maxTextureUnits);
    glGetIntegerv(GL_MAX_VERTEX_ATTRIBS, &context->maxAttributes);
    // Sampler objects are part of OpenGL from 3.3 on; older versions may have them as an
    // extension.
    context->hasSamplers =
        epoxy_gl_version() >= 33 || epoxy_has_gl_extension("GL_ARB_sampler_objects");
    GLint units = 0, largest = 0;
    glGetIntegerv(GL_MAX_COMBINED_TEXTURE_IMAGE_UNITS, &units);
    // The last of the units of all stages together: with 48 it is number 47. Taking at least 1
    // keeps the subtraction from wrapping around when GL reports none.
    context->uploadUnit = uint32_t(std::max(units, 1)) - 1;
    glGetIntegerv(GL_MAX_TEXTURE_SIZE, &largest);
    // A size that isn't 0 stays, so a limit set before the GL context holds against GL's own.
    if (!context->maxTextureWidth)
        context->maxTextureWidth = largest;
    if (!context->maxTextureHeight)
        context->maxTextureHeight = largest;
}

void ZDRRendererContextSetGLContext(ZDRRendererContext* context, HGLContext* glContext)
{
    // Setting the same one again keeps the vertex arrays, samplers and other things made for it.
    if (context->glContext == glContext)
        return;
    // All this comes before the field changes. Vertex arrays, run data and samplers are names in
    // the old GL context, and these functions learn which one that is only from the renderer
    // context.
    if (context->glContext) {
        ZDRRendererContextForgetVertexArrays(context);
        ZDRRendererContextForgetRunData(context);
        ZDRRendererContextForgetSamplers(context);
        ZDRResourceManagerRegistryReleaseContext(context, context->glContext);
    }
    // It belongs to the share group of the old GL context. The next request makes or finds one for
    // the new group.
    context->compute = nullptr;
    context->glContext = glContext;
    context->renderer = 0;
    // The profile and the other things read from the last GL context stay as they were.
    if (!glContext)
        return;
    // Reads through the field, so it has to follow the assignment above.
    readCapabilities(context);
    ZDRResourceManagerRegistryRetainContext(glContext);
}

HGLContext* ZDRRendererContextGetGLContext(const ZDRRendererContext* context)
{
    return context->glContext;
}

ZDRRendererContextProfile ZDRRendererContextGetProfile(const ZDRRendererContext* context)
{
    return context->profile;
}

uint32_t ZDRRendererContextGetRenderer(const ZDRRendererContext* context)
{
    return context->renderer;
}

void ZDRRendererContextSetRenderer(ZDRRendererContext* context, uint32_t renderer)
{
    context->renderer = renderer;
}

void ZDRRendererContextGetMaxTextureSize(
    const ZDRRendererContext* context, double* width, double* height)
{
    *width = context->maxTextureWidth;
    *height = context->maxTextureHeight;
}

// A size of 0 asks for GL's own limit, but that is filled in only when another GL context is set.
// Until then the getter gives 0.
void ZDRRendererContextSetMaxTextureSize(ZDRRendererContext* context, double width, double height)
{
    context->maxTextureWidth = width;
    context->maxTextureHeight = height;
}

static const char* textOf(const GLubyte* text)
{
    return reinterpret_cast<const char*>(text);
}

bool ZDRRendererContextExtensionSupported(ZDRRendererContext* context, std::string_view name)
{
    if (!context->glContext)
        return false;
    // The two profiles need different questions: core no longer has the single string of all
    // extensions, and legacy GL before 3.0 can't list them one by one.
    if (context->profile == kZDRProfileLegacy) {
        const char* extensions = textOf(glGetString(GL_EXTENSIONS));
        return extensions && std::string_view(extensions).find(name) != std::string_view::npos;
    }
    // Part of every 3.2 core context, whether it lists them or not.
    if (name == "GL_EXT_framebuffer_multisample" || name == "GL_ARB_texture_float")
        return true;
    GLint count = 0;
    glGetIntegerv(GL_NUM_EXTENSIONS, &count);
    for (GLint i = 0; i < count; i++) {
        const char* extension = textOf(glGetStringi(GL_EXTENSIONS, GLuint(i)));
        // Here the whole name has to match, unlike in the legacy search.
        if (extension && name == extension)
            return true;
    }
    return false;
}

float ZDRRendererContextGetGraphicAPIVersion(ZDRRendererContext* context)
{
    // One value for the process: the first renderer context that gets an answer from GL settles it
    // for all others. Until then each call with a GL context tries again.
    static constinit std::atomic<float> version = -1;
    if (version < 0 && context->glContext) {
        if (const char* text = textOf(glGetString(GL_VERSION)))
            version = float(HBParseDouble(text));
    }
    return version;
}

uint64_t ZDRRendererContextMaximumAvailableTextureMemory()
{
    // Shifting by 20 turns megabytes into bytes. The cast comes first because 4096 megabytes are
    // 2^32 bytes, one more than 32 bits can hold.
    return uint64_t(HGLGetRendererInformation().textureMemory) << 20;
}

uint64_t ZDRRendererContextMaximumAvailableVideoMemory()
{
    return uint64_t(HGLGetRendererInformation().videoMemory) << 20;
}

const char* ZDRGetGLErrorName(uint32_t error)
{
    switch (error) {
    case GL_NO_ERROR:
        return "no error";
    case GL_INVALID_ENUM:
        return "invalid enum";
    case GL_INVALID_VALUE:
        return "invalid value";
    case GL_INVALID_OPERATION:
        return "invalid operation";
    case GL_STACK_OVERFLOW:
        return "stack overflow";
    }
    // Codes without a case of their own, such as running out of memory, end here.
    return "unknown error";
}

bool ZDRRendererContextGetEnableEnvMapping(const ZDRRendererContext* context)
{
    return context->hasEnvironmentMapping;
}

void ZDRRendererContextSetEnableEnvMapping(ZDRRendererContext* context, bool enable)
{
    context->hasEnvironmentMapping = enable;
}

bool ZDRRendererContextGetEnableTexturePacking(const ZDRRendererContext* context)
{
    return context->packsTextures;
}

void ZDRRendererContextSetEnableTexturePacking(ZDRRendererContext* context, bool enable)
{
    context->packsTextures = enable;
}

void ZDRRendererContextSetEnableCullingFromMaterialProperties(
    ZDRRendererContext* context, bool enable)
{
    context->cullsFromMaterialProperties = enable;
}

bool ZDRRendererContextGetEnableRestrictedMaterialProperties(const ZDRRendererContext* context)
{
    return context->restrictsMaterialProperties;
}

void ZDRRendererContextSetEnableRestrictedMaterialProperties(
    ZDRRendererContext* context, bool enable)
{
    context->restrictsMaterialProperties = enable;
}

bool ZDRRendererContextGetEnableBlending(const ZDRRendererContext* context)
{
    return context->blends;
}

void ZDRRendererContextSetEnableBlending(ZDRRendererContext* context, bool enable)
{
    context->blends = enable;
}

bool ZDRRendererContextGetFramebufferDestinationIsPremultipled(const ZDRRendererContext* context)
{
    return context->destinationIsPremultiplied;
}

void ZDRRendererContextSetFramebufferDestinationIsPremultipled(
    ZDRRendererContext* context, bool flag)
{
    context->destinationIsPremultiplied = flag;
}

void ZDRRendererContextGetAdditionalMaterialModulationColor(
    const ZDRRendererContext* context, ZDRColor4* color)
{
    // Null is accepted and leaves nothing written.
    if (color)
        *color = context->materialModulation;
}

void ZDRRendererContextSetAdditionalMaterialModulationColor(
    ZDRRendererContext* context, const ZDRColor4& color)
{
    context->materialModulation = color;
}

uint32_t ZDRRendererContextGetTextureUnitOffset(const ZDRRendererContext* context)
{
    return context->textureUnitOffset;
}

void ZDRRendererContextSetTextureUnitOffset(ZDRRendererContext* context, uint32_t offset)
{
    context->textureUnitOffset = offset;
}

HBObject* ZDRRendererContextGetValueForKey(const ZDRRendererContext* context, const HBString* key)
{
    return context->values ? context->values->get(key) : nullptr;
}

void ZDRRendererContextSetValueForKey(ZDRRendererContext* context, HBString* key, HBObject* value)
{
    if (!context->values) {
        // Removing a key from nothing shouldn't make a dictionary.
        if (!value)
            return;
        context->values = HBMutableDictionaryCreate();
    }
    context->values->set(key, value);
    // Taking out the last value drops the dictionary, which keeps the rule that it is null when
    // empty. The boolean getter below depends on it.
    if (!context->values->count())
        context->values = nullptr;
}

bool ZDRRendererContextGetBooleanValueForKey(
    const ZDRRendererContext* context, const HBString* key, bool defaultValue)
{
    // The default is passed on only while some value is stored, under whatever key. Once the last
    // one is removed, a caller whose default is true gets false.
    return context->values && ZDRDictionaryBooleanValueForKey(context->values, key, defaultValue);
}
