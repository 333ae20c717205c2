/*
 * Holds the index lists that say how vertices form triangles, strips, lines or points, and
 * creates, copies, splits, merges and walks them. An element counts primitives, not indexes, and
 * ZDRMeshElementGetIndexCountPerPrimitive links the two numbers. Strips are the special case
 * throughout: each further triangle costs one index, after two to begin with. Splitting therefore
 * turns them into plain triangles, merging refuses them and the enumerator steps through them in
 * its own way. Type, count and indexes are set separately, so whoever changes one has to keep the
 * others in agreement.
 */
#include "ZandorRuntime/Core/ZDRMeshElement.h"

#include "ZandorRuntime/Core/ZDRIndexReader.h"
#include "ZandorRuntime/Core/ZDRMeshElementInternal.h"
#include "ZandorRuntime/Core/ZDRMeshSource.h"
#include "ZandorRuntime/Core/ZDRNotificationCenter.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <cassert>

static HBRef<HBString> copyDescription(const HBObject* element)
{
    return HBStringCreateWithFormat("<ZDRMeshElement %p>", static_cast<const void*>(element));
}

static HBRef<HBArray> copyInstanceVariables(HBObject* object)
{
    auto element = static_cast<ZDRMeshElement*>(object);
    // Numbers and vectors are handed over by the address of their field, objects by their own
    // pointer.
    return ZDRInstanceVariablesCreate({
        {"indexes"_hb, kZDRBaseTypePtr, element->indexes.get(), kZDRTypeSemanticObject},
        {"subElementsCount"_hb, kZDRBaseTypeInt, &element->count},
        {"type"_hb, kZDRBaseTypeInt, &element->type},
        {"bytesPerIndex"_hb, kZDRBaseTypeInt, &element->bytesPerIndex},
        {"doubleSided"_hb, kZDRBaseTypeBool, &element->doubleSided},
        {"primitiveNormals"_hb, kZDRBaseTypePtr, element->primitiveNormals.get(),
            kZDRTypeSemanticObject},
        {"bbox[0]"_hb, kZDRBaseTypeVector3, &element->boxMinimum},
        {"bbox[1]"_hb, kZDRBaseTypeVector3, &element->boxMaximum},
    });
}

static void finalize(HBObject* element)
{
    ZDRNotificationCenterPostWillDie(kZDRNotificationMeshElementWillDie, element);
}

static constexpr ZDRProtocolWords protocols{
    .copyInstanceVariables = copyInstanceVariables,
    .initWithPropertyList = ZDRMeshElementInitWithPropertyList,
    .copyPropertyList = ZDRMeshElementCopyPropertyList,
    .finalizeDeserialization = ZDRFinalizeNothing,
};

// Being constinit, it is ready before any dynamic initialisation, so static objects elsewhere can
// use it whatever their order. This needs constant addresses, which is why protocols has static
// storage.
constinit HBClass kZDRMeshElementContextClass{
    .name = "ZDRMeshElement",
    .base = &kZDREntityContextClass,
    .create = HBCreateInstance<ZDRMeshElement>,
    .finalize = finalize,
    .copyDescription = copyDescription,
    .protocols = &protocols,
};

HBRef<ZDRMeshElement> ZDRMeshElementCreate()
{
    return HBCreate<ZDRMeshElement>();
}

HBRef<ZDRMeshElement> ZDRMeshElementCreateWithIndexes(
    ZDRMeshElementType type, std::span<const uint32_t> indexes, uint32_t bytesPerIndex)
{
    auto element = ZDRMeshElementCreate();
    // The type has to be set first, since the number of indexes per primitive is read from it.
    element->type = type;
    auto count = int64_t(indexes.size());
    int64_t perPrimitive = ZDRMeshElementGetIndexCountPerPrimitive(element); // 0: unknown type
    // Five strip indexes make 3 triangles, and fewer than three make none instead of a negative
    // count. For plain triangles the division rounds down: 7 indexes count as 2, though all 7 go
    // into the data. An unknown type leaves the count as created.
    if (type == kZDRMeshElementTriangleStrip)
        ZDRMeshElementSetCount(element, std::max<int64_t>(count - 2, 0));
    else if (perPrimitive)
        ZDRMeshElementSetCount(element, count / perPrimitive);
    auto data = ZDRIndexDataCreate(indexes, bytesPerIndex);
    ZDRMeshElementSetIndexes(element, data, bytesPerIndex);
    return element;
}

ZDRMeshElement* ZDRMeshElementGetEmptyElement()
{
    // Leaked on purpose of a lifetime up to the end of the process. All callers get the same
    // object, so a change to it would show everywhere.
    static ZDRMeshElement* empty = ZDRMeshElementCreate().leak();
    return empty;
}

// Shared by both kinds of copy, which differ only in the index data they pass in.
static HBRef<ZDRMeshElement> createCopyWithIndexes(ZDRMeshElement* element, HBData* indexes)
{
    auto copy = ZDRMeshElementCreate();
    copy->indexes = indexes;
    copy->count = element->count;
    copy->type = element->type;
    copy->bytesPerIndex = element->bytesPerIndex;
    copy->doubleSided = element->doubleSided;
    ZDREntityCopyTo(element, copy);
    return copy;
}

