#pragma once

#include "ZandorKit/context/VORLayer.h"
#include "ZandorKit/context/VORRendererOwnerInternal.h"
#include "ZandorRuntime/Math/ZDRMatrix4x4.h"
#include "ZandorRuntime/Model/ZDRModelTarget.h"

struct VORLayerAnimation;

struct VORLayerReserved : VORRendererOwnerReserved {
    static VORLayerReserved& of(VORLayer* layer) { return layer->state<VORLayerReserved>(); }

    using Animations = std::vector<std::shared_ptr<VORLayerAnimation>>;

    // Guarded by fieldsMutex, like those of the base.
    HGRect bounds;
    Animations animations;
    std::atomic<double> contentsScale = 1;
    std::atomic<double> beginTime = 0, timeOffset = 0;

    VORRendererFrame draw(HGLContext* context) override;
    VORRendererFrame drawWith(VORRendererReserved& other, const ZDRVector2& size) override;
};

// The scene as the animations of a layer have it, for as long as this is there. With the scene
// locked.
class VORLayerPose {
public:
    VORLayerPose(VORLayerReserved& layer, const ZDRScene* scene, double time);
    ~VORLayerPose();
    VORLayerPose(const VORLayerPose&) = delete;
    VORLayerPose& operator=(const VORLayerPose&) = delete;

    bool moves = false; // the next frame has another one

private:
    bool show(const VORLayerAnimation& animation, double time);

    struct Value {
        HBRef<ZDRModelTarget> target;
        alignas(ZDRMatrix4x4) uint8_t bytes[sizeof(ZDRMatrix4x4)];
    };
    std::vector<Value> replaced; // what the scene has otherwise
};
