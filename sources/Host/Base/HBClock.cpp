#include "Host/Base/HBClock.h"

#include <glib.h>

double HBClockNow()
{
    return double(g_get_monotonic_time()) / 1e6;
}
