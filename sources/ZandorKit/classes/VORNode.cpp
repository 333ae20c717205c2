#include "ZandorKit/classes/VORNodeInternal.h"

constinit HBClass kVORNodeRendererDelegateClass{.name = "VORNodeRendererDelegate"};

HBString* const VORProjectionTransform = "kProjectionTransform"_hb;
HBString* const VORModelTransform = "kModelTransform"_hb;
HBString* const VORViewTransform = "kViewTransform"_hb;
HBString* const VORNormalTransform = "kNormalTransform"_hb;
HBString* const VORModelViewTransform = "kModelViewTransform"_hb;
HBString* const VORModelViewProjectionTransform = "kModelViewProjectionTransform"_hb;
HBString* const VORRenderPassName = "kRenderPassName"_hb;

HBString* const VORHitTestRootNodeKey = "kHitTestRootNode"_hb;
HBString* const VORHitTestFirstFoundOnlyKey = "kHitTestFirstFoundOnly"_hb;
HBString* const VORHitTestSortResultsKey = "kHitTestSortResults"_hb;
HBString* const VORHitTestClipToZRangeKey = "kHitTestClipToZRange"_hb;
HBString* const VORHitTestIgnoreTransparentNodesKey = "kHitTestSkipTransparentNode"_hb;
HBString* const VORHitTestIgnoreHiddenNodesKey = "kHitTestSkipHiddenNode"_hb;
HBString* const VORHitTestBackFaceCullingKey = "kHitTestBackFaceCulling"_hb;
HBString* const VORHitTestBoundingBoxOnlyKey = "kHitTestBoundingBoxOnly"_hb;
HBString* const VORHitTestIgnoreChildNodesKey = "kHitTestIgnoreChildNodes"_hb;

constinit VORClass kVORNodeClass{{
    .name = "VORNode",
    .base = &kVOREntityClass,
    .create = HBCreateInstance<VORNode>,
    .createCoreObject = VORCreateCoreObject<ZDRNodeCreate>,
    .applyName = "_ZDRCommandApplyFunc(node)-",
}};

VORNode::VORNode()
    : VOREntity(std::make_unique<VORNodeReserved>())
{
}

HBRef<VORNode> VORNode::node()
{
    return VORCreate<VORNode>();
}

HBRef<VORNode> VORNode::nodeWithNodeRef(ZDRNode* node)
{
    return VORWithCoreObject<VORNode>(node);
}

HBRef<ZDRNode> VORNode::nodeRef() const
{
    return HBCast<ZDRNode>(coreObject());
}
