/*
 * Draws a scene node that has image filters. It first works out which pixels the node and the
 * filtered nodes below it can reach, then draws the tree into a picture of its own, runs that
 * through the filters and blends the result into the surrounding tree together with its depths.
 * The render pass made here draws nothing when executed: it carries the node, its filters and the
 * finished textures, and is known by its callback. Pictures are borrowed from the pool of the
 * shared image filters and must be freed once they are shown. A separate first part lets
 * animations reach the filters' values by key path.
 */
#include "ZandorRuntime/Engine/FX/passes/ZDRFXNodeHFFilterPass.h"

#include "Host/Filters/HFFilter.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/Engine/FX/ZDRFXContext.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXEffectPasses.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXImageFilters.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXRenderPassStep.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRFXUniforms.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"
#include "ZandorRuntime/Engine/ZDREnginePipeline.h"
#include "ZandorRuntime/Engine/ZDRQuentaEngine.h"
#include "ZandorRuntime/Engine/ZDRRendererElement.h"
#include "ZandorRuntime/Engine/ZDRRendererElementState.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgram.h"

#include <algorithm>
#include <epoxy/gl.h>

// Parameters. A key path is "name.key", or "key" of the first filter.

static ZDRBaseType describe(
    HBObject* object, HBString* keyPath, HBRef<HBObject>* found, HBRef<HBString>* key)
{
    auto filters = HBCast<HBArray>(object);
    if (!filters || !keyPath)
        return kZDRBaseTypeNone;
    std::string_view text = keyPath->text();
    // Only the first point splits: "a.b.c" means key "b.c" of the filter named "a". Without a
    // point, the first filter in the array is taken whatever its name is.
    size_t point = text.find('.');
    for (int64_t i = 0; i < filters->count(); i++) {
        auto filter = filters->at<HFFilter>(i);
        if (!filter)
            continue;
        auto name = filter->name();
        if (point != text.npos && (!name || name->text() != text.substr(0, point)))
            continue;
        auto rest = HBStringCreate(text.substr(point == text.npos ? 0 : point + 1));
        // The first filter that fits ends the search, even if it doesn't know the key. Filter and
        // key are handed out in that case, too, so the caller has to go by the returned type.
        int32_t count = filter->valueCount(rest);
        *found = filter;
        *key = rest;
        return count == 1 ? kZDRBaseTypeDouble
            : count == 4  ? kZDRBaseTypeVector4
                          : kZDRBaseTypeNone;
    }
    return kZDRBaseTypeNone;
}

static int32_t countOf(ZDRBaseType type)
{
    // Enough for the types that describe gives out, which are a double and a vector of four.
    return type == kZDRBaseTypeVector4 ? 4 : 1;
}

static void getValue(HBObject* filter, HBString* key, void* bytes, ZDRBaseType type)
{
    // The cast isn't checked: the object has to be the one that describe found, and the bytes must
    // hold as many doubles as the type has.
    static_cast<HFFilter*>(filter)->getValues(static_cast<double*>(bytes), countOf(type), key);
}

static void setValue(HBObject* filter, HBString* key, const void* bytes, ZDRBaseType type)
{
    static_cast<HFFilter*>(filter)->setValues(
        static_cast<const double*>(bytes), countOf(type), key);
}

constinit const ZDRAnimatableParamControllerCallbacks kZDRHFFilterParamControllerCallbacks{
    describe, getValue, setValue};

// The pass. It runs when its node's element is drawn, inside of the pass around it.

static bool execute(ZDRFXRenderPass*, ZDREngineContext*, double)
{
    // The drawing is done by ZDRFXRenderPassDrawFilteredNode, so there is nothing left to do here.
    return true;
}

static constexpr ZDRFXRenderPassCallbacks kZDRFXRenderPassHFFilterCallbacks{.execute = execute};

bool ZDRFXRenderPassIsNodeHFFilter(const ZDRFXRenderPass* pass)
{
    // The address of this function is what marks the pass, so no other kind of pass may use it as
    // its callback.
    return pass->callbacks.execute == execute;
}

HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateNodeHFFilterPass(ZDRFXRenderGraph*, ZDRNode* node)
{
    auto pass =
        ZDRFXRenderPassCreateWithName("HFFilter pass"_hb, &kZDRFXRenderPassHFFilterCallbacks);
    ZDRFXRenderPassSetInput(pass, "hffilters"_hb, ZDRNodeGetFilters(node));
    // passOf finds the pass again by this input.
    ZDRFXRenderPassSetInput(pass, kZDRFXRenderPassRootNode, node);
    return pass;
}

