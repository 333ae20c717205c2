/*
 * Compares the generator with the C library's random() and checks the form of random identifiers.
 */
#include "Host/Base/HBRandom.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>

TEST(HBRandom, GivesTheNumbersOfTheCLibrary)
{
    // Without a seed, random() starts with this number too, as if seeded with 1.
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
    std::string form(identifier->text());
    // Lower case digits stay as they are and make the comparison fail.
    for (char& character : form)
        character = std::strchr("0123456789ABCDEF", character) ? 'X' : character;
    EXPECT_EQ(form, "XXXXXXXX-XXXX-XXXX-XXXX-XXXXXXXXXXXX");
    EXPECT_FALSE(HBEqual(identifier, HBCreateRandomIdentifier().get()));
}
