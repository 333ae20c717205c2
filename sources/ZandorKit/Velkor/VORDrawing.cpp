#include "ZandorKit/Velkor/VORDrawingInternal.h"

#include "Host/Base/HBClock.h"
#include "Host/Base/HBNotificationCenter.h"
#include "Host/Base/HBQueue.h"
#include "ZandorKit/classes/VORTransaction.h"
#include "ZandorKit/context/VORRendererInternal.h"
#include "ZandorKit/context/VORRendererOwnerInternal.h"
#include "ZandorRuntime/Engine/FX/ZDRFXScheduler.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <epoxy/gl.h>
#include <optional>
#include <vector>

// A frame that is due later than that is waited for.
static constexpr double kLongestFollow = 0.25;
static constexpr double kResumeAhead = 0.01;
// A picture whose next one is due later than that is refined.
static constexpr double kStillTime = 2;
static constexpr double kQuietPeriod = 0.1;
static constexpr double kQuietPeriodWhileResizing = 0.5;
static constexpr double kResizing = 0.5;   // after the last change of the size
static constexpr int32_t kRoughPasses = 8; // no better than the picture that is shown

constinit HBClass kVORDrawingClass{.name = "VORDrawing"};

// Taken before all others by those who draw with Mesa on the processor.
static constinit HBRecursiveMutex softwareMutex("software renderer", HBLockPlace::SoftwareGL);

// Those of a frame, but for the renderer's, in their order.
struct VORDrawing::Locks {
    explicit Locks(VORDrawing& drawing)
        : software(lockSoftware(drawing))
        , gl(drawing.context)
        , owner(*drawing.owner)
    {
    }

    // Not while another thread has the scene: a movie keeps it for seconds, and all views need this
    // lock. It is only looked at here, since its place is behind the other locks.
    std::unique_lock<HBRecursiveMutex> lockSoftware(const VORDrawing& drawing)
    {
        if (!drawing.isSoftware)
            return {};
        auto scene = VORRendererReserved::of(drawing.own.renderer).coreScene();
        for (;;) {
            std::unique_lock lock(softwareMutex);
            if (!scene || std::unique_lock(scene->mutex, std::try_to_lock))
                return lock;
            lock.unlock();
            if (!waiting)
                waiting.emplace();
            std::lock_guard wait(scene->mutex);
        }
    }

    std::optional<VORWaitingView> waiting; // until the frame has been drawn
    std::unique_lock<HBRecursiveMutex> software;
    HGLContextLock gl;
    std::lock_guard<VORRendererOwner> owner;
};

static void hearOfOwner(HBNotificationCenter*, HBObject* drawing, HBString*, const void*, HBObject*)
{
    static_cast<VORDrawing*>(drawing)->requestFrame();
}

VORDrawing::VORDrawing(VORRendererOwner* owner, const VORToolkitGL& gl, Screen screen)
    : owner(owner)
    , own(VORRendererOwnerReserved::of(owner))
    , context(gl.context)
    , isSoftware(VORIsSoftwareGL(gl.context))
    , screen(std::move(screen))
    , surface(std::make_unique<VORSurface>(gl.context, gl.toolkitContext))
{
}

// All that have not been stopped. When the process ends, GL would go while they draw.
struct VORDrawing::Running {
    HBMutex mutex{"drawing threads"};
    std::vector<HBRef<VORDrawing>> drawings;

    static Running& shared()
    {
        static Running& running = *new Running; // never destroyed
        return running;
    }

    // What belongs to the main thread goes first of all when the process ends. Mesa's compiler adds
    // things to the rest as long as it works.
    void endWithMainThread()
    {
        struct End {
            ~End() { shared().endAll(); }
        };
        static thread_local End end;
        (void)end;
    }

    void endAll()
    {
        std::vector<HBRef<VORDrawing>> ending;
        {
            std::lock_guard lock(mutex);
            ending.swap(drawings);
        }
        for (const auto& drawing : ending)
            drawing->endAtExit();
    }
};