HBRef<ZDRMeshElement> ZDRMeshElementCreateCopy(ZDRMeshElement* element)
{
    // The copy refers to the same data object, so bytes changed in place show in both elements.
    return createCopyWithIndexes(element, element->indexes);
}

HBRef<ZDRMeshElement> ZDRMeshElementCreateDeepCopy(ZDRMeshElement* element)
{
    const HBData* indexes = element->indexes;
    // An element without indexes gives a copy without indexes.
    auto copy = indexes ? HBDataCreate(indexes->bytes(), indexes->length()) : nullptr;
    return createCopyWithIndexes(element, copy);
}

HBData* ZDRMeshElementGetIndexes(const ZDRMeshElement* element, uint32_t* bytesPerIndex)
{
    // The caller may pass null if the width is of no interest.
    if (bytesPerIndex)
        *bytesPerIndex = element->bytesPerIndex;
    return element->indexes;
}

void ZDRMeshElementSetIndexes(ZDRMeshElement* element, HBData* indexes, uint32_t bytesPerIndex)
{
    if (element->indexes == indexes)
        return;
    element->indexes = indexes;
    element->bytesPerIndex = bytesPerIndex;
}

int64_t ZDRMeshElementGetCount(const ZDRMeshElement* element)
{
    return element->count;
}

void ZDRMeshElementSetCount(ZDRMeshElement* element, int64_t count)
{
    // Kept in 32 bits, so the count has to lie between 0 and 4294967295.
    element->count = uint32_t(count);
}

ZDRMeshElementType ZDRMeshElementGetType(const ZDRMeshElement* element)
{
    return element->type;
}

void ZDRMeshElementSetType(ZDRMeshElement* element, ZDRMeshElementType type)
{
    // The count is not converted: 12 indexes held as 4 triangles still count 4 after a change to
    // lines, which then cover only 8 of them.
    element->type = type;
}

bool ZDRMeshElementGetDoubleSided(const ZDRMeshElement* element)
{
    return element->doubleSided;
}

void ZDRMeshElementSetDoubleSided(ZDRMeshElement* element, bool doubleSided)
{
    element->doubleSided = doubleSided;
}

ZDRMeshSource* ZDRMeshElementGetPrimitiveNormals(const ZDRMeshElement* element)
{
    return element->primitiveNormals;
}

void ZDRMeshElementSetPrimitiveNormals(ZDRMeshElement* element, ZDRMeshSource* normals)
{
    element->primitiveNormals = normals;
}

// For a strip this is the step from one triangle to the next, not the number of corners; code that
// needs the corners treats strips separately. A value outside the enumeration gives 0, which
// callers must not divide by.
int64_t ZDRMeshElementGetIndexCountPerPrimitive(const ZDRMeshElement* element)
{
    switch (element->type) {
    case kZDRMeshElementTriangles:
        return 3;
    case kZDRMeshElementLines:
        return 2;
    case kZDRMeshElementTriangleStrip:
    case kZDRMeshElementPoints:
        return 1;
    }
    return 0;
}

int64_t ZDRMeshElementGetIndexCount(const ZDRMeshElement* element)
{
    int64_t perPrimitive = ZDRMeshElementGetIndexCountPerPrimitive(element);
    if (!perPrimitive)
        ZDRLogErr("ZDRMeshElementGetIndexCount:primitive type not handled");
    // The first strip triangle needs two indexes more than its step: 3 triangles take 1 * 3 + 2 =
    // 5.
    int64_t more = element->type == kZDRMeshElementTriangleStrip ? 2 : 0;
    return perPrimitive * element->count + more;
}

int64_t ZDRMeshElementGetIndex(const ZDRMeshElement* element, int64_t primitive, int64_t corner)
{
    ZDRIndexReader reader(element, 0);
    // Corner 1 of primitive 2 is at 3 * 2 + 1 = 7 for triangles and at 1 * 2 + 1 = 3 for a strip.
    return reader[ZDRMeshElementGetIndexCountPerPrimitive(element) * primitive + corner];
}

// Splitting and merging

HBRef<ZDRMeshElement> ZDRMeshElementCreateSplittedElement(
    ZDRMeshElement* element, int64_t firstPrimitive, int64_t count)
{
    ZDRIndexReader reader(element, INT64_MAX);
    HBRef<ZDRMeshElement> part;
    if (element->type == kZDRMeshElementTriangleStrip) {
        // The part of a strip becomes a list of separate triangles, so its type differs from that
        // of the element.
        auto triangles = ZDRMeshElementListTriangles(reader, firstPrimitive, count);
        part = ZDRMeshElementCreateWithIndexes(
            kZDRMeshElementTriangles, triangles, reader.indexLength());
    } else {
        // The start is limited before the count, so the count can be cut to what is left. Of 10
        // primitives, a request for 5 from 8 on yields 2, and one from 12 on yields none. A
        // negative start becomes 0 without shortening the count.
        int64_t first = std::clamp<int64_t>(firstPrimitive, 0, reader.primitiveCount());
        int64_t held = std::clamp<int64_t>(count, 0, reader.primitiveCount() - first);
        // Bytes in one primitive: 6 for triangles with two-byte indexes, so primitive 8 starts at
        // byte 48.
        int64_t length = ZDRMeshElementGetIndexCountPerPrimitive(element) * reader.indexLength();
        part = ZDRMeshElementCreate();
        part->type = element->type;
        part->count = uint32_t(held);
        part->bytesPerIndex = element->bytesPerIndex;
        if (element->indexes)
            part->indexes = HBDataCreate(element->indexes->bytes() + first * length, held * length);
    }
    part->doubleSided = element->doubleSided;
    return part;
}

