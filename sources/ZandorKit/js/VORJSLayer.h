#pragma once

#include "ZandorKit/js/VORJSObject.h"

extern VORClass kVORJSLayerClass;

// The VORLayer that scripts make: it stands for its contents.
struct VORJSLayer : VORJSObject {
    static constexpr VORClass& kClass = kVORJSLayerClass;

    HBRef<HBObject> contents() const { return object; }
    void setContents(const HBRef<HBObject>& contents) { object = contents; }

    HBRef<HBObject> hostObject() const override { return object; }

private:
    HBRef<HBObject> object;
};
