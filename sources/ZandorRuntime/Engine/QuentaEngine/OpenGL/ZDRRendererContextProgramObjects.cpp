/*
 * Turns a program description into a GL object, and deletes such objects again. A GLSL program is
 * first looked up by a digest of everything that shapes the result, so equal programs share one
 * object. Only when nothing is found is an object made, linked and stored under that digest; a
 * failure goes to the program's delegate or the log. Kernels take a separate path in both creation
 * and deletion.
 */
#include "Host/Base/HBDigest.h"
#include "Host/Base/HBNumber.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRComputeContext.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRGLSL.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContextInternal.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRResourceManager.h"
#include "ZandorRuntime/FX/ZDRFXCLKernel.h"
#include "ZandorRuntime/FX/ZDRFXCLKernelObject.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgram.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgramObject.h"
#include "ZandorRuntime/Foundation/ZDRError.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <epoxy/gl.h>

static void addTable(HBMD5& digest, const HBDictionary* indexes)
{
    // A missing table counts as -1 and an empty one as 0, so the two give different digests.
    int64_t count = indexes ? indexes->count() : -1;
    digest.update(&count, sizeof count);
    if (!indexes)
        return;
    for (auto [name, number] : *indexes) {
        digest.update(static_cast<const HBString*>(name));
        int64_t index = static_cast<const HBNumber*>(number)->integer();
        digest.update(&index, sizeof index);
    }
}

// Everything that decides what the program object is: the texts, whether they get a header, and the
// places of attributes and uniforms.
static HBRef<HBString> hashOf(
    const ZDRFXGLSLProgram* program, const HBString* vertexSource, const HBString* fragmentSource)
{
    HBMD5 digest;
    for (const HBString* text : {vertexSource, fragmentSource}) {
        // The length goes in ahead of the text to mark where it ends; otherwise "ab" with "c"
        // would hash the same as "a" with "bc".
        uint64_t length = text->text().size();
        digest.update(&length, sizeof length);
        digest.update(text);
    }
    bool flags[] = {program->isClientProgram, program->profile == kZDRFXProgramProfileCommon};
    digest.update(flags, sizeof flags);
    addTable(digest, program->attributeIndexes);
    addTable(digest, program->uniformIndexes);
    return HBStringCreate(HBMD5GetHexadecimal(digest.finish()));
}

// The application hears of one failure of each program; without an application the log does.
static void reportErrors(ZDRFXProgram* program, HBString* text)
{
    ZDRFXProgramDelegate* delegate = ZDRFXProgramGetDelegate(program);
    auto* callbacks = delegate ? ZDRFXProgramDelegateGetCallbacks(delegate) : nullptr;
    if (!callbacks || !callbacks->handleError) {
        if (!delegate)
            ZDRLogErr("%@", text);
        return;
    }
    // The callback is taken out before it is called, so a later failure finds a delegate without a
    // handler and returns silently at the check above.
    auto handleError = std::exchange(callbacks->handleError, nullptr);
    handleError(
        nullptr, ZDRErrorCreate(0, text, ""_hb).get(), ZDRFXProgramDelegateGetUserInfo(delegate));
}

static HBRef<ZDRVRAMResource> createGLSLObject(
    ZDRRendererContext* context, ZDRResourceManager* manager, ZDRFXGLSLProgram* program)
{
    const ZDRFXShader* vertex = ZDRFXGLSLProgramGetShader(program, kZDRFXShaderStageVertex);
    const ZDRFXShader* fragment = ZDRFXGLSLProgramGetShader(program, kZDRFXShaderStageFragment);
    if (!vertex || !fragment || !vertex->source || !fragment->source)
        return nullptr;
    auto hash = hashOf(program, vertex->source, fragment->source);
    // On a hit nothing is compiled: the program is attached to the object that an equal program
    // made earlier.
    if (auto object = ZDRResourceManagerGLSLGetProgramObjectForSourceHash(manager, hash, context)) {
        ZDRFXGLSLProgramObjectAttachWithProgram(object, program);
        return object;
    }

    auto errors = HBMutableStringCreate();
    GLuint name = ZDRCreateProgramObject(
        context, vertex->source, fragment->source, program->isClientProgram, errors);
    HBRef<ZDRFXGLSLProgramObject> object;
    if (name) {
        object = ZDRFXGLSLProgramObjectCreateWithProgramID(name);
        bool isLinked = ZDRRendererContextFillProgramObjectLocations(context, program, object);
        // Puts back the program the context believes is in use, also when linking failed.
        glUseProgram(context->programObject ? GLuint(context->programObject->name) : 0);
        // This must come before the deletion below, which relies on the origin set here: without a
        // share group ZDRVRAMResourceDeleteInGL would drop the name and leave the GL program
        // alive.
        ZDRRendererContextDidMakeResource(context, object);
        if (!isLinked) {
            ZDRRendererContextDeleteProgramObject(context, object);
            object = nullptr;
        }
    }
    if (!object) {
        reportErrors(program, errors);
        return nullptr;
    }
    // Reached only with a linked object, so a failed program is never stored and the next request
    // tries again.
    ZDRResourceManagerSetGLSLProgramObjectForSourceHash(manager, hash, object, context);
    return object;
}

HBRef<ZDRVRAMResource> ZDRRendererContextCreateProgramObjectForProgram(
    ZDRRendererContext* context, ZDRResourceManager* manager, ZDRFXProgram* program)
{
    if (auto glsl = HBCast<ZDRFXGLSLProgram>(program))
        return createGLSLObject(context, manager, glsl);
    if (auto kernel = HBCast<ZDRFXCLKernel>(program))
        return ZDRRendererContextCreateKernelObject(context, kernel);
    ZDRLogErr("ZDRRendererContextCreateProgramObjectForProgram unsupported program");
    return nullptr;
}

void ZDRRendererContextBindProgram(
    ZDRRendererContext* context, uint64_t, const ZDRFXProgram* program)
{
    // Only remembers the program; GL is not touched here.
    context->boundProgram = program;
}

static void deleteName(uint32_t name)
{
    glDeleteProgram(name);
}

// Does nothing while the resource is locked, serves as an attachment or has no name. Both paths
// below set the name to 0, so a second call returns early and neither releases nor counts anything
// twice.
void ZDRRendererContextDeleteProgramObject(ZDRRendererContext*, ZDRVRAMResource* programObject)
{
    if (ZDRVRAMResourceLockCount(programObject) || programObject->isAttachment
        || !programObject->name)
        return;
    if (auto kernel = HBCast<ZDRFXCLKernelObject>(programObject)) {
        ZDRComputeReleaseKernel(ZDRFXCLKernelObjectGetKernelID(kernel));
        kernel->name = 0;
        return;
    }
    // The count is lowered in the context recorded as the object's origin, not in the one passed
    // in, which may be another.
    ZDRGLOriginCountAlive(programObject->origin, &ZDRRendererContextStats::prgCount, -1);
    ZDRVRAMResourceDeleteInGL(programObject, deleteName);
}
