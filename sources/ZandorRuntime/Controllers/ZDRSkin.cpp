/*
 * Holds what binds a mesh to joints: inverse bind matrices and, for each vertex, a run of joint
 * numbers and weights. The runs lie one after another in two parallel lists, and starts tells
 * where each begins, with one more entry for the end of the last. ZDRSkinGetMeshForGPU derives
 * from this a copy of the base mesh whose elements are split for skinning, and keeps it until the
 * base changes. Archives are read in two steps, first the matrices and then the geometry and
 * influences, which are checked before the skin takes them.
 */
#include "ZandorRuntime/Controllers/ZDRSkin.h"

#include "Host/Base/HBNumber.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRVertexReader.h"
#include "ZandorRuntime/Foundation/ZDRArchiveData.h"
#include "ZandorRuntime/Foundation/ZDRArchiveLibrary.h"
#include "ZandorRuntime/Foundation/ZDRError.h"
#include "ZandorRuntime/Foundation/ZDRInstanceVariableList.h"

#include <algorithm>

// Asks for the positions through a reader; without a mesh there are 0 vertices.
static int64_t vertexCountOf(const ZDRMesh* mesh)
{
    return mesh ? ZDRVertexReader(ZDRMeshGetVertices(mesh)).count() : 0;
}

// The base

ZDRGeometry* ZDRSkinGetBaseGeometry(const ZDRSkin* skin)
{
    return skin->baseGeometry;
}

// A geometry with too many vertices is still taken, with a message. ZDRSkinFitsMesh then keeps it
// from being prepared or archived.
void ZDRSkinSetBaseGeometry(ZDRSkin* skin, ZDRGeometry* geometry)
{
    skin->baseGeometry = geometry;
    skin->prepared = nullptr;
    skin->changeCount++;
    // The size is made signed before the subtraction, so that an empty list gives -1 and then 0,
    // not a huge number.
    auto known = std::max<int64_t>(int64_t(skin->starts.size()) - 1, 0);
    int64_t count = vertexCountOf(geometry ? ZDRGeometryGetMesh(geometry) : nullptr);
    if (count > known)
        ZDRLogErr("A skin of %ld vertices can't bend a mesh of %ld", known, count);
}

int64_t ZDRSkinGetJointsCount(const ZDRSkin* skin)
{
    return int64_t(skin->inverseBindMatrices.size());
}

// The count goes up at the call, not at the write, so ask for the pointer again before each round
// of changes. It points into the skin's own vector.
ZDRMatrix4x4* ZDRSkinGetInverseBindMatricesPtr(ZDRSkin* skin)
{
    skin->changeCount++; // the caller writes into them
    return skin->inverseBindMatrices.data();
}

const ZDRMatrix4x4* ZDRSkinGetDefaultShapeMatrix(const ZDRSkin* skin)
{
    return &skin->defaultShapeMatrix;
}

void ZDRSkinSetDefaultShapeMatrix(ZDRSkin* skin, const ZDRMatrix4x4& matrix)
{
    skin->defaultShapeMatrix = matrix;
    skin->changeCount++;
}

// Influences

int64_t ZDRSkinGetWeightsCount(const ZDRSkin* skin)
{
    return int64_t(skin->weights.size());
}

// Keeps joints and weights equally long, which the loops over both rely on. The starts aren't
// touched: whoever changes the count has to make the last of them agree with it.
void ZDRSkinSetWeightsCount(ZDRSkin* skin, int64_t count)
{
    skin->joints.resize(size_t(count));
    skin->weights.resize(size_t(count));
}

// The longest distance between neighbouring starts. With {0, 2, 3} the vertices have 2 and 1
// influences, so the result is 2. An empty list gives 0.
uint32_t ZDRSkinGetMaxInfluencesPerVertex(const ZDRSkin* skin)
{
    int64_t most = 0;
    for (size_t i = 1; i < skin->starts.size(); i++)
        most = std::max(most, skin->starts[i] - skin->starts[i - 1]);
    return uint32_t(most);
}

// A mesh of 3 vertices needs at least 4 starts. A skin may know more vertices than the mesh has;
// createFittedCopy drops the surplus. A mesh without vertices fits no skin.
bool ZDRSkinFitsMesh(const ZDRSkin* skin, const ZDRMesh* mesh)
{
    int64_t count = vertexCountOf(mesh);
    return count && count < int64_t(skin->starts.size());
}

