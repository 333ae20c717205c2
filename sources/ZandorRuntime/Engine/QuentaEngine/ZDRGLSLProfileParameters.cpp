/*
 * Gives a GLSL program the values that the bindings of its shaders ask for: times, matrices,
 * textures or plain values. One ParameterBinder serves a whole call; it reads the scene's time
 * once, then goes through the shaders in order. Each binding is resolved to a uniform location
 * and, if it refers to one, a parameter of the profile. A parameter's semantic is tried as a time,
 * then as a transform, and its stored value is used only when neither fits.
 */
#include "ZandorRuntime/Animation/ZDRAnimationManager.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRResourceManager.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProfile.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgram.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgramObject.h"
#include "ZandorRuntime/FX/ZDRFXSampler.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"

#include <cmath>
#include <numbers>

namespace {

// Gives one program what the bindings of its shaders refer to.
class ParameterBinder {
public:
    ParameterBinder(ZDREngineContext* context, const ZDRFXGLSLProgramObject* program,
        const ZDRFXGLSLProfile* profile);
    void bindShader(const ZDRFXShader* shader);

private:
    void setFloat(int32_t location, double value);
    bool bindTime(int32_t location, std::string_view semantic);
    bool bindTransform(int32_t location, std::string_view semantic);
    void bindSampler(int32_t location, const ZDRFXSampler* sampler);
    void bindParameter(int32_t location, const ZDRFXParameter* parameter);
    void bindValue(int32_t location, HBObject* value);

    ZDREngineContext* context;
    ZDRRendererContext* renderer;
    const ZDRFXGLSLProgramObject* program;
    const ZDRFXGLSLProfile* profile;
    double localTime = 0; // from 0 to 1 over a scene with a duration, else seconds
    double fraction = 0;  // of the scene's duration, also when it runs again and again
    // The next free texture unit. It is not reset between shaders, so that samplers of different
    // shaders in one program don't take each other's textures.
    int32_t unit = 0;
};

} // namespace

ParameterBinder::ParameterBinder(ZDREngineContext* context, const ZDRFXGLSLProgramObject* program,
    const ZDRFXGLSLProfile* profile)
    : context(context)
    , renderer(context->rendererContext)
    , program(program)
    , profile(profile)
{
    // Without a scene both times stay 0, so the cosine semantics give 1 and the other time
    // semantics 0.
    const ZDRScene* scene = context->scene;
    if (!scene)
        return;
    if (auto manager = ZDRSceneGetAnimationManager(scene))
        localTime = ZDRAnimationManagerGetSceneTime(manager);
    double start = ZDRSceneGetStartTime(scene);
    double duration = ZDRSceneGetEndTime(scene) - start;
    // For a scene from 2 to 6 at time 12, localTime becomes 2.5 and fraction 0.5. Rounding down
    // keeps the fraction positive before the start, too: -0.25 gives 0.75. With no duration there
    // is nothing to divide by; localTime then stays as read, without the start taken off, and
    // fraction stays 0.
    if (duration != 0) {
        localTime = (localTime - start) / duration;
        fraction = localTime - std::floor(localTime);
    }
}

// Times are computed in double and narrowed only here, so that taking the start from a large time
// loses no precision.
void ParameterBinder::setFloat(int32_t location, double value)
{
    auto narrowed = float(value);
    ZDRRendererContextSetFloatUniformAtLocation(renderer, location, &narrowed, 1);
}

// Returns false for a semantic that is not a time, which lets bindParameter go on to the
// transforms. The "_X" forms take localTime itself as the angle in radians, while the "_2PI" forms
// make one full turn per duration: at a fraction of 0.25 the angle is pi/2, with sine 1 and cosine
// 0.
bool ParameterBinder::bindTime(int32_t location, std::string_view semantic)
{
    double angle = 2 * std::numbers::pi * fraction;
    const std::pair<std::string_view, double> times[] = {
        {"Time0_X", localTime},
        {"CosTime0_X", std::cos(localTime)},
        {"SinTime0_X", std::sin(localTime)},
        {"Time0_1", fraction},
        {"Time0_2PI", angle},
        {"CosTime0_2PI", std::cos(angle)},
        {"SinTime0_2PI", std::sin(angle)},
    };
    for (auto [name, value] : times) {
        if (name == semantic) {
            setFloat(location, value);
            return true;
        }
    }
    return false;
}

