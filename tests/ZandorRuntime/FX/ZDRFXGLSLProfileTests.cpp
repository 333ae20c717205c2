/*
 * Tests how a GLSL profile chooses its program and how parameters reach the uniforms of a linked
 * program. The first tests need no OpenGL; those of the fixture run once in the legacy profile and
 * once in 3.2 core. There a program is compiled and bound, parameters are tied to symbols of its
 * shaders, and ZDRGLSLProfileBindParameters or a direct call sends the values. The results are
 * read back from GL itself, so the checks cover the whole way to the driver.
 */
#include "GLProfiles.h"
#include "LogLines.h"

#include "ZandorRuntime/Animation/ZDRAnimationManager.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRGLSL.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProfile.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgram.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgramObject.h"
#include "ZandorRuntime/FX/ZDRFXSampler.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"

static HBRef<ZDRFXPass> makePass(ZDRFXDrawInstruction instruction, ZDRFXProgram* program)
{
    auto pass = ZDRFXPassCreate();
    ZDRFXPassSetDrawInstruction(pass, instruction);
    ZDRFXPassSetProgram(pass, program);
    return pass;
}

TEST(ZDRFXGLSLProfile, DrawsGeometryWithItsLastProgramForIt)
{
    auto profile = ZDRFXGLSLProfileCreate();
    // Without a technique there is no program to draw with, yet the profile counts as opaque.
    EXPECT_FALSE(ZDRGLSLProfileEvaluateRendererElement(nullptr, profile));
    EXPECT_TRUE(ZDRFXGLSLProfileIsOpaque(profile));

    HBRef<ZDRFXGLSLProgram> programs[] = {
        ZDRFXGLSLProgramCreate(), ZDRFXGLSLProgramCreate(), ZDRFXGLSLProgramCreate()};
    auto technique = ZDRFXTechniqueCreate();
    ZDRFXGLSLProfileSetTechniqueWithID(profile, "a"_hb, technique);
    ZDRFXTechniqueAppendPass(technique, makePass(kZDRFXDrawFullScreenQuad, programs[1]).get());
    // A pass that draws a full screen quad doesn't provide a program for geometry, so the result
    // is still null.
    EXPECT_FALSE(ZDRGLSLProfileEvaluateRendererElement(nullptr, profile));

    ZDRFXTechniqueAppendPass(technique, makePass(kZDRFXDrawGeometry, programs[0]).get());
    ZDRFXTechniqueAppendPass(technique, makePass(kZDRFXDrawFullScreenQuad, programs[1]).get());
    ZDRFXTechniqueAppendPass(technique, makePass(kZDRFXDrawGeometry, programs[2]).get());
    // The passes now use programs 1, 0, 1 and 2 in this order. Passes 1 and 3 draw geometry, and
    // the later one wins, which gives program 2.
    EXPECT_EQ(ZDRGLSLProfileEvaluateRendererElement(nullptr, profile), programs[2].get());
    // Opacity follows the program chosen for geometry: the others are still opaque, but this one
    // decides.
    ZDRFXProgramSetOpaque(programs[2], false);
    EXPECT_FALSE(ZDRFXGLSLProfileIsOpaque(profile));

    ZDRFXGLSLProfileSetupSinglePassEffectWithProgram(profile, programs[1]);
    EXPECT_EQ(ZDRFXTechniqueGetPassAtIndex(technique, 0)->program, programs[1].get());
}

// Tables of numbers are shared between generated programs, on several threads.
TEST(ZDRFXGLSLProgram, ChangesOnlyItsOwnIndexes)
{
    HBRef<ZDRFXGLSLProgram> programs[] = {ZDRFXGLSLProgramCreate(), ZDRFXGLSLProgramCreate()};
    auto shared = HBDictionaryCreate({{"a"_hb, HBNumberCreate(5).get()}});
    for (auto& program : programs)
        ZDRFXGLSLProgramSetUniformDictionary(program, shared);
    // Both programs were given the same dictionary. Setting an index must therefore change a copy,
    // or the second program would read 6 as well.
    ZDRFXGLSLProgramSetUniformIndex(programs[0], "a"_hb, 6);
    EXPECT_EQ(ZDRFXGLSLProgramGetUniformIndex(programs[0], "a"_hb), 6);
    EXPECT_EQ(ZDRFXGLSLProgramGetUniformIndex(programs[1], "a"_hb), 5);
    ZDRFXGLSLProgramSetAttributeIndex(programs[0], "b"_hb, 200);
    // Attribute indexes come back as signed bytes, so 200 turns into 200 - 256 = -56. Only indexes
    // up to 127 keep their value.
    EXPECT_EQ(ZDRFXGLSLProgramGetAttributeIndex(programs[0], "b"_hb), -56);
}

