/*
 * Sets the fixed GL state of a context: depth, culling, blending, colour mask and viewport. Most
 * setters pass straight to GL and count a switch in the stats, without checking whether the value
 * changes. Flags of the context can turn the culling and blending setters off, and the legacy
 * profile adds steps for state that newer profiles lack. The depth function is also recorded in
 * the context, so changes to it go through one helper.
 */
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContextInternal.h"

#include <cassert>
#include <epoxy/gl.h>

static bool isLegacy(const ZDRRendererContext* context)
{
    return context->profile == kZDRProfileLegacy;
}

static void setDepthFunction(ZDRRendererContext* context, GLenum function)
{
    glDepthFunc(function);
    context->depthFunction = function;
}

static void setEnabled(GLenum capability, bool enable)
{
    if (enable)
        glEnable(capability);
    else
        glDisable(capability);
}

// Attribute stacks exist only in the legacy profile; elsewhere this and the matching pop do
// nothing. Each push needs its pop, or the stacks of GL fill up.
void ZDRRendererContextPushAllStates(ZDRRendererContext* context)
{
    assert(ZDRRendererContextIsLocked(context));
    if (!isLegacy(context))
        return;
    glPushAttrib(0xFFFFF);
    glPushClientAttrib(GL_CLIENT_ALL_ATTRIB_BITS);
}

void ZDRRendererContextPopAllStates(ZDRRendererContext* context)
{
    assert(ZDRRendererContextIsLocked(context));
    if (!isLegacy(context))
        return;
    glPopAttrib();
    glPopClientAttrib();
}

void ZDRRendererContextResetAllStates(ZDRRendererContext* context)
{
    assert(ZDRRendererContextIsLocked(context));
    glActiveTexture(GL_TEXTURE0);
    glDisable(GL_DEPTH_TEST);
    glDisable(GL_CULL_FACE);
    if (isLegacy(context)) {
        glDisable(GL_TEXTURE_2D);
        glDisable(GL_LIGHTING);
    }
    // Goes through the context so that its record is cleared too; GL is called only if a program
    // object was recorded.
    ZDRRendererContextUnbindProgramObject(context);
    glBindBuffer(GL_ARRAY_BUFFER, 0);
    glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, 0);
    context->stats.vboSwitches++;
    context->stats.iboSwitches++;
}

void ZDRRendererContextSetDefaultOptions(ZDRRendererContext* context)
{
    assert(ZDRRendererContextIsLocked(context));
    glEnable(GL_DEPTH_TEST);
    glEnable(GL_CULL_FACE);
    glCullFace(GL_BACK);
    // LEQUAL lets a surface drawn again at the same depth pass, which LESS would reject.
    setDepthFunction(context, GL_LEQUAL);
    glDepthMask(true);
    if (isLegacy(context)) {
        glDisable(GL_LIGHTING);
        glColorMaterial(GL_FRONT_AND_BACK, GL_DIFFUSE);
    }
}

// 0 for what is no capability.
static GLenum capabilityName(int32_t capability)
{
    return capability == kZDRCapabilityDepthTest  ? GL_DEPTH_TEST
        : capability == kZDRCapabilityFaceCulling ? GL_CULL_FACE
                                                  : 0;
}

void ZDRRendererContextSetEnable(ZDRRendererContext*, int32_t capability, bool enable)
{
    // An unknown capability is ignored here, and ZDRRendererContextIsEnabled reports it as off.
    if (GLenum name = capabilityName(capability))
        setEnabled(name, enable);
}

bool ZDRRendererContextIsEnabled(ZDRRendererContext*, int32_t capability)
{
    GLenum name = capabilityName(capability);
    return name && glIsEnabled(name);
}

// Has no effect unless the context takes culling from material properties; the same holds for the
// cull mode.
void ZDRRendererContextSetDoubleSided(ZDRRendererContext* context, bool doubleSided)
{
    if (!context->cullsFromMaterialProperties)
        return;
    setEnabled(GL_CULL_FACE, !doubleSided);
    context->stats.rssSwitches++;
}

void ZDRRendererContextSetCullMode(ZDRRendererContext* context, int32_t mode)
{
    if (!context->cullsFromMaterialProperties)
        return;
    // Names the side that is dropped: 0 drops back faces, any other value front faces.
    glCullFace(mode ? GL_FRONT : GL_BACK);
    context->stats.rssSwitches++;
}

void ZDRRendererContextSetFrontFace(ZDRRendererContext* context, bool counterClockwise)
{
    glFrontFace(counterClockwise ? GL_CCW : GL_CW);
    context->stats.rssSwitches++;
}

bool ZDRRendererContextGetFrontFace(ZDRRendererContext* context)
{
    // Starts with GL's own default, which stays if the query fails.
    GLint face = GL_CCW;
    glGetIntegerv(GL_FRONT_FACE, &face);
    context->stats.getCount++;
    return face != GL_CW;
}

void ZDRRendererContextSetEnableWriteToDepth(ZDRRendererContext* context, bool enable)
{
    glDepthMask(enable);
    context->stats.rssSwitches++;
}

void ZDRRendererContextSetEnableReadsFromDepth(ZDRRendererContext* context, bool enable)
{
    // The depth test stays on, because GL writes no depth while it is disabled. With ALWAYS every
    // fragment passes the comparison and can still write its depth.
    setDepthFunction(context, enable ? GL_LEQUAL : GL_ALWAYS);
    context->stats.rssSwitches++;
}

void ZDRRendererContextSetColorMask(ZDRRendererContext* context, bool r, bool g, bool b, bool a)
{
    glColorMask(r, g, b, a);
    context->stats.rssSwitches++;
}

void ZDRRendererContextSetEnableBlendMode(ZDRRendererContext* context, bool enable)
{
    if (!context->blends)
        return;
    setEnabled(GL_BLEND, enable);
    // The legacy profile also tests alpha, so fully transparent fragments are dropped and write no
    // depth either.
    if (isLegacy(context)) {
        if (enable)
            glAlphaFunc(GL_GREATER, 0);
        setEnabled(GL_ALPHA_TEST, enable);
    }
    if (!enable)
        glBlendColor(0, 0, 0, 0);
    context->stats.rssSwitches++;
}

void ZDRRendererContextSetBlendFunc(
    ZDRRendererContext* context, uint32_t source, uint32_t destination)
{
    // Colour takes the given factors, but alpha must add up as coverage. Drawing alpha 0.5 over
    // 0.5 gives 0.5 + 0.5 * 0.5 = 0.75; with the source alpha as a factor it would be 0.25 + 0.25
    // = 0.5.
    if (context->destinationIsPremultiplied)
        glBlendFuncSeparate(source, destination, GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
    else
        glBlendFunc(source, destination);
}

ZDRVector4 ZDRRendererContextGetViewport(ZDRRendererContext*)
{
    ZDRVector4 viewport;
    // GL writes four doubles from x on, so the vector must hold x, y, z and w in a row; z is the
    // width and w the height.
    glGetDoublev(GL_VIEWPORT, &viewport.x);
    return viewport;
}

void ZDRRendererContextSetViewport(ZDRRendererContext*, const ZDRVector4& viewport)
{
    // Fractions are cut off, so a width of 100.7 becomes 100.
    glViewport(GLint(viewport.x), GLint(viewport.y), GLsizei(viewport.z), GLsizei(viewport.w));
}
