#pragma once

#include "Host/GL/HGLContext.h"

#include <functional>
#include <gdk/gdk.h>
#include <memory>

// A finished frame, on its way to the main thread, where it becomes a picture of GTK. That has the
// bottom row first.
using VORPicture = std::function<GdkTexture*()>;

// What a view or layer is drawn into. All functions are called with the GL context locked.
class VORSurface {
public:
    // With GTK's context the frames stay textures, which the two contexts must share. Without one
    // they are copied into memory.
    VORSurface(const HBRef<HGLContext>& context, GdkGLContext* toolkitContext);
    ~VORSurface();
    VORSurface(const VORSurface&) = delete;
    VORSurface& operator=(const VORSurface&) = delete;

    // Binds the framebuffer, which still has the last frame, unless that had another size.
    void bind(int32_t width, int32_t height);
    // When the GPU has done its work.
    VORPicture copyPicture(bool isOpaque);

private:
    struct Texture;
    struct Textures;
    struct Framebuffers;

    void resize(int32_t width, int32_t height);
    std::shared_ptr<Texture> takeTexture();

    const HBRef<HGLContext> context;
    const std::shared_ptr<GdkGLContext> toolkitContext;
    const std::unique_ptr<Framebuffers> framebuffers;
    const std::shared_ptr<Textures> textures;
};

void VORAppendPicture(GdkSnapshot* snapshot, GdkTexture* picture, double width, double height);
