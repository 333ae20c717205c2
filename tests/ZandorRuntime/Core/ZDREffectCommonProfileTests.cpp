/*
 * Checks when a material's common profile and its effect slots report a change, which cached
 * answers they then drop, and what their hash codes, opacity, image count and copies come to. Most
 * tests are tables: a case holds a small function that changes a profile, and one shared body runs
 * it and compares the outcome. Reports are counted as log lines, which works because a profile
 * without a material writes them to the log. Properties are often given as bare numbers: 0 to 7
 * are slots with a colour or image, among them 2 for diffuse, 5 for transparent and 7 for normal,
 * and 8 to 12 are floats.
 */
#include "ZandorRuntime/Core/ZDREffectCommonProfile.h"

#include "Host/Graphics/HGImage.h"
#include "LogLines.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/Core/ZDRTransforms.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRImageProxy.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRTexture.h"

#include <gtest/gtest.h>

using Profile = ZDREffectCommonProfile;

static constexpr auto nameOf = [](const auto& info) { return info.param.name; };

// The colour is taken by value so that cases can pass a braced list, whose address the setter
// needs.
static void setColor(Profile* profile, int32_t property, ZDRColor4 color)
{
    ZDREffectCommonProfileSetColor(profile, property, &color);
}

// Writes a field by its address, as an animation does, without going through the field's setter. T
// decides how many bytes are written, so it has to match the field: a float needs .5f and not .5,
// and a null pointer needs T spelled out, since nullptr alone would not give the field's type.
template <class T> static void animate(HBObject* object, void* address, T value)
{
    ZDRSetValue(object, address, &value, sizeof value);
}

// Cases dereference the result unchecked and take addresses within it, so this has to yield a slot
// even on a new profile, and the same one on repeated calls.
static ZDREffectSlot* diffuseOf(Profile* profile)
{
    return ZDREffectCommonProfileGetEffectSlot(profile, kZDREffectPropertyDiffuse, true);
}

// Reports

namespace {

// The order matters, because the test compares with >=: OpacityAndImages includes Opacity.
enum Outdated { Nothing, Opacity, OpacityAndImages };

// reports is the number of log lines that change may cause. before brings the profile into its
// starting state and comes last, so that cases starting from a new profile can leave it out.
struct ChangeCase {
    const char* name;
    int reports;
    Outdated outdated;
    void (*change)(Profile*);
    void (*before)(Profile*) = [](Profile*) {};
};

class ZDRProfileChange : public testing::TestWithParam<ChangeCase> { };

} // namespace

// A profile without a material says in the log what it would report.
TEST_P(ZDRProfileChange, ReportsWhatTakesAnotherProgram)
{
    auto profile = ZDREffectCommonProfileCreate(nullptr);
    LogLines log;
    GetParam().before(profile);
    // Discards what the preparation reported, so that only lines from the change itself are
    // counted.
    log.take();
    // These two calls compute the cached answers and thereby set their valid flags. Without them
    // the flags could be clear from the start, and the checks below could not tell which change
    // cleared them.
    ZDREffectCommonProfileIsOpaque(profile);
    ZDREffectCommonProfileGetImagesCount(profile);

    GetParam().change(profile);
    auto lines = log.take();
    EXPECT_EQ(int(lines.size()), GetParam().reports);
    EXPECT_EQ(!(profile->flags & kZDRCommonProfileOpacityValid), GetParam().outdated >= Opacity);
    EXPECT_EQ(!(profile->flags & kZDRCommonProfileImagesCountValid),
        GetParam().outdated == OpacityAndImages);
}

static void setFloat(Profile* profile, int32_t property, float value)
{
    ZDREffectCommonProfileSetFloatProperty(profile, property, value);
}

