/*
 * Describes one kind of vertex data, such as positions or normals, as vectors laid out at regular
 * distances in a block of bytes. Raw data passes through a choice of runtime type and a check of
 * its bounds before an accessor and a mesh source are built; arrays of doubles are first narrowed
 * to floats and then take the same path. An existing mesh source is wrapped directly. The getters
 * read the mesh source and its accessor back, so the layout given at creation isn't stored
 * separately.
 */
#include "ZandorKit/classes/VORGeometrySource.h"

#include "Host/Base/HBFormat.h"
#include "ZandorKit/classes/VORObjectInternal.h"
#include "ZandorKit/utils/VORLog.h"

#include <algorithm>
#include <memory>

HBString* const VORGeometrySourceSemanticVertex = "kGeometrySourceSemanticVertex"_hb;
HBString* const VORGeometrySourceSemanticNormal = "kGeometrySourceSemanticNormal"_hb;
HBString* const VORGeometrySourceSemanticColor = "kGeometrySourceSemanticColor"_hb;
HBString* const VORGeometrySourceSemanticTexcoord = "kGeometrySourceSemanticTexcoord"_hb;

// The only state. The getters derive their answers from this mesh source.
struct VORGeometrySourceReserved : VORObjectReserved {
    HBRef<ZDRMeshSource> source;
};

static constexpr VORMember kMembers[] = {
    VORProperty<&VORGeometrySource::data>("data"_hb),
    VORProperty<&VORGeometrySource::semantic>("semantic"_hb),
    VORProperty<&VORGeometrySource::vectorCount>("vectorCount"_hb),
    VORProperty<&VORGeometrySource::floatComponents>("floatComponents"_hb),
    VORProperty<&VORGeometrySource::componentsPerVector>("componentsPerVector"_hb),
    VORProperty<&VORGeometrySource::bytesPerComponent>("bytesPerComponent"_hb),
    VORProperty<&VORGeometrySource::dataOffset>("dataOffset"_hb),
    VORProperty<&VORGeometrySource::dataStride>("dataStride"_hb),
};

constinit VORClass kVORGeometrySourceClass{
    {.name = "VORGeometrySource", .base = &kVORObjectClass, .members = kMembers}};

VORGeometrySource::VORGeometrySource(ZDRMeshSource* source)
    : VORObject(std::make_unique<VORGeometrySourceReserved>())
{
    state<VORGeometrySourceReserved>().source = source;
}

// Semantics, by the runtime's number

static HBString* const* semantics()
{
    // The position of a name is its runtime number, and both conversions below depend on it. A new
    // semantic needs its name at the matching place.
    static HBString* const names[] = {VORGeometrySourceSemanticVertex,
        VORGeometrySourceSemanticNormal, VORGeometrySourceSemanticColor,
        VORGeometrySourceSemanticTexcoord};
    return names;
}
// Holds as long as the texture coordinates have the highest number in the table.
static constexpr int32_t kSemanticCount = kZDRMeshSemanticTexcoord + 1;

ZDRMeshSourceSemantic VORGeometrySourceSemanticToMeshSourceSemantic(const HBString* semantic)
{
    auto known = std::find_if(semantics(), semantics() + kSemanticCount,
        [semantic](const HBString* one) { return HBEqual(one, semantic); });
    auto number = int32_t(known - semantics());
    // A name that isn't in the table counts as vertices, so creation doesn't fail on it and
    // semantic() later gives the vertex name.
    return number == kSemanticCount ? kZDRMeshSemanticVertex : ZDRMeshSourceSemantic(number);
}

HBString* VORGeometrySemanticForMeshSourceSemantic(ZDRMeshSourceSemantic semantic)
{
    // As an unsigned number a negative semantic becomes very large, so one comparison refuses both
    // ends of the range.
    return uint32_t(semantic) < uint32_t(kSemanticCount) ? semantics()[semantic] : nullptr;
}

// Creation

