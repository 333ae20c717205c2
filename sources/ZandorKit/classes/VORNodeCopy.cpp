// Copies of nodes. All of it happens in one immediate transaction: the runtime has the whole copy
// when the application gets it.

#include "ZandorKit/classes/VORNodeInternal.h"
#include "ZandorKit/utils/VORLog.h"
#include "ZandorRuntime/Controllers/ZDRSkinner.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"

void VORNode::copyTo(VORAnimatable* copy) const
{
    VOREntity::copyTo(copy);
    auto node = static_cast<VORNode*>(copy);
    node->setPosition(position());
    node->setRotation(rotation());
    node->setScale(scale());
    auto& place = node->state<VORNodeReserved>();
    place.transform = transform(); // with its shear
    place.transformIsValid = true;
    place.transformIsShown = state<VORNodeReserved>().transformIsShown;
    if (place.transformIsShown)
        ZDRTransformsSetMatrixOfParts(ZDRNodeGetTransform(node->nodeRef().get()), place.transform);
    node->setPivot(pivot());

    node->setLight(light());
    node->setCamera(camera());
    node->setGeometry(geometry());
    node->setRendererDelegate(rendererDelegate());
    auto skinner = this->skinner();
    node->setSkinner(skinner ? skinner->copy() : nullptr);
    if (skinner) // which may bend another geometry than that of its node
        node->skinner()->setBaseGeometry(skinner->baseGeometry());
    auto morpher = this->morpher();
    node->setMorpher(morpher ? morpher->copy() : nullptr);
    node->setGizmo(isGizmo());
}

HBRef<VORNode> VORNode::copyTree() const
{
    auto copy = HBCast<VORNode>(VORCreateWithClass(publicClass()));
    copyTo(copy);
    for (VORNode* child : childNodes()) {
        if (!child->isGizmo())
            copy->addChildNode(child->copyTree());
    }
    return copy;
}

// Gizmos have none.
static void findClones(const VORNode* source, const VORNode* clone, ZDRNodeClones* clones)
{
    clones->set(source->nodeRef().get(), clone->nodeRef().get());
    auto children = source->childNodes(), cloned = clone->childNodes();
    int64_t next = 0;
    for (VORNode* child : children) {
        if (!child->isGizmo() && next < cloned.count())
            findClones(child, cloned.at(next++), clones);
    }
}

// The runtime's tree may still lack nodes that have been added to the original.
static void transposeSkeletons(const VORNode* node, const ZDRNodeClones& clones)
{
    auto skinner = node->skinner() ? node->skinner()->skinnerRef() : nullptr;
    if (auto skeleton = skinner ? ZDRSkinnerGetSkeleton(skinner) : nullptr) {
        ZDREntityLockScene lock(skinner);
        ZDRNode* found = clones.get(skeleton);
        if (!found) {
            VORKitLogErr("error while transposing skeleton - can't find in cloned tree");
            ZDRSkinnerSetSkeleton(skinner, nullptr);
        } else if (!ZDRSkinnerTransposeSkeleton(skinner, found, clones)) {
            VORKitLogWarn("failed to transpose skeleton");
        }
    }
    auto children = node->childNodes();
    for (VORNode* child : children)
        transposeSkeletons(child, clones);
}

void VORNode::copyAnimationsOfTreeTo(VORNode* copy) const
{
    copyAnimationsTo(copy);
    auto children = childNodes(), copies = copy->childNodes();
    if (children.count() != copies.count())
        return VORKitLogErr("error while transposing animations to cloned tree");
    for (int64_t i = 0; i < children.count(); i++)
        children.at(i)->copyAnimationsOfTreeTo(copies.at(i));
}

HBRef<VORNode> VORNode::clone() const
{
    VORImmediateTransactionScope scope;
    auto clone = copyTree();
    ZDRNodeClones clones;
    findClones(this, clone, &clones);
    transposeSkeletons(clone, clones);
    copyAnimationsOfTreeTo(clone);
    return clone;
}

HBRef<VORNode> VORNode::flattenedClone() const
{
    auto clone = copy();
    auto geometry = VORGeometry::geometry();
    VORVector3 minimum, maximum;
    if (getBoundingBoxMin(&minimum, &maximum)) { // until the geometry is there
        ZDRAABB box;
        ZDRAABBCreateFromExtrema(&box, minimum, maximum);
        ZDRGeometrySetBoundingBox(geometry->geometryRef().get(), &box);
    }
    clone->setGeometry(geometry);
    clone->post<VORNode>(
        kVORNodeFlatten, HBArrayCreate({coreObject().get(), geometry->coreObject().get()}).get());
    VORTransaction::flush();
    return clone;
}
