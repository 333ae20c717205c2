#pragma once

#include "Host/Base/HBObject.h"

#include <functional>

// The main thread's loop is GLib's default context, so that the library lives in GTK and plain
// programs alike. Another thread has one only when it has a thread-default context of its own.

// Runs the calling thread's loop for a time or until it is stopped. False when the thread has none.
bool HBRunLoopRun(double seconds);
void HBRunLoopStop(); // the calling thread's innermost HBRunLoopRun

extern HBClass kHBRunLoopObserverClass;

// Called before the loop of the thread that made it waits, and when it ends, lowest order first;
// also inside nested loops, and however busy the loop is.
struct HBRunLoopObserver : HBObject {
    static constexpr HBClass& kClass = kHBRunLoopObserverClass;
    void invalidate(); // from any thread; it is not called any more

protected:
    HBRunLoopObserver() = default;
    std::atomic<bool> valid = true;
};

// Null on a thread without a loop: nothing is attached anywhere. The loop keeps the observer.
HBRef<HBRunLoopObserver> HBRunLoopObserverCreate(int order, std::function<void()> callback);

extern HBClass kHBTimerClass;

// Fires on the main loop. Ticks missed while the loop was busy are dropped.
struct HBTimer : HBObject {
    static constexpr HBClass& kClass = kHBTimerClass;
    void cancel(); // from any thread

protected:
    HBTimer() = default;
    std::atomic<bool> valid = true;
};

// The target is not kept and gets nothing once it is dead; a null target has no such condition.
HBRef<HBTimer> HBTimerCreate(
    double seconds, bool repeats, HBObject* target, std::function<void(HBObject* target)> callback);

// Delivered on the main loop after a delay; asked for from any thread. The message is a name to
// cancel by. A dead target gets nothing.
void HBPerformAfterDelay(HBObject* target, const char* message, double seconds,
    std::function<void(HBObject* target)> callback);
void HBCancelDelayed(HBObject* target, const char* message);
