/*
 * Puts a colour into a set and finds it again by its components, however it was created.
 */
#include "Host/Graphics/HGColor.h"

#include "Host/Base/HBSet.h"

#include <gtest/gtest.h>

TEST(HGColor, IsEqualByValue)
{
    auto colors = HBMutableSetCreate();
    colors->add(HGColorCreate(0.1, 0.1, 0.1).get());
    // The float 0.1f and the double 0.1 differ slightly, yet the two colours must count as equal.
    EXPECT_TRUE(colors->contains(HGColorCreateWithGray(0.1f).get()));
    EXPECT_FALSE(colors->contains(HGColorCreateWithGray(0.1, 0.5).get()));
}
