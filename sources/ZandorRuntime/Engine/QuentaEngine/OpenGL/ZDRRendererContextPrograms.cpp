/*
 * Links GLSL program objects, records where their variables ended up, and switches the context
 * between them. Linking first fixes the attribute places, then asks GL for the active uniforms and
 * attributes and fills the name tables of the object, and last turns the program's own uniform
 * indexes into a flat array of locations. Linking and binding both expect a locked context. The
 * context's programObject is what linking returns to when it is done.
 */
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContextInternal.h"

#include "Host/Base/HBNumber.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgram.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgramObject.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>
#include <cassert>
#include <epoxy/gl.h>

void ZDRRendererContextBindProgramObject(
    ZDRRendererContext* context, ZDRFXGLSLProgramObject* programObject)
{
    assert(ZDRRendererContextIsLocked(context));
    if (context->programObject != programObject)
        context->programObject = programObject;
    // Called even when the object is already the recorded one, so GL ends up with this program
    // whatever was in use before.
    glUseProgram(programObject ? GLuint(programObject->name) : 0);
    context->stats.prgSwitches++;
}

void ZDRRendererContextUnbindProgramObject(ZDRRendererContext* context)
{
    if (context->programObject)
        ZDRRendererContextBindProgramObject(context, nullptr);
}

ZDRFXGLSLProgramObject* ZDRRendererContextBindedProgramObject(const ZDRRendererContext* context)
{
    return context->programObject;
}

// The places that meshes fill.
static constexpr const char* kDefaultAttributeNames[] = {"a_position", "a_normal", "a_tangent",
    "a_color", "a_skinningJoints", "a_skinningWeights", "a_texCoord0", "a_texCoord1", "a_texCoord2",
    "a_texCoord3", "a_texCoord4", "a_texCoord5", "a_texCoord6", "a_texCoord7"};

// Must run before glLinkProgram, since GL applies these bindings only at the next link. Common
// programs and those without a table get the default places, where a_position is 0 and a_texCoord0
// is 6; names the shader lacks do no harm. Otherwise the program's table decides, and a negative
// place leaves the choice to GL.
static void bindAttributes(GLuint name, const ZDRFXGLSLProgram* program)
{
    if (program->profile == kZDRFXProgramProfileCommon || !program->attributeIndexes) {
        for (GLuint i = 0; i < std::size(kDefaultAttributeNames); i++)
            glBindAttribLocation(name, i, kDefaultAttributeNames[i]);
        return;
    }
    for (auto [key, index] : *program->attributeIndexes) {
        auto attribute = static_cast<const HBString*>(key);
        int64_t place = ZDRFXGLSLProgramGetAttributeIndex(program, attribute);
        if (place >= 0)
            glBindAttribLocation(name, GLuint(place), attribute->utf8());
    }
}

// Callers know an array by its name alone.
static HBRef<HBString> nameOfVariable(std::string_view name)
{
    // GL reports an array as "u_items[0]", which becomes "u_items"; an index in the middle of a
    // name stays.
    if (name.ends_with("[0]"))
        name.remove_suffix(3);
    return HBStringCreate(name);
}

static bool isSampler(GLenum type)
{
    // Relies on the GL constants of sampler types lying in consecutive runs.
    return (type >= GL_SAMPLER_1D && type <= GL_SAMPLER_2D_RECT_SHADOW)
        || (type >= GL_SAMPLER_1D_ARRAY && type <= GL_SAMPLER_CUBE_SHADOW)
        || (type >= GL_INT_SAMPLER_1D && type <= GL_UNSIGNED_INT_SAMPLER_BUFFER);
}

// All samplers start on the first unit, and GL refuses to draw while two kinds read from one. Those
// that nobody sets must not stand in the way: each kind but the usual one gets a unit at the end.
class SamplerUnits {
public:
    explicit SamplerUnits(int32_t unitCount)
        : next(unitCount)
    {
    }

    // Needs the program in use, as glUniform1iv writes to the current one. With 16 units the first
    // other kind, say a cube sampler, gets unit 15 and the next kind 14; a second cube sampler
    // shares 15. Plain 2D samplers stay on unit 0.
    void place(GLint location, GLenum type, GLint size)
    {
        if (!isSampler(type) || type == GL_SAMPLER_2D)
            return;
        if (!units.contains(type))
            units.set(type, --next);
        // An array needs a value for each element, and all of them get the unit of their kind.
        std::vector<GLint> values(size_t(size), units.get(type));
        glUniform1iv(location, size, values.data());
    }

private:
    HBTable<GLenum, GLint> units;
    GLint next;
};

// Floats, float vectors and square float matrices are read as floats; the rest, samplers included,
// as integers. For an array this reads the first element only.
static ZDRFXGLSLProgramObject::InitialValue readValue(GLuint name, GLint location, GLenum type)
{
    ZDRFXGLSLProgramObject::InitialValue value{.type = type, .floats = {}};
    bool isFloat = type == GL_FLOAT || (type >= GL_FLOAT_VEC2 && type <= GL_FLOAT_VEC4)
        || (type >= GL_FLOAT_MAT2 && type <= GL_FLOAT_MAT4);
    if (isFloat)
        glGetUniformfv(name, location, value.floats);
    else
        glGetUniformiv(name, location, value.integers);
    return value;
}

