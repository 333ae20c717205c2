/*
 * Converts between the host's strings and URLs and those of C++, and has small helpers for file
 * names and for lists of numbers in text. The functions share no state and can be called in any
 * order. Where absent input is provided for, it comes back as null or as an empty optional.
 */
#include "ZandorIO/Core/ZDRIOUtils.h"

#include "Host/Base/HBFormat.h"
#include "Host/Base/HBRandom.h"
#include "ZandorRuntime/Foundation/ZDRStringScan.h"

std::string ZDRIOCopyTrimmedCString(std::string_view string)
{
    static constexpr char kSpace[] = " \t\n\v\f\r";
    size_t first = string.find_first_not_of(kSpace);
    if (first == string.npos)
        return {};
    return std::string(string.substr(first, string.find_last_not_of(kSpace) - first + 1));
}

HBRef<HBString> ZDRIOCreateHBStringFromCString(const char* string)
{
    return string ? HBStringCreate(string) : nullptr;
}

std::optional<std::string> ZDRIOCreateCStringFromHBString(const HBString* string)
{
    if (!string)
        return std::nullopt;
    return std::string(string->text());
}

std::string ZDRIOCreateStringFromHBURL(const HBURL* url)
{
    return std::string(url->text()->text());
}

std::optional<std::string> ZDRIOCreateCPathFromHBURL(const HBURL* url)
{
    auto path = url->copyFileSystemPath();
    return ZDRIOCreateCStringFromHBString(path);
}

HBRef<HBString> ZDRIOCreateRandomIdentifier()
{
    return HBCreateRandomIdentifier();
}

HBRef<HBString> ZDRIOCopyFilePathByChangingExtension(
    const HBString* path, std::string_view extension)
{
    auto text = path->text();
    size_t name = text.rfind('/') + 1; // npos + 1 is 0
    // A path that ends in a slash has no name that could get an extension.
    if (name == text.size() || extension.empty())
        return nullptr;
    size_t dot = text.rfind('.');
    // A dot before the name belongs to a folder: in "/a.b/c" the dot is at 2 and the name at 5, so
    // "obj" gives "/a.b/c.obj".
    bool hasExtension = dot != text.npos && dot > name; // ".profile" has none
    return HBStringCreateWithFormat(
        "%s.%s", text.substr(0, hasExtension ? dot : text.size()), extension);
}

HBRef<HBString> ZDRIOCopyLastPathComponent(const HBURL* url)
{
    auto component = url->copyLastPathComponent();
    if (component && !component->isEmpty())
        return component;
    auto netLocation = url->copyNetLocation();
    if (!netLocation)
        return nullptr;
    std::string path = HBURLDecode(netLocation->text());
    // Backslashes at the end go first, or the name after the last one would be empty. Without any
    // backslash the whole text is the name, as npos + 1 is 0.
    while (path.ends_with('\\'))
        path.pop_back();
    return HBStringCreate(std::string_view(path).substr(path.rfind('\\') + 1));
}

bool ZDRIOReadFloatVectorFromCString(std::string_view string, float* numbers, int64_t count)
{
    if (count <= 0)
        return false;
    for (int64_t i = 0; i < count; i++) {
        size_t end = string.find_first_of(" \t\n");
        double number;
        HBStringScanHGFloats(string.substr(0, end), &number, 1);
        numbers[i] = float(number);
        // The last number has no separator after it. "1 2" with a count of 3 stores two numbers
        // and ends here with false.
        if (end == string.npos)
            return i + 1 == count;
        string.remove_prefix(end + 1);
    }
    return true;
}
