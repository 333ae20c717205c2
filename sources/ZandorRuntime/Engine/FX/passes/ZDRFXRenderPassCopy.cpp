/*
 * Draws a rectangle over the viewport through a built-in program that reads up to four input
 * textures. Setup chooses the program from the pass's inputs and gives its uniforms fixed numbers;
 * at each execution the shared drawing function collects the textures, binds them, sets uniforms
 * and draws. That function also takes a sampler and a callback, so that other passes can draw with
 * programs of their own. The pass's inputs serve as its memory too: the program, a texture made
 * from an image and the plane are stored there and found again by the next draw.
 */
#include "ZandorRuntime/Engine/FX/passes/ZDRFXRenderPassCopy.h"

#include "Host/Base/HBNumber.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/Engine/FX/ZDRFXContext.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRFXUniforms.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRResourceManager.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgram.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Primitives/ZDRPlaneMesh.h"

#include <algorithm>

// The fixed numbers of the programs' uniforms. The sampler of unit i is i + 1.
enum : int64_t { kPixelSize = 5, kInversePixelSize = 6, kFactor = 7 };

// A name given as input wins over an operation. Without either the pass is a plain copy.
// Operations are compared by address, so they have to be the shared constants; an object that is
// neither add nor multiply selects the program with the factor.
static HBString* programNameOf(const ZDRFXRenderPass* pass)
{
    if (HBObject* name = ZDRFXRenderPassGetInput(pass, kZDRFXRenderPassProgramNameKey))
        return static_cast<HBString*>(name);
    HBObject* operation = ZDRFXRenderPassGetInput(pass, kZDRFXRenderPassCombineRGBParameter);
    if (!operation)
        return "CopyTexture2D"_hb;
    return operation == kZDRFXRenderPassOperationAdd ? "Add2Texture2D"_hb
        : operation == kZDRFXRenderPassOperationMult ? "Mult2Texture2D"_hb
                                                     : "MultTexture2D_float"_hb;
}

static void setup(ZDRFXRenderPass* pass, ZDREngineContext*)
{
    // Index 4 belongs to the sampler of unit 3, which has no name here; the other uniforms
    // therefore begin at 5.
    static constexpr struct {
        HBString* name;
        int64_t index;
    } kUniforms[] = {{"textureSampler0"_hb, 1}, {"textureSampler1"_hb, 2},
        {"textureSampler2"_hb, 3}, {"u_pixelSize"_hb, kPixelSize},
        {"u_invPixelSize"_hb, kInversePixelSize}, {"factor"_hb, kFactor}};
    auto program = ZDRFXGLSLProgramCreateWithName(programNameOf(pass));
    // Drawing reads the program back from this input, and gives up with a log if it finds none.
    ZDRFXRenderPassSetInput(pass, kZDRFXRenderPassProgramKey, program);
    if (!program)
        return;
    for (auto [name, index] : kUniforms)
        ZDRFXGLSLProgramSetUniformIndex(program, name, index);
}

static void setPixelSize(ZDRFXRenderPass*, ZDREngineContext* context, const ZDRFXUniforms& uniforms)
{
    const ZDRFXContext* fxContext = ZDREngineContextGetFXContext(context);
    ZDRVector2 size{fxContext->viewportWidth, fxContext->viewportHeight};
    uniforms.set(kPixelSize, size);
    // The lower limit of 1 avoids a division by zero for an empty viewport. 800 by 600 gives
    // 0.00125 and about 0.00167.
    uniforms.set(
        kInversePixelSize, ZDRVector2{1 / std::max(1.0, size.x), 1 / std::max(1.0, size.y)});
}

static bool execute(ZDRFXRenderPass* pass, ZDREngineContext* context, double)
{
    return ZDRFXRenderPassDrawFullScreenQuad(pass, context, nullptr, setPixelSize);
}

static HBRef<HBArray> copyRequiredOutputTargetSlots(ZDRFXRenderPass*)
{
    return HBArrayCreate({kZDRFramebufferColorSlot0Key});
}

