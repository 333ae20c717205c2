/*
 * Checks MD5 against published digests, with each text given once as a whole and once byte by
 * byte.
 */
#include "Host/Base/HBDigest.h"

#include <gtest/gtest.h>

// The test suite of RFC 1321.
TEST(HBMD5, GivesThePublishedDigests)
{
    const std::pair<std::string_view, const char*> cases[] = {
        {"", "d41d8cd98f00b204e9800998ecf8427e"},
        {"abc", "900150983cd24fb0d6963f7d28e17f72"},
        {"12345678901234567890123456789012345678901234567890123456789012345678901234567890",
            "57edf4a22be3c955ac49da2e2107b67a"},
    };
    for (auto [text, expected] : cases) {
        EXPECT_EQ(HBMD5GetHexadecimal(HBMD5Get(text.data(), text.size())), expected);
        // Single bytes must add up to the same state as one call. The 80 digits are longer than a
        // block of 64 bytes, so a block fills up midway; the empty text reaches finish() without
        // an update.
        HBMD5 steps;
        for (char byte : text)
            steps.update(&byte, 1);
        EXPECT_EQ(HBMD5GetHexadecimal(steps.finish()), expected);
    }
}
