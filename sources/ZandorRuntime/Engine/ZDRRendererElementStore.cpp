/*
 * Keeps the elements to be drawn in pages of contiguous storage and puts references to them in
 * drawing order. Allocation takes a span from a page, fills one element for each part of a mesh
 * that has something to draw, and syncs it, which enters its priority and material in index
 * stores. Sorting packs those indexes, and that of the program, into the upper half of a 64-bit
 * key, which stays cached until something clears its flag; the lower half, a distance from the
 * eye, is computed at each sort. Releasing undoes the indexes and returns the span, but waits
 * while anybody keeps spans.
 */
#include "ZandorRuntime/Engine/ZDRRendererElementStore.h"

#include "Host/Base/HBFormat.h"
#include "ZandorRuntime/Controllers/ZDRSkin.h"
#include "ZandorRuntime/Controllers/ZDRSkinner.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRLOD.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRNodeLODTable.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>
#include <bit>
#include <unistd.h>

using Store = ZDRRendererElementStore;
using Element = ZDRRendererElement;
using Page = Store::Page;
using Span = ZDRRendererElementSpan;

// A span has 16 bits for its page and 16 for its first element, which is why pages and places both
// stop at 65536.
static constexpr uint32_t kSmallestPage = 4096, kLargestSpan = 65536, kMostPages = 65536;

// Pages

static void giveStorage(Store* store, Page& page, uint32_t capacity)
{
    // The storage is raw and aligned by hand, so it has to be deleted with the same alignment; the
    // store's alignment mustn't change while a page has storage.
    page.elements = static_cast<Element*>(
        ::operator new(capacity * sizeof(Element), std::align_val_t(store->alignment)));
    // All places are constructed at once, used or not, and takeStorage accordingly destroys the
    // full capacity.
    std::uninitialized_value_construct_n(page.elements, capacity);
    page.keys = std::make_unique<uint64_t[]>(capacity);
    page.capacity = capacity;
    page.freeRuns = {{0, capacity}};
    page.largestFreeRun = capacity;
}

// The page stays in the list with its capacity, because spans name pages by index; findPage can
// give it storage again. Calling this for a page without storage does nothing harmful: zero
// elements are destroyed and a null pointer is deleted.
static void takeStorage(Store* store, Page& page)
{
    std::destroy_n(page.elements, page.elements ? page.capacity : 0);
    ::operator delete(page.elements, std::align_val_t(store->alignment));
    page.elements = nullptr;
    page.keys = nullptr;
    page.freeRuns = {};
    page.largestFreeRun = 0;
}

static void updateLargestFreeRun(Page& page)
{
    page.largestFreeRun = 0;
    for (const auto& run : page.freeRuns)
        page.largestFreeRun = std::max(page.largestFreeRun, run.count);
}

// The index of a page with room for so many elements in a row, -1 when there can't be one.
static int64_t findPage(Store* store, uint32_t count)
{
    // A page without storage has a largest run of 0 and fails this test, since takeSpan never asks
    // for 0 elements. Such pages are tried next, and a new one is added last.
    for (size_t i = 0; i < store->pages.size(); i++) {
        if (store->pages[i].largestFreeRun >= count)
            return int64_t(i);
    }
    for (size_t i = store->pages.size(); i-- > 0;) {
        Page& page = store->pages[i];
        if (!page.elements && page.capacity >= count) {
            giveStorage(store, page, page.capacity);
            return int64_t(i);
        }
    }
    if (count > kLargestSpan || store->pages.size() == kMostPages) {
        ZDRLogErr("RendererElementStore does not support span of more than %d", kLargestSpan);
        return -1;
    }
    // A span of 100 gets a page of 4096, one of 5000 a page of exactly 5000.
    giveStorage(store, store->pages.emplace_back(), std::max(count, kSmallestPage));
    return int64_t(store->pages.size()) - 1;
}