static ZDRRenderBufferType renderBufferTypeForSlot(ZDRFXRenderPass* pass, HBString*)
{
    // Colour goes before depth, as in findTextures, so that the type of the target agrees with the
    // texture that is read. With neither input it is colour.
    bool copiesDepth = !ZDRFXRenderPassGetInput(pass, kZDRFramebufferColorSlot0Key)
        && ZDRFXRenderPassGetInput(pass, kZDRFramebufferDepthSlot0Key);
    return copiesDepth ? kZDRRenderBufferTypeDepth : kZDRRenderBufferTypeColor;
}

constinit const ZDRFXRenderPassCallbacks kZDRFXRenderPassCopyCallbacks{
    .execute = execute,
    .setup = setup,
    .copyRequiredOutputTargetSlots = copyRequiredOutputTargetSlots,
    .renderBufferTypeForSlot = renderBufferTypeForSlot,
};

// Drawing

static constexpr int kTextureCount = 4;

namespace {

// Holds references for the whole draw, since the textures bound at its start are named again when
// they are unbound at its end.
struct Textures {
    HBRef<ZDRTexture> units[kTextureCount]; // null where there is none
};

} // namespace

static HBRef<ZDRTexture> textureOf(const ZDRFXRenderPass* pass, const HBString* input)
{
    return HBCast<ZDRTexture>(ZDRFXRenderPassGetInput(pass, input));
}

// An image can take the place of the second texture.
static HBRef<ZDRTexture> textureOfImage(ZDRFXRenderPass* pass, ZDREngineContext* context)
{
    auto image = HBCast<ZDRImage>(ZDRFXRenderPassGetInput(pass, "image1"_hb));
    if (!image)
        return textureOf(pass, kZDRFramebufferColorSlot1Key);
    // The texture made from the image is kept as an input, and later draws take it from there
    // without asking for the image again.
    auto texture = textureOf(pass, "texture1"_hb);
    if (!texture) {
        texture = ZDREngineContextGetResidentImage(context, image, ZDRTextureSamplerNearest());
        ZDRFXRenderPassSetInput(pass, "texture1"_hb, texture);
    }
    return texture;
}

static Textures findTextures(ZDRFXRenderPass* pass, ZDREngineContext* context)
{
    // Unit 1 stays empty at first: it may need an image to be made resident, which is worth doing
    // only once unit 0 is known to have a texture.
    Textures textures{{textureOf(pass, kZDRFramebufferColorSlot0Key), nullptr,
        textureOf(pass, kZDRFramebufferColorSlot2Key),
        textureOf(pass, kZDRFramebufferColorSlot3Key)}};
    if (!textures.units[0])
        textures.units[0] = textureOf(pass, kZDRFramebufferDepthSlot0Key);
    if (textures.units[0])
        textures.units[1] = textureOfImage(pass, context);
    return textures;
}

// Texels and pixels coincide only if both sizes agree and the pass isn't scaled. In a viewport of
// 800 by 600, a texture of 800 by 600 is read by the nearest texel, one of 200 by 150 is
// interpolated.
static ZDRTextureSampler* samplerFor(
    const ZDRTexture* texture, const ZDRFXRenderPass* pass, const ZDRFXContext* fxContext)
{
    bool fits = texture->width == fxContext->viewportWidth
        && texture->height == fxContext->viewportHeight && ZDRFXRenderPassGetScaleFactor(pass) == 1;
    return fits ? ZDRTextureSamplerNearest() : ZDRTextureSamplerBilinearNoAnisotropy();
}

static void bindTextures(ZDRFXRenderPass* pass, ZDREngineContext* context, const Textures& textures,
    ZDRTextureSampler* sampler, const ZDRFXUniforms& uniforms)
{
    const ZDRFXContext* fxContext = ZDREngineContextGetFXContext(context);
    for (int32_t unit = 0; unit < kTextureCount; unit++) {
        ZDRTexture* texture = textures.units[unit];
        // A gap doesn't move the others up: with inputs 0 and 2 alone, units 0 and 2 are bound,
        // and their samplers are uniforms 1 and 3.
        if (!texture)
            continue;
        ZDRRendererContextBindTexture(uniforms.renderer, texture,
            sampler ? sampler : samplerFor(texture, pass, fxContext), nullptr, unit);
        uniforms.setUnit(unit + 1, unit);
    }
}

