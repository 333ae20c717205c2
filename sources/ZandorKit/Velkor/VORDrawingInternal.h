#pragma once

#include "Host/Base/HBLock.h"
#include "ZandorKit/Velkor/VORSurfaceInternal.h"
#include "ZandorKit/Velkor/VORToolkitGLInternal.h"
#include "ZandorRuntime/Math/ZDRVector2.h"

#include <atomic>
#include <cmath>
#include <condition_variable>
#include <functional>
#include <thread>

struct VORRendererFrame;
struct VORRendererOwner;
struct VORRendererOwnerReserved;
struct ZDREngineContext;

extern HBClass kVORDrawingClass;

// Draws a view or layer on a thread of its own, so that slow frames hold up nobody's events. The
// thread rests when nothing moves, and refines the picture when it has stood still for a while.
//
// Whoever wants a frame only leaves a mark for the thread, under a leaf lock, and never waits.
struct VORDrawing : HBObject {
    static constexpr HBClass& kClass = kVORDrawingClass;

    // What shows the pictures. Its functions are called on the main thread, until stop().
    struct Screen {
        std::function<void(GdkTexture*)> show; // not kept; the bottom row first
        // Call tick() at each refresh of the display from now on, as long as that answers true.
        // Without this function frames come every 1/60 s, and only finished refinements are shown.
        std::function<void()> follow;
    };

    static HBRef<VORDrawing> start(VORRendererOwner* owner, const VORToolkitGL& gl, Screen screen);
    // Waits for the frame in work, unless that is what stops it.
    void stop();

    void requestFrame();
    void setVisible(bool isVisible); // else animations go on without pictures
    void didResize();
    bool tick(double refreshInterval);
    void drawFrame(); // at once, on this thread
    // Between two frames, with the locks of one and GL current.
    void useEngine(const std::function<void(ZDREngineContext*)>& use);

protected:
    VORDrawing(VORRendererOwner* owner, const VORToolkitGL& gl, Screen screen);

private:
    struct Locks;
    struct Running;
    using Clock = double; // seconds on that of HBClockNow

    void run();
    void endAtExit();
    Clock nextFrameTime() const;
    void beginFrame(); // with the mutex
    void plan(Clock nextFrame);
    void resume();
    void followDisplay();
    bool hasEnded();

    void evaluate();
    VORRendererFrame render(const ZDRVector2& size);
    VORPicture copyPicture();

    double quietPeriod() const;
    void requestRefinement(bool isStill);
    void refine();
    void drawPass(int32_t pass);
    bool isInterrupted();

    void show(VORPicture picture);
    void showPicture();

    VORRendererOwner* const owner; // keeps whoever keeps this
    VORRendererOwnerReserved& own;
    const HBRef<HGLContext> context;
    const bool isSoftware;
    const Screen screen;
    std::unique_ptr<VORSurface> surface;
    std::thread thread;
    std::atomic<bool> hasDrawn = false;

    HBMutex mutex{"drawing thread"};
    std::condition_variable_any wake;
    bool ends = false;
    bool isOver = false;
    bool isVisible = false;
    bool isWanted = false;       // a frame has been asked for
    int32_t waitingUsers = 0;    // of the engine; the next frame or pass comes after them
    bool follows = false;        // there is a frame for each refresh of the display
    bool hasTicked = false;      // and now is one
    Clock resumeTime = INFINITY; // it follows again by itself
    Clock lastFrameTime = 0;
    Clock resizeTime = 0;
    double refreshInterval = 1.0 / 60;
    VORPicture finished; // and not shown yet

    // When the picture has stood still for a while, it is drawn again, pass by pass.
    Clock quietTime = INFINITY; // the end of the quiet period; 0 between passes
    bool isRefinementRequested = false;
    int32_t nextPass = 0;
};