// Takes the front of the first free run that is long enough. The result is 0 for no elements or no
// page, which can't be mistaken for a span because the count in the upper half of a real one is at
// least 1.
static Span takeSpan(Store* store, uint32_t count)
{
    int64_t index = count ? findPage(store, count) : -1;
    if (index < 0)
        return 0;
    Page& page = store->pages[size_t(index)];
    auto run = std::find_if(page.freeRuns.begin(), page.freeRuns.end(),
        [count](const auto& run) { return run.count >= count; });
    uint32_t first = run->first;
    // Only shortening a run of the largest size can lower the maximum, so other cases skip the
    // search.
    bool wasLargest = run->count == page.largestFreeRun;
    run->first += count;
    run->count -= count;
    if (!run->count)
        page.freeRuns.erase(run);
    if (wasLargest)
        updateLargestFreeRun(page);
    // Three elements from place 10 of page 2 give 0x3000A0002.
    return uint64_t(count) << 32 | uint64_t(first) << 16 | uint64_t(index);
}

static bool hasOtherPageWithStorage(const Store* store, const Page& page)
{
    return std::any_of(store->pages.begin(), store->pages.end(),
        [&](const Page& other) { return &other != &page && other.elements; });
}

// Free runs are kept in order of their first place and never left touching, so a page with nothing
// in use has a single run. With 0 to 4 and 8 to 9 free, giving back 5 to 7 first joins the later
// run to make 5 to 9, then the earlier one to make 0 to 9.
static void giveSpanBack(Store* store, Span span)
{
    Page& page = store->pages[span & 0xFFFF];
    Store::Run run{uint32_t(span >> 16) & 0xFFFF, ZDRRendererElementSpanGetCount(span)};
    auto next = std::lower_bound(page.freeRuns.begin(), page.freeRuns.end(), run,
        [](const auto& a, const auto& b) { return a.first < b.first; });
    if (next != page.freeRuns.end() && run.first + run.count == next->first) {
        run.count += next->count;
        next = page.freeRuns.erase(next);
    }
    if (next != page.freeRuns.begin()
        && std::prev(next)->first + std::prev(next)->count == run.first) {
        --next;
        next->count += run.count;
        // Copied back so that the comparisons below see the joined length and not just the part
        // that was returned.
        run = *next;
    } else {
        page.freeRuns.insert(next, run);
    }
    page.largestFreeRun = std::max(page.largestFreeRun, run.count);
    // An unused page loses its storage only if another page has some, so the last one stays ready
    // for the next allocation.
    if (run.count == page.capacity && hasOtherPageWithStorage(store, page))
        takeStorage(store, page);
}

// Indexes

static uintptr_t priorityKey(const Element* element)
{
    return element->renderingPriority;
}
static uintptr_t addressKey(const void* address)
{
    return reinterpret_cast<uintptr_t>(address);
}

static void removeFromIndex(ZDRIndexStore* index, uintptr_t key)
{
    ZDRIndexStoreRemoveIndexForKey(index, key);
}

// Each of the two hash codes has its own flag, the second one bit above the first, telling whether
// this element has entered it. Without the flag nothing is removed, so calling this twice does no
// harm.
static void removeProgramIndexes(Store* store, Element* element)
{
    for (uint32_t i = 0; i < 2; i++) {
        uint32_t flag = kZDRRendererElementHasProgramIndex << i;
        if (element->flags & flag)
            removeFromIndex(store->programs, addressKey(element->hashCodes[i]));
        element->flags &= ~flag;
    }
}

// The ranks of other priorities, which are parts of keys, change with a priority that comes or
// goes.
static void addPriority(Store* store, const Element* element)
{
    // A width of 0 makes the next sort choose all widths again, and that drops the cached keys.
    if (ZDRIndexStoreAddIndexForKeyCheckingIfPresent(store->priorities, priorityKey(element)))
        store->priorityWidth = 0;
}