INSTANTIATE_TEST_SUITE_P(Floats, ZDRProfileChange,
    testing::Values(
        ChangeCase{"TransparencyFrom1", 1, Opacity, [](Profile* p) { setFloat(p, 10, 0.5f); }},
        ChangeCase{"TransparencyTo1", 1, Opacity, [](Profile* p) { setFloat(p, 10, 1); },
            [](Profile* p) { setFloat(p, 10, 0.5f); }},
        ChangeCase{"TransparencyBetween", 0, Nothing, [](Profile* p) { setFloat(p, 10, 0.6f); },
            [](Profile* p) { setFloat(p, 10, 0.5f); }},
        ChangeCase{"TransparencyFrom0", 1, Opacity, [](Profile* p) { setFloat(p, 10, 0.5f); },
            [](Profile* p) { setFloat(p, 10, 0); }},
        ChangeCase{"TransparencyFromAbove1", 1, Opacity, [](Profile* p) { setFloat(p, 10, 0.9f); },
            [](Profile* p) { setFloat(p, 10, 1.05f); }},
        ChangeCase{"SameTransparency", 0, Nothing, [](Profile* p) { setFloat(p, 10, 1); }},
        ChangeCase{"RefractionBetween", 0, Nothing, [](Profile* p) { setFloat(p, 11, 1.5f); }},
        ChangeCase{"RefractionTo0", 1, Nothing, [](Profile* p) { setFloat(p, 11, 0); }},
        ChangeCase{"RefractionFrom0", 1, Nothing, [](Profile* p) { setFloat(p, 11, 1.5f); },
            [](Profile* p) { setFloat(p, 11, 0); }},
        ChangeCase{"FresnelFrom0", 1, Nothing, [](Profile* p) { setFloat(p, 12, 2); }},
        ChangeCase{"ShininessTo0", 0, Nothing, [](Profile* p) { setFloat(p, 8, 0); }},
        ChangeCase{"ReflectivityTo0", 0, Nothing, [](Profile* p) { setFloat(p, 9, 0); }}),
    nameOf);

// A new profile uses Blinn and is lit per pixel, so setting Blinn again is silent. Of these
// switches, the transparency mode alone outdates the opacity, since it selects the rule by which
// opacity is decided.
INSTANTIATE_TEST_SUITE_P(Switches, ZDRProfileChange,
    testing::Values(
        ChangeCase{"LightingModel", 1, Nothing,
            [](Profile* p) { ZDREffectCommonProfileSetLightingModel(p, kZDRLightingModelPhong); }},
        ChangeCase{"SameLightingModel", 0, Nothing,
            [](Profile* p) { ZDREffectCommonProfileSetLightingModel(p, kZDRLightingModelBlinn); }},
        ChangeCase{"TransparencyMode", 1, Opacity,
            [](Profile* p) { ZDREffectCommonProfileSetTransparencyMode(p, 1); }},
        ChangeCase{"PerVertex", 1, Nothing,
            [](Profile* p) { ZDREffectCommonProfileSetPerPixelLit(p, false); }},
        ChangeCase{"OverLighting", 1, Nothing,
            [](Profile* p) { ZDREffectCommonProfileSetAvoidsOverLighting(p, true); }},
        ChangeCase{"LockedAmbient", 1, Nothing,
            [](Profile* p) { ZDREffectCommonProfileSetEnableLockAmbientWithDiffuse(p, true); }},
        ChangeCase{"LinearDepth", 0, Nothing,
            [](Profile* p) { ZDREffectCommonProfileSetLinearDepth(p, true); }}),
    nameOf);

