// Neighbours in the sorted list that have one program are drawn as a run: what differs between them
// goes to GL in one buffer, and then there is a call for each mesh.

#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRMeshElement.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Engine/QuentaEngine/ZDRRendererElementProgramHashCode.h"
#include "ZandorRuntime/Engine/QuentaEngine/ZDRRunProgram.h"
#include "ZandorRuntime/Engine/ZDRRendererElementStateInternal.h"
#include "ZandorRuntime/Engine/ZDRRendererElementStore.h"
#include "ZandorRuntime/Math/ZDRMirror.h"

#include <algorithm>
#include <bit>
#include <cassert>
#include <functional>
#include <numeric>

using State = ZDRRendererElementState;
using Element = ZDRRendererElement;
using HashCode = ZDRRendererElementProgramHashCode;

// Fewer are as fast one by one.
static constexpr size_t kFewest = 8;
// From so many meshes those of the next elements are guessed.
static constexpr size_t kSample = 32, kGuessed = 256;
// Every GL has room for so many in the texture of a buffer.
static constexpr size_t kMost = 65536 / kZDRRunMostTexels;

// Which elements belong together

// Null for what has a program of the application's.
static ZDREffectCommonProfile* commonProfileOf(const Element* element)
{
    ZDREffectProfile* profile =
        element->material ? ZDRMaterialGetPreferredProfile(element->material) : nullptr;
    return profile && profile->kind == kZDREffectProfileCommon
        ? static_cast<ZDREffectCommonProfile*>(profile)
        : nullptr;
}

// False when the application draws one of its pictures, which happens right before the element.
static bool hasFinishedPictures(ZDREffectCommonProfile* profile)
{
    if (uint16_t known = profile->proxyCache & kZDRCommonProfileProxyCacheOfRenderer)
        return known == kZDRCommonProfileProxiesAreKnown;
    for (const ZDREffectSlot* slot : profile->slots) {
        if (slot && slot->imageProxy)
            return false;
    }
    profile->proxyCache |= kZDRCommonProfileProxiesAreKnown;
    return true;
}

// A processor reads the buffer for each vertex, so that large meshes are faster alone there.
static bool hasSuitableMesh(const State* state, const Element* element)
{
    constexpr uint32_t kMostPrimitives = 256;
    const ZDRMeshElement* mesh = element->meshElement;
    return mesh && (!state->rendererContext->drawsOnProcessor || mesh->count <= kMostPrimitives);
}

// Its hash code, or null when it is always drawn alone.
static HashCode* examine(const State* state, Element* element)
{
    constexpr uint32_t kMask = uint32_t(kZDRRendererElementKind) | kZDRRendererElementOpaque;
    constexpr uint32_t kOpaqueGeometry =
        uint32_t(kZDRNodeRenderableGeometry) | kZDRRendererElementOpaque;
    if ((element->flags & kMask) != kOpaqueGeometry || !element->node
        || !hasSuitableMesh(state, element))
        return nullptr;
    ZDREffectCommonProfile* profile = commonProfileOf(element);
    return profile && hasFinishedPictures(profile)
        ? ZDRRendererElementGetHashCode(element, state->engineContext)
        : nullptr;
}

// What the program has from the node, the modifiers or the application differs in ways of its own.
static bool isForRuns(const HashCode* hashCode)
{
    return !(hashCode->key.node & (kZDRHashedNodeInfluences | kZDRHashedNodeHasLightmap))
        && !ZDRRendererElementProgramHashCodeHasShaderModifiers(hashCode);
}

static bool hasTextures(const HashCode* hashCode)
{
    return std::ranges::any_of(hashCode->key.properties,
        [](uint32_t property) { return property & kZDRHashedPropertyHasTexture; });
}

// Without textures, they may differ in their colours.
static bool haveSimilarMaterials(const Element* a, const Element* b, bool haveTextures)
{
    if (a->material == b->material || haveTextures)
        return a->material == b->material;
    const ZDREffectCommonProfile *x = commonProfileOf(a), *y = commonProfileOf(b);
    return std::ranges::all_of(
        kZDREffectCommonProfileFloats, [=](auto number) { return x->*number == y->*number; });
}

static bool hasLines(const Element* element)
{
    return element->meshElement->type == kZDRMeshElementLines;
}

static bool haveEqualSwitches(const Element* a, const Element* b)
{
    return (a->geometry == b->geometry && a->meshElement == b->meshElement)
        || (hasLines(a) == hasLines(b)
            && ZDRRendererElementGetStates(a) == ZDRRendererElementGetStates(b));
}

// Whether a run spares GL nothing but changes of the material. Where lines get smooth edges it also
// spares the switches for them.
static bool sparesLittle(const State* state, std::span<Element* const> elements)
{
    if (hasLines(elements.front()) && ZDRRendererContextSmoothsLines(state->rendererContext))
        return false;
    for (size_t i = 1; i < elements.size(); i++) {
        for (size_t j = 0; j < i; j++) {
            if (elements[i]->meshElement == elements[j]->meshElement)
                return false;
        }
    }
    return elements.front()->material == elements.back()->material;
}

