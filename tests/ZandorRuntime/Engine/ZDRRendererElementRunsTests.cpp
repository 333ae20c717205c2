/*
 * Draws scenes with runs, where one GL call draws many elements, and expects the pixels that
 * drawing each element alone gives. Assortment and Row build the scenes, a SceneRenderer draws
 * them with runs, and a PlainRenderer does the same without, to serve as the reference. After
 * frame() the tests compare the two pictures pixel by pixel, count red squares along one line of
 * the picture, or read the statistics of the renderer context, which describe frames already
 * drawn. The later tests take what a run keeps between frames, such as its program, buffer and
 * texture, and check that it outlives changes to the scene, to the limit on drawing and to the GL
 * context.
 */
#include "GLProfiles.h"
#include "LogLines.h"
#include "SceneRenderer.h"
#include "ZandorRuntime/Core/MeshFixtures.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Engine/QuentaEngine/ZDRCommonProfileProgramTree.h"
#include "ZandorRuntime/Engine/QuentaEngine/ZDRRunProgram.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRBufferObject.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRTexture.h"
#include "ZandorRuntime/FX/ZDRShaderModifier.h"
#include "ZandorRuntime/Primitives/ZDRParametricGeometry.h"

#include <functional>
#include <random>

namespace {

// The parameter is the GL profile to render with, so each test below runs once per profile.
class Runs : public testing::TestWithParam<int32_t> { };

// Draws every element alone.
struct PlainRenderer : SceneRenderer {
    PlainRenderer(int32_t profile, const HBRef<ZDRScene>& scene)
        : SceneRenderer(profile, scene)
    {
        // The base constructor has made the context by now, and no frame has been drawn yet, so
        // not even the first one uses runs.
        context->rendererContext->drawsRuns = false;
    }
};

uint32_t drawCount(const SceneRenderer& renderer)
{
    return renderer.context->rendererContext->stats.drawCount;
}

// Compares exactly, without tolerance. The size is taken from a, so b must be at least as wide and
// high.
int64_t countDifferentPixels(const SceneRenderer& a, const SceneRenderer& b)
{
    int64_t count = 0;
    for (int64_t y = 0; y < a.height; y++) {
        for (int64_t x = 0; x < a.width; x++)
            count += a.at(x, y) != b.at(x, y);
    }
    return count;
}

} // namespace

INSTANTIATE_TEST_SUITE_P(
    , Runs, testing::Values(kHGLProfileLegacy, kHGLProfile3_2Core), nameOfProfile);

// Everything at once

namespace {

// A scene of 400 things of all kinds, the same for the same seed.
class Assortment {
public:
    // The order of these steps matters: things pick from the materials and meshes, and every step
    // that draws random numbers shifts the numbers of the steps after it.
    explicit Assortment(uint32_t seed)
        : random(seed)
    {
        for (int i = 0; i < 16; i++)
            materials.push_back(makeAnyMaterial());
        makeShapes();
        std::vector<HBRef<ZDRNode>> nodes{ZDRSceneGetRootNode(scene)};
        for (int i = 0; i < 400; i++) {
            nodes.push_back(makeThing());
            // nodes[0] is the root, and one thing in six goes below a random earlier node instead.
            // The new node is already last in the list, so the modulus leaves it out and it can't
            // become its own parent. In the first round the size is 2, and anything % 1 is 0, the
            // root.
            ZDRNodeAddChildNode(nodes[oneIn(6) ? random() % (nodes.size() - 1) : 0], nodes.back());
        }
        addLights();
    }

    HBRef<ZDRScene> scene = makeScene({});

private:
    // The generator yields 32 bits, so dividing by 2^32 keeps the fraction below 1. For example,
    // 2147483648 is one half, and within(0.2, 0.8) gives 0.5.
    double within(double low, double high) { return low + (high - low) * random() / 4294967296.0; }
    // The count must not be 0, as it is the divisor.
    bool oneIn(uint32_t count) { return random() % count == 0; }
    ZDRColor4 anyColor()
    {
        auto any = [this] { return float(within(0, 1)); };
        // The declarators are evaluated in order and blue comes after them, so a seed gives the
        // same colour with every compiler. As arguments of a function call the three draws would
        // have no fixed order.
        float red = any(), green = any();
        return {red, green, any(), 1};
    }