// That of the graph; trees that delegates draw have none.
static HBRef<ZDRFXRenderPass> passOf(const ZDREngineSubTree* tree, ZDRNode* node)
{
    if (HBArray* passes = tree->pass ? ZDRFXRenderPassGetSubPasses(tree->pass) : nullptr) {
        // The graph's own pass is preferred, as the pictures published on it can be read by others
        // that hold it. Both tests are needed, since the root node alone doesn't tell what kind of
        // pass it is.
        for (ZDRFXRenderPass* pass : HBEach<ZDRFXRenderPass>(passes)) {
            if (ZDRFXRenderPassGetInput(pass, kZDRFXRenderPassRootNode) == node
                && ZDRFXRenderPassIsNodeHFFilter(pass))
                return pass;
        }
    }
    return ZDRFXRenderPassCreateNodeHFFilterPass(nullptr, node);
}

// Where it is seen

namespace {

struct View {
    ZDRMatrix4x4 viewProjection;
    ZDRVector2 size; // of the picture
    double scale;    // larger than 1 where it is drawn larger than it is seen
};

} // namespace

static ZDRVector4 unite(const ZDRVector4& a, const ZDRVector4& b)
{
    return {std::min(a.x, b.x), std::min(a.y, b.y), std::max(a.z, b.z), std::max(a.w, b.w)};
}

// Reversed, so that uniting it with an area gives just that area. Filters reach too few pixels to
// turn it round, and it fails the test for an empty area before anything is drawn.
static constexpr ZDRVector4 kNowhere{1e9, 1e9, -1e9, -1e9};

// The rectangle around the corners of the node's box; all of the picture when only some of them lie
// in front of the eye.
static ZDRVector4 areaOfBox(const View& view, ZDRNode* node)
{
    ZDRAABB box;
    if (!ZDRNodeGetBoundingBox(node, true, &box))
        return kNowhere;
    ZDRMatrix4x4 m;
    // Vectors are rows here: the node's matrix comes first, and the translation is in elements 12
    // to 14.
    ZDRMatrix4x4Mult(ZDRNodeGetWorldMatrix(node), view.viewProjection, &m);
    ZDRVector4 area = kNowhere;
    int countBehind = 0;
    // Each bit of the corner picks a side of one axis: 5 is binary 101, so +x, -y, +z.
    for (int corner = 0; corner < 8; corner++) {
        double x = box.center.x + (corner & 1 ? 1 : -1) * box.halfExtents.x;
        double y = box.center.y + (corner & 2 ? 1 : -1) * box.halfExtents.y;
        double z = box.center.z + (corner & 4 ? 1 : -1) * box.halfExtents.z;
        double w = x * m.m[3] + y * m.m[7] + z * m.m[11] + m.m[15];
        // Dividing by a w of zero or less would throw the corner to a wrong place in the picture.
        // Written as a negation, the test catches NaN as well.
        if (!(w > 1e-9)) {
            countBehind++;
            continue;
        }
        double left = (x * m.m[0] + y * m.m[4] + z * m.m[8] + m.m[12]) / w;
        double low = (x * m.m[1] + y * m.m[5] + z * m.m[9] + m.m[13]) / w;
        // From -1..1 to pixels: 0.5 in a picture 800 wide is at 1.5 / 2 * 800 = 600.
        ZDRVector4 place{(left + 1) / 2 * view.size.x, (low + 1) / 2 * view.size.y, 0, 0};
        area = unite(area, {place.x, place.y, place.x, place.y});
    }
    if (countBehind == 8)
        return kNowhere;
    // A box that crosses the plane of the eye has no bounded outline, and the corners in front
    // alone would give too small an area.
    return countBehind ? ZDRVector4{0, 0, view.size.x, view.size.y} : area;
}

static ZDRNode* filteredNodeAbove(const ZDRNode* node)
{
    // Starts at the parent, so a node is never its own answer. Since each filtered node has just
    // one nearest filtered node above it, areaOfTree counts it once, at that level.
    for (ZDRNode* above = node->parent; above; above = above->parent) {
        if (above->flags & kZDRNodeHasFilters)
            return above;
    }
    return nullptr;
}

// With what the filters of nodes below it add.
static ZDRVector4 areaOfTree(const View& view, ZDRNode* node)
{
    ZDRVector4 area = areaOfBox(view, node);
    auto scene = ZDRGetScene(node);
    const HBSet* others = scene ? ZDRSceneGetRegisteredNodeFilters(scene) : nullptr;
    // With fewer than two filtered nodes in the scene none can lie below this one, which saves the
    // walk.
    if (!others || others->count() < 2)
        return area;
    for (HBObject* object : *others) {
        auto other = static_cast<ZDRNode*>(object);
        if (filteredNodeAbove(other) == node)
            area = unite(area,
                ZDRFXImageFiltersGrowArea(
                    ZDRNodeGetFilters(other), areaOfTree(view, other), view.scale));
    }
    return area;
}

