#pragma once

#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Primitives/Text/ZDRShapeConnectedComponent.h"
#include "ZandorRuntime/Primitives/Text/ZDRShapeParameters.h"

extern HBClass kZDRShapeContextClass;

// The outlines of a path, ready to become a solid.
struct ZDRShape : HBObject {
    static constexpr HBClass& kClass = kZDRShapeContextClass;

    HBRef<HGPath> path;
    std::vector<ZDRShapeConnectedComponent> components; // filled regions with triangles
};

// Without a path the shape is empty.
HBRef<ZDRShape> ZDRShapeCreate(const ZDRShapeParameters& parameters);

// A solid centred on z = 0. Its elements are the front, the back, the sides and the chamfers at the
// front and at the back, those that there are: a flat shape has a front alone. A chamfer takes half
// of the depth at most.
HBRef<ZDRMesh> ZDRMeshCreateShape(const ZDRShape* shape, const ZDRShapeParameters& parameters);
