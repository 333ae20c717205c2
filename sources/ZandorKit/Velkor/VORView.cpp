#include "ZandorKit/Velkor/VORView.h"

#include "Host/Base/HBFormat.h"
#include "Host/Graphics/HGColor.h"
#include "ZandorKit/Velkor/VORCameraControlEventHandler.h"
#include "ZandorKit/Velkor/VORViewInternal.h"
#include "ZandorKit/classes/VORCamera.h"
#include "ZandorKit/classes/VORNode.h"
#include "ZandorKit/classes/VORScene.h"
#include "ZandorKit/classes/VORTransaction.h"
#include "ZandorKit/context/VORRenderer.h"
#include "ZandorKit/utils/VORLog.h"

static constexpr VORMember kMembers[] = {
    VORProperty<&VORView::backgroundColor, &VORView::setBackgroundColor>("backgroundColor"_hb),
    VORProperty<&VORView::scene, &VORView::setScene>("scene"_hb),
    VORProperty<&VORView::currentTime, &VORView::setCurrentTime>("currentTime"_hb),
    VORProperty<&VORView::delegate, &VORView::setDelegate>("delegate"_hb),
    VORProperty<&VORView::isPlaying, &VORView::setPlaying>("playing"_hb),
    VORProperty<&VORView::isPlaying>("isPlaying"_hb),
    VORProperty<&VORView::loops, &VORView::setLoops>("loops"_hb),
    VORProperty<&VORRendererOwner::pointOfView, &VORRendererOwner::setPointOfView>(
        "pointOfView"_hb),
    VORProperty<&VORView::showsStatistics, &VORView::setShowsStatistics>("showsStatistics"_hb),
    VORMessage<&VORView::play>("play"_hb),
    VORMessage<&VORView::pause>("pause"_hb),
    VORMessage<&VORView::stop>("stop"_hb),
};

constinit VORClass kVORViewClass{
    {.name = "VORView", .base = &kVORObjectClass, .members = kMembers}};

VORView::VORView(const HGRect& frame, const HBRef<HBDictionary>& options)
    : VORRendererOwner(std::make_unique<VORViewReserved>(options))
{
    auto& own = state<VORViewReserved>();
    own.frame = frame;
    own.naturalSize = {frame.width, frame.height};
    setBackgroundColor(HGColorCreate(1, 1, 1));
}

VORView::~VORView()
{
    if (auto handler = eventHandler())
        handler->sceneWillChange();
    setEventHandler(nullptr);
}

HBRef<VORView> VORView::view(const HBRef<HBDictionary>& options)
{
    return viewWithFrame({}, options);
}

HBRef<VORView> VORView::viewWithFrame(const HGRect& frame, const HBRef<HBDictionary>& options)
{
    return HBCreate<VORView>(frame, options);
}

HBRef<HBString> VORView::description() const
{
    HGRect place = frame();
    auto placeText = HBStringCreateWithFormat(
        "{{%g, %g}, {%g, %g}}", place.x, place.y, place.width, place.height);
    return HBStringCreateWithFormat("<%@: %p | scene=%@ currentTime=%f frame=%@ pointOfView=%@>",
        objectClass()->name, this, scene(), currentTime(), placeText, pointOfView());
}

// The widget

GtkWidget* VORView::widget()
{
    auto& own = state<VORViewReserved>();
    if (!own.widget)
        own.widget = VORViewWidgetCreate(this);
    return own.widget;
}

HGRect VORView::frame() const
{
    auto& own = state<VORViewReserved>();
    std::lock_guard lock(own.fieldsMutex);
    return own.frame;
}

HGRect VORView::bounds() const
{
    HGRect place = frame();
    return {0, 0, place.width, place.height};
}

ZDRVector2 VORView::drawableSize() const
{
    auto& own = state<VORViewReserved>();
    std::lock_guard lock(own.fieldsMutex);
    return {own.frame.width * own.scale, own.frame.height * own.scale};
}

bool VORView::hasFocus() const
{
    GtkWidget* widget = state<VORViewReserved>().widget;
    return widget && gtk_widget_has_focus(widget);
}

// What it shows

void VORView::setScene(const HBRef<VORScene>& scene)
{
    if (scene == this->scene())
        return;
    auto handler = eventHandler();
    if (handler)
        handler->sceneWillChange();
    VORRendererOwner::setScene(scene);
    if (handler)
        handler->sceneDidChange();
}

void VORView::setPointOfView(const HBRef<VORNode>& node)
{
    if (node == pointOfView())
        return;
    auto handler = eventHandler();
    if (handler)
        handler->cameraWillChange();
    VORRendererOwner::setPointOfView(node);
    if (handler)
        handler->cameraDidChange();
}

void VORView::setPointOfView(const HBRef<VORNode>& node, bool animates)
{
    VORTransactionScope scope;
    VORTransaction::setAnimationDuration(animates ? 0.75 : 0);
    setPointOfView(node);
}

void VORView::switchToCameraNamed(const HBRef<HBString>& name)
{
    auto shown = scene();
    auto node = shown ? shown->rootNode()->childNodeWithName(name) : nullptr;
    if (node)
        setPointOfView(node, true);
    else
        VORKitLogErr("switchToCameraNamed: no camera named %@", name);
}

void VORView::switchToNextCamera()
{
    auto shown = scene();
    if (!shown)
        return;
    auto present = pointOfView();
    HBRef<VORNode> first, next;
    bool isBehindPresent = false;
    for (const auto& node : shown->rootNode()->childNodesWithAttribute(kVORCameraClass, true)) {
        if (!first)
            first = node;
        if (isBehindPresent && !next)
            next = node;
        isBehindPresent = isBehindPresent || node == present;
    }
    if (first)
        setPointOfView(next ? next : first, true);
}

// Events

HBRef<VOREventHandler> VORView::eventHandler() const
{
    auto& own = state<VORViewReserved>();
    std::lock_guard lock(own.fieldsMutex);
    return own.eventHandler;
}

void VORView::setEventHandler(const HBRef<VOREventHandler>& handler)
{
    auto& own = state<VORViewReserved>();
    auto previous = eventHandler();
    if (handler == previous)
        return;
    if (previous)
        previous->setView(nullptr);
    {
        std::lock_guard lock(own.fieldsMutex);
        own.eventHandler = handler;
    }
    if (handler)
        handler->setView(this);
}

void VORView::eventHandlerWantsRedraw()
{
    setNeedsDisplay();
}

bool VORView::allowsCameraControl() const
{
    return HBCast<VORCameraControlEventHandler>(eventHandler()) != nullptr;
}

void VORView::setAllowsCameraControl(bool allows)
{
    if (allows != allowsCameraControl())
        setEventHandler(
            allows ? VORCameraControlEventHandler::cameraControlEventHandler() : nullptr);
}

void VORView::resetBrowseMode()
{
    if (auto handler = eventHandler()) {
        handler->sceneWillChange();
        handler->sceneDidChange();
    }
}

double VORView::zoomFactor() const
{
    auto handler = eventHandler();
    return handler ? handler->zoomFactor() : 1;
}

void VORView::setZoomFactor(double factor)
{
    if (auto handler = eventHandler())
        handler->setZoomFactor(factor);
}

void VORView::rotateOf(double degrees)
{
    if (auto handler = eventHandler())
        handler->rotateOf(degrees);
}
