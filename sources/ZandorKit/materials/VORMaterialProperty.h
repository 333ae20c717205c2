#pragma once

#include "ZandorKit/classes/VORAnimatable.h"

extern VORClass kVORMaterialPropertyClass;

// Which texture slot of its owner a property stands for. Those of a material come first.
enum VORMaterialPropertyType : int32_t {
    kVORMaterialPropertyGobo = 14,
    kVORMaterialPropertyBackground = 15,
    kVORMaterialPropertyCustom = 16,
};

// What a texture slot shows, and how.
struct VORMaterialProperty : VORAnimatable {
    static constexpr VORClass& kClass = kVORMaterialPropertyClass;

    static HBRef<VORMaterialProperty> materialPropertyWithParent(
        const HBRef<VORAnimatable>& parent, VORMaterialPropertyType type);
    void copyPropertiesFrom(const HBRef<VORMaterialProperty>& other);

protected:
    VORMaterialProperty();
};
