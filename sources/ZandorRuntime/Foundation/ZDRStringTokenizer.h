#pragma once

#include "Host/Base/HBString.h"

// Cuts a range of a text into identifiers (runs of letters, marks, digits and underscores), runs of
// spaces and tabs, and single other characters. It lives on the caller's stack and copies the text.
struct ZDRStringTokenizer {
    std::u16string text;
    HBRange range;
    HBRange token; // the current one; empty before the first
    bool reportSeparators = false;
    bool tokenIsWhitespace = false;
};

// Without reportSeparators only identifiers are tokens.
void ZDRStringTokenizerInit(ZDRStringTokenizer* tokenizer, const HBString* string, int64_t start,
    int64_t length, bool reportSeparators);
void ZDRStringTokenizerSetString(
    ZDRStringTokenizer* tokenizer, const HBString* string, int64_t start, int64_t length);

bool ZDRStringTokenizerAdvanceToNextToken(ZDRStringTokenizer* tokenizer); // false at the end
HBRange ZDRStringTokenizerGetCurrentTokenRange(const ZDRStringTokenizer* tokenizer);
bool ZDRStringTokenizerIsCurrentIsTokenWhiteSpaceOnly(const ZDRStringTokenizer* tokenizer);

// What follows a range in a text that starts at 0.
HBRange ZDRRangeAfter(HBRange text, HBRange range);