HBRef<ZDRMeshElement> ZDRMeshElementCreateByMergingElements(const HBArray* elements)
{
    assert(HBArrayHoldsOnly<ZDRMeshElement>(elements));
    auto first = elements->at<ZDRMeshElement>(0);
    if (!first)
        return nullptr;
    auto indexes = HBMutableDataCreate();
    int64_t indexCount = 0;
    for (ZDRMeshElement* element : HBEach<ZDRMeshElement>(elements)) {
        // Strips laid end to end would grow triangles across the joint: 0 1 2 and 3 4 5 would also
        // contain 1 2 3.
        if (element->type == kZDRMeshElementTriangleStrip) {
            ZDRLogErr("ZDRMeshElementCreateByMergingElements - strip not supported");
            return nullptr;
        }
        // The merged element has a single index width for all its data, and the bytes are appended
        // without conversion.
        if (element->bytesPerIndex != first->bytesPerIndex) {
            ZDRLogErr("ZDRMeshElementCreateByMergingElements - merging elements with different "
                      "byte per index");
            return nullptr;
        }
        ZDRIndexReader reader(element, 0);
        int64_t length = reader.indexCount() * reader.indexLength();
        // An empty element is passed over before its index data is touched. The index values are
        // not shifted, so all elements have to refer to the same vertices.
        if (length && !indexes->append(element->indexes->bytes(), length))
            return nullptr;
        indexCount += reader.indexCount();
    }
    auto merged = ZDRMeshElementCreate();
    merged->type = first->type;
    merged->doubleSided = first->doubleSided;
    // They belong to the primitives of one element: of several, the mesh makes them anew.
    if (elements->count() == 1)
        merged->primitiveNormals = first->primitiveNormals;
    int64_t perPrimitive = ZDRMeshElementGetIndexCountPerPrimitive(first);
    // Elements with 6 and 9 triangle indexes give 15 / 3 = 5. The lower limit of 1 avoids a
    // division by zero for an unknown type.
    merged->count = uint32_t(indexCount / std::max<int64_t>(perPrimitive, 1));
    ZDRMeshElementSetIndexes(merged, indexes, first->bytesPerIndex);
    return merged;
}

// Enumeration

ZDRPrimitiveIndexesEnumeratorRef ZDRPrimitiveIndexesCreateEnumeratorForMeshElement(
    ZDRMeshElement* element)
{
    auto enumerator = std::make_unique<ZDRPrimitiveIndexesEnumerator>();
    enumerator->element = element;
    return enumerator;
}

bool ZDRPrimitiveIndexesEnumeratorNextPrimitiveIndexes(
    ZDRPrimitiveIndexesEnumerator* enumerator, int64_t* indexes)
{
    const ZDRMeshElement* element = enumerator->element;
    ZDRIndexReader reader(element, 0);
    bool isStrip = element->type == kZDRMeshElementTriangleStrip;
    // The caller's array needs room for this many indexes, three in the case of a strip.
    int64_t cornerCount = isStrip ? 3 : ZDRMeshElementGetIndexCountPerPrimitive(element);
    int64_t& cursor = enumerator->cursor;
    // Whichever ends first stops the walk, the count or the data, so an incomplete last primitive
    // is not returned.
    if (enumerator->count >= element->count || cursor + cornerCount > reader.indexCount())
        return false;
    for (int64_t i = 0; i < cornerCount; i++)
        indexes[i] = reader[cursor + i];
    enumerator->count++;
    if (!isStrip) {
        cursor += cornerCount;
        return true;
    }
    // A strip normally moves on by one index: 0 1 2 3 gives 0 1 2 and then 1 2 3, in stored order,
    // with no turning of every second triangle. If the index after the triangle repeats its last
    // corner, the cursor goes past the repeat, and the triangles left out do not add to the count.
    int64_t next = cursor + 3;
    bool isJoint = next < reader.indexCount() && reader[next] == indexes[2];
    cursor = isJoint ? next + 1 : cursor + 1;
    return true;
}

int64_t ZDRPrimitiveIndexesEnumeratorPerPrimitiveVerticesCount(
    const ZDRPrimitiveIndexesEnumerator* enumerator)
{
    // This is 1 for a strip, although the enumerator writes three indexes for each of its
    // triangles.
    return ZDRMeshElementGetIndexCountPerPrimitive(enumerator->element);
}