INSTANTIATE_TEST_SUITE_P(Slots, ZDRProfileChange,
    testing::Values(ChangeCase{"Colour", 1, Nothing,
                        [](Profile* p) {
                            setColor(p, 2, {1, 0, 0, 1});
                        }},
        ChangeCase{"SameColour", 0, Nothing,
            [](Profile* p) {
                // Diffuse starts out white, so this sets the colour it already has.
                setColor(p, 2, {1, 1, 1, 1});
            }},
        ChangeCase{"AlphaFrom1", 1, Opacity,
            [](Profile* p) {
                setColor(p, 2, {1, 1, 1, .5f});
            }},
        ChangeCase{"AlphaTo1", 1, Opacity,
            [](Profile* p) {
                setColor(p, 2, {1, 1, 1, 1});
            },
            [](Profile* p) {
                setColor(p, 2, {1, 1, 1, .5f});
            }},
        ChangeCase{"AlphaBetween", 1, Nothing,
            [](Profile* p) {
                // Any new colour reports, but the opacity becomes outdated only when alpha reaches
                // or leaves 1. From 0.5 to 0.7 the profile is transparent before and after, so the
                // cached answer still holds.
                setColor(p, 2, {1, 1, 1, .7f});
            },
            [](Profile* p) {
                setColor(p, 2, {1, 1, 1, .5f});
            }},
        ChangeCase{"TransparentTurnsBlack", 1, Opacity,
            [](Profile* p) {
                // Alpha stays 1, yet the opacity is outdated: in transparency mode 1 a black
                // transparent colour means opaque and a white one does not. The same change to
                // diffuse, below, leaves the opacity alone.
                setColor(p, 5, {0, 0, 0, 1});
            }},
        ChangeCase{"DiffuseTurnsBlack", 1, Nothing,
            [](Profile* p) {
                setColor(p, 2, {0, 0, 0, 1});
            }},
        ChangeCase{"NoColourIsOpaqueBlack", 1, Nothing,
            [](Profile* p) { ZDREffectCommonProfileSetColor(p, 2, nullptr); }},
        ChangeCase{"Image", 1, OpacityAndImages,
            [](Profile* p) {
                // An image in any slot can change the count, here in slot 0, and its alpha may
                // change the opacity, so both answers are dropped.
                ZDREffectCommonProfileSetImage(
                    p, 0, ZDRImageCreateWithType(kZDRImageTypeCube).get());
            }},
        ChangeCase{"ImageProxy", 1, OpacityAndImages,
            [](Profile* p) {
                ZDREffectCommonProfileSetImageProxy(p, 2, HBCreate<ZDRImageProxy>().get());
            }},
        ChangeCase{"Texture", 0, Nothing,
            [](Profile* p) {
                // A texture set this way is silent, unlike the same field written by address in
                // the Animated cases.
                ZDREffectCommonProfileSetTexture(p, 2, HBCreate<ZDRTexture>().get());
            }},
        ChangeCase{"Sampler", 1, Nothing,
            [](Profile* p) {
                ZDREffectCommonProfileSetTextureSampler(p, 2, ZDRTextureSamplerCreate().get());
            }},
        ChangeCase{"ImageTransform", 1, Nothing,
            [](Profile* p) {
                ZDREffectCommonProfileSetImageTransforms(p, 2, ZDRTransformsCreate().get());
            }},
        ChangeCase{"TextureCoordinates", 1, Nothing,
            [](Profile* p) { ZDREffectCommonProfileSetUVSet(p, 2, 3); }},
        ChangeCase{"IntensityFrom1", 1, Nothing,
            [](Profile* p) { ZDREffectCommonProfileSetIntensity(p, 2, .5f); }},
        ChangeCase{"IntensityTo1", 0, Nothing,
            [](Profile* p) { ZDREffectCommonProfileSetIntensity(p, 2, 1); },
            [](Profile* p) { ZDREffectCommonProfileSetIntensity(p, 2, .5f); }},
        ChangeCase{"IntensityFrom0", 1, Nothing,
            [](Profile* p) { ZDREffectCommonProfileSetIntensity(p, 2, .3f); },
            [](Profile* p) { ZDREffectCommonProfileSetIntensity(p, 2, 0); }},
        ChangeCase{"PropertyWithoutASlot", 0, Nothing,
            [](Profile* p) {
                // Property 8 is a float and has no slot for a colour, so the call has to leave the
                // profile as it is.
                setColor(p, 8, {1, 0, 0, 1});
            }}),
    nameOf);

