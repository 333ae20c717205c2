/*
 * Reduces what decides a draw's program, from node, mesh, lights, material and geometry, to a
 * fixed-size key, and hands out one shared object per distinct key. A Builder fills the key in its
 * constructor, where later steps read what earlier ones stored. The key is then looked up in a
 * table of living codes under a mutex. Only on a miss is the full object made, and the table is
 * asked again before it is stored. The table owns nothing, so a code takes itself out when
 * finalized. The functions at the end read a finished code.
 */
#include "ZandorRuntime/Engine/QuentaEngine/ZDRRendererElementProgramHashCode.h"

#include "Host/Base/HBDigest.h"
#include "Host/Base/HBFormat.h"
#include "Host/Base/HBLock.h"
#include "Host/Base/HBNumber.h"
#include "ZandorRuntime/Controllers/ZDRSkin.h"
#include "ZandorRuntime/Controllers/ZDRSkinner.h"
#include "ZandorRuntime/Core/ZDREffectCommonProfileBindInfo.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRIndexReader.h"
#include "ZandorRuntime/Core/ZDRLight.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/Core/ZDRVertexReader.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Engine/QuentaEngine/ZDRGeometryModifiers.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRImageProxy.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"

#include <algorithm>
#include <bit>
#include <cstring>

using HashCode = ZDRRendererElementProgramHashCode;
using Key = HashCode::Key;
// Padding bytes could differ between equal keys and would break both memcmp and the hash. The hash
// also takes two 8-byte words at a time, so the size must stay a multiple of 16 when fields are
// added.
static_assert(std::has_unique_object_representations_v<Key> && sizeof(Key) % 16 == 0);

// The codes that live, by content

struct KeysByContent {
    static size_t hash(const Key* key)
    {
        // The key's 128 bytes make 16 words, mixed as 8 pairs. The rotation makes the order of the
        // pairs count.
        uint64_t words[sizeof *key / 8], hash = 0;
        std::memcpy(words, key, sizeof words);
        for (size_t i = 0; i < std::size(words); i += 2) {
            uint64_t pair = (words[i] ^ 0x9E3779B97F4A7C15) * (words[i + 1] ^ 0xD6E8FEB86659FD93);
            hash = std::rotl(hash, 7) + (pair ^ pair >> 32);
        }
        return hash;
    }
    static bool equal(const Key* a, const Key* b) { return !std::memcmp(a, b, sizeof *a); }
};

// Guards the table of living codes, which any thread that makes or drops a code may touch.
static constinit HBMutex livingMutex("program hash codes");

// Never deleted, so that a code finalized while the process exits still finds the table. Both
// sides of an entry are plain pointers, and the key lies inside the code it leads to, so an entry
// must go before its code's memory does.
static HBTable<const Key*, HashCode*, KeysByContent>& livingCodes()
{
    static auto& codes = *new HBTable<const Key*, HashCode*, KeysByContent>;
    return codes;
}

// With the mutex held. What is being finalized does not count.
static HBRef<HashCode> findLiving(const Key& key)
{
    HashCode* code = livingCodes().get(&key);
    return HBRef<HashCode>::adopt(code && code->tryRetain() ? code : nullptr);
}

// The mutex is free between the first lookup and this one, so another thread may have stored an
// equal code meanwhile. Then that one is returned and the new one dropped. The guard, being a
// local, unlocks before the parameter is released, which matters because finalize takes the same
// mutex.
static HBRef<HashCode> shareOrKeep(HBRef<HashCode> made)
{
    std::lock_guard guard(livingMutex);
    if (auto other = findLiving(made->key))
        return other;
    livingCodes().remove(&made->key); // the stored key lies in a dying object
    livingCodes().set(&made->key, made.get());
    return made;
}

static void finalize(HBObject* object)
{
    auto code = static_cast<HashCode*>(object);
    std::lock_guard guard(livingMutex);
    // An equal code may have taken the entry while this one was dying, or this one may have lost
    // the race in shareOrKeep and never been stored. In both cases the entry belongs to another
    // and must stay.
    if (livingCodes().get(&code->key) == code)
        livingCodes().remove(&code->key);
}

