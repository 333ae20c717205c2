/*
 * Prepares floors for drawing and supplies their uniforms while they are drawn. For each floor
 * node a small group of passes is made, whose first step keeps the floor's modifiers up to date
 * and, if the floor reflects, receives colour and depth of a mirror pass as inputs. Later, when
 * the scene draws the floor, the modifiers' hooks search the main pass for that step and bind its
 * textures. The step is thus the link between the two phases: it has to stay first in its group
 * and keep its node as input.
 */
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRPointOfView.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/Engine/FX/ZDRFXContext.h"
#include "ZandorRuntime/Engine/FX/ZDRFXRenderGraph.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXEffectPasses.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXRenderPassNodeTree.h"
#include "ZandorRuntime/Engine/FX/shaders/ZDRShaderTexts.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRFXUniforms.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRTexture.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"
#include "ZandorRuntime/Engine/ZDREnginePipeline.h"
#include "ZandorRuntime/Engine/ZDRQuentaEngine.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgram.h"
#include "ZandorRuntime/FX/ZDRShaderModifier.h"
#include "ZandorRuntime/Primitives/ZDRFloor.h"

#include <algorithm>

// Floors are drawn with the scene. Modifiers of the engine's own stretch the square that they are
// under all that is in view, and mix in a picture of the mirrored scene, which is drawn before.

enum : int64_t {
    // Colour and depth must stay neighbours, in this order: bindReflection counts from the first
    // to the second along with the texture unit.
    kReflectionColor = 139,
    kReflectionDepth,
    kViewport,
    kReflectivity,
    kJitter,
    kInverseOfMirror,
    kPlane,
    kFallOffStart,
    kFallOff,
    kSphere,
    kNormal,
    kTangent,
};

// Shared by both kinds of modifier, which is why it names the uniforms of both. Its address is
// also the mark by which makeModifiers tells the engine's modifiers from those of the application.
static void assignUniforms(ZDRShaderModifier*, ZDRFXGLSLProgram* program)
{
    static constexpr struct {
        HBString* name;
        int64_t index;
    } kUniforms[] = {{"u_floorReflectionColor"_hb, kReflectionColor},
        {"u_floorReflectionDepth"_hb, kReflectionDepth}, {"u_floor_viewport"_hb, kViewport},
        {"u_floorReflectivity"_hb, kReflectivity}, {"u_floorJitter"_hb, kJitter},
        {"u_floorMVP_i"_hb, kInverseOfMirror}, {"u_floorPlane"_hb, kPlane},
        {"u_floorFallOffStart"_hb, kFallOffStart}, {"u_floorFallOff"_hb, kFallOff},
        {"u_floorSphere"_hb, kSphere}, {"u_floorNormal"_hb, kNormal},
        {"u_floorTangent"_hb, kTangent}};
    for (auto [name, index] : kUniforms)
        ZDRFXGLSLProgramSetUniformIndex(program, name, index);
}

// The extent

static ZDRVector4 tangentOf(const ZDRVector3& up)
{
    // Gives a direction at right angles to an up vector that lies on one of the axes: up along y
    // or z leads to x, up along x leads to minus y. The sign follows that of up.
    if (up.y != 0)
        return {up.y, 0, 0, 1};
    return up.z != 0 ? ZDRVector4{up.z, 0, 0, 1} : ZDRVector4{0, -up.x, 0, 1};
}

// Of what is in view, the greatest distance from the eye.
static double getReach(ZDREngineContext* context, const ZDRMatrix4x4& eyeMatrix)
{
    ZDRVector4 viewport = ZDRRendererContextGetViewport(context->rendererContext);
    ZDRNode* eye = ZDRQuentaEngineGetEye(context);
    ZDRMatrix4x4 projection, inverse = kZDRMatrix4x4Identity;
    // Without an eye or a projection the reach is 0, and so is the radius that bindExtent derives
    // from it.
    if (!eye
        || !ZDRNodeGetProjectionMatrix(eye, &viewport, context->fitsZRange, context->scene, nullptr,
            &projection, nullptr, nullptr))
        return 0;
    ZDRMatrix4x4Invert(projection, &inverse);
    double reach = 0;
    // The corners of the far plane suffice, as the near ones are closer to the eye.
    for (ZDRVector3 corner : {ZDRVector3{-1, -1, 1}, {1, -1, 1}, {-1, 1, 1}, {1, 1, 1}}) {
        ZDRMatrix4x4Project(inverse, corner, &corner);
        // Turned and scaled but not moved, so the vector still starts at the eye and its length is
        // the distance wanted.
        ZDRVector3RotateAndScale(corner, eyeMatrix, &corner);
        reach = std::max(reach, ZDRVector3Length(corner));
    }
    return reach;
}

