/*
 * Puts a ZDRSkinner of the runtime behind a VORAnimatable object. A new skeleton takes the path of
 * a command: setSkeleton() notes it in the reserved state and posts it, and apply() hands it to
 * the runtime and counts it as arrived. The other accessors go straight to the runtime under the
 * scene lock, so skeleton() may still answer with the old root while a command waits. createCopy()
 * looks at the count to learn whether the runtime's skinner is behind what was set.
 */
#include "ZandorKit/classes/VORSkinner.h"

#include "ZandorKit/classes/VORAnimatableInternal.h"
#include "ZandorKit/classes/VORGeometry.h"
#include "ZandorKit/classes/VORNode.h"
#include "ZandorKit/utils/VORLog.h"
#include "ZandorRuntime/Controllers/ZDRSkin.h"
#include "ZandorRuntime/Controllers/ZDRSkinner.h"
#include "ZandorRuntime/Core/ZDRNode.h"

#include <algorithm>
#include <atomic>
#include <memory>

static constexpr uint32_t kSetSkeleton = 0;

struct VORSkinnerReserved : VORAnimatableReserved {
    // The skeleton that was set last, and how many are on their way to the runtime.
    HBWeak<ZDRNode> skeleton;
    // Above zero from setSkeleton() until apply() has run for that command.
    std::atomic<int32_t> awaitedCount = 0;

    static VORSkinnerReserved& of(VORSkinner* skinner)
    {
        return skinner->state<VORSkinnerReserved>();
    }
};

// Such as the node above the old one.
static bool isAboveJoints(const ZDRNode* skeleton, const ZDRSkinner* skinner)
{
    // Without a list of joints the answer is false, but with an empty list it is true, as all_of
    // then finds nothing to refuse.
    auto joints = ZDRSkinnerGetJoints(skinner);
    return joints && std::all_of(joints->begin(), joints->end(), [skeleton](HBObject* joint) {
        return ZDRNodeHasChildNode(skeleton, static_cast<ZDRNode*>(joint));
    });
}

static bool apply(HBObject* object, uint64_t commandID, HBObject* arguments, HBString*, double)
{
    auto skinner = static_cast<VORSkinner*>(object)->skinnerRef();
    if (commandID != kSetSkeleton)
        return false;
    auto skeleton = static_cast<ZDRNode*>(arguments);
    // Null and a node above the joints are set as they are. For another root the joints must be
    // exchanged too, first by transposing and, where that fails, by the nodes' names.
    if (!skeleton || isAboveJoints(skeleton, skinner))
        ZDRSkinnerSetSkeleton(skinner, skeleton);
    else if (!ZDRSkinnerTransposeSkeleton(skinner, skeleton)
        && !ZDRSkinnerTransposeSkeletonUsingNodeNames(skinner, skeleton))
        VORKitLogWarn("failed to transpose skeleton");
    // Goes down after a failed exchange as well, since the command has arrived either way.
    // Otherwise later copies would set the refused skeleton again.
    VORSkinnerReserved::of(static_cast<VORSkinner*>(object)).awaitedCount--;
    return true;
}

static constexpr VORMember kMembers[] = {
    VORProperty<&VORSkinner::skeleton, &VORSkinner::setSkeleton>(
        "skeleton"_hb, kVORMemberHidden | kVORMemberNotCopied),
};

constinit VORClass kVORSkinnerClass{{
    .name = "VORSkinner",
    .base = &kVORAnimatableClass,
    .members = kMembers,
    .create = HBCreateInstance<VORSkinner>,
    .createCoreObject = VORCreateCoreObject<ZDRSkinnerCreate>,
    .apply = apply,
}};

VORSkinner::VORSkinner()
    : VORAnimatable(std::make_unique<VORSkinnerReserved>())
{
}

HBRef<VORSkinner> VORSkinner::skinnerWithSkinnerRef(ZDRSkinner* skinner)
{
    return VORWithCoreObject<VORSkinner>(skinner);
}

HBRef<ZDRSkinner> VORSkinner::skinnerRef() const
{
    return HBCast<ZDRSkinner>(coreObject());
}

HBRef<VORObject> VORSkinner::createCopy() const
{
    auto& own = state<VORSkinnerReserved>();
    // Read before the runtime's skinner is copied. If the command is applied in between, the copy
    // just gets the same skeleton twice; read afterwards, the count could be 0 while the copy
    // still has the old one.
    bool awaitsSkeleton = own.awaitedCount;
    HBRef<ZDRSkinner> core;
    {
        auto skinner = skinnerRef();
        ZDREntityLockScene lock(skinner);
        core = ZDRSkinnerCreateCopy(skinner);
    }
    auto copy = skinnerWithSkinnerRef(core);
    if (awaitsSkeleton) {
        // The copy gets its skeleton within this call instead of waiting in a transaction.
        VORImmediateTransactionScope scope;
        auto skeleton = own.skeleton.get();
        copy->setSkeleton(VORNode::nodeWithNodeRef(skeleton));
    }
    return copy;
}

HBRef<VORNode> VORSkinner::skeleton() const
{
    auto skinner = skinnerRef();
    ZDREntityLockScene lock(skinner);
    return VORNode::nodeWithNodeRef(ZDRSkinnerGetSkeleton(skinner).get());
}

void VORSkinner::setSkeleton(const HBRef<VORNode>& skeleton)
{
    auto& own = state<VORSkinnerReserved>();
    auto core = skeleton ? skeleton->nodeRef() : nullptr;
    // Noted and counted before post(), which may apply the command at once and lower the count. If
    // A and then B are set before either arrives, the count is 2 and a copy gets B.
    own.skeleton = core;
    own.awaitedCount++;
    post<VORSkinner>(kSetSkeleton, core);
}

int64_t VORSkinner::countOfJoints() const
{
    auto skinner = skinnerRef();
    ZDREntityLockScene lock(skinner);
    auto joints = ZDRSkinnerGetJoints(skinner);
    return joints ? joints->count() : 0;
}

HBRef<VORNode> VORSkinner::objectInJointsAtIndex(int64_t index) const
{
    auto skinner = skinnerRef();
    ZDREntityLockScene lock(skinner);
    auto joints = ZDRSkinnerGetJoints(skinner);
    return VORNode::nodeWithNodeRef(joints ? joints->at<ZDRNode>(index) : nullptr);
}

HBRef<VORGeometry> VORSkinner::baseGeometry() const
{
    auto skinner = skinnerRef();
    ZDREntityLockScene lock(skinner);
    const ZDRSkin* skin = ZDRSkinnerGetSkin(skinner);
    return VORGeometry::geometryWithGeometryRef(skin ? ZDRSkinGetBaseGeometry(skin) : nullptr);
}

void VORSkinner::setBaseGeometry(const HBRef<VORGeometry>& geometry)
{
    auto skinner = skinnerRef();
    auto core = geometry ? geometry->geometryRef() : nullptr;
    ZDREntityLockScene lock(skinner);
    ZDRSkinnerInputGeometryDidChange(skinner, core);
}
