/*
 * Pictures drawn into an off-screen framebuffer are read back with the top row first and compared,
 * channel by channel, with an expected picture. The comparing functions meet in compare(), whose
 * count, largest difference and map serve both the verdict and the failure message. Only a failed
 * comparison writes files, named after the running test, so expectPicture() belongs inside a test.
 * An example runs in a temporary folder, and the picture it saves there takes the same road.
 */
#include "GLPicture.h"

#include "Host/Base/HBFile.h"
#include "Host/Graphics/HGImageSource.h"
#include "Host/Graphics/HGImageWriter.h"
#include "StoredFiles.h"
#include "TemporaryFolder.h"

#include <algorithm>
#include <epoxy/gl.h>
#include <gtest/gtest.h>

GLPicture::GLPicture(int32_t width, int32_t height)
    : width(width)
    , height(height)
{
    // This marks the test as failed but does not return, so the framebuffer is still made and the
    // destructor has something to delete.
    if (width > 256 || height > 256)
        ADD_FAILURE() << "a picture of " << width << " x " << height << " pixels is too large";
    glGenFramebuffers(1, &framebuffer);
    glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
    glGenRenderbuffers(2, buffers);
    glBindRenderbuffer(GL_RENDERBUFFER, buffers[0]);
    glRenderbufferStorage(GL_RENDERBUFFER, GL_RGBA8, width, height);
    glBindRenderbuffer(GL_RENDERBUFFER, buffers[1]);
    // One buffer packs 24 bits of depth and 8 of stencil, which is why it is attached twice below.
    glRenderbufferStorage(GL_RENDERBUFFER, GL_DEPTH24_STENCIL8, width, height);
    glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_RENDERBUFFER, buffers[0]);
    glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_RENDERBUFFER, buffers[1]);
    glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_STENCIL_ATTACHMENT, GL_RENDERBUFFER, buffers[1]);
    EXPECT_EQ(glCheckFramebufferStatus(GL_FRAMEBUFFER), GLenum(GL_FRAMEBUFFER_COMPLETE));
    glViewport(0, 0, width, height);
}

GLPicture::~GLPicture()
{
    // The GL context of the constructor must still be current here: the names belong to it.
    glBindFramebuffer(GL_FRAMEBUFFER, 0);
    glDeleteFramebuffers(1, &framebuffer);
    glDeleteRenderbuffers(2, buffers);
}

HBRef<HGImage> GLPicture::read() const
{
    HGPixelLayout layout{width, height, width * 4};
    std::vector<uint8_t> bottomUp(size_t(width * height * 4)), pixels(bottomUp.size());
    // Only the binding for reading changes, so drawing goes on into whatever was bound for it.
    glBindFramebuffer(GL_READ_FRAMEBUFFER, framebuffer);
    // The layout has rows without padding. With an alignment of 8 left over from elsewhere, a row
    // of 3 pixels would take 16 bytes instead of 12.
    glPixelStorei(GL_PACK_ALIGNMENT, 1);
    glReadPixels(0, 0, width, height, GL_RGBA, GL_UNSIGNED_BYTE, bottomUp.data());
    // GL keeps an error until it is asked for, so one from the drawing before shows up here too.
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
    // GL gives the bottom row first. Of three rows, row 0 goes to place 2, row 1 stays and row 2
    // goes to place 0.
    for (int32_t row = 0; row < height; row++)
        std::copy_n(bottomUp.data() + row * width * 4, width * 4,
            pixels.data() + (height - 1 - row) * width * 4);
    return HGImageCreate(layout, pixels.data(), int64_t(pixels.size()));
}

// Names of parameterised tests contain slashes, which would otherwise be taken for folders:
// "A/B.Draws/Core" becomes "A-B.Draws-Core". Outside a running test there is no test info to read.
static std::string fileNameOfTest()
{
    auto test = testing::UnitTest::GetInstance()->current_test_info();
    std::string name = std::string(test->test_suite_name()) + "." + test->name();
    std::ranges::replace(name, '/', '-');
    return name;
}

static std::string write(const HBRef<HGImage>& picture, const std::string& name)
{
    std::string folder = VORLANE_PICTURES_FOLDER, path = folder + "/" + name;
    HBFileMakeFolders(folder);
    EXPECT_TRUE(HBFileWrite(path, HGImageCopyEncoded(picture, HGFileFormat::PNG).get()));
    return path;
}

