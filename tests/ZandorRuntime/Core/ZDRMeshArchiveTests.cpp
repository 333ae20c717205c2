/*
 * Meshes go through property lists and back: write() turns them into a Document of plain lists, a
 * test may damage or extend these, and read() builds meshes from them again. Sources and meshes
 * stand apart in the document and are tied by entry ID. The accessor of a source names the source
 * that owns its block of data, and the bytes of that block lie in the list of a mesh, in a group
 * under the owner's ID. The last two suites change a written quad: damage to its positions,
 * indices or list of sources empties the mesh with an error, while damage to its normals costs
 * only the normals.
 */
#include "FinalizeFromLibrary.h"
#include "ZandorIO/ZDRLibrary.h"
#include "ZandorRuntime/Core/MeshFixtures.h"
#include "ZandorRuntime/Core/ZDRMeshUtils.h"
#include "ZandorRuntime/Foundation/ZDRError.h"

#include <thread>

// A document with some meshes, and what a reader makes of it.
namespace {

// Arrays count from 0, so source(0) is entry 1 and the group "2" belongs to source(1). The getters
// give pointers into the document itself, so what a test changes through them is what read() gets.
// They ask for mutable lists and therefore rely on makeChangeable() having copied each level.
struct Document {
    HBRef<HBMutableArray> sources = HBMutableArrayCreate(); // entry IDs count from 1
    HBRef<HBMutableArray> meshes = HBMutableArrayCreate();

    HBMutableDictionary* source(int64_t index) { return sources->at<HBMutableDictionary>(index); }
    HBMutableDictionary* mesh() { return meshes->at<HBMutableDictionary>(0); }
    HBMutableDictionary* element()
    {
        return mesh()->get<HBArray>("geometryElements"_hb)->at<HBMutableDictionary>(0);
    }
    // The owner is an entry ID written as text, since it serves as a dictionary key.
    HBMutableDictionary* group(HBString* owner)
    {
        return mesh()->get<HBDictionary>("primarySourcesInfo"_hb)->get<HBMutableDictionary>(owner);
    }
};

} // namespace

// A copy that the tests can change at any depth.
static HBRef<HBObject> makeChangeable(HBObject* list)
{
    // Copying only the outermost list would leave the nested ones shared and immutable, and the
    // casts to mutable types in Document need them mutable, so each element and value goes through
    // here again.
    if (auto array = HBCast<HBArray>(list)) {
        auto copy = HBMutableArrayCreate();
        for (HBObject* element : *array)
            copy->append(makeChangeable(element));
        return copy;
    }
    auto dictionary = HBCast<HBDictionary>(list);
    // Numbers, strings and data are not copied. The tests put a new object under the key instead
    // of changing such a value in place.
    if (!dictionary)
        return list;
    auto copy = HBMutableDictionaryCreate();
    for (auto [key, value] : *dictionary)
        copy->set(key, makeChangeable(value));
    return copy;
}

// The library must already be filled: references to other objects become entry IDs in it.
static HBRef<HBObject> copyList(HBObject* object, ZDRLibrary* library)
{
    auto list = ZDRCopyPropertyList(object, library, nullptr, nullptr);
    return makeChangeable(list);
}

static Document write(const std::vector<HBRef<ZDRMesh>>& meshes)
{
    Document document;
    // One library serves the whole document and takes in all meshes before the first list is
    // copied. The IDs are given out by then, also for a block whose owner came with a later mesh.
    auto library = ZDRLibraryCreate();
    for (const auto& mesh : meshes)
        ZDRFillLibraryForSerialization(mesh, library, nullptr);
    uint32_t type = HBClassGetTypeID(kZDRMeshSourceContextClass);
    // Entries are taken in the order of their IDs until there is none, which keeps entry n at
    // index n - 1. read() depends on this order to give the sources the same IDs again.
    for (int64_t i = 1; HBObject* source = ZDRLibraryGetEntry(library, type, i); i++)
        document.sources->append(copyList(source, library));
    for (const auto& mesh : meshes)
        document.meshes->append(copyList(mesh, library));
    return document;
}