// Whoever ends the process may hold a lock that a frame needs.
void VORDrawing::endAtExit()
{
    static constexpr std::chrono::seconds kMostPatience(10);
    std::unique_lock lock(mutex);
    ends = true;
    wake.notify_all();
    if (thread.get_id() != std::this_thread::get_id())
        wake.wait_for(lock, kMostPatience, [this] { return isOver; });
}

HBRef<VORDrawing> VORDrawing::start(VORRendererOwner* owner, const VORToolkitGL& gl, Screen screen)
{
    auto drawing = HBCreate<VORDrawing>(owner, gl, std::move(screen));
    if (HBIsMainThread())
        Running::shared().endWithMainThread();
    {
        std::lock_guard lock(Running::shared().mutex);
        Running::shared().drawings.push_back(drawing);
    }
    HBNotificationAddObserver(drawing, hearOfOwner, kVORNeedsDisplayNotification, owner);
    drawing->thread = std::thread([drawing] { drawing->run(); });
    return drawing;
}

void VORDrawing::stop()
{
    HBNotificationRemoveObserver(this, kVORNeedsDisplayNotification, nullptr);
    HBRef<VORDrawing> self = this;
    {
        std::lock_guard lock(Running::shared().mutex);
        std::erase(Running::shared().drawings, self);
    }
    {
        std::lock_guard lock(mutex);
        ends = true;
        wake.notify_all();
    }
    if (thread.get_id() == std::this_thread::get_id()) {
        thread.detach();
        return;
    }
    thread.join();
    HGLContextLock lock(context); // so that nothing of it has to wait for the next one
    surface = nullptr;
}

// Marks for the thread

void VORDrawing::requestFrame()
{
    std::lock_guard lock(mutex);
    isWanted = true;
    wake.notify_all();
}

void VORDrawing::setVisible(bool isVisible)
{
    std::lock_guard lock(mutex);
    this->isVisible = isVisible;
    isWanted = true;
    wake.notify_all();
}

void VORDrawing::didResize()
{
    std::lock_guard lock(mutex);
    resizeTime = HBClockNow();
    isWanted = true;
    wake.notify_all();
}

bool VORDrawing::tick(double refreshInterval)
{
    std::lock_guard lock(mutex);
    this->refreshInterval = refreshInterval;
    hasTicked = follows;
    wake.notify_all();
    return follows;
}

// The thread

// While it follows the display, a request is served with the next refresh. Otherwise that is done
// at once, but not more often than the display could show it.
VORDrawing::Clock VORDrawing::nextFrameTime() const
{
    if (follows && screen.follow)
        return hasTicked ? 0 : INFINITY;
    return isWanted || follows ? lastFrameTime + refreshInterval : INFINITY;
}

void VORDrawing::run()
{
    std::unique_lock lock(mutex);
    while (!ends) {
        if (waitingUsers) {
            wake.wait(lock);
            continue;
        }
        Clock now = HBClockNow();
        auto step = now >= nextFrameTime()
            ? (isVisible ? &VORDrawing::drawFrame : &VORDrawing::evaluate)
            : now >= resumeTime ? &VORDrawing::resume
            : now >= quietTime  ? &VORDrawing::refine
                                : nullptr;
        if (step) {
            if (step == &VORDrawing::evaluate)
                beginFrame(); // with the decision: whatever comes after it may want a picture
            lock.unlock();
            (this->*step)();
            lock.lock();
            continue;
        }
        Clock next = std::min({nextFrameTime(), resumeTime, quietTime});
        if (next == INFINITY)
            wake.wait(lock);
        else
            wake.wait_for(lock, std::chrono::duration<double>(next - now));
    }
    isOver = true;
    wake.notify_all();
}

void VORDrawing::beginFrame()
{
    isWanted = hasTicked = false;
    lastFrameTime = HBClockNow();
    nextPass = 0;
}

