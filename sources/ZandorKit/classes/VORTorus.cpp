/*
 * Registers the torus class and makes tori from two radii. kMembers ties the accessors to the
 * runtime parameters under the names they are found by, and VORCreateShape<kZDRTorusCallBacks>
 * chooses the callbacks for the runtime shape. A new parameter needs both its accessors in the
 * header and an entry in this list.
 */
#include "ZandorKit/classes/VORTorus.h"

#include "ZandorKit/classes/VORParametricGeometryInternal.h"

static constexpr VORMember kMembers[] = {
    VORParameter<&VORTorus::ringRadius, &VORTorus::setRingRadius>(
        "ringRadius"_hb, kZDRParameterRingRadius),
    VORParameter<&VORTorus::pipeRadius, &VORTorus::setPipeRadius>(
        "pipeRadius"_hb, kZDRParameterPipeRadius),
    VORParameter<&VORTorus::ringSegmentCount, &VORTorus::setRingSegmentCount>(
        "ringSegmentCount"_hb, kZDRParameterRingSegmentCount),
    VORParameter<&VORTorus::pipeSegmentCount, &VORTorus::setPipeSegmentCount>(
        "pipeSegmentCount"_hb, kZDRParameterPipeSegmentCount),
    VORParameter<&VORTorus::radialSpan, &VORTorus::setRadialSpan>(
        "radialSpan"_hb, kZDRParameterRadialSpan, kVORMemberHidden),
};

constinit VORClass kVORTorusClass{{
    .name = "VORTorus",
    .base = &kVORParametricGeometryClass,
    .members = kMembers,
    .create = HBCreateInstance<VORTorus>,
    .createCoreObject = VORCreateShape<kZDRTorusCallBacks>,
}};

HBRef<VORTorus> VORTorus::torusWithRingRadius(double ringRadius, double pipeRadius)
{
    auto torus = VORCreate<VORTorus>();
    // Just the radii are set; the span and the segment counts stay as VORCreate() left them.
    torus->setRingRadius(ringRadius);
    torus->setPipeRadius(pipeRadius);
    return torus;
}
