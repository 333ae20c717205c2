/*
 * Turns the meshes of COLLADA geometries into ZDRGeometry objects and gives nodes their own copies
 * of them. ZDRIO_COLLADA_ReadGeometry looks in the import's library first and, on a miss, lets a
 * MeshReader read the sources of the vertices, then the primitives with their own sources, then
 * the morph mask; the later steps use what the earlier ones stored. Beside the mesh grows a list
 * in import.groups, with one group for each element appended, in the same order. Materials are
 * assigned from that list, by binding or by name, so elements and groups must stay in step.
 */
#include "Host/Base/HBData.h"
#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorIO/ZDRLibrary.h"
#include "ZandorIO/ZDRSceneSourceOptions.h"
#include "ZandorIO/collada/ZDRIOColladaImportInternal.h"
#include "ZandorIO/conditioners/ConditionerBaseInternal.h"
#include "ZandorRuntime/Core/ZDREffectCommonProfileBindInfo.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRMeshElement.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRSourceAccessor.h"

#include <algorithm>
#include <cstdlib>
#include <span>

using ZDRIOCollada::copyText;
using ZDRIOCollada::getAttribute;
using ZDRIOCollada::getMaxOffset;
using ZDRIOCollada::resolve;

// A mesh while it is read.
struct MeshReader {
    domMesh* element;
    ZDRMesh* mesh;
    bool isDoubleSided;
    // Runs parallel to the mesh's elements: append adds one entry here for each element it adds
    // there.
    ZDRIOColladaGroups& groups;
    ZDRIOColladaImport& import;
    std::unordered_map<const domSource*, ZDRMeshSource*> sources{}; // null: can't be used

    ZDRMeshSource* addSource(domSource* source, const std::string& semantic);
    void addVertexSources();
    void setVerticesMask();
    ZDRIOColladaGroup readInputs(daeElement* element, const domInputLocalOffset_Array& inputs);
    void append(ZDRMeshElementType type, uint64_t count, std::span<const domUint> indexes,
        daeElement* element, const domInputLocalOffset_Array& inputs);
    void readElements();
};

// Sources

struct InputSemantic {
    std::string_view name;
    ZDRMeshSourceSemantic semantic;
    // Floats that a vertex gets in the converted source, whatever the document gives: missing ones
    // are filled in, surplus ones that have a param are dropped.
    size_t componentCount;
};

// Null for a semantic without a row here. The pointer leads into a static table, so it stays valid
// and nobody frees it.
static const InputSemantic* findSemantic(std::string_view name)
{
    static constexpr InputSemantic kSemantics[] = {
        {"POSITION", kZDRMeshSemanticVertex, 4},
        {"VERTEX", kZDRMeshSemanticVertex, 4},
        {"NORMAL", kZDRMeshSemanticNormal, 3},
        {"COLOR", kZDRMeshSemanticColor, 4},
        {"TEXCOORD", kZDRMeshSemanticTexcoord, 2},
        {"TEXTANGENT", kZDRMeshSemanticTexTangent, 4},
    };
    auto found = std::ranges::find(kSemantics, name, &InputSemantic::name);
    return found != std::end(kSemantics) ? found : nullptr;
}

// withID needs one %s for the id, withoutID is printed as it stands.
static void warnAboutSource(domSource* source, const char* withID, const char* withoutID)
{
    std::string identifier = getAttribute(source, "id");
    if (identifier.empty())
        ZDRIOLogWarn(withoutID);
    else
        ZDRIOLogWarn(withID, identifier);
}

