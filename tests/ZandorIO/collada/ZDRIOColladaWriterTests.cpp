/*
 * Writes scenes as COLLADA, reads them back and compares descriptions of both, or looks at the
 * text and the files that were written. Two tests feed on makeRandomScene, which builds a tree of
 * nodes with geometries, cameras, lights and morphs from one Random; one of them also adds
 * animations. linesOf turns a scene into the lines that compareScenes takes. The other tests build
 * small scenes by hand for single rules about identifiers, pictures, errors and things that are
 * left out. Files go to a TemporaryFolder that belongs to the test.
 */
#include "Host/Base/GermanLocale.h"
#include "LogLines.h"
#include "PictureFiles.h"
#include "TemporaryFolder.h"
#include "ZandorIO/collada/SceneText.h"

#include <random>
#include <regex>

static HBRef<HBURL> fileIn(const TemporaryFolder& folder, const char* name)
{
    return HBURLCreateWithFileSystemPath(folder / name);
}

// The first word of a test's random numbers.
struct Random {
    // The seed has to be declared before the source, since members are initialised in the order of
    // their declaration. To repeat a failure, put the seed from the test's trace here.
    uint32_t seed = std::random_device()();
    std::mt19937 source{seed};

    // Gives 0 to count - 1, so count must not be 0. Callers cast the result to enumerations and
    // use it as an index.
    uint32_t below(uint32_t count) { return source() % count; }
    bool is() { return below(2); }
    double number(double from = 0, double to = 1)
    {
        return std::uniform_real_distribution<>(from, to)(source);
    }
    VORVector3 vector(double from, double to)
    {
        return {number(from, to), number(from, to), number(from, to)};
    }
    // The order in which a call's arguments are evaluated is left to the compiler, so one seed can
    // give other colours in another build. The braces in vector() do fix the order.
    HBRef<HGColor> color() { return HGColorCreate(number(), number(), number(), number()); }
};

static HBRef<HBString> makeName(Random& random)
{
    // With five names, nodes, materials and lights of one scene often share a name, so the writer
    // has to cope with duplicates as well as with letters outside ASCII.
    static constexpr const char* kNames[] = {"wheel", "Tür", "腕", "a-b_c", "шар2"};
    return HBStringCreate(kNames[random.below(5)]);
}

static HBRef<VORMaterial> makeRandomMaterial(Random& random, const HBRef<HBURL>& picture)
{
    HBString* const models[] = {VORLightingModelPhong, VORLightingModelBlinn,
        VORLightingModelLambert, VORLightingModelConstant};
    auto material = VORMaterial::material();
    material->setName(makeName(random));
    material->setLightingModelName(models[random.below(4)]);
    // About half of the properties keep their default contents, so defaults are tested along with
    // colours.
    for (auto& property :
        {material->ambient(), material->diffuse(), material->specular(), material->emission(),
            material->reflective(), material->transparent(), material->multiply()}) {
        if (random.is())
            property->setContents(random.color());
    }
    // One property in four gets the picture, which replaces a colour set above.
    for (auto& property : {material->diffuse(), material->normal(), material->multiply()}) {
        if (random.below(4))
            continue;
        property->setContents(picture);
        // The wrap modes are drawn from 1 to 4, while the filter modes below start at 0.
        property->setWrapS(VORWrapMode(1 + random.below(4)));
        property->setMipFilter(VORFilterMode(random.below(3)));
        property->setIntensity(random.is() ? 1 : random.number());
        // The matrix scales in X and Y and has its translation in the last row, where 0.5 moves
        // the picture in Y.
        if (random.is())
            property->setContentsTransform(
                {random.number(), 0, 0, 0, 0, random.number(), 0, 0, 0, 0, 1, 0, 0, 0.5, 0, 1});
    }
    // Half of the values lie between 0 and 1, and the others are exactly 0 or 1, which a random
    // fraction would hardly ever hit.
    material->setShininess(random.is() ? random.number() : random.below(2));
    material->setTransparency(random.number());
    material->setTransparencyMode(VORTransparencyMode(random.below(2)));
    material->setIndexOfRefraction(random.number(1, 2));
    material->setFresnelExponent(random.is() ? 0 : random.number());
    material->setLitPerPixel(random.is());
    material->setDoubleSided(random.is());
    material->setCullMode(VORCullMode(random.below(2)));
    material->setLocksAmbientWithDiffuse(random.is());
    material->setAvoidsOverLighting(random.is());
    material->setWritesToDepthBuffer(random.is());
    material->setReadsFromDepthBuffer(random.is());
    return material;
}