// None, after an error line, for numbers that the runtime can't read.
static ZDRBaseType baseTypeForDataFormat(const VORGeometrySourceLayout& layout)
{
    bool isFloat = layout.floatComponents;
    switch (layout.bytesPerComponent) {
    case 1:
        if (!isFloat)
            return kZDRBaseTypeChar;
        ZDRLogErr("baseTypeForDataFormat - Type(FLoat) not supported");
        return kZDRBaseTypeNone;
    case 2:
        return isFloat ? kZDRBaseTypeHalf : kZDRBaseTypeShort;
    case 4:
        return isFloat ? kZDRBaseTypeFloat : kZDRBaseTypeInt;
    case 8:
        return kZDRBaseTypeDouble;
    default:
        ZDRLogErr("baseTypeForDataFormat - Type not supported");
        return kZDRBaseTypeNone;
    }
}

// All numbers come from outside.
static bool fits(const VORGeometrySourceLayout& layout, int64_t stride, int64_t length)
{
    // With at most 8 bytes per component, a vector has at most 128 bytes, so the size below can't
    // overflow.
    static constexpr int64_t kMostComponents = 16;
    if (layout.vectorCount < 0 || layout.componentsPerVector < 1
        || layout.componentsPerVector > kMostComponents || layout.dataOffset < 0
        || layout.dataOffset > length)
        return false;
    int64_t size = layout.componentsPerVector * layout.bytesPerComponent;
    // Vectors may have gaps between them but can't overlap. As the size is at least 1, this also
    // refuses negative strides and keeps the division below from dividing by zero.
    if (stride < size)
        return false;
    if (layout.vectorCount == 0)
        return true;
    // The last vector needs only its own size, not a whole stride. Three vectors of 12 bytes at
    // stride 16 fit in 44 bytes: room is 32, and 32 / 16 = 2 further vectors. With 43 bytes room
    // is 31, which gives 1, and they are refused. Dividing instead of multiplying keeps a huge
    // count from overflowing.
    int64_t room = length - layout.dataOffset - size;
    return room >= 0 && room / stride >= layout.vectorCount - 1;
}

HBRef<VORGeometrySource> VORGeometrySource::geometrySourceWithData(const HBRef<HBData>& data,
    const HBRef<HBString>& semantic, const VORGeometrySourceLayout& layout)
{
    // Has to come before fits, which relies on the component size being one of those accepted
    // here.
    ZDRBaseType type = baseTypeForDataFormat(layout);
    if (type == kZDRBaseTypeNone)
        return nullptr;
    int64_t stride = layout.dataStride;
    // A stride of 0 means tightly packed: 3 components of 4 bytes give 12. The component count
    // hasn't been checked yet, so it is clamped to keep the product small; fits then refuses a
    // count outside the range. The upper limit has to follow kMostComponents, or larger vectors
    // would get a stride below their size.
    if (stride == 0)
        stride = layout.bytesPerComponent * std::clamp<int64_t>(layout.componentsPerVector, 0, 16);
    if (!data || !fits(layout, stride, data->length())) {
        VORKitLogErr(
            "Could not create mesh source: %d vectors don't lie in the data", layout.vectorCount);
        return nullptr;
    }
    auto accessor = ZDRSourceAccessorCreate(
        type, layout.componentsPerVector, layout.vectorCount, stride, layout.dataOffset);
    // The source gets a copy of the bytes, not the data object of the caller.
    auto own = HBDataCreateCopy(data);
    auto source = ZDRMeshSourceCreateWithData(
        accessor, own, VORGeometrySourceSemanticToMeshSourceSemantic(semantic));
    return source ? HBCreate<VORGeometrySource>(source) : nullptr;
}

// Narrows an array of double vectors to floats, with some loss of precision, and hands them to
// geometrySourceWithData. Vector must consist of doubles and nothing else, since it is read as one
// flat run of them.
template <class Vector>
static HBRef<VORGeometrySource> sourceWithDoubles(
    const Vector* vectors, int64_t count, HBString* semantic)
{
    // A vector of 24 bytes gives 24 / 8 = 3 components.
    static constexpr int64_t kComponents = sizeof(Vector) / sizeof(double);
    auto numbers = reinterpret_cast<const double*>(vectors);
    // A null array or a negative count reads nothing. The count itself goes on unchanged, so fits
    // refuses a negative one, and also a positive one that has no bytes behind it.
    int64_t length = vectors ? std::max<int64_t>(count, 0) * kComponents : 0;
    std::vector<float> narrowed(numbers, numbers + length);
    auto data = HBDataCreate(narrowed.data(), int64_t(narrowed.size() * sizeof(float)));
    // The fields left out keep the defaults of the layout, which must describe packed 4-byte
    // floats from offset 0 to match the narrowed numbers.
    return VORGeometrySource::geometrySourceWithData(
        data, semantic, {.vectorCount = count, .componentsPerVector = kComponents});
}

