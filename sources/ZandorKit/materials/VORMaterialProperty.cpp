/*
 * Holds the values of one texture slot and passes changes on to the runtime's slot. A setter
 * stores the value in the reserved state and posts a command; apply later carries it out on the
 * slot that effectSlot finds by core object and by type or name. A presentation object hands what
 * is set to its model and reads the slot under the scene's lock, except for pictures, attachments
 * and layers, which it asks the model for. Without an owner the values are just stored, until
 * synchronizeCustomPropertyWithParent gives one and sends them. Properties with an attachment are
 * also in a shared list of weak references, guarded by a mutex.
 */
#include "ZandorKit/materials/VORMaterialPropertyInternal.h"

#include "Host/Base/HBFormat.h"
#include "Host/Base/HBNotificationCenter.h"
#include "ZandorKit/materials/VORMaterialAttachment.h"
#include "ZandorKit/materials/VORProceduralContents.h"
#include "ZandorKit/materials/VORTextureSource.h"
#include "ZandorKit/utils/VORLog.h"
#include "ZandorRuntime/Core/ZDREffectSlot.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRLight.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Core/ZDRTransforms.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRImageProxy.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRTexture.h"

#include <algorithm>
#include <cfloat>
#include <functional>
#include <memory>

HBString* const VORAttachTextureNotification = "VORAttachTextureNotification"_hb;
HBString* const VORDetachTextureNotification = "VORDetachTextureNotification"_hb;
HBString* const VORContextKey = "VORContextKey"_hb;
HBString* const VORTextureKey = "VORTextureKey"_hb;
HBString* const VORMaterialPropertyKey = "VORMaterialPropertyKey"_hb;

constinit HBClass kVORProceduralContentsClass{.name = "VORProceduralContents"};

// What send posts and apply switches on; both sides must agree on the type of the arguments. The
// colour, transform and intensity travel as bytes in a ZDRValue, the channel as an HBNumber, the
// border colour as an array, and the others as the object itself.
enum : uint32_t {
    kSetColor = 0,
    kSetSampler = 1,
    kSetBorderColor = 2,
    kSetAttachment = 3,
    kSetImage = 4,
    kSetImageProxy = 6,
    kSetTransform = 7,
    kSetMappingChannel = 8,
    kSetIntensity = 10,
};

static bool apply(HBObject*, uint64_t, HBObject*, HBString*, double);

// The keys here are also the ones that the setters pass to didChangeValueForKey, so a key has to
// be renamed in both places. A new image or layer is announced as "contents", because that is the
// getter whose result changes.
static constexpr VORMember kMembers[] = {
    VORProperty<&VORMaterialProperty::contents, &VORMaterialProperty::setContents>("contents"_hb),
    VORProperty<&VORMaterialProperty::minificationFilter,
        &VORMaterialProperty::setMinificationFilter>("minificationFilter"_hb),
    VORProperty<&VORMaterialProperty::magnificationFilter,
        &VORMaterialProperty::setMagnificationFilter>("magnificationFilter"_hb),
    VORProperty<&VORMaterialProperty::mipFilter, &VORMaterialProperty::setMipFilter>(
        "mipFilter"_hb),
    VORProperty<&VORMaterialProperty::contentsTransform,
        &VORMaterialProperty::setContentsTransform>("contentsTransform"_hb),
    VORProperty<&VORMaterialProperty::wrapS, &VORMaterialProperty::setWrapS>("wrapS"_hb),
    VORProperty<&VORMaterialProperty::wrapT, &VORMaterialProperty::setWrapT>("wrapT"_hb),

    VORProperty<&VORMaterialProperty::color, &VORMaterialProperty::setColor>(
        "color"_hb, kVORMemberHidden),
    VORProperty<&VORMaterialProperty::image, &VORMaterialProperty::setImage>(
        "image"_hb, kVORMemberHidden),
    VORProperty<&VORMaterialProperty::borderColor, &VORMaterialProperty::setBorderColor>(
        "borderColor"_hb, kVORMemberHidden),
    VORProperty<&VORMaterialProperty::intensity, &VORMaterialProperty::setIntensity>(
        "intensity"_hb, kVORMemberHidden),
    VORProperty<&VORMaterialProperty::mappingChannel, &VORMaterialProperty::setMappingChannel>(
        "mappingChannel"_hb, kVORMemberHidden),
    VORProperty<&VORMaterialProperty::maxAnisotropy, &VORMaterialProperty::setMaxAnisotropy>(
        "maxAnisotropy"_hb, kVORMemberHidden),
};

constinit VORClass kVORMaterialPropertyClass{{
    .name = "VORMaterialProperty",
    .base = &kVORAnimatableClass,
    .members = kMembers,
    .create = HBCreateInstance<VORMaterialProperty>,
    .apply = apply,
    .applyName = "_ZDRMaterialPropertyCommandApplyFunc(materialProperty) -",
}};