class ProfileParameters : public GLProfiles {
protected:
    // Links the program's two shader texts, fills in the locations and leaves the program bound.
    // The tests rely on all three: they look up uniforms by symbol, and values are sent to the
    // program that is bound.
    HBRef<ZDRFXGLSLProgramObject> compile(ZDRFXGLSLProgram* program)
    {
        auto text = [program](ZDRFXShaderStage stage) {
            return ZDRFXShaderGetSource(ZDRFXGLSLProgramGetShader(program, stage));
        };
        // Receives the compiler's message, which is printed if no program comes out.
        auto error = HBMutableStringCreate();
        uint32_t name = ZDRCreateProgramObject(
            context, text(kZDRFXShaderStageVertex), text(kZDRFXShaderStageFragment), false, error);
        EXPECT_TRUE(name) << error->text();
        auto object = ZDRFXGLSLProgramObjectCreateWithProgramID(name);
        EXPECT_TRUE(ZDRRendererContextFillProgramObjectLocations(context, program, object));
        ZDRRendererContextBindProgramObject(context, object);
        return object;
    }
};
INSTANTIATE_TEST_SUITE_P(
    ZDR, ProfileParameters, testing::Values(kHGLProfileLegacy, kHGLProfile3_2Core), nameOfProfile);

// Ties a parameter to a shader symbol in two steps: the profile keeps the parameter under an ID,
// and the shader's binding refers to that ID. Here the symbol's own name serves as the ID, so the
// two can't get out of step.
static void bindParameter(
    ZDRFXGLSLProfile* profile, ZDRFXShader* shader, HBString* symbol, ZDRFXParameter* parameter)
{
    ZDRFXGLSLProfileSetParameterWithID(profile, symbol, parameter);
    auto binding = ZDRFXBindingCreate();
    ZDRFXBindingSetSymbol(binding, symbol);
    ZDRFXBindingSetParamRef(binding, symbol);
    ZDRFXShaderAppendBinding(shader, binding);
}

TEST_P(ProfileParameters, FollowTheSceneTimeOrHaveValues)
{
    // The attributes and the uniform "unbound" are all used in the result, since the linker may
    // drop what has no effect and its location would then be gone.
    auto program = ZDRFXGLSLProgramCreateWithSources(
        "attribute vec4 a_first, a_position; uniform float unbound;"
        "void main() { gl_Position = a_position + a_first * unbound; }"_hb,
        "uniform float LocalTime, angle, cosine, own;"
        "void main() { gl_FragColor = vec4(LocalTime, angle, cosine, own); }"_hb);
    auto object = compile(program);
    // Reads the value GL holds for the bound program's uniform, which is 0 after linking until
    // something is sent.
    auto uniform = [&](HBString* name) {
        float value = 0;
        glGetUniformfv(ZDRFXGLSLProgramObjectGetProgramID(object),
            ZDRFXGLSLProgramObjectGetUniformLocationOfSymbolNamed(object, name), &value);
        return value;
    };

    auto profile = ZDRFXGLSLProfileCreate();
    ZDRFXShader* shader = ZDRFXGLSLProgramGetShader(program, kZDRFXShaderStageFragment);
    // The last two symbols are attributes, not uniforms. Attribute and uniform locations are
    // numbered separately, so taking an attribute's location for a uniform's would overwrite some
    // unrelated uniform.
    const std::pair<HBString*, HBString*> parameters[] = {{"angle"_hb, "Time0_2PI"_hb},
        {"cosine"_hb, "CosTime0_2PI"_hb}, {"a_first"_hb, "Time0_X"_hb},
        {"a_position"_hb, "Time0_X"_hb}};
    for (auto [symbol, semantic] : parameters) {
        auto parameter = ZDRFXParameterCreate();
        ZDRFXParameterSetSemantic(parameter, semantic);
        bindParameter(profile, shader, symbol, parameter);
    }
    // A binding can also carry its value itself, with no parameter in the profile.
    auto binding = ZDRFXBindingCreate();
    auto value = ZDRValueCreate(kZDRBaseTypeFloat, 1);
    *static_cast<float*>(ZDRValueGetBytes(value)) = 3;
    ZDRFXBindingSetSymbol(binding, "own"_hb);
    ZDRFXBindingSetValue(binding, value);
    ZDRFXShaderAppendBinding(shader, binding);

    auto engine = ZDREngineContextCreate();
    // The engine context was made without a GL context, so it borrows the fixture's, where the
    // program is bound.
    engine->rendererContext = context;
    engine->scene = ZDRSceneCreate();
    // Time is measured as a fraction of the scene's range: at 7 in a range from 2 to 12 it is (7 -
    // 2) / (12 - 2) = 0.5. The angle is then 0.5 * 2 pi = pi, and its cosine -1.
    ZDRSceneSetStartTime(engine->scene, 2);
    ZDRSceneSetEndTime(engine->scene, 12);
    ZDRAnimationManagerApply(ZDRSceneGetAnimationManager(engine->scene), 0, 7);
    ZDRGLSLProfileBindParameters(nullptr, engine, program, object, profile);
    // No parameter was made for this uniform; its name alone is enough to get the time.
    EXPECT_FLOAT_EQ(uniform("LocalTime"_hb), 0.5f);
    EXPECT_FLOAT_EQ(uniform("angle"_hb), 3.14159265f);
    EXPECT_FLOAT_EQ(uniform("cosine"_hb), -1);
    EXPECT_EQ(uniform("own"_hb), 3);
    EXPECT_EQ(uniform("unbound"_hb), 0); // its location is also that of an attribute
}

