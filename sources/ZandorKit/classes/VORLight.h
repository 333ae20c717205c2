#pragma once

#include "Host/Graphics/HGColor.h"
#include "ZandorKit/classes/VOREntity.h"

struct VORMaterialProperty;
struct ZDRLight;

extern VORClass kVORLightClass;

// Types of lights. All but the ambient one shine along the node's -Z axis or from its place.
extern HBString* const VORLightTypeAmbient;
extern HBString* const VORLightTypeDirectional;
extern HBString* const VORLightTypeOmni;
extern HBString* const VORLightTypeSpot;
extern HBString* const VORLightTypeRim; // gives no light

// Attributes: numbers, and VORVector3 for the bias and direction of the fresnel term.
extern HBString* const VORLightAttenuationStartKey;
extern HBString* const VORLightAttenuationEndKey;
extern HBString* const VORLightAttenuationFalloffExponentKey;
extern HBString* const VORLightSpotInnerAngleKey;
extern HBString* const VORLightSpotOuterAngleKey;
extern HBString* const VORLightSpotFalloffExponentKey;
extern HBString* const VORLightFresnelExponent;
extern HBString* const VORLightFresnelBias;
extern HBString* const VORLightFresnelDirection;
extern HBString* const VORLightShadowNearClippingKey;
extern HBString* const VORLightShadowFarClippingKey;

// From before: they have no effect.
extern HBString* const VORLightConstantAttenuationKey;
extern HBString* const VORLightLinearAttenuationKey;
extern HBString* const VORLightQuadraticAttenuationKey;
extern HBString* const VORLightFallOffAngleKey;
extern HBString* const VORLightFallOffExponentKey;
extern HBString* const VORLightHotspotBeamKey;

// Lights the scene from its node's place and orientation. The first eight of a scene count. Without
// any, nothing is shaded: where the only one is hidden, all is bright.
struct VORLight : VOREntity {
    static constexpr VORClass& kClass = kVORLightClass;

    static HBRef<VORLight> light();                            // an ambient one
    static HBRef<VORLight> lightWithLightRef(ZDRLight* light); // the one that stands for it
    HBRef<ZDRLight> lightRef() const;
    HBRef<VORLight> presentationLight() const;
    HBRef<VORLight> copy() const { return VORCopy(this); }

    HBRef<HBString> type() const;
    void setType(const HBRef<HBString>& type);
    HBRef<HGColor> color() const;
    void setColor(const HBRef<HGColor>& color);

    // Between start and end the light falls off with the exponent.
    double attenuationStart() const;
    void setAttenuationStart(double distance);
    double attenuationEnd() const;
    void setAttenuationEnd(double distance);
    double attenuationFalloffExponent() const;
    void setAttenuationFalloffExponent(double exponent);

    // Full angles of a spot in degrees.
    double spotInnerAngle() const;
    void setSpotInnerAngle(double degrees);
    double spotOuterAngle() const;
    void setSpotOuterAngle(double degrees);
    double spotFalloffExponent() const;
    void setSpotFalloffExponent(double exponent);

    // Only spots cast shadows. They fall on everything in the light's cone that the light sees
    // behind something else, whatever else lights it.
    bool castsShadow() const;
    void setCastsShadow(bool casts);
    HBRef<HGColor> shadowColor() const;
    void setShadowColor(const HBRef<HGColor>& color);
    // How soft its edge is, in pixels of the picture as the light would see it: a larger print
    // needs a larger one.
    double shadowRadius() const;
    void setShadowRadius(double radius);
    // What is closer to the light, or farther away, has no part in shadows. The closer the two are
    // around the scene, the darker is the shadow, up to the alpha of its colour.
    double zNear() const;
    void setZNear(double distance);
    double zFar() const;
    void setZFar(double distance);

    // Of rim lights: how the light grows towards edges that face away from the direction.
    double fresnelExponent() const;
    void setFresnelExponent(double exponent);
    VORVector3 fresnelBias() const;
    void setFresnelBias(const VORVector3& bias);
    VORVector3 fresnelDirection() const;
    void setFresnelDirection(const VORVector3& direction);

    // A picture that the light projects, if it is a spot. Colours and the intensity change nothing.
    HBRef<VORMaterialProperty> gobo() const;

    // The same by the keys above. Unknown ones answer null.
    HBRef<HBObject> attributeForKey(const HBRef<HBString>& key) const;
    void setAttribute(const VORBoxed& value, const HBRef<HBString>& key);

    HBRef<HBString> description() const override;

protected:
    VORLight();

    void copyTo(VORAnimatable* copy) const override;
    void syncPeerModel() override;
};
