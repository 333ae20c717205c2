/*
 * Outlines the joint boxes of a skinner in red, each placed by the world matrix of the joint at
 * the same index.
 */
#include "ZandorRuntime/Controllers/ZDRSkinner.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Engine/ZDRDebugInfos.h"

void ZDRSkinnerDrawDebug(ZDRSkinner* skinner, ZDRDebugInfos* debugInfos, ZDRNode*)
{
    auto boxes = ZDRSkinnerGetJointBoxes(skinner);
    auto joints = ZDRSkinnerGetJoints(skinner);
    for (size_t i = 0; i < boxes.size(); i++) {
        auto joint = static_cast<ZDRNode*>(joints->at(int64_t(i)));
        // A negative half extent marks a box to skip; zero still draws.
        if (boxes[i].halfExtents.x >= 0)
            ZDRDebugInfosDrawBox(debugInfos, boxes[i], &ZDRNodeGetWorldMatrix(joint), {1, 0, 0, 1});
    }
}