static void drawQuad(ZDRFXRenderPass* pass, ZDREngineContext* context)
{
    // A plane given as input is used as it is. Otherwise one is made at the first draw and stored
    // under the same key for the next ones.
    auto plane = HBCast<ZDRGeometry>(ZDRFXRenderPassGetInput(pass, "plan"_hb));
    HBRef<ZDRGeometry> made;
    if (!plane) {
        made = ZDRGeometryCreate();
        ZDRGeometrySetMesh(
            made, ZDRMeshCreatePlane(kZDRMeshElementTriangles, 1, 1, 0, 2, -2, 0).get());
        ZDRFXRenderPassSetInput(pass, "plan"_hb, made);
        plane = made;
    }
    ZDRRendererContext* rendererContext = ZDREngineContextGetRendererContext(context);
    ZDRResourceManager* manager = ZDREngineContextGetResourceManager(context);
    ZDRMesh* mesh = ZDRGeometryGetMesh(plane);
    // One element is drawn, so a plane from outside must have all its faces in its first element.
    ZDRMeshElement* element = ZDRMeshGetElementAtIndex(mesh, 0);
    ZDRRendererContextBindMesh(rendererContext, manager, mesh);
    ZDRRendererContextBindMeshElement(rendererContext, manager, element);
    ZDRRendererContextRenderResidentMeshElement(rendererContext, element);
}

// Textures, program and program object are checked before the first state is changed, so the early
// returns have nothing to restore. After that, whatever is switched or bound has to be undone at
// the end.
bool ZDRFXRenderPassDrawFullScreenQuad(ZDRFXRenderPass* pass, ZDREngineContext* context,
    ZDRTextureSampler* sampler, ZDRFXRenderPassUniformsFunction setUniforms)
{
    Textures textures = findTextures(pass, context);
    if (!textures.units[0]) {
        ZDRLogErr("Copy pass %@: no input color target", pass);
        return false;
    }
    auto program = HBCast<ZDRFXProgram>(ZDRFXRenderPassGetInput(pass, kZDRFXRenderPassProgramKey));
    if (!program) {
        ZDRLogErr("Copy pass %@: no program", pass);
        return false;
    }
    ZDRRendererContext* rendererContext = ZDREngineContextGetRendererContext(context);
    auto object = HBCast<ZDRFXGLSLProgramObject>(ZDRResourceManagerMakeProgramResident(
        ZDREngineContextGetResourceManager(context), program, rendererContext));
    if (!object) {
        ZDRLogErr("Copy pass %@: no program object", pass);
        return false;
    }

    // Remembered because the caller may have had either one on or off; both are put back after the
    // draw.
    bool testsDepth = ZDRRendererContextIsEnabled(rendererContext, kZDRCapabilityDepthTest);
    bool cullsFaces = ZDRRendererContextIsEnabled(rendererContext, kZDRCapabilityFaceCulling);
    // The rectangle has to reach every pixel, whatever the depth buffer holds and whichever way
    // its triangles are wound.
    ZDRRendererContextSetEnable(rendererContext, kZDRCapabilityDepthTest, false);
    ZDRRendererContextSetEnable(rendererContext, kZDRCapabilityFaceCulling, false);
    ZDRRendererContextBindProgramObject(rendererContext, object);
    ZDRFXUniforms uniforms{rendererContext, object};
    bindTextures(pass, context, textures, sampler, uniforms);
    HBObject* factor = ZDRFXRenderPassGetInput(pass, kZDRFXRenderPassCombineFactor);
    if (auto number = HBCast<HBNumber>(factor))
        uniforms.set(kFactor, float(number->doubleValue()));
    // Called last before drawing, with the program bound, so that a value it sets at an index used
    // above replaces the earlier one.
    if (setUniforms)
        setUniforms(pass, context, uniforms);
    drawQuad(pass, context);

    ZDRRendererContextSetEnable(rendererContext, kZDRCapabilityDepthTest, testsDepth);
    ZDRRendererContextSetEnable(rendererContext, kZDRCapabilityFaceCulling, cullsFaces);
    ZDRRendererContextUnbindProgramObject(rendererContext);
    for (int32_t unit = 0; unit < kTextureCount; unit++)
        ZDRRendererContextUnbindTexture(rendererContext, textures.units[unit], unit);
    return true;
}
