#pragma once

#include "ZandorIO/collada/ZDRIOColladaReaderInternal.h"

#include <dom/domCOLLADA.h>
#include <dom/domProfile_COMMON.h>
#include <dom/domProfile_GLSL.h>

#include <string_view>
#include <vector>

struct HBDictionary;
struct HBURL;

namespace ZDRIOCollada {

// The documents that one load has open: the one that is asked for, and those that it refers to.
class Documents {
public:
    Documents();
    Documents(const Documents&) = delete;
    Documents& operator=(const Documents&) = delete;

    // Null when it can't be read.
    domCOLLADA* open(HBURL* url, std::string_view text);

    // Opens the files that references lead to, until there is none left. Nothing comes from the
    // network. Two options deny more: safe mode the folders of the system, and
    // kZDRIOSceneSourceOverrideAssetURLs all but the asset folders and what is in them.
    void openReferencedDocuments(const HBDictionary* options);

    DAE& dae() { return model; }
    std::vector<domCOLLADA*> roots(); // in the order of opening

private:
    Reader reader; // outlives the model
    DAE model{nullptr, &reader, "1.4.1"};
    size_t referencesFollowed = 0;
};

} // namespace ZDRIOCollada
