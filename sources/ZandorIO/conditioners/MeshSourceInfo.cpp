/*
 * Collects what the corners and vertices of a mesh refer to, and changes the document's inputs
 * until each source can be given an order of its own. The constructor drives it: it reads the
 * vertices element, cuts foreign references, gives a source used with several offsets a copy for
 * each, joins sources of the same purpose and at last lists what the primitives use. Joining
 * leaves the indices in the primitives alone, so whoever reads them has to add the start that
 * getRange gives. The helpers for copying and naming elements also serve code outside the class.
 */
#include "ZandorIO/conditioners/MeshSourceInfoInternal.h"

#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorIO/collada/ZDRIOColladaImportInternal.h"
#include "ZandorIO/collada/ZDRIOColladaTypesInternal.h"

#include <algorithm>
#include <map>
#include <unordered_set>

namespace ZDRIOCollada {

// More than any renderer takes. Each costs memory for every vertex.
static constexpr size_t kMaximumSources = 32;

// An element without a <p> is entered too, with no lists. The lists are pointers into the
// document, so they are valid only while its elements live.
template <class Array> static void addSimple(std::vector<Primitive>& primitives, Array& elements)
{
    for (size_t i = 0; i < elements.getCount(); i++) {
        Primitive primitive{elements[i], &elements[i]->getInput_array(), {}};
        if (auto list = elements[i]->getP().cast())
            primitive.lists.push_back(&list->getValue());
        primitives.push_back(std::move(primitive));
    }
}

static void addLists(Primitive& primitive, domP_Array& lists)
{
    for (size_t i = 0; i < lists.getCount(); i++)
        primitive.lists.push_back(&lists[i]->getValue());
}

template <class Array> static void addStrips(std::vector<Primitive>& primitives, Array& elements)
{
    for (size_t i = 0; i < elements.getCount(); i++) {
        primitives.push_back({elements[i], &elements[i]->getInput_array(), {}});
        addLists(primitives.back(), elements[i]->getP_array());
    }
}

// Outline and holes go into the same flat row of lists, and nothing marks which is which.
static void addHoles(Primitive& primitive, domPolygons::domPh_Array& polygons)
{
    for (size_t i = 0; i < polygons.getCount(); i++) {
        if (auto outline = polygons[i]->getP().cast())
            primitive.lists.push_back(&outline->getValue());
        auto& holes = polygons[i]->getH_array();
        for (size_t k = 0; k < holes.getCount(); k++)
            primitive.lists.push_back(&holes[k]->getValue());
    }
}

std::vector<Primitive> getPrimitives(domMesh* mesh)
{
    std::vector<Primitive> primitives;
    addSimple(primitives, mesh->getTriangles_array());
    addStrips(primitives, mesh->getTristrips_array());
    addStrips(primitives, mesh->getTrifans_array());
    auto& polygons = mesh->getPolygons_array();
    for (size_t i = 0; i < polygons.getCount(); i++) {
        primitives.push_back({polygons[i], &polygons[i]->getInput_array(), {}});
        // All plain polygons come before those with holes, even where the document mixes them.
        addLists(primitives.back(), polygons[i]->getP_array());
        addHoles(primitives.back(), polygons[i]->getPh_array());
    }
    addSimple(primitives, mesh->getPolylist_array());
    addSimple(primitives, mesh->getLines_array());
    addStrips(primitives, mesh->getLinestrips_array());
    return primitives;
}

// An input emptied by disconnectForeignInputs gives null here, so the later steps pass over it.
daeElement* resolveInput(domMesh* mesh, const daeURI& uri)
{
    auto element = uri.originalStr().empty() ? nullptr : uri.getElement().cast();
    return element && element->getParent() == mesh ? element : nullptr;
}

// Inputs that name something else than a source of this mesh lose it. They stay there, since
// corners have an index for each offset.
template <class Array>
static void disconnectForeignInputs(domMesh* mesh, Array& inputs, const daeElement* vertices)
{
    for (size_t i = 0; i < inputs.getCount(); i++) {
        auto element = resolveInput(mesh, inputs[i]->getSource());
        bool isOwn = element && (daeSafeCast<domSource>(element) || element == vertices);
        // Inputs that are empty already are left out, so each broken reference is logged once.
        if (isOwn || inputs[i]->getSource().originalStr().empty())
            continue;
        ZDRIOLogErr(
            "[Deindexer] Found a source referencing %s which is not a vertices or input element",
            inputs[i]->getSource().str());
        inputs[i]->getSource().set("");
    }
}

// A source that can't follow the new order is passed over by whoever reads the mesh.
static bool addIfUsable(std::vector<SourceValues>& sources, domSource* source)
{
    SourceValues values(source);
    if (values.count && sources.size() < kMaximumSources) {
        sources.push_back(values);
        return true;
    }
    ZDRIOLogWarn("[Deindexer] The source %s has no values, or is one too many. Skipping it",
        getAttribute(source, "id"));
    if (values.accessor)
        values.accessor->setCount(0);
    return false;
}

// The order of the steps matters. belongsToVertices needs the vertex sources. separateInputs
// redirects inputs, which joinSources then groups by their source. addSources comes last, because
// it lists the sources that the inputs name in the end.
MeshSourceInfo::MeshSourceInfo(domMesh* mesh, bool isInOrder)
    : mesh(mesh)
    , primitives(getPrimitives(mesh))
{
    addVertexSources();
    for (auto& primitive : primitives) {
        disconnectForeignInputs(mesh, *primitive.inputs, mesh->getVertices().cast());
        separateInputs(primitive);
    }
    if (!isInOrder)
        joinSources();
    for (auto& primitive : primitives)
        addSources(primitive);
}

void MeshSourceInfo::addVertexSources()
{
    auto vertices = mesh->getVertices().cast();
    if (!vertices)
        return;
    auto& inputs = vertices->getInput_array();
    // With null for the vertices, an input of <vertices> that names <vertices> itself is cut as
    // well.
    disconnectForeignInputs(mesh, inputs, nullptr);
    for (size_t i = 0; i < inputs.getCount(); i++) {
        auto source = daeSafeCast<domSource>(resolveInput(mesh, inputs[i]->getSource()));
        // Two inputs may name the same source. It is entered once, but the second may still be the
        // one that says POSITION.
        auto known = std::ranges::find(vertexSources, source, &SourceValues::source);
        if (!source || (known == vertexSources.end() && !addIfUsable(vertexSources, source)))
            continue;
        // The first usable POSITION source decides. Unusable ones never get here, so 0 afterwards
        // means that there is none.
        if (!positionCount && getAttribute(inputs[i], "semantic") == "POSITION")
            positionCount = SourceValues(source).count;
    }
    if (!positionCount)
        ZDRIOLogErr("[Deindexer] Found a vertices element without a POSITION source");
}

int64_t MeshSourceInfo::findSource(const daeElement* source) const
{
    auto found = std::ranges::find(sources, source, &SourceValues::source);
    return found != sources.end() ? found - sources.begin() : -1;
}

bool MeshSourceInfo::belongsToVertices(const daeElement* source) const
{
    return std::ranges::find(vertexSources, source, &SourceValues::source) != vertexSources.end();
}

std::string makeFreeSuffix(daeElement* inDocumentOf, const std::string& identifier, size_t number)
{
    std::string suffix;
    // If "pos-2" is taken, a call with "pos" and 2 tries "pos-3" next, until the document has no
    // such identifier.
    do
        suffix = "-" + std::to_string(number++);
    while (findElementWithID(inDocumentOf, identifier + suffix));
    return suffix;
}

// Of its attributes, and of its text when that is no list of numbers.
static uint64_t countLetters(daeElement* element)
{
    uint64_t count = 0;
    for (size_t i = 0; i < element->getAttributeCount(); i++)
        count += element->getAttribute(i).size();
    auto text = element->getCharDataObject();
    bool holdsNumbers = !text || text->getType()->getTypeEnum() < daeAtomicType::StringRefType;
    return holdsNumbers ? count : count + element->getCharData().size();
}

uint64_t countValues(daeElement* element)
{
    // A source with short attributes whose only child is an array of 300 numbers counts 100 + (100
    // + 300) = 500.
    uint64_t count = std::max<uint64_t>(100, countLetters(element));
    auto value = element->getCharDataObject();
    // The memory may be read as a daeArray only when the value is an array, hence the question
    // before the cast.
    if (value && value->isArrayAttribute())
        count += reinterpret_cast<daeArray*>(value->getWritableMemory(element))->getCount();
    for (auto child : getChildren(element))
        count += countValues(child);
    return count;
}

domSource* copySource(domSource* source, domMesh* mesh, size_t number)
{
    // The suffix has to be free in the document of the mesh that takes the copy, which needn't be
    // the source's.
    auto suffix = makeFreeSuffix(mesh, getAttribute(source, "id"), number);
    auto copy = copyElement(source, suffix);
    placeElement(mesh, copy);
    return static_cast<domSource*>(copy.cast());
}

void setReference(daeURI& uri, daeElement* element)
{
    uri.set(makeURIText("#" + getAttribute(element, "id")));
}

// Sources are reordered as a whole, so one that is read through two offsets can't serve both. The
// first offset of a primitive keeps the original, and each further one gets a copy. `offsets`
// begins anew for each primitive while `copies` lasts for the mesh, so a second primitive uses the
// same copies again.
void MeshSourceInfo::separateInputs(Primitive& primitive)
{
    std::unordered_map<domSource*, std::vector<uint64_t>> offsets;
    for (size_t i = 0; i < primitive.inputs->getCount(); i++) {
        auto input = (*primitive.inputs)[i];
        auto source = daeSafeCast<domSource>(resolveInput(mesh, input->getSource()));
        if (!source)
            continue;
        auto& known = offsets[source];
        // The place of this offset among those seen for the source. Offsets 0, 1, 1, 2 give 0, 1,
        // 1, 2 and need two copies.
        size_t number = size_t(std::ranges::find(known, input->getOffset()) - known.begin());
        if (number == known.size() && number < kMaximumSources)
            known.push_back(input->getOffset());
        // Place 0 stays with the original. An input whose offset comes after the first 32 also
        // keeps it, which bounds the number of copies.
        if (!number || number == kMaximumSources)
            continue;
        auto& made = copies[source];
        // Places grow by one at a time, so one new copy is enough for made[number - 1] to exist.
        if (number > made.size())
            made.push_back(copySource(source, mesh, number + 1));
        setReference(input->getSource(), made[number - 1]);
    }
}

// Writes the values of all sources one behind the other. Components that some lack are 1.
static void fillWithAll(domSource* joined, const std::vector<SourceValues>& sources, size_t width)
{
    size_t count = 0, next = 0;
    for (const auto& source : sources)
        count += source.count;
    auto& values = joined->getFloat_array()->getValue();
    values.setCount(count * width);
    for (const auto& source : sources) {
        const auto& old = source.source->getFloat_array()->getValue();
        for (size_t i = 0; i < source.count; i++) {
            // Three components joined with sources of four get 1 as their fourth, which for a
            // colour means opaque.
            for (size_t k = 0; k < width; k++)
                values[next++] = k < source.width ? old[source.offset + i * source.stride + k] : 1;
        }
    }
    auto accessor = joined->getTechnique_common()->getAccessor();
    accessor->setOffset(0);
    accessor->setStride(width);
    accessor->setCount(count);
}

void MeshSourceInfo::join(const Purpose& purpose)
{
    const auto& all = purpose.sources;
    // The widest source is the model for the copy, since its accessor has room for the components
    // of all others.
    auto widest = std::ranges::max_element(all, {}, &SourceValues::width);
    auto joined = copySource(widest->source, mesh, 1);
    fillWithAll(joined, all, widest->width);
    // Sources of 3 and 5 values give 0, 3, 8. An input of the second then has the range {3, 5},
    // and its index 2 means value 5 of the joined source.
    std::vector<uint64_t> firsts{0};
    for (const auto& source : all)
        firsts.push_back(firsts.back() + source.count);
    for (auto [input, place] : purpose.inputs) {
        setReference(input->getSource(), joined);
        ranges[input] = {firsts[place], all[place].count};
    }
}

void MeshSourceInfo::joinSources()
{
    // By semantic and set. Some tools give all coordinates of a primitive the same one: then the
    // first mean the same as the first of another.
    using Name = std::pair<std::string, uint64_t>;
    // A sorted map, so that the order in which purposes are joined depends on their names and not
    // on addresses.
    std::map<std::pair<Name, size_t>, Purpose> purposes;
    for (const auto& primitive : primitives) {
        std::map<Name, size_t> uses;
        for (size_t i = 0; i < primitive.inputs->getCount(); i++) {
            domInputLocalOffset* input = (*primitive.inputs)[i];
            auto source = daeSafeCast<domSource>(resolveInput(mesh, input->getSource()));
            // fillWithAll reads floats only. What <vertices> names goes by the position's index
            // and must not be moved into a joined source.
            if (!source || !source->getFloat_array() || belongsToVertices(source))
                continue;
            SourceValues values(source);
            if (!values.count)
                continue;
            Name name(getAttribute(input, "semantic"), input->getSet());
            // The count tells apart inputs of one primitive with equal semantic and set: the first
            // TEXCOORD of set 0 joins the first of other primitives, the second the second.
            auto& purpose = purposes[{name, uses[name]++}];
            auto [place, isNew] = purpose.places.insert({source, purpose.sources.size()});
            if (isNew)
                purpose.sources.push_back(values);
            purpose.inputs.push_back({input, place->second});
        }
    }
    // Each source is copied once at most.
    std::unordered_set<const domSource*> copied;
    for (const auto& [key, purpose] : purposes) {
        bool isNew = std::ranges::none_of(
            purpose.places, [&](const auto& place) { return copied.contains(place.first); });
        // A single source has nothing to be joined with. If one of the sources went into an
        // earlier purpose, this whole purpose stays as it was.
        if (purpose.sources.size() == 1 || !isNew)
            continue;
        for (const auto& place : purpose.places)
            copied.insert(place.first);
        join(purpose);
    }
}

// An input that was not joined means its entire source.
MeshSourceInfo::Range MeshSourceInfo::getRange(
    const domInputLocalOffset* input, const SourceValues& source) const
{
    auto found = ranges.find(input);
    return found != ranges.end() ? found->second : Range{0, source.count};
}

void MeshSourceInfo::addSources(Primitive& primitive)
{
    std::vector<daeElement*> own;
    for (size_t i = 0; i < primitive.inputs->getCount(); i++) {
        auto element = resolveInput(mesh, (*primitive.inputs)[i]->getSource());
        auto source = daeSafeCast<domSource>(element);
        // `own` holds each source once, however many inputs name it, since its size is compared
        // with that of `sources` below.
        if (!source || std::ranges::count(own, element) || belongsToVertices(source))
            continue;
        if (findSource(source) < 0) {
            if (!addIfUsable(sources, source))
                continue;
            // Colours are multiplied with the material's.
            sources.back().missing = getAttribute((*primitive.inputs)[i], "semantic") == "COLOR";
            // A source that first turns up after the first primitive was lacking in that one. The
            // comparison of addresses works because the constructor passes references into
            // `primitives`.
            sameSources = sameSources && &primitive == primitives.data();
        }
        own.push_back(source);
    }
    // This finds the opposite case: if the first primitive uses two sources and the second just
    // one of them, 1 is not 2.
    sameSources = sameSources && own.size() == sources.size();
}

} // namespace ZDRIOCollada
