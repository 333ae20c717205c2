/*
 * Draws a tree of nodes into a colour and a depth target. The setup callback turns a program name
 * into a program input, and execute picks the root, then draws it through drawTree with that
 * program bound, if there is one. For the main pass it also calls the application back before and
 * after the drawing and puts the renderer's default options back. The main pass alone can ask for
 * a larger, supersampled target.
 */
#include "ZandorRuntime/Engine/FX/passes/ZDRFXRenderPassNodeTree.h"

#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Engine/FX/ZDRFXContext.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRResourceManager.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"
#include "ZandorRuntime/Engine/ZDRQuentaEngine.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgram.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgramObject.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <epoxy/gl.h>

static void setup(ZDRFXRenderPass* pass, ZDREngineContext*)
{
    // Without a name, a program that was given directly as an input stays in place.
    auto name = HBCast<HBString>(ZDRFXRenderPassGetInput(pass, kZDRFXRenderPassProgramNameKey));
    if (!name)
        return;
    if (auto program = ZDRFXGLSLProgramCreateWithName(name))
        ZDRFXRenderPassSetInput(pass, kZDRFXRenderPassProgramKey, program);
    else
        ZDRLogErr("can't load shader named %@", name);
}

// With the pass's program, or with one for each element.
static void drawTree(ZDRFXRenderPass* pass, ZDREngineContext* context, ZDRNode* root)
{
    ZDRRendererContext* rendererContext = ZDREngineContextGetRendererContext(context);
    auto program = HBCast<ZDRFXProgram>(ZDRFXRenderPassGetInput(pass, kZDRFXRenderPassProgramKey));
    HBRef<ZDRFXGLSLProgramObject> object;
    // A program must be made resident in this renderer context before it can be bound; what is
    // bound is the resulting object, not the program.
    if (program)
        object = HBCast<ZDRFXGLSLProgramObject>(ZDRResourceManagerMakeProgramResident(
            ZDREngineContextGetResourceManager(context), program, rendererContext));
    if (object)
        ZDRRendererContextBindProgramObject(rendererContext, object);
    ZDRQuentaEngineRenderNodeTree(context, pass, root);
    // Unbound right after the tree, so that later drawing doesn't inherit the override.
    if (object)
        ZDRRendererContextUnbindProgramObject(rendererContext);
}

// The application may clear with a colour of its own. The next pass and frame clear with that of
// the scene, which GL keeps.
static void tell(
    void (*callback)(ZDREngineContext*, double), ZDREngineContext* context, double time)
{
    if (!callback)
        return;
    GLfloat color[4];
    // Read before the callback, since afterwards the scene's colour may already be overwritten.
    glGetFloatv(GL_COLOR_CLEAR_VALUE, color);
    callback(context, time);
    glClearColor(color[0], color[1], color[2], color[3]);
}

static bool execute(ZDRFXRenderPass* pass, ZDREngineContext* context, double time)
{
    // An explicit root wins over the scene's. With neither, nothing is drawn, but the callbacks
    // still run and the pass still succeeds.
    auto root = HBCast<ZDRNode>(ZDRFXRenderPassGetInput(pass, kZDRFXRenderPassRootNode));
    if (!root) {
        ZDRScene* scene = ZDREngineContextGetScene(context);
        root = scene ? ZDRSceneGetRootNode(scene) : nullptr;
    }
    bool isMainPass = pass == ZDRFXContextGetMainPass(ZDREngineContextGetFXContext(context));
    const ZDREngineRenderCallbacks& callbacks = *ZDREngineContextGetRenderCallbacks(context);
    if (isMainPass)
        tell(callbacks.willRender, context, time);
    // On unless the option says otherwise. It follows willRender, so a model view matrix that the
    // application's callback has changed doesn't carry over into the tree.
    if (ZDREngineContextGetBooleanOptionForKey(
            context, kZDREngineRenderingOptionAlwaysResetModelViewMatrix, true))
        ZDRRendererContextResetModelView(ZDREngineContextGetRendererContext(context));
    if (root)
        drawTree(pass, context, root);
    if (isMainPass) {
        tell(callbacks.didRender, context, time);
        // Shadow maps come next, whose depths are needed whatever the application has switched off.
        ZDRRendererContextSetDefaultOptions(ZDREngineContextGetRendererContext(context));
    }
    return true;
}

static HBRef<HBArray> copyRequiredOutputTargetSlots(ZDRFXRenderPass*)
{
    // Depth is asked for along with colour, which lets later passes read it as well.
    return HBArrayCreate({kZDRFramebufferColorSlot0Key, kZDRFramebufferDepthSlot0Key});
}

static ZDRVector2 frameBufferDesiredSize(ZDRFXRenderPass* pass, ZDREngineContext* context)
{
    const ZDRFXContext* fxContext = ZDREngineContextGetFXContext(context);
    bool isLarger = pass == fxContext->mainPass && fxContext->supersamplingFactor > 1;
    // A viewport of 800 by 600 with factor 2 gives 1600 by 1200. A factor of 1 or less changes
    // nothing, so the target never gets smaller than the viewport through it.
    double factor = isLarger ? double(fxContext->supersamplingFactor) : 1;
    return {fxContext->viewportWidth * factor, fxContext->viewportHeight * factor};
}

constinit const ZDRFXRenderPassCallbacks kZDRFXRenderPassNodeTreeCallbacks{
    .execute = execute,
    .setup = setup,
    .copyRequiredOutputTargetSlots = copyRequiredOutputTargetSlots,
    .frameBufferDesiredSize = frameBufferDesiredSize,
};
