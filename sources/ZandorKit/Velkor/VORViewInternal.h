#pragma once

#include "ZandorKit/Velkor/VOREventHandler.h"
#include "ZandorKit/Velkor/VORView.h"
#include "ZandorKit/context/VORRendererOwnerInternal.h"

#include <gtk/gtk.h>

struct VORViewReserved : VORRendererOwnerReserved {
    using VORRendererOwnerReserved::VORRendererOwnerReserved;

    static VORViewReserved& of(VORView* view) { return view->state<VORViewReserved>(); }

    GtkWidget* widget = nullptr; // keeps the view, and says when it goes
    HBRef<VOREventHandler> eventHandler;

    HGSize naturalSize;

    // As GTK has laid the widget out; copied for other threads.
    HGRect frame;
    int32_t scale = 1;
};

// A new one, which keeps the view.
GtkWidget* VORViewWidgetCreate(const HBRef<VORView>& view);
