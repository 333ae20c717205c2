/*
 * Draws frames into framebuffers of the renderer's own and turns them into pictures. Set-up makes
 * one framebuffer to read from and, when samples are wanted and GL can do it, a multisampled one
 * that is resolved into the first after each frame. Without the first framebuffer, frames go to
 * whatever the GL context has bound. Each entry point flushes transactions before it takes locks,
 * then locks the GL context and after it the renderer's mutex, and finishes the frames once both
 * are released. A snapshot of a private renderer is drawn by a temporary second renderer that
 * copies its state.
 */
#include "Host/Base/HBClock.h"
#include "Host/GL/HGLPixelStore.h"
#include "Host/Graphics/HGImage.h"
#include "ZandorKit/classes/VORTransaction.h"
#include "ZandorKit/context/VORRendererOwnerInternal.h"
#include "ZandorKit/utils/VORLog.h"
#include "ZandorRuntime/Engine/FX/ZDRFXScheduler.h"
#include "ZandorRuntime/Engine/FX/ZDRRenderTarget.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRFramebuffer.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRTexture.h"
#include "ZandorRuntime/Engine/ZDRQuentaEngine.h"

#include <algorithm>
#include <cstdlib>
#include <epoxy/gl.h>

// Set-up

// With as many samples as there are, up to the number that is wanted.
static HBRef<HGLPixelFormat> choosePixelFormat(int32_t samples)
{
    static constexpr int32_t kDepthBits = 24;
    // Halves the number until a format is found: 8 tries 8, 4 and 2, while 6 tries 6 and 3. At 1
    // or 0 the loop ends and the format without samples is tried.
    for (; samples > 1; samples /= 2) {
        if (auto format = HGLPixelFormatChoose(kHGLProfileLegacy, kDepthBits, 0, samples))
            return format;
    }
    auto format = HGLPixelFormatChoose(kHGLProfileLegacy, kDepthBits, 0, 0);
    if (!format)
        VORKitLogErr("unable to create an offscreen pixel format");
    return format;
}

static HBRef<HGLContext> createContext(int32_t samples)
{
    auto format = choosePixelFormat(samples);
    auto context = format ? HGLContextCreate(format) : nullptr;
    // A missing format has had its error line already, so only the failure of the context itself
    // is reported here.
    if (format && !context)
        VORKitLogErr("failed to create an offscreen context with pixel format %@", format);
    return context;
}

// Null, after an error line, when GL can't make it.
static HBRef<ZDRFramebuffer> createFramebuffer(
    ZDRRendererContext* context, const ZDRVector2& size, uint32_t samples)
{
    auto framebuffer = ZDRFramebufferCreateWithSize(size, 0, samples);
    ZDRFramebufferAddRenderTarget(framebuffer, kZDRFramebufferDepthSlot0Key,
        ZDRRenderTargetCreate(kZDRRenderBufferTypeDepth, 0, false).get());
    // The depth target is added before the set-up, which makes the GL objects for all that is
    // attached. After a failure, what was made is deleted in the same context.
    if (ZDRRendererContextSetupFramebuffer(context, framebuffer))
        return framebuffer;
    ZDRRendererContextDeleteFramebuffer(context, framebuffer);
    return nullptr;
}

