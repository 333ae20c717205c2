#pragma once

#include "ZandorKit/context/VORLayer.h"
#include "ZandorKit/materials/VORProceduralContents.h"

struct ZDRImageProxy;

// What makes the runtime show the contents. All slots that show them have the same one.
HBRef<ZDRImageProxy> VORImageProxyForContents(const HBRef<VORProceduralContents>& contents);
HBRef<ZDRImageProxy> VORImageProxyForLayer(const HBRef<VORLayer>& layer);