static HBRef<VORGeometry> makeRandomGeometry(Random& random, const HBRef<HBURL>& picture)
{
    HBRef<VORGeometry> geometry;
    switch (random.below(4)) {
    case 0:
        geometry = VORBox::boxWithWidth(random.number(), 1, 2, 0);
        break;
    case 1:
        geometry = VORPyramid::pyramidWithWidth(1, random.number(), 1);
        break;
    case 2:
        geometry = VORPlane::planeWithWidth(2, random.number());
        break;
    default: {
        std::vector<VORVector3> points;
        for (int i = 0; i < 3; i++)
            points.push_back(random.vector(-1, 1));
        const uint8_t indexes[] = {0, 1, 1, 2, 2, 0};
        auto source = VORGeometrySource::geometrySourceWithVertices(points.data(), 3);
        auto lines = VORGeometryElement::geometryElementWithData(
            HBDataCreate(indexes, sizeof indexes), VORGeometryPrimitiveTypeLine, 3, 1);
        geometry = VORGeometry::geometryWithSources({source}, {lines});
    }
    }
    geometry->setName(makeName(random));
    // One to three materials are put in at the front, whatever the number of elements. The outline
    // has a single element, so it can have more materials than it uses.
    for (uint32_t i = 1 + random.below(3); i; i--)
        geometry->insertMaterial(makeRandomMaterial(random, picture), 0);
    return geometry;
}

static HBRef<VORCamera> makeRandomCamera(Random& random)
{
    auto camera = VORCamera::camera();
    camera->setName(makeName(random));
    // An angle of 0 is drawn on purpose in half of the cases, beside angles from 10 to 90.
    camera->setXFov(random.is() ? 0 : random.number(10, 90));
    camera->setYFov(random.number(10, 90));
    // The near distance is at most 1 and the far one at least 10, so the range is never empty or
    // reversed.
    camera->setZNear(random.number(0.1, 1));
    camera->setZFar(random.number(10, 90));
    camera->setAutomaticallyAdjustsZRange(random.is());
    camera->setUsesOrthographicProjection(random.is());
    camera->setOrthographicScale(random.number(1, 9));
    camera->setFocalBlurRadius(random.is() ? 0 : random.number());
    camera->setFocalDistance(random.number());
    camera->setFocalSize(random.number());
    camera->setAperture(random.number());
    return camera;
}

static HBRef<VORLight> makeRandomLight(Random& random)
{
    HBString* const types[] = {
        VORLightTypeAmbient, VORLightTypeDirectional, VORLightTypeOmni, VORLightTypeSpot};
    auto light = VORLight::light();
    light->setName(makeName(random));
    light->setType(types[random.below(4)]);
    light->setColor(HGColorCreate(random.number(), random.number(), random.number()));
    // Start is 0 to 2 and end 0 to 8, drawn independently, so the end can be 0 or come before the
    // start.
    light->setAttenuationStart(random.below(3));
    light->setAttenuationEnd(random.below(9));
    light->setAttenuationFalloffExponent(random.below(4));
    // The inner angle ends where the outer one begins, at 30, so the inner cone is never the wider
    // one.
    light->setSpotInnerAngle(random.number(0, 30));
    light->setSpotOuterAngle(random.number(30, 60));
    light->setSpotFalloffExponent(random.number(0, 3));
    light->setCastsShadow(random.is());
    light->setShadowColor(random.color());
    light->setShadowRadius(random.number(0, 9));
    light->setZNear(random.number(1, 2));
    light->setZFar(random.number(20, 30));
    return light;
}

