// Textures from images, and empty ones.

#include "Host/Base/HBQueue.h"
#include "Host/GL/HGLPixelStore.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRPixels.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContextInternal.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRTexture.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>
#include <cassert>
#include <epoxy/gl.h>

uint32_t ZDRGLFormatToComponentCount(uint32_t format)
{
    switch (format) {
    case GL_RED:
    case GL_LUMINANCE:
        return 1;
    case GL_RG:
        return 2;
    case GL_RGB:
    case GL_BGR:
        return 3;
    case GL_RGBA:
    case GL_BGRA:
        return 4;
    }
    // Formats not listed, such as depth, count as 0 components, which makes their size 0 below for
    // types that hold one component each.
    return 0;
}

uint32_t ZDRGLTextureTypePixelSize(uint32_t format, uint32_t type)
{
    // Types that hold one component are multiplied by the format's components: GL_RGB in GL_FLOAT
    // takes 4 * 3 = 12 bytes. The packed types hold a whole pixel, so the format doesn't matter
    // for them.
    switch (type) {
    case GL_BYTE:
    case GL_UNSIGNED_BYTE:
        return ZDRGLFormatToComponentCount(format);
    case GL_SHORT:
    case GL_UNSIGNED_SHORT:
        return 2 * ZDRGLFormatToComponentCount(format);
    case GL_INT:
    case GL_UNSIGNED_INT:
    case GL_FLOAT:
        return 4 * ZDRGLFormatToComponentCount(format);
    case GL_UNSIGNED_BYTE_3_3_2:
    case GL_UNSIGNED_BYTE_2_3_3_REV:
        return 1;
    case GL_UNSIGNED_SHORT_5_6_5:
    case GL_UNSIGNED_SHORT_5_6_5_REV:
    case GL_UNSIGNED_SHORT_4_4_4_4:
    case GL_UNSIGNED_SHORT_4_4_4_4_REV:
    case GL_UNSIGNED_SHORT_5_5_5_1:
    case GL_UNSIGNED_SHORT_1_5_5_5_REV:
        return 2;
    }
    // Any other type counts as four bytes, which is right for the packed 8_8_8_8 type used for
    // bitmaps here.
    return 4;
}

namespace {

// A unit that no material uses, so that uploading between two binds disturbs neither.
class UploadUnit {
public:
    UploadUnit(ZDRRendererContext* context, uint32_t target, uint32_t name)
        : context(context)
        , target(target)
    {
        glActiveTexture(GL_TEXTURE0 + context->uploadUnit);
        glBindTexture(target, name);
    }
    ~UploadUnit()
    {
        // Uploads leave unit 0 active, not the unit that was active before, so code that binds
        // afterwards must choose its unit itself.
        glBindTexture(target, 0);
        glActiveTexture(GL_TEXTURE0);
        // One for the bind in the constructor and one for this unbind.
        context->stats.texSwitches += 2;
    }
    UploadUnit(const UploadUnit&) = delete;
    UploadUnit& operator=(const UploadUnit&) = delete;

private:
    // As the first member it is made before the texture is bound and destroyed after the
    // destructor has unbound it. The fill functions change GL's unpack settings within its
    // lifetime and don't set them back themselves.
    HGLPixelStore store{HGLPixelStore::Reading};
    ZDRRendererContext* context;
    uint32_t target;
};

// A part of a bitmap's rows.
struct Rows {
    // first is the row's number in the whole bitmap, while pixels points at that row itself, not
    // at the start of the bitmap.
    int64_t first, count;
    const uint8_t* pixels;
};

} // namespace

// 262144 bytes for a strip and eight strips at once, so the converted pixels take at most 2 MB
// unless single rows are longer than a strip.
static constexpr int64_t kStripLength = 256 << 10, kStripsAtOnce = 8;

static void divideRowsByAlpha(const HGBitmap* bitmap, int64_t first, int64_t count, uint8_t* pixels)
{
    const HGPixelLayout& layout = bitmap->layout;
    // The bitmap's rows lie bytesPerRow apart and may have padding; the output is packed at four
    // bytes a pixel.
    for (int64_t row = 0; row < count; row++)
        ZDRPixelsDivideByAlpha(bitmap->bytes() + (first + row) * layout.bytesPerRow,
            pixels + row * 4 * layout.width, layout.width);
}

