// Moves the picture by parts of a pixel: the mean of many such pictures has smooth edges.

#include "ZandorRuntime/Engine/FX/ZDRFXContext.h"
#include "ZandorRuntime/Engine/FX/ZDRFXRenderPass.h"
#include "ZandorRuntime/Engine/FX/ZDRFXScheduler.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"
#include "ZandorRuntime/Engine/ZDRQuentaEngine.h"

#include <algorithm>
#include <cmath>

// In quarters of a pixel. It walks in rings around the middle, on all four sides in turn.
static ZDRVector2 offsetOfIteration(int32_t n)
{
    if (!n)
        return {0, 0};
    auto ring = int32_t((std::sqrt(n) - 1) / 2 + 1);
    int32_t side = 2 * ring - 1;
    int32_t step = n - std::max(side * side, 1), quarter = step / 4;
    int32_t place = quarter % 2 ? ring - (quarter + 1) / 2 : ring + step / 8;
    int32_t along = place - ring, across = side - ring / 2 - place;
    switch (n % 4) {
    case 0:
        return {double(-ring), double(across)};
    case 1:
        return {double(along), double(-ring)};
    case 2:
        return {double(ring), double(along)};
    default:
        return {double(across), double(ring)};
    }
}

void ZDRQuentaEngineSetJitteredProjectionMatrix(ZDREngineContext* context, ZDRFXRenderPass* pass)
{
    const ZDRFXContext* fxContext = context->fxContext;
    bool isJittering = ZDRFXGetEnableJittering(context);
    bool usesSMAA = fxContext && ZDRFXContextGetEnableTemporalSMAA(fxContext);
    if ((!isJittering && !usesSMAA)
        || HBIsTrue(ZDRFXRenderPassGetInput(pass, kZDRFXRenderPassNoJittering)))
        return;
    ZDRVector2 offset; // in pixels
    if (isJittering) {
        ZDRVector2 quarters = offsetOfIteration(fxContext->jitterIteration);
        offset = {quarters.x / 4, quarters.y / 4};
    }
    if (usesSMAA && !isJittering) { // both at once would fall in step
        double side = ZDRFXContextGetSMAAJitteringSeed(fxContext) ? -0.25 : 0.25;
        offset = {offset.x + side, offset.y - side};
    }
    ZDRVector4 viewport = ZDRRendererContextGetViewport(context->rendererContext);
    ZDRMatrix4x4 matrix;
    ZDRMatrix4x4MakeTranslation(&matrix, {-offset.x / viewport.z, -offset.y / viewport.w, 0});
    ZDRRendererContextSetMatrix4x4(context->rendererContext, kZDRTransformStackProjection, matrix);
}