// The mesh is in the node's own space, as the eye above it is, also one in a mirror.
static void bindExtent(ZDRShaderModifier*, ZDREngineContext* context, HBObject*)
{
    ZDRRendererContext* renderer = context->rendererContext;
    const ZDRMatrix4x4& model = ZDRRendererContextGetMatrix4x4(renderer, kZDRTransformStackModel);
    ZDRMatrix4x4 eyeMatrix = kZDRMatrix4x4Identity, intoNode = kZDRMatrix4x4Identity;
    // The view matrix leads from the world to the eye; its inverse holds the eye's place in the
    // world.
    ZDRMatrix4x4Invert(
        ZDRRendererContextGetMatrix4x4(renderer, kZDRTransformStackView), &eyeMatrix);
    ZDRMatrix4x4Invert(model, &intoNode);

    ZDRVector3 up, eye, along, across;
    ZDRSceneGetUpAxis(context->scene, &up);
    ZDRMatrix4x4GetTranslation(eyeMatrix, &eye);
    ZDRVector3MultMatrix4x4(eye, intoNode, &eye);
    ZDRVector4 tangent = tangentOf(up);
    ZDRVector3 axis{tangent.x, tangent.y, tangent.z};
    ZDRVector3CrossProduct(axis, up, &across);
    ZDRVector3RotateAndScale(axis, model, &along);
    ZDRVector3RotateAndScale(across, model, &across);
    // The reach is measured in the world, the radius in the node's units. Dividing by the smaller
    // of the two scales makes it large enough both ways: a reach of 1000 with scales 2 and 4 gives
    // 500, which covers 1000 one way and 2000 the other.
    double scale = std::min(ZDRVector3Length(along), ZDRVector3Length(across));

    // The point of the floor straight under the eye, on the plane through the node's origin: with
    // y up, an eye at 3, 5, 7 gives 3, 0, 7.
    ZDRVector3 center = eye - up * ZDRVector3Dot(eye, up);
    // A node scaled to nothing gets radius 0 instead of a division by zero.
    double radius = scale > 0 ? getReach(context, eyeMatrix) / scale : 0;
    ZDRFXUniforms uniforms{renderer, renderer->programObject};
    uniforms.set(kSphere, ZDRVector4{center.x, center.y, center.z, radius});
    uniforms.set(kNormal, up);
    uniforms.set(kTangent, tangent);
}

// The reflection

static ZDRNode* floorNodeOf(const ZDRFXRenderPass* step)
{
    return HBCast<ZDRNode>(ZDRFXRenderPassGetInput(step, kZDRFXRenderPassFloorNode));
}

// The step below that belongs to the floor that is being drawn. Nodes can share a floor. In the
// mirror of another one it reflects nothing.
static ZDRFXRenderPass* findStep(const ZDREngineContext* context, const HBObject* floor)
{
    const ZDRFXContext* fxContext = context->fxContext;
    const ZDRFXRenderPass* mainPass = fxContext ? fxContext->mainPass.get() : nullptr;
    // While a mirror is being drawn no step is returned, so the floor's reflectivity is set to 0.
    if (!mainPass || !mainPass->subPasses || fxContext->mirrorNode)
        return nullptr;
    const ZDRMatrix4x4& place =
        ZDRRendererContextGetMatrix4x4(context->rendererContext, kZDRTransformStackModel);
    for (ZDRFXRenderPass* group : HBEach<ZDRFXRenderPass>(mainPass->subPasses)) {
        // Relies on the order in which ZDRFXRenderPassCreateFloorPass adds the passes of a group.
        auto step = group->subPasses ? group->subPasses->at<ZDRFXRenderPass>(0) : nullptr;
        ZDRNode* node = step ? floorNodeOf(step) : nullptr;
        // The geometry alone isn't enough when nodes share it, so the node must also stand where
        // the current model matrix puts it. The matrices are compared for equality, which holds as
        // long as both come from the same world matrix.
        if (node && node->geometry == floor && ZDRNodeGetWorldMatrix(node) == place)
            return step;
    }
    return nullptr;
}

// Colour and depth of the mirrored scene, on the last units: materials fill the first ones.
template <class Block>
static void forEachTexture(
    const ZDRFXRenderPass* step, const ZDRRendererContext* renderer, Block&& block)
{
    // With 16 units, colour goes to 14 and depth to 15. The block runs for both even without a
    // step, then with a null texture, so that callers can still set the samplers.
    int32_t unit = renderer->maxTextureUnits - 2;
    for (const HBString* slot : {kZDRFramebufferColorSlot0Key, kZDRFramebufferDepthSlot0Key}) {
        auto texture = step ? HBCast<ZDRTexture>(ZDRFXRenderPassGetInput(step, slot)) : nullptr;
        block(texture, unit++);
    }
}

