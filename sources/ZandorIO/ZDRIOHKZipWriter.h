#pragma once

#include "Host/Base/HBData.h"
#include "Host/Base/HBString.h"

// The layout of zip files. All numbers are little-endian.
//   for each entry: local header 30 | name | data         "PK\3\4"
//   directory, for each entry: header 46 | name | extra    "PK\1\2"
//   end record 22                                          "PK\5\6"
inline constexpr uint32_t kZDRIOHKZipLocalHeader = 0x04034b50;
inline constexpr uint32_t kZDRIOHKZipDirectoryHeader = 0x02014b50;
inline constexpr uint32_t kZDRIOHKZipEndRecord = 0x06054b50;
inline constexpr uint32_t kZDRIOHKZipEndRecord64 = 0x06064b50;
inline constexpr uint32_t kZDRIOHKZipEndLocator64 = 0x07064b50;

// Writes a zip file entry by entry.
class ZDRIOHKZipWriter {
public:
    ZDRIOHKZipWriter(); // entries carry the time of now

    // False when the file would outgrow its 32-bit sizes.
    bool add(const HBString* name, const HBData* contents);
    HBRef<HBData> finish(int64_t entryCount);

private:
    HBRef<HBMutableData> entries = HBMutableDataCreate(), directory = HBMutableDataCreate();
    uint16_t time, date;
};

uint32_t ZDRIOHKZipGetCRC(const HBData* data);
