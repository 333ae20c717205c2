// What finished code calls and whose own subsystem is still to come. Whoever brings it removes its
// lines here.

#include "Host/Graphics/HGImage.h"
#include "ZandorIO/Core/ZDRIOImport.h"
#include "ZandorIO/ZDRLibrary.h"
#include "ZandorIO/ZDRSceneSourceOptions.h"
#include "ZandorIO/collada/ZDRIOColladaImportInternal.h"
#include "ZandorKit/classes/VOREntityInternal.h"
#include "ZandorKit/classes/VORLight.h"
#include "ZandorKit/classes/VORMorpher.h"
#include "ZandorKit/classes/VORNode.h"
#include "ZandorKit/classes/VORSkinner.h"
#include "ZandorRuntime/Animation/ZDRAnimatableParamController.h"
#include "ZandorRuntime/Controllers/ZDRMorph.h"
#include "ZandorRuntime/Controllers/ZDRMorpher.h"
#include "ZandorRuntime/Controllers/ZDRSkin.h"
#include "ZandorRuntime/Controllers/ZDRSkinner.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRImageLoading.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Engine/FX/ZDRFXRenderPass.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXEffectPasses.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXNodeHFFilterPass.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"
#include "ZandorRuntime/Engine/ZDREnginePipeline.h"
#include "ZandorRuntime/FXDeformer/ZDRFXDeformerManager.h"
#include "ZandorRuntime/Utils/ZDRMeshNormals.h"

// Image filters

constinit const ZDRAnimatableParamControllerCallbacks kZDRHFFilterParamControllerCallbacks{};

// Skins and morphs

constinit HBClass kZDRMorphContextClass{.name = "ZDRMorph", .base = &kZDREntityContextClass};
constinit HBClass kZDRMorpherContextClass{.name = "ZDRMorpher", .base = &kZDREntityContextClass};
constinit HBClass kZDRSkinContextClass{.name = "ZDRSkin", .base = &kZDREntityContextClass};
constinit HBClass kZDRSkinnerContextClass{.name = "ZDRSkinner", .base = &kZDREntityContextClass};
constinit HBClass kZDRFXDeformerManagerContextClass{.name = "ZDRFXDeformerManager"};

HBRef<ZDRMorpher> ZDRMorpherCreate()
{
    return HBCreate<ZDRMorpher>();
}
HBRef<ZDRMorpher> ZDRMorpherCreateWith(ZDRMorph* morph)
{
    auto morpher = HBCreate<ZDRMorpher>();
    morpher->morph = morph;
    return morpher;
}
ZDRMorph* ZDRMorpherGetMorph(const ZDRMorpher* morpher)
{
    return HBCast<ZDRMorph>(morpher->morph);
}
void ZDRMorpherInputGeometryDidChange(ZDRMorpher*, ZDRGeometry*) { }
ZDRGeometry* ZDRMorpherGetMorphedGeometry(const ZDRMorpher*)
{
    return nullptr;
}
ZDRMesh* ZDRMorpherGetMorphedMesh(const ZDRMorpher*)
{
    return nullptr;
}

void ZDRMorpherUpdateIfNeeded(ZDRMorpher*, ZDRNode*) { }

