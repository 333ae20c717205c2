/*
 * Turns the meshes of the library into COLLADA <geometry> elements. writeMeshes gives each mesh a
 * MeshWriter, whose addSources picks what can be written and settles the identifiers by which
 * sources, <vertices> and primitives then refer to one another. The functions at the top write
 * single sources, accessors and inputs into the text of the context and keep nothing between
 * calls. Meshes that were written are noted in the context, with the ID of their geometry, so
 * writeMeshes has to run before the nodes that instance them are written.
 */
#include "Host/Base/HBFormat.h"
#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorIO/collada/ZDRIOColladaExportContextInternal.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRIndexReader.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRVertexReader.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Primitives/ZDRFloor.h"

#include <algorithm>

using ZDRIOCollada::Element;
using ZDRIOCollada::Extra;

// Sources

static constexpr const char* kPositionNames[] = {"X", "Y", "Z", "W"};
static constexpr const char* kColorNames[] = {"R", "G", "B", "A"};
static constexpr const char* kTexcoordNames[] = {"S", "T", "P", "Q"};
static constexpr const char* kOtherNames[] = {"A", "B", "C", "D"};

// What the values of a semantic are called, in <vertices> and where they stand for themselves.
struct SemanticText {
    // `ofVertices` is null where a semantic can't stand in <vertices>; such a source gets an input
    // of its own in the primitives. `names` holds four entries for each semantic, which caps a
    // source at four components.
    const char *ofVertices, *alone;
    std::span<const char* const> names;
};
// Indexed by the semantic of a source, so the rows have to follow the numbering of the semantics.
static constexpr SemanticText kSemantics[] = {{"POSITION", "VERTEX", kPositionNames},
    {"NORMAL", "NORMAL", kPositionNames}, {"COLOR", "COLOR", kColorNames},
    {"TEXCOORD", "TEXCOORD", kTexcoordNames}, {nullptr, "TEXTANGENT", kOtherNames}};

void ZDRIOCollada::writeAccessor(ZDRIOColladaExportContext& context, const std::string& arrayID,
    int64_t count, int64_t stride, std::span<const char* const> names, const char* type)
{
    Element accessor(context.text, {"technique_common", "accessor"});
    context.text.attribute("source", "#" + arrayID);
    context.text.attribute("count", count);
    context.text.attribute("stride", stride);
    for (auto name : names) {
        Element param(context.text, "param");
        context.text.attribute("name", name);
        context.text.attribute("type", type);
    }
}

void ZDRIOCollada::writeSource(ZDRIOColladaExportContext& context, const std::string& identifier,
    std::span<const char* const> names, const char* type, std::span<const double> numbers)
{
    static constexpr std::pair<std::string_view, int64_t> kTypes[] = {
        {"float2", 2}, {"float3", 3}, {"float4", 4}, {"float4x4", 16}};
    auto found = std::ranges::find(kTypes, type, [](const auto& entry) { return entry.first; });
    // One name can stand for several numbers: a single name of type float4x4 with 32 numbers gives
    // stride 16 and count 2. Types outside the table, such as plain float, count as one number.
    // The stride is a divisor below, so `names` must not be empty.
    int64_t stride = int64_t(names.size()) * (found != std::end(kTypes) ? found->second : 1);
    Element source(context.text, "source");
    context.text.attribute("id", identifier);
    {
        Element array(context.text, "float_array");
        context.text.attribute("id", identifier + "-array");
        context.text.attribute("count", int64_t(numbers.size()));
        for (double number : numbers)
            context.text.number(number);
    }
    writeAccessor(
        context, identifier + "-array", int64_t(numbers.size()) / stride, stride, names, type);
}

void ZDRIOCollada::writeInput(ZDRIOColladaExportContext& context, const char* semantic,
    const std::string& source, int64_t offset)
{
    Element input(context.text, "input");
    context.text.attribute("semantic", semantic);
    context.text.attribute("source", "#" + source);
    if (offset >= 0)
        context.text.attribute("offset", offset);
}

// A source of words.
void ZDRIOCollada::writeWords(ZDRIOColladaExportContext& context, const std::string& identifier,
    const char* array, const std::vector<std::string>& words, const char* name, const char* type)
{
    Element source(context.text, "source");
    context.text.attribute("id", identifier);
    {
        Element list(context.text, array);
        context.text.attribute("id", identifier + "-array");
        context.text.attribute("count", int64_t(words.size()));
        std::string text;
        for (const auto& word : words)
            text += (text.empty() ? "" : " ") + word;
        context.text.write(text);
    }
    const char* const names[] = {name};
    writeAccessor(context, identifier + "-array", int64_t(words.size()), 1, names, type);
}

namespace {

// The sources of a mesh that a document can hold, with the identifiers that they have in this mesh:
// several meshes may share one.
struct MeshWriter {
    struct Source {
        ZDRMeshSource* source;
        std::string identifier;
        bool belongsToVertices;
    };

