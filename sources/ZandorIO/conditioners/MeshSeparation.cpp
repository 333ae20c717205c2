/*
 * Redirects the inputs of each mesh whose sources lie under another parent. For each such source
 * it takes the mesh's own element of the same identifier if both are in one document, and
 * otherwise makes a copy. Copies are charged to one budget that all meshes draw on in turn, so an
 * early mesh can leave less for a later one. An input for which nothing could be made keeps its
 * old reference.
 */
#include "ZandorIO/conditioners/MeshSeparationInternal.h"

#include "ZandorIO/collada/ZDRIOColladaImportInternal.h"
#include "ZandorIO/conditioners/MeshSourceInfoInternal.h"

#include <algorithm>

namespace ZDRIOCollada {

struct MeshSeparator {
    domMesh* mesh;
    size_t number;                                           // of the mesh
    uint64_t& roomLeft;                                      // values that may still be copied
    std::unordered_map<std::string, daeElement*> children{}; // by identifier, once they are needed
    std::unordered_map<daeElement*, daeElement*> own{};      // in place of others; null: nothing

    daeElement* findNamesake(daeElement* element);
    daeElement* makeOwn(daeElement* element);
    template <class Array> void connect(Array& inputs);
};

// The mesh's own element with the identifier of another one.
daeElement* MeshSeparator::findNamesake(daeElement* element)
{
    // Built at the first question. Among children with the same identifier, insert keeps the
    // first.
    for (auto child : children.empty() ? getChildren(mesh) : std::vector<daeElement*>())
        children.insert({getAttribute(child, "id"), child});
    auto found = children.find(getAttribute(element, "id"));
    bool isMeant = element->getDocument() == mesh->getDocument() && found != children.end();
    return isMeant ? found->second : nullptr;
}

daeElement* MeshSeparator::makeOwn(daeElement* element)
{
    std::string identifier = getAttribute(element, "id");
    if (auto namesake = findNamesake(element)) {
        // Under the old identifier a reference could still lead to the other element. In the third
        // mesh "pos" becomes "pos-3", or the next free number. The map keeps the old name as its
        // key.
        identifier += makeFreeSuffix(mesh, identifier, number);
        namesake->setAttribute("id", identifier.c_str());
        return namesake;
    }
    auto source = daeSafeCast<domSource>(element);
    auto values = source ? source->getFloat_array().cast() : nullptr;
    uint64_t count = values ? values->getValue().getCount() : 0;
    if (!values || count > roomLeft)
        return nullptr;
    static constexpr uint64_t kPlain = 1000; // what any source has beside its values doesn't count
    // What a source has beside its floats is free up to 1000. With 300 floats and a rest of 1400
    // the charge is 300 + 400 = 700.
    uint64_t rest = countValues(source) - count;
    count += rest - std::min(rest, kPlain);
    if (count > roomLeft) {
        roomLeft = 0; // or it would count so many elements for each mesh, and in vain
        return nullptr;
    }
    roomLeft -= count;
    return copySource(source, mesh, number);
}

template <class Array> void MeshSeparator::connect(Array& inputs)
{
    for (size_t i = 0; i < inputs.getCount(); i++) {
        auto& uri = inputs[i]->getSource();
        auto element = uri.originalStr().empty() ? nullptr : uri.getElement().cast();
        if (!element || element->getParent() == mesh)
            continue;
        // Null goes in first, so a source that can't be replaced is tried once for each mesh, and
        // inputs that shared a source share its replacement.
        auto [place, isNew] = own.insert({element, nullptr});
        if (isNew)
            place->second = makeOwn(element);
        if (place->second)
            setReference(uri, place->second);
    }
}

void separateMeshes(daeDatabase* database)
{
    uint64_t roomLeft = 1 << 25;
    size_t number = 0;
    for (auto geometry : database->typeLookup<domGeometry>()) {
        auto mesh = geometry->getMesh().cast();
        if (!mesh)
            continue;
        MeshSeparator separator{mesh, ++number, roomLeft};
        if (auto vertices = mesh->getVertices())
            separator.connect(vertices->getInput_array());
        for (auto& primitive : getPrimitives(mesh))
            separator.connect(*primitive.inputs);
    }
}

} // namespace ZDRIOCollada
