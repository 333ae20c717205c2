#pragma once

#include "ZandorRuntime/Core/ZDRLight.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Engine/QuentaEngine/ZDRRendererElementProgramHashCode.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgram.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgramObject.h"

#include <array>

// The red, green, blue and alpha of a pixel, 0 to 255.
using Pixel = std::array<int32_t, 4>;

// A square of 6 x 6 around (0, 0, -5) that faces the eye at the origin, drawn with the program of
// its material, and with all that the engine sends for it. The GL context stays locked meanwhile.
class MaterialSquare {
public:
    explicit MaterialSquare(ZDRRendererContext* renderer);
    ~MaterialSquare();

    // Place and direction: a directional light comes from there, a spot looks along -z.
    ZDRLight* addLight(ZDRLightType type, const ZDRVector3& place);
    void setColor(ZDREffectProperty property, const ZDRColor4& color);
    void setPixel(ZDREffectProperty property, const Pixel& pixel); // an image of one pixel

    HBRef<ZDRRendererElementProgramHashCode> makeHashCode();
    ZDRFXGLSLProgram* getProgram();
    // Compiled once for each program. Fails the test with GL's words when it can't be.
    ZDRFXGLSLProgramObject* getProgramObject();

    // The middle of a picture of 65 x 65 pixels.
    Pixel draw(const ZDRColor4& background = {0, 0, 0, 1});

    ZDRRendererContext* const renderer;
    HBRef<ZDREngineContext> engine = ZDREngineContextCreate();
    HBRef<ZDRNode> node = ZDRNodeCreate();
    HBRef<ZDRMesh> mesh;
    HBRef<ZDRMaterial> material = ZDRMaterialCreate();
    ZDREffectCommonProfile* const profile = ZDRMaterialGetCommonProfile(material);
    HBRef<HBMutableArray> lights = HBMutableArrayCreate();

    // The same at all corners.
    ZDRVector3 normal{0, 0, 1};
    ZDRVector4 tangent{1, 0, 0, 1};
    double time = 0;

private:
    ZDRFXGLSLProgramObject* object = nullptr;
    int32_t at(int64_t index) const
    {
        return ZDRFXGLSLProgramObjectGetUniformLocation(object, index);
    }
    void send(int64_t index, std::initializer_list<float> values) const;
    void sendMatrices();
    void sendLights();
    void sendProperty(int32_t property, int64_t color, int64_t intensity, int64_t texture);
    void sendProperties();
    void setBlending();
    void sendModifiers(bool bind);
    void drawSquare();

    HBTable<const HBObject*, HBRef<ZDRFXGLSLProgramObject>> objects;
    std::array<uint32_t, kZDREffectSlotCount> textures{};
    int32_t unit = 0;
};