// How many of the first elements are drawn in the same way: as the run, unless it is empty, or else
// each alone.
static size_t findRun(State* state, const ZDRRendererElementStore* store,
    std::span<const ZDRRendererElementReference> references)
{
    std::vector<Element*>& run = state->run;
    run.clear();
    const ZDRRendererContext* renderer = state->rendererContext;
    if (!renderer->drawsRuns || state->passProfile || renderer->materialModulation.a != 1)
        return references.size();
    auto at = [&](size_t i) { return ZDRRendererElementStoreGetElement(store, references[i]); };
    Element* first = at(0);
    const HashCode* hashCode = examine(state, first);
    if (!hashCode || !isForRuns(hashCode))
        return 1;
    bool haveTextures = hasTextures(hashCode);
    auto belongs = [&](Element* element) {
        return examine(state, element) == hashCode
            && haveSimilarMaterials(first, element, haveTextures)
            && haveEqualSwitches(first, element);
    };
    run.push_back(first);
    for (size_t i = 1, end = std::min(references.size(), kMost); i < end; i++) {
        if (i + 4 < end)
            __builtin_prefetch(at(i + 4));
        if (!belongs(at(i)))
            break;
        if (i == kSample && sparesLittle(state, run)) {
            run.clear();
            return std::min(references.size(), kGuessed);
        }
        run.push_back(at(i));
    }
    size_t count = run.size();
    if (count < kFewest || (count <= kSample && sparesLittle(state, run)))
        run.clear();
    return count;
}

// The order

// By the first element of each mesh.
static void groupByMesh(std::span<Element*> elements)
{
    HBTable<const ZDRMeshElement*, uint32_t> numbers; // from 1 on
    std::vector<uint32_t> numberOf(elements.size()), places(1);
    for (size_t i = 0; i < elements.size(); i++) {
        uint32_t& number = numbers[elements[i]->meshElement.get()];
        if (!number) {
            number = uint32_t(places.size());
            places.push_back(0);
        }
        numberOf[i] = number;
        places[number]++;
    }
    std::partial_sum(places.begin(), places.end(), places.begin());
    std::vector<Element*> sorted(elements.size());
    for (size_t i = 0; i < elements.size(); i++)
        sorted[places[numberOf[i] - 1]++] = elements[i];
    std::ranges::copy(sorted, elements.begin());
}

// The sorted list has elements of one material side by side, and says nothing of their meshes.
static void groupByMaterialAndMesh(std::span<Element*> run)
{
    for (size_t start = 0, end = 0; start < run.size(); start = end) {
        size_t changes = 0;
        while (end < run.size() && run[end]->material == run[start]->material) {
            changes += run[end]->meshElement != run[start]->meshElement;
            end++;
        }
        if (changes)
            groupByMesh(run.subspan(start, end - start));
    }
}

static void prefetchNode(const ZDRNode* node)
{
    auto place = reinterpret_cast<const char*>(&node->worldMatrix);
    for (size_t offset = 0; offset < sizeof node->worldMatrix; offset += 64)
        __builtin_prefetch(place + offset);
}

static bool isMirrored(const Element* element)
{
    return element->flags & kZDRRendererElementIsMirrored;
}

// Looks at each place once. Where both sides show, it makes no difference.
static void findMirrored(std::span<Element*> run, const ZDRRendererElementStates& states)
{
    for (size_t i = 0; i < run.size(); i++) {
        if (i + 8 < run.size())
            prefetchNode(run[i + 8]->node);
        Element* element = run[i];
        if (isMirrored(element) != (!states.isDoubleSided && ZDRRendererElementIsMirrored(element)))
            element->flags ^= kZDRRendererElementIsMirrored;
    }
}

// What doesn't read and write depth covers what was drawn before, and stays in its place. Of the
// rest, GL has the mirrored ones last, since it leaves out other faces of them.
static void group(std::span<Element*> run, const ZDRRendererElementStates& states)
{
    if (!states.readsDepth || !states.writesDepth)
        return;
    auto mirrored = std::ranges::stable_partition(run, std::not_fn(isMirrored));
    groupByMaterialAndMesh(run.first(run.size() - mirrored.size()));
    groupByMaterialAndMesh(mirrored);
}

// What the buffer holds

static float* write(float* to, const ZDRMatrix4x4& matrix, int columnCount)
{
    return std::transform(
        matrix.m, matrix.m + 4 * columnCount, to, [](double number) { return float(number); });
}

static float* write(float* to, const ZDRColor4& color)
{
    return std::copy_n(&color.r, 4, to);
}

// As the renderer context sends it.
static ZDRColor4 colorOf(const State* state, const Element* element, int32_t property)
{
    const ZDREffectSlot* slot = commonProfileOf(element)->slots[property];
    bool isSent = slot
        && (property != kZDREffectPropertyReflective
            || state->rendererContext->hasEnvironmentMapping);
    return isSent ? ZDREffectSlotGetColorWithIntensity(slot) : ZDRColor4{0, 0, 0, 0};
}