    HBRef<ZDRImage> makeStripes()
    {
        std::vector<uint32_t> pixels(8 * 8);
        // Columns 0 to 3 of each line get one colour and columns 4 to 7 the other: pixel 11 is in
        // column 3 of the second line and gets the first.
        for (size_t i = 0; i < pixels.size(); i++)
            pixels[i] = i % 8 < 4 ? 0xFFE08040 : 0xFF4080E0;
        return ZDRImageCreateWithHGImage(
            HGImageCreate({8, 8, 32}, pixels.data(), int64_t(4 * pixels.size())).get());
    }

    // Turns each feature on by its own draw, so that materials differ in which features they
    // combine and not just in their values.
    HBRef<ZDRMaterial> makeAnyMaterial()
    {
        // The second draw happens only if the first fails: 8 of 64 materials are constant, 7 are
        // Lambert and 49 are Blinn on average.
        auto model = oneIn(8) ? kZDRLightingModelConstant
            : oneIn(8)        ? kZDRLightingModelLambert
                              : kZDRLightingModelBlinn;
        auto material = makeMaterial(anyColor(), model);
        ZDREffectCommonProfile* profile = ZDRMaterialGetCommonProfile(material);
        auto setColor = [&](ZDREffectProperty property) {
            ZDRColor4 color = anyColor();
            ZDREffectCommonProfileSetColor(profile, property, &color);
        };
        auto setStripes = [&](ZDREffectProperty property) {
            ZDREffectCommonProfileSetImage(profile, property, stripes);
        };
        if (oneIn(3)) {
            setColor(kZDREffectPropertySpecular);
            ZDREffectCommonProfileSetFloatProperty(
                profile, kZDREffectPropertyShininess, float(within(0, 1)));
        }
        if (oneIn(4))
            setStripes(kZDREffectPropertyDiffuse);
        if (oneIn(6))
            setStripes(kZDREffectPropertyNormal);
        if (oneIn(8))
            setStripes(kZDREffectPropertyReflective);
        // Reflective had its chance of an image above, so about one material in 40 gets both
        // calls, the image first and then the colour.
        for (auto property : {kZDREffectPropertyReflective, kZDREffectPropertyEmission,
                 kZDREffectPropertyFilter, kZDREffectPropertyAmbient}) {
            if (oneIn(5))
                setColor(property);
        }
        // The range stays clear of 0 and 1, so this never sets a value at either end.
        if (oneIn(6))
            ZDREffectCommonProfileSetFloatProperty(
                profile, kZDREffectPropertyTransparency, float(within(0.2, 0.8)));
        ZDREffectCommonProfileSetPerPixelLit(profile, !oneIn(8));
        ZDRMaterialSetDoubleSided(material, oneIn(6));
        ZDRMaterialSetCullMode(material, oneIn(8));
        ZDRMaterialSetEnableWriteInDepthBuffer(material, !oneIn(8));
        if (oneIn(8)) {
            // Red is taken from the normal, so a normal that belongs to another element would show
            // up in the pixels.
            auto modifier = ZDRShaderModifierCreate(
                "_surface.diffuse.r = _surface.normal.x;"_hb, kZDRShaderModifierSurface);
            ZDREntitySetShaderModifiers(material, HBArrayCreate({modifier.get()}).get());
        }
        return material;
    }

    void makeShapes()
    {
        for (auto kind : {&kZDRBoxCallBacks, &kZDRPyramidCallBacks, &kZDRSphereCallBacks,
                 &kZDRTorusCallBacks, &kZDRPlaneCallBacks})
            meshes.push_back(ZDRGeometryGetMesh(ZDRParametricGeometryCreate(nullptr, *kind).get()));
        // One that has no normals.
        meshes.push_back(makeMesh(
            {makeSource(kZDRMeshSemanticVertex, 3, {0, 0, 1, 1, 0, 0, -1, 1, 0, -1, -1, 0})},
            {makeElement(kZDRMeshElementTriangles, {0, 1, 2, 0, 2, 3, 0, 3, 1})}));
    }

