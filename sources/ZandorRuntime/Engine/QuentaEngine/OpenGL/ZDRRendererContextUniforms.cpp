/*
 * Sends uniforms to the program in use and counts them in the context's statistics. The setters
 * for one type do the sending, with doubles narrowed to floats on the way.
 * ZDRRendererContextSetValueUniformAtLocation chooses among them by the base type of a value, and
 * integers pass through setIntegers, which chooses by their number. Resetting a uniform goes
 * around these setters and writes what the program object kept as its initial value. As glUniform
 * calls act on the current program, that program must be in use before any of this.
 */
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"

#include "ZandorRuntime/FX/ZDRFXGLSLProgramObject.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"
#include "ZandorRuntime/Math/ZDRVector2.h"

#include <algorithm>
#include <array>
#include <epoxy/gl.h>
#include <limits>
#include <vector>

void ZDRRendererContextSetFloatUniformAtLocation(
    ZDRRendererContext* context, int32_t location, const float* values, int64_t count)
{
    // GL gives -1 for a uniform that the program doesn't have and ignores values sent there.
    // Returning early keeps them out of the statistics; the other setters do the same.
    if (location == -1)
        return;
    glUniform1fv(location, GLsizei(count), values);
    context->stats.uniformFloatSent += uint32_t(count);
}

void ZDRRendererContextSetIntUniformAtLocation(
    ZDRRendererContext* context, int32_t location, int32_t value)
{
    if (location == -1)
        return;
    glUniform1i(location, value);
    context->stats.uniformIntSent++;
}

// The last parameter isn't used: one vector is sent and counted as one, as in the variants for
// three and four.
void ZDRRendererContextSetInt2UniformAtLocation(
    ZDRRendererContext* context, int32_t location, const int32_t* values, int64_t)
{
    if (location == -1)
        return;
    glUniform2iv(location, 1, values);
    context->stats.uniformIntSent++;
}

void ZDRRendererContextSetInt3UniformAtLocation(
    ZDRRendererContext* context, int32_t location, const int32_t* values, int64_t)
{
    if (location == -1)
        return;
    glUniform3iv(location, 1, values);
    context->stats.uniformIntSent++;
}

void ZDRRendererContextSetInt4UniformAtLocation(
    ZDRRendererContext* context, int32_t location, const int32_t* values, int64_t)
{
    if (location == -1)
        return;
    glUniform4iv(location, 1, values);
    context->stats.uniformIntSent++;
}

// In single precision. What a skeleton sends still fits on the stack.
class Floats {
public:
    Floats(const double* values, int64_t count)
    {
        // Up to 256 numbers stay in the object: 16 matrices or 64 vectors of four. A 17th matrix
        // makes 272 and moves all of them to the heap. This must come before the loop, because
        // data() chooses the buffer by whether the vector is empty.
        if (count > int64_t(std::size(few)))
            many.resize(size_t(count));
        for (int64_t i = 0; i < count; i++)
            data()[i] = float(values[i]);
    }
    // The pointer is valid only as long as the object. The setters use a temporary, which lives
    // until the GL call that reads it has returned.
    float* data() { return many.empty() ? few : many.data(); }

private:
    float few[256];
    std::vector<float> many;
};

void ZDRRendererContextSetVector2UniformAtLocation(
    ZDRRendererContext* context, int32_t location, const ZDRVector2* values, int64_t count)
{
    if (location == -1)
        return;
    // Reads the vectors as one run of doubles, two for each, so they must lie next to each other
    // without padding: three vectors give six floats.
    glUniform2fv(location, GLsizei(count), Floats(&values->x, 2 * count).data());
    context->stats.uniformVector2Sent += uint32_t(count);
}

void ZDRRendererContextSetVector3UniformAtLocation(
    ZDRRendererContext* context, int32_t location, const ZDRVector3* values, int64_t count)
{
    if (location == -1)
        return;
    glUniform3fv(location, GLsizei(count), Floats(&values->x, 3 * count).data());
    context->stats.uniformVector3Sent += uint32_t(count);
}

void ZDRRendererContextSetVector4UniformAtLocation(
    ZDRRendererContext* context, int32_t location, const ZDRVector4* values, int64_t count)
{
    // The overload for floats tests the location and counts, so neither is done here.
    ZDRRendererContextSetVector4UniformAtLocation(
        context, location, Floats(&values->x, 4 * count).data(), count);
}

void ZDRRendererContextSetVector4UniformAtLocation(
    ZDRRendererContext* context, int32_t location, const float* values, int64_t count)
{
    if (location == -1)
        return;
    glUniform4fv(location, GLsizei(count), values);
    context->stats.uniformVector4Sent += uint32_t(count);
}

void ZDRRendererContextSetMatrix4x4UniformAtLocation(
    ZDRRendererContext* context, int32_t location, const ZDRMatrix4x4* values, int64_t count)
{
    if (location == -1)
        return;
    // GL_FALSE sends the elements in the order in which they are stored, which GL reads column by
    // column.
    glUniformMatrix4fv(location, GLsizei(count), GL_FALSE, Floats(values->m, 16 * count).data());
    context->stats.uniformMatrix4Sent += uint32_t(count);
}

static int32_t truncated(double value)
{
    using Limits = std::numeric_limits<int32_t>;
    // Converting a double beyond the range of an int32_t is undefined, so it is clamped first:
    // 1e12 becomes 2147483647. The fraction is dropped towards zero, 3.9 to 3 and -3.9 to -3.
    return int32_t(std::clamp<double>(value, Limits::min(), Limits::max()));
}

