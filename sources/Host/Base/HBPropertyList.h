#pragma once

#include "Host/Base/HBData.h"
#include "Host/Base/HBError.h"

// Dictionaries with text keys, arrays, text, data, dates, booleans and numbers.

// Reads the binary or the XML form, told apart by content, into immutable values in file order.
// Data values of a binary list are slices of the given bytes. Null with an error for anything else.
HBRef<HBObject> HBPropertyListCreateWithData(HBData* data, HBRef<HBError>* error = nullptr);

// The binary form. The same tree always gives the same bytes. Refuses what the reader would.
HBRef<HBData> HBPropertyListCreateData(const HBObject* list, HBRef<HBError>* error = nullptr);
bool HBPropertyListWriteToFile(
    const HBObject* list, std::string_view path, HBRef<HBError>* error = nullptr);
