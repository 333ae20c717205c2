/*
 * Reads the normals that the deferred lighting pass writes for two turned planes. The scene is
 * drawn once with the graph the engine makes, then that graph is replaced by one with the lighting
 * pass and a copy, and the next frame fills the texture that is read back.
 */
#include "SceneRenderer.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Engine/FX/ZDRFXContext.h"
#include "ZandorRuntime/Engine/FX/ZDRFXRenderGraph.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXEffectPasses.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXRenderPassCopy.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRTexture.h"

#include <epoxy/gl.h>
#include <gtest/gtest.h>

class DeferredLighting : public testing::TestWithParam<int32_t> { };

INSTANTIATE_TEST_SUITE_P(
    ZDR, DeferredLighting, testing::Values(kHGLProfileLegacy, kHGLProfile3_2Core));

// Two planes that are turned to the left and to the right, the second without normals of its own.
TEST_P(DeferredLighting, GivesNormalsOfAllDirections)
{
    auto left = makePlane({1, 0, 0, 1}), right = makePlane({1, 0, 0, 1});
    moveTo(left, {-2, 0, 0});
    moveTo(right, {2, 0, 0});
    ZDRTransformsSetEulerRotation(ZDRNodeGetTransform(left), {0, -0.5, 0});
    ZDRTransformsSetEulerRotation(ZDRNodeGetTransform(right), {0, 0.5, 0});
    ZDRMesh* mesh = ZDRGeometryGetMesh(right->geometry);
    ZDRMeshRemoveSource(mesh, ZDRMeshGetNormals(mesh));

    SceneRenderer renderer(GetParam(), makeScene({left, right}));
    renderer.frame(); // which makes the usual graph
    ZDRFXContext* fxContext = renderer.context->fxContext;
    auto graph = ZDRFXRenderGraphCreate();
    auto pass = ZDRFXRenderPassCreateDeferredLightingPass();
    auto copy = ZDRFXRenderPassCreateWithName("copy"_hb, &kZDRFXRenderPassCopyCallbacks);
    HBString* const color = kZDRFramebufferColorSlot0Key;
    // The copy is there to consume: without a consumer the lighting pass would have no framebuffer
    // and no texture to read.
    ZDRFXRenderGraphAddConsumer(graph, copy);
    ZDRFXRenderGraphAddConnexion(graph, copy, color, pass, color);
    // Resetting the context and reading the texture are GL work, which needs the context to be
    // current.
    HGLContextLock lock(renderer.glContext);
    // Comes before the new graph is set, so that the passes of the old one are cleaned up.
    ZDRFXContextReset(fxContext, renderer.context);
    ZDRFXContextSetRenderGraph(fxContext, graph);
    renderer.frame();

    auto texture = HBCast<ZDRTexture>(ZDRFXRenderPassGetOutput(pass, color));
    ASSERT_TRUE(texture);
    // Floats keep the sign, which an 8 bit picture would lose.
    std::vector<std::array<float, 4>> normals(64 * 64);
    glBindTexture(GL_TEXTURE_2D, GLuint(texture->name));
    glGetTexImage(GL_TEXTURE_2D, 0, GL_RGBA, GL_FLOAT, normals.data());
    // A turn by 0.5 about the y axis takes the normal (0, 0, 1) to (sin 0.5, 0, cos 0.5) = (0.479,
    // 0, 0.878), and a turn by -0.5 flips the sign of x. Columns 16 and 48 lie on the left and the
    // right plane.
    for (auto [column, x] : {std::pair(16, -0.479), {48, 0.479}}) {
        auto normal = normals[32 * 64 + size_t(column)];
        EXPECT_NEAR(normal[0], x, 1e-3);
        EXPECT_NEAR(normal[1], 0, 1e-3);
        EXPECT_NEAR(normal[2], 0.878, 1e-3);
    }
}
