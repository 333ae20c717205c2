/*
 * Makes and reads slots, each a pass paired with the name of one of its inputs or outputs. The
 * scheduler follows such pairs to find the pass at the other end of a connexion. The getters hand
 * out plain pointers, so a caller that may outlive the slot's hold on them needs a reference of
 * its own.
 */
#include "ZandorRuntime/Engine/FX/ZDRFXRenderPassSlot.h"

#include "ZandorRuntime/Engine/FX/ZDRFXRenderPass.h"
#include "ZandorRuntime/Foundation/ZDRType.h"

constinit HBClass kZDRFXRenderPassSlotContextClass{
    .name = "ZDRFXRenderPassSlot",
    .create = HBCreateInstance<ZDRFXRenderPassSlot>,
};

uint32_t ZDRFXRenderPassSlotGetTypeID()
{
    return ZDRTypeRegister(kZDRFXRenderPassSlotContextClass);
}

HBRef<ZDRFXRenderPassSlot> ZDRFXRenderPassSlotCreate(ZDRFXRenderPass* pass, HBString* name)
{
    auto slot = HBCreate<ZDRFXRenderPassSlot>();
    slot->pass = pass;
    slot->slotName = name;
    return slot;
}

ZDRFXRenderPass* ZDRFXRenderPassSlotGetPass(const ZDRFXRenderPassSlot* slot)
{
    return slot->pass;
}

void ZDRFXRenderPassSlotSetPass(ZDRFXRenderPassSlot* slot, ZDRFXRenderPass* pass)
{
    slot->pass = pass;
}

HBString* ZDRFXRenderPassSlotGetSlotName(const ZDRFXRenderPassSlot* slot)
{
    return slot->slotName;
}

void ZDRFXRenderPassSlotSetSlotName(ZDRFXRenderPassSlot* slot, HBString* name)
{
    slot->slotName = name;
}
