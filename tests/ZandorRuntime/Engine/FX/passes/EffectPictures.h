#pragma once

#include "SceneRenderer.h"

#include <gtest/gtest.h>

#include <memory>

// Pictures of 64 x 64 pixels with effects, in both profiles, with and without samples. They show
// unlit planes that face the camera, and a unit is a pixel unless a test changes the projection.
class EffectPictures : public testing::TestWithParam<std::tuple<int32_t, int32_t>> {
protected:
    EffectPictures()
    {
        ZDRProjectionInfosSetOrtho(projection, true);
        ZDRProjectionInfosSetOrthographicScale(projection, 32);
        moveTo(eye, {});
    }

    // From one column to another, over all rows, so far in front of the camera.
    HBRef<ZDRNode> addColumns(
        double first, double end, const ZDRColor4& color = {1, 1, 1, 1}, double depth = 20)
    {
        auto node = makePlane(makeMaterial(color), 1);
        ZDRTransformsSetScale(ZDRNodeGetTransform(node), {end - first, 1000, 1});
        moveTo(node, {(first + end) / 2 - 32, 0, -depth});
        ZDRNodeAddChildNode(ZDRSceneGetRootNode(scene), node);
        return node;
    }

    void draw(HBString* option = nullptr)
    {
        if (!renderer) {
            auto options = HBMutableDictionaryCreate();
            if (option)
                options->set(option, kHBTrue);
            auto [profile, samples] = GetParam();
            renderer = std::make_unique<SceneRenderer>(profile, scene, options, samples);
            renderer->background = {0, 0, 0, 1};
        }
        renderer->frame();
    }

    // Of the middle row, from that column on.
    void expectRow(int64_t column, std::initializer_list<int32_t> reds, int32_t tolerance = 1)
    {
        for (int32_t red : reds) {
            EXPECT_NEAR(renderer->at(column, 32)[0], red, tolerance) << "column " << column;
            column++;
        }
    }

    HBRef<ZDRScene> scene = makeScene({});
    HBRef<ZDRNode> eye = ZDRGetFirstNodeWithCameraAttribute(ZDRSceneGetRootNode(scene));
    ZDRCamera* const camera = ZDRNodeGetCamera(eye);
    ZDRProjectionInfos* const projection = ZDRCameraGetProjectionInfosPtr(camera);
    std::unique_ptr<SceneRenderer> renderer;
};

inline std::string nameOfEffectPictures(
    const testing::TestParamInfo<std::tuple<int32_t, int32_t>>& info)
{
    auto [profile, samples] = info.param;
    return std::string(profile == kHGLProfileLegacy ? "Legacy" : "Core")
        + (samples ? "WithSamples" : "");
}
