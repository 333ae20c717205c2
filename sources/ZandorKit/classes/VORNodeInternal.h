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

struct VORNodeReserved : VOREntityReserved {
    // The place in two forms. Setters write one, getters make the other when it is asked for.
    VORVector3 position;
    VORVector4 rotation;
    VORVector3 scale{1, 1, 1};
    HCTransform3D transform = kHCTransform3DIdentity;
    bool partsAreValid = false;
    bool transformIsValid = true;
    std::unique_ptr<HCTransform3D> pivot; // null: the identity

    bool isHidden = false;
    // An attachment that the runtime node had from before is fetched when it is asked for.
    bool geometryIsLoaded = false;
    bool lightIsLoaded = false;
    bool cameraIsLoaded = false;
    bool skinnerIsLoaded = false;
    bool morpherIsLoaded = false;
    float opacity = 1;
    int32_t renderingOrder = 0;

    HBRef<ZDRNode> parent;                                 // also while it has no public object
    std::unique_ptr<std::vector<HBRef<VORNode>>> children; // null until they are asked for

    HBRef<VORGeometry> geometry;
    HBRef<VORLight> light;
    HBRef<VORCamera> camera;
    HBRef<VORSkinner> skinner;
    HBRef<VORMorpher> morpher;
    HBArrayOf<VORConstraint> constraints;
    HBArrayOf<HBObject> filters;
    HBWeak<VORNodeRendererDelegate> rendererDelegate;

    struct Box {
        VORVector3 minimum, maximum;
    };
    std::unique_ptr<Box> fixedBox; // null when there is none

    HBRef<VORNode> presentation; // null until it is asked for
};
