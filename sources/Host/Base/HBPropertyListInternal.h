#pragma once

#include "Host/Base/HBData.h"
#include "Host/Base/HBObject.h"

#include <functional>
#include <string>
#include <string_view>

// The binary form, all numbers big-endian:
//
//   "bplist00" | objects | offsets of the objects, o bytes each | trailer
//   trailer: 6 zero bytes, o, r = bytes of a reference, then 8 bytes each:
//            number of objects, top object, start of the offsets
//
// An object begins with a byte  kind | n. Where n is a length and F, an integer object follows that
// holds the length.
enum : uint8_t {
    kHBPropertyListFalse = 0x08,
    kHBPropertyListTrue = 0x09,
    kHBPropertyListInteger = 0x10, // of 2^n bytes: 8 and 16 with a sign, fewer without
    kHBPropertyListFloat = 0x22,
    kHBPropertyListDouble = 0x23,
    kHBPropertyListDate = 0x33, // a double
    kHBPropertyListData = 0x40,
    kHBPropertyListASCII = 0x50,
    kHBPropertyListUTF16 = 0x60,      // n units
    kHBPropertyListArray = 0xA0,      // n references
    kHBPropertyListDictionary = 0xD0, // n references to keys, then n to values
};

inline constexpr std::string_view kHBPropertyListMagic = "bplist00";

// Arrays and dictionaries inside each other, so that a list can be walked by recursion.
inline constexpr uint32_t kHBPropertyListMaximumDepth = 2500;

inline constexpr const char* kHBPropertyListTooDeep = "it is nested too deeply";
inline constexpr const char* kHBPropertyListKeyIsNoText = "a key is no text";
inline constexpr const char* kHBPropertyListUnknownKind = "it holds a value of another kind";

// Null, with the reason in `failure`, for what is damaged.
HBRef<HBObject> HBPropertyListReadBinary(HBData* data, std::string& failure);
HBRef<HBObject> HBPropertyListReadXML(const HBData* data, std::string& failure);

// Gives the bytes to the sink, piece by piece, until that answers false. Null, or the reason why
// the list can't be written.
using HBPropertyListSink = std::function<bool(const void* bytes, int64_t length)>;
const char* HBPropertyListWriteBinary(const HBObject* list, const HBPropertyListSink& sink);
