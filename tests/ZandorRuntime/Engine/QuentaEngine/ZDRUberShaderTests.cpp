/*
 * Draws small scenes with the generated shaders and checks the pixels that come back, for the most
 * part under both the legacy and the 3.2 core profile. Many cases lie in tables: a runner builds a
 * fresh square or cube with plain defaults, lets the case's function change it, then draws, so a
 * case states just what differs. Where a colour is hard to predict, two drawings that must agree
 * are compared instead. Other tests stay below the scene: random hash codes go to the shader
 * generator and the resulting texts are linked or compiled, and one program gets its uniforms by
 * hand.
 */
#include "GLPicture.h"
#include "GLProfiles.h"
#include "LogLines.h"
#include "MaterialSquare.h"
#include "PictureFiles.h"

#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRTransforms.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRGLSL.h"
#include "ZandorRuntime/Engine/QuentaEngine/ZDRUberShader.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRTexture.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgram.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgramObject.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"
#include "ZandorRuntime/Primitives/ZDRPrimitiveMeshes.h"
#include "ZandorRuntime/Utils/NodeFixtures.h"

#include <algorithm>
#include <epoxy/egl.h>
#include <functional>
#include <random>

// Expected colours are worked out by hand.

class UberShader : public GLProfiles { };
// A TEST_P below runs once for each of these two profiles and reads the current one with
// GetParam(). A plain TEST chooses its profile itself.
INSTANTIATE_TEST_SUITE_P(
    ZDR, UberShader, testing::Values(kHGLProfileLegacy, kHGLProfile3_2Core), nameOfProfile);

// One row of the lighting tables. setUp runs after expectMaterial has set its defaults, so what it
// sets replaces them and what it leaves alone stays: Lambert, diffuse 0.5, ambient 0.
struct MaterialCase {
    const char* name;
    std::function<void(MaterialSquare&)> setUp;
    Pixel expected; // the alpha is not compared
};

// The tolerance of 1 takes up rounding: a channel of 0.5 is 127.5 in bytes, so both 127 and 128
// pass for an expected 128.
static void expectNear(const Pixel& pixel, const Pixel& expected, const char* name)
{
    for (int i = 0; i < 3; i++)
        EXPECT_NEAR(pixel[i], expected[i], 1) << name << ", channel " << i;
}

static constexpr ZDRColor4 grey(float value, float alpha = 1)
{
    return {value, value, value, alpha};
}

static constexpr Pixel same(int32_t value)
{
    return {value, value, value, 255};
}

// The direction has unit length and makes a cosine of 0.8 with a normal of (0, 0, 1). On the
// default diffuse colour that gives 0.5 * 0.8 = 0.4, or 102, the base from which most lighting
// cases are worked out.
static ZDRLight* addDirectional(MaterialSquare& square)
{
    return square.addLight(kZDRLightTypeDirectional, {0, 0.6, 0.8});
}

// The rotation comes before the translation: a point at z = -5 goes to z = 5 and then back to -5.
// The square thus keeps its depth but shows its back, and being double-sided it must get the same
// 102 as from the front.
static void turnAround(MaterialSquare& square)
{
    addDirectional(square);
    ZDRMaterialSetDoubleSided(square.material, true);
    ZDRTransforms* place = ZDRNodeGetTransform(square.node);
    ZDRTransformsSetEulerRotation(place, {0, M_PI, 0});
    ZDRTransformsSetPosition(place, {0, 0, -10});
}

// Copies the values to consecutive places beginning at first. The place of first plus the number
// of values must stay within the attenuation array, since nothing checks it here.
static void setAttenuation(
    ZDRLight* light, std::initializer_list<float> values, int32_t first = kZDRLightAttenuationStart)
{
    std::copy(values.begin(), values.end(), light->attenuation + first);
}

// The spot is 3 above and 4 before the middle of the square, so the ray to the middle has a cosine
// of 0.8 both with the axis of the spot and with the normal. The angles are whole openings in
// degrees, so 120 reaches 60 degrees to each side.
static void addSpot(MaterialSquare& square, float inner, float outer, float exponent)
{
    ZDRLight* light = square.addLight(kZDRLightTypeSpot, {0, 3, -1});
    setAttenuation(light, {inner, outer, exponent}, kZDRLightSpotInnerAngle);
}

// Same place as the spot: 3 above and 4 before the middle, hence at distance 5 with a cosine of
// 0.8. Without any falloff the middle therefore shows the same 102 as with the directional light.
static void addOmni(MaterialSquare& square, float start, float end, float exponent)
{
    setAttenuation(square.addLight(kZDRLightTypeOmni, {0, 3, -1}), {start, end, exponent});
}

// Black diffuse and white specular leave nothing but the highlight in the pixel. The expected
// values fit an exponent of 4, which is 128 * 1/32.
static void makeShiny(MaterialSquare& square, ZDRLightingModel model)
{
    addDirectional(square);
    ZDREffectCommonProfileSetLightingModel(square.profile, model);
    square.setColor(kZDREffectPropertyDiffuse, grey(0));
    square.setColor(kZDREffectPropertySpecular, grey(1));
    square.profile->shininess = 1.0f / 32;
}

// The ambient light of 0.25 is multiplied by the ambient colour and added to the 0.4 of the
// directional light: red 0.4 + 0.25 = 0.65 or 166, green 0.4 + 0.125 or 134, blue 0.4 or 102.
// Locked, the diffuse 0.5 takes the place of the ambient colour, so all three channels become 134.
static void addTwoAmbients(MaterialSquare& square, bool isLocked)
{
    addDirectional(square);
    square.addLight(kZDRLightTypeAmbient, {})->color = grey(0.25f);
    square.setColor(kZDREffectPropertyAmbient, {1, 0.5f, 0, 1});
    ZDREffectCommonProfileSetEnableLockAmbientWithDiffuse(square.profile, isLocked);
}

// The expected values have the light fall on diffuse and reflective together, with emission added
// after it: 0.8 * (0.5 + 0.25) + 0.1 = 0.7. The filter multiplies that sum, so green is 0.35 or
// 89. At intensity 0.5 the filter goes halfway to white: green is multiplied by 0.75 (134) and
// blue by 0.5 (89).
static void addProperties(MaterialSquare& square, float multiplyIntensity)
{
    addDirectional(square);
    square.setColor(kZDREffectPropertyEmission, grey(0.1f));
    square.setColor(kZDREffectPropertyReflective, grey(0.25f));
    square.setColor(kZDREffectPropertyFilter, {1, 0.5f, 0, 1});
    ZDREffectCommonProfileSetIntensity(square.profile, kZDREffectPropertyFilter, multiplyIntensity);
}

