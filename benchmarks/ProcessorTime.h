#pragma once

#include <algorithm>
#include <cmath>
#include <ctime>

// Seconds that the calling thread has had a processor. Other programs on the machine hardly count.
inline double processorTime()
{
    timespec time;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return double(time.tv_sec) + double(time.tv_nsec) * 1e-9;
}

// The least of several rounds.
struct Fastest {
    double time = INFINITY;
    void add(double seconds) { time = std::min(time, seconds); }
};
