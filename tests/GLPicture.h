#pragma once

#include "Host/Graphics/HGImage.h"

#include <cstdint>
#include <string>

// Off-screen memory that a test draws into: colour, depth and stencil, at most 256 pixels a side.
// Bound, with its viewport, from its making on; the GL context stays locked meanwhile.
class GLPicture {
public:
    GLPicture(int32_t width, int32_t height);
    ~GLPicture();
    GLPicture(const GLPicture&) = delete;
    GLPicture& operator=(const GLPicture&) = delete;

    // Rows from the top. Fails the test when GL has recorded an error.
    HBRef<HGImage> read() const;

    const int32_t width, height;
    uint32_t framebuffer = 0;

private:
    uint32_t buffers[2] = {};
};

// Compares with a stored PNG, named relative to the folder `tests`. Any channel may differ by
// `tolerance`. On failure the picture and where it differs are written to `pictures` in the build
// folder. A new stored picture is drawn by another road or looked at by a person, then copied.
void expectPicture(const HBRef<HGImage>& picture, const char* name, int32_t tolerance = 2);
// Compares with one that was drawn by another road. So many pixels may differ by more.
void expectPicture(const HBRef<HGImage>& picture, const HBRef<HGImage>& expected,
    const std::string& name, int32_t tolerance = 2, int64_t allowedPixels = 0);

// Those that differ by more in any channel.
int64_t countDifferentPixels(
    const HBRef<HGImage>& picture, const HBRef<HGImage>& expected, int32_t tolerance = 2);

// Runs an example, which saves a picture of that name, and compares it with the one in `examples`:
//
//   #define main drawPlanet
//   #include "../../../examples/Planet.cpp"
//   #undef main
//   TEST(Planet, LooksAsItsPictureSays) { expectExample(drawPlanet, "planet.png"); }
void expectExample(int (*example)(), const std::string& name);
