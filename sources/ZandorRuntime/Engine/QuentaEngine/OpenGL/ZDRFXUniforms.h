#pragma once

#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgramObject.h"
#include "ZandorRuntime/Math/ZDRVector2.h"

// Sets uniforms of the bound program by their fixed indexes. One that it doesn't use costs nothing.
struct ZDRFXUniforms {
    int32_t at(int64_t index) const
    {
        return ZDRFXGLSLProgramObjectGetUniformLocation(program, index);
    }

    template <class T> void set(int64_t index, const T& value) const { set(index, &value, 1); }
    // For integers and samplers. GL refuses it for a float, which needs 1.0f.
    void set(int64_t index, int32_t value) const
    {
        ZDRRendererContextSetIntUniformAtLocation(renderer, at(index), value);
    }
    void set(int64_t index, const ZDRColor4& color) const
    {
        ZDRRendererContextSetVector4UniformAtLocation(renderer, at(index), &color.r, 1);
    }

    void set(int64_t index, const float* values, int64_t count) const
    {
        ZDRRendererContextSetFloatUniformAtLocation(renderer, at(index), values, count);
    }
    void set(int64_t index, const ZDRVector2* values, int64_t count) const
    {
        ZDRRendererContextSetVector2UniformAtLocation(renderer, at(index), values, count);
    }
    void set(int64_t index, const ZDRVector3* values, int64_t count) const
    {
        ZDRRendererContextSetVector3UniformAtLocation(renderer, at(index), values, count);
    }
    void set(int64_t index, const ZDRVector4* values, int64_t count) const
    {
        ZDRRendererContextSetVector4UniformAtLocation(renderer, at(index), values, count);
    }
    void set(int64_t index, const ZDRMatrix4x4* values, int64_t count) const
    {
        ZDRRendererContextSetMatrix4x4UniformAtLocation(renderer, at(index), values, count);
    }

    // Units of textures seldom change, so only a new one is sent.
    void setUnit(int64_t index, int32_t unit) const
    {
        if (at(index) == -1 || ZDRFXGLSLProgramObjectGetUniformValueAtIndex(program, index) == unit)
            return;
        set(index, unit);
        ZDRFXGLSLProgramObjectSetUniformValueAtIndex(program, index, unit);
    }

    ZDRRendererContext* renderer;
    ZDRFXGLSLProgramObject* program;
};