// Callers may pass null for what they don't need. The lists are given out as null while there are
// no starts, since without these nothing tells which vertex an influence belongs to.
void ZDRSkinGetVertexWeightsPointers(
    ZDRSkin* skin, int64_t** starts, int16_t** joints, float** weights)
{
    bool hasAny = !skin->starts.empty();
    if (starts)
        *starts = hasAny ? skin->starts.data() : nullptr;
    if (joints)
        *joints = hasAny ? skin->joints.data() : nullptr;
    if (weights)
        *weights = hasAny ? skin->weights.data() : nullptr;
}

// Unlike in the overload above, none of the three addresses may be null here.
void ZDRSkinGetVertexWeightsPointers(
    const ZDRSkin* skin, const int64_t** starts, const int16_t** joints, const float** weights)
{
    bool hasAny = !skin->starts.empty();
    *starts = hasAny ? skin->starts.data() : nullptr;
    *joints = hasAny ? skin->joints.data() : nullptr;
    *weights = hasAny ? skin->weights.data() : nullptr;
}

// Gives a new last vertex the influences of an existing one. With starts {0, 2, 3}, copying vertex
// 0 appends two influences and makes the starts {0, 2, 3, 5}. The last start must equal the number
// of weights beforehand, or the new run would begin at the wrong place; createFittedCopy sees to
// that.
void ZDRSkinAppendCopyOfVertex(ZDRSkin* skin, int64_t vertex)
{
    // Goes by index, as the lists may move in memory while they grow.
    for (int64_t i = skin->starts[size_t(vertex)]; i < skin->starts[size_t(vertex) + 1]; i++) {
        skin->joints.push_back(skin->joints[size_t(i)]);
        skin->weights.push_back(skin->weights[size_t(i)]);
    }
    skin->starts.push_back(int64_t(skin->weights.size()));
}

// For the GPU

void ZDRSkinSetJointsForElement(
    ZDRSkin* skin, ZDRMeshElement* element, const int32_t* joints, int64_t count)
{
    // A second call for the same element replaces its list.
    skin->jointsOfElements[element] = std::vector<int32_t>(joints, joints + count);
}

// Marks a slot that has no joint yet, so it can't serve as the number of one.
static constexpr uint8_t kNoJoint = 255;

// Vertices begin without influences. Whoever cuts the elements fills them in.
static bool addInfluenceSources(ZDRMesh* mesh)
{
    int64_t count = vertexCountOf(mesh);
    // Four slots for each vertex, in both sources.
    std::vector<uint8_t> unused(size_t(count) * 4, kNoJoint);
    auto data = HBDataCreate(unused.data(), count * 4);
    auto joints =
        ZDRMeshSourceCreateMutable(data, kZDRMeshSemanticJoints, count, 4, kHBNumberTypeChar);
    auto weights =
        ZDRMeshSourceCreateMutable(nullptr, kZDRMeshSemanticWeights, count, 4, kHBNumberTypeFloat);
    return joints && weights && ZDRMeshSetSourceWithInputSet(mesh, joints, 0)
        && ZDRMeshSetSourceWithInputSet(mesh, weights, 0);
}

// The number of a joint becomes that of its first row in the program's list of matrices.
static void numberRows(ZDRMesh* mesh)
{
    // The cast holds because addInfluenceSources made the source mutable. This has to run before
    // the sources are made immutable.
    auto source = ZDRMeshGetSourceWithSemanticAtIndex(mesh, kZDRMeshSemanticJoints, 0);
    auto data = static_cast<HBMutableData*>(ZDRMeshSourceGetData(source));
    uint8_t* joints = data->mutableBytes();
    // Joint 2 becomes row 6. The highest number that fits is 85, which gives 255; 86 would wrap
    // around to 2. Unused slots are caught first, as 255 times 3 would be cut to 253.
    for (int64_t i = 0; i < data->length(); i++)
        joints[i] = joints[i] == kNoJoint ? 0 : uint8_t(joints[i] * 3);
}

// With influences for the vertices of its geometry and no others.
static HBRef<ZDRSkin> createFittedCopy(const ZDRSkin* skin)
{
    // The skin must fit its mesh, else resizing would add starts of 0 at the end. With starts {0,
    // 2, 3, 7} and a mesh of 2 vertices, {0, 2, 3} and the first 3 influences remain.
    auto copy = ZDRSkinCreateCopy(skin);
    copy->starts.resize(size_t(vertexCountOf(ZDRGeometryGetMesh(skin->baseGeometry))) + 1);
    ZDRSkinSetWeightsCount(copy, copy->starts.back());
    return copy;
}

