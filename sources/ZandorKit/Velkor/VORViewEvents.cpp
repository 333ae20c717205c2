/*
 * Turns what GTK's gestures and controllers report into calls of the view's event handler.
 * VORViewObserveEvents() attaches them to a widget, and their callbacks share one Gestures record,
 * which lives as long as the widget. Each callback builds an event in the view's coordinates and
 * sends it; the handler's answer decides whether a gesture is claimed or left to other widgets. A
 * press on a button of the statistics is kept from the handler and followed here until its
 * release. When two fingers begin to zoom, a running drag is cancelled first.
 */
#include "Host/Base/HBClock.h"
#include "ZandorKit/Velkor/Tools/VORRendererOptionsPanelInternal.h"
#include "ZandorKit/Velkor/VORViewInternal.h"

#include <cmath>
#include <numbers>
#include <vector>

// GTK's gestures and controllers, as events of ours. The three gestures are one group: a finger
// that drags may become one of two that zoom and turn.
namespace {

// A press is either on a button of the statistics or a drag for the handler, never both.
struct Gestures {
    bool isDragging = false;
    VORRendererLogButton pressed = VORRendererLogButton::None; // of the statistics
    // Since two fingers have touched. GTK tells the sum, and handlers hear of the last change.
    double scale = 1;
    double angle = 0; // in radians, clockwise
    HGPoint pointer;  // events of the wheel don't say where it was turned
};

} // namespace

using Message = bool (VOREventHandler::*)(const VOREvent&);

static bool send(GtkWidget* widget, Message message, const VOREvent& event)
{
    // False without a handler, so that the event counts as unwanted.
    auto handler = VORView::viewForWidget(widget)->eventHandler();
    return handler && (handler.get()->*message)(event);
}

// GTK counts from above.
static VOREvent makeEvent(GtkEventController* controller, double x, double y)
{
    GtkWidget* widget = gtk_event_controller_get_widget(controller);
    GdkModifierType state = gtk_event_controller_get_current_event_state(controller);
    // In a widget 200 high, a y of 50 from above becomes 150 from below. The time is that of our
    // own clock, not the one GTK's event carries.
    VOREvent event{.location = {x, gtk_widget_get_height(widget) - y}, .time = HBClockNow()};
    for (auto [mask, modifier] :
        {std::pair(GDK_SHIFT_MASK, kVOREventShift), std::pair(GDK_ALT_MASK, kVOREventAlt),
            std::pair(GDK_CONTROL_MASK, kVOREventControl)}) {
        if (state & mask)
            event.modifiers |= modifier;
    }
    return event;
}

// What nobody wants goes to the widgets around.
static void settle(GtkGesture* gesture, bool isHandled)
{
    gtk_gesture_set_state(
        gesture, isHandled ? GTK_EVENT_SEQUENCE_CLAIMED : GTK_EVENT_SEQUENCE_DENIED);
}

// Mouse, or one finger

static VOREvent makeDragEvent(GtkGestureDrag* drag, double offsetX, double offsetY)
{
    double x = 0, y = 0;
    // GTK reports a drag as an offset from its start, and handlers want a place: a start at (40,
    // 30) and an offset of (5, -10) give (45, 20), still from above. makeEvent() then turns y
    // around.
    gtk_gesture_drag_get_start_point(drag, &x, &y);
    VOREvent event = makeEvent(GTK_EVENT_CONTROLLER(drag), x + offsetX, y + offsetY);
    // The middle button acts like a drag with Alt held, for handlers that only look at modifiers.
    if (gtk_gesture_single_get_current_button(GTK_GESTURE_SINGLE(drag)) == GDK_BUTTON_MIDDLE)
        event.modifiers |= kVOREventAlt;
    return event;
}

static HBRef<VORRendererLogLayer> statisticsOf(const HBRef<VORView>& view)
{
    return VORRendererReserved::of(view->renderer()).read(&VORRendererReserved::logLayer);
}

