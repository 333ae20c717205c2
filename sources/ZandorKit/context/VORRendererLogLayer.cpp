/*
 * Lays a panel of drawing statistics over the lower edge of a frame. What the panel shows is a
 * Look, guarded by a mutex, whose version goes up with each change. After a frame, frameDidDraw
 * notes its duration, refreshes the figures about once a second, and paints a new bitmap into a
 * texture when the version, the width or the renderer context differs from the last one. A copy
 * pass then blends the texture into the viewport, as high as the slide between the collapsed and
 * the expanded panel has come.
 */
#include "ZandorKit/context/VORRendererLogLayer.h"

#include "Host/Base/HBClock.h"
#include "Host/Base/HBFormat.h"
#include "Host/GL/HGLPixelStore.h"
#include "Host/Graphics/HGBitmap.h"
#include "Host/Text/HTFrame.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXRenderPassCopy.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRGLState.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRTexture.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <epoxy/gl.h>
#include <numeric>

constinit HBClass kVORRendererLogLayerClass{
    .name = "VORRendererLogLayer",
    .create = HBCreateInstance<VORRendererLogLayer>,
};

// In points, with y up.
static constexpr double kHeight = 103, kBandBottom = 84, kBandHeight = 19;
// Collapsed, 103 - 85 = 18 points stay in sight, which is the band but for its lowest point.
static constexpr double kHidden = 85; // below the frame, until it is expanded
// The order matters: buttonAtPoint and copyBitmap take the first as the one that expands and the
// second as the options. With a side of 16 they reach from 2 to 18 and from 22 to 38, so they
// don't overlap.
static constexpr HGPoint kButtons[] = {{10, kHeight - 9}, {30, kHeight - 9}}; // their middles
static constexpr double kButtonSide = 16;
static constexpr HGRect kGauge{45, 89, 60, 10};
static constexpr double kSlideDuration = 0.25;

// Numbers

HBRef<HBString> VORStringForCount(uint64_t count)
{
    // 999 stays as it is, 1500 becomes 1.5K, and 1234567 becomes 1.23M, because 1234.567 thousands
    // are too many for the first unit. The last unit takes whatever is left, so the loop ends with
    // a result.
    static constexpr std::pair<double, const char*> kUnits[] = {{1e3, "K"}, {1e6, "M"}, {1e9, "G"}};
    if (count < 1000)
        return HBStringCreateWithFormat("%zi", count);
    for (auto [size, name] : kUnits) {
        auto number = float(double(count) / size);
        if (number < 1000 || size == 1e9)
            return HBStringCreateWithFormat("%.3g%s", number, name);
    }
    return nullptr;
}

HBRef<HBString> VORStringForMemSize(uint64_t bytes)
{
    // A unit ends at 1023, not at 1024: 1022 is written as 1022B, but 1023 as 0.999KB. Nothing at
    // all is a plain 0 without a unit.
    static constexpr std::pair<double, const char*> kUnits[] = {
        {0x1p10, "KB"}, {0x1p20, "MB"}, {0x1p30, "GB"}};
    if (bytes < 1023)
        return bytes ? HBStringCreateWithFormat("%ziB", bytes) : HBRef<HBString>("0"_hb);
    for (auto [size, name] : kUnits) {
        auto number = float(double(bytes) / size);
        if (number < 1023 || size == 0x1p30)
            return HBStringCreateWithFormat("%.3g%s", number, name);
    }
    return nullptr;
}

// What it shows

template <class Change> void VORRendererLogLayer::change(Change&& change)
{
    // Values and version change under one lock, so a copy from look() has the version that belongs
    // to its values. The function that is passed in runs with the mutex held and must not call
    // look().
    std::lock_guard lock(mutex);
    change(current);
    current.version++;
}

VORRendererLogLayer::Look VORRendererLogLayer::look() const
{
    std::lock_guard lock(mutex);
    return current;
}

uint32_t VORRendererLogLayer::logLevel() const
{
    return look().level;
}

void VORRendererLogLayer::setLogLevel(uint32_t level)
{
    change([level](Look& look) { look.level = level; });
}

void VORRendererLogLayer::setScale(double pixelsPerPoint)
{
    // The lower limit keeps the divisions by the scale in buttonAtPoint and copyBitmap away from
    // zero.
    if (look().scale != pixelsPerPoint)
        change([pixelsPerPoint](Look& look) { look.scale = std::max(pixelsPerPoint, 0.1); });
}

ZDRRendererContextStats VORRendererLogLayer::stats() const
{
    return look().stats;
}

void VORRendererLogLayer::setStats(const ZDRRendererContextStats& stats)
{
    change([&stats](Look& look) { look.stats = stats; });
}