// Drawing

static ZDRFramebuffer* drawTree(
    ZDREngineContext* context, ZDRFXRenderPass* pass, ZDRNode* node, const ZDRVector2& size)
{
    uint32_t sampleCount = ZDREngineContextGetFXContext(context)->sampleCount;
    ZDRFramebuffer* picture = ZDRFXImageFiltersBindTarget(context, size, true, sampleCount);
    ZDRQuentaEngineRenderNodeTree(context, pass, node);
    ZDRFXImageFiltersUnbindTarget(context);
    // Without multisampling the picture already has textures that the filters can read.
    if (sampleCount < 2)
        return picture;
    // Has depth as well, because showPicture reads the depths of the node from a texture.
    ZDRFramebuffer* resolved = ZDRFXImageFiltersBindTarget(context, size, true);
    ZDRRendererContextResolveFramebuffer(
        ZDREngineContextGetRendererContext(context), resolved, picture);
    ZDRFXImageFiltersUnbindTarget(context);
    ZDRFXImageFiltersFreeTarget(context, picture);
    return resolved;
}

// Ties the uniform names in compositeOf to the values in setCompositeUniforms; the textures have 1
// and 2.
enum : int64_t { kMatrix = 5, kMiddleDepth = 6, kLeastAlpha = 7 };

namespace {

// Shows the filtered picture in the tree.
struct Composite : ZDRFXRenderPass {
    // Written by showPicture before each draw and read by setCompositeUniforms during it.
    ZDRMatrix4x4 matrix;
    float middleDepth = 0;
    float leastAlpha = 0;
};

} // namespace

// Unlike other steps this one stands in the scene.
static void setCompositeUniforms(
    ZDRFXRenderPass* pass, ZDREngineContext*, const ZDRFXUniforms& uniforms)
{
    auto composite = static_cast<const Composite*>(pass);
    // GL writes no depths while the test is off, so the second round of showPicture would have no
    // effect without this.
    ZDRRendererContextSetEnable(uniforms.renderer, kZDRCapabilityDepthTest, true);
    uniforms.set(kMatrix, composite->matrix);
    uniforms.set(kMiddleDepth, composite->middleDepth);
    uniforms.set(kLeastAlpha, composite->leastAlpha);
}

static Composite* compositeOf(ZDREngineContext* context)
{
    static constexpr ZDRFXRenderPassStepInfo::Uniform kUniforms[] = {{"u_color"_hb, 1},
        {"u_depth"_hb, 2}, {"u_m"_hb, kMatrix}, {"u_middleZ"_hb, kMiddleDepth},
        {"u_leastAlpha"_hb, kLeastAlpha}};
    ZDRFXImageFilters* filters = ZDRFXImageFiltersGetShared(context);
    // Kept with the shared filters and filled only here, which is why the cast below holds.
    if (!filters->composite) {
        auto composite = HBCreate<Composite>();
        auto program = ZDRFXGLSLProgramCreateWithName("HFFilterComposite"_hb);
        for (auto [name, index] : kUniforms)
            ZDRFXGLSLProgramSetUniformIndex(program, name, index);
        ZDRFXRenderPassSetInput(composite, kZDRFXRenderPassProgramKey, program);
        filters->composite = composite;
    }
    return static_cast<Composite*>(filters->composite.get());
}

// The quad reaches from -1 to 1.
static ZDRMatrix4x4 matrixOfArea(const ZDRVector4& area, const ZDRVector2& size)
{
    ZDRMatrix4x4 matrix = kZDRMatrix4x4Identity;
    // For the area (50, 0, 100, 100) of a picture 100 by 100, the scale across is 0.5 and the
    // shift 150 / 100 - 1 = 0.5. The quad then runs from 0 to 1, which is pixels 50 to 100.
    matrix.m[0] = (area.z - area.x) / size.x;
    matrix.m[5] = (area.w - area.y) / size.y;
    matrix.m[12] = (area.x + area.z) / size.x - 1;
    matrix.m[13] = (area.y + area.w) / size.y - 1;
    return matrix;
}

// Of the window. What filters add beside the node lies as deep as its origin.
static float middleDepthOf(const View& view, ZDRNode* node)
{
    ZDRVector3 origin, place;
    ZDRNodeGetWorldPosition(node, &origin);
    if (!ZDRMatrix4x4Project(view.viewProjection, origin, &place))
        return 0;
    // Origins beyond the near or far plane are held at that plane: -0.5 gives 0.25, and 1.4 gives
    // 1.
    return float(std::clamp((place.z + 1) / 2, 0.0, 1.0));
}