    // Two geometries in three share one of the 16 materials and the others get one of their own,
    // so both shared and separate materials occur among the elements.
    HBRef<ZDRGeometry> makeGeometry()
    {
        auto geometry = ZDRGeometryCreate();
        ZDRGeometrySetMesh(geometry, meshes[random() % meshes.size()]);
        HBRef<ZDRMaterial> material = oneIn(3) ? makeMaterial(anyColor(), kZDRLightingModelBlinn)
                                               : materials[random() % materials.size()];
        ZDRGeometryAppendMaterial(geometry, material);
        return geometry;
    }

    HBRef<ZDRNode> makeThing()
    {
        // The first call has to make a geometry, because the modulus below can't be 0. Later calls
        // make one about half of the time, and even then the node may get an older one, so several
        // nodes can share a geometry.
        if (geometries.empty() || oneIn(2))
            geometries.push_back(makeGeometry());
        auto node = ZDRNodeCreate();
        ZDRNodeSetGeometry(node, geometries[random() % geometries.size()]);
        ZDRTransforms* transform = ZDRNodeGetTransform(node);
        ZDRVector3 place, angles;
        for (double* number : {&place.x, &place.y, &place.z})
            *number = within(-5, 5);
        for (double* number : {&angles.x, &angles.y, &angles.z})
            *number = within(0, 6);
        ZDRTransformsSetPosition(transform, place);
        ZDRTransformsSetEulerRotation(transform, angles);
        double size = within(0.3, 0.8);
        // A negative x mirrors the thing and reverses the winding of its triangles. The z scale is
        // drawn separately, so the scale is uneven as well.
        ZDRTransformsSetScale(transform, {oneIn(8) ? -size : size, size, within(0.3, 0.8)});
        if (oneIn(15))
            ZDRNodeSetAlpha(node, float(within(0.2, 0.9)));
        // Gives -1, 0 or 1. The cast comes before the subtraction because the remainder is
        // unsigned and 0 - 1 would wrap.
        if (oneIn(20))
            ZDRNodeSetRenderingPriority(node, int(random() % 3) - 1);
        ZDRNodeSetHidden(node, oneIn(25));
        return node;
    }

    void addLights()
    {
        for (auto type : {kZDRLightTypeAmbient, kZDRLightTypeDirectional, kZDRLightTypeOmni,
                 kZDRLightTypeSpot}) {
            auto light = makeLight(type, anyColor());
            moveTo(light, {within(-6, 6), within(-6, 6), 10});
            ZDRNodeAddChildNode(ZDRSceneGetRootNode(scene), light);
        }
        // The node is found only by being the root's first child, so whatever is inserted before
        // it would be moved in its place.
        moveTo(ZDRSceneGetRootNode(scene)->firstChild, {0, 0, 8});
    }

    // All choices come from this one generator. Its sequence is fixed by the C++ standard, while
    // the results of the standard distributions are not, which is why the helpers above do their
    // own arithmetic.
    std::mt19937 random;
    HBRef<ZDRImage> stripes = makeStripes();
    std::vector<HBRef<ZDRMaterial>> materials;
    std::vector<HBRef<ZDRMesh>> meshes;
    std::vector<HBRef<ZDRGeometry>> geometries;
};

} // namespace

