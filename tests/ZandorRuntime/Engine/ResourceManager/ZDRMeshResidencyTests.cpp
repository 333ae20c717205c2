/*
 * Draws meshes into a small picture, with a legacy and a core profile, and checks a pixel, the
 * number of GL buffers or the log. The picture is cleared to zero first, so with a program that
 * writes white a red of 0 means that nothing was drawn there. Between draws the tests change
 * elements, sources and buffers, which shows whether the manager brings the GPU's copy up to date.
 */
#include "LogLines.h"
#include "ZandorRuntime/Engine/ResourceManager/GPUFixture.h"

#include <epoxy/egl.h>

class MeshesOnTheGPU : public testing::TestWithParam<int32_t> {
protected:
    // The picture lasts for this call alone, so the pixel is read before the end. The program has
    // to be bound first, as drawing a mesh binds none. An error that drawing leaves in GL fails
    // the test here.
    Pixel drawn(const HBRef<ZDRMesh>& mesh, const HBRef<ZDRFXProgram>& program)
    {
        GLPicture picture(8, 8);
        glClearColor(0, 0, 0, 0);
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        gpu.use(program);
        gpu.draw(mesh);
        Pixel pixel = readPixel(4, 4);
        EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
        return pixel;
    }

    // The order matters: the lock needs the GPU's context and, declared later, is released before
    // the GPU goes.
    GPU gpu{GetParam()};
    HGLContextLock lock{gpu.glContext};
};

INSTANTIATE_TEST_SUITE_P(
    ZDR, MeshesOnTheGPU, testing::Values(kHGLProfileLegacy, kHGLProfile3_2Core), nameOfProfile);

// Writes one attribute as colour.
static HBRef<ZDRFXGLSLProgram> show(const std::string& attribute, const std::string& color)
{
    // The colour is a GLSL expression over v, the varying that carries the attribute.
    return makeProgram("varying vec4 v;\nvoid main() { gl_FragColor = " + color + "; }\n",
        "attribute vec4 " + attribute + ";\nvarying vec4 v;\n", "v = " + attribute + ";");
}

// Gives each of the cover's three corners the same value, so interpolation can't change it and the
// pixel is known beforehand.
template <class T> static std::vector<T> threeTimes(const std::vector<T>& numbers)
{
    std::vector<T> all;
    for (int i = 0; i < 3; i++)
        all.insert(all.end(), numbers.begin(), numbers.end());
    return all;
}

TEST_P(MeshesOnTheGPU, ArriveInEachTypeOfNumbers)
{
    using Bytes = std::vector<uint8_t>;
    // A half has 5 exponent bits with a bias of 15 above 10 fraction bits: 0x3800 holds the
    // exponent 14, so 2^-1, and 0x3C00 holds 15, so 2^0.
    constexpr uint16_t half = 0x3800, one = 0x3C00; // 0.5 and 1
    // GL fills missing components from (0, 0, 0, 1), so the texture coordinates .5 and 1 arrive as
    // (.5, 1, 0, 1). Colours and normals are scaled: 255 becomes 1, and -127 becomes -1, which the
    // shader turns into 0. Joints must arrive as whole numbers: 3 / 255 in the shader gives 3 in
    // the picture.
    struct {
        HBRef<ZDRMeshSource> source;
        const char *attribute, *color;
        Pixel expected;
    } cases[] = {
        {makeSource(
             kZDRMeshSemanticColor, 4, kZDRBaseTypeUChar, threeTimes(Bytes{64, 128, 255, 255})),
            "a_color", "v", {64, 128, 255, 255}},
        {makeSource(kZDRMeshSemanticTexcoord, 2, kZDRBaseTypeHalf,
             threeTimes(std::vector<uint16_t>{half, one})),
            "a_texCoord0", "v", {128, 255, 0, 255}},
        {makeSource(kZDRMeshSemanticNormal, 3, kZDRBaseTypeChar,
             threeTimes(std::vector<int8_t>{127, 0, -127})),
            "a_normal", "v * .5 + .5", {255, 128, 0, 255}},
        {makeSource(kZDRMeshSemanticJoints, 4, kZDRBaseTypeUChar, threeTimes(Bytes{3, 0, 0, 0})),
            "a_skinningJoints", "vec4(v.rgb / 255., 1.)", {3, 0, 0, 255}},
    };
    for (auto& [source, attribute, color, expected] : cases) {
        Pixel pixel = drawn(makeCover({source}), show(attribute, color));
        // One step either way is allowed, because .5 * 255 = 127.5 may be rounded up or down.
        for (size_t i = 0; i < 4; i++)
            EXPECT_NEAR(pixel[i], expected[i], 1) << attribute << " " << i;
    }
}

