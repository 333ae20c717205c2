#pragma once

#include "Host/Base/HBLock.h"
#include "ZandorKit/classes/VORObjectInternal.h"
#include "ZandorKit/context/VORRendererOwner.h"

// Posted by a view or layer, as the object, when it wants to be drawn. Whoever draws it listens.
extern HBString* const kVORNeedsDisplayNotification;

struct VORRendererOwnerReserved : VORObjectReserved {
    explicit VORRendererOwnerReserved(const HBRef<HBDictionary>& options = nullptr);

    const HBRef<VORRenderer> renderer;
    // Hears the renderer, and tells the delegate that the view or layer draws.
    HBRef<struct VORRendererListener> listener;

    HBMutex fieldsMutex{"settings of a view"};
    HBWeak<VORSceneRendererDelegate> delegate;
};
