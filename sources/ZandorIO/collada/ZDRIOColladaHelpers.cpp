/*
 * Shared tools for reading a COLLADA document: they find elements by name, id or path, copy
 * attributes and numbers out of the document model, make keys for the library and tie texture
 * coordinate sets to the slots of an effect. Nearly all searches go through getChildren, which
 * hides the model's grouping elements, so callers see the tree as the text has it. The functions
 * keep no state of their own. Missing elements mostly come back as null or empty text, which lets
 * lookups be chained with one test at the end.
 */
#include "Host/Base/HBDictionary.h"
#include "Host/Base/HBFormat.h"
#include "Host/Base/HBNumber.h"
#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorIO/Core/ZDRIOUtils.h"
#include "ZandorIO/ZDRSceneSourceOptions.h"
#include "ZandorIO/collada/ZDRIOColladaImportInternal.h"
#include "ZandorIO/collada/ZDRIOColladaTypesInternal.h"
#include "ZandorRuntime/Core/ZDREffectCommonProfileBindInfo.h"
#include "ZandorRuntime/Core/ZDREffectSlot.h"
#include "ZandorRuntime/Math/ZDRMatrix4x4.h"

#include <dae/daeMetaElementAttribute.h>

#include <algorithm>
#include <deque>
#include <iterator>
#include <span>

bool ZDRIOColladaImport::isOn(const HBString* option) const
{
    return HBIsTrue(context->get(option));
}

// Elements by name

namespace ZDRIOCollada {

// Gives an empty list for null, which is what makes getChild and the searches built on it accept
// null.
std::vector<daeElement*> getChildren(daeElement* element)
{
    std::vector<daeElement*> children;
    if (!element)
        return children;
    // The model's own function takes quadratic time, but knows also the elements without this list.
    daeElementRefArray found;
    auto list = element->getMeta()->getContents();
    if (!list)
        element->getChildren(found);
    // The contents list is a member of the element, found through its meta description. It is read
    // in place, not copied.
    auto& all =
        list ? *reinterpret_cast<daeElementRefArray*>(list->getWritableMemory(element)) : found;
    for (size_t i = 0; i < all.getCount(); i++) {
        // Groups of the schema stand between some elements and what they hold in the text.
        if (!all[i]->getMeta()->getIsTransparent())
            children.push_back(all[i]);
        else
            std::ranges::copy(getChildren(all[i]), std::back_inserter(children));
    }
    return children;
}

// The first direct child with this name, or null, also when the element itself is null.
daeElement* getChild(daeElement* element, std::string_view name)
{
    for (auto child : getChildren(element)) {
        if (name == child->getElementName())
            return child;
    }
    return nullptr;
}

std::string getAttribute(daeElement* element, const char* name)
{
    // The model's own function prints texts into a stream.
    if (auto attribute = element ? element->getAttributeObject(name) : nullptr) {
        auto kind = attribute->getType()->getTypeEnum();
        // For these two types the memory of the attribute holds a pointer to the text, which is
        // null when nothing was set.
        if (kind == daeAtomicType::StringRefType || kind == daeAtomicType::TokenType) {
            auto text = *reinterpret_cast<daeString*>(attribute->getWritableMemory(element));
            return text ? text : "";
        }
    }
    // Numbers, enumerations and attributes unknown to the schema class take the slower way. A
    // missing attribute and an empty one both give empty text, so callers can't tell them apart.
    return element && element->hasAttribute(name) ? element->getAttribute(name) : "";
}

std::string getText(daeElement* element)
{
    return element && element->hasCharData() ? std::string(trim(element->getCharData())) : "";
}

// The memory must really hold count values of type Number, as the type switch in getNumbers makes
// sure.
template <class Number> static std::vector<double> copyNumbers(const char* values, size_t count)
{
    auto numbers = reinterpret_cast<const Number*>(values);
    return {numbers, numbers + count};
}

std::vector<double> getNumbers(daeElement* element)
{
    auto value = element ? element->getCharDataObject() : nullptr;
    if (!value)
        return {};
    const char* memory = value->getWritableMemory(element);
    size_t count = 1;
    // For a single value the memory is the number itself. For a list it is the array object, and
    // the numbers are in the raw data that it points to.
    if (value->isArrayAttribute()) {
        auto array = reinterpret_cast<const daeArray*>(memory);
        count = array->getCount();
        memory = array->getRawData();
    }
    switch (value->getType()->getTypeEnum()) {
    case daeAtomicType::DoubleType:
        return copyNumbers<daeDouble>(memory, count);
    case daeAtomicType::FloatType:
        return copyNumbers<daeFloat>(memory, count);
    case daeAtomicType::IntType:
        return copyNumbers<daeInt>(memory, count);
    case daeAtomicType::LongType:
        return copyNumbers<daeLong>(memory, count);
    case daeAtomicType::BoolType:
        return copyNumbers<daeBool>(memory, count);
    // Text and other types have no numbers, which looks the same to the caller as an empty list.
    default:
        return {};
    }
}

// Limited to the element's own document, because several loaded documents may use the same id.
daeElement* findElementWithID(daeElement* inDocumentOf, const std::string& identifier)
{
    return inDocumentOf->getDAE()->getDatabase()->idLookup(identifier, inDocumentOf->getDocument());
}

// Finds an element of the wanted type that shares the id and the document. The database gives
// matches from all loaded documents, so both are checked here.
daeElement* findNamesake(daeElement* element, daeInt type)
{
    std::string identifier = getAttribute(element, "id");
    if (identifier.empty())
        return nullptr;
    for (auto other : element->getDAE()->getDatabase()->idLookup(identifier)) {
        if (other->typeID() == type && other->getDocument() == element->getDocument())
            return other;
    }
    return nullptr;
}

// Null for empty text, so that callers can test the result and leave a name or ID unset.
HBRef<HBString> copyText(std::string_view text)
{
    return text.empty() ? nullptr : HBStringCreate(text);
}

// The nearest one.
template <class Test> static daeElement* findDescendant(daeElement* element, Test isWanted)
{
    // Goes through the tree level by level, so a child is found before a grandchild, and the first
    // in order wins within a level. The starting element itself isn't tested.
    std::deque<daeElement*> waiting{element};
    for (; !waiting.empty(); waiting.pop_front()) {
        for (auto child : getChildren(waiting.front())) {
            if (isWanted(child))
                return child;
            waiting.push_back(child);
        }
    }
    return nullptr;
}

static daeElement* followSIDs(daeElement* element, std::span<const std::string_view> sids)
{
    for (size_t i = 0; element && i < sids.size(); i++) {
        auto isNamed = [sid = sids[i]](daeElement* other) {
            return !sid.empty() && sid == getAttribute(other, "sid");
        };
        // Stays where it is if the element already has the sid, so a path may begin with the sid
        // of the top element itself. An empty sid matches nothing and ends the search with null.
        if (!isNamed(element))
            element = findDescendant(element, isNamed);
    }
    return element;
}

daeElement* findAtPath(daeElement* top, std::string_view path)
{
    auto names = HBSplit(path, "/");
    bool hasOnlySIDs = path.starts_with("./");
    if (hasOnlySIDs)
        names.erase(names.begin());
    // Tried first for each path, so a sid below the top wins over an id of the same name.
    auto element = followSIDs(top, names);
    if (element || hasOnlySIDs || names[0].empty())
        return element;
    // The first name is now taken as an id. For arm/bend, if no sid arm leads to bend below the
    // top, the element with the id arm is looked up and bend is searched from there.
    return followSIDs(findElementWithID(top, std::string(names[0])), std::span(names).subspan(1));
}

} // namespace ZDRIOCollada

