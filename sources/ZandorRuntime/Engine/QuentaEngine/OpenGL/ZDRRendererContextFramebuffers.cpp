/*
 * Tracks which framebuffer is bound, as a stack with the replaced viewports saved beside it. Each
 * bind pushes and each unbind returns to the entry below, or to the window's framebuffer once the
 * stack is empty, so the calls must be paired. Clearing and resolving act on GL directly and leave
 * the stack alone.
 */
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContextInternal.h"

#include "ZandorRuntime/Engine/ResourceManager/ZDRFramebuffer.h"
#include "ZandorRuntime/Foundation/ZDRStack.h"

#include <cassert>
#include <epoxy/gl.h>
#include <utility>

static void bindName(ZDRRendererContext* context, uint32_t name)
{
    glBindFramebuffer(GL_FRAMEBUFFER, name);
    context->stats.fboSwitches++;
}

void ZDRRendererContextBindFramebuffer(ZDRRendererContext* context, ZDRFramebuffer* framebuffer)
{
    assert(ZDRRendererContextIsLocked(context));
    if (!context->framebufferStack)
        context->framebufferStack = ZDRStackCreate(8, kHBTypeStackCallBacks);
    // Only the outermost bind sees the window's state. Its framebuffer is queried because it need
    // not be 0, and its scissor test is turned off so that it does not clip offscreen drawing.
    if (!ZDRStackGetCount(context->framebufferStack)) {
        GLint bound = 0;
        glGetIntegerv(GL_FRAMEBUFFER_BINDING, &bound);
        context->windowFramebuffer = uint32_t(bound);
        context->windowIsScissored = glIsEnabled(GL_SCISSOR_TEST);
        context->stats.getCount += 2;
        if (context->windowIsScissored)
            glDisable(GL_SCISSOR_TEST);
    }
    ZDRStackPush(context->framebufferStack);
    ZDRStackSetValue(context->framebufferStack, framebuffer);
    // Saved before the viewport is changed below.
    context->viewports.push_back(ZDRRendererContextGetViewport(context));
    bindName(context, ZDRFramebufferGetFBO(framebuffer));
    ZDRRendererContextSetViewport(context, {0, 0, framebuffer->width, framebuffer->height});
}

void ZDRRendererContextUnbindFramebuffer(ZDRRendererContext* context)
{
    ZDRStack* stack = context->framebufferStack;
    if (stack)
        ZDRStackPop(stack);
    auto top = stack && ZDRStackGetCount(stack)
        ? static_cast<ZDRFramebuffer*>(ZDRStackGetValue(stack))
        : nullptr;
    bindName(context, top ? ZDRFramebufferGetFBO(top) : context->windowFramebuffer);
    // The exchange resets the flag, so a further unbind does not enable the test again.
    if (!top && std::exchange(context->windowIsScissored, false))
        glEnable(GL_SCISSOR_TEST);
    if (!context->viewports.empty()) {
        ZDRRendererContextSetViewport(context, context->viewports.back());
        context->viewports.pop_back();
    }
}

void ZDRRendererContextClearFramebuffer(ZDRRendererContext*)
{
    // The clear colour is global GL state, so it is saved and restored around the clear.
    GLfloat color[4];
    glGetFloatv(GL_COLOR_CLEAR_VALUE, color);
    glClearColor(0, 0, 0, 0);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    glClearColor(color[0], color[1], color[2], color[3]);
}

void ZDRRendererContextResolveFramebuffer(ZDRRendererContext* context, ZDRFramebuffer* destination,
    ZDRFramebuffer* source, const ZDRVector4* rectangle)
{
    assert(ZDRRendererContextIsLocked(context));
    ZDRVector4 whole;
    ZDRFramebufferGetSize(destination, &whole.z, &whole.w);
    const ZDRVector4& area = rectangle ? *rectangle : whole;
    // The rectangle holds two corners, not an origin and size: 10, 20, 110, 70 covers 100 by 50
    // pixels.
    GLint x0 = GLint(area.x), y0 = GLint(area.y), x1 = GLint(area.z), y1 = GLint(area.w);

    glBindFramebuffer(GL_READ_FRAMEBUFFER, ZDRFramebufferGetFBO(source));
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, ZDRFramebufferGetFBO(destination));
    context->stats.fboSwitches++;
    // Equal corners on both sides mean no scaling, and GL accepts only GL_NEAREST when depth is
    // copied.
    glBlitFramebuffer(
        x0, y0, x1, y1, x0, y0, x1, y1, GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT, GL_NEAREST);
}
