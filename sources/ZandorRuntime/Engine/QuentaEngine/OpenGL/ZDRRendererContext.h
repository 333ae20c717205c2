#pragma once

#include "Host/Base/HBDictionary.h"
#include "Host/GL/HGLContext.h"
#include "ZandorRuntime/Core/ZDRTransformsStack.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContextStats.h"
#include "ZandorRuntime/Math/ZDRColor4.h"

#include <span>

struct ZDRBufferObject;
struct ZDRComputeContext;
struct ZDREffectCommonProfile;
struct ZDREffectProfile;
struct ZDREffectSlot;
struct ZDREngineContext;
struct ZDRFXGLSLProgram;
struct ZDRFXGLSLProgramObject;
struct ZDRFXProgram;
struct ZDRFramebuffer;
struct ZDRImage;
struct ZDRLight;
struct ZDRMesh;
struct ZDRMeshElement;
struct ZDRMeshSource;
struct ZDRResourceManager;
struct ZDRTexture;
struct ZDRTextureSampler;
struct ZDRTextureUnitTable;
struct ZDRVRAMResource;
struct ZDRValue;
struct ZDRVector2;
enum ZDRBufferObjectTarget : uint32_t;

extern HBClass kZDRRendererContextContextClass;

enum ZDRRendererContextTransformStack : int32_t {
    kZDRTransformStackProjection = 0,
    kZDRTransformStackView = 1,
    kZDRTransformStackModel = 2,
};

enum ZDRRendererContextProfile : uint32_t {
    kZDRProfileLegacy = 0, // GLSL 1.20, and the fixed functions
    kZDRProfileCore = 1,   // OpenGL 3.2 core, GLSL 1.50
};

// The engine's handle on one OpenGL context. It has no lock: whoever calls a function that issues
// GL holds an HGLContextLock of its GL context. What GL has enabled is not remembered, so callers
// avoid setting it twice.
struct ZDRRendererContext : HBObject {
    static constexpr HBClass& kClass = kZDRRendererContextContextClass;

    HBRef<HGLContext> glContext;
    uint32_t renderer = 0; // a word of the view's; 0 after each change of the GL context
    // It only draws a texture that others in its GL context show, and ends with the last of them.
    std::atomic<bool> drawsTexture = false;

    // Read from the GL context.
    ZDRRendererContextProfile profile = kZDRProfileLegacy;
    int32_t maxTextureUnits = 0;
    int32_t maxAttributes = 0;
    bool drawsOnProcessor = false;                    // Mesa without a graphics card
    bool drawsRuns = false;                           // from OpenGL 3.2 on
    uint32_t uploadUnit = 0;                          // a texture unit that no material uses
    double maxTextureWidth = 0, maxTextureHeight = 0; // 0: as GL says
    uint32_t sampleCount = 0;
    uint32_t backBufferBytesPerPixel = 0;
    uint32_t depthBufferBytesPerPixel = 0;
    double backBufferWidth = 0, backBufferHeight = 0;

    HBRef<ZDRTransformsStack> transformStacks[3];
    ZDRPlane frustumPlanes[6]; // right, left, bottom, top, far, near

    HBRef<ZDRStack> framebufferStack;  // made by the first bind
    uint32_t windowFramebuffer = 0;    // bound when the stack was empty
    bool windowIsScissored = false;    // the application cuts that one only
    std::vector<ZDRVector4> viewports; // of what was bound before each of the stack

    bool restrictsMaterialProperties = false;
    bool packsTextures = true;
    bool hasEnvironmentMapping = true;
    bool cullsFromMaterialProperties = true;
    bool blends = true;
    uint32_t depthFunction = 0x0203; // GL_LEQUAL, as it was last set here
    bool destinationIsPremultiplied = false;
    ZDRColor4 materialModulation{1, 1, 1, 1}; // times the colour of every element
    HBRef<HBMutableDictionary> values;        // null when empty

