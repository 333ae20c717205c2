#include "LogLines.h"
#include "PictureFiles.h"
#include "TemporaryFolder.h"
#include "ZandorIO/collada/SceneText.h"

#include <random>

static HBRef<HBURL> fileIn(const TemporaryFolder& folder, const char* name)
{
    return HBURLCreateWithFileSystemPath(folder / name);
}

// The first word of a test's random numbers.
struct Random {
    uint32_t seed = std::random_device()();
    std::mt19937 source{seed};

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
    HBRef<HGColor> color() { return HGColorCreate(number(), number(), number(), number()); }
};

static HBRef<HBString> makeName(Random& random)
{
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
    for (auto& property :
        {material->ambient(), material->diffuse(), material->specular(), material->emission(),
            material->reflective(), material->transparent(), material->multiply()}) {
        if (random.is())
            property->setContents(random.color());
    }
    for (auto& property : {material->diffuse(), material->normal(), material->multiply()}) {
        if (random.below(4))
            continue;
        property->setContents(picture);
        property->setWrapS(VORWrapMode(1 + random.below(4)));
        property->setMipFilter(VORFilterMode(random.below(3)));
        property->setIntensity(random.is() ? 1 : random.number());
        if (random.is())
            property->setContentsTransform(
                {random.number(), 0, 0, 0, 0, random.number(), 0, 0, 0, 0, 1, 0, 0, 0.5, 0, 1});
    }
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
    for (uint32_t i = 1 + random.below(3); i; i--)
        geometry->insertMaterial(makeRandomMaterial(random, picture), 0);
    return geometry;
}

static HBRef<VORCamera> makeRandomCamera(Random& random)
{
    auto camera = VORCamera::camera();
    camera->setName(makeName(random));
    camera->setXFov(random.is() ? 0 : random.number(10, 90));
    camera->setYFov(random.number(10, 90));
    camera->setZNear(random.number(0.1, 1));
    camera->setZFar(random.number(10, 90));
    camera->setAutomaticallyAdjustsZRange(random.is());
    camera->setUsesOrthographicProjection(random.is());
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
    light->setAttenuationStart(random.below(3));
    light->setAttenuationEnd(random.below(9));
    light->setAttenuationFalloffExponent(random.below(4));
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
    for (uint32_t i = 1 + random.below(3); i; i--) {
        auto node = VORNode::node();
        node->setName(makeName(random));
        node->setPosition(random.vector(-9, 9));
        VORVector3 axis = random.vector(-1, 1);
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
        parent->addChildNode(node);
        if (depth)
            addRandomNodes(random, node, depth - 1, picture);
    }
}

static SceneLines linesOf(const HBRef<VORScene>& scene)
{
    VORTransaction::flush();
    HBRef<ZDRScene> core = HBCast<ZDRScene>(scene->coreObject());
    return describeScene(core);
}

TEST(ZDRIOColladaWriter, GivesBackWhatTheScenesOfApplicationsHave)
{
    TemporaryFolder folder;
    auto pixels = encodeBlackPicture("png", 8, 4);
    folder.write("a picture.png", {pixels.begin(), pixels.end()});
    for (int i = 0; i < 300 && !testing::Test::HasFailure(); i++) {
        Random random;
        SCOPED_TRACE(random.seed);
        auto scene = VORScene::scene();
        scene->setStartTime(random.number());
        scene->setEndTime(random.number(1, 9));
        addRandomNodes(random, scene->rootNode(), 2, fileIn(folder, "a picture.png"));
        auto file = fileIn(folder, "scene.dae");
        ASSERT_TRUE(scene->writeToURL(file, nullptr, nullptr));
        auto read = VORScene::sceneWithURL(file);
        ASSERT_TRUE(read);
        EXPECT_EQ(compareScenes(linesOf(scene), linesOf(read)), "");
    }
}
