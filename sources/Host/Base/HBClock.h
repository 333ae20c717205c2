#pragma once

// Seconds on the one monotonic clock that transactions, animations, renderers, layers and timers
// share. Same epoch as GLib's and GTK's monotonic time.
double HBClockNow();