    ZDRIOColladaExportContext& context;
    ZDRMesh* mesh;
    // The order matters: the first one is taken for the positions. It gives <vertices> its ID, and
    // in the primitives its input points at <vertices> instead of at the source.
    std::vector<Source> sources{};

    void addSources();
    void writeMeshSource(const Source& source) const;
    void writeVertices() const;
    void writeMeshInputs() const;
    void writeElement(ZDRMeshElement* element) const;
    void write();
};

} // namespace

void MeshWriter::addSources()
{
    auto all = ZDRMeshCopyAllSources(mesh);
    for (ZDRMeshSource* source : HBEach<ZDRMeshSource>(all)) {
        auto semantic = size_t(source->semantic);
        ZDRVertexReader reader(source);
        if (semantic >= std::size(kSemantics) || !reader.count())
            continue;
        // Four is also the size of the buffer in writeMeshSource and the length of the name
        // tables, and a wider source would run past both.
        if (reader.componentCount() > int64_t(std::size(kPositionNames))) {
            ZDRIOLogErr("can't write a source with %d components", reader.componentCount());
            continue;
        }
        bool isFirst = ZDRMeshGetInputSetForSource(mesh, source) == 0;
        // The marks start at bit 3, one for each semantic: semantic 2 is tested at bit 5, the
        // value 32.
        bool isMarked = mesh->flags >> 3 >> semantic & 1; // as drawn beside the flags
        // IDs must be unique in a document, so a source shared by two meshes needs a new one in
        // each. Without forgetting the old one, both copies would carry the same ID.
        context.forgetID(source);
        sources.push_back({source, context.copyIDForEntity(source),
            semantic == kZDRMeshSemanticVertex
                ? isFirst
                : isFirst && isMarked && kSemantics[semantic].ofVertices});
    }
}

void MeshWriter::writeMeshSource(const Source& entry) const
{
    auto semantic = entry.source->semantic;
    ZDRVertexReader reader(entry.source);
    bool isTexcoord = semantic == kZDRMeshSemanticTexcoord;
    // Positions and normals are written with three values whatever they hold, texture coordinates
    // with at least two, because the second is flipped below. The rest keep their own width, which
    // addSources has limited to four.
    int width = semantic <= kZDRMeshSemanticNormal ? 3
        : isTexcoord                               ? std::max(int(reader.componentCount()), 2)
                                                   : int(reader.componentCount());
    bool hasDoubles = entry.source->accessor->baseType == kZDRBaseTypeDouble;

    auto& text = context.text;
    Element source(text, "source");
    text.attribute("id", entry.identifier);
    {
        Element array(text, "float_array");
        text.attribute("id", entry.identifier + "-array");
        text.attribute("count", reader.count() * width);
        for (int64_t i = 0; i < reader.count(); i++) {
            double value[4];
            reader.read(i, value, width);
            if (isTexcoord)
                value[1] = 1 - value[1]; // pictures begin at the bottom there
            for (int k = 0; k < width; k++) {
                // A float 0.1 widened to double is 0.10000000149, so values that came from floats
                // are narrowed again. The flipped T stays a double: a T of 1e-9 gives 0.999999999,
                // which a float would round to 1.
                if (hasDoubles || (isTexcoord && k == 1))
                    text.number(value[k]);
                else
                    text.number(float(value[k]));
            }
        }
    }
    ZDRIOCollada::writeAccessor(context, entry.identifier + "-array", reader.count(), width,
        kSemantics[semantic].names.first(size_t(width)), "float");
}

void MeshWriter::writeVertices() const
{
    Element vertices(context.text, "vertices");
    context.text.attribute("id", sources.front().identifier + "-vertices");
    for (const auto& entry : sources) {
        if (!entry.belongsToVertices)
            continue;
        Element input(context.text, "input");
        context.text.attribute("semantic", kSemantics[entry.source->semantic].ofVertices);
        context.text.attribute("source", "#" + entry.identifier);
    }
}

// What belongs to the vertices comes with them. Some readers would take it twice.
void MeshWriter::writeMeshInputs() const
{
    int64_t set = 0;
    for (const auto& entry : sources) {
        bool isPosition = &entry == &sources.front();
        bool isTexcoord = entry.source->semantic == kZDRMeshSemanticTexcoord;
        // Counted for each source of texture coordinates, even one that is then skipped, so that
        // the numbers don't shift: if the first of two belongs to the vertices, the second still
        // gets set 1. Nodes bind their textures by these numbers.
        int64_t ownSet = isTexcoord ? set++ : 0;
        if (entry.belongsToVertices && !isPosition)
            continue;
        Element input(context.text, "input");
        context.text.attribute("semantic", kSemantics[entry.source->semantic].alone);
        context.text.attribute("source", "#" + entry.identifier + (isPosition ? "-vertices" : ""));
        // The inputs all share offset 0, so <p> holds one index for each corner, and that index
        // picks the values in all sources.
        context.text.attribute("offset", int64_t(0));
        if (isTexcoord)
            context.text.attribute("set", ownSet);
    }
}

