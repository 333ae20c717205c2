#pragma once

#include "Host/Base/HBObject.h"

extern HBClass kZDRUniformStoreContextClass;

// A type that has nothing yet but its name.
struct ZDRUniformStore : HBObject {
    static constexpr HBClass& kClass = kZDRUniformStoreContextClass;
};

uint32_t ZDRUniformStoreGetTypeID();
