#pragma once

#include <cstdint>

// While it lives, GL reads pixels from memory, or writes them there, row by row without gaps. What
// the application has set is back afterwards.
class HGLPixelStore {
public:
    enum Direction { Reading, Writing };
    explicit HGLPixelStore(Direction direction);
    ~HGLPixelStore();
    HGLPixelStore(const HGLPixelStore&) = delete;
    HGLPixelStore& operator=(const HGLPixelStore&) = delete;

private:
    const Direction direction;
    int32_t buffer, alignment, parameters[7]; // of the application
};