VORMaterialProperty::VORMaterialProperty()
    : VORAnimatable(std::make_unique<VORMaterialPropertyReserved>())
{
}

HBRef<VORMaterialProperty> VORMaterialProperty::materialPropertyWithContents(
    const HBRef<HBObject>& contents)
{
    auto property = HBCreate<VORMaterialProperty>();
    property->setContents(contents);
    return property;
}

// For the fixed slots of an owner. The values are read from the slot and nothing is sent, as the
// slot has them already.
HBRef<VORMaterialProperty> VORMaterialProperty::materialPropertyWithParent(
    const HBRef<VORAnimatable>& parent, VORMaterialPropertyType type)
{
    auto property = HBCreate<VORMaterialProperty>();
    auto& own = property->state<VORMaterialPropertyReserved>();
    // Type and core object have to be in place before syncPeerModel, which finds the slot through
    // them. The lock covers the reading of the slot.
    own.type = type;
    own.parent = parent;
    own.coreObject = parent->coreObject();
    ZDREntityLockScene lock(own.coreObject);
    property->syncPeerModel();
    return property;
}

HBRef<VORAnimatable> VORMaterialProperty::presentationInstance() const
{
    // A presentation object is its own presentation, so asking twice does not build a chain of
    // models.
    if (isPresentationInstance())
        return const_cast<VORMaterialProperty*>(this);
    auto& own = state<VORMaterialPropertyReserved>();
    auto presentation = HBCreate<VORMaterialProperty>();
    auto& presented = presentation->state<VORMaterialPropertyReserved>();
    presented.isPresentationInstance = true;
    presented.model = const_cast<VORMaterialProperty*>(this);
    // These are what effectSlot and slotName need to find the same slot as the model does. They
    // are taken once: a presentation object made before the model moves to another sampler still
    // looks at the old one.
    presented.coreObject = own.coreObject;
    presented.parent = own.parent;
    presented.type = own.type;
    presented.customName = own.customName;
    return presentation;
}

HBRef<VORMaterialProperty> VORMaterialProperty::presentationMaterialProperty() const
{
    return HBCast<VORMaterialProperty>(presentationInstance());
}

HBRef<VORObject> VORMaterialProperty::createCopy() const
{
    auto copy = HBCreate<VORMaterialProperty>();
    copy->copyPropertiesFrom(const_cast<VORMaterialProperty*>(this));
    return copy;
}

HBRef<HBString> VORMaterialProperty::description() const
{
    return HBStringCreateWithFormat(
        "<%s: %p | contents=%@>", objectClass()->name, this, contents());
}

// The slot

HBRef<VORAnimatable> VORMaterialProperty::parent() const
{
    return state<VORMaterialPropertyReserved>().parent.get();
}

VORMaterialPropertyType VORMaterialProperty::propertyType() const
{
    return state<VORMaterialPropertyReserved>().type;
}

// First part of the key paths of this slot, as "diffuse" in "diffuse.intensity". The types that
// are no index into the table are dealt with before it is read, and its order must stay that of
// VORMaterialPropertyType: type 2 is "diffuse".
HBRef<HBString> VORMaterialProperty::slotName() const
{
    static HBString* const names[] = {"emission"_hb, "ambient"_hb, "diffuse"_hb, "specular"_hb,
        "reflective"_hb, "transparent"_hb, "multiply"_hb, "normal"_hb};
    auto& own = state<VORMaterialPropertyReserved>();
    switch (own.type) {
    case kVORMaterialPropertyGobo:
        return "gobo"_hb;
    case kVORMaterialPropertyBackground:
        return "background"_hb;
    case kVORMaterialPropertyCustom:
        return own.customName;
    default:
        return names[own.type];
    }
}

// The type is checked along with the class of the owner, so a custom property of a material, light
// or scene passes the first three tests and is looked up by name at the end. Null means that there
// is no such owner or name, or, with create false, possibly that the slot does not exist yet.
HBRef<ZDREffectSlot> VORMaterialProperty::effectSlot(bool create) const
{
    auto& own = state<VORMaterialPropertyReserved>();
    HBObject* owner = own.coreObject;
    if (auto material = HBCast<ZDRMaterial>(owner); material && own.type < kZDREffectSlotCount)
        return ZDREffectCommonProfileGetEffectSlot(
            ZDRMaterialGetCommonProfile(material), own.type, create);
    if (auto light = HBCast<ZDRLight>(owner); light && own.type == kVORMaterialPropertyGobo)
        return ZDRLightGetGobo(light, create);
    if (auto scene = HBCast<ZDRScene>(owner); scene && own.type == kVORMaterialPropertyBackground)
        return ZDRSceneGetBackgroundMap(scene, create);
    auto entity = HBCast<ZDREntity>(owner);
    return entity && own.customName ? ZDREntityGetCustomSlot(entity, own.customName, create)
                                    : nullptr;
}

