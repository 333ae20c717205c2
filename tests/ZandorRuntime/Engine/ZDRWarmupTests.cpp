/*
 * Tests loading textures and buffers into video memory ahead of drawing, collecting the images of
 * a scene, and attaching an application's own texture to a material. The fixture makes a real
 * OpenGL context, locks it and builds the engine on it, so the counts in the renderer context's
 * stats and the GL calls concern the same context. The warmup functions take a callback that is
 * asked between steps and stops the work by returning true.
 */
#include "ZandorRuntime/Engine/ZDRWarmup.h"

#include "PictureFiles.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Engine/ResourceManager/GPUFixture.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"

namespace {

class Warmup : public testing::Test {
protected:
    static HBRef<ZDRImage> makeImage()
    {
        // Each call gives a new image object, so two calls count as two textures even though the
        // pixels are the same.
        auto file = encodeBlackPicture("png", 4, 4);
        return ZDRImageCreateWithData(HBDataCreate(file.data(), int64_t(file.size())).get());
    }
    static HBRef<ZDRMaterial> makeMaterial(
        const HBRef<ZDRImage>& image, ZDRTextureSampler* sampler = nullptr)
    {
        auto material = ZDRMaterialCreate();
        auto profile = ZDRMaterialGetCommonProfile(material);
        ZDREffectCommonProfileSetImage(profile, kZDREffectPropertyDiffuse, image);
        if (sampler)
            ZDREffectSlotSetTextureSampler(
                ZDREffectCommonProfileGetEffectSlot(profile, kZDREffectPropertyDiffuse, true),
                sampler);
        return material;
    }
    ZDRImage* imageOf(const HBRef<ZDRMaterial>& material)
    {
        return ZDREffectCommonProfileGetImage(
            ZDRMaterialGetCommonProfile(material), kZDREffectPropertyDiffuse);
    }
    HBRef<ZDRTexture> makeTexture()
    {
        // The name is only generated here, not bound, and GL doesn't count it as a texture until
        // its first bind.
        auto texture = ZDRTextureCreate();
        GLuint name = 0;
        glGenTextures(1, &name);
        ZDRTextureSetID(texture, name, GL_TEXTURE_2D);
        return texture;
    }

    // The order of these members matters: the lock and the engine need the context, and as members
    // are destroyed in reverse, the engine goes while the context is still locked.
    HBRef<HGLContext> glContext =
        HGLContextCreate(HGLPixelFormatChoose(kHGLProfile3_2Core, 24, 8, 0).get());
    HGLContextLock lock{glContext};
    HBRef<ZDREngineContext> engine = ZDREngineContextCreateWithGLContext(glContext);
};

} // namespace

TEST_F(Warmup, AsksAfterEachStep)
{
    auto image = makeImage();
    auto mesh = makeMesh({makeSource(kZDRMeshSemanticVertex, 3, {0, 0, 0, 1, 0, 0, 0, 1, 0})},
        {makeElement(kZDRMeshElementTriangles, {0, 1, 2})});
    auto geometry = ZDRGeometryCreate();
    ZDRGeometrySetMesh(geometry, mesh);
    ZDRGeometryAppendMaterial(geometry, makeMaterial(image).get());
    ZDRGeometryAppendMaterial(geometry, makeMaterial(image).get());
    int questions = 0;
    // The callback counts its calls and returns false each time, so the warmup runs to its end and
    // reports true.
    EXPECT_TRUE(ZDRWarmupGeometryVRAMResourcesForEngineContext(
        geometry, engine, [&] { return ++questions < 0; }));
    EXPECT_EQ(questions, 20);
    const ZDRRendererContextStats& stats = engine->rendererContext->stats;
    // Both materials share one image, so there is one texture, and the single source and single
    // element make two buffers.
    EXPECT_EQ(stats.texCount, 1u);
    EXPECT_EQ(stats.vboCount + stats.iboCount, 2u);

    // This material has two new images. The callback stops the work at its first question, when
    // one of them is loaded: the count goes from 1 to 2, not 3, and the result is false.
    auto material = makeMaterial(makeImage());
    ZDREffectCommonProfileSetImage(
        ZDRMaterialGetCommonProfile(material), kZDREffectPropertyAmbient, makeImage().get());
    EXPECT_FALSE(
        ZDRWarmupMaterialVRAMResourcesForEngineContext(material, engine, [] { return true; }));
    EXPECT_EQ(stats.texCount, 2u);
}

TEST_F(Warmup, ListsEachImageOfASceneOnce)
{
    auto image = makeImage();
    auto sampler = ZDRTextureSamplerCreate();
    auto scene = ZDRSceneCreate();
    auto root = ZDRNodeCreate();
    ZDRSceneSetRootNode(scene, root);
    // The cast gives both items of the list the same type, without which the loop wouldn't
    // compile.
    for (ZDRTextureSampler* each : {static_cast<ZDRTextureSampler*>(nullptr), sampler.get()}) {
        auto node = ZDRNodeCreate();
        auto geometry = ZDRGeometryCreate();
        ZDRGeometryAppendMaterial(geometry, makeMaterial(image, each).get());
        ZDRNodeSetGeometry(node, geometry);
        ZDRNodeAddChildNode(root, node);
    }
    auto images = HBMutableArrayCreate(), samplers = HBMutableArrayCreate();
    ZDRSceneAppendImagesAndTextureSamplers(scene, images, samplers);
    ASSERT_EQ(images->count(), 1);
    EXPECT_EQ(images->at(0), image);
    // Samplers are listed at the index of their image. The two nodes share the image but only one
    // sets a sampler, and that one must end up in the list.
    EXPECT_EQ(samplers->at(0), sampler);
}

TEST_F(Warmup, AttachesTexturesToOneMaterialOnly)
{
    auto image = makeImage();
    auto first = makeMaterial(image), second = makeMaterial(image);
    auto texture = makeTexture(), other = makeTexture();
    // Looks up the image after attaching, because attaching changes which image the material has.
    auto attach = [&](ZDRTexture* attached) {
        ZDREngineContextAttachVRAMResourceToMaterialEffectProperty(
            engine, first, kZDREffectPropertyDiffuse, attached, nullptr);
        return ZDREngineContextGetResidentImage(engine, imageOf(first), nullptr);
    };
    EXPECT_EQ(attach(texture), texture);
    ZDRImage* standIn = imageOf(first);
    // The material gets an image of its own for the texture. Were the texture tied to the shared
    // image, the second material would show it too.
    EXPECT_NE(standIn, image);
    EXPECT_EQ(imageOf(second), image);
    EXPECT_NE(ZDREngineContextGetResidentImage(engine, image, nullptr), texture);

    EXPECT_EQ(attach(other), other);
    // Attaching again keeps that image and changes only the texture behind it.
    EXPECT_EQ(imageOf(first), standIn);
    ZDREngineContextDetachVRAMResourceFromMaterialEffectProperty(
        engine, first, kZDREffectPropertyDiffuse);
    // Detaching leaves the property empty and doesn't bring back the image it had before.
    EXPECT_FALSE(imageOf(first));
    ZDRResourceManagerFlush(engine->resourceManager, engine->rendererContext);
    for (const auto& made : {texture, other}) {
        auto name = GLuint(made->name);
        // glIsTexture is true only for a name that has been bound. Had the flush deleted the name,
        // a core profile would refuse this bind and the check would fail.
        glBindTexture(GL_TEXTURE_2D, name);
        EXPECT_TRUE(glIsTexture(name)); // they are the application's
        glBindTexture(GL_TEXTURE_2D, 0);
        glDeleteTextures(1, &name);
    }
}
