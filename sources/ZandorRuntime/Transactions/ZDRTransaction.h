#pragma once

#include "Host/Base/HBBox.h"
#include "Host/Base/HBDictionary.h"
#include "Host/Base/HBTable.h"
#include "ZandorRuntime/Animation/ZDRTransactionAnimations.h"

extern HBClass kZDRTransactionContextClass;

// Makes a posted change in the runtime. The object is the public one that was given to the command.
// Called inside a flush, under the lock of the scene: it takes no lock of a GL context, view or
// renderer. The result is ignored.
using ZDRCommandApplyFunction = bool (*)(
    HBObject* object, uint64_t commandID, HBObject* arguments, HBString* keyPath, double duration);

// Changes that belong together, on one thread. They animate over the transaction's duration, and
// its completion block is called when all has come to rest. Under each thread's explicit
// transactions lies an implicit one, of duration 0, which takes the changes made outside them.
struct ZDRTransaction : HBObject {
    static constexpr HBClass& kClass = kZDRTransactionContextClass;

    bool isImplicit = false;
    std::atomic<bool> isCommitted = false;

    // Settings. Only the transaction's own thread changes them, while others may apply its
    // commands.
    HBRef<ZDRTimingFunction> timingFunction;
    double duration = 0;
    bool disablesActions = false;
    bool isImmediate = false;
    HBRef<HBMutableDictionary> values; // of the public layer

    // What it still waits for.
    bool isFlushed = false;
    uint32_t pendingAnimationCount = 0;
    HBTable<HBRef<ZDRTransaction>> children; // begun inside it and not complete yet
    HBRef<ZDRTransaction> parent;
    HBRef<HBCallable> completionBlock; // void(), until it is called
};

// The calling thread's innermost transaction, and the number of explicit ones.
ZDRTransaction* ZDRTransactionGetCurrent();
int64_t ZDRTransactionGetCurrentDepth();

// 0.25 seconds, or as the explicit transaction around it.
void ZDRTransactionBegin();
// Flushes, unless a thread has an explicit transaction open. Give scene locks back before: with
// one, the changes may have to wait for the main loop.
void ZDRTransactionCommit();
// Applies what has been posted, on all threads, in order, up to the first command of an open
// explicit transaction. Waits for frames that are being drawn. Does nothing inside a flush. Changes
// made outside explicit transactions are flushed by the thread's own loop, or else by the main one.
void ZDRTransactionFlush();

// Settings of the current transaction.
double ZDRTransactionGetDuration();
void ZDRTransactionSetDuration(double seconds);
ZDRTimingFunction* ZDRTransactionGetTimingFunction(); // null: the default one
void ZDRTransactionSetTimingFunction(ZDRTimingFunction* function);
bool ZDRTransactionGetDisableActions();
void ZDRTransactionSetDisableActions(bool flag); // changes don't animate
HBCallable* ZDRTransactionGetCompletionBlock();
// A void(), for the main queue. Only explicit transactions complete: begin one first.
void ZDRTransactionSetCompletionBlock(HBCallable* block);
HBObject* ZDRTransactionGetValue(const HBString* key);
void ZDRTransactionSetValue(HBString* key, HBObject* value);
bool ZDRTransactionIsImmediate(const ZDRTransaction* transaction);
void ZDRTransactionSetImmediateMode(bool flag); // whoever posts applies the change at once instead

// Posts a change. The scene of the core object, or without one of the context, is locked for it.
// With a key path, the arguments or the first of them are the new value of that property of the
// core object: a ZDRValue of its type. Where it animates, the function is not called. It gets the
// object, not the core object: who has no public one passes the node as both.
void ZDRTransactionAddCommand(ZDRTransaction* transaction, HBObject* context, HBObject* object,
    HBObject* coreObject, uint64_t commandID, HBObject* arguments, HBString* keyPath,
    bool canCollapse, ZDRCommandApplyFunction applyFunction);

// The runtime object that the object had when the command was posted that is being applied to it.
// Null while there is none.
HBObject* ZDRTransactionGetAppliedCoreObject(const HBObject* object);

// Keep flushes out while a frame is drawn. Who only reads or changes a scene needs no more than its
// lock. Counted for each thread.
void ZDRTransactionLock();
void ZDRTransactionUnlock();
bool ZDRTransactionIsLocked();

// The same for a scope. Does nothing on a thread that has locked a scene or takes one apart: it
// must not wait for a flush, which may want that scene.
class ZDRTransactionLockScope {
public:
    ZDRTransactionLockScope();
    ~ZDRTransactionLockScope();
    ZDRTransactionLockScope(const ZDRTransactionLockScope&) = delete;
    ZDRTransactionLockScope& operator=(const ZDRTransactionLockScope&) = delete;

private:
    const bool isTaken;
};