// Gives one mesh for each mesh list, in the same order, even where reading it failed. A test can
// then look at what is left of a refused mesh. The error may be null if the caller does not want
// it.
static std::vector<HBRef<ZDRMesh>> read(const Document& document, HBRef<HBError>* error = nullptr)
{
    auto library = ZDRLibraryCreate();
    std::vector<HBRef<ZDRMeshSource>> sources;
    // First each source is made and added, and only then is any of them finalized. An accessor may
    // name an owner that comes later in the list, and a single loop would look for it before it is
    // in the library.
    for (HBObject* list : *document.sources) {
        sources.push_back(ZDRMeshSourceCreate());
        EXPECT_TRUE(ZDRInitWithPropertyList(sources.back(), list, nullptr, error));
        ZDRLibraryAddEntry(library, sources.back());
    }
    for (size_t i = 0; i < sources.size(); i++) {
        HBObject* list = document.sources->at(int64_t(i));
        EXPECT_TRUE(finalizeFromLibrary(sources[i], library, list, error));
    }
    std::vector<HBRef<ZDRMesh>> meshes;
    for (HBObject* list : *document.meshes) {
        meshes.push_back(ZDRMeshCreate());
        // The results are not expected to be true here, unlike those of the sources: the hostile
        // documents fail at this point, and their tests look at the error and the mesh.
        ZDRInitWithPropertyList(meshes.back(), list, nullptr, error);
        finalizeFromLibrary(meshes.back(), library, list, error);
    }
    // This waits until all meshes are finalized, because a source may find the data of its block
    // in the group of another mesh.
    for (const auto& mesh : meshes)
        ZDRMeshFinishDeserialization(mesh, error);
    return meshes;
}

// Positions take 3 floats and texture coordinates 2, so a vertex is 20 bytes long and the block of
// three vertices 60. The coordinates begin 12 bytes into each vertex. Both sources share the
// block, and the positions own it.
static HBRef<ZDRMesh> makeInterleavedTriangle()
{
    auto mesh = makeMesh({makeSource(kZDRMeshSemanticVertex, 3, {1, 0, 0, 0, 1, 0, 0, 0, 1}),
                             makeSource(kZDRMeshSemanticTexcoord, 2, {0, 0, 1, 0, 0, 1})},
        {makeElement(kZDRMeshElementTriangles, {0, 1, 2})});
    return ZDRMeshCreateCopyWithInterleavedSources(mesh);
}

TEST(ZDRMeshArchive, StoresASharedBlockOnce)
{
    auto mesh = makeInterleavedTriangle();
    auto document = write({mesh});
    auto data = document.group("1"_hb)->get<HBData>("data"_hb);
    // Two separate blocks would be 36 and 24 bytes long, and the shared one stored twice 120.
    ASSERT_EQ(data->length(), 60);
    // This is the float 1, the first x, with its most significant byte first, whatever the order
    // on the machine.
    EXPECT_EQ(std::memcmp(data->bytes(), "\x3F\x80\0\0", 4), 0);

    auto copy = read(document)[0];
    const ZDRMeshSource* positions = ZDRMeshGetVertices(copy);
    auto coordinates = ZDRMeshGetSourceWithSemanticAtIndex(copy, kZDRMeshSemanticTexcoord, 0);
    ASSERT_TRUE(positions && coordinates);
    // The same data object, not merely equal bytes: reading restores the sharing as well.
    EXPECT_EQ(ZDRMeshSourceGetData(coordinates), ZDRMeshSourceGetData(positions));
    EXPECT_EQ(positions->accessor->offset, 0);
    EXPECT_EQ(coordinates->accessor->offset, 12);
    EXPECT_EQ(coordinates->accessor->stride, 20);
    EXPECT_EQ(numbersOf(coordinates), (Numbers{0, 0, 1, 0, 0, 1}));
    EXPECT_EQ(indexesOf(ZDRMeshGetElementAtIndex(copy, 0)), (Indexes{0, 1, 2}));
}

