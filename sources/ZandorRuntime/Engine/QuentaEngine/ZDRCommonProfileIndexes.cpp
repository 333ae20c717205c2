#include "Host/Base/HBNumber.h"
#include "ZandorRuntime/Engine/QuentaEngine/ZDRCommonProfileProgramTree.h"
#include "ZandorRuntime/Engine/QuentaEngine/ZDRRendererElementProgramHashCode.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgram.h"
#include "ZandorRuntime/FX/ZDRShaderStandardUniforms.h"

struct FixedIndex {
    std::string_view name;
    int32_t index;
};

static constexpr FixedIndex kAttributes[] = {
    {"a_position", 0},
    {"a_normal", 1},
    {"a_vertexColor", 2},
    {"a_TexTangent", 3},
    {"a_diffuseTexcoord", 4},
    {"a_ambientTexcoord", 5},
    {"a_specularTexcoord", 6},
    {"a_emissionTexcoord", 7},
    {"a_filterTexcoord", 8},
    {"a_transparentTexcoord", 9},
    {"a_normalTexcoord", 10},
    {"a_lightmapTexcoord", 12},
    {"a_skinningWeights", 13},
    {"a_skinningJoints", 14},
    {"a_edgeAntialiasing", 15},
};

static constexpr FixedIndex kUniforms[] = {
    {"u_nodeOpacity", 8},
    {"u_materialShininess", 98},
    {"u_diffuseColor", 99},
    {"u_diffuseIntensity", 100},
    {"u_diffuseTexture", 101},
    {"u_diffuseTextureMatrix", 102},
    {"u_ambientColor", 103},
    {"u_ambientIntensity", 104},
    {"u_ambientTexture", 105},
    {"u_ambientTextureMatrix", 106},
    {"u_specularColor", 107},
    {"u_specularIntensity", 108},
    {"u_specularTexture", 109},
    {"u_specularTextureMatrix", 110},
    {"u_emissionColor", 111},
    {"u_emissionIntensity", 112},
    {"u_emissionTexture", 113},
    {"u_emissionTextureMatrix", 114},
    {"u_multiplyColor", 115},
    {"u_multiplyIntensity", 116},
    {"u_multiplyTexture", 117},
    {"u_multiplyTextureMatrix", 118},
    {"u_transparency", 119},
    {"u_transparentColor", 120},
    {"u_transparentIntensity", 121},
    {"u_transparentTexture", 122},
    {"u_transparentTextureMatrix", 123},
    {"u_normalTexture", 124},
    {"u_normalIntensity", 125},
    {"u_normalTextureMatrix", 126},
    {"u_shininessTexture", 127},
    {"u_shininessTextureMatrix", 128},
    {"u_lightmapTexture", 129},
    {"u_reflectiveColor", 130},
    {"u_reflectiveIntensity", 131},
    {"u_reflectiveTexture", 132},
    {"u_reflectiveTextureMatrix", 133},
    {"u_fresnel", 134},
    {"u_ambientLightColor", 135},
    {"u_skinningJointMatrices", 136},
    {"u_zRange", 137},
    {"u_orientationPreserved", 138},
};

// Those of a light follow its name, and its number is the first of ten.
static constexpr std::string_view kLightUniforms[] = {".type", ".properties", ".color", ".position",
    ".direction", ".fresnelExponent", "Gobo", "GoboMatrix", ".fresnelBias", ".fresnelDirection"};
static constexpr int32_t kFirstLightUniform = 17;

static void add(HBMutableDictionary* indexes, std::string_view name, int32_t index)
{
    indexes->set(HBStringCreate(name).get(), HBNumberCreate(index));
}

static HBDictionary* makeAttributeIndexes()
{
    auto indexes = HBMutableDictionaryCreate();
    for (auto [name, index] : kAttributes)
        add(indexes, name, index);
    return HBDictionaryCreateCopy(indexes).leak();
}

static HBDictionary* makeUniformIndexes()
{
    auto indexes = HBMutableDictionaryCreate();
    ZDRShaderFeedStandardUniformsToIndex(indexes);
    for (auto [name, index] : kUniforms)
        add(indexes, name, index);
    for (int32_t light = 0, index = kFirstLightUniform; light < kZDRHashedLightCount; light++) {
        for (std::string_view name : kLightUniforms)
            add(indexes, "u_light" + std::to_string(light) + std::string(name), index++);
    }
    return HBDictionaryCreateCopy(indexes).leak();
}

void ZDRCommonProfileShaderAssignAttributesAndUniformsIndexes(ZDRFXGLSLProgram* program)
{
    static const HBDictionary* attributes = makeAttributeIndexes();
    static const HBDictionary* uniforms = makeUniformIndexes();
    ZDRFXGLSLProgramSetAttributesDictionary(program, attributes);
    ZDRFXGLSLProgramSetUniformDictionary(program, uniforms);
}
