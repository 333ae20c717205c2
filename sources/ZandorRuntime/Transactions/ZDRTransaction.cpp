/*
 * Groups posted changes into transactions and finds out when they are over. Each thread has a
 * stack with an implicit transaction at the bottom and its explicit ones above. Changes go as
 * commands into one queue for all threads; a commit adds a marker and flushes if no explicit
 * transaction is open anywhere. A transaction completes once it is flushed, its animations have
 * ended and its children are complete, which may in turn complete its parent. The queue mutex
 * guards the commands and the count of open transactions, and stateMutex guards settings and
 * completion.
 */
#include "ZandorRuntime/Transactions/ZDRTransaction.h"

#include "Host/Base/HBQueue.h"
#include "ZandorRuntime/Animation/ZDRAnimationNode.h"
#include "ZandorRuntime/Core/ZDRSceneInternal.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Transactions/ZDRTransactionInternal.h"

#include <algorithm>
#include <memory>

constinit HBClass kZDRTransactionContextClass{.name = "ZDRTransaction"};

// Those who keep flushes out take the shared side, so several threads can do so at once.
constinit HBReadWriteLock kZDRTransactionFlushLock{"flush", HBLockPlace::Flush};
constinit HBMutex kZDRTransactionQueueMutex{"commands"};
// Explicit transactions of all threads, guarded by kZDRTransactionQueueMutex.
static constinit uint64_t openTransactionCount = 0;

// Guards the settings of transactions and what they wait for.
static constinit HBMutex stateMutex{"transactions"};

// Beginning and committing

static void begin(ZDRTransactionStack& stack, bool isImplicit, double duration)
{
    auto transaction = HBCreate<ZDRTransaction>();
    transaction->isImplicit = isImplicit;
    transaction->duration = duration;
    if (!isImplicit) {
        // The stack can't be empty here, as ZDRTransactionGetStack puts the implicit transaction
        // in first.
        ZDRTransaction* parent = stack.transactions.back();
        std::lock_guard lock(stateMutex);
        transaction->parent = parent;
        // Parent and child now hold each other. update() breaks the cycle when the child
        // completes.
        parent->children.set(transaction);
        // An implicit parent passes nothing on: its duration of 0 would otherwise replace the 0.25
        // seconds.
        if (!parent->isImplicit) {
            transaction->duration = parent->duration;
            transaction->disablesActions = parent->disablesActions;
            transaction->timingFunction = parent->timingFunction;
        }
    }
    stack.transactions.push_back(std::move(transaction));
}

void ZDRTransactionBegin()
{
    begin(ZDRTransactionGetStack(), false, 0.25);
    std::lock_guard lock(kZDRTransactionQueueMutex);
    openTransactionCount++;
}

// True when no thread has an explicit transaction open any more.
static bool commit(ZDRTransaction* transaction)
{
    transaction->isCommitted = true;
    std::lock_guard lock(kZDRTransactionQueueMutex);
    // Queued behind what the transaction has posted so far, so that a reader of the queue meets
    // the marker after those commands.
    ZDRCommand* marker = ZDRCommandQueueAppendNewCommand(ZDRCommandQueueGetSharedInstance());
    marker->transaction = transaction;
    marker->isCommitMarker = true;
    // Implicit transactions were not counted when they began, and counting one down here would
    // upset the number for all threads.
    if (!transaction->isImplicit)
        openTransactionCount--;
    return !openTransactionCount;
}

void ZDRTransactionCommit()
{
    // A reference of its own, since the transaction is used after the flush and is then taken off
    // the stack.
    HBRef<ZDRTransaction> transaction = ZDRTransactionGetCurrent();
    // The transaction stays current during its flush, so a commit from inside that flush ends up
    // here.
    if (transaction->isCommitted) {
        ZDRLogErr("ZDRTransactionCommit - transaction already committed");
        return;
    }
    if (commit(transaction))
        ZDRTransactionFlush(); // still with this transaction's settings as the current ones
    // The implicit transaction stays on the stack, because ZDRTransactionGetCurrent relies on
    // finding one.
    if (transaction->isImplicit)
        ZDRLogErr("unexpected transaction commit (missing being ?)");
    else
        std::erase(ZDRTransactionGetStack().transactions, transaction);
}

// The stack of a thread

static constinit thread_local ZDRTransactionStack* currentStack = nullptr;

// A transaction that stayed open would hold up the changes of all other threads for ever.
static void commitOpenTransactions(ZDRTransactionStack& stack)
{
    // A single entry is the implicit transaction, which nobody has to commit.
    if (stack.transactions.size() < 2)
        return;
    ZDRLogErr("a thread has ended with %d open transactions", stack.transactions.size() - 1);
    // Innermost first, as if the thread had committed them itself. The flush is left to the main
    // queue.
    for (; stack.transactions.size() > 1; stack.transactions.pop_back())
        commit(stack.transactions.back());
    ZDRTransactionFlushOnMainQueue();
}