static void addRandomNodes(
    Random& random, const HBRef<VORNode>& parent, int depth, const HBRef<HBURL>& picture)
{
    // Each call adds one to three nodes and goes one level deeper until depth is 0. A depth of 2
    // gives three levels, so between 3 and 3 + 9 + 27 = 39 nodes.
    for (uint32_t i = 1 + random.below(3); i; i--) {
        auto node = VORNode::node();
        node->setName(makeName(random));
        node->setPosition(random.vector(-9, 9));
        VORVector3 axis = random.vector(-1, 1);
        // The axis is not normalised, so a scene also holds axes of other lengths than 1.
        node->setRotation({axis.x, axis.y, axis.z, random.number(0, 3)});
        node->setScale(random.is() ? VORVector3{1, 1, 1} : random.vector(0.5, 2));
        node->setHidden(!random.below(4));
        node->setOpacity(random.is() ? 1 : random.number());
        node->setRenderingOrder(random.is() ? 0 : int64_t(random.below(9)));
        if (random.is())
            node->setGeometry(makeRandomGeometry(random, picture));
        if (!random.below(3))
            node->setCamera(makeRandomCamera(random));
        if (!random.below(3))
            node->setLight(makeRandomLight(random));
        // The morph replaces any geometry from above with a plane, because its targets are planes
        // and need the same number of vertices. With another number the writer leaves the morph
        // out, and the scenes would differ after reading.
        if (!random.below(4)) {
            node->setGeometry(VORPlane::planeWithWidth(1, 1));
            node->setMorpher(VORMorpher::morpher());
            node->morpher()->setTargets(
                {VORPlane::planeWithWidth(2, 1), VORPlane::planeWithWidth(1, 3)});
            // Target 0 keeps its default weight. moveRandomly animates weights[1], so there must
            // be at least two targets.
            node->morpher()->setWeightForTargetAtIndex(random.number(), 1);
            node->morpher()->setCalculationMode(VORMorpherCalculationMode(random.below(2)));
        }
        parent->addChildNode(node);
        if (depth)
            addRandomNodes(random, node, depth - 1, picture);
    }
}

static SceneLines linesOf(const HBRef<VORScene>& scene)
{
    // The flush comes before the core object is read, so that the lines also show what was set
    // just before.
    VORTransaction::flush();
    HBRef<ZDRScene> core = HBCast<ZDRScene>(scene->coreObject());
    return describeScene(core);
}

static HBRef<VORScene> makeRandomScene(Random& random, const HBRef<HBURL>& picture)
{
    auto scene = VORScene::scene();
    // The start is below 1 and the end at least 1, so the scene's time never runs backwards.
    scene->setStartTime(random.number());
    scene->setEndTime(random.number(1, 9));
    addRandomNodes(random, scene->rootNode(), 2, picture);
    return scene;
}

TEST(ZDRIOColladaWriter, GivesBackWhatTheScenesOfApplicationsHave)
{
    TemporaryFolder folder;
    auto pixels = encodeBlackPicture("png", 8, 4);
    folder.write("a picture.png", {pixels.begin(), pixels.end()});
    // The first failure ends the loop, so the scene it is about is not followed by others. A new
    // Random in each round lets a failing scene be made again from its own seed, without the
    // rounds before it.
    for (int i = 0; i < 300 && !testing::Test::HasFailure(); i++) {
        Random random;
        SCOPED_TRACE(random.seed);
        // The space in the picture's name has to survive the way through a URL in the document.
        auto scene = makeRandomScene(random, fileIn(folder, "a picture.png"));
        auto file = fileIn(folder, "scene.dae");
        ASSERT_TRUE(scene->writeToURL(file, nullptr, nullptr));
        auto read = VORScene::sceneWithURL(file);
        ASSERT_TRUE(read);
        EXPECT_EQ(compareScenes(linesOf(scene), linesOf(read)), "");
    }
}

