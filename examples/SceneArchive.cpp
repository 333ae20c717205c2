// Builds a scene, saves it as a plain file, zipped and with its picture inside, loads each file and
// prints what was written beside what came back.

#include "Host/Base/HBArray.h"
#include "Host/Base/HBFile.h"
#include "Host/Base/HBFormat.h"
#include "Host/Base/HBNumber.h"
#include "Host/Graphics/HGImageWriter.h"
#include "ZandorIO/ZDRSceneArchive.h"
#include "ZandorRuntime/Animation/ZDRAnimationChannel.h"
#include "ZandorRuntime/Animation/ZDRAnimationManager.h"
#include "ZandorRuntime/Animation/ZDRKeyframeController.h"
#include "ZandorRuntime/Animation/ZDRKeyframedAnimation.h"
#include "ZandorRuntime/Core/ZDRCamera.h"
#include "ZandorRuntime/Core/ZDREffectCommonProfile.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRImageLoading.h"
#include "ZandorRuntime/Core/ZDRLight.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRMeshUtils.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Model/ZDRModelValueStorage.h"

#include <algorithm>
#include <vector>

// Building the scene

static HBRef<ZDRMeshSource> makeSource(
    ZDRMeshSourceSemantic semantic, int64_t components, const std::vector<float>& numbers)
{
    // The length is in bytes, while the count below is in whole vectors: 12 numbers with 3
    // components are 48 bytes and 4 vectors. The size of numbers has to be a multiple of
    // components, or the division drops the rest.
    auto data = HBDataCreate(numbers.data(), int64_t(numbers.size() * sizeof(float)));
    return ZDRMeshSourceCreate(
        data, semantic, int64_t(numbers.size()) / components, components, kHBNumberTypeFloat);
}

static HBRef<ZDRMeshElement> makeElement(
    ZDRMeshElementType type, const std::vector<uint32_t>& indexes)
{
    return ZDRMeshElementCreateWithIndexes(type, indexes, 2);
}

// A square and its outline, with room for more triangles between them.
static HBRef<ZDRMesh> makeSail()
{
    // The corners go round counterclockwise, 2 wide and 3 high. All three sources hold four
    // entries in the same order, because one index picks the position, normal and texture
    // coordinate together.
    auto mesh = ZDRMeshCreate();
    ZDRMeshAddSource(
        mesh, makeSource(kZDRMeshSemanticVertex, 3, {0, 0, 0, 2, 0, 0, 2, 3, 0, 0, 3, 0}).get());
    ZDRMeshAddSource(
        mesh, makeSource(kZDRMeshSemanticNormal, 3, {0, 0, 1, 0, 0, 1, 0, 0, 1, 0, 0, 1}).get());
    ZDRMeshAddSource(mesh, makeSource(kZDRMeshSemanticTexcoord, 2, {0, 0, 1, 0, 1, 1, 0, 1}).get());
    ZDRMeshAppendElement(mesh, makeElement(kZDRMeshElementTriangles, {0, 1, 2, 0, 2, 3}).get());
    // An element without primitives must survive saving too. The description prints the counts as
    // 2 0 4, so a dropped element would show as a difference.
    ZDRMeshAppendElement(mesh, makeElement(kZDRMeshElementTriangles, {}).get());
    ZDRMeshAppendElement(mesh, makeElement(kZDRMeshElementLines, {0, 1, 1, 2, 2, 3, 3, 0}).get());
    // The description says whether the positions are interleaved, so this layout is part of what
    // is compared.
    return ZDRMeshCreateCopyWithInterleavedSources(mesh);
}

// Colour and picture both go to the diffuse property. The picture may be null, as for the rope,
// which is then described by its colour; where there is a picture, the description names that
// instead.
static HBRef<ZDRMaterial> makeMaterial(HBString* name, const ZDRColor4& color, ZDRImage* picture)
{
    auto material = ZDRMaterialCreate();
    ZDRMaterialSetName(material, name);
    ZDREffectCommonProfile* profile = ZDRMaterialGetCommonProfile(material);
    ZDREffectCommonProfileSetColor(profile, kZDREffectPropertyDiffuse, &color);
    ZDREffectCommonProfileSetImage(profile, kZDREffectPropertyDiffuse, picture);
    return material;
}