// The runtime has no "contents" in a slot; what can be animated there is the colour. On a diffuse
// property "contents" becomes "diffuse.color", while "intensity" becomes "diffuse.intensity".
VORAnimationTarget VORMaterialProperty::animationTargetForKeyPath(
    const HBRef<HBString>& keyPath) const
{
    bool isContents = HBEqual(keyPath, "contents"_hb) || HBEqual(keyPath, "content"_hb);
    return {coreObject(),
        HBStringCreateWithFormat("%@.%@", slotName(), isContents ? "color"_hb : keyPath.get())};
}

// What it keeps. A presentation object shows what the slot has.
template <auto field> auto VORMaterialProperty::value(auto shown) const
{
    if (!isPresentationInstance())
        return state<VORMaterialPropertyReserved>().*field;
    // The lock is held until the value has been taken out, since shown reads straight from the
    // slot.
    ZDREntityLockScene lock(state<VORMaterialPropertyReserved>().coreObject);
    auto slot = effectSlot();
    // Stands in for a slot that is not there, so that a presentation object without one shows the
    // defaults of a new slot. It is made once, shared by later calls with the same template
    // arguments and deliberately leaked. The conversion below gives both returns the same type,
    // which the auto return type requires.
    static const auto empty = ZDREffectSlotCreate(nullptr, kZDREffectSlotCustom).leak();
    return VORFieldValue<field>(shown(slot ? slot.get() : empty));
}

// Sends a value that differs. One for a presentation object is its model's.
template <auto field, class T, class Send>
void VORMaterialProperty::change(const T& value, HBString* key, Send send)
{
    using Stored = VORStored<VORFieldValue<field>>;
    auto& own = state<VORMaterialPropertyReserved>();
    // The whole change moves to the model, which then compares, stores, sends and notifies. The
    // sender is called with that model, so a lambda must use the pointer it is given and not the
    // object on which the setter was called.
    if (own.model)
        return model<VORMaterialProperty>()->change<field>(value, key, send);
    // The comparison uses the form that would be stored, so a value that is converted on the way
    // in does not count as different when it is set a second time.
    auto kept = Stored::kept(value);
    if (Stored::areEqual(own.*field, kept))
        return;
    // Stored before sending: sendSampler and sendImageProxy take no value but build their argument
    // from the state, and would otherwise send the old one.
    own.*field = kept;
    std::invoke(send, this);
    if (key)
        didChangeValueForKey(key);
}

// The slot's own sampler, or the shared default when it has none. The result is not null, so
// callers can read fields from it directly.
static const ZDRTextureSampler* samplerOf(const ZDREffectSlot* slot)
{
    const ZDRTextureSampler* sampler = ZDREffectSlotGetTextureSampler(slot);
    return sampler ? sampler : ZDRTextureSamplerGetDefault();
}

// Fills the stored values from the slot without sending or notifying. The caller holds the scene's
// lock. A slot that does not exist is not created, and the initial values then stay.
void VORMaterialProperty::syncPeerModel()
{
    auto& own = state<VORMaterialPropertyReserved>();
    auto slot = effectSlot(false);
    if (!slot)
        return;
    const ZDRTextureSampler* sampler = samplerOf(slot);
    own.minFilter = sampler->minFilter;
    own.magFilter = sampler->magFilter;
    own.mipFilter = sampler->mipFilter;
    own.wrapS = sampler->wrapS;
    own.wrapT = sampler->wrapT;
    // The default sampler's wrapP is not taken over: without a sampler of the slot's own, the
    // initial value stays and goes into the next sampler that createSampler makes.
    if (ZDREffectSlotGetTextureSampler(slot))
        own.wrapP = sampler->wrapP;
    own.borderColor = HGColorCreateWithZDRColor4(sampler->borderColor);
    own.anisotropy = sampler->anisotropy;
    own.mappingChannel = slot->uvSet;
    own.intensity = slot->intensity;
    if (slot->imageTransform)
        own.contentsTransform = ZDRTransformsGetMatrix(slot->imageTransform);
    // Just the runtime's image is taken. The object that stands for it is made by image() when
    // somebody asks.
    own.runtimeImage = ZDREffectSlotGetImage(slot);
    // For a gobo or background the colour is left as it was, so color() does not report the slot's
    // colour as one that had been set.
    if (own.type < kZDREffectSlotCount || own.type == kVORMaterialPropertyCustom)
        own.color = HGColorCreateWithZDRColor4(slot->color);
}