// A turn, a place, a colour or weights, and some of them twice, one after the other.
static void moveRandomly(Random& random, const HBRef<VORNode>& node)
{
    // Adds the values as a keyframe animation in scene time, and in half of the cases a group that
    // plays it again. The random draws happen inside, so the number of calls changes everything
    // that is drawn later.
    auto move = [&](const HBRef<VORAnimatable>& owner, HBString* keyPath,
                    const HBArrayOf<HBObject>& values) {
        auto animation = HCKeyframeAnimationCreate(keyPath);
        animation->values = values;
        animation->duration = random.number(1, 2);
        animation->usesSceneTimeBase = true;
        animation->calculationMode =
            random.is() ? kHCCalculationModeCubic : kHCCalculationModeLinear;
        owner->addAnimation(animation);
        // The first animation lasts less than 2, and the group begins at 2, so the two never
        // overlap on the same key path. The group holds the animation twice, which gives two
        // members with one target.
        auto later = HCAnimationGroupCreate();
        later->animations = {animation, animation};
        later->beginTime = 2;
        later->duration = 2;
        later->usesSceneTimeBase = true;
        if (random.is())
            owner->addAnimation(later);
    };
    HBArrayOf<HBObject> colors{random.color(), random.color()};
    // Both keys have the same axis, so the angle alone changes, from 0 to 6.
    if (random.is())
        move(node, "rotation"_hb,
            {VORBoxValue(VORVector4{0, 1, 0, 0}), VORBoxValue(VORVector4{0, 1, 0, 6})});
    if (random.is())
        move(node, "position.x"_hb, {HBNumberCreate(1), HBNumberCreate(7)});
    // A light or a geometry with a material is not on every node, so each owner is checked before
    // it is moved.
    if (node->geometry() && node->geometry()->firstMaterial())
        move(node->geometry()->firstMaterial(), "diffuse.color"_hb, colors);
    if (node->light())
        move(node->light(), "color"_hb, colors);
    if (node->morpher())
        move(node->morpher(), "weights[1]"_hb, {HBNumberCreate(0), HBNumberCreate(1)});
}

// The preference is read from the user's folder.
TEST(ZDRIOColladaWriterAlone, KeepsToTheSchemaInAnyLocale)
{
    // German writes 0.5 with a comma, which is no valid number in the schema. Numbers must come
    // out with a point whatever the locale is.
    GermanLocale locale;
    TemporaryFolder folder;
    // The file has to be there and the variable has to point to its folder before the scenes are
    // written. The variable holds for the whole process and is not put back here.
    folder.write("vorlane.conf", "[Vorlane]\nUseIOStrictMode=true\n");
    setenv("XDG_CONFIG_HOME", folder.path.c_str(), true);
    auto pixels = encodeBlackPicture("png", 8, 4);
    folder.write("ü.png", {pixels.begin(), pixels.end()});
    // This option asks the reader to check the document, so that a breach of the schema makes the
    // loading fail instead of passing unnoticed.
    auto isChecked = HBDictionaryCreate({{VORSceneSourceCheckConsistencyKey, kHBTrue}});
    for (int i = 0; i < 20 && !testing::Test::HasFailure(); i++) {
        Random random;
        SCOPED_TRACE(random.seed);
        auto scene = makeRandomScene(random, fileIn(folder, "ü.png"));
        // Used as a walk over the nodes below the root: the block returns false for each, so none
        // is collected, and the result is dropped.
        scene->rootNode()->childNodesPassingTest([&](const HBRef<VORNode>& node, bool*) {
            moveRandomly(random, node);
            return false;
        });
        auto file = fileIn(folder, "scene.dae");
        ASSERT_TRUE(scene->writeToURL(file, nullptr, nullptr));
        HBRef<HBError> error;
        auto read = VORScene::sceneWithURL(file, isChecked, &error);

        // The message is built only when the assertion fails, that is, when there is no scene, so
        // the error is not touched after a successful reading.
        ASSERT_TRUE(read) << HBFormat("%@", error->userInfo);
        EXPECT_EQ(compareScenes(linesOf(scene), linesOf(read)), "");
    }
}