// The position is relative to the parent: the grand-voile at height 2 on a mast at height 1 ends
// up at height 3. Callers that need nothing more from the node ignore the result.
static HBRef<ZDRNode> addNode(ZDRNode* parent, HBString* name, const ZDRVector3& position)
{
    auto node = ZDRNodeCreate();
    ZDRNodeSetName(node, name);
    ZDRTransformsSetPosition(ZDRNodeGetTransform(node), position);
    ZDRNodeAddChildNode(parent, node);
    return node;
}

// Moves the node to x = 10 and back within a second of the scene's time.
static void animate(ZDRNode* node)
{
    auto keys =
        ZDRKeyframeControllerCreateWithCapacity(3, kZDRBaseTypeDouble, false, false, false, false);
    // These have to be doubles, since the controller was created for that type and is given only
    // their addresses. The keys fall at 0, 0.5 and 1 second, so a quarter of a second in, the node
    // is at x = 5.
    double positions[] = {0, 10, 0};
    for (int i = 0; i < 3; i++)
        ZDRKeyframeControllerSetKeyframeAtIndex(keys, i, &positions[i],
            kZDRKeyframeInterpolationLinear, nullptr, nullptr, nullptr, i * 0.5, 0, 0, 0);
    auto animation = ZDRKeyframedAnimationCreate();
    ZDRKeyframedAnimationSetController(animation, keys);
    // The duration matches the time of the last key, 2 * 0.5.
    ZDRAnimationSetDuration(animation, 1);
    // positionAt asks for moments of the scene's time, so the animation has to follow that clock.
    ZDRAnimationSetIsSceneTimeBased(animation, true);
    auto channel = ZDRCreateAnimationChannelWithObjectAndPath(node, "position.x"_hb);
    ZDRAnimationChannelSetAnimation(channel, animation);
    ZDREntityAddAnimationForKey(node, animation, channel, "cruise"_hb);
}

// The scene holds at least one example of each thing the description can tell apart: shared
// geometry, picture and plain colour, both kinds of camera, a light, an animation, and nodes that
// are hidden, translucent or left out of the file. The picture is named by its path, so that file
// must have been written before.
static HBRef<ZDRScene> makeScene(const std::string& picture)
{
    auto scene = ZDRSceneCreate();
    auto harbour = ZDRNodeCreate();
    ZDRNodeSetName(harbour, "harbour"_hb);

    auto image = ZDRImageCreateWithPath(HBStringCreate(picture).get());
    auto sail = ZDRGeometryCreate();
    ZDRGeometrySetMesh(sail, makeSail().get());
    ZDRGeometryAppendMaterial(sail, makeMaterial("cloth"_hb, {1, 1, 1, 1}, image).get());
    ZDRGeometryAppendMaterial(sail, makeMaterial("rope"_hb, {0.5f, 0.25f, 0, 1}, nullptr).get());

    auto ship = addNode(harbour, "Étoile"_hb, {0, 0, 0});
    auto mast = addNode(ship, "mât"_hb, {0, 1, 0});
    ZDRNodeSetGeometry(addNode(mast, "grand-voile"_hb, {0, 2, 0}).get(), sail);
    auto jib = addNode(mast, "foc"_hb, {3, 2, 0});
    // The same geometry as on the grand-voile, not a copy, to test that sharing survives in the
    // file.
    ZDRNodeSetGeometry(jib, sail);
    // Opacity, order and the hidden flag are printed only where they differ from 1, 0 and false,
    // so these nodes are given other values on purpose.
    ZDRNodeSetAlpha(jib, 0.5f);
    ZDRNodeSetRenderingPriority(jib, 2);
    ZDRNodeSetHidden(addNode(ship, "anchor"_hb, {-1, 0, 0}).get(), true);
    animate(ship);

    auto camera = ZDRCameraCreate();
    ZDRProjectionInfosSetYFov(&camera->projectionInfos, 50);
    ZDRNodeSetCamera(addNode(harbour, "from the pier"_hb, {0, 2, 20}).get(), camera);
    auto map = ZDRCameraCreate();
    ZDRProjectionInfosSetOrtho(&map->projectionInfos, true);
    ZDRProjectionInfosSetOrthographicScale(&map->projectionInfos, 30);
    ZDRNodeSetCamera(addNode(harbour, "from above"_hb, {0, 50, 0}).get(), map);
    auto beam = ZDRLightCreate();
    ZDRLightSetType(beam, kZDRLightTypeSpot);
    ZDRLightSetFloatAttenuation(beam, kZDRLightSpotOuterAngle, 30);
    ZDRNodeSetLight(addNode(harbour, "lighthouse"_hb, {40, 10, 0}).get(), beam);

    // What an editor adds to handle things with is no part of the scene.
    auto handle = addNode(harbour, "handle"_hb, {0, 0, 0});
    // Only the handle is marked. The arrow below it carries no mark of its own but is left out of
    // the file with its parent.
    ZDRNodeSetIsGizmo(handle, true);
    addNode(handle, "arrow"_hb, {1, 0, 0});

    ZDRSceneSetAttribute(scene, "defaultLight"_hb, kHBTrue);
    ZDRSceneSetRootNode(scene, harbour);
    return scene;
}

