// The archive forms of keyframes: typed arrays with their data, or before version 0.12 a run of
// records or a list of times and values.

#include "ZandorRuntime/Animation/ZDRKeyframeControllerInternal.h"
#include "ZandorRuntime/Core/ZDRGenericSource.h"
#include "ZandorRuntime/Foundation/ZDRArchiveData.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Foundation/ZDRPropertyList.h"
#include "ZandorRuntime/Foundation/ZDRUtils.h"

#include <cstring>

namespace {

// Ties one member of ZDRKeyframeSources to its two keys in the list: one for the description of
// the source, one for its bytes. The pointer to member lets the writer and the reader walk the
// same table, so they can't disagree about a key.
struct ArchivedSource {
    HBRef<ZDRGenericSource> ZDRKeyframeSources::*source;
    HBString* key;
    HBString* dataKey;
};

constexpr ArchivedSource kArchivedSources[] = {
    {&ZDRKeyframeSources::keyTimes, "keytimes"_hb, "keytimes-data"_hb},
    {&ZDRKeyframeSources::values, "values"_hb, "values-data"_hb},
    {&ZDRKeyframeSources::timingFunctions, "timingFunctions"_hb, "timingFunctions-data"_hb},
    {&ZDRKeyframeSources::interpolationModes, "interpolationModes"_hb,
        "interpolationModes-data"_hb},
    {&ZDRKeyframeSources::tensionValues, "tensionValues"_hb, "tensionValues-data"_hb},
    {&ZDRKeyframeSources::continuityValues, "continuityValues"_hb, "continuityValues-data"_hb},
    {&ZDRKeyframeSources::biasValues, "biasValues"_hb, "biasValues-data"_hb},
    {&ZDRKeyframeSources::inTangents, "inTangents"_hb, "inTangents-data"_hb},
    {&ZDRKeyframeSources::outTangents, "outTangents"_hb, "outTangents-data"_hb},
};

} // namespace

// Writes each source as a description and a separate block of serialized values. A null source
// leaves no key at all, and readSources relies on that to bring it back as null.
HBRef<HBObject> ZDRKeyframeControllerCopyPropertyList(
    HBObject* object, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>* error)
{
    const ZDRKeyframeSources& sources = static_cast<ZDRKeyframeController*>(object)->sources;
    auto list = HBMutableDictionaryCreate();
    // This text picks the reader: ZDRKeyframeControllerInitWithPropertyList takes versions above
    // 0.11 for typed arrays and the rest for records or lists.
    list->set("keyframeVersion"_hb, "0.12"_hb);
    list->set("interpolationMode"_hb, HBNumberCreate(int32_t(sources.defaultInterpolationMode)));
    list->set("calculationMode"_hb, HBNumberCreate(int32_t(sources.calculationMode)));
    for (const ArchivedSource& archived : kArchivedSources) {
        HBRef<ZDRGenericSource> source = sources.*archived.source;
        if (!source)
            continue;
        // The copy replaces only the local reference. The controller keeps its own source, which
        // other animations may share.
        if (!source->data) // it reads that of another one
            source = ZDRGenericSourceCreateDeepCopy(source);
        auto accessors = HBArrayCreate({source->accessor.get()});
        list->set(archived.key, ZDRCopyPropertyList(source, library, options, error));
        list->set(
            archived.dataKey, ZDRGenericSourceCreateSerializedDataWithAccessors(source, accessors));
    }
    return list;
}

// The typed arrays

static HBRef<ZDRGenericSource> readSource(const HBDictionary* list, const ArchivedSource& archived,
    HBDictionary* options, HBRef<HBError>* error)
{
    // Returns a source in every case, even when its description or data can't be read.
    // ZDRKeyframeControllerInitWithPropertyList checks afterwards whether the whole set fits
    // together.
    auto source = ZDRGenericSourceCreateEmpty();
    if (!ZDRInitWithPropertyList(source, list->get(archived.key), options, error))
        return source;
    auto data = list->get<HBData>(archived.dataKey);
    if (!data || !source->accessor)
        return source;
    auto accessors = HBArrayCreate({source->accessor.get()});
    auto values = ZDRGenericSourceCreateDeserializedDataWithAccessors(source, data, accessors);
    if (!values) {
        ZDRLogErr("failed to deserialize animation data");
        return source;
    }
    // The data has been read with the accessor as it was archived, so the accessor is converted
    // only after that.
    ZDRSourceAccessorsConvertToCurrentPlatform(accessors);
    ZDRGenericSourceSetData(source, values);
    return source;
}

