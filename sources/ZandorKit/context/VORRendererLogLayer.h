#pragma once

#include "Host/Base/HBLock.h"
#include "Host/Base/HBString.h"
#include "Host/Graphics/HGRect.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContextStats.h"

struct HGBitmap;
struct ZDREngineContext;
struct ZDRFXRenderPass;
struct ZDRRendererContext;
struct ZDRTexture;

extern HBClass kVORRendererLogLayerClass;

enum class VORRendererLogButton : uint8_t { None, Expand, Options };

// The statistics over each frame: a line at its lower edge with frames a second, draws, primitives
// and vertices, and seven more above it once it is expanded. VORRenderer::setShowsStatistics makes
// one. Its numbers change once a second.
struct VORRendererLogLayer : HBObject {
    static constexpr HBClass& kClass = kVORRendererLogLayerClass;

    uint32_t logLevel() const; // 0 none, 1 a line, 2 all
    void setLogLevel(uint32_t level);
    void setScale(double pixelsPerPoint); // 1 at first

    // For whoever has the mouse. Places are in pixels from the lower left corner of the frame.
    VORRendererLogButton buttonAtPoint(HGPoint place) const;
    void setHighlighted(VORRendererLogButton button); // the pressed one, or none
    void expand();                                    // or collapse, within a quarter of a second

    // The figures of all frames since the last ones.
    ZDRRendererContextStats stats() const;
    void setStats(const ZDRRendererContextStats& stats);

    // Around a frame, on the thread that draws, with the renderer locked. The second one draws over
    // what is in the viewport.
    void frameWillDraw(ZDREngineContext* context);
    void frameDidDraw(ZDREngineContext* context);
    bool isSliding() const; // then the next frame is due at once

    // What it shows over a frame of that width in pixels.
    HBRef<HGBitmap> copyBitmap(double width) const;

protected:
    ~VORRendererLogLayer();

private:
    struct Look { // all that the bitmap depends on
        ZDRRendererContextStats stats{};
        double scale = 1;
        uint32_t level = 0;
        VORRendererLogButton highlighted = VORRendererLogButton::None;
        uint64_t version = 1;
    };
    template <class Change> void change(Change&& change);
    Look look() const;
    double bottom() const; // of the bitmap, in pixels, below 0 while it isn't expanded
    void refresh(ZDREngineContext* context, double now);
    void updateTexture(ZDREngineContext* context);
    void deleteTexture();

    mutable HBMutex mutex{"statistics overlay"};
    Look current;
    double slideStart = -1; // when it was expanded or collapsed

    // Only for the thread that draws.
    double redrawTime = 0, width = 0, lastFrameTime = 0;
    double frameTimes[kZDRFrameTimeHistoryLength] = {};
    uint64_t frameCount = 0, drawnVersion = 0;
    HBRef<ZDRRendererContext> renderer; // whose texture it is
    HBRef<ZDRFXRenderPass> pass;
    HBRef<ZDRTexture> texture;
};

// "1.23K", "1.5MB".
HBRef<HBString> VORStringForCount(uint64_t count);
HBRef<HBString> VORStringForMemSize(uint64_t bytes);
