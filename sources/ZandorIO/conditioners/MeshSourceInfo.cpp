#include "ZandorIO/conditioners/MeshSourceInfoInternal.h"

#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorIO/collada/ZDRIOColladaImportInternal.h"
#include "ZandorIO/collada/ZDRIOColladaTypesInternal.h"

#include <algorithm>

namespace ZDRIOCollada {

// More than any renderer takes. Each costs memory for every vertex.
static constexpr size_t kMaximumSources = 32;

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
        addLists(primitives.back(), polygons[i]->getP_array());
        addHoles(primitives.back(), polygons[i]->getPh_array());
    }
    addSimple(primitives, mesh->getPolylist_array());
    addSimple(primitives, mesh->getLines_array());
    addStrips(primitives, mesh->getLinestrips_array());
    return primitives;
}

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

MeshSourceInfo::MeshSourceInfo(domMesh* mesh)
    : mesh(mesh)
    , primitives(getPrimitives(mesh))
{
    addVertexSources();
    for (auto& primitive : primitives)
        addSources(primitive);
}

void MeshSourceInfo::addVertexSources()
{
    auto vertices = mesh->getVertices().cast();
    if (!vertices)
        return;
    auto& inputs = vertices->getInput_array();
    disconnectForeignInputs(mesh, inputs, nullptr);
    for (size_t i = 0; i < inputs.getCount(); i++) {
        auto source = daeSafeCast<domSource>(resolveInput(mesh, inputs[i]->getSource()));
        auto known = std::ranges::find(vertexSources, source, &SourceValues::source);
        if (!source || (known == vertexSources.end() && !addIfUsable(vertexSources, source)))
            continue;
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

std::string makeFreeSuffix(daeElement* inDocumentOf, const std::string& identifier, size_t number)
{
    std::string suffix;
    do
        suffix = "-" + std::to_string(number++);
    while (findElementWithID(inDocumentOf, identifier + suffix));
    return suffix;
}

void MeshSourceInfo::separateInputs(Primitive& primitive)
{
    std::unordered_map<domSource*, std::vector<uint64_t>> offsets;
    for (size_t i = 0; i < primitive.inputs->getCount(); i++) {
        auto input = (*primitive.inputs)[i];
        auto source = daeSafeCast<domSource>(resolveInput(mesh, input->getSource()));
        if (!source)
            continue;
        auto& known = offsets[source];
        size_t number = size_t(std::ranges::find(known, input->getOffset()) - known.begin());
        if (number == known.size() && number < kMaximumSources)
            known.push_back(input->getOffset());
        if (!number || number == kMaximumSources)
            continue;
        auto& made = copies[source];
        if (number > made.size()) {
            auto suffix = makeFreeSuffix(mesh, getAttribute(source, "id"), number + 1);
            auto copy = source->clone(suffix.c_str());
            mesh->placeElement(copy);
            made.push_back(static_cast<domSource*>(copy.cast()));
        }
        input->getSource().set(makeURIText("#" + getAttribute(made[number - 1], "id")));
    }
}

void MeshSourceInfo::addSources(Primitive& primitive)
{
    disconnectForeignInputs(mesh, *primitive.inputs, mesh->getVertices().cast());
    separateInputs(primitive);
    std::vector<daeElement*> own;
    for (size_t i = 0; i < primitive.inputs->getCount(); i++) {
        auto element = resolveInput(mesh, (*primitive.inputs)[i]->getSource());
        auto source = daeSafeCast<domSource>(element);
        if (!source || std::ranges::count(own, element)
            || std::ranges::find(vertexSources, source, &SourceValues::source)
                != vertexSources.end())
            continue;
        if (findSource(source) < 0) {
            if (!addIfUsable(sources, source))
                continue;
            sameSources = sameSources && &primitive == primitives.data();
        }
        own.push_back(source);
    }
    sameSources = sameSources && own.size() == sources.size();
}

} // namespace ZDRIOCollada