// Without an owner the values wait until there is one.
void VORMaterialProperty::send(uint32_t commandID, HBObject* arguments, const char* word)
{
    if (!state<VORAnimatableReserved>().coreObject)
        return;
    // With a word the command carries a path such as "diffuse.color", without one it has no path.
    // The path is built now, from the slot's present name, and not when the command is applied.
    auto keyPath = word ? HBStringCreateWithFormat("%@.%s", slotName(), word) : nullptr;
    post<VORMaterialProperty>(commandID, arguments, keyPath);
}

// May be called again for the same parent and name: then the values are sent once more and the
// animations go on. For a first parent, another parent or another name, the animations are stopped
// at the old place and set up again at the new one.
void VORMaterialProperty::synchronizeCustomPropertyWithParent(
    const HBRef<VORAnimatable>& parent, const HBRef<HBString>& name)
{
    auto& own = state<VORMaterialPropertyReserved>();
    HBRef<VORAnimatable> previous = own.parent.get();
    bool isElsewhere = previous != parent || !HBEqual(own.customName, name);
    // Has to come before the fields below change, because animation targets are formed from the
    // core object and the slot's name.
    if (previous && isElsewhere)
        stopAnimations(previous);
    own.type = kVORMaterialPropertyCustom;
    own.customName = HBStringCreateCopy(name);
    own.parent = parent;
    own.coreObject = parent->coreObject();
    // Needs the new name and core object, as it looks at the slot that is about to be filled. The
    // animations follow after it, so that the values sent with paths do not end them.
    sendAll(isElsewhere);
    if (isElsewhere)
        copyAnimationsTo(this);
}

// Does nothing if the property has moved on in the meantime. If it was the value of "mask" and is
// now that of "noise" for the same parent, leaving "mask" changes nothing. Afterwards send returns
// early, and the values wait for the next owner.
void VORMaterialProperty::leaveParent(VORAnimatable* parent, const HBString* name)
{
    auto& own = state<VORMaterialPropertyReserved>();
    if (own.type != kVORMaterialPropertyCustom || own.parent.get().get() != parent
        || !HBEqual(own.customName, name))
        return;
    // While the core object is still set, since the targets of the animations depend on it.
    stopAnimations(parent);
    own.parent = nullptr;
    own.coreObject = nullptr; // but a flush may be reading the name
}

// In the place of another picture, values are sent with their paths: that ends its transitions.
void VORMaterialProperty::sendAll(bool isElsewhere)
{
    auto& own = state<VORMaterialPropertyReserved>();
    bool isReplaced = false, isTransformed = false;
    // Finds out what the slot holds before anything is sent. The lock ends with this block, before
    // the commands are posted. A slot that does not exist has no transitions to end, so its values
    // go without paths.
    if (isElsewhere) {
        ZDREntityLockScene lock(own.coreObject);
        auto slot = effectSlot(false);
        isReplaced = slot && slot->property == kZDREffectSlotCustom;
        isTransformed = isReplaced && ZDREffectSlotIsTransformed(slot);
    }
    auto color = own.color ? own.color : HGColorCreate(0, 0, 0, 0); // as in a new slot
    send(kSetColor, ZDRValueFromColor(color).get(), isReplaced ? "color" : nullptr);
    send(kSetImage, own.runtimeImage);
    sendSampler();
    sendImageProxy();
    // Sent just when there is one: with null arguments apply would announce that a texture was
    // detached, although none had been attached.
    if (own.attachment)
        send(kSetAttachment, own.attachment);
    send(kSetTransform, VORStored<HCTransform3D>::arguments(own.contentsTransform).get(),
        isTransformed ? "contentsTransform" : nullptr);
    send(kSetMappingChannel, HBNumberCreate(own.mappingChannel).get());
    send(kSetIntensity, VORStored<float>::arguments(own.intensity).get(),
        isReplaced ? "intensity" : nullptr);
}

static void setTransform(ZDREffectSlot* slot, const ZDRMatrix4x4& matrix)
{
    // An identity matrix creates nothing in a slot that has no transform. In one that has a
    // transform it must be written, or the old matrix would stay.
    if (ZDREffectSlotIsTransformed(slot) || !ZDRMatrix4x4IsIdentity(matrix))
        ZDRTransformsSetTransformMatrix(ZDREffectSlotGetMovingImageTransform(slot), matrix);
}

