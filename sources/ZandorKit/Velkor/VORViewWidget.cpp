#include "Host/Base/HBNotificationCenter.h"
#include "Host/Base/HBQueue.h"
#include "Host/Graphics/HGColor.h"
#include "Host/Graphics/HGImage.h"
#include "ZandorKit/Velkor/VORViewInternal.h"
#include "ZandorKit/context/VORRenderer.h"

// The widget of a view.
struct VORViewWidget {
    GtkWidget parent;
    VORView* view;         // kept
    VORRenderer* renderer; // kept
};

struct VORViewWidgetClass {
    GtkWidgetClass parent;
};

static GtkWidgetClass* parentClass;

static VORViewWidget* cast(void* widget)
{
    return static_cast<VORViewWidget*>(widget);
}

static GdkTexture* createTexture(const HBRef<HGImage>& picture)
{
    const HGPixelLayout& layout = picture->layout;
    GBytes* bytes = g_bytes_new_with_free_func(
        picture->bytes(), size_t(layout.bytesPerRow * layout.height),
        [](void* picture) { static_cast<HGImage*>(picture)->release(); }, HBRef(picture).leak());
    GdkTexture* texture = gdk_memory_texture_new(int(layout.width), int(layout.height),
        GDK_MEMORY_B8G8R8A8_PREMULTIPLIED, bytes, size_t(layout.bytesPerRow));
    g_bytes_unref(bytes);
    return texture;
}

// Which draws pictures of that size.
static VORRenderer* rendererFor(VORViewWidget* widget, const ZDRVector2& size)
{
    if (!widget->renderer || widget->renderer->offscreenBufferSize() != size) {
        HBRelease(widget->renderer);
        widget->renderer = VORRenderer::offscreenRendererWithSize(size).leak();
    }
    widget->renderer->setupSettingsWithRenderer(*widget->view->renderer());
    return widget->renderer;
}

static void snapshot(GtkWidget* widget, GtkSnapshot* snapshot)
{
    HBRef<VORView> view = cast(widget)->view;
    ZDRVector2 size = view ? view->drawableSize() : ZDRVector2();
    if (size.x < 1 || size.y < 1)
        return;
    HGRect area = view->bounds();
    graphene_rect_t place;
    graphene_rect_init(&place, 0, 0, float(area.width), float(area.height));
    if (auto color = view->backgroundColor()) {
        GdkRGBA background{
            float(color->red), float(color->green), float(color->blue), float(color->alpha)};
        gtk_snapshot_append_color(snapshot, &background, &place);
    }
    if (auto picture = rendererFor(cast(widget), size)->copySnapshotWithSize(size)) {
        GdkTexture* texture = createTexture(picture);
        gtk_snapshot_append_texture(snapshot, texture, &place);
        g_object_unref(texture);
    }
}

static void measure(GtkWidget* widget, GtkOrientation orientation, int, int* minimum, int* natural,
    int* minimumBaseline, int* naturalBaseline)
{
    VORView* view = cast(widget)->view;
    HGSize size = view ? VORViewReserved::of(view).naturalSize : HGSize();
    *minimum = 0;
    *natural = int(orientation == GTK_ORIENTATION_HORIZONTAL ? size.width : size.height);
    *minimumBaseline = *naturalBaseline = -1;
}

// Where the widget is in its parent. GTK counts from above.
static HGRect placeInParent(GtkWidget* widget, int width, int height)
{
    graphene_rect_t bounds;
    GtkWidget* parent = gtk_widget_get_parent(widget);
    if (!parent || !gtk_widget_compute_bounds(widget, parent, &bounds))
        return {0, 0, double(width), double(height)};
    return {bounds.origin.x, gtk_widget_get_height(parent) - double(bounds.origin.y) - height,
        double(width), double(height)};
}

static void sizeAllocate(GtkWidget* widget, int width, int height, int)
{
    VORView* view = cast(widget)->view;
    if (!view)
        return;
    auto& own = VORViewReserved::of(view);
    HGRect frame = placeInParent(widget, width, height);
    std::lock_guard lock(own.fieldsMutex);
    own.frame = frame;
    own.scale = gtk_widget_get_scale_factor(widget);
}

static void hearOfView(HBNotificationCenter*, HBObject* observer, HBString*, const void*, HBObject*)
{
    HBMainQueueAsync([view = HBRef(static_cast<VORView*>(observer))] {
        if (GtkWidget* widget = VORViewReserved::of(view).widget)
            gtk_widget_queue_draw(widget);
    });
}

static void dispose(GObject* object)
{
    if (auto view = HBRef<VORView>::adopt(std::exchange(cast(object)->view, nullptr))) {
        HBNotificationRemoveObserver(view, kVORNeedsDisplayNotification, view);
        VORViewReserved::of(view).widget = nullptr;
    }
    HBRelease(std::exchange(cast(object)->renderer, nullptr));
    G_OBJECT_CLASS(parentClass)->dispose(object);
}

static void initializeClass(void* type, void*)
{
    parentClass = GTK_WIDGET_CLASS(g_type_class_peek_parent(type));
    auto widgetClass = GTK_WIDGET_CLASS(type);
    widgetClass->snapshot = snapshot;
    widgetClass->measure = measure;
    widgetClass->size_allocate = sizeAllocate;
    G_OBJECT_CLASS(type)->dispose = dispose;
}

// GTK and its interface files know it by the view's name.
static GType widgetType()
{
    static const GType type = g_type_register_static_simple(GTK_TYPE_WIDGET, "VORView",
        sizeof(VORViewWidgetClass), initializeClass, sizeof(VORViewWidget), nullptr, GTypeFlags(0));
    return type;
}

GtkWidget* VORViewWidgetCreate(const HBRef<VORView>& view)
{
    auto widget = static_cast<VORViewWidget*>(g_object_new(widgetType(), nullptr));
    widget->view = HBRef(view).leak();
    HBNotificationAddObserver(view, hearOfView, kVORNeedsDisplayNotification, view);
    return &widget->parent;
}

HBRef<VORView> VORView::viewForWidget(GtkWidget* widget)
{
    return widget && G_TYPE_CHECK_INSTANCE_TYPE(widget, widgetType()) ? cast(widget)->view
                                                                      : nullptr;
}
