// What applications prepare, fetch and attach.

#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Engine/QuentaEngine/ZDRCommonProfileProgramTree.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRResourceManager.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgram.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgramObject.h"

// The context adds its own manager and renderer, and the caller holds a reference to the result.
HBRef<ZDRTexture> ZDREngineContextGetResidentImage(
    ZDREngineContext* context, ZDRImage* image, ZDRTextureSampler* sampler)
{
    return ZDRResourceManagerMakeImageResident(
        context->resourceManager, image, sampler, context->rendererContext);
}

HBRef<ZDRBufferObject> ZDREngineContextGetResidentMeshSource(
    ZDREngineContext* context, ZDRMeshSource* source)
{
    return ZDRResourceManagerMakeMeshSourceResident(
        context->resourceManager, source, context->rendererContext);
}

HBRef<ZDRBufferObject> ZDREngineContextGetResidentMeshElement(
    ZDREngineContext* context, ZDRMeshElement* element)
{
    return ZDRResourceManagerMakeMeshElementResident(
        context->resourceManager, element, context->rendererContext);
}

void ZDREngineContextAttachVRAMResourceToImage(
    ZDREngineContext* context, ZDRImage* image, ZDRTextureSampler* sampler, ZDRTexture* texture)
{
    ZDRResourceManagerMakeTextureResident(context->resourceManager, image, sampler, texture);
}

void ZDREngineContextAttachVRAMResourceToMaterialEffectProperty(ZDREngineContext* context,
    ZDRMaterial* material, int32_t property, ZDRTexture* texture, ZDRTextureSampler* sampler)
{
    ZDREffectCommonProfile* profile = ZDRMaterialGetCommonProfile(material);
    HBRef<ZDRImage> image = ZDREffectCommonProfileGetImage(profile, property);
    // An image made here carries the attachment mark. One without it belongs to the application
    // and may be shown elsewhere too, so it is replaced in this property and not given the
    // texture.
    if (!image || !HBIsTrue(ZDRImageGetAttribute(image, kZDRImageIsAttachment))) {
        image = ZDRImageCreate();
        ZDRImageSetAttribute(image, kZDRImageIsAttachment, kHBTrue);
        // First, so that whoever hears of the new image finds its texture.
        ZDREngineContextAttachVRAMResourceToImage(context, image, sampler, texture);
        ZDREffectCommonProfileSetImage(profile, property, image);
        return;
    }
    // The property already has its marked image, so only the texture behind it changes. A second
    // call with another texture makes no new image and sets nothing on the profile.
    ZDREngineContextAttachVRAMResourceToImage(context, image, sampler, texture);
}

void ZDREngineContextDetachVRAMResourceFromMaterialEffectProperty(
    ZDREngineContext*, ZDRMaterial* material, int32_t property)
{
    // Only the property lets go of its image. The resource manager isn't told, which is why the
    // context goes unused.
    ZDREffectCommonProfileSetImage(ZDRMaterialGetCommonProfile(material), property, nullptr);
}

void ZDREngineContextAttachVRAMResourceToMeshSource(
    ZDREngineContext* context, ZDRMeshSource* source, ZDRBufferObject* buffer)
{
    // The buffer among the arguments selects the other overload: the application's buffer is
    // handed in, where ZDREngineContextGetResidentMeshSource asks the manager for one.
    ZDRResourceManagerMakeMeshSourceResident(
        context->resourceManager, source, buffer, context->rendererContext);
}

void ZDREngineContextAttachVRAMResourceToMeshElement(
    ZDREngineContext* context, ZDRMeshElement* element, ZDRBufferObject* buffer)
{
    // As with mesh sources, the extra argument hands in a buffer and doesn't ask for one.
    ZDRResourceManagerMakeMeshElementResident(
        context->resourceManager, element, buffer, context->rendererContext);
}

// The program is not linked again: the application may have deleted its shaders, without which GL
// can't.
void ZDREngineContextAttachShaderToMaterial(
    ZDREngineContext* context, ZDRMaterial* material, ZDRVRAMResource* programObject)
{
    // Any other kind of resource is ignored, and the material keeps the program it has.
    auto object = HBCast<ZDRFXGLSLProgramObject>(programObject);
    if (!object)
        return;
    // This program gets no shaders here. It gives the material something to refer to, and the
    // manager ties it to the application's program object. The indexes are assigned before either
    // of them sees it.
    auto program = ZDRFXGLSLProgramCreate();
    ZDRCommonProfileShaderAssignAttributesAndUniformsIndexes(program);
    ZDREffectCommonProfileSetAttachedProgram(ZDRMaterialGetCommonProfile(material), program);
    ZDRResourceManagerMakeProgramObjectResident(
        context->resourceManager, program, object, context->rendererContext);
}

void ZDREngineContextDetachShaderFromMaterialEffectProperty(
    ZDREngineContext*, ZDRMaterial* material)
{
    // This clears the link in the profile only; the program object attached earlier isn't deleted
    // here.
    ZDREffectCommonProfileSetAttachedProgram(ZDRMaterialGetCommonProfile(material), nullptr);
}
