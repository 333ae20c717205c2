// What differs between the elements of a run goes to GL in one buffer, which programs read as a
// texture. Both are made on demand and go with the GL context.

#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContextInternal.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRBufferObject.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRTexture.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgramObject.h"

#include <epoxy/gl.h>

using Stats = ZDRRendererContextStats;

// Next to the one that uploads use.
static uint32_t unitOf(const ZDRRendererContext* context)
{
    return context->uploadUnit - 1;
}

// Replaces the whole content on each call, while the buffer keeps its name, so a texture made from
// it earlier reads the new numbers.
static bool fillBuffer(ZDRRendererContext* context, std::span<const float> numbers)
{
    auto size = uint32_t(numbers.size_bytes());
    if (!context->runBuffer)
        context->runBuffer =
            ZDRRendererContextAllocateBufferObject(context, kZDRBufferObjectTargetVertices, size);
    ZDRBufferObject* buffer = context->runBuffer;
    if (!buffer)
        return false;
    glBindBuffer(GL_ARRAY_BUFFER, GLuint(buffer->name));
    glBufferData(GL_ARRAY_BUFFER, size, numbers.data(), GL_STREAM_DRAW);
    context->stats.vboSwitches++;
    // Counts only the difference: going from 4000 to 1600 bytes changes the total by -2400. The
    // widening to 64 bits keeps that negative.
    ZDRRendererContextCountAlive(context, &Stats::vboMemory, int64_t(size) - buffer->size);
    buffer->size = size;
    return true;
}

// Of the buffer, on the active unit.
static void makeTexture(ZDRRendererContext* context)
{
    GLuint name = 0;
    glGenTextures(1, &name);
    glBindTexture(GL_TEXTURE_BUFFER, name);
    // Four floats make one texel, so a program fetches the numbers in groups of four: float 8 is
    // the first component of texel 2.
    glTexBuffer(GL_TEXTURE_BUFFER, GL_RGBA32F, GLuint(context->runBuffer->name));
    context->runTexture = ZDRTextureCreate();
    ZDRTextureSetID(context->runTexture, name, GL_TEXTURE_BUFFER);
    ZDRRendererContextCountAlive(context, &Stats::texCount, 1);
    ZDRRendererContextDidMakeResource(context, context->runTexture);
}

// Uploads the numbers and points the current program's u_run at the unit that holds them. A
// program object must be bound before, as the uniform is looked up in it. Returns false if there
// is no buffer, before any texture state has changed.
bool ZDRRendererContextBindRunData(ZDRRendererContext* context, std::span<const float> numbers)
{
    if (!fillBuffer(context, numbers))
        return false;
    glActiveTexture(GL_TEXTURE0 + unitOf(context));
    // A negative value means nothing is saved yet. Only the first bind of a series asks GL; later
    // ones would find the run texture itself and lose what was there before.
    if (context->textureBeforeRuns < 0) {
        glGetIntegerv(GL_TEXTURE_BINDING_BUFFER, &context->textureBeforeRuns);
        context->stats.getCount++;
    }
    // Has to follow the query above, since making the texture also binds it.
    if (!context->runTexture)
        makeTexture(context);
    glBindTexture(GL_TEXTURE_BUFFER, GLuint(context->runTexture->name));
    glActiveTexture(GL_TEXTURE0);
    context->stats.texSwitches++;
    ZDRRendererContextSetIntUniformAtLocation(context,
        ZDRFXGLSLProgramObjectGetUniformLocationOfSymbolNamed(context->programObject, "u_run"_hb),
        int32_t(unitOf(context)));
    return true;
}

// Puts back the texture saved by the first bind and marks it as not saved, so another call does
// nothing. A saved name of 0 is valid and leaves the unit empty.
void ZDRRendererContextUnbindRunData(ZDRRendererContext* context)
{
    int32_t name = std::exchange(context->textureBeforeRuns, -1);
    if (name < 0)
        return;
    glActiveTexture(GL_TEXTURE0 + unitOf(context));
    glBindTexture(GL_TEXTURE_BUFFER, GLuint(name));
    glActiveTexture(GL_TEXTURE0);
    context->stats.texSwitches++;
}

// Both go together, because the texture reads from this very buffer. The pointers are cleared, so
// the next bind makes a new pair.
void ZDRRendererContextForgetRunData(ZDRRendererContext* context)
{
    if (auto texture = std::exchange(context->runTexture, nullptr))
        ZDRRendererContextDeleteTexture(context, texture);
    if (auto buffer = std::exchange(context->runBuffer, nullptr))
        ZDRRendererContextDeleteBufferObject(context, buffer);
}
