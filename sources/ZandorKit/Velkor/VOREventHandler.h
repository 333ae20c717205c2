#pragma once

#include "ZandorKit/Velkor/VOREvent.h"
#include "ZandorKit/classes/VORObject.h"

struct VORView;

extern VORClass kVOREventHandlerClass;

// Decides what mouse, wheel and fingers do in a view. This one does nothing, and keeps the events
// from the widgets around the view. One that pushes what is clicked, and turns the camera
// elsewhere:
//
//   struct Pusher : VORCameraControlEventHandler {
//       bool mouseDown(const VOREvent& event) override
//       {
//           auto hits = view()->hitTest({event.location.x, event.location.y});
//           if (hits.isEmpty())
//               return VORCameraControlEventHandler::mouseDown(event);
//           push(hits.at(0)->node());
//           return true;
//       }
//   };
//   view->setEventHandler(HBCreate<Pusher>());
//
// Events come on the main thread. What is about frames comes on the thread that draws, while the
// view is locked.
struct VOREventHandler : VORObject {
    static constexpr VORClass& kClass = kVOREventHandlerClass;

    static HBRef<VOREventHandler> eventHandler();

    HBRef<VORView> view() const; // not kept
    virtual void setView(const HBRef<VORView>& view);

    // The view has the focus of the keyboard, and loses it.
    virtual void becomeFirstResponder() { }
    virtual void resignFirstResponder() { }

    // False: the event is for somebody else. With mouseDown this holds for the whole drag, with the
    // first event of two fingers for the whole gesture.
    virtual bool mouseDown(const VOREvent&) { return true; }
    virtual bool mouseDragged(const VOREvent&) { return true; }
    virtual bool mouseUp(const VOREvent&) { return true; }
    virtual bool scrollWheel(const VOREvent&) { return true; }
    virtual bool magnifyWithEvent(const VOREvent&) { return true; }
    virtual bool rotateWithEvent(const VOREvent&) { return true; }
    // A second finger has ended the drag. No mouseUp follows.
    virtual void mouseCancelled() { }

    // The view gets another scene or point of view.
    virtual void sceneWillChange() { }
    virtual void sceneDidChange() { }
    virtual void cameraWillChange() { }
    virtual void cameraDidChange() { }

    virtual void viewWillDraw() { }
    virtual void viewDidDraw() { }
    virtual bool wantsRedraw() { return false; } // frames go on

    // What the view's functions of these names do.
    virtual double zoomFactor() const { return 1; }
    virtual void setZoomFactor(double) { }
    virtual void rotateOf(double degrees) { (void)degrees; }

protected:
    VOREventHandler();
    explicit VOREventHandler(std::unique_ptr<struct VOREventHandlerReserved> reserved);
    ~VOREventHandler();
};
