// What finished code calls and whose own subsystem is still to come. Whoever brings it removes its
// lines here.

#include "Host/Base/HBFile.h"
#include "Host/Graphics/HGImageSource.h"
#include "ZandorIO/ZDRLibrary.h"
#include "ZandorRuntime/Animation/ZDRAnimatableParamController.h"
#include "ZandorRuntime/Controllers/ZDRConstraintManager.h"
#include "ZandorRuntime/Controllers/ZDRMorpher.h"
#include "ZandorRuntime/Controllers/ZDRSkin.h"
#include "ZandorRuntime/Controllers/ZDRSkinner.h"
#include "ZandorRuntime/Core/ZDRCameraInternal.h"
#include "ZandorRuntime/Core/ZDREffectSlot.h"
#include "ZandorRuntime/Core/ZDRGenericSource.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRImageLoading.h"
#include "ZandorRuntime/Core/ZDRLightInternal.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRProjectionInfos.h"
#include "ZandorRuntime/Core/ZDRTransforms.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXNodeHFFilterPass.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRImageProxy.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRResourceManagerRegistry.h"
#include "ZandorRuntime/Engine/ZDREngineNotificationQueue.h"
#include "ZandorRuntime/Engine/ZDREnginePipeline.h"
#include "ZandorRuntime/Engine/ZDRRendererDelegate.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProfile.h"
#include "ZandorRuntime/FX/ZDRFXProgram.h"
#include "ZandorRuntime/FX/ZDRShaderModifier.h"
#include "ZandorRuntime/FXDeformer/ZDRFXDeformerManager.h"
#include "ZandorRuntime/Model/ZDRModelPath.h"
#include "ZandorRuntime/Primitives/ZDRFloor.h"
#include "ZandorRuntime/Primitives/ZDRParametricGeometry.h"
#include "ZandorRuntime/Utils/ZDRDebugGeometry.h"

#include <algorithm>

// Geometries and materials

constinit HBClass kZDRFloorContextClass{.name = "ZDRFloor", .base = &kZDRGeometryContextClass};
constinit HBClass kZDRParametricGeometryContextClass{
    .name = "ZDRParametricGeometry", .base = &kZDRGeometryContextClass};

HBRef<HGImage> VORCopyHGImageFromImage(HBObject*)
{
    return nullptr;
}

float ZDRFloorGetReflectionFallOffEnd(const ZDRFloor*)
{
    return 0;
}
void ZDRParametricGeometryMaterialDidChange(ZDRParametricGeometry*) { }
HBRef<ZDRGeometry> ZDRCreateUnitSphere()
{
    return nullptr;
}

// Image filters

constinit const ZDRAnimatableParamControllerCallbacks kZDRHFFilterParamControllerCallbacks{};

// Constraints, skins and morphs

constinit HBClass kZDRConstraintManagerContextClass{.name = "ZDRConstraintManager"};
constinit HBClass kZDRMorpherContextClass{.name = "ZDRMorpher", .base = &kZDREntityContextClass};
constinit HBClass kZDRSkinContextClass{.name = "ZDRSkin", .base = &kZDREntityContextClass};
constinit HBClass kZDRSkinnerContextClass{.name = "ZDRSkinner", .base = &kZDREntityContextClass};
constinit HBClass kZDRFXDeformerManagerContextClass{.name = "ZDRFXDeformerManager"};

HBRef<ZDRConstraintManager> ZDRConstraintManagerCreate(ZDRScene*)
{
    return nullptr;
}
void ZDRConstraintManagerSetConstraintsForKey(ZDRConstraintManager*, HBArray*, ZDRNode*, HBString*)
{
}