// The accessor, when its values are floats that are all there.
static domAccessor* findAccessor(domSource* source)
{
    auto technique = source->getTechnique_common();
    auto accessor = technique ? technique->getAccessor().cast() : nullptr;
    if (!accessor) {
        ZDRIOLogWarn("The source %s does not have a Technique_common element. This might be caused "
                     "by an exporter bug. Skipping it.",
            getAttribute(source, "id"));
        return nullptr;
    }
    // An accessor without params, or with another type after a known one, gives kZDRBaseTypeNone
    // and ends here too. Params of type double count as float.
    if (ZDRIO_COLLADA_AccessorType(accessor) != kZDRBaseTypeFloat) {
        warnAboutSource(source,
            "The source %s has some unsupported traits (advanced params or non-float arrays). "
            "Skipping it",
            "Found a source with some unsupported traits (advanced params or non-float arrays). "
            "Skipping it");
        return nullptr;
    }
    if (!source->getFloat_array()) {
        warnAboutSource(source,
            "The source %s has some unsupported traits (non-float array or interleaved arrays). "
            "Skipping it",
            "Found a source with some unsupported traits (non-float array or interleaved arrays). "
            "Skipping it");
        return nullptr;
    }
    uint64_t available = source->getFloat_array()->getValue().getCount();
    uint64_t offset = accessor->getOffset(), stride = accessor->getStride();
    // Means offset + stride * count > available, but written so that nothing can overflow or wrap:
    // the zero stride goes before the division and the large offset before the subtraction. With
    // 24 values, an offset of 3 and a stride of 3 there is room for (24 - 3) / 3 = 7 vertices, so
    // a count of 8 is refused.
    if (!stride || offset > available || accessor->getCount() > (available - offset) / stride) {
        warnAboutSource(source,
            "Invalid source %s: offset + stride * count > source count. Skipping it",
            "Found an invalid source (offset + stride * count > source count). Skipping it");
        return nullptr;
    }
    // A source without vertices is dropped with no warning, so convertSource can count on at least
    // one.
    return accessor->getCount() ? accessor : nullptr;
}

// Components that the document leaves out are 1. What it keeps between the values stays there.
static HBRef<ZDRMeshSource> convertSource(
    domSource* source, domAccessor* accessor, const InputSemantic& semantic, size_t componentCount)
{
    const auto& values = source->getFloat_array()->getValue();
    size_t offset = accessor->getOffset(), stride = accessor->getStride();
    size_t count = accessor->getCount(), paramCount = accessor->getParam_array().getCount();
    // Components that can be copied from each vertex. Texture coordinates with three params give 2
    // of them, and the third is dropped.
    size_t given = std::min({componentCount, paramCount, stride});
    // Values in each stride that no param names; they are kept behind the components. A position
    // with 3 params and a stride of 5 has 2 of them, so a vertex becomes 4 + 2 = 6 floats and the
    // new stride is 24 bytes. With more params than the stride has values this is 0 and doesn't
    // wrap around.
    size_t extra = stride - std::min(stride, paramCount);
    bool isTexcoord = semantic.semantic == kZDRMeshSemanticTexcoord;
    size_t length = componentCount + extra;
    // Can't wrap around, since findAccessor lets through only sources whose vertices fit the
    // array. For 8 positions of 3 values in an array of 24 the rest is 0 and the buffer takes 8 *
    // 4 * 4 = 128 bytes.
    size_t rest = values.getCount() - offset - count * stride;
    size_t byteCount = (offset + count * length + rest) * sizeof(float);
    auto floats = static_cast<float*>(std::malloc(std::max<size_t>(byteCount, 1)));
    if (!floats)
        return nullptr;

    const double* from = values.getCount() ? &values[0] : nullptr;
    // The values before the offset go over unchanged in number, so the same offset still leads to
    // the first vertex in the new buffer.
    float* to = std::transform(from, from + offset, floats, [](double v) { return float(v); });
    // The pointer moves by whole strides from the start of the array and the offset is added on
    // each use. After the loop, from + offset is therefore where the last stride ends, which is
    // where the rest begins.
    for (size_t i = 0; i < count; i++, from += stride) {
        const double* value = from + offset;
        for (size_t k = 0; k < given; k++)
            *to++ = float(isTexcoord && k == 1 ? 1 - value[k] : value[k]); // down the picture
        // A missing second texture coordinate is 0 because it is the default 1 after the flip. A
        // position of three values gets 1 as its fourth, as a point needs.
        for (size_t k = given; k < componentCount; k++)
            *to++ = isTexcoord && k == 1 ? 0 : 1;
        for (size_t k = stride - extra; k < stride; k++)
            *to++ = float(value[k]);
    }
    std::transform(from + offset, from + offset + rest, to, [](double v) { return float(v); });
    // The data object takes the buffer over, so nothing after this may free it.
    auto data = HBDataCreateTakingOver(floats, int64_t(byteCount));
    auto result = ZDRSourceAccessorCreate(kZDRBaseTypeFloat, int64_t(componentCount),
        int64_t(count), int64_t(length * sizeof(float)), int64_t(offset * sizeof(float)));
    return ZDRMeshSourceCreateWithData(result, data, semantic.semantic);
}

