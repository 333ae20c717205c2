// Wavefront documents: one statement in each line, the first word of which says what it is.

#include "Host/Base/HBTable.h"
#include "ZandorIO/Core/ZDRIOImport.h"
#include "ZandorIO/Core/ZDRIOPolygon.h"
#include "ZandorIO/Core/ZDRIOURLLoading.h"
#include "ZandorIO/Obj/ZDRIOObjMaterialsInternal.h"
#include "ZandorIO/Obj/ZDRIOObjStatementsInternal.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRIndexReader.h"
#include "ZandorRuntime/Core/ZDRMeshUtils.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Foundation/ZDRError.h"

#include <algorithm>

namespace {

// Stands for "no normal" in a corner and for the end of a chain of vertices. indexFrom() and
// canBeNumbered() keep real numbers below it.
constexpr uint32_t kNone = ~0u;

// Indexes from 0 on. A corner that names no coordinate uses the first one; only a missing normal
// is marked, since that one can be made from the face.
struct Corner {
    uint32_t position = 0, coordinate = 0, normal = kNone;
    bool operator==(const Corner&) const = default;
};

struct CornersByValue {
    static size_t hash(const Corner& corner)
    {
        return HBByValue::mix(uint64_t(corner.coordinate) << 32 | corner.normal) + corner.position;
    }
    static bool equal(const Corner& a, const Corner& b) { return a == b; }
};

// Each combination that corners have is one vertex.
class Vertices {
public:
    // Has to be called before find(), which looks up the chain by the corner's position without a
    // check.
    void setPositionCount(size_t count) { chains.assign(count, kNone); }
    uint32_t find(const Corner& corner);

    // The `next` of a vertex is the older one at the same position, or kNone.
    struct Vertex {
        Corner corner;
        uint32_t next;
    };
    // The place in here is the vertex's number, both in the indexes of the triangles and in the
    // data of the sources.
    std::vector<Vertex> all;

private:
    // Those of one position, the last one first. Neighbours in a mesh lie near each other here,
    // which a table doesn't do; it has those that a long chain leaves out.
    static constexpr int kMaximumChainLength = 16;
    std::vector<uint32_t> chains;
    HBTable<Corner, uint32_t, CornersByValue> others;
};

// Gives the number of the vertex that equals the corner, and makes one if there is none. It walks
// the chain of the corner's position first and asks the table only when that chain is full.
uint32_t Vertices::find(const Corner& corner)
{
    uint32_t& chain = chains[corner.position];
    int length = 0;
    for (uint32_t i = chain; i != kNone; i = all[i].next, length++) {
        if (all[i].corner == corner)
            return i;
    }
    auto vertex = uint32_t(all.size());
    if (length < kMaximumChainLength) {
        // The new vertex becomes the head and the former head its `next`: after vertices 3 and 9
        // at one position, the chain reads 9, 3. The number was taken before the vertex was added,
        // so it is the right place in `all`.
        all.push_back({corner, std::exchange(chain, vertex)});
        return vertex;
    }
    // Nothing is put into the table before the chain has its 16 vertices, so shorter chains
    // needn't ask it.
    if (const uint32_t* known = others.find(corner))
        return *known;
    others.set(corner, vertex);
    // The chain stays as it is, so no walk is ever longer than 16 steps. The vertex is found by
    // the table alone.
    all.push_back({corner, kNone});
    return vertex;
}

// The faces of one group that show one material.
struct Part {
    // The group is a number from `groups`, but the material is an index for ZDRIOObjMaterials.
    // Names that no library has all become 0 and so share one part in a group.
    size_t group, material;
    std::vector<uint32_t> indexes;
};

using Names = HBTable<std::string, size_t>; // each with its number

// Works in two passes. read() gathers the values and the corners of the faces as they are written;
// createScene() then completes the corners, cuts the faces into triangles and builds the mesh. The
// second may follow only when read() returned true, as it takes for granted that there are
// positions and that all numbers fit in 32 bits.
class Reader {
public:
    Reader(const HBURL* url, const HBDictionary* options)
        : materials(url, options)
    {
        // Number 0 in both tables belongs to the first run, for faces that come before any group
        // or material is named.
        groups.set("default", 0);
        usedMaterials.set("", 0); // before one is chosen
    }

