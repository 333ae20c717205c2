/*
 * Keeps what a view shows and hands it on to the renderer, the event handler and the thread that
 * draws. A new scene or background is stored at once, so that the getters give it, but reaches the
 * renderer later, as a command that VORViewReserved::apply() carries out. The event handler is
 * told before and after a change of scene or point of view. The GL context is made on demand, on
 * the main thread only, and a new pixel format drops it, so that the next request makes one that
 * fits.
 */
#include "ZandorKit/Velkor/VORView.h"

#include "Host/Base/HBQueue.h"
#include "ZandorKit/Velkor/VORCameraControlEventHandler.h"
#include "ZandorKit/Velkor/VORViewInternal.h"
#include "ZandorKit/classes/VORCamera.h"
#include "ZandorKit/classes/VORTransaction.h"
#include "ZandorKit/utils/VORConversions.h"
#include "ZandorKit/utils/VORLog.h"

HBString* const VORViewPixelFormatKey = "VORViewPixelFormatKey"_hb;

// The same state has two names: "playing" can be set, "isPlaying" only read. The point of view is
// named by the base class, but its setter is virtual, so a change by key still runs the view's own
// and tells the event handler.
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

// The second half of setScene() and setBackgroundColor(). A command other than that of the scene
// is taken for a background, so a third kind needs a branch of its own here, or its argument would
// be cast to a color.
bool VORViewReserved::apply(
    HBObject* object, uint64_t commandID, HBObject* arguments, HBString*, double)
{
    auto view = static_cast<VORView*>(object);
    auto& renderer = VORRendererReserved::of(view->renderer());
    if (commandID == kVORViewCommandScene)
        renderer.leaveScene(static_cast<VORScene*>(arguments));
    else
        renderer.renderer.setBackgroundColor(static_cast<HGColor*>(arguments));
    view->setNeedsDisplay();
    return true;
}

constinit VORClass kVORViewClass{{.name = "VORView",
    .base = &kVORObjectClass,
    .members = kMembers,
    .create = [] { return HBRef<HBObject>(VORView::view()); },
    .apply = VORViewReserved::apply}};

static void post(VORView* view, uint32_t commandID, HBObject* argument)
{
    VORTransaction::postCommandWithContext(
        nullptr, view, commandID, argument, nullptr, VORViewReserved::apply);
}

VORView::VORView(const HGRect& frame, const HBRef<HBDictionary>& options)
    : VORRendererOwner(std::make_unique<VORViewReserved>(options))
{
    auto& own = state<VORViewReserved>();
    own.frame = frame;
    own.naturalSize = {frame.width, frame.height};
    // Stays null without the option, and pixelFormat() then picks a default each time it is asked.
    own.pixelFormat = options ? options->get<HGLPixelFormat>(VORViewPixelFormatKey) : nullptr;
    own.backgroundColor = HGColorCreate(1, 1, 1);
    // The first color goes straight to the renderer, without the transaction that later ones take.
    own.renderer->setBackgroundColor(own.backgroundColor);
}

