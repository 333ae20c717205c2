#pragma once

#include "Host/Base/HBObject.h"

struct HGLContext;
struct ZDRRendererContext;
struct ZDRResourceManager;

// The resource manager of all GL contexts that share objects with this one. Null when there is none
// and none is to be made.
HBRef<ZDRResourceManager> ZDRResourceManagerRegistryGetResourceManagerForContext(
    const HGLContext* glContext, bool create);

// Every renderer context holds one registration of its GL context. With the last one in a group of
// GL contexts that share objects, the registry lets the group's resource manager go.
void ZDRResourceManagerRegistryRetainContext(HGLContext* glContext);
void ZDRResourceManagerRegistryReleaseContext(ZDRRendererContext* context, HGLContext* glContext);
