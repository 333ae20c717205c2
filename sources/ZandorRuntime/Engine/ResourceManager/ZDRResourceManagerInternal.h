#pragma once

#include "ZandorRuntime/Engine/ResourceManager/ZDRResourceManager.h"

// What a table has let go, kept until no lock is held any more.
using ZDRResources = std::vector<HBRef<ZDRVRAMResource>>;

// Under the residency mutex.
ZDRResourceManager::GLContextEntry& ZDRResourceManagerEntryForContext(
    ZDRResourceManager* manager, const ZDRRendererContext* context);
void ZDRResourceManagerTakeImage(
    ZDRResourceManager* manager, const ZDRImage* image, ZDRResources* taken);
void ZDRResourceManagerTakeProgram(
    ZDRResourceManager* manager, const ZDRFXProgram* program, ZDRResources* taken);

// Those of the GL context. They are cleaned up with the next flush.
void ZDRResourceManagerPostponeAllTextureProxy(
    ZDRResourceManager* manager, const ZDRRendererContext* context);

// Without a lock. The GL objects go as soon as a GL context of the group is current.
void ZDRResourceManagerDelete(ZDRResourceManager* manager, const ZDRResources& resources);
// Vertex arrays that name a buffer which has gone are made anew.
void ZDRResourceManagerDropVertexArrays(ZDRResourceManager* manager);
