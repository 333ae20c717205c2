/*
 * Keeps the state derived for one draw call up to date and finds the program it is drawn with. A
 * sync refreshes priority and opacity and drops cached hash codes and programs; the queries read
 * the element or ask its material and mesh element. The way to a program leads from the profile,
 * which depends on pass and opacity, to the hash code and from there to the program. Hash codes
 * and programs are cached in the element without a check against its material or mesh, so a change
 * to these must be followed by a sync that drops them.
 */
#include "ZandorRuntime/Engine/ZDRRendererElement.h"

#include "ZandorRuntime/Core/ZDREffectCommonProfileBindInfo.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRNotificationCenter.h"
#include "ZandorRuntime/Engine/FX/ZDRFXRenderPass.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXNodeHFFilterPass.h"
#include "ZandorRuntime/Engine/QuentaEngine/ZDRCommonProfileProgramTree.h"
#include "ZandorRuntime/Engine/QuentaEngine/ZDRGeometryModifiers.h"
#include "ZandorRuntime/Engine/QuentaEngine/ZDRRendererElementProgramHashCode.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"
#include "ZandorRuntime/Engine/ZDRRendererDelegate.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProfile.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgram.h"

// Kinds

ZDRNodeRenderable ZDRRenderableAttributeKeyFromString(const HBString* key)
{
    return key == kZDRGeometryKey        ? kZDRNodeRenderableGeometry
        : key == kZDRRendererDelegateKey ? kZDRNodeRenderableDelegate
        : key == kZDRFiltersKey          ? kZDRNodeRenderableFilters
                                         : kZDRNodeRenderableNone;
}

HBString* ZDRRenderableAttributeKeyToString(ZDRNodeRenderable kind)
{
    return kind == kZDRNodeRenderableGeometry ? kZDRGeometryKey
        : kind == kZDRNodeRenderableDelegate  ? kZDRRendererDelegateKey
        : kind == kZDRNodeRenderableFilters   ? kZDRFiltersKey
                                              : nullptr;
}

static ZDRNodeRenderable kindOf(const ZDRRendererElement* element)
{
    // The kind shares the word with the other flags and takes the low eight bits: 0x8201 gives
    // kind 1.
    return ZDRNodeRenderable(element->flags & kZDRRendererElementKind);
}

// Keeping up with the scene

void ZDRRendererElementDropProgramHashCodes(ZDRRendererElement* element)
{
    // Key and program are cleared together, because a matching key is enough for
    // ZDRRendererElementGetProgram to return what lies beside it. Key 0 marks an empty slot, which
    // holds as long as no program tree has the number 0.
    for (int i = 0; i < 2; i++) {
        element->hashCodes[i] = nullptr;
        element->programKeys[i] = 0;
        element->programs[i] = nullptr;
    }
}

static uint16_t flagsOf(const HBArray* modifiers)
{
    // The union of all flags. Without an array it is 0, and null entries are passed over.
    uint16_t flags = 0;
    for (int64_t i = 0; modifiers && i < modifiers->count(); i++) {
        if (auto modifier = modifiers->at<ZDRShaderModifier>(i))
            flags |= modifier->flags;
    }
    return flags;
}

static bool isOpaque(const ZDREffectProfile* profile)
{
    if (auto common = HBCast<ZDREffectCommonProfile>(profile))
        return ZDREffectCommonProfileIsOpaque(const_cast<ZDREffectCommonProfile*>(common));
    auto program = HBCast<ZDRFXGLSLProfile>(profile);
    // A profile of neither kind counts as opaque.
    return !program || ZDRFXGLSLProfileIsOpaque(program);
}

