#pragma once

#include "Host/Graphics/HGColor.h"
#include "ZandorKit/classes/VORAnimatable.h"

struct VORLayer;
struct VORMaterialAttachment;
struct ZDRTexture;
struct VORProceduralContents;
struct ZDREffectSlot;
struct ZDRImage;

extern VORClass kVORMaterialPropertyClass;

// Which texture slot of its owner a property stands for. Those of a material come first.
enum VORMaterialPropertyType : int32_t {
    kVORMaterialPropertyEmission = 0,
    kVORMaterialPropertyAmbient = 1,
    kVORMaterialPropertyDiffuse = 2,
    kVORMaterialPropertySpecular = 3,
    kVORMaterialPropertyReflective = 4,
    kVORMaterialPropertyTransparent = 5,
    kVORMaterialPropertyMultiply = 6,
    kVORMaterialPropertyNormal = 7,
    kVORMaterialPropertyGobo = 14,
    kVORMaterialPropertyBackground = 15,
    kVORMaterialPropertyCustom = 16, // a sampler of a shader modifier or program
};

enum VORFilterMode : int32_t {
    VORNoFiltering = 0, // as mip filter: no mipmaps
    VORNearestFiltering = 1,
    VORLinearFiltering = 2,
};

enum VORWrapMode : int32_t {
    VORWrapModeClamp = 1,
    VORWrapModeRepeat = 2,
    VORWrapModeClampToBorder = 3,
    VORWrapModeMirror = 4,
};

// What a texture slot shows, and how.
struct VORMaterialProperty : VORAnimatable {
    static constexpr VORClass& kClass = kVORMaterialPropertyClass;

    // One without an owner, as the value of a sampler in a shader modifier:
    // material->setValue(property, "mask"_hb).
    static HBRef<VORMaterialProperty> materialPropertyWithContents(const HBRef<HBObject>& contents);
    HBRef<VORMaterialProperty> presentationMaterialProperty() const;
    HBRef<VORAnimatable> presentationInstance() const override;

    // A colour, or a picture: HBString (a path) or HBURL of a file, HBData with an encoded picture,
    // HGImage or HGBitmap; six square ones of one size in an HBArray for the faces of a cube (+x,
    // -x, +y, -y, +z, -z); a VORMaterialAttachment; a VORLayer, which shows another scene. Null and
    // what is none of these show the last colour. A file or bitmap that has changed is taken anew
    // when it is set again. With a cube map things mirror a room:
    // material->reflective()->setContents(
    //     HBArrayCreateWithVector({right, left, top, bottom, front, back}));
    HBRef<HBObject> contents() const;
    void setContents(const HBRef<HBObject>& contents);
    HBRef<HGColor> color() const;
    void setColor(const HBRef<HGColor>& color);
    HBRef<HBObject> image() const;
    void setImage(const HBRef<HBObject>& image);
    HBRef<VORMaterialAttachment> attachment() const;
    void setAttachment(const HBRef<VORMaterialAttachment>& attachment);
    HBRef<VORLayer> layer() const; // backgrounds of scenes show pictures only
    void setLayer(const HBRef<VORLayer>& layer);
    // Covers all other contents until it is set to null.
    HBRef<VORProceduralContents> proceduralContents() const;
    void setProceduralContents(const HBRef<VORProceduralContents>& contents);
    double intensity() const;
    void setIntensity(double intensity);

    // How a picture lies on the surface. The transform is that of the texture coordinates: a scale
    // of 2 shows the picture at half its size, again and again where it repeats. The channel is a
    // set of texture coordinates of the geometry; -1: the geometry decides.
    HCTransform3D contentsTransform() const;
    void setContentsTransform(const HCTransform3D& transform);
    int64_t mappingChannel() const;
    void setMappingChannel(int64_t channel);
    VORWrapMode wrapS() const;
    void setWrapS(VORWrapMode mode);
    VORWrapMode wrapT() const;
    void setWrapT(VORWrapMode mode);
    HBRef<HGColor> borderColor() const; // of what is clamped to it; null: opaque black
    void setBorderColor(const HBRef<HGColor>& color);

    // A picture that is seen smaller than it is looks smooth with mipmaps: it has none until
    // setMipFilter(VORLinearFiltering).
    VORFilterMode minificationFilter() const;
    void setMinificationFilter(VORFilterMode mode);
    VORFilterMode magnificationFilter() const;
    void setMagnificationFilter(VORFilterMode mode);
    VORFilterMode mipFilter() const;
    void setMipFilter(VORFilterMode mode);
    double maxAnisotropy() const; // -1: the most that the renderer can do quickly
    void setMaxAnisotropy(double anisotropy);

    void copyPropertiesFrom(const HBRef<VORMaterialProperty>& other);

    HBRef<HBString> description() const override;

    // The runtime's side.

    static HBRef<VORMaterialProperty> materialPropertyWithParent(
        const HBRef<VORAnimatable>& parent, VORMaterialPropertyType type);
    HBRef<VORAnimatable> parent() const; // null when there is none, or it has gone
    VORMaterialPropertyType propertyType() const;
    HBRef<HBString> slotName() const override;
    HBRef<ZDREffectSlot> effectSlot(bool create = true) const; // under the lock of the scene
    // Makes this the value of a sampler that the owner's shader modifiers or program declare.
    void synchronizeCustomPropertyWithParent(
        const HBRef<VORAnimatable>& parent, const HBRef<HBString>& name);
    void leaveParent(VORAnimatable* parent, const HBString* name); // if it is that value
    VORAnimationTarget animationTargetForKeyPath(const HBRef<HBString>& keyPath) const override;

    // Objects that stand for pictures, and the runtime's images of them. One object has one image.
    static HBRef<ZDRImage> copyZDRImageFromImage(const HBRef<HBObject>& image);
    static HBRef<HBObject> copyImageFromZDRImage(ZDRImage* image);

protected:
    VORMaterialProperty();

    HBRef<VORObject> createCopy() const override;
    void syncPeerModel() override;

private:
    template <auto field> auto value(auto shown) const;
    template <auto field, class T, class Send>
    void change(const T& value, HBString* key, Send send);
    void send(uint32_t commandID, HBObject* arguments, const char* word = nullptr);
    template <auto field, auto shownField> auto samplerValue() const;
    void showImage(const HBRef<HBObject>& image, const HBRef<ZDRImage>& shown);
    void sendSampler();
    void sendImageProxy();
    void sendAll(bool isElsewhere);
};

// Those whose contents are an attachment. A renderer that gets a GL context shows them.
std::vector<HBRef<VORMaterialProperty>> VORMaterialPropertiesWithAttachments();
HBRef<ZDRTexture> VORTextureForAttachment(const VORMaterialAttachment* attachment);

// Posted in a flush when an attachment is set and when it goes. The object is a dictionary with the
// following; observers take no lock of a GL context or renderer.
extern HBString* const VORAttachTextureNotification;
extern HBString* const VORDetachTextureNotification;
extern HBString* const VORContextKey;          // the attachment's, if it is still there
extern HBString* const VORTextureKey;          // the runtime's texture; only when it is set
extern HBString* const VORMaterialPropertyKey; // the property
