#pragma once

#include "Host/Base/HBArray.h"

struct ZDRGeometry;
struct ZDRNode;

// The GLSL that a geometry brings into the programs which draw it: its own or, when it has none and
// stands in for the node's geometry from afar, that of the node's.
struct ZDRGeometryModifiers {
    ZDRGeometry* owner = nullptr; // has the values of their uniforms
    HBRef<HBArray> modifiers;     // null for none
};

// All may be null. Without a drawn geometry the node's counts.
ZDRGeometryModifiers ZDRGeometryGetModifiers(const ZDRNode* node, ZDRGeometry* drawn);