void VORRendererLogLayer::setHighlighted(VORRendererLogButton button)
{
    // A pointer that moves within the same button changes nothing, so the bitmap isn't painted
    // again for it.
    if (look().highlighted != button)
        change([button](Look& look) { look.highlighted = button; });
}

void VORRendererLogLayer::expand()
{
    // Level 2 is the expanded panel; from any other level it opens, and from 2 it goes to 1. The
    // start of the slide is set under the same lock, so bottom() can't see the new level with the
    // old start.
    change([this](Look& look) {
        look.level = look.level == 2 ? 1 : 2;
        slideStart = HBClockNow();
    });
}

bool VORRendererLogLayer::isSliding() const
{
    std::lock_guard lock(mutex);
    return slideStart >= 0 && HBClockNow() < slideStart + kSlideDuration;
}

// The offset of the panel's lower edge in pixels, 0 when open. The level already names the goal,
// and `way` tells how much of the slide is done. At a scale of 2, an opening panel begins at -170,
// is at -85 after 0.125 seconds and ends at 0. A negative slideStart means that there was no
// slide, and the goal holds at once.
double VORRendererLogLayer::bottom() const
{
    std::lock_guard lock(mutex);
    double way =
        slideStart < 0 ? 1 : std::clamp((HBClockNow() - slideStart) / kSlideDuration, 0.0, 1.0);
    return -kHidden * current.scale * (current.level == 2 ? 1 - way : way);
}

// Takes pixels and follows the panel while it slides. Collapsed at a scale of 2, the place (20,
// 18) becomes x = 10 and y = (18 + 170) / 2 = 94, the middle of the first button.
VORRendererLogButton VORRendererLogLayer::buttonAtPoint(HGPoint place) const
{
    double scale = look().scale;
    double x = place.x / scale, y = (place.y - bottom()) / scale;
    for (int i = 0; i < 2; i++) {
        if (std::abs(x - kButtons[i].x) <= kButtonSide / 2
            && std::abs(y - kButtons[i].y) <= kButtonSide / 2)
            return i ? VORRendererLogButton::Options : VORRendererLogButton::Expand;
    }
    return VORRendererLogButton::None;
}

// The bitmap

static void fill(HGContext* context, const HGRect& rect)
{
    auto path = HGPathCreate();
    path->addRect(rect);
    context->addPath(path);
    context->fillPath();
}

// The radius is half the height, so both ends are half circles. The rectangle has to be at least
// as wide as it is high.
static HBRef<HGPath> roundedPath(const HGRect& r)
{
    double radius = r.height / 2, right = r.x + r.width, top = r.y + r.height;
    auto path = HGPathCreate();
    path->moveTo({r.x + radius, r.y});
    path->addArc({right, r.y}, {right, top}, radius);
    path->addArc({right, top}, {r.x, top}, radius);
    path->addArc({r.x, top}, {r.x, r.y}, radius);
    path->addArc({r.x, r.y}, {right, r.y}, radius);
    path->close();
    return path;
}

static void drawBackground(HGContext* context, double width)
{
    context->setColor(0, 0, 0, 0.33);
    fill(context, {0, 0, width, kHeight});
    for (int i = 0; i < 4; i++) { // the band's soft shadow
        context->setColor(0, 0, 0, 0.4 - 0.1 * i);
        fill(context, {0, kBandBottom - 1 - i, width, 1});
    }
    context->setColor(0, 0, 0, 1);
    fill(context, {0, kBandBottom, width, kBandHeight});
}

// From red at no frames to green at 60 a second, in which `waiting` is the time for the screen.
static void drawGauge(HGContext* context, float framesPerSecond, double waiting)
{
    // At 30 frames a second the share is 0.5 and the hue 0.99, which gives red 1 and green 0.99, a
    // yellow bar over 30 of the 60 points. A wait of 5 ms gives a blue line of 60 * 0.3 = 18
    // points along the lower edge. The clip rounds both off, and is undone before the outline is
    // stroked, which would otherwise lose its outer half.
    double share = std::min(framesPerSecond / 60, 1.0f);
    double hue = 0.33f * share * 6; // red is 0, yellow 1, green 2
    auto shape = roundedPath(kGauge);
    context->setColor(0.5, 0.5, 0.5, 0.75);
    context->addPath(shape);
    context->fillPath();
    context->save();
    context->addPath(shape);
    context->clip();
    context->setColor(std::min(2 - hue, 1.0), std::min(hue, 1.0), 0, 1);
    fill(context, {kGauge.x, kGauge.y, kGauge.width * share, kGauge.height});
    context->setColor(0, 0.5, 1, 1);
    fill(context, {kGauge.x, kGauge.y, kGauge.width * std::min(waiting * 60, 1.0), 2.5});
    context->restore();
    context->setColor(0, 0, 0, 0.9);
    context->addPath(shape);
    context->strokePath();
}