// Frames go on while something moves, and otherwise rest until the next one is due. What moves with
// frames alone would never end where nobody sees them.
void VORDrawing::plan(Clock nextFrame)
{
    bool isPlaying = owner->isPlaying(), wantsRedraw = own.wantsRedraw();
    bool begins;
    {
        std::lock_guard lock(mutex);
        hasTicked = false; // during the frame: others want to draw, too
        double left = nextFrame - HBClockNow();
        bool moves = isPlaying || (isVisible && wantsRedraw);
        bool goesOn = moves || left < kLongestFollow || (follows && left == kLongestFollow);
        begins = goesOn && !follows;
        follows = goesOn;
        resumeTime = goesOn ? INFINITY : nextFrame - kResumeAhead;
    }
    if (begins)
        followDisplay();
}

void VORDrawing::resume()
{
    {
        std::lock_guard lock(mutex);
        follows = true;
        resumeTime = INFINITY;
    }
    followDisplay();
}

void VORDrawing::followDisplay()
{
    if (!screen.follow)
        return;
    HBMainQueueAsync([self = HBRef(this)] {
        if (!self->hasEnded())
            self->screen.follow();
    });
}

bool VORDrawing::hasEnded()
{
    std::lock_guard lock(mutex);
    return ends;
}

// Frames

// Nobody sees it, but animations go on, and end.
void VORDrawing::evaluate()
{
    double now = HBClockNow();
    bool changes = VORRendererReserved::of(own.renderer).evaluateAnimations(now);
    requestRefinement(false);
    plan(changes ? now : INFINITY);
}

static void clear(const HBRef<VORRenderer>& renderer)
{
    ZDRColor4 color = renderer->backgroundColorComponents();
    glClearColor(color.r, color.g, color.b, color.a);
    glClear((renderer->backgroundColor() ? GL_COLOR_BUFFER_BIT : 0) | GL_DEPTH_BUFFER_BIT);
}

// The flush lock isn't held while the GPU works: other threads' changes wait for it.
VORRendererFrame VORDrawing::render(const ZDRVector2& size)
{
    auto& renderer = VORRendererReserved::of(own.renderer);
    HBObjectLock lock(own.renderer, renderer.mutex);
    own.renderer->setContext(context);
    own.renderer->setRendererSize(size);
    surface->bind(int32_t(size.x), int32_t(size.y));
    if (own.clearsViewport)
        clear(own.renderer);
    ZDRTransactionLockScope flushLock;
    return own.draw(context);
}

VORPicture VORDrawing::copyPicture()
{
    auto color = own.renderer->backgroundColor();
    auto& stats = own.renderer->engineContext()->rendererContext->stats;
    double start = HBClockNow();
    auto picture = surface->copyPicture(color && color->alpha == 1);
    stats.glFlushTime += HBClockNow() - start;
    return picture;
}

void VORDrawing::useEngine(const std::function<void(ZDREngineContext*)>& use)
{
    auto wait = [this](int32_t change) {
        std::lock_guard lock(mutex);
        waitingUsers += change;
        wake.notify_all();
    };
    wait(1);
    Locks locks(*this);
    wait(-1);
    std::lock_guard lock(*own.renderer);
    auto engine = locks.gl ? own.renderer->engineContext() : nullptr;
    if (engine)
        use(engine);
}