// The order of the tests is their precedence. Filtered pictures are never opaque; then a
// modifier's word goes before everything else, and opaque before transparent if both are said. So
// a node with alpha 0.5 and an opaque modifier still counts as opaque.
static bool computeIsOpaque(const ZDRRendererElement* element)
{
    uint16_t modifiers =
        element->material ? flagsOf(ZDREntityGetShaderModifiers(element->material)) : 0;
    if (kindOf(element) == kZDRNodeRenderableGeometry) {
        auto shape = ZDRGeometryGetModifiers(element->node, element->geometry);
        modifiers |= flagsOf(shape.modifiers);
    }
    if (kindOf(element) == kZDRNodeRenderableFilters)
        return false;
    if (modifiers & kZDRShaderModifierOpaque)
        return true;
    if (modifiers & kZDRShaderModifierTransparent)
        return false;
    ZDRNode* node = element->node;
    // The delegate's mode alone decides, whatever the alpha of the node. Mode 0, the default,
    // counts as transparent, as does a node whose delegate is gone.
    if (kindOf(element) == kZDRNodeRenderableDelegate && node) {
        ZDRRendererDelegate* delegate = ZDRNodeGetRendererDelegate(node);
        return delegate
            && ZDRRendererDelegateGetTransparencyMode(delegate)
            == kZDRRendererDelegateDrawsOpaqueContent;
    }
    if (node && ZDRNodeGetWorldAlpha(node) < 1)
        return false;
    // This holds even where the material is opaque.
    if (element->mesh && ZDRMeshContainsSourcesWithSemantic(element->mesh, kZDRMeshSemanticEdgeAA))
        return false;
    return !element->material || isOpaque(ZDRMaterialGetPreferredProfile(element->material));
}

// The callback for filters is set whatever the flags say; the rest is done as they ask.
void ZDRRendererElementSync(ZDRRendererElement* element, uint32_t flags)
{
    if (kindOf(element) == kZDRNodeRenderableFilters)
        element->willRender = ZDRFXRenderPassDrawFilteredNode;
    // The signed value is kept in an unsigned field, so a priority of -1 would be stored as
    // 4294967295.
    if (flags & kZDRRendererElementSyncPriority)
        element->renderingPriority =
            element->node ? uint32_t(ZDRNodeGetRenderingPriority(element->node)) : 0;
    // A change of opacity drops the programs as well, not just the flag below.
    if (flags & (kZDRRendererElementSyncProgram | kZDRRendererElementSyncOpacity))
        ZDRRendererElementDropProgramHashCodes(element);
    if (flags & kZDRRendererElementSyncOpacity) {
        element->flags &= ~kZDRRendererElementOpaque;
        if (computeIsOpaque(element))
            element->flags |= kZDRRendererElementOpaque;
    }
}

// The notice goes out while the fields are still filled, so that observers can read them. Then the
// references are released and the element is blank at the same address. Its links are cleared
// without touching its neighbours, so it must have left its material's list by then.
void ZDRRendererElementFinalize(ZDRRendererElement* element)
{
    ZDRNotificationCenterPostNotification(
        ZDRNotificationCenterGetSharedInstance(), kZDRNotificationRendererElementWillDie, element);
    *element = {};
}

// Queries

ZDRNode* ZDRRendererElementGetNode(const ZDRRendererElement* element)
{
    return element->node;
}

ZDRGeometry* ZDRRendererElementGetGeometry(const ZDRRendererElement* element)
{
    return kindOf(element) == kZDRNodeRenderableGeometry ? element->geometry.get() : nullptr;
}

ZDRMesh* ZDRRendererElementGetMesh(const ZDRRendererElement* element)
{
    return element->mesh;
}

ZDRMeshElement* ZDRRendererElementGetMeshElement(const ZDRRendererElement* element)
{
    return element->meshElement;
}

ZDRMaterial* ZDRRendererElementGetMaterial(const ZDRRendererElement* element)
{
    return element->material;
}

ZDREffectCommonProfileBindInfo* ZDRRendererElementGetEffectBindInfo(
    const ZDRRendererElement* element)
{
    return element->bindInfo;
}

bool ZDRRendererElementIsRendererDelegate(const ZDRRendererElement* element)
{
    return kindOf(element) == kZDRNodeRenderableDelegate;
}

bool ZDRRendererElementIsOpaque(const ZDRRendererElement* element)
{
    return element->flags & kZDRRendererElementOpaque;
}