// The engine's textures are not multiplied by their alpha. The rows are converted in strips, a few
// at a time side by side: a whole second picture would fall out of the processor's caches.
template <class Upload>
static void forEachStrip(const ZDRImage* image, const HGBitmap* bitmap, Upload&& upload)
{
    const HGPixelLayout& layout = bitmap->layout;
    // Opaque pictures come out of the division unchanged, so they skip it. The flag must be up to
    // date, which is why callers ask ZDRImageHasAlpha beforehand.
    bool isMultiplied = ZDRImageNeedsUnpremultiply(image) && (image->flags & kZDRImageHasAlpha);
    // Nothing to convert: the bitmap's own memory is passed on in one call. The row length is in
    // pixels and includes padding, so it can exceed the width.
    if (!isMultiplied)
        return upload(Rows{0, layout.height, bitmap->bytes()}, layout.bytesPerRow / 4);
    int64_t rowLength = 4 * layout.width;
    // A width of 1000 gives rows of 4000 bytes, 65 rows a strip and 520 rows at once. A row longer
    // than a strip would give 0, hence the minimum of 1.
    int64_t stripRows = std::max<int64_t>(kStripLength / rowLength, 1);
    int64_t rowsAtOnce = std::min(stripRows * kStripsAtOnce, layout.height);
    auto pixels = std::make_unique_for_overwrite<uint8_t[]>(size_t(rowsAtOnce * rowLength));
    // Uploads go from the top down, and the first has row 0; fillWithBitmap relies on this. With
    // 520 rows at once, a height of 1000 makes two uploads, of 520 and 480 rows.
    for (int64_t y = 0; y < layout.height; y += rowsAtOnce) {
        int64_t count = std::min(rowsAtOnce, layout.height - y);
        HBGroup others;
        // Every strip but the first goes to the group, and this thread converts the first. Of 480
        // rows in strips of 65, the last strip has 25.
        for (int64_t row = stripRows; row < count; row += stripRows) {
            others.async([=, &pixels] {
                divideRowsByAlpha(bitmap, y + row, std::min(stripRows, count - row),
                    pixels.get() + row * rowLength);
            });
        }
        divideRowsByAlpha(bitmap, y, std::min(stripRows, count), pixels.get());
        // All strips must be done before the upload reads the buffer and before the next round
        // overwrites it.
        others.wait();
        // Called on the calling thread, because a GL context is current for one thread only. The
        // converted rows have no padding, so their length is the width.
        upload(Rows{y, count, pixels.get()}, layout.width);
    }
}

static HBRef<HGBitmap> scaled(const HBRef<HGBitmap>& bitmap, int64_t width, int64_t height)
{
    auto picture = HGBitmapCopyImage(bitmap);
    auto smaller = picture ? HGBitmapCreate(width, height) : nullptr;
    if (smaller)
        smaller->drawImage(picture, {0, 0, double(width), double(height)}, HGInterpolation::High);
    else
        ZDRLogErr("image copy did fail\n");
    return smaller;
}

// The pixels as GL gets them: no larger than the renderer context wants.
static HBRef<HGBitmap> copyBitmap(ZDRRendererContext* context, ZDRImage* image)
{
    auto bitmap = ZDRImageCopyBitmap(image, true);
    if (!bitmap)
        return nullptr;
    ZDRImageHasAlpha(image); // known once the pixels are there
    // Each side is limited by itself, so the proportions can change: 8192 x 1024 with limits of
    // 4096 becomes 4096 x 1024. Texture coordinates from 0 to 1 stretch it back.
    auto width = std::min(bitmap->layout.width, int64_t(context->maxTextureWidth));
    auto height = std::min(bitmap->layout.height, int64_t(context->maxTextureHeight));
    if (width == bitmap->layout.width && height == bitmap->layout.height)
        return bitmap;
    auto smaller = scaled(bitmap, width, height);
    // If scaling fails, the bitmap is returned at its full size.
    return smaller ? smaller : bitmap;
}

static void countUpload(ZDRRendererContext* context, uint32_t format, uint32_t type, int64_t pixels)
{
    context->stats.texUploaded += uint32_t(ZDRGLTextureTypePixelSize(format, type) * pixels);
}

// Four bytes packed into one integer, with the format's first component in the lowest bits.
static constexpr GLenum kPixelType = GL_UNSIGNED_INT_8_8_8_8_REV;

