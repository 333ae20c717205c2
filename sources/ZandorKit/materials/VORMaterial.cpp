/*
 * Joins VORMaterial to the runtime's ZDRMaterial. Plain values go through the member table: a row
 * ties the public accessors to a field of VORMaterialReserved and to two functions that read and
 * write the runtime material, while the accessors themselves name only the field. The eight slots,
 * such as diffuse, are objects instead, made by property() on first request and then kept. Colour,
 * contents, copying and the description all work through these slots, and a presentation instance
 * borrows those of its model.
 */
#include "ZandorKit/materials/VORMaterial.h"

#include "Host/Base/HBFormat.h"
#include "ZandorKit/classes/VORAnimatableInternal.h"
#include "ZandorKit/materials/VORShadableHelperInternal.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"

#include <algorithm>
#include <memory>

// Names are compared with HBEqual and not by pointer, so an equal string from elsewhere also
// selects the model.
HBString* const VORLightingModelConstant = "VORLightingModelConstant"_hb;
HBString* const VORLightingModelLambert = "VORLightingModelLambert"_hb;
HBString* const VORLightingModelPhong = "VORLightingModelPhong"_hb;
HBString* const VORLightingModelBlinn = "VORLightingModelBlinn"_hb;
HBString* const VORLightingModelNone = "VORLightingModelNone"_hb;

// The state behind a material, reached through state<VORMaterialReserved>() and, for plain values,
// through the field pointers in the member table.
struct VORMaterialReserved : VORShadableReserved {
    // Indexed by VORMaterialPropertyType, so each type has to be less than kZDREffectSlotCount.
    HBRef<VORMaterialProperty> properties[kZDREffectSlotCount]; // null until they are asked for
    HBRef<HBString> lightingModelName;
    // Floats, though the public accessors deal in double: 0.1 is held as about 0.1000000015, so
    // compare with a tolerance.
    float shininess = 0, transparency = 0, indexOfRefraction = 0, fresnelExponent = 0;
    VORTransparencyMode transparencyMode = VORTransparencyModeAOne;
    VORCullMode cullMode = VORCullBack;
    bool isLitPerPixel = false, isDoubleSided = false, locksAmbientWithDiffuse = false;
    bool avoidsOverLighting = false, writesDepth = false, readsDepth = false;
};

// Syncs the shared part first and then the slots that exist. It goes through the array and not
// through property(), which would create the missing slots just to sync them.
void VORMaterial::syncPeerModel()
{
    VORShadable::syncPeerModel();
    for (const auto& property : state<VORMaterialReserved>().properties) {
        if (property)
            VORSyncPeerModel(property.get());
    }
}

// What the rows of the table read and write

template <ZDREffectProperty number> static float floatProperty(const ZDRMaterial* material)
{
    // The property number is a template parameter, so each property yields a separate function
    // that takes just the material, the shape that a table row needs.
    return ZDREffectCommonProfileGetFloatProperty(ZDRMaterialGetCommonProfile(material), number);
}

// The counterpart of floatProperty(). The material can be const because the change is made to its
// common profile.
template <ZDREffectProperty number>
static void setFloatProperty(const ZDRMaterial* material, float value)
{
    ZDREffectCommonProfileSetFloatProperty(ZDRMaterialGetCommonProfile(material), number, value);
}

// A value of the common profile.
template <auto getter> static auto shading(const ZDRMaterial* material)
{
    return getter(ZDRMaterialGetCommonProfile(material));
}

// For switches only: the value is a bool, and numbers go through setFloatProperty().
template <auto setter> static void setShading(const ZDRMaterial* material, bool flag)
{
    setter(ZDRMaterialGetCommonProfile(material), flag);
}

// Translates by name and not by number, so the two enums needn't agree in their values. Any
// runtime mode but RGBZero is reported as AOne.
static VORTransparencyMode transparencyMode(const ZDRMaterial* material)
{
    return shading<ZDREffectCommonProfileGetTransparencyMode>(material)
            == kZDRTransparencyModeRGBZero
        ? VORTransparencyModeRGBZero
        : VORTransparencyModeAOne;
}

// The reverse mapping, with the same default: a mode other than VORTransparencyModeRGBZero is
// written as AOne.
static void setTransparencyMode(const ZDRMaterial* material, VORTransparencyMode mode)
{
    ZDREffectCommonProfileSetTransparencyMode(ZDRMaterialGetCommonProfile(material),
        mode == VORTransparencyModeRGBZero ? kZDRTransparencyModeRGBZero
                                           : kZDRTransparencyModeAOne);
}

