#pragma once

#include <cstddef>
#include <string_view>

// Comparisons of source texts in UTF-8 that don't care how much white space, line breaks included,
// separates two words.

// White space in the prefix needs at least some in the source; at the end of the prefix it does not
// count.
bool ZDRSourceCodeHasPrefix(std::string_view source, std::string_view prefix);

// Also ignores white space at both ends.
bool ZDRSourceCodesAreEquivalent(std::string_view a, std::string_view b);

// Moves the index past white space, at most to the end.
void ZDRInlineBufferConsumeWhitespaces(std::string_view text, size_t* index, size_t end);
