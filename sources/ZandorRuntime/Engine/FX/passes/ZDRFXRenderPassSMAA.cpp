/*
 * Builds the antialiasing effect as a chain of steps: edges are found in the picture, weights are
 * worked out from the edges and two lookup tables, and the picture is blended by those weights.
 * Unless temporal smoothing is off, a last step mixes the two latest blended pictures, which it
 * takes from the framebuffer history of the blending step. The tables are loaded from resources
 * once and kept; the weight step makes textures of them in its setup and deletes them in its
 * cleanup. Without both tables no effect is created.
 */
#include "Host/Base/HBFile.h"
#include "Host/Base/HBNumber.h"
#include "Host/GL/HGLPixelStore.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/Engine/FX/ZDRFXContext.h"
#include "ZandorRuntime/Engine/FX/ZDRFXRenderGraph.h"
#include "ZandorRuntime/Engine/FX/ZDRFXScheduler.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXEffectPasses.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXRenderPassStep.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRFXUniforms.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRFramebuffer.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <epoxy/gl.h>

// Enhanced subpixel morphological antialiasing: finds edges, works out which lines their steps
// stand for, and mixes the pixels beside them. The mean of two frames, shifted by a part of a
// pixel, smooths the rest.

constinit uint8_t ZDRSMAAOutputEdges = 0;
// Both flags are read while the effect is built, so changing them later doesn't alter an existing
// one. If both are set, the edges win, because they are tested first.
constinit uint8_t ZDRSMAAOutputWeights = 0;

// The published tables: how far an edge reaches into the last two pixels that were read, and how
// much of a pixel a line covers.
namespace {

struct Table {
    const char* name;
    int width, height, channels;
};

} // namespace

static constexpr Table kTables[] = {{"SMAASearch", 64, 16, 1}, {"SMAAArea", 160, 560, 2}};

// Null, after an error line, for a file that isn't there or has another size.
static HBRef<HBData> readTable(const Table& table)
{
    auto url = HBLibraryResourceCopyURL(table.name, "bytes");
    auto bytes = url ? HBFileReadURL(url) : nullptr;
    // The upload trusts the table's dimensions, so a shorter file would be read past its end. The
    // sizes expected are 64 * 16 * 1 = 1024 and 160 * 560 * 2 = 179200 bytes.
    if (bytes && bytes->length() == int64_t(table.width) * table.height * table.channels)
        return bytes;
    ZDRLogErr("SMAA setup failed to load the table %s", table.name);
    return nullptr;
}

static const HBRef<HBData>* tables()
{
    // Loaded on the first call and never freed. A failure is remembered too: later calls return
    // null without trying the files again.
    static const HBRef<HBData>* const tables =
        new HBRef<HBData>[] { readTable(kTables[0]), readTable(kTables[1]) };
    return tables[0] && tables[1] ? tables : nullptr;
}

static HBRef<ZDRTexture> makeTexture(
    ZDRRendererContext* context, const Table& table, const HBData* bytes)
{
    GLenum format = table.channels == 1 ? GL_RED : GL_RG;
    auto texture = ZDRRendererContextCreateTextureWithSize(context, table.width, table.height,
        ZDRTextureSamplerBilinearNoAnisotropy(), true, false, table.channels == 1 ? GL_R8 : GL_RG8,
        format, GL_UNSIGNED_BYTE);
    if (!texture)
        return nullptr;
    HGLPixelStore store(HGLPixelStore::Reading);
    // Rows in the files follow each other without padding, whereas GL by default expects each to
    // start at a multiple of four bytes.
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    glBindTexture(GL_TEXTURE_2D, GLuint(texture->name));
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, table.width, table.height, format, GL_UNSIGNED_BYTE,
        bytes->bytes());
    glBindTexture(GL_TEXTURE_2D, 0);
    return texture;
}

static constexpr struct {
    // A reference can be bound in a constant expression even where the key's own value can't be
    // read in one; the pointer is fetched when the slot is used.
    HBString* const& slot;
    int table;
} kTableSlots[] = {{kZDRFramebufferColorSlot1Key, 0}, {kZDRFramebufferColorSlot2Key, 1}};

// Clearing the inputs keeps a second call, or a draw after this, from finding deleted textures.
static void cleanUpWeights(ZDRFXRenderPass* pass, ZDREngineContext* context)
{
    for (auto [slot, table] : kTableSlots) {
        if (auto texture = HBCast<ZDRTexture>(ZDRFXRenderPassGetInput(pass, slot)))
            ZDRRendererContextDeleteTexture(ZDREngineContextGetRendererContext(context), texture);
        ZDRFXRenderPassSetInput(pass, slot, nullptr);
    }
}

static void setUpWeights(ZDRFXRenderPass* pass, ZDREngineContext* context)
{
    // Setup may run again on the same pass; without this the earlier textures would be replaced
    // but not deleted.
    cleanUpWeights(pass, context);
    for (auto [slot, table] : kTableSlots) {
        // The result of tables() needs no null check here, because this callback is installed only
        // after ZDRFXRenderPassCreateSMAAPass has found both tables.
        ZDRFXRenderPassSetInput(pass, slot,
            makeTexture(
                ZDREngineContextGetRendererContext(context), kTables[table], tables()[table])
                .get());
    }
    // This function takes the place of the step's setup callback, so the common part has to be
    // called from here.
    ZDRFXRenderPassSetupStep(pass, context);
}

enum : int64_t { kPixelSize = 4, kInversePixelSize = 5 };