// By the runtime's number.
static HBString* lightingModel(int32_t number)
{
    // The position is the runtime's number, so the order matters: Phong is at 2. The assertion
    // below checks only how many names there are, not their order.
    HBString* const names[] = {VORLightingModelConstant, VORLightingModelLambert,
        VORLightingModelPhong, VORLightingModelBlinn, VORLightingModelNone};
    static_assert(std::size(names) == kZDRLightingModelCount);
    // The unsigned cast lets one comparison cover both ends: -1 becomes 4294967295, fails it and
    // gives null, just as a number past the end does.
    return uint32_t(number) < std::size(names) ? names[number] : nullptr;
}

static HBString* lightingModelName(const ZDRMaterial* material)
{
    return lightingModel(shading<ZDREffectCommonProfileGetLightingModel>(material));
}

// Searches the names for the runtime's number. With no match, or with null, the model stays Blinn,
// so an unknown name reads back from the runtime as VORLightingModelBlinn.
static void setLightingModelName(const ZDRMaterial* material, HBString* name)
{
    int32_t model = kZDRLightingModelBlinn; // also for names that there are not
    for (int32_t number = 0; number < kZDRLightingModelCount; number++) {
        // The null test comes first, so HBEqual is never given a null name.
        if (name && HBEqual(name, lightingModel(number)))
            model = number;
    }
    ZDREffectCommonProfileSetLightingModel(ZDRMaterialGetCommonProfile(material), model);
}

// A plain cast, unlike transparencyMode(): the values of VORCullMode have to be the runtime's own
// numbers.
static VORCullMode cullMode(const ZDRMaterial* material)
{
    return VORCullMode(ZDRMaterialGetCullMode(material));
}

// A VORValue row lists getter, setter, field, runtime reader and runtime writer, in this order.
// The number after the name is different in each of these rows, 0 to 12, and doesn't follow the
// row order, so a new row must not reuse one. The slots have a getter alone: scripts change what a
// slot holds but don't replace the slot. Rows with kVORMemberNotCopied are the index of refraction
// and the two depth switches.
static constexpr VORMember kMembers[] = {
    VORInherited("name"_hb),
    VORProperty<&VORMaterial::diffuse>("diffuse"_hb),
    VORProperty<&VORMaterial::ambient>("ambient"_hb),
    VORProperty<&VORMaterial::specular>("specular"_hb),
    VORProperty<&VORMaterial::emission>("emission"_hb),
    VORProperty<&VORMaterial::transparent>("transparent"_hb),
    VORProperty<&VORMaterial::reflective>("reflective"_hb),
    VORProperty<&VORMaterial::multiply>("multiply"_hb),
    VORProperty<&VORMaterial::normal>("normal"_hb),
    VORValue<&VORMaterial::shininess, &VORMaterial::setShininess, &VORMaterialReserved::shininess,
        floatProperty<kZDREffectPropertyShininess>, setFloatProperty<kZDREffectPropertyShininess>>(
        "shininess"_hb, 0),
    VORValue<&VORMaterial::transparency, &VORMaterial::setTransparency,
        &VORMaterialReserved::transparency, floatProperty<kZDREffectPropertyTransparency>,
        setFloatProperty<kZDREffectPropertyTransparency>>("transparency"_hb, 2),
    VORValue<&VORMaterial::transparencyMode, &VORMaterial::setTransparencyMode,
        &VORMaterialReserved::transparencyMode, transparencyMode, setTransparencyMode>(
        "transparencyMode"_hb, 1, nullptr),
    VORValue<&VORMaterial::indexOfRefraction, &VORMaterial::setIndexOfRefraction,
        &VORMaterialReserved::indexOfRefraction, floatProperty<kZDREffectPropertyIndexOfRefraction>,
        setFloatProperty<kZDREffectPropertyIndexOfRefraction>>(
        "indexOfRefraction"_hb, 11, "indexOfRefraction"_hb, kVORMemberNotCopied),
    VORValue<&VORMaterial::fresnelExponent, &VORMaterial::setFresnelExponent,
        &VORMaterialReserved::fresnelExponent, floatProperty<kZDREffectPropertyFresnelExponent>,
        setFloatProperty<kZDREffectPropertyFresnelExponent>>("fresnelExponent"_hb, 12),
    VORValue<&VORMaterial::isLitPerPixel, &VORMaterial::setLitPerPixel,
        &VORMaterialReserved::isLitPerPixel, shading<ZDREffectCommonProfileIsPerPixelLit>,
        setShading<ZDREffectCommonProfileSetPerPixelLit>>("litPerPixel"_hb, 4),
    VORValue<&VORMaterial::isDoubleSided, &VORMaterial::setDoubleSided,
        &VORMaterialReserved::isDoubleSided, ZDRMaterialIsDoubleSided, ZDRMaterialSetDoubleSided>(
        "doubleSided"_hb, 5),
    VORValue<&VORMaterial::cullMode, &VORMaterial::setCullMode, &VORMaterialReserved::cullMode,
        cullMode, ZDRMaterialSetCullMode>("cullMode"_hb, 6),
    VORInherited("program"_hb),
    VORValue<&VORMaterial::lightingModelName, &VORMaterial::setLightingModelName,
        &VORMaterialReserved::lightingModelName, lightingModelName, setLightingModelName>(
        "lightingModelName"_hb, 3, nullptr),
    VORProperty<&VORMaterial::contents, &VORMaterial::setContents>("contents"_hb),
    VORValue<&VORMaterial::locksAmbientWithDiffuse, &VORMaterial::setLocksAmbientWithDiffuse,
        &VORMaterialReserved::locksAmbientWithDiffuse,
        shading<ZDREffectCommonProfileGetEnableLockAmbientWithDiffuse>,
        setShading<ZDREffectCommonProfileSetEnableLockAmbientWithDiffuse>>(
        "locksAmbientWithDiffuse"_hb, 7, "lockAmbientWithDiffuse"_hb),
    VORProperty<&VORMaterial::presentationMaterial>("presentationMaterial"_hb),
    VORValue<&VORMaterial::avoidsOverLighting, &VORMaterial::setAvoidsOverLighting,
        &VORMaterialReserved::avoidsOverLighting,
        shading<ZDREffectCommonProfileGetAvoidsOverLighting>,
        setShading<ZDREffectCommonProfileSetAvoidsOverLighting>>(
        "avoidsOverLighting"_hb, 10, nullptr),
    VORValue<&VORMaterial::writesToDepthBuffer, &VORMaterial::setWritesToDepthBuffer,
        &VORMaterialReserved::writesDepth, ZDRMaterialGetEnableWriteInDepthBuffer,
        ZDRMaterialSetEnableWriteInDepthBuffer>(
        "writesToDepthBuffer"_hb, 8, nullptr, kVORMemberNotCopied),
    VORValue<&VORMaterial::readsFromDepthBuffer, &VORMaterial::setReadsFromDepthBuffer,
        &VORMaterialReserved::readsDepth, ZDRMaterialGetEnableReadsFromDepthBuffer,
        ZDRMaterialSetEnableReadsFromDepthBuffer>(
        "readsFromDepthBuffer"_hb, 9, nullptr, kVORMemberNotCopied),
};

