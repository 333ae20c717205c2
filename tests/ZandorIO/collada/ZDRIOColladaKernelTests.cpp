/*
 * Loads small COLLADA documents in which nodes instantiate OpenCL kernels, and checks the profile
 * that each node gets as an attribute. Two helpers write the text: one a node with its kernel
 * instance, the other the library with the mesh and the kernels. Two more read the profile and its
 * parameter values back. The last test needs no document: it fills an array of transforms by hand
 * and checks the order in which they apply.
 */
#include "LogLines.h"
#include "ZandorIO/collada/ColladaText.h"
#include "ZandorIO/collada/ZDRTransformsArray.h"
#include "ZandorRuntime/FX/ZDRFXBinding.h"
#include "ZandorRuntime/FX/ZDRFXCLKernel.h"
#include "ZandorRuntime/FX/ZDRFXCLProfile.h"
#include "ZandorRuntime/FX/ZDRFXParameter.h"
#include "ZandorRuntime/FX/ZDRFXPass.h"
#include "ZandorRuntime/FX/ZDRFXTechnique.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"

#include <algorithm>
#include <numeric>

// A node that shows a mesh of 150 positions and lets a kernel compute some of them.
static std::string nodeWithKernel(
    const std::string& name, const std::string& count, const std::string& kernel = "#k")
{
    // The extra goes before the last closing tag, so that it becomes a child of the node itself.
    // The source id carries the node's name, which keeps two such nodes in one document apart.
    // "same" and the override both refer to that source, while the symbol "nothing" is bound to no
    // parameter.
    std::string node = colladaNode(name, "#g");
    return node.insert(node.rfind("</node>"),
        "<extra><technique profile=\"OpenCL\"><OpenCL:instance_kernel url=\"" + kernel
            + "\"><technique><newparam sid=\"out\"><source id=\"s" + name
            + "\"><technique_common><accessor count=\"" + count
            + "\"><param type=\"float\"/><param type=\"float\"/><param type=\"float\"/></accessor>"
              "</technique_common></source></newparam><newparam sid=\"same\"><extra><technique "
              "profile=\"OpenCL\"><input source=\"#s"
            + name
            + "\"/></technique></extra></newparam><newparam sid=\"scale\"><float>0.5</float>"
              "</newparam><bind symbol=\"result\" symbolIndex=\"2\"><OpenCL:param ref=\"out\"/>"
              "</bind><bind symbol=\"nothing\"/></technique></OpenCL:instance_kernel>"
              "<OpenCL:override_input semantic=\"POSITION\" source=\"#s"
            + name + "\"/></technique></extra>");
}

static std::string makeDocument(const std::string& nodes)
{
    // 150 positions of 3 numbers make 450, and 50 triangles use each position once. Kernel "l"
    // below takes its name from a code "d" that isn't there, which the test of failing kernels
    // relies on.
    std::vector<double> positions(450), corners(150);
    std::iota(positions.begin(), positions.end(), 0);
    std::iota(corners.begin(), corners.end(), 0);
    auto mesh = colladaSimpleMesh(positions,
        "<triangles count=\"50\">" + colladaInput("VERTEX", "v", 0) + "<p>" + colladaList(corners)
            + "</p></triangles>");
    return colladaDocument("<library_geometries>" + colladaGeometry("g", mesh)
            + "</library_geometries><library_nodes><extra><technique profile=\"OpenCL\">"
              "<kernel id=\"k\"><code sid=\"c\">kernel void f() { }</code>"
              "<name source=\"c\">f</name></kernel>"
              "<kernel id=\"l\"><code sid=\"c\">kernel void f() { }</code>"
              "<name source=\"d\">f</name></kernel></technique></extra></library_nodes>",
        nodes);
}

static ZDRFXCLProfile* profileOf(ZDRScene* scene, const char* name)
{
    return HBCast<ZDRFXCLProfile>(
        ZDREntityGetAttribute(findNode(scene, name), kZDROpenCLProfileKey));
}

static HBObject* valueOf(ZDRFXCLProfile* profile, HBString* parameter)
{
    return ZDRFXParameterGetValue(ZDRFXCLProfileGetParameterWithID(profile, parameter));
}

