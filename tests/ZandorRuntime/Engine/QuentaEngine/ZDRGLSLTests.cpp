/*
 * Compiles and links GLSL programs in a legacy and a 3.2 core context through
 * ZDRCreateProgramObject. The last flag tells whether the texts are complete: with false the
 * function adapts them to the profile, with true it takes them as they are. Failures show as
 * program 0, with the reason in the error string or in the log.
 */
#include "GLProfiles.h"
#include "LogLines.h"

#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRGLSL.h"

class GLSL : public GLProfiles { };

INSTANTIATE_TEST_SUITE_P(
    ZDR, GLSL, testing::Values(kHGLProfileLegacy, kHGLProfile3_2Core), nameOfProfile);

static const char kVertexText[] =
    "attribute vec4 a_position; varying vec2 v_place;"
    "void main() { v_place = a_position.xy; gl_Position = a_position; }";
static const char kFragmentText[] = "varying vec2 v_place; uniform sampler2D u_texture;"
                                    "void main() { gl_FragColor = texture2D(u_texture, v_place); }";

TEST_P(GLSL, MakesOneTextServeBothProfiles)
{
    // The comment holds a character outside ASCII and printf directives, so the text must neither
    // be cut short nor be used as a format.
    std::string comment = "/* caf\u00e9 %n%s */\n";
    for (const std::string& prefix : {std::string(), comment}) {
        GLuint program = ZDRCreateProgramObject(context, HBStringCreate(prefix + kVertexText).get(),
            HBStringCreate(prefix + kFragmentText).get(), false);
        EXPECT_NE(program, 0u);
        glDeleteProgram(program);
    }
    // The programs are deleted directly in GL, so the context's count still covers both rounds.
    EXPECT_EQ(context->stats.prgCount, 2u);
}

TEST_P(GLSL, TellsWhatIsWrongWithEachStage)
{
    auto error = HBMutableStringCreate();
    EXPECT_EQ(ZDRCreateProgramObject(
                  context, "broken vertex\n"_hb, "broken fragment /* %n%s */"_hb, false, error),
        0u);
    EXPECT_EQ(context->stats.prgCount, 0u);
    auto text = error->text();
    size_t vertex = text.find("broken vertex"), fragment = text.find("broken fragment /* %n%s */");
    // The second search starts at the fragment text, so it can only find an error reported behind
    // it. The order must be vertex text, its log, fragment text, its log.
    size_t firstLog = text.find("error"), secondLog = text.find("error", fragment);
    ASSERT_NE(secondLog, text.npos) << text;
    EXPECT_LT(vertex, firstLog);
    EXPECT_LT(firstLog, fragment);
    // The number is the line in the final text: one line goes in front in the legacy profile and
    // five in core.
    const char* numbered = isLegacy() ? "\n2: broken fragment" : "\n6: broken fragment";
    EXPECT_NE(text.find(numbered), text.npos) << text;
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

TEST_P(GLSL, PassesCompleteTextsUnchanged)
{
    HBString* vertex = "#version 150\nin vec4 p; void main() { gl_Position = p; }"_hb;
    HBString* fragment = "#version 150\nout vec4 c; void main() { c = vec4(1.0); }"_hb;
    // A text with its own #version line fails if it is treated as incomplete.
    EXPECT_EQ(ZDRCreateProgramObject(context, vertex, fragment, false), 0u);
    EXPECT_NE(ZDRCreateProgramObject(context, vertex, fragment, true), 0u);
}

TEST_P(GLSL, RefusesAnEmptyText)
{
    LogLines log;
    EXPECT_EQ(
        ZDRCreateProgramObject(context, ""_hb, HBStringCreate(kFragmentText).get(), false), 0u);
    int lines = 0;
    for (const auto& line : log.take())
        lines += line.find("Cannot compile empty shader") != line.npos;
    EXPECT_EQ(lines, 1);
}