// Null, after a warning, for one that can't be used.
ZDRMeshSource* MeshReader::addSource(domSource* source, const std::string& semantic)
{
    // The first use decides: a source met again under another semantic keeps the one it was
    // converted with.
    if (auto known = sources.find(source); known != sources.end())
        return known->second;
    // The entry is made before the checks, so each early return below leaves a null in it. The
    // next input with this source then gets null at once and the warning isn't repeated.
    auto& place = sources[source];
    auto accessor = findAccessor(source);
    if (!accessor)
        return nullptr;
    auto key = ZDRIO_COLLADA_CreateUniqueIDForEntity(source);
    // The library keeps sources across meshes, so one that two geometries share is converted once.
    // A source without an id has a random part in its key and misses here; within one mesh the map
    // above still recognizes it.
    if (auto shared = HBCast<ZDRMeshSource>(ZDRLibraryGetEntryWithUniqueID(import.library, key))) {
        ZDRMeshAddSource(mesh, shared);
        return place = shared;
    }
    auto kind = findSemantic(semantic);
    if (!kind) {
        std::string identifier = getAttribute(source, "id");
        if (identifier.empty())
            ZDRIOLogWarn("Found an source with the unsupported semantic %s. Skipping it", semantic);
        else
            ZDRIOLogWarn("Source %s: unsupported semantic %s. Skipping it.", identifier, semantic);
        return nullptr;
    }
    auto vertex4 = import.context->get(kZDRIOUseVertex4);
    // Only kHBFalse itself asks for three components. With another value, or none, positions have
    // four.
    bool hasThree = kind->semantic == kZDRMeshSemanticVertex && vertex4 == kHBFalse;
    auto result = convertSource(source, accessor, *kind, hasThree ? 3 : kind->componentCount);
    if (!result)
        return nullptr;
    ZDRIO_COLLADA_ReadEntityID(source, result);
    if (auto name = copyText(getAttribute(source, "name")))
        ZDREntitySetName(result, name);
    ZDRLibraryAddEntryWithUniqueID(import.library, key, source->getId(), result);
    ZDRMeshAddSource(mesh, result);
    return place = result;
}

// Has to run before readElements: readInputs looks in the map for the coordinate sets of the
// vertices, and append checks indices against the sources that are in the mesh.
void MeshReader::addVertexSources()
{
    auto vertices = element->getVertices().cast();
    for (size_t i = 0; vertices && i < vertices->getInput_array().getCount(); i++) {
        auto input = vertices->getInput_array()[i];
        if (auto source = resolve<domSource>(input->getSource()))
            addSource(source, getAttribute(input, "semantic"));
    }
}

// Morphs blend what belongs to the vertices themselves.
void MeshReader::setVerticesMask()
{
    auto vertices = element->getVertices().cast();
    if (!vertices)
        return;
    // One bit for each semantic that the vertices have a usable source for, at the semantic's own
    // number. Semantics numbered above kZDRMeshSemanticTexcoord get none. An input without a
    // source searches for null, which is never a key of the map.
    uint32_t mask = 0;
    for (size_t i = 0; i < vertices->getInput_array().getCount(); i++) {
        auto source = sources.find(resolve<domSource>(vertices->getInput_array()[i]->getSource()));
        if (source != sources.end() && source->second
            && source->second->semantic <= kZDRMeshSemanticTexcoord)
            mask |= 1u << source->second->semantic;
    }
    static constexpr uint32_t kNormals = 1 << kZDRMeshSemanticNormal;
    // Normals often belong to the primitives and not to the vertices. The option counts them too,
    // which is why the mask is made after readElements has brought those sources into the mesh.
    if (import.isOn(kZDRIOSceneSourceForceMorphNormals) && ZDRMeshGetNormals(mesh))
        mask |= kNormals;
    static constexpr int kShift = 3; // as drawn beside the flags
    // The mask takes the four bits from 3 to 6, which are cleared first; the other flags stay. A
    // mask of binary 0101 is stored as 5 << 3 = 0x28.
    mesh->flags = uint8_t((mesh->flags & ~(0xF << kShift)) | mask << kShift);
}

