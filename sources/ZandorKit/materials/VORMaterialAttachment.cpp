/*
 * Wraps an existing GL texture name in an object that can be set as contents of a material.
 */
#include "ZandorKit/materials/VORMaterialAttachment.h"

constinit HBClass kVORMaterialAttachmentClass{
    .name = "VORMaterialAttachment", .create = HBCreateInstance<VORMaterialAttachment>};

HBString* const VORTextureOffsetXKey = "offsetX"_hb;
HBString* const VORTextureOffsetYKey = "offsetY"_hb;

HBRef<VORMaterialAttachment> VORTextureContentWithGLInfo(const HBRef<HGLContext>& context,
    uint32_t glID, uint32_t target, const ZDRVector2& size, const HBRef<HBDictionary>& options)
{
    // The context is kept weakly, so the attachment does not keep it alive. The options are
    // copied: later changes to the caller's dictionary have no effect here.
    auto attachment = HBCreate<VORMaterialAttachment>();
    attachment->glID = glID;
    attachment->target = target;
    attachment->context = context;
    attachment->size = size;
    attachment->options = options ? HBDictionaryCreateCopy(options) : nullptr;
    return attachment;
}