namespace {

struct ThreadEnd {
    ~ThreadEnd()
    {
        // Takes over the stack but leaves currentStack set, so that the code below still finds it.
        // The stack is destroyed after currentStack has been cleared, so whatever its release
        // posts gets a new one.
        std::unique_ptr<ZDRTransactionStack> stack(currentStack);
        if (stack->observer)
            stack->observer->invalidate();
        commitOpenTransactions(*stack);
        currentStack = nullptr;
    }
};

} // namespace

ZDRTransactionStack& ZDRTransactionGetStack()
{
    if (!currentStack) {
        // What ends even later, such as the scenes in an application's globals, still posts: it
        // gets a stack that stays.
        static thread_local ThreadEnd end;
        currentStack = new ZDRTransactionStack;
        // Calls begin() directly, so the implicit transaction isn't counted as open and doesn't
        // hold up flushes.
        begin(*currentStack, true, 0);
    }
    return *currentStack;
}

ZDRTransaction* ZDRTransactionGetCurrent()
{
    return ZDRTransactionGetStack().transactions.back();
}

int64_t ZDRTransactionGetCurrentDepth()
{
    // The implicit transaction is left out: 0 outside explicit transactions, 2 inside two nested
    // ones.
    return int64_t(ZDRTransactionGetStack().transactions.size()) - 1;
}

// Settings

template <class T> static void set(T ZDRTransaction::*setting, std::type_identity_t<T> value)
{
    ZDRTransaction* transaction = ZDRTransactionGetCurrent();
    std::lock_guard lock(stateMutex);
    // Swapped, not assigned: the old value ends up in the parameter, which outlives the lock.
    // Releasing it, such as a completion block with all it holds, thus happens without stateMutex.
    std::swap(transaction->*setting, value);
}

double ZDRTransactionGetDuration()
{
    // Read without stateMutex, as only this thread changes it. While actions are disabled, this is
    // still the stored number.
    return ZDRTransactionGetCurrent()->duration;
}

void ZDRTransactionSetDuration(double seconds)
{
    set(&ZDRTransaction::duration, seconds);
}

ZDRTimingFunction* ZDRTransactionGetTimingFunction()
{
    return ZDRTransactionGetCurrent()->timingFunction;
}

void ZDRTransactionSetTimingFunction(ZDRTimingFunction* function)
{
    set(&ZDRTransaction::timingFunction, function);
}

bool ZDRTransactionGetDisableActions()
{
    return ZDRTransactionGetCurrent()->disablesActions;
}

void ZDRTransactionSetDisableActions(bool flag)
{
    set(&ZDRTransaction::disablesActions, flag);
}

HBCallable* ZDRTransactionGetCompletionBlock()
{
    return ZDRTransactionGetCurrent()->completionBlock;
}

void ZDRTransactionSetCompletionBlock(HBCallable* block)
{
    set(&ZDRTransaction::completionBlock, block);
}

HBObject* ZDRTransactionGetValue(const HBString* key)
{
    // Looks at the innermost transaction alone; values of those around it are neither inherited
    // nor searched.
    const HBDictionary* values = ZDRTransactionGetCurrent()->values;
    return values ? values->get(key) : nullptr;
}

void ZDRTransactionSetValue(HBString* key, HBObject* value)
{
    ZDRTransaction* transaction = ZDRTransactionGetCurrent();
    if (!transaction->values)
        transaction->values = HBMutableDictionaryCreate();
    transaction->values->set(key, value);
}

bool ZDRTransactionIsImmediate(const ZDRTransaction* transaction)
{
    return transaction->isImmediate;
}

void ZDRTransactionSetImmediateMode(bool flag)
{
    set(&ZDRTransaction::isImmediate, flag);
}

ZDRAppliedTransaction ZDRTransactionGetSettings(ZDRTransaction* transaction)
{
    // Taken in one go, so that another thread's setter can't change a setting halfway through.
    // With actions disabled, a duration of 0.25 comes out as 0.
    std::lock_guard lock(stateMutex);
    return {.transaction = transaction,
        .duration = transaction->disablesActions ? 0 : transaction->duration,
        .timingFunction = transaction->timingFunction};
}

// Posting

static void observeRunLoop(ZDRTransactionStack& stack)
{
    static constexpr int kAfterAllOthers = 2000000;
    // Where no observer can be had this stays null and is tried again with the next command.
    // ZDRTransactionAddCommand then asks the main queue for a flush.
    if (!stack.observer)
        stack.observer = HBRunLoopObserverCreate(kAfterAllOthers, ZDRTransactionFlush);
}