// create makes the wrapper, and createCoreObject the ZDRMaterial that it stands for.
constinit VORClass kVORMaterialClass{{
    .name = "VORMaterial",
    .base = &kVORShadableClass,
    .members = kMembers,
    .create = HBCreateInstance<VORMaterial>,
    .createCoreObject = VORCreateCoreObject<ZDRMaterialCreate>,
    .applyName = "_ZDRMaterialCommandApplyFunc(material) -",
}};

// The base class gets the larger reserved struct, which is what makes state<VORMaterialReserved>()
// valid in the methods here. No slot is made yet.
VORMaterial::VORMaterial()
    : VORShadable(std::make_unique<VORMaterialReserved>())
{
}

HBRef<VORMaterial> VORMaterial::material()
{
    return VORCreate<VORMaterial>();
}

// The colour goes to the ambient slot as well as the diffuse one, by way of setColor().
HBRef<VORMaterial> VORMaterial::materialWithColor(const HBRef<HGColor>& color)
{
    auto material = VORMaterial::material();
    material->setColor(color);
    return material;
}

HBRef<VORMaterial> VORMaterial::materialWithContents(const HBRef<HBObject>& contents)
{
    auto material = VORMaterial::material();
    material->setContents(contents);
    return material;
}

HBRef<VORMaterial> VORMaterial::materialWithMaterialRef(ZDRMaterial* material)
{
    return VORWithCoreObject<VORMaterial>(material);
}

HBRef<ZDRMaterial> VORMaterial::materialRef() const
{
    return HBCast<ZDRMaterial>(coreObject());
}

HBRef<VORMaterial> VORMaterial::presentationMaterial() const
{
    return HBCast<VORMaterial>(presentationInstance());
}

