#pragma once

#include "Host/Base/HBLock.h"
#include "ZandorKit/classes/VORObjectInternal.h"
#include "ZandorKit/context/VORRendererInternal.h"
#include "ZandorKit/context/VORRendererOwner.h"

// A view that has given way to somebody who has its scene. A movie takes that again a moment later,
// so the view would come too late each time.
class VORWaitingView {
public:
    VORWaitingView();
    ~VORWaitingView(); // when it has drawn
    VORWaitingView(const VORWaitingView&) = delete;
    VORWaitingView& operator=(const VORWaitingView&) = delete;

    // For those who take a scene again and again: returns when none waits, or after a while.
    static void letAllDraw();
};

// Posted by a view or layer, as the object, when it wants to be drawn. Whoever draws it listens.
extern HBString* const kVORNeedsDisplayNotification;

struct VORRendererOwnerReserved : VORObjectReserved {
    explicit VORRendererOwnerReserved(const HBRef<HBDictionary>& options = nullptr);

    static VORRendererOwnerReserved& of(VORRendererOwner* owner)
    {
        return owner->state<VORRendererOwnerReserved>();
    }

    // Around each frame, on the thread that draws it, with the owner locked.
    virtual void willDraw() { }
    virtual void didDraw() { }
    virtual bool wantsRedraw() { return false; } // frames go on
    // With the renderer and the flush lock, too.
    virtual VORRendererFrame draw(HGLContext* context);
    // Into the framebuffer of another renderer, which follows this one.
    virtual VORRendererFrame drawWith(VORRendererReserved& other, const ZDRVector2& size)
    {
        return other.drawOffscreen(size);
    }

    const HBRef<VORRenderer> renderer;
    // Hears the renderer, and tells the delegate that the view or layer draws.
    HBRef<struct VORRendererListener> listener;

    HBMutex fieldsMutex{"settings of a view"};
    HBWeak<VORSceneRendererDelegate> delegate;
    std::atomic<bool> clearsViewport = true; // before each frame
    std::atomic<bool> canRefine = true;      // as far as GL has been asked
};
