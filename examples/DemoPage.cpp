// Makes a page on which a planet turns, or the scene in a file, beside the program that shows it.
// Where there is a display, it opens the page, and the scene in a window:
//
//   build/release/example-DemoPage FOLDER [SCENE]
#include "ZandorKit/Views.h"

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <future>
#include <gtk/gtk.h>
#include <numbers>

// Renders a full turn of a scene into numbered PNG files and fills a template to make the page
// beside them. The scene comes from makePlanet or load; both name the node that turns "turning"
// and the camera's node "eye", since main finds them by these names. A loaded scene has unknown
// size, so `frame` places its eye first. main draws the pictures one by one and leaves encoding
// and writing to other threads, then writes the page and, with a display, opens it and a window.
static constexpr const char* kTemplate = "examples/DemoPage.html";
static constexpr ZDRVector2 kSize{800, 560};
// 120 pictures of 0.05 seconds make a turn of 6 seconds, 3 degrees each; turnForEver uses the same
// product.
static constexpr int kPictureCount = 120;
static constexpr double kSeconds = 0.05; // for which each is seen

static HBRef<VORNode> paint(const HBRef<VORGeometry>& shape, HBString* code)
{
    shape->setShaderModifiers(HBDictionaryCreate({{VORShaderModifierEntryPointSurface, code}}));
    return VORNode::nodeWithGeometry(shape);
}

static HBRef<VORScene> makePlanet()
{
    // x runs through about one full circle around the sphere and enters the sines with whole
    // factors, so the bands meet where the texture's edges join.
    auto planet = paint(VORSphere::sphereWithRadius(1), R"(
        float y = _surface.diffuseTexcoord.y, x = _surface.diffuseTexcoord.x * 6.283;
        float band = .5 + .3 * sin(y * 40. + .4 * sin(x * 3.)) + .2 * sin(y * 97. + sin(x + y * 31.));
        float storm = length((_surface.diffuseTexcoord - vec2(.28, .4)) * vec2(18., 25.));
        vec3 clouds = mix(vec3(.85, .5, .3), vec3(1., .9, .7), band);
        _surface.diffuse.rgb = mix(vec3(.8, .35, .2), clouds, smoothstep(.3, 1., storm));)"_hb);
    // Almost without height, the tube is a flat disc with a hole. Its inner radius of 1.3 leaves a
    // gap around the planet of radius 1.
    auto tube = VORTube::tubeWithInnerRadius(1.3, 2.3, 0.001);
    tube->setRadialSegmentCount(200);
    // The product of the sines lies between -1 and 1, so the opacity stays between 0.2 and 0.8.
    auto rings = paint(tube, R"(
        #pragma transparent
        float r = length(_surface.diffuseTexcoord - .5);
        _surface.diffuse = vec4(1., .9, .7, .5 + .3 * sin(r * 130.) * sin(r * 50.));)"_hb);
    auto tilted = VORNode::node();
    tilted->setRotation({2, 0, -1, 0.5});
    tilted->addChildNode(planet);
    tilted->addChildNode(rings);
    // Only the planet turns, about its own axis: the tilt belongs to the parent, and so stays as
    // it is.
    planet->setName("turning"_hb);

    auto sun = VORNode::node();
    sun->setLight(VORLight::light());
    sun->light()->setType(VORLightTypeOmni);
    sun->setPosition({-8, 8, 8});
    auto eye = VORNode::node();
    eye->setName("eye"_hb);
    eye->setCamera(VORCamera::camera());
    eye->setPosition({0, -0.2, 3.9});
    auto scene = VORScene::scene();
    for (auto& node : {tilted, sun, eye})
        scene->rootNode()->addChildNode(node);
    return scene;
}

// Below a node that turns. Its lamps would turn, too, and leave it dark half of the time: without
// any, the renderer's own one shines from the eye.
static HBRef<VORScene> load(const char* path)
{
    // Most tools leave normals to the program, and for many Z is up.
    auto options = HBDictionaryCreate({
        {VORSceneSourceCreateNormalsIfAbsentKey, kHBTrue},
        {VORSceneSourceConvertToYUpIfNeeded, kHBTrue},
    });
    HBRef<HBError> error;
    auto scene = VORScene::sceneWithURL(HBURLCreateWithFileSystemPath(path), options, &error);
    if (!scene) {
        HBPrint("%s: %@\n", path, HBErrorCopyLocalizedDescription(error));
        return nullptr;
    }
    auto root = scene->rootNode(), turning = VORNode::node(), eye = VORNode::node();
    for (VORNode* node : root->childNodesWithAttribute(VORLight::kClass, true))
        node->setLight(nullptr);
    for (VORNode* node : root->childNodes())
        turning->addChildNode(node);
    turning->setName("turning"_hb);
    eye->setName("eye"_hb);
    eye->setCamera(VORCamera::camera());
    // Added only after the loop has moved the children; before it, the node would be among those
    // to be put below itself.
    root->addChildNode(turning);
    root->addChildNode(eye);
    return scene;
}

