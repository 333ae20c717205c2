#pragma once

#include "SceneRenderer.h"
#include "ZandorRuntime/Engine/QuentaEngine/ZDRRendererElementProgramHashCode.h"

#include <memory>

// A square of 6 x 6 around (0, 0, -5) that faces the eye at the origin, drawn by the engine.
class MaterialSquare {
public:
    explicit MaterialSquare(int32_t profile)
        : glProfile(profile)
    {
    }

    // Place and direction: a directional light comes from there, a spot looks along -z.
    ZDRLight* addLight(ZDRLightType type, const ZDRVector3& place);
    void setColor(ZDREffectProperty property, const ZDRColor4& color);
    void setPixel(ZDREffectProperty property, const Pixel& pixel); // an image of one pixel

    // The middle of a picture of 65 x 65 pixels.
    Pixel draw(const ZDRColor4& background = {0, 0, 0, 1});

    HBRef<ZDRNode> node = ZDRNodeCreate();
    HBRef<ZDRGeometry> geometry = ZDRGeometryCreate();
    HBRef<ZDRMaterial> material = ZDRMaterialCreate();
    ZDREffectCommonProfile* const profile = ZDRMaterialGetCommonProfile(material);

    bool hasNormals = true;
    // The same at all corners.
    ZDRVector3 normal{0, 0, 1};
    ZDRVector4 tangent{1, 0, 0, 1};
    // Of the picture, counterclockwise from the lower left corner. None at first.
    std::vector<float> coordinates;
    double time = 0;

private:
    HBRef<ZDRMesh> makeMesh() const;

    int32_t glProfile;
    std::vector<HBRef<ZDRNode>> lights;
    std::unique_ptr<SceneRenderer> renderer;
};

HBRef<ZDRImage> makePixel(const Pixel& color);
