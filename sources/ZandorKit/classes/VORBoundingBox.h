#pragma once

#include "ZandorKit/classes/VORObject.h"

extern VORClass kVORBoundingBoxClass;

// A box along the axes, as scripts see one.
struct VORBoundingBox : VORObject {
    static constexpr VORClass& kClass = kVORBoundingBoxClass;

    // That of a node or geometry; null when it has none.
    template <class T> static HBRef<VORBoundingBox> boundingBoxOf(const T* object)
    {
        auto box = HBCreate<VORBoundingBox>();
        return object->getBoundingBoxMin(&box->minimum, &box->maximum) ? box : nullptr;
    }

    VORVector3 min() const { return minimum; }
    void setMin(const VORVector3& corner) { minimum = corner; }
    VORVector3 max() const { return maximum; }
    void setMax(const VORVector3& corner) { maximum = corner; }

    HBRef<HBString> description() const override;

private:
    VORVector3 minimum, maximum;
};