constinit HBClass kZDRRendererElementProgramHashCodeContextClass{
    .name = "ZDRRendererElementProgramHashCode",
    .finalize = finalize,
    .copyDescription =
        [](const HBObject* object) {
            return HBStringCreateWithFormat(
                "<ZDRRendererElementProgramHashCode %p>", static_cast<const void*>(object));
        },
};

uint32_t ZDRRendererElementProgramHashCodeGetTypeID()
{
    return ZDRTypeRegister(kZDRRendererElementProgramHashCodeContextClass);
}

// Making a key

namespace {

// Lives for one call of the create function. The constructor does the whole computation; find and
// make only read the result. Node, bind info and profile are borrowed and must outlive it.
class Builder {
public:
    Builder(ZDRNode* node, ZDRMesh* mesh, const ZDREffectCommonProfileBindInfo* bindInfo,
        const HBArray* lights, bool lightingEnabled, ZDRMaterial* material, bool isDoubleSided,
        const ZDRMeshElement* element, ZDRGeometry* geometry);
    HBRef<HashCode> find() const;
    HBRef<HashCode> make() const;

private:
    void addModifiers(int32_t which, HBArray* all);
    void addNode(ZDRMesh* mesh, const ZDRMeshElement* element);
    void addLights(const HBArray* lights);
    void addProperty(int32_t property);
    uint32_t textureCode(int32_t property, const ZDREffectSlot* slot);
    uint32_t contentCode(const ZDREffectSlot* slot) const;
    bool hasEffect(int32_t property, uint32_t code) const;
    bool isEnabled(int32_t property, uint32_t code) const;
    void addCustomSlots(const ZDREntity* owner);
    void addCustomSlot(HBString* name, const ZDREffectSlot* slot);
    uint8_t uvSet(int64_t channel, int32_t owner, bool hasTransform);
    bool globalAlphaIsOne() const;
    void addFlags(bool lightingEnabled);
    void digest(uint64_t word);
    void digest(const HBString* text);
    HBRef<HBString> makeText() const;

    ZDRNode* node;
    const ZDREffectCommonProfileBindInfo* bindInfo;
    ZDREffectCommonProfile* profile;

    // Starts as zeros, so that what a draw doesn't use has the same bytes in equal keys.
    Key key{};
    HBRef<HBArray> modifiers[2];
    // Borrowed from the owners' uniform tables until make hands them to the code. Only the first
    // customSlotCount are set.
    HBString* slotNames[kZDRHashedSlotCount] = {};
    // The flags of the modifiers of both owners together, read by addFlags.
    uint16_t modifierFlags = 0;
    // One bit per property whose coordinates a modifier reads, even if the property has no
    // texture.
    uint16_t texcoordMask = 0;
    // Overflows are noted here and logged in make, so a draw that finds a living code logs
    // nothing.
    bool hasTooManySlots = false;
    bool hasTooManyUVSets = false;
};

} // namespace

// The order of the steps matters. Properties need the modifiers' texcoordMask and the lights
// count, custom slots get the UV sets that the properties leave, and the flags read the node bits
// and the finished properties.
Builder::Builder(ZDRNode* node, ZDRMesh* mesh, const ZDREffectCommonProfileBindInfo* bindInfo,
    const HBArray* lights, bool lightingEnabled, ZDRMaterial* material, bool isDoubleSided,
    const ZDRMeshElement* element, ZDRGeometry* geometry)
    : node(node)
    , bindInfo(bindInfo)
    , profile(ZDRMaterialGetCommonProfile(material))
{
    auto shape = ZDRGeometryGetModifiers(node, geometry);
    addModifiers(0, ZDREntityGetShaderModifiers(material));
    addModifiers(1, shape.modifiers);
    key.commonProfile = uint16_t(ZDREffectCommonProfileGetHashCode(profile)
        | (isDoubleSided ? kZDRHashedProfileIsDoubleSided : 0));
    // The constant model has no use for lights, so their codes stay zero with it. Their count is
    // stored all the same, because isEnabled asks for it.
    lightingEnabled &= profile->lightingModel != kZDRLightingModelNone;
    key.lightsCount =
        lights ? uint8_t(std::min<int64_t>(lights->count(), kZDRHashedLightCount)) : 0;
    if (lightingEnabled)
        addLights(lights);
    addNode(mesh, element);
    for (int32_t property = 0; property < kZDRHashedPropertyCount; property++)
        addProperty(property);
    // The material goes first, so its slot wins where the geometry has one of the same name.
    addCustomSlots(material);
    addCustomSlots(shape.owner);
    addFlags(lightingEnabled);
}