// The pixel decodes by 2 * c / 255 - 1 to about (0, 0.6, 0.8). If the relief leans down it meets
// the light head-on and the result is 0.5 or 128; if it leans up the cosine is 0.64 - 0.36 = 0.28,
// which gives 36. Both signs of the handedness expect 128.
static void addNormalMap(MaterialSquare& square, double handedness)
{
    square.addLight(kZDRLightTypeDirectional, {0, -0.6, 0.8});
    square.setPixel(kZDREffectPropertyNormal, {128, 204, 230, 255});
    square.tangent = {1, 0, 0, handedness};
}

// The relief leans to where v grows.
static void addChart(MaterialSquare& square, double tangent, std::vector<float> coordinates)
{
    addNormalMap(square, 1);
    // The tangent has to follow the direction in which u grows, so the charts with u exchanged
    // pass -1. Keep the two together when adding a chart, as the coordinates alone do not change
    // the tangent.
    square.tangent.x = tangent;
    square.coordinates = std::move(coordinates);
}

// With constant lighting and black diffuse only the reflection remains, scaled by the Fresnel
// term. Schlick's formula starts from (0.5 / 2.5)^2 = 0.04 for an index of 1.5. Seen from the
// front that is all, about 10; with the normal at a right angle to the view the term reaches 1, or
// 255.
static void makeGlancing(MaterialSquare& square, const ZDRVector3& normal)
{
    ZDREffectCommonProfileSetLightingModel(square.profile, kZDRLightingModelConstant);
    square.setColor(kZDREffectPropertyDiffuse, grey(0));
    square.setColor(kZDREffectPropertyReflective, grey(1));
    ZDREffectCommonProfileSetFloatProperty(
        square.profile, kZDREffectPropertyIndexOfRefraction, 1.5f);
    ZDREffectCommonProfileSetFloatProperty(square.profile, kZDREffectPropertyFresnelExponent, 5);
    square.normal = normal;
}

// Every point of the square has the same light.
static const MaterialCase kEvenCases[] = {
    {"directional", addDirectional, same(102)},
    {"from behind", turnAround, same(102)},
    {"two lights",
        [](auto& s) {
            // The lights add up before the diffuse colour is applied: 0.5 * (0.8 + 0.8) = 0.8, or
            // 204.
            addDirectional(s);
            addDirectional(s);
        },
        same(204)},
    {"two lights, no over-lighting",
        [](auto& s) {
            addDirectional(s);
            addDirectional(s);
            // The sum of 1.6 is held at 1 before it meets the diffuse colour, so the result is 0.5
            // or 128. Holding back the final colour instead would still leave 204.
            ZDREffectCommonProfileSetAvoidsOverLighting(s.profile, true);
        },
        same(128)},
    {"ambient", [](auto& s) { addTwoAmbients(s, false); }, {166, 134, 102}},
    {"ambient, locked", [](auto& s) { addTwoAmbients(s, true); }, same(134)},
    {"no highlights", [](auto& s) { makeShiny(s, kZDRLightingModelLambert); }, same(0)},
    {"all colours", [](auto& s) { addProperties(s, 1); }, {178, 89, 0}},
    {"half multiplied", [](auto& s) { addProperties(s, 0.5f); }, {178, 134, 89}},
    {"normal map", [](auto& s) { addNormalMap(s, 1); }, same(128)},
    {"normal map, other hand", [](auto& s) { addNormalMap(s, -1); }, same(128)},
    {"normal map, upright",
        [](auto& s) {
            // Here v is 1 at the first two corners and 0 at the last two. This case and the next,
            // with u turned around, have v grow downwards, so the relief faces the light from
            // below.
            addChart(s, 1, {0, 1, 1, 1, 1, 0, 0, 0});
        },
        same(128)},
    {"normal map, left and right exchanged",
        [](auto& s) {
            addChart(s, -1, {1, 1, 0, 1, 0, 0, 1, 0});
        },
        same(128)},
    {"normal map, top and bottom exchanged",
        [](auto& s) {
            // Now v is 0 at the first two corners and grows upwards, here and in the next case.
            // The relief turns away from the light and 0.5 * 0.28 gives 36.
            addChart(s, 1, {0, 0, 1, 0, 1, 1, 0, 1});
        },
        same(36)},
    {"normal map, turned by half",
        [](auto& s) {
            addChart(s, -1, {1, 0, 0, 0, 0, 1, 1, 1});
        },
        same(36)},
    {"fresnel, from the front",
        [](auto& s) {
            makeGlancing(s, {0, 0, 1});
        },
        same(10)},
    {"fresnel, from the side",
        [](auto& s) {
            makeGlancing(s, {1, 0, 0});
        },
        same(255)},
};

// These vary over the square, so the numbers hold for its middle. An omni with end 0 has no
// falloff; from 0 to 10 the distance 5 leaves 0.5 raised to the exponent, and an end of 4 leaves
// nothing. Spots interpolate between the cosines of the half angles: for 0 and 120 degrees (0.8 -
// 0.5) / (1 - 0.5) = 0.6, hence 61, and 37 when squared. With 60 degrees the limit is 0.866, above
// 0.8, so no light arrives. Phong gives 0.8^4 = 0.41, Blinn 0.949^4 = 0.81.
static const MaterialCase kUnevenCases[] = {
    {"omni", [](auto& s) { addOmni(s, 0, 0, 2); }, same(102)},
    {"omni, linear", [](auto& s) { addOmni(s, 0, 10, 1); }, same(51)},
    {"omni, squared", [](auto& s) { addOmni(s, 0, 10, 2); }, same(26)},
    {"omni, within reach", [](auto& s) { addOmni(s, 0, 10, 0); }, same(102)},
    {"omni, out of reach", [](auto& s) { addOmni(s, 0, 4, 0); }, same(0)},
    {"spot, linear", [](auto& s) { addSpot(s, 0, 120, 1); }, same(61)},
    {"spot, squared", [](auto& s) { addSpot(s, 0, 120, 2); }, same(37)},
    {"spot, in the cone", [](auto& s) { addSpot(s, 120, 120, 1); }, same(102)},
    {"spot, beside the cone", [](auto& s) { addSpot(s, 60, 60, 1); }, same(0)},
    {"phong", [](auto& s) { makeShiny(s, kZDRLightingModelPhong); }, same(104)},
    {"blinn", [](auto& s) { makeShiny(s, kZDRLightingModelBlinn); }, same(207)},
};

// The defaults must be set before test.setUp, because many cases replace one of them, for instance
// the lighting model or the diffuse colour. Ambient is black so that an ambient light counts only
// where a case asks for it.
static void expectMaterial(int32_t profile, const MaterialCase& test, bool perPixel)
{
    MaterialSquare square(profile);
    ZDREffectCommonProfileSetLightingModel(square.profile, kZDRLightingModelLambert);
    ZDREffectCommonProfileSetPerPixelLit(square.profile, perPixel);
    square.setColor(kZDREffectPropertyDiffuse, grey(0.5f));
    square.setColor(kZDREffectPropertyAmbient, grey(0));
    test.setUp(square);
    expectNear(square.draw(), test.expected, test.name);
}