void ZDRSkinSetInfluencingMorpher(ZDRSkin*, ZDRMorpher*) { }
void ZDRSkinGetVertexWeightsPointers(
    const ZDRSkin*, const int64_t** starts, const int16_t** joints, const float** weights)
{
    *starts = nullptr;
    *joints = nullptr;
    *weights = nullptr;
}
uint32_t ZDRSkinGetMaxInfluencesPerVertex(const ZDRSkin*)
{
    return 0;
}
void ZDRSkinAppendCopyOfVertex(ZDRSkin*, int64_t) { }
void ZDRSkinSetJointsForElement(ZDRSkin*, ZDRMeshElement*, const int32_t*, int64_t) { }
HBRef<ZDRSkinner> ZDRSkinnerCreate()
{
    return HBCreate<ZDRSkinner>();
}
ZDRSkin* ZDRSkinnerGetSkin(const ZDRSkinner*)
{
    return nullptr;
}
void ZDRSkinnerInputGeometryDidChange(ZDRSkinner*, ZDRGeometry*) { }
ZDRMesh* ZDRSkinnerGetSkinnedMesh(ZDRSkinner*)
{
    return nullptr;
}
bool ZDRSkinnerUsesSoftwareRendering(const ZDRSkinner*)
{
    return false;
}
void ZDRSkinnerSetForcesSoftwareRendering(ZDRSkinner*, bool) { }
bool ZDRSkinnerUpdateCurrentMesh(ZDRSkinner*, ZDRNode*)
{
    return false;
}
void ZDRSkinnerMakeCurrentMesh(ZDRSkinner*, ZDRNode*) { }
const ZDRVector4* ZDRSkinnerGetJointMatricesForElement(
    ZDRSkinner*, ZDRMeshElement*, int64_t* rowCount)
{
    *rowCount = 0;
    return nullptr;
}
void ZDRSkinnerGetBoundingBox(ZDRSkinner*, ZDRNode*, ZDRAABB* box)
{
    ZDRAABBInvalidate(box);
}

HBRef<ZDRFXDeformerManager> ZDRFXDeformerManagerCreate()
{
    return nullptr;
}
void ZDRFXDeformerManagerApply(ZDRFXDeformerManager*) { }

// Effects

HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateScreenMotionBlurPass(ZDRFXRenderGraph*)
{
    return nullptr;
}
HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateDOFPass(ZDRFXRenderGraph*)
{
    return nullptr;
}
HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateGlowPass(ZDRFXRenderGraph*)
{
    return nullptr;
}
HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateSpotShadowPass(ZDRFXRenderGraph*, ZDRNode*)
{
    return nullptr;
}
HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateSSAOPass(ZDRFXRenderGraph*)
{
    return nullptr;
}
HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateSMAAPass(ZDRFXRenderGraph*)
{
    return nullptr;
}
HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateFloorPass(
    ZDRFXRenderGraph*, ZDRNode*, uint32_t, ZDRFXRenderPass** mirrorPass)
{
    *mirrorPass = nullptr;
    return nullptr;
}
HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateNodeHFFilterPass(ZDRFXRenderGraph*, ZDRNode*)
{
    return nullptr;
}

// Documents

