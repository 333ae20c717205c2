#pragma once

#include "ZandorRuntime/FXDeformer/ZDRFXDeformer.h"

// Each evaluates its mesh again after one of its values has changed.

extern HBClass kZDRFXDeformerNoiseContextClass;
extern HBClass kZDRFXDeformerMorphContextClass;
extern HBClass kZDRFXDeformerSubdivideContextClass;

// Moves vertices by chance, by less than the amount along each axis. The same seed moves them in
// the same way.
struct ZDRFXDeformerNoise : ZDRFXDeformer {
    static constexpr HBClass& kClass = kZDRFXDeformerNoiseContextClass;
    uint32_t channelMask() const override { return Positions; }
    bool isEnabled() const override { return amount != 0; }
    bool isUpToDate() const override { return upToDate; }
    bool eval(ZDRMesh* input, ZDRMesh* output, ZDRNode* node, double time) override;

    double amount = 0;
    uint32_t seed = 0;
    bool upToDate = false;
};
HBRef<ZDRFXDeformerNoise> ZDRFXDeformerNoiseCreate();
double ZDRFXDeformerNoiseGetAmount(const ZDRFXDeformerNoise* deformer);
void ZDRFXDeformerNoiseSetAmount(ZDRFXDeformerNoise* deformer, double amount);
uint32_t ZDRFXDeformerNoiseGetSeed(const ZDRFXDeformerNoise* deformer);
void ZDRFXDeformerNoiseSetSeed(ZDRFXDeformerNoise* deformer, uint32_t seed);

// Goes towards another mesh. Where that has fewer vertices, its last one counts for the others.
struct ZDRFXDeformerMorph : ZDRFXDeformer {
    static constexpr HBClass& kClass = kZDRFXDeformerMorphContextClass;
    uint32_t channelMask() const override { return Positions | Normals; }
    bool isEnabled() const override { return amount != 0; }
    bool isUpToDate() const override { return upToDate; }
    bool eval(ZDRMesh* input, ZDRMesh* output, ZDRNode* node, double time) override;

    double amount = 0; // 1: all the way
    HBRef<ZDRMesh> target;
    bool upToDate = false;
};
HBRef<ZDRFXDeformerMorph> ZDRFXDeformerMorphCreate();
double ZDRFXDeformerMorphGetAmount(const ZDRFXDeformerMorph* deformer);
void ZDRFXDeformerMorphSetAmount(ZDRFXDeformerMorph* deformer, double amount);
ZDRMesh* ZDRFXDeformerMorphGetTarget(const ZDRFXDeformerMorph* deformer);
void ZDRFXDeformerMorphSetTarget(ZDRFXDeformerMorph* deformer, ZDRMesh* target);

// Makes four triangles of each one, as often as it says.
struct ZDRFXDeformerSubdivide : ZDRFXDeformer {
    static constexpr HBClass& kClass = kZDRFXDeformerSubdivideContextClass;
    uint32_t channelMask() const override { return Positions | Normals; }
    bool isEnabled() const override { return iteration != 0; }
    bool isUpToDate() const override { return upToDate; }
    bool eval(ZDRMesh* input, ZDRMesh* output, ZDRNode* node, double time) override;

    uint32_t iteration = 0;
    bool smooth = false; // on the surface that the normals describe
    bool upToDate = false;
};
HBRef<ZDRFXDeformerSubdivide> ZDRFXDeformerSubdivideCreate();
uint32_t ZDRFXDeformerSubdivideGetIteration(const ZDRFXDeformerSubdivide* deformer);
void ZDRFXDeformerSubdivideSetIteration(ZDRFXDeformerSubdivide* deformer, uint32_t iteration);
bool ZDRFXDeformerSubdivideGetSmooth(const ZDRFXDeformerSubdivide* deformer);
void ZDRFXDeformerSubdivideSetSmooth(ZDRFXDeformerSubdivide* deformer, bool smooth);