// Writes the class name and address, the name in quotes if there is one, then a line for each of
// the eight slots. Asking for the slots creates those that were missing, so even describing a
// material fills its array.
HBRef<HBString> VORMaterial::description() const
{
    std::string text = HBFormat("<%s: %p", objectClass()->name, this);
    if (auto name = this->name(); name && !name->isEmpty())
        text += HBFormat(" '%@'", name);
    for (VORMaterialPropertyType type : {kVORMaterialPropertyDiffuse, kVORMaterialPropertyAmbient,
             kVORMaterialPropertySpecular, kVORMaterialPropertyEmission,
             kVORMaterialPropertyTransparent, kVORMaterialPropertyReflective,
             kVORMaterialPropertyMultiply, kVORMaterialPropertyNormal})
        text += HBFormat("\n  %@=%@", property(type)->slotName(), property(type));
    return HBStringCreate(text + "\n>");
}

// Properties

HBRef<VORMaterialProperty> VORMaterial::property(VORMaterialPropertyType type) const
{
    // A presentation instance never fills its own array. It takes the slot of its model, which is
    // created there if need be, and returns that slot's presentation counterpart.
    if (isPresentationInstance())
        return model<VORMaterial>()->property(type)->presentationMaterialProperty();
    // A reference into the array, so the assignment below stores the new slot and later calls
    // return the same object.
    auto& property = state<VORMaterialReserved>().properties[type];
    // The cast is needed because this method is const, while the slot takes a parent that isn't.
    if (!property)
        property =
            VORMaterialProperty::materialPropertyWithParent(const_cast<VORMaterial*>(this), type);
    return property;
}

HBRef<VORMaterialProperty> VORMaterial::ambient() const
{
    return property(kVORMaterialPropertyAmbient);
}

HBRef<VORMaterialProperty> VORMaterial::diffuse() const
{
    return property(kVORMaterialPropertyDiffuse);
}

HBRef<VORMaterialProperty> VORMaterial::specular() const
{
    return property(kVORMaterialPropertySpecular);
}

HBRef<VORMaterialProperty> VORMaterial::emission() const
{
    return property(kVORMaterialPropertyEmission);
}

HBRef<VORMaterialProperty> VORMaterial::reflective() const
{
    return property(kVORMaterialPropertyReflective);
}

HBRef<VORMaterialProperty> VORMaterial::transparent() const
{
    return property(kVORMaterialPropertyTransparent);
}

HBRef<VORMaterialProperty> VORMaterial::multiply() const
{
    return property(kVORMaterialPropertyMultiply);
}

HBRef<VORMaterialProperty> VORMaterial::normal() const
{
    return property(kVORMaterialPropertyNormal);
}

// Goes through the accessors, so the result has eight entries and missing slots are created on the
// way. The order is not that of description(), so pair slots by propertyType() and not by
// position.
HBArrayOf<VORMaterialProperty> VORMaterial::properties() const
{
    return {ambient(), diffuse(), specular(), emission(), transparent(), reflective(), multiply(),
        normal()};
}

// Asks the ambient slot, whereas contents() asks the diffuse one. Once the two slots have been set
// separately, the two getters can tell of different things.
HBRef<HGColor> VORMaterial::color() const
{
    return ambient()->color();
}

// Writes both slots, so a colour set earlier on either of them alone is replaced.
void VORMaterial::setColor(const HBRef<HGColor>& color)
{
    ambient()->setColor(color);
    diffuse()->setColor(color);
}

HBRef<HBObject> VORMaterial::contents() const
{
    return diffuse()->contents();
}

// Both slots are given the same object, not one copy each.
void VORMaterial::setContents(const HBRef<HBObject>& contents)
{
    diffuse()->setContents(contents);
    ambient()->setContents(contents);
}

// These three keys lead to the diffuse slot alone, so an animation of "color" doesn't target the
// ambient slot that setColor() also writes. The match is with the whole path: "diffuse.contents"
// is none of the three and goes to the base class.
VORAnimationTarget VORMaterial::animationTargetForKeyPath(const HBRef<HBString>& keyPath) const
{
    for (HBString* key : {"color"_hb, "contents"_hb, "content"_hb}) {
        if (HBEqual(keyPath, key))
            return diffuse()->animationTargetForKeyPath(keyPath);
    }
    return VORShadable::animationTargetForKeyPath(keyPath);
}

// Properties that nobody has asked for are as the runtime has made them.
void VORMaterial::copyTo(VORAnimatable* copy) const
{
    // The base class copies its share first; the slots are this class's own addition.
    VORShadable::copyTo(copy);
    // Unchecked, so the copy must be a VORMaterial.
    auto material = static_cast<VORMaterial*>(copy);
    // Matches slots by type, so the order of properties() plays no part. Both sides create the
    // slots that they lack, and the copy gets slots of its own rather than sharing these.
    for (const auto& property : properties())
        material->property(property->propertyType())->copyPropertiesFrom(property);
}

