#pragma once

#include "Host/Base/HBString.h"

// Options of VORGeometry::boxWithWidth and its like: numbers of segments.
extern HBString* const VORPrimitiveWidthSegments;
extern HBString* const VORPrimitiveHeightSegments;
extern HBString* const VORPrimitiveLengthSegments;
extern HBString* const VORPrimitiveChamferSegments;
extern HBString* const VORPrimitiveRotationSegments; // about the axis; a torus: along its ring
extern HBString* const VORPrimitivePipeSegments;

// What a sphere is made of. Only the second one makes a difference.
extern HBString* const VORPrimitiveSphereType;
extern HBString* const VORPrimitiveTypeSphere;
extern HBString* const VORPrimitiveTypeGeosphere;
extern HBString* const VORPrimitiveTypeHemisphere;

// Without effect.
extern HBString* const VORPrimitiveCapSegments;
extern HBString* const VORPrimitiveRingSegments;
extern HBString* const VORPrimitiveSphereSegments;
extern HBString* const VORPrimitiveGeosphereBase;
extern HBString* const VORPrimitiveIcosahedron;
extern HBString* const VORPrimitiveGenerateMappingCoordinates;
extern HBString* const VORPrimitiveGenerateSmoothedEdges;
extern HBString* const VORPrimitiveVertexTransformation;
