/*
 * Checks what the archive of a scene holds and what a load makes of it, with the stress on vertex
 * data, the node tree and pictures. Some tests turn a saved scene into a property list, change a
 * copy of it and load that, which gives files that the writer itself would not produce. Others
 * save real files and then move, remove or overwrite the pictures beside them before they load
 * again. The last ones look at where the bytes come from: data given to a source, or callbacks of
 * the application.
 */
#include "ZandorIO/SceneFixtures.h"

#include "Host/Base/HBArray.h"
#include "Host/Base/HBPropertyList.h"
#include "Host/Graphics/HGImageWriter.h"
#include "LogLines.h"
#include "PictureFiles.h"
#include "ZandorIO/Core/ZDRIOURLLoading.h"
#include "ZandorIO/ZDRSceneSourceOptions.h"
#include "ZandorIO/ZipFixtures.h"
#include "ZandorRuntime/Core/MeshFixtures.h"
#include "ZandorRuntime/Core/ZDREffectCommonProfile.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRImageLoading.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRMeshUtils.h"

#include <algorithm>
#include <thread>

// What lies in the files, and files that others have written.

static HBRef<ZDRScene> makeScene(ZDRMesh* mesh, ZDRImage* picture = nullptr)
{
    auto geometry = ZDRGeometryCreate();
    ZDRGeometrySetMesh(geometry, mesh);
    auto material = ZDRMaterialCreate();
    ZDREffectCommonProfileSetImage(
        ZDRMaterialGetCommonProfile(material), kZDREffectPropertyDiffuse, picture);
    ZDRGeometryAppendMaterial(geometry, material);
    auto scene = ZDRSceneCreate();
    auto root = makeNode(nullptr, "root");
    // geometryOf and pictureOf find their way by this name and by the material at index 0, so a
    // change here must be made there too.
    ZDRNodeSetGeometry(makeNode(root, "a").get(), geometry);
    ZDRSceneSetRootNode(scene, root);
    return scene;
}

static ZDRGeometry* geometryOf(ZDRScene* scene)
{
    // Only a plain pointer comes back, so the scene has to be kept while the geometry, or the
    // picture found through it, is in use.
    return ZDRNodeGetGeometry(findNode(scene, "a"));
}

static ZDRImage* pictureOf(ZDRScene* scene)
{
    return ZDREffectCommonProfileGetImage(
        ZDRMaterialGetCommonProfile(ZDRGeometryGetMaterialAtIndex(geometryOf(scene), 0)),
        kZDREffectPropertyDiffuse);
}

// The value at the end of a path like "library/libraryStorage/node/1".
static HBRef<HBObject> valueAt(HBObject* tree, std::string_view path)
{
    HBRef<HBObject> value = tree;
    for (std::string_view word : HBSplit(path, "/")) {
        auto dictionary = HBCast<HBDictionary>(value);
        // A missing key, or a value that is no dictionary, makes the result null, and it stays
        // null for the rest of the path. Arrays cannot be entered this way; tests take them out
        // whole and index them.
        value = dictionary ? dictionary->get(HBStringCreate(word).get()) : nullptr;
    }
    return value;
}

// A copy of the tree with another value there; null takes it out.
static HBRef<HBObject> replaced(HBObject* tree, std::string_view path, HBObject* value)
{
    auto words = HBSplitAtFirst(path, "/");
    auto key = HBStringCreate(words ? words->first : path);
    auto copy = HBDictionaryCreateMutableCopy(HBCast<HBDictionary>(tree));
    // Only the dictionaries along the path are copied, and everything beside them is shared with
    // the old tree, which stays as it was. For "scene/nodeTree" the outer copy gets a new "scene",
    // and that is a copy with a new "nodeTree". All words but the last must therefore lead to
    // dictionaries that exist.
    copy->set(key, words ? replaced(copy->get(key), words->second, value) : HBRef(value));
    return copy;
}

static HBRef<HBObject> listOf(ZDRScene* scene)
{
    TemporaryFolder folder;
    // Saved without options, the file is a plain property list that valueAt can enter at once; the
    // zip option would put the content under "zippedData". The check is not a fatal one because
    // the function returns a value.
    EXPECT_TRUE(save(scene, folder / "scene.zdr"));
    return HBPropertyListCreateWithData(HBFileRead(folder / "scene.zdr").get());
}

