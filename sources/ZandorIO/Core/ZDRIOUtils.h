#pragma once

#include "Host/Base/HBURL.h"

#include <optional>

std::string ZDRIOCopyTrimmedCString(std::string_view string); // without the line breaks either

HBRef<HBString> ZDRIOCreateHBStringFromCString(const char* string);                // null for null
std::optional<std::string> ZDRIOCreateCStringFromHBString(const HBString* string); // UTF-8
std::string ZDRIOCreateStringFromHBURL(const HBURL* url); // its text as stored
std::optional<std::string> ZDRIOCreateCPathFromHBURL(const HBURL* url);

HBRef<HBString> ZDRIOCreateRandomIdentifier();

HBRef<HBString> ZDRIOCopyFilePathByChangingExtension(
    const HBString* path, std::string_view extension);

// Also the name in a drive's path that was written where a URL has its host.
HBRef<HBString> ZDRIOCopyLastPathComponent(const HBURL* url);

// Numbers between single spaces, tabs and line breaks; an empty place is 0. False when there are
// fewer than `count`: those that are there have been stored.
bool ZDRIOReadFloatVectorFromCString(std::string_view string, float* numbers, int64_t count);
