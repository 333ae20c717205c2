/*
 * Holds a callback that draws in place of a node's geometry, together with a transparency mode and
 * a weakly held owner. Firing it passes the owner on to the callback.
 */
#include "ZandorRuntime/Engine/ZDRRendererDelegate.h"

#include "Host/Base/HBFormat.h"

static HBRef<HBString> copyDescription(const HBObject* delegate)
{
    return HBStringCreateWithFormat("<ZDRRendererDelegate %p>", static_cast<const void*>(delegate));
}

constinit HBClass kZDRRendererDelegateContextClass{
    .name = "ZDRRendererDelegate", .copyDescription = copyDescription};

HBRef<ZDRRendererDelegate> ZDRRendererDelegateCreate(
    ZDRRendererDelegateCallback callback, uint32_t transparencyMode, HBObject* owner)
{
    auto delegate = HBCreate<ZDRRendererDelegate>();
    delegate->callback = callback;
    // Just the low eight bits are kept: 258 would become 2, the mode for opaque content.
    delegate->transparencyMode = uint8_t(transparencyMode);
    delegate->owner = owner;
    return delegate;
}

uint8_t ZDRRendererDelegateGetTransparencyMode(const ZDRRendererDelegate* delegate)
{
    return delegate->transparencyMode;
}

void ZDRRendererDelegateFireWithNode(
    ZDRRendererDelegate* delegate, ZDREngineContext* context, ZDRNode* node, ZDRFXRenderPass* pass)
{
    // Once the owner is gone, the call is skipped silently.
    if (auto owner = delegate->owner.get())
        delegate->callback(context, node, owner, pass);
}
