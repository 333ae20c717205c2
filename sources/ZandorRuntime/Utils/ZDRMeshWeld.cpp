/*
 * Merges vertices whose values agree byte for byte and renumbers the elements to match. The values
 * of a vertex from all streams are put side by side as a record, and a hash table gives equal
 * records one number. New sources are then built from the distinct records. Numbers follow the
 * first appearance: vertices A, B, A, C become 0, 1, 0, 2, and the way back is 0, 1, 3.
 */
#include "ZandorRuntime/Utils/ZDRMeshWeld.h"

#include "ZandorRuntime/Core/ZDRIndexReader.h"
#include "ZandorRuntime/Core/ZDRVertexReader.h"

#include <cstring>

namespace {

// One source as bytes.
struct Stream {
    // Held because the pointer to the values leads into its data.
    HBRef<ZDRMeshSource> source;
    int64_t inputSet;
    const uint8_t* values;
    int64_t stride, length;
};

// The values of a vertex in all sources side by side, and the vertices found so far.
class Records {
public:
    explicit Records(std::span<const Stream> streams);

    uint32_t findOrAdd(int64_t vertex); // its new number
    HBRef<ZDRMeshSource> createSource(size_t stream) const;

    std::vector<uint32_t> firstVertices; // by new number

private:
    uint64_t load(int64_t vertex); // into `current`, giving its hash
    void grow();

    // Not a copy: the streams must outlive this object.
    std::span<const Stream> streams;
    size_t length = 0; // of a record, a multiple of 8
    std::vector<uint8_t> records;
    std::vector<uint8_t> current;
    std::vector<uint32_t> hashes; // by new number
    std::vector<uint32_t> places; // open addressing: new number + 1, or 0
};

} // namespace

Records::Records(std::span<const Stream> streams)
    : streams(streams)
    , places(1024)
{
    for (const Stream& stream : streams)
        length += size_t(stream.length);
    // Rounded up for hashing in words of 8 bytes: 20 becomes 24. The added bytes stay zero, so
    // they never make two records differ.
    length = (length + 7) / 8 * 8;
    current.resize(length);
}

uint64_t Records::load(int64_t vertex)
{
    uint8_t* to = current.data();
    for (const Stream& stream : streams) {
        // Raw bytes are taken, so 0.0 and -0.0 count as different.
        std::memcpy(to, stream.values + vertex * stream.stride, size_t(stream.length));
        to += stream.length;
    }
    uint64_t hash = 0;
    for (size_t i = 0; i < length; i += 8) {
        uint64_t word;
        std::memcpy(&word, &current[i], 8);
        hash = (hash ^ word) * 0x9E3779B97F4A7C15;
        // Brings the high bits down, since the caller keeps only the low 32.
        hash ^= hash >> 32;
    }
    return hash;
}

// Doubling keeps the number of places a power of two, as the masks need. The records are known to
// differ, so each just takes the next free place, and the stored hashes spare reading them again.
void Records::grow()
{
    std::vector<uint32_t> larger(places.size() * 2);
    for (uint32_t number = 0; number < hashes.size(); number++) {
        size_t place = hashes[number] & (larger.size() - 1);
        while (larger[place])
            place = (place + 1) & (larger.size() - 1);
        larger[place] = number + 1;
    }
    places.swap(larger);
}

uint32_t Records::findOrAdd(int64_t vertex)
{
    auto hash = uint32_t(load(vertex));
    size_t place = hash & (places.size() - 1);
    // At least half of the places are free, so the search comes to an end.
    for (; places[place]; place = (place + 1) & (places.size() - 1)) {
        uint32_t number = places[place] - 1;
        if (hashes[number] == hash
            && !std::memcmp(&records[number * length], current.data(), length))
            return number;
    }
    auto number = uint32_t(hashes.size());
    places[place] = number + 1;
    hashes.push_back(hash);
    firstVertices.push_back(uint32_t(vertex));
    records.insert(records.end(), current.begin(), current.end());
    // The 513th record makes 1026, more than the first 1024 places, and doubles the table.
    if (hashes.size() * 2 > places.size())
        grow();
    return number;
}

HBRef<ZDRMeshSource> Records::createSource(size_t index) const
{
    const Stream& stream = streams[index];
    size_t offset = 0;
    // Lengths of 12, 12 and 8 put the third stream at byte 24 of each record.
    for (size_t i = 0; i < index; i++)
        offset += size_t(streams[i].length);
    const ZDRSourceAccessor* from = stream.source->accessor;
    auto accessor = ZDRSourceAccessorCreate(
        from->baseType, from->componentsCountPerValue, int64_t(hashes.size()), 0, 0);
    auto data = HBMutableDataCreate(ZDRSourceAccessorGetLength(accessor));
    if (!data)
        return nullptr;
    for (size_t i = 0; i < hashes.size(); i++)
        std::memcpy(data->mutableBytes() + int64_t(i) * stream.length,
            &records[i * length + offset], size_t(stream.length));
    return ZDRMeshSourceCreateWithData(accessor, data, stream.source->semantic);
}

