/*
 * Puts a private renderer behind an object the application knows, such as a view. Calls for scene,
 * clock, settings and geometry go on to that renderer, and setters that affect the picture then
 * post a notification asking for a new frame. In the other direction, a listener passes the
 * renderer's delegate calls and key changes on in the owner's name, and scene notifications ask
 * for frames as well. Drawing itself isn't started here. A process-wide count of waiting views
 * lets other code pause briefly until they have drawn.
 */
#include "ZandorKit/context/VORRendererOwnerInternal.h"

#include "Host/Base/HBClock.h"
#include "Host/Base/HBFormat.h"
#include "Host/Base/HBNotificationCenter.h"
#include "Host/Base/HBPreferences.h"
#include "ZandorKit/classes/VORHitTestResult.h"
#include "ZandorKit/classes/VORNode.h"
#include "ZandorKit/classes/VORScene.h"
#include "ZandorKit/context/VORRenderer.h"
#include "ZandorRuntime/Core/ZDRNotificationCenter.h"
#include "ZandorRuntime/Core/ZDRScene.h"

#include <chrono>
#include <thread>

HBString* const kVORNeedsDisplayNotification = "VORNeedsDisplay"_hb;

// Shared by all threads and ready before any constructor of a static object runs.
static constinit std::atomic<int32_t> waitingViewCount = 0;

// A view counts as waiting for as long as such an object lives, so leaving its scope by any path
// lowers the count again.
VORWaitingView::VORWaitingView()
{
    waitingViewCount++;
}

VORWaitingView::~VORWaitingView()
{
    waitingViewCount--;
}

