/*
 * Walks GLSL text token by token and copies it through unchanged, except that a uniform statement
 * outside braces and parentheses loses the names that an earlier one declared. readStatement
 * splits such a statement into its type and declarators, and ZDRRemoveRepeatedUniforms decides by
 * name alone which of them stay. Both work on views into the input text, so the start of a token
 * also serves as a copy position.
 */
#include "ZandorRuntime/Engine/QuentaEngine/ZDRUniformDeclarations.h"

#include "Host/Base/HBTable.h"
#include "ZandorRuntime/Foundation/ZDRGLSLTokens.h"

#include <vector>

namespace {

// `uniform highp float a = 1., b[2];`
struct Statement {
    std::string_view type; // `highp float `
    struct Declarator {
        std::string_view name, text; // `b`, `b[2]`
    };
    std::vector<Declarator> declarators;
    const char* end = nullptr; // behind the semicolon; null for a block
};

} // namespace

static std::string_view between(const char* start, const char* end)
{
    return {start, size_t(end - start)};
}

// What follows the word `uniform`, or up to the brace that opens a block.
static Statement readStatement(ZDRGLSLTokens& tokens)
{
    Statement statement;
    std::string_view first, name;
    int depth = 0;
    bool isInValue = false;
    for (auto token = tokens.next(); !token.empty() && token != "{"; token = tokens.next()) {
        // A comma inside brackets belongs to an expression, as in `a[max(1, 2)]`, and ends no
        // declarator.
        bool isSeparator = !depth && (token == "," || token == ";");
        if (isSeparator && !name.empty()) {
            if (statement.declarators.empty())
                statement.type = between(first.data(), name.data());
            statement.declarators.push_back({name, between(name.data(), token.data())});
        }
        if (token == ";" && !depth) {
            statement.end = token.data() + 1;
            return statement;
        }
        depth += (token == "(" || token == "[") - (token == ")" || token == "]");
        isInValue = !isSeparator && (isInValue || token == "=");
        // The last word outside brackets and values is the name: in `highp float a = x` it moves
        // from `highp` to `float` to `a` and stays there.
        if (isSeparator)
            name = {};
        else if (ZDRGLSLTokens::isWord(token) && !depth && !isInValue)
            name = token;
        if (first.empty())
            first = name;
    }
    return {};
}

std::string ZDRRemoveRepeatedUniforms(std::string_view text)
{
    std::string result;
    HBTable<std::string_view> known;
    const char* copied = text.data();
    ZDRGLSLTokens tokens(text);
    int depth = 0;
    for (auto token = tokens.next(); !token.empty(); token = tokens.next()) {
        depth += (token == "{" || token == "(") - (token == "}" || token == ")");
        if (token == "#")
            tokens.skipLine();
        if (token != "uniform" || depth)
            continue;
        Statement statement = readStatement(tokens);
        // readStatement has consumed the brace that opens a block. Uncounted, the closing one
        // would take depth below zero and later uniforms would be passed over.
        depth += !statement.end;
        std::string kept;
        size_t keptCount = 0;
        for (auto& declarator : statement.declarators) {
            if (!known.set(declarator.name))
                continue;
            kept.append(keptCount++ ? ", " : "").append(declarator.text);
        }
        // A block gets here with zero of zero and stays as written.
        if (keptCount == statement.declarators.size())
            continue;
        // After `uniform float a;`, the statement `uniform float a, b;` becomes `uniform float
        // b;`.
        result.append(copied, token.data());
        copied = statement.end;
        if (keptCount)
            result.append("uniform ").append(statement.type).append(kept).append(";");
    }
    return result.append(copied, text.data() + text.size());
}