// Allocates one level of a texture; one-dimensional ones get the first row, three-dimensional ones
// have a single layer.
static void allocate(uint32_t target, const HGPixelLayout& layout, const void* pixels)
{
    auto width = GLsizei(layout.width), height = GLsizei(layout.height);
    if (target == GL_TEXTURE_1D)
        glTexImage1D(target, 0, GL_RGBA, width, 0, GL_RGBA, kPixelType, pixels);
    else if (target == GL_TEXTURE_3D)
        glTexImage3D(target, 0, GL_RGBA, width, height, 1, 0, GL_RGBA, kPixelType, pixels);
    else
        glTexImage2D(target, 0, GL_RGBA, width, height, 0, GL_RGBA, kPixelType, pixels);
}

static void uploadRows(uint32_t target, int32_t x, int32_t y, int64_t width, const Rows& rows)
{
    // y is where row 0 of the bitmap goes, so a later strip moves down by its first row.
    y += int32_t(rows.first);
    auto columns = GLsizei(width), count = GLsizei(rows.count);
    if (target == GL_TEXTURE_1D) {
        // A one-dimensional texture takes row 0 only, which is in the first strip; the others are
        // dropped.
        if (!rows.first)
            glTexSubImage1D(target, 0, x, columns, GL_RGBA, kPixelType, rows.pixels);
    } else if (target == GL_TEXTURE_3D) {
        glTexSubImage3D(target, 0, x, y, 0, columns, count, 1, GL_RGBA, kPixelType, rows.pixels);
    } else {
        glTexSubImage2D(target, 0, x, y, columns, count, GL_RGBA, kPixelType, rows.pixels);
    }
}

static bool fillWithBitmap(ZDRRendererContext* context, ZDRTexture* texture, ZDRImage* image,
    uint32_t target, bool usesMipmaps)
{
    auto bitmap = copyBitmap(context, image);
    if (!bitmap)
        return false;
    const HGPixelLayout& layout = bitmap->layout;
    forEachStrip(image, bitmap, [&](const Rows& rows, int64_t rowLength) {
        // Tells GL how far apart the rows are, in pixels, or padding at their ends would shear the
        // picture.
        glPixelStorei(GL_UNPACK_ROW_LENGTH, GLint(rowLength));
        // When one strip holds the whole picture, a single call allocates and fills it. Otherwise
        // the first strip allocates the storage without pixels, and each strip then writes its
        // part.
        if (rows.count == layout.height)
            return allocate(target, layout, rows.pixels);
        if (!rows.first)
            allocate(target, layout, nullptr);
        uploadRows(target, 0, 0, layout.width, rows);
    });
    countUpload(context, GL_RGBA, kPixelType, layout.width * layout.height);
    // Mipmaps are derived from level 0, so it must be complete by now. The target must be a whole
    // texture here, and fillFaces therefore passes false.
    if (usesMipmaps) {
        glGenerateMipmap(target);
        countUpload(context, GL_RGBA, kPixelType, layout.width * layout.height);
    }
    texture->format = GL_RGBA;
    return true;
}

// Texture files. Levels that the renderer can't hold are left out as long as one remains.

static size_t firstLevelThatFits(
    const ZDRRendererContext* context, uint32_t width, uint32_t height, size_t levelCount)
{
    // Sizes halve with each level: 8192 x 8192 with limits of 2048 skips 8192 and 4096 and starts
    // at level 2. The last level is never skipped, even if it is too large.
    size_t level = 0;
    while (level + 1 < levelCount
        && ((width >> level) > context->maxTextureWidth
            || (height >> level) > context->maxTextureHeight))
        level++;
    return level;
}

static void setLevelCount(uint32_t target, size_t count)
{
    // Parameters belong to the whole cube, and GL doesn't accept a face as the target for them.
    if (target >= GL_TEXTURE_CUBE_MAP_POSITIVE_X && target <= GL_TEXTURE_CUBE_MAP_NEGATIVE_Z)
        return;
    glTexParameteri(target, GL_TEXTURE_MIN_FILTER, count > 1 ? GL_LINEAR_MIPMAP_LINEAR : GL_LINEAR);
    // GL otherwise expects the levels to go on down to 1 x 1 and treats a shorter chain as
    // incomplete. Three levels give a maximum of 2.
    glTexParameteri(target, GL_TEXTURE_MAX_LEVEL, GLint(count) - 1);
}