static VORRendererLogButton buttonAt(GtkWidget* widget, const VOREvent& event)
{
    auto statistics = statisticsOf(VORView::viewForWidget(widget));
    int scale = gtk_widget_get_scale_factor(widget);
    // The layer is asked in pixels, while events are in points: with a scale of 2, (10, 15) is
    // looked up at (20, 30).
    return statistics
        ? statistics->buttonAtPoint({event.location.x * scale, event.location.y * scale})
        : VORRendererLogButton::None;
}

static void highlight(GtkWidget* widget, VORRendererLogButton button)
{
    auto view = VORView::viewForWidget(widget);
    if (auto statistics = statisticsOf(view))
        statistics->setHighlighted(button);
    // The layer is part of the drawn frame, so its new look needs another one.
    view->setNeedsDisplay();
}

static void release(GtkWidget* widget, VORRendererLogButton button)
{
    auto view = VORView::viewForWidget(widget);
    auto statistics = statisticsOf(view);
    if (button == VORRendererLogButton::Expand && statistics)
        statistics->expand();
    // The panel may be null, also for the Options button, and then nothing opens.
    auto panel = button == VORRendererLogButton::Options
        ? VORRendererOptionsPanel::rendererOptionsPanelForView(view)
        : nullptr;
    if (panel)
        panel->open();
    view->setNeedsDisplay();
}

// The pages around it mustn't scroll now: the view would move below the mouse, which is a drag.
// They may leave their window while others hear of the focus.
static void takeFocus(GtkWidget* widget)
{
    std::vector<GtkViewport*> pages;
    for (GtkWidget* around = widget; around; around = gtk_widget_get_parent(around)) {
        // Only pages that do scroll to the focus are noted, so that those where it was off are
        // still off at the end. The references keep them alive while the focus moves.
        if (GTK_IS_VIEWPORT(around) && gtk_viewport_get_scroll_to_focus(GTK_VIEWPORT(around)))
            pages.push_back(GTK_VIEWPORT(g_object_ref(around)));
    }
    for (GtkViewport* page : pages)
        gtk_viewport_set_scroll_to_focus(page, false);
    gtk_widget_grab_focus(widget);
    for (GtkViewport* page : pages) {
        gtk_viewport_set_scroll_to_focus(page, true);
        g_object_unref(page);
    }
}

static void beginDrag(GtkGestureDrag* drag, double, double, Gestures* gestures)
{
    GtkWidget* widget = gtk_event_controller_get_widget(GTK_EVENT_CONTROLLER(drag));
    takeFocus(widget);
    guint button = gtk_gesture_single_get_current_button(GTK_GESTURE_SINGLE(drag));
    // A button number of 0 is treated like the primary one. Other buttons can't press those of the
    // statistics.
    gestures->pressed = button == GDK_BUTTON_PRIMARY || !button
        ? buttonAt(widget, makeDragEvent(drag, 0, 0))
        : VORRendererLogButton::None;
    if (gestures->pressed != VORRendererLogButton::None) {
        highlight(widget, gestures->pressed);
        // The handler hears nothing of this press, and as isDragging stays false, nothing of its
        // movement or end.
        return settle(GTK_GESTURE(drag), true);
    }
    // The secondary button is above the middle one, so it is refused without asking the handler
    // and remains free for the widgets around, such as for a menu.
    gestures->isDragging = button <= GDK_BUTTON_MIDDLE
        && send(widget, &VOREventHandler::mouseDown, makeDragEvent(drag, 0, 0));
    settle(GTK_GESTURE(drag), gestures->isDragging);
}

static void updateDrag(GtkGestureDrag* drag, double x, double y, Gestures* gestures)
{
    GtkWidget* widget = gtk_event_controller_get_widget(GTK_EVENT_CONTROLLER(drag));
    if (gestures->pressed != VORRendererLogButton::None) {
        // The light goes out when the pointer leaves the button and comes back with it, as only a
        // release on the button counts.
        bool isInside = buttonAt(widget, makeDragEvent(drag, x, y)) == gestures->pressed;
        highlight(widget, isInside ? gestures->pressed : VORRendererLogButton::None);
    }
    if (gestures->isDragging)
        send(widget, &VOREventHandler::mouseDragged, makeDragEvent(drag, x, y));
}

