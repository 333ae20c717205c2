#pragma once

#include "ZandorKit/context/VORRendererOwner.h"

extern VORClass kVORLayerClass;

// A picture of a scene with a size of its own, which needs no window.
struct VORLayer : VORRendererOwner {
    static constexpr VORClass& kClass = kVORLayerClass;

    static HBRef<VORLayer> layer();

    // In points. The picture has contentsScale times as many pixels on each side.
    HGRect bounds() const override;
    void setBounds(const HGRect& bounds);
    ZDRVector2 drawableSize() const override;
    double contentsScale() const; // 1
    void setContentsScale(double scale);

protected:
    VORLayer();
};
