#pragma once

#include <dae.h>

namespace ZDRIOCollada {

// Meshes can use sources of each other, and in careless documents several have the same
// identifiers. Afterwards the inputs of each mesh name sources of its own, which can be reordered.
void separateMeshes(daeDatabase* database);

} // namespace ZDRIOCollada
