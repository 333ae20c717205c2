/*
 * Keeps a URL as one escaped text with an optional base, and works out everything else from that
 * text on demand. HBURLCreate checks and escapes the text; the functions here that make or edit
 * URLs end in it. split() cuts the text into views, the accessors copy single parts, and the
 * editing functions change a part and put the text together again with join(). Views are valid
 * only as long as the string they were cut from. Parts are decoded after cutting, since a decoded
 * "/" or "?" would otherwise be taken for a separator.
 */
#include "Host/Base/HBURL.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <strings.h>
#include <unistd.h>

static bool equalURLs(const HBObject* a, const HBObject* b)
{
    auto first = static_cast<const HBURL*>(a);
    auto second = static_cast<const HBURL*>(b);
    return first->text()->text() == second->text()->text()
        && HBEqual(first->baseURL(), second->baseURL());
}

// Leaves the base out: equal URLs have equal texts and so equal hashes, while equal texts on
// different bases merely collide.
static size_t hashURL(const HBObject* url)
{
    return HBStringGetHash(static_cast<const HBURL*>(url)->text());
}

static HBRef<HBString> describeURL(const HBObject* url)
{
    return static_cast<const HBURL*>(url)->copyAbsoluteURL()->text();
}

constinit HBClass kHBURLClass{
    .name = "HBURL",
    .equal = equalURLs,
    .hash = hashURL,
    .copyDescription = describeURL,
};

namespace {

using Part = std::optional<std::string_view>;

// scheme ":" "//" authority path "?" query "#" fragment
struct Parts {
    // An absent part differs from an empty one: "a?" has an empty query, "a" has none, and join()
    // writes the "?" only for the first.
    Part scheme, authority;
    std::string_view path;
    Part query, fragment;
};

} // namespace

static bool isLetter(char c)
{
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}

static bool isDigit(char c)
{
    return c >= '0' && c <= '9';
}

static bool isScheme(std::string_view text)
{
    if (text.empty() || !isLetter(text[0]))
        return false;
    for (char c : text) {
        if (!isLetter(c) && !isDigit(c) && c != '+' && c != '-' && c != '.')
            return false;
    }
    return true;
}

// Takes what follows the first `mark` off the text.
static Part cutOff(std::string_view& text, char mark)
{
    size_t at = text.find(mark);
    if (at == text.npos)
        return {};
    std::string_view rest = text.substr(at + 1);
    text = text.substr(0, at);
    return rest;
}

// The order matters. The fragment goes first as it may hold a "?": "a#b?c" has the fragment "b?c"
// and no query. The colon is sought last, so that one in a query ends no scheme.
static Parts split(std::string_view text)
{
    Parts parts;
    parts.fragment = cutOff(text, '#');
    parts.query = cutOff(text, '?');
    size_t colon = text.find(':');
    if (colon != text.npos && isScheme(text.substr(0, colon))) {
        parts.scheme = text.substr(0, colon);
        text.remove_prefix(colon + 1);
    }
    if (text.starts_with("//")) {
        text.remove_prefix(2);
        // Without a slash find() gives npos, and the authority reaches to the end: "//host" has an
        // empty path.
        size_t slash = std::min(text.find('/'), text.size());
        parts.authority = text.substr(0, slash);
        text.remove_prefix(slash);
    }
    parts.path = text;
    return parts;
}

static Parts split(const HBURL* url)
{
    return split(url->text()->text());
}

// The reverse of split(). The parts must be escaped already.
static std::string join(const Parts& parts)
{
    std::string text;
    if (parts.scheme)
        text.append(*parts.scheme).append(":");
    if (parts.authority)
        text.append("//").append(*parts.authority);
    else if (parts.path.starts_with("//"))
        text.append("/."); // else the path's first component would read as an authority
    text.append(parts.path);
    if (parts.query)
        text.append("?").append(*parts.query);
    if (parts.fragment)
        text.append("#").append(*parts.fragment);
    return text;
}

static int hexadecimal(char c)
{
    // Setting bit 0x20 makes a letter small: "F" becomes "f" and gives 15. -1 stands for all that
    // is no digit.
    return isDigit(c) ? c - '0' : isLetter(c) && (c | 0x20) <= 'f' ? (c | 0x20) - 'a' + 10 : -1;
}

static bool isEscape(std::string_view text, size_t at)
{
    // The range is checked first, so a "%4" at the end of the text is no escape and nothing behind
    // it is read.
    return at + 2 < text.size() && text[at] == '%' && hexadecimal(text[at + 1]) >= 0
        && hexadecimal(text[at + 2]) >= 0;
}

