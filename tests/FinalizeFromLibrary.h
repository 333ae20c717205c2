#pragma once

#include "ZandorIO/ZDRLibrary.h"

// The second step of reading, with a library into which an archive has just been read: each of its
// entries has kept the number that it had there.
inline bool finalizeFromLibrary(
    HBObject* object, ZDRLibrary* library, HBObject* list, HBRef<HBError>* error)
{
    if (!library->serializedDictionary)
        library->serializedDictionary = HBDictionaryCreate();
    for (auto [type, kind] : library->kinds) {
        for (size_t i = 1; i <= kind->entries.size(); i++)
            library->remapInfos[type].set(int64_t(i), int64_t(i));
    }
    return ZDRFinalizeDeserialization(object, library, list, error);
}
