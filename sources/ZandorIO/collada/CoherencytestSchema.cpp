/*
 * Validates the text of the first document against the COLLADA schema with libxml2 and counts the
 * errors that are not tolerated. The text is parsed into a tree, the schema is loaded from the
 * library's resources, and libxml2 then hands each finding to a callback. The callback logs
 * warnings and tolerated errors, counts the others in a record on the validating method's stack
 * and, when details are wanted, appends an error with message and line to the shared list. Text
 * that cannot be parsed gives 0 faults, a schema that cannot be loaded gives 1.
 */
#include "ZandorIO/collada/CoherencytestInternal.h"

#include "Host/Base/HBNumber.h"
#include "Host/Base/HBPreferences.h"
#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorIO/ZDRSceneSourceOptions.h"
#include "ZandorRuntime/Foundation/ZDRError.h"

#include <libxml/catalog.h>
#include <libxml/parser.h>
#include <libxml/xmlschemas.h>

#include <algorithm>
#include <memory>

namespace ZDRIOCollada {

static std::string_view view(const xmlChar* text)
{
    // Null becomes an empty view, so names can be compared without a check. The view borrows the
    // tree's memory and ends with it.
    return text ? reinterpret_cast<const char*>(text) : "";
}

// An error of the schema as the list of tolerances sees it.
struct SchemaError {
    // The views borrow from the xmlError and its tree, so this lives no longer than one callback.
    int code;
    std::string_view message, value, element, parent;
    xmlNode* node;

