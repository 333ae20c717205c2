#pragma once

#include "ZandorRuntime/Model/ZDRModelDescription.h"

#include <span>
#include <string>

// What the resolveModelPath words of the types are written with.

// A key path on its way through the objects: the word that is to be resolved now, and the rest.
class ZDRModelPath {
public:
    ZDRModelPath(std::string_view keyPath, bool logErrors);
    ZDRModelPath(const HBArray* components, bool logErrors);

    std::string_view word() const { return current; } // empty at the end
    bool isAtEnd() const { return current.empty(); }
    ZDRModelPath next() const;
    std::string joined() const; // the word and all after it

    // Writes "<function> unknown path <word>" if the caller wants to know.
    void logUnknownWord(std::string_view function) const;
    // Or "<what> <word>".
    void log(std::string_view what) const;

private:
    void readWord();

    std::string_view current;
    std::string_view rest;               // of a text
    const HBArray* components = nullptr; // or the words, from `index` on
    int64_t index = 0;
    bool logErrors;
};

// Goes on at another object, with the words of its type. False when the type has none.
bool ZDRResolveModelPath(HBObject* object, ZDRModelPath path, ZDRModelInfo* result);

// Names a value inside `result->owner`, or the component of it to which the path goes on: x to w of
// a vector, m11 to m44 of a matrix, r to a of a colour.
void ZDRResolveValuePath(void* address, ZDRBaseType type, ZDRTypeSemantic semantic,
    ZDRModelPath path, ZDRModelInfo* result);

// A word that stands for a member. Types have tables of them.
struct ZDRModelWord {
    std::string_view word;
    ZDRBaseType type;
    void* (*address)(HBObject* object); // ZDRMember<&ZDRCamera::aperture>
};

template <auto member> void* ZDRMember(HBObject* object)
{
    return []<class Owner, class T>(HBObject* object, T Owner::*) -> void* {
        return &(static_cast<Owner*>(object)->*member);
    }(object, member);
}

// Whether the address is that of the member or of a part of it.
template <class T> bool ZDRMemberHolds(const T& member, const void* address)
{
    auto offset = static_cast<const char*>(address) - reinterpret_cast<const char*>(&member);
    return offset >= 0 && size_t(offset) < sizeof(T);
}

// False when the table has no such word.
bool ZDRResolveMemberPath(
    std::span<const ZDRModelWord> words, HBObject* object, ZDRModelPath path, ZDRModelInfo* result);
