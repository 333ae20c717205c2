/*
 * Keeps a renderer context's model, view and projection matrices on stacks and derives the
 * combined matrices and the frustum planes from them. In the legacy profile, setting a matrix also
 * loads it into GL's fixed-function state. The look-at functions multiply the view and then renew
 * the planes; the other setters don't, so whoever changes a matrix through them calls
 * ZDRRendererContextExtractFrustum when the planes must follow. The projection tweaked for lines
 * is pushed and popped in pairs, with the same useStacks for both calls.
 */
#include "ZandorRuntime/Core/ZDRPointOfView.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Math/ZDRMirror.h"

#include <epoxy/gl.h>

void ZDRRendererContextPushTransforms(
    ZDRRendererContext* context, ZDRRendererContextTransformStack which)
{
    ZDRTransformsStackPush(context->transformStacks[which]);
}

void ZDRRendererContextPopTransforms(
    ZDRRendererContext* context, ZDRRendererContextTransformStack which)
{
    ZDRTransformsStackPop(context->transformStacks[which]);
}

const ZDRMatrix4x4& ZDRRendererContextGetMatrix4x4(
    const ZDRRendererContext* context, ZDRRendererContextTransformStack which)
{
    return ZDRTransformsStackGetMatrix4x4(context->transformStacks[which]);
}

void ZDRRendererContextSetMatrix4x4(
    ZDRRendererContext* context, ZDRRendererContextTransformStack which, const ZDRMatrix4x4& matrix)
{
    ZDRTransformsStackSetMatrix4x4(context->transformStacks[which], matrix);
    if (context->profile != kZDRProfileLegacy)
        return;
    // Fixed-function GL has a single matrix for model and view, so setting either one replaces
    // what was loaded there. The matrix mode stays changed afterwards.
    glMatrixMode(which == kZDRTransformStackProjection ? GL_PROJECTION : GL_MODELVIEW);
    glLoadMatrixd(matrix.m);
}

void ZDRRendererContextMultMatrix4x4(
    ZDRRendererContext* context, ZDRRendererContextTransformStack which, const ZDRMatrix4x4& matrix)
{
    ZDRTransformsStackMultMatrix4x4(context->transformStacks[which], matrix);
}

void ZDRRendererContextSetTransforms(
    ZDRRendererContext* context, ZDRRendererContextTransformStack which, ZDRTransforms* transforms)
{
    ZDRTransformsStackSetTransforms(context->transformStacks[which], transforms);
}

void ZDRRendererContextResetModelView(ZDRRendererContext* context)
{
    ZDRTransformsStackSetMatrix4x4(
        context->transformStacks[kZDRTransformStackModel], kZDRMatrix4x4Identity);
    if (context->profile != kZDRProfileLegacy)
        return;
    glMatrixMode(GL_MODELVIEW);
    glLoadIdentity();
}

static ZDRMatrix4x4 computeModelView(const ZDRRendererContext* context)
{
    ZDRMatrix4x4 modelView;
    // The model comes first and the view second, and this product goes in front of the projection
    // below. The order matters, as matrix products can't be swapped.
    ZDRMatrix4x4Mult(ZDRRendererContextGetMatrix4x4(context, kZDRTransformStackModel),
        ZDRRendererContextGetMatrix4x4(context, kZDRTransformStackView), &modelView);
    return modelView;
}

ZDRMatrix4x4 ZDRRendererContextComputeModelViewProjectionMatrix(const ZDRRendererContext* context)
{
    ZDRMatrix4x4 result;
    ZDRMatrix4x4Mult(computeModelView(context),
        ZDRRendererContextGetMatrix4x4(context, kZDRTransformStackProjection), &result);
    return result;
}

ZDRMatrix4x4 ZDRRendererContextComputeNormalMatrix(const ZDRRendererContext* context)
{
    // The projection is left out: normals are needed in the space of the eye, where lighting is
    // computed.
    return ZDRMatrix4x4GetNormalMatrix(computeModelView(context));
}