    uint32_t textureUnitOffset = 0;
    uint32_t unitTargets[32] = {}; // the texture target bound on each unit, 0 for none
    uint32_t unitsUsed = 0;

    // One texture can be read in several ways at a time, where GL has sampler objects.
    struct Sampler {
        uint64_t hash = 0;
        ZDRColor4 borderColor;
        uint32_t target = 0;
        bool hasMipmaps = false;
        uint32_t name = 0;
    };
    bool hasSamplers = false;
    std::vector<Sampler> samplers;
    uint32_t replacedSamplers = 0;
    // What the application had on the units that the frame has used, one bit for each.
    uint32_t keptSamplers = 0;
    int32_t applicationSamplers[32] = {};

    HBRef<ZDRFXGLSLProgramObject> programObject; // bound
    const ZDRFXProgram* boundProgram = nullptr;  // as the engine has noted it

    // Vertex arrays belong to the GL context. Meshes die and change on any thread.
    struct VertexArray {
        uint32_t name = 0;
        int64_t vertexCount = 0;
    };
    HBMutex vertexArrayMutex{"vertex arrays"};
    HBTable<const ZDRMesh*, VertexArray> vertexArrays;
    std::atomic<const ZDRMesh*> boundMesh = nullptr;
    static const ZDRMesh* unknownMesh() { return reinterpret_cast<const ZDRMesh*>(-1); }
    int64_t boundVertexCount = 0;
    const ZDRMeshElement* boundMeshElement = nullptr;
    struct ElementDraw {
        uint32_t mode = 0, indexCount = 0, indexType = 0; // GL's mode and type
        uint64_t indexOffset = 0;
        uint32_t primitiveCount = 0;
    } elementDraw; // of the bound element

    // What the elements of a run have for themselves, and what was bound in its place, -1 when it
    // still is.
    HBRef<ZDRBufferObject> runBuffer;
    HBRef<ZDRTexture> runTexture;
    int32_t textureBeforeRuns = -1;

    HBRef<ZDRComputeContext> compute; // made on demand for the share group

    ZDRRendererContextStats stats = {};
};

HBRef<ZDRRendererContext> ZDRRendererContextCreate();
HBRef<ZDRRendererContext> ZDRRendererContextCreateWithOptions(HBDictionary* options); // not read
HBRef<ZDRRendererContext> ZDRRendererContextCreateWithGLContext(HGLContext* glContext);

// These two lock the GL context by themselves, to read what it can do.
void ZDRRendererContextSetGLContext(ZDRRendererContext* context, HGLContext* glContext);
HGLContext* ZDRRendererContextGetGLContext(const ZDRRendererContext* context);

ZDRRendererContextProfile ZDRRendererContextGetProfile(const ZDRRendererContext* context);
uint32_t ZDRRendererContextGetRenderer(const ZDRRendererContext* context);
void ZDRRendererContextSetRenderer(ZDRRendererContext* context, uint32_t renderer);
void ZDRRendererContextGetMaxTextureSize(
    const ZDRRendererContext* context, double* width, double* height);
void ZDRRendererContextSetMaxTextureSize(ZDRRendererContext* context, double width, double height);

// Legacy: true when the name occurs in the list of extensions, be it as a part of one.
bool ZDRRendererContextExtensionSupported(ZDRRendererContext* context, std::string_view name);
float ZDRRendererContextGetGraphicAPIVersion(ZDRRendererContext* context); // -1: not known yet
uint64_t ZDRRendererContextMaximumAvailableTextureMemory();                // bytes
uint64_t ZDRRendererContextMaximumAvailableVideoMemory();
const char* ZDRGetGLErrorName(uint32_t error);

// Switches.
bool ZDRRendererContextGetEnableEnvMapping(const ZDRRendererContext* context);
void ZDRRendererContextSetEnableEnvMapping(ZDRRendererContext* context, bool enable);
bool ZDRRendererContextGetEnableTexturePacking(const ZDRRendererContext* context);
void ZDRRendererContextSetEnableTexturePacking(ZDRRendererContext* context, bool enable);
void ZDRRendererContextSetEnableCullingFromMaterialProperties(
    ZDRRendererContext* context, bool enable);
