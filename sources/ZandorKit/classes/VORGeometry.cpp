#include "ZandorKit/classes/VORGeometryInternal.h"

#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Math/ZDRSphere.h"

// What the commands are numbered by.
enum : uint32_t { kSetBoundingBox = 4 };

static bool apply(HBObject* object, uint64_t commandID, HBObject* arguments, HBString*, double)
{
    if (commandID != kSetBoundingBox)
        return false;
    auto geometry = static_cast<VORGeometry*>(object)->geometryRef();
    if (!arguments) {
        ZDRGeometrySetBoundingBox(geometry, nullptr);
        return true;
    }
    auto corners =
        static_cast<const ZDRVector3*>(ZDRValueGetBytes(static_cast<ZDRValue*>(arguments)));
    ZDRAABB box;
    ZDRAABBCreateFromExtrema(&box, corners[0], corners[1]);
    ZDRGeometrySetBoundingBox(geometry, &box);
    return true;
}

constinit VORClass kVORGeometryClass{{
    .name = "VORGeometry",
    .base = &kVOREntityClass,
    .create = HBCreateInstance<VORGeometry>,
    .createCoreObject = VORCreateCoreObject<ZDRGeometryCreate>,
    .apply = apply,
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

// Bounding volumes

static void write(const VORVector3& value, VORVector3* result)
{
    if (result)
        *result = value;
}

bool VORGeometry::getBoundingBoxMin(VORVector3* minimum, VORVector3* maximum) const
{
    VORGeometryReserved::Box box;
    if (auto* fixed = state<VORGeometryReserved>().fixedBox.get()) {
        box = *fixed;
    } else {
        auto geometry = geometryRef();
        ZDREntityLockScene lock(geometry);
        if (!ZDRGetBoundingBox(geometry, true, &box.minimum, &box.maximum))
            return false;
    }
    write(box.minimum, minimum);
    write(box.maximum, maximum);
    return true;
}

// Null always reaches the runtime: a loaded geometry may have a fixed box.
void VORGeometry::setBoundingBoxMin(const VORVector3* minimum, const VORVector3* maximum)
{
    if (isPresentationInstance())
        return model<VORGeometry>()->setBoundingBoxMin(minimum, maximum);
    auto& fixed = state<VORGeometryReserved>().fixedBox;
    if (!minimum || !maximum) {
        fixed = nullptr;
        return post<VORGeometry>(kSetBoundingBox, nullptr);
    }
    if (fixed && fixed->minimum == *minimum && fixed->maximum == *maximum)
        return;
    fixed =
        std::make_unique<VORGeometryReserved::Box>(VORGeometryReserved::Box{*minimum, *maximum});
    auto corners = ZDRValueCreate(kZDRBaseTypeVector3, 2);
    ZDRValueInitFrom(corners, fixed.get());
    post<VORGeometry>(kSetBoundingBox, corners);
}

bool VORGeometry::getBoundingSphereCenter(VORVector3* center, double* radius) const
{
    auto geometry = geometryRef();
    ZDREntityLockScene lock(geometry);
    ZDRSphere sphere;
    if (!ZDRGetBoundingSphere(geometry, true, &sphere))
        return false;
    write(sphere.center, center);
    if (radius)
        *radius = sphere.radius;
    return true;
}