static void removePriority(Store* store, const Element* element)
{
    int64_t count = ZDRIndexStoreGetCount(store->priorities);
    removeFromIndex(store->priorities, priorityKey(element));
    // An unchanged count means that the priority is still in use by others, and the ranks stand.
    if (ZDRIndexStoreGetCount(store->priorities) != count)
        store->priorityWidth = 0;
}

void ZDRRendererElementStoreReleaseProgramHashCodeForRendererElement(Store* store, Element* element)
{
    // The indexes go first, because their keys are the addresses of the hash codes that the next
    // line drops.
    removeProgramIndexes(store, element);
    ZDRRendererElementDropProgramHashCodes(element);
    element->flags &= ~kZDRRendererElementHasSortKey;
}

void ZDRRendererElementStoreMaterialDidChange(Store* store, Element* element)
{
    ZDRRendererElementStoreReleaseProgramHashCodeForRendererElement(store, element);
}

void ZDRRendererElementStoreLightsDidChange(Store* store, Element* element)
{
    ZDRRendererElementStoreReleaseProgramHashCodeForRendererElement(store, element);
}

// Brings an element up to date and keeps its indexes in step. Whatever is indexed by a value that
// the sync may change is removed before it, while the old value can still be read, and the new
// priority is added after it. The program gets no index here; it does when a sort first needs one.
void ZDRRendererElementStoreSyncRendererElement(Store* store, Element* element, uint32_t flags)
{
    if (!flags)
        return;
    bool isNew = !(element->flags & kZDRRendererElementIsIndexed);
    if (!isNew && flags & kZDRRendererElementSyncPriority)
        removePriority(store, element);
    if (flags & (kZDRRendererElementSyncProgram | kZDRRendererElementSyncOpacity))
        removeProgramIndexes(store, element);
    ZDRRendererElementSync(element, flags);
    if (isNew || flags & kZDRRendererElementSyncPriority)
        addPriority(store, element);
    // The material is entered once, when the element is new, and taken out once in finalize.
    if (isNew)
        ZDRIndexStoreAddIndexForKey(store->materials, addressKey(element->material));
    element->flags |= kZDRRendererElementIsIndexed;
    element->flags &= ~kZDRRendererElementHasSortKey;
}

// Elements

static void initialize(Store* store, Element* element, ZDRNode* node, ZDRNodeRenderable kind)
{
    element->node = node;
    // Assigning the kind wipes the other flags, among them the one for being indexed, so the first
    // sync treats a reused place as new.
    element->flags = kind;
    store->elementCount++;
}

static void finalize(Store* store, Element* element)
{
    // Indexes are looked up by what the element still holds, so they are removed before it is
    // finalized.
    if (element->flags & kZDRRendererElementIsIndexed) {
        removePriority(store, element);
        removeProgramIndexes(store, element);
        removeFromIndex(store->materials, addressKey(element->material));
    }
    store->elementCount--;
    store->deadElementCount++;
    ZDRRendererElementFinalize(element);
}

// The mesh that a node shows of its own geometry may be bent; those of its levels of detail aren't.
static ZDRMesh* meshFor(ZDRGeometry* geometry, const ZDRNode* node)
{
    ZDRMesh* mesh = geometry == node->geometry ? ZDRNodeGetPresentationMesh(node) : nullptr;
    return mesh ? mesh : ZDRGeometryGetMesh(geometry);
}

// What the GPU bends has its elements cut into several, which take the material of the whole.
static uint32_t materialIndexFor(const ZDRNode* node, const ZDRMesh* mesh, uint32_t element)
{
    const ZDRSkinner* skinner = ZDRNodeGetSkinner(node);
    const ZDRSkin* skin = skinner ? ZDRSkinnerGetSkin(skinner) : nullptr;
    return skin ? ZDRSkinGetOriginalElement(skin, mesh, element) : element;
}

static ZDRMaterial* materialFor(const ZDRGeometry* geometry, uint32_t index)
{
    if (geometry->overrideMaterial)
        return geometry->overrideMaterial;
    return geometry->materials->count() ? ZDRGeometryGetMaterialAtIndex(geometry, index)
                                        : ZDRMaterialGetDefault();
}