static void drawTriangle(HGContext* context, HGPoint middle, bool pointsDown)
{
    context->moveTo(middle.x - 3, middle.y + (pointsDown ? 3 : 5));
    context->lineTo(middle.x + (pointsDown ? 7 : 4), middle.y + (pointsDown ? 3 : 0));
    context->lineTo(middle.x + (pointsDown ? 2 : -3), middle.y - (pointsDown ? 4 : 5));
    context->fillPath();
}

// Of each four points two lie on the outer radius and two on the inner one, which makes a tooth
// and a gap. The hole is painted in the black of the band, not cut out, and black remains the
// current colour.
static void drawGear(HGContext* context, HGPoint middle)
{
    auto path = HGPathCreate();
    constexpr int kPointCount = 32; // of eight teeth
    for (int i = 0; i < kPointCount; i++) {
        double angle = 2 * M_PI * i / kPointCount, radius = i % 4 < 2 ? 6 : 4.2;
        HGPoint point{middle.x + radius * std::cos(angle), middle.y + radius * std::sin(angle)};
        i ? path->lineTo(point) : path->moveTo(point);
    }
    path->close();
    context->addPath(path);
    context->fillPath();
    auto hole = HGPathCreate();
    hole->addEllipse({middle.x - 1.8, middle.y - 1.8, 3.6, 3.6});
    context->setColor(0, 0, 0, 1);
    context->addPath(hole);
    context->fillPath();
}

namespace {

// White text, whose lines stand on their lower edge.
class Writer {
public:
    Writer(HGContext* context, double size)
        : context(context)
        , font(HTFontCreate("DejaVu Sans Mono"_hb, size))
    {
    }
    // Sets its own colour, so one that the caller has chosen is gone afterwards. The baseline is
    // raised by a share of the font size, 2.8 points at size 12.
    void write(const HBRef<HBString>& text, double x, double y) const
    {
        context->setColor(1, 1, 1, 1);
        HTDrawText(text.get(), font, {x, y + 0.236 * font->size}, context);
    }
    double widthOf(const HBRef<HBString>& text) const
    {
        auto string = HTAttributedStringCreate(text, font);
        return HTAttributedStringGetSize(string).width;
    }

private:
    HGContext* const context;
    const HBRef<HTFont> font;
};

} // namespace

// To the next column that is a multiple of four.
static std::string expandTabs(std::string_view text)
{
    // After "ab" a tab becomes two spaces, and on a multiple of four it becomes four. Bytes are
    // counted, which equals columns for plain ASCII alone.
    std::string result;
    for (char c : text) {
        if (c == '\t')
            result.append(4 - result.size() % 4, ' ');
        else
            result += c;
    }
    return result;
}

// The times are sums in seconds over all counted frames: 0.3 seconds in 60 frames are 5 ms for
// each. Waiting for the display is taken out of the cpu time and has its own column.
static std::string writeTimes(const ZDRRendererContextStats& s, double frames)
{
    auto milliseconds = [frames](double time) { return time / frames * 1000; };
    return expandTabs(
        HBFormat("[time (ms/frame)] cpu:  %3.2f\t  anims: %3.2f\tconstraints: %3.2f\t "
                 "culling: %3.2f\t sort: %3.2f \tsync: %3.2f \tglFlush: %3.2f \t"
                 "waitDL: %3.2f",
            milliseconds(s.cpuTime - s.waitDisplayLinkTime), milliseconds(s.animTime),
            milliseconds(s.cstrTime), milliseconds(s.cullTime), milliseconds(s.sortTime),
            milliseconds(s.syncTime), milliseconds(s.glFlushTime),
            milliseconds(s.waitDisplayLinkTime)));
}

