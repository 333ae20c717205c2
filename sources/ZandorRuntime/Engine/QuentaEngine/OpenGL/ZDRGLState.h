#pragma once

#include <cstdint>

// Keeps what GL has set while somebody else draws, and puts it back. The core profile has no way to
// do so by itself.
class ZDRGLStateScope {
public:
    ZDRGLStateScope();
    ~ZDRGLStateScope();
    ZDRGLStateScope(const ZDRGLStateScope&) = delete;
    ZDRGLStateScope& operator=(const ZDRGLStateScope&) = delete;

private:
    int32_t number(uint32_t name) const;

    struct Switch {
        uint32_t name;
        uint8_t value = false;
    };
    Switch switches[6];
    struct Number {
        uint32_t name;
        int32_t value = 0;
    };
    Number numbers[13];
    int32_t viewport[4], scissorBox[4];
    uint8_t colorMask[4];
    float clearColor[4];
};
