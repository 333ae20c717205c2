#pragma once

#include "Host/GL/HGLContext.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"

#include <epoxy/gl.h>
#include <gtest/gtest.h>

// A renderer context with a locked GL context, for tests that run in both profiles.
class GLProfiles : public testing::TestWithParam<int32_t> {
protected:
    bool isLegacy() const { return GetParam() == kHGLProfileLegacy; }

    // A program whose `a_position` is attribute 0.
    GLuint makeProgram(const char* vertexText, const char* fragmentText);
    // Draws triangles from floats, so many for each vertex, as attribute 0.
    void drawTriangles(const std::vector<float>& numbers, int32_t perVertex);

    HBRef<HGLContext> glContext =
        HGLContextCreate(HGLPixelFormatChoose(GetParam(), 24, 8, 0).get());
    HGLContextLock lock{glContext};
    HBRef<ZDRRendererContext> context = ZDRRendererContextCreateWithGLContext(glContext);
};

inline std::string nameOfProfile(const testing::TestParamInfo<int32_t>& info)
{
    return info.param == kHGLProfileLegacy ? "Legacy" : "Core";
}