static Load loadList(HBObject* list)
{
    return load(ZDRSceneSourceCreateWithData(HBPropertyListCreateData(list).get()));
}

// Three positions and texture coordinates in one block, which one of the two owns.
static HBRef<ZDRMesh> makeInterleavedTriangle(bool coordinatesOwn)
{
    // Each vertex takes five floats, three for the position and two for the coordinates. That
    // makes a stride of 20 bytes, with the coordinates 12 bytes in, and 60 bytes for the three
    // vertices.
    float numbers[] = {0, 0, 0, 0, 0, 1, 0, 0, 1, 0, 1, 1, 0, 1, 1};
    auto block = HBDataCreate(numbers, sizeof numbers);
    auto positionsIn = ZDRSourceAccessorCreate(kZDRBaseTypeFloat, 3, 3, 20, 0);
    auto coordinatesIn = ZDRSourceAccessorCreate(kZDRBaseTypeFloat, 2, 3, 20, 12);
    HBRef<ZDRMeshSource> positions, coordinates;
    if (coordinatesOwn) {
        coordinates = ZDRMeshSourceCreateWithData(coordinatesIn, block, kZDRMeshSemanticTexcoord);
        // The owner must exist before the other accessor can point to it, so the two branches
        // create the sources in opposite order.
        positionsIn->source = coordinates;
        positions = ZDRMeshSourceCreateWithAccessor(positionsIn, kZDRMeshSemanticVertex);
    } else {
        positions = ZDRMeshSourceCreateWithData(positionsIn, block, kZDRMeshSemanticVertex);
        coordinatesIn->source = positions;
        coordinates = ZDRMeshSourceCreateWithAccessor(coordinatesIn, kZDRMeshSemanticTexcoord);
    }
    return makeMesh({positions, coordinates}, {makeElement(kZDRMeshElementTriangles, {0, 1, 2})});
}

TEST(ZDRArchivedList, HoldsSharedVertexDataOnce)
{
    // Either source may be the owner, and the archive must come out the same whichever it is.
    for (bool coordinatesOwn : {false, true}) {
        auto list = listOf(makeScene(makeInterleavedTriangle(coordinatesOwn).get()).get());
        auto groups = HBCast<HBDictionary>(
            valueAt(list, "library/libraryStorage/geometry/1/primarySourcesInfo"));
        ASSERT_TRUE(groups);
        ASSERT_EQ(groups->count(), 1);
        // 60 bytes are the 15 floats once. If each source were written by itself, there would be a
        // second group or a longer block.
        for (auto [key, group] : *groups)
            EXPECT_EQ(HBCast<HBDictionary>(group)->get<HBData>("data"_hb)->length(), 60);

        auto loaded = loadList(list);
        ASSERT_TRUE(loaded.scene);
        ZDRMesh* read = ZDRGeometryGetMesh(geometryOf(loaded.scene));
        ZDRMeshSource* positions = ZDRMeshGetVertices(read);
        ZDRMeshSource* coordinates =
            ZDRMeshGetSourceWithSemanticAtIndex(read, kZDRMeshSemanticTexcoord, 0);
        ASSERT_TRUE(positions && coordinates);
        // Equal pointers show that the loaded sources share one block again, and do not just hold
        // equal numbers.
        EXPECT_EQ(ZDRMeshSourceGetData(positions), ZDRMeshSourceGetData(coordinates));
        EXPECT_EQ(ZDRMeshSourceGetAccessor(positions)->offset, 0);
        EXPECT_EQ(ZDRMeshSourceGetAccessor(coordinates)->offset, 12);
        EXPECT_EQ(ZDRMeshSourceGetAccessor(coordinates)->stride, 20);
        EXPECT_EQ(numbersOf(coordinates), (Numbers{0, 0, 1, 0, 1, 1}));
    }
}