// Base and influences stay as they are: other nodes show them, and the CPU needs them.
static std::unique_ptr<ZDRSkin::Prepared> prepare(const ZDRSkin* skin, ZDRMesh* base)
{
    auto prepared = std::make_unique<ZDRSkin::Prepared>();
    // Noted before anything can fail. A failed attempt is thus remembered as well, without a mesh,
    // and isn't repeated in each frame for the same base.
    prepared->base = ZDRMeshParts(base);
    auto mesh = ZDRMeshCreateCopy(base);
    ZDRMeshMakeSourcesMutable(mesh);
    // Splitting gets this copy together with the copied mesh, so that whatever it adds to them
    // leaves the skin itself alone.
    auto split = createFittedCopy(skin);
    if (!addInfluenceSources(mesh))
        return prepared;
    auto elements = HBMutableArrayCreate();
    for (int64_t i = 0; i < ZDRMeshGetElementsCount(base); i++) {
        auto parts = ZDRMeshElementCreateSplittedElementsForSkinning(
            ZDRMeshGetElementAtIndex(base, i), split, mesh);
        if (!parts) {
            ZDRLogWarn("Splitting failed, falling back to software skinning rendering");
            return prepared;
        }
        elements->appendArray(parts);
        // Fills the entries for the new parts with the number of the element they come from. If
        // element 0 gives two parts and element 1 gives one, the list is {0, 0, 1}.
        prepared->originalElements.resize(size_t(elements->count()), uint32_t(i));
    }
    // Waits until the last element is split, because up to then the slots hold plain joint numbers
    // and the mark for unused ones.
    numberRows(mesh);
    ZDRMeshSetMeshElements(mesh, elements);
    ZDRMeshMakeSourcesImmutable(mesh);
    prepared->mesh = mesh;
    prepared->jointsOfElements = std::move(split->jointsOfElements);
    return prepared;
}

// Returns null when the skin doesn't fit its base or when preparing has failed; the caller then
// has to bend the mesh in another way. The skin owns the mesh, and ZDRSkinSetBaseGeometry drops
// it.
ZDRMesh* ZDRSkinGetMeshForGPU(ZDRSkin* skin)
{
    ZDRMesh* base = skin->baseGeometry ? ZDRGeometryGetMesh(skin->baseGeometry) : nullptr;
    if (!ZDRSkinFitsMesh(skin, base))
        return nullptr;
    const ZDRSkin::Prepared* known = skin->prepared.get();
    if (!known || !known->base.areAllOf(base))
        skin->prepared = prepare(skin, base);
    return skin->prepared->mesh;
}

// Leads from a part back to the element it was cut from: with {0, 0, 1}, part 2 belongs to element
// 1. For a mesh other than the prepared one the number is returned unchanged.
uint32_t ZDRSkinGetOriginalElement(const ZDRSkin* skin, const ZDRMesh* mesh, uint32_t element)
{
    bool isPrepared = skin->prepared && mesh && skin->prepared->mesh == mesh
        && element < skin->prepared->originalElements.size();
    return isPrepared ? skin->prepared->originalElements[element] : element;
}

// Archives

static HBRef<HBData> createData(const auto& numbers)
{
    // Copies the numbers as they lie in memory. The sizeof doesn't evaluate its operand, so an
    // empty list is allowed.
    return HBDataCreate(numbers.data(), int64_t(numbers.size() * sizeof(numbers[0])));
}

// Fitting implies that there are starts, so back() may be called below. The limit comes from
// copyPropertyList, which writes the starts as 32-bit numbers.
bool ZDRSkinCanBeArchived(const ZDRSkin* skin)
{
    if (!skin->baseGeometry || !ZDRSkinFitsMesh(skin, ZDRGeometryGetMesh(skin->baseGeometry)))
        return false;
    if (skin->starts.back() > INT32_MAX)
        ZDRLogErr("A vertex weight index does not fit on an int");
    return skin->starts.back() <= INT32_MAX;
}