using ZDRIOCollada::copyText;
using ZDRIOCollada::findDescendant;
using ZDRIOCollada::getAttribute;
using ZDRIOCollada::getChild;
using ZDRIOCollada::getChildren;
using ZDRIOCollada::getText;

// Extras

daeElement* ZDRIO_COLLADA_ExtraElementAtPath(
    const domExtra_Array& extras, const char* path, const char* profile)
{
    if (!extras.getCount()) // as nearly everywhere
        return nullptr;
    // Without a path the list is empty and the technique itself is the result.
    auto names = path ? HBSplit(path, ".") : std::vector<std::string_view>();
    for (size_t i = 0; i < extras.getCount(); i++) {
        const auto& techniques = extras[i]->getTechnique_array();
        for (size_t k = 0; k < techniques.getCount(); k++) {
            daeElement* element = techniques[k];
            std::string own = getAttribute(element, "profile");
            // Null and * accept each profile, and a technique that names no profile is accepted
            // for each request.
            if (profile && std::string_view(profile) != "*" && !own.empty() && own != profile)
                continue;
            // Each name may lie at any depth below the last one found. Only the nearest match is
            // followed: if the rest of the path isn't below it, the search goes on with the next
            // technique.
            for (size_t n = 0; element && n < names.size(); n++)
                element = findDescendant(element,
                    [&](daeElement* other) { return names[n] == other->getElementName(); });
            if (element)
                return element;
        }
    }
    return nullptr;
}

