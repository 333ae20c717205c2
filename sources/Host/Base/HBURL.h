#pragma once

#include "Host/Base/HBString.h"

extern HBClass kHBURLClass;

// A reference of RFC 3986, perhaps relative to a base. Equal by text and base.
struct HBURL : HBObject {
    static constexpr HBClass& kClass = kHBURLClass;

    HBString* text() const { return string; } // as stored, non-ASCII bytes percent-encoded
    HBURL* baseURL() const { return base; }

    // The parts of the stored text, null when absent; a path is always there, perhaps empty.
    // Escapes are kept, except in the fragment. A relative text has the scheme of its base.
    HBRef<HBString> copyScheme() const;
    HBRef<HBString> copyNetLocation() const; // user, host and port as written
    HBRef<HBString> copyPath() const;
    HBRef<HBString> copyQuery() const;
    HBRef<HBString> copyFragment() const;

    HBRef<HBURL> copyAbsoluteURL() const;
    bool isFileURL() const; // of the absolute URL
    bool isFolder() const;  // its path ends in "/"
    // Resolved against the bases and decoded, without a folder's ending "/"; null when it would
    // hold a zero character.
    HBRef<HBString> copyFileSystemPath() const;

    HBRef<HBString> copyLastPathComponent() const; // decoded
    HBRef<HBString> copyPathExtension() const;     // null when there is none

protected:
    HBURL(HBRef<HBString> string, HBRef<HBURL> base);

private:
    HBRef<HBString> string;
    HBRef<HBURL> base;
};

// Null for an empty text and for one that is no URL.
HBRef<HBURL> HBURLCreate(std::string_view text, HBURL* base = nullptr);
// A relative path stays the URL's text, with the working folder as its base.
HBRef<HBURL> HBURLCreateWithFileSystemPath(std::string_view path, bool isFolder = false);
// A path that stands in a document: a relative one gets the document's folder as its base. Without
// a folder it stays relative, and names no file.
HBRef<HBURL> HBURLCreateWithPathInFolder(std::string_view path, const HBURL* folder);

// Edited copies. A component is plain text: blanks, "%", "#" and accents survive.
HBRef<HBURL> HBURLCreateByAppendingComponent(
    const HBURL* url, std::string_view component, bool isFolder);
HBRef<HBURL> HBURLCreateByDeletingLastComponent(const HBURL* url); // the parent folder
HBRef<HBURL> HBURLCreateByAppendingExtension(const HBURL* url, std::string_view extension);
HBRef<HBURL> HBURLCreateByDeletingExtension(const HBURL* url);

// The decoded components of a path, "." and ".." kept.
std::vector<std::string> HBURLGetPathComponents(const HBURL* url);

// All percent escapes as the bytes they stand for.
std::string HBURLDecode(std::string_view escaped);