// Plain values

HBRef<HBString> VORMaterial::lightingModelName() const
{
    return get<&VORMaterialReserved::lightingModelName>();
}

// Null and unknown names aren't refused here; they turn into Blinn when the value is written to
// the runtime material.
void VORMaterial::setLightingModelName(const HBRef<HBString>& name)
{
    set<&VORMaterialReserved::lightingModelName>(name);
}

double VORMaterial::shininess() const
{
    return get<&VORMaterialReserved::shininess>();
}

// Narrowed to float on the way to the runtime. No range is enforced here, so callers have to keep
// to it.
void VORMaterial::setShininess(double shininess)
{
    set<&VORMaterialReserved::shininess>(shininess);
}

double VORMaterial::transparency() const
{
    return get<&VORMaterialReserved::transparency>();
}

void VORMaterial::setTransparency(double transparency)
{
    set<&VORMaterialReserved::transparency>(transparency);
}

VORTransparencyMode VORMaterial::transparencyMode() const
{
    return get<&VORMaterialReserved::transparencyMode>();
}

// The runtime knows this value only as RGBZero or not, so any other number has the effect of AOne.
void VORMaterial::setTransparencyMode(VORTransparencyMode mode)
{
    set<&VORMaterialReserved::transparencyMode>(mode);
}

double VORMaterial::indexOfRefraction() const
{
    return get<&VORMaterialReserved::indexOfRefraction>();
}

// Its table row is marked as not copied, so set it again on a material that copy() returned.
void VORMaterial::setIndexOfRefraction(double index)
{
    set<&VORMaterialReserved::indexOfRefraction>(index);
}

double VORMaterial::fresnelExponent() const
{
    return get<&VORMaterialReserved::fresnelExponent>();
}

void VORMaterial::setFresnelExponent(double exponent)
{
    set<&VORMaterialReserved::fresnelExponent>(exponent);
}

bool VORMaterial::isLitPerPixel() const
{
    return get<&VORMaterialReserved::isLitPerPixel>();
}

// Kept in the common profile, whereas the double-sided, cull and depth settings belong to the
// runtime material itself.
void VORMaterial::setLitPerPixel(bool isLitPerPixel)
{
    set<&VORMaterialReserved::isLitPerPixel>(isLitPerPixel);
}

bool VORMaterial::locksAmbientWithDiffuse() const
{
    return get<&VORMaterialReserved::locksAmbientWithDiffuse>();
}

// Sets just the flag. The ambient slot and what it holds aren't touched here.
void VORMaterial::setLocksAmbientWithDiffuse(bool locks)
{
    set<&VORMaterialReserved::locksAmbientWithDiffuse>(locks);
}

bool VORMaterial::avoidsOverLighting() const
{
    return get<&VORMaterialReserved::avoidsOverLighting>();
}

void VORMaterial::setAvoidsOverLighting(bool avoids)
{
    set<&VORMaterialReserved::avoidsOverLighting>(avoids);
}

bool VORMaterial::isDoubleSided() const
{
    return get<&VORMaterialReserved::isDoubleSided>();
}

void VORMaterial::setDoubleSided(bool isDoubleSided)
{
    set<&VORMaterialReserved::isDoubleSided>(isDoubleSided);
}

VORCullMode VORMaterial::cullMode() const
{
    return get<&VORMaterialReserved::cullMode>();
}

// The number goes to the runtime without translation, so a new mode needs a value that the runtime
// has too.
void VORMaterial::setCullMode(VORCullMode mode)
{
    set<&VORMaterialReserved::cullMode>(mode);
}

bool VORMaterial::writesToDepthBuffer() const
{
    return get<&VORMaterialReserved::writesDepth>();
}

// Not carried over by copy(): a copy of a material with this switched off has the default again.
void VORMaterial::setWritesToDepthBuffer(bool writes)
{
    set<&VORMaterialReserved::writesDepth>(writes);
}

bool VORMaterial::readsFromDepthBuffer() const
{
    return get<&VORMaterialReserved::readsDepth>();
}

// Independent of writesToDepthBuffer(), with a field and a table row of its own, and likewise left
// out of copies.
void VORMaterial::setReadsFromDepthBuffer(bool reads)
{
    set<&VORMaterialReserved::readsDepth>(reads);
}
