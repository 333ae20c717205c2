/*
 * Puts pictures on the GPU through the renderer context and reads pixels, sizes and counters back,
 * to check how textures are made, shared, counted and dropped. Each test runs once for each of two
 * GL profiles, on a fixture that owns a GPU and keeps its GL context locked. Picture files are put
 * together in memory, become images, and turn into textures when an image is bound to a texture
 * unit; the resource manager then holds them within the limit of its cache. The last tests turn to
 * render targets, whose memory the context counts from setup to deletion.
 */
#include "LogLines.h"
#include "PictureFiles.h"
#include "TextureFiles.h"
#include "ZandorRuntime/Engine/ResourceManager/GPUFixture.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRFramebuffer.h"

#include <cstring>

class TexturesOnTheGPU : public testing::TestWithParam<int32_t> {
protected:
    // The texture at the middle of the target.
    Pixel drawn(const std::vector<HBRef<ZDRImage>>& images, const std::string& color,
        int32_t size = 8, int32_t x = 4)
    {
        // The expression in color may use the samplers a and b and the place v. The vertex part
        // maps positions from -1..1 to 0..1, so the picture covers the target exactly once.
        auto program = makeProgram("uniform sampler2D a;\nuniform sampler2D b;\nvarying vec2 v;\n"
                                   "void main() { gl_FragColor = "
                + color + "; }\n",
            "varying vec2 v;\n", "v = a_position.xy * .5 + .5;");
        GLPicture picture(size, size);
        // The program has to be in use before its uniforms can be set below.
        auto object = gpu.use(program);
        for (int32_t i = 0; i < int32_t(images.size()); i++) {
            // Sampler a reads unit 0 and sampler b the unit of any later picture, so there is room
            // for two pictures at most.
            ZDRRendererContextSetIntUniformAtLocation(gpu.context,
                ZDRFXGLSLProgramObjectGetUniformLocationOfSymbolNamed(object, i ? "b"_hb : "a"_hb),
                i);
            gpu.bind(images[size_t(i)], i);
        }
        gpu.draw(makeCover());
        // Units are emptied before the pixel is read, so that one call of drawn leaves no texture
        // bound for the next.
        ZDRRendererContextUnbindTextureUnits(gpu.context);
        Pixel pixel = readPixel(x, 4);
        // GL keeps an error until somebody asks, so this covers all calls since the last question,
        // not just the drawing.
        EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
        return pixel;
    }

    std::pair<int, int> sizeInGL(const HBRef<ZDRTexture>& texture)
    {
        // Asks GL itself about level 0 rather than trusting the fields of the texture. Afterwards
        // no 2D texture is bound to the active unit, so a test that wants to draw has to bind
        // again.
        GLint width = 0, height = 0;
        glBindTexture(GL_TEXTURE_2D, GLuint(texture->name));
        glGetTexLevelParameteriv(GL_TEXTURE_2D, 0, GL_TEXTURE_WIDTH, &width);
        glGetTexLevelParameteriv(GL_TEXTURE_2D, 0, GL_TEXTURE_HEIGHT, &height);
        glBindTexture(GL_TEXTURE_2D, 0);
        return {width, height};
    }

    // The order matters: the lock is made from the context of gpu, so gpu has to come first. They
    // go in reverse, the lock before the context it refers to.
    GPU gpu{GetParam()};
    HGLContextLock lock{gpu.glContext};
};

INSTANTIATE_TEST_SUITE_P(
    ZDR, TexturesOnTheGPU, testing::Values(kHGLProfileLegacy, kHGLProfile3_2Core), nameOfProfile);

static HBRef<ZDRImage> imageOf(const std::string& file)
{
    // The size is passed along because the files contain zero bytes. The bytes need not be a
    // picture at all; one test relies on that.
    return ZDRImageCreateWithData(HBDataCreate(file.data(), int64_t(file.size())).get());
}

static HBRef<ZDRImage> plainImage(const std::vector<uint8_t>& color, int width = 1, int height = 1)
{
    // The length of color is the number of channels: three values make an RGB file, four one with
    // alpha.
    std::vector<uint8_t> pixels;
    for (int i = 0; i < width * height; i++)
        pixels.insert(pixels.end(), color.begin(), color.end());
    return imageOf(encodePicture("png", width, height, int(color.size()), pixels));
}

