#pragma once

#include <dae.h>

#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

namespace ZDRIOCollada {

// Appends a new element to its parent. To find the next one's place, the model looks through all
// that are there; in some lists that takes cubic time.
bool placeElement(daeElement* parent, daeElement* child);
// With all that it holds, for any place. The suffix is for the identifiers in the copy.
daeElementRef copyElement(daeElement* element, const std::string& suffix = "");
// Takes elements out of their parents. To forget them, the model looks through all of their kind;
// so they stay in an <extra> of the document, which nobody reads.
void removeElements(const std::vector<daeElement*>& elements);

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
