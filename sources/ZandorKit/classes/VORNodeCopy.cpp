// Copies of nodes. All of it happens in one immediate transaction: the runtime has the whole copy
// when the application gets it.

#include "ZandorKit/classes/VORNodeInternal.h"
#include "ZandorKit/utils/VORLog.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"

void VORNode::copyTo(VORAnimatable* copy) const
{
    VOREntity::copyTo(copy);
    auto node = static_cast<VORNode*>(copy);
    node->setPosition(position());
    node->setRotation(rotation());
    node->setScale(scale());
    node->state<VORNodeReserved>().transform = transform(); // with its shear
    node->state<VORNodeReserved>().transformIsValid = true;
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

// The node of the clone that stands for the target. Gizmos have none.
static HBRef<VORNode> findInClone(
    const HBRef<VORNode>& target, const HBRef<VORNode>& source, const HBRef<VORNode>& clone)
{
    if (source == target)
        return clone;
    auto clones = clone->childNodes();
    int64_t next = 0;
    for (VORNode* child : source->childNodes()) {
        if (child->isGizmo())
            continue;
        if (next == clones.count())
            break;
        if (auto found = findInClone(target, child, clones.at(next++)))
            return found;
    }
    return nullptr;
}

static void transposeSkeletons(
    const HBRef<VORNode>& node, const HBRef<VORNode>& source, const HBRef<VORNode>& clone)
{
    auto skinner = node->skinner();
    if (auto skeleton = skinner ? skinner->skeleton() : nullptr) {
        auto found = findInClone(skeleton, source, clone);
        if (!found) {
            VORKitLogErr("error while transposing skeleton - can't find in cloned tree");
        }
        skinner->setSkeleton(found);
    }
    for (VORNode* child : node->childNodes())
        transposeSkeletons(child, source, clone);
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
    transposeSkeletons(clone, const_cast<VORNode*>(this), clone);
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
