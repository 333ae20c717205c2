/*
 * Checks what images answer about size, alpha and pixels, and what is left of them after an
 * archive round trip. Small pictures and textures are encoded as strings, which imageOf turns into
 * images without a file on disk. Answers can come from the source or from a cached bitmap, so the
 * parameterised tests ask a fresh image and one decoded beforehand and expect the same. The
 * archive tests pair archive with read: the options decide whether pictures are embedded or
 * referred to, and where a relative path starts.
 */
#include "ZandorRuntime/Core/ZDRImage.h"

#include "LogLines.h"
#include "PictureFiles.h"
#include "TemporaryFolder.h"
#include "TextureFiles.h"
#include "ZandorRuntime/Core/ZDRImageLoading.h"

#include <algorithm>

static HBRef<ZDRImage> imageOf(const std::string& file)
{
    // The data object is a temporary that gives up its reference when the statement ends, so what
    // the image decodes later must be held by the image itself.
    return ZDRImageCreateWithData(dataWith(file).get());
}

static std::vector<int> bytesOf(const HGBitmap* bitmap)
{
    const HGPixelLayout& layout = bitmap->layout;
    // Widened to int so that a failed comparison prints plain numbers. The range covers whole
    // rows, including padding if bytesPerRow exceeds the width in bytes, and the copy outlives a
    // bitmap that the caller holds just for the call.
    return std::vector<int>(bitmap->bytes(), bitmap->bytes() + layout.bytesPerRow * layout.height);
}

// Size

namespace {

struct SizeCase {
    const char* name;
    std::string file;
    ZDRVector2 size;
    int64_t bitmapWidth, bitmapHeight; // 0: no bitmap
};

class ZDRImageSizes : public testing::TestWithParam<SizeCase> { };

} // namespace

static std::string encodeWithResolution(const char* horizontal, const char* vertical)
{
    return encodeBlackPicture("png", 100, 100, {{"x-dpi", horizontal}, {"y-dpi", vertical}});
}

// Orientation 6 is a quarter turn, so 640 by 480 shows as 480 by 640, while 3 is a half turn and
// keeps the sides. At 72 dots per inch across and 144 down, a pixel is twice as wide as it is
// high, which makes 100 by 100 show as 200 by 100. The textures have a size but yield no bitmap.
INSTANTIATE_TEST_SUITE_P(, ZDRImageSizes,
    testing::Values(
        SizeCase{"TurnedCamera", withOrientation(encodeBlackPicture("jpeg", 640, 480), 6),
            {480, 640}, 640, 480},
        SizeCase{"UpsideDownCamera", withOrientation(encodeBlackPicture("jpeg", 640, 480), 3),
            {640, 480}, 640, 480},
        SizeCase{"WidePixels", encodeWithResolution("72", "144"), {200, 100}, 100, 100},
        SizeCase{"HighPixels", encodeWithResolution("144", "72"), {100, 200}, 100, 100},
        SizeCase{"DDS", makeDDS(8, 4, 1, 16), {8, 4}, 0, 0},
        SizeCase{"PVR", makePVR(8, 4, 32), {8, 4}, 0, 0}),
    [](const auto& info) { return info.param.name; });

TEST_P(ZDRImageSizes, AreThoseOnTheScreen)
{
    auto expectEach = [](ZDRImage* image) {
        EXPECT_EQ(ZDRImageGetSize(image), GetParam().size);
        EXPECT_TRUE(ZDRImageIsValid(image));
        auto bitmap = ZDRImageCopyBitmap(image, true);
        EXPECT_EQ(bitmap ? bitmap->layout.width : 0, GetParam().bitmapWidth);
        EXPECT_EQ(bitmap ? bitmap->layout.height : 0, GetParam().bitmapHeight);
    };
    expectEach(imageOf(GetParam().file).get());
    auto decodedFirst = imageOf(GetParam().file);
    ZDRImageCacheBitmap(decodedFirst);
    expectEach(decodedFirst);
}

