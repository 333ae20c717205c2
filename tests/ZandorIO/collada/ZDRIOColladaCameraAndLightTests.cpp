/*
 * Checks how cameras and lights of a COLLADA document turn into scene objects. Each test builds a
 * document around one camera or light with the id that node "n" instantiates, loads it, finds that
 * node and compares the fields of the object attached to it. Tables of cases pair markup, vendor
 * extras and loading options with the expected values. Their defaults stand for what an object has
 * when the document says nothing, so a case spells out mostly what differs.
 */
#include "LogLines.h"
#include "ZandorIO/ZDRSceneSourceOptions.h"
#include "ZandorIO/collada/ColladaText.h"

// The content goes in as raw markup, so it must be well-formed XML. Results can be joined, which
// gives an element several vendor profiles.
static std::string extra(const std::string& profile, const std::string& content)
{
    return "<extra><technique profile=\"" + profile + "\">" + content + "</technique></extra>";
}

TEST(ZDRIOColladaCameras, SeeWhatTheDocumentSays)
{
    // The initial values are those expected of a camera whose document leaves them out, so a case
    // names only its differences. The designated initializers must keep the order of declaration.
    // The comparison is exact for each member.
    struct Values {
        bool isOrthographic = false;
        double zNear = 1, zFar = 100, scale = 1, xFov = 0, yFov = 0, ratio = 1;
        float focalDistance = 10, blurRadius = 0;
        bool operator==(const Values&) const = default;
    };
    // The first case expects these numbers as focal distance 7 and blur radius 0.5. Under strict
    // conformance the same extra is ignored and 10 and 0 remain.
    const std::string focus = extra("MAX3D",
        "<depth_of_field><focal_depth>7</focal_depth><sample_radius>0.5</sample_radius>"
        "</depth_of_field>");
    // A znear of 0 is replaced by 1. Given both angles, strict loading keeps both, while the
    // realtime viewer option keeps xfov and leaves yFov at 0; a lone yfov is kept there. For
    // orthographic cameras the ratio is width by height: xmag 4 with ratio 2 makes the height 2,
    // the shorter side, but with ratio 0.5 the height is 8 and the scale stays 4. Likewise ymag 4
    // with ratio 0.5 makes the width 2.
    const struct {
        std::string projection, extras;
        HBString* option;
        Values expected;
    } cases[] = {
        {"<perspective><yfov>30</yfov><aspect_ratio>1.5</aspect_ratio><znear>0</znear>"
         "<zfar>50</zfar></perspective>",
            focus, nullptr,
            {.zFar = 50, .yFov = 30, .ratio = 1.5, .focalDistance = 7, .blurRadius = 0.5f}},
        {"<perspective><xfov>60</xfov><yfov>40</yfov><znear>0.1</znear></perspective>", focus,
            kZDRIOSceneSourceStrictConformance, {.zNear = 0.1, .xFov = 60, .yFov = 40}},
        {"<perspective><xfov>60</xfov><yfov>40</yfov></perspective>", "",
            kZDRIOSceneSourceTriggerOptionsForRealtimeViewer, {.xFov = 60}},
        {"<perspective><yfov>40</yfov></perspective>", "",
            kZDRIOSceneSourceTriggerOptionsForRealtimeViewer, {.yFov = 40}},
        {"<orthographic><xmag>4</xmag></orthographic>", "", nullptr,
            {.isOrthographic = true, .scale = 4}},
        {"<orthographic><xmag>4</xmag><ymag>5</ymag></orthographic>", "", nullptr,
            {.isOrthographic = true, .scale = 5}},
        // The scale is that of the shorter side.
        {"<orthographic><xmag>4</xmag><aspect_ratio>2</aspect_ratio></orthographic>", "", nullptr,
            {.isOrthographic = true, .scale = 2, .ratio = 2}},
        {"<orthographic><xmag>4</xmag><aspect_ratio>0.5</aspect_ratio></orthographic>", "", nullptr,
            {.isOrthographic = true, .scale = 4, .ratio = 0.5}},
        {"<orthographic><ymag>4</ymag><aspect_ratio>2</aspect_ratio></orthographic>", "", nullptr,
            {.isOrthographic = true, .scale = 4, .ratio = 2}},
        {"<orthographic><ymag>4</ymag><aspect_ratio>0.5</aspect_ratio></orthographic>", "", nullptr,
            {.isOrthographic = true, .scale = 2, .ratio = 0.5}},
    };
    for (const auto& [projection, extras, option, expected] : cases) {
        auto text = colladaDocument("<library_cameras><camera id=\"c\"><optics><technique_common>"
                + projection + "</technique_common></optics>" + extras
                + "</camera></library_cameras>",
            "<node name=\"n\"><instance_camera url=\"#c\"/></node>");
        auto options = option ? HBDictionaryCreate({{option, kHBTrue}}) : nullptr;
        auto scene = loadText(text, options).scene;
        // A failed load becomes a null camera, so the assertion reports the projection instead of
        // the lookup running without a scene. A failed assertion ends the test, and later cases do
        // not run.
        auto camera = scene ? ZDRNodeGetCamera(findNode(scene, "n")) : nullptr;
        ASSERT_TRUE(camera) << projection;
        const auto& infos = camera->projectionInfos;
        // The parentheses around Values keep the macro from taking the commas between the braces
        // as separators of its arguments.
        EXPECT_EQ(expected,
            (Values{ZDRProjectionInfosGetOrtho(&infos), infos.zNear, infos.zFar,
                infos.orthographicScale, infos.xFov, infos.yFov, infos.aspectRatio,
                camera->focalDistance, camera->focalBlurRadius}))
            << projection;
    }
}