// Older programs have left such things in files that must still load.
TEST(ZDRArchivedList, MayLackWhatIsNotNeeded)
{
    auto mesh = makeQuad();
    // An element with nothing in it comes second, after that of the quad; its "indexes" are taken
    // out of the list further down.
    ZDRMeshAppendElement(mesh, ZDRMeshElementCreate().get());
    auto list = listOf(makeScene(mesh).get());
    std::string storage = "library/libraryStorage/";
    auto elements = HBCast<HBArray>(valueAt(list, storage + "geometry/1/geometryElements"));
    ASSERT_TRUE(elements);
    // A channel that has a target path but no animation to go with it.
    auto channel = HBDictionaryCreate({{"targetPath"_hb, HBArrayCreate({"x"_hb}).get()}});
    auto group = HBDictionaryCreate({{"channels"_hb, HBArrayCreate({channel}).get()}});
    auto children =
        HBArrayCreateMutableCopy(HBCast<HBArray>(valueAt(list, "scene/nodeTree/childs")).get());
    // An entry whose ID belongs to no node. It must vanish from the loaded tree, which is still
    // "root(a)" below.
    children->append(HBDictionaryCreate({{"nodeID"_hb, HBNumberCreate(0).get()}}).get());

    list = replaced(list, storage + "geometry/1/geometryElements",
        HBArrayCreate({elements->at(0), replaced(elements->at(1), "indexes", nullptr).get()})
            .get());
    list = replaced(list, storage + "geometry/1/primarySourcesInfo/2", nullptr); // the normals
    list = replaced(list, storage + "animation", HBDictionaryCreate({{"1"_hb, group}}).get());
    list = replaced(list, "scene/nodeTree/childs", children);
    auto loaded = loadList(list);
    ASSERT_TRUE(loaded.scene);
    EXPECT_EQ(describeTree(ZDRSceneGetRootNode(loaded.scene)), "root(a)");
    ZDRMesh* read = ZDRGeometryGetMesh(geometryOf(loaded.scene));
    EXPECT_EQ(numbersOf(ZDRMeshGetVertices(read)), numbersOf(ZDRMeshGetVertices(mesh)));
    EXPECT_EQ(ZDRMeshGetNormals(read), nullptr);
    // The element without indexes still counts, so the number of elements matches the mesh that
    // was saved.
    EXPECT_EQ(ZDRMeshGetElementsCount(read), 2);
}

// A chain of children that is longer than any writer allows ends where the others do.
TEST(ZDRArchivedList, IsCutWhereItsTreeIsTooDeep)
{
    auto scene = ZDRSceneCreate();
    auto root = makeNode(nullptr, "root");
    // The children all hang directly under the root, which the writer accepts, and so the library
    // gets 1101 nodes. Only the tree that is put in afterwards makes a chain of them.
    for (int i = 0; i < 1100; i++)
        makeNode(root, "child");
    ZDRSceneSetRootNode(scene, root);
    auto list = listOf(scene);
    HBRef<HBObject> tree;
    // Built from the inside out: entry 1101 comes first and has no children, and each later
    // dictionary wraps the one before, until entry 1 is the outermost.
    for (int entry = 1101; entry; entry--)
        tree = HBDictionaryCreate({{"nodeID"_hb, HBNumberCreate(entry).get()},
            {"childs"_hb, tree ? HBArrayCreate({tree.get()}).get() : nullptr}});
    auto loaded = loadList(replaced(list, "scene/nodeTree", tree).get());
    ASSERT_TRUE(loaded.scene);
    int depth = 0;
    for (ZDRNode* node = ZDRSceneGetRootNode(loaded.scene); node; node = node->firstChild)
        depth++;
    // The count includes the root, so 1023 generations below it are left of the 1100.
    EXPECT_EQ(depth, 1024);
}

TEST(ZDRArchivedList, MayHoldWhatThisVersionDoesNotKnow)
{
    auto list = listOf(makeScene(makeQuad().get()).get());
    // A kind of library entry with an invented name, which the load must pass over without a
    // report of an error; those have a status below 0.
    auto entries = HBDictionaryCreate({{"1"_hb, HBDictionaryCreate().get()}});
    list = replaced(list, "library/libraryStorage/future", entries);
    auto loaded = loadList(list);
    ASSERT_TRUE(loaded.scene);
    EXPECT_TRUE(std::ranges::none_of(
        loaded.reports, [](const LoadReport& report) { return report.status < 0; }));
}

