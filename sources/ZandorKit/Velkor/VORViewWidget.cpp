/*
 * Shows a view in a GTK 4 widget and offers the view's settings as GObject properties. Realizing
 * the widget starts a VORDrawing, which hands finished pictures to show; snapshot then paints the
 * latest one, and tick drives the drawing for as long as it asks for more. Layout and scale
 * changes go through updateSize into the view's reserved state, from which the drawing and other
 * threads read them. The widget owns a reference to the view and the view points back without one,
 * until dispose parts them.
 */
#include "Host/Base/HBQueue.h"
#include "ZandorKit/Velkor/VORSourcePropertiesInternal.h"
#include "ZandorKit/Velkor/VORViewInternal.h"

#include <functional>

// The widget of a view. One that an interface file makes has its own.
struct VORViewWidget {
    // Has to come first, as GObject treats a pointer to the instance as one to its base. GObject
    // fills the rest with zeroes and runs no C++ constructors or destructors, hence the explicit
    // cleanup in unrealize, dispose and finalize.
    GtkWidget parent;
    VORView* view;       // kept; null until it is needed
    GdkTexture* picture; // the last frame, with the bottom row first
    guint tickID;        // 0: nobody follows the display
    VORSourceProperties source;
};

extern "C" GType vor_view_get_type();

struct VORViewWidgetClass {
    GtkWidgetClass parent;
};

static GtkWidgetClass* parentClass;

static VORViewWidget* cast(void* widget)
{
    return static_cast<VORViewWidget*>(widget);
}

static void observeSwitches(VORView* view);
static void updateSize(GtkWidget* widget);

// The leaked reference belongs to the widget until dispose adopts it again. The pointer back is a
// plain one, so the two don't keep each other alive. To be called only while the widget has no
// view, since an earlier one would not be released.
static void connect(VORViewWidget* widget, HBRef<VORView> view)
{
    VORViewReserved::of(view).widget = &widget->parent;
    observeSwitches(view);
    widget->view = view.leak();
}

// A widget from an interface file has nobody to give it a view, so the first call that needs one
// makes it. VORViewWidgetCreate connects the given view right after construction, and then it is
// found here.
static VORView* viewOf(void* widget)
{
    if (!cast(widget)->view)
        connect(cast(widget), VORView::view());
    return cast(widget)->view;
}

static VORViewReserved& stateOf(GtkWidget* widget)
{
    return VORViewReserved::of(viewOf(widget));
}

// Pictures

static void show(VORViewWidget* widget, GdkTexture* picture)
{
    // Takes a reference to the new picture and drops the one to the last.
    g_set_object(&widget->picture, picture);
    gtk_widget_queue_draw(&widget->parent);
}

static void snapshot(GtkWidget* widget, GtkSnapshot* snapshot)
{
    auto width = float(gtk_widget_get_width(widget));
    auto height = float(gtk_widget_get_height(widget));
    graphene_rect_t area = GRAPHENE_RECT_INIT(0, 0, width, height);
    // The background colour only fills the time until the first picture, and again after unrealize
    // has dropped it. Without either, nothing is painted.
    if (GdkTexture* picture = cast(widget)->picture) {
        VORAppendPicture(snapshot, picture, width, height);
    } else if (auto color = viewOf(widget)->backgroundColor()) {
        GdkRGBA background{color->red, color->green, color->blue, color->alpha};
        gtk_snapshot_append_color(snapshot, &background, &area);
    }
}

// Frames

static gboolean tick(GtkWidget* widget, GdkFrameClock* clock, void*)
{
    gint64 interval = 0, presentation = 0; // in microseconds
    gdk_frame_clock_get_refresh_info(clock, 0, &interval, &presentation);
    auto drawing = stateOf(widget).read(&VORViewReserved::drawing);
    // The drawing gets the refresh interval in seconds: 16667 microseconds become about 0.0167.
    if (drawing && drawing->tick(double(interval) / 1e6))
        return G_SOURCE_CONTINUE;
    // Must be cleared along with the removal. Otherwise follow would take the callback for a live
    // one and never add another, and the picture would stand still.
    cast(widget)->tickID = 0;
    return G_SOURCE_REMOVE;
}