static void bindFallOff(
    const ZDRFXUniforms& uniforms, ZDREngineContext* context, const ZDRFloor* floor, ZDRNode* node)
{
    ZDRNode* eye = ZDRQuentaEngineGetEye(context);
    ZDRVector4 viewport = ZDRRendererContextGetViewport(uniforms.renderer);
    ZDRMatrix4x4 matrix, inverse = kZDRMatrix4x4Identity;
    // Leaves the fall-off uniforms as they are when no matrix for the mirrored view can be had.
    if (!eye || !ZDRQuentaEngineGetViewProjection(context, eye, node, viewport, &matrix))
        return;
    ZDRMatrix4x4Invert(matrix, &inverse);
    ZDRVector3 up;
    ZDRPlane plane;
    ZDRSceneGetUpAxis(context->scene, &up);
    ZDRComputeMirrorPlane(node, up, &plane);
    // Start 2 and end 10 give a range of 8. An end that isn't behind the start gives no usable
    // length, and 1 is passed in its place.
    float range = floor->reflectionFallOffEnd - floor->reflectionFallOffStart;
    uniforms.set(kInverseOfMirror, inverse);
    uniforms.set(kPlane, ZDRVector4{plane.a, plane.b, plane.c, plane.d});
    uniforms.set(kFallOffStart, floor->reflectionFallOffStart);
    uniforms.set(kFallOff, range > 0 ? range : 1);
}

static void bindReflection(ZDRShaderModifier*, ZDREngineContext* context, HBObject* object)
{
    auto floor = static_cast<ZDRFloor*>(object);
    ZDRRendererContext* renderer = context->rendererContext;
    ZDRFXUniforms uniforms{renderer, renderer->programObject};
    const ZDRFXRenderPass* step = findStep(context, floor);
    bool isThere = true;
    forEachTexture(step, renderer, [&](const HBRef<ZDRTexture>& texture, int32_t unit) {
        // With 16 units, unit 14 gives index 139 and unit 15 gives 140.
        int64_t index = kReflectionColor + unit - (renderer->maxTextureUnits - 2);
        uniforms.set(index, unit);
        if (texture)
            ZDRRendererContextBindTexture(
                renderer, texture, ZDRTextureSamplerBilinearNoAnisotropy(), nullptr, unit);
        isThere &= texture != nullptr;
    });
    // If either texture is missing, the floor is drawn without a reflection, although its program
    // still has the code for it.
    uniforms.set(kReflectivity, isThere ? floor->reflectivity : 0);
    uniforms.set(kJitter, floor->reflectionJittering);
    uniforms.set(kViewport, ZDRRendererContextGetViewport(renderer));
    // The index is -1 in a program without this uniform, as the modifier made without a fall-off
    // doesn't ask for it; the matrices are then not worth computing. The step can't be null here,
    // since both textures came from it.
    if (isThere && uniforms.at(kInverseOfMirror) != -1)
        bindFallOff(uniforms, context, floor, floorNodeOf(step));
}

static void unbindReflection(ZDRShaderModifier*, ZDREngineContext* context, HBObject* floor)
{
    // Searches for the step again, so the model matrix and the main pass must still be those of
    // the binding; otherwise other textures would be named.
    forEachTexture(findStep(context, floor), context->rendererContext,
        [context](const HBRef<ZDRTexture>& texture, int32_t unit) {
            ZDRRendererContextUnbindTexture(context->rendererContext, texture, unit);
        });
}

// The modifiers

static constexpr ZDRShaderModifierHooks kExtentHooks{assignUniforms, bindExtent, nullptr};
static constexpr ZDRShaderModifierHooks kReflectionHooks{
    assignUniforms, bindReflection, unbindReflection};

static ZDRShaderModifier* extentModifier(bool isTransparent)
{
    auto make = [](uint16_t flags) {
        return ZDRShaderModifierCreateWithComponents(
            ZDRGetTextResourceWithName("FloorGeomImpl.glsl"_hb),
            ZDRGetTextResourceWithName("FloorGeomDecl.glsl"_hb), nullptr, nullptr,
            kZDRShaderModifierGeometry, &kExtentHooks, flags)
            .leak();
    };
    // Made at the first call and never released. Handing out the same objects every time lets
    // updateModifiers see that nothing has changed.
    static ZDRShaderModifier* const modifiers[] = {make(0), make(kZDRShaderModifierTransparent)};
    return modifiers[isTransparent];
}

static ZDRShaderModifier* reflectionModifier(bool fades)
{
    auto make = [](HBDictionary* defines) {
        return ZDRShaderModifierCreateWithComponents(
            ZDRGetTextResourceWithName("FloorImpl.glsl"_hb),
            ZDRGetTextResourceWithName("FloorDecl.glsl"_hb), defines, nullptr,
            kZDRShaderModifierFragment, &kReflectionHooks, 0)
            .leak();
    };
    // The two differ in one define, which turns on the fall-off in the shader text.
    static ZDRShaderModifier* const modifiers[] = {
        make(nullptr), make(HBDictionaryCreate({{"USE_FALLOFF"_hb, ""_hb}}).get())};
    return modifiers[fades];
}

