#pragma once

#include "ZandorKit/materials/VORMaterialProperty.h"
#include "ZandorKit/materials/VORShadable.h"

struct ZDRMaterial;

extern VORClass kVORMaterialClass;

// How light falls on a surface. The first and the last one are unlit.
extern HBString* const VORLightingModelConstant;
extern HBString* const VORLightingModelLambert;
extern HBString* const VORLightingModelPhong;
extern HBString* const VORLightingModelBlinn;
extern HBString* const VORLightingModelNone;

enum VORCullMode : int32_t {
    VORCullBack = 0,
    VORCullFront = 1,
};

enum VORTransparencyMode : int32_t {
    VORTransparencyModeAOne = 0,    // the transparent slot has the opacity in its alpha
    VORTransparencyModeRGBZero = 1, // in its colours: black is opaque
};

// What a surface looks like. Several geometries can share one.
struct VORMaterial : VORShadable {
    static constexpr VORClass& kClass = kVORMaterialClass;

    static HBRef<VORMaterial> material();
    static HBRef<VORMaterial> materialWithColor(const HBRef<HGColor>& color);
    static HBRef<VORMaterial> materialWithContents(const HBRef<HBObject>& contents);
    static HBRef<VORMaterial> materialWithMaterialRef(ZDRMaterial* material); // that stands for it
    HBRef<ZDRMaterial> materialRef() const;
    HBRef<VORMaterial> presentationMaterial() const;
    // With the default index of refraction and depth switches.
    HBRef<VORMaterial> copy() const { return VORCopy(this); }

    // What the surface has at each point: a colour or a picture.
    HBRef<VORMaterialProperty> ambient() const; // under ambient light; at first a dark grey
    HBRef<VORMaterialProperty> diffuse() const;
    HBRef<VORMaterialProperty> specular() const; // of highlights: at first black, so there are none
    HBRef<VORMaterialProperty> emission() const;
    HBRef<VORMaterialProperty> reflective() const;
    HBRef<VORMaterialProperty> transparent() const;
    HBRef<VORMaterialProperty> multiply() const; // all colours are multiplied by it in the end
    HBRef<VORMaterialProperty> normal() const; // a normal map, whose green points down the picture
    HBArrayOf<VORMaterialProperty> properties() const; // all of them

    // Of the ambient and diffuse properties together.
    HBRef<HGColor> color() const;
    void setColor(const HBRef<HGColor>& color);
    HBRef<HBObject> contents() const;
    void setContents(const HBRef<HBObject>& contents);

    HBRef<HBString> lightingModelName() const;
    void setLightingModelName(const HBRef<HBString>& name);
    double shininess() const; // from 0 to 1
    void setShininess(double shininess);
    double transparency() const; // 1: opaque
    void setTransparency(double transparency);
    VORTransparencyMode transparencyMode() const;
    void setTransparencyMode(VORTransparencyMode mode);
    double indexOfRefraction() const;
    void setIndexOfRefraction(double index);
    double fresnelExponent() const;
    void setFresnelExponent(double exponent);

    bool isLitPerPixel() const;
    void setLitPerPixel(bool isLitPerPixel);
    bool locksAmbientWithDiffuse() const; // the ambient property counts for nothing
    void setLocksAmbientWithDiffuse(bool locks);
    bool avoidsOverLighting() const;
    void setAvoidsOverLighting(bool avoids);
    bool isDoubleSided() const;
    void setDoubleSided(bool isDoubleSided);
    VORCullMode cullMode() const;
    void setCullMode(VORCullMode mode);
    // Surfaces that don't are drawn in no fixed order, unless their nodes have a renderingOrder.
    bool writesToDepthBuffer() const;
    void setWritesToDepthBuffer(bool writes);
    bool readsFromDepthBuffer() const;
    void setReadsFromDepthBuffer(bool reads);

    VORAnimationTarget animationTargetForKeyPath(const HBRef<HBString>& keyPath) const override;
    HBRef<HBString> description() const override;

protected:
    VORMaterial();

    void copyTo(VORAnimatable* copy) const override;
    void syncPeerModel() override;

private:
    HBRef<VORMaterialProperty> property(VORMaterialPropertyType type) const;
};