TEST_P(Runs, LookLikeElementsThatAreDrawnAlone)
{
    // The seed differs from run to run, and the trace prints it with a failure so that the scene
    // can be built again.
    uint32_t seed = std::random_device()();
    SCOPED_TRACE(seed);
    bool hasLargeMeshes = seed % 2;
    // The two scenes are built separately from one seed, so they are equal but share no nodes or
    // materials.
    SceneRenderer runs(GetParam(), Assortment(seed).scene);
    PlainRenderer alone(GetParam(), Assortment(seed).scene);
    for (SceneRenderer* renderer : {&runs, static_cast<SceneRenderer*>(&alone)}) {
        renderer->width = renderer->height = 256;
        // Both renderers get the same setting, so that drawing in runs remains the only difference
        // between them. Odd seeds turn it off and even seeds turn it on.
        renderer->context->rendererContext->drawsOnProcessor = !hasLargeMeshes;
    }
    uint32_t programCount = 0; // the first frame compiles what the others need
    for (int frame = 1; frame <= 3; frame++) {
        runs.frame();
        alone.frame();
        EXPECT_EQ(countDifferentPixels(runs, alone), 0) << "frame " << frame;
        uint32_t count = runs.context->rendererContext->stats.prgCount;
        // exchange() returns the count of the frame before and stores the new one. In the first
        // frame that is the initial 0; in the second and third it must equal the new count, so no
        // program may be added after the first frame.
        EXPECT_EQ(std::exchange(programCount, count), frame == 1 ? 0 : count) << "frame " << frame;
    }
    // If drawing alone takes 300 calls, runs must take fewer than 240 for an odd seed and fewer
    // than 285 for an even one.
    EXPECT_LT(drawCount(runs), drawCount(alone) * (hasLargeMeshes ? 0.8 : 0.95));
}

// One run

namespace {

constexpr int kCount = 20;

// Equal red squares side by side, each with a material of its own.
struct Row {
    Row()
    {
        for (int i = 0; i < kCount; i++) {
            auto box = makePlane(makeMaterial({1, 0, 0, 1}), 0.3);
            // makePlane() is called for each box, but all of them get the one mesh of the row, so
            // at first only materials and positions differ.
            ZDRGeometrySetMesh(ZDRNodeGetGeometry(box), mesh);
            // Centres the row on 0: the boxes go from -7.125 to 7.125 in steps of 0.75. The gaps
            // between them are what lets countRed() tell them apart.
            moveTo(box, {0.75 * (i - 9.5), 0, 0});
            ZDRNodeAddChildNode(ZDRSceneGetRootNode(scene), box);
            boxes.push_back(box);
        }
    }
    // The pointer is borrowed from the geometry of the box, so it is good only while the box keeps
    // that material.
    ZDRMaterial* material(int index) const
    {
        return ZDRGeometryGetMaterialAtIndex(ZDRNodeGetGeometry(boxes[size_t(index)]), 0);
    }

    HBRef<ZDRScene> scene = makeScene({});
    HBRef<ZDRMesh> mesh =
        ZDRGeometryGetMesh(ZDRNodeGetGeometry(makePlane(ZDRMaterialCreate(), 0.3).get()));
    std::vector<HBRef<ZDRNode>> boxes;
};

int countRed(const SceneRenderer& renderer)
{
    int count = 0;
    for (int x = 0; x < renderer.width; x++) {
        // The test of x comes first, so that no pixel left of the picture is read.
        bool wasRed = x && renderer.at(x - 1, 32) == Pixel{255, 0, 0, 255};
        count += !wasRed && renderer.at(x, 32) == Pixel{255, 0, 0, 255};
    }
    return count;
}

} // namespace

