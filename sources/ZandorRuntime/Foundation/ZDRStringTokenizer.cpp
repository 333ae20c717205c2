/*
 * Splits a range of a UTF-16 text into tokens on demand. No separate position is kept: each
 * advance starts where the last token ended, so setting a string puts an empty token at the start
 * of the range. Runs of identifier characters or of white space make one token each, other
 * characters stand alone; with reportSeparators off, only identifiers are reported.
 */
#include "ZandorRuntime/Foundation/ZDRStringTokenizer.h"

#include <algorithm>

void ZDRStringTokenizerInit(ZDRStringTokenizer* tokenizer, const HBString* string, int64_t start,
    int64_t length, bool reportSeparators)
{
    ZDRStringTokenizerSetString(tokenizer, string, start, length);
    tokenizer->reportSeparators = reportSeparators;
}

// Leaves reportSeparators as it is, so the setting carries over to the next string.
void ZDRStringTokenizerSetString(
    ZDRStringTokenizer* tokenizer, const HBString* string, int64_t start, int64_t length)
{
    tokenizer->text = string->utf16();
    tokenizer->range = {start, length};
    tokenizer->token = {start, 0};
    tokenizer->tokenIsWhitespace = false;
}

namespace {

enum class Kind { Other, Identifier, Whitespace };

struct Character {
    Kind kind;
    int64_t length; // in UTF-16 units
};

} // namespace

static Character characterAt(std::u16string_view text, int64_t index)
{
    // A negative index turns into a huge one, so one comparison covers both ends.
    auto unit = [&](int64_t at) { return uint64_t(at) < text.size() ? text[size_t(at)] : u'\0'; };
    char32_t character = unit(index);
    char32_t low = unit(index + 1);
    bool isPair = (character & 0xFC00) == 0xD800 && (low & 0xFC00) == 0xDC00;
    // D83D DE00 gives 0x10000 + 0xF600, which is U+1F600. A lone surrogate stays one unit.
    if (isPair)
        character = 0x10000 + ((character & 0x3FF) << 10 | (low & 0x3FF));
    Kind kind = HBCharacterIsWhitespace(character)                 ? Kind::Whitespace
        : character == '_' || HBCharacterIsAlphanumeric(character) ? Kind::Identifier
                                                                   : Kind::Other;
    return {kind, isPair ? 2 : 1};
}

bool ZDRStringTokenizerAdvanceToNextToken(ZDRStringTokenizer* tokenizer)
{
    int64_t end = tokenizer->range.location + tokenizer->range.length;
    int64_t at = tokenizer->token.location + tokenizer->token.length;
    tokenizer->tokenIsWhitespace = false;
    while (at < end) {
        int64_t start = at;
        Character first = characterAt(tokenizer->text, at);
        Character next = first;
        do {
            at += next.length;
            next = characterAt(tokenizer->text, at);
        } while (at < end && next.kind == first.kind && next.kind != Kind::Other);
        // A pair may reach over the end of the range; the token does not.
        tokenizer->token = {start, std::min(at, end) - start};
        tokenizer->tokenIsWhitespace =
            tokenizer->reportSeparators && first.kind == Kind::Whitespace;
        if (tokenizer->reportSeparators || first.kind == Kind::Identifier)
            return true;
    }
    // The token now ends where the range does, so further calls are false, too.
    return false;
}

HBRange ZDRStringTokenizerGetCurrentTokenRange(const ZDRStringTokenizer* tokenizer)
{
    return tokenizer->token;
}

bool ZDRStringTokenizerIsCurrentIsTokenWhiteSpaceOnly(const ZDRStringTokenizer* tokenizer)
{
    return tokenizer->tokenIsWhitespace;
}

HBRange ZDRRangeAfter(HBRange text, HBRange range)
{
    // Positions count from the start of the text, and text.location is not read: a length of 10
    // and the range {2, 3} give {5, 5}.
    int64_t end = range.location + range.length;
    return {end, text.length - end};
}
