#pragma once

#include "ZandorRuntime/Core/ZDRNode.h"

// What the files of the node share.

// The node's transform, or that of an ancestor, has changed.
void ZDRNodeTransformDidChange(ZDRNode* node);
// Until its constraints are applied again, as if they had brought it to this place in the world.
// False when its parent has no size.
bool ZDRNodeShowAt(ZDRNode* node, const ZDRMatrix4x4& place);
// The same below another parent, for a node that constraints have brought there. One that they have
// only turned keeps the place that it was given.
void ZDRNodeStayAt(ZDRNode* node, const ZDRMatrix4x4& seen);

// The node has got a skinner, or something that may hold one. So all above it may, too.
void ZDRNodeMarkSkinnerHolders(ZDRNode* node);

// The world opacity of the subtree must be computed anew. With a scene, each node that was up to
// date is announced to it.
void ZDRNodeMarkWorldOpacityDirty(ZDRNode* node, ZDRScene* scene = nullptr);

// The boxes of the node and its ancestors must be computed anew, with `includeLocal` also that of
// what the node itself draws.
void ZDRNodeMarkBoxesDirty(ZDRNode* node, bool includeLocal);

// Tells the scene that the visible nodes of the subtree appear, or disappear.
enum class ZDRNodeAppearance { Hidden, Shown, ShownAgain };
void ZDRNodeUpdateVisibility(ZDRNode* node, ZDRNodeAppearance appearance);

// What a parent and those above it make of all that is below them. When a node comes to another
// parent in its scene, `before` is what held below the first one.
struct ZDRNodeLook {
    bool isHidden, isOpaque;
};
ZDRNodeLook ZDRNodeGetLook(ZDRNode* parent);
void ZDRNodeLookDidChange(ZDRNode* node, const ZDRNodeLook& before);

// Whether the effect passes depend on the node.
bool ZDRNodeNeedsPasses(const ZDRNode* node);

// A node is in one scene at most, and leaves the one where it is, which goes on with an empty root
// if the node was that. 0 stands for none.
void ZDRNodeMoveToScene(ZDRNode* node, uint64_t sceneID);

// The node appears. Hands its constraints and image filters to the scene.
void ZDRNodeRegisterWithScene(ZDRNode* node, ZDRScene* scene);

inline void ZDRNodeSetFlag(ZDRNode* node, ZDRNodeFlag flag, bool on)
{
    node->flags = (node->flags & ~flag) | (on ? uint32_t(flag) : 0);
}

// Words of the class record.
void ZDRNodeResolveModelPath(HBObject* node, ZDRModelPath path, ZDRModelInfo* result);
bool ZDRNodeGetBoundingBox(
    HBObject* node, bool recursive, ZDRVector3* minimum, ZDRVector3* maximum);
bool ZDRNodeGetBoundingSphere(HBObject* node, bool recursive, ZDRSphere* sphere);
void ZDRNodeSetSceneID(HBObject* node, uint64_t sceneID, bool isIn);
HBObject* ZDRNodeSearchByID(HBObject* node, HBObject* identifier);
bool ZDRNodeInitWithPropertyList(
    HBObject* node, HBObject* list, HBDictionary* options, HBRef<HBError>* error);
HBRef<HBObject> ZDRNodeCopyPropertyList(
    HBObject* node, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>* error);
bool ZDRNodeFinalizeDeserialization(
    HBObject* node, ZDRLibrary* library, HBObject* list, HBRef<HBError>* error);
void ZDRNodeFillLibraryForSerialization(HBObject* node, ZDRLibrary* library, HBDictionary* options);
