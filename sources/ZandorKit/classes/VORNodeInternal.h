#pragma once

#include "ZandorKit/classes/VORCamera.h"
#include "ZandorKit/classes/VORConstraint.h"
#include "ZandorKit/classes/VOREntityInternal.h"
#include "ZandorKit/classes/VORGeometry.h"
#include "ZandorKit/classes/VORLight.h"
#include "ZandorKit/classes/VORMorpher.h"
#include "ZandorKit/classes/VORNode.h"
#include "ZandorKit/classes/VORSkinner.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Engine/ZDRRendererDelegate.h"

#include <memory>

// What the commands of a node are numbered by; those of plain values stand in its table.
enum VORNodeCommand : uint32_t {
    kVORNodeAppendChild = 0, // the child, which comes last
    kVORNodeSetPosition = 1,
    kVORNodeSetRotation = 2,
    kVORNodeSetQuaternion = 3,
    kVORNodeSetScale = 4,
    kVORNodeSetPivot = 5,
    kVORNodeSetLight = 9,
    kVORNodeSetCamera = 10,
    kVORNodeSetSkinner = 11,
    kVORNodeSetMorph = 12,
    kVORNodeSetGeometry = 13,
    kVORNodeSetConstraints = 14,
    kVORNodeInsertChild = 15,  // the child, and the one before it unless it is the first
    kVORNodeReplaceChild = 16, // the old one, the new one
    kVORNodeRemoveChild = 17,
    kVORNodeSetRendererDelegate = 18,
    kVORNodeFlatten = 19, // the node whose tree is merged, the geometry that becomes the result
    kVORNodeSetFilters = 20,
    kVORNodeSetBoundingBox = 21,
    kVORNodeSetFilterValue = 22, // for the key path "filters.name.key"
    kVORNodeLostChild = 23,      // to another parent; its scene hears of it, which may be another
};

// What "filters.name.key" leads to. Without a type it leads nowhere.
struct VORFilterValue {
    VORFilterValue(HBObject* filters, const HBString* keyPath);

    HBRef<HBObject> filter;
    HBRef<HBString> key;
    ZDRBaseType type = kZDRBaseTypeNone;
};

// An apply function. The arguments are runtime objects and values, except for children: their
// public objects stay known until the runtime's tree is as they say.
bool VORNodeApplyCommand(
    HBObject* node, uint64_t commandID, HBObject* arguments, HBString* keyPath, double duration);

struct VORNodeReserved : VOREntityReserved {
    // The place in two forms. Setters write one, getters make the other when it is asked for.
    VORVector3 position;
    VORVector4 rotation;
    VORVector3 scale{1, 1, 1};
    HCTransform3D transform = kHCTransform3DIdentity;
    bool partsAreValid = false;
    bool transformIsValid = true;
    bool transformIsShown = false; // with its shear, as the runtime node had it from the start
    std::unique_ptr<HCTransform3D> pivot; // null: the identity

    bool isHidden = false;
    // What the runtime node had from before is fetched when it is asked for.
    bool childrenAreLoaded = false;
    bool geometryIsLoaded = false;
    bool lightIsLoaded = false;
    bool cameraIsLoaded = false;
    bool skinnerIsLoaded = false;
    bool morpherIsLoaded = false;
    float opacity = 1;
    int32_t renderingOrder = 0;

    HBRef<ZDRNode> parent; // also while it has no public object
    std::vector<HBRef<VORNode>> children;
    HBArrayOf<VORNode> childList; // the children as they are given, or null until that is needed
    HBWeak<VORScene> sceneAsRoot; // the last one that has taken the node as its root

    HBRef<VORGeometry> geometry;
    HBRef<VORLight> light;
    HBRef<VORCamera> camera;
    HBRef<VORSkinner> skinner;
    HBRef<VORMorpher> morpher;
    HBArrayOf<VORConstraint> constraints;
    HBArrayOf<HBObject> filters;
    HBWeak<VORNodeRendererDelegate> rendererDelegate;
    HBRef<ZDRRendererDelegate> rendererRecord; // what the runtime knows of it

    struct Box {
        VORVector3 minimum, maximum;
    };
    std::unique_ptr<Box> fixedBox; // null when there is none

    HBRef<VORNode> presentation; // null until it is asked for
};