// Each case changes a row after it has been drawn as a run, and the next frame must look like the
// first frame of a renderer that has never seen the row before the change.
TEST_P(Runs, FollowTheirElements)
{
    struct {
        const char* name;
        std::function<void(Row&)> change;
    } const cases[] = {
        {"nothing", [](Row&) {}},
        {"colour",
            [](Row& row) {
                ZDRColor4 green{0, 1, 0, 1};
                ZDREffectCommonProfileSetColor(ZDRMaterialGetCommonProfile(row.material(7)),
                    kZDREffectPropertyDiffuse, &green);
            }},
        {"mesh",
            [](Row& row) {
                auto larger = makePlane(ZDRMaterialCreate(), 1);
                ZDRGeometrySetMesh(ZDRNodeGetGeometry(row.boxes[7]),
                    ZDRGeometryGetMesh(ZDRNodeGetGeometry(larger)));
            }},
        {"opacity", [](Row& row) { ZDRNodeSetAlpha(row.boxes[7], 0.5); }},
        {"modifier",
            [](Row& row) {
                auto modifier = ZDRShaderModifierCreate(
                    "_surface.diffuse.b = 1.;"_hb, kZDRShaderModifierSurface);
                ZDREntitySetShaderModifiers(row.material(7), HBArrayCreate({modifier.get()}).get());
            }},
        {"leaves", [](Row& row) { ZDRNodeRemoveFromParentNode(row.boxes[7]); }},
        {"the first leaves", [](Row& row) { ZDRNodeRemoveFromParentNode(row.boxes[0]); }},
    };
    for (auto& [name, change] : cases) {
        Row row;
        SceneRenderer renderer(GetParam(), row.scene);
        renderer.width = 128;
        renderer.frame();
        // Shows that all boxes were in one run before the change; otherwise the case would prove
        // nothing about runs.
        EXPECT_EQ(drawCount(renderer), 1u) << name;
        change(row);
        renderer.frame();
        PlainRenderer fresh(GetParam(), row.scene);
        fresh.width = 128;
        fresh.frame();
        EXPECT_EQ(countDifferentPixels(renderer, fresh), 0) << name;
    }
}

TEST_P(Runs, DrawAllThatIsMirroredWithOneMoreCall)
{
    Row row;
    // Every second box is mirrored, so neighbours always differ in winding. Joining only
    // neighbours would take 20 calls; two calls mean that the ten of each kind are brought
    // together. A mirrored square looks the same, so all 20 are still counted.
    for (size_t i = 0; i < kCount; i += 2)
        ZDRTransformsSetScale(ZDRNodeGetTransform(row.boxes[i]), {-1, 1, 1});
    SceneRenderer renderer(GetParam(), row.scene);
    renderer.width = 128;
    renderer.frame();
    EXPECT_EQ(countRed(renderer), kCount);
    EXPECT_EQ(drawCount(renderer), 2u);
}

// All lines, and then their smooth edges.
TEST_P(Runs, DrawTheEdgesOfAllLinesWithOneMoreCall)
{
    Row row;
    // The line leans, so its edges cross pixels partly. It is 0.4 wide and the boxes are 0.75
    // apart, so the lines don't touch.
    auto line = makeMesh({makeSource(kZDRMeshSemanticVertex, 3, {-0.2f, -1, 0, 0.2f, 1.3f, 0})},
        {makeElement(kZDRMeshElementLines, {0, 1})});
    for (const HBRef<ZDRNode>& node : row.boxes)
        ZDRGeometrySetMesh(ZDRNodeGetGeometry(node), line);
    SceneRenderer renderer(GetParam(), row.scene);
    PlainRenderer alone(GetParam(), row.scene);
    renderer.width = alone.width = 128;
    renderer.frame();
    alone.frame();
    EXPECT_EQ(countRed(renderer), kCount);
    EXPECT_EQ(countDifferentPixels(renderer, alone), 0);
    // Only the legacy profile is expected to need the second call for the edges.
    EXPECT_EQ(drawCount(renderer), GetParam() == kHGLProfileLegacy ? 2u : 1u);
}

// One material differs from its neighbours in one number.
TEST_P(Runs, KeepTheNumbersOfEachMaterial)
{
    static constexpr ZDRColor4 kWhite{1, 1, 1, 1};
    for (auto number : kZDREffectCommonProfileFloats) {
        Row row;
        // The light, and the white specular and reflective colours below, give the numbers
        // something to act on in the picture.
        ZDRNodeAddChildNode(
            ZDRSceneGetRootNode(row.scene), makeLight(kZDRLightTypeDirectional).get());
        for (int i = 0; i < kCount; i++) {
            ZDREffectCommonProfile* profile = ZDRMaterialGetCommonProfile(row.material(i));
            ZDREffectCommonProfileSetLightingModel(profile, kZDRLightingModelBlinn);
            for (auto property : {kZDREffectPropertySpecular, kZDREffectPropertyReflective})
                ZDREffectCommonProfileSetColor(profile, property, &kWhite);
            profile->indexOfRefraction = 1.5f;
            profile->fresnelExponent = 2;
            // This comes last, because the number may be one of the two set just above and would
            // be overwritten.
            if (i == 7)
                profile->*number = 0.3f;
        }
        SceneRenderer renderer(GetParam(), row.scene);
        PlainRenderer alone(GetParam(), row.scene);
        renderer.width = alone.width = 128;
        renderer.frame();
        alone.frame();
        EXPECT_EQ(countDifferentPixels(renderer, alone), 0);
    }
}

