#pragma once

#include "ZandorRuntime/Model/ZDRModelDescription.h"

#include <span>

struct ZDRColor4;
struct ZDREntity;
struct ZDRGenericSource;
struct ZDRMatrix4x4;

// What the resolveModelPath words of the types are written with.

// A key path on its way through the objects: the word that is to be resolved now, and the rest.
class ZDRModelPath {
public:
    ZDRModelPath(std::string_view keyPath, bool logErrors);
    ZDRModelPath(const HBArray* components, int64_t index, bool logErrors);

    std::string_view word() const { return current; }
    bool isAtEnd() const { return current.empty(); }
    ZDRModelPath next() const;
    std::string joined() const; // with the words after it

    // Writes "<function> unknown path <word>" when the caller wants to know.
    void logUnknownWord(std::string_view function) const;
    bool logErrors;

private:
    ZDRModelPath() = default;
    void readWord();

    std::string_view current;
    std::string_view rest;               // of a text
    const HBArray* components = nullptr; // or all words
    int64_t index = 0;
};

// Goes on at another object, with its type's own words. False when the type has none.
bool ZDRResolveModelPath(HBObject* object, ZDRModelPath path, ZDRModelInfo* result);

// Names a value inside `result->owner`, or the component of it that the path goes on to: x to w of
// a vector, m11 to m44 of a matrix, r to a of a colour.
void ZDRResolveValue(void* address, ZDRBaseType type, ZDRTypeSemantic semantic, ZDRModelPath path,
    ZDRModelInfo* result);

// A type's table of the words that are members of it.
struct ZDRModelWord {
    std::string_view word;
    ZDRBaseType type;
    void* (*address)(HBObject* object);
};

// The `address` of a row: ZDRMember<&ZDRCamera::aperture>.
template <auto member> void* ZDRMember(HBObject* object)
{
    return []<class Owner, class T>(HBObject* object, T Owner::*) -> void* {
        return &(static_cast<Owner*>(object)->*member);
    }(object, member);
}

// False when the table has no such word.
bool ZDRResolveMember(
    std::span<const ZDRModelWord> words, HBObject* object, ZDRModelPath path, ZDRModelInfo* result);

// What all entities know before their own words: "customProperty" with a key, and the uniforms that
// shader modifiers declare. False when the path is neither.
bool ZDRResolveEntityPath(ZDREntity* entity, ZDRModelPath path, ZDRModelInfo* result);

// A value of a typed array, by its number in "[3]", "weights(3)" or "3".
void ZDRResolveSourceIndexPath(ZDRGenericSource* source, ZDRModelPath path, ZDRModelInfo* result);
