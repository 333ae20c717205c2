#include "ZandorIO/collada/ZDRIOColladaReaderInternal.h"

#include "ZandorIO/collada/ZDRIOColladaImportInternal.h"
#include "ZandorIO/collada/ZDRIOColladaTypesInternal.h"
#include "ZandorRuntime/Foundation/ZDRArchiveLibrary.h"

#include <dae/daeErrorHandler.h>
#include <dae/daeMetaAttribute.h>
#include <dae/daeMetaElement.h>
#include <dae/daeMetaElementAttribute.h>
#include <dae/daeMetaGroup.h>
#include <dom/domAny.h>
#include <dom/domCOLLADA.h>
#include <dom/domCommon_color_or_texture_type.h>
#include <libxml/parser.h>

#include <algorithm>
#include <map>
#include <memory>
#include <set>

namespace ZDRIOCollada {

static constexpr std::string_view kNamespace = "http://www.collada.org/2005/11/COLLADASchema";
static constexpr size_t kMaximumDepth =
    kZDRMaximumArchivedDepth + 64; // of nodes, and what they hold
// The model copies the names of elements that the schema doesn't know into memory of this size.
static constexpr size_t kNameSize = 128;
// Of such an element. To add one, the model looks through the others.
static constexpr size_t kMaximumUnknownAttributes = 256;
// Declared around an element. To find its own, the parser looks through them.
static constexpr int kMaximumNamespaces = 1000;

static std::string_view view(const xmlChar* text)
{
    return text ? reinterpret_cast<const char*>(text) : "";
}

// Placing

static daeElementRefArray& getContents(daeElement* element)
{
    return *reinterpret_cast<daeElementRefArray*>(
        element->getMeta()->getContents()->getWritableMemory(element));
}

// The model tells the parts of its content models to nobody but derived ones.
struct ContentModel : daeMetaCMPolicy {
    static auto& getParts(daeMetaCMPolicy* model) { return model->*&ContentModel::_children; }
};

// Where a parent keeps its children of one type. Null when it can have only one.
static daeMetaElementArrayAttribute* findList(daeMetaCMPolicy* model, daeMetaElement* type)
{
    if (auto list = dynamic_cast<daeMetaElementArrayAttribute*>(model))
        return list->getElementType() == type ? list : nullptr;
    auto& parts = ContentModel::getParts(model);
    for (size_t i = 0; i < parts.getCount(); i++) {
        if (auto list = findList(parts[i], type))
            return list;
    }
    return nullptr;
}

// Whether such a child belongs to a group of the schema, for which the model makes an element of
// its own. Nobody here asks for those.
static bool isInGroup(daeMetaCMPolicy* model, daeElement* child)
{
    if (auto group = dynamic_cast<daeMetaGroup*>(model))
        return group->findChild(child->getElementName());
    auto& parts = ContentModel::getParts(model);
    for (size_t i = 0; i < parts.getCount(); i++) {
        if (isInGroup(parts[i], child))
            return true;
    }
    return false;
}

static void moveTo(daeElement* parent, daeElement* child)
{
    getContents(parent).append(child);
    child->setParentElement(parent);
}

bool placeElement(daeElement* parent, daeElement* child)
{
    // Some elements keep no common list, and hold few kinds of others.
    auto type = parent->getMeta();
    auto model = type->getContents() ? type->getCMRoot() : nullptr;
    bool holdsAnything = type->getAllowsAny() && !child->getMeta()->getIsAbstract();
    if (auto list = model ? findList(model, child->getMeta()) : nullptr) {
        // A list counts from there for its part in each choice.
        daeUInt order = 0;
        list->placeElement(parent, child, order, list->getCount(parent));
    } else if (!holdsAnything && (!model || !isInGroup(model, child))) {
        // The schema allows one or the other. Where a tool writes both, the texture shows.
        if (child->typeID() == domCommon_color_or_texture_type_complexType::domTexture::ID()) {
            if (auto color = parent->getChild("color"))
                parent->removeChildElement(color);
        }
        return parent->placeElement(child);
    }
    moveTo(parent, child);
    child->setDocument(parent->getDocument());
    return true;
}

daeElementRef copyElement(daeElement* element, const std::string& suffix)
{
    // Each element that the schema doesn't know has a type of its own.
    bool isUnknown = element->typeID() == domAny::ID();
    auto type = isUnknown ? domAny::registerElement(*element->getDAE()) : element->getMeta();
    daeElementRef copy = type->create();
    if (std::string_view(element->getElementName()) != copy->getElementName())
        copy->setElementName(element->getElementName());
    auto& attributes = element->getMeta()->getMetaAttributes();
    for (size_t i = 0; i < attributes.getCount(); i++) {
        if (isUnknown)
            copy->setAttribute(attributes[i]->getName(), element->getAttribute(i).c_str());
        else
            attributes[i]->copy(copy, element);
    }
    if (isUnknown)
        copy->setCharData(element->getCharData());
    else if (auto value = element->getCharDataObject())
        value->copy(copy, element);
    if (std::string id = getAttribute(copy, "id"); !id.empty() && !suffix.empty())
        copy->setAttribute("id", (id + suffix).c_str());
    for (auto child : getChildren(element))
        placeElement(copy, copyElement(child, suffix));
    return copy;
}

// The lists of elements of one type have types of their own.
static void dropStrangers(daeArray& children, const daeElement* parent)
{
    auto at = [&](size_t i) -> daeElementRef& {
        return *reinterpret_cast<daeElementRef*>(children.getRaw(i));
    };
    size_t count = 0;
    for (size_t i = 0; i < children.getCount(); i++) {
        if (at(i)->getParentElement() == parent)
            at(count++) = at(i);
    }
    children.setCount(count);
}

void removeElements(const std::vector<daeElement*>& elements)
{
    std::set<std::pair<daeElement*, daeMetaElementArrayAttribute*>> lists;
    std::map<daeElement*, daeElement*> attics; // by root
    for (auto element : elements) {
        auto parent = element->getParentElement();
        auto model = parent->getMeta()->getCMRoot();
        auto list = model ? findList(model, element->getMeta()) : nullptr;
        if (!list) {
            parent->removeChildElement(element);
            continue;
        }
        lists.insert({parent, list});
        auto& attic = attics[element->getDocument()->getDomRoot()];
        if (!attic)
            attic = element->getDocument()->getDomRoot()->add("extra")->add("technique");
        moveTo(attic, element);
    }
    for (auto [parent, list] : lists) {
        dropStrangers(*reinterpret_cast<daeArray*>(list->getWritableMemory(parent)), parent);
        if (parent->getMeta()->getContents())
            dropStrangers(getContents(parent), parent);
    }
}

// What is known between the parser's calls. An element joins the document before its own children
// are made: to insert whole trees takes quadratic time.
struct Parser {
    Reader& reader;
    const daeURI& uri;
    bool makesElements = true; // else it finds out whether the text can be read to its end
    xmlParserCtxt* context = nullptr;
    daeDocument* document = nullptr;
    std::vector<daeElement*> open{};
    size_t skippedLevels = 0;    // below an element that is left out
    std::string text{};          // of the innermost open element
    size_t freeElementsLeft = 0; // that may still come where the schema allows anything
    int declaredDefaults = 0;    // of attributes
    bool failed = false;

