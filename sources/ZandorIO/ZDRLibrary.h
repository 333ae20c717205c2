#pragma once

#include "Host/Base/HBFunctionRef.h"
#include "Host/Base/HBTable.h"
#include "ZandorRuntime/Foundation/ZDRArchiveLibrary.h"

#include <vector>

struct ZDRScene;

extern HBClass kZDRLibraryContextClass;
extern HBClass kZDRLibrarySubStorageContextClass;

// The names of the kinds in archives, those of geometries and meshes crossed.
extern HBString* const kZDRGeometryTypeKey;           // "mesh"
extern HBString* const kZDRMeshTypeKey;               // "geometry"
extern HBString* const kZDRAnimationGroupTypeKey;     // "animation"
extern HBString* const kZDRMaterialTypeKey;           // "material"
extern HBString* const kZDRImageTypeKey;              // "image"
extern HBString* const kZDRMeshElementTypeKey;        // "geometryElement"
extern HBString* const kZDRNodeTypeKey;               // "node"
extern HBString* const kZDRCameraTypeKey;             // "camera"
extern HBString* const kZDRLightTypeKey;              // "light"
extern HBString* const kZDRSkinTypeKey;               // "skin"
extern HBString* const kZDRMeshSourceTypeKey;         // "geometrySource"
extern HBString* const kZDRGenericSourceTypeKey;      // "genericSource"
extern HBString* const kZDRMorphTypeKey;              // "morph"
extern HBString* const kZDRKeyframedAnimationTypeKey; // "keyframedAnimations"
extern HBString* const kZDREffectTypeKey;             // "effect"

// The objects of one kind, numbered from 1. A number is not given out twice.
struct ZDRLibrarySubStorage : HBObject {
    static constexpr HBClass& kClass = kZDRLibrarySubStorageContextClass;

    uint32_t type = 0;
    std::vector<HBRef<HBObject>> entries; // number 1 first; null where one has been removed
    HBTable<HBObject*, int64_t> entryIDs;
    HBTable<int64_t, HBRef<HBString>> documentIDs; // by entry ID
};

// The catalogue of everything that a load has made or that a save must write. All geometries,
// floors and parametric ones among them, are one kind.
struct ZDRLibrary : HBObject {
    static constexpr HBClass& kClass = kZDRLibraryContextClass;

    using ObjectsByName = HBTable<HBRef<HBObject>, HBRef<HBObject>, HBObjectsByValue>;

    HBTable<uint32_t, HBRef<ZDRLibrarySubStorage>> kinds; // by type id
    ObjectsByName documentIDs;                            // the first object under an ID keeps it
    ObjectsByName uniqueIDs;

    // While an archive is written: the vertex sources that share the data of another one.
    HBTable<HBObject*, HBRef<HBMutableArray>> blocks;      // by that one
    HBTable<const HBObject*, HBRef<HBString>> archivedIDs; // where they aren't the entities' own

    // While an archive is read.
    HBRef<HBDictionary> serializedDictionary;
    HBTable<uint32_t, HBTable<int64_t, int64_t>> remapInfos; // by kind: archived to new entry ID
    HBTable<HBObject*, HBRef<HBObject>> propertyLists;
};

uint32_t ZDRLibraryGetTypeID();
uint32_t ZDRLibrarySubStorageGetTypeID();
HBRef<ZDRLibrary> ZDRLibraryCreate();
ZDRLibrary* ZDRLibraryGetSharedInstance(); // one for the whole process

// The kind's entries, made when missing.
ZDRLibrarySubStorage* ZDRLibraryGetSubStorage(ZDRLibrary* library, uint32_t type);

// The identifier of the document that an object came from. A known one stays with its object.
void ZDRLibraryTrackID(
    ZDRLibrary* library, HBString* documentID, int64_t entryID, HBObject* object);
bool ZDRLibraryContainsEntry(ZDRLibrary* library, HBObject* object);
void ZDRLibraryReplaceEntry(ZDRLibrary* library, uint32_t type, int64_t entryID, HBObject* object);
void ZDRLibraryRemoveAllEntries(ZDRLibrary* library);
std::vector<HBRef<HBString>> ZDRLibraryCopyIDsWithKind(ZDRLibrary* library, uint32_t type);
HBRef<HBArray> ZDRLibraryCopyKinds(ZDRLibrary* library); // numbers; null when there are none
void ZDRLibraryApplyEntriesWithType(
    ZDRLibrary* library, uint32_t type, HBFunctionRef<void(HBObject*)> block);
bool ZDRLibraryGetEntryInfo(
    ZDRLibrary* library, HBObject* object, uint32_t* type, int64_t* entryID);

bool ZDRLibraryContainsUniqueID(ZDRLibrary* library, HBString* identifier);
// Identifiers that a reader makes up. The document ID may be null.
int64_t ZDRLibraryAddEntryWithUniqueID(
    ZDRLibrary* library, HBString* uniqueID, const char* documentID, HBObject* object);

// "node/12". Null, after an error line, for a type that archives don't hold.
HBRef<HBString> ZDRLibraryCreateEntryIdentifier(int64_t entryID, uint32_t type);
bool ZDRLibraryGetEntryAndKindFromEntryIdentifier(
    const HBString* identifier, int64_t* entryID, uint32_t* type);

// Bytes of the kind's objects once they are drawn. Only images and geometries count.
uint64_t ZDRLibraryGetMemoryUsageForKind(ZDRLibrary* library, uint32_t type);

// Adds everything that the scene uses.
void ZDRLibraryFillWithContentOfScene(ZDRLibrary* library, ZDRScene* scene, HBDictionary* options);