// The size counts from the first row of a larger texture.
HBRef<ZDRTexture> VORTextureForAttachment(const VORMaterialAttachment* attachment)
{
    // Null for whatever cannot be shown: no attachment, no GL name, no target, or a width that is
    // not above 0. Written with a negation, the last test also turns away NaN.
    if (!attachment || !attachment->glID || !attachment->target || !(attachment->size.x > 0))
        return nullptr;
    auto offset = [attachment](HBString* key) {
        // An offset that is missing from the options counts as 0.
        double number = 0;
        if (attachment->options)
            VORUnboxNumber(attachment->options->get(key), &number);
        return float(number);
    };
    auto texture = ZDRTextureCreate();
    ZDRTextureSetID(texture, attachment->glID, attachment->target);
    ZDRTextureSetSize(texture, attachment->size.x, attachment->size.y);
    ZDRTextureSetOffset(texture, offset(VORTextureOffsetXKey), offset(VORTextureOffsetYKey));
    return texture;
}

static void announce(VORMaterialProperty* property, const VORMaterialAttachment* attachment)
{
    // The texture decides which notification goes out, not the attachment: one whose glID has been
    // set to 0 is announced as detached, still with its context.
    auto texture = VORTextureForAttachment(attachment);
    auto information = HBMutableDictionaryCreate();
    if (attachment)
        information->set(VORContextKey, attachment->context.get());
    information->set(VORMaterialPropertyKey, property);
    if (texture)
        information->set(VORTextureKey, texture);
    HBNotificationPost(
        texture ? VORAttachTextureNotification : VORDetachTextureNotification, information.get());
}

// Carries out one command. The answer tells whether the command is known, not whether it had an
// effect: without a slot, as after leaveParent, it is dropped and still counts as handled.
static bool apply(HBObject* object, uint64_t commandID, HBObject* arguments, HBString*, double)
{
    auto property = static_cast<VORMaterialProperty*>(object);
    // Dealt with before the slot is looked up, because it does not touch the slot. Observers of
    // the notification take it from here.
    if (commandID == kSetAttachment) {
        announce(property, static_cast<VORMaterialAttachment*>(arguments));
        return true;
    }
    auto slot = property->effectSlot();
    auto bytes = [arguments] { return ZDRValueGetBytes(static_cast<ZDRValue*>(arguments)); };
    if (!slot)
        return true;
    switch (commandID) {
    case kSetColor:
        ZDREffectSlotSetColor(slot, static_cast<const ZDRColor4*>(bytes()));
        return true;
    case kSetSampler:
        ZDREffectSlotSetTextureSampler(slot, static_cast<ZDRTextureSampler*>(arguments));
        return true;
    case kSetBorderColor: {
        // The array holds the colour and then a complete sampler that already contains it, so the
        // second element is enough here.
        auto list = static_cast<HBArray*>(arguments);
        ZDREffectSlotSetTextureSampler(slot, list->at<ZDRTextureSampler>(1));
        return true;
    }
    case kSetImage:
        ZDREffectSlotSetImage(slot, static_cast<ZDRImage*>(arguments));
        return true;
    case kSetImageProxy:
        ZDREffectSlotSetImageProxy(slot, static_cast<ZDRImageProxy*>(arguments));
        return true;
    case kSetTransform:
        setTransform(slot, *static_cast<const ZDRMatrix4x4*>(bytes()));
        return true;
    case kSetMappingChannel:
        ZDREffectSlotSetUVSet(slot, static_cast<HBNumber*>(arguments)->integer());
        return true;
    case kSetIntensity:
        ZDREffectSlotSetIntensity(slot, *static_cast<const float*>(bytes()));
        return true;
    default:
        return false;
    }
}

// Contents

HBRef<HBObject> VORMaterialProperty::contents() const
{
    if (auto attached = attachment())
        return attached;
    if (auto picture = image())
        return picture;
    if (auto shown = layer())
        return shown;
    return color();
}

void VORMaterialProperty::setContents(const HBRef<HBObject>& contents)
{
    auto attached = HBCast<VORMaterialAttachment>(contents);
    auto plain = HBCast<HGColor>(contents);
    auto shown = HBCast<VORLayer>(contents);
    if (plain && plain == this->contents())
        return; // perhaps a compressed picture covers it
    // What is being replaced is cleared first, since contents() would otherwise go on returning an
    // older attachment, picture or layer. New contents of the same kind are not cleared beforehand
    // but replaced below, which spares a detach or an empty image in between.
    if (!attached)
        setAttachment(nullptr);
    if (!shown)
        setLayer(nullptr);
    if (attached || plain || shown)
        setImage(nullptr);
    // Null and unknown objects reach the last branch. With null, attachment and layer are gone by
    // then and the image is cleared, which leaves the last colour showing.
    if (plain)
        setColor(plain);
    else if (attached)
        setAttachment(attached);
    else if (shown)
        setLayer(shown);
    else
        setImage(contents);
}

HBRef<HGColor> VORMaterialProperty::color() const
{
    return value<&VORMaterialPropertyReserved::color>(
        [](const ZDREffectSlot* slot) { return HGColorCreateWithZDRColor4(slot->color); });
}

