#pragma once

#include "Host/Base/HBArray.h"
#include "ZandorRuntime/Core/ZDREffectSlot.h"
#include "ZandorRuntime/Core/ZDRMeshElement.h"
#include "ZandorRuntime/FX/ZDRShaderModifier.h"

struct ZDREffectCommonProfileBindInfo;
struct ZDRGeometry;
struct ZDRMaterial;
struct ZDRMesh;
struct ZDRNode;

extern HBClass kZDRRendererElementProgramHashCodeContextClass;

constexpr int32_t kZDRHashedPropertyCount = 13; // all of ZDREffectProperty
constexpr int32_t kZDRHashedLightCount = 8;
constexpr int32_t kZDRHashedSlotCount = 8;   // custom samplers
constexpr int32_t kZDRHashedUVSetCount = 15; // texture coordinates that a program can have
constexpr int32_t kZDRHashedNoUVSet = 15;    // in their place
constexpr uint8_t kZDRHashedUVSetIsShared = 255;

// | UV set 4 | intensity 1 | transform 1 | enabled 1 | premultiplied 1 | texture type 4 | alpha 1 |
// | zero 1 | opaque, white, black colour 3 | texture 1 |
enum ZDRHashedProperty : uint32_t {
    kZDRHashedPropertyHasTexture = 0x1,
    kZDRHashedPropertyIsBlack = 0x2,
    kZDRHashedPropertyIsWhite = 0x4,
    kZDRHashedPropertyIsOpaque = 0x8, // the colour
    kZDRHashedPropertyIsZero = 0x10,  // the number, or there is no slot
    kZDRHashedPropertyTextureHasAlpha = 0x20,
    kZDRHashedPropertyTextureTypeShift = 6,
    kZDRHashedPropertyTextureType = 0xF, // when shifted
    kZDRHashedPropertyIsPremultiplied = 0x400,
    kZDRHashedPropertyIsEnabled = 0x800,
    kZDRHashedPropertyHasTransform = 0x1000,
    kZDRHashedPropertyHasIntensity = 0x2000,
    kZDRHashedPropertyUVSetShift = 14,
    kZDRHashedPropertyUVSet = 0xF, // when shifted
};

// | zero normals 1 | no faces 1 | no normals 1 | edge antialiasing 1 | vertex colours 1 |
// | lightmap 1 | bone influences 4 |
enum ZDRHashedNode : uint16_t {
    kZDRHashedNodeInfluences = 0xF,
    kZDRHashedNodeHasLightmap = 0x10,
    kZDRHashedNodeHasColors = 0x20,
    kZDRHashedNodeHasEdgeAntialiasing = 0x40,
    kZDRHashedNodeLacksNormals = 0x80,
    kZDRHashedNodeLacksFaces = 0x100,     // and normals: lines and points
    kZDRHashedNodeHasZeroNormals = 0x200, // in place of those that it lacks
};

enum ZDRHashedFlag : uint8_t {
    kZDRHashedGlobalAlphaIsOne = 0x1,
    kZDRHashedHasConstantAlpha = 0x2,
    kZDRHashedIsOpaque = 0x4,
    kZDRHashedNeedsTangents = 0x8,
    kZDRHashedLightingEnabled = 0x10,
};

// Everything that decides which program draws an element with a common profile, and all that the
// generator of programs reads. Equal ones are one object, on whatever thread they are made, so
// that they are compared by address.
struct ZDRRendererElementProgramHashCode : HBObject {
    static constexpr HBClass& kClass = kZDRRendererElementProgramHashCodeContextClass;

    // Without padding: it is hashed and compared as bytes.
    struct Key {
        struct UVSet {
            uint8_t channel; // of the mesh
            uint8_t owner;   // a property, 16 + a custom slot, or kZDRHashedUVSetIsShared
        };
        uint64_t digest[2]; // of the modifiers, and of the names of the custom slots
        uint32_t properties[kZDRHashedPropertyCount];
        uint16_t modifierCounts[2]; // the material's, the geometry's
        uint16_t commonProfile;     // ZDREffectCommonProfileGetHashCode
        uint16_t node;
        uint8_t lights[kZDRHashedLightCount]; // ZDRLightGetProgramHashCode without the gobo's hash
        uint8_t lightsCount;
        uint8_t flags;
        uint8_t customSlotCount;
        uint8_t uvSetsCount;
        UVSet uvSets[kZDRHashedUVSetCount + 1];
        int8_t customSlotUVSets[kZDRHashedSlotCount];
    } key;

