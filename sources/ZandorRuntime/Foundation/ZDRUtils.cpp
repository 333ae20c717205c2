/*
 * Small helpers for text conversion, file paths, version numbers, sizes and processor features.
 * The path functions build on one another: one resolves a path, and the others use it to normalize
 * URLs and to bring two of them into comparable form before the relative way between them is
 * worked out. The processor features are detected on demand and then kept in an atomic shared by
 * all threads.
 */
#include "ZandorRuntime/Foundation/ZDRUtils.h"

#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>
#include <filesystem>
#ifdef __x86_64__
#include <sys/platform/x86.h>
#endif

std::optional<std::string> ZDRCreateCStringFromStringWithEncoding(
    const HBString* string, HBEncoding encoding)
{
    // A null string is turned into empty bytes, so that null and empty end in the same log and the
    // same empty result.
    auto bytes = string ? HBStringEncode(string, encoding, ' ') : std::string();
    if (!bytes.empty())
        return bytes;
    ZDRLogErr("Conversion to C string failed");
    return std::nullopt;
}

std::optional<std::string> ZDRCreateCStringFromString(const HBString* string)
{
    return ZDRCreateCStringFromStringWithEncoding(string, HBEncoding::ASCII);
}

HBRef<HBString> ZDRCopyResolvedPathFromPath(const HBString* path)
{
    if (path->isEmpty())
        return nullptr;
    // With an error code the file system calls report failures here instead of throwing
    // filesystem_error.
    std::error_code failure;
    auto absolute = std::filesystem::absolute(path->text(), failure);
    auto resolved = std::filesystem::weakly_canonical(absolute, failure);
    if (failure)
        return nullptr;
    if (!resolved.has_filename()) // "/folder/" that is missing
        resolved = resolved.parent_path();
    return HBStringCreate(resolved.native());
}

HBRef<HBURL> ZDRCopyResolvedURLFromFileURL(HBURL* url)
{
    auto path = url->copyFileSystemPath();
    auto resolved = path ? ZDRCopyResolvedPathFromPath(path) : nullptr;
    // A URL without a path, one that can't be resolved and one that is already resolved all come
    // back as the same object.
    if (!resolved || HBEqual(path, resolved))
        return url;
    return HBURLCreateWithFileSystemPath(resolved->text(), url->isFolder());
}

// Resolved if it can be; empty for what is no file.
static std::string pathOf(const HBURL* url)
{
    auto path = url ? url->copyFileSystemPath() : nullptr;
    if (!path)
        return {};
    auto resolved = ZDRCopyResolvedPathFromPath(path);
    return std::string((resolved ? resolved : path)->text());
}

HBRef<HBMutableString> ZDRCopyRelativePathBetweenURLs(
    const HBURL* referenceURL, const HBURL* targetURL)
{
    auto relative = HBMutableStringCreate();
    // A document is replaced by its folder, since relative paths start there.
    auto parent =
        referenceURL->isFolder() ? nullptr : HBURLCreateByDeletingLastComponent(referenceURL);
    auto folderPath = pathOf(parent ? parent.get() : referenceURL);
    auto targetPath = pathOf(targetURL);
    if (folderPath.empty() || targetPath.empty()) {
        ZDRLogErr("ZDRCopyRelativePathBetweenURLs , referenceURL and targetURL does not share "
                  "common root path");
        return relative;
    }
    auto folders = HBSplit(folderPath, "/", false);
    auto target = HBSplit(targetPath, "/", false);
    // Skips the folders that both share. From "/a/b/scene" to "/a/c/image.png" the lists are a, b
    // and a, c, image.png: b remains on the way up and gives "../", then "c/image.png" is
    // appended. A target equal to the folder gives an empty string.
    auto [up, down] = std::mismatch(folders.begin(), folders.end(), target.begin(), target.end());
    for (; up != folders.end(); up++)
        relative->append("../");
    for (; down != target.end(); down++) {
        relative->append(*down);
        if (down + 1 != target.end())
            relative->append("/");
    }
    return relative;
}

double ZDRParseVersionNumber(const HBString* text)
{
    if (!text) {
        ZDRLogWarn("ZDRParseVersionNumber - No version found");
        return 0;
    }
    double version = 0, scale = 1;
    // Each component weighs a hundredth of the one before, so "1.10" (1.1) ranks above "1.9"
    // (1.09). This order holds for components below 100: "1.100" gives 2, just like "2".
    for (auto component : HBSplit(text->text(), ".")) {
        version += double(HBParseInteger(component)) / scale;
        scale *= 100;
    }
    return version;
}

int32_t ZDRMakePowerOfTwo(int64_t n)
{
    int32_t power = 1;
    // For 5 the steps are 1, 2, 4, 8. Zero and negative n give 1, and the second condition stops
    // at 2^30, before doubling would overflow int32_t.
    while (power < n && power < 1 << 30)
        power *= 2;
    return power;
}

// Asks the C library, whose answer also covers what the kernel supports. The compiler's own
// __builtin_cpu_supports would bring code that runs when the library is loaded.
static uint32_t detectCPUCaps()
{
    uint32_t caps = 0;
#ifdef __x86_64__
    static constexpr std::pair<unsigned, uint32_t> kFeatures[] = {
        {x86_cpu_SSE2, kZDRCPUCapSSE2},
        {x86_cpu_SSE3, kZDRCPUCapSSE3},
        {x86_cpu_SSSE3, kZDRCPUCapSSSE3},
        {x86_cpu_SSE4_1, kZDRCPUCapSSE41},
        {x86_cpu_SSE4_2, kZDRCPUCapSSE42},
        {x86_cpu_AVX, kZDRCPUCapAVX},
        {x86_cpu_FMA, kZDRCPUCapFMA},
    };
    for (auto [feature, cap] : kFeatures) {
        if (x86_cpu_active(feature))
            caps |= cap;
    }
#endif
    return caps;
}

uint32_t ZDRGetCPUCaps()
{
    // Can't be a real result, since the caps use only the seven lowest bits; 0 is a valid answer,
    // as on other processors.
    static constexpr uint32_t kUnknown = ~0u;
    static constinit std::atomic<uint32_t> cached = kUnknown;
    // Relaxed order is enough: threads that arrive together each detect the same value, and no
    // other data depends on the store.
    uint32_t caps = cached.load(std::memory_order_relaxed);
    if (caps == kUnknown) {
        caps = detectCPUCaps();
        cached.store(caps, std::memory_order_relaxed);
    }
    return caps;
}