void VORMaterialProperty::setColor(const HBRef<HGColor>& color)
{
    change<&VORMaterialPropertyReserved::color>(
        color, "color"_hb, [&color](VORMaterialProperty* property) {
            // Null is stored but not sent, so the slot keeps the colour it had.
            if (color)
                property->send(kSetColor, ZDRValueFromColor(color).get(), "color");
        });
}

HBRef<HBObject> VORMaterialProperty::image() const
{
    auto& own = state<VORMaterialPropertyReserved>();
    if (own.model)
        return model<VORMaterialProperty>()->image();
    // Made on the first call and then kept, so later calls return the same object for the same
    // runtime image. It stays null where no object can stand for the image.
    if (!own.image && own.runtimeImage)
        own.image = copyImageFromZDRImage(own.runtimeImage);
    return own.image;
}

void VORMaterialProperty::setImage(const HBRef<HBObject>& image)
{
    // The switch to the model happens here and not in showImage, which works on the state of the
    // object it is called on.
    if (isPresentationInstance())
        return model<VORMaterialProperty>()->setImage(image);
    showImage(image, copyZDRImageFromImage(image)); // another one if its file or bitmap has changed
}

void VORMaterialProperty::showImage(const HBRef<HBObject>& image, const HBRef<ZDRImage>& shown)
{
    auto& own = state<VORMaterialPropertyReserved>();
    // Both must be the same for nothing to happen. The same path with a changed file gives an
    // equal object but another runtime image, and is sent.
    if (image == own.image && shown == own.runtimeImage)
        return;
    own.image = image;
    own.runtimeImage = shown;
    send(kSetImage, shown);
    didChangeValueForKey("contents"_hb);
}

HBRef<VORProceduralContents> VORMaterialProperty::proceduralContents() const
{
    auto& own = state<VORMaterialPropertyReserved>();
    return own.model ? model<VORMaterialProperty>()->proceduralContents() : own.proceduralContents;
}

void VORMaterialProperty::setProceduralContents(const HBRef<VORProceduralContents>& contents)
{
    // No key is given, so this change is not announced to observers. The layer stays stored
    // underneath.
    change<&VORMaterialPropertyReserved::proceduralContents>(
        contents, nullptr, &VORMaterialProperty::sendImageProxy);
}

HBRef<VORLayer> VORMaterialProperty::layer() const
{
    auto& own = state<VORMaterialPropertyReserved>();
    return own.model ? model<VORMaterialProperty>()->layer() : own.layer;
}

void VORMaterialProperty::setLayer(const HBRef<VORLayer>& layer)
{
    change<&VORMaterialPropertyReserved::layer>(
        layer, "contents"_hb, &VORMaterialProperty::sendImageProxy);
}

// Procedural contents win over a layer. With both set, clearing the procedural contents sends the
// layer's proxy again; with neither, a null proxy takes the last one out of the slot.
void VORMaterialProperty::sendImageProxy()
{
    auto& own = state<VORMaterialPropertyReserved>();
    HBRef<ZDRImageProxy> proxy;
    if (own.proceduralContents)
        proxy = VORImageProxyForContents(own.proceduralContents);
    else if (own.layer)
        proxy = VORImageProxyForLayer(own.layer);
    send(kSetImageProxy, proxy.get());
}

double VORMaterialProperty::intensity() const
{
    return value<&VORMaterialPropertyReserved::intensity>(
        [](const ZDREffectSlot* slot) { return slot->intensity; });
}

void VORMaterialProperty::setIntensity(double intensity)
{
    change<&VORMaterialPropertyReserved::intensity>(
        intensity, "intensity"_hb, [=](VORMaterialProperty* property) {
            // Narrowed to float, because apply reads the bytes as one; a double here would be
            // misread.
            property->send(
                kSetIntensity, VORStored<float>::arguments(float(intensity)).get(), "intensity");
        });
}

// Attachments

static constinit HBMutex attachedMutex{"attached textures"};
// Weak references, so being listed keeps no property alive. The vector is made on first use and
// not freed, so it has no destructor that runs at exit. Access needs attachedMutex.
static constinit std::vector<HBWeak<VORMaterialProperty>>* attachedProperties = nullptr;

// Returns strong references, which the caller can use after the mutex is released. Properties that
// have gone are skipped here and removed by the next setIsAttached.
std::vector<HBRef<VORMaterialProperty>> VORMaterialPropertiesWithAttachments()
{
    std::vector<HBRef<VORMaterialProperty>> result;
    std::lock_guard lock(attachedMutex);
    if (attachedProperties) {
        for (const auto& weak : *attachedProperties) {
            if (auto property = weak.get())
                result.push_back(std::move(property));
        }
    }
    return result;
}

