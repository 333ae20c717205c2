#pragma once

#include "ZandorIO/collada/ZDRIOColladaImportInternal.h"

namespace ZDRIOCollada {

// The shaders that an effect brings along. Safe mode reads none. The instance, which may be null,
// has values for their parameters.
void readGLSLProfile(domEffect* effect, domInstance_effect* instance, ZDRMaterial* material,
    ZDRIOColladaImport& import);

} // namespace ZDRIOCollada
