#pragma once

#include "Host/Base/HBObject.h"

struct ZDRAnimationNode;
struct ZDRTimingFunction;

// What animations and constraints ask of transactions, which define it.

double ZDRTransactionGetAtomicTime(); // of the last flush, on any thread
// When an animation starts that is added now. Those of one flush start together.
double ZDRTransactionGetAnimationStartTime();
// Of the transaction that this thread is applying: 0 and null outside a flush.
double ZDRTransactionGetCurrentlyCommittedDuration();
HBRef<ZDRTimingFunction> ZDRTransactionGetCurrentlyCommittedTimingFunction();
// Makes the transaction that is being applied wait for the node's end.
void ZDRTransactionAddAnimationNode(ZDRAnimationNode* node);
void ZDRTransactionAnimationDidComplete(ZDRAnimationNode* node);
