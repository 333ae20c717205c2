/*
 * Describes a class that adds no fields of its own to its base, and registers it to give out its
 * type ID.
 */
#include "ZandorRuntime/FX/ZDRUniformStore.h"

#include "Host/Base/HBString.h"
#include "ZandorRuntime/Foundation/ZDRType.h"

constinit HBClass kZDRUniformStoreContextClass{
    .name = "ZDRUniformStore",
    .create = HBCreateInstance<ZDRUniformStore>,
    .copyDescription = [](const HBObject*) { return HBRef<HBString>("<ZDRUniformStoreRef>"_hb); },
};

uint32_t ZDRUniformStoreGetTypeID()
{
    return ZDRTypeRegister(kZDRUniformStoreContextClass);
}