// Moves the eye to where it sees the whole turn, as close as it can be. It looks down, or the lamp
// beside it would leave the ground dark.
static void frame(const HBRef<VORRenderer>& renderer, const HBRef<VORNode>& turning)
{
    // The box starts inside out, so the first real corners replace all its values.
    VORVector3 low{1e30, 1e30, 1e30}, high = -low, a, b;
    // Eleven moments from start to end: for an end time of 10, the seconds 0 to 10. For 0 they are
    // all the same.
    for (int i = 0; i <= 10; i++) { // animations take it elsewhere
        renderer->setCurrentTime(renderer->scene()->endTime() * i / 10);
        // The picture isn't used. It is drawn so that the presentation node below reflects the
        // time just set.
        renderer->copySnapshotWithSize(kSize);
        if (turning->presentationNode()->getBoundingBoxMin(&a, &b)) {
            low = {std::min(low.x, a.x), std::min(low.y, a.y), std::min(low.z, a.z)};
            high = {std::max(high.x, b.x), std::max(high.y, b.y), std::max(high.z, b.z)};
        }
    }
    if (low.x > high.x)
        return; // there is nothing
    auto middle = (low + high) / 2, half = (high - low) / 2;
    // The pivot makes the middle the centre of rotation, and the position puts it back where it
    // was. Without a rotation nothing moves.
    turning->setPivot({{1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, middle.x, middle.y, middle.z, 1}});
    turning->setPosition(middle);

    // What turns around its middle stays within a cylinder.
    constexpr double kPi = std::numbers::pi, kTilt = 0.35, kAngle = 25;
    // Tangents of half the angle of view: 25 degrees give 0.222 upwards, and with 800 by 560
    // pixels 0.317 sideways.
    const double top = std::tan(kAngle * kPi / 360), side = top * kSize.x / kSize.y;
    // `back` points from the middle to the eye and `up` is the eye's own upward direction. Both
    // have length one and are perpendicular.
    const VORVector3 back{0, std::sin(kTilt), std::cos(kTilt)}, up{0, back.z, -back.y};
    // Corners of the box reach furthest from the axis: halves of 3 and 4 give a radius of 5.
    double radius = std::hypot(half.x, half.z), distance = 0;
    for (double angle = 0; angle < 2 * kPi; angle += kPi / 30) {
        for (double y : {-half.y, half.y}) {
            VORVector3 edge{radius * std::sin(angle), y, radius * std::cos(angle)};
            double rise = std::abs(ZDRVector3Dot(edge, up));
            double away = std::max(std::abs(edge.x) / side, rise / top);
            // A point lies `distance` less its part along `back` in front of the eye, and fits if
            // its offset is at most that depth times the tangent. Solved for the distance, a point
            // 1 towards the eye and 0.5 up needs 1 + 0.5 / 0.222, about 3.25. The largest over
            // both rims wins.
            distance = std::max(distance, ZDRVector3Dot(edge, back) + away);
        }
    }
    auto eye = renderer->pointOfView();
    // Five percent more leaves a margin at the edges.
    eye->setPosition(middle + back * distance * 1.05);
    eye->setRotation({1, 0, 0, -kTilt});
    eye->camera()->setYFov(kAngle);
    eye->camera()->setZNear(distance / 100); // units may be miles or millimetres
    eye->camera()->setAutomaticallyAdjustsZRange(true);
}

// Runs on a thread of std::async, which keeps copies of both arguments, so the references outlast
// the caller's temporaries. A missing picture, a failed encoding and a failed write give the same
// message.
static void savePicture(const HBRef<HGImage>& picture, const std::string& path)
{
    auto file = picture ? HGImageCopyEncoded(picture, HGFileFormat::PNG) : nullptr;
    if (!file || !HBFileWrite(path, file))
        HBPrint("%s can't be written\n", path);
}

static std::string read(const char* path)
{
    // A file that can't be read gives an empty string, and so a listing of 0 lines.
    auto file = HBFileRead(path);
    return file ? std::string(file->span().begin(), file->span().end()) : "";
}

static std::string escape(const std::string& text)
{
    std::string escaped;
    // Looks at each character once, so the & of an inserted &lt; isn't escaped again: "a<b&c"
    // becomes "a&lt;b&amp;c".
    for (char c : text)
        escaped += c == '<' ? "&lt;" : c == '&' ? "&amp;" : std::string(1, c);
    return escaped;
}

static bool writePage(const std::string& path, const std::string& thing, const char* program)
{
    auto page = read(kTemplate), listing = read(program);
    auto lines = std::to_string(std::ranges::count(listing, '\n'));
    const std::pair<std::string, std::string> parts[] = {{"COUNT", std::to_string(kPictureCount)},
        {"LISTING", escape(listing)},
        {"SENTENCE", escape(thing) + " in " + lines + " lines of C++"}};
    // Replaces the first occurrence only. Each word must be in the template: otherwise find
    // returns npos, and replace throws std::out_of_range.
    for (auto& [word, text] : parts)
        page.replace(page.find(word), word.size(), text);
    return HBFileWrite(path, HBDataCreate(page.data(), int64_t(page.size())));
}