TEST_P(Runs, AreCutWhereDrawingStops)
{
    Row row;
    SceneRenderer renderer(GetParam(), row.scene);
    renderer.width = 128;
    // A limit of n lets n - 1 squares through: 1 gives none, 13 gives 12, and 21 is the first that
    // gives all 20. A limit of 0 means no limit. One renderer goes through all of them, so a run
    // that was cut must also grow back.
    for (auto [most, expected] : {std::pair(0u, 20), {1u, 0}, {13u, 12}, {21u, 20}}) {
        ZDRRendererContextResetStats(renderer.context->rendererContext);
        ZDREngineContextSetMaxDrawingCommand(renderer.context, most);
        renderer.frame();
        EXPECT_EQ(countRed(renderer), expected) << most;
        // The step counts elements and not GL calls, even when a single call draws them all.
        EXPECT_EQ(renderer.context->rendererContext->stats.drawStep, uint32_t(expected)) << most;
    }
}

// Returns the first run program in the tree, or null if there is none. The pointer is borrowed,
// and a frame has to be drawn first for the programs to exist.
static ZDRRunProgram* findRunProgram(const SceneRenderer& renderer)
{
    for (auto [hashCode, cache] :
        ZDREngineContextGetProgramTree(renderer.context, false)->programs) {
        if (cache.program->runProgram)
            return static_cast<ZDRRunProgram*>(cache.program->runProgram.get());
    }
    return nullptr;
}

// The program belongs to all materials that are drawn with it.
TEST_P(Runs, KeepTheirProgramWhenTheFirstMaterialGoes)
{
    Row row;
    SceneRenderer renderer(GetParam(), row.scene);
    renderer.frame();
    ZDRRunProgram* program = findRunProgram(renderer);
    ASSERT_TRUE(program);
    ZDRNodeRemoveFromParentNode(row.boxes[0]);
    // The row holds a reference as well, so removing the node from the scene isn't enough to let
    // go of its material.
    row.boxes[0] = nullptr;
    renderer.frame();
    // The same address means that the program was kept and not built anew.
    EXPECT_EQ(findRunProgram(renderer), program);
}

TEST_P(Runs, AreDrawnElementByElementWhenGLRefusesTheirProgram)
{
    Row row;
    SceneRenderer renderer(GetParam(), row.scene);
    renderer.width = 128;
    renderer.frame();
    ZDRRunProgram* program = findRunProgram(renderer);
    ASSERT_TRUE(program);
    // Done after a frame, because the run program has to exist before its GL program can be
    // replaced with one that can't compile.
    program->program = ZDRFXGLSLProgramCreateWithSources("nonsense"_hb, "nonsense"_hb);
    program->program->hasStandIn = false;
    LogLines log;
    for (int i = 0; i < 2; i++) {
        ZDRRendererContextResetStats(renderer.context->rendererContext);
        renderer.frame();
        EXPECT_EQ(countRed(renderer), kCount);
        EXPECT_EQ(drawCount(renderer), uint32_t(kCount));
        // The first frame must log the failure and the second must log nothing, although both fall
        // back to 20 single calls.
        EXPECT_EQ(log.take().empty(), i == 1); // it isn't compiled again
    }
}

// GL contexts