static void setPixelSize(
    ZDRFXRenderPass* pass, ZDREngineContext* context, const ZDRFXUniforms& uniforms)
{
    ZDRVector2 inverse = ZDRFXRenderPassGetTexelSize(pass, context, kZDRFramebufferColorSlot0Key);
    // A texel size of 1/800 by 1/600 gives back 800 by 600. Of the uniform lists here, only that
    // of the weight step names this one.
    uniforms.set(kPixelSize, ZDRVector2{1 / inverse.x, 1 / inverse.y});
    uniforms.set(kInversePixelSize, inverse);
}

// The last two pictures of the pass that feeds this one.
static bool resolve(ZDRFXRenderPass* pass, ZDREngineContext* context, double)
{
    HBString* color = kZDRFramebufferColorSlot0Key;
    // The pass itself is needed, not just its latest picture, because the older one is in its
    // framebuffer.
    const ZDRFXRenderPass* blending = ZDRFXRenderPassGetInputConnexion(pass, color);
    if (!blending) {
        ZDRLogErr("SMAA resolve pass %@: no neighborhood pass", pass);
        return false;
    }
    ZDRFramebuffer* pictures = blending->framebuffer;
    bool isFirst = pictures && pictures->swapCount < 2;
    for (HBString* slot : {color, kZDRFramebufferColorSlot1Key}) {
        // After one swap both slots get the same picture, so their mean is that picture. From the
        // second swap on, slot 0 gets the latest and slot 1 the one before.
        uint32_t swapsAgo = slot == color || isFirst ? 1 : 2;
        ZDRTexture* picture = pictures
            ? ZDRFramebufferGetPreviousTextureWithSlot(pictures, color, swapsAgo)
            : nullptr;
        if (!picture) {
            ZDRLogErr("SMAA resolve pass %@: missing input color target", pass);
            return false;
        }
        // Set anew at each draw, since the history moves on and the textures trade places.
        ZDRFXRenderPassSetInput(pass, slot, picture);
    }
    return ZDRFXRenderPassDrawFullScreenQuad(pass, context, ZDRTextureSamplerNearest(), nullptr);
}

using Uniform = ZDRFXRenderPassStepInfo::Uniform;

static constexpr Uniform kPictureUniforms[] = {
    {"textureSampler0"_hb, 1}, {"textureSampler1"_hb, 2}, {"u_invPixelSize"_hb, kInversePixelSize}};
static constexpr Uniform kWeightUniforms[] = {{"textureSampler0"_hb, 1}, {"searchTexSampler"_hb, 2},
    {"areaTexSampler"_hb, 3}, {"u_pixelSize"_hb, kPixelSize},
    {"u_invPixelSize"_hb, kInversePixelSize}};

static constexpr ZDRFXRenderPassStepInfo kEdges{.name = "edge detection"_hb,
    .programName = "SMAAEdgeDetection"_hb,
    .uniforms = kPictureUniforms,
    .setUniforms = setPixelSize};
static constexpr ZDRFXRenderPassStepInfo kWeights{.name = "blending weight calculation"_hb,
    .programName = "SMAABlendingWeightCalculation"_hb,
    .uniforms = kWeightUniforms,
    .setUniforms = setPixelSize,
    .readsSmoothly = true};
static constexpr ZDRFXRenderPassStepInfo kBlending{.name = "neighborhood-blending"_hb,
    .programName = "SMAANeighborhoodBlending"_hb,
    .uniforms = kPictureUniforms,
    .setUniforms = setPixelSize,
    .readsSmoothly = true};
static constexpr ZDRFXRenderPassStepInfo kResolve{.name = "SMAA-resolveTemporal"_hb,
    .programName = "SMAAResolve"_hb,
    .uniforms = kPictureUniforms};

// The last step shows its picture; those that feed it run first.
static HBRef<ZDRFXRenderPass> makeLastStep(ZDRFXRenderGraph* graph, ZDRFXRenderPass* effect)
{
    HBString* color = kZDRFramebufferColorSlot0Key;
    auto edges = ZDRFXRenderPassCreateStep(&kEdges);
    // Edges and blending both start from the untouched picture, so the effect's one input is
    // published to each of them.
    ZDRFXRenderPassPublishInput(edges, color, effect, color);
    if (ZDRSMAAOutputEdges)
        return edges;
    auto weights = ZDRFXRenderPassCreateStep(&kWeights);
    // Replaced after the step is created, as creation fills in the callbacks.
    weights->callbacks.setup = setUpWeights;
    weights->callbacks.cleanup = cleanUpWeights;
    ZDRFXRenderGraphAddConnexion(graph, weights, color, edges, color);
    if (ZDRSMAAOutputWeights)
        return weights;
    auto blending = ZDRFXRenderPassCreateStep(&kBlending);
    ZDRFXRenderGraphAddConnexion(graph, blending, kZDRFramebufferColorSlot1Key, weights, color);
    ZDRFXRenderPassPublishInput(blending, color, effect, color);
    if (ZDRSMAADisableTemporal)
        return blending;
    // The resolve step reads up to two swaps back, so the blending step has to keep two pictures.
    ZDRFXRenderPassSetInput(blending, kZDRFXRenderPassFrameHistoryCount, HBNumberCreate(2).get());
    auto last = ZDRFXRenderPassCreateStep(&kResolve);
    last->callbacks.execute = resolve;
    ZDRFXRenderGraphAddConnexion(graph, last, color, blending, color);
    return last;
}

HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateSMAAPass(ZDRFXRenderGraph* graph)
{
    // Checked before anything is added to the graph, so a failure leaves it unchanged. Callers
    // must expect null.
    if (!tables())
        return nullptr;
    auto effect = ZDRFXRenderPassCreateWithName("SMAA"_hb, nullptr);
    auto last = makeLastStep(graph, effect);
    ZDRFXRenderPassAddSubPass(effect, last);
    ZDRFXRenderPassPublishOutput(
        last, kZDRFramebufferColorSlot0Key, effect, kZDRFramebufferColorSlot0Key);
    return effect;
}