template <class Info, class UploadLevel>
static void uploadLevels(const ZDRRendererContext* context, const Info* info, uint32_t target,
    bool* isSingleLevel, UploadLevel&& uploadLevel)
{
    size_t first = firstLevelThatFits(context, info->width, info->height, info->levels.size());
    setLevelCount(target, info->levels.size() - first);
    *isSingleLevel = info->levels.size() - first == 1;
    // Levels are renumbered so that the first one kept becomes GL's level 0, while sizes still
    // come from the file's full size. A side never falls below 1: level 3 of 1024 x 4 is 128 x 1.
    for (size_t level = first; level < info->levels.size(); level++) {
        uploadLevel(GLint(level - first), GLsizei(std::max(info->width >> level, 1u)),
            GLsizei(std::max(info->height >> level, 1u)), info->levels[level]);
    }
}

static bool fillWithPVRTC(
    ZDRRendererContext* context, const ZDRPVRTCInfo* info, uint32_t target, bool* isSingleLevel)
{
    // Empties GL's record of errors, so that the question after the uploads concerns these alone.
    while (glGetError()) { } // somebody else's
    uploadLevels(context, info, target, isSingleLevel,
        [&](GLint level, GLsizei width, GLsizei height, const HBData* data) {
            glCompressedTexImage2D(target, level, GLenum(info->internalFormat), width, height, 0,
                GLsizei(data->length()), data->bytes());
        });
    GLenum error = glGetError();
    if (error)
        ZDRLogErr("PVRTC textures can't be shown by this renderer: GL error 0x%x", error);
    // A failure makes ZDRRendererContextCreateTextureWithImage delete the texture and return null.
    return !error;
}

// Grey has no format of its own in the core profile.
static void makeGrey(uint32_t target)
{
    // Shaders read the single red channel as grey with full alpha, as GL_LUMINANCE would give
    // them.
    const GLint swizzle[] = {GL_RED, GL_RED, GL_RED, GL_ONE};
    glTexParameteriv(target, GL_TEXTURE_SWIZZLE_RGBA, swizzle);
}

static bool fillWithDDS(
    ZDRRendererContext* context, const ZDRDDSInfo* info, uint32_t target, bool* isSingleLevel)
{
    // The core profile has no GL_LUMINANCE, so grey is stored there as red and spread by makeGrey.
    // Other profiles get the file's own format.
    bool isGrey = context->profile == kZDRProfileCore && info->internalFormat == GL_LUMINANCE;
    GLint internalFormat = isGrey ? GL_R8 : GLint(info->internalFormat);
    GLenum format = isGrey ? GL_RED : info->externalFormat;
    if (isGrey)
        makeGrey(target);
    glPixelStorei(GL_UNPACK_SWAP_BYTES, info->swapsBytes);
    uploadLevels(context, info, target, isSingleLevel,
        [&](GLint level, GLsizei width, GLsizei height, const HBData* data) {
            // Compressed blocks are passed with their length in bytes; format, type and the
            // swapping of bytes concern plain pixels only.
            if (info->isCompressed) {
                glCompressedTexImage2D(target, level, info->internalFormat, width, height, 0,
                    GLsizei(data->length()), data->bytes());
                return;
            }
            glTexImage2D(
                target, level, internalFormat, width, height, 0, format, info->type, data->bytes());
        });
    return true;
}

// Into the bound texture, of which the target can be one face.
static bool fillTexture(ZDRRendererContext* context, ZDRTexture* texture, ZDRImage* image,
    uint32_t target, bool usesMipmaps, bool* isSingleLevel)
{
    if (image->type == kZDRImageTypeCube) {
        ZDRLogErr("can't create a cubemap of cubemap");
        return false;
    }
    *isSingleLevel = false;
    // Texture files go to GL with the levels they bring, so usesMipmaps matters only for bitmaps.
    if (const ZDRPVRTCInfo* info = ZDRImageGetPVRTCInfo(image))
        return fillWithPVRTC(context, info, target, isSingleLevel);
    if (const ZDRDDSInfo* info = ZDRImageGetDDSInfo(image))
        return fillWithDDS(context, info, target, isSingleLevel);
    return fillWithBitmap(context, texture, image, target, usesMipmaps);
}

