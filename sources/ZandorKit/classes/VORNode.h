#pragma once

#include "ZandorKit/classes/VOREntity.h"

#include <functional>

struct HGLContext;
struct VORBoundingBox;
struct VORBoundingSphere;
struct VORCamera;
struct VORConstraint;
struct VORGeometry;
struct VORHitTestResult;
struct VORLight;
struct VORMorpher;
struct VORNode;
struct VORRenderer;
struct VORScene;
struct VORSkinner;
struct ZDRNode;

extern VORClass kVORNodeClass;
extern HBClass kVORNodeRendererDelegateClass;

// What a renderer delegate is told: HCTransform3D boxes, and the name of the pass.
extern HBString* const VORProjectionTransform;
extern HBString* const VORModelTransform;
extern HBString* const VORViewTransform;
extern HBString* const VORNormalTransform;
extern HBString* const VORModelViewTransform;
extern HBString* const VORModelViewProjectionTransform;
extern HBString* const VORRenderPassName;

// Draws in place of a node's geometry, within the frame and on its thread.
struct VORNodeRendererDelegate : HBObject {
    static constexpr HBClass& kClass = kVORNodeRendererDelegateClass;
    virtual void renderNode(const HBRef<VORNode>& node, const HBRef<VORRenderer>& renderer,
        const HBRef<HBDictionary>& arguments) = 0;
};

// Options of hit tests: a node to search below, and switches. Without any, hidden nodes are passed
// over, but not the nodes below them, although these can't be seen either. Transparent nodes are
// those of opacity 0: glass is hit. The first one found is first in the tree, not the nearest.
extern HBString* const VORHitTestRootNodeKey;
extern HBString* const VORHitTestFirstFoundOnlyKey;
extern HBString* const VORHitTestSortResultsKey;
extern HBString* const VORHitTestClipToZRangeKey;
extern HBString* const VORHitTestIgnoreTransparentNodesKey;
extern HBString* const VORHitTestIgnoreHiddenNodesKey;
extern HBString* const VORHitTestBackFaceCullingKey;
extern HBString* const VORHitTestBoundingBoxOnlyKey;
extern HBString* const VORHitTestIgnoreChildNodesKey;

// Setting `stop` ends the search after this node.
using VORNodeTest = std::function<bool(const HBRef<VORNode>& node, bool* stop)>;

// An element of the scene: a place in the space of its parent, and what is drawn, lit or seen
// there.
struct VORNode : VOREntity {
    static constexpr VORClass& kClass = kVORNodeClass;

    static HBRef<VORNode> node();
    static HBRef<VORNode> nodeWithGeometry(const HBRef<VORGeometry>& geometry);
    static HBRef<VORNode> nodeWithNodeRef(ZDRNode* node); // the one that stands for it
    HBRef<ZDRNode> nodeRef() const;
    HBRef<VORNode> presentationNode() const; // always the same
    HBRef<VORAnimatable> presentationInstance() const override;

    // Copies share light, camera and geometry, and have no constraints, filters, attributes and
    // fixed box. copy() leaves out the children, clone() takes them along, and flattenedClone()
    // merges all they draw into one geometry, which within a transaction comes with its end. It has
    // moving nodes where they are seen at that moment, shows the hidden ones, too, and forgets how
    // opaque each is. Characters keep the pose that they have, unless one is all there is to merge:
    // then the clone follows its joints. Floors are left out.
    HBRef<VORNode> copy() const { return VORCopy(this); }
    HBRef<VORNode> clone() const;
    HBRef<VORNode> flattenedClone() const;

    // The place. Scale comes first, then rotation (axis and angle in radians), then position.
    VORVector3 position() const;
    void setPosition(const VORVector3& position);
    VORVector4 rotation() const;
    void setRotation(const VORVector4& axisAngle);
    VORVector4 quaternion() const;                    // of length 1
    void setQuaternion(const VORVector4& quaternion); // of any length
    VORVector3 scale() const;
    void setScale(const VORVector3& scale);
    HCTransform3D transform() const;                   // all three
    void setTransform(const HCTransform3D& transform); // is drawn without its shear
    HCTransform3D pivot() const;                       // its place comes to lie at the position
    void setPivot(const HCTransform3D& pivot);         // and rotation and scale are about it
    HCTransform3D worldTransform() const;
    void setWorldTransform(const HCTransform3D& transform);

