// What is seen behind the scene.

#include "ZandorRuntime/Core/ZDREffectSlot.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/Core/ZDRTransforms.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRFXUniforms.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRResourceManager.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgram.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgramObject.h"
#include "ZandorRuntime/Primitives/ZDRPlaneMesh.h"

// Meshes

ZDRMesh* ZDREngineContextGetQuadMesh(ZDREngineContext* context)
{
    if (!context->quadMesh)
        context->quadMesh = ZDRMeshCreatePlane(kZDRMeshElementTriangles, 1, 1, 0, 2, -2, 0);
    return context->quadMesh;
}

static HBRef<ZDRMesh> makeCube()
{
    // Corners 0 to 3 are the bottom, at y = -1, and 4 to 7 lie above them in the same order:
    // corner 1 is (1, -1, 1), corner 5 is (1, 1, 1).
    static constexpr float corners[] = {
        -1, -1, 1, 1, -1, 1, 1, -1, -1, -1, -1, -1, -1, 1, 1, 1, 1, 1, 1, 1, -1, -1, 1, -1};
    // Two triangles a face: bottom, top, z = 1, x = 1, z = -1, x = -1. They run counterclockwise
    // seen from outside, so the eye in the middle sees their backs, and culling of back faces
    // would drop them.
    static constexpr uint32_t indexes[] = {0, 2, 1, 0, 3, 2, 7, 5, 6, 7, 4, 5, 4, 1, 5, 4, 0, 1, 5,
        2, 6, 5, 1, 2, 6, 3, 7, 6, 2, 3, 7, 0, 4, 7, 3, 0};
    auto mesh = ZDRMeshCreate();
    auto data = HBDataCreate(corners, sizeof corners);
    ZDRMeshAddSource(
        mesh, ZDRMeshSourceCreate(data, kZDRMeshSemanticVertex, 8, 3, kHBNumberTypeFloat).get());
    ZDRMeshAppendElement(
        mesh, ZDRMeshElementCreateWithIndexes(kZDRMeshElementTriangles, indexes, 2).get());
    return mesh;
}

ZDRMesh* ZDREngineContextGetEnvironmentCubeMesh(ZDREngineContext* context)
{
    if (!context->environmentCubeMesh)
        context->environmentCubeMesh = makeCube();
    return context->environmentCubeMesh;
}

// Drawing

static constexpr int64_t kMatrix = 0, kTexture = 1; // uniforms

// The reference is a field of the context, so each program is made once and its uniform names are
// tied to their indexes once. The matrix has another name in each program but the same index,
// which lets drawPicture fill both alike.
static ZDRFXGLSLProgram* programNamed(
    HBRef<ZDRFXGLSLProgram>& program, HBString* name, HBString* matrixName)
{
    if (!program) {
        program = ZDRFXGLSLProgramCreateWithName(name);
        ZDRFXGLSLProgramSetUniformIndex(program, matrixName, kMatrix);
        ZDRFXGLSLProgramSetUniformIndex(program, "textureSampler0"_hb, kTexture);
    }
    return program;
}

static ZDRMatrix4x4 imageMatrix(const ZDREffectSlot* slot)
{
    return slot->imageTransform ? ZDRTransformsGetMatrix(slot->imageTransform)
                                : kZDRMatrix4x4Identity;
}

// The cube goes where the eye is.
static ZDRMatrix4x4 cubeMatrix(const ZDRRendererContext* renderer, const ZDREffectSlot* slot)
{
    const ZDRMatrix4x4& view = ZDRRendererContextGetMatrix4x4(renderer, kZDRTransformStackView);
    ZDRMatrix4x4 inverseView = kZDRMatrix4x4Identity, place, product, result;
    ZDRMatrix4x4Invert(view, &inverseView);
    ZDRVector3 eye;
    ZDRMatrix4x4GetTranslation(inverseView, &eye);
    ZDRMatrix4x4MakeTranslation(&place, eye);
    // The left matrix applies first: picture transform, move to the eye, view, projection. With
    // the eye at (5, 0, 0) the cube is moved by 5 and the view takes the 5 off again, so the
    // camera's turning shows but not its travel. The two temporaries take turns, so no product is
    // written over a matrix it is read from.
    ZDRMatrix4x4Mult(imageMatrix(slot), place, &result);
    ZDRMatrix4x4Mult(result, view, &product);
    ZDRMatrix4x4Mult(
        product, ZDRRendererContextGetMatrix4x4(renderer, kZDRTransformStackProjection), &result);
    return result;
}

