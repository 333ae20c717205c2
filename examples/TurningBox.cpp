// A box turns once. Saves that as a movie, and the scene as a document for other programs.
#include "ZandorKit/Vorlane.h"

#include <numbers>

int main()
{
    auto box = VORNode::nodeWithGeometry(VORBox::boxWithWidth(1, 1, 1, 0.1));
    auto turn = HCKeyframeAnimationCreate("rotation"_hb);
    turn->values = {VORBoxValue(VORVector4{0, 1, 0, 0}),
        VORBoxValue(VORVector4{0, 1, 0, 2 * std::numbers::pi})};
    turn->duration = 2;
    turn->usesSceneTimeBase = true; // files know no other clock
    box->addAnimation(turn);

    auto eye = VORNode::node();
    eye->setCamera(VORCamera::camera());
    eye->setLight(VORLight::light());
    eye->light()->setType(VORLightTypeOmni);
    eye->setPosition({0, 0, 3});

    auto stage = VORNode::node(); // programs with another up axis turn this alone
    stage->addChildNode(box);
    stage->addChildNode(eye);
    auto scene = VORScene::scene();
    scene->setEndTime(2); // of the movie, too
    scene->rootNode()->addChildNode(stage);

    auto document = HBURLCreateWithFileSystemPath("box.dae");
    auto movie = scene->exportAsMovieOperationWithDestinationURL(
        HBURLCreateWithFileSystemPath("box.mp4"), {640, 360});
    auto queue = HBOperationQueueCreate();
    queue->add(movie);
    queue->waitUntilAllHaveRun();
    return movie->succeded() && scene->writeToURL(document, nullptr, nullptr) ? 0 : 1;
}
