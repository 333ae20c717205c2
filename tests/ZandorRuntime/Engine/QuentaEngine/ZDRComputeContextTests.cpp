/*
 * Runs OpenCL kernels on data that lives in GL buffers and reads the results back through GL. The
 * first two tests drive the renderer context directly: make a buffer and a kernel object resident,
 * hand over the arguments, run, and look at one float or at the log. The EffectKernels tests take
 * the longer way, where a profile holds a technique, its pass holds the kernel, and bindings join
 * the kernel's symbols to parameters of the profile. Their kernel works in place, so results build
 * up from one run to the next within a test.
 */
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRComputeContext.h"

#include "LogLines.h"
#include "TemporaryFolder.h"
#include "ZandorRuntime/Engine/ResourceManager/GPUFixture.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"
#include "ZandorRuntime/Engine/ZDRRendererElement.h"
#include "ZandorRuntime/FX/ZDRFXBinding.h"
#include "ZandorRuntime/FX/ZDRFXCLKernel.h"
#include "ZandorRuntime/FX/ZDRFXCLKernelObject.h"
#include "ZandorRuntime/FX/ZDRFXCLProfile.h"
#include "ZandorRuntime/FX/ZDRFXParameter.h"
#include "ZandorRuntime/FX/ZDRFXPass.h"
#include "ZandorRuntime/FX/ZDRFXTechnique.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"
#include "ZandorRuntime/Model/ZDRModelDescription.h"

#include <algorithm>
#include <fstream>

// Value i starts as i and is doubled by work item i, so element 7 has to read 14 afterwards. The
// global size of 16 matches the 16 floats; a larger one would write past the end of the buffer.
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
    // OpenCL may touch a buffer shared with GL only between acquire and release. The release has
    // to come before glGetBufferSubData below, or GL could read the data while the kernel still
    // owns it.
    auto resources = HBArrayCreate({buffer.get()});
    ZDRRendererContextCLAcquireGLObjects(gpu.context, resources);
    ZDRRendererContextSetKernelObjectValueAtIndex(gpu.context, object, 0, buffer);
    auto factor = ZDRValueCreate(kZDRBaseTypeFloat, 1);
    float two = 2;
    ZDRValueInitFrom(factor, &two);
    // The buffer went in by its index and the factor goes in by its name, so both ways of setting
    // an argument are used for one call.
    ZDRRendererContextSetKernelObjectValueByName(gpu.context, object, "factor"_hb, factor);
    ZDRRendererContextExecuteCLKernel(gpu.context, object, 16);
    ZDRRendererContextCLReleaseGLObjects(gpu.context, resources);

    float seventh = 0;
    glBindBuffer(GL_ARRAY_BUFFER, GLuint(buffer->name));
    // One float is read at byte offset 7 * 4 = 28, which is enough to tell whether the kernel has
    // run with the right factor.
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
    // Whether OpenCL shares objects with GL depends on the driver. Where it does, asking for the
    // texture's memory is no error, so the refusal and its single log line are expected only
    // without sharing.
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
    // The wording and the number of lines are up to the OpenCL compiler. It is enough that one
    // line repeats the word it stumbled over.
    EXPECT_TRUE(std::any_of(lines.begin(), lines.end(),
        [](const auto& line) { return line.find("nonsense") != std::string::npos; }));
}

// A kernel that multiplies the positions of a mesh by "amount".
class EffectKernels : public testing::Test {
protected:
    // Builds the chain from the inside out: mesh, kernel with its bindings, pass, technique,
    // profile, then the two parameters that the bindings refer to. The fields declared below are
    // initialized before this body runs, so GL is already locked and the engine context exists.
    EffectKernels()
    {
        element.mesh = ZDRMeshCreate();
        ZDRMeshAddSource(
            element.mesh, makeSource(kZDRMeshSemanticVertex, 3, {1, 2, 3, 4, 5, 6, 7, 8, 9}).get());
        // A work item stands for one vertex of three floats. Item 2 handles floats 6 to 8, so the
        // last coordinate changes only if the third vertex is reached.
        auto kernel = ZDRFXCLKernelCreateWithSource(
            "__kernel void scale(__global float* places, float factor) {"
            "    int i = 3 * get_global_id(0);"
            "    places[i] *= factor; places[i + 1] *= factor; places[i + 2] *= factor; }"_hb);
        ZDRFXCLKernelSetEntryPointFunctionName(kernel, "scale"_hb);
        // The kernel's own symbol comes first and the ID of the profile's parameter second. The
        // two differ on purpose in both bindings, so a lookup that mixed them up would find
        // nothing.
        bind(kernel, "places"_hb, "positions"_hb, 0);
        bind(kernel, "factor"_hb, "amount"_hb, -1);
        auto pass = ZDRFXPassCreate();
        ZDRFXPassSetProgram(pass, kernel);
        auto technique = ZDRFXTechniqueCreate();
        ZDRFXTechniqueAppendPass(technique, pass);
        ZDRFXCLProfileSetTechniqueWithID(profile, "main"_hb, technique);

        auto positions = ZDRFXParameterCreate();
        // This parameter gets a semantic and no value: the positions come from the mesh of the
        // element that is being evaluated.
        ZDRFXParameterSetSemantic(positions, kZDRMeshSourceSemanticVertex);
        ZDRFXCLProfileSetParameterWithID(profile, "positions"_hb, positions);
        // The value must exist before setAmount() is called, because that writes into it and
        // doesn't create one.
        ZDRFXParameterSetValue(amount, ZDRValueCreate(kZDRBaseTypeFloat, 1).get());
        ZDRFXCLProfileSetParameterWithID(profile, "amount"_hb, amount);
        setAmount(2);
    }
    static void bind(ZDRFXCLKernel* kernel, HBString* symbol, HBString* parameter, int64_t index)
    {
        auto binding = ZDRFXBindingCreate();
        ZDRFXBindingSetParamRef(binding, parameter);
        ZDRFXBindingSetSymbolIndex(binding, index);
        ZDRFXCLKernelSetBindingForSymbol(kernel, symbol, binding);
    }
    void setAmount(float factor)
    {
        // Changes the number inside the value that the parameter already holds. The parameter
        // keeps the same object, and the next run sees the new factor.
        ZDRValueInitFrom(static_cast<ZDRValue*>(ZDRFXParameterGetValue(amount)), &factor);
    }
    // The last coordinate, in GL's buffer.
    float run()
    {
        // Evaluates the profile for the element, then looks at the result in GL. If the kernel is
        // not run, this returns what the buffer held before, which is 9 for a fresh mesh.
        ZDRFXCLProfileEvaluateRendererElement(&element, context, profile);
        // The source is made resident once more to get at its buffer. The expected numbers hold
        // only if this is the buffer that the kernel wrote to, not a new upload of the mesh's
        // data.
        auto buffer = ZDRResourceManagerMakeMeshSourceResident(context->resourceManager,
            ZDRMeshGetSourceWithSemanticAtIndex(element.mesh, kZDRMeshSemanticVertex, 0),
            context->rendererContext);
        float last = 0;
        glBindBuffer(GL_ARRAY_BUFFER, GLuint(buffer->name));
        glGetBufferSubData(GL_ARRAY_BUFFER, 8 * sizeof(float), sizeof(float), &last);
        return last;
    }