// The owner of a block is in no mesh of the document, in another one, or has more values.
TEST(ZDRMeshArchive, KeepsTheValuesOfSourcesWithoutTheirOwner)
{
    auto whole = makeInterleavedTriangle();
    HBRef<ZDRMeshSource> coordinates =
        ZDRMeshGetSourceWithSemanticAtIndex(whole, kZDRMeshSemanticTexcoord, 0);
    HBRef<ZDRMeshSource> positions = ZDRMeshGetVertices(whole);
    // This mesh shares the coordinates with the whole one but lacks the positions that own their
    // block.
    auto part = makeMesh({coordinates}, {});
    Numbers expected{0, 0, 1, 0, 0, 1};
    auto check = [&](const ZDRMesh* mesh, const Numbers& numbers) {
        auto source = ZDRMeshGetSourceWithSemanticAtIndex(mesh, kZDRMeshSemanticTexcoord, 0);
        EXPECT_TRUE(source && numbersOf(source) == numbers);
    };

    auto alone = write({part});
    int64_t owner = 0; // other readers look there for the data
    HBNumberGet(alone.source(0)->get<HBDictionary>("accessor"_hb)->get("sourceID"_hb), &owner);
    // With the owner absent the source names itself, as the only mesh brings it in as entry 1. An
    // ID of an absent entry would leave a reader without data.
    EXPECT_EQ(owner, 1);
    check(read(alone)[0], expected);
    // Both orders are tried, since the owner's entry can come after or before the mesh that lacks
    // it.
    for (const auto& meshes : {std::vector{part, whole}, std::vector{whole, part}}) {
        auto copies = read(write(meshes));
        check(copies[0], expected);
        check(copies[1], expected);
    }
    // The whole mesh holds this same source, so it changes too. It now has two values in a block
    // whose owner has three, and the third pair must not come back.
    ZDRSourceAccessorSetCount(coordinates->accessor, 2);
    check(read(write({whole}))[0], {0, 0, 1, 0});
}

// Readers lay the owner's data out anew for each mesh that has it.
TEST(ZDRMeshArchive, KeepsABlockWholeWhenAMeshHasOnlyItsOwner)
{
    auto whole = makeInterleavedTriangle();
    auto owner = makeMesh({ZDRMeshGetVertices(whole)}, {});
    // The second mesh has the positions alone. If its group held only their 12 bytes per vertex, a
    // layout made from it would lose the coordinates of the first mesh.
    auto copy = read(write({whole, owner}))[0];
    auto coordinates = ZDRMeshGetSourceWithSemanticAtIndex(copy, kZDRMeshSemanticTexcoord, 0);
    EXPECT_TRUE(coordinates && numbersOf(coordinates) == (Numbers{0, 0, 1, 0, 0, 1}));
}

// Copies in two scenes have the same sources.
TEST(ZDRMeshArchive, IsWrittenByTwoThreadsAtOnce)
{
    auto mesh = makeInterleavedTriangle();
    // The thread gets a copy of this closure, and both closures refer to one mesh, so both threads
    // write the same sources at the same time. Each call of write() has a library and a document
    // of its own; only the mesh and its sources are shared.
    auto save = [copy = ZDRMeshCreateCopy(mesh)] {
        // A single pass could end before the other thread begins, so each repeats the work. The
        // count of 2 says that positions and coordinates were both listed in the block's group.
        for (int i = 0; i < 20; i++)
            EXPECT_EQ(write({copy}).group("1"_hb)->get<HBArray>("subIDs"_hb)->count(), 2);
    };
    std::thread other(save);
    save();
    other.join();
}

