#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <thread>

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

// For half a second two threads draw, in turns, and `change` is called again and again.
template <class Renderer, class Change>
void changeWhileDrawn(const Renderer (&renderers)[2], Change&& change)
{
    std::atomic<bool> isOver = false;
    auto draw = [&](int index) {
        while (!isOver) {
            DrawingTurn turn;
            renderers[index]->render();
        }
    };
    std::thread first(draw, 0), second(draw, 1);
    auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(500);
    while (std::chrono::steady_clock::now() < end)
        change();
    isOver = true;
    first.join();
    second.join();
}
