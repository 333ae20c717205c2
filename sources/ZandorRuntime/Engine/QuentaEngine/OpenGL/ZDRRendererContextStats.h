#pragma once

#include <cstddef>
#include <cstdint>

inline constexpr int32_t kZDRFrameTimeHistoryLength = 60;

// What a renderer context has done and holds. The statistics overlay shares this layout. Times are
// in seconds, memory in bytes.
struct ZDRRendererContextStats {
    // Since the last reset.
    uint32_t verticesProcessed, primitivesProcessed, drawCount;
    uint32_t drawStep; // elements drawn so far
    uint32_t frameCount;
    uint32_t fboSwitches, vboSwitches;
    uint32_t attSwitches, attEnabling; // vertex attributes
    uint32_t iboSwitches, vaoSwitches, prgSwitches, texSwitches;
    uint32_t rssSwitches; // render states
    uint32_t getCount;    // questions to GL
    uint32_t uniformFloatSent, uniformIntSent, uniformVector2Sent, uniformVector3Sent;
    uint32_t uniformVector4Sent, uniformMatrix4Sent;
    uint32_t vboUploaded, iboUploaded, texUploaded; // bytes, after creation
    double cpuTime, cstrTime, animTime, syncTime, cullTime, sortTime, glFlushTime;
    double waitDisplayLinkTime;

    double lastDisplayLinkTime;

    // What is alive.
    uint32_t prgCount, texCount, fboCount, vboCount, rboCount, iboCount, vaoCount;
    uint32_t fboMemory; // with the textures and renderbuffers of render targets
    uint32_t rboMemory, vboMemory, iboMemory, texMemory;
    uint32_t backBufferMemory, depthBuffersMemory;

    // Computed by a copy, over the ring of frame times.
    double frmAvgTime, frmMinTime, frmMaxTime;
    double frameTimeHistory[kZDRFrameTimeHistoryLength];
    uint32_t frameTimeCurrentIndex;

    double startTime;     // of the last reset
    double lastFrameTime; // when the last frame was finished
};
static_assert(sizeof(ZDRRendererContextStats) == 752);
static_assert(offsetof(ZDRRendererContextStats, cpuTime) == 96);
static_assert(offsetof(ZDRRendererContextStats, lastDisplayLinkTime) == 160);
static_assert(offsetof(ZDRRendererContextStats, startTime) == 736);
