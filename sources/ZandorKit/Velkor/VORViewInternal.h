#pragma once

#include "ZandorKit/Velkor/VORDrawingInternal.h"
#include "ZandorKit/Velkor/VOREventHandler.h"
#include "ZandorKit/Velkor/VORView.h"
#include "ZandorKit/context/VORRendererOwnerInternal.h"

#include <gtk/gtk.h>

enum : uint32_t {
    kVORViewCommandScene = 0,
    kVORViewCommandBackgroundColor = 1,
};

struct VORViewReserved : VORRendererOwnerReserved {
    using VORRendererOwnerReserved::VORRendererOwnerReserved;

    static VORViewReserved& of(VORView* view) { return view->state<VORViewReserved>(); }

    HBRecursiveMutex mutex{"view", HBLockPlace::View};

    // Of the main thread.
    GtkWidget* widget = nullptr; // keeps the view, and says when it goes
    HGSize naturalSize;

    // Guarded by fieldsMutex, like those of the base.
    HBRef<VOREventHandler> eventHandler;
    HBRef<VORScene> scene; // as set; the renderer gets it with a flush
    HBRef<HGColor> backgroundColor;
    HBRef<HGLPixelFormat> pixelFormat; // null: the default one
    VORToolkitGL gl;
    HBRef<VORDrawing> drawing; // while the widget is in a window
    HGRect frame;              // as GTK has laid the widget out; copied for other threads
    int32_t scale = 1;

    std::atomic<bool> wantsMultisampling = true;

    template <class T> T read(T VORViewReserved::*field)
    {
        std::lock_guard lock(fieldsMutex);
        return this->*field;
    }
    // What was there goes after the lock.
    template <class T> T exchange(T VORViewReserved::*field, T value)
    {
        std::lock_guard lock(fieldsMutex);
        std::swap(this->*field, value);
        return value;
    }

    // Changes that reach the renderer with a flush.
    static bool apply(HBObject* object, uint64_t commandID, HBObject* arguments, HBString* keyPath,
        double duration);

    void willDraw() override;
    void didDraw() override;
    bool wantsRedraw() override;
};

// A new one, which keeps the view.
GtkWidget* VORViewWidgetCreate(const HBRef<VORView>& view);
// Draws on with the view's present GL context.
void VORViewWidgetRestart(GtkWidget* widget);
// For tools: between two frames, with GL current. Nothing happens while the view isn't shown.
void VORViewUseEngine(VORView* view, const std::function<void(ZDREngineContext*)>& use);
// Tells the view's event handler what mouse, wheel, fingers and focus do in the widget.
void VORViewObserveEvents(GtkWidget* widget);
