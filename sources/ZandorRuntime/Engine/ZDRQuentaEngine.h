#pragma once

#include "ZandorRuntime/Engine/ZDREngineAdaptor.h"

struct ZDRFXRenderPass;
struct ZDRNode;

// The built-in engine. Whatever draws is called as ZDREngineAdaptorRender says.

HBRef<ZDREngineAdaptor> ZDRQuentaEngineCreate();
HBRef<ZDREngineAdaptor> ZDRCreateBuiltInQuentaEngine(); // the same
HBRef<ZDREngineAdaptor> ZDRQuentaEngineCreateWithOptions(HBDictionary* options);

bool ZDRQuentaEngineSetupEngineWithScene(
    ZDREngineAdaptor* adaptor, ZDRScene* scene, HBDictionary* options);
bool ZDRQuentaEngineRenderScene(ZDREngineAdaptor* adaptor, void* argument, double time);
void ZDRQuentaEngineCleanup(ZDREngineAdaptor* adaptor);

// Draws a tree, from the point of view and with the material that the pass has as inputs, if any.
// The pass may be null.
void ZDRQuentaEngineRenderNodeTree(ZDREngineContext* context, ZDRFXRenderPass* pass, ZDRNode* root);

// Moves the projection by a part of a pixel while pictures are refined.
void ZDRQuentaEngineSetJitteredProjectionMatrix(ZDREngineContext* context, ZDRFXRenderPass* pass);

// They make sure that there is a pass for trees that are drawn without one.
void ZDRQuentaEngineRenderGeometry();
void ZDREngineRenderGeometry();
