/*
 * Checks the renderer context's bookkeeping against what GL itself reports. The first tests need
 * no GL context and look at defaults, stored values and frame statistics; the rest run in a legacy
 * and a 3.2 core context, with isLegacy() choosing the expected result where the profiles differ.
 * They cover limits and extensions, ownership of vertex arrays, render states, transform stacks
 * and nested framebuffers. GL is often set or queried directly, so that a wrong cache in the
 * context can't hide behind its own getters. Drawn results are compared with stored pictures.
 */
#include "GLPicture.h"
#include "GLProfiles.h"

#include "ZandorRuntime/Engine/ResourceManager/ZDRFramebuffer.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgramObject.h"

#include <algorithm>
#include <thread>

// Without a GL context

TEST(ZDRRendererContext, KnowsNothingWithoutAGLContext)
{
    auto context = ZDRRendererContextCreate();
    EXPECT_EQ(ZDRRendererContextGetProfile(context), kZDRProfileLegacy);
    EXPECT_EQ(context->maxTextureUnits, 0);
    // Starting from -1 shows that the function writes zeros and doesn't just leave its arguments
    // alone.
    double width = -1, height = -1;
    ZDRRendererContextGetMaxTextureSize(context, &width, &height);
    EXPECT_EQ(width, 0);
    EXPECT_EQ(height, 0);
    EXPECT_FALSE(ZDRRendererContextExtensionSupported(context, "GL_ARB_texture_float"));
}

// The caller's default counts only while at least one value is stored. With nothing stored the
// answer is false even if the default is true, as the first and the last check show; in between,
// the missing key "c" does give true.
TEST(ZDRRendererContext, KeepsValuesUntilTheLastOneGoes)
{
    auto context = ZDRRendererContextCreate();
    EXPECT_FALSE(ZDRRendererContextGetBooleanValueForKey(context, "a"_hb, true));
    ZDRRendererContextSetValueForKey(context, "a"_hb, kHBTrue);
    ZDRRendererContextSetValueForKey(context, "b"_hb, kHBTrue);
    EXPECT_TRUE(ZDRRendererContextGetBooleanValueForKey(context, "a"_hb, false));
    EXPECT_TRUE(ZDRRendererContextGetBooleanValueForKey(context, "c"_hb, true));
    // Setting null removes the key. "b" is still there, so the store has to survive this.
    ZDRRendererContextSetValueForKey(context, "a"_hb, nullptr);
    EXPECT_EQ(ZDRRendererContextGetValueForKey(context, "b"_hb), kHBTrue);
    ZDRRendererContextSetValueForKey(context, "b"_hb, nullptr);
    EXPECT_FALSE(ZDRRendererContextGetBooleanValueForKey(context, "c"_hb, true));
}

// Tells counts of a frame from counts of living things. Finishing a frame puts the 7 draws into
// the copy and sets the running count back to 0, while the 5 vertex buffers outlast both the reset
// and the finish.
TEST(ZDRRendererContext, AveragesOverSixtyFrames)
{
    auto context = ZDRRendererContextCreate();
    context->stats.vboCount = 5;
    ZDRRendererContextResetStats(context);
    context->stats.lastFrameTime = context->stats.startTime;
    context->stats.drawCount = 7;
    ZDRRendererContextFinishStats(context);
    double frameTime = context->stats.frameTimeHistory[0];

    ZDRRendererContextStats copy;
    ZDRRendererContextCopyStats(context, &copy);
    EXPECT_EQ(copy.drawCount, 7u);
    EXPECT_EQ(copy.frameCount, 1u);
    EXPECT_EQ(copy.frmMinTime, 0);
    // The sum is divided by the full 60 frames even though one has been recorded, so the average
    // starts low and grows as the history fills.
    EXPECT_EQ(copy.frmAvgTime, frameTime / 60);
    EXPECT_EQ(context->stats.drawCount, 0u);
    EXPECT_EQ(context->stats.vboCount, 5u);
    EXPECT_EQ(context->stats.frameTimeHistory[0], frameTime);
}

#ifndef NDEBUG

