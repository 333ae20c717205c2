/*
 * Gives tests a renderer context to draw with, and short ways to make meshes and programs for it.
 * A GPU wraps a GL context in a renderer context and installs that in the manager the registry
 * hands out for the GL context; its helpers make a program, image or mesh resident in that manager
 * and bind it. The programs pass positions through, so one pixel read back tells what the fragment
 * shader wrote.
 */
#pragma once

#include "GLPicture.h"
#include "GLProfiles.h"
#include "ZandorRuntime/Core/MeshFixtures.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRResourceManager.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRResourceManagerRegistry.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgram.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgramObject.h"

// One renderer context with its share of a resource manager. The GL context is locked by whoever
// draws.
struct GPU {
    HBRef<HGLContext> glContext;
    HBRef<ZDRRendererContext> context;
    HBRef<ZDRResourceManager> manager;

    // A context given as shared lets the new one see the same GL objects.
    explicit GPU(int32_t profile, HGLContext* shared = nullptr)
        : GPU(HGLContextCreate(HGLPixelFormatChoose(profile, 24, 8, 0).get(), shared))
    {
    }
    explicit GPU(const HBRef<HGLContext>& glContext)
        : glContext(glContext)
        , context(ZDRRendererContextCreateWithGLContext(glContext))
        , manager(ZDRResourceManagerRegistryGetResourceManagerForContext(glContext, true))
    {
        ZDRResourceManagerInstallRendererContext(manager, context);
    }
    // The body runs before the members let go of their references, so manager and context are both
    // alive here.
    ~GPU() { ZDRResourceManagerUninstallRendererContext(manager, context); }
    // A copy would uninstall the same renderer context a second time.
    GPU(const GPU&) = delete;
    GPU& operator=(const GPU&) = delete;

    void draw(const HBRef<ZDRMesh>& mesh) const
    {
        ZDRRendererContextBindReset(context, manager);
        ZDRRendererContextBindMesh(context, manager, mesh);
        for (int64_t i = 0; i < ZDRMeshGetElementsCount(mesh); i++) {
            ZDRMeshElement* element = ZDRMeshGetElementAtIndex(mesh, i);
            ZDRRendererContextBindMeshElement(context, manager, element);
            ZDRRendererContextRenderResidentMeshElement(context, element);
        }
    }

    // Asks the context which object is bound instead of returning the one just made resident, so
    // callers look up uniforms in the object that draws.
    ZDRFXGLSLProgramObject* use(const HBRef<ZDRFXProgram>& program) const
    {
        auto object = HBCast<ZDRFXGLSLProgramObject>(
            ZDRResourceManagerMakeProgramResident(manager, program, context));
        ZDRRendererContextBindProgramObject(context, object);
        return ZDRRendererContextBindedProgramObject(context);
    }

    // Returns null and binds nothing if the image can't be made resident.
    HBRef<ZDRTexture> bind(const HBRef<ZDRImage>& image, int32_t unit = 0,
        ZDRTextureSampler* sampler = ZDRTextureSamplerNearest()) const
    {
        auto texture = ZDRResourceManagerMakeImageResident(manager, image, sampler, context);
        if (texture)
            ZDRRendererContextBindTexture(context, texture, sampler, nullptr, unit);
        return texture;
    }
};

// A triangle that covers the whole target, with more vertex data.
inline HBRef<ZDRMesh> makeCover(std::vector<HBRef<ZDRMeshSource>> more = {})
{
    // The long edge runs along x + y = 2 and just touches the corner (1, 1), so the whole square
    // from -1 to 1 lies inside.
    more.insert(
        more.begin(), makeSource(kZDRMeshSemanticVertex, 3, {-1, -1, 0, 3, -1, 0, -1, 3, 0}));
    return makeMesh(more, {makeElement(kZDRMeshElementTriangles, {0, 1, 2})});
}

// Passes positions on as they are.
inline HBRef<ZDRFXGLSLProgram> makeProgram(const std::string& fragmentText,
    const std::string& declarations = "", const std::string& copies = "")
{
    // The declarations go in front of main and the copies into its body, which lets a test hand an
    // attribute on as a varying.
    auto vertexText = "attribute vec4 a_position;\n" + declarations
        + "void main() { gl_Position = a_position; " + copies + " }\n";
    return ZDRFXGLSLProgramCreateWithSources(
        HBStringCreate(vertexText).get(), HBStringCreate(fragmentText).get());
}

// The colour is GLSL text for a vec4, such as "vec4(1.)" for white.
inline HBRef<ZDRFXGLSLProgram> makePlainProgram(const std::string& color)
{
    return makeProgram("void main() { gl_FragColor = " + color + "; }\n");
}

using Pixel = std::array<int, 4>;

// Needs a current GL context. The bytes start at zero, so a read that fails gives {0, 0, 0, 0}.
inline Pixel readPixel(int32_t x, int32_t y)
{
    uint8_t bytes[4] = {};
    glReadPixels(x, y, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, bytes);
    return {bytes[0], bytes[1], bytes[2], bytes[3]};
}
