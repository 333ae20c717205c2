#pragma once

#include "Host/Graphics/HGRect.h"
#include "ZandorKit/classes/VORObject.h"
#include "ZandorKit/context/VORSceneRenderer.h"

#include <memory>

struct HGColor;
struct VORRenderer;

// What a view and a layer have in common: a renderer of their own, which does what is asked of
// them. Places in the picture are measured as bounds() are, from its lower left corner: in points,
// not in pixels.
struct VORRendererOwner : VORObject, VORSceneRenderer {
    HBRef<VORScene> scene() const override;
    void setScene(const HBRef<VORScene>& scene) override;
    HBRef<VORNode> pointOfView() const override;
    void setPointOfView(const HBRef<VORNode>& node) override;
    virtual HBRef<HGColor> backgroundColor() const;
    virtual void setBackgroundColor(const HBRef<HGColor>& color);
    HBRef<VORSceneRendererDelegate> delegate() const override;
    void setDelegate(const HBRef<VORSceneRendererDelegate>& delegate) override;

    // The clock of the scene, in seconds, for this picture alone. While it plays, it runs up to the
    // scene's end time, which is 0 in a new scene, and there are frames also when nothing moves.
    double currentTime() const override;
    void setCurrentTime(double time) override;
    bool isPlaying() const override;
    void setPlaying(bool isPlaying) override;
    void play();
    void pause();
    void stop(); // back to the scene's start time
    bool loops() const override;
    void setLoops(bool loops) override;

    bool autoenablesDefaultLighting() const override;
    void setAutoenablesDefaultLighting(bool enables) override;
    bool enableSSAO() const;
    void setEnableSSAO(bool enable);
    // A picture that stands still gets smooth edges. Stays off where GL can't do it, and under the
    // preference VORDisableJittering.
    bool isJitteringEnabled() const override;
    void setJitteringEnabled(bool isEnabled) override;
    bool jitteringSupported() const; // true as long as there is no GL context to ask
    bool showsStatistics() const override;
    void setShowsStatistics(bool shows) override;
    uint32_t statisticsLevel() const;
    void setStatisticsLevel(uint32_t level);

    virtual HGRect bounds() const = 0;
    virtual ZDRVector2 drawableSize() const = 0; // in pixels
    // Asks for a frame. What changes in the scene does so by itself. Any thread may call it, also
    // inside a flush.
    void setNeedsDisplay();

    HBArrayOf<VORHitTestResult> hitTest(
        const ZDRVector2& point, const HBRef<HBDictionary>& options = nullptr) override;
    HBArrayOf<VORHitTestResult> hitTestWithSegmentFromPoint(const VORVector3& from,
        const VORVector3& to, const HBRef<HBDictionary>& options = nullptr); // in the world
    bool isNodeInsideFrustum(
        const HBRef<VORNode>& node, const HBRef<VORNode>& pointOfView = nullptr) override;
    VORVector3 projectPoint(const VORVector3& point) override;
    VORVector3 unprojectPoint(const VORVector3& point) override;
    void projectPoints(VORVector3* points, int64_t count); // in place
    bool prepareObject(
        const HBRef<VORAnimatable>& object, const std::function<bool()>& shouldAbort = {}) override;

    HBRef<HGLContext> context() const override;
    // Its copySnapshotWithSize() is a picture of what is shown, in any size, but not refined and
    // without statistics.
    HBRef<VORRenderer> renderer() const;
    void lock() override;
    void unlock() override;
    HBRef<HBObject> object() override { return this; }
    HBRef<HBString> description() const override;

protected:
    friend struct VORRendererOwnerReserved;
    explicit VORRendererOwner(std::unique_ptr<struct VORRendererOwnerReserved> reserved);
    ~VORRendererOwner();

    virtual HGRect frame() const { return bounds(); } // in what surrounds it
    ZDRVector2 size() const;
    void observeScene(const HBRef<VORScene>& scene); // and no other; frames follow its changes
};