// Elements

ZDRIOColladaGroup MeshReader::readInputs(
    daeElement* primitive, const domInputLocalOffset_Array& inputs)
{
    ZDRIOColladaGroup group{getAttribute(primitive, "material"), {}};
    for (size_t i = 0; i < inputs.getCount(); i++) {
        auto source = resolve<domSource>(inputs[i]->getSource());
        std::string semantic = getAttribute(inputs[i], "semantic");
        auto added = source ? addSource(source, semantic) : nullptr;
        // Pairs the set number of the document with the set that the mesh has for this source. The
        // two can differ, and the bind info is made from the group later.
        if (added && semantic == "TEXCOORD")
            group.inputSets.insert({inputs[i]->getSet(), ZDRMeshGetInputSetForSource(mesh, added)});
    }
    // Coordinates of the vertices themselves have no number in the document.
    auto vertices = element->getVertices().cast();
    for (size_t i = 0; vertices && i < vertices->getInput_array().getCount(); i++) {
        auto input = vertices->getInput_array()[i];
        auto source = sources.find(resolve<domSource>(input->getSource()));
        if (source != sources.end() && source->second
            && getAttribute(input, "semantic") == "TEXCOORD")
            group.inputSets.insert({0, ZDRMeshGetInputSetForSource(mesh, source->second)});
    }
    return group;
}

// Null when the indices don't fit the count or there is nothing to draw. maxIndex is written only
// when an element comes back.
static HBRef<ZDRMeshElement> createElement(ZDRMeshElementType type, uint64_t count,
    uint64_t cornerLength, std::span<const domUint> list, domUint* maxIndex)
{
    // Only a warning: reading goes on with the first index of each corner. From 18 indices with a
    // corner length of 2 it takes 9, at the positions 0, 2, 4 and so on.
    if (cornerLength != 1)
        ZDRIOLogWarn(
            "__CreateMeshElement - maxOffset != 1 (%llu) - sounds like the deindexer failed",
            cornerLength);
    uint64_t indexCount = cornerLength ? list.size() / cornerLength : 0;
    uint64_t perPrimitive = type == kZDRMeshElementLines ? 2 : 3;
    // A strip of n triangles has n + 2 indices, a list has 2 or 3 for each primitive. Dividing the
    // index count, not multiplying the count from the document, keeps a huge count from
    // overflowing into a match.
    bool isConsistent = type == kZDRMeshElementTriangleStrip
        ? count + 2 == indexCount
        : indexCount % perPrimitive == 0 && indexCount / perPrimitive == count;
    if (!isConsistent || !count) {
        if (!isConsistent)
            ZDRIOLogErr("__CreateMeshElement inconsistent index count");
        return nullptr;
    }
    *maxIndex = 0;
    std::vector<uint32_t> indexes(indexCount);
    for (size_t i = 0; i < indexCount; i++) {
        *maxIndex = std::max(*maxIndex, list[i * cornerLength]);
        indexes[i] = uint32_t(list[i * cornerLength]);
    }
    // Bytes for each index. A maximum of 254 fits in 1, 255 already takes 2 and 65535 takes 4, so
    // an index with all bits set never occurs in the two smaller widths.
    uint32_t width = *maxIndex >= 65535 ? 4 : *maxIndex >= 255 ? 2 : 1;
    return ZDRMeshElementCreateWithIndexes(type, indexes, width);
}

