#include "Host/Base/HBRunLoop.h"

#include "Host/Base/HBMainSource.h"
#include "Host/Base/HBQueue.h"

#include <algorithm>
#include <cmath>
#include <glib.h>
#include <map>
#include <mutex>
#include <string>
#include <vector>

constinit HBClass kHBRunLoopObserverClass{.name = "HBRunLoopObserver"};
constinit HBClass kHBTimerClass{.name = "HBTimer"};

// GLib would answer the main thread's context on a worker that has none.
static GMainContext* currentContext()
{
    return HBIsMainThread() ? g_main_context_default() : g_main_context_get_thread_default();
}

namespace {

struct Observer : HBRunLoopObserver {
    using HBRunLoopObserver::valid;
    const int order;
    const std::function<void()> callback;
    bool isRunning = false; // in a loop inside its own callback it is left alone

    void run();

protected:
    Observer(int order, std::function<void()> callback)
        : order(order)
        , callback(std::move(callback))
    {
    }
};

// The observers of one loop. In each pass GLib calls only the ready sources of the highest
// priority. This one has the highest of all and is ready once after every wait: it is called before
// the next wait however busy the loop is, and leaves each second pass to the others.
struct ObserverSource {
    static constexpr int kNowhere = -1;

    GSource source;
    std::vector<HBRef<Observer>>* observers; // lowest order first
    // The nesting depth of the loop that may wait now. A handler outside it, which ran that loop,
    // may still change something.
    int settledDepth;
};

} // namespace

void Observer::run()
{
    if (!valid || isRunning)
        return;
    isRunning = true;
    callback();
    isRunning = false;
}

static void runObservers(ObserverSource* source)
{
    std::erase_if(*source->observers, [](auto& observer) { return !observer->valid; });
    auto observers = *source->observers; // callbacks add and invalidate
    for (auto& observer : observers)
        observer->run();
}

static gboolean observersPrepare(GSource* source, int* timeout)
{
    *timeout = -1;
    return reinterpret_cast<ObserverSource*>(source)->settledDepth != g_main_depth();
}

// Called after each wait that did not come to an end for the observers themselves.
static gboolean observersCheck(GSource* source)
{
    reinterpret_cast<ObserverSource*>(source)->settledDepth = ObserverSource::kNowhere;
    return false;
}

static gboolean observersDispatch(GSource* source, GSourceFunc, void*)
{
    auto observers = reinterpret_cast<ObserverSource*>(source);
    runObservers(observers);
    observers->settledDepth = g_main_depth() - 1; // this call is one level itself
    return G_SOURCE_CONTINUE;
}

static void observersFinalize(GSource* source)
{
    delete reinterpret_cast<ObserverSource*>(source)->observers;
}

static constinit GSourceFuncs observerFunctions{
    observersPrepare, observersCheck, observersDispatch, observersFinalize, nullptr, nullptr};

// Null when nobody observes the loop.
static ObserverSource* findObserverSource(GMainContext* context)
{
    return reinterpret_cast<ObserverSource*>(
        g_main_context_find_source_by_funcs_user_data(context, &observerFunctions, nullptr));
}

static ObserverSource* addObserverSource(GMainContext* context)
{
    GSource* source = g_source_new(&observerFunctions, sizeof(ObserverSource));
    auto observers = reinterpret_cast<ObserverSource*>(source);
    observers->observers = new std::vector<HBRef<Observer>>;
    observers->settledDepth = ObserverSource::kNowhere;
    g_source_set_priority(source, G_MININT);
    g_source_set_can_recurse(source, true);
    // Without a callback GLib doesn't find the source again.
    auto unused = [](void*) -> gboolean { return G_SOURCE_CONTINUE; };
    g_source_set_callback(source, unused, nullptr, nullptr);
    g_source_attach(source, context);
    g_source_unref(source);
    return observers;
}

void HBRunLoopObserver::invalidate()
{
    valid = false;
}

HBRef<HBRunLoopObserver> HBRunLoopObserverCreate(int order, std::function<void()> callback)
{
    GMainContext* context = currentContext();
    if (!context)
        return nullptr;
    ObserverSource* source = findObserverSource(context);
    if (!source)
        source = addObserverSource(context);
    auto observer = HBCreate<Observer>(order, std::move(callback));
    auto& observers = *source->observers;
    auto place = std::upper_bound(observers.begin(), observers.end(), order,
        [](int order, auto& other) { return order < other->order; });
    observers.insert(place, observer);
    return observer;
}

static int64_t microseconds(double seconds)
{
    return seconds > 0 ? int64_t(std::ceil(std::min(seconds, 1e9) * 1e6)) : 0;
}

static constinit thread_local GMainLoop* innermostLoop = nullptr;

// Runs until the loop is stopped or the time is over.
static void runLoop(GMainLoop* loop, double seconds)
{
    GSource* end = g_timeout_source_new(0);
    g_source_set_ready_time(end, g_get_monotonic_time() + microseconds(seconds));
    auto stop = [](void* loop) -> gboolean {
        g_main_loop_quit(static_cast<GMainLoop*>(loop));
        return G_SOURCE_REMOVE;
    };
    g_source_set_callback(end, stop, loop, nullptr);
    g_source_attach(end, g_main_loop_get_context(loop));
    g_main_loop_run(loop);
    g_source_destroy(end);
    g_source_unref(end);
}

