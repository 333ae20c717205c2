#pragma once

#include <cstdint>

// OpenGL reaches a window through EGL or, in most programs under X11, through GLX. A thread has one
// context at most, of either.
enum class HGLSystem : uint8_t { EGL, GLX };

struct HGLBinding {
    HGLSystem system = HGLSystem::EGL;
    void* display = nullptr;
    void* context = nullptr; // null: nothing is current
    void* drawSurface = nullptr;
    void* readSurface = nullptr;
};
