/*
 * Describes a GLSL program by its shaders, one per stage, and by two tables that give attributes
 * and uniforms their fixed numbers. Whole tables may be shared between programs, so setting a
 * single number first gives the program a mutable table of its own. Both kinds of number go
 * through the same two helpers, and differ only in the width that is kept.
 */
#include "ZandorRuntime/FX/ZDRFXGLSLProgram.h"

#include "Host/Base/HBFormat.h"
#include "Host/Base/HBNumber.h"

constinit HBClass kZDRFXGLSLProgramContextClass{
    .name = "ZDRFXGLSLProgram",
    .base = &kZDRFXProgramContextClass,
    .create = HBCreateInstance<ZDRFXGLSLProgram>,
    .copyDescription =
        [](const HBObject* object) {
            return HBStringCreateWithFormat(
                "<ZDRFXGLSLProgram %p>", static_cast<const void*>(object));
        },
};

uint32_t ZDRFXGLSLProgramGetTypeID()
{
    return ZDRTypeRegister(kZDRFXGLSLProgramContextClass);
}

HBRef<ZDRFXGLSLProgram> ZDRFXGLSLProgramCreate()
{
    return HBCreate<ZDRFXGLSLProgram>();
}

static void setSource(ZDRFXGLSLProgram* program, ZDRFXShaderStage stage, HBString* source)
{
    // The slot isn't chosen here: ZDRFXGLSLProgramSetShader reads the stage back from the shader,
    // so the stage has to be given at creation.
    auto shader = ZDRFXShaderCreate(stage);
    ZDRFXShaderSetSource(shader, source);
    ZDRFXGLSLProgramSetShader(program, shader);
}

HBRef<ZDRFXGLSLProgram> ZDRFXGLSLProgramCreateWithSources(
    HBString* vertexSource, HBString* fragmentSource)
{
    auto program = ZDRFXGLSLProgramCreate();
    setSource(program, kZDRFXShaderStageVertex, vertexSource);
    setSource(program, kZDRFXShaderStageFragment, fragmentSource);
    return program;
}

ZDRFXShader* ZDRFXGLSLProgramGetShader(const ZDRFXGLSLProgram* program, ZDRFXShaderStage stage)
{
    return program->shaders[stage];
}

void ZDRFXGLSLProgramSetShader(ZDRFXGLSLProgram* program, ZDRFXShader* shader)
{
    // The stage is used as an index without a check, so it must be below kZDRFXShaderStageCount,
    // and the shader must not be null. A shader already at that stage is replaced.
    program->shaders[shader->stage] = shader;
}

static int64_t indexOf(const HBDictionary* indexes, const HBString* name)
{
    // A missing table and a missing name both end as 0, which a caller can't tell from a stored 0.
    auto index = indexes ? indexes->get<HBNumber>(name) : nullptr;
    return index ? index->integer() : 0;
}

static void setIndex(HBRef<HBDictionary>& indexes, HBString* name, int64_t index)
{
    // Other programs, on other threads, may read an immutable table.
    if (!HBCast<HBMutableDictionary>(indexes)) {
        // The mutable copy keeps the earlier entries and replaces the table in this program only.
        // Later calls find it mutable and write in place, so the copy is made once, until a whole
        // table is set again.
        if (indexes)
            indexes = HBDictionaryCreateMutableCopy(indexes);
        else
            indexes = HBMutableDictionaryCreate();
    }
    HBCast<HBMutableDictionary>(indexes)->set(name, HBNumberCreate(index));
}

int64_t ZDRFXGLSLProgramGetUniformIndex(const ZDRFXGLSLProgram* program, const HBString* name)
{
    return indexOf(program->uniformIndexes, name);
}

void ZDRFXGLSLProgramSetUniformIndex(ZDRFXGLSLProgram* program, HBString* name, int64_t index)
{
    setIndex(program->uniformIndexes, name, index);
}

int64_t ZDRFXGLSLProgramGetAttributeIndex(const ZDRFXGLSLProgram* program, const HBString* name)
{
    return indexOf(program->attributeIndexes, name);
}

void ZDRFXGLSLProgramSetAttributeIndex(ZDRFXGLSLProgram* program, HBString* name, int64_t index)
{
    // The cast wraps numbers outside -128 to 127: 127 stays 127, but 128 is stored as -128 and 200
    // as -56.
    setIndex(program->attributeIndexes, name, int8_t(index));
}

HBRef<HBArray> ZDRFXGLSLProgramCopyUniformsNames(const ZDRFXGLSLProgram* program)
{
    // Null, not an empty array, when there is no table; callers have to test before they iterate.
    return program->uniformIndexes ? HBDictionaryCreateKeyArray(program->uniformIndexes) : nullptr;
}

HBRef<HBArray> ZDRFXGLSLProgramCopyAttributesNames(const ZDRFXGLSLProgram* program)
{
    return program->attributeIndexes ? HBDictionaryCreateKeyArray(program->attributeIndexes)
                                     : nullptr;
}

void ZDRFXGLSLProgramSetUniformDictionary(ZDRFXGLSLProgram* program, const HBDictionary* indexes)
{
    // Taking a copy keeps a caller's mutable dictionary from changing the numbers later. Null
    // drops the table, and after that each name reads as 0.
    program->uniformIndexes = indexes ? HBDictionaryCreateCopy(indexes) : nullptr;
}

void ZDRFXGLSLProgramSetAttributesDictionary(ZDRFXGLSLProgram* program, const HBDictionary* indexes)
{
    program->attributeIndexes = indexes ? HBDictionaryCreateCopy(indexes) : nullptr;
}