TEST_P(UberShader, LightsPixels)
{
    for (const MaterialCase& test : kEvenCases)
        expectMaterial(GetParam(), test, true);
    for (const MaterialCase& test : kUnevenCases)
        expectMaterial(GetParam(), test, true);
}

TEST_P(UberShader, LightsVertices)
{
    // The uneven cases are left out: light computed at the corners and interpolated to the middle
    // differs from light computed at the middle, so their numbers would not hold here.
    for (const MaterialCase& test : kEvenCases)
        expectMaterial(GetParam(), test, false);
}

// Meshes without normals

namespace {

struct LitCube {
    // The material must stay declared before profile: members are initialized in this order, and
    // profile is a pointer obtained from the material.
    HBRef<ZDRMaterial> material = makeMaterial(grey(0.8f), kZDRLightingModelLambert);
    ZDREffectCommonProfile* profile = ZDRMaterialGetCommonProfile(material);
    ZDRVector3 scale{1, 1, 1};
    double distance = 4; // of the camera
    bool isOrthographic = false;

    HBRef<HGImage> draw(int32_t glProfile, bool hasNormals) const;
};

} // namespace

// Builds a new mesh and scene for each call but uses the same material, so two calls that differ
// just in hasNormals can be compared pixel by pixel.
HBRef<HGImage> LitCube::draw(int32_t glProfile, bool hasNormals) const
{
    auto mesh = ZDRMeshCreateChamferBox(kZDRMeshElementTriangles, 1, 1, 1, 0, 0, 3, 3, 3, 0);
    if (!hasNormals)
        ZDRMeshRemoveSourceWithSemanticAndInputSet(mesh, kZDRMeshSemanticNormal, 0);
    auto cube = makeNode("cube", mesh, {}, material);
    ZDRTransformsSetEulerRotation(ZDRNodeGetTransform(cube), {0.5, 0.6, 0});
    ZDRTransformsSetScale(ZDRNodeGetTransform(cube), scale);
    auto light = makeLight(kZDRLightTypeDirectional);
    ZDRTransformsSetEulerRotation(ZDRNodeGetTransform(light), {-0.6, 0.3, 0});
    auto scene = makeScene({cube, light});
    // Relies on the camera being the first child of the root node in what makeScene returns.
    ZDRNode* camera = ZDRSceneGetRootNode(scene)->firstChild;
    moveTo(camera, {0, 0, distance});
    ZDRProjectionInfos* projection = ZDRCameraGetProjectionInfosPtr(ZDRNodeGetCamera(camera));
    // The clipping range grows with the cube: 0.1 to 10 at scale 1, and 1e-7 to 1e-5 for the tiny
    // cube whose camera is 4e-6 away. It takes y because the mirrored case has a negative x, which
    // would put both planes behind the camera.
    ZDRProjectionInfosSetZNear(projection, scale.y / 10);
    ZDRProjectionInfosSetZFar(projection, scale.y * 10);
    ZDRProjectionInfosSetOrtho(projection, isOrthographic);
    ZDRProjectionInfosSetOrthographicScale(projection, 3);
    SceneRenderer renderer(glProfile, scene);
    renderer.frame();
    return renderer.picture;
}

// Each entry changes one cube, which is then drawn without and with stored normals. No colours are
// given here, since the drawing with normals is the expectation.
static const std::pair<const char*, std::function<void(LitCube&)>> kCubeCases[] = {
    {"lit per pixel", [](auto& c) { ZDREffectCommonProfileSetPerPixelLit(c.profile, true); }},
    {"lit per vertex", [](auto& c) { ZDREffectCommonProfileSetPerPixelLit(c.profile, false); }},
    {"shiny",
        [](auto& c) {
            ZDREffectCommonProfileSetLightingModel(c.profile, kZDRLightingModelBlinn);
            ZDRColor4 white = grey(1);
            ZDREffectCommonProfileSetColor(c.profile, kZDREffectPropertySpecular, &white);
            c.profile->shininess = 0.05f;
        }},
    {"double-sided", [](auto& c) { ZDRMaterialSetDoubleSided(c.material, true); }},
    {"double-sided, mirrored",
        [](auto& c) {
            ZDRMaterialSetDoubleSided(c.material, true);
            // A negative scale on one axis reverses the winding of the triangles on screen, so
            // front and back faces exchange their looks while the stored normals still point
            // outwards.
            c.scale.x = -1;
        }},
    {"double-sided, from inside",
        [](auto& c) {
            ZDRMaterialSetDoubleSided(c.material, true);
            c.distance = 1;
        }},
    {"orthographic", [](auto& c) { c.isOrthographic = true; }},
    {"tiny",
        [](auto& c) {
            // Scale and distance shrink by the same factor, so the cube fills the picture as it
            // does at scale 1 and distance 4. What changes is the size of the numbers: products of
            // two edges fall below 1e-12, and a normal taken from them must still come out right.
            c.scale = {1e-6, 1e-6, 1e-6};
            c.distance = 4e-6;
        }},
};

TEST_P(UberShader, LightsMeshesWithoutNormalsByTheirFaces)
{
    // setUp runs once per cube, before both drawings, so the two share every setting except the
    // normals.
    for (const auto& [name, setUp] : kCubeCases) {
        LitCube cube;
        setUp(cube);
        expectPicture(cube.draw(GetParam(), false), cube.draw(GetParam(), true), name);
    }
}

// From the middle to the right.
static HBRef<HGImage> drawPrimitives(int32_t glProfile, ZDRMeshElementType type, bool hasNormals)
{
    auto mesh = makeMesh({0, 0, 0, 1, 0, 0}, {0, 1}, type);
    // The normals are the unshortened vectors from each end to the eye. Interpolated, they still
    // point exactly at the eye: halfway, at (0.5, 0, 0), the result is (-0.5, 0, 4). Normals of
    // unit length would lean slightly off between the ends.
    if (hasNormals) // to the eye at (0, 0, 4)
        ZDRMeshAddSource(mesh, makeSource(kZDRMeshSemanticNormal, 3, {0, 0, 4, -1, 0, 4}).get());
    auto material = makeMaterial(grey(1), kZDRLightingModelLambert);
    auto node = makeNode("line", mesh, {}, material);
    auto light = makeLight(kZDRLightTypeDirectional);
    ZDRTransformsSetEulerRotation(ZDRNodeGetTransform(light), {0.5, 0.5, 0});
    SceneRenderer renderer(glProfile, makeScene({node, light}));
    renderer.frame();
    return renderer.picture;
}

