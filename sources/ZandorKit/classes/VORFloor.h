#pragma once

#include "ZandorKit/classes/VORGeometry.h"

struct ZDRFloor;

extern VORClass kVORFloorClass;

// An endless ground that can reflect the scene, but not its background. The node decides where it
// lies. A picture covers 100 units and repeats; its contentsTransform makes smaller tiles.
struct VORFloor : VORGeometry {
    static constexpr VORClass& kClass = kVORFloorClass;

    static HBRef<VORFloor> floor();
    HBRef<ZDRFloor> floorRef() const;
    HBRef<VORFloor> copy() const { return VORCopy(this); } // with the material of a new floor

    double reflectivity() const; // 0: no reflection
    void setReflectivity(double reflectivity);
    // Distances from the floor between which the reflection fades. An end of 0: it doesn't.
    double reflectionFalloffStart() const;
    void setReflectionFalloffStart(double distance);
    double reflectionFalloffEnd() const;
    void setReflectionFalloffEnd(double distance);
    double reflectionBlur() const; // only kept: reflections are sharp
    void setReflectionBlur(double blur);
    double reflectionJittering() const; // by a normal map
    void setReflectionJittering(double jittering);

    // Older names.
    double reflectionFallOffStart() const { return reflectionFalloffStart(); }
    void setReflectionFallOffStart(double distance) { setReflectionFalloffStart(distance); }
    double reflectionFallOffEnd() const { return reflectionFalloffEnd(); }
    void setReflectionFallOffEnd(double distance) { setReflectionFalloffEnd(distance); }

protected:
    VORFloor();
    HBRef<VORObject> createCopy() const override;
    void copyTo(VORAnimatable* copy) const override;
};
