/*
 * Blends the shapes of a morph's targets into a base mesh, and looks after the weights, their
 * model values and their archive. The weights lie in a float source that animations write into, so
 * its memory stays in place as long as there is room. Callers let ZDRMorphUpdateShapes collect the
 * meshes of the targets, then hand them to ZDRMorphUpdate with the list from
 * ZDRMorphFindSharedNormals. That one blends each kind of values with Blend, over plain floats
 * where the layout allows it. New targets, mode or weights raise changeCount.
 */
#include "ZandorRuntime/Controllers/ZDRMorph.h"

#include "Host/Base/HBArray.h"
#include "Host/Base/HBNumber.h"
#include "Host/Base/HBQueue.h"
#include "ZandorRuntime/Core/ZDREntityModelPath.h"
#include "ZandorRuntime/Core/ZDRGenericSource.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRMeshInternal.h"
#include "ZandorRuntime/Core/ZDRMeshNormals.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Core/ZDRVertexReader.h"
#include "ZandorRuntime/Foundation/ZDRArchiveLibrary.h"
#include "ZandorRuntime/Foundation/ZDRError.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"
#include "ZandorRuntime/Model/ZDRModelValueStorage.h"

#include <algorithm>
#include <cmath>
#include <span>

// Weights

static std::span<float> weightsOf(const ZDRMorph* morph)
{
    // The span lies over the live memory of the source: writing to it changes the weights, and it
    // is void once the source is replaced. It is empty without weights, and doesn't go past the
    // data if the accessor counts more.
    HBData* data = morph->weights ? ZDRGenericSourceGetData(morph->weights) : nullptr;
    if (!data)
        return {};
    auto count = std::min(morph->weights->accessor->count, data->length() / 4);
    return {reinterpret_cast<float*>(const_cast<uint8_t*>(data->bytes())), size_t(count)};
}

// Animations write into the weights. With room for more they stay in their place when targets come.
static HBRef<ZDRGenericSource> createWeights(int64_t count, std::span<const float> known)
{
    static constexpr int64_t kRoom = 64;
    // The source is created while the accessor still counts the whole room, and the true count is
    // set afterwards. So 3 targets get room for 64 weights, and 100 targets get room for 100.
    auto accessor = ZDRSourceAccessorCreate(kZDRBaseTypeFloat, 1, std::max(count, kRoom), 0, 0);
    auto source = ZDRGenericSourceCreateMutable(accessor, true);
    ZDRSourceAccessorSetSource(accessor, source);
    ZDRSourceAccessorSetCount(accessor, count);
    auto numbers = static_cast<HBMutableData*>(ZDRGenericSourceGetData(source))->mutableBytes();
    std::copy_n(
        known.data(), std::min(size_t(count), known.size()), reinterpret_cast<float*>(numbers));
    return source;
}

static void didChange(ZDRMorph* morph)
{
    morph->changeCount++;
}

void ZDRMorphSetWeightsSource(ZDRMorph* morph, ZDRGenericSource* source)
{
    // Setting the same source again doesn't count as a change.
    if (morph->weights == source)
        return;
    // The block holds a plain pointer to this morph, so the old source has to let go of it first.
    if (morph->weights)
        ZDRGenericSourceSetSourceDidChangeDelegationBlock(morph->weights, nullptr);
    morph->weights = source;
    if (source)
        ZDRGenericSourceSetSourceDidChangeDelegationBlock(
            source, [morph](ZDRGenericSource*) { didChange(morph); });
    didChange(morph);
}

ZDRGenericSource* ZDRMorphGetWeightsSource(ZDRMorph* morph)
{
    // Made when first asked for, if there are targets. Asking may therefore raise changeCount, and
    // without targets or weights the answer is null.
    if (!morph->weights && morph->targets)
        ZDRMorphSetWeightsSource(morph, createWeights(morph->targets->count(), {}).get());
    return morph->weights;
}

