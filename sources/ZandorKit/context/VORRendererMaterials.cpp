/*
 * Connects the renderer with textures the application supplies for material properties, and hands
 * out the GLSL program the engine uses for a node and material. Attach and detach notifications
 * both arrive in one handler, which passes them to the engine context as textures of a material's
 * property. Textures that were announced before the renderer had a GL context are attached by a
 * walk over the known attachments. The program query takes the renderer's mutex, then the scene
 * lock, and copies the shader sources into a new program object.
 */
#include "Host/Base/HBNotificationCenter.h"
#include "ZandorKit/context/VORRendererInternal.h"
#include "ZandorKit/materials/VORMaterial.h"
#include "ZandorKit/materials/VORMaterialAttachment.h"
#include "ZandorKit/materials/VORMaterialProperty.h"
#include "ZandorKit/materials/VORProgram.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgram.h"
#include "ZandorRuntime/FX/ZDRFXShader.h"

// Textures of the application
//
// They are announced within flushes. Only leaf locks may be taken then.

static HBRef<ZDRMaterial> materialOf(const VORMaterialProperty* property)
{
    // A property needs a parent whose core object is a material. Otherwise the result is null, and
    // attaching or detaching does nothing.
    auto parent = property->parent();
    return parent ? HBCast<ZDRMaterial>(parent->coreObject()) : nullptr;
}

void VORRendererReserved::attachTexture(
    const VORMaterialProperty* property, const HGLContext* context, ZDRTexture* texture)
{
    // GL names mean something only among contexts that share objects, so a texture from an
    // unrelated context is passed over.
    auto material = materialOf(property);
    if (material && texture && HGLContextsShareObjects(context, renderer.context().get()))
        ZDREngineContextAttachVRAMResourceToMaterialEffectProperty(
            engineContext().get(), material, int32_t(property->propertyType()), texture, nullptr);
}

void VORRendererReserved::detachTexture(
    const VORMaterialProperty* property, const HGLContext* context)
{
    auto material = materialOf(property);
    // Without a context the texture is detached whatever context it came from; with one, only if
    // that context shares objects with the renderer's.
    if (material && (!context || HGLContextsShareObjects(context, renderer.context().get())))
        ZDREngineContextDetachVRAMResourceFromMaterialEffectProperty(
            engineContext().get(), material, int32_t(property->propertyType()));
}

static void hearOfTexture(
    HBNotificationCenter*, HBObject* observer, HBString*, const void* object, HBObject*)
{
    auto& own = VORRendererReserved::of(static_cast<VORRenderer*>(observer));
    auto information = static_cast<const HBDictionary*>(object);
    auto property = information->get<VORMaterialProperty>(VORMaterialPropertyKey);
    auto context = information->get<HGLContext>(VORContextKey);
    // One handler serves both notifications: a texture in the dictionary means attach, and its
    // absence means detach.
    if (auto texture = information->get<ZDRTexture>(VORTextureKey))
        own.attachTexture(property, context, texture);
    else
        own.detachTexture(property, context);
}

void VORRendererReserved::observeTextures()
{
    // The dictionary itself travels as the notification's object and differs each time, so no
    // particular object is named here.
    HBNotificationAddObserver(&renderer, hearOfTexture, VORAttachTextureNotification, nullptr);
    HBNotificationAddObserver(&renderer, hearOfTexture, VORDetachTextureNotification, nullptr);
}

// Those that were announced before there was a GL context to show them in.
void VORRendererReserved::attachKnownTextures()
{
    for (const auto& property : VORMaterialPropertiesWithAttachments()) {
        auto attachment = property->attachment();
        auto texture = VORTextureForAttachment(attachment);
        auto context = attachment ? attachment->context.get() : nullptr;
        auto material = materialOf(property);
        // The scene is locked anew for each material and let go at the end of each pass, so the
        // locks of two scenes are not held together here.
        ZDREntityLockScene lock(material);
        attachTexture(property, context, texture);
    }
}

// Programs

HBRef<VORProgram> VORRenderer::programWithNode(
    const HBRef<VORNode>& node, const HBRef<VORMaterial>& material)
{
    auto& own = state<VORRendererReserved>();
    HBObjectLock lock(this, own.mutex);
    auto context = own.engineContext();
    auto core = node ? node->nodeRef() : nullptr;
    ZDREntityLockScene sceneLock(core);
    ZDRGeometry* geometry = core ? ZDRNodeGetGeometry(core) : nullptr;
    ZDRMesh* mesh = geometry ? ZDRGeometryGetMesh(geometry) : nullptr;
    if (!this->context() || !mesh || !material)
        return nullptr;
    auto shown = material->materialRef();
    // A negative index means that the material isn't one of the geometry's own. The program is
    // then evaluated without bind info.
    int64_t index = ZDRGeometryGetIndexOfMaterial(geometry, shown);
    auto program = HBCast<ZDRFXGLSLProgram>(ZDREngineContextEvaluateProgram(context, core, mesh,
        shown, ZDRMaterialGetCommonProfile(shown),
        index >= 0 ? ZDRGeometryGetBindInfoAtIndex(geometry, index) : nullptr,
        ZDREngineContextGetLights(context)));
    if (!program)
        return nullptr;
    auto result = VORProgram::program();
    // Gives null for a stage without a shader, and the setter is then called with null.
    auto sourceOf = [&](ZDRFXShaderStage stage) {
        ZDRFXShader* shader = ZDRFXGLSLProgramGetShader(program, stage);
        return shader ? ZDRFXShaderGetSource(shader) : nullptr;
    };
    result->setVertexShader(sourceOf(kZDRFXShaderStageVertex));
    result->setFragmentShader(sourceOf(kZDRFXShaderStageFragment));
    return result;
}
