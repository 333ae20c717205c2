/*
 * Wraps one runtime mesh element and answers for its type, count and index data by asking that
 * element, so no second copy of these numbers is kept here. Elements come either from raw index
 * data, which is checked before a mesh element is made, or from an existing mesh element. Both
 * ways end in the same constructor, and nothing here alters the element afterwards.
 */
#include "ZandorKit/classes/VORGeometryElement.h"

#include "ZandorKit/classes/VORObjectInternal.h"
#include "ZandorKit/utils/VORLog.h"

#include <memory>

struct VORGeometryElementReserved : VORObjectReserved {
    HBRef<ZDRMeshElement> element;
};

static constexpr VORMember kMembers[] = {
    VORProperty<&VORGeometryElement::data>("data"_hb),
    VORProperty<&VORGeometryElement::primitiveType>("primitiveType"_hb),
    VORProperty<&VORGeometryElement::primitiveCount>("primitiveCount"_hb),
    VORProperty<&VORGeometryElement::bytesPerIndex>("bytesPerIndex"_hb),
};

constinit VORClass kVORGeometryElementClass{
    {.name = "VORGeometryElement", .base = &kVORObjectClass, .members = kMembers}};

// The base class gets the state block first, so state() has something to return when the body
// fills it.
VORGeometryElement::VORGeometryElement(ZDRMeshElement* element)
    : VORObject(std::make_unique<VORGeometryElementReserved>())
{
    state<VORGeometryElementReserved>().element = element;
}

// -1 for a type that there is not.
static int64_t indexCount(VORGeometryPrimitiveType type, int64_t primitives)
{
    switch (type) {
    case VORGeometryPrimitiveTypeTriangles:
        return 3 * primitives;
    case VORGeometryPrimitiveTypeTriangleStrip:
        // Each triangle after the first reuses two indexes: 5 triangles take 7. An empty strip
        // takes none, not 2.
        return primitives ? primitives + 2 : 0;
    case VORGeometryPrimitiveTypeLine:
        return 2 * primitives;
    case VORGeometryPrimitiveTypePoint:
        return primitives;
    }
    return -1;
}

static bool fits(const HBData* data, VORGeometryPrimitiveType type, int64_t count, int64_t width)
{
    // The limit on the count also keeps the multiplication in indexCount far from overflow.
    if (!data || count < 0 || count > INT32_MAX || (width != 1 && width != 2 && width != 4))
        return false;
    int64_t indexes = indexCount(type, count);
    // The division drops a partial index at the end: 4 triangles of 2-byte indexes need 12, and 23
    // bytes hold only 11, so they are refused. The test for a negative number catches an unknown
    // type.
    return indexes >= 0 && indexes <= data->length() / width;
}

HBRef<VORGeometryElement> VORGeometryElement::geometryElementWithData(const HBRef<HBData>& data,
    VORGeometryPrimitiveType primitiveType, int64_t primitiveCount, int64_t bytesPerIndex)
{
    if (!fits(data, primitiveType, primitiveCount, bytesPerIndex)) {
        VORKitLogErr(
            "Could not create mesh element: %d primitives don't lie in the data", primitiveCount);
        return nullptr;
    }
    auto element = ZDRMeshElementCreate();
    // The cast relies on both enumerations using the same numbers, as does the cast back in
    // primitiveType().
    ZDRMeshElementSetType(element, ZDRMeshElementType(primitiveType));
    ZDRMeshElementSetCount(element, primitiveCount);
    ZDRMeshElementSetIndexes(element, HBDataCreateCopy(data).get(), uint32_t(bytesPerIndex));
    return HBCreate<VORGeometryElement>(element);
}

HBRef<VORGeometryElement> VORGeometryElement::geometryElementWithMeshElement(
    ZDRMeshElement* element)
{
    // The checks in fits don't run here: the mesh element is taken as it is.
    return element ? HBCreate<VORGeometryElement>(element) : nullptr;
}

HBRef<ZDRMeshElement> VORGeometryElement::meshElement() const
{
    return state<VORGeometryElementReserved>().element;
}

HBRef<HBObject> VORGeometryElement::coreObject() const
{
    return meshElement();
}

HBRef<HBData> VORGeometryElement::data() const
{
    return ZDRMeshElementGetIndexes(state<VORGeometryElementReserved>().element);
}

VORGeometryPrimitiveType VORGeometryElement::primitiveType() const
{
    return VORGeometryPrimitiveType(
        ZDRMeshElementGetType(state<VORGeometryElementReserved>().element));
}

int64_t VORGeometryElement::primitiveCount() const
{
    return ZDRMeshElementGetCount(state<VORGeometryElementReserved>().element);
}

int64_t VORGeometryElement::bytesPerIndex() const
{
    return state<VORGeometryElementReserved>().element->bytesPerIndex;
}