// Two lanes, so that codes of different content don't meet.
void Builder::digest(uint64_t word)
{
    // From a zero start, a zero word leaves this lane at zero. The + 1 in the other lane makes it
    // move even then.
    key.digest[0] = (key.digest[0] ^ word) * 0x9E3779B97F4A7C15;
    key.digest[0] ^= key.digest[0] >> 32;
    key.digest[1] = (key.digest[1] + word + 1) * 0xD6E8FEB86659FD93;
    key.digest[1] ^= key.digest[1] >> 29;
}

void Builder::digest(const HBString* text)
{
    std::string_view rest = text->text();
    // The length goes in first, so that the names "ab" and "c" don't read like "a" and "bc". A
    // name of 10 bytes gives three words: 10, its first 8 bytes, and the last 2 filled up with
    // zeros.
    digest(rest.size());
    for (; !rest.empty(); rest.remove_prefix(std::min<size_t>(rest.size(), 8))) {
        uint64_t word = 0;
        std::memcpy(&word, rest.data(), std::min<size_t>(rest.size(), 8));
        digest(word);
    }
}

void Builder::addModifiers(int32_t which, HBArray* all)
{
    if (!all || !all->count())
        return;
    modifiers[which] = all;
    // The digest alone doesn't tell whose the modifiers are. One modifier gives counts of 1, 0 on
    // the material and 0, 1 on the geometry, which keeps the two keys apart. The count includes
    // elements that the loop below skips.
    key.modifierCounts[which] = uint16_t(all->count());
    for (HBObject* element : *all) {
        auto modifier = HBCast<ZDRShaderModifier>(element);
        if (!modifier)
            continue;
        modifierFlags |= modifier->flags;
        texcoordMask |= modifier->texcoordMask;
        digest(modifier->digest[0]);
        digest(modifier->digest[1]);
    }
}

// Levels of detail have no joints.
static uint16_t influencesOnGPU(const ZDRNode* node, const ZDRMesh* mesh)
{
    const ZDRSkinner* skinner = node ? ZDRNodeGetSkinner(node) : nullptr;
    // Where the joints are missing or the skinning is done in software, the program has no bones
    // to apply, and the node gets the same code as one without a skinner.
    if (!skinner || !mesh || !ZDRMeshContainsSourcesWithSemantic(mesh, kZDRMeshSemanticJoints)
        || ZDRSkinnerUsesSoftwareRendering(skinner))
        return 0;
    const ZDRSkin* skin = ZDRSkinnerGetSkin(skinner);
    // At most 4 influences are coded, so a skin with 6 gives 4. This stays within the low four
    // bits that kZDRHashedNodeInfluences covers.
    return skin ? uint16_t(std::min(ZDRSkinGetMaxInfluencesPerVertex(skin), 4u)) : 0;
}

// As in a mesh that was merged from several, of which some had no normals.
static bool beginsWithZeroNormal(const ZDRMesh* mesh, const ZDRMeshElement* element)
{
    ZDRVertexReader normals(ZDRMeshGetNormals(mesh));
    ZDRIndexReader indexes(element, normals.count());
    // Only the first vertex of the element is looked at. The order of the tests matters: an
    // element without indexes has no first one, and the normal is read only for an index that has
    // a vertex.
    return indexes.indexCount() && indexes.hasVertex(indexes[0])
        && normals.vector3(indexes[0]) == ZDRVector3{};
}