float ZDRMorphGetWeightAtIndex(const ZDRMorph* morph, int64_t index)
{
    auto weights = weightsOf(morph);
    // As an unsigned number a negative index becomes huge, so one comparison covers both ends.
    // Outside the range the weight is 0.
    return uint64_t(index) < weights.size() ? weights[size_t(index)] : 0;
}

static ZDRModelValueStorage* modelValuesOf(const ZDRMorph* morph)
{
    auto scene = ZDRGetScene(morph);
    return scene ? ZDRSceneGetModelValueStorage(scene) : nullptr;
}

float ZDRMorphGetModelWeightAtIndex(const ZDRMorph* morph, int64_t index)
{
    // While an animation runs, the memory holds its current number. The model value is looked up
    // by the address of the weight. Without a scene, what the memory holds is the answer.
    const ZDRModelValueStorage* storage = modelValuesOf(morph);
    auto weights = weightsOf(morph);
    if (!storage || uint64_t(index) >= weights.size())
        return ZDRMorphGetWeightAtIndex(morph, index);
    ZDRModelInfo place{morph->weights, &weights[size_t(index)], kZDRBaseTypeFloat};
    auto value = ZDRModelValueStorageCopyModelValue(storage, &place);
    return *static_cast<const float*>(ZDRValueGetBytes(value));
}

static std::vector<float> modelWeightsOf(const ZDRMorph* morph)
{
    std::vector<float> weights(weightsOf(morph).size());
    for (size_t i = 0; i < weights.size(); i++)
        weights[i] = ZDRMorphGetModelWeightAtIndex(morph, int64_t(i));
    return weights;
}

void ZDRMorphSetWeightAtIndex(ZDRMorph* morph, int64_t index, float weight)
{
    // Creates the weights if there are none yet. Without targets the span stays empty, and the
    // call does nothing.
    ZDRMorphGetWeightsSource(morph);
    auto weights = weightsOf(morph);
    if (uint64_t(index) >= weights.size() || weights[size_t(index)] == weight)
        return;
    weights[size_t(index)] = weight;
    didChange(morph);
}

// Weights of targets that come back begin with 0, also for animations that have waited for them.
static void setWeightsCount(ZDRMorph* morph, int64_t count)
{
    // Counted before the accessor changes. Going from 5 targets to 2 and then to 4, the second
    // step starts at 2 and sets the weights 2 and 3 to 0. When targets go, the loop doesn't run
    // and their numbers stay behind in the memory.
    auto first = int64_t(weightsOf(morph).size());
    // Has to come before the loop, since weightsOf reaches no further than this count.
    ZDRSourceAccessorSetCount(morph->weights->accessor, count);
    ZDRModelValueStorage* storage = modelValuesOf(morph);
    auto zero = ZDRValueCreate(kZDRBaseTypeFloat, 1);
    for (int64_t i = first; i < count; i++) {
        float* weight = &weightsOf(morph)[size_t(i)];
        *weight = 0;
        ZDRModelInfo place{morph->weights, weight, kZDRBaseTypeFloat};
        if (storage)
            ZDRModelValueStorageUpdateModelValueWithValue(storage, &place, zero);
    }
}

void ZDRMorphSetTargets(ZDRMorph* morph, HBArray* targets)
{
    if (morph->targets == targets)
        return;
    morph->targets = targets;
    didChange(morph);
    int64_t count = targets ? targets->count() : 0;
    const HBData* known = morph->weights ? ZDRGenericSourceGetData(morph->weights) : nullptr;
    // Without targets the weights go. If the memory has room, just the count changes, and
    // animations keep their address. Otherwise a larger source takes over the model weights, not
    // what an animation shows at the moment.
    if (!count)
        ZDRMorphSetWeightsSource(morph, nullptr);
    else if (known && count <= known->length() / 4)
        setWeightsCount(morph, count);
    else
        ZDRMorphSetWeightsSource(morph, createWeights(count, modelWeightsOf(morph)).get());
}

HBArray* ZDRMorphGetTargets(const ZDRMorph* morph)
{
    return morph->targets;
}

