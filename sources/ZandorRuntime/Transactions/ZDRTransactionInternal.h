#pragma once

#include "Host/Base/HBLock.h"
#include "Host/Base/HBRunLoop.h"
#include "ZandorRuntime/Animation/ZDRTimingFunction.h"
#include "ZandorRuntime/Transactions/ZDRCommandQueue.h"

// What transactions and the flush share.

// The transaction whose command is being applied, with its settings at that moment.
struct ZDRAppliedTransaction {
    ZDRTransaction* transaction;
    double duration;                         // 0 when its actions are disabled
    HBRef<ZDRTimingFunction> timingFunction; // null: the default one
    const ZDRCommand* command = nullptr;
};

// What a thread has under way.
struct ZDRTransactionStack {
    std::vector<HBRef<ZDRTransaction>> transactions; // the implicit one, then the open ones
    HBRef<HBRunLoopObserver> observer;               // null on a thread without a loop
    int32_t lockCount = 0;                           // of the flush lock; a flush counts, too
    bool isFlushing = false;
    bool hasPosted = false; // since the flush has begun its last pass
    const ZDRAppliedTransaction* applied = nullptr;
};
ZDRTransactionStack& ZDRTransactionGetStack();

// Read by those who draw a scene, written by a flush.
extern HBReadWriteLock kZDRTransactionFlushLock;

// Guards the shared command queue and the number of open explicit transactions.
extern HBMutex kZDRTransactionQueueMutex;

ZDRAppliedTransaction ZDRTransactionGetSettings(ZDRTransaction* transaction);
// The commands before its commit marker have been applied.
void ZDRTransactionDidFlush(ZDRTransaction* transaction);
void ZDRTransactionFlushOnMainQueue();