TEST(ZDRImage, IsReadFromItsFile)
{
    TemporaryFolder folder;
    auto path = HBStringCreate(folder.write("a b.DDS", makeDDS(8, 4, 1, 16)));
    auto texture = ZDRImageCreateWithPath(path);
    EXPECT_TRUE(ZDRImageIsDDS(texture));
    EXPECT_FALSE(ZDRImageIsPVRTC(texture));
    EXPECT_EQ(ZDRImageGetDDSInfo(texture)->levels.size(), 1u);

    // A PNG under a texture's extension: the content decides, not the name.
    path = HBStringCreate(folder.write("c.dds", encodeBlackPicture("png", 5, 6)));
    auto picture = ZDRImageCreateWithPath(path);
    EXPECT_FALSE(ZDRImageIsDDS(picture));
    EXPECT_EQ(ZDRImageGetSize(picture), (ZDRVector2{5, 6}));
}

TEST(ZDRImage, IsInvalidForGoodWhenNothingCanBeRead)
{
    TemporaryFolder folder;
    auto path = HBStringCreate(folder / "late.png");
    auto image = ZDRImageCreateWithPath(path);
    EXPECT_EQ(ZDRImageGetSize(image), (ZDRVector2{0, 0}));
    EXPECT_FALSE(ZDRImageIsValid(image));
    EXPECT_EQ(ZDRImageCopyBitmap(image, true), nullptr);
    folder.write("late.png", encodeBlackPicture("png", 5, 6));
    // The same image is asked again once the file exists, so the size of 0 by 0 found earlier must
    // not have been remembered.
    EXPECT_EQ(ZDRImageGetSize(image), (ZDRVector2{5, 6}));

    EXPECT_FALSE(ZDRImageIsValid(ZDRImageCreateWithURL(nullptr).get()));
    // A cube and an attachment count as valid though neither has been given a picture.
    EXPECT_TRUE(ZDRImageIsValid(ZDRImageCreateWithType(kZDRImageTypeCube).get()));
    auto attachment = ZDRImageCreate();
    ZDRImageSetAttribute(attachment, kZDRImageIsAttachment, kHBTrue);
    EXPECT_TRUE(ZDRImageIsValid(attachment));
}

// Alpha

namespace {

struct AlphaCase {
    const char* name;
    std::string file;
    bool hasAlpha;
};

class ZDRImageAlpha : public testing::TestWithParam<AlphaCase> { };

} // namespace

static std::string encodeWithAlpha(uint8_t alpha)
{
    // The first pixel is opaque and the second carries the alpha under test, so looking at the
    // first alone would give the wrong answer.
    return encodePicture("png", 2, 1, 4, {9, 9, 9, 255, 9, 9, 9, alpha});
}

// Alpha 254 still passes for opaque, and 253 no longer does. The two textures differ just in the
// entry at 104, which therefore settles the answer for them.
INSTANTIATE_TEST_SUITE_P(, ZDRImageAlpha,
    testing::Values(AlphaCase{"Opaque", encodeWithAlpha(255), false},
        AlphaCase{"AllButOpaque", encodeWithAlpha(254), false},
        AlphaCase{"Transparent", encodeWithAlpha(253), true},
        AlphaCase{"WithoutChannel", encodeBlackPicture("png", 2, 1), false},
        AlphaCase{"TextureWithout", makeDDS(4, 4, 1, 16, {{84, 0x35545844}}), false},
        AlphaCase{"TextureWith", makeDDS(4, 4, 1, 16, {{84, 0x35545844}, {104, 255}}), true},
        AlphaCase{"PVR", makePVR(8, 8, 32), true}),
    [](const auto& info) { return info.param.name; });