bool ParameterBinder::bindTransform(int32_t location, std::string_view semantic)
{
    auto top = [this](ZDRRendererContextTransformStack which) -> const ZDRMatrix4x4& {
        return ZDRRendererContextGetMatrix4x4(renderer, which);
    };
    // Left unset until a branch fills it. An unknown semantic returns before the upload, so the
    // uniform is not touched and the parameter's value can still be used.
    ZDRMatrix4x4 matrix;
    if (semantic == "kProjectionTransform")
        matrix = top(kZDRTransformStackProjection);
    else if (semantic == "kModelTransform")
        matrix = top(kZDRTransformStackModel);
    else if (semantic == "kViewTransform")
        matrix = top(kZDRTransformStackView);
    else if (semantic == "kModelViewTransform")
        ZDRMatrix4x4Mult(top(kZDRTransformStackModel), top(kZDRTransformStackView), &matrix);
    else if (semantic == "kModelViewProjectionTransform")
        matrix = ZDRRendererContextComputeModelViewProjectionMatrix(renderer);
    else if (semantic == "kNormalTransform")
        matrix = ZDRRendererContextComputeNormalMatrix(renderer);
    else
        return false;
    ZDRRendererContextSetMatrix4x4UniformAtLocation(renderer, location, &matrix, 1);
    return true;
}

void ParameterBinder::bindSampler(int32_t location, const ZDRFXSampler* sampler)
{
    if (!sampler->textureSampler)
        return;
    // A texture that is already there wins over the image. The image is made into a texture only
    // when there is none.
    HBRef<ZDRTexture> texture = sampler->texture;
    if (!texture && sampler->image) {
        texture = ZDRResourceManagerMakeImageResident(
            context->resourceManager, sampler->image, sampler->textureSampler, renderer);
    }
    // Leaving before a unit is taken keeps the units without gaps: the first texture that is
    // really bound gets 0, the next one 1.
    if (!texture)
        return;
    ZDRRendererContextBindTexture(renderer, texture, sampler->textureSampler, nullptr, unit);
    // A sampler uniform holds the number of a texture unit, not a texture. The unit is raised only
    // after both calls have used the same number.
    ZDRRendererContextSetIntUniformAtLocation(renderer, location, unit++);
}

void ParameterBinder::bindParameter(int32_t location, const ZDRFXParameter* parameter)
{
    if (parameter->semantic) {
        std::string_view semantic = parameter->semantic->text();
        if (bindTime(location, semantic) || bindTransform(location, semantic))
            return;
    }
    bindValue(location, parameter->value);
}

// An object that is neither a value nor a sampler is passed over, and the uniform keeps what it
// had.
void ParameterBinder::bindValue(int32_t location, HBObject* object)
{
    if (auto value = HBCast<ZDRValue>(object))
        ZDRRendererContextSetValueUniformAtLocation(renderer, location, value);
    else if (auto sampler = HBCast<ZDRFXSampler>(object))
        bindSampler(location, sampler);
}

void ParameterBinder::bindShader(const ZDRFXShader* shader)
{
    // LocalTime is set by name, without a binding, so a shader can use it by just declaring the
    // uniform.
    int32_t timeLocation =
        ZDRFXGLSLProgramObjectGetUniformLocationOfSymbolNamed(program, "LocalTime"_hb);
    setFloat(timeLocation, localTime);
    for (const ZDRFXBinding* binding : shader->bindings) {
        if (!binding->symbol)
            continue;
        // Attributes are bound, too, so that the program gets their places. They have no value.
        int32_t location =
            ZDRFXGLSLProgramObjectGetUniformLocationOfSymbolNamed(program, binding->symbol);
        auto parameter = binding->paramRef
            ? ZDRFXGLSLProfileGetParameterWithID(profile, binding->paramRef)
            : nullptr;
        // A location of -1 means that the program has no such uniform, as with attributes; the
        // test comes after the lookup because attributes need the lookup itself. A reference to a
        // parameter that the profile doesn't have falls back to the binding's own value.
        if (location != -1 && parameter)
            bindParameter(location, parameter);
        else if (location != -1)
            bindValue(location, binding->value);
    }
}

void ZDRGLSLProfileBindParameters(const ZDRRendererElement*, ZDREngineContext* context,
    const ZDRFXProgram* program, const ZDRFXGLSLProgramObject* programObject,
    const ZDRFXGLSLProfile* profile)
{
    auto description = HBCast<ZDRFXGLSLProgram>(program);
    if (!description)
        return;
    // Made once, outside the loop, so that all shaders see the same time and the texture units run
    // on from one shader to the next.
    ParameterBinder binder(context, programObject, profile);
    for (const ZDRFXShader* shader : description->shaders) {
        if (shader)
            binder.bindShader(shader);
    }
}
