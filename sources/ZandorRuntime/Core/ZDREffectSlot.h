#pragma once

#include "ZandorRuntime/Foundation/ZDRType.h"

extern HBClass kZDREffectSlotContextClass;

enum : int32_t {
    kZDREffectSlotGobo = 14,       // of a light
    kZDREffectSlotBackground = 15, // of a scene
    kZDREffectSlotCustom = 16,     // of a geometry or material
};

// The content of one shadable property: a colour or an image.
struct ZDREffectSlot : HBObject {
    static constexpr HBClass& kClass = kZDREffectSlotContextClass;
};

HBRef<ZDREffectSlot> ZDREffectSlotCreate(HBObject* owner, int32_t property); // owner not retained