TEST_P(UberShader, LightsLinesAndPointsWithoutNormalsFromTheEye)
{
    // Lines and points span no surface from which a normal could be derived, so the direction to
    // the eye stands in for it and must match the explicit normals.
    for (auto type : {kZDRMeshElementLines, kZDRMeshElementPoints}) {
        expectPicture(drawPrimitives(GetParam(), type, false),
            drawPrimitives(GetParam(), type, true),
            type == kZDRMeshElementLines ? "line" : "points");
    }
}

// The square is red over a white background, so red stays at 255 and green and blue show how much
// background comes through: 1 - coverage * opacity of the node.
struct TransparencyCase {
    const char* name;
    ZDRTransparencyMode mode;
    std::function<void(MaterialSquare&)> setUp;
    int32_t expected, expectedAtHalf; // green and blue, with node opacity 1 and 0.5
};

// With AOne the alpha is the coverage: 0.5 leaves 128, and 191 at half opacity; 0.25 leaves 191
// and 223. With RGBZero the transparent colour is what comes through: 0.25 leaves 64, and at half
// opacity 1 - 0.75 * 0.5 = 0.625 or 159. In that mode the alpha of a plain diffuse colour has no
// effect, while that of a diffuse image does.
static const TransparencyCase kTransparencyCases[] = {
    {"diffuse colour", kZDRTransparencyModeAOne,
        [](auto& s) {
            s.setColor(kZDREffectPropertyDiffuse, {1, 0, 0, 0.5f});
        },
        128, 191},
    {"diffuse image", kZDRTransparencyModeAOne,
        [](auto& s) {
            s.setPixel(kZDREffectPropertyDiffuse, {255, 0, 0, 128});
        },
        128, 191},
    {"transparency", kZDRTransparencyModeAOne,
        [](auto& s) {
            ZDREffectCommonProfileSetFloatProperty(s.profile, kZDREffectPropertyTransparency, 0.5f);
        },
        128, 191},
    {"transparent colour", kZDRTransparencyModeAOne,
        [](auto& s) { s.setColor(kZDREffectPropertyTransparent, grey(1, 0.25f)); }, 191, 223},
    {"transparent image", kZDRTransparencyModeAOne,
        [](auto& s) {
            s.setPixel(kZDREffectPropertyTransparent, {255, 255, 255, 64});
        },
        191, 223},
    {"RGB: diffuse colour", kZDRTransparencyModeRGBZero,
        [](auto& s) {
            s.setColor(kZDREffectPropertyDiffuse, {1, 0, 0, 0.5f});
        },
        0, 128},
    {"RGB: diffuse image", kZDRTransparencyModeRGBZero,
        [](auto& s) {
            s.setPixel(kZDREffectPropertyDiffuse, {255, 0, 0, 128});
        },
        128, 191},
    {"RGB: transparent colour", kZDRTransparencyModeRGBZero,
        [](auto& s) { s.setColor(kZDREffectPropertyTransparent, grey(0.25f)); }, 64, 159},
    {"RGB: transparent image over black", kZDRTransparencyModeRGBZero,
        [](auto& s) {
            s.setPixel(kZDREffectPropertyTransparent, {64, 64, 64, 255});
        },
        64, 159},
    {"RGB: transparency", kZDRTransparencyModeRGBZero,
        [](auto& s) {
            s.setColor(kZDREffectPropertyTransparent, grey(1));
            ZDREffectCommonProfileSetFloatProperty(
                s.profile, kZDREffectPropertyTransparency, 0.25f);
        },
        64, 159},
};

TEST_P(UberShader, LetsTheBackgroundThrough)
{
    for (const TransparencyCase& test : kTransparencyCases) {
        for (float opacity : {1.0f, 0.5f}) {
            MaterialSquare square(GetParam());
            ZDREffectCommonProfileSetLightingModel(square.profile, kZDRLightingModelConstant);
            ZDREffectCommonProfileSetTransparencyMode(square.profile, test.mode);
            square.setColor(kZDREffectPropertyDiffuse, {1, 0, 0, 1});
            // In this mode black means opaque and white means invisible. The start has to be
            // opaque, and it must be set before test.setUp, whose cases may choose another
            // transparent colour.
            if (test.mode == kZDRTransparencyModeRGBZero)
                square.setColor(kZDREffectPropertyTransparent, grey(0));
            test.setUp(square);
            ZDRNodeSetAlpha(square.node, opacity);
            int32_t expected = opacity == 1 ? test.expected : test.expectedAtHalf;
            expectNear(square.draw(grey(1)), {255, expected, expected}, test.name);
        }
    }
}

TEST_P(UberShader, ShowsVertexColorsOfBytes)
{
    std::vector<uint8_t> colors;
    std::vector<uint16_t> wideColors;
    for (int corner = 0; corner < 4; corner++) {
        colors.insert(colors.end(), {255, 128, 0, 255});
        // The wide values are the bytes times 257: 255 * 257 = 65535 and 128 * 257 = 32896.
        // Divided by their largest value, both kinds give the same fractions, so one expected
        // orange serves for both sources.
        wideColors.insert(wideColors.end(), {65535, 32896, 0, 65535});
    }
    for (const auto& source : {makeSource(kZDRMeshSemanticColor, 4, kZDRBaseTypeChar, colors),
             makeSource(kZDRMeshSemanticColor, 4, kZDRBaseTypeShort, wideColors)}) {
        auto plane = makePlane(grey(1));
        ZDRMeshAddSource(ZDRGeometryGetMesh(ZDRNodeGetGeometry(plane)), source);
        SceneRenderer renderer(GetParam(), makeScene({plane}));
        renderer.frame();
        expectNear(renderer.at(32, 32), {255, 128, 0}, "orange");
    }
}

// A box whose picture has a hole in each corner.
static int countCoveredPixels(int32_t glProfile)
{
    // Four by four opaque white pixels of four bytes each. The corners are the pixels 0, 3, 12 and
    // 15, and the offset 3 within a pixel is its alpha.
    std::vector<uint8_t> pixels(4 * 4 * 4, 255);
    for (size_t corner : {0, 3, 12, 15})
        pixels[corner * 4 + 3] = 0;
    auto file = encodePicture("png", 4, 4, 4, pixels);
    auto material = makeMaterial(grey(1));
    ZDREffectCommonProfileSetImage(ZDRMaterialGetCommonProfile(material), kZDREffectPropertyDiffuse,
        ZDRImageCreateWithData(dataWith(file).get()).get());
    // Without this the far walls would be missing behind the holes, and the count would no longer
    // depend on how holes and the faces behind them are drawn.
    ZDRMaterialSetDoubleSided(material, true);
    auto mesh = ZDRMeshCreateChamferBox(kZDRMeshElementTriangles, 1, 1, 1, 0, 0, 3, 3, 3, 0);
    auto box = makeNode("box", mesh, {}, material);
    ZDRTransformsSetEulerRotation(ZDRNodeGetTransform(box), {0.5, 0.6, 0});
    SceneRenderer renderer(glProfile, makeScene({box}));
    renderer.width = renderer.height = 128;
    // Against black, every pixel with some red belongs to the box, either to a front wall or to an
    // inner wall seen through a hole.
    renderer.background = {0, 0, 0, 1};
    renderer.frame();
    int count = 0;
    for (int64_t i = 0; i < 128 * 128; i++)
        count += renderer.at(i % 128, i / 128)[0] > 0;
    return count;
}