// Those of former releases have it in <xmag>, whatever the ratio.
TEST(ZDRIOColladaCameras, KeepTheScaleOfOurOwnDocuments)
{
    auto text = colladaDocument("<library_cameras><camera id=\"c\"><optics><technique_common>"
                                "<orthographic><xmag>4</xmag><aspect_ratio>2</aspect_ratio>"
                                "</orthographic></technique_common></optics></camera>"
                                "</library_cameras>",
        "<node name=\"n\"><instance_camera url=\"#c\"/></node>");
    // The authoring tool alone makes the difference: the same projection without it has a scale of
    // 2 in the cases above, and here the 4 must stay undivided.
    text.insert(text.find("<created>"),
        "<contributor><authoring_tool>Vorlane Collada Exporter "
        "v1.0</authoring_tool></contributor>");
    auto scene = loadText(text).scene;
    ASSERT_TRUE(scene);
    EXPECT_EQ(ZDRNodeGetCamera(findNode(scene, "n"))->projectionInfos.orthographicScale, 4);
}

TEST(ZDRIOColladaLights, ShineAsTheDocumentSays)
{
    // The type has no default, so each case gives it. The attenuation holds, in order, the start
    // and end distance, the falloff exponent over distance, the inner and outer spot angle, and
    // the exponent of the spot's edge.
    struct Values {
        ZDRLightType type;
        std::vector<float> attenuation{0, 0, 2, 0, 45, 1};
        bool castsShadow = false;
        double zNear = 1, zFar = 100;
        bool operator==(const Values&) const = default;
    };
    // Used twice: after a MAX3D extra, where its values must win, and under strict conformance,
    // where they must have no effect.
    const std::string own = extra("Vorlane",
        "<attenuationStart>4</attenuationStart><attenuationEnd>9</attenuationEnd><spotParameters>"
        "<innerAngle>10</innerAngle></spotParameters><shadow><enable>0</enable><zFar>70</zFar>"
        "</shadow>");
    // The distance exponent follows the highest attenuation term that isn't zero: 0 for constant
    // alone, 1 for linear, 2 for quadratic, and 2 if there are none. Far attenuation sets start
    // and end and also zFar, as 50 does; with use_far_attenuation 0 the distances stay 0 but zFar
    // is still 50. When both profiles are present, 4 replaces the start of 20 and enable 0 cancels
    // the shadow map. A spot with no falloff_exponent expects 0 when bare or strict, but 1 once
    // extras are read.
    const struct {
        std::string kind, extras;
        bool isStrict;
        Values expected;
    } cases[] = {
        {"<point><constant_attenuation>1</constant_attenuation><linear_attenuation>0"
         "</linear_attenuation><quadratic_attenuation>0.01</quadratic_attenuation></point>",
            "", false, {kZDRLightTypeOmni}},
        {"<point><constant_attenuation>1</constant_attenuation></point>", "", false,
            {kZDRLightTypeOmni, {0, 0, 0, 0, 45, 1}}},
        {"<spot><linear_attenuation>1</linear_attenuation><falloff_angle>30</falloff_angle>"
         "<falloff_exponent>2</falloff_exponent></spot>",
            "", false, {kZDRLightTypeSpot, {0, 0, 1, 0, 30, 2}}},
        {"<ambient/>", "", false, {kZDRLightTypeAmbient}},
        {"<directional/>",
            extra("MAX3D",
                "<shadow_attributes><type>map</type></shadow_attributes><far_attenuation_start>20"
                "</far_attenuation_start><far_attenuation_end>50</far_attenuation_end>"
                "<near_attenuation_start>3</near_attenuation_start>"),
            false, {kZDRLightTypeDirectional, {20, 50, 2, 0, 45, 1}, true, 3, 50}},
        {"<spot/>",
            extra("FCOLLADA",
                "<use_far_attenuation>0</use_far_attenuation><attenuation_far_start>20"
                "</attenuation_far_start><attenuation_far_end>50</attenuation_far_end>"
                "<attenuation_near_start>3</attenuation_near_start><falloff>40</falloff>"
                "<hotspot_beam>35</hotspot_beam>"),
            false, {kZDRLightTypeSpot, {0, 0, 2, 35, 40, 1}, false, 3, 50}},
        {"<spot/>",
            extra("MAX3D",
                "<shadow_attributes><type>map</type></shadow_attributes><far_attenuation_start>20"
                "</far_attenuation_start>")
                + own,
            false, {kZDRLightTypeSpot, {4, 9, 2, 10, 45, 1}, false, 1, 70}},
        {"<spot/>", own, true, {kZDRLightTypeSpot, {0, 0, 2, 0, 45, 0}}},
        {"<spot/>", "", false, {kZDRLightTypeSpot, {0, 0, 2, 0, 45, 0}}},
    };
    auto strict = HBDictionaryCreate({{kZDRIOSceneSourceStrictConformance, kHBTrue}});
    for (const auto& [kind, extras, isStrict, expected] : cases) {
        auto text = colladaDocument("<library_lights><light id=\"l\"><technique_common>" + kind
                + "</technique_common>" + extras + "</light></library_lights>",
            "<node name=\"n\"><instance_light url=\"#l\"/></node>");
        auto scene = loadText(text, isStrict ? strict.get() : nullptr).scene;
        auto light = scene ? ZDRNodeGetLight(findNode(scene, "n")) : nullptr;
        ASSERT_TRUE(light) << kind;
        // The array is copied into a vector so that the comparison goes over its elements.
        EXPECT_EQ(expected,
            (Values{light->type, {std::begin(light->attenuation), std::end(light->attenuation)},
                light->castShadow, light->zNear, light->zFar}))
            << kind << extras;
    }
}

