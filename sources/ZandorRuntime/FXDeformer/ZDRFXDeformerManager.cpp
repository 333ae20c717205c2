/*
 * Runs chains of deformers over the meshes of nodes, once for each call of the manager's apply.
 * The manager maps nodes to stacks, reads the clock once and passes that time to the stacks whose
 * nodes belong to its scene. A stack links its elements when it is first applied: the output mesh
 * of one is the input of the next, and the last output becomes the mesh of the geometry. Inserting
 * or removing a deformer only clears isBuilt, so the linking waits for the next apply.
 */
#include "ZandorRuntime/FXDeformer/ZDRFXDeformerManager.h"

#include "Host/Base/HBClock.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"

constinit HBClass kZDRFXDeformerContextClass{.name = "ZDRFXDeformer"};
constinit HBClass kZDRFXDeformerManagerContextClass{
    .name = "ZDRFXDeformerManager", .create = HBCreateInstance<ZDRFXDeformerManager>};

// Stacks

void ZDRFXDeformerStackAppendDeformer(ZDRFXDeformerStack* stack, ZDRFXDeformer* deformer)
{
    ZDRFXDeformerStackInsertDeformer(stack, int64_t(stack->elements.size()), deformer);
}

void ZDRFXDeformerStackInsertDeformer(
    ZDRFXDeformerStack* stack, int64_t index, ZDRFXDeformer* deformer)
{
    ZDRFXDeformerStack::Element element{deformer, false, nullptr, nullptr};
    // The index must lie between 0 and the number of elements; that number itself appends.
    stack->elements.insert(stack->elements.begin() + index, std::move(element));
    stack->isBuilt = false;
}

void ZDRFXDeformerStackRemoveDeformerAtIndex(ZDRFXDeformerStack* stack, int64_t index)
{
    stack->elements.erase(stack->elements.begin() + index);
    stack->isBuilt = false;
}

static HBRef<ZDRMesh> createOutput(ZDRMesh* input, uint32_t channels)
{
    // Input and output are then one mesh, which the apply step recognizes by comparing the two.
    if (!channels)
        return input;
    auto output = ZDRMeshCreateCopy(input);
    for (auto [channel, semantic] : {std::pair(ZDRFXDeformer::Positions, kZDRMeshSemanticVertex),
             std::pair(ZDRFXDeformer::Normals, kZDRMeshSemanticNormal)}) {
        // Only the channels in the mask get sources of their own. With a mask of 1, positions are
        // copied and normals stay shared.
        for (int64_t i = 0;
             channels & channel && i < ZDRMeshGetSourcesCountForSemantic(input, semantic); i++) {
            auto source = ZDRMeshGetSourceWithSemanticAtIndex(input, semantic, i);
            auto writable = ZDRMeshSourceCreateMutableCopy(source);
            ZDRMeshSetSourceWithInputSet(output, writable, i);
        }
    }
    return output;
}

// Begins with the mesh that the geometry shows now.
static void build(ZDRFXDeformerStack* stack, ZDRNode* node)
{
    stack->isBuilt = true;
    ZDRGeometry* geometry = ZDRNodeGetGeometry(node);
    HBRef<ZDRMesh> current = geometry ? ZDRGeometryGetMesh(geometry) : nullptr;
    for (auto& element : stack->elements) {
        element.input = current;
        if (current)
            current = createOutput(current, element.deformer->channelMask());
        element.output = current;
    }
    if (geometry)
        ZDRGeometrySetMesh(geometry, current);
}

void ZDRFXDeformerStackApply(ZDRFXDeformerStack* stack, ZDRNode* node, double time)
{
    if (!stack->isBuilt)
        build(stack, node);
    bool hasChanged = false;
    for (auto& element : stack->elements) {
        // The exchange returns the old flag, so setup() runs once per element, after build() has
        // given it its meshes. Linking the stack again doesn't repeat it.
        if (!std::exchange(element.isSetUp, true))
            element.deformer->setup(element.input, element.output, node);
        // Once one deformer has run, the input of those after it is stale. If only the second of
        // three is out of date, the first is skipped and the other two run.
        if (!hasChanged && element.deformer->isUpToDate())
            continue;
        element.deformer->eval(element.input, element.output, node, time);
        // Volumes computed from the old vertices no longer fit. A deformer that passes its input
        // on has changed none.
        if (element.output && element.output != element.input)
            ZDRMeshResetBoundingVolumes(element.output);
        hasChanged = true;
    }
}

// The manager

HBRef<ZDRFXDeformerManager> ZDRFXDeformerManagerCreate()
{
    return HBCreate<ZDRFXDeformerManager>();
}

void ZDRFXDeformerManagerAddDeformer(
    ZDRFXDeformerManager* manager, ZDRFXDeformer* deformer, ZDRNode* node)
{
    ZDRFXDeformerStackAppendDeformer(&manager->stacks[HBRef(node)], deformer);
}

void ZDRFXDeformerManagerApply(ZDRFXDeformerManager* manager)
{
    manager->currentSystemTime = HBClockNow();
    for (auto [node, stack] : manager->stacks) {
        if (ZDRGetSceneID(node) == manager->sceneID) // another one's lock is not held
            ZDRFXDeformerStackApply(&stack, node, manager->currentSystemTime);
    }
}

double ZDRFXDeformerManagerGetCurrentSystemTime(const ZDRFXDeformerManager* manager)
{
    return manager->currentSystemTime;
}

ZDRFXDeformerManager* ZDRSceneGetFXDeformerManager(ZDRScene* scene)
{
    if (!scene->deformerManager) {
        scene->deformerManager = ZDRFXDeformerManagerCreate();
        // Apply compares the scene of each node with this ID, which is 0 in a new manager.
        scene->deformerManager->sceneID = ZDRGetSceneID(scene);
    }
    return scene->deformerManager;
}

void ZDRSceneSetFXDeformerManager(ZDRScene* scene, ZDRFXDeformerManager* manager)
{
    scene->deformerManager = manager;
}