// One number, or a vector of up to four.
static void setIntegers(
    ZDRRendererContext* context, int32_t location, const int32_t* values, int64_t count)
{
    // A count outside 2 to 4 sends the first number alone, so at least one must be there.
    switch (count) {
    case 2:
        return ZDRRendererContextSetInt2UniformAtLocation(context, location, values, 1);
    case 3:
        return ZDRRendererContextSetInt3UniformAtLocation(context, location, values, 1);
    case 4:
        return ZDRRendererContextSetInt4UniformAtLocation(context, location, values, 1);
    default:
        return ZDRRendererContextSetIntUniformAtLocation(context, location, *values);
    }
}

void ZDRRendererContextSetValueUniformAtLocation(
    ZDRRendererContext* context, int32_t location, const ZDRValue* value)
{
    // The storage is only reinterpreted, not converted, so baseType must tell truly what lies in
    // it.
    const void* bytes = value->storage;
    auto doubles = static_cast<const double*>(bytes);
    // Integer vectors are stored as doubles. The lambda cuts off the first `count` of them, at
    // most four, and leaves the rest 0.
    auto integers = [doubles](int count) {
        std::array<int32_t, 4> result{};
        std::transform(doubles, doubles + count, result.begin(), truncated);
        return result;
    };
    switch (value->baseType) {
    case kZDRBaseTypeFloat:
        return ZDRRendererContextSetFloatUniformAtLocation(
            context, location, static_cast<const float*>(bytes), 1);
    case kZDRBaseTypeInt:
        return setIntegers(context, location, static_cast<const int32_t*>(bytes), value->count);
    // Each flag is one byte and is widened to the integer that GL expects: three flags 1, 0, 1 go
    // out as an integer vector (1, 0, 1). The copy stops at four, the size of the array; with a
    // larger count setIntegers sends just the first flag.
    case kZDRBaseTypeBool: {
        std::array<int32_t, 4> flags{};
        std::copy_n(
            static_cast<const uint8_t*>(bytes), std::min<int64_t>(value->count, 4), flags.begin());
        return setIntegers(context, location, flags.data(), value->count);
    }
    // A pair of doubles is sent as a vector of two; with another count only the first double goes
    // out.
    case kZDRBaseTypeDouble: {
        if (value->count == 2)
            return ZDRRendererContextSetVector2UniformAtLocation(
                context, location, static_cast<const ZDRVector2*>(bytes), 1);
        auto narrowed = float(*doubles);
        return ZDRRendererContextSetFloatUniformAtLocation(context, location, &narrowed, 1);
    }
    case kZDRBaseTypeVector2:
        return ZDRRendererContextSetVector2UniformAtLocation(
            context, location, static_cast<const ZDRVector2*>(bytes), 1);
    case kZDRBaseTypeVector3:
        return ZDRRendererContextSetVector3UniformAtLocation(
            context, location, static_cast<const ZDRVector3*>(bytes), 1);
    case kZDRBaseTypeVector4:
        return ZDRRendererContextSetVector4UniformAtLocation(
            context, location, static_cast<const ZDRVector4*>(bytes), 1);
    case kZDRBaseTypeMatrix4x4:
        return ZDRRendererContextSetMatrix4x4UniformAtLocation(
            context, location, static_cast<const ZDRMatrix4x4*>(bytes), 1);
    case kZDRBaseTypeIVector2:
        return setIntegers(context, location, integers(2).data(), 2);
    case kZDRBaseTypeIVector3:
        return setIntegers(context, location, integers(3).data(), 3);
    case kZDRBaseTypeIVector4:
        return setIntegers(context, location, integers(4).data(), 4);
    default:
        // One message for the whole process, whichever type comes first, since a value may be set
        // in each frame. The exchange lets a single thread write it.
        static std::atomic<bool> isLogged = false;
        if (!isLogged.exchange(true)) {
            ZDRLogErr("ZDRRendererContextSetValueUniformAtLocation not implemented for this type "
                      "(%d) yet",
                int32_t(value->baseType));
        }
    }
}

void ZDRRendererContextResetUniformAtLocation(ZDRRendererContext* context, int32_t location)
{
    // A location without a kept value is left as it is. The calls below go straight to GL, so a
    // reset isn't counted as sent.
    auto value = context->programObject->initialValues.find(location);
    if (!value)
        return;
    // The type tells which array of the kept value is filled, floats or integers.
    switch (value->type) {
    case GL_FLOAT:
        return glUniform1fv(location, 1, value->floats);
    case GL_FLOAT_VEC2:
        return glUniform2fv(location, 1, value->floats);
    case GL_FLOAT_VEC3:
        return glUniform3fv(location, 1, value->floats);
    case GL_FLOAT_VEC4:
        return glUniform4fv(location, 1, value->floats);
    case GL_FLOAT_MAT4:
        return glUniformMatrix4fv(location, 1, GL_FALSE, value->floats);
    case GL_INT_VEC2:
        return glUniform2iv(location, 1, value->integers);
    case GL_INT_VEC3:
        return glUniform3iv(location, 1, value->integers);
    case GL_INT_VEC4:
        return glUniform4iv(location, 1, value->integers);
    // GL accepts the unit of a sampler only through the calls for single integers, which also
    // serve plain numbers and flags.
    default: // a number or the unit of a texture
        return glUniform1iv(location, 1, value->integers);
    }
}
