/*
 * Stores commands in order in blocks of 100 that stay where they are, so appending doesn't move
 * earlier commands. Blocks left over from a flush are used again before new ones are allocated.
 * Nothing here takes the mutex; callers of the shared queue must hold it.
 */
#include "ZandorRuntime/Transactions/ZDRCommandQueue.h"

#include "ZandorRuntime/Transactions/ZDRTransactionInternal.h"

#include <cassert>
#include <iterator>

constinit HBClass kZDRCommandQueueContextClass{.name = "ZDRCommandQueue"};

HBRef<ZDRCommandQueue> ZDRCommandQueueCreate()
{
    return HBCreate<ZDRCommandQueue>();
}

ZDRCommandQueue* ZDRCommandQueueGetSharedInstance()
{
    assert(kZDRTransactionQueueMutex.isHeld());
    static ZDRCommandQueue* queue = ZDRCommandQueueCreate().leak();
    return queue;
}

static std::unique_ptr<ZDRCommandQueue::Block> takeBlock(ZDRCommandQueue* queue)
{
    if (queue->spareBlocks.empty())
        return std::make_unique<ZDRCommandQueue::Block>();
    auto block = std::move(queue->spareBlocks.back());
    queue->spareBlocks.pop_back();
    return block;
}

ZDRCommand* ZDRCommandQueueAppendNewCommand(ZDRCommandQueue* queue)
{
    auto& blocks = queue->blocks;
    // Only the last block is tried for room. Blocks before it may hold fewer than 100 after a
    // give-back, so readers must go by each count.
    if (blocks.empty() || blocks.back()->count == std::size(blocks.back()->commands))
        blocks.push_back(takeBlock(queue));
    ZDRCommandQueue::Block& last = *blocks.back();
    return &last.commands[last.count++];
}

const ZDRCommand* ZDRCommandQueueGetFirstCommand(const ZDRCommandQueue* queue)
{
    return queue->blocks.empty() ? nullptr : &queue->blocks.front()->commands[0];
}

void ZDRCommandQueueGiveBack(
    ZDRCommandQueue* queue, size_t block, uint32_t command, ZDRCommandQueue* destination)
{
    auto returned = ZDRCommandQueueCreate();
    ZDRCommandQueue::Block& split = *queue->blocks[block];
    // With blocks of 100, 100 and 50, block 1 and command 30, the last 70 of the second block come
    // first, then the 50, then what the destination held. Moved slots are reset so that they keep
    // no references.
    for (uint32_t i = command; i < split.count; i++)
        *ZDRCommandQueueAppendNewCommand(returned) = std::exchange(split.commands[i], {});
    split.count = command;

    auto append = [&](auto begin, auto end) {
        returned->blocks.insert(
            returned->blocks.end(), std::move_iterator(begin), std::move_iterator(end));
    };
    append(queue->blocks.begin() + block + 1, queue->blocks.end());
    append(destination->blocks.begin(), destination->blocks.end());
    queue->blocks.resize(block + 1);
    destination->blocks = std::move(returned->blocks);
}
