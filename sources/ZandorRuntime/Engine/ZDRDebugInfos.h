#pragma once

#include "Host/GL/HGLContext.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgram.h"
#include "ZandorRuntime/Math/ZDRAABB.h"
#include "ZandorRuntime/Math/ZDRColor4.h"
#include "ZandorRuntime/Math/ZDRRect.h"
#include "ZandorRuntime/Math/ZDRSphere.h"

struct ZDREngineContext;

extern HBClass kZDRDebugInfosContextClass;

// Coloured lines over a picture: boxes, spheres and axes of nodes. What is collected while a tree
// is drawn is drawn at its end. Only for the thread that draws, with the engine's GL context
// locked.
struct ZDRDebugInfos : HBObject {
    static constexpr HBClass& kClass = kZDRDebugInfosContextClass;

    struct Vertex {
        float x, y, z;
        uint8_t r, g, b, a;
    };
    struct Lines {
        std::vector<Vertex> vertices;
        std::vector<uint16_t> indexes; // two for each line
        uint32_t vertexArray = 0, vertexBuffer = 0, indexBuffer = 0;
    };

    ZDREngineContext* engineContext = nullptr; // not retained
    HBWeak<HGLContext> glContext;              // that of the vertex arrays
    HBRef<ZDRFXGLSLProgram> program;
    Lines lists[2]; // in world space, and on the screen from -1 to 1
};

uint32_t ZDRDebugInfosGetTypeID();
HBRef<ZDRDebugInfos> ZDRDebugInfosCreate(ZDREngineContext* context);

// The transform may be null.
void ZDRDebugInfosDrawBox(ZDRDebugInfos* infos, const ZDRAABB& box, const ZDRMatrix4x4* transform,
    const ZDRColor4& color);
void ZDRDebugInfosDrawSphere(ZDRDebugInfos* infos, const ZDRSphere& sphere,
    const ZDRMatrix4x4* transform, const ZDRColor4& color);
void ZDRDebugInfosDrawRay( // the far end has the complementary colour
    ZDRDebugInfos* infos, const ZDRVector3& from, const ZDRVector3& to, const ZDRColor4& color);
void ZDRDebugInfosDrawAxes(ZDRDebugInfos* infos, const ZDRMatrix4x4& transform);
void ZDRDebugInfosDrawRect(ZDRDebugInfos* infos, const ZDRRect& rect, const ZDRColor4& color);

void ZDRDebugInfosCommit(ZDRDebugInfos* infos); // draws all and forgets it
// On any thread: the GL objects go as soon as their GL context is current.
void ZDRDebugInfosDestroyResources(ZDRDebugInfos* infos);
