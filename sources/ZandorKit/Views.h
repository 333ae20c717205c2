#pragma once

// For programs with windows of GTK 4. It brings all that ZandorKit/Vorlane.h has, and nothing of
// GTK.

#include "ZandorKit/Velkor/Tools/VORMonitor.h"
#include "ZandorKit/Velkor/VORCameraControlEventHandler.h"
#include "ZandorKit/Velkor/VOREventHandler.h"
#include "ZandorKit/Velkor/VORLayerPaintable.h"
#include "ZandorKit/Velkor/VORView.h"
#include "ZandorKit/Vorlane.h"
