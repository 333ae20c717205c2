/*
 * Keeps what the renderer knows of a linked GL program: its GL name, where uniforms and attributes
 * are, and the last values noted for uniforms. Uniforms with a fixed index are found in a vector,
 * other symbols by name in tables whose entries are shifted by one. Locations have to be set
 * before values can be noted, since that call gives both vectors their size.
 */
#include "ZandorRuntime/FX/ZDRFXGLSLProgramObject.h"

#include "Host/Base/HBFormat.h"
#include "ZandorRuntime/Foundation/ZDRType.h"

constinit HBClass kZDRFXGLSLProgramObjectContextClass{
    .name = "ZDRFXGLSLProgramObject",
    .base = &kZDRVRAMResourceContextClass,
    .create = HBCreateInstance<ZDRFXGLSLProgramObject>,
    .copyDescription =
        [](const HBObject* object) {
            return HBStringCreateWithFormat(
                "<ZDRFXGLSLProgramObject %p>", static_cast<const void*>(object));
        },
};

uint32_t ZDRFXGLSLProgramObjectGetTypeID()
{
    return ZDRTypeRegister(kZDRFXGLSLProgramObjectContextClass);
}

HBRef<ZDRFXGLSLProgramObject> ZDRFXGLSLProgramObjectCreateWithProgramID(uint32_t program)
{
    auto object = HBCreate<ZDRFXGLSLProgramObject>();
    object->name = program;
    return object;
}

uint32_t ZDRFXGLSLProgramObjectGetProgramID(const ZDRFXGLSLProgramObject* object)
{
    // The base keeps the name in 64 bits. Narrowing loses nothing, as creation puts in a 32-bit
    // ID.
    return uint32_t(object->name);
}

std::unique_ptr<ZDRFXGLSLProgramValueTracker[]> ZDRFXGLSLProgramValueTrackerAlloc(int64_t count)
{
    // make_unique for an array sets the elements to zero, so the trackers start with words of 0.
    // The count must not be negative, because the cast would turn it into a huge size.
    return std::make_unique<ZDRFXGLSLProgramValueTracker[]>(size_t(count));
}

void ZDRFXGLSLProgramObjectAttachWithProgram(
    ZDRFXGLSLProgramObject* object, const ZDRFXGLSLProgram*)
{
    // The count is 1 from creation, so the first program must not attach again. Created, attached
    // once and detached twice, it goes 1, 2, 1, 0.
    object->attachCount++;
}

void ZDRFXGLSLProgramObjectDetachOfProgram(ZDRFXGLSLProgramObject* object, const ZDRFXGLSLProgram*)
{
    // Reaching 0 triggers nothing here; it is up to the caller to look at the count and let go of
    // the object.
    object->attachCount--;
}

void ZDRFXGLSLProgramObjectSetUniformsLocations(
    ZDRFXGLSLProgramObject* object, const int32_t* locations, int64_t count)
{
    object->uniformLocations.assign(locations, locations + count);
    // Both vectors must have the same length, since the inline accessors check an index against
    // the one they use. With -1 everywhere, the first texture unit number, even 0, differs from
    // what is noted and so reaches GL.
    object->uniformValues.assign(size_t(count), -1);
}

int64_t ZDRFXGLSLProgramObjectGetUniformsCount(const ZDRFXGLSLProgramObject* object)
{
    return int64_t(object->uniformLocations.size());
}

int32_t ZDRFXGLSLProgramObjectGetUniformLocationOfSymbolNamed(
    const ZDRFXGLSLProgramObject* object, const HBString* name)
{
    // Undoes the shift of the table: location 5 is stored as 6 and comes back as 5, while a name
    // that isn't there gives 0 and so -1.
    return object->uniformsByName.get(name) - 1;
}

int32_t ZDRFXGLSLProgramObjectGetAttributeLocationOfSymbolNamed(
    const ZDRFXGLSLProgramObject* object, const HBString* name)
{
    return object->attributesByName.get(name) - 1;
}

// A callback may let go of the program object.
static void apply(const ZDRFXGLSLProgramObject* object,
    const ZDRFXGLSLProgramObject::Locations& locations, ZDRFXGLSLProgramObjectFunction function,
    void* context)
{
    // Holds the object until the loop is over. Without it, a callback that drops the last
    // reference would destroy the table being walked. The cast is needed because counting
    // references changes the object.
    HBRef<HBObject> keep(const_cast<ZDRFXGLSLProgramObject*>(object));
    // The entry is passed on as stored, still shifted by one: a symbol at location 0 arrives as 1.
    for (auto [name, location] : locations)
        function(name, location, context);
}

void ZDRFXGLSLProgramObjectApplyFunctionForAttributes(
    const ZDRFXGLSLProgramObject* object, ZDRFXGLSLProgramObjectFunction function, void* context)
{
    apply(object, object->attributesByName, function, context);
}

void ZDRFXGLSLProgramObjectApplyFunctionForUniforms(
    const ZDRFXGLSLProgramObject* object, ZDRFXGLSLProgramObjectFunction function, void* context)
{
    apply(object, object->uniformsByName, function, context);
}
