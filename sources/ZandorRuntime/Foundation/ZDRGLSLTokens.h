#pragma once

#include <algorithm>
#include <string_view>

// Walks over the words and signs of a GLSL text, past comments. A word is what can be a name or a
// number. The tokens are views into the text.
class ZDRGLSLTokens {
public:
    explicit ZDRGLSLTokens(std::string_view text)
        : rest(text)
    {
    }

    // Empty at the end.
    std::string_view next()
    {
        skipBlanks();
        size_t length = 0;
        while (length < rest.size() && isWordCharacter(rest[length]))
            length++;
        return take(length ? length : std::min<size_t>(1, rest.size()));
    }

    void skipLine() { take(std::min(rest.find('\n'), rest.size())); }

    static bool isWord(std::string_view token)
    {
        return !token.empty() && isWordCharacter(token[0]);
    }

private:
    static bool isWordCharacter(char c)
    {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9')
            || c == '_';
    }

    std::string_view take(size_t length)
    {
        std::string_view token = rest.substr(0, length);
        rest.remove_prefix(length);
        return token;
    }

    void skipBlanks()
    {
        for (;;) {
            take(std::min(rest.find_first_not_of(" \t\r\n"), rest.size()));
            if (rest.starts_with("//")) {
                skipLine();
            } else if (rest.starts_with("/*")) {
                size_t end = rest.find("*/", 2);
                take(end == rest.npos ? rest.size() : end + 2);
            } else {
                return;
            }
        }
    }

    std::string_view rest;
};