TEST_P(ZDRImageAlpha, CountsBelow254)
{
    auto image = imageOf(GetParam().file);
    EXPECT_EQ(ZDRImageHasAlpha(image), GetParam().hasAlpha);
    EXPECT_TRUE(image->flags & kZDRImageAlphaKnown);
    // Finding the answer must not leave decoded pixels behind in an image that had none cached.
    EXPECT_EQ(image->bitmap, nullptr);

    auto decodedFirst = imageOf(GetParam().file);
    auto bitmap = ZDRImageCopyBitmap(decodedFirst, true);
    EXPECT_EQ(ZDRImageHasAlpha(decodedFirst), GetParam().hasAlpha);
    // A bitmap that was there before must stay, and be the same object. For textures both sides
    // are null.
    EXPECT_EQ(decodedFirst->bitmap, bitmap) << "dropped by the question";
}

// A pixel that ends the file would make the decoder fail: the header answers alone.
TEST(ZDRImage, AnswersWithoutDecodingWhenTheFormatHasNoAlpha)
{
    std::string jpeg = encodeBlackPicture("jpeg", 64, 64);
    // FF DA is the marker that opens a JPEG's scan, so the cut leaves the headers, with the size
    // and the channels, and no pixels.
    auto image = imageOf(jpeg.substr(0, jpeg.find("\xFF\xDA")));
    EXPECT_FALSE(ZDRImageHasAlpha(image));
    EXPECT_TRUE(image->flags & kZDRImageAlphaKnown);
}

// Pixels

static HBRef<HGImage> pictureOf(
    int64_t width, int64_t height, uint8_t value, HGAlphaKind kind = HGAlphaKind::PremultipliedLast)
{
    // Colour and alpha get the same value, which keeps a premultiplied picture well formed, since
    // no colour may exceed its alpha.
    std::vector<uint8_t> bytes(size_t(4 * width * height), value);
    return HGImageCreate(
        {width, height, 4 * width, HGByteOrder::RGBA, kind}, bytes.data(), int64_t(bytes.size()));
}

TEST(ZDRImage, KeepsThePictureItWasMadeFrom)
{
    auto picture = pictureOf(3, 2, 200);
    auto image = ZDRImageCreateWithHGImage(picture);
    EXPECT_EQ(ZDRImageCopyHGImage(image), picture);
    EXPECT_EQ(ZDRImageGetSize(image), (ZDRVector2{3, 2}));
    EXPECT_TRUE(ZDRImageHasAlpha(image));
    EXPECT_EQ(bytesOf(ZDRImageCopyBitmap(image, true).get()), std::vector<int>(24, 200));
    ZDRImageReleaseBitmapCache(image);
    // With false nothing is decoded anew, so a released cache yields null.
    EXPECT_EQ(ZDRImageCopyBitmap(image, false), nullptr);

    // The fourth byte is 200 here too, but the layout declares it skipped, so it must not count as
    // alpha.
    auto opaque = ZDRImageCreateWithHGImage(pictureOf(3, 2, 200, HGAlphaKind::SkippedLast).get());
    EXPECT_FALSE(ZDRImageHasAlpha(opaque));
}

TEST(ZDRImage, IsOnlyItsBitmapOnceItIsResized)
{
    auto image = imageOf(encodePicture("png", 64, 64, 3, std::vector<uint8_t>(64 * 64 * 3, 255)));
    // The size keeps the fraction while the bitmap has whole columns: 24.5 becomes 24, hence 24 *
    // 40 * 4 = 3840 bytes below.
    ZDRImageResize(image, 24.5, 40);
    EXPECT_EQ(ZDRImageGetSize(image), (ZDRVector2{24.5, 40}));
    EXPECT_EQ(ZDRImageGetData(image), nullptr);
    // The source data is gone after resizing, so the bitmap could not be made again. Releasing the
    // cache must therefore leave it in place.
    ZDRImageReleaseBitmapCache(image);
    auto bitmap = ZDRImageCopyBitmap(image, false);
    ASSERT_NE(bitmap, nullptr);
    EXPECT_EQ(bytesOf(bitmap), std::vector<int>(24 * 40 * 4, 255));
    EXPECT_FALSE(ZDRImageHasAlpha(image));

    auto picture = pictureOf(4, 4, 128);
    EXPECT_TRUE(ZDRImageHasAlpha(ZDRImageCreateWithHGImageAndSize(picture, 2, 2).get()));
}