// Parts with nothing to draw aren't counted. The loop that fills a span skips the same ones, and
// the two have to agree or it would run past the mesh. No mesh counts as 0.
static uint32_t countElements(const ZDRMesh* mesh)
{
    uint32_t count = 0;
    for (int64_t i = 0; mesh && i < ZDRMeshGetElementsCount(mesh); i++)
        count += ZDRMeshGetElementAtIndex(mesh, i)->count != 0;
    return count;
}

// The extra places come after those of the mesh and are left for the caller to initialize, as
// releasing finalizes the whole span. A mesh with nothing to draw gives 0 even when extra places
// were asked for.
Span ZDRRendererElementStoreAllocateSpanForGeometryAttribute(
    Store* store, ZDRGeometry* geometry, ZDRNode* node, uint32_t extraCount)
{
    HBRef<ZDRMesh> mesh = geometry ? meshFor(geometry, node) : nullptr;
    uint32_t count = countElements(mesh);
    Span span = count ? takeSpan(store, count + extraCount) : 0;
    if (!span)
        return 0;
    Element* element = ZDRRendererElementStoreGetElementInSpanAtIndex(store, span, 0);
    int64_t bindInfoCount = ZDRGeometryGetMaterialsAndBindInfoCount(geometry);
    // The loop ends when all counted parts are found, while i goes on numbering the parts of the
    // mesh: with counts of 6, 0 and 3, two neighbouring elements get mesh indexes 0 and 2.
    for (uint32_t i = 0; count; i++) {
        ZDRMeshElement* meshElement = ZDRMeshGetElementAtIndex(mesh, i);
        if (!meshElement->count)
            continue;
        initialize(store, element, node, kZDRNodeRenderableGeometry);
        element->geometry = geometry;
        element->mesh = mesh;
        element->meshElement = meshElement;
        element->meshElementIndex = i;
        uint32_t materialIndex = materialIndexFor(node, mesh, i);
        element->material = materialFor(geometry, materialIndex);
        // Materials beyond the last bind info start over: with 2 of them, material 3 takes number
        // 1.
        if (bindInfoCount)
            element->bindInfo =
                ZDRGeometryGetBindInfoAtIndex(geometry, materialIndex % bindInfoCount);
        ZDRRendererElementStoreSyncRendererElement(store, element, kZDRRendererElementSyncAll);
        element++;
        count--;
    }
    return span;
}

// The last place is the extra one behind the geometry, or the only one when the span was taken for
// this element alone.
static void addSingleElement(Store* store, Span span, ZDRNode* node, ZDRNodeRenderable kind)
{
    Element* last = ZDRRendererElementStoreGetElementInSpanAtIndex(
        store, span, ZDRRendererElementSpanGetCount(span) - 1);
    initialize(store, last, node, kind);
    ZDRRendererElementStoreSyncRendererElement(store, last, kZDRRendererElementSyncAll);
}

// Overwrites the spans in the table without releasing them, so earlier ones have to be deallocated
// before.
void ZDRRendererElementStoreAllocateSpanForNodeGeometryLOD(Store* store, ZDRNode* node)
{
    ZDRNodeLODTable* table = node->levelOfDetailTable.get();
    HBRef<HBArray> levels = node->geometry ? ZDRGeometryGetLOD(node->geometry) : nullptr;
    for (int64_t i = 0; table && levels && i < table->levelCount; i++) {
        auto level = levels->at<ZDRLOD>(i);
        table->levels()[i].span = level ? ZDRRendererElementStoreAllocateSpanForGeometryAttribute(
                                      store, level->geometry, node, 0)
                                        : 0;
    }
}