std::optional<std::string> ZDRIO_COLLADA_CopyExtraContentCStringAtPath(
    const domExtra_Array& extras, const char* path, const char* profile)
{
    auto element = ZDRIO_COLLADA_ExtraElementAtPath(extras, path, profile);
    // Nothing at the path and an empty element both give no value, but one that holds only spaces
    // gives empty text after trimming.
    if (!element || !element->hasCharData() || element->getCharData().empty())
        return std::nullopt;
    return getText(element);
}

HBRef<HBString> ZDRIO_COLLADA_CopyExtraContentStringAtPath(
    const domExtra_Array& extras, const char* path, const char* profile)
{
    auto text = ZDRIO_COLLADA_CopyExtraContentCStringAtPath(extras, path, profile);
    return text ? HBStringCreate(*text) : nullptr;
}

float ZDRIO_COLLADA_GetSpecularLevel(const domExtra_Array& extras)
{
    auto text = ZDRIO_COLLADA_CopyExtraContentCStringAtPath(extras, "spec_level.float", "FCOLLADA");
    // Without the extra the level is 1, which changes nothing when used as a factor.
    return text ? float(HBParseDouble(*text)) : 1;
}

bool ZDRIO_COLLADA_HasDoubleSidedFlag(const domExtra_Array& extras)
{
    auto text = ZDRIO_COLLADA_CopyExtraContentCStringAtPath(extras, "double_sided", "*");
    // Compared exactly after trimming, so True in other letter cases doesn't count.
    return text && (*text == "1" || *text == "true");
}

// Identity

HBRef<HBString> ZDRIO_COLLADA_CreateUniqueIDForEntityWithExtraString(
    daeElement* element, const HBString* extra)
{
    std::string key = getAttribute(element, "id");
    if (key.empty() && element->typeID() == domNode::ID())
        key = getAttribute(element, "name");
    // A random key differs on each call. An element without an id is therefore not found in the
    // library again, unless the caller keeps the key.
    if (key.empty())
        key = ZDRIOCreateRandomIdentifier()->text();
    // The document and the type are part of the key because an id alone may return in another
    // document, or on an element of another kind.
    key += "-" + element->getDocumentURI()->str() + "-" + element->getTypeName();
    // Lets one element have several entries in the library, told apart by this text.
    if (extra)
        key += "-" + std::string(extra->text());
    return HBStringCreate(key);
}

HBRef<HBString> ZDRIO_COLLADA_CreateUniqueIDForEntity(daeElement* element)
{
    return ZDRIO_COLLADA_CreateUniqueIDForEntityWithExtraString(element, nullptr);
}

void ZDRIO_COLLADA_ReadEntityID(daeElement* element, ZDREntity* entity)
{
    if (auto identifier = copyText(getAttribute(element, "id")))
        ZDREntitySetID(entity, identifier);
}

// Effects

daeElement* ZDRIO_COLLADA_GetProfileFromEffect(domEffect* effect, daeInt profileKind)
{
    auto& profiles = effect->getFx_profile_abstract_array();
    for (size_t i = 0; i < profiles.getCount(); i++) {
        if (profiles[i]->typeID() == profileKind)
            return profiles[i];
    }
    return nullptr;
}

daeElement* ZDRIO_COLLADA_GetUsedTechnique(domEffect* effect)
{
    auto profile = ZDRIO_COLLADA_GetProfileFromEffect(effect, domProfile_COMMON::ID());
    auto technique = getChild(profile, "technique");
    // The order matters only if a technique holds several of these: the first in this list wins,
    // not the first in the document. A missing profile or technique also ends in null.
    for (auto name : {"blinn", "phong", "lambert", "constant"}) {
        if (auto element = getChild(technique, name))
            return element;
    }
    return nullptr;
}

// "CHANNEL1" is set 1.
static std::optional<int64_t> findImplicitSet(std::string_view name)
{
    static constexpr std::string_view kPrefix = "CHANNEL";
    if (!name.starts_with(kPrefix))
        return std::nullopt;
    return HBParseInteger(name.substr(kPrefix.size()));
}

