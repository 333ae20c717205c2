#pragma once

#include "ZandorRuntime/Foundation/ZDRType.h"

extern HBClass kZDRModelValueStorageContextClass;

// The values that the application set, kept beside those on screen.
struct ZDRModelValueStorage : HBObject {
    static constexpr HBClass& kClass = kZDRModelValueStorageContextClass;
};

HBRef<ZDRModelValueStorage> ZDRModelValueStorageCreate();