static void fillFaces(ZDRRendererContext* context, ZDRTexture* texture, const ZDRImage* image)
{
    // The order is GL's own, +X, -X, +Y, -Y, +Z, -Z, because the index is added to the target of
    // the first face.
    HBString* const faces[] = {kZDRImageSubImage1, kZDRImageSubImage2, kZDRImageSubImage3,
        kZDRImageSubImage4, kZDRImageSubImage5, kZDRImageSubImage6};
    for (uint32_t i = 0; i < std::size(faces); i++) {
        auto face = HBCast<ZDRImage>(ZDRImageGetAttribute(image, faces[i]));
        // A missing face is logged and the others are still filled.
        if (!face) {
            ZDRLogErr("textureCube incomplete (missing %d face)", i);
            continue;
        }
        ZDRVector2 size = ZDRImageGetSize(face);
        // If the cube's image gave no size, the first face that is there sets it, and all faces
        // are measured against it.
        if (!texture->width)
            ZDRTextureSetSize(texture, size.x, size.y);
        // GL calls a cube complete only if its faces are squares of one size. A face that differs
        // is uploaded all the same, after the message.
        if (size.x != size.y || size.x != texture->width)
            ZDRLogErr(
                "textureCube is black (face %d is not as large as the first, or no square)", i);
        bool isSingleLevel;
        fillTexture(
            context, texture, face, GL_TEXTURE_CUBE_MAP_POSITIVE_X + i, false, &isSingleLevel);
    }
    // The filter chosen at binding then reads level 0 only, even when the sampler asks for
    // mipmaps.
    texture->hasMipmaps = false;
}

static HBRef<ZDRTexture> makeRecord(ZDRRendererContext* context, uint32_t target)
{
    auto texture = ZDRTextureCreate();
    GLuint name = 0;
    glGenTextures(1, &name);
    ZDRTextureSetID(texture, name, target);
    // ZDRRendererContextDeleteTexture takes this back, so a record that fails to be filled must go
    // through it.
    ZDRRendererContextCountAlive(context, &ZDRRendererContextStats::texCount, 1);
    return texture;
}

static void countStorage(ZDRRendererContext* context, ZDRTexture* texture)
{
    GLint width = 0, height = 0;
    // A cube is measured by its first face, as GL has no level sizes for the cube as a whole.
    GLenum level = texture->targetMode == GL_TEXTURE_CUBE_MAP ? GL_TEXTURE_CUBE_MAP_POSITIVE_X
                                                              : texture->targetMode;
    // The size is asked from GL because the storage can be smaller than the image, after scaling
    // or leaving out levels. The texture must still be bound, so this runs within the life of an
    // UploadUnit.
    glGetTexLevelParameteriv(level, 0, GL_TEXTURE_WIDTH, &width);
    glGetTexLevelParameteriv(level, 0, GL_TEXTURE_HEIGHT, &height);
    // Kept in the texture because deleting it subtracts this same number. The depth is 1, as
    // three-dimensional textures get a single layer here.
    texture->serverStorageSize =
        ZDRRendererContextComputeInternalSize(texture->targetMode, width, height, 1);
    ZDRRendererContextCountAlive(
        context, &ZDRRendererContextStats::texMemory, texture->serverStorageSize);
}

// Whatever the sampler says, texture files hold flat pictures, and one picture makes no cube.
static uint32_t targetFor(ZDRImage* image, const ZDRTextureSampler* sampler)
{
    if (image->type == kZDRImageTypeCube)
        return GL_TEXTURE_CUBE_MAP;
    uint32_t target =
        ZDRRendererContextInferTextureTargetForImageTypeAndTextureSampler(image->type, sampler);
    bool isFlat = target == GL_TEXTURE_CUBE_MAP || ZDRImageIsDDS(image) || ZDRImageIsPVRTC(image);
    return isFlat ? GL_TEXTURE_2D : target;
}

HBRef<ZDRTexture> ZDRRendererContextCreateTextureWithImage(
    ZDRRendererContext* context, ZDRImage* image, const ZDRTextureSampler* sampler)
{
    bool isCube = image->type == kZDRImageTypeCube;
    uint32_t target = targetFor(image, sampler);
    auto texture = makeRecord(context, target);
    bool isFilled = true;
    {
        UploadUnit unit(context, target, uint32_t(texture->name));
        ZDRVector2 size = ZDRImageGetSize(image);
        // This is the size of the image, which stays the same when the pixels are scaled down for
        // GL.
        ZDRTextureSetSize(texture, size.x, size.y);
        if (isCube) {
            // A cube counts as filled whatever happens to its faces, so one with missing faces is
            // still returned.
            fillFaces(context, texture, image);
        } else {
            bool isSingleLevel;
            bool usesMipmaps = ZDRTextureSamplerUseMipmaps(sampler);
            isFilled = fillTexture(context, texture, image, target, usesMipmaps, &isSingleLevel);
            texture->hasMipmaps = !isSingleLevel;
        }
        if (isFilled)
            countStorage(context, texture);
    }
    ZDRRendererContextDidMakeResource(context, texture);
    if (isFilled)
        return texture;
    // Gives back the GL name and the count from makeRecord; the caller sees null.
    ZDRRendererContextDeleteTexture(context, texture);
    return nullptr;
}