static void writeDetails(HGContext* context, const ZDRRendererContextStats& s)
{
    // At least 1, as the sums are divided by it before any frame has been counted. The division of
    // the switches drops fractions: 90 in 60 frames are shown as 1.
    uint32_t n = std::max(s.frameCount, 1u);
    auto memory = [](uint32_t bytes) { return VORStringForMemSize(bytes); };
    Writer writer(context, 9);
    const std::string lines[] = {
        writeTimes(s, n),
        HBFormat("[count]           prog: %-8d tex: %-8d fbo: %-8d vbo: %-8d ibo: %-8d rbo: %-8d "
                 "vao: %-8d",
            s.prgCount, s.texCount, s.fboCount, s.vboCount, s.iboCount, s.rboCount, s.vaoCount),
        HBFormat("[memory]                %-8s tex: %-8@ fbo: %-8@ vbo: %-8@ ibo: %-8@ rbo: %-8@",
            " ", memory(s.texMemory), memory(s.fboMemory), memory(s.vboMemory), memory(s.iboMemory),
            memory(s.rboMemory)),
        HBFormat("[switches]        prog: %-8d tex: %-8d fbo: %-8d vbo: %-8d ibo: %-8d vao: %-8d "
                 "enbl: %-8d rss: %-8d",
            s.prgSwitches / n, s.texSwitches / n, s.fboSwitches / n, s.vboSwitches / n,
            s.iboSwitches / n, s.vaoSwitches / n, s.attEnabling, s.rssSwitches / n),
        HBFormat("[dynamic upload]        %-8s tex: %-8@ vbo: %-8@ ibo: %-8@", " ",
            memory(s.texUploaded), memory(s.vboUploaded), memory(s.iboUploaded)),
        HBFormat("[buffers memory]  back: %-8@ dpth: %-8@", memory(s.backBufferMemory),
            memory(s.depthBuffersMemory)),
        HBFormat("[shader unifoms]   flt: %-8d int: %-8d vec2: %-8d vec3: %-8d vec4: %-8d mat4: "
                 "%-8d",
            s.uniformFloatSent, s.uniformIntSent, s.uniformVector2Sent, s.uniformVector3Sent,
            s.uniformVector4Sent, s.uniformMatrix4Sent),
    };
    // Seven lines, 11 points apart, go from 70 down to 4. An eighth would lie at -7, outside the
    // bitmap.
    double y = 70;
    for (const std::string& line : lines) {
        writer.write(HBStringCreate(line), kGauge.x, y);
        y -= 11;
    }
}

// The width is in pixels, and the drawing below is in points: 1200 pixels at a scale of 1.5 are
// 800 points, and the height is 154.5 rounded up to 155. Works on a copy of the look, so changes
// meanwhile don't mix into the picture. Null if there is no bitmap.
HBRef<HGBitmap> VORRendererLogLayer::copyBitmap(double width) const
{
    Look shown = look();
    const ZDRRendererContextStats& s = shown.stats;
    auto bitmap = HGBitmapCreate(int64_t(width), int64_t(std::ceil(kHeight * shown.scale)));
    if (!bitmap)
        return nullptr;
    double points = width / shown.scale;
    uint32_t n = std::max(s.frameCount, 1u);
    auto framesPerSecond = float(s.frmAvgTime > 0 ? 1 / s.frmAvgTime : 0);
    bitmap->save();
    bitmap->concatenate({.a = shown.scale, .d = shown.scale});
    drawBackground(bitmap, points);
    // Before an average is known the gauge is full, while the number beside it reads 0fps.
    drawGauge(bitmap, s.frmAvgTime > 0 ? framesPerSecond : 60, s.waitDisplayLinkTime / n);

    Writer writer(bitmap, 12);
    writer.write(HBStringCreateWithFormat("%dfps", std::lround(framesPerSecond)), 112, 87);
    auto head = HBStringCreateWithFormat("%@ ❒   %@ △   %@·", VORStringForCount(s.drawCount / n),
        VORStringForCount(s.primitivesProcessed / n), VORStringForCount(s.verticesProcessed / n));
    writer.write(head, points - writer.widthOf(head) - 5, 87);
    writeDetails(bitmap, s);

    auto alphaOf = [&shown](VORRendererLogButton button) {
        return shown.highlighted == button ? 0.425 : 0.85;
    };
    bitmap->setColor(1, 1, 1, alphaOf(VORRendererLogButton::Expand));
    drawTriangle(bitmap, kButtons[0], shown.level == 2);
    bitmap->setColor(1, 1, 1, alphaOf(VORRendererLogButton::Options));
    drawGear(bitmap, kButtons[1]);
    bitmap->restore();
    return bitmap;
}

// Frames

VORRendererLogLayer::~VORRendererLogLayer()
{
    deleteTexture();
}

// The texture has to go back to the renderer context that made it, so this comes before `renderer`
// is set to another one.
void VORRendererLogLayer::deleteTexture()
{
    if (texture)
        ZDRRendererContextDeleteTexture(renderer, texture);
    texture = nullptr;
}

// The figures begin with the first frame that shows them.
void VORRendererLogLayer::frameWillDraw(ZDREngineContext* context)
{
    if (!frameCount && !lastFrameTime)
        ZDRRendererContextResetStats(ZDREngineContextGetRendererContext(context));
}

