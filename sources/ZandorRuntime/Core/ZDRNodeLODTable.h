#pragma once

#include <cstdint>

// What culling reads to choose a node's level of detail. Threshold k decides between level k and
// level k + 1. Level 0 is drawn with the node's own span of renderer elements, level k > 0 with
// span k - 1 of this table.
//
//   | levels n: u16 | threshold type: u8 | 0: u8 | 0: u32 |  n x  | threshold: f32 | span: u64 |
//
// The spans are not aligned: copy them, don't point to them.
struct [[gnu::packed]] ZDRNodeLODLevel {
    float threshold;
    uint64_t span; // filled by the renderer element store, 0 until then
};

struct [[gnu::packed]] ZDRNodeLODTable {
    uint16_t levelCount;
    uint8_t thresholdType; // of the middle level: ZDRLODThresholdType
    uint8_t unused;
    uint32_t unusedToo;

    ZDRNodeLODLevel* levels() { return reinterpret_cast<ZDRNodeLODLevel*>(this + 1); }
    const ZDRNodeLODLevel* levels() const
    {
        return reinterpret_cast<const ZDRNodeLODLevel*>(this + 1);
    }
};

static_assert(sizeof(ZDRNodeLODTable) == 8 && sizeof(ZDRNodeLODLevel) == 12);