void VORRendererReserved::initializeOffscreen(
    const ZDRVector2& size, HGLContext* given, const HBRef<HBDictionary>& options)
{
    rendersOffscreen = true;
    int64_t samples = 0;
    if (options)
        VORUnboxInteger(options->get(VORRendererOffscreenSampleCount), &samples);
    // The clamp comes before the casts to 32 bits below, so a huge or negative option can't wrap
    // around: -3 becomes 0 and 1000 becomes 64.
    samples = std::clamp<int64_t>(samples, 0, 64);

    // A given context is used as it is. The samples then matter only for the multisampled
    // framebuffer further down.
    HBRef<HGLContext> glContext = given ? HBRef(given) : createContext(int32_t(samples));
    // Everything from here on needs the context to be current. If it can't be locked,
    // offscreenFramebuffer stays null, and renderFrame draws straight into the GL context instead.
    HGLContextLock lock(glContext);
    if (!lock)
        return;
    renderer.setContext(glContext);
    ZDRRendererContext* context = engineContext()->rendererContext;
    // Framebuffers have whole pixels, so 99.9 becomes 99. The viewport gets the same rounded size,
    // which keeps the two in step.
    ZDRVector2 whole = {std::trunc(size.x), std::trunc(size.y)};
    exchange(&VORRendererReserved::viewport, whole);
    offscreenFramebuffer = createFramebuffer(context, whole, 0);
    // Resolving samples takes a framebuffer blit, which the core profile includes and a legacy
    // context offers through the extension. With 0 or 1 samples there is nothing to resolve.
    bool canMultisample = context->profile == kZDRProfileCore
        || ZDRRendererContextExtensionSupported(context, "GL_EXT_framebuffer_multisample");
    if (offscreenFramebuffer && samples > 1 && canMultisample)
        multisampledFramebuffer = createFramebuffer(context, whole, uint32_t(samples));
}

HBRef<HGLPixelFormat> VORRenderer::copyPixelFormat() const
{
    auto context = this->context();
    // Before there is a context, this chooses a format without samples.
    return context ? context->pixelFormat : choosePixelFormat(0);
}

ZDRVector2 VORRenderer::offscreenBufferSize() const
{
    ZDRVector2 size;
    if (ZDRFramebuffer* framebuffer = state<VORRendererReserved>().offscreenFramebuffer)
        ZDRFramebufferGetSize(framebuffer, &size.x, &size.y);
    return size;
}

uint32_t VORRenderer::offscreenTextureID() const
{
    ZDRFramebuffer* framebuffer = state<VORRendererReserved>().offscreenFramebuffer;
    // The texture is that of the resolved framebuffer, also when frames are drawn with samples. 0
    // is GL's name for no texture.
    ZDRTexture* texture = framebuffer
        ? ZDRFramebufferGetTextureWithSlot(framebuffer, kZDRFramebufferColorSlot0Key)
        : nullptr;
    return texture ? uint32_t(texture->name) : 0;
}

// Frames

// What a program has set in a GL context that it draws with, too.
class ProgramState {
public:
    // Must be made and destroyed while the GL context is current. Callers declare it after their
    // locks, so it is destroyed first and the old values go back before the context is released.
    ProgramState()
    {
        glGetIntegerv(GL_VIEWPORT, viewport);
        glGetFloatv(GL_COLOR_CLEAR_VALUE, clearColor);
    }
    ~ProgramState()
    {
        glViewport(viewport[0], viewport[1], viewport[2], viewport[3]);
        glClearColor(clearColor[0], clearColor[1], clearColor[2], clearColor[3]);
    }
    ProgramState(const ProgramState&) = delete;
    ProgramState& operator=(const ProgramState&) = delete;

private:
    GLint viewport[4];
    GLfloat clearColor[4];
};