void VORWaitingView::letAllDraw()
{
    // Looks once a millisecond and gives up after a quarter of a second, so a view that never gets
    // to draw can't hold the caller for good. With no view waiting it returns at once.
    static constexpr double kPatience = 0.25;
    for (double end = HBClockNow() + kPatience; waitingViewCount && HBClockNow() < end;)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

// The delegate of the renderer. It draws for its owner, which is whom the application knows.
struct VORRendererListener : VORSceneRendererDelegate {
    explicit VORRendererListener(VORRendererOwner* owner)
        : owner(owner)
    {
    }

    void rendererWillRenderScene(
        VORSceneRenderer&, const HBRef<VORScene>& scene, double time) override
    {
        tell<&VORSceneRendererDelegate::rendererWillRenderScene>(scene, time);
    }

    void rendererDidRenderScene(
        VORSceneRenderer&, const HBRef<VORScene>& scene, double time) override
    {
        tell<&VORSceneRendererDelegate::rendererDidRenderScene>(scene, time);
    }

    template <auto function> void tell(const HBRef<VORScene>& scene, double time)
    {
        // Both locals are strong references, so owner and delegate outlive the call even if the
        // application drops them during it. Once the owner is gone, or without a delegate, the
        // call is left out.
        auto drawn = owner.get();
        auto delegate = drawn ? drawn->delegate() : nullptr;
        if (delegate)
            (delegate.get()->*function)(*drawn, scene, time);
    }

    // Weak, because the owner's state holds the listener. A strong reference back would keep both
    // alive forever.
    const HBWeak<VORRendererOwner> owner;
};

VORRendererOwnerReserved::VORRendererOwnerReserved(const HBRef<HBDictionary>& options)
    : renderer(HBCreate<VORRenderer>(options, true))
{
}

VORRendererOwner::VORRendererOwner(std::unique_ptr<VORRendererOwnerReserved> reserved)
    : VORObject(std::move(reserved))
{
    auto& own = state<VORRendererOwnerReserved>();
    own.listener = HBCreate<VORRendererListener>(this);
    own.renderer->setDelegate(own.listener);
    VORRendererReserved::of(own.renderer).owner = HBWeak(this);
    // Changes that start in the renderer itself, such as a scene that stops playing, are announced
    // again as changes of the owner, whose observers never see the renderer.
    for (HBString* key : {"pointOfView"_hb, "currentTime"_hb, "playing"_hb, "loops"_hb,
             "autoenablesDefaultLighting"_hb, "jitteringEnabled"_hb}) {
        own.renderer->addObserver(own.listener, key, [listener = own.listener.get(), key] {
            if (auto owner = listener->owner.get())
                owner->didChangeValueForKey(key);
        });
    }
}

VORRendererOwner::~VORRendererOwner()
{
    // The observers were added with a plain pointer to this object, so they have to go before it
    // does.
    HBNotificationRemoveObserver(this, nullptr, nullptr);
}

VORRendererFrame VORRendererOwnerReserved::draw(HGLContext* context)
{
    return VORRendererReserved::of(renderer).draw(context);
}

HBRef<VORRenderer> VORRendererOwner::renderer() const
{
    return state<VORRendererOwnerReserved>().renderer;
}

HBRef<HGLContext> VORRendererOwner::context() const
{
    return renderer()->context();
}

HBRef<HBString> VORRendererOwner::description() const
{
    HGRect place = frame();
    auto placeText = HBStringCreateWithFormat(
        "{{%g, %g}, {%g, %g}}", place.x, place.y, place.width, place.height);
    return HBStringCreateWithFormat("<%@: %p | scene=%@ currentTime=%f frame=%@ pointOfView=%@>",
        objectClass()->name, this, scene(), currentTime(), placeText, pointOfView());
}

void VORRendererOwner::lock()
{
    renderer()->lock();
}

void VORRendererOwner::unlock()
{
    renderer()->unlock();
}

// Draws nothing by itself. It posts with this object as the sender, and whoever listens decides
// when the frame comes.
void VORRendererOwner::setNeedsDisplay()
{
    HBNotificationPost(kVORNeedsDisplayNotification, this);
}

// The scene

HBRef<VORScene> VORRendererOwner::scene() const
{
    return renderer()->scene();
}

static void hearOfScene(
    HBNotificationCenter*, HBObject* observer, HBString*, const void*, HBObject*)
{
    static_cast<VORRendererOwner*>(observer)->setNeedsDisplay();
}

void VORRendererOwner::observeScene(const HBRef<VORScene>& scene)
{
    // Removes every observation of this object, so the scene before can't ask for frames any more.
    // Other observers added in its name would be lost here, too.
    HBNotificationRemoveObserver(this, nullptr, nullptr);
    if (!scene)
        return;
    auto core = scene->sceneRef();
    HBNotificationAddObserver(this, hearOfScene, kZDRSceneDidUpdateNotification, core);
    // An animation that starts need not update the scene first, so its start is observed
    // separately, on the scene's animation manager.
    HBNotificationAddObserver(
        this, hearOfScene, kZDRSystemTimeBasedAnimationStarted, ZDRSceneGetAnimationManager(core));
}

void VORRendererOwner::setScene(const HBRef<VORScene>& scene)
{
    // Setting the same scene again neither renews the observers nor asks for a frame.
    if (scene == this->scene())
        return;
    observeScene(scene);
    renderer()->setScene(scene);
    setNeedsDisplay();
}

// A scene that waits for the next frame is taken over now, unless one is being drawn.
HBRef<VORNode> VORRendererOwner::pointOfView() const
{
    auto& own = VORRendererReserved::of(renderer());
    // Trying instead of waiting keeps the caller from being held up by a frame. If the mutex is
    // taken, the answer is the renderer's present point of view, which may still belong to the
    // scene before.
    if (std::unique_lock lock(own.mutex, std::try_to_lock); lock)
        own.followScene();
    return renderer()->pointOfView();
}

void VORRendererOwner::setPointOfView(const HBRef<VORNode>& node)
{
    renderer()->setPointOfView(node);
    setNeedsDisplay();
}

HBRef<HGColor> VORRendererOwner::backgroundColor() const
{
    return renderer()->backgroundColor();
}

void VORRendererOwner::setBackgroundColor(const HBRef<HGColor>& color)
{
    renderer()->setBackgroundColor(color);
    setNeedsDisplay();
}

HBRef<VORSceneRendererDelegate> VORRendererOwner::delegate() const
{
    auto& own = state<VORRendererOwnerReserved>();
    // The weak reference becomes a strong one under the mutex, so that setDelegate on another
    // thread can't replace it halfway.
    std::lock_guard lock(own.fieldsMutex);
    return own.delegate.get();
}

void VORRendererOwner::setDelegate(const HBRef<VORSceneRendererDelegate>& delegate)
{
    auto& own = state<VORRendererOwnerReserved>();
    std::lock_guard lock(own.fieldsMutex);
    // Held weakly: the application must keep its delegate alive, and delegate() gives null once it
    // has gone.
    own.delegate = HBWeak(delegate);
}

// The clock

double VORRendererOwner::currentTime() const
{
    return renderer()->currentTime();
}

void VORRendererOwner::setCurrentTime(double time)
{
    renderer()->setCurrentTime(time);
    setNeedsDisplay();
}

bool VORRendererOwner::isPlaying() const
{
    return renderer()->isPlaying();
}

void VORRendererOwner::setPlaying(bool isPlaying)
{
    if (isPlaying == this->isPlaying())
        return;
    renderer()->setPlaying(isPlaying);
    setNeedsDisplay();
}

void VORRendererOwner::play()
{
    setPlaying(true);
}

void VORRendererOwner::pause()
{
    setPlaying(false);
}

void VORRendererOwner::stop()
{
    // When the scene is paused already, setPlaying returns early and asks for no frame. That is
    // why setNeedsDisplay is called again at the end.
    setPlaying(false);
    renderer()->stop();
    setNeedsDisplay();
}

bool VORRendererOwner::loops() const
{
    return renderer()->loops();
}

void VORRendererOwner::setLoops(bool loops)
{
    renderer()->setLoops(loops);
}

// Settings

bool VORRendererOwner::autoenablesDefaultLighting() const
{
    return renderer()->autoenablesDefaultLighting();
}

void VORRendererOwner::setAutoenablesDefaultLighting(bool enables)
{
    renderer()->setAutoenablesDefaultLighting(enables);
    setNeedsDisplay();
}

bool VORRendererOwner::enableSSAO() const
{
    return renderer()->enableSSAO();
}

void VORRendererOwner::setEnableSSAO(bool enable)
{
    renderer()->setEnableSSAO(enable);
    setNeedsDisplay();
}

bool VORRendererOwner::isJitteringEnabled() const
{
    return renderer()->isJitteringEnabled();
}

bool VORRendererOwner::jitteringSupported() const
{
    // A preference that isn't set counts as false, so refining is off only where this owner can't
    // do it or the preference says so.
    return state<VORRendererOwnerReserved>().canRefine
        && !HBPreferenceGetBoolean("VORDisableJittering").value_or(false);
}

void VORRendererOwner::setJitteringEnabled(bool isEnabled)
{
    // Where jittering isn't supported, a request to enable it quietly turns it off, and
    // isJitteringEnabled goes on to report what the renderer has.
    renderer()->setJitteringEnabled(isEnabled && jitteringSupported());
    setNeedsDisplay();
}

bool VORRendererOwner::showsStatistics() const
{
    return renderer()->showsStatistics();
}

void VORRendererOwner::setShowsStatistics(bool shows)
{
    // True becomes level 1, the single line, and false becomes 0. So true also takes an overlay at
    // level 2 back to the line.
    setStatisticsLevel(shows);
}

uint32_t VORRendererOwner::statisticsLevel() const
{
    return renderer()->statisticsLevel();
}

void VORRendererOwner::setStatisticsLevel(uint32_t level)
{
    renderer()->setStatisticsLevel(level);
    setNeedsDisplay();
}

// Between the scene and the picture

ZDRVector2 VORRendererOwner::size() const
{
    // The renderer isn't told the size of its owner, so hit tests at a point, projections and the
    // frustum test pass this one each time. Points must be in the units of bounds().
    HGRect area = bounds();
    return {area.width, area.height};
}

HBArrayOf<VORHitTestResult> VORRendererOwner::hitTest(
    const ZDRVector2& point, const HBRef<HBDictionary>& options)
{
    return renderer()->hitTest(point, size(), options);
}

HBArrayOf<VORHitTestResult> VORRendererOwner::hitTestWithSegmentFromPoint(
    const VORVector3& from, const VORVector3& to, const HBRef<HBDictionary>& options)
{
    return renderer()->hitTestWithSegmentFromPoint(from, to, options);
}

bool VORRendererOwner::isNodeInsideFrustum(
    const HBRef<VORNode>& node, const HBRef<VORNode>& pointOfView)
{
    return renderer()->isNodeInsideFrustum(node, pointOfView, size());
}

VORVector3 VORRendererOwner::projectPoint(const VORVector3& point)
{
    return renderer()->projectPoint(point, size());
}

VORVector3 VORRendererOwner::unprojectPoint(const VORVector3& point)
{
    return renderer()->unprojectPoint(point, size());
}

void VORRendererOwner::projectPoints(VORVector3* points, int64_t count)
{
    // The results take the place of the points in the caller's array, which must hold count of
    // them.
    renderer()->projectPoints(points, count, size());
}

bool VORRendererOwner::prepareObject(
    const HBRef<VORAnimatable>& object, const std::function<bool()>& shouldAbort)
{
    // The renderer gets the context before it prepares the object, as there may not have been a
    // frame yet to give it one. Without a context it keeps what it has and is asked all the same.
    if (auto glContext = context()) // a view may make it now
        renderer()->setContext(glContext);
    return renderer()->prepareObject(object, shouldAbort);
}
