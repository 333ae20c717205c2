#include "ZandorKit/context/VORLayer.h"

#include "ZandorKit/classes/VORNode.h"
#include "ZandorKit/classes/VORScene.h"
#include "ZandorKit/context/VORRendererOwnerInternal.h"

struct VORLayerReserved : VORRendererOwnerReserved {
    HGRect bounds;
    std::atomic<double> contentsScale = 1;
};

static constexpr VORMember kMembers[] = {
    VORProperty<&VORLayer::scene, &VORLayer::setScene>("scene"_hb),
    VORProperty<&VORLayer::currentTime, &VORLayer::setCurrentTime>("currentTime"_hb),
    VORProperty<&VORLayer::delegate, &VORLayer::setDelegate>("delegate"_hb),
    VORProperty<&VORLayer::isPlaying, &VORLayer::setPlaying>("playing"_hb),
    VORProperty<&VORLayer::isPlaying>("isPlaying"_hb),
    VORProperty<&VORLayer::loops, &VORLayer::setLoops>("loops"_hb),
    VORProperty<&VORLayer::pointOfView, &VORLayer::setPointOfView>("pointOfView"_hb),
    VORProperty<&VORLayer::statisticsLevel, &VORLayer::setStatisticsLevel>("showsStatistics"_hb),
    VORMessage<&VORLayer::play>("play"_hb),
    VORMessage<&VORLayer::pause>("pause"_hb),
    VORMessage<&VORLayer::stop>("stop"_hb),
};

constinit VORClass kVORLayerClass{{.name = "VORLayer",
    .base = &kVORObjectClass,
    .members = kMembers,
    .create = HBCreateInstance<VORLayer>}};

VORLayer::VORLayer()
    : VORRendererOwner(std::make_unique<VORLayerReserved>())
{
}

HBRef<VORLayer> VORLayer::layer()
{
    return HBCreate<VORLayer>();
}

HGRect VORLayer::bounds() const
{
    auto& own = state<VORLayerReserved>();
    std::lock_guard lock(own.fieldsMutex);
    return own.bounds;
}

void VORLayer::setBounds(const HGRect& bounds)
{
    auto& own = state<VORLayerReserved>();
    {
        std::lock_guard lock(own.fieldsMutex);
        own.bounds = bounds;
    }
    setNeedsDisplay();
}

ZDRVector2 VORLayer::drawableSize() const
{
    double scale = contentsScale();
    return {bounds().width * scale, bounds().height * scale};
}

double VORLayer::contentsScale() const
{
    return state<VORLayerReserved>().contentsScale;
}

void VORLayer::setContentsScale(double scale)
{
    state<VORLayerReserved>().contentsScale = scale;
    setNeedsDisplay();
}