namespace {

// `pixels` counts those beyond the tolerance, while `largest` covers all pixels. A picture can
// therefore have 0 different pixels and a largest difference of 2.
struct Difference {
    int64_t pixels = 0;
    int32_t largest = 0;
    HBRef<HGImage> picture; // black where the two agree, white elsewhere
};

} // namespace

// Without an expected picture of the same size, every pixel differs.
static Difference compare(const HGImage* actual, const HGImage* expected, int32_t tolerance)
{
    Difference difference;
    const HGPixelLayout& layout = actual->layout;
    // `expected` may be null, so it is tested before its layout is read.
    bool isComparable = expected && expected->layout.width == layout.width
        && expected->layout.height == layout.height;
    std::vector<uint8_t> map;
    for (int64_t y = 0; y < layout.height; y++) {
        for (int64_t x = 0; x < layout.width; x++) {
            // Without a comparable picture the loop over the channels is skipped and 255 stands,
            // which is beyond any tolerance below 255.
            int32_t largest = isComparable ? 0 : 255;
            for (int64_t channel = 0; isComparable && channel < 4; channel++) {
                int64_t at = x * 4 + channel;
                // Each picture is stepped through with its own bytesPerRow, as rows of the two may
                // be padded differently. The bytes are widened to signed numbers first: 3 - 5 has
                // to give -2 for abs().
                int32_t a = actual->bytes()[y * layout.bytesPerRow + at];
                int32_t b = expected->bytes()[y * expected->layout.bytesPerRow + at];
                largest = std::max(largest, std::abs(a - b));
            }
            // The tolerance itself still passes: with 2, a channel that is off by 2 agrees and one
            // off by 3 does not.
            bool differs = largest > tolerance;
            difference.pixels += differs;
            difference.largest = std::max(difference.largest, largest);
            uint8_t shade = differs ? 255 : 0;
            map.insert(map.end(), {shade, shade, shade, 255});
        }
    }
    difference.picture = HGImageCreate(
        {layout.width, layout.height, layout.width * 4}, map.data(), int64_t(map.size()));
    return difference;
}

int64_t countDifferentPixels(
    const HBRef<HGImage>& picture, const HBRef<HGImage>& expected, int32_t tolerance)
{
    return compare(picture, expected, tolerance).pixels;
}

// Null when the file cannot be read or gives no image source, which expectPicture() then reports
// as a missing picture.
static HBRef<HGImage> readPicture(const std::string& path)
{
    auto data = HBFileRead(path);
    auto source = data ? HGImageSourceCreateWithData(data) : nullptr;
    return source ? HGImageSourceCreateImage(source) : nullptr;
}

void expectPicture(const HBRef<HGImage>& picture, const HBRef<HGImage>& expected,
    const std::string& name, int32_t tolerance, int64_t allowedPixels)
{
    ASSERT_TRUE(picture);
    Difference difference = compare(picture, expected, tolerance);
    // A missing picture fails whatever number of pixels is allowed. By the count alone, a picture
    // of 15 x 15, 225 pixels, would pass against nothing where 230 may differ.
    if (expected && difference.pixels <= allowedPixels)
        return;
    auto actualPath = write(picture, fileNameOfTest() + ".png");
    auto differencePath = write(difference.picture, fileNameOfTest() + "-difference.png");
    ADD_FAILURE() << (expected ? "The picture is not that of " : "There is no picture ") << name
                  << ": " << difference.pixels << " pixels differ, by " << difference.largest
                  << " at most.\n  " << actualPath << "\n  " << differencePath;
}

void expectPicture(const HBRef<HGImage>& picture, const char* name, int32_t tolerance)
{
    expectPicture(picture, readPicture(storedFile(name)), name, tolerance);
}

void expectExample(int (*example)(), const std::string& name)
{
    TemporaryFolder folder;
    auto here = std::filesystem::current_path();
    // The example saves under a relative name, so the working folder decides where its picture
    // lands.
    std::filesystem::current_path(folder.path);
    int result = example();
    // This comes before the assertion, which leaves the function when it fails and would strand
    // later tests in the temporary folder.
    std::filesystem::current_path(here);
    ASSERT_EQ(result, 0);
    // Drivers place edges in their own way: up to one pixel in 1,000.
    std::string storedName = "../examples/" + name;
    expectPicture(
        readPicture(folder / name), readPicture(storedFile(storedName)), storedName, 3, 230);
}