static void follow(VORViewWidget* widget)
{
    if (!widget->tickID)
        widget->tickID = gtk_widget_add_tick_callback(&widget->parent, tick, nullptr, nullptr);
}

static void startDrawing(VORViewWidget* widget)
{
    VORView* view = viewOf(widget);
    // Without a context the widget stays without a drawing until it is realized again or
    // VORViewWidgetRestart is called.
    if (!view->openGLContext())
        return;
    auto& own = stateOf(&widget->parent);
    // Both functions hold a plain pointer to the widget, so the drawing has to be stopped before
    // the widget goes. unrealize sees to that.
    VORDrawing::Screen screen{
        [=](GdkTexture* picture) { show(widget, picture); }, [=] { follow(widget); }};
    auto drawing = VORDrawing::start(view, own.read(&VORViewReserved::gl), screen);
    // After a restart the widget may be mapped already, and no call of map would follow to say so.
    // During realize it isn't mapped yet, and map tells the drawing later.
    drawing->setVisible(gtk_widget_get_mapped(&widget->parent));
    // A drawing that was still here would be let go without being stopped, so stopDrawing has to
    // come before a second start.
    own.exchange(&VORViewReserved::drawing, drawing);
}

static void stopDrawing(VORViewWidget* widget)
{
    // The field is emptied first, so nobody who reads it finds a drawing that is being stopped.
    if (auto drawing = stateOf(&widget->parent).exchange(&VORViewReserved::drawing, {}))
        drawing->stop();
}

void VORViewWidgetRestart(GtkWidget* widget)
{
    stopDrawing(cast(widget));
    // An unrealized widget needs nothing now; realize will start its drawing with the new context.
    if (gtk_widget_get_realized(widget))
        startDrawing(cast(widget));
}

static void realize(GtkWidget* widget)
{
    parentClass->realize(widget);
    updateSize(widget); // none before the first layout: a frame would only be stretched then
    startDrawing(cast(widget));
}

// The reverse of realize: the drawing stops and the picture goes while the widget is still
// realized, and the base ends that state last.
static void unrealize(GtkWidget* widget)
{
    stopDrawing(cast(widget));
    g_clear_object(&cast(widget)->picture);
    parentClass->unrealize(widget);
}

static void setVisible(GtkWidget* widget, bool isVisible)
{
    if (auto drawing = stateOf(widget).read(&VORViewReserved::drawing))
        drawing->setVisible(isVisible);
}

static void map(GtkWidget* widget)
{
    parentClass->map(widget);
    setVisible(widget, true);
}

// The drawing is told before the base unmaps, and in map after the base has mapped, so it counts
// as visible only while the widget is mapped.
static void unmap(GtkWidget* widget)
{
    setVisible(widget, false);
    parentClass->unmap(widget);
}

// Size

static void measure(GtkWidget* widget, GtkOrientation orientation, int, int* minimum, int* natural,
    int* minimumBaseline, int* naturalBaseline)
{
    // The natural size is only a wish: with a minimum of 0 the widget may shrink to nothing. A
    // baseline of -1 means that there is none.
    HGSize size = stateOf(widget).naturalSize;
    *minimum = 0;
    *natural = int(orientation == GTK_ORIENTATION_HORIZONTAL ? size.width : size.height);
    *minimumBaseline = *naturalBaseline = -1;
}

// Within its parent. GTK counts from above.
static HGRect frameOf(GtkWidget* widget)
{
    double width = gtk_widget_get_width(widget), height = gtk_widget_get_height(widget);
    graphene_rect_t bounds;
    GtkWidget* parent = gtk_widget_get_parent(widget);
    if (!parent || !gtk_widget_compute_bounds(widget, parent, &bounds))
        return {0, 0, width, height};
    // In a parent 600 high, a widget 200 high whose top is at 100 has its bottom edge at 300 from
    // below.
    double bottom = gtk_widget_get_height(parent) - double(bounds.origin.y) - height;
    return {bounds.origin.x, bottom, width, height};
}

