#pragma once

#include "Host/Base/HBObject.h"

#include <functional>
#include <memory>

extern HBClass kHBQueueClass;
extern HBClass kHBOperationClass;
extern HBClass kHBOperationQueueClass;

using HBTask = std::function<void()>;

// Runs tasks in order, one at a time.
struct HBQueue : HBObject {
    static constexpr HBClass& kClass = kHBQueueClass;

    void async(HBTask task); // on a worker
    // After all earlier tasks, on the calling thread, which may hold recursive locks. A thread that
    // is already inside this queue runs the task at once.
    void sync(const HBTask& task);

protected:
    explicit HBQueue(const char* name);
    ~HBQueue();

private:
    struct State;
    std::shared_ptr<State> state;
};

HBRef<HBQueue> HBQueueCreate(const char* name);

// The main thread's tasks, in order, drained by the main loop.
void HBMainQueueAsync(HBTask task);
bool HBIsMainThread();
void HBMainQueueRun(); // runs now what is queued, for tests and programs without a loop

// Any worker, side by side.
void HBConcurrentAsync(HBTask task);

// Tasks that are waited for together. A waiting thread runs those that have not started, and no
// others, so that workers may wait for groups too.
class HBGroup {
public:
    HBGroup();
    ~HBGroup(); // waits
    HBGroup(const HBGroup&) = delete;
    HBGroup& operator=(const HBGroup&) = delete;
    void async(HBTask task);
    void wait();

private:
    struct State;
    std::shared_ptr<State> state;
};

// Work that runs once on a queue's thread. Derived types override main().
struct HBOperation : HBObject {
    static constexpr HBClass& kClass = kHBOperationClass;
    virtual void cancel() { cancelled = true; }
    bool isCancelled() const { return cancelled; }
    virtual void main() { }

protected:
    std::atomic<bool> cancelled = false;

private:
    friend struct HBOperationQueue;
    std::atomic<bool> hasBegun = false;
};

struct HBOperationQueue : HBObject {
    static constexpr HBClass& kClass = kHBOperationQueueClass;
    // One that is cancelled before it starts is left out.
    void add(const HBRef<HBOperation>& operation);
    void add(HBTask task);
    void waitUntilAllHaveRun();

protected:
    HBOperationQueue();

private:
    HBRef<HBQueue> queue;
};

HBRef<HBOperationQueue> HBOperationQueueCreate();