static ZDRKeyframeSources readSources(
    const HBDictionary* list, HBDictionary* options, HBRef<HBError>* error)
{
    ZDRKeyframeSources sources;
    for (const ArchivedSource& archived : kArchivedSources) {
        if (list->contains(archived.key))
            sources.*archived.source = readSource(list, archived, options, error);
    }
    // A missing number leaves the defaults of ZDRKeyframeSources, linear and normal.
    int32_t number;
    if (HBNumberGet(list->get("interpolationMode"_hb), &number))
        sources.defaultInterpolationMode = ZDRKeyframeInterpolationMode(number);
    if (HBNumberGet(list->get("calculationMode"_hb), &number))
        sources.calculationMode = ZDRKeyframeCalculationMode(number);
    return sources;
}

// Records and lists

namespace {

// The keys as they are found, packed.
struct FlatKeys {
    // Must be set before the first add, which takes the size of a value from it. Three keys of
    // type double make 3 times and 24 bytes of values.
    ZDRBaseType type;
    std::vector<double> times;
    std::vector<uint8_t> values;

    void add(double time, const void* value)
    {
        auto bytes = static_cast<const uint8_t*>(value);
        times.push_back(time);
        values.insert(values.end(), bytes, bytes + ZDRSizeOfBaseType(type));
    }
};

} // namespace

static ZDRBaseType readFlatType(const HBDictionary* list, double version)
{
    int32_t type = 0;
    HBNumberGet(list->get("keyframeType"_hb), &type);
    if (version < 0.05) { // the numbers that the types had then
        static constexpr int32_t kTypes[] = {0, 1, 2, kZDRBaseTypeVector2, kZDRBaseTypeVector3,
            kZDRBaseTypeVector4, kZDRBaseTypeBool, kZDRBaseTypeChar, kZDRBaseTypePtr};
        // The cast turns negative numbers into large ones, so one comparison covers both ends. In
        // such an old list a 3 becomes kZDRBaseTypeVector2; numbers past the table stay as they
        // are.
        if (uint32_t(type) < std::size(kTypes))
            type = kTypes[type];
    }
    // A number that doesn't fit into 16 bits would otherwise turn into some other type: 70000
    // would be cut to 4464.
    return type == int16_t(type) ? ZDRBaseType(type) : kZDRBaseTypeNone;
}

// Each record is a time of 8 bytes and a value in its archived size, as the writing machine had
// them in memory.
static void readRecords(const HBData* data, FlatKeys* keys)
{
    // The archived size, which is smaller than the size in memory for types whose floats became
    // doubles.
    int64_t size = ZDRSizeOfBaseType_32(keys->type);
    if (!size)
        return;
    bool areFloats = ZDRBaseTypeRequires32to64Conversion(keys->type);
    const uint8_t* record = data->bytes();
    // Counts whole records only. Values of 8 archived bytes make records of 16, so 40 bytes of
    // data give two keys and the last 8 bytes are left out.
    for (int64_t i = 0; i < data->length() / (size + 8); i++, record += size + 8) {
        double time, numbers[16];
        float floats[16];
        // Copied, since a record needn't start at an address that suits a double: with values of 4
        // bytes the second one starts at byte 12.
        std::memcpy(&time, record, 8);
        if (areFloats) {
            std::memcpy(floats, record + 8, size_t(size));
            // Widens each float, so 16 archived bytes become 4 doubles, or 32 bytes. The buffers
            // have room for the 16 numbers of a matrix.
            ZDRConvertFloatToDouble(floats, numbers, size / 4);
        }
        keys->add(time, areFloats ? reinterpret_cast<const uint8_t*>(numbers) : record + 8);
    }
}

template <class T> static bool readNumber(const HBObject* object, void* value)
{
    return HBNumberGet(object, static_cast<T*>(value));
}