    HBRef<HBArray> shaderModifiers[2]; // the material's, the geometry's; null for none
    HBRef<HBString> customSlotNames[kZDRHashedSlotCount];
    HBRef<HBString> hashString;
};

uint32_t ZDRRendererElementProgramHashCodeGetTypeID();

// Node, mesh and lights may be null. The lights are nodes, of which the first eight count. Without
// a bind info the default one counts. Elements of a mesh can be double-sided where the material
// isn't, and their type counts where they have no normals. The geometry is the drawn one, null for
// the node's: see ZDRGeometryGetModifiers.
HBRef<ZDRRendererElementProgramHashCode> ZDRRendererElementProgramHashCodeCreate(ZDRNode* node,
    ZDRMesh* mesh, const ZDREffectCommonProfileBindInfo* bindInfo, const HBArray* lights,
    bool lightingEnabled, ZDRMaterial* material, bool isDoubleSided = false,
    const ZDRMeshElement* element = nullptr, ZDRGeometry* geometry = nullptr);

HBString* ZDRRendererElementProgramHashCodeGetHashCode(
    const ZDRRendererElementProgramHashCode* hashCode); // the same content as a text
uint16_t ZDRRendererElementProgramHashCodeGetNodeHashCode(
    const ZDRRendererElementProgramHashCode* hashCode);
uint16_t ZDRRendererElementProgramHashCodeGetCommonProfileHashCode(
    const ZDRRendererElementProgramHashCode* hashCode);
int32_t ZDRRendererElementProgramHashCodeGetLightsCount(
    const ZDRRendererElementProgramHashCode* hashCode);
int32_t ZDRRendererElementProgramHashCodeGetLightHash(
    const ZDRRendererElementProgramHashCode* hashCode, int32_t index);
bool ZDRRendererElementProgramHashCodeGetLightingEnabled(
    const ZDRRendererElementProgramHashCode* hashCode);
bool ZDRRendererElementProgramHashCodeIsOpaque(const ZDRRendererElementProgramHashCode* hashCode);
bool ZDRRendererElementProgramHashCodeGlobalAlphaIsOne(
    const ZDRRendererElementProgramHashCode* hashCode);
bool ZDRRendererElementProgramHashCodeHasConstantAlpha(
    const ZDRRendererElementProgramHashCode* hashCode);
bool ZDRRendererElementProgramHashCodeNeedTangents(
    const ZDRRendererElementProgramHashCode* hashCode);

uint32_t ZDRRendererElementProgramHashCodeGetEffectPropertyHashCode(
    const ZDRRendererElementProgramHashCode* hashCode, int32_t property);
bool ZDRRendererElementProgramHashCodeGetEffectPropertyHasTexture(
    const ZDRRendererElementProgramHashCode* hashCode, int32_t property);
bool ZDRRendererElementProgramHashCodeGetEffectPropertyIsEnabled(
    const ZDRRendererElementProgramHashCode* hashCode, int32_t property);
int32_t ZDRRendererElementProgramHashCodeGetEffectPropertyTextureType( // ZDRTextureType
    const ZDRRendererElementProgramHashCode* hashCode, int32_t property);

int32_t ZDRRendererElementProgramHashCodeGetUVSetsCount(
    const ZDRRendererElementProgramHashCode* hashCode);
uint16_t ZDRRendererElementProgramHashCodeGetUVSetInfo( // | owner 8 | channel 8 |
    const ZDRRendererElementProgramHashCode* hashCode, int32_t index);
int32_t ZDRRendererElementProgramHashCodeGetCustomSlotCount(
    const ZDRRendererElementProgramHashCode* hashCode);
// "unknown" and -1, after an error log, for a slot that there is not.
HBString* ZDRRendererElementProgramHashCodeGetCustomSlotName(
    const ZDRRendererElementProgramHashCode* hashCode, int32_t index);
int32_t ZDRRendererElementProgramHashCodeGetCustomSlotUVSet(
    const ZDRRendererElementProgramHashCode* hashCode, int32_t index);

bool ZDRRendererElementProgramHashCodeHasShaderModifiers(
    const ZDRRendererElementProgramHashCode* hashCode);
HBArray* ZDRRendererElementProgramHashCodeGetShaderModifiers( // 0: the material's, 1: geometry's
    const ZDRRendererElementProgramHashCode* hashCode, int32_t owner);
// The material's first. Stores at most `capacity`, and answers how many there are.
int64_t ZDRRendererElementProgramHashCodeCopyShaderModifiersForEntryPoint(
    const ZDRRendererElementProgramHashCode* hashCode, ZDRShaderModifierEntryPoint entryPoint,
    ZDRShaderModifier** modifiers, int64_t capacity);