TEST_P(Runs, GoOnWhenARendererLeavesTheirShareGroup)
{
    Row row;
    auto format = HGLPixelFormatChoose(GetParam(), 24, 8, 0);
    // Made outside the block below so that the share group outlives both renderers and can still
    // be asked about their objects at the end.
    auto shared = HGLContextCreate(format);
    GLuint buffer = 0, texture = 0;
    {
        SceneRenderer stays(GetParam(), row.scene), leaves(GetParam(), row.scene);
        // Moves the renderer to the context and draws one frame there. The statistics are reset so
        // that the single call belongs to this frame.
        auto show = [](SceneRenderer& renderer, const HBRef<HGLContext>& context) {
            renderer.glContext = context;
            ZDREngineContextSetGLContext(renderer.context, context);
            renderer.width = 128;
            ZDRRendererContextResetStats(renderer.context->rendererContext);
            renderer.frame();
            EXPECT_EQ(countRed(renderer), kCount);
            EXPECT_EQ(drawCount(renderer), 1u);
        };
        show(stays, HGLContextCreate(format, shared));
        show(leaves, HGLContextCreate(format, shared));
        // The names are read before the move, since the renderer has other objects afterwards.
        buffer = GLuint(leaves.context->rendererContext->runBuffer->name);
        texture = GLuint(leaves.context->rendererContext->runTexture->name);
        // This context shares with no other, so the renderer can't use its old buffer and texture
        // here and has to leave them behind deleted. The other renderer must still draw in the old
        // group.
        show(leaves, HGLContextCreate(format));
        show(stays, stays.glContext);
        // Names mean something only within their share group, so a context of that group has to be
        // current for the questions below. The lock is declared after the renderers and is
        // therefore released before they are destroyed.
        HGLContextLock lock(shared);
        EXPECT_FALSE(glIsBuffer(buffer));
        EXPECT_FALSE(glIsTexture(texture));
        buffer = GLuint(stays.context->rendererContext->runBuffer->name);
        texture = GLuint(stays.context->rendererContext->runTexture->name);
        // Makes sure that the name is in use now, so that its absence after the block shows that
        // destroying the renderer deleted the buffer.
        EXPECT_TRUE(glIsBuffer(buffer));
    }
    HGLContextLock lock(shared);
    EXPECT_FALSE(glIsBuffer(buffer));
    EXPECT_FALSE(glIsTexture(texture));
}

TEST_P(Runs, LeaveTexturesOfTheProgramBound)
{
    Row row;
    SceneRenderer renderer(GetParam(), row.scene);
    // Renders through the engine inside draw(), so that the bindings can be set right before the
    // frame and read right after it, with the same context current.
    renderer.draw([&] {
        GLint unitCount = 0;
        glGetIntegerv(GL_MAX_COMBINED_TEXTURE_IMAGE_UNITS, &unitCount);
        GLuint texture = 0;
        glGenTextures(1, &texture);
        for (GLint unit = 0; unit < unitCount; unit++) {
            glActiveTexture(GLenum(GL_TEXTURE0 + unit));
            // Generating only reserves the name; the first binding makes it a buffer texture.
            // Every unit gets it, so the test needs no knowledge of which units a run uses.
            glBindTexture(GL_TEXTURE_BUFFER, texture);
        }
        EXPECT_TRUE(ZDREngineAdaptorRender(renderer.engine, nullptr, 0));
        // One call shows that the row was drawn as a run, which is the case that matters here.
        EXPECT_EQ(drawCount(renderer), 1u);
        for (GLint unit = 0; unit < unitCount; unit++) {
            GLint bound = 0;
            // The binding belongs to the active unit, so each unit has to be selected before it is
            // queried.
            glActiveTexture(GLenum(GL_TEXTURE0 + unit));
            glGetIntegerv(GL_TEXTURE_BINDING_BUFFER, &bound);
            EXPECT_EQ(bound, GLint(texture)) << unit;
        }
        // Deleting a texture also unbinds it from all units of the current context, and unit 0 is
        // the one that GL starts with.
        glDeleteTextures(1, &texture);
        glActiveTexture(GL_TEXTURE0);
    });
}
