/*
 * Goes through a shader text line by line and collects the lines of the chosen variant. A
 * directive line is searched for keywords, which change the table of defines and the stack of open
 * groups; any other line is written if no open group is skipped, with its defined names replaced.
 * Conditions read the same table, so they see the defines as they stand at their line. A define
 * too complex to resolve is written out and remembered with a number for conditions. Source and
 * dictionary must outlive the run.
 */
#include "ZandorRuntime/Foundation/ZDRStringPreprocess.h"

#include "Host/Base/HBFormat.h"
#include "Host/Base/HBTable.h"
#include "Host/Base/HBUnicode.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>
#include <array>
#include <limits>

// Names and values are views into the source text and the caller's dictionary.

namespace {

struct Define {
    std::string_view value;
    int32_t number = 0;      // in conditions
    bool isPassedOn = false; // the GLSL compiler has the line and expands the name
};

// Most words of a text are no defined names: their first letter and length tell it.
class Defines {
public:
    const Define* find(std::string_view name) const
    {
        // A clear bit proves that the name is absent and saves the lookup; a set one proves
        // nothing, as lengths 64 apart share a bit. For "main" it is bit 4 of the entry for 'm'.
        return lengths[initial(name)] >> name.size() % 64 & 1 ? table.find(name) : nullptr;
    }
    void set(std::string_view name, const Define& define)
    {
        lengths[initial(name)] |= uint64_t(1) << name.size() % 64;
        table.set(name, define);
    }
    // The bit stays set, since other names may share it; that costs a lookup at most.
    void remove(std::string_view name) { table.remove(name); }

private:
    static uint8_t initial(std::string_view name) { return name.empty() ? 0 : uint8_t(name[0]); }

    HBTable<std::string_view, Define> table;
    uint64_t lengths[256] = {}; // by first byte, a bit for each length
};

// NonASCII occurs only in the table below: nextKind decodes such a character and gives one of the
// other three.
enum class Kind : uint8_t { Other, Word, Blank, NonASCII };

struct Token {
    std::string_view text; // empty at the end
    Kind kind = Kind::Other;
};

} // namespace

static constexpr std::array<Kind, 256> kKinds = [] {
    std::array<Kind, 256> kinds{};
    for (int c = 0; c < 256; c++) {
        bool isLetter = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
        if (isLetter || (c >= '0' && c <= '9') || c == '_')
            kinds[c] = Kind::Word;
        else if (c == ' ' || c == '\t')
            kinds[c] = Kind::Blank;
        else if (c >= 0x80)
            kinds[c] = Kind::NonASCII;
    }
    return kinds;
}();

// The kind of the character at `at`, which moves behind it.
static Kind nextKind(const char*& at)
{
    Kind kind = kKinds[uint8_t(*at)];
    if (kind != Kind::NonASCII) {
        at++;
        return kind;
    }
    char32_t character = HBNextCharacter(at);
    return HBCharacterIsWhitespace(character)  ? Kind::Blank
        : HBCharacterIsAlphanumeric(character) ? Kind::Word
                                               : Kind::Other;
}

static const char* endOfRun(const char* at, const char* end, Kind kind)
{
    while (at != end) {
        const char* next = at;
        if (nextKind(next) != kind)
            break;
        at = next;
    }
    return at;
}

// Cuts the first token off: a word, a run of blanks, or any other character.
static Token takeToken(std::string_view& rest)
{
    if (rest.empty())
        return {};
    const char* start = rest.data();
    const char* at = start;
    Kind kind = nextKind(at);
    // Only words and blanks run on. && comes as two tokens, which Condition::order joins.
    if (kind != Kind::Other)
        at = endOfRun(at, start + rest.size(), kind);
    rest.remove_prefix(size_t(at - start));
    return {{start, size_t(at - start)}, kind};
}

// Cuts the text off up to the end of its first word. Empty when there is none.
static std::string_view takeWord(std::string_view& rest)
{
    const char* start = rest.data();
    const char* end = start + rest.size();
    const char* at = start;
    // The start trails one character behind, so it still marks the first letter when nextKind has
    // gone past it. Without a word both reach the end. From " #ifdef X" this returns "ifdef" and
    // leaves " X".
    while (at != end && nextKind(at) != Kind::Word)
        start = at;
    at = endOfRun(at, end, Kind::Word);
    rest.remove_prefix(size_t(at - rest.data()));
    return {start, size_t(at - start)};
}