// Each picture takes the next texture unit, and one that can't be bound takes none.
TEST_P(ProfileParameters, BindPictures)
{
    // All three pictures add to the colour, so that none of the samplers is dropped when linking.
    auto program = ZDRFXGLSLProgramCreateWithSources(
        "attribute vec4 a_position; void main() { gl_Position = a_position; }"_hb,
        "uniform sampler2D a, b, c; void main() { vec2 p = vec2(0.0);"
        "gl_FragColor = texture2D(a, p) + texture2D(b, p) + texture2D(c, p); }"_hb);
    auto object = compile(program);
    auto profile = ZDRFXGLSLProfileCreate();
    for (HBString* symbol : {"a"_hb, "b"_hb, "c"_hb}) {
        auto sampler = ZDRFXSamplerCreate();
        auto texture = ZDRRendererContextCreateTextureWithSize(
            context, 1, 1, ZDRTextureSamplerGetDefault(), true);
        ZDRFXSamplerSetTexture(sampler, texture);
        // The picture of "b" has a texture but no texture sampler, which is what keeps it from
        // being bound. So "a" gets unit 0 and "c" gets unit 1, with no gap for "b".
        if (symbol != "b"_hb)
            ZDRFXSamplerSetTextureSampler(sampler, ZDRTextureSamplerNearest());
        auto parameter = ZDRFXParameterCreate();
        ZDRFXParameterSetValue(parameter, sampler);
        bindParameter(profile, ZDRFXGLSLProgramGetShader(program, kZDRFXShaderStageFragment),
            symbol, parameter);
    }
    auto engine = ZDREngineContextCreate();
    engine->rendererContext = context;
    ZDRGLSLProfileBindParameters(nullptr, engine, program, object, profile);
    for (auto [symbol, expected] : {std::pair("a"_hb, 0), std::pair("c"_hb, 1)}) {
        // Starts at -1 so that a read that fails can't pass for unit 0.
        GLint unit = -1;
        glGetUniformiv(ZDRFXGLSLProgramObjectGetProgramID(object),
            ZDRFXGLSLProgramObjectGetUniformLocationOfSymbolNamed(object, symbol), &unit);
        EXPECT_EQ(unit, expected) << symbol->text();
    }
    EXPECT_EQ(context->unitsUsed, 2u);
}