static void setIsAttached(VORMaterialProperty* property, bool isAttached)
{
    // Declared before the lock and therefore destroyed after it. One of these may be the last
    // reference, and a destructor that came back to this list while the mutex was held would
    // block.
    std::vector<HBRef<VORMaterialProperty>> kept; // released after unlocking
    std::lock_guard lock(attachedMutex);
    if (!attachedProperties)
        attachedProperties = new std::vector<HBWeak<VORMaterialProperty>>;
    // Removes the property itself along with those that have gone, so it is listed at most once.
    // From A, a dead entry and B, attaching A again gives B, A.
    std::erase_if(*attachedProperties, [&](const auto& weak) {
        kept.push_back(weak.get());
        return !kept.back() || kept.back() == property;
    });
    if (isAttached)
        attachedProperties->emplace_back(property);
}

HBRef<VORMaterialAttachment> VORMaterialProperty::attachment() const
{
    auto& own = state<VORMaterialPropertyReserved>();
    return own.model ? model<VORMaterialProperty>()->attachment() : own.attachment;
}

void VORMaterialProperty::setAttachment(const HBRef<VORMaterialAttachment>& attachment)
{
    auto& own = state<VORMaterialPropertyReserved>();
    if (own.model)
        return model<VORMaterialProperty>()->setAttachment(attachment);
    // Clearing what is already clear must not announce a detached texture. Any other call is sent,
    // even with the same object, whose fields may have changed.
    if (!attachment && !own.attachment)
        return;
    own.attachment = attachment; // perhaps the same one, with another texture
    setIsAttached(this, attachment != nullptr);
    send(kSetAttachment, attachment);
}

// The place on the surface

HCTransform3D VORMaterialProperty::contentsTransform() const
{
    return value<&VORMaterialPropertyReserved::contentsTransform>([](const ZDREffectSlot* slot) {
        // A slot has no transform object until it is given one that is not the identity.
        return slot->imageTransform ? ZDRTransformsGetMatrix(slot->imageTransform)
                                    : kZDRMatrix4x4Identity;
    });
}

void VORMaterialProperty::setContentsTransform(const HCTransform3D& transform)
{
    change<&VORMaterialPropertyReserved::contentsTransform>(
        transform, "contentsTransform"_hb, [&transform](VORMaterialProperty* property) {
            property->send(kSetTransform, VORStored<HCTransform3D>::arguments(transform).get(),
                "contentsTransform");
        });
}

int64_t VORMaterialProperty::mappingChannel() const
{
    return value<&VORMaterialPropertyReserved::mappingChannel>(
        [](const ZDREffectSlot* slot) { return int64_t(slot->uvSet); });
}

// Does not go through change: the channel is sent and announced even if it is the same as before.
void VORMaterialProperty::setMappingChannel(int64_t channel)
{
    auto& own = state<VORMaterialPropertyReserved>();
    if (own.model)
        return model<VORMaterialProperty>()->setMappingChannel(channel);
    own.mappingChannel = channel;
    send(kSetMappingChannel, HBNumberCreate(channel).get());
    didChangeValueForKey("mappingChannel"_hb);
}

// The sampler

static HBRef<ZDRTextureSampler> createSampler(const VORMaterialPropertyReserved& own)
{
    auto sampler =
        ZDRTextureSamplerCreateWithOptions(int32_t(own.minFilter), int32_t(own.magFilter),
            int32_t(own.mipFilter), int32_t(own.wrapS), int32_t(own.wrapT), own.wrapP);
    ZDRTextureSamplerSetBorderColor(
        sampler, own.borderColor ? HGColorGetZDRColor4(own.borderColor) : ZDRColor4{0, 0, 0, 1});
    ZDRTextureSamplerSetAnisotropy(sampler, own.anisotropy);
    return sampler;
}

void VORMaterialProperty::sendSampler()
{
    send(kSetSampler, createSampler(state<VORMaterialPropertyReserved>()).get());
}

// For fields that the slot keeps in its sampler. The names of the stored and the shown field are
// given separately, and the value is converted to the stored type, which may be wider than the
// sampler's.
template <auto field, auto shownField> auto VORMaterialProperty::samplerValue() const
{
    return value<field>([](const ZDREffectSlot* slot) {
        return VORFieldValue<field>(samplerOf(slot)->*shownField);
    });
}

VORWrapMode VORMaterialProperty::wrapS() const
{
    return VORWrapMode(
        samplerValue<&VORMaterialPropertyReserved::wrapS, &ZDRTextureSampler::wrapS>());
}

void VORMaterialProperty::setWrapS(VORWrapMode mode)
{
    change<&VORMaterialPropertyReserved::wrapS>(
        int64_t(mode), "wrapS"_hb, &VORMaterialProperty::sendSampler);
}

VORWrapMode VORMaterialProperty::wrapT() const
{
    return VORWrapMode(
        samplerValue<&VORMaterialPropertyReserved::wrapT, &ZDRTextureSampler::wrapT>());
}

