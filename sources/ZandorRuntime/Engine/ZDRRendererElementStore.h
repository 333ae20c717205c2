#pragma once

#include "ZandorRuntime/Engine/ZDRRendererElement.h"
#include "ZandorRuntime/Foundation/ZDRIndexStore.h"
#include "ZandorRuntime/Math/ZDRPlane.h"

#include <memory>

extern HBClass kZDRRendererElementStoreContextClass;

// A run of elements that belong to one node or level of detail, 0 for none:
//   | count 32 | first in the page 16 | page 16 |
using ZDRRendererElementSpan = uint64_t;
// A single one: | place in the page 16 | page 16 |
using ZDRRendererElementReference = uint32_t;

// All renderer elements of a scene, in pages that never move, and the order in which those that are
// seen are drawn. By a key, smallest first:
//
//   | priority P | transparent 1 | lines 1 | program X | material M | depth 32 |
//
// P + 2 + X + M = 32. Opaque lines come last, since their smooth edges blend with what is there.
// The depth is that of transparent elements, the farthest first. All else but the priority is 0.
struct ZDRRendererElementStore : HBObject {
    static constexpr HBClass& kClass = kZDRRendererElementStoreContextClass;

    struct Run {
        uint32_t first, count;
    };
    struct Page {
        ZDRRendererElement* elements = nullptr; // null: the page has no storage now
        std::unique_ptr<uint64_t[]> keys;
        uint32_t capacity = 0;
        uint32_t largestFreeRun = 0;
        std::vector<Run> freeRuns; // by place
    };
    struct SortItem {
        uint64_t key;
        ZDRRendererElementReference element;
        uint32_t order;
    };

    HBRef<ZDRIndexStore> priorities, programs, materials;
    uint32_t priorityWidth = 0, programWidth = 0, materialWidth = 0; // P is 0: all keys are stale
    std::vector<Page> pages;
    uint32_t alignment = 64; // that of a cache line
    uint32_t elementCount = 0;
    uint64_t deadElementCount = 0; // so far

    // While elements are drawn, spans that are given back only lose their node.
    uint32_t keepCount = 0;
    std::vector<ZDRRendererElementSpan> keptSpans;
    bool clearsLater = false;

    std::vector<SortItem> sortItems;
};

HBRef<ZDRRendererElementStore> ZDRRendererElementStoreCreate();

// The node keeps what it gets in `rendererElementSpan`, and its levels of detail in their table.
ZDRRendererElementSpan ZDRRendererElementStoreAllocateSpanForNode(
    ZDRRendererElementStore* store, ZDRNode* node, ZDRNodeRenderable kind);
void ZDRRendererElementStoreDeallocateSpanForNode(ZDRRendererElementStore* store, ZDRNode* node);
// One element for each that isn't empty in the geometry's mesh, and some more.
ZDRRendererElementSpan ZDRRendererElementStoreAllocateSpanForGeometryAttribute(
    ZDRRendererElementStore* store, ZDRGeometry* geometry, ZDRNode* node, uint32_t extraCount);
void ZDRRendererElementStoreAllocateSpanForNodeGeometryLOD(
    ZDRRendererElementStore* store, ZDRNode* node);
void ZDRRendererElementStoreClear(ZDRRendererElementStore* store);

// Calls to these two nest.
void ZDRRendererElementStoreKeepSpans(ZDRRendererElementStore* store);
void ZDRRendererElementStoreReleaseKeptSpans(ZDRRendererElementStore* store);

inline ZDRRendererElement* ZDRRendererElementStoreGetElement(
    const ZDRRendererElementStore* store, ZDRRendererElementReference reference)
{
    return store->pages[reference & 0xFFFF].elements + (reference >> 16);
}
inline uint32_t ZDRRendererElementSpanGetCount(ZDRRendererElementSpan span)
{
    return uint32_t(span >> 32);
}
inline ZDRRendererElement* ZDRRendererElementStoreGetElementInSpanAtIndex(
    const ZDRRendererElementStore* store, ZDRRendererElementSpan span, uint32_t index)
{
    return ZDRRendererElementStoreGetElement(store, uint32_t(span)) + index;
}
uint32_t ZDRRendererElementStoreGetElementCount(const ZDRRendererElementStore* store);

template <class Block>
void ZDRRendererElementStoreApplyForAllRendererElements(
    const ZDRRendererElementStore* store, Block&& block)
{
    for (const auto& page : store->pages) {
        uint32_t next = 0;
        for (size_t run = 0; page.elements && next < page.capacity; run++) {
            bool isLast = run == page.freeRuns.size();
            uint32_t end = isLast ? page.capacity : page.freeRuns[run].first;
            for (; next < end; next++)
                block(page.elements + next);
            if (!isLast)
                next = end + page.freeRuns[run].count;
        }
    }
}

// After a change. The flags are those of ZDRRendererElementSyncFlag.
void ZDRRendererElementStoreSyncRendererElement(
    ZDRRendererElementStore* store, ZDRRendererElement* element, uint32_t flags);
void ZDRRendererElementStoreMaterialDidChange(
    ZDRRendererElementStore* store, ZDRRendererElement* element);
void ZDRRendererElementStoreLightsDidChange(
    ZDRRendererElementStore* store, ZDRRendererElement* element);
void ZDRRendererElementStoreReleaseProgramHashCodeForRendererElement(
    ZDRRendererElementStore* store, ZDRRendererElement* element);

// Equal keys keep their order. The plane lies in the eye and looks backwards; without one nothing
// is sorted.
void ZDRRendererElementStoreSortRendererElements(ZDRRendererElementStore* store,
    const ZDRPlane* eyePlane, ZDRRendererElementReference* elements, size_t count);
