/*
 * Measures frames and sums up the figures of a context. A reset starts the clock, finishing a
 * frame stores its times, and copying works out the shortest, longest and average frame before it
 * resets for the next round.
 */
#include "Host/Base/HBClock.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>
#include <cfloat>
#include <cstring>
#include <numeric>

void ZDRRendererContextResetStats(ZDRRendererContext* context)
{
    // Clears only what is declared before lastDisplayLinkTime, so the order of the fields in the
    // struct decides what survives a reset.
    std::memset(&context->stats, 0, offsetof(ZDRRendererContextStats, lastDisplayLinkTime));
    context->stats.startTime = HBClockNow();
}

void ZDRRendererContextFinishStats(ZDRRendererContext* context)
{
    ZDRRendererContextStats& stats = context->stats;
    double now = HBClockNow();
    stats.cpuTime = now - stats.startTime;
    // Measured from the end of the previous frame, so it includes time spent outside the renderer,
    // unlike cpuTime, which runs from the last reset.
    stats.frameTimeHistory[stats.frameTimeCurrentIndex] = now - stats.lastFrameTime;
    stats.lastFrameTime = now;
    // Wraps to 0 after the last slot, so the newest time replaces the oldest.
    stats.frameTimeCurrentIndex = (stats.frameTimeCurrentIndex + 1) % kZDRFrameTimeHistoryLength;
    stats.frameCount++;
}

void ZDRRendererContextCopyStats(ZDRRendererContext* context, ZDRRendererContextStats* copy)
{
    ZDRRendererContextStats& stats = context->stats;
    auto [shortest, longest] = std::ranges::minmax(stats.frameTimeHistory);
    stats.frmMinTime = std::min<double>(shortest, FLT_MAX);
    stats.frmMaxTime = std::max<double>(longest, FLT_MIN);
    stats.frmAvgTime =
        std::accumulate(std::begin(stats.frameTimeHistory), std::end(stats.frameTimeHistory), 0.0)
        / kZDRFrameTimeHistoryLength;
    // Copied before the reset, which would clear the counters. With a null copy the figures are
    // still reset.
    if (copy)
        *copy = stats;
    ZDRRendererContextResetStats(context);
}

void ZDRRendererContextLogStats(const ZDRRendererContext* context)
{
    const ZDRRendererContextStats& stats = context->stats;
    ZDRLogWarn("FPS:%f FrameTime:%f (%f/%f)", 1 / stats.frmAvgTime, stats.frmAvgTime,
        stats.frmMinTime, stats.frmMaxTime);
    ZDRLogWarn("DC:%d (V:%d P:%d) Sw VBO:%d IBO:%d FBO:%d", stats.drawCount,
        stats.verticesProcessed, stats.primitivesProcessed, stats.vboSwitches, stats.iboSwitches,
        stats.fboSwitches);
}

// Cut to 32 bits, as the overlay shows it.
static uint32_t bufferMemory(uint32_t bytesPerPixel, double width, double height)
{
    // The product is a double and is converted by way of 64 bits, as a direct cast is undefined
    // beyond 32. At 4 bytes, 1920 by 1080 gives 8294400, while 40000 by 40000 gives 6400000000 and
    // wraps to 2105032704.
    return uint32_t(uint64_t(int64_t(bytesPerPixel * width * height)));
}

void ZDRRenderContextSetBackBufferSize(ZDRRendererContext* context, double width, double height)
{
    context->backBufferWidth = width;
    context->backBufferHeight = height;
    // Replaces the earlier figures, so repeated resizing does not add up.
    context->stats.backBufferMemory = bufferMemory(context->backBufferBytesPerPixel, width, height);
    context->stats.depthBuffersMemory =
        bufferMemory(context->depthBufferBytesPerPixel, width, height);
}
