#pragma once

#include "ZandorRuntime/Transactions/ZDRTransaction.h"

#include <memory>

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

// Commands in the order in which they were posted.
struct ZDRCommandQueue : HBObject {
    static constexpr HBClass& kClass = kZDRCommandQueueContextClass;

    struct Block {
        ZDRCommand commands[100];
        uint32_t count = 0;
    };
    using Blocks = std::vector<std::unique_ptr<Block>>;
    Blocks blocks;      // none is empty
    Blocks spareBlocks; // of the last flush, empty, for the next commands
};

// The queue of all threads. Whoever uses it holds its mutex.
ZDRCommandQueue* ZDRCommandQueueGetSharedInstance();
HBRef<ZDRCommandQueue> ZDRCommandQueueCreate();

ZDRCommand* ZDRCommandQueueAppendNewCommand(ZDRCommandQueue* queue);
const ZDRCommand* ZDRCommandQueueGetFirstCommand(const ZDRCommandQueue* queue); // null when empty
// Moves the commands from this one on to the front of another queue.
void ZDRCommandQueueGiveBack(
    ZDRCommandQueue* queue, size_t block, uint32_t command, ZDRCommandQueue* destination);
