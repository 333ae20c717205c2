#pragma once

#include "ZandorRuntime/Foundation/ZDRType.h"

struct ZDREngineContext;
struct ZDRFXRenderPass;
struct ZDRNode;

extern HBClass kZDRRendererDelegateContextClass;

// Called while the node is drawn, under the locks of the frame, with the node's world matrix as
// model matrix.
using ZDRRendererDelegateCallback = void (*)(
    ZDREngineContext* context, ZDRNode* node, HBObject* owner, ZDRFXRenderPass* pass);

inline constexpr uint8_t kZDRRendererDelegateDrawsOpaqueContent = 2; // a transparency mode

// Draws in place of a node's geometry, as long as its owner lives.
struct ZDRRendererDelegate : HBObject {
    static constexpr HBClass& kClass = kZDRRendererDelegateContextClass;

    ZDRRendererDelegateCallback callback = nullptr;
    uint8_t transparencyMode = 0;
    HBWeak<HBObject> owner;
};

HBRef<ZDRRendererDelegate> ZDRRendererDelegateCreate(
    ZDRRendererDelegateCallback callback, uint32_t transparencyMode, HBObject* owner);
uint8_t ZDRRendererDelegateGetTransparencyMode(const ZDRRendererDelegate* delegate);
void ZDRRendererDelegateFireWithNode(
    ZDRRendererDelegate* delegate, ZDREngineContext* context, ZDRNode* node, ZDRFXRenderPass* pass);