    bool read(const HBData* data);
    HBRef<ZDRScene> createScene();

private:
    void readFace(ZDRIOObjStatements& text);
    bool canBeNumbered() const;

    // Then a corner has nothing else, and they are the vertices.
    bool usesPositions() const { return normals.empty() && coordinates.empty(); }
    ZDRVector3 positionOf(const Corner& corner) const;
    uint32_t addNormalOf(std::span<const Corner> face);
    void completeCorners(std::span<Corner> face);
    void addFace(std::span<Corner> face, std::vector<uint32_t>& indexes);
    Part& partFor(size_t group, size_t material);
    void createParts();
    HBRef<HBMutableArray> createSources() const;
    HBRef<ZDRGeometry> createGeometry() const;

    // Flat lists: three floats for a position or a normal, two for a coordinate.
    std::vector<float> positions, normals, coordinates;
    std::vector<Corner> corners;
    std::vector<uint32_t> faces; // how many corners each has
    struct Run {                 // of faces with the same names
        // Here the material is the number of its name in usedMaterials. It is looked up after the
        // whole document is read, so a library may be named after the faces that use it.
        size_t group, material, faceCount;
    };
    // There is one from the start, so that runs.back() is valid at the first statement.
    std::vector<Run> runs{{0, 0, 0}};
    Names groups, usedMaterials;
    std::string objectName;
    ZDRIOObjMaterials materials;

    size_t normalCount = 0; // of the document: faces without any add their own
    Vertices vertices;
    std::vector<Part> parts;
    // Places in `parts` as they are before createParts() sorts it. partFor() must not be called
    // after that.
    HBTable<uint64_t, size_t> partNumbers; // by group and material
    // The corners and triangles of one face at a time; they are members so that their memory
    // serves the next face too.
    std::vector<ZDRVector3> places;
    std::vector<uint32_t> triangles;
};

size_t numberOf(Names& names, std::string_view name)
{
    if (const size_t* known = names.find(name))
        return *known;
    size_t number = names.size();
    names.set(std::string(name), number);
    return number;
}

} // namespace

// The document

bool Reader::read(const HBData* data)
{
    ZDRIOObjStatements text(data);
    for (auto word = text.next(); !word.empty(); word = text.next()) {
        // A new run takes over both names, and a statement then changes one of them: a new group
        // keeps the material, a new material keeps the group.
        Run run{runs.back().group, runs.back().material, 0};
        if (word[0] == 'v') {
            float numbers[3] = {};
            // Numbers that are missing stay 0, so "v 1 2" is the position 1, 2, 0.
            ZDRIOObjReadNumbers(text, numbers);
            if (word == "v") {
                positions.insert(positions.end(), numbers, numbers + 3);
            } else if (word[1] == 'n') {
                normals.insert(normals.end(), numbers, numbers + 3);
            } else if (word[1] == 't') {
                // Images count from the top here, the document from the bottom: 0.25 becomes 0.75.
                coordinates.insert(coordinates.end(), {numbers[0], 1 - numbers[1]});
            } else {
                HBPrint("_readOBJ_firstPass(): Unknown token \"%s\".\n", std::string(word));
                // Other words with a "v" make the whole document fail, unlike unknown words with
                // other first letters, which are passed over.
                return false;
            }
        } else if (word[0] == 'f') {
            readFace(text);
        } else if (word[0] == 'g') {
            run.group = numberOf(groups, text.readRest());
            runs.push_back(run);
        } else if (word[0] == 'o') {
            objectName = text.readRest();
        } else if (word == "mg" || word == "maplib" || word == "usemap") {
            // These are caught before the tests of the first letter below, which would take
            // "maplib" for a material library and "usemap" for a material.
            continue; // smoothing and pictures for the renderers of old
        } else if (word[0] == 'm') {
            materials.readLibraries(ZDRIOObjWithoutBlanks(text.readRest()));
        } else if (word[0] == 'u') {
            run.material = numberOf(usedMaterials, ZDRIOObjWithoutBlanks(text.readRest()));
            runs.push_back(run);
        }
    }
    return !positions.empty() && canBeNumbered();
}