void Builder::addNode(ZDRMesh* mesh, const ZDRMeshElement* element)
{
    // Assigned, not added, so it has to come before the flags that share the field.
    key.node = influencesOnGPU(node, mesh);
    if (node && node->flags & kZDRNodeHasLightmapInfo)
        key.node |= kZDRHashedNodeHasLightmap;
    if (mesh && ZDRMeshGetSourcesCountForSemantic(mesh, kZDRMeshSemanticColor))
        key.node |= kZDRHashedNodeHasColors;
    if (mesh && ZDRMeshGetSourcesCountForSemantic(mesh, kZDRMeshSemanticEdgeAA))
        key.node |= kZDRHashedNodeHasEdgeAntialiasing;
    // Normals that begin with zero count as lacking, with a second bit to tell that the source is
    // there nonetheless.
    if (mesh && !ZDRMeshGetSourcesCountForSemantic(mesh, kZDRMeshSemanticNormal))
        key.node |= kZDRHashedNodeLacksNormals;
    else if (mesh && element && beginsWithZeroNormal(mesh, element))
        key.node |= kZDRHashedNodeLacksNormals | kZDRHashedNodeHasZeroNormals;
    bool isLinesOrPoints = element
        && (element->type == kZDRMeshElementLines || element->type == kZDRMeshElementPoints);
    // The element's type enters the key only here, so lines and triangles with usable normals can
    // share a program.
    if (key.node & kZDRHashedNodeLacksNormals && isLinesOrPoints)
        key.node |= kZDRHashedNodeLacksFaces;
}

void Builder::addLights(const HBArray* lights)
{
    for (int32_t i = 0; i < key.lightsCount; i++) {
        auto node = lights->at<ZDRNode>(i);
        // A missing node or one without a light leaves a zero in its place, and the later lights
        // keep their index.
        if (const ZDRLight* light = node ? ZDRNodeGetLight(node) : nullptr)
            key.lights[i] = uint8_t(ZDRLightGetProgramHashCode(light));
    }
}

// Coordinates without a transform serve all that read the channel.
uint8_t Builder::uvSet(int64_t channel, int32_t owner, bool hasTransform)
{
    if (channel < 0)
        return kZDRHashedNoUVSet;
    // Channels above 7 are stored as 7.
    Key::UVSet set{uint8_t(std::min<int64_t>(channel, 7)),
        hasTransform ? uint8_t(owner) : kZDRHashedUVSetIsShared};
    // Diffuse and specular without a transform on channel 0 share one set, say 0. A transformed
    // normal map on channel 0 gets set 1 for itself, and its owner keeps later searches from
    // matching it. The search comes before the test for a full table, so a shared set is still
    // found when no new one fits.
    for (uint8_t i = 0; i < key.uvSetsCount && !hasTransform; i++) {
        if (key.uvSets[i].channel == set.channel && key.uvSets[i].owner == set.owner)
            return i;
    }
    if (key.uvSetsCount == kZDRHashedUVSetCount) {
        hasTooManyUVSets = true;
        return kZDRHashedNoUVSet;
    }
    key.uvSets[key.uvSetsCount] = set;
    return key.uvSetsCount++;
}

uint32_t Builder::contentCode(const ZDREffectSlot* slot) const
{
    constexpr uint32_t type2D = kZDRTextureType2D << kZDRHashedPropertyTextureTypeShift;
    // A proxy goes before an image, and then its image isn't consulted for type or alpha.
    ZDRImage* image = slot->imageProxy ? nullptr : slot->image.get();
    // An attachment counts as 2D without alpha, whatever its image says, and the sampler isn't
    // asked.
    if (image && HBIsTrue(ZDRImageGetAttribute(image, kZDRImageIsAttachment)))
        return type2D;
    auto type = uint32_t(ZDRRendererContextInferTextureTypeForImageTypeAndTextureSampler(
        image ? image->type : kZDRImageType2D, slot->textureSampler));
    if (!type) {
        ZDRLogWarn("__AppendHashForTextureOrColorSlot:%d got  kZDRTextureUntyped for textureType, "
                   "using kZDRTexture2D as fallback",
            slot->property);
        type = kZDRTextureType2D;
    }
    uint32_t code = type << kZDRHashedPropertyTextureTypeShift;
    if (slot->imageProxy) {
        if (!ZDRImageProxyIsOpaque(slot->imageProxy, slot->textureSampler))
            code |= kZDRHashedPropertyTextureHasAlpha;
        // Only a proxy can set the premultiplied bit; a plain image never does.
        if (ZDRImageProxyIsPremultiplied(slot->imageProxy))
            code |= kZDRHashedPropertyIsPremultiplied;
    } else if (image && ZDRImageHasAlpha(image)) {
        code |= kZDRHashedPropertyTextureHasAlpha;
    }
    return code;
}