void ZDRTransactionAddCommand(ZDRTransaction* transaction, HBObject* context, HBObject* object,
    HBObject* coreObject, uint64_t commandID, HBObject* arguments, HBString* keyPath,
    bool canCollapse, ZDRCommandApplyFunction applyFunction)
{
    ZDRTransactionStack& stack = ZDRTransactionGetStack();
    observeRunLoop(stack);
    stack.hasPosted = true;
    // Otherwise a commit or the loop of this thread brings the flush. What a flush posts comes
    // after the commit that has begun it.
    bool needsFlush = !stack.observer && (transaction->isImplicit || transaction->isCommitted);
    // Put together before the mutex is taken, so that other threads wait no longer than it takes
    // to move it into the queue.
    ZDRCommand command{
        .object = object,
        .coreObject = coreObject ? coreObject : context,
        .commandID = commandID,
        .arguments = arguments,
        .keyPath = keyPath,
        .transaction = transaction,
        .applyFunction = applyFunction,
        .canCollapse = canCollapse,
    };
    {
        std::lock_guard lock(kZDRTransactionQueueMutex);
        *ZDRCommandQueueAppendNewCommand(ZDRCommandQueueGetSharedInstance()) = std::move(command);
    }
    if (needsFlush)
        ZDRTransactionFlushOnMainQueue();
}

// Keeping flushes out

void ZDRTransactionLock()
{
    // Only a thread's outermost call takes the lock. A nested one that took it again could wait
    // behind a flush which itself waits for this thread.
    if (!ZDRTransactionGetStack().lockCount++)
        kZDRTransactionFlushLock.lock_shared();
}

void ZDRTransactionUnlock()
{
    ZDRTransactionStack& stack = ZDRTransactionGetStack();
    // After two locks, the first unlock leaves the count at 1 and flushes stay out. One unlock too
    // many does nothing.
    if (stack.lockCount && !--stack.lockCount)
        kZDRTransactionFlushLock.unlock_shared();
}

bool ZDRTransactionIsLocked()
{
    return ZDRTransactionGetStack().lockCount;
}

ZDRTransactionLockScope::ZDRTransactionLockScope()
    : isTaken(!ZDRSceneIsLockedHere() && !ZDRSceneIsEndingHere())
{
    if (isTaken)
        ZDRTransactionLock();
}

ZDRTransactionLockScope::~ZDRTransactionLockScope()
{
    // Goes by what the constructor decided, as this thread may have locked or released a scene
    // since.
    if (isTaken)
        ZDRTransactionUnlock();
}

// Completion

static bool isComplete(const ZDRTransaction* transaction)
{
    // All three are needed: animations may still run after the flush, and a nested transaction may
    // outlast the one around it.
    return transaction->isFlushed && !transaction->pendingAnimationCount
        && transaction->children.empty();
}

static void call(const HBCallable* block)
{
    // A callable of another signature is passed over.
    if (auto function = HBCallableGet<void()>(block))
        (*function)();
}

// Changes what a transaction waits for. If that was the last, it completes, and perhaps those
// around it. The completion blocks are queued under the mutex so that the inner ones are called
// first.
template <class Change> static void update(HBRef<ZDRTransaction> transaction, Change&& change)
{
    std::vector<HBRef<ZDRTransaction>> completed; // what they keep is released without the mutex
    std::lock_guard lock(stateMutex);
    change(*transaction);
    // Climbs outwards. If B inside A was all that A waited for, B's last animation queues B's
    // block and takes B out of A's children; the next round finds A complete and queues its block
    // second.
    while (transaction && isComplete(transaction)) {
        if (transaction->completionBlock) {
            // Taken out of the transaction, so it is called no more than once, and later on the
            // main queue, where it may use transactions itself.
            HBMainQueueAsync(
                [block = std::exchange(transaction->completionBlock, nullptr)] { call(block); });
        }
        HBRef<ZDRTransaction> parent = std::exchange(transaction->parent, nullptr);
        if (parent)
            parent->children.remove(transaction);
        completed.push_back(std::exchange(transaction, std::move(parent)));
    }
}

void ZDRTransactionDidFlush(ZDRTransaction* transaction)
{
    // Without animations or open children, the transaction completes right here.
    update(transaction, [](ZDRTransaction& flushed) { flushed.isFlushed = true; });
}

void ZDRTransactionAddAnimationNode(ZDRAnimationNode* node)
{
    // Set while a command is being applied. Animations started at other times belong to no
    // transaction, and nothing waits for them.
    const ZDRAppliedTransaction* applied = ZDRTransactionGetStack().applied;
    if (!applied)
        return;
    ZDRAnimationNodeSetCompletionItem(node, applied->transaction);
    *ZDRAnimationNodeGetCompletionCallback(node) = ZDRTransactionAnimationDidComplete;
    std::lock_guard lock(stateMutex);
    // ZDRTransactionAnimationDidComplete takes this one off again through the completion item set
    // above.
    applied->transaction->pendingAnimationCount++;
}

void ZDRTransactionAnimationDidComplete(ZDRAnimationNode* node)
{
    // Holds the transaction before the node lets go of it. With the item cleared, a second call
    // for the same node finds none and can't count down twice, which would wrap the unsigned
    // count.
    auto transaction = HBCast<ZDRTransaction>(HBRef(ZDRAnimationNodeGetCompletionItem(node)));
    ZDRAnimationNodeSetCompletionItem(node, nullptr);
    *ZDRAnimationNodeGetCompletionCallback(node) = nullptr;
    if (transaction)
        update(transaction, [](ZDRTransaction& animated) { animated.pendingAnimationCount--; });
}
