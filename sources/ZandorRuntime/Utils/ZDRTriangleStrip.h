#pragma once

#include "ZandorRuntime/Core/ZDRMeshElement.h"

// One strip with all triangles of the element, each with its facing. It is made of strips that
// follow common edges and are joined by repeated indices. Null when there is no triangle.
HBRef<ZDRMeshElement> ZDRMeshElementCreateTriangleStrip(const ZDRMeshElement* element);