void ZDRRendererContextLookAt(ZDRRendererContext* context, const ZDRVector3& eye,
    const ZDRVector3& center, const ZDRVector3& up)
{
    ZDRMatrix4x4 matrix;
    ZDRMatrix4x4MakeLookAt(&matrix, eye, center, up);
    ZDRRendererContextLookAtMatrix(context, matrix);
}

void ZDRRendererContextLookAtMatrix(ZDRRendererContext* context, const ZDRMatrix4x4& matrix)
{
    // Multiplies the current view instead of replacing it, so a second call adds to the first.
    ZDRRendererContextMultMatrix4x4(context, kZDRTransformStackView, matrix);
    // The planes depend on the projection too, which therefore has to be set before looking.
    ZDRRendererContextExtractFrustum(context);
}

void ZDRRendererContextExtractFrustum(ZDRRendererContext* context)
{
    // As the model matrix is included, the planes are in the space of the model that is set at
    // this moment.
    ZDRExtractFrustumPlanesFromMVP(
        ZDRRendererContextComputeModelViewProjectionMatrix(context), context->frustumPlanes);
}

static ZDRMatrix4x4 makeTweakedProjection(
    ZDRMatrix4x4 projection, bool orthographic, double zNear, double zFar)
{
    // Moves both planes away by the same small distance, which lowers the depth of all between
    // them and lets lines win over the surfaces they lie on. Near 1 and far 101 give 101 * -0.001
    // / -100 = 0.00101. The two must differ, or this divides by zero.
    double shift = zNear * zFar * -0.001 / (zNear - zFar);
    zNear += shift;
    zFar += shift;
    // Only these two elements depend on near and far, so the width, height and centre of the given
    // projection are kept.
    if (orthographic) {
        projection.m[10] = -2 / (zFar - zNear);
        projection.m[14] = -(zFar + zNear) / (zFar - zNear);
    } else {
        projection.m[10] = (zFar + zNear) / (zNear - zFar);
        projection.m[14] = 2 * zFar * zNear / (zNear - zFar);
    }
    return projection;
}

void ZDRRendererContextPushTweekedProjectionForLineOffset(
    ZDRRendererContext* context, bool orthographic, bool useStacks, double zNear, double zFar)
{
    // The tweaked matrix is computed from the current top and set on a new entry, so that popping
    // brings the old projection back.
    if (useStacks) {
        auto projection = makeTweakedProjection(
            ZDRRendererContextGetMatrix4x4(context, kZDRTransformStackProjection), orthographic,
            zNear, zFar);
        ZDRRendererContextPushTransforms(context, kZDRTransformStackProjection);
        ZDRRendererContextSetMatrix4x4(context, kZDRTransformStackProjection, projection);
        return;
    }
    // Other profiles have no matrix inside GL, so without the stacks there is nothing to change.
    if (context->profile != kZDRProfileLegacy)
        return;
    GLdouble projection[16];
    glMatrixMode(GL_PROJECTION);
    glPushMatrix();
    glGetDoublev(GL_PROJECTION_MATRIX, projection);
    // A fixed step towards the viewer; this path doesn't use orthographic, zNear or zFar.
    projection[14] -= 0.0005;
    glLoadMatrixd(projection);
}

void ZDRRendererContextPopTweekedProjectionForLineOffset(
    ZDRRendererContext* context, bool useStacks)
{
    if (useStacks) {
        ZDRRendererContextPopTransforms(context, kZDRTransformStackProjection);
        return;
    }
    if (context->profile != kZDRProfileLegacy)
        return;
    GLint mode = GL_MODELVIEW;
    // glPopMatrix works on the stack of the current mode, so the projection has to be selected;
    // the mode found here is put back afterwards.
    glGetIntegerv(GL_MATRIX_MODE, &mode);
    glMatrixMode(GL_PROJECTION);
    glPopMatrix();
    glMatrixMode(GLenum(mode));
}
