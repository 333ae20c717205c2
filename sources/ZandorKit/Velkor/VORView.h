#pragma once

#include "Host/GL/HGLPixelFormat.h"
#include "ZandorKit/context/VORRendererOwner.h"

struct VOREventHandler;

typedef struct _GtkWidget GtkWidget;

extern VORClass kVORViewClass;

// An option of a new view: an HGLPixelFormat.
extern HBString* const VORViewPixelFormatKey;

// Shows a scene in a window of GTK 4:
//
//   auto view = VORView::view();
//   view->setScene(scene);
//   gtk_window_set_child(window, view->widget());
//
// GTK's interface files can name it, too: <object class="VORView">, with the properties "path" or
// "url" of a file, "background-color", and switches such as "allows-camera-control".
//
// The widget keeps the view, so that a program may forget either. Frames are drawn on a thread of
// the view's own, when something moves or has changed. Its delegate is called there, and must not
// wait for the main thread, which waits for the last frame when the window closes.
//
// Functions that are about widgets and events belong to the main thread. All others can be called
// from any.
struct VORView : VORRendererOwner {
    static constexpr VORClass& kClass = kVORViewClass;

    // The options are those of renderers, and the one above.
    static HBRef<VORView> view(const HBRef<HBDictionary>& options = nullptr);
    // The widget asks for the size of the frame, and may get less. A scrolled list gives it nothing
    // unless gtk_widget_set_size_request() demands it.
    static HBRef<VORView> viewWithFrame(
        const HGRect& frame, const HBRef<HBDictionary>& options = nullptr);

    // Made when there is none, floating like every new widget. After its end the view can be shown
    // again, with another one.
    GtkWidget* widget();
    static HBRef<VORView> viewForWidget(GtkWidget* widget); // null for others

    // In points: within the parent widget, and from the view's own lower left corner.
    HGRect frame() const override;
    HGRect bounds() const override;
    ZDRVector2 drawableSize() const override;
    bool hasFocus() const; // of the keyboard

    // Scene and background change with the next flush.
    HBRef<VORScene> scene() const override;
    void setScene(const HBRef<VORScene>& scene) override;
    HBRef<HGColor> backgroundColor() const override; // white; what lies below may shine through
    void setBackgroundColor(const HBRef<HGColor>& color) override;
    bool isOpaque() const;
    bool clearViewportWhenDrawing() const; // true; false: each frame is drawn over the last one
    void setClearViewportWhenDrawing(bool clears);

    void setPointOfView(const HBRef<VORNode>& node) override;
    void setPointOfView(const HBRef<VORNode>& node, bool animates);
    void switchToCameraNamed(const HBRef<HBString>& name);
    void switchToNextCamera();
    // Near and far planes are fitted to what is in view, as VORCamera says.
    bool autoAdjustCamera() const;
    void setAutoAdjustCamera(bool adjusts);

    // The user turns, moves and zooms what is seen. The scene's own cameras stay where they are.
    // The horizon may tilt, unless this keeps it level:
    //   HBCast<VORCameraControlEventHandler>(view->eventHandler())->setGimbalLockMode(true);
    bool allowsCameraControl() const;
    void setAllowsCameraControl(bool allows);
    void resetBrowseMode(); // forgets where the user has gone
    double zoomFactor() const;
    void setZoomFactor(double factor);
    void rotateOf(double degrees); // around the line of sight

    HBRef<VOREventHandler> eventHandler() const;
    void setEventHandler(const HBRef<VOREventHandler>& handler);
    void eventHandlerWantsRedraw(); // it has begun to move something

    void drawRect(); // a frame, at once, on this thread
    // Saves a picture of what hit tests find on the desktop, with the nodes' boxes. With Shift held
    // it has their faces, and with Control what a front view of the whole scene meets.
    void testHitTest();

    bool asychronousLoading() const { return false; } // not offered
    void setAsynchronousLoading(bool) { }

    // The GL context that frames are drawn in. It is made when the main thread first needs it, and
    // shares with GTK's where there is a graphics card.
    HBRef<HGLContext> openGLContext() const;
    void setOpenGLContext(const HBRef<HGLContext>& context);
    void clearGLContext(); // the next frame has a new one
    HBRef<HGLContext> context() const override { return openGLContext(); }
    HBRef<HGLPixelFormat> pixelFormat() const;
    void setPixelFormat(const HBRef<HGLPixelFormat>& format);
    static HBRef<HGLPixelFormat> defaultPixelFormat();
    bool wantsMultisampling() const; // without a format of its own
    void setWantsMultisampling(bool wants);
    // With fewer samples where GL has no more. Null, after a warning, without GL.
    static HBRef<HGLPixelFormat> defaultPixelFormatWithSampleCount(int32_t count);
    // "rendererGL2" or, with a context of the core profile, "rendererGL3".
    HBRef<HBString> rendererID() const;
    void setRendererID(const HBRef<HBString>& identifier);

    void lock() override;
    void unlock() override;

protected:
    friend struct VORViewReserved;
    VORView(const HGRect& frame, const HBRef<HBDictionary>& options);
    ~VORView();
};