bool ZDRRendererContextGetEnableRestrictedMaterialProperties(const ZDRRendererContext* context);
void ZDRRendererContextSetEnableRestrictedMaterialProperties(
    ZDRRendererContext* context, bool enable);
bool ZDRRendererContextGetEnableBlending(const ZDRRendererContext* context);
void ZDRRendererContextSetEnableBlending(ZDRRendererContext* context, bool enable);
bool ZDRRendererContextGetFramebufferDestinationIsPremultipled(const ZDRRendererContext* context);
void ZDRRendererContextSetFramebufferDestinationIsPremultipled(
    ZDRRendererContext* context, bool flag);
void ZDRRendererContextGetAdditionalMaterialModulationColor(
    const ZDRRendererContext* context, ZDRColor4* color);
void ZDRRendererContextSetAdditionalMaterialModulationColor(
    ZDRRendererContext* context, const ZDRColor4& color);
uint32_t ZDRRendererContextGetTextureUnitOffset(const ZDRRendererContext* context);
void ZDRRendererContextSetTextureUnitOffset(ZDRRendererContext* context, uint32_t offset);

// Values of the renderer. Null removes the key.
HBObject* ZDRRendererContextGetValueForKey(const ZDRRendererContext* context, const HBString* key);
void ZDRRendererContextSetValueForKey(ZDRRendererContext* context, HBString* key, HBObject* value);
// False when there are no values at all, whatever the default.
bool ZDRRendererContextGetBooleanValueForKey(
    const ZDRRendererContext* context, const HBString* key, bool defaultValue);

// The whole state, around a frame. Core has no way to push and pop it.
void ZDRRendererContextPushAllStates(ZDRRendererContext* context);
void ZDRRendererContextPopAllStates(ZDRRendererContext* context);
void ZDRRendererContextResetAllStates(ZDRRendererContext* context);
void ZDRRendererContextSetDefaultOptions(ZDRRendererContext* context);

enum ZDRRendererContextCapability : int32_t {
    kZDRCapabilityDepthTest = 1,
    kZDRCapabilityFaceCulling = 2,
};
void ZDRRendererContextSetEnable(ZDRRendererContext* context, int32_t capability, bool enable);
bool ZDRRendererContextIsEnabled(ZDRRendererContext* context, int32_t capability);

void ZDRRendererContextSetDoubleSided(ZDRRendererContext* context, bool doubleSided);
void ZDRRendererContextSetCullMode(ZDRRendererContext* context, int32_t mode); // 0: back faces
void ZDRRendererContextSetFrontFace(ZDRRendererContext* context, bool counterClockwise);
bool ZDRRendererContextGetFrontFace(ZDRRendererContext* context);
void ZDRRendererContextSetEnableWriteToDepth(ZDRRendererContext* context, bool enable);
void ZDRRendererContextSetEnableReadsFromDepth(ZDRRendererContext* context, bool enable);
void ZDRRendererContextSetColorMask(ZDRRendererContext* context, bool r, bool g, bool b, bool a);
void ZDRRendererContextSetEnableBlendMode(ZDRRendererContext* context, bool enable);
void ZDRRendererContextSetBlendFunc(
    ZDRRendererContext* context, uint32_t source, uint32_t destination);
ZDRVector4 ZDRRendererContextGetViewport(ZDRRendererContext* context); // x, y, width, height
void ZDRRendererContextSetViewport(ZDRRendererContext* context, const ZDRVector4& viewport);

// Transform stacks. What is on top of the projection stack applies after the view, that of the view
// stack after the model. Multiplying makes matrix x top.
void ZDRRendererContextPushTransforms(
    ZDRRendererContext* context, ZDRRendererContextTransformStack which);
void ZDRRendererContextPopTransforms(
    ZDRRendererContext* context, ZDRRendererContextTransformStack which);