// Describing it

struct Line {
    std::string text;
    // False for a gizmo and everything below it. compare prints such a line but expects no
    // counterpart in the loaded scene.
    bool isSaved = true;
};

// Turns a scene into indented lines of text, parents before children, so that two scenes can be
// compared line by line. The constructor does all the work. The lines own their text and may
// outlive the scene, whereas the geometry pointers are of use only while it runs.
class Description {
public:
    explicit Description(ZDRScene* scene);
    std::vector<Line> lines;

private:
    void add(const std::string& text)
    {
        lines.push_back({std::string(size_t(indent), ' ') + text});
    }
    void addNode(ZDRNode* node);
    void addGeometry(ZDRGeometry* geometry);
    void addAttachments(ZDRNode* node);

    // In spaces. addNode raises it by 2 for what belongs to a node and lowers it by as much
    // afterwards, so it is back at 0 for the lines about the whole scene.
    int indent = 0;
    // In the order they were first met, not owned. The number printed for a geometry is its index
    // here plus 1.
    std::vector<ZDRGeometry*> geometries;
};

// Describes a geometry in full the first time and by number after that. Geometries are told apart
// by address, not content: the jib's line reads "geometry 1 again", and if loading gave each sail
// its own copy, a full "geometry 2" would appear there and the comparison would fail.
void Description::addGeometry(ZDRGeometry* geometry)
{
    for (size_t i = 0; i < geometries.size(); i++) {
        if (geometries[i] == geometry)
            return add(HBFormat("geometry %u again", i + 1));
    }
    // Added before the first line is printed, because that line takes its number from the size of
    // the list.
    geometries.push_back(geometry);
    ZDRMesh* mesh = ZDRGeometryGetMesh(geometry);
    std::string primitives;
    for (int64_t i = 0; i < ZDRMeshGetElementsCount(mesh); i++)
        primitives += HBFormat(" %d", ZDRMeshElementGetCount(ZDRMeshGetElementAtIndex(mesh, i)));
    ZDRMeshSource* positions = ZDRMeshGetVertices(mesh);
    ZDRVector3 last;
    // The last vertex is the one most likely to be wrong if offset or stride were lost; for the
    // sail it is 0 3 0. The mesh needs at least one vertex, as the index would otherwise be -1.
    ZDRMeshSourceGetValueAtIndexAsVector3(positions, &last, ZDRMeshSourceGetCount(positions) - 1);
    add(HBFormat("geometry %u: %d vertices, %s", geometries.size(),
        ZDRMeshSourceGetCount(positions),
        ZDRSourceAccessorIsInterleaved(ZDRMeshSourceGetAccessor(positions)) ? "interleaved"
                                                                            : "packed"));
    add(HBFormat("  last at %g %g %g, primitives%s", last.x, last.y, last.z, primitives));
    for (HBObject* object : *geometry->materials) {
        auto material = static_cast<ZDRMaterial*>(object);
        ZDREffectCommonProfile* profile = ZDRMaterialGetCommonProfile(material);
        ZDRImage* image = ZDREffectCommonProfileGetImage(profile, kZDREffectPropertyDiffuse);
        const ZDRColor4* color = ZDREffectCommonProfileGetColor(profile, kZDREffectPropertyDiffuse);
        // A picture goes before a colour: the cloth gives "picture of 16 x 16" although it also
        // has a white colour, the rope "colour 0.5 0.25 0".
        add(image ? HBFormat("  %@: picture of %g x %g", ZDRMaterialGetName(material),
                ZDRImageGetSize(image).x, ZDRImageGetSize(image).y)
                  : HBFormat("  %@: colour %g %g %g", ZDRMaterialGetName(material), color->r,
                      color->g, color->b));
    }
}

