/*
 * Translates a fixed index into its location in the program, then sends one value there through
 * the renderer. The setters all take this path, so callers deal with indexes alone. Both pointers
 * are borrowed and must stay valid while the struct is used.
 */
#pragma once

#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgramObject.h"
#include "ZandorRuntime/Math/ZDRColor4.h"

// Sets uniforms of the bound program by their fixed indexes. Those that it doesn't use are skipped.
struct ZDRFXUniforms {
    int32_t at(int64_t index) const
    {
        return ZDRFXGLSLProgramObjectGetUniformLocation(program, index);
    }
    void set(int64_t index, float value) const
    {
        ZDRRendererContextSetFloatUniformAtLocation(renderer, at(index), &value, 1);
    }
    void set(int64_t index, const ZDRVector3& value) const
    {
        ZDRRendererContextSetVector3UniformAtLocation(renderer, at(index), &value, 1);
    }
    void set(int64_t index, const ZDRVector4& value) const
    {
        ZDRRendererContextSetVector4UniformAtLocation(renderer, at(index), &value, 1);
    }
    // Sent as four floats from the address of r, so the other three components must follow it
    // directly in memory.
    void set(int64_t index, const ZDRColor4& value) const
    {
        ZDRRendererContextSetVector4UniformAtLocation(renderer, at(index), &value.r, 1);
    }
    void set(int64_t index, const ZDRMatrix4x4& value) const
    {
        ZDRRendererContextSetMatrix4x4UniformAtLocation(renderer, at(index), &value, 1);
    }

    ZDRRendererContext* renderer;
    const ZDRFXGLSLProgramObject* program;
};
