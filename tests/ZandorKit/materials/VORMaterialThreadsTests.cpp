/*
 * Rewrites the contents, shader modifiers, values and program of two materials while two threads
 * render with them, then checks that the race leaves no trace in the picture. Both scenes have
 * their own copy of the sphere and of its material, and the test keeps the core materials to reach
 * them through new wrappers. After a second both materials get the same plain state, which is
 * flushed before the drawing threads are stopped and joined. Each used renderer must then match a
 * fresh one of the same scene byte for byte.
 */
#include "DrawingTurn.h"
#include "Host/Base/HBClock.h"
#include "ZandorKit/Vorlane.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"

#include <chrono>
#include <gtest/gtest.h>
#include <thread>

static HBRef<HGImage> picture(uint8_t red, uint8_t green, uint8_t blue)
{
    uint8_t pixel[] = {red, green, blue, 255};
    return HGImageCreate({.width = 1, .height = 1, .bytesPerRow = 4}, pixel, 4);
}

static std::vector<uint8_t> draw(const HBRef<VORRenderer>& renderer)
{
    // The result covers whole rows, bytesPerRow × 32 bytes, so padding at their ends would be
    // compared as well.
    auto drawn = renderer->copySnapshotWithSize({32, 32});
    return {drawn->bytes(), drawn->bytes() + drawn->layout.bytesPerRow * 32};
}

// Two threads draw copies of one geometry, while a third one changes their materials.
TEST(VORMaterialThreads, ChangeWhatIsBeingDrawn)
{
    auto shape = VORSphere::sphereWithRadius(1);
    shape->firstMaterial()->normal()->setContents(picture(128, 128, 255));
    HBRef<VORScene> scenes[2];
    HBRef<VORRenderer> renderers[2];
    HBRef<ZDRMaterial> materials[2];
    std::vector<std::thread> threads;
    std::atomic<bool> isOver = false;
    for (int i = 0; i < 2; i++) {
        auto copy = shape->copy();
        copy->setFirstMaterial(shape->firstMaterial()->copy());
        materials[i] = copy->firstMaterial()->materialRef();
        scenes[i] = VORScene::scene();
        scenes[i]->rootNode()->addChildNode(VORNode::nodeWithGeometry(copy));
        renderers[i] = VORRenderer::offscreenRendererWithSize({32, 32});
        renderers[i]->setScene(scenes[i]);
        renderers[i]->setAutoenablesDefaultLighting(true);
    }
    VORTransaction::flush();
    for (auto& renderer : renderers) {
        // The capture refers to the element of renderers, not to a copy. The array must therefore
        // outlive the threads, which are joined below.
        threads.emplace_back([&] {
            while (!isOver) {
                DrawingTurn turn;
                renderer->render();
            }
        });
    }

    auto program = VORProgram::program();
    program->setVertexShader("attribute vec4 place; uniform mat4 all;\n"
                             "void main() { gl_Position = all * place; }"_hb);
    program->setFragmentShader("void main() { gl_FragColor = vec4(1.); }"_hb);
    program->setSemantic(VORGeometrySourceSemanticVertex, "place"_hb);
    program->setSemantic(VORModelViewProjectionTransform, "all"_hb);
    auto modifiers = HBDictionaryCreate({{VORShaderModifierEntryPointSurface,
        "uniform float level;\n_surface.diffuse.rgb *= level;"_hb}});
    auto end = std::chrono::steady_clock::now() + std::chrono::seconds(1);
    // The different moduli mix the states: round 4 has modifiers, a level of 1 and the program,
    // round 5 modifiers, a level of 0 and no program. The program is set in multiples of 4, which
    // are even, so it goes to the first material.
    for (int i = 0; std::chrono::steady_clock::now() < end; i++) {
        auto material = VORMaterial::materialWithMaterialRef(materials[i % 2]);
        material->diffuse()->setContents(picture(uint8_t(i), 255, 0));
        material->setShaderModifiers(i % 3 ? modifiers : nullptr);
        material->setValue(i % 5 / 4.0, "level"_hb);
        material->setProgram(i % 4 ? nullptr : program);
        program->setName(i % 2 ? "odd"_hb : "even"_hb);
        // Changes of several rounds gather before a flush. As 7 is odd, the flushes follow a
        // change of the first and of the second material in turn.
        if (i % 7 == 0)
            VORTransaction::flush();
    }
    for (ZDRMaterial* core : materials) {
        auto material = VORMaterial::materialWithMaterialRef(core);
        material->setProgram(nullptr);
        material->setShaderModifiers(nullptr);
        material->diffuse()->setContents(picture(0, 255, 0));
    }
    VORTransaction::flush();
    isOver = true;
    for (auto& thread : threads)
        thread.join();
    HBMainQueueRun();

    for (int i = 0; i < 2; i++) {
        auto fresh = VORRenderer::offscreenRendererWithSize({32, 32});
        fresh->setScene(scenes[i]);
        fresh->setAutoenablesDefaultLighting(true);
        // Both renderers get one time, so nothing that depends on the clock can make their
        // pictures differ.
        double later = HBClockNow() + 10;
        fresh->setSystemTime(later);
        renderers[i]->setSystemTime(later);
        EXPECT_EQ(draw(renderers[i]), draw(fresh)) << i;
    }
}
