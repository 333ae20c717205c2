/*
 * Gives a scene a picture with a size, a scale and a shift in time of its own. Setters store their
 * value in the layer's state and ask for a new picture; the drawing functions then lock the scene,
 * put the layer's animations on it for the length of one frame and hand over to the renderer.
 */
#include "ZandorKit/context/VORLayerInternal.h"

#include "Host/Base/HBClock.h"

// "playing" can be written, while "isPlaying" only reads the same value.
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
    // Null becomes clear in the override below, so a new layer lets through what lies behind it.
    setBackgroundColor(nullptr);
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
        // Held only for the assignment, so a drawing thread never gets half a rectangle, and
        // released before the picture is asked for.
        std::lock_guard lock(own.fieldsMutex);
        own.bounds = bounds;
    }
    setNeedsDisplay();
}

ZDRVector2 VORLayer::drawableSize() const
{
    // 0 and less count as 1: 200 by 100 points at scale 2 make 400 by 200 pixels.
    double scale = contentsScale() > 0 ? contentsScale() : 1;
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

void VORLayer::setBackgroundColor(const HBRef<HGColor>& color)
{
    VORRendererOwner::setBackgroundColor(color ? color : HGColorCreate(0, 0, 0, 0));
}

bool VORLayer::isOpaque() const
{
    // A colour is always there, since the setter turns null into a clear one.
    return backgroundColor()->alpha == 1;
}

double VORLayer::beginTime() const
{
    return state<VORLayerReserved>().beginTime;
}

void VORLayer::setBeginTime(double seconds)
{
    state<VORLayerReserved>().beginTime = seconds;
    setNeedsDisplay();
}

double VORLayer::timeOffset() const
{
    return state<VORLayerReserved>().timeOffset;
}

void VORLayer::setTimeOffset(double seconds)
{
    state<VORLayerReserved>().timeOffset = seconds;
    setNeedsDisplay();
}

// Frames

VORRendererFrame VORLayerReserved::draw(HGLContext* context)
{
    auto& own = VORRendererReserved::of(renderer);
    auto scene = own.coreScene();
    ZDREntityLockScene lock(scene);
    // Declared after the lock and so destroyed before it: the scene gets its old values back while
    // nobody else can read it.
    VORLayerPose pose(*this, scene, HBClockNow());
    own.isMovedByOwner = pose.moves;
    // Offset 5 and begin 2 show the scene 3 seconds ahead.
    own.timeAhead = timeOffset - beginTime;
    return own.draw(context);
}

VORRendererFrame VORLayerReserved::drawWith(VORRendererReserved& other, const ZDRVector2& size)
{
    // Taken before the scene is locked, and kept until the picture is done.
    ZDRTransactionLockScope flushLock;
    auto scene = other.coreScene();
    ZDREntityLockScene lock(scene);
    // Follows the time of the other renderer, not the clock, so that animations fit the moment it
    // draws.
    VORLayerPose pose(*this, scene, other.systemTime);
    other.isMovedByOwner = pose.moves;
    other.timeAhead = timeOffset - beginTime;
    return other.drawOffscreen(size);
}
