#pragma once

#include "Host/Base/HBURL.h"

#include <optional>

// Characters that the encoding lacks become spaces. Nothing, after an error log, for an empty text.
std::optional<std::string> ZDRCreateCStringFromStringWithEncoding(
    const HBString* string, HBEncoding encoding);
std::optional<std::string> ZDRCreateCStringFromString(const HBString* string); // ASCII

// Absolute, without links, "." and "..". What is missing of the path is kept below its deepest
// folder that exists. Null when the path can't be resolved.
HBRef<HBString> ZDRCopyResolvedPathFromPath(const HBString* path);
HBRef<HBURL> ZDRCopyResolvedURLFromFileURL(HBURL* url); // the same URL when nothing changes

// The way from a document, or a folder, to a file that it refers to: "../c/image.png".
HBRef<HBMutableString> ZDRCopyRelativePathBetweenURLs(
    const HBURL* referenceURL, const HBURL* targetURL);

// "1.2.3" is 1.0203.
double ZDRParseVersionNumber(const HBString* text);

// The smallest power of two that is not below n, from 1 to 2^30.
int32_t ZDRMakePowerOfTwo(int64_t n);

// Vector instructions of the processor.
enum : uint32_t {
    kZDRCPUCapSSE2 = 0x1,
    kZDRCPUCapSSE3 = 0x2,
    kZDRCPUCapSSSE3 = 0x4,
    kZDRCPUCapSSE41 = 0x8,
    kZDRCPUCapSSE42 = 0x10,
    kZDRCPUCapAVX = 0x20,
    kZDRCPUCapFMA = 0x40,
};
uint32_t ZDRGetCPUCaps();
