/*
 * Builds two dictionaries that map shader names to fixed numbers, one for vertex attributes and
 * one for uniforms, and hands both to a GLSL program. The attributes come from one constant table.
 * The uniforms are gathered in three steps: the standard ones, those of a second constant table,
 * and a run of numbers for each light. Both dictionaries are made on first use and then shared by
 * the programs passed in, so neither may be changed or released afterwards.
 */
#include "Host/Base/HBNumber.h"
#include "ZandorRuntime/Engine/QuentaEngine/ZDRCommonProfileProgramTree.h"
#include "ZandorRuntime/Engine/QuentaEngine/ZDRRendererElementProgramHashCode.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgram.h"
#include "ZandorRuntime/FX/ZDRShaderStandardUniforms.h"
#include "ZandorRuntime/FX/ZDRUniform.h"

struct FixedIndex {
    std::string_view name;
    int32_t index;
};

// The numbers are written out because they don't follow from the place in the table: 11 is left
// out, so a_lightmapTexcoord is entry 11, counted from 0, but has the number 12.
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

// The order carries no meaning here, since each entry names its own constant. In the table of
// light names below, the place is the number.
static constexpr FixedIndex kUniforms[] = {
    {"u_nodeOpacity", kZDRUniformNodeOpacity},
    {"u_materialShininess", kZDRUniformShininess},
    {"u_diffuseColor", kZDRUniformDiffuseColor},
    {"u_diffuseIntensity", kZDRUniformDiffuseIntensity},
    {"u_diffuseTexture", kZDRUniformDiffuseTexture},
    {"u_diffuseTextureMatrix", kZDRUniformDiffuseTextureMatrix},
    {"u_ambientColor", kZDRUniformAmbientColor},
    {"u_ambientIntensity", kZDRUniformAmbientIntensity},
    {"u_ambientTexture", kZDRUniformAmbientTexture},
    {"u_ambientTextureMatrix", kZDRUniformAmbientTextureMatrix},
    {"u_specularColor", kZDRUniformSpecularColor},
    {"u_specularIntensity", kZDRUniformSpecularIntensity},
    {"u_specularTexture", kZDRUniformSpecularTexture},
    {"u_specularTextureMatrix", kZDRUniformSpecularTextureMatrix},
    {"u_emissionColor", kZDRUniformEmissionColor},
    {"u_emissionIntensity", kZDRUniformEmissionIntensity},
    {"u_emissionTexture", kZDRUniformEmissionTexture},
    {"u_emissionTextureMatrix", kZDRUniformEmissionTextureMatrix},
    {"u_multiplyColor", kZDRUniformMultiplyColor},
    {"u_multiplyIntensity", kZDRUniformMultiplyIntensity},
    {"u_multiplyTexture", kZDRUniformMultiplyTexture},
    {"u_multiplyTextureMatrix", kZDRUniformMultiplyTextureMatrix},
    {"u_transparency", kZDRUniformTransparency},
    {"u_transparentColor", kZDRUniformTransparentColor},
    {"u_transparentIntensity", kZDRUniformTransparentIntensity},
    {"u_transparentTexture", kZDRUniformTransparentTexture},
    {"u_transparentTextureMatrix", kZDRUniformTransparentTextureMatrix},
    {"u_normalTexture", kZDRUniformNormalTexture},
    {"u_normalIntensity", kZDRUniformNormalIntensity},
    {"u_normalTextureMatrix", kZDRUniformNormalTextureMatrix},
    {"u_shininessTexture", kZDRUniformShininessTexture},
    {"u_shininessTextureMatrix", kZDRUniformShininessTextureMatrix},
    {"u_lightmapTexture", kZDRUniformLightmap},
    {"u_reflectiveColor", kZDRUniformReflectiveColor},
    {"u_reflectiveIntensity", kZDRUniformReflectiveIntensity},
    {"u_reflectiveTexture", kZDRUniformReflectiveTexture},
    {"u_reflectiveTextureMatrix", kZDRUniformReflectiveTextureMatrix},
    {"u_fresnel", kZDRUniformFresnel},
    {"u_ambientLightColor", kZDRUniformAmbientLight},
    {"u_skinningJointMatrices", kZDRUniformJointMatrices},
    {"u_zRange", kZDRUniformZRange},
    {"u_orientationPreserved", kZDRUniformOrientationPreserved},
};

// Those of a light follow its name.
static constexpr std::string_view kLightUniforms[] = {".type", ".properties", ".color", ".position",
    ".direction", ".fresnelExponent", "Gobo", "GoboMatrix", ".fresnelBias", ".fresnelDirection"};
// The loop over the lights raises the index once per name, so the size of this table is the
// distance between two lights. A suffix added without raising the constant fails to compile here.
// A changed order does not, though it shifts the numbers just the same.
static_assert(std::size(kLightUniforms) == kZDRLightUniformCount);

static void add(HBMutableDictionary* indexes, std::string_view name, int32_t index)
{
    indexes->set(HBStringCreate(name).get(), HBNumberCreate(index));
}

static HBDictionary* makeAttributeIndexes()
{
    auto indexes = HBMutableDictionaryCreate();
    for (auto [name, index] : kAttributes)
        add(indexes, name, index);
    // The reference is given up on purpose: the caller keeps the copy in a static for the life of
    // the process.
    return HBDictionaryCreateCopy(indexes).leak();
}

static HBDictionary* makeUniformIndexes()
{
    auto indexes = HBMutableDictionaryCreate();
    ZDRShaderFeedStandardUniformsToIndex(indexes);
    for (auto [name, index] : kUniforms)
        add(indexes, name, index);
    // The index runs on from one light to the next. With ten names, light 0 takes offsets 0 to 9
    // from kZDRUniformFirstLight and light 1 starts at 10, so "u_light1.color" gets offset 12.
    for (int32_t light = 0, index = kZDRUniformFirstLight; light < kZDRHashedLightCount; light++) {
        for (std::string_view name : kLightUniforms)
            add(indexes, "u_light" + std::to_string(light) + std::string(name), index++);
    }
    return HBDictionaryCreateCopy(indexes).leak();
}

void ZDRCommonProfileShaderAssignAttributesAndUniformsIndexes(ZDRFXGLSLProgram* program)
{
    // Statics in a function are initialized once, even when several threads make the first call
    // together. Later calls only pass on the two pointers.
    static const HBDictionary* attributes = makeAttributeIndexes();
    static const HBDictionary* uniforms = makeUniformIndexes();
    ZDRFXGLSLProgramSetAttributesDictionary(program, attributes);
    ZDRFXGLSLProgramSetUniformDictionary(program, uniforms);
}