    // Into the space of another node or from there. Null stands for the world.
    VORVector3 convertPositionToNode(const VORVector3& position, const HBRef<VORNode>& node) const;
    VORVector3 convertPositionFromNode(
        const VORVector3& position, const HBRef<VORNode>& node) const;
    HCTransform3D convertTransformToNode(
        const HCTransform3D& transform, const HBRef<VORNode>& node) const;
    HCTransform3D convertTransformFromNode(
        const HCTransform3D& transform, const HBRef<VORNode>& node) const;

    // The tree. A node has one parent and leaves it for another one. Within a scene its animations
    // go on; they begin anew when it comes from outside, where a new group is until it is added.
    // Adding a node below itself, or at an index that is not there, throws an HBException and
    // changes nothing. A tree of more than some 10,000 levels overflows the stack.
    HBRef<VORNode> parentNode() const;
    HBArrayOf<VORNode> childNodes() const;
    int64_t countOfChildNodes() const;
    HBRef<VORNode> objectInChildNodesAtIndex(int64_t index) const;
    int64_t indexOfChildNode(const HBRef<VORNode>& child) const; // kHBNotFound
    bool canAddChildNode(const HBRef<VORNode>& child) const;
    void addChildNode(const HBRef<VORNode>& child);
    // One that is a child already keeps its place, unless it is taken out first.
    void insertChildNode(const HBRef<VORNode>& child, int64_t index);
    void replaceChildNode(const HBRef<VORNode>& child, const HBRef<VORNode>& replacement);
    void replaceObjectInChildNodesAtIndex(int64_t index, const HBRef<VORNode>& replacement);
    void removeObjectFromChildNodesAtIndex(int64_t index);
    void removeFromParentNode();
    void removeAllChilds();

    // What is drawn, lit or seen there.
    HBRef<VORGeometry> geometry() const;
    void setGeometry(const HBRef<VORGeometry>& geometry);
    HBRef<VORLight> light() const;
    void setLight(const HBRef<VORLight>& light);
    HBRef<VORCamera> camera() const;
    void setCamera(const HBRef<VORCamera>& camera);
    HBRef<VORSkinner> skinner() const;
    void setSkinner(const HBRef<VORSkinner>& skinner);
    HBRef<VORMorpher> morpher() const;
    void setMorpher(const HBRef<VORMorpher>& morpher);
    HBArrayOf<VORConstraint> constraints() const;
    void setConstraints(const HBArrayOf<VORConstraint>& constraints);
    HBArrayOf<HBObject> filters() const; // image filters; root nodes are drawn without
    void setFilters(const HBArrayOf<HBObject>& filters);
    HBRef<VORNodeRendererDelegate> rendererDelegate() const; // not kept
    void setRendererDelegate(const HBRef<VORNodeRendererDelegate>& delegate);

    bool isHidden() const;       // with all below it
    void setHidden(bool hidden); // with a duration it hides, or shows, at the end
    double opacity() const;      // from 0 to 1
    void setOpacity(double opacity);
    int64_t renderingOrder() const; // nodes with a lower one are drawn first
    void setRenderingOrder(int64_t order);
    bool isGizmo() const; // a tool's mark, left out of copies and files, but not of movies
    void setGizmo(bool isGizmo);
    bool isJoint() const; // of a skeleton
    void renderInContext(const HBRef<HGLContext>& context) const;