// Positions keep their numbers, so 300 stays 300. Coordinates and colors are scaled to the range
// of their type: 32767 becomes 1, -32767 becomes -1, and 13107 of 65535 becomes 0.2. The second
// element has no indices at all and must still be counted after reading.
TEST(ZDRMeshArchive, StoresShortNumbersAsFloats)
{
    auto mesh = makeMesh({makeSource<int16_t>(kZDRMeshSemanticVertex, 3, kZDRBaseTypeShort,
                              {1, -2, 300, 4, 5, 6, 7, 8, 9}),
                             makeSource<int16_t>(kZDRMeshSemanticTexcoord, 2, kZDRBaseTypeShort,
                                 {32767, 0, 0, -32767, 0, 0}),
                             makeSource<uint16_t>(kZDRMeshSemanticColor, 3, kZDRBaseTypeUShort,
                                 {65535, 0, 0, 0, 65535, 0, 0, 0, 13107})},
        {makeElement(kZDRMeshElementTriangles, {0, 1, 2}, 4), ZDRMeshElementCreate()});
    auto copy = read(write({mesh}))[0];
    EXPECT_EQ(numbersOf(ZDRMeshGetVertices(copy)), (Numbers{1, -2, 300, 4, 5, 6, 7, 8, 9}));
    auto coordinates = ZDRMeshGetSourceWithSemanticAtIndex(copy, kZDRMeshSemanticTexcoord, 0);
    ASSERT_TRUE(coordinates);
    EXPECT_EQ(coordinates->accessor->baseType, kZDRBaseTypeFloat);
    EXPECT_EQ(numbersOf(coordinates), (Numbers{1, 0, 0, -1, 0, 0}));
    auto colors = ZDRMeshGetSourceWithSemanticAtIndex(copy, kZDRMeshSemanticColor, 0);
    ASSERT_TRUE(colors);
    EXPECT_EQ(numbersOf(colors), (Numbers{1, 0, 0, 0, 1, 0, 0, 0, 0.2f}));
    EXPECT_EQ(ZDRMeshGetElementsCount(copy), 2);
}

// Documents from before there were accessors hold floats, least significant byte first, in the
// source itself, and that in the mesh.
TEST(ZDRMeshArchive, ReadsSourcesWithTheirOwnFloats)
{
    auto document = write({makeQuad()});
    auto integer = [](int32_t value) { return HBNumberCreate(value); };
    float colors[] = {1, 0.5f, 0.25f};
    // This source has no accessor and no entry in the library. Its dictionary stands in the mesh's
    // own array, and one value of three floats makes 12 bytes of data.
    auto source = HBMutableDictionaryCreate();
    source->set("semantic"_hb, "color"_hb);
    source->set("componentsType"_hb, integer(kHBNumberTypeFloat));
    source->set("componentsPerValue"_hb, integer(3));
    source->set("valuesCount"_hb, integer(1));
    source->set("data"_hb, HBDataCreate(colors, sizeof colors));
    document.mesh()->get<HBMutableArray>("sources"_hb)->append(source);
    auto mesh = read(document)[0];
    // From here on the name hides the function read(), so the document has to be read before this
    // line.
    auto read = ZDRMeshGetSourceWithSemanticAtIndex(mesh, kZDRMeshSemanticColor, 0);
    ASSERT_TRUE(read);
    EXPECT_EQ(numbersOf(read), (Numbers{1, 0.5, 0.25}));
}

// One way to spoil a written document. The name becomes part of the test's name, so it has to be
// unique in its suite and made of letters and digits. The change is a plain function pointer,
// which a lambda converts to only if it captures nothing.
struct HostileMeshCase {
    const char* name;
    void (*change)(Document& document);
};

static void setInteger(HBMutableDictionary* list, HBString* key, int64_t value)
{
    list->set(key, HBNumberCreate(value));
}

// Puts shortened data in place of the old, which stays as it was for others that hold it. There
// must be at least one byte to drop.
static void dropLastByte(HBMutableDictionary* list, HBString* key)
{
    auto data = list->get<HBData>(key);
    list->set(key, HBDataCreate(data->bytes(), data->length() - 1));
}

class HostileMesh : public testing::TestWithParam<HostileMeshCase> { };

// read() expects each source to load, so a case for this suite has to put its damage into the mesh
// list. Short positions fit that rule, because their bytes lie in the mesh's group and not in the
// source.
TEST_P(HostileMesh, IsRefusedAndLeftEmpty)
{
    auto document = write({makeQuad()});
    GetParam().change(document);
    HBRef<HBError> error;
    auto mesh = read(document, &error)[0];
    EXPECT_TRUE(error && error->code == kZDRErrorMalformedDocument);
    EXPECT_EQ(ZDRMeshCopyAllSources(mesh)->count(), 0);
    EXPECT_EQ(ZDRMeshGetElementsCount(mesh), 0);
}

