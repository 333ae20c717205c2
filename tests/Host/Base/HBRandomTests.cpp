#include "Host/Base/HBRandom.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <regex>

TEST(HBRandom, GivesTheNumbersOfTheCLibrary)
{
    EXPECT_EQ(HBRandom().next(), 1804289383);
    for (uint32_t seed : {0u, 1u, 12345u, 0x80000000u, 0xFFFFFFFFu}) {
        HBRandom random(seed);
        srandom(seed);
        for (int i = 0; i < 1000; i++)
            ASSERT_EQ(random.next(), ::random()) << seed;
    }
}

TEST(HBRandom, MakesIdentifiers)
{
    auto identifier = HBCreateRandomIdentifier();
    std::regex form("[0-9A-F]{8}(-[0-9A-F]{4}){3}-[0-9A-F]{12}");
    EXPECT_TRUE(std::regex_match(identifier->utf8(), form)) << identifier->utf8();
    EXPECT_FALSE(HBEqual(identifier, HBCreateRandomIdentifier().get()));
}