static HBRef<HBObject> copyPropertyList(
    HBObject* object, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>*)
{
    if (!ZDRSkinCanBeArchived(static_cast<ZDRSkin*>(object)))
        return nullptr;
    // Taken from the object itself, because the fitted copy made below has no identifier or other
    // properties of the entity.
    auto list = ZDREntityCopyPropertyList(static_cast<ZDRSkin*>(object), library, options);
    if (!list)
        list = HBMutableDictionaryCreate();
    // The archive gets influences for the vertices of the base and no surplus.
    auto skin = createFittedCopy(static_cast<ZDRSkin*>(object));
    std::vector<float> weights(skin->weights.size());
    auto size = int64_t(weights.size() * sizeof(float));
    if (!ZDRConvertToPlatformIndependentData(skin->weights.data(), weights.data(), size, size,
            kZDRBaseTypeFloat, 1, int64_t(weights.size()), 4, 4))
        return nullptr;
    // The type of the value decides the type of the archived number, hence the casts at the calls.
    auto number = [&](HBString* key, auto value) { list->set(key, HBNumberCreate(value)); };
    number("baseMeshID"_hb, ZDRLibraryGetEntryID(library, skin->baseGeometry));
    number("jointsCount"_hb, int16_t(skin->inverseBindMatrices.size()));
    number("weightsCount"_hb, ZDRSkinGetWeightsCount(skin));
    number("maxInfluences"_hb, int16_t(ZDRSkinGetMaxInfluencesPerVertex(skin)));
    // Treats the matrices as one run of doubles, 16 for each joint. This relies on ZDRMatrix4x4
    // holding nothing else.
    list->set("inverseBindMatrices"_hb,
        ZDRCreateSerializedDataFromZDRFloatBuffer(
            reinterpret_cast<const double*>(skin->inverseBindMatrices.data()),
            ZDRSkinGetJointsCount(skin) * 16));
    list->set("defaultShapeMatrix"_hb,
        ZDRCreateSerializedDataFromZDRFloatBuffer(skin->defaultShapeMatrix.m, 16));
    // One entry more than there are vertices: 3 vertices give 4 numbers, or 16 bytes.
    list->set("vertexWeightIndices"_hb,
        createData(std::vector<int32_t>(skin->starts.begin(), skin->starts.end())));
    list->set("jointsForVertexWeights"_hb, createData(skin->joints));
    list->set("vertexWeights"_hb, createData(weights));
    return list;
}

// Reads what needs no other entry of the library. The influences and the geometry follow in
// finalizeDeserialization, which checks the joint numbers against the matrices read here.
static bool initWithPropertyList(
    HBObject* object, HBObject* value, HBDictionary*, HBRef<HBError>* error)
{
    auto skin = static_cast<ZDRSkin*>(object);
    auto list = HBCast<HBDictionary>(value);
    HBObject* count = list ? list->get("jointsCount"_hb) : nullptr;
    int16_t jointsCount = 0;
    // Also reached when the value is no dictionary, so the list can be used without a test from
    // here on.
    if (!count)
        return ZDRFailAsMalformed(error, "No jointsCount in the skin %@", value);
    if (!HBNumberGet(count, &jointsCount) || jointsCount < 0)
        return ZDRFailAsMalformed(error, "Unable to read the jointsCount in the skin %@", value);
    ZDREntityInitWithPropertyList(skin, list);
    auto matrices = list->get<HBData>("inverseBindMatrices"_hb);
    skin->inverseBindMatrices.resize(size_t(jointsCount));
    if (!matrices
        || !ZDRInitZDRFloatArrayWithSerializedData(matrices, jointsCount * 16,
            reinterpret_cast<double*>(skin->inverseBindMatrices.data())))
        return ZDRFailAsMalformed(error, "No inverseBindMatrices in the skin %@", value);
    auto shape = list->get<HBData>("defaultShapeMatrix"_hb);
    if (!shape || !ZDRInitZDRFloatArrayWithSerializedData(shape, 16, skin->defaultShapeMatrix.m))
        return ZDRFailAsMalformed(error, "No defaultShapeMatrix in the skin %@", value);
    return true;
}

// The caller sizes the vector first, and exactly that many numbers are read. Shorter data fails
// and leaves the vector as it was; longer data is accepted and its rest ignored.
template <class T> static bool read(std::vector<T>* numbers, const HBData* data)
{
    if (!data || data->length() < int64_t(numbers->size() * sizeof(T)))
        return false;
    std::memcpy(numbers->data(), data->bytes(), numbers->size() * sizeof(T));
    return true;
}

