#include "ZandorRuntime/FX/ZDRShaderStandardUniforms.h"

#include "Host/Base/HBNumber.h"

static ZDRShaderStandardUniforms makeStandardUniforms()
{
    struct Row {
        HBString* name;
        HBString* typeName;
        int32_t index;
    };
    constexpr Row rows[] = {
        {"u_time"_hb, "float"_hb, 0},
        {"u_modelTransform"_hb, "mat4"_hb, 1},
        {"u_inverseModelTransform"_hb, "mat4"_hb, 2},
        {"u_modelViewTransform"_hb, "mat4"_hb, 3},
        {"u_inverseModelViewTransform"_hb, "mat4"_hb, 4},
        {"u_normalTransform"_hb, "mat4"_hb, 5},
        {"u_modelViewProjectionTransform"_hb, "mat4"_hb, 6},
        {"u_inverseModelViewProjectionTransform"_hb, "mat4"_hb, 7},
        {"u_boundingBox"_hb, "mat3x2"_hb, 9},
        {"u_worldBoundingBox"_hb, "mat3x2"_hb, 10},
        {"u_viewTransform"_hb, "mat4"_hb, 11},
        {"u_inverseViewTransform"_hb, "mat4"_hb, 12},
        {"u_projectionTransform"_hb, "mat4"_hb, 13},
        {"u_inverseProjectionTransform"_hb, "mat4"_hb, 14},
        {"u_viewToCubeWorld"_hb, "mat4"_hb, 15},
        {"u_cameraPosition"_hb, "vec3"_hb, 16},
    };
    ZDRShaderStandardUniforms uniforms;
    for (const Row& row : rows)
        ZDRShaderAddStandardUniform(uniforms, row.name, row.typeName, row.index, 0);
    return uniforms;
}

const ZDRShaderStandardUniforms& ZDRShaderGetStandardUniforms()
{
    static const auto& uniforms = *new ZDRShaderStandardUniforms(makeStandardUniforms());
    return uniforms;
}

void ZDRShaderAddStandardUniform(ZDRShaderStandardUniforms& uniforms, HBString* name,
    HBString* typeName, int32_t index, int32_t extra)
{
    uniforms.set(name, {typeName, index, extra});
}

void ZDRShaderFeedStandardUniformsToIndex(HBMutableDictionary* indexes)
{
    for (auto [name, uniform] : ZDRShaderGetStandardUniforms())
        indexes->set(name, HBNumberCreate(uniform.index));
}