TEST(UberShaderPictures, ShowThroughHolesWhatIsBehindThem)
{
    // The number itself is not fixed; what is required is that both profiles cover exactly as many
    // pixels.
    EXPECT_EQ(countCoveredPixels(kHGLProfile3_2Core), countCoveredPixels(kHGLProfileLegacy));
}

// Modifiers

static HBRef<ZDRShaderModifier> modifier(
    ZDRShaderModifierEntryPoint entryPoint, std::string_view text)
{
    return ZDRShaderModifierCreate(HBStringCreate(text).get(), entryPoint);
}

// The name has to match the uniform declared in kSurfaceLevel and kFragmentLevel. The value
// belongs to the owner given here, which may be a material or a geometry.
static void setLevel(ZDREntity* owner, float level)
{
    auto value = ZDRValueCreate(kZDRBaseTypeFloat, 1);
    ZDRValueInitFrom(value, &level);
    ZDREntitySetShaderModifierUniformValue(owner, "level"_hb, value);
}

// White without lighting shows what a modifier multiplies or writes directly in the pixel: a
// factor of 0.5 reads as 128.
static void makeWhite(MaterialSquare& square)
{
    ZDREffectCommonProfileSetLightingModel(square.profile, kZDRLightingModelConstant);
    square.setColor(kZDREffectPropertyDiffuse, grey(1));
}

// Both texts declare the same uniform. When they meet in one program the declaration may appear
// only once, and both must read the same value.
static constexpr std::string_view kSurfaceLevel =
    "uniform float level;\n_surface.diffuse.rgb *= level;";
static constexpr std::string_view kFragmentLevel =
    "uniform float level;\n_output.color.rgb *= level;";

TEST_P(UberShader, SharesUniformsBetweenModifiersButNotBetweenMaterials)
{
    MaterialSquare square(GetParam());
    makeWhite(square);
    auto modifiers = HBArrayCreate({modifier(kZDRShaderModifierSurface, kSurfaceLevel).get(),
        modifier(kZDRShaderModifierFragment, kFragmentLevel).get()});
    ZDREntitySetShaderModifiers(square.material, modifiers);
    setLevel(square.material, 0.5f);
    // Both modifiers take effect: 0.5 in the surface and 0.5 in the output give 0.25, or 64. A
    // result of 128 would mean that one of them was left out or had no value.
    expectNear(square.draw(), same(64), "half twice");

    // Taking the value away leaves the modifiers as they are. GL keeps a uniform's value in the
    // program between draws, so the 0.5 of the last drawing must be replaced by 0 and not shown
    // again.
    ZDREntitySetShaderModifierUniformValue(square.material, "level"_hb, nullptr);
    expectNear(square.draw(), same(0), "the program of before, without a value");
}

TEST_P(UberShader, AsksTheOwnerOfAModifierForItsValues)
{
    MaterialSquare square(GetParam());
    makeWhite(square);
    ZDRGeometry* geometry = square.geometry;
    auto modifiers = HBArrayCreate({modifier(kZDRShaderModifierSurface, kSurfaceLevel).get()});
    // Both owners have a value from the start, so the result tells which one was asked: 0.25 gives
    // 64 and 0.75 gives 191.
    setLevel(square.material, 0.25f);
    setLevel(geometry, 0.75f);
    ZDREntitySetShaderModifiers(square.material, modifiers);
    expectNear(square.draw(), same(64), "the material's");
    // The material must lose its modifier first, or both would multiply and the geometry's value
    // could not be seen alone.
    ZDREntitySetShaderModifiers(square.material, nullptr);
    ZDREntitySetShaderModifiers(geometry, modifiers);
    expectNear(square.draw(), same(191), "the geometry's");
    // One uniform for both: who has a value gives it.
    ZDREntitySetShaderModifiers(square.material, modifiers);
    // Now only the material has a value, and both modifiers read it: 0.25 * 0.25 = 0.0625, or 16.
    ZDREntitySetShaderModifierUniformValue(geometry, "level"_hb, nullptr);
    expectNear(square.draw(), same(16), "both, one value");
}

TEST(UberShaderPictures, GrowBrighterByColorsWithoutAlpha)
{
    MaterialSquare square(kHGLProfile3_2Core);
    makeWhite(square);
    // The colours count as already multiplied by alpha, so an alpha of 0 keeps the whole
    // background and adds to it: (1, 0.5, 0) + (0, 0, 0.5) gives 255, 128, 128.
    auto adds = modifier(kZDRShaderModifierFragment,
        "#pragma transparent\n#pragma body\n_output.color = vec4(1., 0.5, 0., 0.);");
    ZDREntitySetShaderModifiers(square.material, HBArrayCreate({adds.get()}).get());
    expectNear(square.draw({0, 0, 0.5f, 1}), {255, 128, 128}, "added");
}

struct ModifierCase {
    const char* name;
    ZDRShaderModifierEntryPoint entryPoint;
    std::string_view text;
    Pixel expected;
};

// The first two texts differ just behind the comment, so they must not end up sharing a program:
// the second would then be red. The others turn known inputs into colours: a time of 0.2 is 51, a
// normal with z = 1 halved is 128, an upper edge of 3 divided by 6 is 128, and a missing fourth
// set of coordinates reads as 0, leaving 0.4 or 102.
static const ModifierCase kModifierCases[] = {
    {"behind a comment in another script, a", kZDRShaderModifierSurface,
        "/* é */ _surface.diffuse = vec4(1., 0., 0., 1.);", {255, 0, 0}},
    {"behind a comment in another script, b", kZDRShaderModifierSurface,
        "/* é */ _surface.diffuse = vec4(0., 1., 0., 1.);", {0, 255, 0}},
    {"a function in the declaration reads the normal", kZDRShaderModifierSurface,
        "#pragma declaration\nfloat facing() { return _surface.normal.z; }\n#pragma body\n"
        "_surface.diffuse.rgb = vec3(facing() * 0.5);",
        same(128)},
    {"declares what the engine declares, too", kZDRShaderModifierFragment,
        "uniform float u_time;\n_output.color.rgb = vec3(u_time);", same(51)},
    {"a function in the declaration changes the result", kZDRShaderModifierFragment,
        "#pragma declaration\nvoid dim() { _output.color.rgb *= 0.5; }\n#pragma body\ndim();",
        same(128)},
    {"lowers the alpha", kZDRShaderModifierSurface,
        "#pragma transparent\n#pragma body\n_surface.diffuse = vec4(1., 1., 1., .5);", same(128)},
    {"colours vertices", kZDRShaderModifierGeometry, "_geometry.color.r = 0.2;", {51, 255, 255}},
    {"reads texture coordinates", kZDRShaderModifierGeometry,
        "_geometry.color.rgb = vec3(_geometry.texcoords[3].x + 0.4);", same(102)},
    {"reads the box of the node", kZDRShaderModifierSurface,
        "_surface.diffuse.rgb = vec3(u_boundingBox[1][1] / 6.);", same(128)},
    {"computes the light", kZDRShaderModifierLightingModel,
        "_lightingContribution.diffuse += vec3(u_time);", same(51)},
    {"computes the light from the material", kZDRShaderModifierLightingModel,
        "_lightingContribution.diffuse += _surface.diffuse.rgb * 0.2;", same(51)},
};

