#include "GLPicture.h"

#include <gtest/gtest.h>

// The example as it stands.
#define main drawStillLife
#include "../../../examples/StillLife.cpp"
#undef main

TEST(StillLife, LooksAsItsPictureSays)
{
    expectExample(drawStillLife, "still-life.png");
}