TEST(ZDRArchivedList, IsAZipFileForOtherPrograms)
{
    TemporaryFolder folder;
    auto scene = makeScene(makeQuad().get());
    auto zip = HBDictionaryCreate({{kZDRIOCreatePropertyListShouldZip, kHBTrue}});
    ASSERT_TRUE(save(scene, folder / "scene.zdr", zip));
    auto list = HBPropertyListCreateWithData(HBFileRead(folder / "scene.zdr").get());
    auto zipped = HBCast<HBData>(valueAt(list, "zippedData"));
    ASSERT_TRUE(zipped);
    // The zipped bytes lie inside an outer property list, so they are taken out and written alone
    // before a zip tool can list them. Their one entry is called "contents".
    ASSERT_TRUE(HBFileWrite(folder / "scene.zip", zipped));
    EXPECT_EQ(listZipFile(folder / "scene.zip"), "contents\n");
}

// Pictures

static HBRef<HBData> makePicture()
{
    // Width and height differ, so a check for 3 by 2 cannot be met by a picture that is turned or
    // by a square stand-by.
    auto bitmap = HGBitmapCreate(3, 2);
    std::fill_n(bitmap->bytes(), 3 * 2 * 4, uint8_t(255));
    return HGBitmapCopyEncoded(bitmap, HGFileFormat::PNG);
}

TEST(ZDRArchivedList, HoldsPicturesOrTheWayToThem)
{
    TemporaryFolder folder;
    ASSERT_TRUE(HBFileMakeFolders(folder / "maps"));
    ASSERT_TRUE(HBFileWrite(folder / "maps/a.png", makePicture().get()));
    auto path = HBStringCreate(folder / "maps/a.png");
    auto scene = makeScene(makeQuad().get(), ZDRImageCreateWithPath(path).get());
    // With this option as false the picture's bytes go into the scene file. Without options the
    // file only names the picture, as the two saves below show.
    auto whole = HBDictionaryCreate({{kZDRIOSerializationKeepsReferencesToFiles, kHBFalse}});
    ASSERT_TRUE(save(scene, folder / "reference.zdr"));
    ASSERT_TRUE(save(scene, folder / "whole.zdr", whole));

    // The folder may move with all that lies in it.
    TemporaryFolder elsewhere;
    // The new folder is empty, so the old one can be renamed over it. From here on the picture's
    // absolute path leads nowhere, and the reference must be found from the place of the scene
    // file.
    std::filesystem::rename(folder.path, elsewhere.path);
    LogLines log;
    // The order matters: the first file needs the folder "maps", which is removed at the end of
    // its turn, so that the second can only use the bytes it holds.
    for (const char* name : {"reference.zdr", "whole.zdr"}) {
        auto loaded = loadFile(elsewhere / name);
        ASSERT_TRUE(loaded.scene) << name;
        ASSERT_TRUE(pictureOf(loaded.scene)) << name;
        EXPECT_EQ(ZDRImageGetSize(pictureOf(loaded.scene)), (ZDRVector2{3, 2})) << name;
        std::filesystem::remove_all(elsewhere / "maps"); // the other file needs none
    }
    EXPECT_EQ(log.take(), std::vector<std::string>{});
}

static std::vector<uint8_t> pixelsOf(ZDRImage* image)
{
    auto bitmap = ZDRImageCopyBitmap(image, true);
    // Without a bitmap the result is empty, so a comparison with expected pixels fails instead of
    // reading from null.
    if (!bitmap)
        return {};
    const HGPixelLayout& layout = bitmap->layout;
    return {bitmap->bytes(), bitmap->bytes() + layout.bytesPerRow * layout.height};
}

TEST(ZDRArchivedList, HoldsPicturesThatHaveNoFile)
{
    TemporaryFolder folder;
    std::vector<uint8_t> pixels{10, 20, 30, 255, 40, 20, 0, 128};
    // Two pixels in one row of 8 bytes. The second is half transparent, so a change to its alpha,
    // or to colors on account of it, would show in the comparison.
    auto picture = HGImageCreate({2, 1, 8}, pixels.data(), int64_t(pixels.size()));
    auto scene = makeScene(makeQuad().get(), ZDRImageCreateWithHGImage(picture).get());
    // The second round saves a scene that was itself loaded, whose picture came out of an archive
    // and not from memory.
    for (int generation = 0; generation < 2; generation++) {
        ASSERT_TRUE(save(scene, folder / "scene.zdr"));
        scene = loadFile(folder / "scene.zdr").scene;
        ASSERT_TRUE(scene);
        EXPECT_EQ(pixelsOf(pictureOf(scene)), pixels);
    }
}