static void appendEscape(std::string& text, char byte)
{
    static constexpr char kDigits[] = "0123456789ABCDEF";
    text += '%';
    // A char may be signed. Without the cast a byte such as 0xE9 could give a negative index; with
    // it the result is "%E9".
    text += kDigits[uint8_t(byte) >> 4];
    text += kDigits[uint8_t(byte) & 15];
}

std::string HBURLDecode(std::string_view escaped)
{
    std::string decoded;
    decoded.reserve(escaped.size());
    // One pass only, so "%2541" becomes "%41" and not "A". A "%" that begins no escape is copied
    // as it is.
    for (size_t i = 0; i < escaped.size(); i++) {
        if (isEscape(escaped, i)) {
            decoded += char(hexadecimal(escaped[i + 1]) << 4 | hexadecimal(escaped[i + 2]));
            i += 2;
        } else {
            decoded += escaped[i];
        }
    }
    return decoded;
}

// Decoded, or as written when the escapes do not stand for text.
static HBRef<HBString> createDecoded(std::string_view escaped)
{
    auto decoded = HBStringCreate(HBURLDecode(escaped));
    return decoded ? decoded : HBStringCreate(escaped);
}

// Appends plain text to an escaped path. In a relative path a colon would end a scheme.
static void appendPlain(std::string& path, std::string_view plain)
{
    for (char c : plain) {
        // The test of c comes before strchr, which would also find the zero that ends its list.
        // "%" is not in the list and becomes "%25", so that decoding gives the plain text back.
        // "/" is kept, so the text may hold several components.
        bool kept = isLetter(c) || isDigit(c) || (c && std::strchr("-._~!$&'()*+,;=@/", c))
            || (c == ':' && path.starts_with('/'));
        if (kept)
            path += c;
        else
            appendEscape(path, c);
    }
}

// Brackets stand around an IP address and nowhere else: [::1]:80
static bool areBracketsValid(std::string_view text, Part authority)
{
    auto opened = std::count(text.begin(), text.end(), '[');
    auto closed = std::count(text.begin(), text.end(), ']');
    if (!opened && !closed)
        return true;
    if (!authority || opened != 1 || closed != 1)
        return false;
    // Without a "@" rfind() gives npos, and npos + 1 is 0: the whole authority is the host and
    // port. In "[::1]:80" the bracket closes at 4 and the colon at 5 is accepted.
    std::string_view host = authority->substr(authority->rfind('@') + 1);
    size_t end = host.find(']');
    return host.starts_with('[') && end != host.npos
        && (end + 1 == host.size() || host[end + 1] == ':');
}

static bool isURL(std::string_view text)
{
    for (size_t i = 0; i < text.size(); i++) {
        auto c = uint8_t(text[i]);
        // The first comparison also catches a zero byte, which strchr would find at the end of its
        // list. Bytes from 0x80 on pass, as HBURLCreate escapes them.
        if (c <= ' ' || c == 0x7F || std::strchr("\"<>\\^`{|}", c))
            return false;
        if (c == '%' && !isEscape(text, i))
            return false;
    }
    return !text.empty() && areBracketsValid(text, split(text).authority);
}

HBURL::HBURL(HBRef<HBString> string, HBRef<HBURL> base)
    : string(std::move(string))
    , base(std::move(base))
{
}

HBRef<HBURL> HBURLCreate(std::string_view text, HBURL* base)
{
    if (!isURL(text))
        return nullptr;
    std::string escaped;
    for (char c : text) {
        if (uint8_t(c) < 0x80)
            escaped += c;
        else
            appendEscape(escaped, c);
    }
    // A text with its own scheme is complete, so its base is dropped. resolve() relies on this
    // when it puts the base's scheme in.
    return HBCreate<HBURL>(HBStringCreate(escaped), split(escaped).scheme ? nullptr : base);
}

static HBRef<HBURL> createWorkingFolder()
{
    // Given null and 0, getcwd allocates the buffer itself, and free() has to release it.
    std::unique_ptr<char, decltype(&std::free)> folder(getcwd(nullptr, 0), std::free);
    return HBURLCreateWithFileSystemPath(folder ? folder.get() : "/", true);
}

HBRef<HBURL> HBURLCreateWithFileSystemPath(std::string_view path, bool isFolder)
{
    if (path.empty())
        return nullptr;
    while (path.size() > 1 && path.ends_with('/'))
        path.remove_suffix(1);
    std::string escaped;
    appendPlain(escaped, path);
    if (isFolder && path != "/")
        escaped += '/';
    if (path.starts_with('/'))
        return HBURLCreate("file://" + escaped);
    return HBURLCreate(escaped, createWorkingFolder().get());
}