TEST(ZDRRendererContextDeathTest, GLWithoutTheLockOfItsContextEndsADebugBuild)
{
    // In this style the child process starts the test program anew and doesn't go on from a bare
    // fork, which matters once a GL driver may have started threads.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    auto glContext = HGLContextCreate(HGLPixelFormatChoose(kHGLProfileLegacy, 24, 8, 0).get());
    auto context = ZDRRendererContextCreateWithGLContext(glContext);
    // No HGLContextLock is taken here, and that is the whole point. The check is an assertion, so
    // it exists only without NDEBUG, like this test.
    EXPECT_DEATH(ZDRRendererContextPushAllStates(context), "ZDRRendererContextIsLocked");
}

#endif

// In both profiles

class RendererContext : public GLProfiles {
protected:
    HBRef<HGLContext> makeOther()
    {
        // The new context shares its objects with the fixture's, yet vertex arrays stay private to
        // each context, as GL defines it.
        return HGLContextCreate(HGLPixelFormatChoose(GetParam(), 24, 8, 4).get(), glContext);
    }
};

INSTANTIATE_TEST_SUITE_P(
    ZDR, RendererContext, testing::Values(kHGLProfileLegacy, kHGLProfile3_2Core), nameOfProfile);

TEST_P(RendererContext, ReadsWhatAGLContextCanDo)
{
    GLint largest = 0;
    glGetIntegerv(GL_MAX_TEXTURE_SIZE, &largest);
    auto fresh = ZDRRendererContextCreate();
    // A limit set by hand stays in force when a GL context arrives, while 0 means no limit of
    // one's own. So the width stays 1024 and the height becomes what GL reports.
    ZDRRendererContextSetMaxTextureSize(fresh, 1024, 0);
    auto other = makeOther();
    ZDRRendererContextSetGLContext(fresh, other);
    EXPECT_EQ(
        ZDRRendererContextGetProfile(fresh), isLegacy() ? kZDRProfileLegacy : kZDRProfileCore);
    double width, height;
    ZDRRendererContextGetMaxTextureSize(fresh, &width, &height);
    EXPECT_EQ(width, 1024);
    EXPECT_EQ(height, largest);
    EXPECT_EQ(fresh->backBufferBytesPerPixel, 16u);
    EXPECT_EQ(fresh->depthBufferBytesPerPixel, 16u);
    ZDRRenderContextSetBackBufferSize(context, 1024, 768);
    // 1024 * 768 pixels at 4 bytes each.
    EXPECT_EQ(context->stats.backBufferMemory, 3145728u);

    // The renderer's number is kept when the same GL context is set again and goes back to 0 when
    // a different one comes in.
    ZDRRendererContextSetRenderer(fresh, 7);
    ZDRRendererContextSetGLContext(fresh, other);
    EXPECT_EQ(ZDRRendererContextGetRenderer(fresh), 7u);
    ZDRRendererContextSetGLContext(fresh, glContext);
    EXPECT_EQ(ZDRRendererContextGetRenderer(fresh), 0u);
    EXPECT_GE(ZDRRendererContextGetGraphicAPIVersion(fresh), 2.0f);
}

