#pragma once

#include <dae.h>

#include <string>
#include <string_view>

// The document model's own types read numbers in the locale of the application, end names at the
// first blank and lose references that aren't quite URIs. These take their places.
namespace ZDRIOCollada {

std::string_view trim(std::string_view text); // blanks, tabs and line breaks

// "maps\my wood.png" as "maps/my%20wood.png", and "C:\wood.png" as "file:///C:/wood.png".
std::string makeURIText(std::string_view text);

// The model's URIs lose ports and names of users. They keep them as escaped parts of the host.
std::string escapeAuthority(std::string_view uri);
std::string unescapeAuthority(std::string_view uri);

// Numbers end at the first character that they can't have: "12abc" is 12, and "" is 0. Lists fill
// the array while they are read.
struct DoubleType : daeDoubleType {
    using daeDoubleType::daeDoubleType;
    daeBool stringToMemory(daeChar* text, daeChar* value) override;
    daeBool stringToArray(daeChar* text, daeArray& array) override;
};
struct FloatType : daeFloatType {
    using daeFloatType::daeFloatType;
    daeBool stringToMemory(daeChar* text, daeChar* value) override;
    daeBool stringToArray(daeChar* text, daeArray& array) override;
};
// Refuses what is below 0. A list ends there.
struct ULongType : daeULongType {
    using daeULongType::daeULongType;
    daeBool stringToMemory(daeChar* text, daeChar* value) override;
    daeBool stringToArray(daeChar* text, daeArray& array) override;
};

struct TokenType : daeTokenType {
    using daeTokenType::daeTokenType;
    daeBool stringToMemory(daeChar* text, daeChar* value) override;
};
struct ResolverType : daeResolverType {
    using daeResolverType::daeResolverType;
    daeBool stringToMemory(daeChar* text, daeChar* value) override;
};

// For all elements that will be made.
void replaceTypes(DAE& dae);

} // namespace ZDRIOCollada