// Filters need one element besides those of the geometry, and get a span of one if the geometry
// yields none. The spans of the levels are stored in the table, but that of the node is only
// returned; deallocation expects it in the node.
Span ZDRRendererElementStoreAllocateSpanForNode(Store* store, ZDRNode* node, ZDRNodeRenderable kind)
{
    Span span = 0;
    if (kind == kZDRNodeRenderableGeometry || kind == kZDRNodeRenderableFilters) {
        span = ZDRRendererElementStoreAllocateSpanForGeometryAttribute(
            store, node->geometry, node, kind == kZDRNodeRenderableFilters);
        ZDRRendererElementStoreAllocateSpanForNodeGeometryLOD(store, node);
    }
    if (kind == kZDRNodeRenderableDelegate || kind == kZDRNodeRenderableFilters) {
        if (!span)
            span = takeSpan(store, 1);
        if (span)
            addSingleElement(store, span, node, kind);
    }
    return span;
}

static void releaseSpan(Store* store, Span span)
{
    if (!span)
        return;
    uint32_t count = ZDRRendererElementSpanGetCount(span);
    Element* elements = ZDRRendererElementStoreGetElementInSpanAtIndex(store, span, 0);
    // While spans are kept, the elements stay in place and indexed and only lose their node, which
    // tells refreshKey not to look at it.
    if (store->keepCount) {
        for (uint32_t i = 0; i < count; i++)
            elements[i].node = nullptr;
        store->keptSpans.push_back(span);
        return;
    }
    for (uint32_t i = 0; i < count; i++)
        finalize(store, elements + i);
    giveSpanBack(store, span);
}

void ZDRRendererElementStoreDeallocateSpanForNode(Store* store, ZDRNode* node)
{
    // Set to 0 on the way, so a second call finds nothing to release.
    releaseSpan(store, std::exchange(node->rendererElementSpan, 0));
    ZDRNodeLODTable* table = node->levelOfDetailTable.get();
    for (int i = 0; table && i < table->levelCount; i++) {
        releaseSpan(store, table->levels()[i].span);
        table->levels()[i].span = 0;
    }
}

void ZDRRendererElementStoreKeepSpans(Store* store)
{
    store->keepCount++;
}

// Pairs with ZDRRendererElementStoreKeepSpans; calls may nest, and only the last release does the
// waiting work. A clear that was put off covers the kept spans as well and takes the place of
// releasing them singly.
void ZDRRendererElementStoreReleaseKeptSpans(Store* store)
{
    if (--store->keepCount)
        return;
    if (std::exchange(store->clearsLater, false))
        return ZDRRendererElementStoreClear(store);
    // The count is 0 by now, so releaseSpan really frees these and doesn't add to the list again.
    for (Span span : std::exchange(store->keptSpans, {}))
        releaseSpan(store, span);
}

void ZDRRendererElementStoreClear(Store* store)
{
    if (store->keepCount) {
        ZDRRendererElementStoreApplyForAllRendererElements(
            store, [](Element* element) { element->node = nullptr; });
        store->clearsLater = true;
        return;
    }
    store->keptSpans.clear();
    ZDRRendererElementStoreApplyForAllRendererElements(
        store, [store](Element* element) { finalize(store, element); });
    for (Page& page : store->pages)
        takeStorage(store, page);
    // Spans handed out earlier mean nothing from here on, since the pages that they name are gone.
    store->pages.clear();
    for (ZDRIndexStore* index : {store->priorities, store->programs, store->materials})
        ZDRIndexStoreRemoveAllIndexes(index);
    store->priorityWidth = 0;
}

uint32_t ZDRRendererElementStoreGetElementCount(const Store* store)
{
    return store->elementCount;
}

// The type

static void finalizeStore(HBObject* object)
{
    // The elements lie in raw storage that a page holds by plain pointer, so it has to be given
    // back explicitly.
    ZDRRendererElementStoreClear(static_cast<Store*>(object));
}

static HBRef<HBString> copyDescription(const HBObject* store)
{
    return HBStringCreateWithFormat(
        "<ZDRRendererElementStore %p>", static_cast<const void*>(store));
}

