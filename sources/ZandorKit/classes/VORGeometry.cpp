#include "ZandorKit/classes/VORGeometryInternal.h"

#include "ZandorRuntime/Core/ZDRGeometry.h"

constinit VORClass kVORGeometryClass{{
    .name = "VORGeometry",
    .base = &kVOREntityClass,
    .create = HBCreateInstance<VORGeometry>,
    .createCoreObject = VORCreateCoreObject<ZDRGeometryCreate>,
    .applyName = "_ZDRCommandApplyFunc(geometry) -",
}};

VORGeometry::VORGeometry()
    : VORGeometry(std::make_unique<VORGeometryReserved>())
{
}

VORGeometry::VORGeometry(std::unique_ptr<VORObjectReserved> reserved)
    : VOREntity(std::move(reserved))
{
}

HBRef<VORGeometry> VORGeometry::geometry()
{
    return VORCreate<VORGeometry>();
}

HBRef<VORGeometry> VORGeometry::geometryWithGeometryRef(ZDRGeometry* geometry)
{
    return VORWithCoreObject<VORGeometry>(geometry);
}

HBRef<ZDRGeometry> VORGeometry::geometryRef() const
{
    return HBCast<ZDRGeometry>(coreObject());
}

HBRef<VORGeometry> VORGeometry::presentationGeometry() const
{
    return HBCast<VORGeometry>(presentationInstance());
}
