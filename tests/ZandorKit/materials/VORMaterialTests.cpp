/*
 * Changes public materials and compares the pixels that the runtime then draws. Most tests share a
 * scene with one square; draw() brings pending changes to the runtime, applies animations for a
 * chosen time and draws a frame, in the legacy and in the core profile. Pictures, their place,
 * shader uniforms, samplers and whole GLSL programs are set, copied and replaced this way. The
 * last tests look at runtime objects from documents and at textures that the application owns,
 * partly without the fixture.
 */
#include "Host/Base/HBFile.h"
#include "Host/Base/HBNotificationCenter.h"
#include "Host/Graphics/HGBitmap.h"
#include "Host/Graphics/HGImageWriter.h"
#include "ZandorKit/Vorlane.h"
#include "ZandorKit/utils/VORAnimationConversions.h"
#include "ZandorRuntime/Animation/ZDRAnimationChannel.h"
#include "ZandorRuntime/Animation/ZDRAnimationManager.h"
#include "ZandorRuntime/Core/ZDREffectSlot.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRTexture.h"
#include "ZandorRuntime/Model/ZDRModelValueStorage.h"
#include "ZandorRuntime/Transactions/ZDRTransaction.h"

#include "GLPicture.h"
#include "LogLines.h"
#include "MaterialSquare.h"
#include "SceneRenderer.h"
#include "TemporaryFolder.h"
#include "TextureFiles.h"
#include "ZandorIO/collada/ColladaText.h"

#include <algorithm>
#include <epoxy/gl.h>
#include <filesystem>
#include <functional>
#include <memory>

// Pixels are (red, green, blue, alpha).
static const Pixel kRed{255, 0, 0, 255}, kGreen{0, 255, 0, 255}, kBlue{0, 0, 255, 255},
    kWhite{255, 255, 255, 255}, kBlack{0, 0, 0, 255};

// Red and green above blue and white.
static HBRef<HGImage> fourColors()
{
    // Four bytes for each pixel, upper row first, so a row takes 8 bytes.
    static const uint8_t bytes[] = {
        255, 0, 0, 255, 0, 255, 0, 255, 0, 0, 255, 255, 255, 255, 255, 255};
    return HGImageCreate({.width = 2, .height = 2, .bytesPerRow = 8}, bytes, sizeof bytes);
}

// A square of side 2 with an unlit material, which covers columns and rows 16 to 47. Each test runs
// in both profiles.
class VORMaterials : public testing::TestWithParam<int32_t> {
protected:
    // Declared before the constructor's work, as all of them are needed there except the renderer,
    // which draw() makes.
    HBRef<VORScene> scene = VORScene::scene();
    HBRef<VORMaterial> material = VORMaterial::material();
    HBRef<VORNode> square = VORNode::nodeWithNodeRef(makePlane(ZDRColor4{1, 1, 1, 1}).get());
    std::unique_ptr<SceneRenderer> renderer;

    VORMaterials()
    {
        material->setLightingModelName(VORLightingModelConstant);
        square->geometry()->setFirstMaterial(material);
        auto eye = VORNode::node();
        eye->setCamera(VORCamera::camera());
        eye->camera()->setUsesOrthographicProjection(true);
        // The view is 4 units high on 64 pixels, so a unit takes 16 and the square of side 2 takes
        // 32.
        eye->camera()->setOrthographicScale(2);
        eye->setPosition({0, 0, 5});
        scene->rootNode()->addChildNode(square);
        scene->rootNode()->addChildNode(eye);
    }

    void draw(double time = 0)
    {
        // Changes are held in a transaction until they are flushed, and a frame drawn before would
        // show the old state.
        VORTransaction::flush();
        // Made at the first frame, so a test can set up its scene before, or reset the pointer to
        // have everything built again.
        if (!renderer) {
            renderer = std::make_unique<SceneRenderer>(GetParam(), scene->sceneRef());
            renderer->background = {0, 0, 0, 1};
        }
        auto core = scene->sceneRef();
        ZDRModelValueStoragePrepareNextFrame(ZDRSceneGetModelValueStorage(core));
        // The time counts in seconds from the end of the last animate(). It is given by the test,
        // so no test has to wait for an animation.
        ZDRAnimationManagerApply(ZDRSceneGetAnimationManager(core), start + time, 0);
        renderer->frame();
    }
    Pixel at(int64_t x, int64_t y) { return renderer->at(x, y); }
    // The halves meet at 32, so 20 and 43 lie well inside the four colours, and 8 lies outside the
    // square on the background.
    void expectFourColors(const char* what)
    {
        draw();
        EXPECT_EQ(at(20, 20), kRed) << what;
        EXPECT_EQ(at(43, 20), kGreen) << what;
        EXPECT_EQ(at(20, 43), kBlue) << what;
        EXPECT_EQ(at(43, 43), kWhite) << what;
        EXPECT_EQ(at(8, 8), kBlack) << what;
    }

    // In a linear transaction of one second.
    template <class Change> void animate(Change&& change)
    {
        // What was changed before goes out first and isn't animated with the rest.
        VORTransaction::flush();
        VORTransaction::begin();
        VORTransaction::setAnimationDuration(1);
        VORTransaction::setAnimationTimingFunction(
            HCMediaTimingFunctionCreateWithName("linear"_hb));
        change();
        VORTransaction::commit();
        // Taken right after the commit, so that draw(0.5) shows the middle of the animation.
        start = ZDRTransactionGetAtomicTime();
    }
    double start = 0;
};
// The legacy profile's value is zero, which is how the name of each run is chosen.
INSTANTIATE_TEST_SUITE_P(, VORMaterials, testing::Values(kHGLProfileLegacy, kHGLProfile3_2Core),
    [](const auto& info) { return info.param ? "Core" : "Legacy"; });