// Writes one value in its memory layout and returns false when the object is of the wrong kind.
// The caller provides room for the largest type, a matrix of 16 doubles.
static bool readValue(ZDRBaseType type, HBObject* object, void* value)
{
    int16_t byte;
    switch (type) {
    case kZDRBaseTypeFloat:
        return readNumber<float>(object, value);
    case kZDRBaseTypeInt:
        return readNumber<int32_t>(object, value);
    case kZDRBaseTypeDouble:
        return readNumber<double>(object, value);
    // Both kinds are read through 16 bits and then cut to a byte, so 200 and -56 store the same
    // bits. The result only asks whether the object is a number; one that can't be had as 16 bits
    // is stored as 0 and accepted.
    case kZDRBaseTypeChar:
    case kZDRBaseTypeUChar:
        *static_cast<uint8_t*>(value) = HBNumberGet(object, &byte) ? uint8_t(byte) : 0;
        return HBCast<HBNumber>(object);
    case kZDRBaseTypeBool:
        *static_cast<uint8_t*>(value) = HBIsTrue(object);
        return HBCast<HBBoolean>(object);
    case kZDRBaseTypeVector2:
    case kZDRBaseTypeVector3:
    case kZDRBaseTypeVector4:
    case kZDRBaseTypeMatrix4x4:
        return HBCast<HBArray>(object)
            && ZDRInitZDRFloatArrayWithPropertyList(
                object, static_cast<double*>(value), ZDRBaseTypeGetComponentCount(type), nullptr);
    // Colors are four floats in memory, while vectors and matrices are made of doubles, hence the
    // other reader.
    case kZDRBaseTypeColor4:
        return HBCast<HBArray>(object)
            && ZDRInitFloatArrayWithPropertyList(object, static_cast<float*>(value), 4, nullptr);
    default:
        ZDRLogErr("_ZDRKeyframeControllerCreateKeyframeArray unknown key type");
        return false;
    }
}

// Times and values by turns. One value that can't be read makes all of them useless.
static void readPairs(const HBArray* pairs, FlatKeys* keys)
{
    // A last entry without a partner is left out: 5 entries make two pairs.
    for (int64_t i = 0; i + 1 < pairs->count(); i += 2) {
        double time;
        if (!HBNumberGet(pairs->at(i), &time)) {
            ZDRLogErr("_ZDRKeyframeControllerFlattenKeyframeData unexpected value");
            // A time that can't be read costs only its own pair, unlike a value.
            continue;
        }
        double value[16] = {};
        if (!readValue(keys->type, pairs->at(i + 1), value)) {
            *keys = {keys->type, {}, {}};
            return;
        }
        keys->add(time, value);
    }
}

static HBRef<ZDRGenericSource> createSource(ZDRBaseType type, int64_t count, const void* values)
{
    auto source = ZDRKeyframeSourceCreate(type, 1, count);
    // The new source holds its values in one run, so a single copy from the first one fills it.
    // The length comes from the accessor, and `values` must hold that many bytes.
    void* bytes = ZDRSourceAccessorGetMutableValuePtrAtIndex(source->accessor, 0);
    std::memcpy(bytes, values, size_t(ZDRSourceAccessorGetLength(source->accessor)));
    return source;
}

static ZDRKeyframeSources readFlatKeys(const HBDictionary* list, double version)
{
    // Records under "data" take precedence over a list under "keyframes".
    FlatKeys keys{readFlatType(list, version), {}, {}};
    if (keys.type == kZDRBaseTypePtr)
        ZDRLogErr("keyframes that are addresses are ignored");
    else if (auto data = list->get<HBData>("data"_hb))
        readRecords(data, &keys);
    else if (auto pairs = list->get<HBArray>("keyframes"_hb))
        readPairs(pairs, &keys);

    ZDRKeyframeSources sources;
    // Without keys both sources stay null instead of becoming arrays of length 0.
    if (!keys.times.empty()) {
        auto count = int64_t(keys.times.size());
        sources.keyTimes = createSource(kZDRBaseTypeDouble, count, keys.times.data());
        sources.values = createSource(keys.type, count, keys.values.data());
    }
    return sources;
}

// Returns true for unusable input too: a value that isn't a dictionary leaves the controller as it
// was, and sources that don't fit together leave it without keys.
bool ZDRKeyframeControllerInitWithPropertyList(
    HBObject* object, HBObject* value, HBDictionary* options, HBRef<HBError>* error)
{
    auto list = HBCast<HBDictionary>(value);
    if (!list)
        return true;
    auto versionText = list->get<HBString>("keyframeVersion"_hb);
    // A list without a version counts as 0.04, which is below both limits: it is read as records
    // or pairs, with the old type numbers.
    double version = versionText ? ZDRParseVersionNumber(versionText) : 0.04;
    auto sources = version > 0.11 ? readSources(list, options, error) : readFlatKeys(list, version);
    if (!ZDRKeyframeSourcesAreConsistent(sources)) {
        ZDRLogErr("archived keyframes that don't fit together are ignored");
        sources = {};
    }
    auto controller = static_cast<ZDRKeyframeController*>(object);
    // The reading above needs no lock. The swap leaves the former sources in the local variable,
    // which is destroyed after the lock, so they are released outside the mutex.
    std::lock_guard lock(controller->mutex);
    ZDRKeyframeControllerOutdate(controller);
    std::swap(controller->sources, sources);
    return true;
}