TEST_P(UberShader, PutsModifiersAtTheirPlaces)
{
    for (const ModifierCase& test : kModifierCases) {
        for (bool perPixel : {true, false}) {
            MaterialSquare square(GetParam());
            makeWhite(square);
            square.time = 0.2;
            // A lighting modifier needs a model that computes light, and a light to run for. Its
            // contribution replaces the usual one: 0.2 gives 51, whereas the 0.8 of this
            // directional light added to it would give white.
            if (test.entryPoint == kZDRShaderModifierLightingModel) {
                ZDREffectCommonProfileSetLightingModel(square.profile, kZDRLightingModelLambert);
                addDirectional(square);
            }
            ZDREffectCommonProfileSetPerPixelLit(square.profile, perPixel);
            ZDREntitySetShaderModifiers(
                square.material, HBArrayCreate({modifier(test.entryPoint, test.text).get()}).get());
            expectNear(square.draw(), test.expected, test.name);
        }
    }
}

TEST_P(UberShader, KeepsTheNormalThatAModifierGivesAMeshWithoutNormals)
{
    MaterialSquare square(GetParam());
    // The flat square would get a normal of (0, 0, 1) from its face and be fully lit at 255. The
    // modifier's normal makes a cosine of 0.6 with the light, so 153 shows that it was not
    // overwritten.
    square.hasNormals = false;
    ZDREffectCommonProfileSetLightingModel(square.profile, kZDRLightingModelLambert);
    square.setColor(kZDREffectPropertyDiffuse, grey(1));
    square.addLight(kZDRLightTypeDirectional, {0, 0, 1});
    auto leans = modifier(kZDRShaderModifierGeometry, "_geometry.normal = vec3(0., 0.8, 0.6);");
    ZDREntitySetShaderModifiers(square.material, HBArrayCreate({leans.get()}).get());
    expectNear(square.draw(), same(153), "leaning");
}

// Red, green; moved to the left by half a picture.
TEST_P(UberShader, GivesModifiersTheirPictures)
{
    MaterialSquare square(GetParam());
    makeWhite(square);
    // White leaves the result alone, but its image occupies a texture unit, so the modifier's
    // sampler has to be given another one.
    square.setPixel(kZDREffectPropertyDiffuse, {255, 255, 255, 255}); // on the first unit
    auto reads = modifier(kZDRShaderModifierSurface,
        "uniform sampler2D picture;\n"
        "_surface.diffuse = texture2D(picture, _surface.pictureTexcoord);");
    ZDREntitySetShaderModifiers(square.material, HBArrayCreate({reads.get()}).get());
    // The slot is found by name: "picture" must equal the name of the sampler in the script, and
    // the coordinates are read there as pictureTexcoord.
    ZDREffectSlot* slot = ZDREntityGetCustomSlot(square.material, "picture"_hb, true);
    auto file = encodePicture("png", 2, 1, 3, {255, 0, 0, 0, 255, 0});
    ZDREffectSlotSetImage(slot, ZDRImageCreateWithData(dataWith(file).get()).get());
    expectNear(square.draw(), {255, 0, 0}, "as it is");
    auto transforms = ZDRTransformsCreate();
    ZDRTransformsSetPosition(transforms, {0.9, 0, 0});
    // Set after the first drawing, so the second must take up the new transform although modifier,
    // image and square are unchanged.
    ZDREffectSlotSetImageTransform(slot, transforms);
    expectNear(square.draw(), {0, 255, 0}, "moved");
}

// Without a transparent colour there is none, whoever reads it.
TEST_P(UberShader, ShowsWhatAModifierLeavesOpaque)
{
    MaterialSquare square(GetParam());
    makeWhite(square);
    ZDREffectCommonProfileSetTransparencyMode(square.profile, kZDRTransparencyModeRGBZero);
    square.setColor(kZDREffectPropertyTransparent, grey(0));
    // Multiplying by 1 changes nothing but makes the shader read and write the transparent value.
    // That value must be black here, since in this mode white would make the square disappear.
    auto reads = modifier(kZDRShaderModifierSurface, "_surface.transparent *= 1.0;");
    ZDREntitySetShaderModifiers(square.material, HBArrayCreate({reads.get()}).get());
    expectNear(square.draw(), same(255), "read");
}

// Every variant