TEST_P(TexturesOnTheGPU, HaveTheColoursOfTheirPictures)
{
    // The expected values are slightly below the original ones, as when a colour is multiplied by
    // alpha and divided again: 200 * 128 / 255 gives 100, and 100 * 255 / 128 gives 199 without
    // its fraction.
    EXPECT_EQ(
        drawn({plainImage({200, 100, 50, 128})}, "texture2D(a, v)"), (Pixel{199, 99, 49, 128}));
    // The same in many strips, with a rest of one pixel in each row.
    EXPECT_EQ(drawn({plainImage({200, 100, 50, 128}, 301, 700)}, "texture2D(a, v)"),
        (Pixel{199, 99, 49, 128}));

    auto red565 = makeDDS(
        1, 1, 1, 2, {{80, 0x40}, {84, 0}, {88, 16}, {92, 0xF800}, {96, 0x7E0}, {100, 0x1F}});
    // Pixels start behind the 128 bytes of the DDS header. The lower byte comes first, so 00 F8 is
    // 0xF800, which is all of the red mask and nothing else.
    red565[128] = '\0', red565[129] = char(0xF8);
    EXPECT_EQ(drawn({imageOf(red565)}, "texture2D(a, v)"), (Pixel{255, 0, 0, 255}));

    // Rows of three pixels, 9 bytes each: black, black, green.
    auto green = makeDDS(
        3, 3, 1, 27, {{80, 0x40}, {84, 0}, {88, 24}, {92, 0xFF0000}, {96, 0xFF00}, {100, 0xFF}});
    // Byte 7 of a row is the middle one of the third pixel, bytes 6 to 8, where the mask 0xFF00
    // finds green. Rows of 9 bytes are no multiple of four, so an upload that expects padded rows
    // would shift the second and third.
    for (size_t row = 0; row < 3; row++)
        green[128 + row * 9 + 7] = char(0xFF);
    // The target is 9 pixels wide, three for each pixel of the picture: x = 8 lies in the green
    // column, x = 1 in the middle of the first black one.
    EXPECT_EQ(drawn({imageOf(green)}, "texture2D(a, v)", 9, 8), (Pixel{0, 255, 0, 255}));
    EXPECT_EQ(drawn({imageOf(green)}, "texture2D(a, v)", 9, 1), (Pixel{0, 0, 0, 255}));

    auto grey = makeDDS(1, 1, 1, 1, {{80, 0x20000}, {84, 0}, {88, 8}});
    grey[128] = char(128);
    EXPECT_EQ(drawn({imageOf(grey)}, "texture2D(a, v)"), (Pixel{128, 128, 128, 255}));
}

TEST_P(TexturesOnTheGPU, AreAsLargeAsTheirPixels)
{
    // Different densities for width and height could give the image another size in points. The
    // texture has to follow the pixels.
    auto wide = imageOf(encodePicture(
        "png", 100, 100, 4, std::vector<uint8_t>(40000, 255), {{"x-dpi", "144"}, {"y-dpi", "72"}}));
    auto texture = gpu.bind(wide);
    EXPECT_EQ(sizeInGL(texture), (std::pair{100, 100}));

    // Each side is limited by itself: 128 shrinks to 64 while 32 stays. The texture still reports
    // the 128 by 32 of its picture, and only GL sees the smaller size.
    ZDRRendererContextSetMaxTextureSize(gpu.context, 64, 64);
    texture = gpu.bind(plainImage({255, 0, 0}, 128, 32));
    EXPECT_EQ(sizeInGL(texture), (std::pair{64, 32}));
    EXPECT_EQ(texture->width, 128);
    EXPECT_EQ(texture->height, 32);

    // Of 128, 64, 32 and 16 pixels the renderer context wants the last three.
    auto levels = imageOf(makeDDS(128, 128, 4, 8192 + 2048 + 512 + 128));
    // The levels take half a byte per pixel, 8192 for 128 by 128 down to 128 for 16 by 16. With a
    // limit of 64 the first is skipped and the second becomes level 0 in GL.
    EXPECT_EQ(sizeInGL(gpu.bind(levels)), (std::pair{64, 64}));
}