const ZDRMatrix4x4& ZDRRendererContextGetMatrix4x4(
    const ZDRRendererContext* context, ZDRRendererContextTransformStack which);
// Legacy: also loads GL's own matrix, the model-view one for view and model alike.
void ZDRRendererContextSetMatrix4x4(ZDRRendererContext* context,
    ZDRRendererContextTransformStack which, const ZDRMatrix4x4& matrix);
void ZDRRendererContextMultMatrix4x4(ZDRRendererContext* context,
    ZDRRendererContextTransformStack which, const ZDRMatrix4x4& matrix);
void ZDRRendererContextSetTransforms(
    ZDRRendererContext* context, ZDRRendererContextTransformStack which, ZDRTransforms* transforms);
void ZDRRendererContextResetModelView(ZDRRendererContext* context);
ZDRMatrix4x4 ZDRRendererContextComputeModelViewProjectionMatrix(const ZDRRendererContext* context);
ZDRMatrix4x4 ZDRRendererContextComputeNormalMatrix(const ZDRRendererContext* context);

void ZDRRendererContextLookAt(ZDRRendererContext* context, const ZDRVector3& eye,
    const ZDRVector3& center, const ZDRVector3& up);
void ZDRRendererContextLookAtMatrix(ZDRRendererContext* context, const ZDRMatrix4x4& matrix);
void ZDRRendererContextExtractFrustum(ZDRRendererContext* context);

// Moves near and far a little away from the eye, so that lines lie in front of the faces they
// outline. Without stacks it changes GL's own projection, in the legacy profile only.
void ZDRRendererContextPushTweekedProjectionForLineOffset(
    ZDRRendererContext* context, bool orthographic, bool useStacks, double zNear, double zFar);
void ZDRRendererContextPopTweekedProjectionForLineOffset(
    ZDRRendererContext* context, bool useStacks);

// Programs. Binding always tells GL.
void ZDRRendererContextBindProgramObject(
    ZDRRendererContext* context, ZDRFXGLSLProgramObject* programObject);
void ZDRRendererContextUnbindProgramObject(ZDRRendererContext* context);
ZDRFXGLSLProgramObject* ZDRRendererContextBindedProgramObject(const ZDRRendererContext* context);
// Gives the attributes of a linked program their places and links it again, then finds its
// uniforms. False, with nothing found, when the second link fails.
bool ZDRRendererContextFillProgramObjectLocations(ZDRRendererContext* context,
    const ZDRFXGLSLProgram* program, ZDRFXGLSLProgramObject* programObject);

// Uniforms of the bound program. A location of -1 does nothing. Vectors and matrices become single
// precision; `matrix * vector` is right in GLSL.
void ZDRRendererContextSetFloatUniformAtLocation(
    ZDRRendererContext* context, int32_t location, const float* values, int64_t count);
void ZDRRendererContextSetIntUniformAtLocation(
    ZDRRendererContext* context, int32_t location, int32_t value);
// One vector, whatever the count.
void ZDRRendererContextSetInt2UniformAtLocation(
    ZDRRendererContext* context, int32_t location, const int32_t* values, int64_t count);
void ZDRRendererContextSetInt3UniformAtLocation(
    ZDRRendererContext* context, int32_t location, const int32_t* values, int64_t count);
void ZDRRendererContextSetInt4UniformAtLocation(
    ZDRRendererContext* context, int32_t location, const int32_t* values, int64_t count);
void ZDRRendererContextSetVector2UniformAtLocation(
    ZDRRendererContext* context, int32_t location, const ZDRVector2* values, int64_t count);
void ZDRRendererContextSetVector3UniformAtLocation(
    ZDRRendererContext* context, int32_t location, const ZDRVector3* values, int64_t count);
void ZDRRendererContextSetVector4UniformAtLocation(
    ZDRRendererContext* context, int32_t location, const ZDRVector4* values, int64_t count);
