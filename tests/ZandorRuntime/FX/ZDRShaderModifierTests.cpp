/*
 * Tests how the text of a shader modifier is taken apart: into a declaration and a body, and into
 * the uniforms, flags, defines and standard uniforms found in them. Each test parses a short text
 * for the surface entry point and compares what the getters return. No OpenGL is needed, as
 * nothing is compiled.
 */
#include "LogLines.h"

#include "ZandorRuntime/Core/ZDREffectSlot.h"
#include "ZandorRuntime/FX/ZDRShaderModifier.h"

#include <gtest/gtest.h>

static HBRef<ZDRShaderModifier> parse(std::string_view text)
{
    return ZDRShaderModifierCreate(HBStringCreate(text).get(), kZDRShaderModifierSurface);
}

static std::string_view textOf(const HBString* text)
{
    // The getters return null for a part that is missing; here this compares like an empty text.
    return text ? text->text() : "";
}

TEST(ZDRShaderModifier, SeparatesDeclarationAndBody)
{
    const struct {
        std::string_view text, declaration, code;
        uint16_t flags;
    } cases[] = {
        {"a = 1.;\nuniform float f;\nb = f;", "uniform float f;\n", "a = 1.;\nb = f;\n", 0},
        {"float g;\n#pragma body\na = g;", "float g;\n", "a = g;\n", 0},
        {"lost\n  #pragma  declaration\nfloat g;\n#pragma body\na = g;", "float g;\n", "a = g;\n",
            0},
        {"#pragma opaque\n#pragma transparent\na = 1.;", "", "a = 1.;\n",
            kZDRShaderModifierOpaque | kZDRShaderModifierTransparent},
        {"a = _surface.bitangent;", "", "a = _surface.bitangent;\n",
            kZDRShaderModifierUsesTangents},
        {"uniformity = 1.;\na = 2.;", "", "a = 2.;\n", 0},
    };
    for (auto& test : cases) {
        LogLines log;
        auto modifier = parse(test.text);
        EXPECT_EQ(textOf(ZDRShaderModifierGetDeclaration(modifier)), test.declaration);
        EXPECT_EQ(textOf(ZDRShaderModifierGetCode(modifier)), test.code);
        EXPECT_EQ(ZDRShaderModifierGetFlags(modifier), test.flags) << test.text;
    }
}

TEST(ZDRShaderModifier, KnowsItsUniforms)
{
    // Commas inside an initial value or a comment don't start a new name, and an array size isn't
    // part of the name. An unknown type loses its own names only: of "something a, b; uniform int
    // c" just "c" remains.
    const struct {
        std::string_view line;
        std::vector<std::pair<HBString*, ZDRBaseType>> uniforms;
    } cases[] = {
        {"uniform float a, b;", {{"a"_hb, kZDRBaseTypeFloat}, {"b"_hb, kZDRBaseTypeFloat}}},
        {"uniform vec3 a = vec3(1., 2., 3.);", {{"a"_hb, kZDRBaseTypeVector3}}},
        {"uniform sampler2D a; // b, c", {{"a"_hb, kZDRBaseTypePtr}}},
        {"uniform float a[4]; uniform /* int */ vec2 b;",
            {{"a"_hb, kZDRBaseTypeFloat}, {"b"_hb, kZDRBaseTypeVector2}}},
        {"uniform something a, b; uniform int c;", {{"c"_hb, kZDRBaseTypeInt}}},
        {"uniform float é, a;", {{"a"_hb, kZDRBaseTypeFloat}}},
    };
    for (auto& test : cases) {
        LogLines log;
        // The added line gives the modifier a body, since a text with uniforms alone is reported
        // in the log.
        auto modifier = parse(std::string(test.line) + "\nx = 1.;");
        HBDictionary* uniforms = ZDRShaderModifierGetUniforms(modifier);
        EXPECT_EQ(uniforms ? uniforms->count() : 0, int64_t(test.uniforms.size())) << test.line;
        for (auto [name, type] : test.uniforms)
            EXPECT_EQ(ZDRShaderModifierGetUniformType(modifier, name), type) << test.line;
    }
}

TEST(ZDRShaderModifier, FindsOutWhatItNeeds)
{
    // The time is used only inside a function of the declaration, so both parts must be searched.
    // In the body, normalTexcoord leads to two defines, USE_NORMAL and USE_NORMALTEXCOORD, and
    // diffuse to the third.
    auto modifier = parse("#pragma declaration\nfloat t() { return u_time; }\n#pragma body\n"
                          "_surface.diffuse.xy = _surface.normalTexcoord * t();");
    HBDictionary* defines = ZDRShaderModifierGetDefines(modifier);
    for (HBString* define : {"USE_NORMAL"_hb, "USE_NORMALTEXCOORD"_hb, "USE_DIFFUSE"_hb})
        EXPECT_EQ(textOf(defines->get<HBString>(define)), "2") << define->text();
    EXPECT_EQ(defines->count(), 3);
    // One bit for each effect property whose texture coordinates are used, here the normal's
    // alone.
    EXPECT_EQ(ZDRShaderModifierGetTexcoordMask(modifier), 1 << kZDREffectPropertyNormal);
    HBDictionary* standard = ZDRShaderModifierGetStandardUniformsUsed(modifier);
    ASSERT_TRUE(standard);
    EXPECT_EQ(standard->count(), 1);
    EXPECT_EQ(textOf(standard->get<HBString>("u_time"_hb)), "float");
}

TEST(ZDRShaderModifier, ReportsTextsWithoutCode)
{
    LogLines log;
    // The only line moves to the declaration, which leaves no body. The modifier is still created,
    // with null as its code.
    auto modifier = parse("uniform float a;");
    EXPECT_FALSE(ZDRShaderModifierGetCode(modifier));
    EXPECT_EQ(log.take().size(), 1u);
}
