#include "ZandorIO/Core/ZDRIOImport.h"
#include "ZandorIO/ZDRLibrary.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"

bool ZDRIO_COLLADA_CanWriteSceneLossLess(ZDRLibrary* library)
{
    auto materials = ZDRLibraryCopyEntriesWithKind(library, ZDRMaterialGetTypeID());
    for (ZDRMaterial* material : HBEach<ZDRMaterial>(materials)) {
        if (ZDRMaterialGetProfile(material, kZDREffectProfileGLSL, false))
            return false;
    }
    return true;
}