int32_t ZDRMorphGetCalculationMode(const ZDRMorph* morph)
{
    return morph->calculationMode;
}

void ZDRMorphSetCalculationMode(ZDRMorph* morph, int32_t mode)
{
    if (morph->calculationMode == mode)
        return;
    morph->calculationMode = mode;
    didChange(morph);
}

bool ZDRMorphGetMorphNormals(const ZDRMorph* morph)
{
    return morph->morphNormals;
}

void ZDRMorphSetMorphNormals(ZDRMorph* morph, bool flag)
{
    morph->morphNormals = flag;
}

// Blending

bool ZDRMorphUpdateShapes(const ZDRMorph* morph, ZDRMorphShapes* shapes)
{
    // Brings the list of shapes up to date and tells whether the blend has to be made anew.
    int64_t count = morph->targets ? morph->targets->count() : 0;
    bool haveChanged = int64_t(shapes->size()) != count;
    shapes->resize(size_t(count));
    for (int64_t i = 0; i < count; i++) {
        ZDRMeshState shape(ZDRGeometryGetMesh(morph->targets->at<ZDRGeometry>(i)));
        ZDRMeshState& known = (*shapes)[size_t(i)];
        // A mesh with mutable sources counts as changed each time, since its numbers can change
        // while the source objects stay the same.
        haveChanged |= known != shape || (shape.mesh && ZDRMeshHasMutableSources(shape.mesh));
        known = std::move(shape);
    }
    return haveChanged;
}

static bool isMorphable(const ZDRMesh* mesh, ZDRMeshSourceSemantic semantic)
{
    // Each semantic has its own bit in the mesh flags, beginning at the shift.
    return mesh->flags >> (kZDRMeshVerticesMaskShift + int(semantic)) & 1;
}

namespace {

// One list of values, such as the positions, of the base and of those targets that have as many.
// Others count neither as a shape nor in the sum of the weights.
class Blend {
public:
    // Keeps references to the shapes and plain pointers to the sources, so it is to be used at
    // once and not stored.
    Blend(const ZDRMorph* morph, const ZDRMorphShapes& shapes, ZDRMeshSourceSemantic semantic,
        int64_t set, const ZDRMeshSource* base, ZDRMeshSource* result)
        : morph(morph)
        , shapes(shapes)
        , semantic(semantic)
        , set(set)
        , base(base)
        , result(result)
        , count(ZDRVertexReader(base).count())
    {
    }

    void run() const;

private:
    template <class Use> void forEachTarget(const Use& use) const;
    void runOverFloats(float baseFactor) const;
    void runOverNumbers(float baseFactor) const;

    const ZDRMorph* morph;
    const ZDRMorphShapes& shapes;
    ZDRMeshSourceSemantic semantic;
    int64_t set;
    const ZDRMeshSource* base;
    ZDRMeshSource* result;
    int64_t count;
};

} // namespace

template <class Use> void Blend::forEachTarget(const Use& use) const
{
    auto weights = weightsOf(morph);
    // The weight at i belongs to the shape at i. With lists of different length, the shorter one
    // decides.
    for (size_t i = 0; i < std::min(shapes.size(), weights.size()); i++) {
        const ZDRMesh* mesh = shapes[i].mesh;
        const ZDRMeshSource* source = mesh && isMorphable(mesh, semantic)
            ? ZDRMeshGetSourceWithSemanticAtIndex(mesh, semantic, set)
            : nullptr;
        // Values are blended index by index, which makes no sense for a shape with another number
        // of them.
        if (source && ZDRVertexReader(source).count() == count)
            use(source, weights[i]);
    }
}

static bool arePackedFloats(const ZDRMeshSource* source)
{
    // The floats must lie without gaps, because runOverFloats treats them as one run of count * 3
    // numbers.
    const ZDRSourceAccessor* accessor = source->accessor;
    return accessor->baseType == kZDRBaseTypeFloat && accessor->componentsCountPerValue == 3
        && accessor->stride == 12 && !accessor->offset
        && ZDRMeshSourceGetData(source)->length() >= accessor->count * 12;
}