TEST_P(MeshesOnTheGPU, AreWholeThoughASourceIsShort)
{
    using Bytes = std::vector<uint8_t>;
    // One colour for three vertices. GL would read past the end of such a buffer for the other
    // two.
    auto color = makeSource(kZDRMeshSemanticColor, 4, kZDRBaseTypeUChar, Bytes{0, 255, 0, 255});
    auto mesh = makeCover({color});
    Pixel pixel = drawn(mesh, show("a_color", "vec4(v.rgb, 1.)"));
    EXPECT_GT(pixel[0], 0); // white at the other two corners
    EXPECT_EQ(pixel[1], 255);

    LogLines log;
    // Index 2 is the last vertex there is, 3 the first beyond. Each element is drawn twice, yet
    // the log has one line in the end: the complaint about index 3 isn't repeated.
    for (uint32_t index : {2u, 3u}) {
        auto element = makeElement(kZDRMeshElementTriangles, {0, 1, index});
        ZDRMeshReplaceElementAtIndex(mesh, element, 0);
        EXPECT_EQ(drawn(mesh, makePlainProgram("vec4(1.)"))[0], index == 2 ? 255 : 0);
        drawn(mesh, makePlainProgram("vec4(1.)"));
    }
    EXPECT_EQ(log.take().size(), 1u);

    // The second triangle, which comes later, leaves the vertices.
    auto element = makeElement(kZDRMeshElementTriangles, {0, 1, 2, 0, 1, 9});
    // A count of 1 leaves the index 9 out of use.
    ZDRMeshElementSetCount(element, 1);
    ZDRMeshReplaceElementAtIndex(mesh, element, 0);
    EXPECT_EQ(drawn(mesh, makePlainProgram("vec4(1.)"))[0], 255);
    ZDRMeshElementSetCount(element, 2);
    // The first triangle alone would cover the pixel, so black shows that the element is left out
    // as a whole.
    EXPECT_EQ(drawn(mesh, makePlainProgram("vec4(1.)"))[0], 0);
    EXPECT_EQ(log.take().size(), 1u);
}

// Takes three numbers a vertex: nine floats make three vertices.
static HBRef<ZDRMeshSource> makeMutableSource(const std::vector<float>& positions)
{
    auto data = HBDataCreate(positions.data(), int64_t(positions.size() * sizeof(float)));
    return ZDRMeshSourceCreateMutable(
        data, kZDRMeshSemanticVertex, int64_t(positions.size()) / 3, 3, kHBNumberTypeFloat);
}

TEST_P(MeshesOnTheGPU, ShowVerticesThatWereAppended)
{
    // All corners lie beyond 1, outside the picture. Drawing them once makes a buffer for three
    // vertices, which the appended ones then have to get into.
    auto source = makeMutableSource({5, 5, 0, 6, 5, 0, 5, 6, 0});
    auto mesh = makeMesh({source}, {makeElement(kZDRMeshElementTriangles, {0, 1, 2})});
    auto program = makePlainProgram("vec4(1.)");
    EXPECT_EQ(drawn(mesh, program)[0], 0);
    const ZDRVector3 more[] = {{-1, -1, 0}, {3, -1, 0}, {-1, 3, 0}};
    ZDRMeshSourceAppendVector3(source, more, 3);
    // Indices 3 to 5 are the appended vertices. The first element stays and still shows nothing.
    ZDRMeshAppendElement(mesh, makeElement(kZDRMeshElementTriangles, {3, 4, 5}).get());
    EXPECT_EQ(drawn(mesh, program)[0], 255);
}