void VORMaterialProperty::setWrapT(VORWrapMode mode)
{
    change<&VORMaterialPropertyReserved::wrapT>(
        int64_t(mode), "wrapT"_hb, &VORMaterialProperty::sendSampler);
}

VORFilterMode VORMaterialProperty::minificationFilter() const
{
    return VORFilterMode(
        samplerValue<&VORMaterialPropertyReserved::minFilter, &ZDRTextureSampler::minFilter>());
}

void VORMaterialProperty::setMinificationFilter(VORFilterMode mode)
{
    change<&VORMaterialPropertyReserved::minFilter>(
        int64_t(mode), "minificationFilter"_hb, &VORMaterialProperty::sendSampler);
}

VORFilterMode VORMaterialProperty::magnificationFilter() const
{
    return VORFilterMode(
        samplerValue<&VORMaterialPropertyReserved::magFilter, &ZDRTextureSampler::magFilter>());
}

void VORMaterialProperty::setMagnificationFilter(VORFilterMode mode)
{
    change<&VORMaterialPropertyReserved::magFilter>(
        int64_t(mode), "magnificationFilter"_hb, &VORMaterialProperty::sendSampler);
}

VORFilterMode VORMaterialProperty::mipFilter() const
{
    return VORFilterMode(
        samplerValue<&VORMaterialPropertyReserved::mipFilter, &ZDRTextureSampler::mipFilter>());
}

void VORMaterialProperty::setMipFilter(VORFilterMode mode)
{
    change<&VORMaterialPropertyReserved::mipFilter>(
        int64_t(mode), "mipFilter"_hb, &VORMaterialProperty::sendSampler);
}

double VORMaterialProperty::maxAnisotropy() const
{
    double anisotropy =
        samplerValue<&VORMaterialPropertyReserved::anisotropy, &ZDRTextureSampler::anisotropy>();
    // A stored 0 means that no limit was set, and is reported as the largest float. Other values,
    // -1 included, are returned as they are.
    return anisotropy == 0 ? FLT_MAX : anisotropy;
}

void VORMaterialProperty::setMaxAnisotropy(double anisotropy)
{
    change<&VORMaterialPropertyReserved::anisotropy>(
        float(anisotropy), "maxAnisotropy"_hb, &VORMaterialProperty::sendSampler);
}

HBRef<HGColor> VORMaterialProperty::borderColor() const
{
    return value<&VORMaterialPropertyReserved::borderColor>([](const ZDREffectSlot* slot) {
        return HGColorCreateWithZDRColor4(samplerOf(slot)->borderColor);
    });
}

void VORMaterialProperty::setBorderColor(const HBRef<HGColor>& color)
{
    change<&VORMaterialPropertyReserved::borderColor>(
        color, "borderColor"_hb, [&color](VORMaterialProperty* property) {
            auto shown = ZDRValueFromColor(color ? color : HGColorCreate(0, 0, 0));
            // By now change has stored the new colour, so this sampler contains it. The colour
            // goes along on its own in front of it, with black for null.
            auto sampler = createSampler(property->state<VORMaterialPropertyReserved>());
            property->send(kSetBorderColor, HBArrayCreate({shown, sampler}).get(), "borderColor");
        });
}

// Copies

// The colour first: one under a picture is kept, too. The image last: no object stands for a
// compressed one, and a file or bitmap may have changed since it was set.
void VORMaterialProperty::copyPropertiesFrom(const HBRef<VORMaterialProperty>& other)
{
    // Getters are called on the object that was passed, so a copy of a presentation object gets
    // the values shown at this moment. What the slot does not tell, wrapP and the runtime image,
    // comes from the model.
    auto source = other->isPresentationInstance() ? other->model<VORMaterialProperty>() : other;
    auto& copied = source->state<VORMaterialPropertyReserved>();
    // Written directly and not sent by itself. It goes first so that samplers sent by the setters
    // below contain it.
    state<VORMaterialPropertyReserved>().wrapP = copied.wrapP;
    setColor(other->color());
    setContents(other->contents());
    showImage(other->image(), copied.runtimeImage);
    setMinificationFilter(other->minificationFilter());
    setMagnificationFilter(other->magnificationFilter());
    setMipFilter(other->mipFilter());
    setContentsTransform(other->contentsTransform());
    setWrapS(other->wrapS());
    setWrapT(other->wrapT());
    setIntensity(other->intensity());
    setBorderColor(other->borderColor());
    setProceduralContents(other->proceduralContents());
    setMappingChannel(other->mappingChannel());
    // From a presentation object no animations are taken: its values are those of one moment.
    if (!other->isPresentationInstance())
        other->copyAnimationsTo(this);
}
