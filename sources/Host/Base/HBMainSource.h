#pragma once

#include <cstdint>

struct _GSource;

// Lets the main loop work off a list of the caller's.
class HBMainSource {
public:
    static constexpr int64_t kNow = 0, kNever = INT64_MAX;

    // nextTime says when function has to be called: microseconds on the monotonic clock.
    HBMainSource(int64_t (*nextTime)(), void (*function)());
    void timeChanged() const; // from any thread

private:
    _GSource* source;
};
