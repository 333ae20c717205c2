#pragma once

#include "Host/Base/HBArray.h"
#include "Host/Base/HBData.h"
#include "Host/Base/HBDictionary.h"
#include "Host/Base/HBError.h"

#include <functional>
#include <istream>
#include <memory>

// A zip file with one entry, "contents". Null when the data can't be held by one.
HBRef<HBData> ZDRIOCreateZippedData(const HBData* data);
// What the first entry holds. Null when it is damaged.
HBRef<HBData> ZDRIOCreateUnzippedData(HBData* data);

extern HBClass kZDRIOHKZipFileArchiveClass;

// What the directory says of an entry, as numbers.
extern HBString* const kZDRIOHKZipFileArchiveCompressionType; // 0 stored, 8 deflated
extern HBString* const kZDRIOHKZipFileArchiveHeaderOffset;
extern HBString* const kZDRIOHKZipFileArchiveCRC;
extern HBString* const kZDRIOHKZipFileArchiveCompressedLength;
extern HBString* const kZDRIOHKZipFileArchiveUncompressedLength;

enum ZDRIOHKZipFileArchiveOptions : uint32_t {
    ZDRIOHKZipFileArchiveKeepDescriptor = 1, // only opens the file
    ZDRIOHKZipFileArchiveMapped = 2,         // only keeps the path, when both are given
    ZDRIOHKZipFileArchiveNoContentsCaching = 4,
};

// A zip file, read from memory or made of entries. No encryption, no parts on other disks.
struct ZDRIOHKZipFileArchive : HBObject {
    static constexpr HBClass& kClass = kZDRIOHKZipFileArchiveClass;

    // Supplies the entries of an archive when they are asked for: their contents or streams of
    // them, and maybe their properties.
    struct Provider {
        std::function<HBRef<HBData>(HBString* name)> contentsForEntryName = nullptr;
        std::function<std::unique_ptr<std::istream>(HBString* name)> streamForEntryName = nullptr;
        std::function<HBRef<HBDictionary>(HBString* name)> propertiesForEntryName = nullptr;
    };

    // Null when there is no entry.
    static HBRef<ZDRIOHKZipFileArchive> initWithData(
        HBData* data, uint32_t options = 0, HBRef<HBError>* error = nullptr);
    // Of an archive that only has the file's path or descriptor, no entry is known.
    static HBRef<ZDRIOHKZipFileArchive> initWithPath(
        std::string_view path, uint32_t options = 0, HBRef<HBError>* error = nullptr);
    // Null without names, or when a name has no contents. The properties are dictionaries by name.
    static HBRef<ZDRIOHKZipFileArchive> initWithEntryNames(
        HBArray* names, HBDictionary* contents, HBDictionary* properties = nullptr);
    static HBRef<ZDRIOHKZipFileArchive> initWithEntryNames(
        HBArray* names, Provider provider, uint32_t options = 0);

    HBArray* entryNames() const { return names; }
    // Null when the entry is unknown, empty or damaged.
    HBRef<HBData> contentsForEntryName(HBString* name);
    std::unique_ptr<std::istream> streamForEntryName(HBString* name);
    HBRef<HBDictionary> propertiesForEntryName(HBString* name) const; // null for an unknown name

    // The entries as a zip file. Null when one doesn't fit into its 32-bit sizes.
    HBRef<HBData> archiveData();
    std::unique_ptr<std::istream> archiveStream();
    bool writeToFile(std::string_view path, HBRef<HBError>* error = nullptr);
    bool writeContentsForEntryName(
        HBString* name, std::string_view path, HBRef<HBError>* error = nullptr);

    bool isValid() const; // has something to read from
    void invalidate();    // lets go of everything

protected:
    ~ZDRIOHKZipFileArchive() { invalidate(); }

private:
    struct Entry {
        uint16_t compressionType = 0;
        uint64_t headerOffset = 0;
        uint32_t crc = 0;
        uint64_t compressedLength = 0, uncompressedLength = 0;
    };

    bool readDirectory();
    HBRef<HBData> extract(const Entry& entry) const;
    HBRef<HBData> produceContents(HBString* name);

    HBRef<HBArray> names;
    HBRef<HBData> data; // the zip file, when it was read
    HBTable<HBRef<HBObject>, Entry, HBObjectsByValue> entries;
    HBRef<HBDictionary> contents, properties; // when it was made of them
    Provider provider;
    HBRef<HBMutableDictionary> cachedContents; // null: nothing is kept
    std::string path;
    int descriptor = -1;
};