// Products are made in double precision, as for an element alone, so that the pixels are the same.
static float* writeValues(State* state, const Element* element, uint32_t values, float* to)
{
    ZDRMatrix4x4 &modelView = state->modelView, &product = state->product;
    const ZDRMatrix4x4& model = ZDRNodeGetWorldMatrix(element->node);
    ZDRMatrix4x4Mult(model, state->view, &modelView);
    if (values & 1 << kZDRRunModelViewProjection) {
        ZDRMatrix4x4Mult(modelView, state->projection, &product);
        to = write(to, product, 4);
    }
    if (values & 1 << kZDRRunModelView)
        to = write(to, modelView, 4);
    if (values & 1 << kZDRRunNormal)
        to = write(to, ZDRMatrix4x4GetNormalMatrix(modelView), 3);
    if (values & 1 << kZDRRunOrientation)
        to = write(to, {ZDRRendererElementGetOrientation(element), 0, 0, 0});
    for (uint32_t colors = values >> kZDRRunFirstColor; colors; colors &= colors - 1)
        to = write(to, colorOf(state, element, std::countr_zero(colors)));
    return to;
}

static bool sendValues(State* state, const ZDRRunProgram* program)
{
    const std::vector<Element*>& run = state->run;
    size_t count = run.size() * size_t(program->texelCount) * 4;
    std::vector<float>& numbers = state->runNumbers;
    if (numbers.size() < count)
        numbers.resize(count);
    float* to = numbers.data();
    for (size_t i = 0; i < run.size(); i++) {
        if (i + 2 < run.size())
            prefetchNode(run[i + 2]->node);
        to = writeValues(state, run[i], program->values, to);
    }
    assert(to == numbers.data() + count);
    ZDRRendererContextStats& stats = state->rendererContext->stats;
    auto countSent = [&](uint32_t values) {
        return uint32_t(run.size()) * uint32_t(std::popcount(program->values & values));
    };
    stats.uniformMatrix4Sent += countSent(kZDRRunMatrices);
    stats.uniformVector4Sent += countSent(~kZDRRunMatrices);
    return ZDRRendererContextBindRunData(state->rendererContext, {numbers.data(), count});
}

// Drawing

static ZDRRunProgram* findProgram(const State* state)
{
    ZDRFXProgram* program = nullptr;
    for (Element* element : state->run) {
        HashCode* hashCode = ZDRRendererElementGetHashCode(element, state->engineContext);
        // Each material asks for the program, so that it stays when others go.
        program = ZDRRendererElementGetProgram(
            element, state->engineContext, hashCode, commonProfileOf(element));
        ZDRRendererElementAddTangentsIfNeeded(element, hashCode);
    }
    auto original = HBCast<ZDRFXGLSLProgram>(program);
    return original && !ZDRFXProgramGetDelegate(original)
        ? ZDRRunProgramOf(original, state->rendererContext->profile)
        : nullptr;
}

static void drawMeshes(State* state, const ZDRRendererElementStates& states)
{
    ZDRRendererContext* renderer = state->rendererContext;
    const std::vector<Element*>& run = state->run;
    int32_t startLocation = ZDRFXGLSLProgramObjectGetUniformLocationOfSymbolNamed(
        state->programObject, "u_runStart"_hb);
    for (size_t start = 0, end = 0; start < run.size(); start = end) {
        const Element* first = run[start];
        while (end < run.size() && run[end]->meshElement == first->meshElement
            && run[end]->mesh == first->mesh && isMirrored(run[end]) == isMirrored(first))
            end++;
        ZDRRendererElementStateSetSides(state, states, isMirrored(first));
        ZDRRendererContextBindMesh(renderer, state->resourceManager, first->mesh);
        ZDRRendererContextBindMeshElement(renderer, state->resourceManager, first->meshElement);
        ZDRRendererContextSetIntUniformAtLocation(renderer, startLocation, int32_t(start));
        ZDRRendererContextRenderResidentMeshElements(renderer, uint32_t(end - start));
    }
    state->lastElement = run.back();
}

// False when the elements are to be drawn alone.
static bool drawRun(State* state)
{
    ZDRRendererElementStates states = ZDRRendererElementGetStates(state->run[0]);
    findMirrored(state->run, states);
    group(state->run, states);
    ZDRRunProgram* program = findProgram(state);
    if (!program || !program->program)
        return false;
    if (!ZDRRendererElementStateBindProgram(state, state->run[0], program->program)) {
        if (!state->program)
            program->program = nullptr;
        return false;
    }
    if (!sendValues(state, program))
        return false;
    drawMeshes(state, states);
    if (hasLines(state->run[0]) && ZDRRendererContextBeginLineEdges(state->rendererContext)) {
        drawMeshes(state, states);
        ZDRRendererContextEndLineEdges();
    }
    return true;
}

ZDRRunResult ZDRRendererElementStateProcessRun(State* state, const ZDRRendererElementStore* store,
    std::span<const ZDRRendererElementReference> references)
{
    size_t count = findRun(state, store, references);
    return {count, !state->run.empty() && drawRun(state)};
}