TEST_P(VORMaterials, ShowAPictureInAnyForm)
{
    TemporaryFolder folder;
    std::string path = folder / "four colors.png";
    auto picture = fourColors();
    HBRef<HBData> encoded = HGImageCopyEncoded(picture, HGFileFormat::PNG);
    ASSERT_TRUE(HBFileWrite(path, encoded));
    auto bitmap = HGBitmapCreate(2, 2);
    bitmap->drawImage(picture, {0, 0, 2, 2});

    material->diffuse()->setMagnificationFilter(VORNearestFiltering);
    material->diffuse()->setMinificationFilter(VORNearestFiltering);
    const std::pair<const char*, HBRef<HBObject>> forms[] = {
        {"path", HBRef<HBObject>(HBStringCreate(path))},
        {"URL", HBRef<HBObject>(HBURLCreateWithFileSystemPath(path))},
        {"data", HBRef<HBObject>(encoded)},
        {"image", HBRef<HBObject>(picture)},
        {"bitmap", HBRef<HBObject>(bitmap)},
    };
    for (auto& [name, form] : forms) {
        // Grey comes in between, so that a form that fails can't pass with the picture of the form
        // before.
        material->diffuse()->setContents(HGColorCreate(0.5, 0.5, 0.5));
        material->diffuse()->setContents(form);
        expectFourColors(name);
        EXPECT_EQ(material->diffuse()->contents(), form);
    }
    // Two materials that are given the same path must share one image in the runtime.
    auto other = VORMaterial::materialWithContents(forms[0].second);
    material->diffuse()->setContents(forms[0].second);
    VORTransaction::flush();
    EXPECT_EQ(other->diffuse()->effectSlot()->image, material->diffuse()->effectSlot()->image);

    // Repeated twice in both directions.
    material->diffuse()->setWrapS(VORWrapModeRepeat);
    material->diffuse()->setWrapT(VORWrapModeRepeat);
    // Doubled coordinates put the whole picture into each quarter of 16 pixels. There a colour
    // takes 8 of them, so 4 and 12 are the middles of the first and the second.
    material->diffuse()->setContentsTransform({{2, 0, 0, 0, 0, 2, 0, 0, 0, 0, 2, 0, 0, 0, 0, 1}});
    draw();
    for (int64_t x : {16, 32}) {
        for (int64_t y : {16, 32}) {
            EXPECT_EQ(at(x + 4, y + 4), kRed);
            EXPECT_EQ(at(x + 12, y + 4), kGreen);
            EXPECT_EQ(at(x + 4, y + 12), kBlue);
        }
    }
}

TEST_P(VORMaterials, NameAPictureThatIsNotThere)
{
    LogLines log;
    material->setContents(HBStringCreate("/nowhere/leaf.png"));
    // Two frames, and still just one line in the log.
    draw();
    draw();
    auto lines = log.take();
    ASSERT_EQ(lines.size(), 1u);
    EXPECT_NE(lines[0].find("/nowhere/leaf.png"), std::string::npos) << lines[0];
}

// And only then: what is copied meanwhile looks like its original.
TEST_P(VORMaterials, TakeAPictureAnewThatHasChangedWhenItIsSetAgain)
{
    TemporaryFolder folder;
    std::string path = folder / "gauge.png";
    uint8_t memory[32]; // with something behind each row
    // A row takes 16 bytes of memory, of which the two pixels use 8.
    auto bitmap = HGBitmapCreateWithMemory(2, 2, 16, HGByteOrder::RGBA, memory, sizeof memory);
    auto time = std::filesystem::file_time_type::clock::now();
    auto draws = [&](const HBRef<HGImage>& picture) { bitmap->drawImage(picture, {0, 0, 2, 2}); };
    // The file's time moves on by a second with each writing, so that the change can be told even
    // when both happen within the same tick of the file system.
    auto saves = [&](const HBRef<HGImage>& picture) {
        HBFileWrite(path, HGImageCopyEncoded(picture, HGFileFormat::PNG));
        std::filesystem::last_write_time(path, time += std::chrono::seconds(1));
    };
    // Six times the same face, which a property takes as a cube.
    auto cubeOf = [](const HBRef<HBObject>& face) {
        return HBArrayCreateWithVector(std::vector<HBRef<HBObject>>(6, face));
    };
    const struct {
        const char* name;
        HBRef<HBObject> contents;
        std::function<void(const HBRef<HGImage>&)> change;
    } cases[] = {
        {"bitmap", bitmap, draws},
        {"file", HBStringCreate(path), saves},
        {"cube of bitmaps", cubeOf(bitmap), draws},
        {"cube of files", cubeOf(HBStringCreate(path)), saves},
    };
    material->diffuse()->setContents(HGColorCreate(0, 0, 0));
    for (auto& [name, contents, change] : cases) {
        // A cube is shown as a reflection and anything else as the diffuse picture, so the way to
        // the property depends on the contents.
        auto which = HBCast<HBArray>(contents) ? &VORMaterial::reflective : &VORMaterial::diffuse;
        auto property = (material.get()->*which)();
        // In memory 0xff0000ff is the bytes ff 00 00 ff, which is red, and 0xff00ff00 is 00 ff 00
        // ff, green. So the lowest byte tells which of them to expect.
        for (uint32_t color : {0xff0000ff, 0xff00ff00}) { // the last byte is red
            const uint32_t pixels[] = {color, color, color, color};
            change(HGImageCreate({.width = 2, .height = 2, .bytesPerRow = 8}, pixels, 16));
            // Copied after the picture has changed but before it is set again, so the copy must
            // still share the image that the original shows.
            auto copied = (material->copy().get()->*which)();
            EXPECT_EQ(copied->effectSlot()->image, property->effectSlot()->image) << name;
            property->setContents(contents);
            draw();
            EXPECT_EQ(at(30, 30), color & 255 ? kRed : kGreen) << name;
        }
        // Nothing has changed since, so setting the same contents must keep the very same image.
        auto shown = property->effectSlot()->image;
        property->setContents(contents);
        VORTransaction::flush();
        EXPECT_EQ(property->effectSlot()->image, shown) << name;
        // Takes the picture away, so that it adds nothing to the next case, which may use the
        // other property.
        property->setContents(HGColorCreate(0, 0, 0));
    }
}

// The ambient property has the same one, and doesn't repeat it.
TEST_P(VORMaterials, RepeatAPictureThatAnotherPropertyHas)
{
    material->setContents(fourColors());
    material->diffuse()->setMagnificationFilter(VORNearestFiltering);
    material->diffuse()->setWrapS(VORWrapModeRepeat);
    material->diffuse()->setContentsTransform({{4, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1}});
    draw();
    // Four repetitions of two colours make 8 stripes with 7 borders between them. With the two
    // edges against the black background that is 9.
    int changes = 0;
    for (int64_t x = 1; x < 64; x++)
        changes += at(x, 20) != at(x - 1, 20);
    EXPECT_EQ(changes, 9);
}

// The translation stands in the last four numbers, and adds the distance to the horizontal texture
// coordinate.
static HCTransform3D movedRight(double distance)
{
    return {{1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, distance, 0, 0, 1}};
}

