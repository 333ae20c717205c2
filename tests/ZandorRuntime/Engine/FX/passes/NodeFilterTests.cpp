/*
 * Hangs filters on nodes of small scenes, draws them and checks the pixels or textures that come
 * out, against fixed numbers or against blurRow, which works out the same blur on the processor.
 * The renderer outlives a draw, so drawing again after a change also shows whether new filters,
 * places and visibility take effect. The last test draws nothing: it reaches the values of filters
 * through key paths and reads them back.
 */
#include "Host/Filters/HFFilter.h"

#include "LogLines.h"
#include "ZandorKit/Vorlane.h"
#include "ZandorRuntime/Engine/FX/ZDRFXContext.h"
#include "ZandorRuntime/Engine/FX/ZDRFXRenderPass.h"
#include "ZandorRuntime/Engine/FX/passes/EffectPictures.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXNodeHFFilterPass.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRTexture.h"

#include <cmath>

// The parameters are the profile and the number of samples, so each test runs four times. The
// picture is 64 pixels wide, and row 32, which at() takes by default, crosses its middle.
class FilteredNodes : public EffectPictures {
protected:
    static HBRef<HFFilter> blur(double radius)
    {
        auto filter = HFFilterCreate("GaussianBlur"_hb);
        filter->setValue(radius, "radius"_hb);
        return filter;
    }
    // Takes plain objects rather than filters, so that a test can also put something into the
    // array that is no filter.
    static void setFilters(
        const HBRef<ZDRNode>& node, std::initializer_list<HBRef<HBObject>> filters)
    {
        ZDRNodeSetFilters(node, HBArrayCreate(filters).get());
    }
    Pixel at(int64_t column, int64_t row = 32) { return renderer->at(column, row); }
};
INSTANTIATE_TEST_SUITE_P(ZDR, FilteredNodes,
    testing::Combine(testing::Values(kHGLProfileLegacy, kHGLProfile3_2Core), testing::Values(0, 4)),
    nameOfEffectPictures);

// A Gaussian that ends after so many texels, as often as the radius needs.
static std::vector<double> blurRow(std::vector<double> row, double radius)
{
    // Blurs in turn add their variances, so count passes of radius / sqrt(count) spread as far as
    // one of the whole radius. Radius 14 still takes one pass; radius 20 gives 400 / 196 = 2.04,
    // hence 3 passes of deviation 11.5.
    int count = std::max(1, int(std::ceil(radius * radius / 196)));
    double deviation = radius / std::sqrt(count);
    int reach = std::min(4 * int(std::ceil(deviation / 2)), 30);
    // With a radius of zero or less the loop is never entered: the row comes back unchanged and
    // nothing is divided by a deviation of zero.
    for (int time = 0; time < count && radius > 0; time++) {
        std::vector<double> blurred(row.size());
        for (int i = 0; i < int(row.size()); i++) {
            double total = 0;
            for (int k = -reach; k <= reach; k++) {
                double weight = std::exp(-k * k / (2 * deviation * deviation));
                total += weight;
                blurred[i] += weight * row[std::clamp(i + k, 0, int(row.size()) - 1)];
            }
            // The weights end at reach and don't add up to one. Dividing by their sum keeps an
            // even row as bright as it was.
            blurred[i] /= total;
        }
        row = blurred;
    }
    return row;
}

TEST_P(FilteredNodes, AreBlurred)
{
    auto plane = addColumns(28, 36);
    // 100 spare texels on each side of the 64 columns keep the clamped ends out of the comparison:
    // radius 20 carries light 3 * 24 = 72 texels at most. Column 28, where the plane starts, is
    // entry 128.
    std::vector<double> row(264);
    std::fill_n(row.begin() + 128, 8, 255);
    for (double radius : {0.25, 1.0, 2.5, 10.0, 14.0, 20.0, 0.0, -1.0}) {
        setFilters(plane, {blur(radius)});
        draw();
        auto blurred = blurRow(row, radius);
        for (int column = 0; column < 64; column++)
            EXPECT_NEAR(at(column)[0], blurred[column + 100], 2) << radius << " " << column;
    }
    setFilters(plane, {blur(2.5)});
    draw();
    expectRow(21, {1, 3, 9, 20, 40, 70, 107, 148, 184, 212, 226, 226, 212, 184, 148, 107, 70});
}