// They take the last colour within a light, look for both sides within the profile, and for an
// exponent as shininess. Sizes mean something only with the shape of the picture.
TEST(ZDRIOColladaWriter, SaysWhereOtherProgramsLook)
{
    TemporaryFolder folder;
    auto material = VORMaterial::material();
    material->setLightingModelName(VORLightingModelBlinn);
    material->setShininess(0.8);
    material->setDoubleSided(true);
    // One node carries the geometry, the camera and the light, so a single document has all the
    // places that the patterns look for.
    auto card = VORNode::nodeWithGeometry(VORPlane::planeWithWidth(1, 1));
    card->geometry()->setFirstMaterial(material);
    card->setCamera(VORCamera::camera());
    card->camera()->setUsesOrthographicProjection(true);
    card->camera()->setOrthographicScale(3);
    card->setLight(VORLight::light());
    card->light()->setColor(HGColorCreate(1, 0, 0));
    card->light()->setShadowColor(HGColorCreate(0, 0, 1));
    auto scene = VORScene::scene();
    scene->rootNode()->addChildNode(card);
    // The light is written anew as each type, because the colour must come last whichever type it
    // has.
    for (auto type :
        {VORLightTypeAmbient, VORLightTypeDirectional, VORLightTypeOmni, VORLightTypeSpot}) {
        card->light()->setType(type);
        ASSERT_TRUE(scene->writeToURL(fileIn(folder, "scene.dae"), nullptr, nullptr));
        auto text = folder.read("scene.dae");
        // In these patterns [^] matches any character, line breaks included. The first one fails
        // if another colour follows the red one before the light ends, which the blue shadow
        // colour would do if it were written later. The shininess of 0.8 has to appear as 80.
        for (auto pattern : {"<color>1 0 0</color>(?![^]*<color[^]*</light>)",
                 "<shininess>\\s*<float>80", "<double_sided>1</double_sided>[^]*</profile_COMMON>",
                 "<camera [^>]*name=", "<ymag>3</ymag>\\s*<aspect_ratio>1.7"})
            EXPECT_TRUE(std::regex_search(text, std::regex(pattern))) << pattern << text;
    }
}

// Some know things by their identifiers, and not by their names.
TEST(ZDRIOColladaWriter, IdentifiesThingsByTheirNamesAlsoWhenTheyMove)
{
    TemporaryFolder folder;
    auto scene = VORScene::scene();
    // Identifiers must be unique in a document, so just one of the two legs can have the plain
    // name. The test asks that one does, and does not say which.
    for (HBString* name : {"arm"_hb, "leg"_hb, "leg"_hb}) {
        auto node = VORNode::node();
        node->setName(name);
        auto slide = HCBasicAnimationCreate("position.x"_hb);
        slide->fromValue = HBNumberCreate(0.0);
        slide->toValue = HBNumberCreate(1.0);
        scene->addSceneAnimation(slide, "slide"_hb, node);
        scene->rootNode()->addChildNode(node);
    }
    ASSERT_TRUE(scene->writeToURL(fileIn(folder, "new.zdr")));
    auto opened = VORScene::sceneWithURL(fileIn(folder, "new.zdr"));
    ASSERT_TRUE(opened);
    // The scene is checked as it was built and again after it went through a file of its own
    // format, where the names and animations have been read back.
    for (const auto& each : {scene, opened}) {
        ASSERT_TRUE(each->writeToURL(fileIn(folder, "scene.dae")));
        auto text = folder.read("scene.dae");
        // The slash after "arm" shows that the animation's target uses the same identifier as the
        // node.
        for (auto part : {"<node id=\"arm\"", "target=\"arm/", "<node id=\"leg\""})
            EXPECT_NE(text.find(part), text.npos) << part << text;
    }
}