bool Reader::canBeNumbered() const
{
    // These are upper bounds. There can't be more vertices than corners, and each face adds one
    // normal at most. All numbers made later thus stay below kNone.
    return std::max({positions.size(), corners.size(), normals.size() + faces.size()}) < kNone;
}

// From 1 on, or back from the last one so far. The number that is read last decides what is too
// large.
static uint32_t indexFrom(int64_t number, size_t valueCount, size_t length)
{
    // With 30 floats of positions there are 10: the number 1 gives index 0, and -1 gives 10 - 1 =
    // 9. Numbers from the end count from what has been read so far, so they have to be resolved
    // while reading.
    int64_t index = number < 0 ? int64_t(valueCount / length) + number : number - 1;
    // The number 0 would give -1 and becomes the first value. One that is too large stops short of
    // kNone, which would mean that there is none; completeCorners() later lowers it to the last
    // value.
    return uint32_t(std::clamp<int64_t>(index, 0, kNone - 1));
}

// Adds the corners of one face. Each is "position", "position/coordinate", "position//normal" or
// all three.
void Reader::readFace(ZDRIOObjStatements& text)
{
    size_t first = corners.size();
    for (int64_t number; text.readNumber(&number);) {
        Corner corner;
        corner.position = indexFrom(number, positions.size(), 3);
        if (text.skip('/')) {
            // No blanks may come before this number, since after a blank the next corner begins.
            // In "7//5" it fails at the second slash, and the coordinate stays 0.
            if (text.readNumberHere(&number))
                corner.coordinate = indexFrom(number, coordinates.size(), 2);
            if (text.skip('/') && text.readNumberHere(&number))
                corner.normal = indexFrom(number, normals.size(), 3);
        }
        corners.push_back(corner);
    }
    size_t count = corners.size() - first;
    // What has no area is taken back. The counts in `faces` must add up to the size of `corners`,
    // because createParts() cuts the list by them.
    if (count < 3)
        return corners.resize(first);
    faces.push_back(uint32_t(count));
    runs.back().faceCount++;
}

// Triangles

ZDRVector3 Reader::positionOf(const Corner& corner) const
{
    const float* p = &positions[size_t(corner.position) * 3];
    return {double(p[0]), double(p[1]), double(p[2])};
}

// That of all its triangles together: where an outline turns inwards, one alone can look back.
uint32_t Reader::addNormalOf(std::span<const Corner> face)
{
    ZDRVector3 normal, part, origin = positionOf(face[0]);
    // A fan from the first corner: four corners give the triangles 0, 1, 2 and 0, 2, 3. Cross
    // products are as long as their triangle is large, so large ones weigh more in the sum.
    for (size_t i = 1; i + 1 < face.size(); i++) {
        ZDRVector3CrossProduct(
            positionOf(face[i]) - origin, positionOf(face[i + 1]) - origin, &part);
        normal = normal + part;
    }
    ZDRVector3Normalize(&normal);
    normals.insert(normals.end(), {float(normal.x), float(normal.y), float(normal.z)});
    return uint32_t(normals.size() / 3 - 1);
}