static const float* floatsOf(const ZDRMeshSource* source)
{
    return reinterpret_cast<const float*>(ZDRMeshSourceGetData(source)->bytes());
}

// Targets with less weight than this, either way, aren't added. Their weights still count in the
// sum for the base.
static constexpr float kNoWeight = 1e-6f;

void Blend::run() const
{
    // The sum has to be known before anything is written, so the targets are walked once for it
    // and once more to blend.
    double sum = 0;
    bool areFloats = arePackedFloats(base) && arePackedFloats(result);
    forEachTarget([&](const ZDRMeshSource* source, float weight) {
        sum += double(weight);
        // One target in another layout sends the whole blend through the readers.
        areFloats &= arePackedFloats(source);
    });
    // In the normalized mode the base gets what the weights leave over: with 0.5 and 0.2 it counts
    // 0.3, and with a sum above 1 its share is negative. Otherwise the base counts in full, and
    // the weighted targets are added to it.
    float baseFactor = morph->calculationMode == kZDRMorphNormalized ? float(1 - sum) : 1;
    if (areFloats)
        runOverFloats(baseFactor);
    else
        runOverNumbers(baseFactor);
}

namespace {

// Adds shapes four at a time: what they are added to is read and written less often.
struct Sum {
    // Must hold the scaled base before the first shape comes, as shapes are added to what is
    // there.
    float* out;
    int64_t length;
    struct {
        const float* numbers;
        float weight;
    } waiting[4];
    int waitingCount = 0;

    void add(const float* numbers, float weight)
    {
        // Shapes wait here until there are four, then go in together in one pass. Their pointers
        // have to stay good until then.
        waiting[waitingCount++] = {numbers, weight};
        if (waitingCount < 4)
            return;
        auto [a, b, c, d] = waiting;
        for (int64_t i = 0; i < length; i++) {
            out[i] = out[i] + a.numbers[i] * a.weight + b.numbers[i] * b.weight
                + c.numbers[i] * c.weight + d.numbers[i] * d.weight;
        }
        waitingCount = 0;
    }

    void finish()
    {
        // Up to three shapes may still be waiting, and without this call they would be missing. Of
        // six shapes, four go in together and two here, one pass each.
        for (int k = 0; k < waitingCount; k++) {
            auto [numbers, weight] = waiting[k];
            for (int64_t i = 0; i < length; i++)
                out[i] += numbers[i] * weight;
        }
    }
};

} // namespace

void Blend::runOverFloats(float baseFactor) const
{
    // Three numbers for each value; the last braces empty the waiting list.
    Sum sum{const_cast<float*>(floatsOf(result)), count * 3, {}};
    const float* in = floatsOf(base);
    for (int64_t i = 0; i < sum.length; i++)
        sum.out[i] = in[i] * baseFactor;
    forEachTarget([&](const ZDRMeshSource* source, float weight) {
        if (std::abs(weight) > kNoWeight)
            sum.add(floatsOf(source), weight);
    });
    sum.finish();
}

void Blend::runOverNumbers(float baseFactor) const
{
    // The readers are made once and kept, rather than for each value again.
    std::vector<std::pair<ZDRVertexReader, double>> targets;
    forEachTarget([&](const ZDRMeshSource* source, float weight) {
        if (std::abs(weight) > kNoWeight)
            targets.emplace_back(ZDRVertexReader(source), double(weight));
    });
    ZDRVertexReader from(base);
    ZDRVertexWriter to(result);
    for (int64_t i = 0; i < count; i++) {
        // Sums up in double and writes each value once, when it is complete.
        ZDRVector3 sum = from.vector3(i) * double(baseFactor);
        for (const auto& [reader, weight] : targets)
            sum = sum + reader.vector3(i) * weight;
        to.set(i, sum);
    }
}