// The quad has vertices 0 to 3 and six indices for two triangles. A count of 2147483647 triangles
// asks for 6442450941 indices, which 32 bits cannot hold, so a product that wraps around could
// seem to fit the data. Element types run from 0 to 3, which makes 4 the first unknown one.
INSTANTIATE_TEST_SUITE_P(ZDRMeshArchive, HostileMesh,
    testing::Values(HostileMeshCase{"HugeFacesCount",
                        [](Document& d) { setInteger(d.element(), "facesCount"_hb, 2147483647); }},
        HostileMeshCase{
            "IndexDataTooShort", [](Document& d) { dropLastByte(d.element(), "indexes"_hb); }},
        HostileMeshCase{"ThreeBytesPerIndex",
            [](Document& d) { setInteger(d.element(), "bytesPerIndex"_hb, 3); }},
        HostileMeshCase{"UnknownElementType",
            [](Document& d) { setInteger(d.element(), "geometryElement"_hb, 4); }},
        HostileMeshCase{"IndexPastTheVertices",
            [](Document& d) {
                // Still two triangles, so the length gives no hint; only the last index, 4, is one
                // past the last vertex.
                uint16_t indexes[] = {0, 1, 2, 0, 2, 4};
                d.element()->set("indexes"_hb, HBDataCreate(indexes, sizeof indexes));
            }},
        HostileMeshCase{
            "PositionsTooShort", [](Document& d) { dropLastByte(d.group("1"_hb), "data"_hb); }},
        HostileMeshCase{"NoSources", [](Document& d) { d.mesh()->remove("sources"_hb); }}),
    [](const auto& info) { return info.param.name; });

class BadMeshSource : public testing::TestWithParam<HostileMeshCase> { };

// The quad has three sources and one element. Each case spoils the normals, which must go without
// an error while the other two sources and the element stay. The source itself still has to load
// and finalize, as read() expects that of damaged sources too.
TEST_P(BadMeshSource, CostsNoMoreThanItself)
{
    auto document = write({makeQuad()});
    GetParam().change(document);
    HBRef<HBError> error;
    auto mesh = read(document, &error)[0];
    EXPECT_FALSE(error);
    EXPECT_FALSE(ZDRMeshGetNormals(mesh));
    EXPECT_EQ(ZDRMeshCopyAllSources(mesh)->count(), 2);
    EXPECT_EQ(ZDRMeshGetElementsCount(mesh), 1);
}

// The normals are the quad's second source, hence index 1 here and the group "2" in the case with
// short data.
static HBMutableDictionary* accessorOfNormals(Document& document)
{
    return document.source(1)->get<HBMutableDictionary>("accessor"_hb);
}

INSTANTIATE_TEST_SUITE_P(ZDRMeshArchive, BadMeshSource,
    testing::Values(HostileMeshCase{"DataTooShort",
                        [](Document& d) { dropLastByte(d.group("2"_hb), "data"_hb); }},
        HostileMeshCase{
            "UnknownSemantic", [](Document& d) { d.source(1)->set("semantic"_hb, "smell"_hb); }},
        HostileMeshCase{"NoSemantic", [](Document& d) { d.source(1)->remove("semantic"_hb); }},
        HostileMeshCase{"UnknownType",
            [](Document& d) { setInteger(accessorOfNormals(d), "componentsType"_hb, 77); }},
        HostileMeshCase{"HugeCount",
            [](Document& d) { setInteger(accessorOfNormals(d), "valuesCount"_hb, 2147483647); }},
        HostileMeshCase{"HugeValuesWithoutData",
            [](Document& d) {
                // No values need no bytes, whatever their width, so comparing the needed length
                // with the data finds nothing to refuse. The number of components has to be judged
                // by itself.
                setInteger(accessorOfNormals(d), "valuesCount"_hb, 0);
                setInteger(accessorOfNormals(d), "componentsPerValue"_hb, 200000000);
            }},
        HostileMeshCase{"UnknownOwnerType",
            [](Document& d) { accessorOfNormals(d)->set("sourceTypeID"_hb, "mesh"_hb); }}),
    [](const auto& info) { return info.param.name; });
