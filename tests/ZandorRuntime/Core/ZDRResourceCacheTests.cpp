/*
 * Exercises the cache that finds an image by its source, which may be a URL, a path string or
 * data. The cache doesn't keep images alive: an entry goes with its image, and also when the file
 * behind the source has changed since the image was cached. Most tests go through the shared cache
 * by way of the ZDRImage functions, so they use files in temporary folders of their own.
 */
#include "ZandorRuntime/Core/ZDRResourceCache.h"

#include "Host/Base/HBURL.h"
#include "LogLines.h"
#include "TemporaryFolder.h"
#include "ZandorRuntime/Core/ZDRImage.h"

#include <thread>

// Makes a new object on each call, so that finding an image shows sources being compared by value.
static HBRef<HBURL> fileURL(const std::string& path)
{
    return HBURLCreateWithFileSystemPath(path, false);
}

TEST(ZDRResourceCache, GivesOneImageForOneSource)
{
    TemporaryFolder folder;
    std::string path = folder.write("a.png", "a");
    auto image = ZDRImageCreateWithURL(fileURL(path).get());
    auto url = fileURL(path);
    ZDRImageCacheImageWithSource(image, url);
    EXPECT_EQ(ZDRImageGetCachedImageForSource(fileURL(path).get()), image);

    auto cache = ZDRResourceCacheGetSharedInstance();
    EXPECT_EQ(ZDRResourceCacheGetSource(cache, image).get(), url.get());
    auto sameURL = fileURL(path);
    // Caching the image again under an equal source makes the cache hold the newer source object.
    ZDRImageCacheImageWithSource(image, sameURL);
    EXPECT_EQ(ZDRResourceCacheGetSource(cache, image).get(), sameURL.get());
    // The last reference goes, and the entry with it.
    image = nullptr;
    EXPECT_EQ(ZDRImageGetCachedImageForSource(url), nullptr);
}

TEST(ZDRResourceCache, ForgetsFilesThatOthersHaveReplaced)
{
    TemporaryFolder folder;
    LogLines log;
    std::string path = folder.write("a.png", "a");
    auto url = fileURL(path);
    auto image = ZDRImageCreateWithURL(url);
    ZDRImageCacheImageWithSource(image, url);
    EXPECT_EQ(ZDRImageGetCachedImageForSource(url), image);

    // Puts another file in the place of the cached one, under the same path.
    std::filesystem::rename(folder.write("b.png", "b"), path);
    EXPECT_EQ(ZDRImageGetCachedImageForSource(url), nullptr);
    EXPECT_EQ(log.take(),
        std::vector<std::string>{"Vorlane: warning, ZDRResourceCacheGetResource - image changed on "
                                 "disk - ignore cache"});
    EXPECT_EQ(ZDRImageGetCachedImageForSource(url), nullptr);
    // The first lookup dropped the entry and logged it, so the second finds nothing and has
    // nothing to report.
    EXPECT_TRUE(log.take().empty());

    ZDRImageCacheImageWithSource(image, url);
    folder.write("a.png", "written in place");
    EXPECT_EQ(ZDRImageGetCachedImageForSource(url), nullptr);
}

TEST(ZDRResourceCache, KeepsWhatWasCachedBeforeItsFileCame)
{
    TemporaryFolder folder;
    auto path = HBStringCreate(folder / "later.png");
    auto image = ZDRImageCreate();
    ZDRImageCacheImageWithSource(image, path);
    EXPECT_EQ(ZDRImageGetCachedImageForSource(path), image);
    // A file that appears counts as a change, so the image is given only as long as its path has
    // no file.
    folder.write("later.png", "now");
    EXPECT_EQ(ZDRImageGetCachedImageForSource(path), nullptr);
}

TEST(ZDRResourceCache, RemovesOnlyWhatNamesTheDyingImage)
{
    // A cache apart from the shared one, so that its entries can be counted below.
    auto cache = ZDRResourceCacheCreate();
    auto a = HBDataCreate("a", 1), b = HBDataCreate("b", 1);
    auto first = ZDRImageCreate(), second = ZDRImageCreate();
    ZDRResourceCacheAddResource(cache, a, first);
    ZDRResourceCacheAddResource(cache, b, first);
    ZDRResourceCacheAddResource(cache, a, second); // takes the place of the first
    // Its entry under b goes, but the one under a names the second image by now and must stay,
    // which leaves one.
    first = nullptr;
    EXPECT_EQ(ZDRResourceCacheGetResource(cache, a).get(), second.get());
    EXPECT_EQ(ZDRResourceCacheGetResource(cache, b), nullptr);
    EXPECT_EQ(cache->entries.size(), 1u);

    ZDRResourceCacheRemoveResource(cache, second);
    EXPECT_EQ(ZDRResourceCacheGetResource(cache, a), nullptr);
    EXPECT_EQ(ZDRResourceCacheGetSource(cache, second), nullptr);
}

// One thread looks images up while another drops the last reference to them.
TEST(ZDRResourceCache, HandsOutNoDyingImages)
{
    TemporaryFolder folder;
    auto source = fileURL(folder.write("a.png", "a"));
    std::atomic<bool> isOver = false;
    std::thread reader([&] {
        while (!isOver) {
            auto image = ZDRImageGetCachedImageForSource(source);
            EXPECT_TRUE(!image || image->retainCount() > 0);
        }
    });
    for (int i = 0; i < 5000; i++) {
        // Replaces the entry of the pass before and dies at the end of this one, perhaps in the
        // middle of a lookup. The reader must then get null or an image that it holds itself.
        auto image = ZDRImageCreate();
        ZDRImageCacheImageWithSource(image, source);
    }
    // Has to come before the join, or the reader would never leave its loop.
    isOver = true;
    reader.join();
}