void ZDRRendererContextUpdateSubTextureWithImage(
    ZDRRendererContext* context, uint32_t name, int32_t x, int32_t y, ZDRImage* image)
{
    assert(ZDRRendererContextIsLocked(context));
    // Not scaled down as in copyBitmap, so the picture must fit into the texture at x and y; GL
    // rejects an update that reaches beyond it.
    auto bitmap = ZDRImageCopyBitmap(image, true);
    if (!bitmap) {
        ZDRLogErr("error in ZDRRendererUpdateSubTextureWithImage : empty bitmap");
        return;
    }
    // Asked for its effect: forEachStrip reads the alpha flag, which is known once the pixels are
    // there.
    ZDRImageHasAlpha(image);
    UploadUnit unit(context, GL_TEXTURE_2D, name);
    // Writes into level 0 of an existing GL_TEXTURE_2D; further levels aren't made anew.
    forEachStrip(image, bitmap, [&](const Rows& rows, int64_t rowLength) {
        glPixelStorei(GL_UNPACK_ROW_LENGTH, GLint(rowLength));
        uploadRows(GL_TEXTURE_2D, x, y, bitmap->layout.width, rows);
    });
    countUpload(context, GL_RGBA, kPixelType, bitmap->layout.width * bitmap->layout.height);
}

// Empty textures

HBRef<ZDRTexture> ZDRRendererContextCreateTextureWithSize(ZDRRendererContext* context, double width,
    double height, const ZDRTextureSampler* sampler, bool force2D, bool forceRectangle,
    uint32_t internalFormat, uint32_t format, uint32_t type)
{
    assert(ZDRRendererContextIsLocked(context));
    // force2D wins over forceRectangle, and the sampler decides only if neither is set.
    uint32_t target = force2D ? GL_TEXTURE_2D
        : forceRectangle      ? GL_TEXTURE_RECTANGLE
                              : ZDRRendererContextInferTextureTargetForTextureSampler(sampler);
    auto texture = makeRecord(context, target);
    ZDRTextureSetSize(texture, width, height);
    texture->format = internalFormat;
    // Must come before the sampler is applied, as the filter is chosen by it.
    texture->hasMipmaps = false;
    {
        UploadUnit unit(context, target, uint32_t(texture->name));
        // The null pointer reserves storage without filling it, so the contents are undefined
        // until something is drawn or uploaded. Fractions of the size are dropped: 100.7 becomes
        // 100.
        glTexImage2D(target, 0, GLint(internalFormat), GLsizei(width), GLsizei(height), 0, format,
            type, nullptr);
        countStorage(context, texture);
        // Needs the texture bound, hence inside this block. The sampler is read here and must not
        // be null, though choosing the target would allow it.
        ZDRRendererContextApplyTextureSampler(context, texture, sampler);
        // Remembered so that a later bind with the same sampler needn't send the parameters again.
        texture->samplerHash = sampler->hash;
    }
    ZDRRendererContextDidMakeResource(context, texture);
    return texture;
}

HBRef<ZDRTexture> ZDRRendererContextCreateTextureWithSize(ZDRRendererContext* context, double width,
    double height, const ZDRTextureSampler* sampler, bool force2D)
{
    // No pixels are passed, but GL still checks that format and type fit the storage.
    return ZDRRendererContextCreateTextureWithSize(
        context, width, height, sampler, force2D, false, GL_RGBA, GL_BGRA, kPixelType);
}

HBRef<ZDRTexture> ZDRRendererContextCreateDepthTextureWithSize(
    ZDRRendererContext* context, double width, double height, const ZDRTextureSampler* sampler)
{
    // Storage for depth accepts only a depth format, even without pixels. With neither target
    // forced, the sampler's type decides.
    return ZDRRendererContextCreateTextureWithSize(context, width, height, sampler, false, false,
        GL_DEPTH_COMPONENT24, GL_DEPTH_COMPONENT, GL_FLOAT);
}