static void cancelDrag(GtkWidget* widget, Gestures* gestures)
{
    auto handler = VORView::viewForWidget(widget)->eventHandler();
    // The mark is cleared even without a handler, so that one drag is cancelled once and gets no
    // mouseUp afterwards.
    if (std::exchange(gestures->isDragging, false) && handler)
        handler->mouseCancelled();
}

// A second finger ends it, too, or whatever takes the mouse away.
static void endDrag(GtkGestureDrag* drag, double x, double y, Gestures* gestures)
{
    auto controller = GTK_EVENT_CONTROLLER(drag);
    GtkWidget* widget = gtk_event_controller_get_widget(controller);
    GdkEvent* cause = gtk_event_controller_get_current_event(controller);
    // GTK ends a drag for other reasons as well. Only a released button or a lifted finger
    // completes it; with another event, or none, it is a cancellation.
    bool isReleased = cause
        && (gdk_event_get_event_type(cause) == GDK_BUTTON_RELEASE
            || gdk_event_get_event_type(cause) == GDK_TOUCH_END);
    auto pressed = std::exchange(gestures->pressed, VORRendererLogButton::None);
    if (pressed != VORRendererLogButton::None) {
        highlight(widget, VORRendererLogButton::None);
        // Pressing one button and letting go on another, or beside it, does nothing.
        if (isReleased && buttonAt(widget, makeDragEvent(drag, x, y)) == pressed)
            release(widget, pressed);
    }
    // Must come before the test of isDragging below: it clears the mark, so that a handler gets
    // either mouseCancelled or mouseUp, not both.
    if (!isReleased)
        cancelDrag(widget, gestures);
    if (std::exchange(gestures->isDragging, false))
        send(widget, &VOREventHandler::mouseUp, makeDragEvent(drag, x, y));
}

// Two fingers

static void beginFingers(GtkGesture* gesture, GdkEventSequence*, Gestures* gestures)
{
    // The first finger may have begun a drag already. Its handler must hear of the end before the
    // zoom starts.
    cancelDrag(gtk_event_controller_get_widget(GTK_EVENT_CONTROLLER(gesture)), gestures);
    gestures->scale = 1;
    // Only the zoom gesture is connected to this function, but it resets the angle for rotate(),
    // too.
    gestures->angle = 0;
}

static VOREvent makeFingerEvent(GtkGesture* gesture)
{
    double x = 0, y = 0;
    // Zooming and turning happen around the middle between the fingers.
    gtk_gesture_get_bounding_box_center(gesture, &x, &y);
    return makeEvent(GTK_EVENT_CONTROLLER(gesture), x, y);
}

static void magnify(GtkGesture* gesture, double scale, Gestures* gestures)
{
    VOREvent event = makeFingerEvent(gesture);
    // GTK's scale counts from the start of the gesture. If it goes from 1 to 1.5 and then 1.8, the
    // handler gets 0.5 and 0.2, the growth of each step.
    event.magnification = scale / std::exchange(gestures->scale, scale) - 1;
    GtkWidget* widget = gtk_event_controller_get_widget(GTK_EVENT_CONTROLLER(gesture));
    settle(gesture, send(widget, &VOREventHandler::magnifyWithEvent, event));
}

static void rotate(GtkGesture* gesture, double, double angle, Gestures* gestures)
{
    VOREvent event = makeFingerEvent(gesture);
    double change = angle - std::exchange(gestures->angle, angle);
    // The remainder takes the short way round: from 6.2 to 0.1 radians is a change of about 0.18,
    // not -6.1. The sign turns as well, since handlers count counterclockwise, so they get about
    // -10.5 degrees.
    event.rotation = -std::remainder(change, 2 * std::numbers::pi) * 180 / std::numbers::pi;
    GtkWidget* widget = gtk_event_controller_get_widget(GTK_EVENT_CONTROLLER(gesture));
    settle(gesture, send(widget, &VOREventHandler::rotateWithEvent, event));
}

// Wheel

static void movePointer(GtkEventController*, double x, double y, Gestures* gestures)
{
    // Kept as GTK gives it, from above; scroll() has it turned around by makeEvent().
    gestures->pointer = {x, y};
}