    bool isBadValue() const { return code == XML_SCHEMAV_CVC_DATATYPE_VALID_1_2_1; }
    bool isMisplaced() const { return code == XML_SCHEMAV_ELEMENT_CONTENT; }
    // White space between the tags is a child too: only an element with nothing at all inside
    // counts as empty.
    bool isEmpty() const { return isMisplaced() && node && !node->children; }
    bool says(std::string_view text) const { return message.find(text) != message.npos; }
    bool liesIn(std::string_view name) const
    {
        // Begins with the node itself, so an error on the named element counts as lying in it. A
        // null node lies in nothing.
        for (auto at = node; at; at = at->parent) {
            if (view(at->name) == name)
                return true;
        }
        return false;
    }
    bool followsTexture() const
    {
        // One text node is stepped over, so an indented sibling is still found. A comment between
        // the two elements ends the search with false.
        auto before = node ? node->prev : nullptr;
        if (before && before->type == XML_TEXT_NODE)
            before = before->prev;
        return before && view(before->name) == "texture";
    }
};

// What tools are known to write, and does no harm.
struct Tolerance {
    bool (*applies)(const SchemaError& error);
    const char* message;
};

static bool isOneOf(std::string_view name, std::initializer_list<std::string_view> names)
{
    return std::ranges::find(names, name) != names.end();
}

// The first entry that applies wins, which decides only the message in the log. An entry holds no
// state: its test is a lambda without captures, which converts to a plain function pointer.
static constexpr Tolerance kTolerances[] = {
    {[](const SchemaError& e) { return e.isBadValue() && e.element == "texture"; },
        "Ignoring error XML_SCHEMAV_CVC_DATATYPE_VALID_1_2_1 on a texture element as it is a bit "
        "too "
        "harsh with texcoords\n"},
    {[](const SchemaError& e) { return e.isBadValue() && e.element == "source_data"; },
        "Ignoring error XML_SCHEMAV_CVC_DATATYPE_VALID_1_2_1 on a source_data element\n"},
    {[](const SchemaError& e) {
         // A list can be reported under a code of its own, hence two codes. The attribute is known
         // only from the wording of libxml2's message.
         return (e.isBadValue() || e.code == XML_SCHEMAV_CVC_DATATYPE_VALID_1_2_2)
             && e.element == "node" && e.says("layer");
     },
        "Ignoring error XML_SCHEMAV_CVC_DATATYPE_VALID_1_2_1 on a node element (Illusoft exports "
        "wrong layer attributes)\n"},
    {[](const SchemaError& e) { return e.isBadValue() && e.element == "init_from"; },
        "Ignoring an invalid URL exported by older exporters in an init_from element\n"},
    {[](const SchemaError& e) {
         return e.isBadValue() && (e.says("xs:ID") || e.says("xs:NCName"));
     },
        "Ignoring an invalid names or IDs exported by exporters\n"},
    {[](const SchemaError& e) {
         return e.isEmpty()
             && isOneOf(e.element, {"library_images", "library_effects", "library_materials"});
     },
        "Ignoring error concerning empty library_images elements"},
    {[](const SchemaError& e) { return e.isEmpty() && e.element == "technique_common"; },
        "Ignoring error concerning empty technique_common elements"},
    {[](const SchemaError& e) { return e.isEmpty() && e.element == "animation"; },
        "Ignoring error concerning empty animation elements"},
    {[](const SchemaError& e) {
         return e.isMisplaced() && e.element == "texture" && e.followsTexture();
     },
        "Ignoring error concerning multiple texture elements"},
    {[](const SchemaError& e) {
         return e.isMisplaced() && e.element == "emission"
             && isOneOf(e.parent, {"phong", "lambert", "blinn"});
     },
        "Ignoring error concerning slots exported in the wrong order"},
    {[](const SchemaError& e) {
         // No code is asked for here: whatever is wrong at any depth inside these elements is let
         // through, but for instance_physics_scene only errors on the element itself.
         return e.liesIn("extra") || e.liesIn("library_physics_models")
             || e.liesIn("library_physics_scenes") || e.element == "instance_physics_scene";
     },
        "Ignoring error from an extra or physics element"},
    {[](const SchemaError& e) { return e.isMisplaced() && e.element == "annotate"; },
        "Ignoring error concerning <annotate> elements"},
    {[](const SchemaError& e) {
         // Only references into the same document, which begin with '#', are let through. A bad
         // URL to another file still counts.
         return e.isBadValue() && e.says("'url'")
             && e.says("is not a valid value of the atomic type 'xs:anyURI'")
             && e.value.starts_with('#');
     },
        "Ignoring an invalid URL attribute error"},
    {[](const SchemaError& e) {
         return e.isBadValue() && e.element == "visual_scene" && e.value.empty()
             && (e.says("'id'") || e.says("'name'"));
     },
        "Ignoring an empty ID or name attribute on visual_scene error"},
    {[](const SchemaError& e) {
         return e.isMisplaced() && e.element == "node" && e.says("node") && e.says("extra");
     },
        "Ignoring error concerning <extra> and <node> exported in the wrong order"},
    {[](const SchemaError& e) {
         return e.isMisplaced() && e.element == "subject" && e.parent == "asset";
     },
        "Ignoring error concerning <subject> and <title> exported in the wrong order"},
    {[](const SchemaError& e) {
         return e.isMisplaced() && e.element == "canvas_aspect" && e.parent == "asset";
     },
        "Ignoring error concerning non-existent canvas_aspect element"},
};

// Travels through libxml2 as the callback's untyped context, and is read once validation has
// returned.
struct Coherencytest::SchemaFaults {
    Coherencytest* test;
    const char* documentURL;
    int count = 0;
};

void Coherencytest::addSchemaError(void* context, xmlError* error)
{
    auto faults = static_cast<SchemaFaults*>(context);
    std::string_view message = error->message ? error->message : "";
    if (error->level != XML_ERR_ERROR) {
        ZDRIOLogWarn("Schema validation warning: msg=%s (%s:%d) (code %d)", message,
            faults->documentURL, error->line, error->code);
        return;
    }
    auto node = static_cast<xmlNode*>(error->node);
    // Without a node the names are empty, so tolerances that ask for an element's name do not
    // apply.
    SchemaError described{error->code, message, error->str1 ? error->str1 : "",
        node ? view(node->name) : "", node && node->parent ? view(node->parent->name) : "", node};
    // An unset preference means lenient. In strict mode the table is not consulted and each error
    // counts.
    if (!HBPreferenceGetBoolean("UseIOStrictMode", kHBPreferencesFrameworkDomain).value_or(false)) {
        for (const auto& tolerance : kTolerances) {
            if (tolerance.applies(described)) {
                ZDRIOLogWarn("%s", tolerance.message);
                return;
            }
        }
    }
    // Counted before the question whether details are wanted, so the number is the same either
    // way.
    faults->count++;
    if (!faults->test->detailedErrors)
        return;
    // Fields of lines end at 65,535; the node knows more.
    long line = node ? xmlGetLineNo(node) : error->line;
    // The general error serves as a template: its user info is copied, then the suggestion and the
    // line are replaced by those of this fault.
    auto general = ZDRSceneSourceCreateMalformedDocumentError(true);
    auto info = HBDictionaryCreateMutableCopy(general->userInfo);
    info->set(kHBErrorRecoverySuggestionKey, HBStringCreateWithFormat("%s", message));
    info->set(VORConsistencyLineNumberErrorKey, HBNumberCreate(int32_t(line)));
    faults->test->detailedErrors->append(
        HBErrorCreate(kZDRVorlaneErrorDomain, kSchema, info).get());
}

// Null when a file is missing: without that of the XML namespace, the parser would ask the network.
static std::unique_ptr<xmlSchema, void (*)(xmlSchema*)> readSchema()
{
    std::unique_ptr<xmlSchema, void (*)(xmlSchema*)> schema(nullptr, xmlSchemaFree);
    auto url = HBLibraryResourceCopyURL("COLLADASchema", "xsd");
    auto namespaceURL = HBLibraryResourceCopyURL("xml", "xsd");
    // The caller takes a null schema as a validation that cannot be done.
    if (!url || !namespaceURL)
        return schema;
    static std::string known; // the process's catalog keeps it
    // A path that is already known is not added again, so repeated checks do not fill the catalog
    // with equal entries. The entry must be there before the schema is parsed, since that is when
    // its import is looked up.
    if (std::string local(namespaceURL->text()->text()); known != local) {
        known = local;
        xmlInitializeCatalog();
        xmlCatalogAdd(BAD_CAST "rewriteURI", BAD_CAST "http://www.w3.org/2001/03/xml.xsd",
            BAD_CAST known.c_str());
    }
    std::unique_ptr<xmlSchemaParserCtxt, void (*)(xmlSchemaParserCtxt*)> parser(
        xmlSchemaNewParserCtxt(url->text()->utf8()), xmlSchemaFreeParserCtxt);
    if (parser)
        schema.reset(xmlSchemaParse(parser.get()));
    return schema;
}

int Coherencytest::CHECK_validateDocument(xmlDoc* document, const char* baseURL)
{
    // Declared before the validation context, and therefore freed after it, because the context
    // uses the schema.
    auto schema = readSchema();
    std::unique_ptr<xmlSchemaValidCtxt, void (*)(xmlSchemaValidCtxt*)> context(
        schema ? xmlSchemaNewValidCtxt(schema.get()) : nullptr, xmlSchemaFreeValidCtxt);
    if (!context) {
        ZDRIOLogWarn("Cannot perform validation, validation context could not be created");
        return 1;
    }
    SchemaFaults faults{this, baseURL};
    xmlSchemaSetValidStructuredErrors(context.get(), addSchemaError, &faults);
    // The result is ignored on purpose: it would also report errors that the table tolerates.
    xmlSchemaValidateDoc(context.get(), document);
    return faults.count;
}

// In a tree with a URL the parser looks through all elements before one that is wrong, for where it
// may have come from. That takes quadratic time, and there is but one text.
int Coherencytest::CHECK_xmlfile(const char* baseURL)
{
    // libxml2 takes the size as an int, so a longer text is treated like one that fails to parse.
    // XML_PARSE_BIG_LINES is what lets xmlGetLineNo answer lines beyond 65,535, and XML_PARSE_HUGE
    // lifts the parser's limits on size and depth.
    std::unique_ptr<xmlDoc, void (*)(xmlDoc*)> document(text.size() <= INT32_MAX
            ? xmlReadMemory(text.data(), int(text.size()), nullptr, nullptr,
                XML_PARSE_HUGE | XML_PARSE_BIG_LINES | XML_PARSE_NONET | XML_PARSE_NOERROR)
            : nullptr,
        xmlFreeDoc);
    if (!document) {
        ZDRIOLogErr("Failed to parse the XML document (base URL: %s)", baseURL);
        return 0;
    }
    return CHECK_validateDocument(document.get(), baseURL);
}

// There is one text, whatever it refers to.
int Coherencytest::CHECK_schema()
{
    // The URI only names the document in messages; nothing is read from it.
    return dae->getDocCount() ? CHECK_xmlfile(dae->getDoc(0)->getDocumentURI()->getURI()) : 0;
}

} // namespace ZDRIOCollada
