// Makes a page that shows a picture, how it was made, and a whole turn of what is in it. Where
// there is a display, it opens the page, and the scene in a window:
//
//   example-DemoPage folder program.cpp [scene]
#include "ZandorKit/Views.h"

#include <filesystem>
#include <future>
#include <gtk/gtk.h>
#include <numbers>

static constexpr ZDRVector2 kSize{640, 360};
static constexpr int kPictureCount = 90;

static HBRef<VORNode> paint(const HBRef<VORGeometry>& shape, HBString* code)
{
    shape->setShaderModifiers(HBDictionaryCreate({{VORShaderModifierEntryPointSurface, code}}));
    return VORNode::nodeWithGeometry(shape);
}

static HBRef<VORScene> makePlanet()
{
    auto planet = paint(VORSphere::sphereWithRadius(1), R"(
        float y = _surface.diffuseTexcoord.y, x = _surface.diffuseTexcoord.x * 6.283;
        float band = .5 + .3 * sin(y * 40. + .4 * sin(x * 3.)) + .2 * sin(y * 97. + sin(x + y * 31.));
        _surface.diffuse.rgb = mix(vec3(.85, .5, .3), vec3(1., .9, .7), band);)"_hb);
    auto rings = paint(VORTube::tubeWithInnerRadius(1.3, 2.3, 0.001), R"(
        #pragma transparent
        float r = length(_surface.diffuseTexcoord - .5);
        _surface.diffuse = vec4(1., .9, .7, .5 + .3 * sin(r * 130.) * sin(r * 50.));)"_hb);
    auto tilted = VORNode::node();
    tilted->setRotation({2, 0, -1, 0.5});
    tilted->addChildNode(planet);
    tilted->addChildNode(rings);
    planet->setName("turning"_hb);

    auto sun = VORNode::node();
    sun->setLight(VORLight::light());
    sun->light()->setType(VORLightTypeOmni);
    sun->setPosition({-8, 8, 8});
    auto eye = VORNode::node();
    eye->setCamera(VORCamera::camera());
    eye->setPosition({0, 0, 4});
    auto scene = VORScene::scene();
    for (auto& node : {tilted, sun, eye})
        scene->rootNode()->addChildNode(node);
    return scene;
}

// All but the cameras turns.
static HBRef<VORScene> load(const char* path)
{
    // Most tools leave normals to the program, and for many Z is up.
    auto options = HBDictionaryCreate({
        {VORSceneSourceCreateNormalsIfAbsentKey, kHBTrue},
        {VORSceneSourceConvertToYUpIfNeeded, kHBTrue},
    });
    auto scene = VORScene::sceneWithURL(HBURLCreateWithFileSystemPath(path), options);
    if (!scene)
        return nullptr;
    auto root = scene->rootNode(), turning = VORNode::node();
    turning->setName("turning"_hb);
    auto eyes = root->childNodesWithAttribute(VORCamera::kClass, true);
    for (VORNode* node : root->childNodes())
        turning->addChildNode(node);
    for (VORNode* node : eyes) {
        auto eye = VORNode::node();
        eye->setCamera(node->camera());
        eye->setTransform(node->worldTransform());
        node->setCamera(nullptr);
        root->addChildNode(eye);
    }
    root->addChildNode(turning);
    return scene;
}

// Where animations have brought it in the last picture.
static void turnAroundMiddle(const HBRef<VORNode>& node)
{
    VORVector3 low, high;
    if (!node->presentationNode()->getBoundingBoxMin(&low, &high))
        return;
    VORVector3 middle{(low.x + high.x) / 2, (low.y + high.y) / 2, (low.z + high.z) / 2};
    node->setPivot({{1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, middle.x, middle.y, middle.z, 1}});
    node->setPosition(middle);
}

static void savePicture(const HBRef<HGImage>& picture, const std::string& path)
{
    auto file = picture ? HGImageCopyEncoded(picture, HGFileFormat::PNG) : nullptr;
    if (!file || !HBFileWrite(path, file))
        HBPrint("%s can't be written\n", path);
}

