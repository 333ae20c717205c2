#pragma once

#include "ZandorKit/classes/VOREntity.h"

struct VORGeometry;
struct ZDRMorph;

extern VORClass kVORMorpherClass;

enum class VORMorpherCalculationMode : int32_t {
    Normalized, // the node's own shape weighs what the targets leave: 1 is a whole one
    Additive,   // the targets are added to it
};

// Blends the shape of the nodes that carry it with other shapes. These have the same vertices.
// Weights animate like other properties, also by the key path "weights[2]".
struct VORMorpher : VOREntity {
    static constexpr VORClass& kClass = kVORMorpherClass;

    static HBRef<VORMorpher> morpher();
    static HBRef<VORMorpher> morpherWithMorphRef(ZDRMorph* morph); // the one that stands for it
    HBRef<ZDRMorph> morphRef() const;
    HBRef<VORMorpher> presentationMorpher() const;
    HBRef<VORMorpher> copy() const { return VORCopy(this); }

    HBArrayOf<VORGeometry> targets() const;
    void setTargets(const HBArrayOf<VORGeometry>& targets);
    double weightForTargetAtIndex(int64_t index) const; // 0 outside
    void setWeightForTargetAtIndex(double weight, int64_t index);
    VORMorpherCalculationMode calculationMode() const;
    void setCalculationMode(VORMorpherCalculationMode mode);
    bool usesNormalizedWeights() const;
    void setUsesNormalizedWeights(bool uses);

    HBRef<HBString> description() const override;

protected:
    VORMorpher();
    HBRef<VORObject> createCopy() const override;
    void copyTo(VORAnimatable* copy) const override;
    void syncPeerModel() override;
};
