#pragma once

#include <dae.h>

#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

namespace ZDRIOCollada {

// Appends a new element to its parent. The model looks through all the children of a mesh or of
// <polygons> to place the next one, which takes quadratic time; here they are appended at once.
bool placeElement(daeElement* parent, daeElement* child);
// Takes primitives out of their mesh again, in linear time, too. The array is the mesh's own. To
// forget an element, the model looks through all of its kind; so they stay in an <extra>, which
// nobody reads.
void removePrimitives(daeElement* mesh, daeArray& primitives);

// Turns the text of documents into elements. Elements that the schema doesn't know are left out
// with all that they hold. A text that is no COLLADA 1.4 document, that breaks off, declares
// entities or nests too deeply, leaves nothing behind.
class Reader : public daeIOEmpty {
public:
    // The URI is the document's name: nothing is read from there. Null after an error.
    daeDocument* read(const daeURI& uri, std::string_view text);

    // The documents that elements of others are taken from, without a "#", in the order in which
    // the references stand.
    const std::vector<std::string>& references() const { return referencedDocuments; }

    // For the model itself, which must never open anything.
    daeInt read(const daeURI&, daeString) override { return DAE_ERROR; }
    daeInt setMeta(daeMetaElement* root) override
    {
        rootType = root;
        return DAE_OK;
    }

private:
    friend struct Parser;
    void noteReference(const daeURI& document, std::string_view text);

    daeMetaElement* rootType = nullptr;
    std::vector<std::string> referencedDocuments;
    std::unordered_set<std::string> knownReferences; // these, and how each document writes them
};

} // namespace ZDRIOCollada
