#pragma once

#include <fstream>
#include <malloc.h>
#include <unistd.h>

// How much memory the process has, without what can be given back. Always 0 with a sanitizer: those
// keep for a while what has been freed.
inline double megabytesInUse()
{
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    return 0;
#else
    malloc_trim(0);
    double pages = 0, resident = 0;
    std::ifstream("/proc/self/statm") >> pages >> resident;
    return resident * double(sysconf(_SC_PAGESIZE)) / 1e6;
#endif
}
