#pragma once

#include "ZandorKit/classes/VORAnimatableInternal.h"
#include "ZandorKit/materials/VORMaterialProperty.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"

struct VORMaterialPropertyReserved : VORAnimatableReserved {
    VORMaterialPropertyType type = kVORMaterialPropertyCustom;
    HBRef<HBString> customName;
    HBWeak<VORAnimatable> parent;

    HBRef<HGColor> color;
    HBRef<HBObject> image;
    HBRef<ZDRImage> runtimeImage; // of a loaded slot, until someone asks for the object
    HBRef<VORMaterialAttachment> attachment;
    HBRef<VORLayer> layer;
    HBRef<VORProceduralContents> proceduralContents;
    HCTransform3D contentsTransform = kZDRMatrix4x4Identity;
    int64_t mappingChannel = -1;
    float intensity = 1;

    // The sampler. Each change of it sends a new one with all of these.
    int64_t minFilter = kZDRFilterModeLinear, magFilter = kZDRFilterModeLinear;
    int64_t mipFilter = kZDRFilterModeNone;
    int64_t wrapS = kZDRWrapModeClamp, wrapT = kZDRWrapModeClamp;
    int32_t wrapP = kZDRWrapModeRepeat; // only documents set another one
    HBRef<HGColor> borderColor = HGColorCreate(0, 0, 0);
    float anisotropy = -1;
};
