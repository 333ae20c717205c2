#pragma once

#include "Host/GL/HGLPixelFormat.h"
#include "ZandorKit/classes/VORObject.h"
#include "ZandorKit/context/VORSceneRenderer.h"
#include "ZandorRuntime/Math/ZDRColor4.h"

#include <functional>

struct HGColor;
struct HGImage;
struct VORMaterial;
struct VORProgram;
struct ZDREngineAdaptor;
struct ZDREngineContext;

extern VORClass kVORRendererClass;

// Options of a new renderer. The first two are booleans.
extern HBString* const VORRendererEnableDefaultLightKey;
extern HBString* const VORRendererEnableDefaultCameraKey; // true unless it is false
extern HBString* const VORRendererIDKey;
extern HBString* const VORRendererOffscreenSampleCount; // a number: samples of each pixel
// Effects, as booleans under these names: "fs-blur" lets what is nearly white glow, "fs-motionblur"
// leaves trails, "SSAO" darkens corners as far as half a unit, whatever the size of the scene,
// "SMAA" smooths edges without refining, and "subsampling" draws at twice the size where there are
// samples. Depth of field belongs to the camera (VORCamera::setFocalBlurRadius), blurred nodes have
// filters (HFFilter).

// Draws a scene, without a window or into the framebuffer of the application:
//
//   auto renderer = VORRenderer::offscreenRendererWithSize({640, 360});
//   renderer->setScene(scene);
//   auto picture = renderer->copySnapshotWithSize({640, 360});
//
// Each frame shows what has been committed up to now. Frames are drawn on the thread that asks for
// them. Whoever holds the lock of a scene asks for none. Without a graphics card, threads that draw
// at the same time need one lock of the application around their frames: Mesa's driver can crash.
// Rarely, Mesa 22.3 also damages the memory of a program that draws on one thread. With
// LP_NUM_THREADS=0 in the environment it doesn't, but draws large pictures more slowly.
// A program that forks does so before it draws. In the child Mesa's driver hangs, and the library's
// threads are not there.
struct VORRenderer : VORObject, VORSceneRenderer {
    static constexpr VORClass& kClass = kVORRendererClass;

    // For a GL context of the application: HGLContextWrapCurrent().
    static HBRef<VORRenderer> rendererWithContext(
        const HBRef<HGLContext>& context, const HBRef<HBDictionary>& options = nullptr);
    // With a framebuffer of its own, as large as the largest picture that will be asked for. It is
    // in the given GL context or in a new one of the legacy profile. A core one is
    // HGLContextCreate(HGLPixelFormatChoose(kHGLProfile3_2Core, 24, 8, 0)).
    static HBRef<VORRenderer> offscreenRendererWithSize(const ZDRVector2& size,
        const HBRef<HGLContext>& context = nullptr, const HBRef<HBDictionary>& options = nullptr);

    // A frame of this moment, or of a given one on the clock of HBClockNow. Without a framebuffer
    // of its own it goes into the one that is bound, in the viewport that is set, and all else that
    // the application has set in GL counts, too, such as masks and the stencil test. Afterwards no
    // GL program is bound, and in the core profile buffers, depth test, culling and blending are as
    // the frame left them.
    // With shadows, depth of field or an effect, the scene covers what was there and leaves no
    // depths. What belongs among its things is drawn by the delegate.
    // Movements begin at HBClockNow, whatever time is given. A game that pauses, or has steps of
    // its own, sets currentTime instead, and its animations have usesSceneTimeBase.
    void render();
    void renderAtTime(double systemTime);
    // The same without a look at what has been committed.
    void drawInGLContext(const HBRef<HGLContext>& context);
    // A frame with a transparent background, in that size. With depth of field the background is
    // opaque black. Its pixels have blue first. Beyond a framebuffer of its own it stays empty,
    // after an error line. Null, after another one, when it can't be drawn.
    HBRef<HGImage> copySnapshotWithSize(const ZDRVector2& size);
    // Within a frame: a tree of the scene that is drawn, once more.
    void renderNode(const HBRef<VORNode>& node, const HBRef<HBDictionary>& options = nullptr);

    HBRef<VORScene> scene() const override;
    void setScene(const HBRef<VORScene>& scene) override;
    HBRef<VORSceneRendererDelegate> delegate() const override;
    void setDelegate(const HBRef<VORSceneRendererDelegate>& delegate) override;
    HBRef<HGLContext> context() const override;
    void setContext(const HBRef<HGLContext>& context);

