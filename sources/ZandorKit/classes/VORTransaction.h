#pragma once

#include "Host/Compositor/HCMediaTimingFunction.h"
#include "ZandorKit/classes/VORObject.h"

#include <functional>

extern VORClass kVORTransactionClass;

// Groups changes of public objects:
//
//   VORTransaction::begin();
//   VORTransaction::setAnimationDuration(2);
//   node->setPosition({10, 0, 0}); // is on its way there for two seconds
//   VORTransaction::commit();
//
// Such a way begins with the flush, on the clock of HBClockNow, whatever time a renderer was given.
// Setting the same value again, even without animation, doesn't end it: removeAllAnimations() does.
//
// Changes outside begin and commit are applied without animation, when the main loop is about to
// wait or with the next flush. A duration that is set there holds for all that the thread changes
// from then on, and a completion block is never called. Each thread has transactions of its own,
// and everything here is about the innermost one of the calling thread. While any thread has one
// open, those that were committed meanwhile wait.
//
// A program with a loop of its own calls HBMainQueueRun() in it, or no completion block is ever
// called. One that has no loop and neither draws nor saves calls flush() now and then: until then
// each change takes memory. Removed animations take theirs until the next frame of the scene.
struct VORTransaction : VORObject {
    static constexpr VORClass& kClass = kVORTransactionClass;

    static void begin();
    static void commit();
    static void flush();           // applies now what has been committed
    static int64_t currentState(); // how many are open on this thread

    // Keep flushes out while a scene is read. Counted for each thread.
    static void lock();
    static void unlock();

    // 0.25 seconds, or as the transaction around it; so are the next two.
    static double animationDuration();
    static void setAnimationDuration(double seconds);
    static HBRef<HCMediaTimingFunction> animationTimingFunction(); // null: the default one
    static void setAnimationTimingFunction(const HBRef<HCMediaTimingFunction>& function);
    static bool disableActions(); // changes don't animate
    static void setDisableActions(bool disables);

    // Called on the main queue when all changes are made and their animations have ended.
    static std::function<void()> completionBlock();
    static void setCompletionBlock(std::function<void()> block);

    // For the application's own use.
    static HBRef<HBObject> valueForKey(const HBRef<HBString>& key);
    static void setValue(const VORBoxed& value, const HBRef<HBString>& key);

    // Changes reach the runtime before their setters return, and don't animate. What has been
    // committed before is applied first. What an open transaction has changed comes with its end,
    // and over them.
    static void setImmediateMode(bool isImmediate);

    // Hands a change to the runtime. The function gets the object, the number, the arguments and
    // the key path under the lock of the scene; it must not ask the object for values that its own
    // thread may be changing. The context says which scene, for objects whose runtime object is in
    // none, such as renderers. With a key path the arguments are a ZDRValue, and the change can
    // animate.
    static void postCommandWithContext(HBObject* context, VORObject* object, uint32_t commandID,
        HBObject* arguments, HBString* keyPath, ZDRCommandApplyFunction applyFunction);

    static HBRef<VORTransaction> jsInstance(); // what scripts call
};

// begin and commit, also when the scope is left by an exception: an open transaction holds up the
// changes of all threads.
class VORTransactionScope {
public:
    VORTransactionScope() { VORTransaction::begin(); }
    ~VORTransactionScope() { VORTransaction::commit(); }
    VORTransactionScope(const VORTransactionScope&) = delete;
    VORTransactionScope& operator=(const VORTransactionScope&) = delete;
};

// The same in immediate mode, for new objects: what has been committed before goes on waiting.
// Inside another one it does nothing, so that a copy of many objects is one transaction.
class VORImmediateTransactionScope {
public:
    VORImmediateTransactionScope();
    ~VORImmediateTransactionScope();
    VORImmediateTransactionScope(const VORImmediateTransactionScope&) = delete;
    VORImmediateTransactionScope& operator=(const VORImmediateTransactionScope&) = delete;

private:
    bool isOutermost;
};
