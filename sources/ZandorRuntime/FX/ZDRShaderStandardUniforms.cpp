/*
 * Lists the uniforms that the engine offers to shader code by name, each with its GLSL type and
 * its index in the engine. The rows become a map on first use, and callers share that one map from
 * then on. ZDRShaderModifierCreateWithComponents searches texts for its names, and
 * ZDRShaderFeedStandardUniformsToIndex passes names and indexes on to a dictionary.
 */
#include "ZandorRuntime/FX/ZDRShaderStandardUniforms.h"

#include "Host/Base/HBNumber.h"
#include "ZandorRuntime/FX/ZDRUniform.h"

static ZDRShaderStandardUniforms makeStandardUniforms()
{
    struct Row {
        HBString* name;
        HBString* typeName;
        ZDRUniform index;
    };
    // The type name must be valid GLSL and fit the value behind the index.
    constexpr Row rows[] = {
        {"u_time"_hb, "float"_hb, kZDRUniformTime},
        {"u_modelTransform"_hb, "mat4"_hb, kZDRUniformModel},
        {"u_inverseModelTransform"_hb, "mat4"_hb, kZDRUniformInverseModel},
        {"u_modelViewTransform"_hb, "mat4"_hb, kZDRUniformModelView},
        {"u_inverseModelViewTransform"_hb, "mat4"_hb, kZDRUniformInverseModelView},
        {"u_normalTransform"_hb, "mat4"_hb, kZDRUniformNormalTransform},
        {"u_modelViewProjectionTransform"_hb, "mat4"_hb, kZDRUniformModelViewProjection},
        {"u_inverseModelViewProjectionTransform"_hb, "mat4"_hb,
            kZDRUniformInverseModelViewProjection},
        {"u_boundingBox"_hb, "mat3x2"_hb, kZDRUniformBoundingBox},
        {"u_worldBoundingBox"_hb, "mat3x2"_hb, kZDRUniformWorldBoundingBox},
        {"u_viewTransform"_hb, "mat4"_hb, kZDRUniformView},
        {"u_inverseViewTransform"_hb, "mat4"_hb, kZDRUniformInverseView},
        {"u_projectionTransform"_hb, "mat4"_hb, kZDRUniformProjection},
        {"u_inverseProjectionTransform"_hb, "mat4"_hb, kZDRUniformInverseProjection},
        {"u_viewToCubeWorld"_hb, "mat4"_hb, kZDRUniformViewToCubeWorld},
        {"u_cameraPosition"_hb, "vec3"_hb, kZDRUniformCameraPosition},
    };
    ZDRShaderStandardUniforms uniforms;
    for (const Row& row : rows)
        ZDRShaderAddStandardUniform(uniforms, row.name, row.typeName, row.index, 0);
    return uniforms;
}

const ZDRShaderStandardUniforms& ZDRShaderGetStandardUniforms()
{
    // Built once, even if several threads come first together. It is never freed, so the reference
    // stays good while other static objects are destroyed at exit.
    static const auto& uniforms = *new ZDRShaderStandardUniforms(makeStandardUniforms());
    return uniforms;
}

void ZDRShaderAddStandardUniform(ZDRShaderStandardUniforms& uniforms, HBString* name,
    HBString* typeName, int32_t index, int32_t extra)
{
    // A name that is already in the map gets the new entry.
    uniforms.set(name, {typeName, index, extra});
}

void ZDRShaderFeedStandardUniformsToIndex(HBMutableDictionary* indexes)
{
    // Adds to what the dictionary holds and replaces entries of the same name.
    for (auto [name, uniform] : ZDRShaderGetStandardUniforms())
        indexes->set(name, HBNumberCreate(uniform.index));
}