// A green plane behind the blurred one shows through the halo; a red one before it hides a part.
TEST_P(FilteredNodes, StandInTheScene)
{
    // At depth 20 half the picture is 32 units high, so a unit there is one pixel in both
    // projections and the halo must not differ between them.
    ZDRProjectionInfosSetYFov(projection, 2 * std::atan(32 / 20.0) * 180 / M_PI);
    setFilters(addColumns(28, 36), {blur(2.5)});
    addColumns(-1000, 1000, {0, 128 / 255.0f, 0, 1}, 40);
    addColumns(-500, 24, {1, 0, 0, 1}, 10);
    for (bool isOrthographic : {true, false}) {
        ZDRProjectionInfosSetOrtho(projection, isOrthographic);
        draw();
        int firstFree = isOrthographic ? 24 : 16; // twice as far from the middle when half as deep
        EXPECT_EQ(at(firstFree - 1), (Pixel{255, 0, 0, 255}));
        const int halo[] = {20, 40, 70, 107, 148, 184, 212, 226};
        for (int i = 0; i < 8; i++) {
            Pixel pixel = at(24 + i);
            EXPECT_NEAR(pixel[0], halo[i], 1) << i;
            // The halo hides the green by its alpha: at 148 the plane behind adds 128 * (1 - 148 /
            // 255) = 54 to it.
            EXPECT_NEAR(pixel[1], halo[i] + 128 * (1 - halo[i] / 255.0), 2) << i;
        }
    }
}

// In focus, before a wall that isn't.
TEST_P(FilteredNodes, HaveTheirOwnDepthInOtherEffects)
{
    ZDRCameraSetFocalDistance(camera, 20);
    ZDRCameraSetFocalSize(camera, 20);
    ZDRCameraSetAperture(camera, 2 / 3.0f);
    ZDRCameraSetFocalBlurRadius(camera, 16);
    addColumns(-1000, 1000, {0, 0, 0, 1}, 60);
    auto outer = ZDRNodeCreate(), plane = addColumns(16, 48);
    ZDRNodeAddChildNode(ZDRSceneGetRootNode(scene), outer);
    ZDRNodeRemoveFromParentNode(plane);
    ZDRNodeAddChildNode(outer, plane);
    // Inverting twice gives white again, but the depth has to pass through both filters. With the
    // wall's depth the plane's edge would blur into the black.
    for (const auto& node : {outer, plane})
        setFilters(node, {HFFilterCreate("ColorInvert"_hb)});
    draw();
    expectRow(16, {255, 255});
}

// The scene is drawn at twice the size, which the filters' pixels don't know.
TEST_P(FilteredNodes, LookTheSameInSupersampledPictures)
{
    auto crop = HFFilterCreate("Crop"_hb);
    crop->setValue({8, 0, 16, 64}, "rectangle"_hb);
    setFilters(addColumns(0, 20), {crop});
    setFilters(addColumns(44, 52), {blur(2.5)});
    draw(kZDREngineRenderingOptionSubsampling);
    // The crop is 16 wide from column 8, so it makes the left end at 8, while the right end at 20
    // is the plane's own.
    expectRow(7, {0, 255});
    expectRow(19, {255, 0});
    // The numbers of the plane from 28 to 36, which lies 16 columns further left.
    expectRow(37, {1, 3, 9, 20, 40, 70, 107, 148, 184, 212, 226}, 3);
}

// Developer tools list the passes and show these.
TEST_P(FilteredNodes, PublishTheirPicturesAsOutputs)
{
    setFilters(addColumns(16, 48), {blur(1)});
    draw();
    auto passes = ZDRFXRenderPassGetSubPasses(renderer->context->fxContext->mainPass);
    auto pass = passes->at<ZDRFXRenderPass>(0);
    ASSERT_TRUE(ZDRFXRenderPassIsNodeHFFilter(pass));
    auto outputOf = [&](HBString* slot) {
        return HBCast<ZDRTexture>(ZDRFXRenderPassGetOutput(pass, slot));
    };
    ZDRTexture *color = outputOf(kZDRFramebufferColorSlot0Key),
               *depth = outputOf(kZDRFramebufferDepthSlot0Key);
    ASSERT_TRUE(color && depth);
    EXPECT_EQ(color->width, 64);
    EXPECT_TRUE(color->name && depth->name && color->name != depth->name);
}