TEST_P(TexturesOnTheGPU, HaveTheShapeOfTheirSampler)
{
    auto picture = plainImage({255, 0, 0}, 4, 4), file = imageOf(makeDDS(4, 4, 1, 8));
    // A decoded picture takes the target its sampler asks for, apart from the cube. The DDS file,
    // one block of 8 bytes, stays 2D even when the sampler asks for 3D.
    struct {
        HBRef<ZDRImage> image;
        int32_t type;
        GLenum target;
    } cases[] = {
        {picture, kZDRTextureType1D, GL_TEXTURE_1D},
        {picture, kZDRTextureType3D, GL_TEXTURE_3D},
        {picture, kZDRTextureTypeCube, GL_TEXTURE_2D}, // there is but one face
        {file, kZDRTextureType3D, GL_TEXTURE_2D},
    };
    for (auto& [image, type, target] : cases) {
        auto sampler = ZDRTextureSamplerCreate();
        sampler->textureType = type;
        auto texture = gpu.bind(image, 0, sampler);
        ASSERT_TRUE(texture);
        EXPECT_EQ(texture->targetMode, target);
        GLint width = 0;
        glGetTexLevelParameteriv(target, 0, GL_TEXTURE_WIDTH, &width);
        EXPECT_EQ(width, 4) << type;
        EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR)) << type;
        // The next case binds to the same unit with another target, so this one is cleared away
        // first.
        ZDRRendererContextUnbindTextureUnits(gpu.context);
    }
}

TEST_P(TexturesOnTheGPU, DontDisturbEachOther)
{
    auto red = plainImage({255, 0, 0}), green = plainImage({0, 255, 0});
    // Red plus green gives yellow only if each sampler reads its own unit. Were both to read the
    // same texture, one channel would be missing.
    EXPECT_EQ(drawn({red, green}, "texture2D(a, v) + texture2D(b, v)"), (Pixel{255, 255, 0, 255}));
}

TEST_P(TexturesOnTheGPU, AreThereOnceForEachUseOfMipmaps)
{
    auto image = plainImage({255, 0, 0}, 4, 4);
    // One image has two textures here, one for samplers with mipmaps and one for those without.
    auto mipmapped = ZDRTextureSamplerCreateWithOptions(2, 2, 2, 2, 2, 2);
    auto plain = gpu.bind(image);
    EXPECT_NE(gpu.bind(image, 0, mipmapped), plain);
    EXPECT_EQ(ZDRResourceManagerGetCountOfResidentTexture(gpu.manager), 2);
    // Two textures of 4 * 4 pixels with 4 bytes each make 128. The smaller levels of the mipmapped
    // one are not in this figure.
    EXPECT_EQ(ZDRResourceManagerGetUsedTextureCacheSize(gpu.manager), 128u);
    EXPECT_EQ(gpu.bind(image), plain);
    EXPECT_EQ(ZDRResourceManagerGetResidentTextureAtIndex(gpu.manager, 0), plain);

    // Removing the image has to take both of its textures along, not just the one bound last.
    ZDRResourceManagerRemoveResidentImage(gpu.manager, image);
    EXPECT_EQ(ZDRResourceManagerGetUsedTextureCacheSize(gpu.manager), 0u);
    EXPECT_EQ(gpu.context->stats.texCount, 0u);
    EXPECT_EQ(gpu.context->stats.texMemory, 0u);
}

// Without mipmaps that takes a processor seconds for something small.
TEST_P(TexturesOnTheGPU, AreSmoothedByGraphicsCardsAndAmongMipmaps)
{
    auto image = plainImage({255, 0, 0}, 4, 4);
    auto anisotropy = [&](ZDRTextureSampler* sampler) {
        GLint bound = 0;
        GLfloat value = 0;
        gpu.bind(image, 0, sampler);
        // GL answers for the active unit, so this needs unit 0, where the image has just been
        // bound, to be the active one.
        glGetIntegerv(GL_SAMPLER_BINDING, &bound);
        glGetSamplerParameterfv(GLuint(bound), GL_TEXTURE_MAX_ANISOTROPY_EXT, &value);
        return value;
    };
    GLfloat most = 0;
    glGetFloatv(GL_MAX_TEXTURE_MAX_ANISOTROPY_EXT, &most);
    std::string_view renderer = reinterpret_cast<const char*>(glGetString(GL_RENDERER));
    // Only a name that starts with one of these words counts as a software renderer.
    bool isProcessor = renderer.find("llvmpipe") == 0 || renderer.find("softpipe") == 0;
    EXPECT_EQ(anisotropy(ZDRTextureSamplerCreateWithOptions(2, 2, 2, 2, 2, 2).get()), most);
    EXPECT_EQ(anisotropy(ZDRTextureSamplerGetDefault()), isProcessor ? 1 : most);
}

