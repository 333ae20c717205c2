#pragma once

#include "Host/Base/HBDictionary.h"
#include "Host/GL/HGLContext.h"
#include "ZandorRuntime/Math/ZDRVector2.h"

extern HBClass kVORMaterialAttachmentClass;

// Options: where the texture lies inside a larger one, in texture coordinates. They are only kept:
// which part is shown is up to the property's contentsTransform.
extern HBString* const VORTextureOffsetXKey;
extern HBString* const VORTextureOffsetYKey;

// A GL texture of the application, as contents of a material. It is shown by renderers whose GL
// context shares objects with the one given here. What is changed after it was set counts when it
// is set again.
//
// Its first row is the top of the picture. What GL has drawn, as VORRenderer::offscreenTextureID,
// has it below and is turned over by the property's contentsTransform:
// {{1, 0, 0, 0, 0, -1, 0, 0, 0, 0, 1, 0, 0, 1, 0, 1}}.
struct VORMaterialAttachment : HBObject {
    static constexpr HBClass& kClass = kVORMaterialAttachmentClass;

    uint32_t glID = 0;   // GL's name; 0: no texture
    uint32_t target = 0; // such as GL_TEXTURE_2D
    HBWeak<HGLContext> context;
    ZDRVector2 size; // in pixels
    HBRef<HBDictionary> options;
};

HBRef<VORMaterialAttachment> VORTextureContentWithGLInfo(const HBRef<HGLContext>& context,
    uint32_t glID, uint32_t target, const ZDRVector2& size,
    const HBRef<HBDictionary>& options = nullptr);