    // Searches below the node. That for a name looks at all children before it descends.
    HBRef<VORNode> childNodeWithName(const HBRef<HBString>& name, bool recursively = true) const;
    HBArrayOf<VORNode> childNodesPassingTest(
        const VORNodeTest& test, bool recursively = true) const;
    // VORCamera::kClass finds the nodes with cameras; so do lights, geometries, morphers, skinners.
    HBArrayOf<VORNode> childNodesWithAttribute(const VORClass& attribute, bool recursively) const;
    // The same with the keys of scene files, such as "kLightKey"; also looks at the node itself.
    HBArrayOf<VORNode> objectInChildNodesWithAttribute(
        const HBRef<HBString>& key, bool firstOnly) const;

    // From point to point in the node's space. Empty when it is in no scene. Nodes are met where
    // the last flush has left them.
    HBArrayOf<VORHitTestResult> hitTestWithSegmentFromPoint(const VORVector3& from,
        const VORVector3& to, const HBRef<HBDictionary>& options = nullptr) const;

    // Around all that is drawn below the node, in its own space. False, with nothing written, when
    // there is nothing. Characters and blended shapes count by their meshes, which can lie
    // elsewhere; the presentation node knows them as they are seen, and its box leaves out what is
    // hidden. A fixed box takes the place of the computed one, and null removes it.
    bool getBoundingBoxMin(VORVector3* minimum, VORVector3* maximum) const;
    void setBoundingBoxMin(const VORVector3* minimum, const VORVector3* maximum);
    bool getBoundingSphereCenter(VORVector3* center, double* radius) const;
    HBRef<VORBoundingBox> getBoundingBox() const; // for scripts; null when there is none
    HBRef<VORBoundingSphere> getBoundingSphere() const;

    // Stored with the node in archives, not in COLLADA documents. Not part of transactions.
    HBRef<HBObject> attributeForKey(const HBRef<HBString>& key) const;
    void setAttribute(const VORBoxed& value, const HBRef<HBString>& key);

    // Key paths can begin with nodeNamed(x) and children[n].
    HBRef<HBObject> valueForKeyPath(const HBRef<HBString>& keyPath) const override;
    void setValueForKeyPath(const VORBoxed& value, const HBRef<HBString>& keyPath) override;
    VORAnimationTarget animationTargetForKeyPath(const HBRef<HBString>& keyPath) const override;

    HBRef<HBString> description() const override;
    void dump() const; // the tree, on standard output

protected:
    VORNode();
    ~VORNode();

    void copyTo(VORAnimatable* copy) const override;
    void syncPeerModel() override;
    void didChangeValueForKey(const HBString* key) override;

private:
    template <class Row> HBRef<typename Row::Object> attached(const Row& row) const;
    template <class Row> void attach(const Row& row, HBRef<typename Row::Object> object);
    template <class T> bool setPart(T* part, const T& value); // of the place; false if it is equal
    void updateParts() const;
    HCTransform3D localTransform() const; // into the parent's space: with the pivot
    std::vector<HBRef<VORNode>> copyChildren() const;
    void loadChildren() const;
    HBRef<VORScene> sceneOfRoot() const;
    void leavePlace();
    void becomeRootOf(VORScene* scene);
    void insert(const HBRef<VORNode>& child, int64_t index);
    void takeOver(const HBRef<VORNode>& child, int64_t index, const HBRef<VORNode>& replaced);
    HBRef<VORNode> parentToLeave();
    bool takeFrom(const HBRef<VORNode>& parent, const HBRef<VORNode>& child, int64_t index,
        const HBRef<VORNode>& replaced);
    bool takeOut(VORNode* child);
    HBRef<VORNode> copyTree() const;
    void copyAnimationsOfTreeTo(VORNode* copy) const;
    bool collectNodesPassingTest(
        const VORNodeTest& test, bool recursively, std::vector<HBRef<VORNode>>* found) const;
    HBRef<VORNode> nodeAtSpecialKey(const HBString* keyPath, HBRef<HBString>* rest) const;
    void dump(const std::string& indent) const;

    friend VORScene;
};

// Whether all that the object's node and those below it draw lies in front of the camera. What is
// behind its sides counts, too.
bool VORNodeCameraIsViewingTheObject(
    const HBRef<VORNode>& cameraNode, const HBRef<VORNode>& objectNode);