// Checks what the loops over influences take for granted: the runs begin at 0, don't go backwards
// and end at the last weight, and each joint has a matrix. For 3 weights {0, 2, 3} passes, while
// {0, 4, 3} fails as unsorted. There must be at least one start.
static bool areSound(const ZDRSkin* skin)
{
    auto jointsCount = int16_t(skin->inverseBindMatrices.size());
    return !skin->starts.front() && std::is_sorted(skin->starts.begin(), skin->starts.end())
        && skin->starts.back() == ZDRSkinGetWeightsCount(skin)
        && std::all_of(skin->joints.begin(), skin->joints.end(),
            [jointsCount](int16_t joint) { return joint >= 0 && joint < jointsCount; });
}

static bool finalizeDeserialization(
    HBObject* object, ZDRLibrary* library, HBObject* value, HBRef<HBError>* error)
{
    auto skin = static_cast<ZDRSkin*>(object);
    auto list = static_cast<HBDictionary*>(value);
    int64_t archivedID = 0, weightsCount = 0;
    if (!HBNumberGet(list->get("baseMeshID"_hb), &archivedID))
        return false;
    uint32_t type = HBClassGetTypeID(kZDRGeometryContextClass);
    int64_t entryID = ZDRLibraryGetRemappedID(library, archivedID, type);
    auto geometry = HBCast<ZDRGeometry>(ZDRLibraryGetEntry(library, type, entryID));
    if (!geometry)
        return ZDRFailAsMalformed(error, "Could not remap the ID for geometry %d", archivedID);
    auto weights = list->get<HBData>("vertexWeights"_hb);
    if (!HBNumberGet(list->get("weightsCount"_hb), &weightsCount))
        return ZDRFailAsMalformed(error, "Skin deserialization: no weightsCount in %@", value);
    auto starts = list->get<HBData>("vertexWeightIndices"_hb);
    // At least one start is needed, as areSound looks at the first and the last.
    if (!starts || starts->length() < 4)
        return false;
    if (!weights)
        return ZDRFailAsMalformed(error, "Skin deserialization: no vertexWeights in %@", value);
    int64_t size = weights->length();
    // Tested before anything is resized. Dividing the size avoids an overflow that multiplying a
    // huge archived count could cause. With 12 bytes, up to 3 weights are possible.
    if (weightsCount < 0 || weightsCount > size / 4)
        return ZDRFailAsMalformed(error, "Skin deserialization: invalid vertexWeights");
    ZDRSkinSetWeightsCount(skin, weightsCount);
    if (!ZDRConvertFromPlatformIndependentData(weights->bytes(), skin->weights.data(), size,
            weightsCount * 4, kZDRBaseTypeFloat, 1, weightsCount, 4, 4))
        return ZDRFailAsMalformed(error, "Skin deserialization: invalid vertexWeights");
    // The joints have had their size since ZDRSkinSetWeightsCount, so this asks for one for each
    // weight.
    if (!read(&skin->joints, list->get<HBData>("jointsForVertexWeights"_hb)))
        return ZDRFailAsMalformed(
            error, "Skin deserialization: no jointsForVertexWeights in %@", value);
    // Bytes beyond the last whole number are dropped: 14 bytes give 3 starts. Reading can't fail,
    // since the list is sized by the data.
    std::vector<int32_t> archived(size_t(starts->length()) / 4);
    read(&archived, starts);
    skin->starts.assign(archived.begin(), archived.end());
    if (!areSound(skin)) {
        // Without starts the skin fits no mesh and gives out no pointers, so the rejected
        // influences aren't used.
        skin->starts.clear();
        return ZDRFailAsMalformed(error, "Skin deserialization: influences that can't be");
    }
    skin->baseGeometry = geometry; // vertices are counted when it is bent
    return true;
}

// The property list names the geometry by its ID, so the geometry has to be in the library too.
static void fillLibrary(HBObject* object, ZDRLibrary* library, HBDictionary* options)
{
    if (ZDRGeometry* geometry = static_cast<ZDRSkin*>(object)->baseGeometry) {
        ZDRLibraryAddEntry(library, geometry);
        ZDRFillLibraryForSerialization(geometry, library, options);
    }
}

// The type

static HBRef<HBString> copyDescription(const HBObject*)
{
    return "<ZDRSkin>"_hb;
}