namespace {

// Materials, lights and nodes of all kinds, as they come.
class RandomHashCodes {
public:
    // Builds a random material, lights and node, lets the engine derive the hash code from them,
    // and then adds what would come from a mesh. The draws share one generator, so adding,
    // removing or reordering a pick changes all variants that follow.
    HBRef<ZDRRendererElementProgramHashCode> next()
    {
        auto material = ZDRMaterialCreate();
        ZDREffectCommonProfile* profile = ZDRMaterialGetCommonProfile(material);
        ZDREffectCommonProfileSetLightingModel(profile, pick(kZDRLightingModelCount));
        ZDREffectCommonProfileSetPerPixelLit(profile, pick(2));
        ZDREffectCommonProfileSetTransparencyMode(profile, pick(2));
        ZDREffectCommonProfileSetAvoidsOverLighting(profile, pick(2));
        ZDREffectCommonProfileSetEnableLockAmbientWithDiffuse(profile, pick(2));
        ZDRMaterialSetDoubleSided(material, pick(2));
        for (int32_t property = 0; property < kZDREffectSlotCount; property++)
            fill(profile, property);
        for (auto property : {kZDREffectPropertyTransparency, kZDREffectPropertyIndexOfRefraction,
                 kZDREffectPropertyFresnelExponent})
            ZDREffectCommonProfileSetFloatProperty(profile, property, float(pick(3)) / 2);

        auto lights = HBMutableArrayCreate();
        // The count is drawn once, from 0 to 8, and the loop then fills the array up to it.
        for (int count = pick(9); lights->count() < count;)
            lights->append(makeLight());
        if (pick(2))
            ZDREntitySetShaderModifiers(material, makeModifiers().get());
        auto node = ZDRNodeCreate();
        ZDRNodeSetAlpha(node, pick(2) ? 1 : 0.5f);
        auto code = ZDRRendererElementProgramHashCodeCreate(
            node, nullptr, nullptr, lights, pick(4), material);
        // No geometry is passed above, so the properties of a mesh are written into a copy of the
        // key by hand. The modifiers of the material are carried over too; without them the shader
        // would lack their text.
        auto withMesh = HBCreate<ZDRRendererElementProgramHashCode>();
        withMesh->key = code->key;
        withMesh->shaderModifiers[0] = code->shaderModifiers[0];
        static constexpr int normals[] = {0, kZDRHashedNodeLacksNormals,
            kZDRHashedNodeLacksNormals | kZDRHashedNodeLacksFaces,
            kZDRHashedNodeLacksNormals | kZDRHashedNodeHasZeroNormals};
        // The low part, 0 to 4, is the number of joints per vertex, as in the test of bent
        // vertices, which sets 2. The flags for lacking faces and for zero normals occur only
        // together with the one for lacking normals.
        withMesh->key.node =
            uint16_t(pick(5) | pick(2) * kZDRHashedNodeHasColors | normals[pick(4)]);
        return withMesh;
    }

private:
    // Gives 0 to count - 1; count must be positive, as the remainder by 0 is undefined.
    int pick(int count) { return int(random() % unsigned(count)); }

    // Half of the properties keep just a colour. Of the rest two thirds get a texture and one
    // third a cube image, and half of these a transform. Values are 0, 0.5 or 1, so the ends,
    // which may select other shader code, come up often.
    void fill(ZDREffectCommonProfile* profile, int32_t property)
    {
        float value = float(pick(3)) / 2;
        ZDRColor4 color{value, value, value, pick(2) ? 1 : 0.5f};
        ZDREffectCommonProfileSetColor(profile, property, &color);
        ZDREffectCommonProfileSetIntensity(profile, property, float(pick(3)) / 2);
        if (pick(2))
            return;
        if (pick(3)) {
            ZDREffectCommonProfileSetTexture(profile, property, ZDRTextureCreate().get());
        } else {
            ZDREffectCommonProfileSetImage(
                profile, property, ZDRImageCreateWithType(kZDRImageTypeCube).get());
        }
        // Ranges from -1 to 8, so it also passes a negative set.
        ZDREffectCommonProfileSetUVSet(profile, property, pick(10) - 1);
        if (pick(2)) {
            auto transforms = ZDRTransformsCreate();
            ZDRTransformsSetPosition(transforms, {0.5, 0, 0});
            ZDREffectCommonProfileSetImageTransforms(profile, property, transforms);
        }
    }

    HBRef<ZDRNode> makeLight()
    {
        auto light = ZDRLightCreate();
        ZDRLightSetType(light, ZDRLightType(pick(5)));
        // With only 0, 20 and 40 to choose from, start and end or inner and outer angle are often
        // equal or 0, which reaches the variants without falloff as well.
        for (float& value : light->attenuation)
            value = float(pick(3) * 20);
        if (pick(2))
            ZDREffectSlotSetTexture(ZDRLightGetGobo(light, true), ZDRTextureCreate().get());
        auto node = ZDRNodeCreate();
        ZDRNodeSetLight(node, light);
        return node;
    }

    HBRef<HBArray> makeModifiers()
    {
        // The texts get in each other's way on purpose: several declare a and b, two surface texts
        // have a local x, and one declares a uniform with an engine-style name. Any subset, even
        // none, must still join into one valid shader.
        static constexpr std::pair<ZDRShaderModifierEntryPoint, std::string_view> texts[] = {
            {kZDRShaderModifierGeometry,
                "uniform float a, b;\n_geometry.position.xyz += a * b * _geometry.normal;"
                "_geometry.tangent.x *= _geometry.texcoords[2].y * u_time;"},
            {kZDRShaderModifierSurface,
                "uniform float b; uniform mat4 u_viewToCubeWorld;\nfloat x = b + u_time;"
                "_surface.normal += x * _surface.bitangent + u_viewToCubeWorld[0].xyz;"
                "_surface.diffuse.xy += _surface.specularTexcoord * _surface.shininess;"},
            {kZDRShaderModifierSurface,
                "uniform float a, b;\nfloat x = a * b;"
                "_surface.emission.rgb += _surface.view * x * _surface.fresnel;"},
            {kZDRShaderModifierFragment,
                "#pragma transparent\nuniform vec3 c;\n#pragma declaration\n"
                "vec3 f(vec3 x) { return x * c + u_cameraPosition; }\n#pragma body\n"
                "_output.color.rgb = f(_output.color.rgb) + _surface.transparent.rgb;"},
            {kZDRShaderModifierLightingModel,
                "uniform float b;\n"
                "_lightingContribution.diffuse += b * _light.intensity.rgb * u_viewTransform[0].x;"
                "_lightingContribution.specular += _surface.specular.rgb * _surface.view;"},
        };
        auto modifiers = HBMutableArrayCreate();
        for (auto [entryPoint, text] : texts) {
            if (pick(2))
                modifiers->append(modifier(entryPoint, text));
        }
        return modifiers;
    }

    // The fixed seed repeats the sequence from run to run, so the index in a failure message leads
    // back to the same variant.
    std::mt19937 random{1};
};

} // namespace

static HBString* textOf(const ZDRFXGLSLProgram* program, ZDRFXShaderStage stage)
{
    return ZDRFXShaderGetSource(ZDRFXGLSLProgramGetShader(program, stage));
}

TEST_P(UberShader, LinksInEveryVariant)
{
    RandomHashCodes codes;
    // Nothing is drawn; compiling and linking is the whole check. The assertion stops at the first
    // failing variant and prints its number with the error text.
    for (int i = 0; i < 100; i++) {
        auto program = ZDRUberShaderCreateProgram(context->profile, codes.next().get());
        auto error = HBMutableStringCreate();
        uint32_t name = ZDRCreateProgramObject(context, textOf(program, kZDRFXShaderStageVertex),
            textOf(program, kZDRFXShaderStageFragment), false, error);
        ASSERT_TRUE(name) << i << ": " << error->text();
        glDeleteProgram(name);
    }
}

