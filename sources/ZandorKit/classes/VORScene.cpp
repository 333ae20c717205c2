#include "ZandorKit/classes/VORSceneInternal.h"

#include "ZandorRuntime/Core/ZDRScene.h"

HBString* const VORSceneStartTimeAttributeKey = "kSceneStartTimeAttributeKey"_hb;
HBString* const VORSceneEndTimeAttributeKey = "kSceneEndTimeAttributeKey"_hb;
HBString* const VORSceneFrameRateAttributeKey = "kSceneFrameRateAttributeKey"_hb;

constinit VORClass kVORSceneClass{{
    .name = "VORScene",
    .base = &kVORAnimatableClass,
    .create = HBCreateInstance<VORScene>,
    .createCoreObject = VORCreateCoreObject<ZDRSceneCreate>,
}};

VORScene::VORScene()
    : VORAnimatable(std::make_unique<VORSceneReserved>())
{
}

HBRef<VORScene> VORScene::scene()
{
    return VORCreate<VORScene>();
}

HBRef<VORScene> VORScene::sceneWithSceneRef(ZDRScene* scene)
{
    return VORWithCoreObject<VORScene>(scene);
}
