#pragma once

#include "Host/Base/HBString.h"

// The one center of the process. Names compare by value. An object is only an address: it is
// compared, never retained or followed, and may be dying.
struct HBNotificationCenter;

using HBNotificationCallback = void (*)(HBNotificationCenter* center, HBObject* observer,
    HBString* name, const void* object, HBObject* payload);

// The center as callbacks get it.
HBNotificationCenter* HBNotificationCenterShared();

// The observer is not kept by the registration, but held during each call. An object of null stands
// for any.
void HBNotificationAddObserver(
    HBObject* observer, HBNotificationCallback callback, HBString* name, const void* object);

// Null as name or object stands for all. Removing what is not there does nothing.
void HBNotificationRemoveObserver(HBObject* observer, HBString* name, const void* object);

// Calls the observers on this thread, in order of registration, with no lock held. One that is
// removed meanwhile is not called any more, one that is added from the next post on.
void HBNotificationPost(HBString* name, const void* object, HBObject* payload = nullptr);