void ZDRIO_COLLADA_UpdateBindInfosForTEXCOORD(domEffect* effect, const char* semantic,
    ZDREffectCommonProfileBindInfo* bindInfo, int64_t set, const ZDRIOColladaImport& import)
{
    auto shading = ZDRIO_COLLADA_GetUsedTechnique(effect);
    if (!shading)
        return;
    auto bind = [&](daeElement* texture, int32_t property) {
        if (!texture)
            return;
        std::string name = getAttribute(texture, "texcoord");
        // With a semantic, only textures that name it get the given set. Without one the set is
        // ignored and the number comes from the texture's own name. Other textures keep the
        // binding they have.
        auto found = semantic ? (name == semantic ? std::optional(set) : std::nullopt)
                              : findImplicitSet(name);
        if (found)
            ZDREffectCommonProfileBindInfoSetPropertyUV(bindInfo, property, *found);
    };

    static constexpr std::pair<std::string_view, int32_t> kSlots[] = {
        {"ambient", kZDREffectPropertyAmbient}, {"diffuse", kZDREffectPropertyDiffuse},
        {"emission", kZDREffectPropertyEmission}, {"specular", kZDREffectPropertySpecular},
        {"transparent", kZDREffectPropertyTransparent}};
    for (auto [name, property] : kSlots)
        bind(getChild(getChild(shading, name), "texture"), property);

    // The cast relies on GetUsedTechnique, which takes the shading element from a technique of the
    // common profile.
    auto technique = static_cast<domProfile_COMMON::domTechnique*>(shading->getParent());
    auto bindExtra = [&](const char* path, int32_t property) {
        bind(ZDRIO_COLLADA_ExtraElementAtPath(technique->getExtra_array(), path, "*"), property);
    };
    std::string_view kind = shading->getElementName();
    // In the COLLADA standard a constant shader has no ambient or diffuse of its own, so their
    // textures can only come from extras.
    if (kind == "constant") {
        bindExtra("constant_ambient.texture", kZDREffectPropertyAmbient);
        bindExtra("constant_diffuse.texture", kZDREffectPropertyDiffuse);
    } else if (kind != "lambert" && !import.isOn(kZDRIOSceneSourceStrictConformance)) {
        // Read for blinn and phong only, and not under strict conformance, since these extras go
        // beyond the standard.
        bindExtra("bump.texture", kZDREffectPropertyNormal);
        bindExtra("shininess.texture", kZDREffectPropertyShininess);
    }
    bindExtra("multiply.texture", kZDREffectPropertyFilter);
}

void ZDRIO_COLLADA_UpdateImplicitBindInfosForTEXCOORD(
    domEffect* effect, ZDREffectCommonProfileBindInfo* bindInfo, const ZDRIOColladaImport& import)
{
    // The null semantic selects the sets by the names of the textures, so the 0 is never used.
    ZDRIO_COLLADA_UpdateBindInfosForTEXCOORD(effect, nullptr, bindInfo, 0, import);
}

// Sources

HBString* ZDRIO_COLLADA_GetSourceSemantic(const char* inputSemantic)
{
    const std::pair<std::string_view, HBString*> semantics[] = {
        {"POSITION", kZDRMeshSourceSemanticVertex}, {"NORMAL", kZDRMeshSourceSemanticNormal},
        {"COLOR", kZDRMeshSourceSemanticColor}, {"TEXCOORD", kZDRMeshSourceSemanticTexcoord}};
    for (auto [name, semantic] : semantics) {
        // Null for a null input and for names that aren't in the table, VERTEX among them, so the
        // result needs a test.
        if (inputSemantic && name == inputSemantic)
            return semantic;
    }
    return nullptr;
}

static ZDRBaseType typeWithName(std::string_view name)
{
    return name == "float" || name == "double" ? kZDRBaseTypeFloat
        : name == "int"                        ? kZDRBaseTypeInt
        : name == "matrix4x4"                  ? kZDRBaseTypeMatrix4x4
                                               : kZDRBaseTypeNone;
}

ZDRBaseType ZDRIO_COLLADA_AccessorType(daeElement* accessor)
{
    auto type = kZDRBaseTypeNone;
    for (auto param : getChildren(accessor)) {
        if (std::string_view(param->getElementName()) != "param")
            continue;
        auto next = typeWithName(getAttribute(param, "type"));
        // Once a known type is set, a param of another or an unknown type spoils the whole
        // accessor, and callers then treat the source as unsupported.
        if (type != kZDRBaseTypeNone && next != type) {
            ZDRIOLogWarn("We do not support alternating types yet");
            return kZDRBaseTypeNone;
        }
        type = next;
    }
    return type;
}

void ZDRIO_COLLADA_FillZDRMatrices4x4WithListOfFloats(
    ZDRMatrix4x4* matrices, int64_t count, const domListOfFloats& floats)
{
    // The list must hold 16 * count numbers; this isn't checked here.
    for (int64_t m = 0; m < count; m++) {
        for (int row = 0; row < 4; row++) {
            // Transposes on the way. COLLADA writes matrices row by row with the translation at 3,
            // 7 and 11; for row 3 and column 0 this reads number 3 into m[12], so the translation
            // ends up in m[12] to m[14].
            for (int column = 0; column < 4; column++)
                matrices[m].m[4 * row + column] = floats[size_t(16 * m + 4 * column + row)];
        }
    }
}