// Leaves the framebuffer with the picture bound.
VORRendererFrame VORRendererReserved::drawOffscreen(const ZDRVector2& size)
{
    auto width = GLsizei(size.x), height = GLsizei(size.y);
    ZDRRendererContext* context = engineContext()->rendererContext;
    // Without a framebuffer of its own the renderer leaves the binding alone, and the frame lands
    // in the one the application has bound.
    if (offscreenFramebuffer)
        ZDRRendererContextBindFramebuffer(
            context, multisampledFramebuffer ? multisampledFramebuffer : offscreenFramebuffer);
    glViewport(0, 0, width, height);
    // Only a private renderer clears to its background color at this point.
    ZDRColor4 color = isPrivate ? renderer.backgroundColorComponents() : ZDRColor4{};
    glClearColor(color.r, color.g, color.b, color.a);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    VORRendererFrame frame = draw(context->glContext);
    if (multisampledFramebuffer) {
        GLuint source = ZDRFramebufferGetFBO(multisampledFramebuffer);
        GLuint resolved = ZDRFramebufferGetFBO(offscreenFramebuffer);
        // A multisampled framebuffer can't be read with glReadPixels, so its color is resolved
        // into the plain one. For such a blit GL wants both rectangles to have the same size.
        // Depth stays behind, as only color is copied.
        glBindFramebuffer(GL_READ_FRAMEBUFFER, source);
        glBindFramebuffer(GL_DRAW_FRAMEBUFFER, resolved);
        glBlitFramebuffer(
            0, 0, width, height, 0, 0, width, height, GL_COLOR_BUFFER_BIT, GL_NEAREST);
        // The resolved framebuffer is now bound for reading as well as drawing, so that
        // copyPicture gets its pixels from there.
        glBindFramebuffer(GL_READ_FRAMEBUFFER, resolved);
        // These bindings are made by direct GL calls, so the statistics are raised here.
        context->stats.fboSwitches += 2;
    }
    return frame;
}

void VORRendererReserved::leaveOffscreen()
{
    // Nothing was bound by drawOffscreen without a framebuffer, and so the application's binding
    // stays.
    if (offscreenFramebuffer)
        ZDRRendererContextUnbindFramebuffer(engineContext()->rendererContext);
}

void VORRenderer::render()
{
    auto& own = state<VORRendererReserved>();
    // Drops a time that was given earlier, so that this frame doesn't repeat it.
    own.givenSystemTime = kVORNoTime;
    VORTransaction::flush();
    own.renderFrame();
}

void VORRenderer::renderAtTime(double systemTime)
{
    VORTransaction::flush();
    setSystemTime(systemTime);
    state<VORRendererReserved>().renderFrame();
}

void VORRendererReserved::renderFrame()
{
    // Holds the renderer until the end, even if a callback of the frame lets go of the last other
    // reference.
    HBRef<VORRenderer> self = &renderer;
    auto glContext = renderer.context();
    if (!offscreenFramebuffer)
        return renderer.drawInGLContext(glContext);
    VORRendererFrame frame;
    {
        // The GL context is locked before the mutex, as in copySnapshotWithSize. Taking them in
        // the opposite order could make two threads wait for each other.
        HGLContextLock glLock(glContext);
        HBObjectLock lock(&renderer, mutex);
        if (!glLock)
            return;
        ProgramState state;
        frame = drawOffscreen(renderer.offscreenBufferSize());
        leaveOffscreen();
    }
    // Comes after the block so that neither lock is held by this function while the frame is
    // finished.
    finish(frame);
}

void VORRenderer::renderNode(const HBRef<VORNode>& node, const HBRef<HBDictionary>&)
{
    ZDRQuentaEngineRenderNodeTree(engineContext().get(), nullptr, node->nodeRef().get());
}

// Pictures

static void turnRows(uint8_t* bytes, int64_t bytesPerRow, int64_t count)
{
    // Swaps rows from both ends towards the middle: of 5 rows, 0 and 4 change places, then 1 and
    // 3, and row 2 stays. With 0 rows bottom starts at -1 and nothing happens.
    for (int64_t top = 0, bottom = count - 1; top < bottom; top++, bottom--)
        std::swap_ranges(bytes + top * bytesPerRow, bytes + (top + 1) * bytesPerRow,
            bytes + bottom * bytesPerRow);
}

// GL's rows come from the bottom. Mesa turns them while it copies.
static void readPixels(GLsizei width, GLsizei height, int64_t bytesPerRow, uint8_t* bytes)
{
    HGLPixelStore store(HGLPixelStore::Writing);
    bool canInvert = epoxy_has_gl_extension("GL_MESA_pack_invert");
    // GL counts the row length in pixels of 4 bytes. It has to be told, because the part that is
    // read may be narrower than the rows of the picture.
    glPixelStorei(GL_PACK_ROW_LENGTH, GLint(bytesPerRow / 4));
    if (canInvert)
        glPixelStorei(GL_PACK_INVERT_MESA, GL_TRUE);
    glReadPixels(0, 0, width, height, GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV, bytes);
    // The setting belongs to the GL context and would turn the rows of later reads, too.
    if (canInvert)
        glPixelStorei(GL_PACK_INVERT_MESA, GL_FALSE);
    else
        turnRows(bytes, bytesPerRow, height);
}