// Where it lies before, no program needs its place. The sampler does what the property did.
TEST_P(VORMaterials, SlideAPictureFromItsUsualPlace)
{
    auto mask = VORMaterialProperty::materialPropertyWithContents(fourColors());
    // First the material's own property, then one that a shader reads through a sampler.
    for (const auto& property : {material->diffuse(), mask}) {
        if (property == mask) {
            material->setShaderModifiers(HBDictionaryCreate({{VORShaderModifierEntryPointSurface,
                "uniform sampler2D mask;\n"
                "_surface.diffuse = texture2D(mask, _surface.maskTexcoord);"_hb}}));
            material->setValue(mask, "mask"_hb);
        }
        property->setContents(fourColors());
        property->setMagnificationFilter(VORNearestFiltering);
        property->setWrapS(VORWrapModeRepeat);
        // Pixel 20 lies at (20.5 - 16) / 32, about 0.14 of the picture's width. After 0.3 seconds
        // it reads at 0.29, still red, and after 0.9 at 0.59, which is green. From the end of the
        // animation on it stays at 0.64.
        animate([&] { property->setContentsTransform(movedRight(0.5)); });
        for (auto [time, color] : {std::pair{0., kRed}, {0.3, kRed}, {0.9, kGreen}, {2., kGreen}}) {
            draw(time);
            EXPECT_EQ(at(20, 20), color) << time;
        }
    }
}

// There is no picture, but the shape's own GLSL reads where one would lie.
TEST_P(VORMaterials, MoveWhatAShapeDrawsItself)
{
    // Large enough to lie under the pixel that is tested. All its corners have the same texture
    // coordinate, so the colour doesn't depend on the exact place.
    const VORVector3 corners[] = {{-1, -1, 0}, {1, -1, 0}, {0, 3, 0}};
    const ZDRVector2 first[] = {{0.2, 0}, {0.2, 0}, {0.2, 0}};
    const ZDRVector2 second[] = {{0.8, 0}, {0.8, 0}, {0.8, 0}};
    const uint8_t order[] = {0, 1, 2};
    auto shape = VORGeometry::geometryWithSources(
        {VORGeometrySource::geometrySourceWithVertices(corners, 3),
            VORGeometrySource::geometrySourceWithTextureCoordinates(first, 3),
            VORGeometrySource::geometrySourceWithTextureCoordinates(second, 3)},
        {VORGeometryElement::geometryElementWithData(
            HBDataCreate(order, 3), VORGeometryPrimitiveTypeTriangles, 1, 1)});
    // Turns the horizontal coordinate into a grey, so 0.2 is read back as 51.
    shape->setShaderModifiers(HBDictionaryCreate({{VORShaderModifierEntryPointSurface,
        "_surface.diffuse.rgb = vec3(_surface.diffuseTexcoord.x);"_hb}}));
    shape->setFirstMaterial(material);
    square->setGeometry(shape);
    auto diffuse = material->diffuse();
    // Each step builds on the ones before. The shift of 0.4 takes 0.2 to 0.6, the identity takes
    // it back, and the second channel has 0.8 in its place.
    const std::pair<double, std::function<void()>> steps[] = {
        {0.2, [] {}},
        {0.2, [&] { diffuse->setColor(HGColorCreate(0, 0, 0)); }}, // needs no other program
        {0.6, [&] { diffuse->setContentsTransform(movedRight(0.4)); }},
        {0.2, [&] { diffuse->setContentsTransform(kZDRMatrix4x4Identity); }},
        {0.8, [&] { diffuse->setMappingChannel(1); }},
    };
    for (auto& [place, change] : steps) {
        change();
        draw();
        EXPECT_NEAR(at(30, 30)[0], 255 * place, 1) << &change - &steps[0].second;
    }
}