// The shortest source decides, since one index reads from all of them: 8 positions beside 24
// normals allow only the indices 0 to 7. Without sources the result is 0 and append refuses each
// index.
static uint64_t countVertices(const ZDRMesh* mesh)
{
    int64_t count = INT64_MAX;
    auto sources = ZDRMeshCopyAllSources(mesh);
    for (int64_t i = 0; i < sources->count(); i++)
        count = std::min(count, ZDRMeshSourceGetCount(sources->at<ZDRMeshSource>(i)));
    return sources->count() ? uint64_t(count) : 0;
}

void MeshReader::append(ZDRMeshElementType type, uint64_t count, std::span<const domUint> indexes,
    daeElement* primitive, const domInputLocalOffset_Array& inputs)
{
    // Comes first because it adds the sources of this primitive to the mesh, and the bounds check
    // below has to count them.
    auto group = readInputs(primitive, inputs);
    // Not set when createElement returns null, so the result must be tested before this is read.
    domUint maxIndex;
    auto result = createElement(type, count, getMaxOffset(inputs) + 1, indexes, &maxIndex);
    if (!result)
        return;
    if (maxIndex >= countVertices(mesh)) {
        ZDRIOLogErr(
            "ZDRIO_COLLADA_ReadElements: geometryElement references an index out of bounds - "
            "ignoring");
        return;
    }
    ZDRMeshElementSetDoubleSided(result, isDoubleSided);
    ZDRMeshAppendElement(mesh, result);
    // Reached only when the element was appended. Adding the group any earlier would shift the
    // materials of the elements that follow a refused one.
    groups.push_back(std::move(group));
}

// Views the list in the document's own memory without copying, so the span is good only while the
// document is loaded and the list unchanged.
static std::span<const domUint> viewList(const domListOfUInts& list)
{
    return {reinterpret_cast<const domUint*>(list.getRawData()), list.getCount()};
}

// One strip of all: repeated indices lead from one to the next, so many that the winding stays.
static std::vector<domUint> joinStrips(const domP_Array& strips)
{
    std::vector<domUint> joined;
    bool lastIsOdd = false;
    for (size_t i = 0; i < strips.getCount(); i++) {
        const auto& strip = strips[i]->getValue();
        // Too short for a triangle. Leaving it out also keeps the access to the first index below
        // valid.
        if (strip.getCount() < 3)
            continue;
        if (!joined.empty()) {
            // Winding alternates along a strip, so each one has to begin at an even position.
            // After 0 1 2 3 the strip 4 5 6 is joined as 0 1 2 3 3 4 4 5 6 and starts at position
            // 6. After the odd 0 1 2 the last index is repeated twice, as in 0 1 2 2 2 3 3 4 5,
            // which gives position 6 again. The triangles with repeated indices have no area.
            joined.insert(joined.end(), lastIsOdd ? 2 : 1, joined.back());
            joined.push_back(strip[0]);
        }
        joined.insert(joined.end(), &strip[0], &strip[0] + strip.getCount());
        // The length of this strip alone is enough, because it began at an even position itself.
        lastIsOdd = strip.getCount() % 2;
    }
    return joined;
}

// Each triangle takes the first index and two neighbours: 0 1 2 3 becomes 0 1 2 and 0 2 3. Fans
// with fewer than three indices add nothing.
static std::vector<domUint> spreadFans(const domP_Array& fans)
{
    std::vector<domUint> triangles;
    for (size_t i = 0; i < fans.getCount(); i++) {
        const auto& fan = fans[i]->getValue();
        for (size_t k = 2; k < fan.getCount(); k++)
            triangles.insert(triangles.end(), {fan[0], fan[k - 1], fan[k]});
    }
    return triangles;
}

static std::vector<domUint> spreadLineStrips(const domP_Array& strips)
{
    std::vector<domUint> lines;
    for (size_t i = 0; i < strips.getCount(); i++) {
        const auto& strip = strips[i]->getValue();
        for (size_t k = 1; k < strip.getCount(); k++)
            lines.insert(lines.end(), {strip[k - 1], strip[k]});
    }
    return lines;
}