// The carriage returns of texts with CRLF line ends are blank, too.
static bool isBlank(const Token& token)
{
    return token.kind == Kind::Blank || token.text == "\r";
}

static int32_t leadingNumber(std::string_view text)
{
    using Limits = std::numeric_limits<int32_t>;
    return int32_t(std::clamp<int64_t>(HBParseInteger(text), Limits::min(), Limits::max()));
}

namespace {

// What follows #if and #elif. It is put into reverse Polish order, then evaluated on a stack.
class Condition {
public:
    explicit Condition(const Defines& defines)
        : defines(defines)
    {
    }
    bool evaluate(std::string_view text);

private:
    struct Operator {
        std::string_view text;
        int precedence; // a higher one binds tighter; 0: waits for its parenthesis
        bool isLeftAssociative;
        // Null for the two of precedence 0: a parenthesis never gets into the items, and
        // Condition::apply handles defined itself.
        int32_t (*apply)(int32_t a, int32_t b);
    };
    static const Operator kOperators[];

    struct Item {
        const Operator* op; // null: an operand
        std::string_view text;
    };

    void order(std::string_view text);
    bool orderToken(std::string_view token);
    bool closeParenthesis();
    void moveToItems();
    bool apply(const Item& item, const Item* before);

    const Defines& defines;
    std::vector<const Operator*> operators;
    std::vector<Item> items;
    std::vector<int32_t> values;
};

// Operators of equal precedence group from the left only where the flag says so. 1 || 0 && 0 is (1
// || 0) && 0, thus 0, where C gives 1; 3 > 2 > 1 is 3 > (2 > 1), thus 1, where C gives 0.
constexpr Condition::Operator Condition::kOperators[] = {
    {"(", 0, false, nullptr},
    {"defined", 0, false, nullptr},
    {"!", 3, false, [](int32_t a, int32_t) -> int32_t { return !a; }},
    {"||", 2, true, [](int32_t a, int32_t b) -> int32_t { return a || b; }},
    {"&&", 2, true, [](int32_t a, int32_t b) -> int32_t { return a && b; }},
    {"==", 1, false, [](int32_t a, int32_t b) -> int32_t { return a == b; }},
    {"!=", 1, false, [](int32_t a, int32_t b) -> int32_t { return a != b; }},
    {">", 1, false, [](int32_t a, int32_t b) -> int32_t { return a > b; }},
    {">=", 1, false, [](int32_t a, int32_t b) -> int32_t { return a >= b; }},
    {"<", 1, false, [](int32_t a, int32_t b) -> int32_t { return a < b; }},
    {"<=", 1, false, [](int32_t a, int32_t b) -> int32_t { return a <= b; }},
};

} // namespace

bool Condition::evaluate(std::string_view text)
{
    operators.clear();
    items.clear();
    values.clear();
    order(text);
    for (size_t i = 0; i < items.size(); i++) {
        if (!apply(items[i], i ? &items[i - 1] : nullptr))
            return false;
    }
    // An empty text leaves no value and "1 1" leaves two; both are false.
    return values.size() == 1 && values[0] != 0;
}

// Operands go to the items at once. Operators wait until a weaker one, for && and || also an equal
// one, a closing parenthesis or the end moves them. !defined(A) && B becomes A defined ! B &&.
void Condition::order(std::string_view text)
{
    constexpr std::string_view kOperatorCharacters = "!&/<=>|";
    auto startsOperator = [&](std::string_view text) {
        return !text.empty() && kOperatorCharacters.find(text[0]) != text.npos;
    };
    while (!text.empty()) {
        Token token = takeToken(text);
        if (isBlank(token) || token.text[0] == '\0')
            continue;
        // Two operator characters in a row make one token, a longer view of the same text. The
        // slash is among them so that // comes out whole and ends the condition.
        if (startsOperator(token.text) && startsOperator(text)) { // such as &&
            token.text = {token.text.data(), 2};
            text.remove_prefix(1);
        }
        if (!orderToken(token.text))
            break;
    }
    for (; !operators.empty(); moveToItems()) {
        if (operators.back()->text == "(") {
            HBPrint("parsing error : extra parenthesis found\n");
            return;
        }
    }
}