TEST(ZDRArchivedList, HoldsTheFacesOfACube)
{
    TemporaryFolder folder;
    HBString* const faces[] = {kZDRImageSubImage1, kZDRImageSubImage2, kZDRImageSubImage3,
        kZDRImageSubImage4, kZDRImageSubImage5, kZDRImageSubImage6};
    auto cube = ZDRImageCreateWithType(kZDRImageTypeCube);
    std::vector<uint8_t> pixels{10, 20, 30, 255};
    for (HBString* face : faces) {
        // The first byte runs from 11 to 16 over the faces, so two faces that changed places would
        // be noticed. The count starts at 10 again before the check.
        pixels[0]++;
        auto picture = HGImageCreate({1, 1, 4}, pixels.data(), int64_t(pixels.size()));
        ZDRImageSetAttribute(cube, face, ZDRImageCreateWithHGImage(picture).get());
    }
    LogLines log;
    ASSERT_TRUE(save(makeScene(makeQuad().get(), cube).get(), folder / "scene.zdr"));
    EXPECT_EQ(log.take(), std::vector<std::string>{});
    auto scene = loadFile(folder / "scene.zdr").scene;
    ASSERT_TRUE(scene);
    EXPECT_EQ(ZDRImageGetImageType(pictureOf(scene)), kZDRImageTypeCube);
    pixels[0] = 10;
    for (HBString* face : faces) {
        pixels[0]++;
        auto image = HBCast<ZDRImage>(ZDRImageGetAttribute(pictureOf(scene), face));
        ASSERT_TRUE(image);
        EXPECT_EQ(pixelsOf(image), pixels);
    }
}

// Saves the scene of a picture in `maps/a.png` beside it.
static void saveWithPicture(const TemporaryFolder& folder)
{
    ASSERT_TRUE(HBFileMakeFolders(folder / "maps"));
    ASSERT_TRUE(HBFileWrite(folder / "maps/a.png", makePicture().get()));
    auto path = HBStringCreate(folder / "maps/a.png");
    ASSERT_TRUE(save(makeScene(makeQuad().get(), ZDRImageCreateWithPath(path).get()).get(),
        folder / "scene.zdr"));
}

TEST(ZDRArchivedList, StillNamesPicturesWhenItIsLoadedFromBytes)
{
    TemporaryFolder folder;
    saveWithPicture(folder);
    LogLines log;
    auto bytes = HBFileRead(folder / "scene.zdr");
    // Bytes have no folder, so the picture's relative place cannot be resolved in this load. The
    // scene must still remember it, for the save that follows puts it in a file that lies beside
    // "maps" again.
    auto loaded = load(ZDRSceneSourceCreateWithData(bytes));
    ASSERT_TRUE(loaded.scene);
    ASSERT_TRUE(save(loaded.scene, folder / "again.zdr"));
    auto again = loadFile(folder / "again.zdr").scene;
    ASSERT_TRUE(again);
    EXPECT_EQ(ZDRImageGetSize(pictureOf(again)), (ZDRVector2{3, 2}));
}

TEST(ZDRArchivedList, StillNamesPicturesThatCannotBeEmbeddedNow)
{
    TemporaryFolder folder;
    saveWithPicture(folder);
    auto scene = loadFile(folder / "scene.zdr").scene;
    ASSERT_TRUE(scene);
    auto whole = HBDictionaryCreate({{kZDRIOSerializationKeepsReferencesToFiles, kHBFalse}});
    // While the folder is away there are no bytes to embed. The save must succeed all the same and
    // keep the reference, which works again once the folder is back.
    std::filesystem::rename(folder / "maps", folder / "away");
    ASSERT_TRUE(save(scene, folder / "whole.zdr", whole));
    std::filesystem::rename(folder / "away", folder / "maps");
    auto loaded = loadFile(folder / "whole.zdr").scene;
    ASSERT_TRUE(loaded);
    EXPECT_EQ(ZDRImageGetSize(pictureOf(loaded)), (ZDRVector2{3, 2}));
}

