#pragma once

#include "ZandorKit/context/VORRendererOwner.h"

struct VOREventHandler;

typedef struct _GtkWidget GtkWidget;

extern VORClass kVORViewClass;

// Shows a scene in a window of GTK 4:
//
//   auto view = VORView::view();
//   view->setScene(scene);
//   gtk_window_set_child(window, view->widget());
//
// The widget keeps the view, so that a program may forget either. Only the functions that are about
// widgets and events belong to the main thread. All others can be called from any.
struct VORView : VORRendererOwner {
    static constexpr VORClass& kClass = kVORViewClass;

    // The options are those of renderers.
    static HBRef<VORView> view(const HBRef<HBDictionary>& options = nullptr);
    // The widget asks for the size of the frame.
    static HBRef<VORView> viewWithFrame(
        const HGRect& frame, const HBRef<HBDictionary>& options = nullptr);

    // Made when there is none, floating like every new widget. After its end the view can be shown
    // again, with another one.
    GtkWidget* widget();
    static HBRef<VORView> viewForWidget(GtkWidget* widget); // null for others

    // In points: within the parent widget, and from the view's own lower left corner.
    HGRect frame() const;
    HGRect bounds() const override;
    ZDRVector2 drawableSize() const; // in pixels
    bool hasFocus() const;           // of the keyboard

    void setPointOfView(const HBRef<VORNode>& node) override;
    void setPointOfView(const HBRef<VORNode>& node, bool animates);
    void switchToCameraNamed(const HBRef<HBString>& name);
    void switchToNextCamera();
    void setScene(const HBRef<VORScene>& scene) override;

    // The user turns, moves and zooms what is seen. The scene's own cameras stay where they are.
    bool allowsCameraControl() const;
    void setAllowsCameraControl(bool allows);
    void resetBrowseMode(); // forgets where the user has gone
    double zoomFactor() const;
    void setZoomFactor(double factor);
    void rotateOf(double degrees); // around the line of sight

    HBRef<VOREventHandler> eventHandler() const;
    void setEventHandler(const HBRef<VOREventHandler>& handler);
    void eventHandlerWantsRedraw(); // it has begun to move something

    HBRef<HBString> description() const override;

protected:
    friend struct VORViewReserved;
    VORView(const HGRect& frame, const HBRef<HBDictionary>& options);
    ~VORView();
};
