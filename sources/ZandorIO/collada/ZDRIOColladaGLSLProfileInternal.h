#pragma once

#include "ZandorIO/collada/ZDRIOColladaImportInternal.h"

namespace ZDRIOCollada {

// The shaders that an effect brings along. Safe mode reads none.
void readGLSLProfile(domEffect* effect, ZDRMaterial* material, ZDRIOColladaImport& import);

} // namespace ZDRIOCollada
