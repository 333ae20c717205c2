#pragma once

#include "ZandorRuntime/Animation/ZDRAnimatableParamController.h"

struct ZDREngineSubTree;
struct ZDRFXRenderPass;
struct ZDRRendererElement;
struct ZDRRendererElementState;

// Makes the parameters of a node's image filters animatable.
extern const ZDRAnimatableParamControllerCallbacks kZDRHFFilterParamControllerCallbacks;

// Draws the element that stands for a node with image filters: the node and all below it into a
// picture, that through the filters, and the result into the tree.
void ZDRFXRenderPassDrawFilteredNode(
    ZDRRendererElementState* state, ZDRRendererElement* element, const ZDREngineSubTree* tree);

bool ZDRFXRenderPassIsNodeHFFilter(const ZDRFXRenderPass* pass);