// The history is a ring, but the order doesn't matter for a mean; until it is full, just the known
// entries count. Times of 16 and 18 ms give 17 ms, shown as 59fps. setStats raises the version,
// which makes frameDidDraw paint anew.
void VORRendererLogLayer::refresh(ZDREngineContext* context, double now)
{
    ZDRRendererContextStats stats;
    ZDRRendererContextCopyStats(ZDREngineContextGetRendererContext(context), &stats);
    auto known = std::min<uint64_t>(frameCount, kZDRFrameTimeHistoryLength);
    stats.frmAvgTime =
        known ? std::accumulate(frameTimes, frameTimes + known, 0.0) / double(known) : 0;
    setStats(stats);
    redrawTime = now + 1;
}

// GL's rows come from the bottom.
void VORRendererLogLayer::updateTexture(ZDREngineContext* context)
{
    // Read before painting: a change that comes in meanwhile then leaves drawnVersion behind, and
    // the next frame paints again. Read afterwards, it could be missed.
    uint64_t version = look().version;
    auto bitmap = copyBitmap(width);
    drawnVersion = version;
    deleteTexture();
    if (!bitmap)
        return;
    const HGPixelLayout& layout = bitmap->layout;
    // Packed without gaps, whereas a row of the bitmap may be longer than its pixels. Of 155 rows
    // the last one, 154, comes first.
    std::vector<uint8_t> rows(size_t(layout.height * layout.width * 4));
    for (int64_t y = 0; y < layout.height; y++)
        std::memcpy(rows.data() + y * layout.width * 4,
            bitmap->bytes() + (layout.height - 1 - y) * layout.bytesPerRow,
            size_t(layout.width * 4));
    renderer = ZDREngineContextGetRendererContext(context);
    texture = ZDRRendererContextCreateTextureWithSize(
        renderer, double(layout.width), double(layout.height), ZDRTextureSamplerNearest(), true);
    if (!texture)
        return;
    HGLPixelStore store(HGLPixelStore::Reading);
    glBindTexture(GL_TEXTURE_2D, GLuint(texture->name));
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, GLsizei(layout.width), GLsizei(layout.height),
        layout.byteOrder == HGByteOrder::BGRA ? GL_BGRA : GL_RGBA, GL_UNSIGNED_BYTE, rows.data());
}

// A duration runs from the end of one frame to the end of the next, so the first frame just sets
// the starting point. The refresh has to come before the comparison of versions, or new figures
// would wait for another frame.
void VORRendererLogLayer::frameDidDraw(ZDREngineContext* context)
{
    ZDRRendererContext* drawing = ZDREngineContextGetRendererContext(context);
    double now = HBClockNow();
    if (lastFrameTime)
        frameTimes[frameCount++ % kZDRFrameTimeHistoryLength] = now - lastFrameTime;
    lastFrameTime = now;
    ZDRVector4 viewport = ZDRRendererContextGetViewport(drawing);
    if (viewport.z != width || now >= redrawTime)
        refresh(context, now);

    ZDRGLStateScope state;
    if (viewport.z != width || drawnVersion != look().version || drawing != renderer) {
        width = viewport.z;
        updateTexture(context);
    }
    // Without a texture the frame stays as it is, and the figures are still gathered.
    if (!texture)
        return;
    if (!pass) {
        pass = ZDRFXRenderPassCreateWithName("Statistics"_hb, &kZDRFXRenderPassCopyCallbacks);
        ZDRFXRenderPassSetup(pass, context);
    }
    // A panel that is partly slid out reaches below the viewport, and the scissor keeps it from
    // painting over what lies there.
    glEnable(GL_SCISSOR_TEST);
    glScissor(GLint(viewport.x), GLint(viewport.y), GLsizei(viewport.z), GLsizei(viewport.w));
    // The viewport has the size of the texture and starts at a whole pixel, so texels and pixels
    // match one to one. A bottom of -127.5 becomes -128.
    ZDRRendererContextSetViewport(
        drawing, {viewport.x, viewport.y + std::round(bottom()), texture->width, texture->height});
    // The factor of one for the source suits colours that are already multiplied by their alpha.
    glEnable(GL_BLEND);
    glBlendFunc(GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
    glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
    ZDRRendererContextBindReset(drawing, ZDREngineContextGetResourceManager(context));
    ZDRFXRenderPassSetInput(pass, kZDRFramebufferColorSlot0Key, texture);
    ZDRFXRenderPassExecute(pass, context, 0);
    ZDRRendererContextBindReset(drawing, ZDREngineContextGetResourceManager(context));
}