TEST(ZDRImage, StaysAsItIsWhenItCannotBeResized)
{
    LogLines log;
    auto empty = ZDRImageCreate();
    ZDRImageResize(empty, 10, 10);
    EXPECT_EQ(ZDRImageGetSize(empty), (ZDRVector2{0, 0}));
    auto picture = pictureOf(4, 3, 128);
    // Half a pixel leaves no whole column to draw into, so the picture stays at 4 by 3. With the
    // empty image above, that makes two log lines.
    auto image = ZDRImageCreateWithHGImageAndSize(picture, 0.5, 10);
    EXPECT_EQ(ZDRImageCopyHGImage(image), picture);
    EXPECT_EQ(ZDRImageGetSize(image), (ZDRVector2{4, 3}));
    EXPECT_EQ(log.take().size(), 2u);
}

TEST(ZDRImage, TellsItsMembers)
{
    auto image = imageOf(encodeWithAlpha(0));
    ZDRImageHasAlpha(image);
    auto variables = ZDRCopyInstanceVariables(image);
    auto source = variables->at<HBDictionary>(0), hasAlpha = variables->at<HBDictionary>(2);
    EXPECT_TRUE(HBEqual(source->get("name"_hb), "data"_hb));
    EXPECT_EQ(ZDRInstanceVariableDescriptionGetAddress(source), &image->source);
    EXPECT_TRUE(HBEqual(hasAlpha->get("name"_hb), "hasAlpha"_hb));
    EXPECT_TRUE(*static_cast<bool*>(ZDRInstanceVariableDescriptionGetAddress(hasAlpha)));
}

// Archives

static HBRef<HBDictionary> archive(ZDRImage* image, HBDictionary* options)
{
    return HBCast<HBDictionary>(ZDRCopyPropertyList(image, nullptr, options, nullptr));
}

static HBRef<ZDRImage> read(HBObject* list, HBDictionary* options = nullptr)
{
    auto image = ZDRImageCreate();
    // A failure is noted but the image is still returned, because ASSERT_TRUE cannot be used in a
    // function that returns a value.
    EXPECT_TRUE(ZDRInitWithPropertyList(image, list, options, nullptr));
    return image;
}

TEST(ZDRImageArchive, EmbedsEveryPicture)
{
    auto options = HBDictionaryCreate({{kZDRIOSerializationKeepsReferencesToFiles, kHBFalse}});
    TemporaryFolder folder;
    // PNG colours are not premultiplied. Decoding scales them by 128 / 255: 200 becomes 100, 100
    // becomes 50 and 50 becomes 25, the pixel that the pictures below are made of directly.
    std::string png = encodePicture("png", 1, 1, 4, {200, 100, 50, 128});
    std::vector<uint8_t> pixel{100, 50, 25, 128};
    auto picture = HGImageCreate({1, 1, 4}, pixel.data(), 4);
    std::vector<HBRef<ZDRImage>> images{imageOf(png),
        ZDRImageCreateWithPath(HBStringCreate(folder.write("a.png", png)).get()),
        ZDRImageCreateWithHGImage(picture), ZDRImageCreateWithHGImageAndSize(picture, 1, 1)};
    for (ZDRImage* image : images) {
        auto copy = read(archive(image, options).get());
        EXPECT_NE(ZDRImageGetData(copy), nullptr);
        ASSERT_NE(copy->bitmap, nullptr) << "not decoded at once";
        EXPECT_EQ(bytesOf(copy->bitmap), (std::vector{100, 50, 25, 128}));
    }

    LogLines log;
    EXPECT_EQ(archive(ZDRImageCreate().get(), options)->get("imageData"_hb), nullptr);
    EXPECT_EQ(log.take().size(), 1u);
}