// False when nothing from the token on counts.
bool Condition::orderToken(std::string_view token)
{
    if (token == "//")
        return false;
    if (token == ")")
        return closeParenthesis();
    auto added = std::ranges::find(kOperators, token, &Operator::text);
    if (added == std::end(kOperators)) {
        items.push_back({nullptr, token});
        return true;
    }
    auto goesFirst = [&](const Operator* top) {
        return top->precedence > added->precedence
            || (top->precedence == added->precedence && added->isLeftAssociative);
    };
    // A parenthesis and defined begin an operand, so they move nothing. Their precedence of 0 also
    // keeps them in place when a later operator looks at the top.
    while (added->precedence && !operators.empty() && goesFirst(operators.back()))
        moveToItems();
    operators.push_back(added);
    return true;
}

bool Condition::closeParenthesis()
{
    while (!operators.empty() && operators.back()->text != "(")
        moveToItems();
    if (operators.empty()) {
        HBPrint("parsing error : parenthesis mismatch\n");
        return false;
    }
    operators.pop_back();
    // Moved now, before any other operator, so that defined comes right behind its name in the
    // items.
    if (!operators.empty() && operators.back()->text == "defined")
        moveToItems();
    return true;
}

void Condition::moveToItems()
{
    items.push_back({operators.back(), {}});
    operators.pop_back();
}

// False when there are fewer values than the item needs.
bool Condition::apply(const Item& item, const Item* before)
{
    if (!item.op) {
        const Define* define = defines.find(item.text);
        values.push_back(define ? define->number : leadingNumber(item.text));
        return true;
    }
    if (item.op->text == "defined") {
        // The value of the name has just been pushed; 1 or 0 takes its place. In defined A && B
        // the item before is &&, as only a closing parenthesis moves defined early: the message is
        // printed and the value stays.
        if (before && !before->op)
            values.back() = defines.find(before->text) != nullptr;
        else
            HBPrint("wrong syntax : defined() with no token\n");
        return true;
    }
    bool isBinary = item.op->text != "!";
    if (values.size() < 1u + isBinary)
        return false;
    // For 5 > 3 the last value, 3, is popped and 5 gives way to 1. For ! both arguments are the
    // same value, and the second is ignored.
    int32_t last = values.back();
    if (isBinary)
        values.pop_back();
    values.back() = item.op->apply(values.back(), last);
    return true;
}

namespace {

class Preprocessor {
public:
    Preprocessor(std::string_view source, const HBDictionary* defines);
    std::string run();

private:
    // One for each #if, #ifdef or #ifndef still open, also inside skipped groups, so that each
    // #endif closes its own.
    struct Group {
        bool isActive;
        bool isTaken; // this or an earlier group of the same #if
    };
    struct Replacement {
        std::string_view name, value;
    };

    void runDirective(std::string_view line);
    void runKeyword(std::string_view keyword, std::string_view rest);
    void define(std::string_view line, std::string_view rest, bool isFirstWord);
    void undefine(std::string_view line, std::string_view rest, bool isFirstWord);
    void openGroup(bool isActive);
    void changeGroup(bool isActive);
    void closeGroup();
    void writeText(std::string_view line);
    void findReplacements(std::string_view line);
    bool replaceAll(const Replacement& replacement);

    std::string_view source;
    std::string output;
    Defines defines;
    Condition condition{defines};
    std::vector<Group> groups;
    size_t skippedGroups = 0; // open groups that are not active
    bool hasEnded = false;

    std::vector<Replacement> replacements; // of the line that is written
    std::string replaced, scratch;
};

} // namespace

// Names may grow when they are replaced, and their values hold other names: sixty defines could
// make any amount of text from one line.
static constexpr size_t kMostGrowth = 16 << 20;

// Entries whose name or value is no text are left out. So is an empty name, on which the search in
// replaceAll would not move on.
Preprocessor::Preprocessor(std::string_view source, const HBDictionary* defines)
    : source(source)
{
    if (!defines)
        return;
    for (auto [key, object] : *defines) {
        auto name = HBCast<HBString>(key);
        auto value = HBCast<HBString>(object);
        if (name && value && !name->isEmpty())
            this->defines.set(name->text(), {value->text(), leadingNumber(value->text())});
    }
}

