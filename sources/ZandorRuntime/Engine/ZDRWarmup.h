#pragma once

#include "Host/Base/HBArray.h"

#include <functional>

struct ZDREngineContext;
struct ZDRGeometry;
struct ZDRMaterial;
struct ZDRNode;
struct ZDRScene;

// Uploads what will be drawn, so that the first frame doesn't have to. The caller holds the GL
// context and the scene. The test is asked after each step; when it says true the work ends at once
// and the result is false.
using ZDRWarmupAbortBlock = std::function<bool()>;

bool ZDRWarmupMaterialVRAMResourcesForEngineContext(
    ZDRMaterial* material, ZDREngineContext* context, const ZDRWarmupAbortBlock& abort = {});
bool ZDRWarmupGeometryVRAMResourcesForEngineContext(
    ZDRGeometry* geometry, ZDREngineContext* context, const ZDRWarmupAbortBlock& abort = {});
bool ZDRWarmupNodeTreeVRAMResourcesForEngineContext(
    ZDRNode* node, ZDREngineContext* context, const ZDRWarmupAbortBlock& abort = {});
bool ZDRWarmupSceneVRAMResourcesForEngineContext(
    ZDRScene* scene, ZDREngineContext* context, const ZDRWarmupAbortBlock& abort = {});

// Each image that a material of the scene shows, once, with its sampler at the same place: first
// the plain images, then the others.
void ZDRSceneAppendImagesAndTextureSamplers(
    ZDRScene* scene, HBMutableArray* images, HBMutableArray* samplers);