// The same rules for values written by address, where the profile or slot has to find out from the
// address which field was hit. Transparency still reports on leaving 1, whereas going from 0.5 to
// 0 is silent.
INSTANTIATE_TEST_SUITE_P(Animated, ZDRProfileChange,
    testing::Values(ChangeCase{"TransparencyFrom1", 1, Opacity,
                        [](Profile* p) { animate(p, &p->transparency, .5f); }},
        ChangeCase{"TransparencyBetween", 0, Nothing,
            [](Profile* p) { animate(p, &p->transparency, .6f); },
            [](Profile* p) { animate(p, &p->transparency, .5f); }},
        ChangeCase{"TransparencyFromAbove1", 1, Opacity,
            [](Profile* p) { animate(p, &p->transparency, .9f); },
            [](Profile* p) { animate(p, &p->transparency, 1.05f); }},
        ChangeCase{"TransparencyTo0", 0, Nothing,
            [](Profile* p) { animate(p, &p->transparency, 0.f); },
            [](Profile* p) { animate(p, &p->transparency, .5f); }},
        ChangeCase{"Shininess", 0, Nothing, [](Profile* p) { animate(p, &p->shininess, 2.f); }},
        ChangeCase{
            "FresnelFrom0", 1, Nothing, [](Profile* p) { animate(p, &p->fresnelExponent, 2.f); }},
        ChangeCase{"FresnelBetween", 0, Nothing,
            [](Profile* p) { animate(p, &p->fresnelExponent, 2.f); },
            [](Profile* p) { animate(p, &p->fresnelExponent, 1.f); }},
        ChangeCase{"PerVertex", 1, Nothing, [](Profile* p) { animate(p, &p->perPixelLit, false); }},
        ChangeCase{"Colour", 1, Opacity,
            [](Profile* p) {
                animate(diffuseOf(p), &diffuseOf(p)->color, ZDRColor4{1, 1, 1, 0});
            }},
        ChangeCase{"AlphaAlone", 1, Opacity,
            [](Profile* p) { animate(diffuseOf(p), &diffuseOf(p)->color.a, 0.f); }},
        ChangeCase{"Intensity", 1, Nothing,
            [](Profile* p) { animate(diffuseOf(p), &diffuseOf(p)->intensity, .5f); }},
        ChangeCase{"NoImage", 1, OpacityAndImages,
            [](Profile* p) { animate<ZDRImage*>(diffuseOf(p), &diffuseOf(p)->image, nullptr); }},
        ChangeCase{"NoImageProxy", 1, OpacityAndImages,
            [](Profile* p) {
                animate<ZDRImageProxy*>(diffuseOf(p), &diffuseOf(p)->imageProxy, nullptr);
            }},
        ChangeCase{"NoTexture", 1, OpacityAndImages,
            [](Profile* p) {
                animate<ZDRTexture*>(diffuseOf(p), &diffuseOf(p)->texture, nullptr);
            }}),
    nameOf);

TEST(ZDREffectCommonProfile, ForgetsWhichProxiesHaveRunWhenOneChanges)
{
    auto material = ZDRMaterialCreate();
    Profile* profile = ZDRMaterialGetCommonProfile(material);
    profile->proxyCache = 0xFFFF;
    ZDREffectCommonProfileSetImage(profile, 2, ZDRImageCreateWithType(kZDRImageType2D).get());
    EXPECT_EQ(profile->proxyCache, 0xFFFF);
    ZDREffectCommonProfileSetImageProxy(profile, 2, HBCreate<ZDRImageProxy>().get());
    // Setting the proxy clears the low ten bits together, not just one for slot 2: 0xFFFF becomes
    // 0xFC00. The image set before it leaves them alone.
    EXPECT_EQ(profile->proxyCache, 0xFC00);
}

TEST(ZDREffectSlot, KeepsTheImageThatAnAnimationGivesIt)
{
    auto slot = ZDREffectSlotCreate(nullptr, kZDREffectPropertyDiffuse);
    auto image = ZDRImageCreateWithType(kZDRImageType2D);
    animate(slot, ZDREffectSlotGetImageHandle(slot), image.get());
    // One reference is held by the local variable and one by the slot. Writing the pointer by
    // address has to retain the new image and release the old one, or the count would not go to 2
    // and back to 1.
    EXPECT_EQ(image->retainCount(), 2u);
    animate<ZDRImage*>(slot, ZDREffectSlotGetImageHandle(slot), nullptr);
    EXPECT_EQ(image->retainCount(), 1u);
}