// The slot's own texture goes before its image, and the default sampler stands in for a missing
// one. The reference returned holds the texture until drawPicture has unbound it; null means that
// nothing was bound.
static HBRef<ZDRTexture> bindPicture(ZDREngineContext* context, ZDREffectSlot* slot)
{
    ZDRRendererContext* renderer = context->rendererContext;
    ZDRTextureSampler* sampler =
        slot->textureSampler ? slot->textureSampler.get() : ZDRTextureSamplerGetDefault();
    HBRef<ZDRTexture> texture = slot->texture;
    if (!texture)
        texture = ZDRResourceManagerMakeImageResident(
            context->resourceManager, slot->image, sampler, renderer);
    if (texture)
        ZDRRendererContextBindTexture(renderer, texture, sampler, nullptr, 0);
    return texture;
}

static void drawMesh(ZDREngineContext* context, ZDRMesh* mesh)
{
    ZDRRendererContext* renderer = context->rendererContext;
    ZDRMeshElement* element = ZDRMeshGetElementAtIndex(mesh, 0);
    ZDRRendererContextBindMesh(renderer, context->resourceManager, mesh);
    ZDRRendererContextBindMeshElement(renderer, context->resourceManager, element);
    ZDRRendererContextRenderResidentMeshElement(renderer, element);
}

static void drawPicture(ZDREngineContext* context, ZDREffectSlot* slot, ZDRMesh* mesh,
    ZDRFXGLSLProgram* program, const ZDRMatrix4x4& matrix)
{
    ZDRRendererContext* renderer = context->rendererContext;
    auto resource =
        ZDRResourceManagerMakeProgramResident(context->resourceManager, program, renderer);
    auto object = HBCast<ZDRFXGLSLProgramObject>(resource);
    // The picture is bound only once there is a program, so the early return below leaves no state
    // to undo.
    HBRef<ZDRTexture> texture = object ? bindPicture(context, slot) : nullptr;
    if (!texture)
        return;
    // In GL, no depth test means no depth writes either, so what is drawn later isn't hidden by
    // the background. Both settings are remembered and put back after the draw.
    static constexpr int32_t capabilities[] = {kZDRCapabilityDepthTest, kZDRCapabilityFaceCulling};
    bool wasEnabled[2];
    for (int i = 0; i < 2; i++) {
        wasEnabled[i] = ZDRRendererContextIsEnabled(renderer, capabilities[i]);
        ZDRRendererContextSetEnable(renderer, capabilities[i], false);
    }
    // The program has to be current before its uniforms are set. Unit 0 is where bindPicture has
    // put the texture.
    ZDRRendererContextBindProgramObject(renderer, object);
    ZDRFXUniforms uniforms{renderer, object};
    uniforms.setUnit(kTexture, 0);
    uniforms.set(kMatrix, matrix);
    drawMesh(context, mesh);
    for (int i = 0; i < 2; i++)
        ZDRRendererContextSetEnable(renderer, capabilities[i], wasEnabled[i]);
    ZDRRendererContextUnbindProgramObject(renderer);
    ZDRRendererContextUnbindTexture(renderer, texture, 0);
}

void ZDREngineContextRenderBackgroundMap(ZDREngineContext* context, ZDREffectSlot* slot)
{
    // The image is needed even where the slot brings its own texture, because its type chooses
    // mesh, program and matrix.
    if (!slot->image)
        return;
    switch (ZDRImageGetImageType(slot->image)) {
    case kZDRImageTypeCube:
        drawPicture(context, slot, ZDREngineContextGetEnvironmentCubeMesh(context),
            programNamed(context->cubeBackgroundProgram, "EnvMapCube"_hb, "u_mvp"_hb),
            cubeMatrix(context->rendererContext, slot));
        break;
    case kZDRImageType1D:
    case kZDRImageType2D:
        // Only the image transform is passed here, neither view nor projection.
        drawPicture(context, slot, ZDREngineContextGetQuadMesh(context),
            programNamed(context->flatBackgroundProgram, "EnvMap2D"_hb, "u_textureMatrix"_hb),
            imageMatrix(slot));
        break;
    default:
        break;
    }
}