template <class Array, class Read> static void forEach(Array& elements, Read read)
{
    for (size_t i = 0; i < elements.getCount(); i++)
        read(elements[i].cast(), elements[i]->getInput_array());
}

// Elements get the order of the kinds here, not that of the document. The groups follow it, so
// changing it changes the order of the materials too.
void MeshReader::readElements()
{
    auto readList = [&](ZDRMeshElementType type) {
        return [this, type](auto primitive, auto& inputs) {
            // The count is the one the document claims, and createElement checks it against the
            // list. Without a list, count and indices are both empty and the primitive is dropped
            // without an error.
            auto list = primitive->getP();
            append(type, list ? primitive->getCount() : 0,
                list ? viewList(list->getValue()) : std::span<const domUint>(), primitive, inputs);
        };
    };
    forEach(element->getLines_array(), readList(kZDRMeshElementLines));
    forEach(element->getTriangles_array(), readList(kZDRMeshElementTriangles));
    forEach(element->getTristrips_array(), [&](auto primitive, auto& inputs) {
        auto joined = joinStrips(primitive->getP_array());
        // Counts the triangles without area as well: the 9 joined indices of two strips make 7.
        // The test for empty keeps 0 - 2 from wrapping around.
        append(kZDRMeshElementTriangleStrip, joined.empty() ? 0 : joined.size() - 2, joined,
            primitive, inputs);
    });
    forEach(element->getTrifans_array(), [&](auto primitive, auto& inputs) {
        auto triangles = spreadFans(primitive->getP_array());
        append(kZDRMeshElementTriangles, triangles.size() / 3, triangles, primitive, inputs);
    });
    forEach(element->getLinestrips_array(), [&](auto primitive, auto& inputs) {
        auto lines = spreadLineStrips(primitive->getP_array());
        append(kZDRMeshElementLines, lines.size() / 2, lines, primitive, inputs);
    });
}

// Geometries

ZDRGeometry* ZDRIO_COLLADA_ReadGeometry(
    domGeometry* element, bool expectCached, ZDRIOColladaImport& import)
{
    if (getAttribute(element, "id").empty()) {
        ZDRIOLogWarn("We cannot yet read geometries without IDs; discarding one");
        return nullptr;
    }
    auto meshElement = element->getMesh().cast();
    if (!meshElement)
        return nullptr;
    auto key = ZDRIO_COLLADA_CreateUniqueIDForEntity(element);
    auto geometry = HBRef<ZDRGeometry>(
        HBCast<ZDRGeometry>(ZDRLibraryGetEntryWithUniqueID(import.library, key)));
    if (!geometry) {
        // Only reported; the geometry is read now all the same.
        if (expectCached)
            ZDRIOLogErr(
                "ZDRIO_COLLADA_ReadMesh: geometry should already be cached into the library");
        geometry = ZDRGeometryCreate();
        ZDRLibraryAddEntryWithUniqueID(import.library, key, element->getId(), geometry);
        ZDRIO_COLLADA_ReadEntityID(element, geometry);
        if (auto name = copyText(getAttribute(element, "name")))
            ZDRGeometrySetName(geometry, name);
        auto mesh = ZDRMeshCreate();
        bool isDoubleSided = !import.isOn(kZDRIOSceneSourceStrictConformance)
            && ZDRIO_COLLADA_HasDoubleSidedFlag(element->getExtra_array());
        // The reader fills the group list in the import directly, so that later instances find it
        // under the cached geometry.
        MeshReader reader{meshElement, mesh, isDoubleSided, import.groups[geometry], import};
        reader.addVertexSources();
        reader.readElements();
        reader.setVerticesMask();
        ZDRGeometrySetMesh(geometry, mesh);
    }
    // A geometry without vertices stays in the library, so later calls find it and return null
    // without reading it again. The plain pointer relies on the library holding the geometry after
    // the local reference is gone.
    return ZDRMeshGetVertices(ZDRGeometryGetMesh(geometry)) ? geometry.get() : nullptr;
}