// Brings the indexes into the range of what the document has, and gives the face a normal of its
// own where one is needed.
void Reader::completeCorners(std::span<Corner> face)
{
    // For an empty list this is 0; a plain count - 1 would wrap around to the largest number.
    auto last = [](size_t count) { return uint32_t(std::max<size_t>(count, 1) - 1); };
    uint32_t lastPosition = last(positions.size() / 3);
    uint32_t lastCoordinate = last(coordinates.size() / 2), lastNormal = last(normalCount);
    bool lacksNormal = false;
    for (Corner& corner : face) {
        corner.position = std::min(corner.position, lastPosition);
        corner.coordinate = std::min(corner.coordinate, lastCoordinate);
        // Has to be noted before the limit below turns kNone into a valid index.
        lacksNormal |= corner.normal == kNone;
        corner.normal = std::min(corner.normal, lastNormal);
    }
    // If the document has no normals, all corners now have 0 here, so normals don't split any
    // vertices, and createSources() leaves that source out.
    if (!lacksNormal || !normalCount)
        return;
    // One corner without a normal is enough: the whole face becomes flat, and normals that its
    // other corners had are replaced.
    uint32_t normal = addNormalOf(face);
    for (Corner& corner : face)
        corner.normal = normal;
}

void Reader::addFace(std::span<Corner> face, std::vector<uint32_t>& indexes)
{
    // Comes first, because positionOf() reads at the corner's index without a check.
    completeCorners(face);
    places.clear();
    triangles.clear();
    for (const Corner& corner : face)
        places.push_back(positionOf(corner));
    ZDRIOPolygonTriangulate(places, {}, triangles);
    // The triangles refer to places in the face. Without normals and coordinates the position's
    // index is already the vertex number and nothing has to be merged. That choice can't change
    // between faces, as normals are added only when the document has some.
    for (uint32_t i : triangles)
        indexes.push_back(usesPositions() ? face[i].position : vertices.find(face[i]));
}

// The part returned is valid until the next call, which may move the list.
Part& Reader::partFor(size_t group, size_t material)
{
    // Group 2 and material 3 give 2 * 2^32 + 3, so no two pairs share a key.
    uint64_t key = uint64_t(group) << 32 | material;
    if (const size_t* number = partNumbers.find(key))
        return parts[*number];
    partNumbers.set(key, parts.size());
    return parts.emplace_back(Part{group, material, {}});
}

void Reader::createParts()
{
    std::vector<size_t> found;
    // `found` is read by the number of the name, so this counts on the table giving its names in
    // the order they were added. Number 0 is no real name and would only cause a warning.
    for (auto [name, number] : usedMaterials)
        found.push_back(number ? materials.find(name) : 0);
    // Both counts must be set before the first addFace(): the first tells the document's normals
    // from the added ones, the second makes room for the chains.
    normalCount = normals.size() / 3;
    vertices.setPositionCount(positions.size() / 3);
    std::span<Corner> rest = corners;
    auto face = faces.begin();
    for (const Run& run : runs) {
        // Such runs arise when a group and a material are named one after the other. They would
        // make elements without triangles.
        if (!run.faceCount)
            continue;
        Part& part = partFor(run.group, found[run.material]);
        for (size_t i = 0; i < run.faceCount; i++, ++face) {
            addFace(rest.first(*face), part.indexes);
            rest = rest.subspan(*face);
        }
    }
    // The group that was made last comes first.
    std::stable_sort(
        parts.begin(), parts.end(), [](const Part& a, const Part& b) { return a.group > b.group; });
}

// The scene

// The values of all vertices.
template <size_t length>
static HBRef<HBData> createData(
    const Vertices& vertices, uint32_t Corner::*index, const std::vector<float>& values)
{
    auto data = HBMutableDataCreate(int64_t(vertices.all.size() * length * sizeof(float)));
    if (!data)
        return nullptr;
    auto to = reinterpret_cast<float*>(data->mutableBytes());
    // Values are written in the order of `all`, which is what the indexes of the parts refer to.
    // One position is repeated for each vertex that uses it.
    for (const auto& vertex : vertices.all)
        to = std::copy_n(&values[vertex.corner.*index * length], length, to);
    return HBDataCreateTakingOver(data);
}

