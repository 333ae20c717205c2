#pragma once

#include "ZandorRuntime/Core/ZDREntity.h"

struct ZDRMorpher;

extern HBClass kZDRSkinContextClass;

// Which joints move which vertices.
struct ZDRSkin : ZDREntity {
    static constexpr HBClass& kClass = kZDRSkinContextClass;
};

void ZDRSkinSetInfluencingMorpher(ZDRSkin* skin, ZDRMorpher* morpher);
