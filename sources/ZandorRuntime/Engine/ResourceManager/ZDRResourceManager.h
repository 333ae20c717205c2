#pragma once

#include "Host/Base/HBTable.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRMeshPacker.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRTexturePacker.h"

#include <memory>

struct ZDRComputeContext;
struct ZDREngineContext;
struct ZDRFXGLSLProgramObject;
struct ZDRFXProgram;
struct ZDRImage;
struct ZDRImageProxy;
struct ZDRTextureProxy;
struct ZDRTextureSampler;

extern HBClass kZDRResourceManagerContextClass;

// What the engine has on the GPU for the objects of scenes, once for all GL contexts that share
// objects; only programs and texture proxies are there for each GL context, since programs hold
// their uniforms. Any number of threads may draw, each with a renderer context whose GL context it
// has locked. "Making resident" answers with what there is, or makes it first.
//
// What dies, on any thread, leaves the tables at once, and the GPU with the next flush.
struct ZDRResourceManager : HBObject {
    static constexpr HBClass& kClass = kZDRResourceManagerContextClass;

    struct SampledTexture {
        int32_t samplerKey;
        HBRef<ZDRTexture> texture;
    };
    struct ImageEntry {
        std::vector<SampledTexture> textures;
        HBRef<ZDRTexture> attached; // made outside; drawn instead of the others
        bool isUnreadable = false;
    };
    struct SampledProxy {
        bool usesMipmaps;
        HBRef<ZDRTextureProxy> proxy;
    };
    struct GLContextEntry {
        HBTable<const ZDRFXProgram*, HBRef<ZDRVRAMResource>> programs;
        HBTable<HBRef<HBString>, HBRef<ZDRFXGLSLProgramObject>, HBObjectsByValue> programsByHash;
        HBTable<const ZDRImageProxy*, std::vector<SampledProxy>> textureProxies;
        std::vector<HBRef<ZDRTextureProxy>> pendingProxies; // for the next flush in this GL context
    };

    // Guards all up to the next lock. While it is held, no GL is issued, nothing is released and
    // nobody is called.
    HBMutex residencyMutex{"resident resources", HBLockPlace::ResourceResidency};
    HBTable<const ZDRImage*, ImageEntry> images;
    HBTable<const ZDRMeshSource*, HBRef<ZDRBufferObject>> meshSources;
    HBTable<const ZDRMeshElement*, HBRef<ZDRBufferObject>> meshElements;
    HBTable<const HGLContext*, std::unique_ptr<GLContextEntry>> glContexts;
    HBRef<ZDRList> residentTextures; // last used first
    uint64_t textureCacheSize = 0;   // bytes; 0: no limit
    uint64_t usedTextureCacheSize = 0;
    uint64_t flushCount = 0;
    HBRef<ZDRComputeContext> compute; // null until a renderer context wants it

    // Guards the two lists. Taken before the other one.
    HBRecursiveMutex commandMutex{"resource commands", HBLockPlace::ResourceCommands};
    std::vector<HBRef<ZDRVRAMResource>> pendingDeletions;
    std::vector<HBRef<ZDRRendererContext>> rendererContexts;

    std::atomic<bool> allowsTexturePacking = false;
    std::atomic<bool> packsMeshes = false;
    HBRecursiveMutex packerMutex{"resource packers", HBLockPlace::ResourceCommands};
    HBRef<ZDRTexturePacker> texturePacker;
    HBRef<ZDRMeshPacker> meshPacker; // made when it is first needed
};

uint32_t ZDRResourceManagerGetTypeID();
HBRef<ZDRResourceManager> ZDRResourceManagerCreate(); // the registry does this

// Textures. A null sampler is the default one.

// Null when the image has no pixels, which is remembered as long as it lives.
HBRef<ZDRTexture> ZDRResourceManagerMakeImageResident(ZDRResourceManager* manager, ZDRImage* image,
    ZDRTextureSampler* sampler, ZDRRendererContext* context);
bool ZDRResourceManagerIsImageResident(ZDRResourceManager* manager, const ZDRImage* image);
void ZDRResourceManagerRemoveResidentImage(ZDRResourceManager* manager, const ZDRImage* image);
// Attaches a texture that somebody else has made, in place of all that the image has.
void ZDRResourceManagerMakeTextureResident(
    ZDRResourceManager* manager, ZDRImage* image, ZDRTextureSampler* sampler, ZDRTexture* texture);

// What the proxy's client draws for this frame.
HBRef<ZDRTexture> ZDRResourceManagerMakeImageProxyResident(ZDRResourceManager* manager,
    ZDRImageProxy* imageProxy, ZDRTextureSampler* sampler, ZDRRendererContext* context,
    ZDREngineContext* engineContext);
void ZDRResourceManagerRemoveResidentTextureProxy(
    ZDRResourceManager* manager, const ZDRImageProxy* imageProxy);
void ZDRResourceManagerRemoveAllTextureProxy(
    ZDRResourceManager* manager, ZDRRendererContext* context);