static HBRef<HBArray> copyInstanceVariables(HBObject* object)
{
    auto skin = static_cast<ZDRSkin*>(object);
    // Narrowed to the types that the rows below name, since a row gets just an address and a type.
    auto jointCount = int16_t(ZDRSkinGetJointsCount(skin));
    auto weightCount = int32_t(ZDRSkinGetWeightsCount(skin));
    auto mostInfluences = int16_t(ZDRSkinGetMaxInfluencesPerVertex(skin));
    bool forcesSoftwareRendering = false; // only skinners do
    bool isPrepared = skin->prepared != nullptr;

    ZDRInstanceVariableList list;
    list.append(
        {{"baseMesh"_hb, kZDRBaseTypePtr, &skin->baseGeometry, kZDRTypeSemanticObjectSlot}});
    list.append("jointsCount"_hb, kZDRBaseTypeShort, &jointCount);
    list.append("weightsCount"_hb, kZDRBaseTypeInt, &weightCount);
    // An empty vector has no matrix to point to, so the row is left out.
    if (jointCount)
        list.append(
            "inverseBindMatrices"_hb, kZDRBaseTypeMatrix4x4, skin->inverseBindMatrices.data());
    list.append({{"defaultShapeMatrix"_hb, kZDRBaseTypeMatrix4x4, &skin->defaultShapeMatrix}});
    list.append("forcesSoftwareRendering"_hb, kZDRBaseTypeBool, &forcesSoftwareRendering);
    list.append("meshIsGPUReady"_hb, kZDRBaseTypeBool, &isPrepared);
    list.append("maxInfluencesPerVertex"_hb, kZDRBaseTypeShort, &mostInfluences);
    // Lists where each vertex begins and leaves out the closing entry: {0, 2, 3} gives 0 and 2.
    // Adding to i, not subtracting from the size, keeps an empty list from wrapping around.
    for (size_t i = 0; i + 1 < skin->starts.size(); i++) {
        auto start = int32_t(skin->starts[i]);
        list.append("vertexWeightIndices", i, kZDRBaseTypeInt, &start);
    }
    for (size_t i = 0; i < skin->weights.size(); i++) {
        list.append("vertexWeights", i, kZDRBaseTypeFloat, &skin->weights[i]);
        list.append("jointsForVertexWeights", i, kZDRBaseTypeShort, &skin->joints[i]);
    }
    return list.rows;
}

static constexpr ZDRProtocolWords protocols{
    .copyInstanceVariables = copyInstanceVariables,
    .initWithPropertyList = initWithPropertyList,
    .copyPropertyList = copyPropertyList,
    .finalizeDeserialization = finalizeDeserialization,
    .fillLibraryForSerialization = fillLibrary,
};

constinit HBClass kZDRSkinContextClass{
    .name = "ZDRSkin",
    .base = &kZDREntityContextClass,
    .create = HBCreateInstance<ZDRSkin>,
    .copyDescription = copyDescription,
    .protocols = &protocols,
};

uint32_t ZDRSkinGetTypeID()
{
    return ZDRTypeRegister(kZDRSkinContextClass);
}

HBRef<ZDRSkin> ZDRSkinCreate()
{
    return HBCreate<ZDRSkin>();
}

// The joints begin with identity matrices and the starts at 0, so no vertex has influences until
// the caller fills in the lists through ZDRSkinGetVertexWeightsPointers.
HBRef<ZDRSkin> ZDRSkinCreateWith(ZDRGeometry* geometry, int16_t jointsCount, int64_t weightsCount)
{
    auto skin = ZDRSkinCreate();
    skin->baseGeometry = geometry;
    skin->inverseBindMatrices.resize(size_t(jointsCount), kZDRMatrix4x4Identity);
    skin->starts.resize(size_t(vertexCountOf(ZDRGeometryGetMesh(geometry))) + 1);
    ZDRSkinSetWeightsCount(skin, weightsCount);
    return skin;
}

// Shares the geometry but has matrices and influences of its own. The prepared mesh, the joints of
// elements and the entity's properties aren't taken along.
HBRef<ZDRSkin> ZDRSkinCreateCopy(const ZDRSkin* skin)
{
    auto copy = ZDRSkinCreate();
    copy->baseGeometry = skin->baseGeometry;
    copy->inverseBindMatrices = skin->inverseBindMatrices;
    copy->defaultShapeMatrix = skin->defaultShapeMatrix;
    copy->starts = skin->starts;
    copy->joints = skin->joints;
    copy->weights = skin->weights;
    return copy;
}
