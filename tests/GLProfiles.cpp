/*
 * Builds programs and draws lists of triangles for tests in both profiles; the two methods meet in
 * attribute 0, which one ties to `a_position` and the other fills.
 */
#include "GLProfiles.h"

#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRGLSL.h"

GLuint GLProfiles::makeProgram(const char* vertexText, const char* fragmentText)
{
    auto error = HBMutableStringCreate();
    GLuint program = ZDRCreateProgramObject(context, HBStringCreate(vertexText).get(),
        HBStringCreate(fragmentText).get(), false, error);
    EXPECT_TRUE(program) << error->text();
    // A binding takes effect only at the next link, so this has to come before glLinkProgram.
    glBindAttribLocation(program, 0, "a_position");
    glLinkProgram(program);
    return program;
}

void GLProfiles::drawTriangles(const std::vector<float>& numbers, int32_t perVertex)
{
    GLuint vertexArray = 0, buffer = 0;
    // The core profile does not draw without a vertex array of its own.
    glGenVertexArrays(1, &vertexArray);
    glBindVertexArray(vertexArray);
    glGenBuffers(1, &buffer);
    glBindBuffer(GL_ARRAY_BUFFER, buffer);
    glBufferData(GL_ARRAY_BUFFER, GLsizeiptr(numbers.size() * sizeof(float)), numbers.data(),
        GL_STATIC_DRAW);
    glEnableVertexAttribArray(0);
    glVertexAttribPointer(0, perVertex, GL_FLOAT, GL_FALSE, 0, nullptr);
    // Counts vertices, not floats: 12 floats at 2 per vertex make 6 vertices, or two triangles.
    glDrawArrays(GL_TRIANGLES, 0, GLsizei(numbers.size()) / perVertex);
    glDeleteBuffers(1, &buffer);
    glDeleteVertexArrays(1, &vertexArray);
}