TEST_P(VORMaterials, LeaveTheSamplersOfTheApplicationAlone)
{
    material->setContents(fourColors());
    draw();
    GLuint own = 0;
    {
        HGLContextLock lock(renderer->glContext);
        glGenSamplers(1, &own);
        // Stands for an application that shares the context and binds its own sampler between two
        // frames. The next frame may use others, but has to leave this one bound.
        glSamplerParameteri(own, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
        glBindSampler(0, own);
    }
    draw();
    HGLContextLock lock(renderer->glContext);
    GLint bound = 0;
    glActiveTexture(GL_TEXTURE0);
    glGetIntegerv(GL_SAMPLER_BINDING, &bound);
    EXPECT_EQ(GLuint(bound), own);
}

// Draws with plain OpenGL, red into rows 0 to 15 and green into rows 16 to 31. The tests find the
// red at row 20 of the frame and the green at row 43.
struct LowerHalf : VORProceduralContents {
    ZDRVector2 contentSize() const override { return {32, 32}; }
    void drawInContext(HGLContext*, double) override
    {
        glEnable(GL_SCISSOR_TEST);
        glScissor(0, 0, 32, 16);
        glClearColor(1, 0, 0, 1);
        glClear(GL_COLOR_BUFFER_BIT);
        glScissor(0, 16, 32, 16);
        glClearColor(0, 1, 0, 1);
        glClear(GL_COLOR_BUFFER_BIT);
        // From here on it spoils the state on purpose, and the scissor test stays on too. The
        // renderer has to bring back its own viewport, program, depth test and vertex array.
        glViewport(0, 0, 1, 1);
        glUseProgram(0);
        glDisable(GL_DEPTH_TEST);
        glBindVertexArray(0);
    }
};

TEST_P(VORMaterials, ShowWhatTheApplicationDraws)
{
    auto far = VORNode::nodeWithNodeRef(makePlane(ZDRColor4{0, 0, 1, 1}).get());
    // One unit to the right and one behind, so it covers columns 32 to 63, and the front square
    // hides it up to 47.
    far->setPosition({1, 0, -1});
    // It is drawn after the front one, so nothing but the depth test keeps it behind. That fails
    // at (40, 43) if the state of the procedural contents remains.
    far->setRenderingOrder(1);
    scene->rootNode()->addChildNode(far);
    material->diffuse()->setProceduralContents(HBCreate<LowerHalf>());
    // More than one frame, because the first could still have the state from before the drawing
    // code ran.
    for (int frame = 0; frame < 2; frame++) {
        draw(frame);
        EXPECT_EQ(at(30, 20), kRed);
        EXPECT_EQ(at(30, 43), kGreen);
        EXPECT_EQ(at(40, 43), kGreen); // the blue one is behind it
        EXPECT_EQ(at(52, 30), kBlue);
    }
    // Without the procedural contents the material is as white as it was made.
    material->diffuse()->setProceduralContents(nullptr);
    draw();
    EXPECT_EQ(at(30, 20), kWhite);
}

TEST_P(VORMaterials, LoseNoChange)
{
    LogLines log;
    material->diffuse()->setColor(HGColorCreate(0, 0, 0));
    // The runtime's material outlives its public object. New public objects are then made for it,
    // and what is set on them must arrive even if nobody keeps them.
    auto core = material->materialRef();
    VORTransaction::flush();
    material = nullptr;
    square->geometry()->setFirstMaterial(VORMaterial::materialWithMaterialRef(core));
    animate([&] {
        VORMaterial::materialWithMaterialRef(core)->diffuse()->setColor(HGColorCreate(1, 1, 1));
    });
    draw(0.5);
    // Halfway from black to white, so 127.5 rounded.
    EXPECT_NEAR(at(30, 30)[0], 128, 1);

    // The material that gave this property is gone at the end of the line, and the property must
    // work without it.
    auto fresh = VORMaterial::materialWithMaterialRef(core)->specular();
    fresh->setBorderColor(HGColorCreate(1, 0, 0));
    fresh->setMaxAnisotropy(8);
    fresh->setWrapS(VORWrapModeClampToBorder);
    VORTransaction::flush();
    // Asks for what the runtime has after the flush, not for what was set on the public object.
    auto shown = fresh->presentationMaterialProperty();
    EXPECT_TRUE(HBEqual(shown->borderColor(), HGColorCreate(1, 0, 0)));
    EXPECT_EQ(shown->maxAnisotropy(), 8);
    EXPECT_EQ(shown->wrapS(), VORWrapModeClampToBorder);

    auto light = VORLight::light();
    // These go to a gobo whose light is in no scene, to the background and to a material without a
    // public object. None of them may bring a complaint to the log.
    animate([&] {
        light->gobo()->setIntensity(0.5);
        scene->background()->setIntensity(0.5);
        VORMaterial::materialWithMaterialRef(core)->setIndexOfRefraction(1.5);
    });
    EXPECT_EQ(log.take(), std::vector<std::string>());
}

// Each change looks the same as in a scene that gets its light only now.
TEST_P(VORMaterials, AreLitThroughTheGoboOfTheMoment)
{
    auto lamp = VORNode::node();
    lamp->setPosition({0, 0, 2});
    // A null picture leaves the gobo untouched, which gives the plain light that other pictures
    // are compared with.
    auto setNewLight = [&](const HBRef<HBObject>& picture) {
        auto light = VORLight::light();
        light->setType(VORLightTypeSpot);
        light->setSpotInnerAngle(60);
        light->setSpotOuterAngle(60);
        if (picture)
            light->gobo()->setContents(picture);
        lamp->setLight(light);
    };
    // A new renderer first draws without the lamp and then with it, so that the light arrives as a
    // new one. What it shows is the measure for a light that is changed in place.
    auto drawAnew = [&] {
        renderer = nullptr;
        lamp->removeFromParentNode();
        draw();
        scene->rootNode()->addChildNode(lamp);
        draw();
        return renderer->picture;
    };
    // The constant model of the fixture takes no light, so a lamp would not show on it.
    material->setLightingModelName(VORLightingModelLambert);
    material->diffuse()->setContents(makePixel({200, 200, 200, 255}));
    setNewLight(fourColors());
    auto projected = drawAnew();
    // Makes sure that the gobo's colours really reach the square. Otherwise both reference
    // pictures could be the same and the steps below would prove nothing.
    EXPECT_GT(at(20, 20)[0], at(20, 20)[1] + 100);
    EXPECT_GT(at(43, 20)[1], at(43, 20)[0] + 100);
    setNewLight(nullptr);
    auto plain = drawAnew();

    auto gobo = lamp->light()->gobo();
    auto half = HGColorCreate(0.5, 0.5, 0.5);
    HBRef<HBData> file = HGImageCopyEncoded(fourColors(), HGFileFormat::PNG);
    // All steps change the same gobo in order, so they also test the way from one state to the
    // next. Whatever can't be projected, such as a colour, a missing or broken file or a cube,
    // must look like a light without a gobo.
    const struct {
        const char* name;
        std::function<void()> change;
        HBRef<HGImage> expected;
    } steps[] = {
        {"an intensity", [&] { gobo->setIntensity(0.5); }, plain},
        {"a colour", [&] { gobo->setContents(half); }, plain},
        {"a first picture", [&] { gobo->setContents(fourColors()); }, projected},
        {"no picture", [&] { gobo->setContents(nullptr); }, plain},
        {"another picture", [&] { gobo->setContents(fourColors()); }, projected},
        {"a colour in its place", [&] { gobo->setContents(half); }, plain},
        {"an animated picture",
            [&] {
                // Writes the image straight into the runtime's light, as an animation does, and
                // goes past setContents().
                auto channel = ZDRCreateAnimationChannelWithObjectAndPath(
                    lamp->light()->lightRef().get(), "gobo.texture.image"_hb);
                VORAnimationTargetSetValue(ZDRAnimationChannelGetTarget(channel),
                    VORMaterialProperty::copyZDRImageFromImage(fourColors()));
            },
            projected},
        {"a file that isn't there", [&] { gobo->setContents("/nowhere.png"_hb); }, plain},
        {"half a file", [&] { gobo->setContents(HBDataCreate(file->bytes(), 40)); }, plain},
        {"a cube",
            [&] {
                gobo->setContents(
                    HBArrayCreateWithVector(std::vector<HBRef<HBObject>>(6, fourColors())));
            },
            plain},
    };
    LogLines log;
    for (auto& [name, change, expected] : steps) {
        change();
        draw();
        // First the renderer that has seen the change, then a new one. The next step goes on with
        // the new one.
        expectPicture(renderer->picture, expected, name, 0);
        expectPicture(drawAnew(), expected, std::string(name) + ", drawn anew", 0);
    }
    EXPECT_EQ(log.take(), // each renderer says it
        std::vector<std::string>(2, "Vorlane: error, can't read the picture file:///nowhere.png"));
}

TEST_P(VORMaterials, GiveValuesToUniforms)
{
    material->setShaderModifiers(HBDictionaryCreate({{VORShaderModifierEntryPointSurface,
        "uniform float level;\n_surface.diffuse.rgb *= level;"_hb}}));
    // A quarter of white, 63.75 rounded to 64.
    material->setValue(0.25, "level"_hb);
    draw();
    EXPECT_NEAR(at(30, 30)[0], 64, 1);
    // Goes from 0.25 to 0.75, so half a second later the level is 0.5 and the pixel 128. The
    // material itself tells the final value at once, and its presentation the one that is shown.
    animate([&] { material->setValue(0.75, "level"_hb); });
    draw(0.5);
    EXPECT_NEAR(at(30, 30)[0], 128, 1);
    EXPECT_EQ(material->valueForKey<double>("level"_hb), 0.75);
    EXPECT_NEAR(material->presentationMaterial()->valueForKey<double>("level"_hb), 0.5, 1e-6);

    // A sampler, of which a copy has one of its own.
    material->setShaderModifiers(HBDictionaryCreate({{VORShaderModifierEntryPointSurface,
        "uniform sampler2D mask;\n"
        "_surface.diffuse = texture2D(mask, _surface.diffuseTexcoord);"_hb}}));
    auto mask = VORMaterialProperty::materialPropertyWithContents(fourColors());
    mask->setMagnificationFilter(VORNearestFiltering);
    material->setValue(mask, "mask"_hb);
    expectFourColors("sampler");
    // Taken before the mask turns black, so the copy must go on with the four colours while the
    // original follows the change.
    auto copy = material->copy();
    square->geometry()->setFirstMaterial(copy);
    mask->setContents(HGImageCreate({.width = 1, .height = 1, .bytesPerRow = 4}, "\0\0\0\xff", 4));
    expectFourColors("copy");
    square->geometry()->setFirstMaterial(material);
    draw();
    EXPECT_EQ(at(20, 20), kBlack);
}

TEST_P(VORMaterials, ShowCopiesOfAShapeWithUniformsOfTheirOwn)
{
    auto shape = square->geometry();
    // Here the uniforms belong to the geometry instead of the material. The level of 1 leaves the
    // mask's colour as it is, and 0 makes it black.
    shape->setShaderModifiers(HBDictionaryCreate({{VORShaderModifierEntryPointSurface,
        "uniform float level;\nuniform sampler2D mask;\n"
        "_surface.diffuse.rgb = level * texture2D(mask, vec2(.5)).rgb;"_hb}}));
    shape->setValue(1., "level"_hb);
    shape->setValue(
        VORMaterialProperty::materialPropertyWithContents(makePixel({255, 0, 0, 255})), "mask"_hb);
    // Drawn once before copying, so the copy is made of a shape that the renderer already knows.
    draw();
    auto copy = shape->copy();
    auto expectColor = [&](const HBRef<VORGeometry>& each, const Pixel& color) {
        square->setGeometry(each);
        draw();
        EXPECT_EQ(at(30, 30), color);
    };
    expectColor(copy, kRed);
    // Changes the copy's mask in place. The original is drawn last, and must still have its red
    // mask and its level of 1.
    copy->valueForKey<HBRef<VORMaterialProperty>>("mask"_hb)->setContents(
        makePixel({0, 255, 0, 255}));
    expectColor(copy, kGreen);
    copy->setValue(0., "level"_hb);
    expectColor(copy, kBlack);
    expectColor(shape, kRed);
}

// The sampler shows the material's own picture. The number gets none.
TEST_P(VORMaterials, KeepTheSlotsThatUniformsAreCalledLike)
{
    // Both uniforms have the names of the material's own slots. The sampler gets the picture of
    // the slot, while the number is reported in the log and reads as zero.
    auto setFragment = [&](const std::string& code) {
        auto text = "uniform sampler2D diffuse;\nuniform float emission;\n" + code;
        material->setShaderModifiers(HBDictionaryCreate(
            {{VORShaderModifierEntryPointFragment, HBStringCreate(text).get()}}));
    };
    LogLines log;
    material->diffuse()->setContents(makePixel({255, 0, 0, 255}));
    // The swizzle exchanges red and green, so the red picture is seen as green. A colour in its
    // own place would mean that the shader doesn't run.
    setFragment("_output.color.rgb = texture2D(diffuse, vec2(.5)).grb;");
    auto lines = log.take();
    ASSERT_EQ(lines.size(), 1u);
    EXPECT_NE(lines[0].find("uniform named emission"), std::string::npos) << lines[0];
    draw();
    EXPECT_EQ(at(30, 30), kGreen);
    material->diffuse()->setContents(makePixel({0, 255, 0, 255}));
    draw();
    EXPECT_EQ(at(30, 30), kRed);
    // The sampler is declared but no longer read, so the material's green is seen as it is.
    setFragment("_output.color.a = 1. + emission;");
    draw();
    EXPECT_EQ(at(30, 30), kGreen);
    // Both slots are still the material's: blue from diffuse and red from emission add up to
    // magenta. It is drawn after 2 seconds, when the animation is over.
    animate([&] {
        material->diffuse()->setContents(HGColorCreate(0, 0, 1));
        material->emission()->setColor(HGColorCreate(1, 0, 0));
    });
    draw(2);
    EXPECT_EQ(at(30, 30), (Pixel{255, 0, 255, 255}));
}

// The sampler shows what it was given last, whatever happens to the others.
TEST_P(VORMaterials, LendTheirPicturesToSamplers)
{
    auto make = [](const Pixel& color) {
        return VORMaterialProperty::materialPropertyWithContents(makePixel(color));
    };
    auto expectColor = [&](const Pixel& color, const char* what) {
        draw();
        EXPECT_EQ(at(30, 30), color) << what;
    };
    material->diffuse()->setContents(makePixel({255, 0, 0, 255}));
    material->setShaderModifiers(HBDictionaryCreate({{VORShaderModifierEntryPointFragment,
        "uniform sampler2D mask;\n_output.color.rgb = texture2D(mask, vec2(.3)).rgb;"_hb}}));
    // The mask isn't a new property here but the material's own diffuse one, which then serves
    // both.
    material->setValue(material->diffuse(), "mask"_hb);
    expectColor(kRed, "lent");
    auto original = material;
    material = original->copy();
    square->geometry()->setFirstMaterial(material);
    // The copy must hold on to its red picture when the original turns black. Two lines on, its
    // mask must follow its own diffuse property.
    original->diffuse()->setContents(makePixel({0, 0, 0, 255}));
    expectColor(kRed, "copy");
    material->diffuse()->setContents(makePixel({0, 0, 255, 255}));
    expectColor(kBlue, "lent by the copy");

    auto first = make({255, 255, 255, 255}), second = make({0, 255, 0, 255});
    // The shader reads at 0.3, which is row 9 of 32 and so in the red half.
    first->setProceduralContents(HBCreate<LowerHalf>());
    material->setValue(first, "mask"_hb);
    expectColor(kRed, "drawn");
    material->setValue(second, "mask"_hb);
    // The first property no longer belongs to the sampler, so its new black picture must not show.
    first->setContents(makePixel({0, 0, 0, 255}));
    expectColor(kGreen, "second");
    material->setShaderModifiers(nullptr);
    expectColor(kBlue, "without sampler");
}

// Each property has a place of its own on the surface, also one of another material.
TEST_P(VORMaterials, LendTheirPicturesWhereTheyLie)
{
    // Pixel 20 reads at about 0.14 of the width, which is red. Moved by half a width it reads at
    // 0.64, which is green. So the colour tells whose place was used.
    auto lie = [](const HBRef<VORMaterialProperty>& property, double distance) {
        property->setContents(fourColors());
        property->setMagnificationFilter(VORNearestFiltering);
        property->setWrapS(VORWrapModeRepeat);
        property->setContentsTransform(movedRight(distance));
        return property;
    };
    auto own = lie(VORMaterialProperty::materialPropertyWithContents(nullptr), 0);
    auto other = VORMaterial::material();
    auto others = lie(other->diffuse(), 0);
    material->setShaderModifiers(HBDictionaryCreate({{VORShaderModifierEntryPointFragment,
        "uniform sampler2D mask;\n"
        "_output.color.rgb = texture2D(mask, _surface.maskTexcoord).rgb;"_hb}}));
    // The sampler changes between a property of its own, one of this material and one of another,
    // and back in between, so no place may be left over from the one before.
    for (auto& [mask, color] : {std::pair(own, kRed), {lie(material->multiply(), 0.5), kGreen},
             {own, kRed}, {others, kRed}}) {
        material->setValue(mask, "mask"_hb);
        draw();
        EXPECT_EQ(at(20, 20), color);
    }
    // A change of place after lending must show without setting the value again.
    others->setContentsTransform(movedRight(0.5));
    draw();
    EXPECT_EQ(at(20, 20), kGreen);
}

// The sampler reads black, and none of the material's pictures. The last one is a cube.
TEST_P(VORMaterials, ShowSamplersThatHaveNoPicture)
{
    auto picture = makePixel({255, 0, 0, 255});
    // Black added to green stays green. If the sampler read the red diffuse picture, the pixel
    // would be yellow.
    material->setShaderModifiers(HBDictionaryCreate({{VORShaderModifierEntryPointFragment,
        "uniform sampler2D mask;\n"
        "_output.color.rgb = vec3(0., 1., 0.) + texture2D(mask, vec2(.5)).rgb;"_hb}}));
    material->setValue(VORMaterialProperty::materialPropertyWithContents(nullptr), "mask"_hb);
    material->diffuse()->setContents(picture);
    draw();
    EXPECT_EQ(at(30, 30), kGreen);
    material->diffuse()->setContents(HGColorCreate(1, 1, 1));
    // A cube on another slot, with red on each face, which the flat sampler must not get either.
    material->reflective()->setContents(
        HBArrayCreateWithVector(std::vector<HBRef<HBObject>>(6, picture)));
    draw();
    EXPECT_EQ(at(30, 30), kGreen);
}

TEST_P(VORMaterials, DrawWithAProgramOfTheApplication)
{
    // The core profile has neither attribute nor gl_FragColor, so each profile needs its own text
    // of the same shaders.
    bool isCore = GetParam() == kHGLProfile3_2Core;
    auto program = VORProgram::program();
    program->setVertexShader(isCore ? "#version 150\nin vec4 place; uniform mat4 all;\n"
                                      "void main() { gl_Position = all * place; }"_hb
                                    : "attribute vec4 place; uniform mat4 all;\n"
                                      "void main() { gl_Position = all * place; }"_hb);
    program->setFragmentShader(isCore
            ? "#version 150\nuniform vec4 paint; out vec4 color;\nvoid main() { color = paint; }"_hb
            : "uniform vec4 paint;\nvoid main() { gl_FragColor = paint; }"_hb);
    // Tell the runtime which data the names in the shaders stand for. Without them it would have
    // only the names place and all.
    program->setSemantic(VORGeometrySourceSemanticVertex, "place"_hb);
    program->setSemantic(VORModelViewProjectionTransform, "all"_hb);
    material->setProgram(program);
    // No semantic gives paint a value. The block is called with its location when the program is
    // used, and sets green there.
    material->handleBindingOfSymbol(
        "paint"_hb, [](uint32_t, int32_t location, const auto&, const auto&) {
            glUniform4f(location, 0, 1, 0, 1);
        });
    draw();
    EXPECT_EQ(at(30, 30), kGreen);

    // The runtime keeps what it needs, and a new public object goes on with it.
    auto core = material->materialRef();
    // The old public material is let go once the new one is in its place. The program and the
    // block that binds paint must both still be at work for the pixel to be green.
    square->geometry()->removeAllMaterials();
    square->geometry()->setFirstMaterial(VORMaterial::materialWithMaterialRef(core));
    material = nullptr;
    draw();
    EXPECT_EQ(at(30, 30), kGreen);
    auto again = VORMaterial::materialWithMaterialRef(core);
    // The new public object finds the identical program, not an equal one.
    EXPECT_EQ(again->program(), program);
    // Without the program the material draws itself again, white as in the fixture.
    again->setProgram(nullptr);
    draw();
    EXPECT_EQ(at(30, 30), kWhite);
}

// In the log, unless the delegate does something about them.
TEST_P(VORMaterials, TellOfErrorsInTheirProgram)
{
    // Keeps the last text it was given, which stays empty until a program has it as its delegate.
    struct Hearer : VORProgramDelegate {
        std::string text;
        void programHandleError(const HBRef<VORProgram>&, const HBRef<HBError>& error) override
        {
            text = HBErrorCopyLocalizedDescription(error)->text();
        }
    };
    auto hearer = HBCreate<Hearer>();
    // No delegate, one that takes over nothing, and one that listens. The first two must bring the
    // error to the log, the third must not.
    for (auto& delegate : {HBRef<VORProgramDelegate>(), HBCreate<VORProgramDelegate>(),
             HBRef<VORProgramDelegate>(hearer)}) {
        auto program = VORProgram::program();
        // The shader uses a name that isn't declared, which the compiler's message repeats, so the
        // test can look for it.
        program->setVertexShader("void main() { gl_Position = nowhere; }"_hb);
        program->setFragmentShader("void main() { }"_hb);
        program->setDelegate(delegate);
        material->setProgram(program);
        LogLines log;
        draw();
        draw();
        auto tells = [](const std::string& text) { return text.find("nowhere") != text.npos; };
        bool isHeard = delegate == hearer;
        EXPECT_EQ(tells(hearer->text), isHeard);
        // Two frames were drawn, but the error is told once.
        EXPECT_EQ(std::ranges::count_if(log.take(), tells), !isHeard);
    }
}

// With a value that only the document knows.
TEST(VORMaterialsOfDocuments, AreCopiedWithTheirProgram)
{
    // Writes one stage of a pass: which code it is compiled from, and optionally what binds its
    // uniform.
    auto shader = [](const char* stage, const char* code, const char* binding) {
        return std::string("<shader stage=\"") + stage + "\"><name source=\"" + code
            + "\">main</name>" + binding + "</shader>";
    };
    // The effect has two profiles. The common one shines blue, and the GLSL one paints with the
    // value red that the document binds. So red means that the program is at work, and blue that
    // the material draws without it.
    std::string text = colladaDocument(
        "<library_effects><effect id=\"e\"><profile_COMMON><technique sid=\"t\"><constant>"
        "<emission><color>0 0 1 1</color></emission></constant></technique></profile_COMMON>"
        "<profile_GLSL><code sid=\"v\">void main() { gl_Position = gl_ModelViewProjectionMatrix *"
        " gl_Vertex; }</code><code sid=\"f\">uniform vec4 paint; void main() { gl_FragColor = "
        "paint; }</code><newparam sid=\"red\"><float4>1 0 0 1</float4></newparam>"
        "<technique sid=\"t\"><pass><draw>GEOMETRY</draw>"
            + shader("VERTEXPROGRAM", "v", "")
            + shader("FRAGMENTPROGRAM", "f", "<bind symbol=\"paint\"><param ref=\"red\"/></bind>")
            + "</pass></technique></profile_GLSL></effect></library_effects><library_materials>"
              "<material id=\"m\"><instance_effect url=\"#e\"/></material></library_materials>"
              "<library_geometries>"
            + colladaGeometry("g",
                colladaSimpleMesh({-9, -9, 0, 9, -9, 0, 0, 9, 0},
                    "<triangles count=\"1\" material=\"s\">" + colladaInput("VERTEX", "v", 0)
                        + "<p>0 1 2</p></triangles>"))
            + "</library_geometries>",
        "<node name=\"n\"><instance_geometry url=\"#g\"><bind_material><technique_common>"
        "<instance_material symbol=\"s\" target=\"#m\"/></technique_common></bind_material>"
        "</instance_geometry></node>");
    auto scene = VORScene::sceneWithData(HBDataCreate(text.data(), int64_t(text.size())));
    ASSERT_TRUE(scene);
    auto geometry = scene->rootNode()->childNodeWithName("n"_hb)->geometry();
    auto renderer = VORRenderer::offscreenRendererWithSize({8, 8});
    renderer->setScene(scene);
    auto expectColor = [&](const Pixel& color, const char* what) { // blue comes first
        auto picture = renderer->copySnapshotWithSize({8, 8});
        // Four rows down and 16 bytes, which is four pixels, to the right: a middle pixel of the
        // picture of 8 by 8.
        const uint8_t* pixel = picture->bytes() + 4 * picture->layout.bytesPerRow + 16;
        EXPECT_EQ((Pixel{pixel[2], pixel[1], pixel[0], pixel[3]}), color) << what;
    };
    expectColor(kRed, "document");
    // The copy needs the document's value for paint as well as the program's text. Without that
    // value it would not be red.
    auto original = geometry->firstMaterial(), copy = original->copy();
    ASSERT_TRUE(original->program());
    EXPECT_TRUE(original->program()->fragmentShader()->contains("paint"));
    geometry->setFirstMaterial(copy);
    expectColor(kRed, "copy");
    // Taking the program from the copy must show its own blue, and leave the original with its
    // program.
    copy->setProgram(nullptr);
    expectColor(kBlue, "copy without program");
    geometry->setFirstMaterial(original);
    expectColor(kRed, "original");
}

TEST(VORMaterialsOfDocuments, KeepTheThirdWrapMode)
{
    auto core = ZDRMaterialCreate();
    ZDREffectSlot* slot = ZDREffectCommonProfileGetEffectSlot(
        ZDRMaterialGetCommonProfile(core), kZDREffectPropertyDiffuse, true);
    // The third mode is mirror while the other two are clamp, so it can be told which of them has
    // been replaced.
    ZDREffectSlotSetTextureSampler(slot,
        ZDRTextureSamplerCreateWithOptions(kZDRFilterModeLinear, kZDRFilterModeLinear,
            kZDRFilterModeNone, kZDRWrapModeClamp, kZDRWrapModeClamp, kZDRWrapModeMirror)
            .get());
    auto material = VORMaterial::materialWithMaterialRef(core);
    material->diffuse()->setWrapS(VORWrapModeRepeat);
    // This slot was given no sampler by the runtime side, so its third mode is repeat, as nothing
    // else was asked for.
    material->specular()->setWrapS(VORWrapModeRepeat);
    VORTransaction::flush();
    for (auto& each : {material, material->copy()}) {
        auto diffuse = each->diffuse()->effectSlot()->textureSampler;
        EXPECT_EQ(diffuse->wrapS, kZDRWrapModeRepeat);
        // Setting the first mode must build a sampler that keeps this one, also in the copy.
        EXPECT_EQ(diffuse->wrapP, kZDRWrapModeMirror);
        EXPECT_EQ(each->specular()->effectSlot()->textureSampler->wrapP, kZDRWrapModeRepeat);
    }
}

// No object stands for a compressed picture.
TEST(VORMaterialsOfDocuments, AreCopiedWithCompressedPictures)
{
    std::string file = makeDDS(4, 4, 1, 8);
    auto picture = ZDRImageCreateWithData(HBDataCreate(file.data(), int64_t(file.size())).get());
    auto core = ZDRMaterialCreate();
    ZDREffectCommonProfileSetImage(
        ZDRMaterialGetCommonProfile(core), kZDREffectPropertyDiffuse, picture);
    auto material = VORMaterial::materialWithMaterialRef(core);
    // Copied twice, so the second copy is made from a material that got the picture by copying.
    auto copy = material->copy()->copy();
    // A property that is copied alone must bring the picture along too. It then serves as the
    // value of a sampler.
    auto mask = HBCast<VORMaterialProperty>(VORCopy(copy->diffuse().get()));
    copy->setShaderModifiers(HBDictionaryCreate(
        {{VORShaderModifierEntryPointFragment, "uniform sampler2D mask;\n_output;"_hb}}));
    copy->setValue(mask, "mask"_hb);
    // Setting what was just read counts as no change, so the picture must remain.
    material->diffuse()->setContents(material->diffuse()->contents()); // the colour below it
    VORTransaction::flush();
    EXPECT_EQ(material->diffuse()->effectSlot()->image, picture);
    EXPECT_EQ(copy->diffuse()->effectSlot()->image, picture);
    EXPECT_EQ(mask->effectSlot()->image, picture);
    // The specular property has no picture, so taking over its state must remove this one. A new
    // colour does the same for the mask.
    copy->diffuse()->copyPropertiesFrom(copy->specular());
    mask->setContents(HGColorCreate(1, 0, 0));
    VORTransaction::flush();
    EXPECT_FALSE(copy->diffuse()->effectSlot()->image);
    EXPECT_FALSE(mask->effectSlot()->image);
}

TEST(VORPrograms, TakeAllSemanticsAtOnce)
{
    auto program = VORProgram::program();
    program->setSemantic(VORGeometrySourceSemanticVertex, "place"_hb);
    // Taken while place is the only symbol, which it must keep when the original gets others.
    auto copy = program->copy();
    auto options = HBDictionaryCreate({{"mappingChannel"_hb, HBNumberCreate(1).get()}});
    // Replaces everything that was set before, so place is gone. An entry that is no semantic info
    // is left out, so only uv remains.
    program->setSemanticInfos(HBDictionaryCreate(
        {{"uv"_hb,
             VORShadableSemanticInfo::infoWithSemantic(VORGeometrySourceSemanticTexcoord, options)},
            {"other"_hb, "no info"_hb}}));
    EXPECT_EQ(HBFormat("%@", program->allSymbolsWithVorlaneSemantic().get()), "(uv)");
    EXPECT_TRUE(HBEqual(program->semanticForSymbol("uv"_hb), VORGeometrySourceSemanticTexcoord));
    EXPECT_EQ(program->optionsForSymbol("uv"_hb), options);
    // Null clears all semantics.
    program->setSemanticInfos(nullptr);
    EXPECT_TRUE(program->allSymbolsWithVorlaneSemantic().isEmpty());
    EXPECT_EQ(copy->allSymbolsWithVorlaneSemantic().count(), 1);
}

static constinit HBClass attachmentObserverClass{.name = "AttachmentObserver"};

struct AttachmentObserver : HBObject {
    static constexpr HBClass& kClass = attachmentObserverClass;

    // Null means that no such notification has come since the test last reset them.
    HBRef<HBDictionary> attached, detached; // the last ones

    // The dictionary comes in as the notification's object. It is copied, so that the test can
    // read it after the call.
    static void hear(
        HBNotificationCenter*, HBObject* observer, HBString* name, const void* object, HBObject*)
    {
        auto self = static_cast<AttachmentObserver*>(observer);
        auto information = static_cast<const HBDictionary*>(object);
        (HBEqual(name, VORAttachTextureNotification) ? self->attached : self->detached) =
            HBDictionaryCreateCopy(information);
    }
};

TEST(VORMaterialAttachments, AreAnnouncedWhileTheyHaveATexture)
{
    auto observer = HBCreate<AttachmentObserver>();
    for (HBString* name : {VORAttachTextureNotification, VORDetachTextureNotification})
        HBNotificationAddObserver(observer, AttachmentObserver::hear, name, nullptr);
    auto context = HGLContextCreate(HGLPixelFormatChoose(kHGLProfileLegacy, 0, 0, 0).get());
    struct Case {
        uint32_t name, target;
        double width;
        bool isTexture;
    };
    // An attachment counts as a texture when its name, its target and its width are all other than
    // zero. Each of the three other cases lacks one of these.
    for (auto [name, target, width, isTexture] :
        {Case{7, GL_TEXTURE_2D, 64, true}, Case{0, GL_TEXTURE_2D, 64, false}, Case{7, 0, 64, false},
            Case{7, GL_TEXTURE_2D, 0, false}}) {
        // Cleared for each case, or the last one's notifications would count for this one.
        observer->attached = observer->detached = nullptr;
        auto material = VORMaterial::material();
        auto options = HBDictionaryCreate({{VORTextureOffsetXKey, HBNumberCreate(0.5).get()}});
        auto attachment = VORTextureContentWithGLInfo(context, name, target, {width, 32}, options);
        material->diffuse()->setContents(attachment);
        EXPECT_EQ(material->diffuse()->contents().get(), attachment.get());
        // The property is listed as soon as the contents are set, even if there is no texture. The
        // notifications come with the flush, and tell of a detachment in that case.
        EXPECT_EQ(VORMaterialPropertiesWithAttachments().size(), 1u);
        VORTransaction::flush();
        EXPECT_EQ(observer->attached != nullptr, isTexture);
        EXPECT_EQ(observer->detached != nullptr, !isTexture);
        if (isTexture) {
            EXPECT_EQ(observer->attached->get(VORContextKey), context);
            EXPECT_EQ(observer->attached->get(VORMaterialPropertyKey), material->diffuse());
            // The texture must be the application's own, by its name. The offset comes from the
            // options, where just x is given, so y is 0.
            auto texture = observer->attached->get<ZDRTexture>(VORTextureKey);
            double x, y;
            ZDRTextureGetOffset(texture, &x, &y);
            EXPECT_EQ(ZDRTextureGetID(texture), name);
            EXPECT_EQ(x, 0.5);
            EXPECT_EQ(y, 0);
        }
        material->diffuse()->setContents(HGColorCreate(1, 0, 0));
        // The list is empty at once, before the flush that announces the detachment.
        EXPECT_TRUE(VORMaterialPropertiesWithAttachments().empty());
        VORTransaction::flush();
        EXPECT_TRUE(observer->detached);
    }
    // The centre must not call the observer after this test.
    HBNotificationRemoveObserver(observer, nullptr, nullptr);
}

// Also after one whose texture has changed meanwhile.
TEST(VORMaterialAttachments, ShowTheTextureThatTheyHadWhenTheyWereSet)
{
    for (int32_t profile : {kHGLProfileLegacy, kHGLProfile3_2Core}) {
        auto context = HGLContextCreate(HGLPixelFormatChoose(profile, 24, 0, 0).get());
        GLuint textures[2];
        {
            HGLContextLock lock(context);
            glGenTextures(2, textures);
            for (int i = 0; i < 2; i++) {
                glBindTexture(GL_TEXTURE_2D, textures[i]);
                // The default filter needs mipmaps, and without them a texture with one level
                // reads as incomplete.
                glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
                // A single pixel each, red for the first and green for the second.
                glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 1, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                    i ? "\0\xff\0\xff" : "\xff\0\0\xff");
            }
        }
        auto plane = makePlane(makeMaterial({1, 1, 1, 1}), 20);
        auto scene = VORScene::sceneWithSceneRef(makeScene({plane}).get());
        auto renderer = VORRenderer::offscreenRendererWithSize({8, 8}, context);
        renderer->setScene(scene);
        auto material = VORNode::nodeWithNodeRef(plane)->geometry()->firstMaterial();
        auto attachment =
            VORTextureContentWithGLInfo(context, textures[0], GL_TEXTURE_2D, {1, 1}, nullptr);
        for (int i = 0; i < 2; i++) {
            // The same attachment object with another texture in it. Setting it again must show
            // the new one, although the contents are the same object as before.
            attachment->glID = textures[i];
            material->diffuse()->setContents(attachment);
            auto picture = renderer->copySnapshotWithSize({8, 8});
            const uint8_t* pixel = picture->bytes() + 4 * picture->layout.bytesPerRow + 16;
            // Bytes are blue, green, red, alpha. The first round expects red, 255 at byte 2 and 0
            // at byte 1, and the second expects green, the other way round.
            EXPECT_EQ(pixel[2 - i], 255) << i; // blue comes first
            EXPECT_EQ(pixel[1 + i], 0) << i;
        }
    }
}
