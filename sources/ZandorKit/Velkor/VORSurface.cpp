/*
 * Provides multisampled buffers to draw into and turns the result into a picture for GTK. bind()
 * has to come before copyPicture(), as it makes the buffers and fits them to the size;
 * copyPicture() then resolves them into a plain texture. With a toolkit context the picture wraps
 * that texture, otherwise its pixels are read back into memory. Textures go back to a small pool
 * when their last holder lets go, even on another thread, hence the mutex there.
 */
#include "ZandorKit/Velkor/VORSurfaceInternal.h"

#include "Host/GL/HGLPixelStore.h"

#include <algorithm>
#include <epoxy/gl.h>
#include <gtk/gtk.h>
#include <vector>

// Shared by the contexts of a group. GTK may let go of it when the view has gone.
struct VORSurface::Texture {
    Texture(HBObject* shareGroup, int32_t width, int32_t height)
        : shareGroup(shareGroup)
        , width(width)
        , height(height)
    {
        glGenTextures(1, &name);
        glBindTexture(GL_TEXTURE_2D, name);
        // The default minifying filter wants mipmaps, which are not made here; the texture would
        // be incomplete without this.
        for (GLenum filter : {GL_TEXTURE_MIN_FILTER, GL_TEXTURE_MAG_FILTER})
            glTexParameteri(GL_TEXTURE_2D, filter, GL_LINEAR);
        for (GLenum side : {GL_TEXTURE_WRAP_S, GL_TEXTURE_WRAP_T})
            glTexParameteri(GL_TEXTURE_2D, side, GL_CLAMP_TO_EDGE);
        // Null reserves storage only; the blit in copyPicture() fills it.
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, width, height, 0, GL_BGRA,
            GL_UNSIGNED_INT_8_8_8_8_REV, nullptr);
        glBindTexture(GL_TEXTURE_2D, 0);
    }
    ~Texture()
    {
        // The last holder may let go where no context of the group is current, so the deletion is
        // left to the share group. The name is copied because this object may be gone by then.
        HGLShareGroupWhenCurrent(shareGroup, [name = name] { glDeleteTextures(1, &name); });
    }
    Texture(const Texture&) = delete;
    Texture& operator=(const Texture&) = delete;

    const HBRef<HBObject> shareGroup;
    const int32_t width, height;
    GLuint name = 0;
};

// Those that nobody shows. One is with GTK, one on its way there, and one is drawn into, unless a
// program keeps pictures of the widget.
struct VORSurface::Textures {
    static constexpr size_t kMostUnused = 2;

    HBMutex mutex{"textures of a view"};
    std::vector<std::unique_ptr<Texture>> unused;
    int32_t width = 0, height = 0; // of the next frame

    void giveBack(std::unique_ptr<Texture> texture)
    {
        // Keeps only what the next frame can use. After a change from 640 x 480 to 800 x 600, a
        // returned 640 x 480 texture fails the test and is destroyed with the parameter, as is a
        // third unused one.
        std::lock_guard lock(mutex);
        if (texture->width == width && texture->height == height && unused.size() < kMostUnused)
            unused.push_back(std::move(texture));
    }
};

struct VORSurface::Framebuffers {
    // Zero until the first resize() makes the names.
    GLuint drawn = 0, copied = 0;
    GLuint color = 0, depth = 0; // of the first
    int32_t width = 0, height = 0;
};

// Shared ownership lets pictures hold the toolkit's context even after the surface has gone.
static std::shared_ptr<GdkGLContext> keep(GdkGLContext* context)
{
    if (!context)
        return nullptr;
    g_object_ref(context);
    return {context, g_object_unref};
}

// Makes no GL calls of its own; the names are generated at the first bind().
VORSurface::VORSurface(const HBRef<HGLContext>& context, GdkGLContext* toolkitContext)
    : context(context)
    , toolkitContext(keep(toolkitContext))
    , framebuffers(std::make_unique<Framebuffers>())
    , textures(std::make_shared<Textures>())
{
}

VORSurface::~VORSurface()
{
    // The names are copied, since the members are gone when this runs later. GL ignores zeros, so
    // a surface that was never bound needs no special case.
    context->whenCurrent([names = *framebuffers] {
        glDeleteFramebuffers(1, &names.drawn);
        glDeleteFramebuffers(1, &names.copied);
        glDeleteRenderbuffers(1, &names.color);
        glDeleteRenderbuffers(1, &names.depth);
    });
}

void VORSurface::resize(int32_t width, int32_t height)
{
    Framebuffers& names = *framebuffers;
    if (!names.drawn) {
        glGenFramebuffers(1, &names.drawn);
        glGenFramebuffers(1, &names.copied);
        glGenRenderbuffers(1, &names.color);
        glGenRenderbuffers(1, &names.depth);
    }
    names.width = width;
    names.height = height;
    GLint mostSamples = 0;
    glGetIntegerv(GL_MAX_SAMPLES, &mostSamples);
    // Asking for more than the driver offers would be an error: 8 wanted with at most 4 available
    // gives 4.
    GLint samples = std::min(context->pixelFormat->samples, mostSamples);
    glBindFramebuffer(GL_FRAMEBUFFER, names.drawn);
    for (auto [name, format, attachment] : {std::tuple(names.color, GL_RGBA8, GL_COLOR_ATTACHMENT0),
             std::tuple(names.depth, GL_DEPTH_COMPONENT24, GL_DEPTH_ATTACHMENT)}) {
        glBindRenderbuffer(GL_RENDERBUFFER, name);
        glRenderbufferStorageMultisample(GL_RENDERBUFFER, samples, format, width, height);
        glFramebufferRenderbuffer(GL_FRAMEBUFFER, attachment, GL_RENDERBUFFER, name);
    }
    // Declared before the lock, so destroyed after it: the old textures die once the mutex is
    // free.
    std::vector<std::unique_ptr<Texture>> forgotten;
    std::lock_guard lock(textures->mutex);
    textures->unused.swap(forgotten);
    // From here on giveBack() refuses textures of the former size that are still in use elsewhere.
    textures->width = width;
    textures->height = height;
}

