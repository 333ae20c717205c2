#pragma once

#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRVRAMResource.h"

// For asserts: whether GL calls of this thread go to the right GL context.
inline bool ZDRRendererContextIsLocked(const ZDRRendererContext* context)
{
    return context->glContext && context->glContext->mutex.isHeld();
}

// Figures of what is alive. Other threads may lower them: whoever deletes, they go down where they
// went up.
void ZDRRendererContextCountAlive(
    ZDRRendererContext* context, uint32_t ZDRRendererContextStats::*figure, int64_t change);
void ZDRGLOriginCountAlive(
    const ZDRGLOrigin& origin, uint32_t ZDRRendererContextStats::*figure, int64_t change);

ZDRGLOrigin ZDRRendererContextGetOrigin(ZDRRendererContext* context);

// After the commands that make a GL object. When other contexts share it, GL says when it is
// complete.
void ZDRRendererContextDidMakeResource(ZDRRendererContext* context, ZDRVRAMResource* resource);
void ZDRRendererContextWaitForResource(ZDRRendererContext* context, ZDRVRAMResource* resource);

// Runs in any GL context of the resource's group, at once or when one is locked next. The resource
// forgets its GL objects.
void ZDRVRAMResourceDeleteInGL(ZDRVRAMResource* resource, void (*remove)(uint32_t name));

// Bytes of one level of the bound texture.
uint32_t ZDRRendererContextComputeInternalSize(
    uint32_t target, int64_t width, int64_t height, int64_t depth);

// How much data GL reads when there are so many vertices.
int64_t ZDRMeshSourceLengthForVertices(const ZDRMeshSource* source, int64_t vertexCount);
