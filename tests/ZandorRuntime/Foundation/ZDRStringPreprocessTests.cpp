#include "ZandorRuntime/Foundation/ZDRStringPreprocess.h"

#include "LogLines.h"

#include <gtest/gtest.h>

using Defines = std::vector<std::pair<const char*, const char*>>;

static std::string preprocess(const std::string& source, const Defines& defines)
{
    auto dictionary = HBMutableDictionaryCreate();
    for (auto [name, value] : defines)
        dictionary->set(HBStringCreate(name).get(), HBStringCreate(value).get());
    auto output = HBMutableStringCreate();
    ZDRStringPreprocess(output, HBStringCreate(source).get(), dictionary);
    return output->utf8();
}

static std::string repeat(int count, const std::string& text)
{
    std::string all;
    while (count--)
        all += text;
    return all;
}

struct PreprocessCase {
    const char* name;
    std::string source;
    Defines defines;
    const char* output;
    const char* printed = "";
};

static const PreprocessCase kCases[] = {
    {"If", "#define A 1\n#if A\nx\n#else\ny\n#endif\n", {}, "x\n"},
    {"ElifAfterTaken", "#if 1\na\n#elif 1\nb\n#else\nc\n#endif", {}, "a\n"},
    {"ElseAfterElif", "#if 0\na\n#elif 0\nb\n#else\nc\n#endif", {}, "c\n"},
    {"IfdefAndUndef", "#ifdef A\na\n#endif\n#undef A\n#ifndef A\nb\n#endif", {{"A", ""}}, "a\nb\n"},
    {"SkippedOutside", "#if 0\n#if 1\nx\n#endif\ny\n#endif\nz", {}, "z\n"},
    {"AlsoInsideLongerWords", "float a = USE_X;\nUSE_X + USE_XY\nUSE_XY", {{"USE_X", "2"}},
        "float a = 2;\n2 + 2Y\nUSE_XY\n"},
    {"ComparisonsInParentheses", "#if (USE_POSITION == 2) || (USE_VIEW  ==  2)\nx\n#endif",
        {{"USE_VIEW", "2"}}, "x\n"},
    {"OrBindsTighterThanLess", "#if A < 100 || B == 1\nx\n#endif", {{"A", "5"}, {"B", "0"}}, ""},
    {"Defined", "#if defined(A) && !defined(B)\nx\n#endif\n#if defined(B)\ny\n#endif", {{"A", ""}},
        "x\n"},
    {"DefinedOfNothing", "#if defined()\nx\n#endif", {}, "",
        "wrong syntax : defined() with no token\n"},
    {"OpenParenthesis", "#if (A\nx\n#endif", {{"A", "1"}}, "x\n",
        "parsing error : extra parenthesis found\n"},
    {"ClosingParenthesis", "#if A)\nx\n#endif", {{"A", "1"}}, "x\n",
        "parsing error : parenthesis mismatch\n"},
    {"TooFewValues", "#if == 1\nx\n#endif\n#if !\ny\n#endif", {}, ""},
    {"DefineActsInSkippedGroup", "#if 0\n#define Q 1\n#endif\nQ", {}, "1\n"},
    {"LinesForTheCompiler", "#version 120\n#error x\n\n  ", {}, "#version 120\n  \n"},
    {"ValuesForTheCompiler",
        "#define PI 3.14159 // if\n#define TWO_PI (2.0 * PI)\nmix(PI, TWO_PI, t)", {},
        "#define PI 3.14159 // if\n#define TWO_PI (2.0 * PI)\nmix(PI, TWO_PI, t)\n"},
    {"ValueForTheCompilerStaysInSkippedGroup",
        "#if 1\n#define PI 3.14\n#else\n#define PI 3\n#endif\nx = PI;", {},
        "#define PI 3.14\nx = PI;\n"},
    {"NegativeValue", "#define N -1\n#if N < 0\nx = N;\n#endif", {}, "#define N -1\nx = N;\n"},
    {"ValueInParentheses", "#define N (1)\n#if N\nx\n#endif", {}, "#define N (1)\nx\n"},
    {"Macro", "#define SQ(x) ((x) * (x))\ny = SQ(a);", {},
        "#define SQ(x) ((x) * (x))\ny = SQ(a);\n"},
    {"UndefineForTheCompiler",
        "#define PI 3.14\n#if 0\n#undef PI\n#endif\n#undef PI\n#ifndef PI\nPI\n#endif", {},
        "#define PI 3.14\n#undef PI\nPI\n"},
    {"SkippedMacroIsUnknown", "#if 0\n#define PI 3.14\n#endif\n#ifndef PI\nx\n#endif", {}, "x\n"},
    {"CommentAfterDefine", "#define A 2 // if else\n#define B /* endif */\nA", {}, "2\n"},
    {"EachNameOnce", "color * color", {{"color", "v_color"}, {"", "x"}}, "v_color * v_color\n"},
    {"CarriageReturns", "#if 1\r\nx\r\n#endif\r\n", {}, "x\r\n"},
    {"EndifTooMany", "a\n#endif\nb", {}, "a\n"},
    {"ElifOutside", "#elif 1\na", {}, "a\n"},
    {"OtherScripts", "été été_\n#if 1 // é\né\n#endif", {{"été", "x"}}, "x x_\né\n"},
    {"DeepGroups", repeat(40, "#if 1\n") + "x\n" + repeat(40, "#endif\n"), {}, "x\n"},
    {"LongCondition", "#if 1" + repeat(99, " && 1") + "\nx\n#endif", {}, "x\n"},
};

TEST(ZDRStringPreprocess, ResolvesTheText)
{
    for (const PreprocessCase& c : kCases) {
        SCOPED_TRACE(c.name);
        testing::internal::CaptureStdout();
        std::string output = preprocess(c.source, c.defines);
        EXPECT_EQ(testing::internal::GetCapturedStdout(), c.printed);
        EXPECT_EQ(output, c.output);
    }
}

// Each name doubles what the one before it left.
TEST(ZDRStringPreprocess, EndsBeforeDefinesFillTheMemory)
{
    LogLines log;
    std::vector<std::string> names;
    for (int i = 0; i < 60; i++)
        names.push_back("n" + std::to_string(100 + i));
    std::string source = "a\n";
    for (int i = 0; i + 1 < 60; i++)
        source += "#define " + names[i] + " " + names[i + 1] + names[i + 1] + "\n";
    for (const std::string& name : names)
        source += name + " ";
    EXPECT_EQ(preprocess(source, {}), "a\n");
    EXPECT_EQ(log.take().size(), 1u);
}