void VORDrawing::drawFrame()
{
    if (!hasDrawn.exchange(true))
        VORTransaction::flush(); // what has been set up belongs in the first frame
    {
        std::lock_guard lock(mutex);
        beginFrame();
    }
    ZDRVector2 size = owner->drawableSize();
    if (size.x < 1 || size.y < 1)
        return evaluate();
    bool wasPlaying = owner->isPlaying(), isLimited;
    VORRendererFrame frame;
    VORPicture picture;
    {
        Locks locks(*this);
        if (!locks.gl)
            return;
        double start = HBClockNow();
        own.willDraw();
        frame = render(size);
        picture = copyPicture();
        own.didDraw();
        own.canRefine = ZDRFXJitteringSupported(own.renderer->engineContext().get());
        isLimited = ZDREngineContextGetMaxDrawingCommand(own.renderer->engineContext().get());
        if (!own.canRefine && owner->isJitteringEnabled())
            owner->setJitteringEnabled(false);
        auto& stats = own.renderer->engineContext()->rendererContext->stats;
        if (stats.lastDisplayLinkTime)
            stats.waitDisplayLinkTime += start - stats.lastDisplayLinkTime;
        stats.lastDisplayLinkTime = HBClockNow();
    }
    VORRendererReserved::of(own.renderer).finish(frame);
    show(std::move(picture));

    Clock next = own.renderer->nextFrameTime();
    bool isStill = screen.follow ? !wasPlaying && next > HBClockNow() + kStillTime
                                 : !own.renderer->needsRepetitiveRedraw();
    requestRefinement(isStill && !isLimited && owner->isJitteringEnabled());
    plan(next);
}

// Refinement

double VORDrawing::quietPeriod() const
{
    bool isResizing = HBClockNow() < resizeTime + kResizing;
    return isResizing ? kQuietPeriodWhileResizing : kQuietPeriod;
}

// A request during a quiet period adds another one.
void VORDrawing::requestRefinement(bool isStill)
{
    std::lock_guard lock(mutex);
    bool isWaiting = quietTime > 0 && quietTime < INFINITY;
    isRefinementRequested = isStill;
    if (!isStill)
        quietTime = INFINITY;
    else if (!isWaiting)
        quietTime = HBClockNow() + quietPeriod();
}

void VORDrawing::refine()
{
    int32_t pass;
    {
        std::lock_guard lock(mutex);
        if (std::exchange(isRefinementRequested, false)) {
            quietTime = HBClockNow() + quietPeriod();
            return;
        }
        pass = nextPass++;
        quietTime = nextPass < ZDRFXJitteringGetTotalIterations() ? 0 : INFINITY;
    }
    drawPass(pass);
}

bool VORDrawing::isInterrupted()
{
    std::lock_guard lock(mutex);
    return ends || HBClockNow() >= nextFrameTime();
}

// One of many pictures, each of which is moved by a part of a pixel. What is shown is their mean.
void VORDrawing::drawPass(int32_t pass)
{
    bool isLast = pass + 1 == ZDRFXJitteringGetTotalIterations();
    bool isShown = screen.follow ? pass >= kRoughPasses : isLast;
    VORRendererFrame frame;
    VORPicture picture;
    {
        Locks locks(*this);
        if (!locks.gl || isInterrupted())
            return;
        auto engine = own.renderer->engineContext();
        {
            HBObjectLock lock(own.renderer, VORRendererReserved::of(own.renderer).mutex);
            if (pass == 0)
                ZDRFXJitteringReset(engine);
            ZDRFXSetEnableJittering(engine, true);
            ZDRFXJitteringSetUpdatesMainFrameBuffer(engine, isShown);
            frame = render(owner->drawableSize());
            ZDRFXJitteringSetUpdatesMainFrameBuffer(engine, true);
            ZDRFXSetEnableJittering(engine, false);
        }
        if (isShown && !isInterrupted())
            picture = copyPicture();
        else
            glFinish();
    }
    VORRendererReserved::of(own.renderer).finish(frame);
    if (picture)
        show(std::move(picture));
}

// Showing

void VORDrawing::show(VORPicture picture)
{
    {
        std::lock_guard lock(mutex);
        std::swap(finished, picture);
    }
    // One that has not been shown yet makes way, and the main thread already knows.
    if (HBIsMainThread())
        showPicture();
    else if (!picture)
        HBMainQueueAsync([self = HBRef(this)] { self->showPicture(); });
}

void VORDrawing::showPicture()
{
    VORPicture picture;
    {
        std::lock_guard lock(mutex);
        if (!ends)
            std::swap(finished, picture);
    }
    if (!picture)
        return;
    GdkTexture* texture = picture();
    screen.show(texture);
    g_object_unref(texture);
}
