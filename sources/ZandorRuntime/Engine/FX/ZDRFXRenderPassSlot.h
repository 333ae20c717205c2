/*
 * A pass and a slot name held together, so that a dictionary of connexions can say where a value
 * comes from or goes to.
 */
#pragma once

#include "Host/Base/HBString.h"

struct ZDRFXRenderPass;

extern HBClass kZDRFXRenderPassSlotContextClass;

// One end of a connexion.
struct ZDRFXRenderPassSlot : HBObject {
    static constexpr HBClass& kClass = kZDRFXRenderPassSlotContextClass;

    // Both are counted references, so a slot keeps its pass alive. Either may be null until it is
    // set.
    HBRef<ZDRFXRenderPass> pass;
    HBRef<HBString> slotName;
};

uint32_t ZDRFXRenderPassSlotGetTypeID();
HBRef<ZDRFXRenderPassSlot> ZDRFXRenderPassSlotCreate(
    ZDRFXRenderPass* pass = nullptr, HBString* name = nullptr);
ZDRFXRenderPass* ZDRFXRenderPassSlotGetPass(const ZDRFXRenderPassSlot* slot);
void ZDRFXRenderPassSlotSetPass(ZDRFXRenderPassSlot* slot, ZDRFXRenderPass* pass);
HBString* ZDRFXRenderPassSlotGetSlotName(const ZDRFXRenderPassSlot* slot);
void ZDRFXRenderPassSlotSetSlotName(ZDRFXRenderPassSlot* slot, HBString* name);