static void blendSemantic(const ZDRMorph* morph, const ZDRMorphShapes& shapes, const ZDRMesh* base,
    ZDRMesh* morphed, ZDRMeshSourceSemantic semantic)
{
    for (int64_t set = 0; set < ZDRMeshGetSourcesCountForSemantic(base, semantic); set++) {
        auto source = ZDRMeshGetSourceWithSemanticAtIndex(base, semantic, set);
        auto result = ZDRMeshGetSourceWithSemanticAtIndex(morphed, semantic, set);
        // Sources that can't be written may be shared with the base, so they are passed over and
        // keep their values.
        if (result && ZDRMeshSourceIsMutable(result))
            Blend(morph, shapes, semantic, set, source, result).run();
    }
}

std::vector<uint32_t> ZDRMorphFindSharedNormals(const ZDRMesh* base)
{
    // Empty when the normals are blended themselves, as ZDRMorphUpdate then doesn't use the list.
    return isMorphable(base, kZDRMeshSemanticNormal) ? std::vector<uint32_t>()
                                                     : ZDRMeshFindSharedNormals(base);
}

void ZDRMorphUpdate(ZDRMorph* morph, const ZDRMorphShapes& shapes, ZDRMesh* base, ZDRMesh* morphed,
    const std::vector<uint32_t>& sharers)
{
    // The getter creates missing weights if there are targets, so this is a morph without targets.
    if (!ZDRMorphGetWeightsSource(morph)) {
        ZDRLogWarn("morpher has no weights - ignore");
        return;
    }
    bool blendsNormals =
        isMorphable(base, kZDRMeshSemanticNormal) && ZDRMeshGetNormals(base) != nullptr;
    auto blend = [&](ZDRMeshSourceSemantic semantic) {
        blendSemantic(morph, shapes, base, morphed, semantic);
    };
    static constexpr int64_t kWorthATask = 200000; // about 0.1 ms
    // One pass over the vertices for the base and one for each target: 50000 vertices with 4
    // targets make 250000, which is worth a task, and 20000 make 100000, which isn't.
    int64_t work = ZDRVertexReader(ZDRMeshGetVertices(base)).count() * int64_t(shapes.size() + 1);
    if (blendsNormals && work > kWorthATask) {
        HBGroup group;
        // Positions and normals go into different sources, so the two can run side by side.
        group.async([&] { blend(kZDRMeshSemanticNormal); });
        blend(kZDRMeshSemanticVertex);
        // The task refers to local variables, so it has to be over before this function goes on.
        group.wait();
    } else {
        blend(kZDRMeshSemanticVertex);
        if (blendsNormals)
            blend(kZDRMeshSemanticNormal);
    }
    // The normals weren't blended in this case. The sharers must be those found for the same base.
    if (!isMorphable(base, kZDRMeshSemanticNormal) && ZDRMeshGetNormals(morphed))
        ZDRMeshUnifyNormals(morphed, sharers);
    // The positions have moved, so bounds worked out earlier no longer fit.
    ZDRMeshResetBoundingVolumes(morphed);
}

// The type

static void finalize(HBObject* object)
{
    // The source may outlive the morph, and its block would then point to an object that is gone.
    ZDRMorphSetWeightsSource(static_cast<ZDRMorph*>(object), nullptr);
}

static HBRef<HBString> copyDescription(const HBObject*)
{
    return "<ZDRMorph>"_hb;
}

static HBObject* searchByID(HBObject* object, HBObject* identifier)
{
    // Looks at the morph itself and its weights. The targets aren't searched.
    auto morph = static_cast<ZDRMorph*>(object);
    if (ZDREqual(morph->identifier, identifier))
        return morph;
    return morph->weights ? ZDRSearchByID(morph->weights, identifier) : nullptr;
}

static void resolveModelPath(HBObject* object, ZDRModelPath path, ZDRModelInfo* result)
{
    auto morph = static_cast<ZDRMorph*>(object);
    // What every entity has comes first, and the rest must be a path into the weights.
    if (ZDRResolveEntityPath(morph, path, result))
        return;
    // Created here if need be, so that a path to a weight can be found before one has been set.
    ZDRGenericSource* weights = ZDRMorphGetWeightsSource(morph);
    if (path.word().find("weights") == std::string_view::npos)
        path.logUnknownWord("_ZDRModelPathResolveMorpher");
    else if (weights)
        ZDRResolveSourceIndexPath(weights, path, result);
}