    // The order of these fields matters. The lock needs the GL context, and the engine context is
    // made while the lock is held; destruction goes the other way round, so the engine context is
    // gone before the lock is.
    HBRef<HGLContext> glContext =
        HGLContextCreate(HGLPixelFormatChoose(kHGLProfile3_2Core, 24, 0, 0).get());
    HGLContextLock lock{glContext};
    HBRef<ZDREngineContext> context = ZDREngineContextCreateWithGLContext(glContext);
    HBRef<ZDRFXCLProfile> profile = ZDRFXCLProfileCreate();
    HBRef<ZDRFXParameter> amount = ZDRFXParameterCreate();
    ZDRRendererElement element;
};

TEST_F(EffectKernels, WorkOnTheMeshOfAnElement)
{
    // The last coordinate is 9 and the amount is 2, which gives 18. The run after the change to
    // 0.5 starts from that 18 and gets back to 9.
    EXPECT_EQ(run(), 18);
    // As the key path of a node leads there.
    auto node = ZDRNodeCreate();
    ZDREntitySetAttribute(node, kZDROpenCLProfileKey, profile);
    // The first part of the path leads to the profile set as an attribute, the second to the
    // parameter with that ID. The address points at the live number, so writing through it changes
    // the next run without any setter.
    ZDRModelInfo place = ZDRHBTypeGetModelInfoAtPath(node, "kernel.amount"_hb);
    ASSERT_TRUE(place.address);
    EXPECT_EQ(place.baseType, kZDRBaseTypeFloat);
    *static_cast<float*>(place.address) = 0.5f;
    EXPECT_EQ(run(), 9);
    EXPECT_FALSE(ZDRHBTypeGetModelInfoAtPath(node, "kernel.other"_hb).address);
}

// The kernel would remember what the last run has given it.
TEST_F(EffectKernels, DontRunWithoutAllOfTheirArguments)
{
    EXPECT_EQ(run(), 18);
    LogLines log;
    ZDRFXCLProfileSetParameterWithID(profile, "amount"_hb, nullptr);
    // Had the kernel run with the remembered factor of 2, this would be 36.
    EXPECT_EQ(run(), 18);
    EXPECT_EQ(log.take().size(), 1u);

    auto weights = ZDRFXParameterCreate();
    // A mesh source stands where the kernel takes a single float. That has to be refused like a
    // missing parameter, with one line in the log.
    ZDRFXParameterSetValue(weights, makeSource(kZDRMeshSemanticVertex, 1, {1, 2}).get());
    ZDRFXCLProfileSetParameterWithID(profile, "amount"_hb, weights);
    EXPECT_EQ(run(), 18);
    EXPECT_EQ(log.take().size(), 1u);
}

// Needs a process in which no driver has been looked for.
using EffectKernelsAlone = EffectKernels;
// The alias gives this test a suite name of its own, so that a filter can pick it out and run it
// in a fresh process.
TEST_F(EffectKernelsAlone, DoNothingWithoutADriver)
{
    std::ifstream maps("/proc/self/maps");
    std::string text(std::istreambuf_iterator<char>(maps), {});
    EXPECT_EQ(text.find("libpocl"), std::string::npos); // nobody loads one before the first kernel
    TemporaryFolder empty;
    // The OpenCL loader looks in this folder for its list of drivers. It has to be set before the
    // first kernel, since the fixture only describes one and run() is the first to need a driver.
    setenv("OCL_ICD_VENDORS", (empty / "").c_str(), 1);
    EXPECT_EQ(run(), 9);
}