TEST(ZDREffectSlot, OutlivesWhatItReportsTo)
{
    LogLines log;
    HBRef<ZDREffectSlot> slot, custom;
    HBRef<ZDREffectCommonProfile> profile;
    {
        auto material = ZDRMaterialCreate();
        custom = ZDREffectSlotCreate(material, kZDREffectSlotCustom);
        profile = ZDRMaterialGetCommonProfile(material);
        // This second profile is gone at the end of the statement, so the slot loses the profile
        // it reports to. At the end of the block custom loses its material in the same way, while
        // profile lives on without one.
        slot = diffuseOf(ZDREffectCommonProfileCreate(material).get());
    }
    // Neither slot has anyone left to report to, so lowering the intensity must neither reach a
    // destroyed object nor write to the log.
    ZDREffectSlotSetIntensity(slot, 0);
    ZDREffectSlotSetIntensity(custom, 0);
    EXPECT_TRUE(log.take().empty());
    // Having lost its material, the profile reports to the log, like one created without a
    // material.
    ZDREffectCommonProfileSetPerPixelLit(profile, false);
    EXPECT_EQ(log.take().size(), 1u);
}

TEST(ZDREffectCommonProfile, StartsWithAColourForEachProperty)
{
    static constexpr ZDRColor4 black{0, 0, 0, 1}, grey{.2f, .2f, .2f, 1}, white{1, 1, 1, 1};
    // Indexed by property, so the array needs an entry for each number below kZDREffectSlotCount.
    // That number itself is past the end and yields null.
    static constexpr ZDRColor4 colors[] = {
        black, grey, white, black, black, white, white, white}; // emission to normal
    auto profile = ZDREffectCommonProfileCreate(nullptr);
    for (int32_t property = 0; property < kZDREffectSlotCount; property++)
        EXPECT_EQ(*ZDREffectCommonProfileGetColor(profile, property), colors[property]) << property;
    EXPECT_EQ(ZDREffectCommonProfileGetColor(profile, kZDREffectSlotCount), nullptr);
}

TEST(ZDREffectCommonProfile, KeepsItsLightingModelForANumberThatIsNone)
{
    LogLines log;
    auto profile = ZDREffectCommonProfileCreate(nullptr);
    for (int32_t model : {-1, 5}) {
        ZDREffectCommonProfileSetLightingModel(profile, model);
        EXPECT_EQ(ZDREffectCommonProfileGetLightingModel(profile), kZDRLightingModelBlinn);
        // Taking the lines empties the log, so each rejected number has to write exactly one line
        // of its own.
        EXPECT_EQ(log.take().size(), 1u);
    }
}

// Hash codes

namespace {

// property is the slot's number, which matters because a normal slot hashes differently from a
// diffuse one.
struct SlotHashCase {
    const char* name;
    uint32_t hash;
    int32_t property;
    ZDRColor4 color;
    float intensity = 1;
    bool hasTexture = false;
};

class ZDRSlotHash : public testing::TestWithParam<SlotHashCase> { };

} // namespace

TEST_P(ZDRSlotHash, TellsWhatTheShaderNeeds)
{
    auto slot = ZDREffectSlotCreate(nullptr, GetParam().property);
    ZDREffectSlotSetColor(slot, &GetParam().color);
    ZDREffectSlotSetIntensity(slot, GetParam().intensity);
    if (GetParam().hasTexture)
        ZDREffectSlotSetTexture(slot, HBCreate<ZDRTexture>().get());
    EXPECT_EQ(ZDREffectSlotGetHashCode(slot), GetParam().hash);
}

// The bits add up: 0x01 for content, 0x02 for black, 0x04 for white, 0x08 for an alpha of 1 and
// 0x2000 for an intensity other than 1. Opaque white is 0x04 + 0x08 = 0x0C, and opaque grey is
// 0x08 alone. With a texture the colour bits are left out, as they are for the normal slot, whose
// colour does not count.
INSTANTIATE_TEST_SUITE_P(, ZDRSlotHash,
    testing::Values(SlotHashCase{"White", 0x0C, 2, {1, 1, 1, 1}},
        SlotHashCase{"DimWhite", 0x200C, 2, {1, 1, 1, 1}, .5f},
        SlotHashCase{"Black", 0x0A, 2, {0, 0, 0, 1}},
        SlotHashCase{"TransparentBlack", 0x02, 2, {0, 0, 0, 0}},
        SlotHashCase{"Grey", 0x08, 2, {.5f, .5f, .5f, 1}},
        SlotHashCase{"Normal", 0, 7, {1, 1, 1, 1}},
        SlotHashCase{"Texture", 0x01, 2, {1, 1, 1, 1}, 1, true},
        SlotHashCase{"DimNormalTexture", 0x2001, 7, {1, 1, 1, 1}, 0, true}),
    nameOf);

