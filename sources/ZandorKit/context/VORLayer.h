#pragma once

#include "ZandorKit/context/VORRendererOwner.h"

struct HCBasicAnimation;

extern VORClass kVORLayerClass;

// A picture of a scene with a size of its own, which needs no window. In programs with GTK 4 it is
// a picture for any widget (VORLayerCreatePaintable). It can also lie on things in another scene:
//
//   screen->geometry()->firstMaterial()->diffuse()->setContents(layer);
//
// A layer in its own scene shows the picture before, and keeps its scene until it is taken out.
struct VORLayer : VORRendererOwner {
    static constexpr VORClass& kClass = kVORLayerClass;

    static HBRef<VORLayer> layer();

    // In points. The picture has contentsScale times as many pixels on each side.
    HGRect bounds() const override;
    void setBounds(const HGRect& bounds);
    ZDRVector2 drawableSize() const override;
    double contentsScale() const; // 1, which 0 stands for, too
    void setContentsScale(double scale);

    void setScene(const HBRef<VORScene>& scene) override;
    void setBackgroundColor(const HBRef<HGColor>& color) override; // null: what lies below is seen
    bool isOpaque() const;                                         // as that colour is

    // It shows the scene timeOffset - beginTime seconds ahead of currentTime().
    double beginTime() const;
    void setBeginTime(double seconds);
    double timeOffset() const;
    void setTimeOffset(double seconds);

    // Moves something in this picture alone. The key path begins with "scene.", as in
    // "scene.door.rotation". An animation replaces the one that has the key already.
    void addAnimation(const HBRef<HCBasicAnimation>& animation, const HBRef<HBString>& key);
    void removeAnimationForKey(const HBRef<HBString>& key);
    void removeAllAnimations();

protected:
    friend struct VORLayerReserved;
    VORLayer();
};