    void fail(const char* message)
    {
        daeErrorHandler::get()->handleError(message);
        failed = true;
        xmlStopParser(context);
    }

    std::string prepare(std::string value, daeMetaAttribute* attribute);
    void setAttributes(daeElement* element, int count, const xmlChar** attributes);
    daeElementRef makeElement(const std::string& name, std::string_view space);
    void begin(
        const std::string& name, std::string_view space, int count, const xmlChar** attributes);
    void end();
};

// Only plain texts keep the blanks around them.
std::string Parser::prepare(std::string value, daeMetaAttribute* attribute)
{
    auto kind = attribute->getType()->getTypeEnum();
    if (kind != daeAtomicType::StringRefType && !attribute->isArrayAttribute())
        value = trim(value);
    if (kind == daeAtomicType::ResolverType)
        reader.noteReference(uri, value);
    return value;
}

void Parser::setAttributes(daeElement* element, int count, const xmlChar** attributes)
{
    for (int i = 0; i < count; i++, attributes += 5) {
        std::string name(view(attributes[0]));
        if (attributes[1])
            name = std::string(view(attributes[1])) + ":" + name;
        std::string value(
            reinterpret_cast<const char*>(attributes[3]), size_t(attributes[4] - attributes[3]));
        if (auto attribute = element->getAttributeObject(name.c_str()))
            value = prepare(std::move(value), attribute);
        else if (element->getAttributeCount() >= kMaximumUnknownAttributes)
            continue;
        element->setAttribute(name.c_str(), value.c_str());
    }
}

// Null for one that has no place here.
daeElementRef Parser::makeElement(const std::string& name, std::string_view space)
{
    if (open.empty()) {
        bool isCollada = name == "COLLADA" && (space.empty() || space == kNamespace);
        return isCollada ? reader.rootType->create() : nullptr;
    }
    // The model would take an "any" in an unknown element for one of the same type, and free that
    // twice.
    bool isMistaken = name == "any" && open.back()->typeID() == domAny::ID();
    if (name.size() >= kNameSize || isMistaken)
        return nullptr;
    auto parent = open.back()->getMeta();
    bool holdsOnlyText = !parent->getCMRoot() && !parent->getAllowsAny();
    if (holdsOnlyText || (parent->getAllowsAny() && !freeElementsLeft))
        return nullptr;
    freeElementsLeft -= parent->getAllowsAny();
    return parent->create(name.c_str());
}

void Parser::begin(
    const std::string& name, std::string_view space, int count, const xmlChar** attributes)
{
    if (open.size() + skippedLevels >= kMaximumDepth)
        return fail("The elements are nested too deeply");
    if (context->nsNr > 2 * kMaximumNamespaces) // a prefix and an address for each
        return fail("The document has too many namespaces");
    if (skippedLevels || !makesElements) {
        skippedLevels++;
        return;
    }
    auto element = makeElement(name, space);
    if (element)
        setAttributes(element, count, attributes);
    if (open.empty()) {
        if (!element)
            return fail("This is no COLLADA 1.4 document");
        if (uri.getDAE()->getDatabase()->insertDocument(uri.getURI(), element, &document) != DAE_OK)
            return fail("The document is open already");
    } else if (!element || !placeElement(open.back(), element)) {
        daeErrorHandler::get()->handleWarning(("Leaving out the element " + name).c_str());
        skippedLevels++;
        return;
    }
    open.push_back(element);
    text.clear();
}

void Parser::end()
{
    if (skippedLevels) {
        skippedLevels--;
        return;
    }
    auto element = open.back();
    auto value = element->getCharDataObject();
    if (value && !trim(text).empty()) {
        // Long lists are not copied.
        bool isList = value->isArrayAttribute();
        value->stringToMemory(element, isList ? text.c_str() : prepare(text, value).c_str());
    }
    text.clear();
    open.pop_back();
}

void Reader::noteReference(const daeURI& document, std::string_view text)
{
    size_t mark = text.find('#');
    if (!mark || mark == text.npos)
        return;
    std::string name = makeURIText(text.substr(0, text.find_first_of("?#")));
    if (name.empty() || !knownReferences.insert(document.str() + " " + name).second)
        return;
    std::string other = daeURI(document, name).str();
    if (knownReferences.insert(other).second)
        referencedDocuments.push_back(other);
}

// The parser's calls

static Parser& parser(void* context)
{
    return *static_cast<Parser*>(context);
}

// The defaults that a document declares stand behind an element's own attributes. They are left
// out: one long text would come with each element.
static void beginElement(void* context, const xmlChar* name, const xmlChar* prefix,
    const xmlChar* space, int, const xmlChar**, int attributeCount, int defaultCount,
    const xmlChar** attributes)
{
    std::string fullName(view(name));
    if (prefix && view(space) != kNamespace)
        fullName = std::string(view(prefix)) + ":" + fullName;
    if (!parser(context).failed)
        parser(context).begin(fullName, view(space), attributeCount - defaultCount, attributes);
}

static void endElement(void* context, const xmlChar*, const xmlChar*, const xmlChar*)
{
    if (!parser(context).failed)
        parser(context).end();
}

static void addText(void* context, const xmlChar* text, int length)
{
    if (!parser(context).skippedLevels)
        parser(context).text.append(reinterpret_cast<const char*>(text), size_t(length));
}

// Entities can stand for texts of any length, and for files.
static void refuseEntity(
    void* context, const xmlChar*, int, const xmlChar*, const xmlChar*, xmlChar*)
{
    parser(context).fail("The document declares entities");
}

static void refuseUnparsedEntity(
    void* context, const xmlChar*, const xmlChar*, const xmlChar*, const xmlChar*)
{
    parser(context).fail("The document declares entities");
}

// For each element, the parser compares all defaults that are declared for it with each other.
static void countDefault(void* context, const xmlChar*, const xmlChar*, int, int,
    const xmlChar* value, xmlEnumeration* choice)
{
    static constexpr int kMaximumDefaults = 64;
    xmlFreeEnumeration(choice);
    if (value && ++parser(context).declaredDefaults > kMaximumDefaults)
        parser(context).fail("The document declares too many attributes");
}

static void reportError(void*, xmlErrorPtr error)
{
    if (error->level == XML_ERR_FATAL && error->message)
        daeErrorHandler::get()->handleError(error->message);
}

// In a tag, or in declarations before the first one, that go beyond a piece. The parser compares
// all of them with each other.
static bool hasTooManyAttributes(const xmlParserCtxt* context)
{
    static constexpr std::ptrdiff_t kMaximumAttributes = 10'000, kLongestDeclarations = 1 << 15;
    auto begin = context->input->cur, end = context->input->end;
    if (context->instate == XML_PARSER_DTD || context->progressive == XML_PARSER_DTD)
        return end - begin > kLongestDeclarations;
    return context->instate == XML_PARSER_START_TAG
        && std::count(begin, end, '=') > kMaximumAttributes;
}

// In pieces: the parser has a limit for the length of one text, but none for that of a document.
static bool parse(xmlParserCtxt* context, std::string_view text)
{
    static constexpr size_t kPiece = 1 << 16;
    while (!text.empty() && context->wellFormed && !context->disableSAX) {
        auto piece = text.substr(0, kPiece);
        text.remove_prefix(piece.size());
        xmlParseChunk(context, piece.data(), int(piece.size()), 0);
        if (hasTooManyAttributes(context))
            parser(context->userData).fail("An element has too many attributes");
    }
    xmlParseChunk(context, nullptr, 0, 1);
    return context->wellFormed;
}

// An entity makes the parser begin a document, which it leaves to its caller.
static void freeParser(xmlParserCtxt* context)
{
    xmlFreeDoc(context->myDoc);
    xmlFreeParserCtxt(context);
}

static bool parse(Parser& parser, std::string_view text)
{
    xmlSAXHandler calls{};
    calls.initialized = XML_SAX2_MAGIC;
    calls.startElementNs = beginElement;
    calls.endElementNs = endElement;
    calls.characters = addText;
    calls.ignorableWhitespace = addText;
    calls.cdataBlock = addText;
    calls.entityDecl = refuseEntity;
    calls.unparsedEntityDecl = refuseUnparsedEntity;
    calls.attributeDecl = countDefault;
    calls.serror = reportError;

    std::unique_ptr<xmlParserCtxt, void (*)(xmlParserCtxt*)> context(
        xmlCreatePushParserCtxt(&calls, &parser, nullptr, 0, nullptr), freeParser);
    if (!context)
        return false;
    parser.context = context.get();
    // Without the second one, "&amp;" in an attribute arrives as "&#38;". There are no other
    // entities.
    xmlCtxtUseOptions(context.get(), XML_PARSE_NONET | XML_PARSE_NOENT);
    return parse(context.get(), text) && !parser.failed;
}

daeDocument* Reader::read(const daeURI& uri, std::string_view text)
{
    // To forget an element, the model looks through all of its kind. So it never gets many of a
    // document that breaks off.
    static constexpr std::ptrdiff_t kMany = 20'000;
    Parser check{.reader = *this, .uri = uri, .makesElements = false};
    if (std::ranges::count(text, '<') > kMany && !parse(check, text))
        return nullptr;

    Parser parser{.reader = *this, .uri = uri};
    parser.text.reserve(text.size()); // no list is longer; what it doesn't need is never touched
    // Each takes a kilobyte, as nodes do. Those with a text are never too many: they have at least
    // eight letters, as in <a>1</a>.
    parser.freeElementsLeft = 25'000 + text.size() / 8;
    bool isWhole = parse(parser, text);
    if (!isWhole && parser.document)
        uri.getDAE()->getDatabase()->removeDocument(parser.document);
    return isWhole ? parser.document : nullptr;
}

} // namespace ZDRIOCollada