static bool isTransparent(ZDRNode* node)
{
    ZDRMaterial* material = ZDRGeometryGetMaterialAtIndex(node->geometry, 0);
    const ZDREffectCommonProfile* profile =
        material ? ZDRMaterialGetCommonProfile(material) : nullptr;
    // The node's opacity in the world times that of its first material, which counts as 1 if there
    // is no material or profile. An opacity of 0.5 with a transparency of 1 gives 0.5, so the
    // floor is transparent.
    return ZDRNodeGetWorldAlpha(node) * (profile ? profile->transparency : 1) < 1;
}

// The engine's modifiers as the floor needs them now, and behind them those of the application,
// which may have replaced them.
static HBRef<HBArray> makeModifiers(ZDRNode* node)
{
    auto floor = static_cast<ZDRFloor*>(node->geometry.get());
    auto modifiers = HBMutableArrayCreate();
    modifiers->append(extentModifier(isTransparent(node)));
    if (floor->reflectivity > 0)
        modifiers->append(reflectionModifier(floor->reflectionFallOffEnd != 0));
    if (const HBArray* all = ZDREntityGetShaderModifiers(floor)) {
        for (ZDRShaderModifier* modifier : HBEach<ZDRShaderModifier>(all)) {
            // Leaves out the engine's earlier modifiers, which would otherwise pile up with each
            // update. If the reflectivity drops to 0, extent, reflection and one of the
            // application's become extent and the application's.
            if (modifier->hooks.assignUniforms != assignUniforms)
                modifiers->append(modifier);
        }
    }
    return modifiers;
}

static void updateModifiers(ZDRNode* node)
{
    auto modifiers = makeModifiers(node);
    HBArray* present = ZDREntityGetShaderModifiers(node->geometry);
    // Runs for each execution of the step, so an unchanged list must not be set again.
    if (ZDREqual(present, modifiers))
        return;
    ZDREntitySetShaderModifiers(node->geometry, modifiers);
    // The queue is applied at once, so that the new modifiers are in force when the floor is drawn
    // after this step.
    if (auto scene = ZDRGetScene(node))
        ZDREnginePipelineApplyNotificationQueue(ZDRSceneGetEnginePipeline(scene));
}

// The passes

static bool execute(ZDRFXRenderPass* pass, ZDREngineContext*, double)
{
    ZDRNode* node = floorNodeOf(pass);
    // The node's geometry may have been replaced since the pass was made, and the casts in
    // makeModifiers need a floor. The step itself draws nothing.
    if (!node || !ZDRNodeGetFloor(node))
        return false;
    updateModifiers(node);
    return true;
}

static constexpr ZDRFXRenderPassCallbacks kFloorCallbacks{.execute = execute};

HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateFloorPass(
    ZDRFXRenderGraph* graph, ZDRNode* floorNode, uint32_t sampleCount, ZDRFXRenderPass** mirrorPass)
{
    *mirrorPass = nullptr;
    updateModifiers(floorNode); // also for frames without further passes
    auto group = ZDRFXRenderPassCreateWithName("FLOOR group"_hb, nullptr);
    auto step = ZDRFXRenderPassCreateWithName("FLOOR: prepare plane"_hb, &kFloorCallbacks);
    ZDRFXRenderPassSetInput(step, kZDRFXRenderPassFloorNode, floorNode);
    ZDRFXRenderPassAddSubPass(group, step);
    // Without a mirror pass the step has no textures, and mirrorPass stays null to tell the caller
    // so.
    if (ZDRFloorGetReflectivity(static_cast<ZDRFloor*>(ZDRNodeGetFloor(floorNode))) == 0)
        return group;
    auto mirror = ZDRFXRenderPassCreateWithName(
        "FLOOR: Render mirrored mesh"_hb, &kZDRFXRenderPassNodeTreeCallbacks);
    ZDRFXRenderPassSetInput(mirror, kZDRFXRenderPassMirrorNode, floorNode);
    ZDRFXRenderPassSetSampleCount(mirror, sampleCount);
    // The mirror's pictures become inputs of the step, where forEachTexture looks for them. The
    // mirror pass isn't put into the group but handed to the caller.
    for (HBString* slot : {kZDRFramebufferColorSlot0Key, kZDRFramebufferDepthSlot0Key})
        ZDRFXRenderGraphAddConnexion(graph, step, slot, mirror, slot);
    *mirrorPass = mirror;
    return group;
}
