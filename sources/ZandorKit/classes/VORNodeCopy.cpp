// Copies of nodes. All of it happens in one immediate transaction: the runtime has the whole copy
// when the application gets it.

#include "ZandorKit/classes/VORFloor.h"
#include "ZandorKit/classes/VORNodeInternal.h"
#include "ZandorKit/utils/VORLog.h"
#include "ZandorRuntime/Controllers/ZDRSkinner.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"

// False while the geometry or the skinner that it was given is on its way to the runtime. The
// skinner then bends that geometry, whatever it has bent until now.
static bool hasShownItsShape(const VORNode* node)
{
    auto geometry = node->geometry();
    auto skinner = node->skinner();
    auto core = node->nodeRef();
    ZDREntityLockScene lock(core);
    return ZDRNodeGetGeometry(core) == (geometry ? geometry->geometryRef().get() : nullptr)
        && ZDRNodeGetSkinner(core) == (skinner ? skinner->skinnerRef().get() : nullptr);
}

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
    if (skinner && hasShownItsShape(this)) // it may bend another geometry than that of its node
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

// Calls the function for each child and its clone. Gizmos have none.
template <class Function>
static void forEachCloned(const VORNode* source, const VORNode* clone, Function&& function)
{
    auto children = source->childNodes(), cloned = clone->childNodes();
    int64_t next = 0;
    for (VORNode* child : children) {
        if (!child->isGizmo() && next < cloned.count())
            function(child, cloned.at(next++));
    }
}

static void findClones(const VORNode* source, const VORNode* clone, ZDRNodeClones* clones)
{
    clones->set(source->nodeRef().get(), clone->nodeRef().get());
    forEachCloned(source, clone, [clones](const VORNode* child, const VORNode* cloned) {
        findClones(child, cloned, clones);
    });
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
    forEachCloned(this, copy,
        [](const VORNode* child, VORNode* cloned) { child->copyAnimationsOfTreeTo(cloned); });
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

// Whether it draws something that is merged.
static bool drawsAShape(const VORNode* node)
{
    auto geometry = node->geometry();
    return geometry && !node->isGizmo() && !HBCast<VORFloor>(geometry);
}

// With the animations of its weights, which would lead nowhere.
static void removeMorpher(VORNode* node)
{
    for (HBString* key : node->animationKeys()) {
        auto animation = node->animationForKey(key);
        auto property = HBCast<HCPropertyAnimation>(animation);
        if (property && property->keyPath && property->keyPath->hasPrefix("morpher."))
            node->removeAnimationForKey(key);
    }
    node->setMorpher(nullptr);
}

HBRef<VORNode> VORNode::flattenedClone() const
{
    auto clone = copy();
    auto others = childNodesPassingTest(
        [](const HBRef<VORNode>& node, bool* stop) { return *stop = drawsAShape(node); });
    if (!others.isEmpty()) { // else it goes on to bend its own geometry
        clone->setSkinner(nullptr);
        removeMorpher(clone);
    }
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