// Vertices and indices. Interleaved sources share the buffer of the one that owns the data.

// With a value for each of so many vertices.
HBRef<ZDRBufferObject> ZDRResourceManagerMakeMeshSourceResident(ZDRResourceManager* manager,
    ZDRMeshSource* source, ZDRRendererContext* context, int64_t vertexCount = 0);
HBRef<ZDRBufferObject> ZDRResourceManagerMakeMeshElementResident(
    ZDRResourceManager* manager, ZDRMeshElement* element, ZDRRendererContext* context);
bool ZDRResourceManagerIsMeshSourceResident(
    ZDRResourceManager* manager, const ZDRMeshSource* source);
bool ZDRResourceManagerIsMeshElementResident(
    ZDRResourceManager* manager, const ZDRMeshElement* element);
void ZDRResourceManagerRemoveResidentMeshSource(
    ZDRResourceManager* manager, const ZDRMeshSource* source, ZDRRendererContext* context);
void ZDRResourceManagerRemoveResidentMeshElement(
    ZDRResourceManager* manager, const ZDRMeshElement* element, ZDRRendererContext* context);
// Attaches a buffer that somebody else has made.
void ZDRResourceManagerMakeMeshSourceResident(ZDRResourceManager* manager, ZDRMeshSource* source,
    ZDRBufferObject* buffer, ZDRRendererContext* context);
void ZDRResourceManagerMakeMeshElementResident(ZDRResourceManager* manager, ZDRMeshElement* element,
    ZDRBufferObject* buffer, ZDRRendererContext* context);

// Programs, GLSL or compute kernels, for the renderer context's GL context.

// One that doesn't compile is replaced by the default program for good.
HBRef<ZDRVRAMResource> ZDRResourceManagerMakeProgramResident(
    ZDRResourceManager* manager, ZDRFXProgram* program, ZDRRendererContext* context);
bool ZDRResourceManagerIsProgramResident(
    ZDRResourceManager* manager, const ZDRFXProgram* program, ZDRRendererContext* context);
// Attaches one that somebody else has made.
void ZDRResourceManagerMakeProgramObjectResident(ZDRResourceManager* manager, ZDRFXProgram* program,
    ZDRFXGLSLProgramObject* programObject, ZDRRendererContext* context);
// Effect programs with equal texts and tables share a program object.
HBRef<ZDRFXGLSLProgramObject> ZDRResourceManagerGLSLGetProgramObjectForSourceHash(
    ZDRResourceManager* manager, const HBString* hash, ZDRRendererContext* context);
void ZDRResourceManagerSetGLSLProgramObjectForSourceHash(ZDRResourceManager* manager,
    HBString* hash, ZDRFXGLSLProgramObject* programObject, ZDRRendererContext* context);

// Removing

void ZDRResourceManagerReleaseResidentVRAMResource(
    ZDRResourceManager* manager, ZDRVRAMResource* resource, ZDRRendererContext* context);
void ZDRResourceManagerRemoveAllImages(ZDRResourceManager* manager);
void ZDRResourceManagerRemoveAllMeshSources(ZDRResourceManager* manager);
void ZDRResourceManagerRemoveAllMeshElements(
    ZDRResourceManager* manager, ZDRRendererContext* context);
void ZDRResourceManagerRemoveAllPrograms(ZDRResourceManager* manager);
void ZDRResourceManagerRemoveAllResources(ZDRResourceManager* manager, ZDRRendererContext* context);

// Deletes what belonged to objects that have died. The engine does it once a frame, with the
// renderer context that draws.
void ZDRResourceManagerFlush(ZDRResourceManager* manager, ZDRRendererContext* context);

// Every renderer context that draws is installed, and uninstalled before its end. With the last one
// all resources go.
void ZDRResourceManagerInstallRendererContext(
    ZDRResourceManager* manager, ZDRRendererContext* context);
void ZDRResourceManagerUninstallRendererContext(
    ZDRResourceManager* manager, ZDRRendererContext* context);
// No renderer context has this GL context any more.
void ZDRResourceManagerForgetGLContext(ZDRResourceManager* manager, const HGLContext* glContext);

// Settings and figures

uint64_t ZDRResourceManagerGetTextureCacheSize(ZDRResourceManager* manager);
void ZDRResourceManagerSetTextureCacheSize(ZDRResourceManager* manager, uint64_t size);
uint64_t ZDRResourceManagerGetUsedTextureCacheSize(ZDRResourceManager* manager);
bool ZDRResourceManagerGetAllowsTexturePacking(const ZDRResourceManager* manager);
void ZDRResourceManagerSetAllowsTexturePacking(ZDRResourceManager* manager, bool allow);
std::vector<HBRef<ZDRRectanglePacker>> ZDRResourceManagerGetPackers(ZDRResourceManager* manager);
int64_t ZDRResourceManagerGetCountOfResidentTexture(ZDRResourceManager* manager);
HBRef<ZDRTexture> ZDRResourceManagerGetResidentTextureAtIndex( // last used first
    ZDRResourceManager* manager, int64_t index);