// The order of geometry, camera and light is fixed, since compare matches lines by their place.
void Description::addAttachments(ZDRNode* node)
{
    if (ZDRGeometry* geometry = ZDRNodeGetGeometry(node))
        addGeometry(geometry);
    if (ZDRCamera* camera = ZDRNodeGetCamera(node)) {
        const ZDRProjectionInfos& projection = camera->projectionInfos;
        // Just the number that matters for the kind of projection is printed: the scale of 30 for
        // the view from above, the 50 degrees for the one from the pier.
        add(ZDRProjectionInfosGetOrtho(&projection)
                ? HBFormat("camera, orthographic, scale %g", projection.orthographicScale)
                : HBFormat("camera, %g degrees high", projection.yFov));
    }
    if (ZDRLight* light = ZDRNodeGetLight(node))
        add(HBFormat("light of type %d, %g degrees wide", ZDRLightGetType(light),
            ZDRLightGetFloatAttenuation(light, kZDRLightSpotOuterAngle)));
}

// Writes the node's own line, then its attachments and children two spaces further in, by calling
// itself for each child.
void Description::addNode(ZDRNode* node)
{
    // Remembers where this node's lines begin, so that the loop at the end can reach the whole
    // subtree.
    size_t first = lines.size();
    ZDRVector3 position;
    ZDRTransformsGetPosition(ZDRNodeGetTransform(node), &position);
    std::string text =
        HBFormat("%@ at %g %g %g", ZDRNodeGetName(node), position.x, position.y, position.z);
    if (ZDRNodeIsHidden(node))
        text += ", hidden";
    if (ZDRNodeGetAlpha(node) != 1)
        text += HBFormat(", opacity %g", ZDRNodeGetAlpha(node));
    if (ZDRNodeGetRenderingPriority(node))
        text += HBFormat(", order %d", ZDRNodeGetRenderingPriority(node));
    add(text);
    indent += 2;
    addAttachments(node);
    ZDRNodeApplyChildren(node, [this](ZDRNode* child) { addNode(child); });
    indent -= 2;
    // The gizmo test is part of the condition, so for an ordinary node the loop ends at once. For
    // the handle it marks the handle's line and the arrow's, which by now has been added.
    for (size_t i = first; i < lines.size() && ZDRNodeIsGizmo(node); i++)
        lines[i].isSaved = false;
}

// Where the ship is at a moment of the scene's time.
static double positionAt(ZDRScene* scene, double time)
{
    ZDRModelValueStoragePrepareNextFrame(ZDRSceneGetModelValueStorage(scene));
    ZDRAnimationManagerApply(ZDRSceneGetAnimationManager(scene), 0, time);
    // Kept if the ship isn't found. The animation stays between 0 and 10, so -1 can't be mistaken
    // for a real position.
    ZDRVector3 position{-1, 0, 0};
    if (ZDRNode* ship = ZDRNodeGetNodeWithName(ZDRSceneGetRootNode(scene), "Étoile"_hb))
        ZDRTransformsGetPosition(ZDRNodeGetTransform(ship), &position);
    return position.x;
}

// The nodes are described before positionAt moves the ship. The lock is held until the end, so
// tree, attribute and animated positions are all read under it.
Description::Description(ZDRScene* scene)
{
    ZDREntityLockScene lock(scene);
    addNode(ZDRSceneGetRootNode(scene));
    add(HBFormat("default light: %@", ZDRSceneGetAttribute(scene, "defaultLight"_hb)));
    // Each call applies its own time, so it doesn't matter which of the two is evaluated first.
    // The line reads "from 0 to 10".
    add(HBFormat("the ship sails from %g to %g", positionAt(scene, 0), positionAt(scene, 0.5)));
    // Puts the ship back to its start. It could otherwise stay at x = 10 and be saved or described
    // there the next time.
    positionAt(scene, 0);
}

// Comparing

static void printLine(const std::string& written, const std::string& read)
{
    constexpr int64_t kWidth = 54;
    // Counted by the string class because size() would count UTF-8 bytes: "Étoile" has 6 letters
    // but 7 bytes, and the column would shift.
    int64_t length = HBStringCreate(written)->length();
    HBPrint("  %s%s | %s\n", written,
        std::string(size_t(std::max(kWidth - length, int64_t(0))), ' '), read);
}

