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
    // Inputs lose what is not the mesh's own. Where several inputs of a primitive share a source
    // but not its indices, they get copies of it. Where primitives have sources of their own for
    // the same purpose, those become one, unless the mesh is in order.
    explicit MeshSourceInfo(domMesh* mesh, bool isInOrder = false);

    domMesh* mesh;
    std::vector<Primitive> primitives;
    uint64_t positionCount = 0;
    std::vector<SourceValues> vertexSources; // those that <vertices> names, indexed by position
    std::vector<SourceValues> sources;       // those with indices of their own
    bool sameSources = true;                 // in all primitives

    // The place among `sources`, or -1.
    int64_t findSource(const daeElement* source) const;

    // Where the values that an input means begin in its source, and how many there are.
    struct Range {
        uint64_t first, count;
    };
    Range getRange(const domInputLocalOffset* input, const SourceValues& source) const;

private:
    void addVertexSources();
    void addSources(Primitive& primitive);
    void separateInputs(Primitive& primitive);
    bool belongsToVertices(const daeElement* source) const;

    // What primitives use for the same thing, such as their normals.
    struct Purpose {
        std::vector<SourceValues> sources{};
        std::unordered_map<const domSource*, size_t> places{}; // among these
        std::vector<std::pair<domInputLocalOffset*, size_t>> inputs{};
    };
    void joinSources();
    void join(const Purpose& purpose);

    // The copies of each source.
    std::unordered_map<domSource*, std::vector<domSource*>> copies;
    std::unordered_map<const domInputLocalOffset*, Range> ranges; // in joined sources
};

// Begins with "-". No element of the document has the identifier with it.
std::string makeFreeSuffix(daeElement* inDocumentOf, const std::string& identifier, size_t number);

// How much a copy takes: the values in all lists, and for each element its letters, but at least
// 100. Many empty ones, or long names, take as much memory as long lists.
uint64_t countValues(daeElement* element);

// The copy's identifier has the number in it, or the next one that is free.
domSource* copySource(domSource* source, domMesh* mesh, size_t number);
void setReference(daeURI& uri, daeElement* element);

// The element that an input names, if it is the mesh's own.
daeElement* resolveInput(domMesh* mesh, const daeURI& uri);

} // namespace ZDRIOCollada