HBRef<HBURL> HBURLCreateWithPathInFolder(std::string_view path, const HBURL* folder)
{
    if (path.starts_with('/'))
        return HBURLCreateWithFileSystemPath(path, false);
    std::string escaped;
    appendPlain(escaped, path);
    // Only what ends in "/" is kept whole when a reference is resolved against it.
    HBRef<HBURL> base = const_cast<HBURL*>(folder);
    // Appending "." as a folder supplies the missing slash; an empty component would change
    // nothing. "/a/b" becomes "/a/b/./", against which "c" resolves to "/a/b/c".
    if (folder && !folder->isFolder())
        base = HBURLCreateByAppendingComponent(folder, ".", true);
    return HBURLCreate(escaped, base);
}

static HBRef<HBString> createPart(Part part)
{
    return part ? HBStringCreate(*part) : nullptr;
}

HBRef<HBString> HBURL::copyScheme() const
{
    if (Part scheme = split(this).scheme)
        return createPart(scheme);
    return base ? base->copyScheme() : nullptr;
}

HBRef<HBString> HBURL::copyNetLocation() const
{
    Part authority = split(this).authority;
    return authority && !authority->empty() ? createPart(authority) : nullptr;
}

HBRef<HBString> HBURL::copyPath() const
{
    return createPart(split(this).path);
}

HBRef<HBString> HBURL::copyQuery() const
{
    return createPart(split(this).query);
}

HBRef<HBString> HBURL::copyFragment() const
{
    Part fragment = split(this).fragment;
    return fragment ? createDecoded(*fragment) : nullptr;
}

// Works off "." and ".." in an absolute path; ".." does not climb above the root.
static std::string removeDots(std::string_view path)
{
    std::string result;
    // The path starts with "/", so the first component begins at 1. The result is empty or begins
    // with "/" too, which lets rfind() below succeed. "/a/b/../c" grows to "/a/b", shrinks to "/a"
    // and ends as "/a/c".
    size_t start = 1;
    // Equality lets the empty component after an ending slash through, which keeps that slash:
    // "/a/" stays "/a/".
    while (start <= path.size()) {
        size_t end = std::min(path.find('/', start), path.size());
        std::string_view component = path.substr(start, end - start);
        bool isLast = end == path.size();
        if (component == "..")
            result.resize(result.empty() ? 0 : result.rfind('/'));
        if (component != "." && component != "..")
            result.append("/").append(component);
        else if (isLast)
            result += '/';
        start = end + 1;
    }
    return result;
}

// The path of a relative reference takes the place of the base's last component.
static std::string mergePaths(const Parts& base, std::string_view path)
{
    if (path.starts_with('/'))
        return std::string(path);
    if (base.authority && base.path.empty())
        return "/" + std::string(path);
    // "/a/b" and "c" give "/a/c". A base path without a slash is replaced whole, as npos + 1 is 0.
    return std::string(base.path.substr(0, base.path.rfind('/') + 1)).append(path);
}

static std::string resolve(const Parts& base, Parts reference)
{
    reference.scheme = base.scheme;
    if (reference.authority)
        return join(reference);
    reference.authority = base.authority;
    if (reference.path.empty()) {
        reference.path = base.path;
        if (!reference.query)
            reference.query = base.query;
        return join(reference);
    }
    std::string path = mergePaths(base, reference.path);
    if (path.starts_with('/'))
        path = removeDots(path);
    // The part is a view of the local string, so join() must run before this function returns.
    reference.path = path;
    return join(reference);
}

HBRef<HBURL> HBURL::copyAbsoluteURL() const
{
    // A URL without a base is returned itself, even when its text is relative.
    if (!base)
        return const_cast<HBURL*>(this);
    // The recursion makes the base absolute first, so a chain of bases is resolved from its far
    // end. The reference held here keeps the text alive that the base's parts point into.
    auto absoluteBase = base->copyAbsoluteURL();
    return HBURLCreate(resolve(split(absoluteBase), split(this)));
}

bool HBURL::isFileURL() const
{
    auto scheme = copyScheme();
    // Schemes do not depend on case, so "FILE:" counts too.
    return scheme && !strcasecmp(scheme->utf8(), "file");
}

bool HBURL::isFolder() const
{
    return split(this).path.ends_with('/');
}

HBRef<HBString> HBURL::copyFileSystemPath() const
{
    auto absolute = copyAbsoluteURL();
    std::string path = HBURLDecode(split(absolute).path);
    // "%00" passes isURL() as an escape and turns into a zero only here, where it would cut a C
    // path short.
    if (path.find('\0') != path.npos)
        return nullptr;
    if (path.size() > 1 && path.ends_with('/'))
        path.pop_back();
    return HBStringCreate(path);
}

namespace {

// A path taken apart before its last component: folder "/a/", name "b.png", slash "" or "/".
struct PathEnd {
    std::string_view folder, name, slash;
};

} // namespace

