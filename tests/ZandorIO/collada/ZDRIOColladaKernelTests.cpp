#include "ZandorIO/collada/ColladaText.h"
#include "ZandorIO/collada/ZDRIOColladaImportInternal.h"
#include "ZandorIO/collada/ZDRTransformsArray.h"
#include "ZandorRuntime/FX/ZDRFXBinding.h"
#include "ZandorRuntime/FX/ZDRFXCLKernel.h"
#include "ZandorRuntime/FX/ZDRFXCLProfile.h"
#include "ZandorRuntime/FX/ZDRFXParameter.h"
#include "ZandorRuntime/FX/ZDRFXPass.h"
#include "ZandorRuntime/FX/ZDRFXTechnique.h"

static std::string kernelInstance(const std::string& sourceID, const std::string& count)
{
    return "<extra><technique profile=\"Vorlane\"><OpenCL:instance_kernel url=\"#k\"><technique>"
           "<newparam sid=\"out\"><source id=\""
        + sourceID + "\"><technique_common><accessor count=\"" + count
        + "\"><param type=\"float\"/><param type=\"float\"/><param type=\"float\"/></accessor>"
          "</technique_common></source></newparam><newparam "
          "sid=\"scale\"><float>0.5</float></newparam>"
          "<bind symbol=\"result\" symbolIndex=\"2\"><OpenCL:param ref=\"out\"/></bind>"
          "</technique></OpenCL:instance_kernel><OpenCL:override_input semantic=\"POSITION\" "
          "source=\"#"
        + sourceID + "\"/></technique></extra>";
}

TEST(ZDRIOColladaKernels, ShareAKernelAndOverridePositions)
{
    std::string kernel =
        "<library_nodes><extra><technique profile=\"Vorlane\"><kernel id=\"k\">"
        "<code sid=\"c\">kernel void f() { }</code><name source=\"c\">f</name></kernel>"
        "</technique></extra></library_nodes>";
    auto text = colladaDocument(kernel,
        "<node id=\"a\">" + kernelInstance("s", "100") + "</node><node id=\"b\">"
            + kernelInstance("t", "4611686018427387904") + "</node>");
    ZDRIOCollada::Documents documents;
    ASSERT_TRUE(documents.open(HBURLCreate("file:///nowhere/a.dae").get(), text));
    auto library = ZDRLibraryCreate();
    auto context = HBMutableDictionaryCreate();
    ZDRIOColladaImport import{documents, library, context};

    HBRef<ZDRFXCLProfile> profiles[2];
    for (int i = 0; i < 2; i++) {
        auto element = ZDRIOCollada::findElementWithID(documents.roots()[0], i ? "b" : "a");
        auto& extras = static_cast<domNode*>(element)->getExtra_array();
        auto instance = ZDRIO_COLLADA_ExtraElementAtPath(extras, "OpenCL:instance_kernel", "*");
        ASSERT_TRUE(instance);
        profiles[i] = ZDRIO_COLLADA_CreateInstanceKernel(instance, import);
        ASSERT_TRUE(profiles[i]);
    }
    auto programOf = [](ZDRFXCLProfile* profile) {
        auto technique = ZDRFXCLProfileGetTechniqueWithID(profile, "OpenCL"_hb);
        return HBCast<ZDRFXCLKernel>(
            ZDRFXPassGetProgram(ZDRFXTechniqueGetPassAtIndex(technique, 0)));
    };
    EXPECT_NE(profiles[0], profiles[1]);
    EXPECT_EQ(programOf(profiles[0]), programOf(profiles[1]));
    auto binding = ZDRFXCLKernelGetBindingForSymbol(programOf(profiles[0]), "result"_hb);
    ASSERT_TRUE(binding);
    EXPECT_EQ(ZDRFXBindingGetSymbolIndex(binding), 2);

    auto computedOf = [](ZDRFXCLProfile* profile) {
        return HBCast<ZDRMeshSource>(
            ZDRFXParameterGetValue(ZDRFXCLProfileGetParameterWithID(profile, "out"_hb)));
    };
    EXPECT_FALSE(computedOf(profiles[1])); // no machine has that much memory
    auto computed = computedOf(profiles[0]);
    ASSERT_TRUE(computed);
    EXPECT_EQ(ZDRMeshSourceGetData(computed)->length(), 1200);

    auto node = ZDRNodeCreate();
    auto geometry = ZDRGeometryCreate();
    auto mesh = ZDRMeshCreate();
    std::vector<float> places(150 * 3);
    ZDRMeshAddSource(mesh,
        ZDRMeshSourceCreate(HBDataCreate(places.data(), int64_t(places.size() * 4)).get(),
            kZDRMeshSemanticVertex, 150, 3, kHBNumberTypeFloat)
            .get());
    ZDRGeometrySetMesh(geometry, mesh);
    ZDRNodeSetGeometry(node, geometry);
    ZDREntitySetAttribute(node, kZDROpenCLProfileKey, profiles[0]);
    auto& extras = static_cast<domNode*>(ZDRIOCollada::findElementWithID(documents.roots()[0], "a"))
                       ->getExtra_array();
    ZDRIO_COLLADA_ReadOverrideInput(
        ZDRIO_COLLADA_ExtraElementAtPath(extras, "OpenCL:override_input", "*"), node, import);
    EXPECT_EQ(
        ZDRFXCLProfileGetOverridingSourceForSemantic(profiles[0], kZDRMeshSourceSemanticVertex),
        computed);
    EXPECT_EQ(ZDRMeshSourceGetCount(computed), 150);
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
    EXPECT_EQ(ZDRTransformsArrayGetTransformsWithIdentifier(array, "a"_hb), move);
    auto matrix = ZDRTransformsArrayEval(array);
    ZDRVector3 place;
    ZDRVector3MultMatrix4x4({1, 0, 0}, matrix, &place);
    EXPECT_EQ(place, (ZDRVector3{3, 0, 0}));
}
