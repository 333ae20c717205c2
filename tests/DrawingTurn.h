#pragma once

#include <atomic>
#include <cstdint>

// Where several threads draw, each waits for its turn with a frame, and to make or drop a renderer:
// Mesa's software driver reads lists of contexts that other threads are freeing. What changes the
// scenes goes on meanwhile.
class DrawingTurn {
public:
    DrawingTurn()
    {
        const uint32_t own = taken++;
        for (uint32_t now = served; now != own; now = served)
            served.wait(now);
    }
    ~DrawingTurn()
    {
        served++;
        served.notify_all();
    }
    DrawingTurn(const DrawingTurn&) = delete;
    DrawingTurn& operator=(const DrawingTurn&) = delete;

private:
    static inline std::atomic<uint32_t> taken = 0, served = 0;
};
