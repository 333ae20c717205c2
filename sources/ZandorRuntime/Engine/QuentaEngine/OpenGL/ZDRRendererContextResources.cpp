// What all GL objects of the engine have in common.

#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContextInternal.h"

#include <cassert>
#include <epoxy/gl.h>

void ZDRRendererContextCountAlive(
    ZDRRendererContext* context, uint32_t ZDRRendererContextStats::*figure, int64_t change)
{
    // A negative change wraps when cast, and adding it modulo 2^32 still subtracts: 5 plus
    // 4294967295 gives 4. The addition is atomic, so concurrent calls lose no counts.
    std::atomic_ref(context->stats.*figure).fetch_add(uint32_t(change), std::memory_order_relaxed);
}

void ZDRGLOriginCountAlive(
    const ZDRGLOrigin& origin, uint32_t ZDRRendererContextStats::*figure, int64_t change)
{
    if (auto counter = origin.counter.get())
        ZDRRendererContextCountAlive(counter, figure, change);
}

ZDRGLOrigin ZDRRendererContextGetOrigin(ZDRRendererContext* context)
{
    return {context->glContext->shareGroup, context->glContext, context};
}

void ZDRRendererContextDidMakeResource(ZDRRendererContext* context, ZDRVRAMResource* resource)
{
    assert(ZDRRendererContextIsLocked(context));
    resource->origin = ZDRRendererContextGetOrigin(context);
    // With a single context in the group nobody else can use the resource, so no fence is needed.
    if (HGLShareGroupCountContexts(resource->origin.shareGroup) < 2)
        return;
    // Without fences the only way to be sure is to wait here until GL has finished everything.
    if (epoxy_gl_version() < 32 && !epoxy_has_gl_extension("GL_ARB_sync"))
        return glFinish();
    resource->fence = glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
    resource->isComplete = false;
    // The fence has to reach the GPU now, because the wait in the other context does not flush and
    // could not do it for this one anyway.
    glFlush();
}

void ZDRRendererContextWaitForResource(ZDRRendererContext* context, ZDRVRAMResource* resource)
{
    // The context that made the resource needs no wait, since GL runs its commands in order.
    if (resource->isComplete || resource->origin.glContext.get() == context->glContext)
        return;
    constexpr GLuint64 second = 1'000'000'000;
    glClientWaitSync(static_cast<GLsync>(resource->fence), 0, second);
    resource->isComplete = true;
}

// Name and fence are taken out of the resource first, so a second call finds 0 and removes
// nothing. The closure holds copies of both and does not need the resource to outlive this call.
void ZDRVRAMResourceDeleteInGL(ZDRVRAMResource* resource, void (*remove)(uint32_t name))
{
    auto name = uint32_t(std::exchange(resource->name, 0));
    auto fence = static_cast<GLsync>(std::exchange(resource->fence, nullptr));
    resource->isComplete = true;
    if (!name || !resource->origin.shareGroup)
        return;
    HGLShareGroupWhenCurrent(resource->origin.shareGroup, [=] {
        remove(name);
        if (fence)
            glDeleteSync(fence);
    });
}
