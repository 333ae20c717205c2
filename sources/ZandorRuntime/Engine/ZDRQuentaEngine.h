#pragma once

#include "ZandorRuntime/Engine/ZDREngineAdaptor.h"
#include "ZandorRuntime/Math/ZDRMatrix4x4.h"

struct ZDRFXRenderPass;
struct ZDRNode;
struct ZDRVector4;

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

// The node from which trees are drawn: the point of view, or the first camera where that has
// neither camera nor light. Null without any.
ZDRNode* ZDRQuentaEngineGetEye(ZDREngineContext* context);
// From the world into a picture of that size that is drawn from the node, without what refining
// adds. With a mirror, from what is seen in it, where it seems to be. False without camera and
// light.
bool ZDRQuentaEngineGetViewProjection(const ZDREngineContext* context, ZDRNode* eye,
    ZDRNode* mirror, const ZDRVector4& viewport, ZDRMatrix4x4* matrix);

// Moves the projection by a part of a pixel while pictures are refined.
void ZDRQuentaEngineSetJitteredProjectionMatrix(ZDREngineContext* context, ZDRFXRenderPass* pass);

// They make sure that there is a pass for trees that are drawn without one.
void ZDRQuentaEngineRenderGeometry();
void ZDREngineRenderGeometry();