uint32_t Builder::textureCode(int32_t property, const ZDREffectSlot* slot)
{
    // Three sources in rising order of weight: channel 0, or none for reflective, then the bind
    // info, then the slot's own uvSet unless it is -1.
    int64_t channel = property == kZDREffectPropertyReflective ? -1 : 0;
    if (bindInfo)
        channel = ZDREffectCommonProfileBindInfoGetPropertyUV(bindInfo, property);
    if (slot && slot->uvSet != -1)
        channel = slot->uvSet;
    bool isTransformed = slot && ZDREffectSlotIsTransformed(slot);
    // The index takes four bits from bit 14 on: set 2 gives 0x8000, and no set, 15, gives 0x3C000.
    uint32_t code = uint32_t(uvSet(channel, property, isTransformed))
        << kZDRHashedPropertyUVSetShift;
    return isTransformed ? code | kZDRHashedPropertyHasTransform : code;
}

// Whether the property changes a pixel, if the lighting model has it at all.
bool Builder::hasEffect(int32_t property, uint32_t code) const
{
    bool isAOne = profile->transparencyMode == kZDRTransparencyModeAOne;
    bool isTransparent = property == kZDREffectPropertyTransparent;
    // Without intensity there is nothing left, which in this mode means invisible.
    bool needsIntensity = property != kZDREffectPropertyDiffuse && !(isTransparent && isAOne);
    // An intensity of 0 switches a property off, except for diffuse and for transparent in the
    // AOne mode.
    if (needsIntensity && code & kZDRHashedPropertyHasIntensity
        && profile->slots[property]->intensity == 0)
        return false;
    switch (property) {
    case kZDREffectPropertyIndexOfRefraction:
    case kZDREffectPropertyFresnelExponent:
        return !(code & kZDRHashedPropertyIsZero);
    case kZDREffectPropertyDiffuse:
        return true;
    case kZDREffectPropertyTransparent:
        // In this mode only alpha counts. An opaque colour without an alpha texture changes
        // nothing, whether it is black or white.
        if (isAOne)
            return !(code & kZDRHashedPropertyIsOpaque) || code & kZDRHashedPropertyTextureHasAlpha;
        break;
    case kZDREffectPropertyFilter:
        // White is neutral for the filter, while for the properties that reach the last line it is
        // black. A texture counts as an effect in either case.
        return code & kZDRHashedPropertyHasTexture || !(code & kZDRHashedPropertyIsWhite);
    }
    return code & kZDRHashedPropertyHasTexture || !(code & kZDRHashedPropertyIsBlack);
}

bool Builder::isEnabled(int32_t property, uint32_t code) const
{
    if (!hasEffect(property, code))
        return false;
    // Without lights the material is treated as constant, whatever its model. The count must
    // therefore be stored before the first property.
    int32_t model = key.lightsCount ? profile->lightingModel : kZDRLightingModelNone;
    // A pass that wants normals and no light draws little else.
    constexpr uint32_t kept = 1 << kZDREffectPropertyDiffuse | 1 << kZDREffectPropertyTransparent
        | 1 << kZDREffectPropertyIndexOfRefraction | 1 << kZDREffectPropertyFresnelExponent;
    if (profile->flags & kZDRCommonProfileEnableNormals && model == kZDRLightingModelNone
        && !(kept >> property & 1))
        return false;
    return ZDREffectCommonProfileIsEffectPropertyEnabledForLightingModel(model, property);
}

void Builder::addProperty(int32_t property)
{
    // The last properties, such as the Fresnel exponent, are plain numbers of the profile and have
    // no slot to read.
    const ZDREffectSlot* slot =
        property < kZDREffectSlotCount ? profile->slots[property].get() : nullptr;
    uint32_t code = slot ? ZDREffectSlotGetHashCode(slot)
                         : ZDREffectCommonProfileGetEffectPropertyHashCode(profile, property);
    // contentCode reads through the slot, so the texture bit may only come from a property that
    // has one.
    if (code & kZDRHashedPropertyHasTexture)
        code |= contentCode(slot);
    if (code & kZDRHashedPropertyHasTexture || texcoordMask >> property & 1)
        code |= textureCode(property, slot);
    // Comes last because hasEffect reads the texture and alpha bits that were added above.
    if (isEnabled(property, code))
        code |= kZDRHashedPropertyIsEnabled;
    key.properties[property] = code;
}

