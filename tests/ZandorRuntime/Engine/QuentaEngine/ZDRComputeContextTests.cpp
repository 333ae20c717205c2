#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRComputeContext.h"

#include "LogLines.h"
#include "ZandorRuntime/Engine/ResourceManager/GPUFixture.h"
#include "ZandorRuntime/FX/ZDRFXCLKernel.h"
#include "ZandorRuntime/FX/ZDRFXCLKernelObject.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"

#include <algorithm>

TEST(ZDRComputeContext, WorksOnVertexData)
{
    GPU gpu(kHGLProfile3_2Core);
    HGLContextLock lock(gpu.glContext);
    std::vector<float> numbers;
    for (int i = 0; i < 16; i++)
        numbers.push_back(float(i));
    auto source = makeSource(kZDRMeshSemanticVertex, 1, numbers);
    auto buffer = ZDRResourceManagerMakeMeshSourceResident(gpu.manager, source, gpu.context);

    auto kernel =
        ZDRFXCLKernelCreateWithSource("__kernel void scale(__global float* values, float factor)"
                                      "{ values[get_global_id(0)] *= factor; }"_hb);
    ZDRFXCLKernelSetEntryPointFunctionName(kernel, "scale"_hb);
    auto object = HBCast<ZDRFXCLKernelObject>(
        ZDRResourceManagerMakeProgramResident(gpu.manager, kernel, gpu.context));
    ASSERT_TRUE(object);
    auto resources = HBArrayCreate({buffer.get()});
    ZDRRendererContextCLAcquireGLObjects(gpu.context, resources);
    ZDRRendererContextSetKernelObjectValueAtIndex(gpu.context, object, 0, buffer);
    auto factor = ZDRValueCreate(kZDRBaseTypeFloat, 1);
    float two = 2;
    ZDRValueInitFrom(factor, &two);
    ZDRRendererContextSetKernelObjectValueByName(gpu.context, object, "factor"_hb, factor);
    ZDRRendererContextExecuteCLKernel(gpu.context, object, 16);
    ZDRRendererContextCLReleaseGLObjects(gpu.context, resources);

    float seventh = 0;
    glBindBuffer(GL_ARRAY_BUFFER, GLuint(buffer->name));
    glGetBufferSubData(GL_ARRAY_BUFFER, 7 * sizeof(float), sizeof(float), &seventh);
    EXPECT_EQ(seventh, 14);
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

TEST(ZDRComputeContext, SaysWhatCannotBeDone)
{
    GPU gpu(kHGLProfile3_2Core);
    HGLContextLock lock(gpu.glContext);
    LogLines log;
    auto texture = ZDRRendererContextCreateTextureWithSize(
        gpu.context, 4, 4, ZDRTextureSamplerGetDefault(), true);
    const ZDRComputeContext* compute = ZDRRendererContextGetComputeContext(gpu.context);
    ASSERT_TRUE(compute);
    if (!compute->sharesWithGL) {
        EXPECT_FALSE(ZDRRendererContextGetCLMemForVRAMResource(gpu.context, texture));
        auto lines = log.take();
        ASSERT_EQ(lines.size(), 1u);
        EXPECT_NE(lines[0].find("cl_error:-59"), std::string::npos) << lines[0];
    }
    ZDRRendererContextDeleteTexture(gpu.context, texture);

    auto kernel = ZDRFXCLKernelCreateWithSource("__kernel void scale() { nonsense }"_hb);
    ZDRFXCLKernelSetEntryPointFunctionName(kernel, "scale"_hb);
    EXPECT_FALSE(ZDRRendererContextCreateKernelObject(gpu.context, kernel));
    auto lines = log.take();
    EXPECT_TRUE(std::any_of(lines.begin(), lines.end(),
        [](const auto& line) { return line.find("nonsense") != std::string::npos; }));
}
