// What finished code calls and whose own subsystem is still to come. Whoever brings it removes its
// lines here.

#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRImageLoading.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Engine/FX/ZDRFXRenderPass.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXEffectPasses.h"
#include "ZandorRuntime/FX/ZDRShaderModifier.h"

#include <memory>

// Effects

// Without a reflection. The floor has a small square, which is stretched under what is in view.
HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateFloorPass(
    ZDRFXRenderGraph*, ZDRNode* node, uint32_t, ZDRFXRenderPass** mirrorPass)
{
    ZDRGeometry* floor = ZDRNodeGetFloor(node);
    if (!ZDREntityGetShaderModifiers(floor)) {
        ZDRVector3 up{0, 1, 0};
        ZDRSceneGetUpAxis(ZDRGetScene(node).get(), &up);
        HBString* yIsUp = R"(
            _geometry.position = vec4(_geometry.position.xy * 1e4, 0., 1.).xzyw;
            _geometry.normal = vec3(0., 1., 0.);
            for (int i = 0; i < kVORTexcoordCount; i++)
                _geometry.texcoords[i] = _geometry.position.xz * .01;)"_hb;
        HBString* zIsUp = R"(
            _geometry.position = vec4(_geometry.position.xy * vec2(1e4, -1e4), 0., 1.);
            _geometry.normal = vec3(0., 0., 1.);
            for (int i = 0; i < kVORTexcoordCount; i++)
                _geometry.texcoords[i] = _geometry.position.xy * .01;)"_hb;
        auto modifier = ZDRShaderModifierCreate(up.z ? zIsUp : yIsUp, kZDRShaderModifierGeometry);
        ZDREntitySetShaderModifiers(floor, HBArrayCreate({modifier}).get());
    }
    *mirrorPass = nullptr;
    return nullptr;
}
