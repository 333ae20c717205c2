#include "Host/Base/HBQueue.h"

#include "Host/Base/HBMainSource.h"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <optional>
#include <pthread.h>
#include <string>
#include <thread>
#include <unistd.h>

constinit HBClass kHBQueueClass{.name = "HBQueue"};
constinit HBClass kHBOperationClass{.name = "HBOperation"};
constinit HBClass kHBOperationQueueClass{.name = "HBOperationQueue"};

static size_t processorCount()
{
    return std::max(2u, std::thread::hardware_concurrency());
}

namespace {

// Threads that are used again. A job never waits for another one: each finds an idle thread or gets
// a new one, so that jobs may block on each other.
class Workers {
public:
    static Workers& shared();
    void run(HBTask job);

private:
    void work();

    std::mutex mutex;
    std::condition_variable jobAdded;
    std::deque<HBTask> jobs;
    size_t idleCount = 0;
};

} // namespace

// Threads may outlive main(): what they use stays with the process.
Workers& Workers::shared()
{
    static Workers& workers = *new Workers;
    return workers;
}

void Workers::run(HBTask job)
{
    std::lock_guard lock(mutex);
    jobs.push_back(std::move(job));
    if (jobs.size() > idleCount)
        std::thread(&Workers::work, this).detach();
    else
        jobAdded.notify_one();
}

void Workers::work()
{
    std::unique_lock lock(mutex);
    while (!jobs.empty() || idleCount < processorCount()) {
        idleCount++;
        jobAdded.wait(lock, [this] { return !jobs.empty(); });
        idleCount--;
        HBTask job = std::move(jobs.front());
        jobs.pop_front();
        lock.unlock();
        job();
        job = nullptr;
        lock.lock();
    }
}

// The serial queue. Whoever is inside, a worker or a thread in sync(), lets the next one in.
struct HBQueue::State : std::enable_shared_from_this<HBQueue::State> {
    const std::string name;
    std::mutex mutex;
    std::condition_variable turnCame;
    std::deque<std::optional<HBTask>> tasks; // nothing: a thread that waits in sync()
    uint64_t addedCount = 0, begunCount = 0;
    bool isActive = false; // while somebody is inside; without, there are no tasks
    std::atomic<std::thread::id> inside;

    explicit State(const char* name)
        : name(name)
    {
    }
    bool isInside() const { return inside == std::this_thread::get_id(); }
    void enter();
    void leave();
    bool letWaitingThreadIn();
    void startWorker();
    void work();
};

// Returns when it is the calling thread's turn.
void HBQueue::State::enter()
{
    std::unique_lock lock(mutex);
    if (isActive) {
        tasks.push_back(std::nullopt);
        turnCame.wait(lock, [this, turn = ++addedCount] { return begunCount == turn; });
    }
    isActive = true;
    inside = std::this_thread::get_id();
}

void HBQueue::State::leave()
{
    std::lock_guard lock(mutex);
    inside = std::thread::id();
    if (tasks.empty())
        isActive = false;
    else if (!letWaitingThreadIn())
        startWorker();
}

bool HBQueue::State::letWaitingThreadIn()
{
    if (tasks.front())
        return false;
    tasks.pop_front();
    begunCount++;
    turnCame.notify_all();
    return true;
}

void HBQueue::State::startWorker()
{
    Workers::shared().run([self = shared_from_this()] { self->work(); });
}

void HBQueue::State::work()
{
    pthread_setname_np(pthread_self(), name.substr(0, 15).c_str());
    std::unique_lock lock(mutex);
    while (!tasks.empty()) {
        if (letWaitingThreadIn())
            return;
        HBTask task = std::move(*tasks.front());
        tasks.pop_front();
        begunCount++;
        inside = std::this_thread::get_id();
        lock.unlock();
        task();
        task = nullptr; // what it kept may enter the queue while it is finalized
        lock.lock();
        inside = std::thread::id();
    }
    isActive = false;
}

HBQueue::HBQueue(const char* name)
    : state(std::make_shared<State>(name))
{
}

HBQueue::~HBQueue() = default;

void HBQueue::async(HBTask task)
{
    std::lock_guard lock(state->mutex);
    state->tasks.push_back(std::move(task));
    state->addedCount++;
    if (!std::exchange(state->isActive, true))
        state->startWorker();
}

void HBQueue::sync(const HBTask& task)
{
    struct Visit {
        std::shared_ptr<State> state; // the task may release the queue
        ~Visit() { state->leave(); }
    };
    if (state->isInside())
        return task();
    state->enter();
    Visit visit{state};
    task();
}

HBRef<HBQueue> HBQueueCreate(const char* name)
{
    return HBCreate<HBQueue>(name);
}

