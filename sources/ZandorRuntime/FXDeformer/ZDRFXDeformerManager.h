#pragma once

#include "Host/Base/HBTable.h"
#include "ZandorRuntime/FXDeformer/ZDRFXDeformer.h"

extern HBClass kZDRFXDeformerManagerContextClass;

// The deformers of one node, in the order in which they follow each other.
struct ZDRFXDeformerStack {
    struct Element {
        HBRef<ZDRFXDeformer> deformer;
        bool isSetUp = false;
        HBRef<ZDRMesh> input, output;
    };
    bool isBuilt = false; // the meshes between them are there
    std::vector<Element> elements;
};

void ZDRFXDeformerStackAppendDeformer(ZDRFXDeformerStack* stack, ZDRFXDeformer* deformer);
void ZDRFXDeformerStackInsertDeformer(
    ZDRFXDeformerStack* stack, int64_t index, ZDRFXDeformer* deformer);
void ZDRFXDeformerStackRemoveDeformerAtIndex(ZDRFXDeformerStack* stack, int64_t index);
// From the first one that is out of date on, all are evaluated.
void ZDRFXDeformerStackApply(ZDRFXDeformerStack* stack, ZDRNode* node, double time);

// The deformers of a scene. Under its lock.
struct ZDRFXDeformerManager : HBObject {
    static constexpr HBClass& kClass = kZDRFXDeformerManagerContextClass;

    uint64_t sceneID = 0;
    double currentSystemTime = 0; // seconds, of the last frame
    HBTable<HBRef<ZDRNode>, ZDRFXDeformerStack> stacks;
};

HBRef<ZDRFXDeformerManager> ZDRFXDeformerManagerCreate();
void ZDRFXDeformerManagerAddDeformer(
    ZDRFXDeformerManager* manager, ZDRFXDeformer* deformer, ZDRNode* node);
void ZDRFXDeformerManagerApply(ZDRFXDeformerManager* manager); // in each frame
double ZDRFXDeformerManagerGetCurrentSystemTime(const ZDRFXDeformerManager* manager);