TEST(ZDREffectSlot, CountsAnUnreadableImageAsNone)
{
    auto slot = ZDREffectSlotCreate(nullptr, kZDREffectPropertyDiffuse);
    ZDRColor4 white{1, 1, 1, 1};
    ZDREffectSlotSetColor(slot, &white);
    // An image that cannot be read leaves the hash at that of the white colour, 0x0C. The cube
    // image below counts as content, which replaces the colour bits by 0x01.
    ZDREffectSlotSetImage(slot, ZDRImageCreateWithPath("/nowhere/picture.png"_hb).get());
    EXPECT_EQ(ZDREffectSlotGetHashCode(slot), 0x0Cu);
    ZDREffectSlotSetImage(slot, ZDRImageCreateWithType(kZDRImageTypeCube).get());
    EXPECT_EQ(ZDREffectSlotGetHashCode(slot), 0x01u);
}

namespace {

// change also gets the material, because the double-sided switch is set there although it shows in
// the profile's hash.
struct ProfileHashCase {
    const char* name;
    uint16_t hash;
    void (*change)(ZDRMaterial*, Profile*);
};

class ZDRProfileHash : public testing::TestWithParam<ProfileHashCase> { };

} // namespace

TEST_P(ZDRProfileHash, HasAPlaceForEachSwitch)
{
    auto material = ZDRMaterialCreate();
    GetParam().change(material, ZDRMaterialGetCommonProfile(material));
    EXPECT_EQ(
        ZDREffectCommonProfileGetHashCode(ZDRMaterialGetCommonProfile(material)), GetParam().hash);
}

// A new profile gives 0x13: 3 for Blinn in the low bits and 0x10 for lighting per pixel. Each
// further switch adds one bit to this, so double-sided makes 0x13 + 0x20 = 0x33. The constant
// model is 0, and without lighting per pixel nothing remains.
INSTANTIATE_TEST_SUITE_P(, ZDRProfileHash,
    testing::Values(ProfileHashCase{"Blinn", 0x13, [](ZDRMaterial*, Profile*) {}},
        ProfileHashCase{"DoubleSided", 0x33,
            [](ZDRMaterial* m, Profile*) { ZDRMaterialSetDoubleSided(m, true); }},
        ProfileHashCase{"ConstantPerVertex", 0,
            [](ZDRMaterial*, Profile* p) {
                ZDREffectCommonProfileSetLightingModel(p, kZDRLightingModelConstant);
                ZDREffectCommonProfileSetPerPixelLit(p, false);
            }},
        ProfileHashCase{"OverLighting", 0x53,
            [](ZDRMaterial*, Profile* p) { ZDREffectCommonProfileSetAvoidsOverLighting(p, true); }},
        ProfileHashCase{"Normals", 0x93,
            [](ZDRMaterial*, Profile* p) { ZDREffectCommonProfileSetEnableNormals(p, true); }},
        ProfileHashCase{"NormalizedNormals", 0x113,
            [](ZDRMaterial*, Profile* p) { ZDREffectCommonProfileSetNormalizeNormals(p, true); }},
        ProfileHashCase{"DepthInShader", 0x213,
            [](ZDRMaterial*, Profile* p) { ZDREffectCommonProfileSetWriteDepthInShader(p, true); }},
        ProfileHashCase{"LinearDepth", 0x413,
            [](ZDRMaterial*, Profile* p) { ZDREffectCommonProfileSetLinearDepth(p, true); }},
        ProfileHashCase{"TransparencyMode", 0x813,
            [](ZDRMaterial*, Profile* p) { ZDREffectCommonProfileSetTransparencyMode(p, 1); }},
        ProfileHashCase{"LockedAmbient", 0x8013,
            [](ZDRMaterial*, Profile* p) {
                ZDREffectCommonProfileSetEnableLockAmbientWithDiffuse(p, true);
            }}),
    nameOf);