TEST_P(FilteredNodes, KeepTheirPlaceInTreesAndPictures)
{
    // Inverted twice, within another one that is cropped.
    auto outer = ZDRNodeCreate();
    ZDRNodeAddChildNode(ZDRSceneGetRootNode(scene), outer);
    auto plane = addColumns(16, 48, {1, 0.25f, 0, 1});
    ZDRNodeRemoveFromParentNode(plane);
    ZDRNodeAddChildNode(outer, plane);
    auto invert = HFFilterCreate("ColorInvert"_hb), crop = HFFilterCreate("Crop"_hb);
    crop->setValue({0, 0, 40, 64}, "rectangle"_hb);
    setFilters(plane, {invert});
    draw();
    EXPECT_EQ(at(20), (Pixel{0, 191, 255, 255}));
    // The string must be passed over, which leaves two inversions that cancel each other.
    setFilters(plane, {invert, "no filter"_hb, invert});
    setFilters(outer, {crop});
    draw();
    EXPECT_EQ(at(20), (Pixel{255, 64, 0, 255}));
    EXPECT_EQ(at(39), (Pixel{255, 64, 0, 255}));
    EXPECT_EQ(at(40), (Pixel{0, 0, 0, 255}));
    EXPECT_EQ(at(15), (Pixel{0, 0, 0, 255}));

    // Behind the eye, hidden and shown again.
    moveTo(plane, {0, 0, 50});
    draw();
    EXPECT_EQ(at(20), (Pixel{0, 0, 0, 255}));
    moveTo(plane, {0, 0, -20});
    ZDRNodeSetHidden(outer, true);
    draw();
    EXPECT_EQ(at(20), (Pixel{0, 0, 0, 255}));
    ZDRNodeSetHidden(outer, false);
    draw();
    EXPECT_EQ(at(20), (Pixel{255, 64, 0, 255}));
    EXPECT_EQ(at(44), (Pixel{0, 0, 0, 255}));

    // Another renderer in turn.
    auto first = std::move(renderer);
    draw();
    EXPECT_EQ(at(20), (Pixel{255, 64, 0, 255}));
    first->frame();
    EXPECT_EQ(first->at(20, 32), (Pixel{255, 64, 0, 255}));
}

TEST(ImageFilters, AreChangedByKeyPath)
{
    auto node = VORNode::node();
    auto scene = VORScene::scene();
    scene->rootNode()->addChildNode(node);
    auto blur = HFFilterCreate("GaussianBlur"_hb), crop = HFFilterCreate("Crop"_hb);
    // Key paths find the blur by this name, and the crop, which is given none, by the name of its
    // kind.
    blur->setName("soft"_hb);
    node->setFilters({crop, blur});
    node->setValueForKeyPath(3, "filters.soft.radius"_hb);
    node->setValueForKeyPath(VORVector4{1, 2, 3, 4}, "filters.Crop.rectangle"_hb);
    VORTransaction::flush();
    EXPECT_EQ(blur->number("radius"_hb), 3);
    EXPECT_EQ(crop->rectangle("rectangle"_hb), (HGRect{1, 2, 3, 4}));
    double radius = 0;
    EXPECT_TRUE(VORUnbox(node->valueForKeyPath("filters.soft.radius"_hb).get(), &radius));
    EXPECT_EQ(radius, 3);
    EXPECT_FALSE(node->valueForKeyPath("filters.soft.rectangle"_hb));
    EXPECT_FALSE(node->valueForKeyPath("filters.hard.radius"_hb));

    // An unknown filter and an unknown key leave two lines in all, and the radius keeps its value.
    LogLines log;
    EXPECT_FALSE(HFFilterCreate("Sepia"_hb));
    blur->setValue(5, "width"_hb);
    EXPECT_EQ(log.take().size(), 2u);
    EXPECT_EQ(blur->number("radius"_hb), 3);
}