bool ZDRRendererElementIsHidden(const ZDRRendererElement* element)
{
    // An element whose node has left counts as visible.
    return element->node && ZDRNodeIsHidden(element->node);
}

// May be null.
static const ZDRMaterial* materialOfStates(const ZDRRendererElement* element)
{
    // With an override material, the states come from the geometry's own material for this mesh
    // element, though the override does the shading. A geometry without materials falls back to
    // the element's.
    const ZDRGeometry* geometry = element->geometry;
    if (!geometry || !geometry->overrideMaterial || !geometry->materials->count())
        return element->material;
    return ZDRGeometryGetMaterialAtIndex(geometry, element->meshElementIndex);
}

ZDRRendererElementStates ZDRRendererElementGetStates(const ZDRRendererElement* element)
{
    ZDRRendererElementStates states;
    // Without a material the defaults stay: single-sided, with depth read and written. Of the cull
    // mode just the lowest bit counts, so 2 gives 0 and 3 gives 1.
    if (const ZDRMaterial* material = materialOfStates(element))
        states = {material->doubleSided, material->readsDepth, material->writesDepth,
            material->cullMode & 1};
    // Either the material or the mesh element can ask for both sides; neither can take it back.
    states.isDoubleSided |= element->meshElement && element->meshElement->doubleSided;
    return states;
}

bool ZDRRendererElementIsDoubleSided(const ZDRRendererElement* element)
{
    return ZDRRendererElementGetStates(element).isDoubleSided;
}

ZDRMeshElementType ZDRRendererElementGetPrimitiveType(const ZDRRendererElement* element)
{
    return element->meshElement ? element->meshElement->type : kZDRMeshElementTriangles;
}

int32_t ZDRRendererElementGetCullMode(const ZDRRendererElement* element)
{
    return ZDRRendererElementGetStates(element).cullMode;
}

bool ZDRRendererElementReadsFromDepthBuffer(const ZDRRendererElement* element)
{
    return ZDRRendererElementGetStates(element).readsDepth;
}

bool ZDRRendererElementWritesToDepthBuffer(const ZDRRendererElement* element)
{
    return ZDRRendererElementGetStates(element).writesDepth;
}

// Texture coordinates are claimed only if the mesh has them and the material has images to put on
// it. A mesh with the mask 7 and two images gives 0x20007; without images it gives 3. Delegates
// and materials with a profile of another kind count as having no images.
uint32_t ZDRRendererElementGetClientState(const ZDRRendererElement* element)
{
    if (!element->mesh)
        return 0;
    constexpr uint32_t texcoords = 4;
    uint32_t state = ZDRMeshComputeClientStateMask(element->mesh);
    bool hasTexcoords = state & texcoords;
    state &= ~texcoords;
    auto profile = element->material && !ZDRRendererElementIsRendererDelegate(element)
        ? HBCast<ZDREffectCommonProfile>(ZDRMaterialGetPreferredProfile(element->material))
        : nullptr;
    auto imageCount = profile ? uint32_t(ZDREffectCommonProfileGetImagesCount(profile)) : 0;
    return imageCount && hasTexcoords ? state | texcoords | imageCount << 16 : state;
}

// What it is drawn with

ZDREffectProfile* ZDRRendererElementChooseProfile(
    const ZDRRendererElement* element, ZDREffectProfile* passProfile)
{
    // Transparent elements keep their own profile even in a pass with a material, so a wrong
    // opacity flag also leads to the wrong profile.
    if (passProfile && ZDRRendererElementIsOpaque(element))
        return passProfile;
    return element->material ? ZDRMaterialGetPreferredProfile(element->material) : nullptr;
}

ZDREffectProfile* ZDRRendererElementGetProfileForRenderPass(
    const ZDRRendererElement* element, const ZDRFXRenderPass* pass)
{
    // A delegate draws by itself. The null goes on through the functions below, which then find
    // neither hash code nor program.
    if (ZDRRendererElementIsRendererDelegate(element))
        return nullptr;
    auto passMaterial = pass
        ? HBCast<ZDRMaterial>(ZDRFXRenderPassGetInput(pass, kZDRFXRenderPassMaterialKey))
        : nullptr;
    return ZDRRendererElementChooseProfile(
        element, passMaterial ? ZDRMaterialGetPreferredProfile(passMaterial) : nullptr);
}