constinit HBClass kZDRRendererElementStoreContextClass{
    .name = "ZDRRendererElementStore",
    .finalize = finalizeStore,
    .copyDescription = copyDescription,
};

HBRef<Store> ZDRRendererElementStoreCreate()
{
    auto store = HBCreate<Store>();
    constexpr int64_t capacity = (int64_t(1) << 31) - 1;
    store->priorities = ZDRIndexStoreCreateWithCapacity(capacity);
    store->programs = ZDRIndexStoreCreateWithCapacity(capacity);
    store->materials = ZDRIndexStoreCreateWithCapacity(capacity);
    long line = sysconf(_SC_LEVEL1_DCACHE_LINESIZE);
    // An alignment has to be a power of two: a reported 100 becomes 128, anything below 16 becomes
    // 16, and 64 stands in when the system reports nothing.
    store->alignment = line > 0 ? std::bit_ceil(uint32_t(std::max(line, 16l))) : 64;
    return store;
}

// Sort keys

// An index that is too large for its field shares the last place.
static uint64_t field(int64_t index, uint32_t width)
{
    // With 4 bits, 20 becomes 15 and -1 becomes 0; with no bits the result is 0.
    return uint64_t(std::clamp<int64_t>(index, 0, (int64_t(1) << width) - 1));
}

// Of the program that one renderer draws the element with; those of others are sorted alike.
static int64_t programIndex(Store* store, Element* element)
{
    // The first hash code is preferred and the second used only without it; an element with
    // neither sorts as program 0.
    uint32_t variant = element->hashCodes[0] ? 0 : 1;
    if (!element->hashCodes[variant])
        return 0;
    uintptr_t key = addressKey(element->hashCodes[variant]);
    uint32_t flag = kZDRRendererElementHasProgramIndex << variant;
    if (element->flags & flag)
        return ZDRIndexStoreGetIndexForKey(store->programs, key);
    element->flags |= flag;
    return ZDRIndexStoreAddIndexForKey(store->programs, key);
}

// Fills 32 bits from the top: the rank of the priority, 2 bits for the group, the program, the
// material. Within one priority, opaque elements come first, then opaque lines, then what isn't
// opaque. The program stands above the material, so elements that share a program end up side by
// side.
static uint64_t highKey(Store* store, Element* element)
{
    uint64_t key =
        field(ZDRIndexStoreGetOrderedIndexForKey(store->priorities, priorityKey(element)),
            store->priorityWidth);
    // Program and material stay 0 here, so that distance alone decides within a priority. With 2
    // bits of priority, rank 1 gives 6 << 28.
    if (!(element->flags & kZDRRendererElementOpaque))
        return (key << 2 | 2) << (store->programWidth + store->materialWidth);
    key = key << 2 | (ZDRRendererElementGetPrimitiveType(element) == kZDRMeshElementLines);
    key = key << store->programWidth | field(programIndex(store, element), store->programWidth);
    int64_t material = ZDRIndexStoreGetIndexForKey(store->materials, addressKey(element->material));
    return key << store->materialWidth | field(material, store->materialWidth);
}

// Numbers in the order of the floats.
static uint32_t orderOf(float value)
{
    auto bits = std::bit_cast<uint32_t>(value);
    // Negative numbers are inverted, as their bits grow with their size, and the others are moved
    // above them: -2 gives 0x3FFFFFFF, -1 gives 0x407FFFFF and 1 gives 0xBF800000.
    return bits >> 31 ? ~bits : bits | 0x80000000;
}