static HBRef<ZDRScene> refuseDocument(HBString* reason, const ZDRSceneSourceStatusBlock& block)
{
    ZDRSceneSourceReportError(
        block, 1, ZDRSceneSourceCreateError(kZDRErrorUnknownFormat, reason).get());
    return nullptr;
}
ZDRNode* ZDRIO_COLLADA_ReadNode(domNode* element, ZDRNode* parent, ZDRIOColladaImport& import)
{
    auto node = ZDRNodeCreate();
    ZDRIO_COLLADA_ReadEntityID(element, node);
    ZDRNodeSetName(node, ZDRIOCollada::copyText(ZDRIOCollada::getAttribute(element, "name")).get());
    ZDRLibraryAddEntryWithUniqueID(import.library,
        ZDRIO_COLLADA_CreateUniqueIDForEntity(element).get(), element->getId(), node);
    if (parent)
        ZDRNodeAddChildNode(parent, node);
    ZDRIO_COLLADA_ReadNodes(element->getNode_array(), node, import);
    auto& geometries = element->getInstance_geometry_array();
    for (size_t i = 0; i < geometries.getCount(); i++) {
        HBRef<ZDRNode> owner = i ? ZDRNodeCreate() : node;
        if (i)
            ZDRNodeAddChildNode(node, owner);
        ZDRIO_COLLADA_ReadGeometryInstance(geometries[i], owner, import);
    }
    return node;
}
void ZDRIO_COLLADA_ReadCameraLibrary(const domLibrary_cameras_Array&, ZDRIOColladaImport&) { }
void ZDRIO_COLLADA_ReadLightLibrary(const domLibrary_lights_Array&, ZDRIOColladaImport&) { }
void ReadAnimationClipLibrary(domLibrary_animation_clips*, ZDRIOColladaImport&) { }
void ReadAnimationLibrary(domLibrary_animations*, ZDRScene*, ZDRIOColladaImport&) { }
void ZDRIO_COLLADA_FinalizeSkinnerBones(ZDRSkinner*, ZDRNode*, ZDRNode*, ZDRIOColladaImport&) { }
bool ZDRIO_COLLADA_WriteScene(ZDRScene*, HBURL*, ZDRLibrary*, HBDictionary*, HBObject*,
    const ZDRSceneExportProgressBlock& block)
{
    bool stop = false;
    if (block)
        block(0, ZDRErrorCreate(0, "COLLADA documents cannot be written yet"_hb, nullptr).get(),
            &stop);
    return false;
}
HBRef<ZDRScene> ZDRIO_OBJ_LoadScene(HBURL*, ZDRLibrary*, HBDictionary*,
    const ZDRSceneSourceStatusBlock& block, HBMutableDictionary*)
{
    return refuseDocument("OBJ files cannot be read yet"_hb, block);
}
void ZDRIOFinalizeLoadScene(
    ZDRScene* scene, ZDRLibrary*, HBDictionary* options, HBMutableDictionary*)
{
    if (!options || !HBIsTrue(options->get(kZDRIOSceneSourceCreateNormalsIfAbsent)))
        return;
    ZDREntityLockScene lock(scene);
    ZDRNodeApplyHierarchy(ZDRSceneGetRootNode(scene), [](ZDRNode* node) {
        auto geometry = ZDRNodeGetGeometry(node);
        auto mesh = geometry ? ZDRGeometryGetMesh(geometry) : nullptr;
        auto normals = mesh && !ZDRMeshGetNormals(mesh) ? ZDRCreateNormalsWithMesh(mesh) : nullptr;
        if (normals)
            ZDRMeshAddSource(mesh, normals);
        return kZDRNodeWalkOn;
    });
}
HBRef<HBString> ZDRExportImageAndGetRelativePath(ZDRImage*, HBURL*, HBObject*)
{
    return nullptr;
}

// Skinners and morphers, as far as nodes need them

constinit VORClass kVORSkinnerClass{{
    .name = "VORSkinner",
    .base = &kVORAnimatableClass,
    .create = HBCreateInstance<VORSkinner>,
    .createCoreObject = VORCreateCoreObject<ZDRSkinnerCreate>,
}};
VORSkinner::VORSkinner()
    : VORAnimatable(std::make_unique<VORAnimatableReserved>())
{
}
HBRef<VORSkinner> VORSkinner::skinnerWithSkinnerRef(ZDRSkinner* skinner)
{
    return VORWithCoreObject<VORSkinner>(skinner);
}
HBRef<ZDRSkinner> VORSkinner::skinnerRef() const
{
    return HBCast<ZDRSkinner>(coreObject());
}
HBRef<VORNode> VORSkinner::skeleton() const
{
    return nullptr;
}
void VORSkinner::setSkeleton(const HBRef<VORNode>&) { }

constinit VORClass kVORMorpherClass{{
    .name = "VORMorpher",
    .base = &kVOREntityClass,
    .create = HBCreateInstance<VORMorpher>,
    .createCoreObject = HBCreateInstance<ZDRMorph>,
}};
VORMorpher::VORMorpher()
    : VOREntity(std::make_unique<VOREntityReserved>())
{
}
HBRef<VORMorpher> VORMorpher::morpherWithMorphRef(ZDRMorph* morph)
{
    return VORWithCoreObject<VORMorpher>(morph);
}
HBRef<ZDRMorph> VORMorpher::morphRef() const
{
    return HBCast<ZDRMorph>(coreObject());
}