// A source with a value for every vertex: what it lacks reads as nothing, or white.
static HBRef<ZDRMeshSource> createWholeSource(ZDRMeshSource* source, int64_t count)
{
    if (ZDRVertexReader(source).count() >= count)
        return source;
    const ZDRSourceAccessor* from = source->accessor;
    auto accessor =
        ZDRSourceAccessorCreate(from->baseType, from->componentsCountPerValue, count, 0, 0);
    auto data = HBMutableDataCreate(ZDRSourceAccessorGetLength(accessor));
    if (!data)
        return nullptr;
    auto whole = ZDRMeshSourceCreateWithData(accessor, data, source->semantic);
    ZDRVertexReader reader(source);
    ZDRVertexWriter writer(whole);
    std::vector<double> numbers(size_t(from->componentsCountPerValue));
    // Goes through numbers instead of copying bytes, so that the reader can supply the values past
    // the source's end.
    for (int64_t i = 0; i < count; i++) {
        reader.read(i, numbers.data(), int(numbers.size()));
        writer.write(i, numbers.data(), int64_t(numbers.size()));
    }
    return whole;
}

static void renumber(ZDRMesh* mesh, std::span<const uint32_t> newFromOld)
{
    for (int64_t i = 0; i < ZDRMeshGetElementsCount(mesh); i++) {
        ZDRMeshElement* element = ZDRMeshGetElementAtIndex(mesh, i);
        ZDRIndexReader reader(element, int64_t(newFromOld.size()));
        std::vector<uint32_t> indexes(size_t(reader.indexCount()));
        for (size_t k = 0; k < indexes.size(); k++) {
            uint32_t old = reader[int64_t(k)];
            // An index outside the vertices has no new number and stays as it is.
            indexes[k] = reader.hasVertex(old) ? newFromOld[old] : old;
        }
        auto copy = ZDRMeshElementCreateCopy(element);
        // The old index length is enough: numbers are given in order of first appearance, so a new
        // one is never greater than the old.
        auto data = ZDRIndexDataCreate(indexes, reader.indexLength());
        ZDRMeshElementSetIndexes(copy, data, reader.indexLength());
        ZDRMeshReplaceElementAtIndex(mesh, copy, i);
    }
}

static std::vector<Stream> listStreams(const ZDRMesh* mesh, int64_t count)
{
    std::vector<Stream> streams;
    auto sources = ZDRMeshCopyAllSources(mesh);
    for (ZDRMeshSource* source : HBEach<ZDRMeshSource>(sources)) {
        auto whole = source->accessor ? createWholeSource(source, count) : nullptr;
        if (!whole)
            continue;
        const ZDRSourceAccessor* accessor = whole->accessor;
        // The mesh knows the original source, not a lengthened copy, so the input set is looked up
        // with the original.
        streams.push_back({whole, ZDRMeshGetInputSetForSource(mesh, source),
            ZDRMeshSourceGetData(whole)->bytes() + accessor->offset, accessor->stride,
            ZDRSourceAccessorGetPlatformValueLength(accessor)});
    }
    return streams;
}

ZDRMeshWeldMaps ZDRMeshWeldVertices(ZDRMesh* mesh)
{
    int64_t count = ZDRVertexReader(ZDRMeshGetVertices(mesh)).count();
    if (!count)
        return {};
    auto streams = listStreams(mesh, count);
    Records records(streams);
    ZDRMeshWeldMaps maps;
    maps.newFromOld.resize(size_t(count));
    for (int64_t i = 0; i < count; i++)
        maps.newFromOld[size_t(i)] = records.findOrAdd(i);
    maps.oldFromNew = records.firstVertices;

    // All new sources are made before the mesh is touched, so a failure here returns empty maps
    // and leaves the mesh as it was.
    std::vector<HBRef<ZDRMeshSource>> welded;
    for (size_t i = 0; i < streams.size(); i++) {
        welded.push_back(records.createSource(i));
        if (!welded.back())
            return {};
    }
    for (size_t i = 0; i < streams.size(); i++)
        ZDRMeshSetSourceWithInputSet(mesh, welded[i], streams[i].inputSet);
    // Until this is done the elements hold old numbers, which may lie beyond the end of the
    // shorter sources.
    renumber(mesh, maps.newFromOld);
    return maps;
}