TEST_P(MeshesOnTheGPU, ShareTheBufferOfInterleavedSources)
{
    // Four sources in one block: position, normal, colour and texture coordinates.
    constexpr int64_t stride = 12 * sizeof(float);
    // Each vertex takes 12 floats: position from 0, normal from 3, colour from 6 and texture
    // coordinates from 10. The colour is (0, .5, 1, 1).
    std::vector<float> numbers;
    for (auto [x, y] : {std::pair{-1.f, -1.f}, {3.f, -1.f}, {-1.f, 3.f}})
        numbers.insert(numbers.end(), {x, y, 0, 0, 0, 1, 0, .5f, 1, 1, 0, 0});
    auto data = HBDataCreate(numbers.data(), int64_t(numbers.size() * sizeof(float)));
    // Offsets are given in floats here and turned into bytes: the colour's 6 becomes 24 in a
    // stride of 48.
    auto accessor = [&](int64_t components, int64_t offset) {
        return ZDRSourceAccessorCreate(
            kZDRBaseTypeFloat, components, 3, stride, offset * int64_t(sizeof(float)));
    };
    auto owner = ZDRMeshSourceCreateWithData(accessor(3, 0).get(), data, kZDRMeshSemanticVertex);
    // Only the owner is made with the data. The others name it as their accessor's source, which
    // ties all four to one buffer.
    auto other = [&](ZDRMeshSourceSemantic semantic, int64_t components, int64_t offset) {
        auto reads = accessor(components, offset);
        ZDRSourceAccessorSetSource(reads, owner);
        return ZDRMeshSourceCreateWithAccessor(reads, semantic);
    };
    auto mesh =
        makeMesh({owner, other(kZDRMeshSemanticNormal, 3, 3), other(kZDRMeshSemanticColor, 4, 6),
                     other(kZDRMeshSemanticTexcoord, 2, 10)},
            {makeElement(kZDRMeshElementTriangles, {0, 1, 2})});
    Pixel pixel = drawn(mesh, show("a_color", "v"));
    EXPECT_NEAR(pixel[1], 128, 1);
    EXPECT_EQ(pixel[2], 255);
    EXPECT_EQ(gpu.context->stats.vboCount, 1u);
}

TEST_P(MeshesOnTheGPU, LeaveStatesAloneAfterLines)
{
    auto lines = makeCover();
    ZDRMeshReplaceElementAtIndex(lines, makeElement(kZDRMeshElementLines, {0, 1}).get(), 0);
    // Two states that drawing lines could disturb. Without reads from depth every fragment has to
    // pass, which GL knows as GL_ALWAYS.
    ZDRRendererContextSetEnableReadsFromDepth(gpu.context, false);
    glDisable(GL_BLEND);
    drawn(lines, makePlainProgram("vec4(1.)"));
    GLint function = 0;
    glGetIntegerv(GL_DEPTH_FUNC, &function);
    EXPECT_EQ(function, GL_ALWAYS);
    EXPECT_FALSE(glIsEnabled(GL_BLEND));
}