void ZDRRendererContextSetVector4UniformAtLocation( // four floats for each
    ZDRRendererContext* context, int32_t location, const float* values, int64_t count);
void ZDRRendererContextSetMatrix4x4UniformAtLocation(
    ZDRRendererContext* context, int32_t location, const ZDRMatrix4x4* values, int64_t count);
// As the value's type says. Types that GLSL lacks set nothing; the first in a process is logged.
void ZDRRendererContextSetValueUniformAtLocation(
    ZDRRendererContext* context, int32_t location, const ZDRValue* value);
// The value after linking, of a uniform that has no fixed index.
void ZDRRendererContextResetUniformAtLocation(ZDRRendererContext* context, int32_t location);

// Null when it can't be made. Texts and tables that are known already give the program object that
// there is.
HBRef<ZDRVRAMResource> ZDRRendererContextCreateProgramObjectForProgram(
    ZDRRendererContext* context, ZDRResourceManager* manager, ZDRFXProgram* program);
void ZDRRendererContextBindProgram(
    ZDRRendererContext* context, uint64_t word, const ZDRFXProgram* program); // notes it

// The `...Delete...` functions may be called on any thread, with any renderer context or none: GL
// objects go as soon as a GL context that has them is current. What is locked or an attachment
// stays.
void ZDRRendererContextDeleteProgramObject(
    ZDRRendererContext* context, ZDRVRAMResource* programObject);

// Textures

// At most as large as the renderer context wants. Null for a picture that can't be read.
HBRef<ZDRTexture> ZDRRendererContextCreateTextureWithImage(
    ZDRRendererContext* context, ZDRImage* image, const ZDRTextureSampler* sampler);
void ZDRRendererContextUpdateSubTextureWithImage(
    ZDRRendererContext* context, uint32_t name, int32_t x, int32_t y, ZDRImage* image);
HBRef<ZDRTexture> ZDRRendererContextCreateTextureWithSize(ZDRRendererContext* context, double width,
    double height, const ZDRTextureSampler* sampler, bool force2D);
HBRef<ZDRTexture> ZDRRendererContextCreateTextureWithSize(ZDRRendererContext* context, double width,
    double height, const ZDRTextureSampler* sampler, bool force2D, bool forceRectangle,
    uint32_t internalFormat, uint32_t format, uint32_t type);
HBRef<ZDRTexture> ZDRRendererContextCreateDepthTextureWithSize(
    ZDRRendererContext* context, double width, double height, const ZDRTextureSampler* sampler);
void ZDRRendererContextDeleteTexture(ZDRRendererContext* context, ZDRTexture* texture);

// The sampler may be null. The name is not read.
void ZDRRendererContextBindTexture(ZDRRendererContext* context, ZDRTexture* texture,
    ZDRTextureSampler* sampler, const HBString* name, int32_t unit);
void ZDRRendererContextUnbindTexture(
    ZDRRendererContext* context, const ZDRTexture* texture, int32_t unit);
void ZDRRendererContextUnbindTextureUnit(ZDRRendererContext* context, uint32_t unit);
void ZDRRendererContextUnbindTextureUnits(ZDRRendererContext* context);
void ZDRRendererContextRestoreSamplers(ZDRRendererContext* context); // the application's
void ZDRRendererContextForgetSamplers(ZDRRendererContext* context);
// To the bound texture.
void ZDRRendererContextApplyTextureSampler(
    ZDRRendererContext* context, ZDRTexture* texture, const ZDRTextureSampler* sampler);
// Binds the slot's texture, or its image, and tells the program the unit and the image transform.
// False when there is neither.
bool ZDRRendererContextBindEffectSlot(ZDRRendererContext* context, ZDRResourceManager* manager,
    ZDREffectSlot* slot, int32_t samplerLocation, int32_t unit, int32_t matrixLocation);
// Lets the application draw the slot's texture for this frame. False when it doesn't want to.
bool ZDRRendererContextExecuteSlotTextureProxy(ZDRRendererContext* context,
    ZDRResourceManager* manager, ZDREngineContext* engineContext, ZDREffectSlot* slot);

