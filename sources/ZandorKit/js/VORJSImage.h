#pragma once

#include "ZandorKit/js/VORJSObject.h"

extern VORClass kVORJSImageClass;

// The VORImage that scripts make. It is empty, and stands for nothing.
struct VORJSImage : VORJSObject {
    static constexpr VORClass& kClass = kVORJSImageClass;
    HBRef<HBObject> hostObject() const override { return nullptr; }
};