// What is exported for the web: the legacy texts behind a line on precision.
TEST(UberShaderTexts, CompileForEmbeddedSystems)
{
    // Of this desktop context only the display is used, on which the embedded context is then
    // created.
    auto glContext = HGLContextCreate(HGLPixelFormatChoose(kHGLProfileLegacy, 24, 8, 0).get());
    EGLDisplay display = glContext->display;
    // Must precede eglCreateContext, which creates a context for whichever API is bound at that
    // moment.
    ASSERT_TRUE(eglBindAPI(EGL_OPENGL_ES_API));
    const EGLint version[] = {EGL_CONTEXT_CLIENT_VERSION, 2, EGL_NONE};
    // Created without a config and made current without surfaces, which is enough because shaders
    // are only compiled here.
    EGLContext embedded = eglCreateContext(display, EGL_NO_CONFIG_KHR, EGL_NO_CONTEXT, version);
    ASSERT_TRUE(eglMakeCurrent(display, EGL_NO_SURFACE, EGL_NO_SURFACE, embedded));

    RandomHashCodes codes;
    for (int i = 0; i < 100; i++) {
        auto program = ZDRUberShaderCreateProgram(kZDRProfileLegacy, codes.next().get());
        for (auto [stage, glStage] : {std::pair(kZDRFXShaderStageVertex, GL_VERTEX_SHADER),
                 std::pair(kZDRFXShaderStageFragment, GL_FRAGMENT_SHADER)}) {
            // GL joins the two strings into one source. The precision line is needed because
            // fragment shaders in GLSL ES have no default precision for floats. The program stays
            // alive through the loop body and with it the text pointed to.
            const char* texts[] = {"\n#ifdef GL_ES\nprecision highp float;\n#endif\n\n",
                textOf(program, stage)->utf8()};
            GLuint shader = glCreateShader(GLenum(glStage));
            glShaderSource(shader, 2, texts, nullptr);
            glCompileShader(shader);
            GLint compiled = 0;
            glGetShaderiv(shader, GL_COMPILE_STATUS, &compiled);
            char log[1000] = {};
            glGetShaderInfoLog(shader, sizeof log, nullptr, log);
            // An expectation rather than an assertion, so the remaining variants are still tried
            // and the context is put away below.
            EXPECT_TRUE(compiled) << i << ": " << log;
            glDeleteShader(shader);
        }
    }
    // The context is released before it is destroyed, and desktop GL is bound again, since the
    // bound API is state of the thread that later tests would inherit.
    eglMakeCurrent(display, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
    eglDestroyContext(display, embedded);
    eglBindAPI(EGL_OPENGL_API);
}

// One joint stays, one moves by 2, and the vertex hangs on both.
TEST_P(UberShader, BendsVerticesBetweenTheirJoints)
{
    auto material = makeMaterial(grey(1));
    auto code = HBCreate<ZDRRendererElementProgramHashCode>();
    code->key =
        ZDRRendererElementProgramHashCodeCreate(nullptr, nullptr, nullptr, nullptr, true, material)
            ->key;
    // The code above was made without a node or skin, so the two joints per vertex are entered by
    // hand.
    code->key.node = 2;
    auto program = ZDRUberShaderCreateProgram(context->profile, code);
    uint32_t name = ZDRCreateProgramObject(context, textOf(program, kZDRFXShaderStageVertex),
        textOf(program, kZDRFXShaderStageFragment), false);
    ASSERT_TRUE(name);
    auto object = ZDRFXGLSLProgramObjectCreateWithProgramID(name);
    ZDRRendererContextFillProgramObjectLocations(context, program, object);
    // Has to come before the uniforms are set, because glUniform calls act on the program in use.
    // The locations must be filled in before that, as the lookup below reads them from the object.
    ZDRRendererContextBindProgramObject(context, object);
    auto at = [&](int64_t index) {
        return ZDRFXGLSLProgramObjectGetUniformLocation(object, index);
    };
    // Three rows for each joint, with the translation in the fourth column. The first joint is the
    // identity and the second moves x by 2.
    const ZDRVector4 rows[] = {
        {1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {1, 0, 0, 2}, {0, 1, 0, 0}, {0, 0, 1, 0}};
    // GL reports -1 for a uniform that is not active, and setting such a location does nothing.
    // The check makes sure that the program really uses the joints.
    ASSERT_NE(at(136), -1);
    ZDRRendererContextSetVector4UniformAtLocation(context, at(136), rows, 6);
    // With these matrices as identities, the positions given below are clip coordinates as they
    // stand.
    for (int64_t index : {3, 6, 13}) {
        ZDRRendererContextSetMatrix4x4UniformAtLocation(
            context, at(index), &kZDRMatrix4x4Identity, 1);
    }
    const float white[] = {1, 1, 1, 1};
    glUniform4fv(at(99), 1, white);

    // An odd size puts the centre of pixel 32 exactly at coordinate 0, where the moved triangle is
    // expected.
    GLPicture picture(65, 65);
    glClearColor(0, 0, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    // Constant attributes hold for every vertex when no array is enabled for them. The joints are
    // named by their first row, so the second one is 3 and not 1; the weights on the next line are
    // one half each, which gives a shift of 0.5 * 0 + 0.5 * 2 = 1.
    glVertexAttrib4f(4, 0, 3, 0, 0); // the first rows of the joints
    glVertexAttrib4f(5, 0.5f, 0.5f, 0, 0);
    // From the left edge of the picture to its middle.
    drawTriangles({-1.1f, -0.1f, -0.9f, -0.1f, -1, 0.2f}, 2);
    // The pixels 0, 32 and 64 lie at the left edge, the middle and the right edge. Light at the
    // left would mean that only the resting joint counted, light at the right that only the moving
    // one did; only the mean of both lands in the middle.
    uint8_t pixels[3][4] = {};
    for (int i = 0; i < 3; i++)
        glReadPixels(32 * i, 32, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, pixels[i]);
    EXPECT_EQ(pixels[0][0], 0);
    EXPECT_EQ(pixels[1][0], 255);
    EXPECT_EQ(pixels[2][0], 0);
    ZDRRendererContextUnbindProgramObject(context);
    glDeleteProgram(name);
}

// GL refuses to draw while samplers of two kinds read from one unit.
TEST_P(UberShader, DrawsWithACubeMapThatNobodyBinds)
{
    LogLines log; // it has no faces
    MaterialSquare square(GetParam());
    makeWhite(square);
    // This image needs a 2D sampler and the reflection below a cube sampler. Samplers start out at
    // unit 0, so the cube sampler must be sent to another unit even though no texture is bound for
    // it, or the draw fails and the square does not turn red.
    square.setPixel(kZDREffectPropertyDiffuse, {255, 0, 0, 255});
    ZDREffectCommonProfileSetImage(square.profile, kZDREffectPropertyReflective,
        ZDRImageCreateWithType(kZDRImageTypeCube).get());
    expectNear(square.draw(), {255, 0, 0}, "red");
}