void Builder::addCustomSlots(const ZDREntity* owner)
{
    auto values = owner ? ZDREntityGetShaderModifierUniforms(owner) : nullptr;
    if (!values)
        return;
    for (auto [name, element] : *values) {
        auto value = HBCast<ZDRValue>(element);
        // Numbers, vectors and the like are set as uniforms and don't change the program. Only
        // objects can be samplers.
        if (!value || value->semantic != kZDRTypeSemanticObject)
            continue;
        // The storage holds a pointer to the object. One that isn't an effect slot becomes null
        // here, yet its name still takes a place, with channel 0 and no transform.
        auto slot = HBCast<ZDREffectSlot>(*static_cast<HBObject**>(value->storage));
        addCustomSlot(static_cast<HBString*>(name), slot);
    }
}

void Builder::addCustomSlot(HBString* name, const ZDREffectSlot* slot)
{
    for (int32_t i = 0; i < key.customSlotCount; i++) {
        if (slotNames[i]->equals(name))
            return; // in GLSL, the material's and the geometry's are one uniform
    }
    // A ninth name is dropped, and the count stays at 8.
    if (key.customSlotCount == kZDRHashedSlotCount) {
        hasTooManySlots = true;
        return;
    }
    int32_t index = key.customSlotCount++;
    int64_t channel = slot && slot->uvSet != -1 ? slot->uvSet : 0;
    slotNames[index] = name;
    // What another material lends can be moved without a word to this one.
    bool isLent = slot && slot->property != kZDREffectSlotCustom;
    bool isTransformed = isLent || (slot && ZDREffectSlotIsTransformed(slot));
    // The owner is the custom slot's number after those of the properties, so a set of its own
    // can't be mistaken for a property's. The cast keeps 15, no set, intact.
    key.customSlotUVSets[index] =
        int8_t(uvSet(channel, kZDREffectSlotCustom + index, isTransformed));
    // The key has no room for names. They enter through the digest, after the modifiers, so two
    // materials that differ only in a sampler's name get different codes.
    digest(name);
}

// Whether neither the node nor the material lets the background through everywhere.
bool Builder::globalAlphaIsOne() const
{
    float alpha = node ? ZDRNodeGetWorldAlpha(node) : 1;
    // Outside the RGBZero mode the two factors multiply: a node at 0.5 with a transparency of 1
    // gives 0.5, so not one.
    if (profile->transparencyMode != kZDRTransparencyModeRGBZero)
        return alpha * profile->transparency >= 1;
    uint32_t transparent = key.properties[kZDREffectPropertyTransparent];
    // In the RGBZero mode black means that nothing shines through, so a transparency of 0 is solid
    // here, not invisible. A texture may let something through somewhere and rules it out.
    bool isClear = !(transparent & kZDRHashedPropertyHasTexture)
        && (transparent & kZDRHashedPropertyIsBlack || profile->transparency == 0);
    return alpha >= 1 && isClear;
}

void Builder::addFlags(bool lightingEnabled)
{
    bool isTransparent = modifierFlags & kZDRShaderModifierTransparent;
    if (globalAlphaIsOne())
        key.flags |= kZDRHashedGlobalAlphaIsOne;
    // Means no more than that no modifier has the transparent flag. The node or the material may
    // still be see-through as a whole.
    if (!isTransparent)
        key.flags |= kZDRHashedHasConstantAlpha;
    // Reads the alpha flag set above, so opaque never occurs without it. Edge antialiasing rules
    // it out too.
    if (key.flags & kZDRHashedGlobalAlphaIsOne && !isTransparent
        && !(key.node & kZDRHashedNodeHasEdgeAntialiasing)
        && ZDREffectCommonProfileIsOpaque(profile))
        key.flags |= kZDRHashedIsOpaque;
    // Asks for the texture bit and not the enabled bit, so a normal map counts even if its
    // property is switched off.
    if (key.properties[kZDREffectPropertyNormal] & kZDRHashedPropertyHasTexture
        || modifierFlags & kZDRShaderModifierUsesTangents)
        key.flags |= kZDRHashedNeedsTangents;
    if (lightingEnabled)
        key.flags |= kZDRHashedLightingEnabled;
}

