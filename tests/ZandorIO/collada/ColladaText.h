/*
 * Builds COLLADA documents as strings and reads meshes back from the scenes loaded from them. The
 * small pieces nest: sources, vertices and inputs go into a mesh, that into a geometry, and
 * colladaDocument puts libraries and nodes into a complete file, which loadText loads from memory.
 * The pieces insert their arguments as they are, without escaping, so tests can also pass in text
 * that doesn't fit. Ids have to be matched by the caller, except where a helper fixes them.
 */
#pragma once

#include "ZandorIO/SceneFixtures.h"
#include "ZandorIO/ZDRSceneSourceOptions.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRMeshElement.h"

#include <sstream>
#include <string>

// COLLADA documents as tools write them, put together from a few pieces.

inline std::string colladaList(const std::vector<double>& numbers)
{
    std::ostringstream text;
    // The classic locale keeps the decimal point a point and leaves out digit grouping, whatever
    // the global locale is.
    text.imbue(std::locale::classic());
    for (double number : numbers)
        text << number << ' ';
    return text.str();
}

// A <source> of as many values as there are; the accessor can be given another form.
inline std::string colladaSource(const std::string& id, size_t componentCount,
    const std::vector<double>& numbers, const std::string& accessor = "")
{
    std::string params;
    for (size_t i = 0; i < componentCount; i++)
        params += "<param type=\"float\"/>";
    // The division drops an incomplete last value, and componentCount must not be 0. Nine numbers
    // with 3 components give count 3 and stride 3. An accessor text replaces both attributes,
    // while the array keeps its real count, so the two can be made to disagree.
    std::string form = "count=\"" + std::to_string(numbers.size() / componentCount) + "\" stride=\""
        + std::to_string(componentCount) + "\"";
    return "<source id=\"" + id + "\"><float_array id=\"" + id + "-array\" count=\""
        + std::to_string(numbers.size()) + "\">" + colladaList(numbers)
        + "</float_array><technique_common><accessor source=\"#" + id + "-array\" "
        + (accessor.empty() ? form : accessor) + ">" + params
        + "</accessor></technique_common></source>";
}

inline std::string colladaVertices(const std::string& id, const std::string& inputs)
{
    return "<vertices id=\"" + id + "\">" + inputs + "</vertices>";
}

inline std::string colladaInput(
    const char* semantic, const std::string& source, int offset = -1, int set = -1)
{
    std::string text =
        "<input semantic=\"" + std::string(semantic) + "\" source=\"#" + source + "\"";
    // A negative offset or set leaves the attribute out; 0 is written.
    if (offset >= 0)
        text += " offset=\"" + std::to_string(offset) + "\"";
    if (set >= 0)
        text += " set=\"" + std::to_string(set) + "\"";
    return text + "/>";
}

inline std::string colladaGeometry(const std::string& id, const std::string& mesh)
{
    return "<geometry id=\"" + id + "\"><mesh>" + mesh + "</mesh></geometry>";
}

// Positions, and primitives that use them alone, by the input colladaInput("VERTEX", "v", 0).
inline std::string colladaSimpleMesh(
    const std::vector<double>& positions, const std::string& primitives)
{
    // The ids "p" and "v" are fixed, so two different simple meshes in one document would clash.
    return colladaSource("p", 3, positions) + colladaVertices("v", colladaInput("POSITION", "p"))
        + primitives;
}

inline std::string colladaDocument(const std::string& libraries, const std::string& nodes)
{
    return "<?xml version=\"1.0\" encoding=\"utf-8\"?>\n<COLLADA "
           "xmlns=\"http://www.collada.org/2005/11/COLLADASchema\" version=\"1.4.1\"><asset>"
           "<created>2008-01-01T12:00:00Z</created><modified>2008-01-01T12:00:00Z</modified>"
           "</asset>"
        + libraries + "<library_visual_scenes><visual_scene id=\"scene\">" + nodes
        + "</visual_scene></library_visual_scenes><scene><instance_visual_scene "
          "url=\"#scene\"/></scene></COLLADA>";
}

inline std::string inCentimetresWithZUp(std::string document)
{
    static constexpr std::string_view kEnd = "</modified>";
    // Goes right behind the modification date, inside the asset element. The document must contain
    // that end tag, as colladaDocument writes it; the search result isn't checked.
    return document.insert(document.find(kEnd) + kEnd.size(),
        "<unit name=\"centimeter\" meter=\"0.01\"/><up_axis>Z_UP</up_axis>");
}

inline HBRef<HBDictionary> metresWithYUp()
{
    return HBDictionaryCreate({{kZDRIOSceneSourceConvertToYUpIfNeeded, kHBTrue},
        {kZDRIOSceneSourceConvertToUnit, HBNumberCreate(1.0f).get()}});
}

inline std::string colladaNode(
    const std::string& name, const std::string& geometry, const std::string& binding = "")
{
    // The geometry is written as the whole URL, so a local one needs its "#", as in "#g".
    return "<node id=\"" + name + "\" name=\"" + name + "\"><instance_geometry url=\"" + geometry
        + "\">" + binding + "</instance_geometry></node>";
}

// One geometry in a node "n".
inline std::string colladaMeshDocument(const std::string& mesh, const std::string& libraries = "")
{
    return colladaDocument(
        libraries + "<library_geometries>" + colladaGeometry("g", mesh) + "</library_geometries>",
        colladaNode("n", "#g"));
}

inline Load loadText(const std::string& text, HBDictionary* options = nullptr)
{
    // The size is passed along, so text with a zero byte isn't cut short there.
    auto data = HBDataCreate(text.data(), int64_t(text.size()));
    return load(ZDRSceneSourceCreateWithData(data), options);
}

// Null when the node or its geometry is missing.
inline ZDRMesh* meshOf(ZDRScene* scene, const char* node)
{
    auto owner = scene ? findNode(scene, node) : nullptr;
    auto geometry = owner ? ZDRNodeGetGeometry(owner) : nullptr;
    return geometry ? ZDRGeometryGetMesh(geometry) : nullptr;
}

inline ZDRVector3 valueAt(ZDRMeshSource* source, int64_t index)
{
    ZDRVector3 value;
    ZDRMeshSourceGetValueAtIndexAsVector3(source, &value, index);
    return value;
}

// The corners of an element's primitives.
inline std::vector<ZDRVector3> cornersOf(ZDRMesh* mesh, int64_t element, ZDRMeshSource* source)
{
    std::vector<ZDRVector3> corners;
    auto primitives = ZDRMeshGetElementAtIndex(mesh, element);
    // Asked once for the whole element, so each primitive is taken to have the same number of
    // corners. Shared corners are repeated: two triangles give 6 entries, in index order.
    int64_t count = ZDRMeshElementGetIndexCountPerPrimitive(primitives);
    for (int64_t i = 0; i < ZDRMeshElementGetCount(primitives); i++) {
        for (int64_t k = 0; k < count; k++)
            corners.push_back(valueAt(source, ZDRMeshElementGetIndex(primitives, i, k)));
    }
    return corners;
}
