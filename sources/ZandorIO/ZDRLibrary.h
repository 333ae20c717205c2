#pragma once

#include "ZandorRuntime/Core/ZDRLibrary.h"

#include <vector>

extern HBClass kZDRLibraryContextClass;

// The objects of a scene archive, numbered from 1 for each type.
struct ZDRLibrary : HBObject {
    static constexpr HBClass& kClass = kZDRLibraryContextClass;

    HBTable<uint32_t, std::vector<HBRef<HBObject>>> entries; // by type id
    HBRef<HBDictionary> serialized;
};

HBRef<ZDRLibrary> ZDRLibraryCreate();