// What the document refers to is a file beside it, or what the delegate says.
TEST(ZDRIOColladaWriter, NamesPicturesSoThatTheirFolderCanMove)
{
    struct Delegate : ZDRSceneExportDelegate {
        bool writesFiles = true;

        // The URL that is returned stands for the picture in the document. In the first mode a PNG
        // is put beside the document under another name, and in the second a web address is
        // returned and nothing is written.
        HBRef<HBURL> writeImage(const HBRef<HGImage>& picture, const HBRef<HBURL>& documentURL,
            const HBRef<HBURL>& originalURL) override
        {
            if (!writesFiles)
                return HBURLCreate("https://example.org/tiles.png");
            // This is reached only in the way where the material was given a file, so the original
            // URL has to be passed on.
            EXPECT_TRUE(originalURL);
            auto url = HBURLCreate("their%20own.png", documentURL);
            EXPECT_TRUE(HBFileWrite(
                url->copyFileSystemPath()->text(), HGImageCopyEncoded(picture, HGFileFormat::PNG)));
            return url;
        }
    };
    for (auto way :
        {"from a file", "from memory", "with a delegate", "with one that writes no file"}) {
        SCOPED_TRACE(way);
        std::string_view name = way;
        TemporaryFolder folder;
        auto pixels = encodeBlackPicture("png", 8, 4);
        // The name has a percent sign, a space, a number sign and a letter outside ASCII. Percent
        // and number signs have a meaning of their own in URLs, so they must be escaped.
        auto path = folder.write("here/100% ü #1.png", pixels);
        auto material = VORMaterial::material();
        // Contents decoded from bytes have no file to refer to, so the writer has to make one.
        if (name == "from memory")
            material->diffuse()->setContents(HGImageSourceCreateImage(HGImageSourceCreateWithData(
                HBDataCreate(pixels.data(), int64_t(pixels.size())).get())
                                                                          .get()));
        else
            material->diffuse()->setContents(HBURLCreateWithFileSystemPath(path));
        auto scene = VORScene::scene();
        scene->rootNode()->addChildNode(VORNode::nodeWithGeometry(VORPlane::planeWithWidth(1, 1)));
        scene->rootNode()->childNodes().at(0)->geometry()->setFirstMaterial(material);
        // The lines are taken while the picture still has its old place. Further down it may be
        // removed, and its folder gets another name.
        auto lines = linesOf(scene);
        bool isDelegated = name == "with a delegate";
        auto delegate = name.starts_with("with") ? HBCreate<Delegate>() : nullptr;
        if (delegate)
            delegate->writesFiles = isDelegated;
        ASSERT_TRUE(scene->writeToURL(fileIn(folder, "here/a scene.dae"), nullptr, delegate));
        // Without the original, the reader can find the picture only in the file that the delegate
        // wrote.
        if (isDelegated)
            std::filesystem::remove(path);
        // An absolute path in the document would point into "here", which no longer exists after
        // this.
        std::filesystem::rename(folder / "here", folder / "there");
        auto read = VORScene::sceneWithURL(fileIn(folder, "there/a scene.dae"));
        ASSERT_TRUE(read);
        EXPECT_EQ(compareScenes(lines, linesOf(read)), "");
    }
}

static HBRef<VORMaterial> makeMaterialWithPicture(int64_t width)
{
    // A picture of one row with four bytes to a pixel, all 255. Pictures of the same width are
    // equal in content though they are separate objects, and other widths make other pictures.
    std::vector<uint8_t> pixels(size_t(width * 4), 255);
    return VORMaterial::materialWithContents(HGImageCreate(
        {.width = width, .height = 1, .bytesPerRow = width * 4}, pixels.data(), width * 4));
}