static uint32_t lowKey(const Element* element, const ZDRPlane& eyePlane)
{
    // Opaque elements with equal upper halves thus tie and keep the order they came in.
    if (element->flags & kZDRRendererElementOpaque)
        return 0;
    ZDRVector3 center;
    if (element->mesh) {
        ZDRVector3 minimum, maximum;
        ZDRMeshGetElementBBoxAtIndex(element->mesh, element->meshElementIndex, &minimum, &maximum);
        ZDRVector3MultMatrix4x4(
            (minimum + maximum) * 0.5, ZDRNodeGetWorldMatrix(element->node), &center);
    } else {
        ZDRNodeGetWorldPosition(element->node, &center);
    }
    // The signed distance from the plane; the smallest is drawn first.
    return orderOf(float(ZDRVector3Dot(eyePlane.normal(), center) + eyePlane.d));
}

// Shares 30 bits among the three indexes: priorities take what they need, materials what they need
// of the rest, and programs what is left. Three priorities and a highest material index of 20 give
// 2, 5 and 23 bits. The priority gets at least 1, which leaves 0 free to mean that widths are to
// be chosen.
static void chooseWidths(Store* store)
{
    auto digits = [](int64_t number) {
        return uint32_t(std::bit_width(uint64_t(std::max<int64_t>(number, 1))));
    };
    store->priorityWidth = std::min(digits(ZDRIndexStoreGetCount(store->priorities)), 30u);
    store->materialWidth =
        std::min(digits(ZDRIndexStoreGetMaxIndex(store->materials)), 30 - store->priorityWidth);
    store->programWidth = 30 - store->priorityWidth - store->materialWidth;
    // Cached keys were packed with the old widths and can't be compared with new ones.
    ZDRRendererElementStoreApplyForAllRendererElements(
        store, [](Element* element) { element->flags &= ~kZDRRendererElementHasSortKey; });
}

static uint64_t refreshKey(
    Store* store, ZDRRendererElementReference reference, const ZDRPlane& eyePlane)
{
    Element* element = ZDRRendererElementStoreGetElement(store, reference);
    uint64_t& key = store->pages[reference & 0xFFFF].keys[reference >> 16];
    // Without a node there is no position to measure, so a released element that is still kept
    // retains its last key.
    if (!element->node)
        return key;
    if (!(element->flags & kZDRRendererElementHasSortKey)) {
        key = highKey(store, element) << 32;
        element->flags |= kZDRRendererElementHasSortKey;
    }
    // Only the lower half depends on the point of view, so it is replaced at each sort while the
    // upper half stays.
    return key = (key & ~uint64_t(UINT32_MAX)) | lowKey(element, eyePlane);
}

void ZDRRendererElementStoreSortRendererElements(
    Store* store, const ZDRPlane* eyePlane, ZDRRendererElementReference* elements, size_t count)
{
    if (!count) // an empty scene has no default camera either
        return;
    if (!eyePlane) {
        ZDRLogErr("ZDRRendererElementStoreSortRendererElements - no point of view");
        return;
    }
    bool materialsFit = ZDRIndexStoreGetMaxIndex(store->materials) >> store->materialWidth == 0;
    // Materials that outgrow their field call for new widths only while programs still have bits
    // to give up. Otherwise choosing again would gain nothing and would drop the cached keys at
    // each sort.
    if (!store->priorityWidth || (!materialsFit && store->programWidth))
        chooseWidths(store);

    auto& items = store->sortItems;
    items.resize(count);
    bool isSorted = true;
    for (size_t i = 0; i < count; i++) {
        if (i + 8 < count)
            __builtin_prefetch(ZDRRendererElementStoreGetElement(store, elements[i + 8]));
        items[i] = {refreshKey(store, elements[i], *eyePlane), elements[i], uint32_t(i)};
        // Equal neighbours count as sorted, and a list already in order is left untouched without
        // sorting.
        isSorted &= !i || items[i - 1].key <= items[i].key;
    }
    if (isSorted)
        return;
    std::sort(items.begin(), items.end(), [](const auto& a, const auto& b) {
        // std::sort doesn't preserve the order of equal keys, so the original position decides
        // between them.
        return a.key != b.key ? a.key < b.key : a.order < b.order;
    });
    for (size_t i = 0; i < count; i++)
        elements[i] = items[i].element;
}