// The colours first, then the depths of the node itself: focus, shadows and what is drawn later
// need them. What shows more of the background than of the node leaves the background's.
static void showPicture(ZDREngineContext* context, const ZDRFramebuffer* colors,
    const ZDRFramebuffer* depths, const ZDRVector4& area, float middleDepth)
{
    ZDRRendererContext* renderer = ZDREngineContextGetRendererContext(context);
    Composite* composite = compositeOf(context);
    composite->matrix = matrixOfArea(area, {colors->width, colors->height});
    ZDRFXRenderPassSetInput(composite, kZDRFramebufferColorSlot0Key,
        ZDRFramebufferGetTextureWithSlot(colors, kZDRFramebufferColorSlot0Key));
    // The filters' targets are made without depth, so the depths come from the unfiltered picture.
    ZDRFXRenderPassSetInput(composite, kZDRFramebufferColorSlot1Key,
        ZDRFramebufferGetTextureWithSlot(depths, kZDRFramebufferDepthSlot0Key));
    glEnable(GL_BLEND);
    for (bool showsColors : {true, false}) {
        composite->middleDepth = showsColors ? middleDepth : 1;
        composite->leastAlpha = showsColors ? 0 : 0.5f;
        // Colours count as already multiplied by alpha: 0.25 at alpha 0.25 over 0.8 gives 0.25 +
        // 0.75 * 0.8 = 0.85. In the second round zero and one keep the colours as they are, and
        // only depths are written.
        glBlendFunc(showsColors ? GL_ONE : GL_ZERO, showsColors ? GL_ONE_MINUS_SRC_ALPHA : GL_ONE);
        ZDRRendererContextSetEnableWriteToDepth(renderer, !showsColors);
        ZDRFXRenderPassDrawFullScreenQuad(
            composite, context, ZDRTextureSamplerNearest(), setCompositeUniforms);
    }
}

// The next filtered node may draw into the same texture.
static void publish(ZDRFXRenderPass* pass, HBString* slot, const ZDRFramebuffer* picture)
{
    ZDRFXRenderPassSetOutput(pass, slot, ZDRFramebufferGetTextureWithSlot(picture, slot));
}

void ZDRFXRenderPassDrawFilteredNode(
    ZDRRendererElementState* state, ZDRRendererElement* element, const ZDREngineSubTree* tree)
{
    // The references keep both alive while the tree is drawn.
    HBRef<ZDRNode> node = element->node;
    HBRef<HBArray> filters = node ? ZDRNodeGetFilters(node) : nullptr;
    if (!filters)
        return;
    ZDREngineContext* context = tree->engineContext;
    ZDRRendererContext* renderer = ZDREngineContextGetRendererContext(context);
    ZDRVector4 viewport = ZDRRendererContextGetViewport(renderer);
    double seenWidth = ZDREngineContextGetFXContext(context)->viewportWidth;
    // In a viewport of 1600 that is seen 800 wide, the scale is 2, and a blur of 10 covers 20
    // pixels. A seen width of 0 counts as scale 1 and avoids the division.
    View view{{}, {viewport.z, viewport.w}, seenWidth ? viewport.z / seenWidth : 1};
    ZDRMatrix4x4Mult(state->view, state->projection, &view.viewProjection);
    ZDRVector4 source = areaOfTree(view, node);
    ZDRVector4 area = ZDRFXImageFiltersGrowArea(filters, source, view.scale);
    area = {std::max(area.x, 0.0), std::max(area.y, 0.0), std::min(area.z, viewport.z),
        std::min(area.w, viewport.w)};
    // Nothing has been changed up to here, so a node out of sight needs no cleaning up.
    if (!(area.x < area.z && area.y < area.w))
        return;

    auto pass = passOf(tree, node);
    ZDRFXRenderPassSetInput(pass, kZDRFXRenderPassPointOfView, tree->pointOfView);
    // Drawing the tree, the filters and the composite changes the renderer's state, so the element
    // state is reset before them and once more at the end.
    ZDRRendererElementStateReset(state, context);
    ZDRFramebuffer* picture = drawTree(context, pass, node, view.size);
    // The steps have to replace pixels, not mix them with the cleared target. showPicture turns
    // blending on again for itself.
    ZDRRendererContextSetEnableBlendMode(renderer, false);
    // Its depths are needed in the end, so the filters must not reuse it.
    ZDRFramebuffer* filtered =
        ZDRFXImageFiltersApply(context, filters, picture, source, view.scale);
    showPicture(context, filtered, picture, area, middleDepthOf(view, node));
    publish(pass, kZDRFramebufferColorSlot0Key, filtered);
    publish(pass, kZDRFramebufferDepthSlot0Key, picture);
    // Freed only now, as showPicture reads both. They are the same target when no filter ran,
    // which does no harm.
    for (ZDRFramebuffer* target : {picture, filtered})
        ZDRFXImageFiltersFreeTarget(context, target);
    ZDRRendererElementStateReset(state, context);
}