VORView::~VORView()
{
    // The handler may be held by others and outlive the view. It first hears that the scene goes,
    // while it still has its view, and then loses it through setView(nullptr).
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

void VORView::lock()
{
    // Must be paired with unlock(). This isn't the mutex that guards the single fields, which
    // drawableSize() takes.
    state<VORViewReserved>().mutex.lock();
}

void VORView::unlock()
{
    state<VORViewReserved>().mutex.unlock();
}

// The widget

GtkWidget* VORView::widget()
{
    auto& own = state<VORViewReserved>();
    // Made at the first request only; later ones get the same widget for as long as the field
    // holds it.
    if (!own.widget)
        own.widget = VORViewWidgetCreate(this);
    return own.widget;
}

HGRect VORView::frame() const
{
    return state<VORViewReserved>().read(&VORViewReserved::frame);
}

HGRect VORView::bounds() const
{
    HGRect place = frame();
    return {0, 0, place.width, place.height};
}

ZDRVector2 VORView::drawableSize() const
{
    auto& own = state<VORViewReserved>();
    // Size and scale are read under one lock, so that they belong to the same moment. A frame of
    // 300 by 200 with a scale of 2 gives 600 by 400.
    std::lock_guard lock(own.fieldsMutex);
    return {own.frame.width * own.scale, own.frame.height * own.scale};
}

bool VORView::hasFocus() const
{
    GtkWidget* widget = state<VORViewReserved>().widget;
    GtkRoot* root = widget ? gtk_widget_get_root(widget) : nullptr;
    if (!root)
        return false;
    GtkWidget* focus = gtk_root_get_focus(root);
    bool isVisible = gtk_widget_get_mapped(GTK_WIDGET(root));
    bool isActive = GTK_IS_WINDOW(root) && gtk_window_is_active(GTK_WINDOW(root));
    // A window in which nothing has the focus counts as the view's, and one that isn't on screen
    // yet needn't be active. If another widget of the window has the focus, the answer is false.
    return (!focus || focus == widget) && (isActive || !isVisible);
}

// What it shows

HBRef<VORScene> VORView::scene() const
{
    return state<VORViewReserved>().read(&VORViewReserved::scene);
}

void VORView::setScene(const HBRef<VORScene>& scene)
{
    if (scene == this->scene())
        return;
    // The handler is fetched once, so that both messages go to the same one. It hears the first
    // while scene() still gives the old scene, and the second when it gives the new one. The
    // renderer changes over only when the command posted below is applied.
    auto handler = eventHandler();
    if (handler)
        handler->sceneWillChange();
    state<VORViewReserved>().exchange(&VORViewReserved::scene, scene);
    observeScene(scene);
    if (handler)
        handler->sceneDidChange();
    post(this, kVORViewCommandScene, scene);
    didChangeValueForKey("scene"_hb);
}

HBRef<HGColor> VORView::backgroundColor() const
{
    return state<VORViewReserved>().read(&VORViewReserved::backgroundColor);
}

void VORView::setBackgroundColor(const HBRef<HGColor>& color)
{
    // From here on isOpaque() answers for the new color, even while the renderer still has the old
    // one.
    state<VORViewReserved>().exchange(&VORViewReserved::backgroundColor, color);
    post(this, kVORViewCommandBackgroundColor, color);
}

bool VORView::isOpaque() const
{
    // No color at all counts as not opaque, just like an alpha of 0.5.
    auto color = backgroundColor();
    return color && color->alpha == 1;
}

bool VORView::clearViewportWhenDrawing() const
{
    return state<VORViewReserved>().clearsViewport;
}

void VORView::setClearViewportWhenDrawing(bool clears)
{
    state<VORViewReserved>().clearsViewport = clears;
}

void VORView::setPointOfView(const HBRef<VORNode>& node)
{
    // Setting the same node again must not disturb the handler, which would otherwise hear of a
    // change of camera that never was.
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
    // The duration is set in both cases, so that without animation it is 0 and not what was in
    // force outside. It ends with the scope.
    VORTransaction::setAnimationDuration(animates ? 0.75 : 0);
    setPointOfView(node);
}

void VORView::switchToCameraNamed(const HBRef<HBString>& name)
{
    auto shown = scene();
    // Without a scene this ends in the log line as well, and the point of view stays as it is.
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
    // With cameras A, B and C and B present, A becomes the first and C the next. With C present
    // there is no next, and it goes round to A. A present node that isn't among them, or none,
    // leads to A, too.
    for (const auto& node : shown->rootNode()->childNodesWithAttribute(kVORCameraClass, true)) {
        if (!first)
            first = node;
        if (isBehindPresent && !next)
            next = node;
        // Must come after the test for the next one, or the present camera would be found as its
        // own successor.
        isBehindPresent = isBehindPresent || node == present;
    }
    if (first)
        setPointOfView(next ? next : first, true);
}

bool VORView::autoAdjustCamera() const
{
    return renderer()->autoAdjustCamera();
}

void VORView::setAutoAdjustCamera(bool adjusts)
{
    renderer()->setAutoAdjustCamera(adjusts);
    setNeedsDisplay();
}

// Frames

void VORViewReserved::willDraw()
{
    if (auto statistics = VORRendererReserved::of(renderer).read(&VORRendererReserved::logLayer))
        statistics->setScale(read(&VORViewReserved::scale));
    // The local reference keeps the handler alive during the call, even if setEventHandler()
    // replaces it meanwhile on another thread.
    if (auto handler = read(&VORViewReserved::eventHandler))
        handler->viewWillDraw();
}

void VORViewReserved::didDraw()
{
    if (auto handler = read(&VORViewReserved::eventHandler))
        handler->viewDidDraw();
}

bool VORViewReserved::wantsRedraw()
{
    auto handler = read(&VORViewReserved::eventHandler);
    // Without a handler nothing asks for another frame here.
    return handler && handler->wantsRedraw();
}

void VORView::drawRect()
{
    // Does nothing while the view has no drawing object.
    if (auto drawing = state<VORViewReserved>().read(&VORViewReserved::drawing))
        drawing->drawFrame();
}

void VORViewUseEngine(VORView* view, const std::function<void(ZDREngineContext*)>& use)
{
    // The function is not called at all when there is no drawing object, so callers can't count on
    // its effects.
    if (auto drawing = VORViewReserved::of(view).read(&VORViewReserved::drawing))
        drawing->useEngine(use);
}

// The GL context

static GdkDisplay* displayOf(GtkWidget* widget)
{
    if (widget)
        return gtk_widget_get_display(widget);
    // A view may be asked for its context before it has a widget, or in a program that never
    // starts GTK. Null then leads to frames that go through memory.
    return gtk_is_initialized() ? gdk_display_get_default() : nullptr;
}

HBRef<HGLContext> VORView::openGLContext() const
{
    auto& own = state<VORViewReserved>();
    auto known = own.read(&VORViewReserved::gl).context;
    // Other threads only get what is already there, which may be null, because making a context
    // involves GTK. After a failure the stored context is null, so the next call on the main
    // thread tries again.
    auto format = known || !HBIsMainThread() ? nullptr : pixelFormat();
    if (!format)
        return known;
    auto made = VORToolkitGLCreateContext(displayOf(own.widget), format);
    own.exchange(&VORViewReserved::gl, made);
    return made.context;
}

// GTK belongs to the main thread, and the thread that draws is stopped there.
void VORView::setOpenGLContext(const HBRef<HGLContext>& context)
{
    // The change comes after this call has returned, and the captured reference keeps the view
    // alive until then.
    if (!HBIsMainThread())
        return HBMainQueueAsync([view = HBRef(this), context] { view->setOpenGLContext(context); });
    auto& own = state<VORViewReserved>();
    if (context == own.read(&VORViewReserved::gl).context)
        return;
    // Whether textures can be shared depends on the context, so it is found out anew and stored
    // together with it.
    own.exchange(&VORViewReserved::gl, VORToolkitGLWithContext(displayOf(own.widget), context));
    // A widget that is already there must start over to draw with the new context.
    if (own.widget)
        VORViewWidgetRestart(own.widget);
}

void VORView::clearGLContext()
{
    setOpenGLContext(nullptr);
}

HBRef<HGLPixelFormat> VORView::pixelFormat() const
{
    auto& own = state<VORViewReserved>();
    // A format that was set wins over the wish for multisampling. The defaults below are not
    // stored, but chosen again with each call.
    if (auto chosen = own.read(&VORViewReserved::pixelFormat))
        return chosen;
    return own.wantsMultisampling ? defaultPixelFormat() : defaultPixelFormatWithSampleCount(0);
}

bool VORView::wantsMultisampling() const
{
    return state<VORViewReserved>().wantsMultisampling;
}

void VORView::setWantsMultisampling(bool wants)
{
    auto& own = state<VORViewReserved>();
    // The exchange gives the old value, so setting the same again costs no context.
    if (own.wantsMultisampling.exchange(wants) == wants)
        return;
    // A chosen format has its own number of samples, which this switch doesn't touch, so the
    // context can stay.
    if (!own.read(&VORViewReserved::pixelFormat))
        clearGLContext();
    didChangeValueForKey("wantsMultisampling"_hb);
}

void VORView::setPixelFormat(const HBRef<HGLPixelFormat>& format)
{
    // Null goes back to the defaults. The context is dropped in either case, since its format was
    // fixed when it was made.
    state<VORViewReserved>().exchange(&VORViewReserved::pixelFormat, format);
    clearGLContext();
}

static HBRef<HGLPixelFormat> chooseFormat(int32_t profile, int32_t samples)
{
    static constexpr int32_t kDepthBits = 24;
    HBRef<HGLPixelFormat> format;
    // A count of 8 tries 8, 4 and 2, then falls through to the format without multisampling. A
    // count of 0 or 1 goes there directly.
    for (; !format && samples > 1; samples /= 2)
        format = HGLPixelFormatChoose(profile, kDepthBits, 0, samples);
    if (!format)
        format = HGLPixelFormatChoose(profile, kDepthBits, 0, 0);
    if (!format)
        VORKitLogWarn("VORView -> can't create a valid pixel format");
    return format;
}

HBRef<HGLPixelFormat> VORView::defaultPixelFormatWithSampleCount(int32_t count)
{
    return chooseFormat(kHGLProfileLegacy, count);
}

HBRef<HGLPixelFormat> VORView::defaultPixelFormat()
{
    return defaultPixelFormatWithSampleCount(int32_t(VORMultisamplingDefaultSampleCount()));
}

static constexpr HBString* kLegacyRenderer = "rendererGL2"_hb;
static constexpr HBString* kCoreRenderer = "rendererGL3"_hb;

HBRef<HBString> VORView::rendererID() const
{
    auto format = pixelFormat();
    // Without a format the answer is the legacy renderer.
    return format && format->profile == kHGLProfile3_2Core ? kCoreRenderer : kLegacyRenderer;
}

void VORView::setRendererID(const HBRef<HBString>& identifier)
{
    auto format = pixelFormat();
    int32_t profile = HBEqual(identifier, kCoreRenderer) ? kHGLProfile3_2Core : kHGLProfileLegacy;
    // The samples are kept, with fewer as the fallback. The result becomes the view's chosen
    // format, so setWantsMultisampling() has no more influence on it. If none can be found, null
    // is set and the default returns.
    if (format && format->profile != profile)
        setPixelFormat(chooseFormat(profile, format->samples));
}

// Events

HBRef<VOREventHandler> VORView::eventHandler() const
{
    return state<VORViewReserved>().read(&VORViewReserved::eventHandler);
}

void VORView::setEventHandler(const HBRef<VOREventHandler>& handler)
{
    if (handler == eventHandler())
        return;
    // The new handler is in place before the old one loses its view, so eventHandler() already
    // gives the new one during both calls.
    auto previous = state<VORViewReserved>().exchange(&VORViewReserved::eventHandler, handler);
    if (previous)
        previous->setView(nullptr);
    if (handler)
        handler->setView(this);
    // This property has no field of its own but follows from the kind of handler, so each change
    // of handler may change it.
    didChangeValueForKey("allowsCameraControl"_hb);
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
    // Turning it off removes only a handler for camera control: with one of another kind the
    // answer is already false, and it stays. Turning it on replaces such a handler.
    if (allows == allowsCameraControl())
        return;
    auto handler = allows ? VORCameraControlEventHandler::cameraControlEventHandler() : nullptr;
    if (handler)
        handler->setEnableInertia(true);
    setEventHandler(handler);
}

void VORView::resetBrowseMode()
{
    if (auto handler = eventHandler()) {
        // The handler is told of a change of scene though the scene remains, which makes it start
        // afresh.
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
    // Without a handler the factor is not remembered, and zoomFactor() goes on giving 1.
    if (auto handler = eventHandler())
        handler->setZoomFactor(factor);
}

void VORView::rotateOf(double degrees)
{
    if (auto handler = eventHandler())
        handler->rotateOf(degrees);
}
