#pragma once

#include "ZandorRuntime/Foundation/ZDRType.h"

struct ZDREntity;

// What runtime objects ask of the catalogue while they are archived. The catalogue itself, and the
// rest of what it does, is in ZandorIO/ZDRLibrary.h. Entry IDs start at 1 for each type.
int64_t ZDRLibraryAddEntry(ZDRLibrary* library, HBObject* object);
void ZDRLibraryRemoveEntry(ZDRLibrary* library, uint32_t typeID, int64_t entryID);
HBObject* ZDRLibraryGetEntry(ZDRLibrary* library, uint32_t typeID, int64_t entryID);
// By the identifiers of the document it comes from. Null when absent.
HBObject* ZDRLibraryGetEntryWithUniqueID(ZDRLibrary* library, HBString* identifier);
HBObject* ZDRLibraryGetEntryWithDocumentID(ZDRLibrary* library, HBString* identifier);
HBRef<HBArray> ZDRLibraryCopyEntriesWithKind(ZDRLibrary* library, uint32_t typeID);
int64_t ZDRLibraryGetEntryID(ZDRLibrary* library, HBObject* object); // 0 when absent
// The ID that the reader gave to an entry of the archive, 0 when there is none.
int64_t ZDRLibraryGetRemappedID(ZDRLibrary* library, int64_t archivedID, uint32_t typeID);

// The archive that is being written: vertex sources whose values go behind those of the source that
// owns their data, into one block. Null when there are none.
void ZDRLibraryAddToBlock(ZDRLibrary* library, HBObject* owner, HBObject* source);
HBArray* ZDRLibraryGetOthersInBlock(const ZDRLibrary* library, HBObject* owner);

// The ID under which a reader finds an entity. Copied nodes share theirs, so those that come later
// and must be found get another one in the archive, but not in the running scene.
HBString* ZDRLibraryMakeArchivedID(ZDRLibrary* library, ZDREntity* entity);
HBString* ZDRLibraryGetArchivedID(const ZDRLibrary* library, const ZDREntity* entity);

// The archive that is being read: for each kind of entry, and for "effect", a dictionary from the
// decimal text of the entry ID to the entry's property list.
HBDictionary* ZDRLibraryGetSerializedDictionary(const ZDRLibrary* library);
// The library into which an archive is read, from the options of the reading callbacks.
ZDRLibrary* ZDRLibraryFromOptions(const HBDictionary* options);

// The names under which an archive holds the entries of a type: "mesh" for geometries, "geometry"
// for meshes. Null and 0 for what it does not know.
HBString* ZDRLibraryGetStringForType(uint32_t typeID);
uint32_t ZDRLibraryGetTypeForString(const HBString* name);

// Of the tree of nodes. No property list holds more.
inline constexpr int32_t kZDRMaximumArchivedDepth = 1024;

// The option that names the format for which a library is filled.
extern HBString* const VORSceneSourceFormat; // "kSceneSourceFormat"