TEST(ZDRIOColladaWriter, WritesAPictureFromMemoryOnce)
{
    TemporaryFolder folder;
    auto scene = VORScene::scene();
    auto box = VORBox::boxWithWidth(1, 1, 1, 0);
    scene->rootNode()->addChildNode(VORNode::nodeWithGeometry(box));
    box->setMaterials(
        {makeMaterialWithPicture(1), makeMaterialWithPicture(2), makeMaterialWithPicture(3)});
    // Saves the scene under the same name again and counts the files in the folder of its
    // textures, so files left by earlier saves count as well.
    auto countAfterSave = [&] {
        EXPECT_TRUE(scene->writeToURL(fileIn(folder, "box.dae"), nullptr, nullptr));
        auto files = std::filesystem::directory_iterator(folder / "box_textures");
        return std::distance(begin(files), end(files));
    };
    // Saving again must neither add copies nor lose a picture, so the count stays at 3.
    for (int i = 0; i < 4; i++)
        EXPECT_EQ(countAfterSave(), 3) << i;

    // The copy still refers to the pictures in box_textures. It must be made, and its lines taken,
    // before the materials change and box.dae is written over.
    std::filesystem::copy(folder / "box.dae", folder / "before.dae");
    auto before = linesOf(scene);
    // Widths 1 and 3 are new objects with the old content and must find their files again. Only
    // width 4 is new, which makes 4 files, as the picture of width 2 stays for the older document.
    box->setMaterials(
        {makeMaterialWithPicture(1), makeMaterialWithPicture(4), makeMaterialWithPicture(3)});
    EXPECT_EQ(countAfterSave(), 4);
    for (auto& [name, lines] : {std::pair("before.dae", before), {"box.dae", linesOf(scene)}}) {
        auto read = VORScene::sceneWithURL(fileIn(folder, name));
        EXPECT_EQ(compareScenes(lines, linesOf(read)), "") << name;
    }
}

TEST(ZDRIOColladaWriter, KeepsWhatToolsHaveNotedOfPictures)
{
    TemporaryFolder folder;
    folder.write("tiles.png", encodeBlackPicture("png", 8, 4));
    auto scene = VORScene::scene();
    scene->rootNode()->addChildNode(VORNode::nodeWithGeometry(VORPlane::planeWithWidth(1, 1)));
    scene->rootNode()->childNodes().at(0)->geometry()->setFirstMaterial(
        VORMaterial::materialWithContents(fileIn(folder, "tiles.png")));
    // Needed before imageIn looks into the effect slot, which belongs to the core side of the
    // material.
    VORTransaction::flush();
    auto imageIn = [](const HBRef<VORScene>& shown) {
        auto material = shown->rootNode()->childNodes().at(0)->geometry()->firstMaterial();
        return material->diffuse()->effectSlot()->image;
    };
    auto noted = imageIn(scene);
    // The ampersand has to be escaped in XML, and the ö tests the encoding.
    ZDRImageSetAttribute(noted, kZDRImageLocation, "Office & Köln"_hb);
    // The picture really lies beside the document, so this path shows that the note is kept as it
    // is and not worked out anew.
    ZDRImageSetAttribute(noted, kZDRImageRelativePath, "../tiles.png"_hb);
    ASSERT_TRUE(scene->writeToURL(fileIn(folder, "scene.dae"), nullptr, nullptr));
    auto image = imageIn(VORScene::sceneWithURL(fileIn(folder, "scene.dae")));
    ASSERT_TRUE(image);
    for (HBString* key : {kZDRImageLocation, kZDRImageRelativePath})
        EXPECT_TRUE(HBEqual(ZDRImageGetAttribute(image, key), ZDRImageGetAttribute(noted, key)));
}

TEST(ZDRIOColladaWriter, LeavesTheOldFileWhenItDoesNotFinish)
{
    LogLines log;
    TemporaryFolder folder;
    folder.write("old.dae", "old");
    folder.write("file", "");
    const struct {
        const char* name;
        float end; // where the work is stopped
    } cases[] = {{"old.dae", 0}, {"old.dae", 0.35f}, {"old.dae", 0.8f}, {"file/scene.dae", 2}};
    // A case with an end up to 0.8 stops when the progress reaches it, and an end of 0 stops at
    // the first report. In the last case "file" is not a folder, so writing fails by itself, and
    // the end of 2 is beyond any progress.
    for (auto [name, end] : cases) {
        int errorCount = 0;
        EXPECT_FALSE(VORScene::scene()->writeToURL(fileIn(folder, name), nullptr, nullptr,
            [&, end = end](float progress, HBError* error, bool* stop) {
                errorCount += error != nullptr;
                *stop = progress >= end;
            }))
            << name << end;
        // Being stopped is not reported as an error, while the failure is reported exactly once.
        EXPECT_EQ(errorCount, end > 1);
        EXPECT_EQ(folder.read("old.dae"), "old");
        auto files = std::filesystem::directory_iterator(folder.path);
        // Only "old.dae" and "file" may be there, so no half-written file is left behind. The
        // empty braces make the end iterator.
        EXPECT_EQ(std::distance(files, {}), 2);
    }
}