// Costs no allocation of a code or its text, which is why it is tried before make.
HBRef<HashCode> Builder::find() const
{
    std::lock_guard guard(livingMutex);
    return findLiving(key);
}

// "node and profile-flags-lights-properties-lights count-lighting-digest"
HBRef<HBString> Builder::makeText() const
{
    std::string lights, properties;
    for (uint8_t light : key.lights)
        lights += HBFormat("%02X", int32_t(light));
    // The low half comes first: 0x00008821 is written as 88210000.
    for (uint32_t code : key.properties)
        properties += HBFormat("%04X%04X", int32_t(code & 0xFFFF), int32_t(code >> 16));
    // Opaque implies an alpha of one, so this is 0, 1 or 3.
    int32_t alpha =
        (key.flags & kZDRHashedIsOpaque ? 2 : 0) | (key.flags & kZDRHashedGlobalAlphaIsOne ? 1 : 0);
    // The widths pad with spaces: node 0x80 and profile 0x12 give "  800012". The MD5 of the whole
    // key stands for what isn't spelled out, such as the UV sets and the digest.
    return HBStringCreateWithFormat("%8x-%2x-%s-%s-%2x-%1x-%s",
        int32_t(uint32_t(key.node) << 16 | key.commonProfile), alpha, lights, properties,
        int32_t(key.lightsCount), int32_t(key.flags & kZDRHashedLightingEnabled ? 1 : 0),
        HBMD5GetHexadecimal(HBMD5Get(&key, sizeof key)));
}

HBRef<HashCode> Builder::make() const
{
    if (hasTooManySlots)
        ZDRLogErr("Too many uniform custom samplers given (Max is %d)", kZDRHashedSlotCount);
    if (hasTooManyUVSets) {
        ZDRLogErr("Too many texture coordinates in one material (Max is %d), the last ones are "
                  "left out",
            kZDRHashedUVSetCount);
    }
    auto code = HBCreate<HashCode>();
    code->key = key;
    for (int32_t i = 0; i < 2; i++) {
        // The code gets arrays of its own, so that adding to or removing from the owner's list
        // later doesn't alter a code that others share.
        if (modifiers[i])
            code->shaderModifiers[i] = HBArrayCreateCopy(modifiers[i]);
    }
    std::copy(std::begin(slotNames), std::end(slotNames), code->customSlotNames);
    code->hashString = makeText();
    return code;
}

HBRef<HashCode> ZDRRendererElementProgramHashCodeCreate(ZDRNode* node, ZDRMesh* mesh,
    const ZDREffectCommonProfileBindInfo* bindInfo, const HBArray* lights, bool lightingEnabled,
    ZDRMaterial* material, bool isDoubleSided, const ZDRMeshElement* element, ZDRGeometry* geometry)
{
    // The whole key is computed on every call, also when an equal code already lives.
    Builder builder(
        node, mesh, bindInfo, lights, lightingEnabled, material, isDoubleSided, element, geometry);
    if (auto known = builder.find())
        return known;
    return shareOrKeep(builder.make());
}

// Accessors

HBString* ZDRRendererElementProgramHashCodeGetHashCode(const HashCode* code)
{
    return code->hashString;
}

uint16_t ZDRRendererElementProgramHashCodeGetNodeHashCode(const HashCode* code)
{
    return code->key.node;
}

uint16_t ZDRRendererElementProgramHashCodeGetCommonProfileHashCode(const HashCode* code)
{
    return code->key.commonProfile;
}

int32_t ZDRRendererElementProgramHashCodeGetLightsCount(const HashCode* code)
{
    return code->key.lightsCount;
}

int32_t ZDRRendererElementProgramHashCodeGetLightHash(const HashCode* code, int32_t index)
{
    // The index isn't checked and must be below kZDRHashedLightCount. Places from the lights count
    // on hold 0.
    return code->key.lights[index];
}

bool ZDRRendererElementProgramHashCodeGetLightingEnabled(const HashCode* code)
{
    return code->key.flags & kZDRHashedLightingEnabled;
}

bool ZDRRendererElementProgramHashCodeIsOpaque(const HashCode* code)
{
    return code->key.flags & kZDRHashedIsOpaque;
}

