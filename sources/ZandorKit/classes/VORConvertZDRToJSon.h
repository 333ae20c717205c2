#pragma once

#include "Host/Base/HBDictionary.h"

// A scene archive as JSON, for programs that read no property lists. All but the animations stands
// where it does there. What JSON doesn't know becomes
//
//   "indexes" of an element                 numbers
//   "data" of an entry of                   numbers: the first vector of the first source in
//   "primarySourcesInfo"                    "subIDs", that of the next one, ..., their second ones
//   pictures                                data URLs, JPEG as it is and all others as PNG
//   dates                                   text
//   other data                              its bytes, as numbers
//
// Null, after an error line, for what is no archive.
HBRef<HBString> VORConvertZDRToJSon(const HBDictionary* archive);