// A ZDRTextureType: that of the sampler, if any, or else one for the image's type.
int32_t ZDRRendererContextInferTextureTypeForImageTypeAndTextureSampler(
    int32_t imageType, const ZDRTextureSampler* sampler);
// GL's targets.
uint32_t ZDRRendererContextInferTextureTargetForImageTypeAndTextureSampler(
    int32_t imageType, const ZDRTextureSampler* sampler);
uint32_t ZDRRendererContextInferTextureTargetForTextureSampler(const ZDRTextureSampler* sampler);
bool ZDRRendererContextTextureSupportsAllWrapsMode(
    ZDRRendererContext* context, const ZDRTexture* texture);
bool ZDRRendererContextTextureSamplerAllowsPacking(const ZDRTextureSampler* sampler);
// Mipmaps and repetition need sides that are powers of two on some renderers.
bool ZDRRendererContextTextureSamplerImpliesPow2TextureSize(const ZDRTextureSampler* sampler);
uint32_t ZDRGLFormatToComponentCount(uint32_t format);
uint32_t ZDRGLTextureTypePixelSize(uint32_t format, uint32_t type); // bytes

// Meshes. What is bound already costs a comparison. Vertex data that can change is sent again each
// time its mesh is bound; an element with an index outside of the vertices draws nothing.
void ZDRRendererContextBindMesh(
    ZDRRendererContext* context, ZDRResourceManager* manager, ZDRMesh* mesh);
void ZDRRendererContextBindMeshElement(
    ZDRRendererContext* context, ZDRResourceManager* manager, ZDRMeshElement* element);
void ZDRRendererContextRenderResidentMeshElement(
    ZDRRendererContext* context, ZDRMeshElement* element); // the bound one
// As many times, for programs that tell the instances apart. Lines without smooth edges.
void ZDRRendererContextRenderResidentMeshElements(ZDRRendererContext* context, uint32_t count);
void ZDRRendererContextBindReset(ZDRRendererContext* context, ZDRResourceManager* manager);

// Opaque lines are drawn as they are, and then once more between these, which adds smooth edges.
// When the first one says false they have none, and the second one is not called.
bool ZDRRendererContextSmoothsLines(const ZDRRendererContext* context);
bool ZDRRendererContextBeginLineEdges(const ZDRRendererContext* context);
void ZDRRendererContextEndLineEdges();

int32_t ZDRRendererContextGetMaxAttributesCount(const ZDRRendererContext* context);
void ZDRRendererContextDisableAttributeAtIndex(ZDRRendererContext* context, int32_t place);
// Tells the bound vertex array where one source lies in the bound buffer.
void ZDRRendererContextSetupResidentMeshSourceAtLocation(ZDRRendererContext* context,
    const ZDRMeshSource* source, const ZDRBufferObject* buffer, int32_t place);

// On any thread: the mesh, or the buffers behind all of them, have changed or gone.
void ZDRRendererContextMeshWillDie(ZDRRendererContext* context, const ZDRMesh* mesh);
void ZDRRendererContextForgetVertexArrays(ZDRRendererContext* context);

// Numbers that the bound program reads from its texture `u_run`, four to a texel. False when GL has
// no memory for them. Unbinding puts back what whoever has lent the GL context had there.
bool ZDRRendererContextBindRunData(ZDRRendererContext* context, std::span<const float> numbers);
void ZDRRendererContextUnbindRunData(ZDRRendererContext* context);
void ZDRRendererContextForgetRunData(ZDRRendererContext* context); // deletes what holds them

// Buffers. A source that has fewer values than there are vertices is filled up.
HBRef<ZDRBufferObject> ZDRRendererContextCreateBufferObjectForMeshSource(
    ZDRRendererContext* context, ZDRMeshSource* source, int64_t vertexCount = 0);
HBRef<ZDRBufferObject> ZDRRendererContextCreateBufferObjectForMeshElement(
    ZDRRendererContext* context, ZDRMeshElement* element);
