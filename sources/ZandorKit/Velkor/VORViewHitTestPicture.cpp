/*
 * Runs one hit test for each pixel of a picture and writes the result as a PNG file, so that a
 * person can see what the tests find. testHitTest drives it in the calling thread: it reads the
 * modifier keys held at that moment, tests pixel by pixel, lets colorOf paint the first hit, logs
 * the mean time and saves under the path from nextPath. The rays come either from the view's own
 * points or, through hitBox, from a fixed grid over the scene's box.
 */
#include "Host/Base/HBClock.h"
#include "Host/Base/HBFile.h"
#include "Host/Base/HBLog.h"
#include "Host/Graphics/HGImageWriter.h"
#include "ZandorKit/Velkor/VORViewInternal.h"
#include "ZandorKit/classes/VORCamera.h"
#include "ZandorKit/classes/VORHitTestResult.h"
#include "ZandorKit/classes/VORNode.h"
#include "ZandorKit/classes/VORScene.h"

#include <cmath>
#include <filesystem>

// A picture of what hit tests find in a view: a colour for each node and element, the brighter the
// farther away.

static GdkModifierType pressedModifiers(GtkWidget* widget)
{
    // A missing widget, seat or keyboard counts as no key pressed, which gives the plain picture.
    GdkSeat* seat = widget ? gdk_display_get_default_seat(gtk_widget_get_display(widget)) : nullptr;
    GdkDevice* keyboard = seat ? gdk_seat_get_keyboard(seat) : nullptr;
    return keyboard ? gdk_device_get_modifier_state(keyboard) : GdkModifierType(0);
}

static uint32_t colorOf(const VORHitTestResult* hit, const VORNode* pointOfView)
{
    auto node = hit->node();
    // Elements 12 to 14 of the matrix are its translation, so they give the eye's place in the
    // world.
    HCTransform3D eye = pointOfView->worldTransform();
    VORVector3 way = hit->worldCoordinates() - VORVector3{eye.m[12], eye.m[13], eye.m[14]};
    auto camera = pointOfView->camera();
    double far = camera ? camera->zFar() : 0;
    // With a zFar of 100, a hit 50 away gives 0.5 and a brightness of 0.75. What lies beyond zFar
    // stays at 1, and without a camera everything has the brightness 0.5.
    double distance = far > 0 ? std::min(ZDRVector3Length(way) / far, 1.0) : 0;
    // Elements of one node lie 25 steps of hue apart. A quotient of 250 with element 1 gives 275,
    // which wraps to 19.
    auto hue = (HBHash(node) / alignof(HBObject) + 25 * size_t(hit->geometryIndex())) % 256;
    float red, green, blue;
    gtk_hsv_to_rgb(float(hue) / 256, 1, float(0.5 + 0.5 * distance), &red, &green, &blue);
    return 0xFFu << 24 | uint32_t(red * 255) << 16 | uint32_t(green * 255) << 8
        | uint32_t(blue * 255);
}

// The next number that no file has.
static std::string nextPath()
{
    const char* desktop = g_get_user_special_dir(G_USER_DIRECTORY_DESKTOP);
    std::filesystem::path folder = desktop ? desktop : g_get_home_dir();
    int number = 0;
    while (std::filesystem::exists(folder / ("output" + std::to_string(number) + ".png")))
        number++;
    return folder / ("output" + std::to_string(number) + ".png");
}

// Shoots through the scene's box from the front.
static HBArrayOf<VORHitTestResult> hitBox(
    VORView* view, double x, double y, const HBRef<HBDictionary>& options)
{
    VORVector3 low, high;
    if (!view->scene()->rootNode()->getBoundingBoxMin(&low, &high))
        return nullptr;
    // The segment starts and ends one unit outside the box, so faces on its border are crossed
    // too. With a box from -2 to 2, an x of 0.25 becomes -1.
    VORVector3 from = {std::lerp(low.x, high.x, x), std::lerp(low.y, high.y, y), high.z + 1};
    return view->hitTestWithSegmentFromPoint(from, {from.x, from.y, low.z - 1}, options);
}

void VORView::testHitTest()
{
    auto seenFrom = pointOfView();
    if (!scene() || !seenFrom)
        return;
    GdkModifierType modifiers = pressedModifiers(state<VORViewReserved>().widget);
    bool usesSegments = modifiers & GDK_CONTROL_MASK;
    // Without Shift only bounding boxes are tested.
    auto options = HBDictionaryCreate(
        {{VORHitTestBoundingBoxOnlyKey, HBBooleanFor(!(modifiers & GDK_SHIFT_MASK))}});
    // The grid for segments is 200 by 200 whatever the size of the view, which is why x and y are
    // divided by 200 below.
    auto width = int64_t(usesSegments ? 200 : bounds().width);
    auto height = int64_t(usesSegments ? 200 : bounds().height);
    // Opaque black, which stays wherever nothing is hit.
    std::vector<uint32_t> pixels(size_t(width * height), 0xFFu << 24);
    double start = HBClockNow();
    for (int64_t i = 0; i < width * height; i++) {
        // The picture's first row is the top one, while y counts from the bottom: at a height of
        // 200 the first row has y 199 and the last one 0.
        double x = double(i % width), y = double(height - 1 - i / width);
        auto hits =
            usesSegments ? hitBox(this, x / 200, y / 200, options) : hitTest({x, y}, options);
        if (!hits.isEmpty())
            pixels[size_t(i)] = colorOf(hits.at(0), seenFrom);
    }
    // The divisor is at least 1, as a view without an area has no pixels.
    HBLogLine(HBFormat("time: %f ms per hit test",
        (HBClockNow() - start) * 1000 / double(std::max<int64_t>(width * height, 1))));
    HGPixelLayout layout{.width = width,
        .height = height,
        .bytesPerRow = width * 4,
        .byteOrder = HGByteOrder::BGRA,
        .alphaKind = HGAlphaKind::PremultipliedFirst};
    auto picture = HGImageCreate(layout, pixels.data(), width * height * 4);
    if (picture)
        HBFileWrite(nextPath(), HGImageCopyEncoded(picture, HGFileFormat::PNG));
}
