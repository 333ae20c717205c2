#pragma once

#include "Host/Base/HBTable.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRVRAMResource.h"

#include <memory>
#include <vector>

struct ZDRFXGLSLProgram;

extern HBClass kZDRFXGLSLProgramObjectContextClass;

// Room for what a tool wants to note of a uniform.
struct ZDRFXGLSLProgramValueTracker {
    uint64_t words[2];
};
std::unique_ptr<ZDRFXGLSLProgramValueTracker[]> ZDRFXGLSLProgramValueTrackerAlloc(int64_t count);

// A linked GL program, and where its uniforms are. Only for the thread that draws.
struct ZDRFXGLSLProgramObject : ZDRVRAMResource {
    static constexpr HBClass& kClass = kZDRFXGLSLProgramObjectContextClass;

    // Entries of both tables are location + 1, so that 0 stands for none.
    using Locations = HBTable<HBRef<HBString>, int32_t, HBObjectsByValue>;

    // What a uniform without a fixed index held after linking.
    struct InitialValue {
        uint32_t type = 0; // GL's
        union {
            float floats[16];
            int32_t integers[16];
        };
        bool isReplaced = false; // by a value that an element brought
        bool isInUse = false;    // the element that is being drawn brought it
    };

    int64_t attachCount = 1; // effect programs that share it, because their texts are the same
    std::vector<int32_t> uniformLocations; // by fixed index
    std::vector<int64_t> uniformValues;    // the last one that was set, -1 at first
    std::unique_ptr<ZDRFXGLSLProgramValueTracker[]> valueTracker; // null: nobody tracks
    Locations uniformsByName;
    Locations attributesByName;
    HBTable<int32_t, InitialValue> initialValues; // by location
};

uint32_t ZDRFXGLSLProgramObjectGetTypeID();
HBRef<ZDRFXGLSLProgramObject> ZDRFXGLSLProgramObjectCreateWithProgramID(uint32_t program);
uint32_t ZDRFXGLSLProgramObjectGetProgramID(const ZDRFXGLSLProgramObject* object);

void ZDRFXGLSLProgramObjectAttachWithProgram(
    ZDRFXGLSLProgramObject* object, const ZDRFXGLSLProgram* program);
void ZDRFXGLSLProgramObjectDetachOfProgram(
    ZDRFXGLSLProgramObject* object, const ZDRFXGLSLProgram* program);

// By fixed index. Setting the locations forgets all values.
void ZDRFXGLSLProgramObjectSetUniformsLocations(
    ZDRFXGLSLProgramObject* object, const int32_t* locations, int64_t count);
int64_t ZDRFXGLSLProgramObjectGetUniformsCount(const ZDRFXGLSLProgramObject* object);

inline int32_t ZDRFXGLSLProgramObjectGetUniformLocation( // -1: not used
    const ZDRFXGLSLProgramObject* object, int64_t index)
{
    return size_t(index) < object->uniformLocations.size() ? object->uniformLocations[index] : -1;
}

// Whoever sets numbers that seldom change, such as those of texture units, compares and notes them
// here, and spares the call to GL.
inline int64_t ZDRFXGLSLProgramObjectGetUniformValueAtIndex(
    const ZDRFXGLSLProgramObject* object, int64_t index)
{
    return size_t(index) < object->uniformValues.size() ? object->uniformValues[index] : 0;
}
inline void ZDRFXGLSLProgramObjectSetUniformValueAtIndex(
    ZDRFXGLSLProgramObject* object, int64_t index, int64_t value)
{
    if (size_t(index) < object->uniformValues.size())
        object->uniformValues[index] = value;
}

// By name, -1 for what the program doesn't use.
int32_t ZDRFXGLSLProgramObjectGetUniformLocationOfSymbolNamed(
    const ZDRFXGLSLProgramObject* object, const HBString* name);
int32_t ZDRFXGLSLProgramObjectGetAttributeLocationOfSymbolNamed(
    const ZDRFXGLSLProgramObject* object, const HBString* name);

// The function gets the location + 1.
using ZDRFXGLSLProgramObjectFunction = void (*)(HBString* name, int32_t location, void* context);
void ZDRFXGLSLProgramObjectApplyFunctionForAttributes(
    const ZDRFXGLSLProgramObject* object, ZDRFXGLSLProgramObjectFunction function, void* context);
void ZDRFXGLSLProgramObjectApplyFunctionForUniforms(
    const ZDRFXGLSLProgramObject* object, ZDRFXGLSLProgramObjectFunction function, void* context);
