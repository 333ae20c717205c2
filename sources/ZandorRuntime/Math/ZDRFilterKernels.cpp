/*
 * Fills arrays of the caller with sample points for filters: two low-discrepancy patterns and one
 * of concentric rings. The points are computed in a square or disc of size 1 around the origin,
 * then stretched by the scales. For debugging, a finished kernel can be drawn as small crosses on
 * a PDF page.
 */
#include "ZandorRuntime/Math/ZDRFilterKernels.h"

#include "Host/Base/HBString.h"
#include "Host/Graphics/HGPDFContext.h"

#include <cmath>
#include <numbers>

// Single precision throughout: the patterns are part of how the effects look.

// The digits of a number in some base, mirrored at the point.
static float radicalInverse(int64_t number, int64_t base, float inverseBase)
{
    // 6 is 110 in base 2; mirrored that is 0.011, or 0.25 + 0.125 = 0.375. The number 0 gives 0.
    float sum = 0;
    for (float weight = inverseBase; number; number /= base, weight *= inverseBase)
        sum += float(number % base) * weight;
    return sum;
}

void ZDRSetupHaltonFilterKernel(ZDRVector2* kernel, int64_t count, double scaleX, double scaleY)
{
    for (int64_t i = 0; i < count; i++) {
        // The first points don't depend on the count. Point 0 is the corner (-1, -1) before
        // scaling.
        float x = radicalInverse(i, 2, 0.5f), y = radicalInverse(i, 3, 0.33333334f);
        kernel[i] = {(2 * x - 1) * scaleX, (2 * y - 1) * scaleY};
    }
}

void ZDRSetupHammersleyFilterKernel(ZDRVector2* kernel, int64_t count, double scaleX, double scaleY)
{
    for (int64_t i = 0; i < count; i++) {
        // y steps evenly through the count, from the middle of each step: four points get 0.125,
        // 0.375, 0.625 and 0.875. Another count therefore moves every point.
        float x = radicalInverse(i, 2, 0.5f), y = float((double(i) + 0.5) / double(count));
        kernel[i] = {2 * (x - 0.5) * scaleX, 2 * (y - 0.5) * scaleY};
    }
}

void ZDRSetupDiscFilterKernel(ZDRVector2* kernel, int64_t count, double scaleX, double scaleY)
{
    // 10 points make rings of 2, with 2 left over. Below 4 there are no rings, and the loop's
    // condition keeps the infinite step from being used.
    int64_t pointsPerRing = count / 4;
    auto step = float(2 * std::numbers::pi / float(pointsPerRing));
    float start = 0;
    // The radii are 1, 0.75, 0.5 and 0.25. Each ring is turned half a step against the one before,
    // so that neighbouring rings don't line up.
    for (int64_t ring = 0; pointsPerRing > 0 && ring < 4; ring++, start += step / 2) {
        double radius = 1 - 0.25 * double(ring);
        float angle = start;
        for (int64_t i = 0; i < pointsPerRing; i++, angle += step) {
            kernel[ring * pointsPerRing + i] = {
                std::cos(double(angle)) * radius, std::sin(double(angle)) * radius};
        }
    }
    for (int64_t i = 0; i < count; i++)
        kernel[i] = {kernel[i].x * scaleX, kernel[i].y * scaleY};
}

void ZDRDrawSmallCrossAtPoint(bool highlighted, HGContext* context, double x, double y)
{
    context->setStrokeGray(highlighted ? 0.5 : 0, 0.5);
    context->moveTo(x, y + std::numbers::sqrt2);
    context->lineTo(x, y - std::numbers::sqrt2);
    context->moveTo(x + std::numbers::sqrt2, y);
    context->lineTo(x - std::numbers::sqrt2, y);
    context->strokePath();
}

bool ZDRWriteKernelToURL(const ZDRVector2* kernel, int64_t count, const HBString* path)
{
    // A kernel coordinate of 1 lands at 100, on the frame drawn below, which leaves a margin of
    // 20.
    auto page = HGPDFContextCreate(path->text(), {-120, -120, 240, 240}, "Kernel debug", "Vorlane");
    if (!page)
        return false;
    for (int64_t i = 0; i < count; i++)
        ZDRDrawSmallCrossAtPoint(false, page, kernel[i].x * 100, kernel[i].y * 100);
    page->setStrokeGray(0, 1);
    page->strokeRect({-100, -100, 200, 200});
    return HGPDFContextFinish(page);
}
