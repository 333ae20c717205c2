#pragma once

struct ZDRGeometry;

// Bakes soft shade into the geometry: the colours of its vertices become darker the more the rest
// of the mesh hides of what is around them. Needs positions and normals. The geometry gets a mesh
// of its own; others that show the old one keep it. Takes the square of the number of vertices.
void ZDRFXAmbientOcclusionSetupGeometry(ZDRGeometry* geometry);
