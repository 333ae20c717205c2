#pragma once

#include "ZandorRuntime/Core/ZDRMesh.h"

struct ZDRNode;

extern HBClass kZDRFXDeformerContextClass;

// Changes the vertices of a node's mesh in each frame in which it has to. Derived types say how.
struct ZDRFXDeformer : HBObject {
    static constexpr HBClass& kClass = kZDRFXDeformerContextClass;

    enum Channel : uint32_t { Positions = 1, Normals = 2 };
    virtual uint32_t channelMask() const = 0; // what it writes; 0: it passes its input on
    virtual bool isEnabled() const { return true; }
    virtual bool isUpToDate() const { return false; }
    virtual void setup(ZDRMesh*, ZDRMesh*, ZDRNode*) { } // once
    // The output shares with the input what it doesn't write. Both are null for a node without a
    // geometry.
    virtual bool eval(ZDRMesh* input, ZDRMesh* output, ZDRNode* node, double time) = 0;
    virtual void cleanup() { }
};