static std::string escape(const HBData* text)
{
    std::string escaped;
    for (char c : text->span())
        escaped += c == '<' ? "&lt;" : c == '&' ? "&amp;" : std::string(1, c);
    return escaped;
}

static constexpr const char* kPage = R"(<!doctype html><meta charset="utf-8"><title>Vorlane</title>
<style>
body { background: #111418; color: #cdd3da; font: 15px system-ui, sans-serif; margin: 3em; }
main { display: flex; flex-wrap: wrap; gap: 3em; }
pre { font-size: 12px; line-height: 1.45; overflow: auto; max-width: 60em; }
img { display: block; max-width: 100%; }
</style>
<main><div><img src="picture.png" alt=""><img id="turn" alt=""></div><pre>)";
static constexpr const char* kScript = R"(</pre></main>
<script>
const pictures = [...Array(COUNT).keys()].map(i => { const p = new Image(); p.src = `turn-${i}.png`; return p; });
setInterval(() => { turn.src = pictures[Math.floor(performance.now() / 33) % pictures.length].src; }, 33);
</script>
)";

static void showWindow(const HBRef<VORScene>& scene)
{
    auto view = VORView::viewWithFrame({0, 0, 1280, 720});
    view->setScene(scene);
    view->setPlaying(scene->endTime() > 0);
    view->setAutoenablesDefaultLighting(true);
    view->setAllowsCameraControl(true);
    view->setJitteringEnabled(true);
    GtkWidget* window = gtk_window_new();
    gtk_window_set_title(GTK_WINDOW(window), "Vorlane: drag to turn");
    gtk_window_set_child(GTK_WINDOW(window), view->widget());
    gtk_window_present(GTK_WINDOW(window));
    while (g_list_model_get_n_items(gtk_window_get_toplevels()))
        g_main_context_iteration(nullptr, true);
}

int main(int argumentCount, char** arguments)
{
    if (argumentCount < 3)
        return 2;
    std::string folder = arguments[1];
    std::filesystem::create_directories(folder);
    auto program = HBFileRead(arguments[2]);
    auto scene = argumentCount > 3 ? load(arguments[3]) : makePlanet();
    if (!scene || !program)
        return 1;

    auto renderer = VORRenderer::offscreenRendererWithSize(kSize);
    renderer->setScene(scene);
    renderer->setAutoenablesDefaultLighting(true);
    renderer->setJitteringEnabled(true); // smooth edges
    double start = HBClockNow();
    auto picture = renderer->copySnapshotWithSize(kSize);
    double seconds = HBClockNow() - start;
    savePicture(picture, folder + "/picture.png");

    auto samples = HBNumberCreate(4);
    auto fast = VORRenderer::offscreenRendererWithSize(
        kSize, nullptr, HBDictionaryCreate({{VORRendererOffscreenSampleCount, samples}}));
    fast->setScene(scene);
    fast->setAutoenablesDefaultLighting(true);
    fast->setPointOfView(renderer->pointOfView());
    auto turning = scene->rootNode()->childNodeWithName("turning"_hb, true);
    turnAroundMiddle(turning);
    std::vector<std::future<void>> files; // writing them takes longer than drawing
    for (int i = 0; i < kPictureCount; i++) {
        turning->setRotation({0, 1, 0, i * 2 * std::numbers::pi / kPictureCount});
        files.push_back(std::async(std::launch::async, savePicture,
            fast->copySnapshotWithSize(kSize), HBFormat("%s/turn-%d.png", folder, i)));
        if (files.size() > 4)
            files[files.size() - 5].wait();
    }

    std::string script = kScript;
    script.replace(script.find("COUNT"), 5, std::to_string(kPictureCount));
    auto page = kPage + escape(program) + script;
    HBFileWrite(folder + "/index.html", HBDataCreate(page.data(), int64_t(page.size())).get());
    HBPrint("The picture took %.2f s: %s/index.html\n", seconds, folder);
    if (!gtk_init_check())
        return 0;
    std::string address(HBURLCreateWithFileSystemPath(folder + "/index.html")->text()->text());
    g_app_info_launch_default_for_uri(address.c_str(), nullptr, nullptr);
    showWindow(scene);
}