// Walks both lists and prints them side by side, stopping after the first pair that differs, so
// the last line shown is the culprit. Lines that aren't saved use up nothing from the list that
// was read.
static bool compare(const std::vector<Line>& written, const std::vector<Line>& read)
{
    size_t next = 0;
    for (const Line& line : written) {
        bool isThere = line.isSaved && next < read.size();
        printLine(line.text, isThere ? read[next].text : line.isSaved ? "" : "(not saved)");
        // next moves on only for a saved line with a counterpart; the test of isThere comes first
        // and keeps the index within the list.
        if (line.isSaved && (!isThere || read[next++].text != line.text))
            return false;
    }
    // Lines left over mean that the file held more than was written.
    return next == read.size();
}

static HBRef<ZDRScene> loadScene(HBURL* url)
{
    // Errors are printed from the callback, so the caller only has to check for null.
    return ZDRSceneSourceCreateSceneAtIndex(ZDRSceneSourceCreateWithURL(url).get(), 0, nullptr,
        [](float, ZDRSceneSourceStatus, HBError* error, bool*) {
            if (error)
                HBPrint("%@\n", HBErrorCopyLocalizedDescription(error));
        });
}

// Describes the scene, writes it, loads the file and compares the two descriptions. False covers a
// failed write, a failed load and a difference alike. The options may be null, as for the plain
// file.
static bool saveAndLoad(ZDRScene* scene, const std::string& path, HBDictionary* options)
{
    auto url = HBURLCreateWithFileSystemPath(path, false);
    auto written = Description(scene).lines;
    {
        // The block ends this lock before the file is loaded. Description takes its own, so none
        // is needed around that.
        ZDREntityLockScene lock(scene);
        if (!ZDRIOWriteSceneToURL(url, scene, options, nullptr))
            return false;
    }
    HBPrint("\n%s, %d bytes\n", path, HBFileGetSize(path).value_or(0));
    auto loaded = loadScene(url);
    return loaded && compare(written, Description(loaded).lines);
}

// A chequered picture.
static bool writePicture(const std::string& path)
{
    auto bitmap = HGBitmapCreate(16, 16);
    for (int i = 0; i < 16 * 16; i++) {
        // i / 16 + i is 17 * row + column, and 17 is one more than a multiple of 8, so the bands
        // of four pixels move one to the left with each row: the first change comes at column 4 in
        // row 0 and at column 3 in row 1.
        uint8_t brightness = (i / 16 + i) / 4 % 2 ? 255 : 100;
        uint8_t pixel[] = {brightness, brightness, 100, 255};
        // Four bytes a pixel, with the rows of 64 bytes following one another without a gap.
        std::copy_n(pixel, 4, bitmap->bytes() + 4 * i);
    }
    return HBFileWrite(path, HGBitmapCopyEncoded(bitmap, HGFileFormat::PNG).get());
}

int main(int count, char** arguments)
{
    if (count != 2) {
        HBPrint("usage: %s <folder for the files>\n", arguments[0]);
        return 2;
    }
    std::string folder = arguments[1], picture = folder + "/cloth.png";
    // The folder comes first, then the picture in it, and both before makeScene, which refers to
    // the picture by path.
    if (!HBFileMakeFolders(folder) || !writePicture(picture)) {
        HBPrint("Can't write into %s\n", folder);
        return 1;
    }
    auto scene = makeScene(picture);
    auto zipped = HBDictionaryCreate({{kZDRIOCreatePropertyListShouldZip, kHBTrue}});
    auto whole = HBDictionaryCreate({{kZDRIOSerializationKeepsReferencesToFiles, kHBFalse}});
    // Stops at the first file that fails, so later ones aren't written and "This file" below means
    // the last one printed. All three start from the same scene, which each description leaves at
    // time 0.
    bool isEqual = saveAndLoad(scene, folder + "/plain.zdr", nullptr)
        && saveAndLoad(scene, folder + "/zipped.zdr", zipped)
        && saveAndLoad(scene, folder + "/whole.zdr", whole);
    HBPrint("\n%s\n", isEqual ? "All three files hold the scene." : "This file is different.");
    return isEqual ? 0 : 1;
}
