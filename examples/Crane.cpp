// A crane turns its arm and is saved. Where does its hook hang?
#include "ZandorKit/Vorlane.h"
#include <numbers>

int main()
{
    auto lamp = VORLight::light();
    lamp->setType(VORLightTypeSpot);
    lamp->setColor(HGColorCreate(1, 0.9, 0.7));

    auto hook = VORNode::node();
    hook->setName("hook"_hb);
    hook->setPosition({12, -5, 0});
    hook->setLight(lamp);

    auto arm = VORNode::node();
    arm->setPosition({0, 20, 0});
    arm->addChildNode(hook);
    auto scene = VORScene::scene();
    scene->rootNode()->addChildNode(arm);

    VORTransaction::begin(); // in a view it turns for two seconds
    VORTransaction::setAnimationDuration(2);
    arm->setRotation({0, 1, 0, std::numbers::pi / 2});
    VORTransaction::commit();

    auto file = HBURLCreateWithFileSystemPath("crane.zdr");
    scene->writeToURL(file);

    auto saved = VORScene::sceneWithURL(file);
    auto found = saved->rootNode()->childNodeWithName("hook"_hb);
    auto [x, y, z] = found->convertPositionToNode({0, 0, 0}, nullptr);
    HBPrint("%@ at %.0f, %.0f, %.0f\n", found->name(), x, y, z); // hook at 0, 15, -12
}
