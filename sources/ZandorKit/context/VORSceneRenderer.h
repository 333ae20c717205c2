#pragma once

#include "Host/Base/HBArrayOf.h"
#include "Host/Base/HBDictionary.h"
#include "ZandorKit/utils/VORTypes.h"
#include "ZandorRuntime/Math/ZDRVector2.h"

#include <functional>

struct HGLContext;
struct VORAnimatable;
struct VORHitTestResult;
struct VORNode;
struct VORScene;
struct VORSceneRenderer;

extern HBClass kVORSceneRendererDelegateClass;

// Hears when the scene is drawn, on the thread that draws it. The scene is locked meanwhile, and GL
// calls go into the picture: the first function draws below the scene, and what it leaves set in GL
// counts for that. The second one draws over it, with the scene's depths.
//
// Effects come later: they blur and darken what is drawn here, too. "subsampling" draws at twice
// the size, which GL's viewport tells. What must stay sharp is drawn after the frame.
struct VORSceneRendererDelegate : HBObject {
    static constexpr HBClass& kClass = kVORSceneRendererDelegateClass;
    virtual void rendererWillRenderScene(VORSceneRenderer&, const HBRef<VORScene>&, double) { }
    virtual void rendererDidRenderScene(
        VORSceneRenderer& renderer, const HBRef<VORScene>& scene, double time)
    {
        (void)renderer, (void)scene, (void)time;
    }
};

// What shows a scene: a renderer, a view or a layer. It has no data, so that a class which derives
// from one of a toolkit can be one, too. Any thread may call it.
//
// Points of the picture are measured from its lower left corner: in its pixels, but for those of
// views and layers (VORRendererOwner.h).
struct VORSceneRenderer {
    // What lies under a point, nearest first. Exactly on an edge between triangles it is a result
    // for each of them. The options are those of VORNode.h. Null when nothing is shown.
    virtual HBArrayOf<VORHitTestResult> hitTest(
        const ZDRVector2& point, const HBRef<HBDictionary>& options = nullptr) = 0;
    // Whether a part of the node's box can be seen; by default from the present point of view.
    virtual bool isNodeInsideFrustum(
        const HBRef<VORNode>& node, const HBRef<VORNode>& pointOfView = nullptr) = 0;
    // Between the world and the picture, where z goes from 0 at the near plane to 1 at the far one.
    virtual VORVector3 projectPoint(const VORVector3& point) = 0;
    virtual VORVector3 unprojectPoint(const VORVector3& point) = 0;
    // Uploads what a scene, node, geometry or material needs, so that its first frame has only the
    // GLSL to compile. The block is asked now and then, and ends the work with true. False when it
    // isn't done.
    virtual bool prepareObject(
        const HBRef<VORAnimatable>& object, const std::function<bool()>& shouldAbort = {}) = 0;

    // The clock of the scene, in seconds.
    virtual double currentTime() const = 0;
    virtual void setCurrentTime(double time) = 0; // with the next flush, in single precision
    virtual HBRef<VORSceneRendererDelegate> delegate() const = 0; // not kept
    virtual void setDelegate(const HBRef<VORSceneRendererDelegate>& delegate) = 0;
    virtual bool isPlaying() const = 0; // the clock advances with each frame
    virtual void setPlaying(bool isPlaying) = 0;
    virtual bool loops() const = 0; // from the scene's end time to its start; true
    virtual void setLoops(bool loops) = 0;

    // A node with a camera or a light. Within a transaction the view moves there. Before the first
    // frame it may be null, unless it was set. In a scene without cameras the library makes one,
    // which fits the first frame with anything in it. Set null to fit it anew.
    virtual HBRef<VORNode> pointOfView() const = 0;
    virtual void setPointOfView(const HBRef<VORNode>& node) = 0;
    virtual bool autoenablesDefaultLighting() const = 0; // without lights but ambient ones
    virtual void setAutoenablesDefaultLighting(bool enables) = 0;
    virtual bool isJitteringEnabled() const = 0; // smooth edges, by the mean of many pictures
    virtual void setJitteringEnabled(bool isEnabled) = 0;
    virtual bool showsStatistics() const = 0;
    virtual void setShowsStatistics(bool shows) = 0;
    virtual HBRef<HGLContext> context() const = 0;

    virtual HBRef<VORScene> scene() const = 0;
    virtual void setScene(const HBRef<VORScene>& scene) = 0;
    // For several changes that belong in one frame. Frames and other threads wait meanwhile.
    virtual void lock() = 0;
    virtual void unlock() = 0;

    virtual HBRef<HBObject> object() = 0; // the object that this is

protected:
    ~VORSceneRenderer() = default;
};
