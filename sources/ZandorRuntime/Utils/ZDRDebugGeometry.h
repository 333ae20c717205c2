#pragma once

#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Math/ZDRColor4.h"

// Boxes and spheres drawn as lines, without light.

HBRef<ZDRGeometry> ZDRCreateWireFrameCube(double width, double height, double length);
HBRef<ZDRGeometry> ZDRCreateUnitSphere();

// One for the whole process each, with edges, or a radius, of 1.
ZDRGeometry* ZDRSharedUnitWireframeCube();
ZDRGeometry* ZDRSharedUnitWireframeSphere();

// Copies with a material of their own.
HBRef<ZDRGeometry> ZDRCreateUnitWireframeCubeWithColor(const ZDRColor4* color); // or null
HBRef<ZDRGeometry> ZDRCreateUnitWireframeSphereWithColor(const ZDRColor4* color);