static void updateSize(GtkWidget* widget)
{
    auto& own = stateOf(widget);
    own.exchange(&VORViewReserved::scale, gtk_widget_get_scale_factor(widget));
    own.exchange(&VORViewReserved::frame, frameOf(widget));
    // Comes after the scale and the frame are stored, so that the drawing finds the new values.
    if (auto drawing = own.read(&VORViewReserved::drawing))
        drawing->didResize();
}

static void sizeAllocate(GtkWidget* widget, int, int, int)
{
    updateSize(widget);
}

// Properties, for interface files and bindings

struct Switch {
    const char* name;
    HBString* key; // of the view
    bool (VORView::*get)() const;
    void (VORView::*set)(bool);
};

// The place in this table decides the property's number, which setProperty and getProperty turn
// back into an index.
static constexpr Switch kSwitches[] = {
    {"playing", "playing"_hb, &VORView::isPlaying, &VORView::setPlaying},
    {"loops", "loops"_hb, &VORView::loops, &VORView::setLoops},
    {"autoenables-default-lighting", "autoenablesDefaultLighting"_hb,
        &VORView::autoenablesDefaultLighting, &VORView::setAutoenablesDefaultLighting},
    {"jittering-enabled", "jitteringEnabled"_hb, &VORView::isJitteringEnabled,
        &VORView::setJitteringEnabled},
    {"allows-camera-control", "allowsCameraControl"_hb, &VORView::allowsCameraControl,
        &VORView::setAllowsCameraControl},
    {"wants-multisampling", "wantsMultisampling"_hb, &VORView::wantsMultisampling,
        &VORView::setWantsMultisampling},
};
// GObject keeps the number 0 for itself.
static constexpr guint kFirstSwitch = 1;

// What is bound to a property hears of changes that the program makes, too.
static void observeSwitches(VORView* view)
{
    for (const Switch& each : kSwitches) {
        // The view is registered as its own observer, so forgetSwitches can remove these by view
        // and key. The block holds it weakly, since a strong reference would keep the view alive
        // through itself.
        view->addObserver(view, each.key, [view = HBWeak(view), name = each.name] {
            // GTK may only be used on the main thread, and a change may come from another one. By
            // the time this runs the view or its widget may be gone, so both are looked up again.
            HBMainQueueAsync([=] {
                auto shown = view.get();
                GtkWidget* widget = shown ? VORViewReserved::of(shown).widget : nullptr;
                if (widget)
                    g_object_notify(G_OBJECT(widget), name);
            });
        });
    }
}

static void forgetSwitches(VORView* view)
{
    for (const Switch& each : kSwitches)
        view->removeObserver(view, each.key);
}

// These go on behind the switches: six switches from 1 on make them 7, 8 and 9.
enum : guint {
    kBackgroundColor = kFirstSwitch + std::size(kSwitches),
    kPath,
    kURL,
};

static void setBackgroundColor(VORView* view, const GdkRGBA* color)
{
    view->setBackgroundColor(
        color ? HGColorCreate(color->red, color->green, color->blue, color->alpha) : nullptr);
}

static GdkRGBA backgroundColorOf(const VORView* view)
{
    auto color = view->backgroundColor();
    // No colour reads as transparent black, as the property has no value for none.
    if (!color)
        return {};
    return {color->red, color->green, color->blue, color->alpha};
}

static void setProperty(GObject* object, guint number, const GValue* value, GParamSpec*)
{
    VORView* view = viewOf(object);
    // Number 2, for example, is "loops", at index 1 of the table.
    if (number < kBackgroundColor)
        std::invoke(kSwitches[number - kFirstSwitch].set, view, g_value_get_boolean(value));
    else if (number == kBackgroundColor)
        setBackgroundColor(view, static_cast<const GdkRGBA*>(g_value_get_boxed(value)));
    else if (number == kPath)
        cast(object)->source.setPath(view, value);
    else
        cast(object)->source.setURL(view, value);
}

