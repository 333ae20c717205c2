/*
 * Keeps the values that texts and shapes share, and works out their bounding volumes. Getters and
 * setters work on the fields of VORExtrudedGeometryReserved, and kMembers ties each field to a
 * key, a command number and the runtime's own getter and setter. The bounds are computed by the
 * runtime, but from the values kept here, which getParameters() collects. So a new depth shows in
 * them before its command has been applied. Presentation instances leave both volumes to
 * VORGeometry.
 */
#include "ZandorKit/classes/VORExtrudedGeometryInternal.h"

#include <algorithm>

// The command numbers of texts and shapes belong to one list.
static constexpr VORMember kMembers[] = {
    VORValue<&VORExtrudedGeometry::primitiveType, &VORExtrudedGeometry::setPrimitiveType,
        &VORExtrudedGeometryReserved::primitiveType, ZDRShapeGeometryGetPrimitiveType,
        ZDRShapeGeometrySetPrimitiveType>("primitiveType"_hb, 0, nullptr, kVORMemberHidden),
    VORValue<&VORExtrudedGeometry::extrusionDepth, &VORExtrudedGeometry::setExtrusionDepth,
        &VORExtrudedGeometryReserved::extrusionDepth, ZDRShapeGeometryGetExtrusionDepth,
        ZDRShapeGeometrySetExtrusionDepth>(
        "extrusionDepth"_hb, 1, "extrusionDepth"_hb, kVORMemberHidden),
    VORValue<&VORExtrudedGeometry::chamferProfile, &VORExtrudedGeometry::setChamferProfile,
        &VORExtrudedGeometryReserved::chamferProfile, ZDRShapeGeometryGetPeerChamferProfile,
        ZDRShapeGeometrySetPeerChamferProfile>("chamferProfile"_hb, 2, nullptr, kVORMemberHidden),
    VORValue<&VORExtrudedGeometry::chamferRadius, &VORExtrudedGeometry::setChamferRadius,
        &VORExtrudedGeometryReserved::chamferRadius, ZDRShapeGeometryGetChamferRadius,
        ZDRShapeGeometrySetChamferRadius>(
        "chamferRadius"_hb, 3, "chamferRadius"_hb, kVORMemberHidden),
    VORValue<&VORExtrudedGeometry::discretizedStraightLineMaxLength,
        &VORExtrudedGeometry::setDiscretizedStraightLineMaxLength,
        &VORExtrudedGeometryReserved::maxLength,
        ZDRShapeGeometryGetMaxDiscretizedStraightLineLength,
        ZDRShapeGeometrySetMaxDiscretizedStraightLineLength>(
        "discretizedStraightLineMaxLength"_hb, 6, nullptr, kVORMemberHidden),
};

constinit VORClass kVORExtrudedGeometryClass{{
    .name = "VORExtrudedGeometry",
    .base = &kVORGeometryClass,
    .members = kMembers,
}};

double VORExtrudedGeometry::extrusionDepth() const
{
    return get<&VORExtrudedGeometryReserved::extrusionDepth>();
}

void VORExtrudedGeometry::setExtrusionDepth(double depth)
{
    // Below 0 counts as 0, so -2 is kept as 0. The field is a float, so 0.1 comes back as the
    // nearest float.
    set<&VORExtrudedGeometryReserved::extrusionDepth>(std::max(depth, 0.));
}

double VORExtrudedGeometry::chamferRadius() const
{
    return get<&VORExtrudedGeometryReserved::chamferRadius>();
}

void VORExtrudedGeometry::setChamferRadius(double radius)
{
    set<&VORExtrudedGeometryReserved::chamferRadius>(std::max(radius, 0.));
}

HBRef<HGPath> VORExtrudedGeometry::chamferProfile() const
{
    // A copy for each call: drawing into it changes nothing here until it is given to
    // setChamferProfile().
    return VORStored<HBRef<HGPath>>::kept(get<&VORExtrudedGeometryReserved::chamferProfile>());
}

void VORExtrudedGeometry::setChamferProfile(const HBRef<HGPath>& profile)
{
    set<&VORExtrudedGeometryReserved::chamferProfile>(profile);
}

double VORExtrudedGeometry::discretizedStraightLineMaxLength() const
{
    return get<&VORExtrudedGeometryReserved::maxLength>();
}

void VORExtrudedGeometry::setDiscretizedStraightLineMaxLength(double length)
{
    // A negative length ends up as 0, which means that no line is cut.
    set<&VORExtrudedGeometryReserved::maxLength>(std::max(length, 0.));
}

VORGeometryPrimitiveType VORExtrudedGeometry::primitiveType() const
{
    return get<&VORExtrudedGeometryReserved::primitiveType>();
}

void VORExtrudedGeometry::setPrimitiveType(VORGeometryPrimitiveType type)
{
    set<&VORExtrudedGeometryReserved::primitiveType>(type);
}

// Bounding volumes

void VORExtrudedGeometry::getParameters(ZDRTextParameters* parameters) const
{
    // The volumes below see the fields only through this. An override has to fill in these five as
    // well, or the bounds ignore them.
    auto& own = state<VORExtrudedGeometryReserved>();
    parameters->primitiveType = own.primitiveType;
    parameters->extrusionDepth = own.extrusionDepth;
    parameters->chamferRadius = own.chamferRadius;
    parameters->chamferProfile = own.chamferProfile;
    parameters->maxDiscretizedStraightLineLength = own.maxLength;
}

bool VORExtrudedGeometry::getBoundingBoxMin(VORVector3* minimum, VORVector3* maximum) const
{
    // The base answers with the fixed box if there is one, before anything is computed from the
    // parameters.
    if (isPresentationInstance() || state<VORGeometryReserved>().fixedBox)
        return VORGeometry::getBoundingBoxMin(minimum, maximum);
    ZDRTextParameters parameters;
    getParameters(&parameters);
    auto geometry = HBCast<ZDRShapeGeometry>(coreObject());
    // Held until the results are out, as the runtime's geometry is used to measure.
    ZDREntityLockScene lock(geometry);
    // Locals first, so that the caller's vectors stay as they were when there is no box.
    VORVector3 low, high;
    if (!ZDRShapeGeometryGetBoundingBox(geometry, parameters, &low, &high))
        return false;
    if (minimum)
        *minimum = low;
    if (maximum)
        *maximum = high;
    return true;
}

bool VORExtrudedGeometry::getBoundingSphereCenter(VORVector3* center, double* radius) const
{
    // A fixed box isn't looked at here, unlike above: the sphere comes from the parameters.
    if (isPresentationInstance())
        return VORGeometry::getBoundingSphereCenter(center, radius);
    ZDRTextParameters parameters;
    getParameters(&parameters);
    auto geometry = HBCast<ZDRShapeGeometry>(coreObject());
    ZDREntityLockScene lock(geometry);
    ZDRSphere sphere;
    if (!ZDRShapeGeometryGetBoundingSphere(geometry, parameters, &sphere))
        return false;
    // Either result may be null when the caller needs just the other one.
    if (center)
        *center = sphere.center;
    if (radius)
        *radius = sphere.radius;
    return true;
}
