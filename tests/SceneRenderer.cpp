/*
 * Renders a scene off screen and keeps the result as a picture. The constructor ties an engine to
 * a GL context and the scene; frame() then renders through draw(), which puts begin() and end()
 * around the work. begin() creates a Frame that holds the locks and the target, and end() reads
 * the target and releases them. at() looks into the picture that end() left, so a frame must have
 * been drawn before. The free functions build small scenes to render.
 */
#include "SceneRenderer.h"

#include "GLPicture.h"
#include "ZandorRuntime/Primitives/ZDRPlaneMesh.h"
#include "ZandorRuntime/Transactions/ZDRTransaction.h"

#include <epoxy/gl.h>
#include <gtest/gtest.h>

// What a frame holds, in the order in which it is taken.
struct SceneRenderer::Frame {
    // Members are made in the order of their declaration and destroyed in reverse. So the GL
    // context is locked before the picture is made and until it is gone; reordering the fields
    // would change the order of the locks.
    explicit Frame(const SceneRenderer& renderer)
        : glLock(renderer.glContext)
        , flushLock((ZDRTransactionLock(), ZDRTransactionUnlock))
        , sceneLock(renderer.context->scene)
        , picture(renderer.width, renderer.height)
    {
    }

    HGLContextLock glLock;
    struct FlushLock {
        void (*unlock)();
        FlushLock(void (*unlock)())
            : unlock(unlock)
        {
        }
        ~FlushLock() { unlock(); }
    } flushLock;
    // Uses the scene of the engine's context, which the constructor has set up.
    ZDREntityLockScene sceneLock;
    GLPicture picture;
};

SceneRenderer::SceneRenderer(
    int32_t profile, const HBRef<ZDRScene>& scene, HBDictionary* options, int32_t samples)
    : glContext(HGLContextCreate(HGLPixelFormatChoose(profile, 24, 8, samples).get()))
    , engine(ZDRQuentaEngineCreateWithOptions(options))
    , context(ZDREngineAdaptorGetContext(engine))
{
    // Setup needs the GL context, so it is locked here, and again for the cleanup in the
    // destructor, which runs before the members let go of engine and context.
    HGLContextLock lock(glContext);
    ZDREngineContextSetGLContext(context, glContext);
    EXPECT_TRUE(ZDREngineAdaptorSetupEngineWithScene(engine, scene, nullptr));
}

SceneRenderer::~SceneRenderer()
{
    HGLContextLock lock(glContext);
    ZDREngineAdaptorCleanup(engine);
}

void SceneRenderer::begin()
{
    // Must come before the GL calls, which need the locked context and the new target. Width and
    // height are read here, so a change of them counts from the next frame.
    current = std::make_unique<Frame>(*this);
    glClearColor(background.r, background.g, background.b, background.a);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
}

void SceneRenderer::end()
{
    // Read while the frame still holds the context; the next line drops target and locks.
    picture = current->picture.read();
    current = nullptr;
}

void SceneRenderer::frame(double time)
{
    // An EXPECT doesn't leave the block, so end() still runs when rendering fails.
    draw([&] { EXPECT_TRUE(ZDREngineAdaptorRender(engine, nullptr, time)); });
}

Pixel SceneRenderer::at(int64_t x, int64_t y) const
{
    // Rows may be longer than 4 * width, so the step from row to row is the layout's. Neither x
    // nor y is checked.
    const uint8_t* bytes = picture->bytes() + y * picture->layout.bytesPerRow + 4 * x;
    return {bytes[0], bytes[1], bytes[2], bytes[3]};
}

HBRef<ZDRMaterial> makeMaterial(const ZDRColor4& diffuse, ZDRLightingModel model)
{
    auto material = ZDRMaterialCreate();
    ZDREffectCommonProfile* profile = ZDRMaterialGetCommonProfile(material);
    ZDREffectCommonProfileSetLightingModel(profile, model);
    ZDREffectCommonProfileSetColor(profile, kZDREffectPropertyDiffuse, &diffuse);
    return material;
}

HBRef<ZDRNode> makePlane(const HBRef<ZDRMaterial>& material, double side)
{
    auto geometry = ZDRGeometryCreate();
    ZDRGeometrySetMesh(
        geometry, ZDRMeshCreatePlane(kZDRMeshElementTriangles, 1, 1, 0, side, side, 0).get());
    ZDRGeometryAppendMaterial(geometry, material);
    auto node = ZDRNodeCreate();
    ZDRNodeSetGeometry(node, geometry);
    return node;
}

HBRef<ZDRNode> makePlane(const ZDRColor4& diffuse)
{
    return makePlane(makeMaterial(diffuse));
}

HBRef<ZDRNode> makeLight(ZDRLightType type, const ZDRColor4& color)
{
    auto light = ZDRLightCreate();
    ZDRLightSetType(light, type);
    ZDRLightSetColor(light, color);
    auto node = ZDRNodeCreate();
    ZDRNodeSetLight(node, light);
    return node;
}

HBRef<ZDRNode> makeCamera()
{
    auto camera = ZDRCameraCreate();
    // From a distance of 4, 90 degrees show 8 units at z = 0. A plane with sides of 2 there is 16
    // pixels high in a picture of 64.
    ZDRProjectionInfosSetYFov(ZDRCameraGetProjectionInfosPtr(camera), 90);
    auto node = ZDRNodeCreate();
    ZDRNodeSetCamera(node, camera);
    moveTo(node, {0, 0, 4});
    return node;
}

HBRef<ZDRScene> makeScene(std::initializer_list<HBRef<ZDRNode>> nodes)
{
    auto scene = ZDRSceneCreate();
    auto root = ZDRNodeCreate();
    ZDRSceneSetRootNode(scene, root);
    // The camera stays the first child: MaterialSquare::draw() finds it that way.
    ZDRNodeAddChildNode(root, makeCamera().get());
    for (const HBRef<ZDRNode>& node : nodes)
        ZDRNodeAddChildNode(root, node);
    return scene;
}

void moveTo(const HBRef<ZDRNode>& node, const ZDRVector3& position)
{
    ZDRTransformsSetPosition(ZDRNodeGetTransform(node), position);
}