// A float adds to the hash only by being 0, and then with 16. A new profile has an exponent of 0
// and a shininess above or below it, hence 16 and 0. Reflectivity gives 0 even when it is 0, and
// so does 13, which lies past the last float.
TEST(ZDREffectCommonProfile, HashesFloatsThatSwitchAnEffectOff)
{
    auto material = ZDRMaterialCreate();
    Profile* profile = ZDRMaterialGetCommonProfile(material);
    auto hash = [profile](int32_t property) {
        return ZDREffectCommonProfileGetEffectPropertyHashCode(profile, property);
    };
    EXPECT_EQ(hash(kZDREffectPropertyFresnelExponent), 16u);
    EXPECT_EQ(hash(kZDREffectPropertyShininess), 0u);
    // Turns the starting state around: properties 8 to 11 become 0 and the Fresnel exponent, 12,
    // becomes 0.5.
    for (int32_t property = 8; property <= 12; property++)
        setFloat(profile, property, property == 12 ? 0.5f : 0);
    EXPECT_EQ(hash(kZDREffectPropertyShininess), 16u);
    EXPECT_EQ(hash(kZDREffectPropertyReflectivity), 0u);
    EXPECT_EQ(hash(kZDREffectPropertyTransparency), 16u);
    EXPECT_EQ(hash(kZDREffectPropertyIndexOfRefraction), 16u);
    EXPECT_EQ(hash(kZDREffectPropertyFresnelExponent), 0u);
    EXPECT_EQ(hash(13), 0u);
}

// Opacity

namespace {

// A propertyWithImage of -1 names no slot. The test passes it on unchecked, so the image call has
// to ignore it.
struct OpacityCase {
    const char* name;
    bool isOpaque;
    int32_t mode;
    ZDRColor4 transparent, diffuse;
    float transparency = 1;
    int32_t propertyWithImage = -1;
};

class ZDRProfileOpacity : public testing::TestWithParam<OpacityCase> { };

} // namespace

TEST_P(ZDRProfileOpacity, FollowsTheTransparencyMode)
{
    auto material = ZDRMaterialCreate();
    Profile* profile = ZDRMaterialGetCommonProfile(material);
    // Also fills the cached answer. If one of the setters below failed to drop it, the final check
    // would still see a profile that counts as opaque.
    EXPECT_TRUE(ZDREffectCommonProfileIsOpaque(profile));
    ZDREffectCommonProfileSetTransparencyMode(profile, GetParam().mode);
    setColor(profile, kZDREffectPropertyTransparent, GetParam().transparent);
    setColor(profile, kZDREffectPropertyDiffuse, GetParam().diffuse);
    setFloat(profile, kZDREffectPropertyTransparency, GetParam().transparency);
    ZDREffectCommonProfileSetImage(profile, GetParam().propertyWithImage,
        ZDRImageCreateWithType(kZDRImageTypeCube).get()); // without alpha
    EXPECT_EQ(ZDREffectCommonProfileIsOpaque(profile), GetParam().isOpaque);
}

static constexpr ZDRColor4 kWhite{1, 1, 1, 1}, kBlack{0, 0, 0, 1}, kGlass{1, 1, 1, .5f};

// In mode 0 the profile is opaque if the alpha of transparent, the alpha of diffuse and the
// transparency are all 1; an image without alpha does no harm. In mode 1 the transparent slot
// decides: it has to be black and without an image, so a diffuse alpha of 0.5 or a diffuse image
// changes nothing.
INSTANTIATE_TEST_SUITE_P(, ZDRProfileOpacity,
    testing::Values(OpacityCase{"Alpha1", true, 0, kWhite, kWhite},
        OpacityCase{"AlphaBelow1", false, 0, kGlass, kWhite},
        OpacityCase{"DiffuseAlpha", false, 0, kWhite, kGlass},
        OpacityCase{"Transparency", false, 0, kWhite, kWhite, .5f},
        OpacityCase{"OpaqueImage", true, 0, kWhite, kWhite, 1, kZDREffectPropertyTransparent},
        OpacityCase{"BlackIsOpaque", true, 1, kBlack, kGlass},
        OpacityCase{"WhiteIsNot", false, 1, kWhite, kWhite},
        OpacityCase{"NorIsAnImage", false, 1, kBlack, kWhite, 1, kZDREffectPropertyTransparent},
        OpacityCase{"ButElsewhere", true, 1, kBlack, kWhite, 1, kZDREffectPropertyDiffuse}),
    nameOf);