HBRef<ZDRMorpher> ZDRMorpherCreate()
{
    return HBCreate<ZDRMorpher>();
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

void ZDRSkinSetInfluencingMorpher(ZDRSkin*, ZDRMorpher*) { }
void ZDRSkinGetVertexWeightsPointers(
    const ZDRSkin*, const int64_t** starts, const int16_t** joints, const float** weights)
{
    *starts = nullptr;
    *joints = nullptr;
    *weights = nullptr;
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
void ZDRSkinnerGetBoundingBox(ZDRSkinner*, ZDRNode*, ZDRAABB* box)
{
    ZDRAABBInvalidate(box);
}

HBRef<ZDRFXDeformerManager> ZDRFXDeformerManagerCreate()
{
    return nullptr;
}

// The engine

void ZDRMeshFreeEdgeAntialiasingCacheIfNeeded(ZDRMesh*) { }
constinit HBClass kZDREnginePipelineContextClass{.name = "ZDREnginePipeline"};
constinit HBClass kZDREngineNotificationQueueContextClass{.name = "ZDREngineNotificationQueue"};
constinit HBClass kZDRRendererDelegateContextClass{.name = "ZDRRendererDelegate"};
constinit HBClass kZDRFXProgramContextClass{
    .name = "ZDRFXProgram", .base = &kZDREntityContextClass};
constinit HBClass kZDRShaderModifierContextClass{.name = "ZDRShaderModifier"};

constinit HBClass kZDRFXGLSLProfileContextClass{
    .name = "ZDRFXGLSLProfile", .base = &kZDREffectProfileContextClass};
constinit HBClass kZDRImageProxyContextClass{.name = "ZDRImageProxy"};

HBRef<ZDRFXGLSLProfile> ZDRFXGLSLProfileCreate()
{
    auto profile = HBCreate<ZDRFXGLSLProfile>();
    profile->kind = kZDREffectProfileGLSL;
    return profile;
}
bool ZDRFXGLSLProfileIsOpaque(const ZDRFXGLSLProfile*)
{
    return true;
}
bool ZDRImageProxyIsOpaque(ZDRImageProxy*, HBObject*)
{
    return true;
}

HBRef<ZDREnginePipeline> ZDREnginePipelineCreate()
{
    return nullptr;
}
void ZDREnginePipelineStartObserving(ZDREnginePipeline*) { }
ZDREngineNotificationQueue* ZDREnginePipelineGetNotificationQueue(const ZDREnginePipeline*)
{
    return nullptr;
}
void ZDREnginePipelineRemoveNodeFromRendering(ZDREnginePipeline*, ZDRNode*) { }
void ZDREnginePipelineReset(ZDREnginePipeline*) { }
void ZDREngineNotificationQueueEnqueueEvent(
    ZDREngineNotificationQueue*, int32_t, HBObject*, HBString*)
{
}
int32_t ZDRShaderModifierGetEntryPoint(const ZDRShaderModifier*)
{
    return 0;
}
ZDRBaseType ZDRShaderModifierGetUniformType(const ZDRShaderModifier*, const HBString*)
{
    return kZDRBaseTypeNone;
}

// The library of entries

HBString* const VORSceneSourceFormat = "kSceneSourceFormat"_hb;

constinit HBClass kZDRLibraryContextClass{.name = "ZDRLibrary"};

HBRef<ZDRLibrary> ZDRLibraryCreate()
{
    return HBCreate<ZDRLibrary>();
}
int64_t ZDRLibraryAddEntry(ZDRLibrary* library, HBObject* object)
{
    if (int64_t entryID = ZDRLibraryGetEntryID(library, object))
        return entryID;
    auto& entries = library->entries[object->typeID()];
    entries.push_back(object);
    return int64_t(entries.size());
}
void ZDRLibraryRemoveEntry(ZDRLibrary* library, uint32_t typeID, int64_t entryID)
{
    if (ZDRLibraryGetEntry(library, typeID, entryID))
        library->entries[typeID][size_t(entryID - 1)] = nullptr;
}
HBObject* ZDRLibraryGetEntry(ZDRLibrary* library, uint32_t typeID, int64_t entryID)
{
    auto entries = library->entries.find(typeID);
    return entries && uint64_t(entryID - 1) < entries->size()
        ? (*entries)[size_t(entryID - 1)].get()
        : nullptr;
}
HBRef<HBArray> ZDRLibraryCopyEntriesWithKind(ZDRLibrary* library, uint32_t typeID)
{
    auto entries = library->entries.find(typeID);
    return entries ? HBArrayCreateWithVector(*entries) : nullptr;
}
int64_t ZDRLibraryGetEntryID(ZDRLibrary* library, HBObject* object)
{
    auto entries = library ? library->entries.find(object->typeID()) : nullptr;
    auto found = entries ? std::find(entries->begin(), entries->end(), object)
                         : std::vector<HBRef<HBObject>>::iterator();
    return entries && found != entries->end() ? found - entries->begin() + 1 : 0;
}
HBDictionary* ZDRLibraryGetSerializedDictionary(const ZDRLibrary* library)
{
    return library->serialized;
}
ZDRLibrary* ZDRLibraryFromOptions(const HBDictionary* options)
{
    return options ? options->get<ZDRLibrary>("__library__"_hb) : nullptr;
}
HBObject* ZDRLibraryGetEntryWithUniqueID(ZDRLibrary*, HBString*)
{
    return nullptr;
}
HBObject* ZDRLibraryGetEntryWithDocumentID(ZDRLibrary* library, HBString* identifier)
{
    for (auto [type, entries] : library->entries) {
        for (HBObject* entry : entries) {
            auto entity = HBCast<ZDREntity>(entry);
            if (entity && ZDREqual(ZDREntityGetID(entity), identifier))
                return entity;
        }
    }
    return nullptr;
}
int64_t ZDRLibraryGetRemappedID(ZDRLibrary* library, int64_t archivedID, uint32_t typeID)
{
    return ZDRLibraryGetEntry(library, typeID, archivedID) ? archivedID : 0;
}

static constexpr struct {
    HBString* name;
    HBClass* type;
} kLibraryTypes[] = {
    {"mesh"_hb, &kZDRGeometryContextClass},
    {"geometry"_hb, &kZDRMeshContextClass},
    {"genericSource"_hb, &kZDRGenericSourceContextClass},
    {"geometrySource"_hb, &kZDRMeshSourceContextClass},
};

HBString* ZDRLibraryGetStringForType(uint32_t typeID)
{
    for (auto [name, type] : kLibraryTypes) {
        if (HBClassGetTypeID(*type) == typeID)
            return name;
    }
    return nullptr;
}
uint32_t ZDRLibraryGetTypeForString(const HBString* key)
{
    for (auto [name, type] : kLibraryTypes) {
        if (HBEqual(name, key))
            return HBClassGetTypeID(*type);
    }
    return 0;
}

// Files

HBRef<HBData> ZDRCreateDataWithContentOfURL(HBURL* url, HBRef<HBError>* error)
{
    return HBFileReadURL(url, error);
}
HBRef<HGImageSource> ZDRCreateImageSourceWithURL(HBURL* url)
{
    return HGImageSourceCreateWithURL(url);
}
HBRef<HBURL> ZDRIOCopyResolvedImageURL(HBURL* url, const HBDictionary*)
{
    auto path = url->copyFileSystemPath();
    return path && HBFileIsReadable(path->text()) ? url : nullptr;
}
HBRef<HBString> ZDRExportImageAndGetRelativePath(ZDRImage*, HBURL*, HBObject*)
{
    return nullptr;
}

// Engine

void ZDRResourceManagerRegistryRetainContext(HGLContext*) { }
void ZDRResourceManagerRegistryReleaseContext(ZDRRendererContext*, HGLContext*) { }
