#pragma once

#include "Host/GL/HGLContext.h"
#include "ZandorRuntime/Math/ZDRVector2.h"

extern HBClass kVORProceduralContentsClass;

// Draws what a texture slot shows, with GL. One object can be the contents of many materials.
struct VORProceduralContents : HBObject {
    static constexpr HBClass& kClass = kVORProceduralContentsClass;

    virtual ZDRVector2 contentSize() const = 0; // in pixels; nothing is shown at 0
    virtual bool isOpaque() const { return true; }
    // Into the framebuffer and viewport that are set, where y = 0 is the top of the picture, in
    // colours that are multiplied by alpha. It may leave GL as it likes. The time is that of the
    // frame; each is drawn once at most.
    virtual void drawInContext(HGLContext* context, double time) = 0;

    // Seconds from one picture to the next. Before they have passed it is asked in each frame
    // whether there is something new.
    virtual double nextFrameTime() const { return 0; }
    virtual bool needsUpdate() const { return false; }
};
