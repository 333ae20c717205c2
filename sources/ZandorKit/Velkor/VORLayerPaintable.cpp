/*
 * Wraps a layer in a GObject that implements GdkPaintable. Frames arrive from the drawing through
 * the callback made in startDrawing(); show() stores each one and tells GTK what has changed, and
 * snapshot() paints whichever was stored last. A list of living paintables gives a second request
 * for the same layer the same object, with one more reference. Dispose stops the drawing before
 * finalize lets go of the layer.
 */
#include "ZandorKit/Velkor/VORLayerPaintable.h"

#include "ZandorKit/Velkor/VORDrawingInternal.h"
#include "ZandorKit/Velkor/VORSourcePropertiesInternal.h"
#include "ZandorKit/Velkor/VORView.h"

#include <algorithm>
#include <gtk/gtk.h>
#include <vector>

// GObject allocates this as zeroed memory and runs no C++ constructors or destructors for it. So
// the members are plain pointers: references are leaked into them and adopted back by hand.
struct VORLayerPaintable {
    GObject parent;
    VORLayer* layer;     // kept, like the next two
    VORDrawing* drawing; // null without GL
    GdkTexture* picture; // the last frame, with the bottom row first
    VORSourceProperties source;
};

struct VORLayerPaintableClass {
    GObjectClass parent;
};

static GObjectClass* parentClass;

static VORLayerPaintable* cast(void* paintable)
{
    return static_cast<VORLayerPaintable*>(paintable);
}

// Pictures

static bool haveOneSize(GdkTexture* a, GdkTexture* b)
{
    // False if either is null, so the first picture counts as a change of size.
    return a && b && gdk_texture_get_width(a) == gdk_texture_get_width(b)
        && gdk_texture_get_height(a) == gdk_texture_get_height(b);
}

static void show(VORLayerPaintable* paintable, GdkTexture* picture)
{
    // Must come before the old picture is replaced. The intrinsic size is that of the layer's
    // bounds, and GTK has to be told to ask for it again.
    if (!haveOneSize(paintable->picture, picture))
        gdk_paintable_invalidate_size(GDK_PAINTABLE(paintable));
    // Takes a reference to the new picture and releases the old one; the same picture again
    // changes nothing.
    g_set_object(&paintable->picture, picture);
    gdk_paintable_invalidate_contents(GDK_PAINTABLE(paintable));
}

static void snapshot(GdkPaintable* paintable, GdkSnapshot* snapshot, double width, double height)
{
    // Paints nothing until the first frame has arrived.
    if (GdkTexture* picture = cast(paintable)->picture)
        VORAppendPicture(snapshot, picture, width, height);
}

static int intrinsicWidth(GdkPaintable* paintable)
{
    // Fractions are cut off: 64.8 points give 64. GTK takes 0 as having no width of its own.
    return int(cast(paintable)->layer->bounds().width);
}

static int intrinsicHeight(GdkPaintable* paintable)
{
    return int(cast(paintable)->layer->bounds().height);
}

// For those who keep it: it doesn't change any more.
static GdkPaintable* currentImage(GdkPaintable* paintable)
{
    int width = intrinsicWidth(paintable), height = intrinsicHeight(paintable);
    // Before the first frame, an empty image of the same size still lets the layout come out
    // right.
    if (!cast(paintable)->picture)
        return gdk_paintable_new_empty(width, height);
    graphene_size_t size = GRAPHENE_SIZE_INIT(float(width), float(height));
    // Recording into a separate snapshot ties the result to the present texture instead of this
    // object, so later frames don't reach it.
    GtkSnapshot* kept = gtk_snapshot_new();
    snapshot(paintable, kept, width, height);
    return gtk_snapshot_free_to_paintable(kept, &size);
}

static void implementPaintable(void* implemented, void*)
{
    auto paintable = static_cast<GdkPaintableInterface*>(implemented);
    paintable->snapshot = snapshot;
    paintable->get_current_image = currentImage;
    paintable->get_intrinsic_width = intrinsicWidth;
    paintable->get_intrinsic_height = intrinsicHeight;
}

// Properties

enum : guint { kPath = 1, kURL = 2 };

