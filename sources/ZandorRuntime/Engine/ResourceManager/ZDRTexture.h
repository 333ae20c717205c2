#pragma once

#include "ZandorRuntime/Foundation/ZDRType.h"

extern HBClass kZDRTextureContextClass;

// A texture in the GPU's memory, or a part of one.
struct ZDRTexture : HBObject {
    static constexpr HBClass& kClass = kZDRTextureContextClass;
};