void VORSurface::bind(int32_t width, int32_t height)
{
    // The sizes begin as 0, so the first real size always allocates.
    if (width != framebuffers->width || height != framebuffers->height)
        resize(width, height);
    // Needed even when the size is the same, because copyPicture() leaves other framebuffers
    // bound.
    glBindFramebuffer(GL_FRAMEBUFFER, framebuffers->drawn);
    glViewport(0, 0, width, height);
}

std::shared_ptr<VORSurface::Texture> VORSurface::takeTexture()
{
    std::unique_ptr<Texture> texture;
    {
        std::lock_guard lock(textures->mutex);
        // resize() empties the pool, so whatever is in it has the present size.
        if (!textures->unused.empty()) {
            texture = std::move(textures->unused.back());
            textures->unused.pop_back();
        }
    }
    if (!texture)
        texture = std::make_unique<Texture>(
            context->shareGroup, framebuffers->width, framebuffers->height);
    // The deleter returns the texture instead of destroying it. It holds the pool weakly: if the
    // surface has gone, lock() gives null and the texture is deleted.
    return {texture.release(), [textures = std::weak_ptr(textures)](Texture* texture) {
                std::unique_ptr<Texture> unused(texture);
                if (auto owner = textures.lock())
                    owner->giveBack(std::move(unused));
            }};
}

static VORPicture readPixels(int32_t width, int32_t height)
{
    // Widened before multiplying, so large sizes don't overflow 32 bits. For 1920 x 1080 a row has
    // 7680 bytes and the whole 8294400.
    size_t bytesPerRow = size_t(width) * 4;
    std::shared_ptr<GBytes> bytes(
        g_bytes_new_take(g_malloc(bytesPerRow * size_t(height)), bytesPerRow * size_t(height)),
        g_bytes_unref);
    HGLPixelStore store(HGLPixelStore::Writing);
    // Each pixel is read as a 32-bit word with alpha in the top byte, the layout of
    // GDK_MEMORY_DEFAULT on either byte order.
    glReadPixels(0, 0, width, height, GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV,
        const_cast<void*>(g_bytes_get_data(bytes.get(), nullptr)));
    return [=] {
        return gdk_memory_texture_new(width, height, GDK_MEMORY_DEFAULT, bytes.get(), bytesPerRow);
    };
}

VORPicture VORSurface::copyPicture(bool isOpaque)
{
    int32_t width = framebuffers->width, height = framebuffers->height;
    auto texture = takeTexture();
    // The scissor test also limits blits and clears; a box left over from drawing would cut the
    // picture.
    glDisable(GL_SCISSOR_TEST);
    glBindFramebuffer(GL_READ_FRAMEBUFFER, framebuffers->drawn);
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, framebuffers->copied);
    glFramebufferTexture2D(
        GL_DRAW_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture->name, 0);
    // Resolves the samples. GL demands equal rectangles for this when the source is multisampled.
    glBlitFramebuffer(0, 0, width, height, 0, 0, width, height, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    if (isOpaque) { // whatever transparent surfaces have left there
        // Only alpha is written, so the clear makes each pixel opaque and leaves its colour. The
        // mask is opened again afterwards, or later drawing would lose its colours.
        glColorMask(false, false, false, true);
        glClearColor(0, 0, 0, 1);
        glClear(GL_COLOR_BUFFER_BIT);
        glColorMask(true, true, true, true);
    }
    if (!toolkitContext) {
        // Pixels can't be read from a multisampled framebuffer, so they come from the resolved
        // copy.
        glBindFramebuffer(GL_READ_FRAMEBUFFER, framebuffers->copied);
        return readPixels(width, height);
    }
    glFinish(); // GTK draws with it right away, in its own context
    // Each GdkTexture gets a shared pointer of its own on the heap, deleted when GTK releases it.
    // The texture returns to the pool only after this function and all those have gone.
    return [texture, toolkit = toolkitContext, width, height] {
        return gdk_gl_texture_new(
            toolkit.get(), texture->name, width, height,
            [](void* texture) { delete static_cast<std::shared_ptr<Texture>*>(texture); },
            new std::shared_ptr<Texture>(texture));
    };
}

void VORAppendPicture(GdkSnapshot* snapshot, GdkTexture* picture, double width, double height)
{
    graphene_rect_t area = GRAPHENE_RECT_INIT(0, 0, float(width), float(height));
    graphene_point_t lowerLeft = GRAPHENE_POINT_INIT(0, float(height));
    gtk_snapshot_save(snapshot);
    // Turns the picture over, as its bottom row comes first: y becomes height - y. With a height
    // of 100, the row at 0 lands at 100 and the one at 100 at 0.
    gtk_snapshot_translate(snapshot, &lowerLeft);
    gtk_snapshot_scale(snapshot, 1, -1);
    gtk_snapshot_append_texture(snapshot, picture, &area);
    gtk_snapshot_restore(snapshot);
}