static void getProperty(GObject* object, guint number, GValue* value, GParamSpec*)
{
    const VORView* view = viewOf(object);
    if (number < kBackgroundColor) {
        g_value_set_boolean(value, std::invoke(kSwitches[number - kFirstSwitch].get, view));
    } else if (number == kBackgroundColor) {
        const GdkRGBA color = backgroundColorOf(view);
        // The value gets a copy, so the local colour may go.
        g_value_set_boxed(value, &color);
    } else {
        g_value_set_string(
            value, number == kPath ? cast(object)->source.path : cast(object)->source.url);
    }
}

static void installProperties(GObjectClass* type)
{
    type->set_property = setProperty;
    type->get_property = getProperty;
    // The default is only declared here. Without the construct flag GObject doesn't set it, and a
    // new view keeps its own values.
    for (guint i = 0; i < std::size(kSwitches); i++)
        g_object_class_install_property(type, kFirstSwitch + i,
            g_param_spec_boolean(
                kSwitches[i].name, nullptr, nullptr, false, GParamFlags(G_PARAM_READWRITE)));
    g_object_class_install_property(type, kBackgroundColor,
        g_param_spec_boxed(
            "background-color", nullptr, nullptr, GDK_TYPE_RGBA, GParamFlags(G_PARAM_READWRITE)));
    VORSourceProperties::install(type, kPath, kURL);
}

// The type

// The base ends its stay in the window first, which needs the view.
static void dispose(GObject* object)
{
    G_OBJECT_CLASS(parentClass)->dispose(object);
    // Dispose can run more than once; the exchange leaves null for the second time. The adopted
    // reference is released at the end of the block, after the pointer back and the observers are
    // gone.
    if (auto view = HBRef<VORView>::adopt(std::exchange(cast(object)->view, nullptr))) {
        VORViewReserved::of(view).widget = nullptr;
        forgetSwitches(view);
    }
}

static void finalize(GObject* object)
{
    // Has to come before the base, which frees the instance.
    cast(object)->source.clear();
    G_OBJECT_CLASS(parentClass)->finalize(object);
}

static void initializeClass(void* type, void*)
{
    parentClass = GTK_WIDGET_CLASS(g_type_class_peek_parent(type));
    auto widgetClass = GTK_WIDGET_CLASS(type);
    widgetClass->snapshot = snapshot;
    widgetClass->realize = realize;
    widgetClass->unrealize = unrealize;
    widgetClass->map = map;
    widgetClass->unmap = unmap;
    widgetClass->measure = measure;
    widgetClass->size_allocate = sizeAllocate;
    G_OBJECT_CLASS(type)->dispose = dispose;
    G_OBJECT_CLASS(type)->finalize = finalize;
    installProperties(G_OBJECT_CLASS(type));
}

static void initialize(GTypeInstance* instance, void*)
{
    // A move to a display with another scale need not change the size in logical pixels, so
    // sizeAllocate alone might miss it.
    g_signal_connect(instance, "notify::scale-factor", G_CALLBACK(updateSize), nullptr);
    VORViewObserveEvents(GTK_WIDGET(instance));
}

// Interface files name the type "VORView", for which GTK looks up this function.
extern "C" GType vor_view_get_type()
{
    // The static makes the registration happen once, even when two threads come first together.
    static const GType type =
        g_type_register_static_simple(GTK_TYPE_WIDGET, "VORView", sizeof(VORViewWidgetClass),
            initializeClass, sizeof(VORViewWidget), initialize, GTypeFlags(0));
    return type;
}

GtkWidget* VORViewWidgetCreate(const HBRef<VORView>& view)
{
    // The new widget has a floating reference, which its first container takes over.
    auto widget = static_cast<VORViewWidget*>(g_object_new(vor_view_get_type(), nullptr));
    connect(widget, view);
    return &widget->parent;
}

HBRef<VORView> VORView::viewForWidget(GtkWidget* widget)
{
    // Null and widgets of other types give null, while a view widget that has no view yet gets one
    // here.
    bool isView = widget && G_TYPE_CHECK_INSTANCE_TYPE(widget, vor_view_get_type());
    return isView ? viewOf(widget) : nullptr;
}