    HBRef<VORNode> pointOfView() const override;
    void setPointOfView(const HBRef<VORNode>& node) override;
    bool autoenablesDefaultLighting() const override;
    void setAutoenablesDefaultLighting(bool enables) override;
    // Near and far planes are fitted to what is in view, as VORCamera says.
    bool autoAdjustCamera() const;
    void setAutoAdjustCamera(bool adjusts);
    bool isJitteringEnabled() const override;
    void setJitteringEnabled(bool isEnabled) override;
    bool enableSSAO() const;
    void setEnableSSAO(bool enable); // with the next flush
    // What views and layers clear with. Snapshots are transparent all the same.
    HBRef<HGColor> backgroundColor() const;
    void setBackgroundColor(const HBRef<HGColor>& color);
    ZDRColor4 backgroundColorComponents() const; // multiplied by alpha; all 0 for null

    // Time. While it plays, each frame advances the scene's clock by what has passed since the last
    // one, times the scene's playback speed, up to the scene's end time. That is 0 in a new scene:
    // its clock stands still until it is set.
    double currentTime() const override;
    void setCurrentTime(double time) override;
    bool isPlaying() const override;
    void setPlaying(bool isPlaying) override;
    void play();
    void pause();
    void stop(); // back to the scene's start time
    bool loops() const override;
    void setLoops(bool loops) override;
    double systemTime() const;       // of the last frame
    void setSystemTime(double time); // of all frames from now on, until render() is called
    bool frozen() const;             // both clocks stand still
    void setFrozen(bool isFrozen);

    // When the next frame is due, on the clock of HBClockNow: infinite when nothing moves.
    double nextFrameTime() const;
    void setNextFrameTime(double time);
    bool needsRepetitiveRedraw() const; // something moves, or the scene plays
    // What a node would be drawn with. Null when the engine has no program for it.
    HBRef<VORProgram> programWithNode(
        const HBRef<VORNode>& node, const HBRef<VORMaterial>& material);
    // A frame without a picture: animations go on.
    void evaluateAnimationsAtSystemTime(double time);

    // In the picture of the last frame, or in one of another size.
    HBArrayOf<VORHitTestResult> hitTest(
        const ZDRVector2& point, const HBRef<HBDictionary>& options = nullptr) override;
    HBArrayOf<VORHitTestResult> hitTest(const ZDRVector2& point, const ZDRVector2& viewport,
        const HBRef<HBDictionary>& options = nullptr);
    HBArrayOf<VORHitTestResult> hitTestWithSegmentFromPoint(const VORVector3& from,
        const VORVector3& to, const HBRef<HBDictionary>& options = nullptr); // in the world
    bool isNodeInsideFrustum(
        const HBRef<VORNode>& node, const HBRef<VORNode>& pointOfView = nullptr) override;
    bool isNodeInsideFrustum(
        const HBRef<VORNode>& node, const HBRef<VORNode>& pointOfView, const ZDRVector2& viewport);
    VORVector3 projectPoint(const VORVector3& point) override;
    VORVector3 projectPoint(const VORVector3& point, const ZDRVector2& viewport);
    VORVector3 unprojectPoint(const VORVector3& point) override;
    VORVector3 unprojectPoint(const VORVector3& point, const ZDRVector2& viewport);
    void projectPoints(VORVector3* points, int64_t count, const ZDRVector2& viewport); // in place

    bool prepareObject(
        const HBRef<VORAnimatable>& object, const std::function<bool()>& shouldAbort = {}) override;

    bool showsStatistics() const override;
    void setShowsStatistics(bool shows) override;
    uint32_t statisticsLevel() const;
    void setStatisticsLevel(uint32_t level); // 1: a line over each frame; 2: all

    ZDRVector2 rendererSize() const; // of what it draws into, for statistics
    void setRendererSize(const ZDRVector2& size);
    ZDRVector2 offscreenBufferSize() const; // 0 without a framebuffer of its own
    uint32_t offscreenTextureID() const;    // GL's name of the texture with the last frame, or 0
    HBRef<HGLPixelFormat> copyPixelFormat() const;

    // Shows what another one shows, as it does.
    void setupSettingsWithRenderer(const VORRenderer& other);

    // Frames are drawn between these, and what belongs together is set.
    void lock() override;
    void unlock() override;

    HBRef<ZDREngineAdaptor> engine() const;
    void setEngine(const HBRef<ZDREngineAdaptor>& engine);
    HBRef<ZDREngineContext> engineContext() const;

    HBRef<HBObject> object() override { return this; }
    HBRef<HBObject> coreObject() const override; // the engine
    HBRef<HBString> description() const override;

protected:
    friend struct VORRendererReserved;
    VORRenderer(const HBRef<HBDictionary>& options, bool isPrivate);
    ~VORRenderer();
};
