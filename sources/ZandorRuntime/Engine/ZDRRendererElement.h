#pragma once

#include "ZandorRuntime/Core/ZDRMeshElement.h"
#include "ZandorRuntime/Core/ZDRNode.h"

struct ZDREffectCommonProfileBindInfo;
struct ZDREffectProfile;
struct ZDREngineContext;
struct ZDREngineSubTree;
struct ZDRFXProgram;
struct ZDRFXRenderPass;
struct ZDRMaterial;
struct ZDRRendererElement;
struct ZDRRendererElementProgramHashCode;
struct ZDRRendererElementState;

enum ZDRRendererElementFlag : uint32_t {
    kZDRRendererElementKind = 0xFF, // a ZDRNodeRenderable
    kZDRRendererElementOpaque = 0x200,
    kZDRRendererElementIsMirrored = 0x400, // only while it is drawn in a run

    // The store's: its indexes count the element, with the program of this variant, and the sort
    // key holds.
    kZDRRendererElementIsIndexed = 0x4000,
    kZDRRendererElementHasSortKey = 0x8000,
    kZDRRendererElementHasProgramIndex = 0x10000, // the next bit: the second variant
};

// What is to be refreshed after a change.
enum ZDRRendererElementSyncFlag : uint32_t {
    kZDRRendererElementSyncMaterial = 1,
    kZDRRendererElementSyncProgram = 2,
    kZDRRendererElementSyncFilters = 4,
    kZDRRendererElementSyncPriority = 8,
    kZDRRendererElementSyncOpacity = 16,
    kZDRRendererElementSyncAll = ~0u,
    kZDRRendererElementSyncAfterShading = kZDRRendererElementSyncMaterial
        | kZDRRendererElementSyncProgram | kZDRRendererElementSyncOpacity,
};

using ZDRRendererElementWillRender = void (*)(
    ZDRRendererElementState*, ZDRRendererElement*, const ZDREngineSubTree*);

// What is drawn with one call to GL: an element of a node's mesh with its material. Or a whole node
// that a delegate draws, or the picture that image filters have made of one. They lie in the pages
// of the renderer element store, at an address fixed for life.
struct ZDRRendererElement {
    ZDRNode* node = nullptr; // not retained; null once the node has left
    HBRef<ZDRGeometry> geometry;
    HBRef<ZDRMesh> mesh;
    HBRef<ZDRMeshElement> meshElement;
    HBRef<ZDRMaterial> material;
    HBRef<ZDREffectCommonProfileBindInfo> bindInfo;
    uint32_t flags = 0; // ZDRRendererElementFlag
    uint32_t renderingPriority = 0;
    uint32_t meshElementIndex = 0;

    // Made when it is first drawn: without and with the renderer's default light.
    HBRef<ZDRRendererElementProgramHashCode> hashCodes[2];
    // The programs of the last two renderers that have asked, each with its word:
    // | number of the program tree 63 | default light 1 |. The trees own them.
    uint64_t programKeys[2] = {};
    ZDRFXProgram* programs[2] = {};

    ZDRRendererElementWillRender willRender = nullptr;
    // All that have one material are linked.
    ZDRRendererElement *previousOfMaterial = nullptr, *nextOfMaterial = nullptr;
};

// "kMeshKey", "rendererDelegate" and "kFilterKey", compared by address.
ZDRNodeRenderable ZDRRenderableAttributeKeyFromString(const HBString* key);
HBString* ZDRRenderableAttributeKeyToString(ZDRNodeRenderable kind);

void ZDRRendererElementSync(ZDRRendererElement* element, uint32_t flags);
void ZDRRendererElementFinalize(ZDRRendererElement* element);
void ZDRRendererElementDropProgramHashCodes(ZDRRendererElement* element);

ZDRNode* ZDRRendererElementGetNode(const ZDRRendererElement* element);
ZDRGeometry* ZDRRendererElementGetGeometry(const ZDRRendererElement* element);
ZDRMesh* ZDRRendererElementGetMesh(const ZDRRendererElement* element);
ZDRMeshElement* ZDRRendererElementGetMeshElement(const ZDRRendererElement* element);
ZDRMaterial* ZDRRendererElementGetMaterial(const ZDRRendererElement* element);
ZDREffectCommonProfileBindInfo* ZDRRendererElementGetEffectBindInfo(
    const ZDRRendererElement* element);
bool ZDRRendererElementIsRendererDelegate(const ZDRRendererElement* element);
bool ZDRRendererElementIsOpaque(const ZDRRendererElement* element);
bool ZDRRendererElementIsHidden(const ZDRRendererElement* element);

// As the material says that the mesh element has in its geometry, also behind an override material.
// It is asked for each picture, since not all of its changes are announced.
struct ZDRRendererElementStates {
    bool isDoubleSided = false;
    bool readsDepth = true, writesDepth = true;
    int32_t cullMode = 0; // a ZDRCullMode

    bool operator==(const ZDRRendererElementStates&) const = default;
};
ZDRRendererElementStates ZDRRendererElementGetStates(const ZDRRendererElement* element);
bool ZDRRendererElementIsDoubleSided(const ZDRRendererElement* element);
ZDRMeshElementType ZDRRendererElementGetPrimitiveType(const ZDRRendererElement* element);
int32_t ZDRRendererElementGetCullMode(const ZDRRendererElement* element);
bool ZDRRendererElementReadsFromDepthBuffer(const ZDRRendererElement* element);
bool ZDRRendererElementWritesToDepthBuffer(const ZDRRendererElement* element);

// | images 16 | colours 1 | texture coordinates 1 | normals 1 | always 1 |
uint32_t ZDRRendererElementGetClientState(const ZDRRendererElement* element);

// What it is drawn with. The pass may be null; one with a material of its own draws opaque elements
// with it.
ZDREffectProfile* ZDRRendererElementGetProfileForRenderPass(
    const ZDRRendererElement* element, const ZDRFXRenderPass* pass);
ZDRRendererElementProgramHashCode* ZDRRendererElementGetHashCodeForRenderPass(
    ZDRRendererElement* element, ZDRFXRenderPass* pass, ZDREngineContext* context);
ZDRFXProgram* ZDRRendererElementGetProgramForRenderPass(
    ZDRRendererElement* element, ZDREngineContext* context, ZDRFXRenderPass* pass, ZDRMesh* mesh);

// The same for whoever has asked the pass before. That of the pass's material may be null.
ZDREffectProfile* ZDRRendererElementChooseProfile(
    const ZDRRendererElement* element, ZDREffectProfile* passProfile);

// The element's own, whatever the pass, for a context whose lights are up to date; and the program
// for it, which the element remembers.
ZDRRendererElementProgramHashCode* ZDRRendererElementGetHashCode(
    ZDRRendererElement* element, ZDREngineContext* context);
ZDRFXProgram* ZDRRendererElementGetProgram(ZDRRendererElement* element, ZDREngineContext* context,
    ZDRRendererElementProgramHashCode* hashCode, const ZDREffectProfile* profile);
