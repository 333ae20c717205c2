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
    return uint32_t(object->name);
}