// The lower left part of the picture comes from the framebuffer; what lies outside of it is 0.
HBRef<HGImage> VORRendererReserved::copyPicture(int32_t width, int32_t height)
{
    int32_t drawnWidth = width, drawnHeight = height;
    if (offscreenFramebuffer) {
        ZDRVector2 size = renderer.offscreenBufferSize();
        drawnWidth = std::min(width, int32_t(size.x));
        drawnHeight = std::min(height, int32_t(size.y));
        if (drawnWidth < width || drawnHeight < height)
            VORKitLogErr("copySnapshotWithSize: a renderer of %g x %g can't fill %d x %d pixels",
                size.x, size.y, width, height);
    }
    HGPixelLayout layout{.width = width,
        .height = height,
        .bytesPerRow = int64_t(width) * 4,
        .byteOrder = HGByteOrder::BGRA,
        .alphaKind = HGAlphaKind::PremultipliedFirst};
    int64_t length = layout.bytesPerRow * height;
    // Zeroed memory is what makes the part outside of the framebuffer transparent.
    auto bytes = static_cast<uint8_t*>(std::calloc(1, size_t(length)));
    if (!bytes)
        return nullptr;
    // The picture's rows start at the top, so its lower part lies at the end of the memory. With a
    // height of 100 of which 60 are drawn, reading starts at row 40.
    readPixels(drawnWidth, drawnHeight, layout.bytesPerRow,
        bytes + (height - drawnHeight) * layout.bytesPerRow);
    // The image takes over the bytes, and the function given here frees them when they are no
    // longer needed.
    return HGImageCreateTakingOver(layout, bytes, length, [bytes] { std::free(bytes); });
}

// False, after an error line, for a picture that GL can't draw.
static bool canDraw(const ZDRVector2& size, bool hasFramebuffer)
{
    GLint largest = 0;
    glGetIntegerv(GL_MAX_TEXTURE_SIZE, &largest);
    double most = std::min<double>(largest, HGPixelLayout::kMaximumSide);
    // Sizes are cut to whole pixels later, so with a limit of 4096 a side of 4096.5 passes and
    // 4097 doesn't. NaN fails each comparison and is refused as well.
    bool fits = size.x >= 1 && size.y >= 1 && size.x < most + 1 && size.y < most + 1;
    if (!fits)
        VORKitLogErr("copySnapshotWithSize: no picture can have the size %f x %f", size.x, size.y);
    else if (!hasFramebuffer && glCheckFramebufferStatus(GL_FRAMEBUFFER) != GL_FRAMEBUFFER_COMPLETE)
        VORKitLogErr("copySnapshotWithSize: there is no framebuffer to draw into");
    else
        return true;
    return false;
}

// Antialiasing shows the mean of two frames, unless the picture has been refined.
bool VORRendererReserved::showsFrameBefore()
{
    auto context = engineContext();
    return context->fxContext && ZDRFXContextGetEnableTemporalSMAA(context->fxContext)
        && !(isJitteringEnabled && ZDRFXJitteringSupported(context));
}

HBRef<HGImage> VORRendererReserved::drawPicture(
    const ZDRVector2& size, VORRendererFrame (&frames)[2])
{
    // The strong reference keeps the owner alive for both frames. With an owner, the picture is
    // drawn through its drawWith, and otherwise directly.
    HBRef<VORRendererOwner> shown = owner.get();
    auto draw = [&] {
        return shown ? VORRendererOwnerReserved::of(shown).drawWith(*this, size)
                     : drawOffscreen(size);
    };
    frames[0] = draw();
    // The first frame only serves as the one before. The second clears the same framebuffer and is
    // the one that is read.
    if (showsFrameBefore()) {
        leaveOffscreen();
        frames[1] = draw();
    }
    // Reads from the framebuffer that is still bound, so it must come before leaveOffscreen.
    auto picture = copyPicture(int32_t(size.x), int32_t(size.y));
    leaveOffscreen();
    return picture;
}

