#pragma once

#include "Host/Base/HBData.h"
#include "Host/Base/HBDictionary.h"

#include <vector>

// A zip file in memory, with stored or deflated entries. No encryption, no parts on other disks.

// A zip file with one entry, "contents". Null when the data can't be held by one.
HBRef<HBData> ZDRIOCreateZippedData(const HBData* data);
// What the first entry holds. Null when it is damaged.
HBRef<HBData> ZDRIOCreateUnzippedData(HBData* data);

extern HBClass kZDRIOHKZipFileArchiveClass;

struct ZDRIOHKZipFileArchive : HBObject {
    static constexpr HBClass& kClass = kZDRIOHKZipFileArchiveClass;

    // From the directory of a zip file.
    struct Properties {
        uint16_t compressionType = 0; // 0 stored, 8 deflated
        uint64_t headerOffset = 0;
        uint32_t crc = 0;
        uint64_t compressedLength = 0, uncompressedLength = 0;
    };

    HBArray* entryNames() const { return names; }
    HBRef<HBData> contentsForEntryName(const HBString* name) const; // null when damaged or unknown
    const Properties* propertiesForEntryName(const HBString* name) const;
    HBRef<HBData> archiveData() const; // of an archive made from contents

protected:
    friend HBRef<ZDRIOHKZipFileArchive> ZDRIOHKZipFileArchiveCreate(HBArray*, HBDictionary*);
    friend HBRef<ZDRIOHKZipFileArchive> ZDRIOHKZipFileArchiveCreateWithData(HBData*);

    bool readDirectory();

    HBRef<HBArray> names;
    HBRef<HBDictionary> contents; // of an archive made from them
    HBRef<HBData> data;           // of one that is read
    HBTable<HBRef<HBObject>, Properties, HBObjectsByValue> properties;
};

// Null without names, or when a name has no contents.
HBRef<ZDRIOHKZipFileArchive> ZDRIOHKZipFileArchiveCreate(HBArray* names, HBDictionary* contents);
// Null when there is no entry.
HBRef<ZDRIOHKZipFileArchive> ZDRIOHKZipFileArchiveCreateWithData(HBData* data);