TEST_P(RendererContext, LooksExtensionsUpAsTheProfileDoes)
{
    EXPECT_TRUE(ZDRRendererContextExtensionSupported(context, "GL_ARB_texture_float"));
    // This name is no extension but the beginning of several. The legacy profile accepts such a
    // part of a name, the core profile wants the whole name.
    EXPECT_EQ(ZDRRendererContextExtensionSupported(context, "GL_ARB_texture"), isLegacy());
    EXPECT_FALSE(ZDRRendererContextExtensionSupported(context, "GL_NO_such_thing"));
    // Asking for the single extension string is an error in a core context, so a lookup that took
    // the legacy way there would show up here.
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

// Two contexts that share objects both own a vertex array of the same number.
TEST_P(RendererContext, DeletesItsVertexArraysWhereTheyBelong)
{
    // Serves as a key in the table only. There is no mesh at this address, so nothing may follow
    // the pointer.
    auto mesh = reinterpret_cast<const ZDRMesh*>(0x10);
    for (bool replaces : {false, true}) {
        auto other = makeOther();
        GLuint name = 0, otherName = 0;
        {
            HGLContextLock otherLock(other);
            glGenVertexArrays(1, &otherName);
            // A generated name becomes a vertex array only when it is first bound; without this
            // glIsVertexArray would say false from the start.
            glBindVertexArray(otherName);
            glBindVertexArray(0);
        }
        auto owner = ZDRRendererContextCreateWithGLContext(other);
        owner->vertexArrays.set(mesh, {otherName});
        glGenVertexArrays(1, &name);
        glBindVertexArray(name);
        glBindVertexArray(0);

        // A new thread has no GL context current, so the owner has to make its own current before
        // it deletes. Joining at once keeps the two threads from using the owner at the same time.
        std::thread([&] {
            if (replaces)
                ZDRRendererContextSetGLContext(owner, nullptr);
            else
                owner = nullptr;
        }).join();
        // The array of the same number in the fixture's context must have survived. Deleting in
        // the wrong context would have hit this one.
        EXPECT_TRUE(glIsVertexArray(name));
        HGLContextLock otherLock(other);
        EXPECT_FALSE(glIsVertexArray(otherName));
        // In the first round the owner itself is gone, so there is a table to look at only in the
        // second.
        if (owner) {
            EXPECT_EQ(owner->vertexArrays.size(), 0u);
        }
        // The other context is still current here, so the fixture's has to be locked again before
        // its array can be checked and deleted.
        HGLContextLock again(glContext);
        EXPECT_TRUE(glIsVertexArray(name));
        glDeleteVertexArrays(1, &name);
    }
}

TEST_P(RendererContext, RestoresAllStatesInTheLegacyProfileOnly)
{
    ZDRRendererContextPushAllStates(context);
    ZDRRendererContextSetEnable(context, kZDRCapabilityFaceCulling, true);
    ZDRRendererContextPopAllStates(context);
    // Core GL has no attribute stack, so popping leaves culling switched on there. The reset
    // further down has to switch it off in both profiles.
    EXPECT_EQ(ZDRRendererContextIsEnabled(context, kZDRCapabilityFaceCulling), !isLegacy());
    ZDRRendererContextSetDefaultOptions(context);
    ZDRRendererContextResetAllStates(context);
    EXPECT_FALSE(ZDRRendererContextIsEnabled(context, kZDRCapabilityFaceCulling));
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

TEST_P(RendererContext, LeavesStatesAloneThatAreSwitchedOff)
{
    // Set behind the context's back, to values that the calls below would change if they got
    // through to GL.
    glEnable(GL_CULL_FACE);
    glCullFace(GL_BACK);
    ZDRRendererContextSetEnableCullingFromMaterialProperties(context, false);
    ZDRRendererContextSetEnableBlending(context, false);
    ZDRRendererContextSetDoubleSided(context, true);
    ZDRRendererContextSetCullMode(context, 1);
    ZDRRendererContextSetEnableBlendMode(context, true);
    // Setters that are switched off must not count as state switches either. Later, one that does
    // get through raises the count to exactly 1.
    EXPECT_EQ(context->stats.rssSwitches, 0u);
    EXPECT_TRUE(glIsEnabled(GL_CULL_FACE));
    EXPECT_FALSE(glIsEnabled(GL_BLEND));
    GLint mode = 0;
    glGetIntegerv(GL_CULL_FACE_MODE, &mode);
    EXPECT_EQ(mode, GL_BACK);

    ZDRRendererContextSetEnableBlending(context, true);
    ZDRRendererContextSetEnableBlendMode(context, true);
    EXPECT_TRUE(glIsEnabled(GL_BLEND));
    EXPECT_EQ(context->stats.rssSwitches, 1u);
    // For a premultiplied destination the alpha channel gets factors of its own. The call asks for
    // GL_SRC_ALPHA and GL_ZERO, but alpha must be blended with GL_ONE and GL_ONE_MINUS_SRC_ALPHA,
    // so that coverage adds up in the target.
    ZDRRendererContextSetFramebufferDestinationIsPremultipled(context, true);
    ZDRRendererContextSetBlendFunc(context, GL_SRC_ALPHA, GL_ZERO);
    GLint source = 0, destination = 0;
    // Despite its name, this query returns the source factor used for the alpha channel, not for
    // the colors.
    glGetIntegerv(GL_BLEND_SRC_ALPHA, &source);
    glGetIntegerv(GL_BLEND_DST_ALPHA, &destination);
    EXPECT_EQ(source, GL_ONE);
    EXPECT_EQ(destination, GL_ONE_MINUS_SRC_ALPHA);
}

static ZDRMatrix4x4 translation(double x, double y, double z)
{
    ZDRMatrix4x4 matrix;
    ZDRMatrix4x4MakeTranslation(&matrix, {x, y, z});
    return matrix;
}

// Draws the same triangle twice, red with a pushed model transform and blue after the pop, and
// compares the picture. A wrong order of multiplication, a lost view matrix or a pop that doesn't
// bring the identity back would each move or resize a triangle.
TEST_P(RendererContext, StacksTransforms)
{
    GLPicture picture(64, 64);
    glClearColor(0, 0, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    ZDRRendererContextSetDefaultOptions(context);
    auto program = ZDRFXGLSLProgramObjectCreateWithProgramID(
        makeProgram("attribute vec4 a_position; uniform mat4 u_transform;"
                    "void main() { gl_Position = u_transform * a_position; }",
            "uniform vec4 u_color; void main() { gl_FragColor = u_color; }"));
    ZDRRendererContextBindProgramObject(context, program);

    ZDRMatrix4x4 perspective, scale;
    ZDRMatrix4x4MakePerspective(&perspective, 90, 90, 1, 100);
    ZDRMatrix4x4MakeScale(&scale, {2, 2, 1});
    ZDRRendererContextSetMatrix4x4(context, kZDRTransformStackProjection, kZDRMatrix4x4Identity);
    // This shift is put on the projection stack ahead of the perspective, so the two orders of
    // multiplying them give different pictures.
    ZDRRendererContextMultMatrix4x4(context, kZDRTransformStackProjection, translation(0.25, 0, 0));
    ZDRRendererContextMultMatrix4x4(context, kZDRTransformStackProjection, perspective);
    ZDRRendererContextLookAtMatrix(context, translation(0, 0, -4));

    auto draw = [&](float red, float blue) {
        auto transform = ZDRRendererContextComputeModelViewProjectionMatrix(context);
        float numbers[16];
        // The matrix holds doubles, while the uniform takes floats, hence the copy. Its column
        // order already suits GL, so nothing is transposed.
        std::copy_n(transform.m, 16, numbers);
        GLuint name = ZDRFXGLSLProgramObjectGetProgramID(program);
        glUniformMatrix4fv(glGetUniformLocation(name, "u_transform"), 1, GL_FALSE, numbers);
        glUniform4f(glGetUniformLocation(name, "u_color"), red, 0, blue, 1);
        drawTriangles({0, 0, 0, 33 / 32.f, 0, 0, 0, 33 / 32.f, 0}, 3);
    };
    ZDRRendererContextSetMatrix4x4(context, kZDRTransformStackModel, kZDRMatrix4x4Identity);
    // Pushing keeps the identity below, and the two multiplications change the new top alone.
    ZDRRendererContextPushTransforms(context, kZDRTransformStackModel);
    ZDRRendererContextMultMatrix4x4(context, kZDRTransformStackModel, translation(-3, 0, 0));
    ZDRRendererContextMultMatrix4x4(context, kZDRTransformStackModel, scale);
    draw(1, 0);
    ZDRRendererContextPopTransforms(context, kZDRTransformStackModel);
    draw(0, 1);
    expectPicture(picture.read().get(), "ZandorRuntime/Engine/QuentaEngine/TransformStacks.png");
    ZDRRendererContextUnbindProgramObject(context);
}

// Only the legacy profile has matrices of its own to compare with. GL's modelview matrix has to be
// the view that was set, a shift of 2: neither setting the model (3) nor multiplying the view
// stack by it (2 + 3 = 5) may reach GL.
TEST_P(RendererContext, KeepsGLsOwnMatricesInTheLegacyProfile)
{
    auto projection = translation(1, 0, 0), view = translation(2, 0, 0),
         model = translation(3, 0, 0);
    ZDRRendererContextSetMatrix4x4(context, kZDRTransformStackProjection, projection);
    ZDRRendererContextSetMatrix4x4(context, kZDRTransformStackModel, model);
    ZDRRendererContextSetMatrix4x4(context, kZDRTransformStackView, view);
    ZDRRendererContextMultMatrix4x4(context, kZDRTransformStackView, model);
    if (isLegacy()) {
        ZDRMatrix4x4 matrix;
        glGetDoublev(GL_PROJECTION_MATRIX, matrix.m);
        EXPECT_EQ(matrix, projection);
        glGetDoublev(GL_MODELVIEW_MATRIX, matrix.m);
        EXPECT_EQ(matrix, view);
    }
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

// Moves the depth of lines slightly so that they don't fight with the surface below them. For near
// 1 and far 100 a perspective matrix has -101/99 = -1.0202020 and -200/99 = -2.0202020 in elements
// 10 and 14, and both grow a little in size. An orthographic matrix changes in element 14 alone.
TEST_P(RendererContext, MovesTheDepthRangeForLines)
{
    ZDRMatrix4x4 perspective, orthographic;
    ZDRMatrix4x4MakePerspective(&perspective, 60, 60, 1, 100);
    ZDRMatrix4x4MakeOrtho(&orthographic, -1, 1, -1, 1, 1, 100);
    struct {
        const ZDRMatrix4x4& matrix;
        bool isOrthographic;
        double element10, element14;
    } cases[] = {
        {perspective, false, -1.0202224, -2.0222631},
        {orthographic, true, orthographic.m[10], -1.0202224},
    };
    for (auto& [matrix, isOrthographic, element10, element14] : cases) {
        ZDRRendererContextSetMatrix4x4(context, kZDRTransformStackProjection, matrix);
        ZDRRendererContextPushTweekedProjectionForLineOffset(context, isOrthographic, true, 1, 100);
        auto& top = ZDRRendererContextGetMatrix4x4(context, kZDRTransformStackProjection);
        // The shift is about 2e-5, so a tolerance of 1e-7 still tells a moved matrix from the
        // original.
        EXPECT_NEAR(top.m[10], element10, 1e-7);
        EXPECT_NEAR(top.m[14], element14, 1e-7);
        ZDRRendererContextPopTweekedProjectionForLineOffset(context, true);
        EXPECT_EQ(ZDRRendererContextGetMatrix4x4(context, kZDRTransformStackProjection), matrix);
    }
    // With the third argument false nothing needs to move. Push and pop must get the same flag, as
    // the pop can't tell by itself whether there is something to take back.
    ZDRRendererContextPushTweekedProjectionForLineOffset(context, false, false, 1, 100);
    ZDRRendererContextPopTweekedProjectionForLineOffset(context, false);
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

// The names that GL made for a framebuffer record, in place of what sets one up.
static void giveSamples(ZDRFramebuffer* record, GLsizei samples)
{
    GLuint framebuffer, buffers[2];
    glGenFramebuffers(1, &framebuffer);
    glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
    glGenRenderbuffers(2, buffers);
    GLenum formats[] = {GL_RGBA8, GL_DEPTH_COMPONENT24};
    GLenum attachments[] = {GL_COLOR_ATTACHMENT0, GL_DEPTH_ATTACHMENT};
    for (int i = 0; i < 2; i++) {
        glBindRenderbuffer(GL_RENDERBUFFER, buffers[i]);
        // With 0 samples this makes ordinary storage, so one helper serves both records. Color and
        // depth need the same number of samples, or the framebuffer is incomplete.
        glRenderbufferStorageMultisample(GL_RENDERBUFFER, samples, formats[i], 64, 64);
        glFramebufferRenderbuffer(GL_FRAMEBUFFER, attachments[i], GL_RENDERBUFFER, buffers[i]);
    }
    ASSERT_EQ(glCheckFramebufferStatus(GL_FRAMEBUFFER), GLenum(GL_FRAMEBUFFER_COMPLETE));
    ZDRFramebufferSetSize(record, 64, 64);
    // The framebuffer stays bound when this returns. The caller makes its picture afterwards, so
    // that the picture's framebuffer is the one to come back to.
    ZDRFramebufferSetFBO(record, framebuffer);
}

TEST_P(RendererContext, ResolvesSamplesBetweenNestedFramebuffers)
{
    auto many = ZDRFramebufferCreate(), one = ZDRFramebufferCreate();
    giveSamples(many, 4);
    giveSamples(one, 0);
    GLPicture picture(64, 64);

    ZDRRendererContextBindFramebuffer(context, one);
    // The two are nested: unbinding has to lead from the multisampled one to the plain one and
    // from there to the picture's.
    ZDRRendererContextBindFramebuffer(context, many);
    glClearColor(0, 0, 1, 1);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    glUseProgram(makeProgram("attribute vec4 a_position; void main() { gl_Position = a_position; }",
        "void main() { gl_FragColor = vec4(1.0, 0.0, 0.0, 1.0); }"));
    // The slanted edge leaves pixels that are only partly covered by red. Once resolved they mix
    // red with the blue background, which shows that samples were averaged.
    drawTriangles({-1, -1, 1, -1, -1, 0.5f}, 2);
    ZDRRendererContextResolveFramebuffer(context, one, many);
    ZDRRendererContextUnbindFramebuffer(context);
    ZDRRendererContextUnbindFramebuffer(context);
    GLint bound = 0;
    glGetIntegerv(GL_FRAMEBUFFER_BINDING, &bound);
    EXPECT_EQ(GLuint(bound), picture.framebuffer);

    // Only the reading side is changed; drawing still goes to the picture. The source has single
    // samples by now, so this is a plain copy.
    glBindFramebuffer(GL_READ_FRAMEBUFFER, ZDRFramebufferGetFBO(one));
    glBlitFramebuffer(0, 0, 64, 64, 0, 0, 64, 64, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    expectPicture(picture.read().get(), "ZandorRuntime/Engine/QuentaEngine/Resolve.png");
    ZDRFramebufferCleanup(many);
    ZDRFramebufferCleanup(one);
}

// Binding sets the viewport to the full size of the framebuffer, and unbinding returns to the one
// before: 2 x 2, then 8 x 4, then the offset one that was set at the start. A context that kept
// just one old viewport would fail at the middle step.
TEST_P(RendererContext, DrawsIntoWholeFramebuffersAndReturnsToTheViewport)
{
    ZDRRendererContextSetViewport(context, {20, 30, 64, 64});
    auto outer = ZDRFramebufferCreateWithSize({8, 4}), inner = ZDRFramebufferCreateWithSize({2, 2});
    ZDRRendererContextSetupFramebuffer(context, outer);
    ZDRRendererContextSetupFramebuffer(context, inner);
    ZDRRendererContextBindFramebuffer(context, outer);
    ZDRRendererContextBindFramebuffer(context, inner);
    EXPECT_EQ(ZDRRendererContextGetViewport(context), (ZDRVector4{0, 0, 2, 2}));
    ZDRRendererContextUnbindFramebuffer(context);
    EXPECT_EQ(ZDRRendererContextGetViewport(context), (ZDRVector4{0, 0, 8, 4}));
    ZDRRendererContextUnbindFramebuffer(context);
    EXPECT_EQ(ZDRRendererContextGetViewport(context), (ZDRVector4{20, 30, 64, 64}));
    // Dropped only after both have been unbound, so no framebuffer in use is taken away.
    ZDRRendererContextDropFramebuffer(context, outer);
    ZDRRendererContextDropFramebuffer(context, inner);
}
