#pragma once

#include "ZandorIO/conditioners/SourceValuesInternal.h"

#include <string>
#include <unordered_map>
#include <vector>

namespace ZDRIOCollada {

// Triangles, lines or the like that one element of a mesh lists.
struct Primitive {
    daeElement* element;
    domInputLocalOffset_Array* inputs;
    std::vector<domListOfUInts*> lists; // of indices: one, or one for each strip, polygon and hole
};

// By kind, as the vertices are numbered: triangles, strips, fans, polygons, lists of polygons,
// lines, strips of lines.
std::vector<Primitive> getPrimitives(domMesh* mesh);

// What the vertices of a mesh are made of.
class MeshSourceInfo {
public:
    // Inputs lose sources of other meshes: those get another order. Where several inputs of a
    // primitive share a source but not its indices, they get copies of it.
    explicit MeshSourceInfo(domMesh* mesh);

    domMesh* mesh;
    std::vector<Primitive> primitives;
    uint64_t positionCount = 0;
    std::vector<SourceValues> vertexSources; // those that <vertices> names, indexed by position
    std::vector<SourceValues> sources;       // those with indices of their own
    bool sameSources = true;                 // in all primitives

    // The place among `sources`, or -1.
    int64_t findSource(const daeElement* source) const;

private:
    void addVertexSources();
    void addSources(Primitive& primitive);
    void separateInputs(Primitive& primitive);

    // The copies of each source.
    std::unordered_map<domSource*, std::vector<domSource*>> copies;
};

// Begins with "-". No element of the document has the identifier with it.
std::string makeFreeSuffix(daeElement* inDocumentOf, const std::string& identifier, size_t number);

// The element that an input names, if it is the mesh's own.
daeElement* resolveInput(domMesh* mesh, const daeURI& uri);

} // namespace ZDRIOCollada