static std::string_view trimBlanks(std::string_view text)
{
    constexpr std::string_view kBlanks = " \t\r";
    size_t start = std::min(text.find_first_not_of(kBlanks), text.size());
    // For two blanks start is 2 and the position behind the last other character wraps to 0. The
    // length then wraps to a huge one, which substr cuts down to nothing.
    return text.substr(start, text.find_last_not_of(kBlanks) + 1 - start);
}

// #line, #pragma, #version and #extension are text for the GLSL compiler.
static bool isDirective(std::string_view line)
{
    size_t start = 0;
    while (start < line.size() && kKinds[uint8_t(line[start])] == Kind::Blank)
        start++;
    if (start == line.size() || line[start] != '#')
        return false;
    std::string_view text = trimBlanks(line);
    bool isText = text.starts_with("#l") || text.starts_with("#p") || text.starts_with("#v")
        || text.starts_with("#ext");
    return text.size() < 5 || !isText;
}

std::string Preprocessor::run()
{
    for (size_t start = 0; start < source.size() && !hasEnded;) {
        size_t end = std::min(source.find('\n', start), source.size());
        std::string_view line = source.substr(start, end - start);
        if (isDirective(line))
            runDirective(line);
        else
            writeText(line);
        start = end + 1;
    }
    return std::move(output);
}

// Every word of the line that is a keyword acts.
void Preprocessor::runDirective(std::string_view line)
{
    bool isFirstWord = true;
    for (std::string_view rest = line; !rest.empty() && !hasEnded; isFirstWord = false) {
        std::string_view word = takeWord(rest);
        // All that follows belongs to the define, so the search for keywords ends. Behind other
        // keywords it goes on through their operands, which they read from a copy of rest.
        if (word == "define") {
            define(line, rest, isFirstWord);
            return;
        }
        if (word == "undef")
            undefine(line, rest, isFirstWord);
        else
            runKeyword(word, rest);
    }
}

static std::string_view takeName(std::string_view& rest)
{
    // ASCII only, and no other character is skipped: (X) gives an empty name, which is never
    // defined.
    auto kindAt = [&](size_t at) { return kKinds[uint8_t(rest[at])]; };
    size_t start = 0;
    while (start < rest.size() && kindAt(start) == Kind::Blank)
        start++;
    size_t end = start;
    while (end < rest.size() && kindAt(end) == Kind::Word)
        end++;
    std::string_view name = rest.substr(start, end - start);
    rest.remove_prefix(end);
    return name;
}

void Preprocessor::runKeyword(std::string_view keyword, std::string_view rest)
{
    // Conditions are evaluated inside skipped groups, too, but that of an #elif only if no earlier
    // group of its #if was taken. An #elif without an open group does nothing.
    if (keyword == "if")
        openGroup(condition.evaluate(rest));
    else if (keyword == "ifdef")
        openGroup(defines.find(takeName(rest)));
    else if (keyword == "ifndef")
        openGroup(!defines.find(takeName(rest)));
    else if (keyword == "elif" && !groups.empty())
        changeGroup(!groups.back().isTaken && condition.evaluate(rest));
    else if (keyword == "else" && !groups.empty())
        changeGroup(!groups.back().isTaken);
    else if (keyword == "endif" && !groups.empty())
        closeGroup();
    else if (keyword == "else" || keyword == "endif")
        hasEnded = true;
}

void Preprocessor::openGroup(bool isActive)
{
    groups.push_back({isActive, isActive});
    // The count is above 0 if any enclosing group is skipped, so an active group inside a skipped
    // one writes nothing.
    skippedGroups += !isActive;
}

// Takes the old state out of the count and puts the new one in. With #if 1, #elif 1, #else the
// count goes 0, 1, 1: isTaken stays true and keeps the #else shut.
void Preprocessor::changeGroup(bool isActive)
{
    Group& group = groups.back();
    skippedGroups -= !group.isActive;
    skippedGroups += !isActive;
    group.isActive = isActive;
    group.isTaken |= isActive;
}

void Preprocessor::closeGroup()
{
    skippedGroups -= !groups.back().isActive;
    groups.pop_back();
}