TEST(ZDRImageArchive, FindsFilesFromTheDocument)
{
    TemporaryFolder folder;
    // The space and the umlaut have to arrive in the relative path as they are, without percent
    // escapes.
    std::string path = folder.write("textures/ä b.png", encodeBlackPicture("png", 5, 6));
    auto image = ZDRImageCreateWithPath(HBStringCreate(path).get());
    ZDRImageSetAttribute(image, kZDRImageIsAttachment, kHBTrue);
    auto enclosing = HBURLCreateWithFileSystemPath(folder.path.native(), true);
    auto options = HBDictionaryCreate({{kZDRIOSerializationEnclosingFolderURLKey, enclosing}});
    auto list = archive(image, options);
    EXPECT_TRUE(HBEqual(list->get("imageRelativePath"_hb), "textures/ä b.png"_hb));

    auto copy = read(list, options);
    EXPECT_EQ(ZDRImageGetSize(copy), (ZDRVector2{5, 6}));
    EXPECT_EQ(ZDRImageGetAttribute(copy, kZDRImageIsAttachment), nullptr);
    // Reading enters the image in the cache under its URL, so a lookup finds this same object.
    EXPECT_EQ(ZDRImageGetCachedImageForSource(ZDRImageGetURL(copy)), copy);

    // Without a document, or when asked to, the whole path.
    auto unresolved = HBDictionaryCreate({{kZDRIOSerializationEnclosingFolderURLKey, enclosing},
        {kZDRIOSceneSourceSkipImagePathResolution, kHBTrue}});
    for (HBDictionary* other : {static_cast<HBDictionary*>(nullptr), unresolved.get()}) {
        auto whole = archive(image, other);
        EXPECT_EQ(whole->get<HBString>("imageRelativePath"_hb)->text(), path);
        // A whole path is read as it stands, even though these options name an enclosing folder.
        EXPECT_EQ(ZDRImageGetSize(read(whole, options).get()), (ZDRVector2{5, 6}));
    }
}

TEST(ZDRImageArchive, RefersToTheWebByURL)
{
    auto url = HBURLCreate("http://example.org/a.png");
    auto list = archive(ZDRImageCreateWithURL(url).get(), nullptr);
    EXPECT_TRUE(HBEqual(list->get("distantImageURL"_hb), "http://example.org/a.png"_hb));
    EXPECT_EQ(list->get("imageRelativePath"_hb), nullptr);

    LogLines log;
    // A file that cannot be found does not fail the reading: read expects success, and the loss
    // shows in the image being invalid and in one log line.
    auto lost = read(HBDictionaryCreate({{"imageRelativePath"_hb, "nowhere.png"_hb}}).get());
    EXPECT_FALSE(ZDRImageIsValid(lost));
    ASSERT_EQ(log.take().size(), 1u);
}

TEST(ZDRImageArchive, BringsBackTheFacesOfCubes)
{
    auto options = HBDictionaryCreate({{kZDRIOSerializationKeepsReferencesToFiles, kHBFalse}});
    auto cube = ZDRImageCreateWithType(kZDRImageTypeCube);
    ZDRImageSetAttribute(cube, kZDRImageSubImage6, imageOf(encodeBlackPicture("png", 5, 5)).get());
    auto list = HBDictionaryCreateMutableCopy(archive(cube, options).get());
    auto copy = read(list);
    EXPECT_EQ(ZDRImageGetImageType(copy), kZDRImageTypeCube);
    EXPECT_TRUE(ZDRImageIsValid(copy));
    auto face = HBCast<ZDRImage>(ZDRImageGetAttribute(copy, kZDRImageSubImage6));
    ASSERT_NE(face, nullptr);
    EXPECT_EQ(ZDRImageGetSize(face), (ZDRVector2{5, 5}));
}