TEST(ZDRArchivedList, TellsPicturesOfOneNameApartInAssetFolders)
{
    TemporaryFolder folder;
    std::filesystem::create_directory(folder / "assets");
    const std::pair<std::string, int> widths[] = {{"a", 1}, {"b", 2}};
    for (auto& [name, width] : widths) {
        auto path = folder.write(name + "/t.png", encodeBlackPicture("png", width, 1));
        auto image = ZDRImageCreateWithPath(HBStringCreate(path).get());
        // The slash binds more tightly than the plus, so ".zdr" is added to the finished path: "a"
        // gives "a.zdr" in the folder.
        ASSERT_TRUE(save(makeScene(makeQuad().get(), image).get(), folder / name + ".zdr"));
        // After the move the recorded place no longer holds the picture. Both files are called
        // "t.png" and neither lies directly in "assets", so the name alone is not enough and the
        // folder "a" or "b" must count in the search.
        std::filesystem::rename(folder / name, folder / "assets/" + name);
    }
    auto assets = HBURLCreateWithFileSystemPath(folder / "assets", true);
    auto options =
        HBDictionaryCreate({{kZDRIOSceneSourceAssetDirectoryURLs, HBArrayCreate({assets}).get()}});
    for (auto& [name, width] : widths) {
        auto scene = loadFile(folder / name + ".zdr", options).scene;
        ASSERT_TRUE(scene);
        EXPECT_EQ(ZDRImageGetSize(pictureOf(scene)), (ZDRVector2{double(width), 1}));
    }
}

TEST(ZDRArchivedList, GetsPicturesAsTheirFilesAre)
{
    TemporaryFolder folder;
    saveWithPicture(folder);
    auto first = loadFile(folder / "scene.zdr").scene;
    ASSERT_TRUE(first);
    // The copy has a size of its own, so the picture it was made from is still 3 by 2 until it is
    // resized itself.
    auto copy = ZDRImageCreateResizedCopy(pictureOf(first), 1, 2);
    EXPECT_EQ(ZDRImageGetSize(pictureOf(first)), (ZDRVector2{3, 2}));
    ZDRImageResize(pictureOf(first), 1, 1);
    auto second = makeScene(makeQuad().get(), copy);
    EXPECT_EQ(ZDRImageGetSize(pictureOf(first)), (ZDRVector2{1, 1}));
    EXPECT_EQ(ZDRImageGetSize(pictureOf(second)), (ZDRVector2{1, 2}));
    // Neither new size may reach the files: the scenes still name the picture on disk, and each
    // load below must give its 3 by 2 pixels, even while the resized pictures are alive.
    ASSERT_TRUE(save(first, folder / "first.zdr") && save(second, folder / "second.zdr"));
    for (const char* name : {"scene.zdr", "first.zdr", "second.zdr"}) {
        auto loaded = loadFile(folder / name).scene;
        ASSERT_TRUE(loaded) << name;
        EXPECT_EQ(ZDRImageGetSize(pictureOf(loaded)), (ZDRVector2{3, 2})) << name;
    }
    // Also when somebody has written into them while they are shown.
    auto shown = loadFile(folder / "scene.zdr").scene;
    folder.write("maps/a.png", encodeBlackPicture("png", 4, 4));
    auto loaded = loadFile(folder / "scene.zdr").scene;
    ASSERT_TRUE(loaded);
    EXPECT_EQ(ZDRImageGetSize(pictureOf(loaded)), (ZDRVector2{4, 4}));
}

// Both scenes get the same picture from the cache.
TEST(ZDRArchivedList, MayShareAPictureWithAnotherThread)
{
    TemporaryFolder folder;
    ASSERT_TRUE(HBFileWrite(folder / "a.png", makePicture().get()));
    auto path = HBStringCreate(folder / "a.png");
    ASSERT_TRUE(save(
        makeScene(makeQuad().get(), ZDRImageCreateWithPath(path).get()).get(), folder / "a.zdr"));
    // Each thread writes a file of its own, so besides the scene file that both read, only the
    // picture is shared.
    auto loadAndSave = [&](const char* name) {
        for (int i = 0; i < 20; i++) {
            auto scene = loadFile(folder / "a.zdr").scene;
            EXPECT_TRUE(scene && pictureOf(scene) && save(scene, folder / name));
        }
    };
    std::thread other(loadAndSave, "b.zdr");
    loadAndSave("c.zdr");
    // The thread uses the folder and the lambda by reference, so it must end before they go out of
    // scope.
    other.join();
}