TEST_P(ProfileParameters, SendValuesOfAllTypes)
{
    // Every uniform goes into the colour. One that is unused could be removed by the linker and
    // would have no location to send to.
    auto program = ZDRFXGLSLProgramCreateWithSources(
        "attribute vec4 a_position; void main() { gl_Position = a_position; }"_hb,
        "uniform float f, d; uniform int i; uniform bool b; uniform vec2 v2; uniform vec3 v3;"
        "uniform vec4 v4; uniform mat4 m; uniform ivec2 i2; uniform ivec3 i3; uniform ivec4 i4;"
        "void main() { gl_FragColor = m * v4 + vec4(f + d, float(i) + float(b), v2) + vec4(v3, 1.0)"
        "+ vec4(float(i2.x + i2.y), float(i3.x + i3.y + i3.z), float(i4.x + i4.y + i4.z + i4.w),"
        "1.0); }"_hb);
    auto object = compile(program);
    const float oneFloat = 1.5f;
    const int32_t integer = -3;
    const uint8_t boolean = 1, booleans[] = {0, 1};
    const int32_t many[] = {7, 8, 9, 10};
    // Source for all the types made of doubles. The vectors and the matrix are kept as doubles and
    // sent as floats; integer vectors also read doubles and cut off the fraction, so 1.5 and -2.7
    // become 1 and -2.
    const double numbers[16] = {1.5, -2.7, 3, 4.25, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16};
    // Each row sends one value and lists what GL must then hold. With a count above 1, several
    // single numbers fill one vector: two doubles from numbers + 2 go to "v2" as 3 and 4.25. Rows
    // share uniforms and run in order, so the last one finds in "f" the 1.5 sent by the first.
    const struct {
        HBString* name;
        ZDRBaseType type;
        const void* value;
        std::vector<float> expected;
        int64_t count = 1;
    } cases[] = {
        {"f"_hb, kZDRBaseTypeFloat, &oneFloat, {1.5f}},
        {"d"_hb, kZDRBaseTypeDouble, numbers, {1.5f}}, {"i"_hb, kZDRBaseTypeInt, &integer, {-3}},
        {"b"_hb, kZDRBaseTypeBool, &boolean, {1}},
        {"v2"_hb, kZDRBaseTypeVector2, numbers, {1.5f, -2.7f}},
        {"v3"_hb, kZDRBaseTypeVector3, numbers, {1.5f, -2.7f, 3}},
        {"v4"_hb, kZDRBaseTypeVector4, numbers, {1.5f, -2.7f, 3, 4.25f}},
        {"m"_hb, kZDRBaseTypeMatrix4x4, numbers,
            {1.5f, -2.7f, 3, 4.25f, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16}},
        {"i2"_hb, kZDRBaseTypeIVector2, numbers, {1, -2}},
        {"i3"_hb, kZDRBaseTypeIVector3, numbers, {1, -2, 3}},
        {"i4"_hb, kZDRBaseTypeIVector4, numbers, {1, -2, 3, 4}},
        {"v2"_hb, kZDRBaseTypeDouble, numbers + 2, {3, 4.25f}, 2},
        {"i2"_hb, kZDRBaseTypeBool, booleans, {0, 1}, 2},
        {"i3"_hb, kZDRBaseTypeInt, many, {7, 8, 9}, 3},
        {"i4"_hb, kZDRBaseTypeInt, many, {7, 8, 9, 10}, 4},
        {"f"_hb, kZDRBaseTypeColor4, numbers, {1.5f}}, // changes nothing
    };
    for (auto& test : cases) {
        auto value = ZDRValueCreate(test.type, test.count);
        ZDRValueInitFrom(value, test.value);
        int32_t location = ZDRFXGLSLProgramObjectGetUniformLocationOfSymbolNamed(object, test.name);
        LogLines log;
        ZDRRendererContextSetValueUniformAtLocation(context, location, value);
        // GL writes as many floats as the uniform has, up to 16 for the matrix, so the buffer has
        // full size for the call and is cut to the expected length only afterwards.
        std::vector<float> sent(16);
        glGetUniformfv(ZDRFXGLSLProgramObjectGetProgramID(object), location, sent.data());
        sent.resize(test.expected.size());
        EXPECT_EQ(sent, test.expected) << test.name->text();
    }
    // GL keeps an error until it is asked for, so one check covers all rows. A call of the wrong
    // kind, such as a float sent to an int uniform, would show up here.
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

TEST_P(ProfileParameters, AreThereForAllBuiltInPrograms)
{
    // Each built-in program has to be found by name and must compile and link in both profiles. A
    // missing one ends the test, while one that fails to link is reported with its name's turn and
    // the loop goes on.
    for (HBString* name :
        {"ZDRDefaultProgram"_hb, "Debug"_hb, "EnvMapCube"_hb, "EnvMap2D"_hb, "HFFilterComposite"_hb,
            "CopyTexture2D"_hb, "Add2Texture2D"_hb, "Mult2Texture2D"_hb, "MultTexture2D_float"_hb,
            "shadowBlurPass1"_hb, "shadowBlurPass2"_hb, "IncrementalAverage"_hb, "renderNormals"_hb,
            "weightedBlur"_hb, "dofBlur"_hb, "renderSSAONormDepth"_hb, "dofResolve"_hb,
            "SSAOBlur"_hb, "WarmupTexture"_hb, "dofCocBlur"_hb, "Twirl"_hb, "dof-ComputeCoc"_hb,
            "dof-MaskColor"_hb, "dofComputeCoc"_hb, "dof"_hb, "SSAO"_hb}) {
        auto program = ZDRFXGLSLProgramCreateWithName(name);
        ASSERT_TRUE(program) << name->text();
        compile(program);
    }
    // Created after the loop, so that only the lines about the unknown name are counted.
    LogLines log;
    EXPECT_FALSE(ZDRFXGLSLProgramCreateWithName("no program"_hb));
    EXPECT_EQ(log.take().size(), 3u);
}