// They would be a small square that stands upright. What is on their node stays.
TEST(ZDRIOColladaWriter, LeavesOutEndlessFloors)
{
    TemporaryFolder folder;
    auto scene = VORScene::scene();
    auto floor = VORNode::nodeWithGeometry(VORFloor::floor());
    floor->addChildNode(VORNode::nodeWithGeometry(VORPlane::planeWithWidth(1, 1)));
    scene->rootNode()->addChildNode(floor);
    auto file = fileIn(folder, "scene.dae");
    ASSERT_TRUE(scene->writeToURL(file, nullptr, nullptr));
    auto read = VORScene::sceneWithURL(file)->rootNode()->childNodes();
    // The node is kept without its geometry, and the plane below it is still there with its own.
    ASSERT_EQ(read.count(), 1);
    EXPECT_FALSE(read.at(0)->geometry());
    ASSERT_EQ(read.at(0)->countOfChildNodes(), 1);
    EXPECT_TRUE(read.at(0)->objectInChildNodesAtIndex(0)->geometry());
}

// Such a morph does nothing, and readers refuse a document with it.
TEST(ZDRIOColladaWriter, LeavesOutMorphsIntoAnotherNumberOfVertices)
{
    LogLines log;
    TemporaryFolder folder;
    auto scene = VORScene::scene();
    auto plane = VORNode::nodeWithGeometry(VORPlane::planeWithWidth(1, 1));
    plane->setMorpher(VORMorpher::morpher());
    // A box has more vertices than a plane, so the two cannot be blended vertex by vertex.
    plane->morpher()->setTargets({VORBox::boxWithWidth(1, 1, 1, 0)});
    // The animation aims at a weight of the morph that is left out, so it must not get into the
    // document or cause a second message.
    auto blend = HCBasicAnimationCreate("weights[0]"_hb);
    blend->fromValue = HBNumberCreate(0);
    blend->toValue = HBNumberCreate(1);
    blend->duration = 1;
    blend->usesSceneTimeBase = true;
    plane->morpher()->addAnimation(blend);
    scene->rootNode()->addChildNode(plane);
    HBRef<HBError> error;
    auto file = fileIn(folder, "scene.dae");
    // Writing succeeds in spite of the error, which arrives through the progress block. Reports
    // without an error must not wipe out one found earlier, so the old one is kept then.
    ASSERT_TRUE(scene->writeToURL(file, nullptr, nullptr,
        [&](float, HBError* found, bool*) { error = found ? found : error.get(); }));
    ASSERT_TRUE(error);
    EXPECT_EQ(log.take(),
        std::vector<std::string>{
            "Vorlane IO: error, can't write a morph whose shapes have other numbers of vertices"});
    auto read = VORScene::sceneWithURL(file);
    ASSERT_TRUE(read);
    // Only the morph goes; the plane itself is still written.
    EXPECT_TRUE(read->rootNode()->objectInChildNodesAtIndex(0)->geometry());
}

// The scene's root is a node, too.
TEST(ZDRIOColladaWriter, KeepsWhatTheRootNodeHas)
{
    TemporaryFolder folder;
    auto scene = VORScene::scene();
    scene->rootNode()->setGeometry(VORPlane::planeWithWidth(1, 1));
    scene->rootNode()->setPosition({1, 2, 3});
    auto file = fileIn(folder, "scene.dae");
    ASSERT_TRUE(scene->writeToURL(file, nullptr, nullptr));
    // What the root had comes back on a single node below the new root, with both the geometry and
    // the position.
    auto nodes = VORScene::sceneWithURL(file)->rootNode()->childNodes();
    ASSERT_EQ(nodes.count(), 1);
    EXPECT_TRUE(nodes.at(0)->geometry());
    EXPECT_EQ(nodes.at(0)->position(), (VORVector3{1, 2, 3}));
}