static void turnForEver(const HBRef<VORNode>& node)
{
    auto turn = HCKeyframeAnimationCreate("rotation"_hb);
    // The first and last values are the same orientation, so the repeats join without a jump.
    turn->values = {VORBoxValue(VORVector4{0, 1, 0, 0}),
        VORBoxValue(VORVector4{0, 1, 0, 2 * std::numbers::pi})};
    turn->duration = kPictureCount * kSeconds;
    turn->repeatCount = HUGE_VALF;
    node->addAnimation(turn);
}

static void showWindow(const HBRef<VORScene>& scene, const HBRef<VORNode>& eye)
{
    auto view = VORView::viewWithFrame({0, 0, 1280, 720});
    view->setScene(scene);
    view->setPointOfView(eye);
    view->setBackgroundColor(HGColorCreate(0.05, 0.06, 0.08, 1));
    view->setPlaying(scene->endTime() > 0);
    view->setAutoenablesDefaultLighting(true);
    view->setAllowsCameraControl(true);
    view->setJitteringEnabled(true);
    GtkWidget* window = gtk_window_new();
    gtk_window_set_title(GTK_WINDOW(window), "Vorlane: drag to turn");
    gtk_window_set_child(GTK_WINDOW(window), view->widget());
    gtk_window_present(GTK_WINDOW(window));
    // Closing the window takes it off GTK's list of toplevels, which ends the loop. `true` lets it
    // sleep between events.
    while (g_list_model_get_n_items(gtk_window_get_toplevels()))
        g_main_context_iteration(nullptr, true);
}

int main(int argumentCount, char** arguments)
{
    // The template's path is relative, so the program works only from the project's folder. Wrong
    // use returns 2, a later failure 1.
    if (argumentCount < 2 || !HBFileRead(kTemplate)) {
        HBPrint("In the project's folder: example-DemoPage FOLDER [SCENE]\n");
        return 2;
    }
    std::string folder = arguments[1], page = folder + "/index.html";
    const char* path = argumentCount > 2 ? arguments[2] : nullptr;
    HBRef<HBError> error;
    if (!HBFileMakeFolders(folder, &error)) {
        HBPrint("%s: %@\n", folder, HBErrorCopyLocalizedDescription(error));
        return 1;
    }
    auto scene = path ? load(path) : makePlanet();
    if (!scene)
        return 1;

    auto samples = HBNumberCreate(4); // smooth edges
    auto renderer = VORRenderer::offscreenRendererWithSize(
        kSize, nullptr, HBDictionaryCreate({{VORRendererOffscreenSampleCount, samples}}));
    auto turning = scene->rootNode()->childNodeWithName("turning"_hb);
    auto eye = scene->rootNode()->childNodeWithName("eye"_hb, false);
    renderer->setScene(scene);
    renderer->setPointOfView(eye);
    renderer->setAutoenablesDefaultLighting(true);
    // Needs the scene and the point of view set above, as it reads both from the renderer.
    if (path)
        frame(renderer, turning);
    std::vector<std::future<void>> files; // writing them takes longer than drawing
    for (int i = 0; i < kPictureCount; i++) {
        // The last picture stands at 357 degrees, not 360, which would show the first one twice in
        // a row.
        turning->setRotation({0, 1, 0, i * 2 * std::numbers::pi / kPictureCount});
        // Repeats a scene shorter than the turn: with an end time of 4, second 5 shows second 1.
        // The lower bound avoids a remainder by zero, which is NaN, for scenes without animation.
        renderer->setCurrentTime(std::fmod(i * kSeconds, std::max(scene->endTime(), kSeconds)));
        // The snapshot is an argument, so it is drawn on this thread before the new one starts.
        files.push_back(std::async(std::launch::async, savePicture,
            renderer->copySnapshotWithSize(kSize), HBFormat("%s/turn-%d.png", folder, i)));
        // With five in the list the first is waited for, with six the second. So at most five
        // files are in progress, which bounds the pictures held in memory.
        if (files.size() > 4)
            files[files.size() - 5].wait();
    }

    bool isWritten = path
        ? writePage(page, std::filesystem::path(path).filename(), "examples/Window.cpp")
        : writePage(page, "A planet", "examples/Planet.cpp");
    if (!isWritten) {
        HBPrint("%s can't be written\n", page);
        return 1;
    }
    std::string address(HBURLCreateWithFileSystemPath(page)->text()->text());
    HBPrint("%s\n", address);
    // Unlike gtk_init, this returns false without a display instead of ending the program. The
    // page is complete by then, so that counts as success.
    if (!gtk_init_check())
        return 0;
    if (!path)
        turnForEver(turning);
    g_app_info_launch_default_for_uri(address.c_str(), nullptr, nullptr);
    showWindow(scene, eye);
}