// The clock of the other one isn't moved: its owner could miss the end of a scene that plays.
void VORRendererReserved::imitate(const VORRendererReserved& other)
{
    ZDREntityLockScene sceneLock(other.coreScene().get());
    auto context = engineContext(), otherContext = other.engineContext();
    // A copy, so that changes to the options of one renderer don't reach the other.
    context->options = HBDictionaryCreateMutableCopy(otherContext->options);
    // When the time was given or is frozen, the picture shows the other renderer's system time.
    // Otherwise it shows the present moment.
    bool isTimeGiven = !std::isnan(other.givenSystemTime) || other.isFrozen;
    follow(other, other.renderer.scene(), isTimeGiven ? other.systemTime.load() : HBClockNow());
    owner = other.owner;
    // A camera that the engine has chosen may have gone since, or makes way for a new one.
    pointOfViewIsAdopted = other.read(&VORRendererReserved::pointOfViewIsAdopted);
    context->pointOfView = otherContext->pointOfView;
    context->defaultPointOfView = otherContext->defaultPointOfView;
    context->cameraChangeCount = otherContext->cameraChangeCount;
}

// The owner of a private renderer has its framebuffer, and may be refining a picture with both. So
// another renderer shows the same, in the same GL context and with as many samples.
HBRef<HGImage> VORRendererReserved::drawPictureWithAnother(
    const ZDRVector2& size, VORRendererFrame (&frames)[2])
{
    // Takes over a scene that still waits for the next frame, so that imitate copies the new one.
    followScene();
    auto glContext = renderer.context();
    auto drawing = HBCreate<VORRenderer>(nullptr, true);
    // A reference into the state of the local renderer. The lock below is declared after that
    // renderer, so it is released before the renderer goes.
    auto& other = of(drawing);
    // Nobody else has it, so that this never waits. A callback of a frame has locks that come
    // later.
    std::unique_lock lock(other.mutex, std::try_to_lock);
    other.initializeOffscreen(size, glContext,
        HBDictionaryCreate(
            {{VORRendererOffscreenSampleCount, HBNumberCreate(glContext->pixelFormat->samples)}}));
    if (!other.offscreenFramebuffer)
        return nullptr;
    other.imitate(*this);
    auto picture = other.drawPicture(size, frames);
    frames[0].pointOfView = frames[1].pointOfView = nullptr; // the owner's frames find their own
    return picture;
}

HBRef<HGImage> VORRenderer::copySnapshotWithSize(const ZDRVector2& size)
{
    HBRef<VORRenderer> self = this;
    auto& own = state<VORRendererReserved>();
    auto glContext = context();
    if (!glContext) {
        VORKitLogErr("copySnapshotWithSize: no valid GL context found");
        return nullptr;
    }
    VORTransaction::flush();
    VORRendererFrame frames[2];
    HBRef<HGImage> picture;
    {
        // The size test asks GL for its limits, so it can run only once the context is locked.
        HGLContextLock glLock(glContext);
        HBObjectLock lock(this, own.mutex);
        // A private renderer counts as having a framebuffer, since the second renderer brings its
        // own.
        if (!glLock || !canDraw(size, own.isPrivate || own.offscreenFramebuffer))
            return nullptr;
        ProgramState state;
        picture = own.isPrivate ? own.drawPictureWithAnother(size, frames)
                                : own.drawPicture(size, frames);
    }
    // Both entries are finished even when no second frame was drawn, so finish has to accept a
    // frame that is still as it was constructed.
    for (const VORRendererFrame& frame : frames)
        own.finish(frame);
    return picture;
}