HBRef<ZDRBufferObject> ZDRRendererContextAllocateBufferObject(
    ZDRRendererContext* context, ZDRBufferObjectTarget target, uint32_t size);
void ZDRRendererContextUploadMeshSourceToBufferObject(
    ZDRRendererContext* context, ZDRMeshSource* source, ZDRBufferObject* buffer);
void ZDRRendererContextUploadMeshElementToBufferObject(
    ZDRRendererContext* context, ZDRMeshElement* element, ZDRBufferObject* buffer);
void ZDRRendererContextDeleteBufferObject(ZDRRendererContext* context, ZDRBufferObject* buffer);

// What the bound program needs of a surface and of the lights. The table keeps the textures that
// are bound until the profile is unbound; the opacity is that of the node.
void ZDRRendererContextBindProfile(ZDRRendererContext* context, ZDRResourceManager* manager,
    ZDREffectProfile* profile, ZDRTextureUnitTable* table, bool doubleSided, bool constantAlpha,
    float opacity);
void ZDRRendererContextUnbindProfile(
    ZDRRendererContext* context, const ZDREffectProfile* profile, ZDRTextureUnitTable* table);
// The second one leaves the textures bound, for the next profile to take their place.
void ZDRRendererContextBindCommonProfile(ZDRRendererContext* context, ZDRResourceManager* manager,
    ZDREffectCommonProfile* profile, ZDRTextureUnitTable* table, bool constantAlpha, float opacity);
void ZDRRendererContextUnbindCommonProfile(
    ZDRRendererContext* context, const ZDREffectCommonProfile* profile, ZDRTextureUnitTable* table);
// The matrix leads from the light's space to that of the eye; spots need its inverse, too. An index
// from 8 on does nothing.
void ZDRRendererContextSetLight(ZDRRendererContext* context, ZDRLight* light,
    const ZDRMatrix4x4& lightMatrix, const ZDRMatrix4x4* inverseLightMatrix, int32_t index,
    ZDRResourceManager* manager);

// Framebuffers. Makes what the record describes. False, after an error log, when GL can't draw into
// it; it is to be deleted all the same.
bool ZDRRendererContextSetupFramebuffer(ZDRRendererContext* context, ZDRFramebuffer* framebuffer);
void ZDRRendererContextDeleteFramebuffer(ZDRRendererContext* context, ZDRFramebuffer* framebuffer);
// And lets go of it. There may be none.
void ZDRRendererContextDropFramebuffer(
    ZDRRendererContext* context, HBRef<ZDRFramebuffer>& framebuffer);
// They nest over the one that was bound before the first. The viewport is all of the framebuffer,
// and after it what it was before.
void ZDRRendererContextBindFramebuffer(ZDRRendererContext* context, ZDRFramebuffer* framebuffer);
void ZDRRendererContextUnbindFramebuffer(ZDRRendererContext* context);
// Makes all colours 0, and depths 1 if it has them. GL keeps the colour that the scene is cleared
// with.
void ZDRRendererContextClearFramebuffer(ZDRRendererContext* context);
// Copies colour and depth, samples merged. The rectangle is (x0, y0, x1, y1), by default the whole
// destination. Leaves the two framebuffers bound for reading and drawing.
void ZDRRendererContextResolveFramebuffer(ZDRRendererContext* context, ZDRFramebuffer* destination,
    ZDRFramebuffer* source, const ZDRVector4* rectangle = nullptr);

// Statistics. A frame is reset, drawn and finished; a copy also resets.
void ZDRRendererContextResetStats(ZDRRendererContext* context);
void ZDRRendererContextFinishStats(ZDRRendererContext* context);
void ZDRRendererContextCopyStats(ZDRRendererContext* context, ZDRRendererContextStats* copy);
void ZDRRendererContextLogStats(const ZDRRendererContext* context);
void ZDRRenderContextSetBackBufferSize(ZDRRendererContext* context, double width, double height);
