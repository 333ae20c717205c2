#pragma once

#include "Host/Base/HBData.h"
#include "Host/Base/HBURL.h"

// Requests over the network, on the calling thread. Both give up after five seconds without a byte,
// and after half a minute in any case.

int32_t HBHTTPGetStatus(const HBURL* url); // without the body; 0 when there is no answer
HBRef<HBData> HBHTTPGet(const HBURL* url); // null unless the status is 200