static void findUniforms(
    int32_t unitCount, const HBDictionary* indexes, ZDRFXGLSLProgramObject* programObject)
{
    auto name = GLuint(programObject->name);
    GLint count = 0, length = 0;
    glGetProgramiv(name, GL_ACTIVE_UNIFORMS, &count);
    glGetProgramiv(name, GL_ACTIVE_UNIFORM_MAX_LENGTH, &length);
    // The extra byte keeps the buffer from being empty when the program has no active uniforms and
    // the length is 0.
    std::vector<char> text(size_t(length) + 1);
    SamplerUnits units(unitCount);
    for (GLint i = 0; i < count; i++) {
        GLint size = 0;
        GLenum type = 0;
        glGetActiveUniform(name, GLuint(i), length + 1, nullptr, &size, &type, text.data());
        GLint location = glGetUniformLocation(name, text.data());
        auto symbol = nameOfVariable(text.data());
        // Stored one higher: location 0 becomes 1, and the -1 that GL gives for members of uniform
        // blocks becomes 0.
        programObject->uniformsByName.set(symbol, location + 1);
        if (location < 0)
            continue;
        // Comes before the value is read, so the initial value of a sampler is the unit it was
        // just given.
        units.place(location, type, size);
        // Initial values are kept only for uniforms outside the program's own table.
        if (!indexes || !indexes->contains(symbol))
            programObject->initialValues.set(location, readValue(name, location, type));
    }
}

static void findAttributes(ZDRFXGLSLProgramObject* programObject)
{
    auto name = GLuint(programObject->name);
    GLint count = 0, length = 0;
    glGetProgramiv(name, GL_ACTIVE_ATTRIBUTES, &count);
    glGetProgramiv(name, GL_ACTIVE_ATTRIBUTE_MAX_LENGTH, &length);
    std::vector<char> text(size_t(length) + 1);
    for (GLint i = 0; i < count; i++) {
        GLint size = 0;
        GLenum type = 0;
        glGetActiveAttrib(name, GLuint(i), length + 1, nullptr, &size, &type, text.data());
        // One higher here too, so built-in inputs such as gl_VertexID, which have no location, are
        // stored as 0.
        programObject->attributesByName.set(
            nameOfVariable(text.data()), glGetAttribLocation(name, text.data()) + 1);
    }
}

static constexpr int64_t kFixedIndexCount = 159;

// Builds an array from the program's index to the GL location, with -1 in the gaps. If indexes 2
// and 5 are found, six entries are handed over and four of them are -1. An index of -1 is skipped
// silently, while one below that or from 159 up is logged and skipped. It looks names up in the
// object, so findUniforms must have run.
static void fillFixedIndexes(const HBDictionary* indexes, ZDRFXGLSLProgramObject* programObject)
{
    int32_t locations[kFixedIndexCount];
    std::fill(std::begin(locations), std::end(locations), -1);
    // Starting at 0 means that at least one entry is handed over, even if no uniform was found.
    int64_t highest = 0;
    for (auto [key, number] : *indexes) {
        int64_t index = static_cast<HBNumber*>(number)->integer();
        if (index < -1 || index >= kFixedIndexCount) {
            ZDRLogErr("__FillProgramObjectLocations uniform index out of bounds");
            continue;
        }
        int32_t location = ZDRFXGLSLProgramObjectGetUniformLocationOfSymbolNamed(
            programObject, static_cast<HBString*>(key));
        if (index < 0 || location < 0)
            continue;
        locations[index] = location;
        highest = std::max(highest, index);
    }
    ZDRFXGLSLProgramObjectSetUniformsLocations(programObject, locations, highest + 1);
}

bool ZDRRendererContextFillProgramObjectLocations(ZDRRendererContext* context,
    const ZDRFXGLSLProgram* program, ZDRFXGLSLProgramObject* programObject)
{
    assert(ZDRRendererContextIsLocked(context));
    auto name = GLuint(programObject->name);
    bindAttributes(name, program);
    glLinkProgram(name);
    GLint linked = 0;
    glGetProgramiv(name, GL_LINK_STATUS, &linked);
    // A failed link leaves the tables of the object and the program in use as they were.
    if (!linked)
        return false;

    // The sampler units are written to the program in use, so it has to be this one until
    // findUniforms is done.
    glUseProgram(name);
    // Cleared so that linking an object again leaves no names or locations from the previous link.
    programObject->uniformsByName.clear();
    programObject->attributesByName.clear();
    programObject->initialValues.clear();
    findUniforms(context->maxTextureUnits, program->uniformIndexes, programObject);
    findAttributes(programObject);
    if (program->uniformIndexes)
        fillFixedIndexes(program->uniformIndexes, programObject);
    glUseProgram(context->programObject ? GLuint(context->programObject->name) : 0);
    return true;
}