bool HBRunLoopRun(double seconds)
{
    GMainContext* context = currentContext();
    if (!context)
        return false;
    GMainLoop* loop = g_main_loop_new(context, false);
    GMainLoop* outerLoop = std::exchange(innermostLoop, loop);
    runLoop(loop, seconds);
    innermostLoop = outerLoop;
    // What the last handlers changed is still pending.
    if (ObserverSource* observers = findObserverSource(context)) {
        runObservers(observers);
        observers->settledDepth = ObserverSource::kNowhere;
    }
    g_main_loop_unref(loop);
    return true;
}

void HBRunLoopStop()
{
    if (innermostLoop)
        g_main_loop_quit(innermostLoop);
}

namespace {

struct Timer : HBTimer {
    using HBTimer::valid;
};

// What a timer calls. It stays here, not in the timer, so that it goes with the last call.
struct TimerCall {
    HBRef<Timer> timer; // null for a delayed message
    int64_t interval;   // microseconds; 0: once
    HBWeak<HBObject> target;
    const HBObject* targetAddress;
    std::string message;
    std::function<void(HBObject*)> callback;
};

using TimerCalls = std::multimap<int64_t, TimerCall>; // by the time when they are due

struct Timers {
    std::mutex mutex;
    TimerCalls calls;

    static Timers& shared();
    static int64_t nextTime();
    static void callDueTimers();
    void add(TimerCall call, int64_t delay); // microseconds
    void addAgain(TimerCalls::node_type call);
    TimerCalls::node_type takeDueCall(int64_t now);
    template <class Predicate> void remove(Predicate matches);
};

} // namespace

Timers& Timers::shared()
{
    static Timers& timers = *new Timers;
    return timers;
}

int64_t Timers::nextTime()
{
    std::lock_guard lock(shared().mutex);
    return shared().calls.empty() ? HBMainSource::kNever : shared().calls.begin()->first;
}

void Timers::add(TimerCall call, int64_t delay)
{
    static const HBMainSource source(nextTime, callDueTimers);
    {
        std::lock_guard lock(mutex);
        calls.emplace(g_get_monotonic_time() + delay, std::move(call));
    }
    source.timeChanged();
}

// At the next tick that is still to come: those missed are dropped.
void Timers::addAgain(TimerCalls::node_type call)
{
    int64_t interval = call.mapped().interval;
    int64_t late = g_get_monotonic_time() - call.key();
    call.key() += (late / interval + 1) * interval;
    std::lock_guard lock(mutex);
    if (call.mapped().timer->valid)
        calls.insert(std::move(call));
}

// Empty when nothing is due.
TimerCalls::node_type Timers::takeDueCall(int64_t now)
{
    std::lock_guard lock(mutex);
    TimerCalls::node_type call;
    if (!calls.empty() && calls.begin()->first <= now)
        call = calls.extract(calls.begin());
    return call;
}

void Timers::callDueTimers()
{
    int64_t now = g_get_monotonic_time();
    while (auto node = shared().takeDueCall(now)) {
        TimerCall& call = node.mapped();
        auto target = call.target.get();
        if (call.targetAddress && !target)
            continue;
        call.callback(target);
        if (call.interval)
            shared().addAgain(std::move(node));
    }
}

template <class Predicate> void Timers::remove(Predicate matches)
{
    std::vector<TimerCall> removed; // what it keeps is released after the lock
    std::lock_guard lock(mutex);
    for (auto call = calls.begin(); call != calls.end();) {
        if (matches(call->second)) {
            removed.push_back(std::move(call->second));
            call = calls.erase(call);
        } else {
            ++call;
        }
    }
}

void HBTimer::cancel()
{
    valid = false;
    Timers::shared().remove([this](auto& call) { return call.timer == this; });
}

HBRef<HBTimer> HBTimerCreate(
    double seconds, bool repeats, HBObject* target, std::function<void(HBObject* target)> callback)
{
    auto timer = HBCreate<Timer>();
    int64_t delay = std::max<int64_t>(microseconds(seconds), 1);
    Timers::shared().add({.timer = timer,
                             .interval = repeats ? delay : 0,
                             .target = target,
                             .targetAddress = target,
                             .message = {},
                             .callback = std::move(callback)},
        delay);
    return timer;
}

void HBPerformAfterDelay(HBObject* target, const char* message, double seconds,
    std::function<void(HBObject* target)> callback)
{
    Timers::shared().add({.timer = nullptr,
                             .interval = 0,
                             .target = target,
                             .targetAddress = target,
                             .message = message,
                             .callback = std::move(callback)},
        microseconds(seconds));
}

void HBCancelDelayed(HBObject* target, const char* message)
{
    Timers::shared().remove([=](auto& call) {
        return !call.timer && call.targetAddress == target && call.message == message;
    });
}