// Archives

static HBRef<HBObject> copyPropertyList(
    HBObject* object, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>*)
{
    auto morph = static_cast<ZDRMorph*>(object);
    // May be null, and then the entries go into a new dictionary.
    auto list = ZDREntityCopyPropertyList(morph, library, options);
    if (!list)
        list = HBMutableDictionaryCreate();
    ZDRGenericSource* weights = ZDRMorphGetWeightsSource(morph);
    auto targetIDs = HBMutableArrayCreate();
    if (morph->targets) {
        for (ZDRGeometry* target : HBEach<ZDRGeometry>(morph->targets)) {
            ZDRMesh* mesh = ZDRGeometryGetMesh(target);
            // The meshes are named, not the geometries around them. Their order matters, since the
            // weights go by index.
            targetIDs->append(HBNumberCreate(ZDRLibraryGetEntryID(library, mesh)));
        }
    }
    list->set("targetIDs"_hb, targetIDs);
    list->set("morphingType"_hb, HBNumberCreate(int16_t(morph->calculationMode)));
    if (weights) {
        list->set("weightsID"_hb, HBNumberCreate(ZDRLibraryGetEntryID(library, weights)));
        auto numbers = weightsOf(morph);
        // The numbers as they stand in memory now, one float for each weight.
        // finalizeDeserialization reads them back.
        list->set("weightsData"_hb, HBDataCreate(numbers.data(), int64_t(numbers.size_bytes())));
    }
    return list;
}

static bool initWithPropertyList(
    HBObject* object, HBObject* value, HBDictionary*, HBRef<HBError>* error)
{
    auto morph = static_cast<ZDRMorph*>(object);
    auto list = HBCast<HBDictionary>(value);
    HBObject* mode = list ? list->get("morphingType"_hb) : nullptr;
    int16_t number = 0;
    // The mode is required: without it, or if it isn't a number, the morph can't be read.
    if (!mode)
        return ZDRFailAsMalformed(error, "No morphingType in the morph %@", value);
    if (!HBNumberGet(mode, &number))
        return ZDRFailAsMalformed(error, "Unable to read the morphingType in the morph %@", value);
    ZDREntityInitWithPropertyList(morph, list);
    // Set directly, without raising changeCount. The targets and weights follow in
    // finalizeDeserialization.
    morph->calculationMode = number;
    return true;
}

static bool finalizeDeserialization(
    HBObject* object, ZDRLibrary* library, HBObject* value, HBRef<HBError>* error)
{
    auto morph = static_cast<ZDRMorph*>(object);
    auto list = static_cast<HBDictionary*>(value);
    auto targetIDs = list->get<HBArray>("targetIDs"_hb);
    if (!targetIDs)
        return false;
    // Collected aside, so that a failure on the way leaves the targets of the morph as they were.
    auto targets = HBMutableArrayCreate();
    for (HBObject* number : *targetIDs) {
        int64_t archivedID = 0;
        if (!HBNumberGet(number, &archivedID))
            return false;
        uint32_t type = HBClassGetTypeID(kZDRMeshContextClass);
        // The ID in the archive stands for another one in this library, so it has to be translated
        // before the lookup.
        int64_t entryID = ZDRLibraryGetRemappedID(library, archivedID, type);
        auto mesh = HBCast<ZDRMesh>(ZDRLibraryGetEntry(library, type, entryID));
        if (!mesh)
            return ZDRFailAsMalformed(error, "Could not remap the ID for mesh %d", archivedID);
        // The archive names meshes, but a target is a geometry, so each mesh gets a new one around
        // it.
        auto target = ZDRGeometryCreate();
        ZDRGeometrySetMesh(target, mesh);
        targets->append(target);
    }
    // Weights of its own, which animations can change. They are reached through the entry, too.
    auto data = list->get<HBData>("weightsData"_hb);
    // Whole floats count, so 10 bytes give 2 weights. Without data the list is empty.
    std::vector<float> known(data ? size_t(data->length()) / 4 : 0);
    if (!known.empty())
        std::memcpy(known.data(), data->bytes(), known.size() * 4);
    morph->targets = targets;
    int64_t archivedID = 0, count = targets->count();
    // Weights beyond the number of targets are dropped here.
    auto weights = createWeights(count, known);
    if (HBNumberGet(list->get("weightsID"_hb), &archivedID)) {
        uint32_t type = HBClassGetTypeID(kZDRGenericSourceContextClass);
        int64_t entryID = ZDRLibraryGetRemappedID(library, archivedID, type);
        // The entry itself doesn't become the source. It passes on what it has as an entity, and
        // the morph keeps the source made above.
        if (auto entry = HBCast<ZDRGenericSource>(ZDRLibraryGetEntry(library, type, entryID)))
            ZDREntityCopyTo(entry, weights);
    }
    // Raises changeCount, which also covers the targets that were set directly.
    ZDRMorphSetWeightsSource(morph, weights);
    return true;
}

