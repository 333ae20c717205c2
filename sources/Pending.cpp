// What finished code calls and whose own subsystem is still to come. Whoever brings it removes its
// lines here.

#include "Host/Base/HBFile.h"
#include "Host/Base/HBPreferences.h"

std::optional<bool> HBPreferenceGetBoolean(std::string_view, std::string_view)
{
    return std::nullopt;
}

std::optional<int64_t> HBPreferenceGetInteger(std::string_view, std::string_view)
{
    return std::nullopt;
}

HBRef<HBString> HBLocalizedString(HBString* english)
{
    return english;
}
