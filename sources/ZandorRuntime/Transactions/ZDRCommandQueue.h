#pragma once

#include "ZandorRuntime/Transactions/ZDRTransaction.h"

extern HBClass kZDRCommandQueueContextClass;

// A posted change, or the mark that a transaction has been committed.
struct ZDRCommand {
    HBRef<HBObject> object;
    HBRef<HBObject> coreObject;
    uint64_t commandID = 0;
    HBRef<HBObject> arguments;
    HBRef<HBString> keyPath;
    HBRef<ZDRTransaction> transaction;
    ZDRCommandApplyFunction applyFunction = nullptr;
    bool canCollapse = false;
    bool isCommitMarker = false;
};

// Commands in the order in which they were posted, in blocks of 100.
struct ZDRCommandQueue : HBObject {
    static constexpr HBClass& kClass = kZDRCommandQueueContextClass;

    struct Block {
        std::unique_ptr<Block> next;
        uint32_t begin = 0, end = 0; // of the commands that are left
        ZDRCommand commands[100];
    };

    std::unique_ptr<Block> first;
    Block* last = nullptr;
};

// The queue of all threads. Whoever uses it holds its mutex.
ZDRCommandQueue* ZDRCommandQueueGetSharedInstance();
ZDRCommand* ZDRCommandQueueAppendNewCommand(ZDRCommandQueue* queue);
