/*
 * Frames the drawing of one tree of elements. Beginning copies the contexts into the state,
 * unbinds what was left over and then works out the matrices of the lights; ending unbinds again,
 * turns blending off and gives the gobos back the textures they had. Both go through the reset,
 * which finds the renderer in the state and not in its argument, so a beginning has to come before
 * the first reset.
 */
#include "ZandorRuntime/Engine/ZDRRendererElementState.h"

#include "ZandorRuntime/Core/ZDRLight.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Engine/FX/ZDRFXRenderPass.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"

#include <algorithm>

using State = ZDRRendererElementState;

constinit HBClass kZDRRendererElementStateContextClass{
    .name = "ZDRRendererElementState",
    .create = HBCreateInstance<State>,
};

uint32_t ZDRRendererElementStateGetTypeID()
{
    return ZDRTypeRegister(kZDRRendererElementStateContextClass);
}

HBRef<State> ZDRRendererElementStateCreate()
{
    return HBCreate<State>();
}

int32_t ZDRRendererElementStateGetForcedCullMode(const State* state)
{
    return state->forcedCullMode;
}

void ZDRRendererElementStateSetForcedCullMode(State* state, int32_t mode)
{
    state->forcedCullMode = mode;
}

void ZDRRendererElementStateReset(State* state, ZDREngineContext*)
{
    ZDRRendererContext* renderer = state->rendererContext;
    state->lastElement = nullptr;
    ZDRRendererContextBindReset(renderer, state->resourceManager);
    // Unbinding needs the profile together with its table of textures, so the reference is let go
    // only afterwards.
    if (state->lastCommonProfile)
        ZDRRendererContextUnbindProfile(renderer, state->lastCommonProfile, &state->textures);
    state->lastCommonProfile = nullptr;
    ZDRRendererContextUnbindTextureUnits(renderer);
    ZDRRendererContextUnbindRunData(renderer);
    ZDRRendererContextUnbindProgramObject(renderer);
    state->program = nullptr;
    state->programObject = nullptr;
    // Only a recorded 0 means that depth was switched off through this state; at -1 nothing is
    // known to have been sent, and GL is left as it is.
    if (state->writesDepth == 0)
        ZDRRendererContextSetEnableWriteToDepth(renderer, true);
    if (state->readsDepth == 0)
        ZDRRendererContextSetEnableReadsFromDepth(renderer, true);
    state->writesDepth = state->readsDepth = state->blends = -1;
    // The forced cull mode is forgotten too, so whoever wants one sets it after the beginning of a
    // tree, not before.
    state->doubleSided = state->cullMode = state->forcedCullMode = -1;
    if (renderer->profile != kZDRProfileLegacy)
        return;
    for (int32_t i = 0; i < ZDRRendererContextGetMaxAttributesCount(renderer); i++)
        ZDRRendererContextDisableAttributeAtIndex(renderer, i);
}

// Lights

static ZDRMatrix4x4 makeLightMatrix(const State* state, ZDRNode* node)
{
    ZDRMatrix4x4 matrix;
    ZDRMatrix4x4Mult(ZDRNodeGetWorldMatrix(node), state->view, &matrix);
    // The translation in elements 12 to 14 gives way to the turned z axis: with identity matrices
    // they become 0, 0, 1.
    if (ZDRNodeGetLight(node)->type == kZDRLightTypeDirectional) {
        ZDRVector3 direction; // that the light comes from, in place of a position
        ZDRVector3Rotate({0, 0, 1}, matrix, &direction);
        std::copy_n(&direction.x, 3, matrix.m + 12);
    }
    return matrix;
}

// What the application draws for the light to project.
static void updateGobo(State* state, const ZDRNode* node, int64_t index)
{
    ZDREffectSlot* gobo = ZDRNodeGetLight(node)->gobo;
    if (!gobo || !gobo->imageProxy)
        return;
    // Held before the proxy runs, since what it draws may replace the texture of the slot; the end
    // of the tree puts this one back.
    state->goboTextures[index] = gobo->texture;
    ZDRRendererContextExecuteSlotTextureProxy(
        state->rendererContext, state->resourceManager, state->engineContext, gobo);
}

template <class Block> static void forEachLight(const State* state, Block&& block)
{
    int64_t count = state->lights ? state->lights->count() : 0;
    // The index is the place in the array, so a node without a light leaves a gap: light, none,
    // light use 0 and 2. Nodes from the ninth on are left out.
    for (int64_t i = 0; i < std::min(count, kZDRMaximumLightCount); i++) {
        auto node = static_cast<ZDRNode*>(state->lights->at(i));
        if (ZDRNodeGetLight(node))
            block(node, i);
    }
}

// The beginning and end of a tree

static void readPass(State* state, ZDRFXRenderPass* pass)
{
    state->pass = pass;
    state->passHasConstantAlpha = !pass || pass->hasConstantAlpha;
    auto material = pass && pass->inputs
        ? pass->inputs->get<ZDRMaterial>(kZDRFXRenderPassMaterialKey)
        : nullptr;
    state->passProfile = material ? ZDRMaterialGetPreferredProfile(material) : nullptr;
}

void ZDRRendererElementStateBeginProcessing(
    State* state, ZDRFXRenderPass* pass, ZDREngineContext* context)
{
    state->engineContext = context;
    state->rendererContext = context->rendererContext;
    state->resourceManager = context->resourceManager;
    readPass(state, pass);
    ZDRRendererElementStateReset(state, context);

    const ZDRRendererContext* renderer = state->rendererContext;
    // The model transform on the stack at this moment becomes part of the view. The light matrices
    // are multiplied by the result, so it has to be ready before the loop below.
    ZDRMatrix4x4Mult(ZDRRendererContextGetMatrix4x4(renderer, kZDRTransformStackModel),
        ZDRRendererContextGetMatrix4x4(renderer, kZDRTransformStackView), &state->view);
    state->projection = ZDRRendererContextGetMatrix4x4(renderer, kZDRTransformStackProjection);
    state->lights = ZDREngineContextGetLights(context);
    forEachLight(state, [state](ZDRNode* node, int64_t i) {
        state->lightMatrices[i] = makeLightMatrix(state, node);
        updateGobo(state, node, i);
    });
}

void ZDRRendererElementStateEndProcessing(State* state, ZDRFXRenderPass*, ZDREngineContext* context)
{
    ZDRRendererElementStateReset(state, context);
    ZDRRendererContextSetEnableBlendMode(state->rendererContext, false);
    // A tree around this one still needs what it had.
    forEachLight(state, [state](ZDRNode* node, int64_t i) {
        // The same test as in updateGobo picks the slots that were filled there; the exchange
        // empties them, so the state keeps no texture alive between trees.
        ZDREffectSlot* gobo = ZDRNodeGetLight(node)->gobo;
        if (gobo && gobo->imageProxy)
            ZDREffectSlotSetTexture(gobo, std::exchange(state->goboTextures[i], nullptr).get());
    });
    state->lights = nullptr;
    state->pass = nullptr;
    state->passProfile = nullptr;
}