TEST(ZDRIOColladaKernels, AreSharedByTheirInstances)
{
    auto loaded = loadText(makeDocument(nodeWithKernel("a", "0") + nodeWithKernel("b", "0")));
    ASSERT_TRUE(loaded.scene);
    auto first = profileOf(loaded.scene, "a"), second = profileOf(loaded.scene, "b");
    ASSERT_TRUE(first && second);
    auto kernelOf = [](ZDRFXCLProfile* profile) {
        auto technique = ZDRFXCLProfileGetTechniqueWithID(profile, "OpenCL"_hb);
        return HBCast<ZDRFXCLKernel>(
            ZDRFXPassGetProgram(ZDRFXTechniqueGetPassAtIndex(technique, 0)));
    };
    EXPECT_NE(first, second);
    // Without this check, two missing kernels would pass as equal below.
    ASSERT_TRUE(kernelOf(first));
    EXPECT_EQ(kernelOf(first), kernelOf(second));
    auto binding = ZDRFXCLKernelGetBindingForSymbol(kernelOf(first), "result"_hb);
    ASSERT_TRUE(binding);
    EXPECT_EQ(ZDRFXBindingGetSymbolIndex(binding), 2);
    EXPECT_FALSE(ZDRFXCLKernelGetBindingForSymbol(kernelOf(first), "nothing"_hb));
    auto scale = HBCast<ZDRValue>(valueOf(first, "scale"_hb));
    ASSERT_TRUE(scale);
    EXPECT_EQ(*static_cast<float*>(ZDRValueGetBytes(scale)), 0.5f);
}

TEST(ZDRIOColladaKernels, ComputePositionsOfTheirMesh)
{
    auto overrideIn = [](ZDRFXCLProfile* profile) {
        return ZDRFXCLProfileGetOverridingSourceForSemantic(profile, kZDRMeshSourceSemanticVertex);
    };
    // The larger of the accessor's count and the mesh's 150 positions is expected: 100 gives 150,
    // and 200 stays 200.
    for (auto [count, expected] : {std::pair{"100", 150}, {"200", 200}}) {
        auto loaded = loadText(makeDocument(nodeWithKernel("a", count)));
        ASSERT_TRUE(loaded.scene);
        auto profile = profileOf(loaded.scene, "a");
        ASSERT_TRUE(profile);
        auto computed = HBCast<ZDRMeshSource>(valueOf(profile, "out"_hb));
        ASSERT_TRUE(computed);
        EXPECT_EQ(valueOf(profile, "same"_hb), computed);
        EXPECT_EQ(overrideIn(profile), computed);
        EXPECT_EQ(ZDRMeshSourceGetCount(computed), expected);
        auto data = ZDRMeshSourceGetData(computed);
        // Three floats of 4 bytes make 12 bytes for a position, so 150 positions take 1800. The
        // numbers of the mesh count up from 0, so a copy of them would fail the check for zeros.
        EXPECT_EQ(data->length(), expected * 12);
        EXPECT_TRUE(std::all_of(
            data->bytes(), data->bytes() + data->length(), [](uint8_t byte) { return byte == 0; }));
    }
    // No machine has that much memory.
    LogLines log;
    // The count is 2 to the power of 62. Times 12 bytes that is 3 times 2 to the power of 64,
    // which wraps to 0 in 64 bits. The profile must survive, with neither a value nor an override.
    auto loaded = loadText(makeDocument(nodeWithKernel("a", "4611686018427387904")));
    ASSERT_TRUE(loaded.scene);
    auto profile = profileOf(loaded.scene, "a");
    ASSERT_TRUE(profile);
    EXPECT_FALSE(valueOf(profile, "out"_hb));
    EXPECT_FALSE(overrideIn(profile));
    EXPECT_NE(testing::PrintToString(log.take()).find("There is no memory"), std::string::npos);
}

TEST(ZDRIOColladaKernels, NeedACodeWithTheirName)
{
    // In turn: a kernel whose name has no code, the id of a geometry, an id that nothing has, and
    // an empty reference. The node loses its profile but keeps its mesh.
    for (auto kernel : {"#l", "#g", "#nowhere", ""}) {
        auto loaded = loadText(makeDocument(nodeWithKernel("a", "100", kernel)));
        ASSERT_TRUE(loaded.scene);
        EXPECT_FALSE(profileOf(loaded.scene, "a")) << kernel;
        EXPECT_TRUE(meshOf(loaded.scene, "a")) << kernel;
    }
}

TEST(ZDRTransformsArray, AppliesTheLastElementFirst)
{
    auto array = ZDRTransformsArrayCreate();
    EXPECT_EQ(ZDRTransformsArrayEval(array), kZDRMatrix4x4Identity);
    auto move = ZDRTransformsCreate(), scale = ZDRTransformsCreate();
    ZDRTransformsSetPosition(move, {1, 0, 0});
    ZDRTransformsSetScale(scale, {2, 2, 2});
    ZDRTransformsArrayAppendTransforms(array, move, "a"_hb);
    ZDRTransformsArrayAppendTransforms(array, scale, "a"_hb);
    // Both transforms are called "a"; the lookup gives the one appended first.
    EXPECT_EQ(ZDRTransformsArrayGetTransformsWithIdentifier(array, "a"_hb), move);
    auto matrix = ZDRTransformsArrayEval(array);
    ZDRVector3 place;
    // The scale takes 1 to 2, then the move takes 2 to 3. The other order would give 4.
    ZDRVector3MultMatrix4x4({1, 0, 0}, matrix, &place);
    EXPECT_EQ(place, (ZDRVector3{3, 0, 0}));
}