HBRef<VORGeometrySource> VORGeometrySource::geometrySourceWithVertices(
    const VORVector3* vertices, int64_t count)
{
    return sourceWithDoubles(vertices, count, VORGeometrySourceSemanticVertex);
}

HBRef<VORGeometrySource> VORGeometrySource::geometrySourceWithNormals(
    const VORVector3* normals, int64_t count)
{
    return sourceWithDoubles(normals, count, VORGeometrySourceSemanticNormal);
}

HBRef<VORGeometrySource> VORGeometrySource::geometrySourceWithTextureCoordinates(
    const ZDRVector2* coordinates, int64_t count)
{
    return sourceWithDoubles(coordinates, count, VORGeometrySourceSemanticTexcoord);
}

HBRef<VORGeometrySource> VORGeometrySource::geometrySourceWithMeshSource(ZDRMeshSource* source)
{
    // No bounds are checked here: the source is taken with the accessor it has.
    return source ? HBCreate<VORGeometrySource>(source) : nullptr;
}

// The description

HBRef<ZDRMeshSource> VORGeometrySource::meshSource() const
{
    return state<VORGeometrySourceReserved>().source;
}

HBRef<HBObject> VORGeometrySource::coreObject() const
{
    return meshSource();
}

HBRef<HBData> VORGeometrySource::data() const
{
    return ZDRMeshSourceGetData(state<VORGeometrySourceReserved>().source);
}

HBRef<HBString> VORGeometrySource::semantic() const
{
    return VORGeometrySemanticForMeshSourceSemantic(
        ZDRMeshSourceGetSemantic(state<VORGeometrySourceReserved>().source));
}

int64_t VORGeometrySource::vectorCount() const
{
    return ZDRMeshSourceGetCount(state<VORGeometrySourceReserved>().source);
}

// The type of a single component, not of a whole vector. The getters for number kind and component
// size both start from it.
static ZDRBaseType componentType(const ZDRMeshSource* source)
{
    return ZDRSourceAccessorGetComponentsValueType(source->accessor);
}

bool VORGeometrySource::floatComponents() const
{
    ZDRBaseType type = componentType(state<VORGeometrySourceReserved>().source);
    // Creation from raw data never chooses the HGFloat type, but a wrapped mesh source may have
    // it.
    return type == kZDRBaseTypeFloat || type == kZDRBaseTypeDouble || type == kZDRBaseTypeHalf
        || type == kZDRBaseTypeHGFloat;
}

int64_t VORGeometrySource::componentsPerVector() const
{
    return ZDRMeshSourceGetComponentsCountPerValue(state<VORGeometrySourceReserved>().source);
}

int64_t VORGeometrySource::bytesPerComponent() const
{
    return ZDRSizeOfBaseType(componentType(state<VORGeometrySourceReserved>().source));
}

int64_t VORGeometrySource::dataOffset() const
{
    return ZDRSourceAccessorGetOffset(state<VORGeometrySourceReserved>().source->accessor);
}

int64_t VORGeometrySource::dataStride() const
{
    // For packed data the accessor was given the computed distance, such as 12 for three 4-byte
    // floats, and not the 0 of the layout.
    return ZDRSourceAccessorGetStride(state<VORGeometrySourceReserved>().source->accessor);
}

HBRef<HBString> VORGeometrySource::description() const
{
    // Kind and component count are written together, so vectors of three floats end in "float3".
    return HBStringCreateWithFormat("<%s: %p | semantic=%@ vectors=%d %s%d>", objectClass()->name,
        this, semantic(), vectorCount(), floatComponents() ? "float" : "int",
        componentsPerVector());
}