// "/a/b.png/" gives "/a/", "b.png" and "/"; the root "/" gives an empty folder and name and the
// slash. The views point into the caller's text.
static PathEnd splitPath(std::string_view path)
{
    std::string_view whole = path;
    if (path.ends_with('/'))
        path.remove_suffix(1);
    size_t start = path.rfind('/') + 1;
    return {path.substr(0, start), path.substr(start), whole.substr(path.size())};
}

// Where the "." of the extension stands; npos for "name", ".name", "name." and "..".
static size_t findExtension(std::string_view name)
{
    size_t dot = name.rfind('.');
    // There must be something behind the last dot and something other than dots before it.
    // "a.tar.gz" gives 5; in "..b" the first other character comes after the dot, so there is
    // none.
    return dot + 1 < name.size() && name.find_first_not_of('.') < dot ? dot : name.npos;
}

HBRef<HBString> HBURL::copyLastPathComponent() const
{
    return createDecoded(splitPath(split(this).path).name);
}

HBRef<HBString> HBURL::copyPathExtension() const
{
    std::string_view name = splitPath(split(this).path).name;
    size_t dot = findExtension(name);
    return dot == name.npos ? nullptr : createDecoded(name.substr(dot + 1));
}

// Keeps the query, the fragment and the base. The path must be escaped already.
static HBRef<HBURL> createWithPath(const HBURL* url, std::string_view path)
{
    Parts parts = split(url);
    parts.path = path;
    return HBURLCreate(join(parts), url->baseURL());
}

HBRef<HBURL> HBURLCreateByAppendingComponent(
    const HBURL* url, std::string_view component, bool isFolder)
{
    Parts parts = split(url);
    std::string path(parts.path);
    // An empty path without an authority gets no slash, which would turn a relative reference into
    // one from the root.
    if (!path.ends_with('/') && (!path.empty() || parts.authority))
        path += '/';
    while (component.starts_with('/'))
        component.remove_prefix(1);
    while (component.ends_with('/'))
        component.remove_suffix(1);
    if (component.empty())
        return const_cast<HBURL*>(url);
    // The path is passed along with the component, since whether a colon may stay depends on how
    // the whole path begins.
    appendPlain(path, component);
    if (isFolder)
        path += '/';
    return createWithPath(url, path);
}

HBRef<HBURL> HBURLCreateByDeletingLastComponent(const HBURL* url)
{
    Parts parts = split(url);
    PathEnd end = splitPath(parts.path);
    std::string path(end.folder);
    // Cutting off a dot component would not lead to the parent, so a step up is added: "../"
    // becomes "../../".
    if (end.name == "." || end.name == "..")
        path.append(end.name).append("/../");
    // "a" leaves nothing, and an empty reference would mean the base's own document; "./" means
    // its folder. The root stays its own parent.
    if (path.empty())
        path = parts.authority || parts.path.starts_with('/') ? "/" : "./";
    parts.path = path;
    parts.query = parts.fragment = {};
    return HBURLCreate(join(parts), url->baseURL());
}

HBRef<HBURL> HBURLCreateByAppendingExtension(const HBURL* url, std::string_view extension)
{
    Parts parts = split(url);
    PathEnd end = splitPath(parts.path);
    if (end.name.empty() || extension.empty())
        return const_cast<HBURL*>(url);
    // The extension goes before an ending slash: "/a/b/" with "app" becomes "/a/b.app/".
    std::string path = std::string(end.folder).append(end.name).append(".");
    appendPlain(path, extension);
    return createWithPath(url, path.append(end.slash));
}

HBRef<HBURL> HBURLCreateByDeletingExtension(const HBURL* url)
{
    PathEnd end = splitPath(split(url).path);
    size_t dot = findExtension(end.name);
    if (dot == end.name.npos)
        return const_cast<HBURL*>(url);
    std::string path(end.folder);
    // Only the last extension goes: "b.tar.gz" becomes "b.tar".
    return createWithPath(url, path.append(end.name.substr(0, dot)).append(end.slash));
}

std::vector<std::string> HBURLGetPathComponents(const HBURL* url)
{
    std::vector<std::string> components;
    std::string_view path = split(url).path;
    while (!path.empty()) {
        // Empty components are skipped, so "/a//b/" gives "a" and "b". Decoding after the cut
        // keeps "a%2Fb" one component, "a/b".
        size_t end = std::min(path.find('/'), path.size());
        if (end)
            components.push_back(HBURLDecode(path.substr(0, end)));
        // The last component has no slash behind it; the limit keeps the removal within the text.
        path.remove_prefix(std::min(end + 1, path.size()));
    }
    return components;
}
