#pragma once

#include "ZandorRuntime/Foundation/ZDRType.h"

extern HBClass kZDRRendererDelegateContextClass;

// Draws in place of a node's geometry.
struct ZDRRendererDelegate : HBObject {
    static constexpr HBClass& kClass = kZDRRendererDelegateContextClass;
};
