#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"

#include "ZandorRuntime/FX/ZDRFXGLSLProgramObject.h"

#include <epoxy/gl.h>

void ZDRRendererContextBindProgramObject(
    ZDRRendererContext* context, ZDRFXGLSLProgramObject* programObject)
{
    if (context->programObject != programObject)
        context->programObject = programObject;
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
