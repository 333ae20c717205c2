#pragma once

#include "ZandorRuntime/Animation/ZDRAnimationManager.h"
#include "ZandorRuntime/Math/ZDRMatrix4x4.h"

// What the files of the manager share.

// Room for a value of any base type.
struct ZDRValueBytes {
    alignas(ZDRMatrix4x4) uint8_t bytes[sizeof(ZDRMatrix4x4)];
};

// From what is below the node in its stack to what it makes of it in the last frame. False when it
// makes nothing.
bool ZDRAnimationNodeChangeValue(
    const ZDRAnimationNode* node, const ZDRModelTarget* target, ZDRValueBytes* value);

// In the order in which they were added: all in the manager's own scene, and in another one those
// of what is also there.
std::vector<HBRef<ZDRAnimationNode>> ZDRAnimationManagerCopyNodesInScene(
    const ZDRAnimationManager* manager, uint64_t sceneID);

// Has the node's events called after the frame.
void ZDRAnimationManagerQueueNode(
    ZDRAnimationManager* manager, ZDRAnimationNode* node, uint32_t pendingEvents);
void ZDRAnimationManagerCompleteNode(ZDRAnimationManager* manager, ZDRAnimationNode* node);

// Unless another one has taken the node's key.
void ZDRAnimationManagerForgetNode(ZDRAnimationManager* manager, ZDRAnimationNode* node);
// Out of its stack, with which the model value comes back.
void ZDRAnimationManagerTakeNodeOut(ZDRAnimationManager* manager, ZDRAnimationNode* node);

// A word of the class record.
void ZDRAnimationManagerFillLibraryForSerialization(
    HBObject* manager, ZDRLibrary* library, HBDictionary* options);