static void skipBlanksAndComments(std::string_view& text)
{
    for (;;) {
        text = trimBlanks(text);
        if (text.starts_with("//"))
            text = {};
        size_t end = text.starts_with("/*") ? text.find("*/", 2) : text.npos;
        if (end == text.npos)
            return;
        text.remove_prefix(end + 2);
    }
}

// The value of a #define that is resolved here: nothing or one identifier.
static std::optional<std::string_view> simpleValue(std::string_view rest)
{
    skipBlanksAndComments(rest);
    if (rest.empty())
        return rest;
    Token value = takeToken(rest);
    skipBlanksAndComments(rest);
    // A number is a word, so 3 is resolved; 1.0 and -1 are not, nor is a name with arguments,
    // whose rest begins with a parenthesis.
    if (value.kind != Kind::Word || !rest.empty())
        return std::nullopt;
    return value.text;
}

void Preprocessor::define(std::string_view line, std::string_view rest, bool isFirstWord)
{
    std::string_view name = takeName(rest);
    const Define* known = defines.find(name);
    // The compiler still has the earlier line of a passed-on name, so a skipped group must not
    // change it here.
    if (name.empty() || (skippedGroups && known && known->isPassedOn))
        return;
    if (auto value = simpleValue(rest)) {
        defines.set(name, {*value, leadingNumber(*value)});
        return;
    }
    if (!isFirstWord || skippedGroups)
        return;
    // For (3 + 1) conditions get 3.
    rest.remove_prefix(std::min(rest.find_first_not_of(" \t("), rest.size()));
    // Set before the line is written: a passed-on name is not replaced, so an older simple value
    // does not get into its own #define. Other names are: with A as 2, (A + 1) goes out as (2 +
    // 1).
    defines.set(name, {{}, leadingNumber(rest), true});
    writeText(line);
}

void Preprocessor::undefine(std::string_view line, std::string_view rest, bool isFirstWord)
{
    std::string_view name = takeName(rest);
    const Define* known = defines.find(name);
    if (known && known->isPassedOn) {
        // In a skipped group the name stays known, as the compiler keeps it, too. Otherwise the
        // line goes out and both forget it.
        if (!isFirstWord || skippedGroups)
            return;
        writeText(line);
    }
    defines.remove(name);
}

// Each name once: a value may hold its own name.
void Preprocessor::findReplacements(std::string_view line)
{
    replacements.clear();
    while (!line.empty()) {
        std::string_view word = takeWord(line);
        const Define* define = defines.find(word);
        if (define && !define->isPassedOn
            && std::ranges::find(replacements, word, &Replacement::name) == replacements.end())
            replacements.push_back({word, define->value});
    }
}

bool Preprocessor::replaceAll(const Replacement& replacement)
{
    scratch.clear();
    size_t start = 0;
    // Goes on behind the match in the old text, so an inserted value that holds the name is not
    // searched again in this round.
    for (size_t at; (at = replaced.find(replacement.name, start)) != replaced.npos;) {
        scratch.append(replaced, start, at - start);
        scratch.append(replacement.value);
        start = at + replacement.name.size();
        // The size if nothing more matched, checked after each match, so that the growth stops
        // within the line.
        size_t length = output.size() + scratch.size() + replaced.size() - start;
        if (length > source.size() + kMostGrowth)
            return false;
    }
    scratch.append(replaced, start);
    std::swap(replaced, scratch);
    return true;
}

void Preprocessor::writeText(std::string_view line)
{
    if (skippedGroups || line.empty())
        return;
    findReplacements(line);
    if (!replacements.empty()) {
        replaced = line;
        // In order of first appearance, each on the result of the one before. With A as B and B as
        // 2, A + B becomes B + B and then 2 + 2, while a line with A alone stops at B.
        for (const Replacement& replacement : replacements) {
            if (!replaceAll(replacement)) {
                ZDRLogErr("Shader text grows too long when its defines are replaced");
                hasEnded = true;
                return;
            }
        }
        line = replaced;
    }
    output.append(line);
    output.push_back('\n');
}

void ZDRStringPreprocess(
    HBMutableString* output, const HBString* source, const HBDictionary* defines)
{
    output->append(Preprocessor(source->text(), defines).run());
}
