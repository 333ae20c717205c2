/*
 * Gives the classes of ready-made shapes what they share: the stored parameters, a table entry for
 * a property that is backed by a runtime parameter, and a function that creates the runtime shape
 * from the callbacks of its kind.
 */
#pragma once

#include "ZandorKit/classes/VORGeometryInternal.h"
#include "ZandorKit/classes/VORParametricGeometry.h"
#include "ZandorRuntime/Primitives/ZDRParametricGeometry.h"

struct VORParametricGeometryReserved : VORGeometryReserved {
    ZDRParametricGeometryParameters parameters;
};

// VORParameter<&VORBox::width, &VORBox::setWidth>("width"_hb, kZDRParameterWidth)
template <auto getter, auto setter>
constexpr VORMember VORParameter(HBString* name, ZDRParameter parameter, uint32_t flags = 0)
{
    VORMember member = VORProperty<getter, setter>(name, flags);
    const ZDRParameterInfo& info = ZDRParameterGetInfo(parameter);
    // Command and key path both come from the runtime's record of the parameter, so a class only
    // has to name the parameter.
    member.commandID = uint32_t(info.commandID);
    member.keyPath = info.word;
    return member;
}

template <const ZDRParametricGeometryCallBacks& kind> HBRef<HBObject> VORCreateShape()
{
    return ZDRParametricGeometryCreate(nullptr, kind);
}
