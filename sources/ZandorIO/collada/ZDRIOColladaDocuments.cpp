#include "ZandorIO/collada/ZDRIOColladaDocumentsInternal.h"

#include "Host/Base/HBData.h"
#include "Host/Base/HBDictionary.h"
#include "Host/Base/HBFile.h"
#include "Host/Base/HBNumber.h"
#include "Host/Base/HBURL.h"
#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorIO/Core/ZDRIOURLLoading.h"
#include "ZandorIO/ZDRSceneSourceOptions.h"
#include "ZandorIO/collada/ZDRIOColladaTypesInternal.h"

namespace ZDRIOCollada {

// Finds elements in the documents that are open, and opens none. Identifiers are stored as written,
// references have them escaped, and some tools escape both.
class ElementResolver : public daeURIResolver {
public:
    using daeURIResolver::daeURIResolver;
    daeString getName() override { return "ElementResolver"; }
    daeElement* resolveElement(const daeURI& uri) override
    {
        auto document = uri.getReferencedDocument();
        if (!document)
            return nullptr;
        if (uri.fragment().empty())
            return document->getDomRoot();
        auto element = dae->getDatabase()->idLookup(HBURLDecode(uri.fragment()), document);
        return element ? element : dae->getDatabase()->idLookup(uri.fragment(), document);
    }
};

Documents::Documents()
{
    replaceTypes(model);
    auto& resolvers = model.getURIResolvers().list();
    for (size_t i = 0; i < resolvers.getCount(); i++)
        delete resolvers[i];
    resolvers.clear();
    resolvers.append(new ElementResolver(model)); // destroyed with the model
}

// A text in memory may come with the zero at its string's end. UTF-16 has one in its first letter.
static std::string_view cutAtZero(std::string_view text)
{
    static constexpr size_t kFirstLetter = 4; // with the mark before it
    size_t end = text.find('\0');
    return end < kFirstLetter ? text : text.substr(0, end);
}

domCOLLADA* Documents::open(HBURL* url, std::string_view text)
{
    text = cutAtZero(text);
    auto name = url->copyAbsoluteURL()->text()->text();
    daeURI uri(model, escapeAuthority(name.substr(0, name.find_first_of("?#"))));
    auto document = reader.read(uri, text);
    // Some tools write names as their system has them, and call that UTF-8.
    if (!document && !HBStringCreate(text)) {
        auto converted = HBStringCreateWithBytes(text.data(), text.size(), HBEncoding::Windows1252);
        document = converted ? reader.read(uri, converted->text()) : nullptr;
    }
    return document ? daeSafeCast<domCOLLADA>(document->getDomRoot()) : nullptr;
}

static ZDRIOFolders findAssetFolders(const HBDictionary* options)
{
    ZDRIOFolders paths;
    auto folders = options->get<HBArray>(kZDRIOSceneSourceAssetDirectoryURLs);
    for (int64_t i = 0; folders && i < folders->count(); i++) {
        auto folder = folders->at<HBURL>(i);
        auto path = folder && folder->isFileURL() ? folder->copyFileSystemPath() : nullptr;
        if (auto real = path ? HBFileGetRealPath(path->text()) : std::nullopt)
            paths.push_back(*real);
    }
    return paths;
}

static HBRef<HBData> copyContent(HBURL* url, const HBDictionary* options)
{
    ZDRIOSearch search;
    search.isOffline = true;
    if (options && HBIsTrue(options->get(kZDRIOSceneSourceUseSafeMode)))
        search.denied = ZDRIOSetUpSafeModeLimitations();
    if (options && HBIsTrue(options->get(kZDRIOSceneSourceOverrideAssetURLs))) {
        search.allowed = findAssetFolders(options);
        if (search.allowed.empty())
            return nullptr;
    }
    auto found = url->isFileURL() ? ZDRIOCopyURLForInitialURL(url, search) : nullptr;
    return found ? ZDRCreateDataWithContentOfURL(found, nullptr) : nullptr;
}

void Documents::openReferencedDocuments(const HBDictionary* options)
{
    while (referencesFollowed < reader.references().size()) {
        std::string name = reader.references()[referencesFollowed++];
        if (model.getDatabase()->isDocumentLoaded(name.c_str()))
            continue;
        auto url = HBURLCreate(unescapeAuthority(name));
        auto content = url ? copyContent(url, options) : nullptr;
        if (!content
            || !open(
                url, {reinterpret_cast<const char*>(content->bytes()), size_t(content->length())}))
            ZDRIOLogWarn(
                "The document %s, which is referred to, can't be read", unescapeAuthority(name));
    }
}

std::vector<domCOLLADA*> Documents::roots()
{
    std::vector<domCOLLADA*> roots;
    for (daeUInt i = 0; i < model.getDatabase()->getDocumentCount(); i++) {
        if (auto root = daeSafeCast<domCOLLADA>(model.getDatabase()->getDocument(i)->getDomRoot()))
            roots.push_back(root);
    }
    return roots;
}

} // namespace ZDRIOCollada