bool HBIsMainThread()
{
    static thread_local const bool isMain = gettid() == getpid();
    return isMain;
}

namespace {

struct MainQueue {
    std::mutex mutex;
    std::deque<HBTask> tasks;

    static MainQueue& shared();
    static int64_t nextTime();
};

} // namespace

MainQueue& MainQueue::shared()
{
    static MainQueue& queue = *new MainQueue;
    return queue;
}

int64_t MainQueue::nextTime()
{
    std::lock_guard lock(shared().mutex);
    return shared().tasks.empty() ? HBMainSource::kNever : HBMainSource::kNow;
}

void HBMainQueueAsync(HBTask task)
{
    static const HBMainSource source(MainQueue::nextTime, HBMainQueueRun);
    {
        std::lock_guard lock(MainQueue::shared().mutex);
        MainQueue::shared().tasks.push_back(std::move(task));
    }
    source.timeChanged();
}

// Leaves what the tasks add to the next call, so that other handlers get their turn. A task that
// runs a loop of its own may find the rest done.
void HBMainQueueRun()
{
    MainQueue& queue = MainQueue::shared();
    std::unique_lock lock(queue.mutex);
    for (size_t count = queue.tasks.size(); count && !queue.tasks.empty(); count--) {
        HBTask task = std::move(queue.tasks.front());
        queue.tasks.pop_front();
        lock.unlock();
        task();
        task = nullptr;
        lock.lock();
    }
}

namespace {

struct ConcurrentQueue {
    std::mutex mutex;
    std::deque<HBTask> tasks;
    size_t workerCount = 0; // no more than processors

    static ConcurrentQueue& shared();
    void work();
};

} // namespace

ConcurrentQueue& ConcurrentQueue::shared()
{
    static ConcurrentQueue& queue = *new ConcurrentQueue;
    return queue;
}

void ConcurrentQueue::work()
{
    pthread_setname_np(pthread_self(), "HBConcurrent");
    std::unique_lock lock(mutex);
    while (!tasks.empty()) {
        HBTask task = std::move(tasks.front());
        tasks.pop_front();
        lock.unlock();
        task();
        task = nullptr;
        lock.lock();
    }
    workerCount--;
}

void HBConcurrentAsync(HBTask task)
{
    ConcurrentQueue& queue = ConcurrentQueue::shared();
    std::lock_guard lock(queue.mutex);
    queue.tasks.push_back(std::move(task));
    if (queue.workerCount == processorCount())
        return;
    queue.workerCount++;
    Workers::shared().run([&queue] { queue.work(); });
}

struct HBGroup::State {
    std::mutex mutex;
    std::condition_variable changed;
    std::deque<HBTask> tasks; // not started
    size_t unfinishedCount = 0;

    void runFirstTask(std::unique_lock<std::mutex>& lock);
};

void HBGroup::State::runFirstTask(std::unique_lock<std::mutex>& lock)
{
    HBTask task = std::move(tasks.front());
    tasks.pop_front();
    lock.unlock();
    task();
    task = nullptr; // before the group is done: waiting threads count on what it releases
    lock.lock();
    if (!--unfinishedCount)
        changed.notify_all();
}

HBGroup::HBGroup()
    : state(std::make_shared<State>())
{
}

HBGroup::~HBGroup()
{
    wait();
}

void HBGroup::async(HBTask task)
{
    {
        std::lock_guard lock(state->mutex);
        state->tasks.push_back(std::move(task));
        state->unfinishedCount++;
        state->changed.notify_all();
    }
    HBConcurrentAsync([state = state] {
        std::unique_lock lock(state->mutex);
        if (!state->tasks.empty()) // else a waiting thread was faster
            state->runFirstTask(lock);
    });
}

void HBGroup::wait()
{
    std::unique_lock lock(state->mutex);
    while (state->unfinishedCount) {
        if (state->tasks.empty())
            state->changed.wait(lock);
        else
            state->runFirstTask(lock);
    }
}

HBOperationQueue::HBOperationQueue()
    : queue(HBQueueCreate("HBOperation"))
{
}

void HBOperationQueue::add(const HBRef<HBOperation>& operation)
{
    queue->async([operation] {
        if (!operation->isCancelled() && !operation->hasBegun.exchange(true))
            operation->main();
    });
}

void HBOperationQueue::add(HBTask task)
{
    queue->async(std::move(task));
}

void HBOperationQueue::waitUntilAllHaveRun()
{
    queue->sync([] {});
}

HBRef<HBOperationQueue> HBOperationQueueCreate()
{
    return HBCreate<HBOperationQueue>();
}