// Made at the first request for each of the two light variants and then kept until it is dropped,
// so the lights must be current when it is made. Null without a material.
ZDRRendererElementProgramHashCode* ZDRRendererElementGetHashCode(
    ZDRRendererElement* element, ZDREngineContext* context)
{
    const HBArray* lights = context->lights;
    auto& hashCode = element->hashCodes[context->usesDefaultLight];
    if (!hashCode && element->material) {
        hashCode = ZDRRendererElementProgramHashCodeCreate(element->node, element->mesh,
            element->bindInfo, lights, ZDREngineContextGetLightingEnabled(context),
            element->material, element->meshElement && element->meshElement->doubleSided,
            element->meshElement, element->geometry);
        // A sort key made before this hash code no longer holds.
        element->flags &= ~kZDRRendererElementHasSortKey;
    }
    return hashCode;
}

ZDRRendererElementProgramHashCode* ZDRRendererElementGetHashCodeForRenderPass(
    ZDRRendererElement* element, ZDRFXRenderPass* pass, ZDREngineContext* context)
{
    ZDREffectProfile* profile = ZDRRendererElementGetProfileForRenderPass(element, pass);
    // Only common profiles have hash codes; the others are left to
    // ZDRRendererElementGetProgramForRenderPass.
    if (!profile || profile->kind != kZDREffectProfileCommon)
        return nullptr;
    ZDREngineContextGetLights(context); // brings them up to date
    // The element's own is made even if the pass then puts another in its place.
    auto hashCode = ZDRRendererElementGetHashCode(element, context);
    return pass && ZDRFXRenderPassIsOverridingPrograms(pass)
        ? ZDRFXRenderPassGetOverridingProgramHashCode(pass, element, context)
        : hashCode;
}

ZDRFXProgram* ZDRRendererElementGetProgram(ZDRRendererElement* element, ZDREngineContext* context,
    ZDRRendererElementProgramHashCode* hashCode, const ZDREffectProfile* profile)
{
    ZDRCommonProfileProgramTree* tree = ZDREngineContextGetProgramTree(context, true);
    // Tree number 5 gives key 11 with the default light and 10 without.
    uint64_t key = tree->number << 1 | context->usesDefaultLight;
    for (int i = 0; i < 2; i++) {
        // Neither hash code nor profile is part of the key, so a hit ignores both arguments.
        // Callers must therefore pass the element's own hash code, not one that a pass has put in
        // its place.
        if (element->programKeys[i] == key)
            return element->programs[i];
    }
    ZDRFXProgram* program =
        ZDRCommonProfileProgramTreeGetProgramWithHashCode(tree, hashCode, profile);
    // The newest goes to slot 0, the former one moves to slot 1 and the oldest falls out. Two
    // renderers that take turns both find their programs; three in turn would miss each time. A
    // null program is remembered too.
    element->programKeys[1] = std::exchange(element->programKeys[0], key);
    element->programs[1] = std::exchange(element->programs[0], program);
    return program;
}

ZDRFXProgram* ZDRRendererElementGetProgramForRenderPass(
    ZDRRendererElement* element, ZDREngineContext* context, ZDRFXRenderPass* pass, ZDRMesh*)
{
    ZDREffectProfile* profile = ZDRRendererElementGetProfileForRenderPass(element, pass);
    // A program of the application is evaluated directly, without hash code. This way does not use
    // the programs remembered in the element, so overriding hash codes are fine here.
    if (auto glsl = HBCast<ZDRFXGLSLProfile>(profile))
        return ZDRGLSLProfileEvaluateRendererElement(element, glsl);
    auto hashCode = ZDRRendererElementGetHashCodeForRenderPass(element, pass, context);
    return hashCode ? ZDREngineContextEvaluateProgramWithHashCode(context, hashCode, profile)
                    : nullptr;
}
