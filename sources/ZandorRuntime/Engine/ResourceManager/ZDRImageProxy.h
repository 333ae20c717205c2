#pragma once

#include "ZandorRuntime/Foundation/ZDRType.h"

extern HBClass kZDRImageProxyContextClass;

// An image that the application renders itself.
struct ZDRImageProxy : HBObject {
    static constexpr HBClass& kClass = kZDRImageProxyContextClass;
};

bool ZDRImageProxyIsOpaque(ZDRImageProxy* proxy, HBObject* argument);
bool ZDRImageProxyIsPremultiplied(ZDRImageProxy* proxy);
