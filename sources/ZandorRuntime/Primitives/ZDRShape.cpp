/*
 * Flattens a path into filled components once, with the flatness, longest line and chamfer radius
 * given, and later has a builder make a solid and its mesh from them.
 */
#include "ZandorRuntime/Primitives/ZDRShape.h"

#include "Host/Base/HBFormat.h"
#include "ZandorRuntime/Primitives/Text/ZDRShapeSolid.h"

static HBRef<HBString> copyDescription(const HBObject* object)
{
    return HBStringCreateWithFormat("<ZDRShape '%@'>", static_cast<const ZDRShape*>(object)->path);
}

constinit HBClass kZDRShapeContextClass{.name = "ZDRShape", .copyDescription = copyDescription};

HBRef<ZDRShape> ZDRShapeCreate(const ZDRShapeParameters& parameters)
{
    auto shape = HBCreate<ZDRShape>();
    shape->path = parameters.path;
    if (shape->path)
        shape->components = ZDRShapeBuildConnectedComponents(
            ZDRShapeBoundaryMakeWithHGPath(
                shape->path, parameters.flatness, parameters.maxDiscretizedStraightLineLength),
            ZDRShapeGetChamferRadius(parameters));
    return shape;
}

// The components keep the flatness and chamfer radius they were built with, so the parameters here
// should be the same.
HBRef<ZDRMesh> ZDRMeshCreateShape(const ZDRShape* shape, const ZDRShapeParameters& parameters)
{
    ZDRShapeSolidBuilder builder(parameters);
    ZDRShapeSolid solid = builder.build(shape->components);
    ZDRPlacedSolid placed{&solid, {}};
    return ZDRMeshCreateWithSolids(builder, {&placed, 1}, false);
}
