/*
 * Builds a small lit scene and draws it offscreen into the same kind of picture that a browser's
 * screenshot gives, so that the two can be compared pixel by pixel. The scene refers to a picture
 * file in the folder, so the folder has to stay until drawing is done.
 */
#pragma once

#include "Browser.h"
#include "PictureFiles.h"
#include "ZandorKit/Vorlane.h"

// A scene that browsers are asked to draw as we do.

inline BrowserPicture drawHere(
    const TemporaryFolder& folder, const HBRef<VORScene>& scene, const char* name)
{
    // The size must be that of BrowserPicture, which expects it when it reads the file.
    ZDRVector2 size{BrowserPicture::kWidth, BrowserPicture::kHeight};
    auto renderer = VORRenderer::offscreenRendererWithSize(size, nullptr,
        HBDictionaryCreate({{VORRendererOffscreenSampleCount, HBNumberCreate(4).get()}}));
    renderer->setScene(scene);
    auto picture = renderer->copySnapshotWithSize(size);
    // The snapshot goes through a PNG file so that it is read by the same code as the screenshot.
    EXPECT_TRUE(HBFileWrite(folder / name, HGImageCopyEncoded(picture, HGFileFormat::PNG)));
    return BrowserPicture(folder / name);
}

// A shiny red sphere and a turned box with a picture, before a black sky.
// Highlights are weak, since their strength is the program's own affair.
inline HBRef<VORScene> makeTable(const TemporaryFolder& folder)
{
    std::vector<uint8_t> pixels;
    for (int i = 0; i < 64 * 64; i++) {
        // Columns are 16 pixels wide and swap colours in the lower half: pixel 16 gives 1 + 0 and
        // is blue, the one 32 rows below it gives 129 + 1 and isn't. Green rises from 0 to 252
        // down the rows, so a flipped picture would show.
        bool isBlue = (i / 16 + i / 64 / 32) % 2;
        pixels.insert(pixels.end(), {uint8_t(isBlue ? 0 : 255), uint8_t(i / 64 * 4), 255});
    }
    folder.write("tiles.png", encodePicture("png", 64, 64, 3, pixels));

    auto sphere = VORNode::nodeWithGeometry(VORSphere::sphereWithRadius(1));
    auto red = VORMaterial::materialWithColor(HGColorCreate(1, 0, 0));
    red->setLightingModelName(VORLightingModelPhong);
    red->specular()->setContents(HGColorCreateWithGray(0.05));
    red->setShininess(0.1);
    sphere->geometry()->setFirstMaterial(red);
    sphere->setPosition({-1.2, 0, 0});
    auto box = VORNode::nodeWithGeometry(VORBox::boxWithWidth(1.5, 1.5, 1.5, 0));
    auto tiles = VORMaterial::material();
    tiles->setLightingModelName(VORLightingModelPhong);
    tiles->diffuse()->setContents(HBURLCreateWithFileSystemPath(folder / "tiles.png"));
    tiles->diffuse()->setMipFilter(VORLinearFiltering);
    box->geometry()->setFirstMaterial(tiles);
    box->setPosition({1.2, 0, 0});
    box->setRotation({1, 1, 0, 0.8});

    auto lamp = VORNode::node(), eye = VORNode::node();
    lamp->setLight(VORLight::light());
    lamp->light()->setType(VORLightTypeOmni);
    lamp->setPosition({2, 4, 5});
    eye->setCamera(VORCamera::camera());
    // From 6 units away, 40 degrees show about 2.2 units above and below the centre and 3.9 to
    // each side, enough for the sphere, which reaches to x = -2.2.
    eye->camera()->setYFov(40);
    eye->setPosition({0, 0, 6});
    auto scene = VORScene::scene();
    for (auto& node : {sphere, box, lamp, eye})
        scene->rootNode()->addChildNode(node);
    return scene;
}