TEST_P(MeshesOnTheGPU, TakeOtherIndicesAndBuffersAtOnce)
{
    auto mesh = makeCover();
    auto program = makePlainProgram("vec4(1.)");
    EXPECT_EQ(drawn(mesh, program)[0], 255);

    // The same element gets other indices.
    ZDRMeshElement* element = ZDRMeshGetElementAtIndex(mesh, 0);
    // A triangle without area, so the pixel stays black. Type and count are the same as before;
    // only the indices can make the difference.
    auto none = makeElement(kZDRMeshElementTriangles, {0, 0, 0});
    ZDRMeshElementSetIndexes(element, none->indexes, 2);
    EXPECT_EQ(drawn(mesh, program)[0], 0);
    ZDRMeshElementSetIndexes(element, makeElement(kZDRMeshElementTriangles, {0, 1, 2})->indexes, 2);
    EXPECT_EQ(drawn(mesh, program)[0], 255);

    // The application attaches a buffer of its own, in which all positions are far away.
    std::vector<float> far(9, 7);
    GLuint name = 0;
    glGenBuffers(1, &name);
    glBindBuffer(GL_ARRAY_BUFFER, name);
    glBufferData(GL_ARRAY_BUFFER, 36, far.data(), GL_STATIC_DRAW);
    auto buffer = ZDRBufferObjectCreate(name, kZDRBufferObjectTargetVertices, 36);
    ZDRResourceManagerMakeMeshSourceResident(
        gpu.manager, ZDRMeshGetVertices(mesh), buffer, gpu.context);
    EXPECT_EQ(drawn(mesh, program)[0], 0);
    glDeleteBuffers(1, &name);
}

TEST_P(MeshesOnTheGPU, CanBePackedIntoLargeBuffers)
{
    // Set before the first draw, which is when the meshes get their buffers.
    gpu.manager->packsMeshes = true;
    auto program = makePlainProgram("vec4(1.)");
    std::vector<HBRef<ZDRMesh>> meshes{makeCover(), makeCover(), makeCover()};
    for (const auto& mesh : meshes)
        EXPECT_EQ(drawn(mesh, program)[0], 255);
    // Three meshes were drawn, but they share one buffer for vertices and one for indices.
    EXPECT_EQ(gpu.context->stats.vboCount, 1u);
    EXPECT_EQ(gpu.context->stats.iboCount, 1u);

    auto packer = ZDRMeshPackerCreate(64, 64);
    // 30 floats are 120 bytes, more than a whole buffer of 64, so no new buffer would help.
    auto large = makeSource(kZDRMeshSemanticVertex, 3, std::vector<float>(30));
    EXPECT_FALSE(ZDRMeshPackerAllocMeshSource(packer, gpu.context, large));
    auto first = ZDRMeshPackerAllocMeshSource(packer, gpu.context, ZDRMeshGetVertices(meshes[0]));
    auto second = ZDRMeshPackerAllocMeshSource(packer, gpu.context, ZDRMeshGetVertices(meshes[1]));
    EXPECT_EQ(first->memoryBlock->offset, 0u);
    EXPECT_NE(first->name, second->name); // 36 of 64 bytes were taken
}

TEST_P(MeshesOnTheGPU, AreNotDrawnWithoutMemory)
{
    // GL is asked for more than there is. Epoxy's own function, when nobody has used it yet, would
    // call what the pointer holds.
    static const auto fill =
        reinterpret_cast<decltype(epoxy_glBufferData)>(eglGetProcAddress("glBufferData"));
    // The pointer belongs to the whole process, so it has to be put back before other tests draw.
    auto before = epoxy_glBufferData;
    epoxy_glBufferData = [](GLenum target, GLsizeiptr, const void*, GLenum usage) {
        fill(target, GLsizeiptr(1) << 60, nullptr, usage);
    };
    LogLines log;
    // The error must have been taken out of GL by the time the mesh is drawn, as the fixture
    // expects none to be left.
    EXPECT_EQ(drawn(makeCover(), makePlainProgram("vec4(1.)"))[0], 0);
    epoxy_glBufferData = before;
    auto lines = log.take();
    ASSERT_EQ(lines.size(), 3u); // for the vertices, for the indices, and that there are none
    // The size is the one asked for, 3 vertices of 3 floats, and 0x505 is GL_OUT_OF_MEMORY.
    EXPECT_EQ(lines[0], "Vorlane: error, GL can't hold a buffer of 36 bytes: error 0x505");
    EXPECT_EQ(gpu.context->stats.vboCount + gpu.context->stats.iboCount, 0u);
}
