/*
 * Puts a public floor on top of a runtime floor, with five values for its reflection. Each is a
 * float in VORFloorReserved, which its getter and setter reach through get<>() and set<>(), while
 * kMembers pairs it with a key, a command number and the runtime's functions. Nothing is clamped
 * here: a negative value is passed on as it is. Copies are made in another way than those of other
 * geometries.
 */
#include "ZandorKit/classes/VORFloor.h"

#include "ZandorKit/classes/VORGeometryInternal.h"
#include "ZandorRuntime/Primitives/ZDRFloor.h"

#include <memory>

struct VORFloorReserved : VORGeometryReserved {
    float reflectivity, reflectionFalloffStart, reflectionFalloffEnd, reflectionBlur,
        reflectionJittering;
};

// The numbers go with the values and not with the order of the lines: the falloff's end is 4 and
// its start 3. Each may stand for one value only.
static constexpr VORMember kMembers[] = {
    VORValue<&VORFloor::reflectivity, &VORFloor::setReflectivity, &VORFloorReserved::reflectivity,
        ZDRFloorGetReflectivity, ZDRFloorSetReflectivity>("reflectivity"_hb, 0),
    VORValue<&VORFloor::reflectionBlur, &VORFloor::setReflectionBlur,
        &VORFloorReserved::reflectionBlur, ZDRFloorGetReflectionBlur, ZDRFloorSetReflectionBlur>(
        "reflectionBlur"_hb, 1),
    VORValue<&VORFloor::reflectionFalloffEnd, &VORFloor::setReflectionFalloffEnd,
        &VORFloorReserved::reflectionFalloffEnd, ZDRFloorGetReflectionFallOffEnd,
        ZDRFloorSetReflectionFallOffEnd>("reflectionFalloffEnd"_hb, 4),
    VORValue<&VORFloor::reflectionFalloffStart, &VORFloor::setReflectionFalloffStart,
        &VORFloorReserved::reflectionFalloffStart, ZDRFloorGetReflectionFallOffStart,
        ZDRFloorSetReflectionFallOffStart>("reflectionFalloffStart"_hb, 3),
    VORValue<&VORFloor::reflectionJittering, &VORFloor::setReflectionJittering,
        &VORFloorReserved::reflectionJittering, ZDRFloorGetReflectionJittering,
        ZDRFloorSetReflectionJittering>("reflectionJittering"_hb, 2),
};

constinit VORClass kVORFloorClass{{
    .name = "VORFloor",
    .base = &kVORGeometryClass,
    .members = kMembers,
    .create = HBCreateInstance<VORFloor>,
    .createCoreObject = VORCreateCoreObject<ZDRFloorCreate>,
    .applyName = "_ZDRPrimitivesCommandApplyFunc -",
}};

// The base gets the larger state, because the getters and setters look for their fields in a
// VORFloorReserved.
VORFloor::VORFloor()
    : VORGeometry(std::make_unique<VORFloorReserved>())
{
}

HBRef<VORFloor> VORFloor::floor()
{
    return VORCreate<VORFloor>();
}

HBRef<ZDRFloor> VORFloor::floorRef() const
{
    return HBCast<ZDRFloor>(coreObject());
}

HBRef<VORObject> VORFloor::createCopy() const
{
    // Goes past VORGeometry::createCopy(), which would begin with a copy of the runtime's geometry
    // and its materials.
    return VORAnimatable::createCopy();
}

void VORFloor::copyTo(VORAnimatable* copy) const
{
    // Goes past VORGeometry::copyTo() as well, so its steps for materials, levels of detail and
    // the fixed box don't run.
    VORAnimatable::copyTo(copy);
}

double VORFloor::reflectivity() const
{
    // Widened from a float: 0.1 comes back as about 0.1000000015.
    return double(get<&VORFloorReserved::reflectivity>());
}

void VORFloor::setReflectivity(double reflectivity)
{
    set<&VORFloorReserved::reflectivity>(reflectivity);
}

double VORFloor::reflectionFalloffStart() const
{
    return double(get<&VORFloorReserved::reflectionFalloffStart>());
}

void VORFloor::setReflectionFalloffStart(double distance)
{
    set<&VORFloorReserved::reflectionFalloffStart>(distance);
}

double VORFloor::reflectionFalloffEnd() const
{
    return double(get<&VORFloorReserved::reflectionFalloffEnd>());
}

void VORFloor::setReflectionFalloffEnd(double distance)
{
    set<&VORFloorReserved::reflectionFalloffEnd>(distance);
}

double VORFloor::reflectionBlur() const
{
    return double(get<&VORFloorReserved::reflectionBlur>());
}

void VORFloor::setReflectionBlur(double blur)
{
    set<&VORFloorReserved::reflectionBlur>(blur);
}

double VORFloor::reflectionJittering() const
{
    return double(get<&VORFloorReserved::reflectionJittering>());
}

void VORFloor::setReflectionJittering(double jittering)
{
    set<&VORFloorReserved::reflectionJittering>(jittering);
}
