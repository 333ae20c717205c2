/*
 * Pairs a geometry with the threshold at which it takes over. Both public factories go through
 * create, which makes the runtime's level and hands it to levelOfDetailWithLODRef, as copying does
 * too. The threshold is stored only in the runtime's level, as one number and a mode; the radius
 * and the distance are two views of that number.
 */
#include "ZandorKit/classes/VORLevelOfDetail.h"

#include "Host/Base/HBFormat.h"
#include "ZandorKit/classes/VORGeometry.h"
#include "ZandorKit/classes/VORObjectInternal.h"

#include <memory>

struct VORLevelOfDetailReserved : VORObjectReserved {
    HBRef<ZDRLOD> levelOfDetail;
    HBRef<VORGeometry> geometry; // kept, with all that only the public object knows
};

// The mode and the raw value have no entry: by name, a threshold is seen only as a radius or a
// distance.
static constexpr VORMember kMembers[] = {
    VORProperty<&VORLevelOfDetail::geometry>("geometry"_hb),
    VORProperty<&VORLevelOfDetail::screenSpaceRadius>("screenSpaceRadius"_hb),
    VORProperty<&VORLevelOfDetail::worldSpaceDistance>("worldSpaceDistance"_hb),
};

constinit VORClass kVORLevelOfDetailClass{
    {.name = "VORLevelOfDetail", .base = &kVORObjectClass, .members = kMembers}};

VORLevelOfDetail::VORLevelOfDetail(ZDRLOD* levelOfDetail)
    : VORObject(std::make_unique<VORLevelOfDetailReserved>())
{
    state<VORLevelOfDetailReserved>().levelOfDetail = levelOfDetail;
    // The geometry is looked up from the runtime's level, not taken from the caller, so that
    // levels made by a factory, by a copy or from a runtime object are all set up the same way.
    state<VORLevelOfDetailReserved>().geometry =
        VORGeometry::geometryWithGeometryRef(ZDRLODGetEntity(levelOfDetail));
}

static HBRef<VORLevelOfDetail> create(
    const HBRef<VORGeometry>& geometry, ZDRLODThresholdType mode, double threshold)
{
    // Without a geometry the runtime's level is created with a null one.
    auto core = geometry ? geometry->geometryRef() : nullptr;
    // The temporary reference from ZDRLODCreate lasts until the end of this statement. By then the
    // new object holds its own, so the raw pointer does not outlive its owner.
    return VORLevelOfDetail::levelOfDetailWithLODRef(ZDRLODCreate(core, mode, threshold).get());
}

HBRef<VORLevelOfDetail> VORLevelOfDetail::levelOfDetailWithGeometryScreenSpaceRadius(
    const HBRef<VORGeometry>& geometry, double radius)
{
    return create(geometry, kZDRLODScreenSpaceRadius, radius);
}

HBRef<VORLevelOfDetail> VORLevelOfDetail::levelOfDetailWithGeometryWorldSpaceDistance(
    const HBRef<VORGeometry>& geometry, double distance)
{
    return create(geometry, kZDRLODWorldSpaceDistance, distance);
}

HBRef<VORLevelOfDetail> VORLevelOfDetail::levelOfDetailWithLODRef(ZDRLOD* levelOfDetail)
{
    // Null gives null, so the constructor can count on a level.
    return levelOfDetail ? HBCreate<VORLevelOfDetail>(levelOfDetail) : nullptr;
}

HBRef<VORObject> VORLevelOfDetail::createCopy() const
{
    // The copy is a new public object around the same runtime level, which is enough because
    // nothing here changes a level after it is made.
    return levelOfDetailWithLODRef(state<VORLevelOfDetailReserved>().levelOfDetail);
}

HBRef<HBObject> VORLevelOfDetail::coreObject() const
{
    return state<VORLevelOfDetailReserved>().levelOfDetail;
}

HBRef<VORGeometry> VORLevelOfDetail::geometry() const
{
    return state<VORLevelOfDetailReserved>().geometry;
}

ZDRLODThresholdType VORLevelOfDetail::thresholdMode() const
{
    return ZDRLODGetThresholdType(state<VORLevelOfDetailReserved>().levelOfDetail);
}

double VORLevelOfDetail::thresholdValue() const
{
    return ZDRLODGetThreshold(state<VORLevelOfDetailReserved>().levelOfDetail);
}

double VORLevelOfDetail::screenSpaceRadius() const
{
    // A threshold of 50 in distance mode gives 0 here and 50 from worldSpaceDistance. A 0 can also
    // be the threshold itself, so thresholdMode is what tells the two cases apart.
    return thresholdMode() == kZDRLODScreenSpaceRadius ? thresholdValue() : 0;
}

double VORLevelOfDetail::worldSpaceDistance() const
{
    return thresholdMode() == kZDRLODWorldSpaceDistance ? thresholdValue() : 0;
}

HBRef<HBString> VORLevelOfDetail::description() const
{
    // useDistance prints 1 when the distance decides and 0 otherwise.
    return HBStringCreateWithFormat("levelOfDetail <%p>: geometry:%@ threshold:%f useDistance:%d",
        this, geometry(), float(thresholdValue()), thresholdMode() == kZDRLODWorldSpaceDistance);
}