static gboolean scroll(GtkEventController* controller, double x, double y, Gestures* gestures)
{
    static constexpr double kWheelStep = 10;
    GtkWidget* widget = gtk_event_controller_get_widget(controller);
    auto unit = gtk_event_controller_scroll_get_unit(GTK_EVENT_CONTROLLER_SCROLL(controller));
    // A wheel counts in notches, which are made 10 long, while other devices already give lengths.
    // One notch down has a y of 1 and arrives as a deltaY of -10.
    double length = unit == GDK_SCROLL_UNIT_WHEEL ? kWheelStep : 1;
    VOREvent event = makeEvent(controller, gestures->pointer.x, gestures->pointer.y);
    event.deltaX = -x * length;
    event.deltaY = -y * length;
    // False lets GTK offer the event to the widgets around, so a page can scroll when the handler
    // doesn't want it.
    return send(widget, &VOREventHandler::scrollWheel, event);
}

// Focus

template <void (VOREventHandler::*message)()>
static void changeFocus(GtkEventController* controller, void*)
{
    auto view = VORView::viewForWidget(gtk_event_controller_get_widget(controller));
    if (auto handler = view->eventHandler())
        (handler.get()->*message)();
    // Drawn again even without a handler.
    view->setNeedsDisplay();
}

static void connect(void* controller, const char* signal, GCallback function, Gestures* gestures)
{
    g_signal_connect(controller, signal, function, gestures);
}

void VORViewObserveEvents(GtkWidget* widget)
{
    auto gestures = new Gestures;
    // The widget owns the record and frees it at its end. The controllers only borrow the pointer.
    g_object_set_data_full(G_OBJECT(widget), "vorlane-gestures", gestures,
        [](void* gestures) { delete static_cast<Gestures*>(gestures); });

    GtkGesture* drag = gtk_gesture_drag_new();
    gtk_gesture_single_set_button(GTK_GESTURE_SINGLE(drag), 0); // any
    connect(drag, "drag-begin", G_CALLBACK(beginDrag), gestures);
    connect(drag, "drag-update", G_CALLBACK(updateDrag), gestures);
    connect(drag, "drag-end", G_CALLBACK(endDrag), gestures);
    GtkGesture* zoom = gtk_gesture_zoom_new();
    connect(zoom, "begin", G_CALLBACK(beginFingers), gestures);
    connect(zoom, "scale-changed", G_CALLBACK(magnify), gestures);
    GtkGesture* turn = gtk_gesture_rotate_new();
    connect(turn, "angle-changed", G_CALLBACK(rotate), gestures);
    GtkEventController* pointer = gtk_event_controller_motion_new();
    // Entering counts, too, so that a wheel turned before any movement already has a place.
    connect(pointer, "enter", G_CALLBACK(movePointer), gestures);
    connect(pointer, "motion", G_CALLBACK(movePointer), gestures);
    GtkEventController* wheel =
        gtk_event_controller_scroll_new(GTK_EVENT_CONTROLLER_SCROLL_BOTH_AXES);
    connect(wheel, "scroll", G_CALLBACK(scroll), gestures);
    GtkEventController* focus = gtk_event_controller_focus_new();
    connect(
        focus, "enter", G_CALLBACK(changeFocus<&VOREventHandler::becomeFirstResponder>), gestures);
    connect(
        focus, "leave", G_CALLBACK(changeFocus<&VOREventHandler::resignFirstResponder>), gestures);

    // The widget takes over the controllers, so nothing is released here.
    for (GtkEventController* controller : {GTK_EVENT_CONTROLLER(drag), GTK_EVENT_CONTROLLER(zoom),
             GTK_EVENT_CONTROLLER(turn), pointer, wheel, focus})
        gtk_widget_add_controller(widget, controller);
    // GTK groups only gestures that are on the same widget already, so this has to follow the
    // loop. In a group, claiming or denying a finger holds for all three.
    gtk_gesture_group(drag, zoom);
    gtk_gesture_group(drag, turn);
    // Without this, takeFocus() couldn't give the widget the focus.
    gtk_widget_set_focusable(widget, true);
}