static void setProperty(GObject* object, guint number, const GValue* value, GParamSpec*)
{
    VORLayerPaintable* paintable = cast(object);
    // Only two properties are installed, so whatever isn't the path is the URL.
    if (number == kPath)
        paintable->source.setPath(paintable->layer, value);
    else
        paintable->source.setURL(paintable->layer, value);
}

static void getProperty(GObject* object, guint number, GValue* value, GParamSpec*)
{
    const VORSourceProperties& source = cast(object)->source;
    g_value_set_string(value, number == kPath ? source.path : source.url);
}

// The type

// One for each layer that has any.
static std::vector<VORLayerPaintable*>& allPaintables()
{
    // Never deleted, so the list can still be used by a paintable that is disposed of while the
    // program exits.
    static auto& all = *new std::vector<VORLayerPaintable*>;
    return all;
}

static void dispose(GObject* object)
{
    VORLayerPaintable* paintable = cast(object);
    // First of all, so that nobody can be given an object that is going away.
    std::erase(allPaintables(), paintable);
    // Takes back the reference leaked at creation. GObject may dispose more than once; the
    // exchange leaves null, so a second run skips this. After stop() no callback can reach the
    // paintable, whose picture is cleared next.
    if (auto drawing = HBRef<VORDrawing>::adopt(std::exchange(paintable->drawing, nullptr)))
        drawing->stop();
    g_clear_object(&paintable->picture);
    parentClass->dispose(object);
}

static void finalize(GObject* object)
{
    // The adopted reference is a temporary, and its end releases what VORLayerCreatePaintable()
    // leaked.
    HBRef<VORLayer>::adopt(cast(object)->layer);
    cast(object)->source.clear();
    parentClass->finalize(object);
}

static void initializeClass(void* type, void*)
{
    parentClass = G_OBJECT_CLASS(g_type_class_peek_parent(type));
    auto objectClass = G_OBJECT_CLASS(type);
    objectClass->dispose = dispose;
    objectClass->finalize = finalize;
    objectClass->set_property = setProperty;
    objectClass->get_property = getProperty;
    VORSourceProperties::install(objectClass, kPath, kURL);
}

static GType registerType()
{
    static constexpr GInterfaceInfo paintable{implementPaintable, nullptr, nullptr};
    GType type = g_type_register_static_simple(G_TYPE_OBJECT, "VORLayerPaintable",
        sizeof(VORLayerPaintableClass), initializeClass, sizeof(VORLayerPaintable), nullptr,
        GTypeFlags(0));
    g_type_add_interface_static(type, GDK_TYPE_PAINTABLE, &paintable);
    return type;
}

// Null when there is no pixel format or no GL context; the paintable then exists without pictures.
static HBRef<VORDrawing> startDrawing(VORLayerPaintable* paintable)
{
    auto format = VORView::defaultPixelFormat();
    GdkDisplay* display = gtk_is_initialized() ? gdk_display_get_default() : nullptr;
    auto gl = format ? VORToolkitGLCreateContext(display, format) : VORToolkitGL();
    if (!gl.context)
        return nullptr;
    // The callback holds a bare pointer. A reference would make a cycle, since the paintable keeps
    // the drawing, and dispose would not come.
    VORDrawing::Screen screen{[=](GdkTexture* picture) { show(paintable, picture); }, {}};
    auto drawing = VORDrawing::start(paintable->layer, gl, screen);
    drawing->setVisible(true);
    return drawing;
}

GdkPaintable* VORLayerCreatePaintable(const HBRef<VORLayer>& layer)
{
    static const GType type = registerType();
    auto& paintables = allPaintables();
    // Compares layers by address. The list holds no references of its own; dispose takes entries
    // out.
    auto known = std::ranges::find(paintables, layer.get(), &VORLayerPaintable::layer);
    if (known != paintables.end())
        return GDK_PAINTABLE(g_object_ref(*known));
    VORLayerPaintable* paintable = cast(g_object_new(type, nullptr));
    // Has to be set before startDrawing(), which hands this layer to the thread.
    paintable->layer = HBRef(layer).leak();
    paintable->drawing = startDrawing(paintable).leak();
    paintables.push_back(paintable);
    return GDK_PAINTABLE(paintable);
}