TEST_P(TexturesOnTheGPU, StayWithinTheirCache)
{
    // Room for two textures, as a picture of 4 by 4 pixels takes 64 bytes.
    ZDRResourceManagerSetTextureCacheSize(gpu.manager, 2 * 64);
    std::vector<HBRef<ZDRImage>> images;
    for (int i = 0; i < 4; i++) {
        images.push_back(plainImage({uint8_t(i), 0, 0}, 4, 4));
        gpu.bind(images.back());
        // This makes the second picture the one unused for longest, although it came later than
        // the first.
        if (i == 1)
            gpu.bind(images[0]); // used again
        // Without a flush after the third, the third and fourth are used between the same two
        // flushes, so neither may push out the other.
        if (i != 2)
            ZDRResourceManagerFlush(gpu.manager, gpu.context);
    }
    std::vector<bool> resident;
    for (const auto& image : images)
        resident.push_back(ZDRResourceManagerIsImageResident(gpu.manager, image));
    // The second went for the third, the first for the fourth.
    EXPECT_EQ(resident, (std::vector<bool>{false, false, true, true}));
}

TEST_P(TexturesOnTheGPU, AreNotTriedAgainWhenTheyCannotBeRead)
{
    LogLines log;
    auto pvr = imageOf(makePVR(8, 8, 32));
    auto broken = imageOf("no picture");
    for (int frame = 0; frame < 3; frame++) {
        EXPECT_FALSE(gpu.bind(pvr));
        EXPECT_FALSE(gpu.bind(broken));
        ZDRResourceManagerFlush(gpu.manager, gpu.context);
    }
    // Three frames with two unreadable pictures may log one line for each picture, not one for
    // each attempt.
    EXPECT_LE(log.take().size(), 2u);
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
    EXPECT_EQ(gpu.context->stats.texCount, 0u);
}

