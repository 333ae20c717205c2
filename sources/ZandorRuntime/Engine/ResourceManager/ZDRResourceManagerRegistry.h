#pragma once

struct HGLContext;
struct ZDRRendererContext;

// Every renderer context holds one registration of its GL context; with the last one the resource
// manager of that GL context goes.
void ZDRResourceManagerRegistryRetainContext(HGLContext* glContext);
void ZDRResourceManagerRegistryReleaseContext(ZDRRendererContext* context, HGLContext* glContext);
