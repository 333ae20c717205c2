/*
 * Walks a key path word by word and turns its last words into an address. ZDRModelPath reads from
 * a dotted text or an array of words and is copied rather than changed. ZDRResolveModelPath asks
 * an object's type to interpret the path; such a resolver can use ZDRResolveMemberPath to look a
 * word up in a table, and ZDRResolveValuePath then picks the whole value or one component. Failure
 * shows as a null address in the result.
 */
#include "ZandorRuntime/Model/ZDRModelPath.h"

#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>

// The path

ZDRModelPath::ZDRModelPath(std::string_view keyPath, bool logErrors)
    : rest(keyPath)
    , logErrors(logErrors)
{
    // Reads the first word at once, so that word() and isAtEnd() hold from the start. The text is
    // viewed, not copied, and must outlive the path and its copies.
    readWord();
}

ZDRModelPath::ZDRModelPath(const HBArray* components, bool logErrors)
    : components(components)
    , logErrors(logErrors)
{
    readWord();
}

// Empty words are passed over.
void ZDRModelPath::readWord()
{
    // If neither source has a word left, this stays empty and marks the end.
    current = {};
    while (components && current.empty() && index < components->count()) {
        // The index moves on for a null component too, or the loop would never finish.
        if (auto component = components->at<HBString>(index++))
            current = component->text();
    }
    while (current.empty() && !rest.empty()) {
        current = rest.substr(0, rest.find('.'));
        // Drops the word and its dot; the last word has no dot, hence the limit. "a..b" gives "a"
        // and leaves ".b", whose empty first word sends the loop round again to "b".
        rest.remove_prefix(std::min(current.size() + 1, rest.size()));
    }
}

ZDRModelPath ZDRModelPath::next() const
{
    // Works on a copy, so a resolver can look ahead and still use the current word. At the end it
    // returns another path at the end.
    ZDRModelPath path = *this;
    path.readWord();
    return path;
}

std::string ZDRModelPath::joined() const
{
    std::string text(current);
    for (ZDRModelPath path = next(); !path.isAtEnd(); path = path.next())
        text.append(".").append(path.current);
    // Empty words are gone, so "a..b" comes back as "a.b". Dots inside split words can't be told
    // from the separators any more.
    return text;
}

void ZDRModelPath::logUnknownWord(std::string_view function) const
{
    if (logErrors)
        ZDRLogErr("%s unknown path %s", function, current);
}

void ZDRModelPath::log(std::string_view what) const
{
    if (logErrors)
        ZDRLogErr("%s %s", what, current);
}

bool ZDRResolveModelPath(HBObject* object, ZDRModelPath path, ZDRModelInfo* result)
{
    // The result is reset before the type is asked, so after a step to another object the owner is
    // that object and nothing is left from the one before.
    const ZDRProtocolWords* words = object->objectClass()->protocols;
    *result = {.owner = object};
    if (!words || !words->resolveModelPath)
        return false;
    words->resolveModelPath(object, path, result);
    // Says that the type had a resolver, not that the path led anywhere.
    return true;
}

// Values and their components

namespace {

// How the components of a base type are called.
struct Components {
    std::string_view letters; // none: the type has no components
    ZDRBaseType type;
    std::string_view function; // in the message about another word
};

} // namespace

static Components componentsOf(ZDRBaseType type)
{
    // The component type also sets the distance between components. For a matrix, "m" is a mark
    // for indexOfComponent and not a component's letter.
    switch (type) {
    case kZDRBaseTypeVector3:
        return {"xyz", kZDRBaseTypeHGFloat, "_ZDRModelPathResolveVector3"};
    case kZDRBaseTypeVector4:
        return {"xyzw", kZDRBaseTypeHGFloat, "_ZDRModelPathResolveVector4"};
    case kZDRBaseTypeColor4:
        return {"rgba", kZDRBaseTypeFloat, "_ZDRModelPathResolveColor4"};
    case kZDRBaseTypeMatrix4x4:
        return {"m", kZDRBaseTypeHGFloat, "_ZDRModelPathResolveMatrix"};
    default:
        return {};
    }
}

static int digit(char character, int end)
{
    // The end is exclusive: '3' with an end of 3 gives -1.
    return character >= '0' && character < '0' + end ? character - '0' : -1;
}

// "x" and "(0)" are the first component, "m12" is the second element of the first row. -1 for other
// words.
static int indexOfComponent(std::string_view word, const Components& components)
{
    if (components.letters == "m") {
        // Rows and columns count from 1, so "m23" is 4 * 1 + 2 = 6. A '0' becomes -1 and a
        // character that is no digit becomes -2, and both are refused.
        int row = word.size() == 3 && word[0] == 'm' ? digit(word[1], 5) - 1 : -1;
        int column = row >= 0 ? digit(word[2], 5) - 1 : -1;
        return column >= 0 ? 4 * row + column : -1;
    }
    if (word.size() == 1)
        return components.letters.find(word) == word.npos ? -1 : int(components.letters.find(word));
    // Colours hold another type and take letters only. "(2)" is the z of a vector, while "(3)" is
    // refused for three components.
    bool isNumber = word.size() == 3 && word[0] == '(' && word[2] == ')'
        && components.type == kZDRBaseTypeHGFloat;
    return isNumber ? digit(word[1], int(components.letters.size())) : -1;
}

void ZDRResolveValuePath(void* address, ZDRBaseType type, ZDRTypeSemantic semantic,
    ZDRModelPath path, ZDRModelInfo* result)
{
    Components components = componentsOf(type);
    // Words behind a value without components are passed over, and the value itself is the result.
    if (path.isAtEnd() || components.letters.empty()) {
        result->address = address;
        result->baseType = type;
        result->typeSemantic = semantic;
        return;
    }
    // Set before the word is checked, so an unknown component leaves a type but no new address.
    // The semantic isn't written for components.
    result->baseType = components.type;
    int index = indexOfComponent(path.word(), components);
    if (index >= 0)
        result->address = static_cast<char*>(address) + index * ZDRSizeOfBaseType(components.type);
    else
        ZDRLogErr("%s unknown path %s", components.function, path.word());
}

bool ZDRResolveMemberPath(
    std::span<const ZDRModelWord> words, HBObject* object, ZDRModelPath path, ZDRModelInfo* result)
{
    for (const ZDRModelWord& word : words) {
        if (word.word != path.word())
            continue;
        // The address function casts the object to the member's class, so the table must belong to
        // the object's type. The next word, if any, picks a component.
        ZDRResolveValuePath(
            word.address(object), word.type, kZDRTypeSemanticPlain, path.next(), result);
        // The word was known, even if the component after it wasn't.
        return true;
    }
    return false;
}