TEST(ZDREffectCommonProfile, IsTransparentWithATransparentImage)
{
    // An alpha of 100 out of 255, so the image is partly transparent.
    const uint8_t pixel[] = {0, 0, 0, 100};
    auto image = ZDRImageCreateWithHGImage(HGImageCreate({1, 1, 4}, pixel, sizeof pixel).get());
    auto material = ZDRMaterialCreate();
    Profile* profile = ZDRMaterialGetCommonProfile(material);
    // The normal slot has no part in opacity, so the same image that makes the profile transparent
    // as diffuse has no effect here.
    ZDREffectCommonProfileSetImage(profile, kZDREffectPropertyNormal, image);
    EXPECT_TRUE(ZDREffectCommonProfileIsOpaque(profile));
    ZDREffectCommonProfileSetImage(profile, kZDREffectPropertyDiffuse, image);
    EXPECT_FALSE(ZDREffectCommonProfileIsOpaque(profile));
}

// Content

TEST(ZDREffectCommonProfile, CountsSlotsWithContent)
{
    auto material = ZDRMaterialCreate();
    Profile* profile = ZDRMaterialGetCommonProfile(material);
    // Reading the count first puts it in the cache, so the later check also shows that new images
    // outdate it.
    EXPECT_EQ(ZDREffectCommonProfileGetImagesCount(profile), 0u);
    ZDREffectCommonProfileSetImage(profile, 2, ZDRImageCreateWithType(kZDRImageType2D).get());
    // Slot 2 now has both an image and a proxy but counts once; with slot 3 that makes 2.
    ZDREffectCommonProfileSetImageProxy(profile, 2, HBCreate<ZDRImageProxy>().get());
    ZDREffectCommonProfileSetImage(profile, 3, ZDRImageCreateWithType(kZDRImageType2D).get());
    EXPECT_EQ(ZDREffectCommonProfileGetImagesCount(profile), 2u);
    EXPECT_TRUE(ZDREffectCommonProfileContainsContentForEffectProperty(profile, 2));
    EXPECT_FALSE(ZDREffectCommonProfileContainsContentForEffectProperty(profile, 1));
}

// The colour, the float, the lighting model, the transparency mode and the over-lighting switch
// are expected in the copy. The slot's intensity and the per-pixel switch are not, so the copy
// keeps the values it was created with, 1 and true. The source is given values that differ from
// those of a new profile, since equal ones could not show whether anything was copied.
TEST(ZDREffectCommonProfile, CopiesAllButHowLightIsComputed)
{
    auto material = ZDRMaterialCreate();
    Profile* source = ZDRMaterialGetCommonProfile(material);
    setColor(source, kZDREffectPropertyNormal, kGlass);
    ZDREffectCommonProfileSetIntensity(source, kZDREffectPropertyNormal, 0.5f);
    setFloat(source, kZDREffectPropertyReflectivity, 0.25f);
    ZDREffectCommonProfileSetLightingModel(source, kZDRLightingModelLambert);
    ZDREffectCommonProfileSetTransparencyMode(source, kZDRTransparencyModeRGBZero);
    ZDREffectCommonProfileSetAvoidsOverLighting(source, true);
    ZDREffectCommonProfileSetPerPixelLit(source, false);

    auto other = ZDRMaterialCreate();
    Profile* copy = ZDRMaterialGetCommonProfile(other);
    ZDREffectCommonProfileCopy(source, copy);
    EXPECT_EQ(*ZDREffectCommonProfileGetColor(copy, kZDREffectPropertyNormal), kGlass);
    EXPECT_EQ(ZDREffectCommonProfileGetIntensity(copy, kZDREffectPropertyNormal), 1);
    EXPECT_EQ(ZDREffectCommonProfileGetFloatProperty(copy, kZDREffectPropertyReflectivity), 0.25f);
    EXPECT_TRUE(ZDREffectCommonProfileIsPerPixelLit(copy));
    // lambert, per pixel, avoids over-lighting, RGB_ZERO
    EXPECT_EQ(ZDREffectCommonProfileGetHashCode(copy), 0x1 | 0x10 | 0x40 | 0x800);
}