TEST(ZDRArchivedList, StillNamesAPictureThatIsAwayForNow)
{
    TemporaryFolder folder;
    std::string path = folder / "a.png";
    // Nothing has been written to this path yet, so the first save and load deal with a reference
    // to a missing file.
    auto scene =
        makeScene(makeQuad().get(), ZDRImageCreateWithPath(HBStringCreate(path).get()).get());
    ASSERT_TRUE(save(scene, folder / "scene.zdr"));
    {
        LogLines log;
        scene = loadFile(folder / "scene.zdr").scene;
    }
    ASSERT_TRUE(scene);
    ASSERT_TRUE(HBFileMakeFolders(folder / "copies"));
    // One folder further down, the same relative path would miss the picture. The save has to
    // write a reference that fits the new place, though the picture could not be loaded.
    ASSERT_TRUE(save(scene, folder / "copies/scene.zdr"));
    ASSERT_TRUE(HBFileWrite(path, makePicture().get()));
    scene = loadFile(folder / "copies/scene.zdr").scene;
    ASSERT_TRUE(scene);
    EXPECT_EQ(ZDRImageGetSize(pictureOf(scene)), (ZDRVector2{3, 2}));
}

// What safe mode refuses stays away, also when another load has it already.
TEST(ZDRArchivedList, GetsNoPictureOfTheSystemInSafeMode)
{
    TemporaryFolder folder;
    HBString* file = "/usr/share/common-licenses/GPL-3"_hb; // no picture, but that shows later
    ASSERT_TRUE(save(
        makeScene(makeQuad().get(), ZDRImageCreateWithPath(file).get()).get(), folder / "a.zdr"));
    auto safe = HBDictionaryCreate({{kZDRIOSceneSourceUseSafeMode, kHBTrue}});
    LogLines log;
    // The open load comes first and its scene is kept, so its picture still exists when the load
    // in safe mode asks for the same path.
    auto open = loadFile(folder / "a.zdr");
    EXPECT_TRUE(ZDRImageGetURL(pictureOf(open.scene)));
    auto closed = loadFile(folder / "a.zdr", safe);
    EXPECT_FALSE(ZDRImageGetURL(pictureOf(closed.scene)));
}

// Sources

TEST(ZDRArchivedList, IsNotReadAgainWhenItWasDownloaded)
{
    auto list = listOf(makeScene(makeQuad().get()).get());
    auto data = HBPropertyListCreateData(list);
    // Nobody answers there.
    auto source = ZDRSceneSourceCreateWithURL(HBURLCreate("http://127.0.0.1:1/scene.zdr").get());
    // Since the address gives no answer, the load can succeed only with the bytes set here.
    ZDRSceneSourceSetData(source, data);
    EXPECT_TRUE(load(source).scene);
}

TEST(ZDRArchivedList, ComesOnlyFromTheApplicationIfThatTakesTheFile)
{
    TemporaryFolder folder;
    ASSERT_TRUE(save(makeScene(makeQuad().get()).get(), folder / "scene.zdr"));
    // The first callback claims every file and the second has no data for it. The load must then
    // fail, and not fall back on reading the file itself.
    ZDRFileDecryptionCallbacks callbacks{
        [](HBURL*, void*) { return true; },
        [](HBURL*, void*) -> HBRef<HBData> { return nullptr; },
    };
    ZDRSetFileDecryptionCallbacks(&callbacks, nullptr);
    auto refused = loadFile(folder / "scene.zdr");
    // The callbacks hold for all loads and not for one source, so they are taken out before the
    // checks. The last line shows that the same file loads again without them.
    ZDRSetFileDecryptionCallbacks(nullptr, nullptr);
    EXPECT_EQ(refused.scene, nullptr);
    // There is one report only: no progress, the error status -1 and the code 2.
    EXPECT_EQ(refused.reports, (std::vector<LoadReport>{{0, -1, 2}}));
    EXPECT_TRUE(loadFile(folder / "scene.zdr").scene);
}