static void fillLibrary(HBObject* object, ZDRLibrary* library, HBDictionary* options)
{
    auto morph = static_cast<ZDRMorph*>(object);
    if (morph->targets) {
        for (ZDRGeometry* target : HBEach<ZDRGeometry>(morph->targets)) {
            // copyPropertyList writes an ID for the mesh of each target, and
            // finalizeDeserialization fails on one that it can't find.
            if (!ZDRGeometryGetMesh(target))
                ZDRGeometrySetMesh(target, ZDRMeshCreate().get()); // readers want one for each
            ZDRLibraryAddEntry(library, target);
            ZDRFillLibraryForSerialization(target, library, options);
        }
    }
    // Creates missing weights as copyPropertyList does, so that both speak of the same source.
    if (ZDRGenericSource* weights = ZDRMorphGetWeightsSource(morph))
        ZDRLibraryAddEntry(library, weights);
}

static constexpr ZDRProtocolWords protocols{
    .resolveModelPath = resolveModelPath,
    .searchByID = searchByID,
    .initWithPropertyList = initWithPropertyList,
    .copyPropertyList = copyPropertyList,
    .finalizeDeserialization = finalizeDeserialization,
    .fillLibraryForSerialization = fillLibrary,
};

// The finalize function has to be named here, or the block in the weights source would keep its
// pointer to the morph.
constinit HBClass kZDRMorphContextClass{
    .name = "ZDRMorph",
    .base = &kZDREntityContextClass,
    .create = HBCreateInstance<ZDRMorph>,
    .finalize = finalize,
    .copyDescription = copyDescription,
    .protocols = &protocols,
};

uint32_t ZDRMorphGetTypeID()
{
    return ZDRTypeRegister(kZDRMorphContextClass);
}

HBRef<ZDRMorph> ZDRMorphCreate()
{
    return HBCreate<ZDRMorph>();
}

HBRef<ZDRMorph> ZDRMorphCreateCopy(ZDRMorph* morph)
{
    auto copy = ZDRMorphCreate();
    // Set directly: nothing can have used the copy yet, so there is no change to tell of.
    copy->calculationMode = morph->calculationMode;
    copy->morphNormals = morph->morphNormals;
    if (morph->targets) {
        // The copy gets an array of its own, so adding or removing targets in one doesn't affect
        // the other.
        copy->targets = HBArrayCreateMutableCopy(morph->targets);
        // Weights of its own as well, which begin with the model values rather than those of a
        // running animation.
        auto weights = createWeights(morph->targets->count(), modelWeightsOf(morph));
        ZDRMorphSetWeightsSource(copy, weights);
        if (morph->weights) // animations find them by it
            ZDREntitySetID(copy->weights, ZDREntityGetID(morph->weights));
    }
    ZDREntityCopyTo(morph, copy);
    return copy;
}