bool ZDRRendererElementProgramHashCodeGlobalAlphaIsOne(const HashCode* code)
{
    return code->key.flags & kZDRHashedGlobalAlphaIsOne;
}

bool ZDRRendererElementProgramHashCodeHasConstantAlpha(const HashCode* code)
{
    return code->key.flags & kZDRHashedHasConstantAlpha;
}

bool ZDRRendererElementProgramHashCodeNeedTangents(const HashCode* code)
{
    return code->key.flags & kZDRHashedNeedsTangents;
}

uint32_t ZDRRendererElementProgramHashCodeGetEffectPropertyHashCode(
    const HashCode* code, int32_t property)
{
    return code->key.properties[property];
}

bool ZDRRendererElementProgramHashCodeGetEffectPropertyHasTexture(
    const HashCode* code, int32_t property)
{
    return code->key.properties[property] & kZDRHashedPropertyHasTexture;
}

bool ZDRRendererElementProgramHashCodeGetEffectPropertyIsEnabled(
    const HashCode* code, int32_t property)
{
    return code->key.properties[property] & kZDRHashedPropertyIsEnabled;
}

int32_t ZDRRendererElementProgramHashCodeGetEffectPropertyTextureType(
    const HashCode* code, int32_t property)
{
    // Undoes the shift in contentCode, leaving the four type bits 6 to 9. It is 0 for a property
    // without a texture.
    return code->key.properties[property] >> kZDRHashedPropertyTextureTypeShift
        & kZDRHashedPropertyTextureType;
}

int32_t ZDRRendererElementProgramHashCodeGetUVSetsCount(const HashCode* code)
{
    return code->key.uvSetsCount;
}

uint16_t ZDRRendererElementProgramHashCodeGetUVSetInfo(const HashCode* code, int32_t index)
{
    Key::UVSet set = code->key.uvSets[index];
    // A shared set on channel 1 gives 0xFF01, and one that belongs to property 3 on the same
    // channel gives 0x0301.
    return uint16_t(set.owner << 8 | set.channel);
}

int32_t ZDRRendererElementProgramHashCodeGetCustomSlotCount(const HashCode* code)
{
    return code->key.customSlotCount;
}

static bool hasCustomSlot(const HashCode* code, int32_t index)
{
    if (index >= 0 && index < code->key.customSlotCount)
        return true;
    ZDRLogErr("invalid custom texture slot.");
    return false;
}

HBString* ZDRRendererElementProgramHashCodeGetCustomSlotName(const HashCode* code, int32_t index)
{
    return hasCustomSlot(code, index) ? code->customSlotNames[index].get() : "unknown"_hb;
}

int32_t ZDRRendererElementProgramHashCodeGetCustomSlotUVSet(const HashCode* code, int32_t index)
{
    // A slot that exists can answer 15, which means it got no UV set; -1 is for a bad index alone.
    return hasCustomSlot(code, index) ? code->key.customSlotUVSets[index] : -1;
}

bool ZDRRendererElementProgramHashCodeHasShaderModifiers(const HashCode* code)
{
    // An empty list was never stored, so an array that isn't null has elements.
    return code->shaderModifiers[0] || code->shaderModifiers[1];
}

HBArray* ZDRRendererElementProgramHashCodeGetShaderModifiers(const HashCode* code, int32_t owner)
{
    return code->shaderModifiers[owner];
}

int64_t ZDRRendererElementProgramHashCodeCopyShaderModifiersForEntryPoint(const HashCode* code,
    ZDRShaderModifierEntryPoint entryPoint, ZDRShaderModifier** found, int64_t capacity)
{
    int64_t count = 0;
    for (const HBArray* modifiers : code->shaderModifiers) {
        for (int64_t i = 0; modifiers && i < modifiers->count(); i++) {
            auto modifier = modifiers->at<ZDRShaderModifier>(i);
            if (!modifier || modifier->entryPoint != entryPoint)
                continue;
            // The count goes on past the capacity: with room for 2 and three matches, two are
            // stored and 3 is returned. A null array just counts, which lets a caller ask for the
            // size first. The pointers belong to the code's arrays.
            if (found && count < capacity)
                found[count] = modifier;
            count++;
        }
    }
    return count;
}
