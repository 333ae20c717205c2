#pragma once

#include "Host/GL/HGLContext.h"
#include "Host/Graphics/HGImage.h"
#include "ZandorRuntime/Core/ZDRCamera.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRLight.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"
#include "ZandorRuntime/Engine/ZDRQuentaEngine.h"

#include <array>
#include <memory>

// The red, green, blue and alpha of a pixel, 0 to 255.
using Pixel = std::array<int32_t, 4>;

// Draws frames of a scene into pictures, with an engine and a GL context of its own. On any thread.
class SceneRenderer {
public:
    SceneRenderer(int32_t profile, const HBRef<ZDRScene>& scene, HBDictionary* options = nullptr,
        int32_t samples = 0);
    ~SceneRenderer();
    SceneRenderer(const SceneRenderer&) = delete;
    SceneRenderer& operator=(const SceneRenderer&) = delete;

    void frame(double time = 0);
    Pixel at(int64_t x, int64_t y) const; // of the last frame, from its upper left corner

    // Takes the locks of a frame and draws by other means.
    template <class Block> void draw(Block&& block)
    {
        begin();
        block();
        end();
    }

    HBRef<HGLContext> glContext;
    HBRef<ZDREngineAdaptor> engine;
    ZDREngineContext* context;
    HBRef<HGImage> picture;
    int32_t width = 64, height = 64;
    ZDRColor4 background{1, 1, 1, 1};

private:
    void begin();
    void end();
    struct Frame;
    std::unique_ptr<Frame> current;
};

// Things to show. Planes have sides of 2 and face +z; surfaces are unlit unless said.
HBRef<ZDRMaterial> makeMaterial(
    const ZDRColor4& diffuse, ZDRLightingModel model = kZDRLightingModelConstant);
HBRef<ZDRNode> makePlane(const HBRef<ZDRMaterial>& material, double side = 2);
HBRef<ZDRNode> makePlane(const ZDRColor4& diffuse);
HBRef<ZDRNode> makeLight(ZDRLightType type, const ZDRColor4& color = {1, 1, 1, 1});
// At (0, 0, 4), with a vertical field of view of 90 degrees.
HBRef<ZDRNode> makeCamera();
HBRef<ZDRScene> makeScene(std::initializer_list<HBRef<ZDRNode>> nodes); // and such a camera

void moveTo(const HBRef<ZDRNode>& node, const ZDRVector3& position);
