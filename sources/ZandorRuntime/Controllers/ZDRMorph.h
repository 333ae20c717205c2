#pragma once

#include "ZandorRuntime/Controllers/ZDRMeshBending.h"
#include "ZandorRuntime/Core/ZDREntity.h"

struct ZDRGenericSource;
struct ZDRGeometry;
struct ZDRMesh;

extern HBClass kZDRMorphContextClass;

enum ZDRMorphCalculationMode : int32_t {
    kZDRMorphNormalized = 0, // the base shape weighs what the targets leave
    kZDRMorphAdditive = 1,   // it weighs 1
};

// The shapes between which morphers blend, with their weights. Several nodes may share it.
struct ZDRMorph : ZDREntity {
    static constexpr HBClass& kClass = kZDRMorphContextClass;

    int32_t calculationMode = kZDRMorphNormalized;
    HBRef<HBArray> targets; // of ZDRGeometry; null until there are any
    HBRef<ZDRGenericSource> weights;
    uint32_t changeCount = 1; // goes up with every change, also by animations
    bool morphNormals = false;
};

uint32_t ZDRMorphGetTypeID();
HBRef<ZDRMorph> ZDRMorphCreate();
HBRef<ZDRMorph> ZDRMorphCreateCopy(ZDRMorph* morph); // with weights of its own

int32_t ZDRMorphGetCalculationMode(const ZDRMorph* morph);
void ZDRMorphSetCalculationMode(ZDRMorph* morph, int32_t mode);
HBArray* ZDRMorphGetTargets(const ZDRMorph* morph);
void ZDRMorphSetTargets(ZDRMorph* morph, HBArray* targets); // weights stay at their places
bool ZDRMorphGetMorphNormals(const ZDRMorph* morph);
void ZDRMorphSetMorphNormals(ZDRMorph* morph, bool flag); // kept, and of no effect

// One float for each target. Null without targets.
ZDRGenericSource* ZDRMorphGetWeightsSource(ZDRMorph* morph);
void ZDRMorphSetWeightsSource(ZDRMorph* morph, ZDRGenericSource* source);
float ZDRMorphGetWeightAtIndex(const ZDRMorph* morph, int64_t index); // 0 outside
// As the application has set it, whatever an animation shows.
float ZDRMorphGetModelWeightAtIndex(const ZDRMorph* morph, int64_t index);
void ZDRMorphSetWeightAtIndex(ZDRMorph* morph, int64_t index, float weight);

// Asks the targets for their meshes, which they may have to build. True when one has changed since
// the list was filled.
using ZDRMorphShapes = std::vector<ZDRMeshState>;
bool ZDRMorphUpdateShapes(const ZDRMorph* morph, ZDRMorphShapes* shapes);
// Blends these into the positions and normals of the second mesh, which must be mutable floats.
// Shapes that have other vertices than the base are left out. Where the base says that its normals
// aren't to be blended they are made anew, and its vertices share them as the next function says.
void ZDRMorphUpdate(ZDRMorph* morph, const ZDRMorphShapes& shapes, ZDRMesh* base, ZDRMesh* morphed,
    const std::vector<uint32_t>& sharers = {});
// Once for each base: it takes longer than to blend. Empty where no normals are made.
std::vector<uint32_t> ZDRMorphFindSharedNormals(const ZDRMesh* base);