TEST_P(TexturesOnTheGPU, OfSmallImagesCanShareAnAtlas)
{
    ZDRResourceManagerSetAllowsTexturePacking(gpu.manager, true);
    // Four squares of 32 fit into 64 by 64, so both textures lie in one atlas and share its GL
    // name.
    auto packer = ZDRTexturePackerCreateWithSize(64, 64);
    auto first = ZDRTexturePackerAllocateTextureWithSize(packer, gpu.context, 32, 32);
    auto second = ZDRTexturePackerAllocateTextureWithSize(packer, gpu.context, 32, 32);
    EXPECT_EQ(first->name, second->name);
    ZDRRendererContextUpdateSubTextureWithImage(gpu.context, uint32_t(second->name),
        int32_t(second->offsetX), int32_t(second->offsetY), plainImage({0, 0, 255}, 32, 32).get());
    // Copied before the releases, so that the checks don't depend on what a release leaves in
    // first.
    auto name = GLuint(first->name);
    EXPECT_TRUE(ZDRTexturePackerReleaseTexture(packer, gpu.context, first));
    // The atlas has to live as long as one of its textures does; it goes with the second.
    EXPECT_TRUE(glIsTexture(name));
    EXPECT_TRUE(ZDRTexturePackerReleaseTexture(packer, gpu.context, second));
    EXPECT_FALSE(glIsTexture(name));
    EXPECT_TRUE(packer->packers.empty());
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

// Framebuffers

static HBRef<ZDRFramebuffer> makeFramebuffer(
    std::initializer_list<std::pair<HBString*, bool>> targets, uint32_t samples = 0,
    uint32_t buffers = 1)
{
    // Each target is a slot with a flag: true makes it a texture, false a renderbuffer. The size
    // is always 64 by 64, on which the byte counts in the next test rest.
    auto framebuffer = ZDRFramebufferCreateWithBufferCount(buffers);
    for (auto [slot, rendersToTexture] : targets)
        ZDRFramebufferAddRenderTarget(framebuffer, slot,
            ZDRRenderTargetCreate(ZDRRenderBufferGetBufferTypeForSlot(slot), 0, rendersToTexture)
                .get());
    ZDRFramebufferSetSize(framebuffer, 64, 64);
    ZDRFramebufferSetSamples(framebuffer, samples);
    return framebuffer;
}

TEST_P(TexturesOnTheGPU, OfFramebuffersAreCountedUntilTheyGo)
{
    HBString *color = kZDRFramebufferColorSlot0Key, *depth = kZDRFramebufferDepthSlot0Key;
    // Built on the GL context of the first, so that a framebuffer set up by one can be deleted
    // through the other.
    GPU other(GetParam(), gpu.glContext);
    // Colour takes 4 bytes per pixel, 64 * 64 * 4 = 16384, and depth 3, which is 12288. Three
    // buffers triple both. Four samples give 4 * 28672 = 114688, and asking for eight gives the
    // same. Depth and stencil together take 4 bytes, so with colour that is 32768.
    struct {
        HBRef<ZDRFramebuffer> framebuffer;
        uint32_t texMemory, rboMemory, fboMemory;
    } cases[] = {
        {makeFramebuffer({{color, true}, {depth, false}}), 16384, 12288, 28672},
        {makeFramebuffer({{color, true}, {depth, false}}, 0, 3), 49152, 36864, 86016},
        {makeFramebuffer({{color, false}, {depth, false}}, 4), 0, 114688, 114688},
        {makeFramebuffer({{color, false}, {depth, false}}, 8), 0, 114688, 114688},
        {makeFramebuffer({{color, false}, {depth, false}, {kZDRFramebufferStencilSlot0Key, false}}),
            0, 32768, 32768},
    };
    for (auto& [framebuffer, texMemory, rboMemory, fboMemory] : cases) {
        // The stats read are those of gpu.context, which did the setup, even when the other
        // context deletes. Each framebuffer goes through this twice, so deleting must leave it fit
        // for another setup.
        for (ZDRRendererContext* deleter : {gpu.context.get(), other.context.get()}) {
            const ZDRRendererContextStats& stats = gpu.context->stats;
            EXPECT_TRUE(ZDRRendererContextSetupFramebuffer(gpu.context, framebuffer));
            EXPECT_EQ(stats.texMemory, texMemory);
            EXPECT_EQ(stats.rboMemory, rboMemory);
            EXPECT_EQ(stats.fboMemory, fboMemory);
            ZDRRendererContextDeleteFramebuffer(deleter, framebuffer);
            EXPECT_EQ(stats.texMemory + stats.rboMemory + stats.fboMemory + stats.texCount
                    + stats.rboCount + stats.fboCount,
                0u);
        }
    }
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

TEST_P(TexturesOnTheGPU, FillAllSlotsOfAFramebuffer)
{
    auto framebuffer = makeFramebuffer(
        {{kZDRFramebufferColorSlot0Key, true}, {kZDRFramebufferColorSlot1Key, true}});
    ASSERT_TRUE(ZDRRendererContextSetupFramebuffer(gpu.context, framebuffer));
    ZDRRendererContextBindFramebuffer(gpu.context, framebuffer);
    glClearColor(0, 1, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    // The clear reaches the second slot only if binding has made both slots draw buffers. Reading
    // has to be pointed at that slot, or the pixel would come from the first.
    glReadBuffer(GL_COLOR_ATTACHMENT1);
    EXPECT_EQ(readPixel(9, 9), (Pixel{0, 255, 0, 255}));
    ZDRRendererContextUnbindFramebuffer(gpu.context);
    ZDRRendererContextDeleteFramebuffer(gpu.context, framebuffer);

    LogLines log;
    // A side of 0 makes setup fail with one line in the log.
    ZDRFramebufferSetSize(framebuffer, 0, 64);
    EXPECT_FALSE(ZDRRendererContextSetupFramebuffer(gpu.context, framebuffer));
    EXPECT_EQ(log.take().size(), 1u);
}
