#pragma once

#include "Host/Base/HBString.h"

// The JSON text of a property list, in its order, lists of plain values on a line each. Null when
// it holds what JSON doesn't know: data, dates, and numbers that are infinite or none.
HBRef<HBString> HBJSONCreateText(const HBObject* list);

// The text in quotes, also for scripts.
std::string HBJSONQuote(std::string_view text);
