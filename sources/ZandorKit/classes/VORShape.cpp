/*
 * Implements a geometry extruded from a path, with a chamfer mode. Values are kept in
 * VORShapeReserved and reached through the member table, whose rows join the public accessors, the
 * stored field and the core functions. getParameters() hands the stored values on in one
 * structure.
 */
#include "ZandorKit/classes/VORShape.h"

#include "Host/Base/HBFormat.h"
#include "ZandorKit/classes/VORExtrudedGeometryInternal.h"

#include <memory>

struct VORShapeReserved : VORExtrudedGeometryReserved {
    HBRef<HGPath> path;
    // Starts at zero because make_unique value-initialises the struct. A constructor written for
    // it would end that.
    VORChamferMode chamferMode;
};

static constexpr VORMember kMembers[] = {
    VORValue<&VORShape::chamferMode, &VORShape::setChamferMode, &VORShapeReserved::chamferMode,
        ZDRShapeGeometryGetChamferMode, ZDRShapeGeometrySetChamferMode>(
        "chamferMode"_hb, 4, nullptr, kVORMemberHidden),
    VORValue<&VORShape::path, &VORShape::setPath, &VORShapeReserved::path,
        ZDRShapeGeometryGetPeerPath, ZDRShapeGeometrySetPeerPath>(
        "path"_hb, 7, nullptr, kVORMemberHidden),
};

constinit VORClass kVORShapeClass{{
    .name = "VORShape",
    .base = &kVORExtrudedGeometryClass,
    .members = kMembers,
    .create = HBCreateInstance<VORShape>,
    .createCoreObject = VORCreateCoreObject<ZDRShapeGeometryCreate>,
    .applyName = "_ZDRShapeAndTextCommandApplyFunc -",
}};

VORShape::VORShape()
    : VORExtrudedGeometry(std::make_unique<VORShapeReserved>())
{
}

HBRef<VORShape> VORShape::shape()
{
    return VORCreate<VORShape>();
}

HBRef<VORShape> VORShape::shapeWithPath(const HBRef<HGPath>& path, double extrusionDepth)
{
    auto result = shape();
    result->setExtrusionDepth(extrusionDepth);
    result->setPath(path);
    return result;
}

HBRef<VORShape> VORShape::shapeWithGeometryRef(ZDRShapeGeometry* geometry)
{
    return VORWithCoreObject<VORShape>(geometry);
}

HBRef<HGPath> VORShape::path() const
{
    return VORStored<HBRef<HGPath>>::kept(get<&VORShapeReserved::path>());
}

void VORShape::setPath(const HBRef<HGPath>& path)
{
    set<&VORShapeReserved::path>(path);
}

VORChamferMode VORShape::chamferMode() const
{
    return get<&VORShapeReserved::chamferMode>();
}

void VORShape::setChamferMode(VORChamferMode mode)
{
    set<&VORShapeReserved::chamferMode>(mode);
}

HBRef<HBString> VORShape::description() const
{
    // The depth has three decimals: 1 is shown as 1.000.
    return HBStringCreateWithFormat(
        "<%s | path=%@ extrusionDepth=%.3f> ", geometryDescription(), path(), extrusionDepth());
}

void VORShape::getParameters(ZDRTextParameters* parameters) const
{
    // The base class fills in its share first, and the shape's values are then written over or
    // beside it.
    VORExtrudedGeometry::getParameters(parameters);
    auto& own = state<VORShapeReserved>();
    parameters->path = own.path;
    // Without a path there is no flatness to read, and 0 is passed.
    parameters->flatness = own.path ? float(own.path->flatness) : 0;
    parameters->chamferMode = int32_t(own.chamferMode);
}