bool ZDRIOCollada::isWritten(const ZDRMeshElement* element)
{
    return element->type != kZDRMeshElementPoints && ZDRIndexReader(element, 0).primitiveCount();
}

void MeshWriter::writeElement(ZDRMeshElement* element) const
{
    // Indexed by the element type. Points have no entry, so only elements that passed isWritten
    // may come here.
    static constexpr const char* kElements[] = {"triangles", "tristrips", "lines"};
    ZDRIndexReader reader(element, 0);
    bool isStrip = element->type == kZDRMeshElementTriangleStrip;
    Element primitive(context.text, kElements[element->type]);
    // The whole strip goes into one <p>, and COLLADA counts strips, not triangles: 6 indexes make
    // 4 triangles but a count of 1.
    context.text.attribute("count", isStrip ? 1 : reader.primitiveCount());
    // The same ID is the `symbol` in NodeWriter::writeMaterials, and only that equality ties a
    // material to these primitives.
    context.text.attribute("material", context.copyIDForEntity(element));
    writeMeshInputs();
    Element indexes(context.text, "p");
    for (int64_t i = 0; i < reader.indexCount(); i++)
        context.text.number(reader[i]);
}

void MeshWriter::write()
{
    Element element(context.text, "mesh");
    for (const auto& source : sources)
        writeMeshSource(source);
    writeVertices();
    bool isEmpty = true;
    for (ZDRMeshElement* primitives : HBEach<ZDRMeshElement>(mesh->elements)) {
        if (!ZDRIOCollada::isWritten(primitives))
            continue;
        writeElement(primitives);
        isEmpty = false;
    }
    if (!isEmpty)
        return;
    // Without any primitive, nothing would refer to the vertices or to the sources outside of
    // them. An empty one keeps their semantics and set numbers in the document.
    Element primitive(context.text, "triangles");
    context.text.attribute("count", int64_t(0));
    writeMeshInputs();
}

// Geometries

static bool isDoubleSided(const ZDRMesh* mesh)
{
    int64_t count = 0;
    for (ZDRMeshElement* element : HBEach<ZDRMeshElement>(mesh->elements))
        count += element->doubleSided;
    // A mesh with no double-sided element, or with no elements, is single sided without a warning.
    // If 2 of 3 elements are double sided, there is a warning and the mesh still counts as single
    // sided.
    bool isWhole = count && count == mesh->elements->count();
    if (count && !isWhole)
        ZDRLogWarn("geometry is partially double sided - not supported at export");
    return isWhole;
}

// Copies with other materials share a mesh. It has the name of the first one.
static HBTable<ZDRMesh*, ZDRGeometry*> ownersOfMeshes(ZDRLibrary* library)
{
    HBTable<ZDRMesh*, ZDRGeometry*> owners;
    auto geometries =
        ZDRLibraryCopyEntriesWithKind(library, HBClassGetTypeID(kZDRGeometryContextClass));
    for (ZDRGeometry* geometry : HBEach<ZDRGeometry>(geometries)) {
        ZDRMesh* mesh = ZDRGeometryGetMesh(geometry);
        if (mesh && !owners.contains(mesh))
            owners.set(mesh, geometry);
    }
    return owners;
}

void ZDRIOCollada::writeMeshes(ZDRIOColladaExportContext& context)
{
    auto all =
        ZDRLibraryCopyEntriesWithKind(context.library, HBClassGetTypeID(kZDRMeshContextClass));
    auto owners = ownersOfMeshes(context.library);
    // Gathered before anything is opened, because <library_geometries> has to contain at least one
    // geometry.
    std::vector<MeshWriter> writers;
    for (ZDRMesh* mesh : HBEach<ZDRMesh>(all)) {
        if (HBCast<ZDRFloor>(owners.get(mesh)))
            continue; // only the engine makes a ground of its small, upright square
        MeshWriter writer{context, mesh};
        writer.addSources();
        // A mesh without vertices to start from never gets into `written`, and
        // NodeWriter::writeGeometry then makes no plain instance of it.
        if (!writer.sources.empty() && writer.sources.front().belongsToVertices)
            writers.push_back(std::move(writer));
    }
    if (writers.empty())
        return;
    Element library(context.text, "library_geometries");
    for (auto& writer : writers) {
        Element element(context.text, "geometry");
        ZDRGeometry* owner = owners.get(writer.mesh);
        // Nodes ask for the ID of the mesh, while the attributes below are those of its geometry.
        // Setting the ID here makes both agree.
        if (owner)
            context.identifiers.set(writer.mesh, context.copyIDForEntity(owner));
        context.written.set(writer.mesh);
        context.writeEntryIDAndNameAttributes(owner ? static_cast<ZDREntity*>(owner) : writer.mesh);
        writer.write();
        if (!isDoubleSided(writer.mesh))
            continue;
        Extra extra(context.text);
        Element flag(context.text, "double_sided");
        context.text.number(1);
    }
}