TEST(ZDRIOColladaLights, KeepColorsAndFresnelValues)
{
    // Three numbers make an opaque color, with alpha 1, while the shadow color brings its own
    // alpha of 0.4. The direction is one number short on purpose, to show that an incomplete
    // vector leaves the default in place.
    auto text = colladaDocument("<library_lights><light id=\"l\"><technique_common><point><color>"
                                "0.5 0.25 1</color></point></technique_common>"
            + extra("Vorlane",
                "<shadow><color>0.1 0.2 0.3 0.4</color><shadowRadius>5</shadowRadius></shadow>"
                "<fresnel><exponent>2</exponent><bias>1 2 3</bias><direction>0 1</direction>"
                "</fresnel>")
            + "</light></library_lights>",
        "<node name=\"n\"><instance_light url=\"#l\"/></node>");
    auto scene = loadText(text).scene;
    ASSERT_TRUE(scene);
    auto light = ZDRNodeGetLight(findNode(scene, "n"));
    ASSERT_TRUE(light);
    EXPECT_EQ(light->color, (ZDRColor4{0.5f, 0.25f, 1, 1}));
    EXPECT_EQ(light->shadowColor, (ZDRColor4{0.1f, 0.2f, 0.3f, 0.4f}));
    EXPECT_EQ(light->shadowSoftenFactor, 5);
    EXPECT_EQ(ZDRLightGetFresnelExponent(light), 2);
    EXPECT_EQ(ZDRLightGetFresnelBias(light), (ZDRVector3{1, 2, 3}));
    EXPECT_EQ(ZDRLightGetFresnelDirection(light), (ZDRVector3{0, 0, 1})); // two numbers are none
}

TEST(ZDRIOColladaLights, ShineInTheirColorWhateverPowerItIsMultipliedWith)
{
    // The color is divided by the energy of the blender profile: 300 60 60 at 300 gives 1, 0.2,
    // 0.2. An energy of 1 changes nothing, and with 0 the color must stay as written, since
    // dividing would give infinities.
    const std::tuple<const char*, const char*, ZDRColor4> cases[] = {
        {"300 60 60", "300", {1, 0.2f, 0.2f, 1}}, {"0.5 0.5 0.5", "1", {0.5f, 0.5f, 0.5f, 1}},
        {"0.5 0.5 0.5", "0", {0.5f, 0.5f, 0.5f, 1}}};
    for (auto [color, power, expected] : cases) {
        // The extra stands beside technique_common inside the light, so the color and the energy
        // come from different branches and must be brought together.
        auto text = colladaDocument("<library_lights><light id=\"l\"><technique_common><point>"
                                    "<color>"
                + std::string(color) + "</color></point></technique_common>"
                + extra("blender", "<energy>" + std::string(power) + "</energy>")
                + "</light></library_lights>",
            "<node name=\"n\"><instance_light url=\"#l\"/></node>");
        auto scene = loadText(text).scene;
        auto light = scene ? ZDRNodeGetLight(findNode(scene, "n")) : nullptr;
        ASSERT_TRUE(light);
        EXPECT_EQ(light->color, expected) << power;
    }
}
