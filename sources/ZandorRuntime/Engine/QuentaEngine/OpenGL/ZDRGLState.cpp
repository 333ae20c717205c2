/*
 * Reads a fixed set of GL state on construction and writes the same set back on destruction, so a
 * scope object put around foreign drawing undoes its changes. Single values sit in tables beside
 * the GL names they were asked by. The same GL context has to be current at both ends.
 */
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRGLState.h"

#include <epoxy/gl.h>

ZDRGLStateScope::ZDRGLStateScope()
    : switches{{GL_BLEND}, {GL_DEPTH_TEST}, {GL_CULL_FACE}, {GL_SCISSOR_TEST}, {GL_STENCIL_TEST},
        {GL_POLYGON_OFFSET_FILL}}
    , numbers{{GL_BLEND_SRC_RGB}, {GL_BLEND_DST_RGB}, {GL_BLEND_SRC_ALPHA}, {GL_BLEND_DST_ALPHA},
          {GL_DEPTH_FUNC}, {GL_DEPTH_WRITEMASK}, {GL_CULL_FACE_MODE}, {GL_FRONT_FACE},
          {GL_CURRENT_PROGRAM}, {GL_VERTEX_ARRAY_BINDING}, {GL_ARRAY_BUFFER_BINDING},
          {GL_ACTIVE_TEXTURE}, {GL_TEXTURE_BINDING_2D}}
{
    for (auto& [name, value] : switches)
        value = glIsEnabled(name);
    for (auto& [name, value] : numbers)
        glGetIntegerv(name, &value);
    glGetIntegerv(GL_VIEWPORT, viewport);
    glGetIntegerv(GL_SCISSOR_BOX, scissorBox);
    glGetBooleanv(GL_COLOR_WRITEMASK, colorMask);
    // Asked for as floats, because an integer query would scale 1.0 to the largest integer.
    glGetFloatv(GL_COLOR_CLEAR_VALUE, clearColor);
}

// A name missing from the table gives 0, so whatever the destructor asks for must be listed in the
// constructor.
int32_t ZDRGLStateScope::number(uint32_t name) const
{
    for (auto& [known, value] : numbers) {
        if (known == name)
            return value;
    }
    return 0;
}

ZDRGLStateScope::~ZDRGLStateScope()
{
    for (auto& [name, value] : switches)
        (value ? glEnable : glDisable)(name);
    glBlendFuncSeparate(GLenum(number(GL_BLEND_SRC_RGB)), GLenum(number(GL_BLEND_DST_RGB)),
        GLenum(number(GL_BLEND_SRC_ALPHA)), GLenum(number(GL_BLEND_DST_ALPHA)));
    glDepthFunc(GLenum(number(GL_DEPTH_FUNC)));
    glDepthMask(GLboolean(number(GL_DEPTH_WRITEMASK)));
    glCullFace(GLenum(number(GL_CULL_FACE_MODE)));
    glFrontFace(GLenum(number(GL_FRONT_FACE)));
    glUseProgram(GLuint(number(GL_CURRENT_PROGRAM)));
    // This brings back the index buffer too, which is part of the vertex array. The array buffer
    // is not, and follows separately.
    glBindVertexArray(GLuint(number(GL_VERTEX_ARRAY_BINDING)));
    glBindBuffer(GL_ARRAY_BUFFER, GLuint(number(GL_ARRAY_BUFFER_BINDING)));
    // The unit has to come first: the texture was read from the unit active at construction, and
    // binding acts on the active one.
    glActiveTexture(GLenum(number(GL_ACTIVE_TEXTURE)));
    glBindTexture(GL_TEXTURE_2D, GLuint(number(GL_TEXTURE_BINDING_2D)));
    glViewport(viewport[0], viewport[1], viewport[2], viewport[3]);
    glScissor(scissorBox[0], scissorBox[1], scissorBox[2], scissorBox[3]);
    glColorMask(colorMask[0], colorMask[1], colorMask[2], colorMask[3]);
    glClearColor(clearColor[0], clearColor[1], clearColor[2], clearColor[3]);
}
