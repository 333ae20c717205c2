/*
 * Wraps a hit of the runtime for callers of the kit. The static method turns a runtime array into
 * wrappers, and each wrapper keeps a reference to its runtime result. The getters copy nothing
 * into the wrapper: they ask that result anew on each call and hand back what the runtime says,
 * with the node turned into its public counterpart. Only the texture coordinates need the scene's
 * lock.
 */
#include "ZandorKit/classes/VORHitTestResult.h"

#include "Host/Base/HBFormat.h"
#include "ZandorKit/classes/VORNode.h"
#include "ZandorKit/classes/VORObjectInternal.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Utils/ZDRHitTestResult.h"

#include <memory>

struct VORHitTestResultReserved : VORObjectReserved {
    // Set once by the constructor and read by the getters. The reference keeps the runtime's
    // result alive as long as the wrapper.
    HBRef<ZDRHitTestResult> result;
};

// What can be read by name. The texture coordinates are not here, since they take a channel as
// argument.
static constexpr VORMember kMembers[] = {
    VORProperty<&VORHitTestResult::node>("node"_hb),
    VORProperty<&VORHitTestResult::geometryIndex>("geometryIndex"_hb),
    VORProperty<&VORHitTestResult::faceIndex>("faceIndex"_hb),
    VORProperty<&VORHitTestResult::localCoordinates>("localCoordinates"_hb),
    VORProperty<&VORHitTestResult::worldCoordinates>("worldCoordinates"_hb),
    VORProperty<&VORHitTestResult::localNormal>("localNormal"_hb),
    VORProperty<&VORHitTestResult::worldNormal>("worldNormal"_hb),
    VORProperty<&VORHitTestResult::modelTransform>("modelTransform"_hb),
};

constinit VORClass kVORHitTestResultClass{
    {.name = "VORHitTestResult", .base = &kVORObjectClass, .members = kMembers}};

VORHitTestResult::VORHitTestResult(ZDRHitTestResult* result)
    : VORObject(std::make_unique<VORHitTestResultReserved>())
{
    // The base has already taken ownership of the reserved state, so it can be filled here.
    state<VORHitTestResultReserved>().result = result;
}

HBArrayOf<VORHitTestResult> VORHitTestResult::hitTestResultsFromHitTestResultRef(
    const HBArray* results)
{
    // One new wrapper for each entry: a result that is listed twice gets two wrappers, and an
    // empty array gives an empty one.
    std::vector<HBRef<VORHitTestResult>> made;
    for (ZDRHitTestResult* result : HBEach<ZDRHitTestResult>(results))
        made.push_back(HBCreate<VORHitTestResult>(result));
    return HBArrayOf<VORHitTestResult>(made);
}

HBRef<HBObject> VORHitTestResult::coreObject() const
{
    return state<VORHitTestResultReserved>().result;
}

HBRef<VORNode> VORHitTestResult::node() const
{
    // The result knows only the runtime's node; this finds the public object for it.
    return VORNode::nodeWithNodeRef(
        ZDRHitTestResultGetNode(state<VORHitTestResultReserved>().result));
}

int64_t VORHitTestResult::geometryIndex() const
{
    return ZDRHitTestResultGetGeometryIndex(state<VORHitTestResultReserved>().result);
}

int64_t VORHitTestResult::faceIndex() const
{
    return ZDRHitTestResultGetFaceIndex(state<VORHitTestResultReserved>().result);
}

VORVector3 VORHitTestResult::localCoordinates() const
{
    return ZDRHitTestResultGetLocalCoordinate(state<VORHitTestResultReserved>().result);
}

VORVector3 VORHitTestResult::worldCoordinates() const
{
    return ZDRHitTestResultGetWorldCoordinate(state<VORHitTestResultReserved>().result);
}

VORVector3 VORHitTestResult::localNormal() const
{
    return ZDRHitTestResultGetLocalNormal(state<VORHitTestResultReserved>().result);
}

VORVector3 VORHitTestResult::worldNormal() const
{
    return ZDRHitTestResultGetWorldNormal(state<VORHitTestResultReserved>().result);
}

HCTransform3D VORHitTestResult::modelTransform() const
{
    return ZDRHitTestResultGetModelTransform(state<VORHitTestResultReserved>().result);
}

// The runtime looks at the mesh as the node shows it now.
ZDRVector2 VORHitTestResult::textureCoordinatesWithMappingChannel(int64_t channel) const
{
    const ZDRHitTestResult* result = state<VORHitTestResultReserved>().result;
    // The lock lives until the end of the method, so it still holds while the return value is
    // worked out. Taking it after the call, or in a smaller scope, would let the mesh change
    // during the reading.
    ZDREntityLockScene lock(ZDRHitTestResultGetNode(result));
    return ZDRHitTestResultGetTextureCoordinate(result, channel);
}

HBRef<HBString> VORHitTestResult::description() const
{
    return HBStringCreateWithFormat(
        "<%s: %p | geometryIndex=%d node=%@>", objectClass()->name, this, geometryIndex(), node());
}
