/*
 * Gives each corner of a mesh a single index, where a document can have one for each input, and
 * rewrites the sources, skin weights and morph targets to match. The pass first collects morphs
 * and skins, while the positions still have their old numbers, then numbers the geometries. Each
 * is numbered once, and orders remembers which old position a new vertex came from. Skins are
 * rewritten from that order. The targets of a morph are then brought into the order of their base,
 * on a copy when the target already had an order.
 */
#include "ZandorIO/conditioners/DeindexerInternal.h"

#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorIO/collada/ZDRIOColladaImportInternal.h"
#include "ZandorIO/conditioners/MeshSeparationInternal.h"

#include <algorithm>

namespace ZDRIOCollada {

// Numbering

// Where a primitive has the index of a source: the place in a vertex's row, and in a corner's
// indices.
struct Column {
    // 0 for the position, i + 1 for source i, as in the rows of numberVertices.
    size_t place;
    uint64_t offset;
    MeshSourceInfo::Range range; // of the source's values; indices are below its count
};

// Nothing without positions.
static std::vector<Column> getColumns(const MeshSourceInfo& info, const Primitive& primitive)
{
    std::vector<Column> columns;
    bool hasPositions = false;
    for (size_t i = 0; i < primitive.inputs->getCount(); i++) {
        auto input = (*primitive.inputs)[i];
        auto element = resolveInput(info.mesh, input->getSource());
        // The vertex input is known by the element that it points to, not by its semantic. Inputs
        // whose element isn't found in the mesh get no column, and their indices are dropped.
        if (element == info.mesh->getVertices().cast()) {
            hasPositions = true;
            columns.push_back({0, input->getOffset(), {0, info.positionCount}});
        } else if (int64_t place = info.findSource(element); place >= 0) {
            columns.push_back({size_t(place) + 1, input->getOffset(),
                info.getRange(input, info.sources[size_t(place)])});
        }
    }
    if (!hasPositions) {
        ZDRIOLogErr("[Deindexer] Found a mesh element without a <vertices> element in its inputs");
        columns.clear();
    }
    return columns;
}

static bool isInRange(
    const domListOfUInts& list, uint64_t stride, const std::vector<Column>& columns)
{
    // Indices after the last whole corner aren't looked at, since numberCorners drops them: 8
    // indices with stride 3 end at 6.
    size_t end = list.getCount() / stride * stride;
    for (const auto& column : columns) {
        for (size_t at = column.offset; at < end; at += stride) {
            if (list[at] >= column.range.count) {
                ZDRIOLogErr("[Deindexer] Input %llu: index %llu out of bounds (%llu)",
                    column.offset, uint64_t(list[at]), column.range.count);
                return false;
            }
        }
    }
    return true;
}

// Calls back with the row of each corner, and puts the number that this gives in the corner's
// place.
template <class Number>
static void numberCorners(domListOfUInts& list, uint64_t stride, const std::vector<Column>& columns,
    std::vector<uint32_t>& row, Number number)
{
    size_t count = list.getCount() / stride;
    if (!count)
        return list.setCount(0);
    domUint* indexes = &list[0];
    for (size_t i = 0; i < count; i++) {
        for (const auto& column : columns)
            row[column.place] = uint32_t(column.range.first + indexes[i * stride + column.offset]);
        // Writing in place works because the number of corner i lands at i, and the corners still
        // to be read start at (i + 1) * stride. With stride 2, corner 1 is read from 2 and 3 and
        // its number goes to 1.
        indexes[i] = number(row.data());
    }
    list.setCount(count);
}

template <class Number>
static void numberPrimitive(const MeshSourceInfo& info, Primitive& primitive, Number number)
{
    auto columns = getColumns(info, primitive);
    uint64_t stride = getMaxOffset(*primitive.inputs) + 1;
    // The highest possible offset would wrap the stride to 0, so that is tested before isInRange
    // divides by it. One bad list empties all lists of the primitive.
    bool isFine = !columns.empty() && stride
        && std::ranges::all_of(
            primitive.lists, [&](auto list) { return isInRange(*list, stride, columns); });
    // Sources that this primitive has no input for stay at kNone.
    std::vector<uint32_t> row(info.sources.size() + 1, VertexSet::kNone);
    for (auto list : primitive.lists) {
        if (isFine)
            numberCorners(*list, stride, columns, row, number);
        else
            list->clear();
    }
    for (size_t i = 0; i < primitive.inputs->getCount(); i++)
        (*primitive.inputs)[i]->setOffset(0);
}

static VertexSet numberVertices(MeshSourceInfo& info, bool withUnusedPositions)
{
    // One set serves all primitives, so that a number means the same vertex throughout the mesh
    // and one order fits each source.
    VertexSet vertices(info.positionCount, info.sources.size(), info.sameSources);
    for (auto& primitive : info.primitives)
        numberPrimitive(info, primitive, [&](const uint32_t* row) { return vertices.insert(row); });
    std::vector<uint32_t> row(info.sources.size() + 1, VertexSet::kNone);
    // Each position also gets a row without other sources, so that one which no corner uses still
    // has a vertex. Morphs need this, as base and target may use different positions.
    for (row[0] = 0; withUnusedPositions && row[0] < info.positionCount; row[0]++)
        vertices.insert(row.data());
    return vertices;
}

// Geometries

void Deindexer::deindexGeometry(domGeometry* geometry)
{
    // The entry is made before the checks, so a geometry is tried once; numbering it again would
    // take the new vertices for old positions. Its order stays empty when its sources were left as
    // they are.
    auto [entry, isNew] = orders.try_emplace(geometry);
    auto mesh = geometry->getMesh().cast();
    if (!isNew || !mesh)
        return;
    if (!mesh->getVertices()) {
        ZDRIOLogErr("<vertices> not found in mesh, please check the document for consistency");
        return;
    }
    MeshSourceInfo info(mesh);
    auto vertices = numberVertices(info, morphed.contains(geometry));
    // The old position of each new vertex: 4, 5, 4 means that vertices 0 and 2 both came from
    // position 4.
    auto& order = entry->second = vertices.copyColumn(0);
    if (order.empty())
        return;
    for (const auto& source : info.vertexSources)
        reorderSource(source, order);
    for (size_t i = 0; i < info.sources.size(); i++)
        reorderSource(info.sources[i], vertices.copyColumn(i + 1));
    reorderSkins(geometry, order);
}

// Skins

// The influences of one vertex in <v>.
struct Influences {
    // Both are in single values, not in influences: 3 influences with stride 2 have a count of 6.
    size_t first = 0;
    size_t count = 0;
};

// Rebuilds the weights of each skin on this geometry so that vertex i has those of order[i]. The
// order must refer to the entries as they stand now, which after a first call are no longer the
// document's.
void Deindexer::reorderSkins(domGeometry* geometry, const Order& order)
{
    auto bound = skins.find(geometry);
    if (bound == skins.end())
        return;
    for (auto skin : bound->second) {
        auto weights = skin->getVertex_weights().cast();
        if (!weights || !weights->getVcount() || !weights->getV())
            continue;
        auto& counts = weights->getVcount()->getValue();
        auto& values = weights->getV()->getValue();
        uint64_t stride = getMaxOffset(weights->getInput_array()) + 1;
        std::vector<Influences> old(counts.getCount());
        bool isWhole =
            std::ranges::all_of(order, [&](uint32_t position) { return position < old.size(); });
        size_t next = 0;
        for (size_t i = 0; stride && i < old.size(); i++) {
            // Counts are cut to what is left: with 4 values, stride 2 and a count of 5, available
            // is 2 and the vertex gets 4 values. So next doesn't pass the end.
            uint64_t available = (values.getCount() - next) / stride;
            isWhole = isWhole && counts[i] <= available;
            old[i] = {next, size_t(std::min<uint64_t>(counts[i], available) * stride)};
            next += old[i].count;
        }
        if (!isWhole)
            ZDRIOLogWarn("[Deindexer] The skin with source %s lacks the weights of some vertices",
                skin->getSource().str());

        size_t total = 0;
        for (uint32_t position : order)
            total += position < old.size() ? old[position].count : 0;
        // A position belongs to a few vertices. Weights that a document repeats for thousands would
        // fill the memory.
        if (total > 64 * values.getCount() + 1024) {
            ZDRIOLogErr("[Deindexer] The weights of a skin repeat too often, leaving them out");
            // Without old entries each vertex gets a count of 0, and the counts still match the
            // vertices.
            old.clear();
            total = 0;
        }
        // A position can be wanted twice or out of order, so the old values have to stay until the
        // copy is complete.
        std::vector<domInt> copy;
        copy.reserve(total);
        counts.setCount(order.size());
        for (size_t i = 0; i < order.size(); i++) {
            auto influences = order[i] < old.size() ? old[order[i]] : Influences();
            counts[i] = influences.count / std::max<uint64_t>(stride, 1);
            for (size_t k = 0; k < influences.count; k++)
                copy.push_back(values[influences.first + k]);
        }
        values.setCount(copy.size());
        std::ranges::copy(copy, values.getCount() ? &values[0] : nullptr);
        weights->setCount(order.size());
    }
}

void Deindexer::findSkins()
{
    for (auto skin : dae->getDatabase()->typeLookup<domSkin>()) {
        auto geometry = resolve<domGeometry>(skin->getSource());
        auto controller = resolve<domController>(skin->getSource());
        // A skin over a morph counts for the morph's base, whose vertices its weights belong to.
        if (controller && controller->getMorph())
            geometry = resolve<domGeometry>(controller->getMorph()->getSource());
        if (geometry)
            skins[geometry].push_back(skin);
    }
}

// Morphs

// As they will be found when the mesh is reordered.
static uint64_t countPositions(domGeometry* geometry)
{
    auto mesh = geometry->getMesh().cast();
    auto vertices = mesh ? mesh->getVertices().cast() : nullptr;
    uint64_t count = 0;
    for (size_t i = 0; vertices && !count && i < vertices->getInput_array().getCount(); i++) {
        auto input = vertices->getInput_array()[i];
        auto source = daeSafeCast<domSource>(resolveInput(mesh, input->getSource()));
        if (source && getAttribute(input, "semantic") == "POSITION")
            count = SourceValues(source).count;
    }
    return count;
}

// Before anything is reordered: afterwards the counts are others.
bool Deindexer::findMorphs()
{
    bool areFine = true;
    for (auto element : dae->getDatabase()->typeLookup<domMorph>()) {
        Morph morph{element, resolve<domGeometry>(element->getSource()), {}};
        if (!morph.base || !getMorphTargets(element, morph.targets))
            continue;
        uint64_t baseCount = countPositions(morph.base);
        for (auto target : morph.targets) {
            uint64_t count = countPositions(target);
            if (count == baseCount)
                continue;
            ZDRIOLogErr("Deindexer: source %s has a count of %llu, but the morphed source %s has a "
                        "count of %llu",
                getAttribute(target, "id"), count, getAttribute(morph.base, "id"), baseCount);
            ZDRIOLogErr(
                "Deindexer: Detected a morph target and a morph source which do not have the "
                "same number of vertices");
            areFine = false;
        }
        // Marked for numberVertices, so that positions without a corner are kept in these meshes.
        morphed.insert(morph.base);
        morphed.insert(morph.targets.begin(), morph.targets.end());
        morphs.push_back(std::move(morph));
    }
    return areFine;
}

// All identifiers in the copy get the suffix, and the references between them.
static void renameAll(daeElement* element, const std::string& suffix)
{
    if (std::string id = getAttribute(element, "id"); !id.empty())
        element->setAttribute("id", (id + suffix).c_str());
    // With the suffix _b, the identifier pos becomes pos_b and the source #pos becomes #pos_b. A
    // source that doesn't start with # stays.
    if (std::string source = getAttribute(element, "source"); source.starts_with('#'))
        element->setAttribute("source", (source + suffix).c_str());
    for (auto child : getChildren(element))
        renameAll(child, suffix);
}

// A target that already follows another base. Null when there are too many of them.
domGeometry* Deindexer::copyTarget(const Morph& morph, size_t index)
{
    static constexpr uint64_t kMaximumCopiedValues = 1 << 25;
    auto target = morph.targets[index];
    // The total runs over all morphs of the pass. Once it is past 33554432 values, later copies
    // are refused too.
    if (copiedValues <= kMaximumCopiedValues) // else it would count for each morph, and in vain
        copiedValues += countValues(target);
    if (copiedValues > kMaximumCopiedValues)
        return nullptr;
    auto suffix = makeFreeSuffix(target, getAttribute(target, "id"), orders.size());
    auto copy = copyElement(target);
    renameAll(copy, suffix);
    auto parent = target->getParent();
    if (parent->getMeta()->getAllowsAny()) // without the order that the model's function looks at
        placeElement(parent, copy);
    else
        parent->placeElementAfter(target, copy);

    auto input = morph.element->getTargets()->getInput_array();
    std::string name = getAttribute(copy, "id");
    // An entry is pointed to the copy only at this index and only if it names the target, so the
    // morph's other sources and other morphs keep theirs.
    for (size_t i = 0; i < morph.element->getSource_array().getCount(); i++) {
        auto source = morph.element->getSource_array()[i];
        if (auto references = source->getIDREF_array(); references
            && index < references->getValue().getCount()
            && references->getValue()[index].getID() == getAttribute(target, "id"))
            references->getValue()[index].setID(name.c_str());
        if (auto names = source->getName_array(); names && index < names->getValue().getCount()
            && names->getValue()[index] == getAttribute(target, "id"))
            *reinterpret_cast<daeStringRef*>(&names->getValue()[index]) = name.c_str();
    }
    return static_cast<domGeometry*>(copy.cast());
}

// Calls back with the vertices that both meshes have at the same corner.
template <class Use> static void forEachCommonCorner(domMesh* base, domMesh* target, Use use)
{
    // Both meshes must be numbered already, with one index for each corner. Primitives, lists and
    // corners are paired by their place, and what one mesh has more is passed over.
    auto primitives = getPrimitives(base), others = getPrimitives(target);
    for (size_t i = 0; i < std::min(primitives.size(), others.size()); i++) {
        const auto &lists = primitives[i].lists, &otherLists = others[i].lists;
        for (size_t k = 0; k < std::min(lists.size(), otherLists.size()); k++) {
            size_t count = std::min(lists[k]->getCount(), otherLists[k]->getCount());
            for (size_t n = 0; n < count; n++)
                use((*lists[k])[n], (*otherLists[k])[n]);
        }
    }
}

// Fills the gaps: the first vertex of the other mesh that is at the same position.
static void completeVertices(std::vector<uint32_t>& vertices,
    const std::vector<uint32_t>& positions, const std::vector<uint32_t>& otherPositions)
{
    // Large enough for the positions of both meshes. Neither vector may be empty, which followBase
    // sees to.
    std::vector<uint32_t> otherAtPosition(
        std::max(std::ranges::max(positions), std::ranges::max(otherPositions)) + size_t(1),
        VertexSet::kNone);
    // Backwards, so that the first vertex is written last and stays: positions 4, 5, 4 leave 0 for
    // 4.
    for (size_t i = otherPositions.size(); i-- > 0;)
        otherAtPosition[otherPositions[i]] = uint32_t(i);
    for (size_t i = 0; i < vertices.size(); i++) {
        if (vertices[i] == VertexSet::kNone)
            vertices[i] = otherAtPosition[positions[i]];
    }
}

// Each vertex of the base gets what the target has at the same corner, so that normals fit, or else
// at the same position.
void Deindexer::reorderTarget(domGeometry* target, const Order& own, domGeometry* base)
{
    const Order& order = orders[base];
    // ownVertices has a target vertex for each base vertex, newVertices the way back. Base order
    // 4, 5, 4 with corners 0, 1, 2 and target order 5, 4 with corners 1, 0, 1 give ownVertices 1,
    // 0, 1 and newVertices 1, 2.
    Order ownVertices(order.size(), VertexSet::kNone), newVertices(own.size(), VertexSet::kNone);
    forEachCommonCorner(base->getMesh(), target->getMesh(), [&](domUint vertex, domUint ownVertex) {
        if (order[vertex] == own[ownVertex] && ownVertices[vertex] == VertexSet::kNone) {
            ownVertices[vertex] = uint32_t(ownVertex);
            newVertices[ownVertex] = uint32_t(vertex);
        }
    });
    completeVertices(ownVertices, order, own);
    completeVertices(newVertices, own, order);

    MeshSourceInfo info(target->getMesh(), true);
    for (const auto& sources : {info.vertexSources, info.sources}) {
        for (const auto& source : sources)
            reorderSource(source, ownVertices);
    }
    bool isWhole = !std::ranges::count(newVertices, VertexSet::kNone); // else it is damaged
    for (auto& primitive : info.primitives) {
        for (auto list : primitive.lists) {
            if (!isWhole)
                list->clear();
            for (size_t i = 0; i < list->getCount(); i++)
                (*list)[i] = newVertices[(*list)[i]];
        }
    }
    // The weights already follow the target's own order, so they need ownVertices here, not the
    // base's order.
    reorderSkins(target, ownVertices);
    // deindexGeometry then passes this geometry over, and followBase finds the orders equal if the
    // same base asks again.
    orders[target] = order;
}

void Deindexer::followBase(const Morph& morph, size_t index)
{
    auto target = morph.targets[index];
    if (!target->getMesh()) {
        ZDRIOLogErr("[Deindexing] Target %d of a morph does not have a mesh", int(index));
        return;
    }
    // Asked before deindexGeometry, which adds the entry. A target that was already shown, skinned
    // or used by another morph must keep its order for that use.
    bool isShared = orders.contains(target);
    deindexGeometry(target);
    // A copy, because reorderTarget puts the base's order in this entry.
    const Order own = orders[target];
    if (own.empty() || orders[morph.base].empty() || own == orders[morph.base])
        return;
    auto copy = isShared ? copyTarget(morph, index) : target;
    if (copy)
        reorderTarget(copy, own, morph.base);
    else
        ZDRIOLogErr("[Deindexer] Too many morphs share their targets");
}

int Deindexer::execute()
{
    auto database = dae->getDatabase();
    separateMeshes(database);
    if (!findMorphs())
        return 1;
    findSkins();
    // What is shown by itself keeps an order of its own.
    for (auto instance : database->typeLookup<domInstance_geometry>()) {
        if (auto geometry = resolve<domGeometry>(instance->getUrl()))
            deindexGeometry(geometry);
    }
    for (const auto& bound : skins)
        deindexGeometry(bound.first);
    // Bases come before targets, which need an order to follow. A target that is itself a base is
    // numbered here, and copied later if the orders differ.
    for (const auto& morph : morphs)
        deindexGeometry(morph.base);
    for (const auto& morph : morphs) {
        for (size_t i = 0; i < morph.targets.size(); i++)
            followBase(morph, i);
    }
    // The rest; geometries that have an entry return at once, among them the copies.
    for (auto geometry : database->typeLookup<domGeometry>())
        deindexGeometry(geometry);
    return 0;
}

} // namespace ZDRIOCollada
