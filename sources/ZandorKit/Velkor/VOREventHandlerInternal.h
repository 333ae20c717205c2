#pragma once

#include "Host/Base/HBLock.h"
#include "ZandorKit/Velkor/VOREventHandler.h"
#include "ZandorKit/classes/VORObjectInternal.h"

struct VOREventHandlerReserved : VORObjectReserved {
    // Set on the main thread, and read on the one that draws.
    mutable HBMutex mutex{"event handler"};
    HBWeak<VORView> view;
};
