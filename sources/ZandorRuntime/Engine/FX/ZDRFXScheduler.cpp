#include "ZandorRuntime/Engine/FX/ZDRFXScheduler.h"

#include "ZandorRuntime/Engine/ZDREngineContext.h"

void ZDRFXInvalidatePasses(ZDREngineContext* context)
{
    context->passesAreInvalid = true;
}
