#pragma once

#include "ZandorKit/classes/VORObject.h"

extern VORClass kVORJSObjectClass;

// What scripts have in place of a plain value or of an object that is no public one: a VORColor for
// an HGColor. Functions that ask for this class get it; all others get what is inside.
struct VORJSObject : VORObject {
    static constexpr VORClass& kClass = kVORJSObjectClass;

    virtual HBRef<HBObject> hostObject() const = 0;
};