static domMaterial* findMaterialWithName(
    daeElement* inDocumentOf, const std::string& name, ZDRIOColladaImport& import)
{
    auto document = daeSafeCast<domCOLLADA>(inDocumentOf->getDocument()->getDomRoot());
    // The table of a document is built on the first search in it, even if it stays empty, and used
    // again for each later group.
    auto [table, isNew] = import.materialsByName.try_emplace(document);
    auto& libraries = document->getLibrary_materials_array();
    for (size_t i = 0; isNew && i < libraries.getCount(); i++) {
        auto& materials = libraries[i]->getMaterial_array();
        for (size_t k = 0; k < materials.getCount(); k++)
            table->second.insert({getAttribute(materials[k], "name"), materials[k]});
    }
    auto found = table->second.find(name);
    // Unnamed materials are in the table under the empty name, so a group without a material must
    // not match them.
    return !name.empty() && found != table->second.end() ? found->second : nullptr;
}

// Some tools write no <bind_material>: their groups have the names of materials. One without a
// material looks like the one before.
static void appendMaterialsByName(std::initializer_list<daeElement*> inDocumentsOf,
    ZDRGeometry* geometry, const ZDRIOColladaGroups& groups, ZDRIOColladaImport& import)
{
    // Lives across the loop on purpose: groups named Red, nothing and Blue get Red, Red and Blue.
    // If the first group finds none, a new material is made, and those after it share it until a
    // name matches.
    HBRef<ZDRMaterial> material;
    for (const auto& group : groups) {
        domMaterial* named = nullptr;
        for (auto element : inDocumentsOf) {
            // The documents are tried in the order given, and the first with a match wins. For an
            // instance its own document comes before the geometry's.
            if (!named)
                named = findMaterialWithName(element, group.material, import);
        }
        if (named)
            material = ZDRIO_COLLADA_ReadMaterial(named, import);
        if (!material)
            material = ZDRMaterialCreate();
        ZDRGeometryAppendMaterialWithBindInfo(
            geometry, material, ZDRIO_COLLADA_CreateBindInfo(group).get());
    }
}

void ZDRIO_COLLADA_ReadGeometryLibrary(
    const domLibrary_geometries_Array& libraries, ZDRIOColladaImport& import)
{
    for (size_t i = 0; i < libraries.getCount(); i++) {
        auto& geometries = libraries[i]->getGeometry_array();
        for (size_t k = 0; k < geometries.getCount(); k++) {
            auto geometry = ZDRIO_COLLADA_ReadGeometry(geometries[k], false, import);
            // Skips a geometry that already has materials, since appending again would give it
            // more materials than elements.
            if (geometry && !ZDRGeometryGetMaterialsAndBindInfoCount(geometry))
                appendMaterialsByName({geometries[k]}, geometry, import.groups[geometry], import);
        }
    }
}

void ZDRIO_COLLADA_ReadGeometryInstance(
    domInstance_geometry* instance, ZDRNode* node, ZDRIOColladaImport& import)
{
    auto element = resolve<domGeometry>(instance->getUrl());
    auto geometry = element ? ZDRIO_COLLADA_ReadGeometry(element, true, import) : nullptr;
    // Must come before the lookup in import.groups, which would add an entry for null.
    if (!geometry)
        return;
    const auto& groups = import.groups[geometry];
    auto copy = ZDRGeometryCreateCopy(geometry);
    // The copy brings along the materials that the library pass found by name. They have to go, or
    // those of the instance would be appended behind them and miss their elements.
    ZDRGeometryRemoveAllMaterialsAndBindInfo(copy);
    if (auto binding = instance->getBind_material().cast())
        ZDRIO_COLLADA_ReadBindMaterial(binding, copy, groups, import);
    else
        appendMaterialsByName({instance, element}, copy, groups, import);
    // The name of the instance, if it has one, replaces the one copied from the geometry.
    if (auto name = copyText(getAttribute(instance, "name")))
        ZDRGeometrySetName(copy, name);
    ZDRNodeSetGeometry(node, copy);
}
