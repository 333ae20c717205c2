/*
 * Computes MD5 digests with GLib's GChecksum, which the class owns and frees through its deleter.
 * Bytes go in by one or more calls of update, then finish reads the result; HBMD5Get does both for
 * a single block.
 */
#include "Host/Base/HBDigest.h"

#include <glib.h>

HBMD5::HBMD5()
    : checksum(g_checksum_new(G_CHECKSUM_MD5),
        [](void* checksum) { g_checksum_free(static_cast<GChecksum*>(checksum)); })
{
}

void HBMD5::update(const void* bytes, size_t length)
{
    g_checksum_update(
        static_cast<GChecksum*>(checksum.get()), static_cast<const guchar*>(bytes), gssize(length));
}

std::array<uint8_t, 16> HBMD5::finish()
{
    std::array<uint8_t, 16> digest{};
    // Goes in as the room in digest and comes back as the bytes written.
    size_t length = digest.size();
    g_checksum_get_digest(static_cast<GChecksum*>(checksum.get()), digest.data(), &length);
    return digest;
}

std::array<uint8_t, 16> HBMD5Get(const void* bytes, size_t length)
{
    HBMD5 digest;
    digest.update(bytes, length);
    return digest.finish();
}

std::string HBMD5GetHexadecimal(const std::array<uint8_t, 16>& digest)
{
    std::string text;
    for (uint8_t byte : digest) {
        // High half first: 0x0A becomes "0a".
        text += "0123456789abcdef"[byte >> 4];
        text += "0123456789abcdef"[byte & 15];
    }
    return text;
}