HBRef<HBMutableArray> Reader::createSources() const
{
    auto sources = HBMutableArrayCreate();
    auto add = [&](HBRef<HBData> data, ZDRMeshSourceSemantic semantic, int64_t length) {
        // 96 bytes of normals are 96 / 3 / 4 = 8. A source without values, or one that found no
        // memory, is left out.
        int64_t count = data ? data->length() / length / int64_t(sizeof(float)) : 0;
        if (count)
            sources->append(ZDRMeshSourceCreate(data, semantic, count, length, kHBNumberTypeFloat));
    };
    if (usesPositions()) {
        auto data = HBDataCreate(positions.data(), int64_t(positions.size() * sizeof(float)));
        add(data, kZDRMeshSemanticVertex, 3);
        return sources;
    }
    add(createData<3>(vertices, &Corner::position, positions), kZDRMeshSemanticVertex, 3);
    if (normalCount)
        add(createData<3>(vertices, &Corner::normal, normals), kZDRMeshSemanticNormal, 3);
    if (!coordinates.empty())
        add(createData<2>(vertices, &Corner::coordinate, coordinates), kZDRMeshSemanticTexcoord, 2);
    return sources;
}

HBRef<ZDRGeometry> Reader::createGeometry() const
{
    // Must be the same choice as in addFace() and createSources(), since the width of the indexes
    // depends on it.
    size_t count = usesPositions() ? positions.size() / 3 : vertices.all.size();
    uint32_t bytesPerIndex = ZDRBytesPerIndexForVertexCount(int64_t(count));
    std::vector<HBRef<HBString>> names;
    for (auto [name, number] : groups)
        names.push_back(ZDRIOObjCopyName(name));
    auto elements = HBMutableArrayCreate();
    for (const Part& part : parts) {
        auto element =
            ZDRMeshElementCreateWithIndexes(kZDRMeshElementTriangles, part.indexes, bytesPerIndex);
        ZDREntitySetName(element, names[part.group]);
        elements->append(element);
    }
    auto geometry =
        ZDRGeometryCreateWithMeshSourcesAndMeshElements(createSources().get(), elements);
    // One material for each element, in the same order, so that they belong together by their
    // place.
    for (const Part& part : parts)
        ZDRGeometryAppendMaterial(geometry, materials.create(part.material).get());
    return geometry;
}

HBRef<ZDRScene> Reader::createScene()
{
    // Has to come first: it makes the parts, the vertices and the added normals that
    // createGeometry() reads.
    createParts();
    auto scene = ZDRSceneCreate();
    auto root = ZDRNodeCreate(), node = ZDRNodeCreate();
    ZDRNodeSetGeometry(node, createGeometry().get());
    if (!objectName.empty())
        ZDRNodeSetName(node, ZDRIOObjCopyName(objectName).get());
    ZDRSceneSetRootNode(scene, root);
    ZDRNodeAddChildNode(root, node);
    return scene;
}

HBRef<ZDRScene> ZDRIO_OBJ_LoadScene(HBURL* url, HBData* given, ZDRLibrary*, HBDictionary* options,
    const ZDRSceneSourceStatusBlock& block, HBMutableDictionary*)
{
    HBRef<HBError> error;
    // Data that was handed over is preferred, and then the URL serves only to find libraries and
    // pictures.
    auto data = ZDRIOObjCreateText(
        given ? HBRef<HBData>(given) : ZDRCreateDataWithContentOfURL(url, &error));
    Reader reader(url, options);
    if (data && reader.read(data))
        return reader.createScene();
    // An error from loading is kept. Data that read() refuses, or text that can't be decoded,
    // counts as a malformed document.
    if (data || !error)
        error = ZDRSceneSourceCreateMalformedDocumentError(false);
    ZDRSceneSourceReportError(block, 1, error);
    return nullptr;
}
