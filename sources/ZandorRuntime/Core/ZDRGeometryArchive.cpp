// Geometries in scene archives. The key of a geometry's entries is "mesh" there, and that of a
// mesh's "geometry".

#include "ZandorRuntime/Core/ZDREffectCommonProfileBindInfo.h"
#include "ZandorRuntime/Core/ZDRGeometryInternal.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Foundation/ZDRArchiveLibrary.h"
#include "ZandorRuntime/Foundation/ZDRError.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

static HBString* const kMeshKey = "geometryID"_hb;
static HBString* const kMaterialsKey = "materialsID"_hb;
static HBString* const kBindInfosKey = "bindInfos"_hb;

// The object gets its own entry first, then adds whatever it refers to in turn.
static void addToLibrary(HBObject* object, ZDRLibrary* library, HBDictionary* options)
{
    ZDRLibraryAddEntry(library, object);
    ZDRFillLibraryForSerialization(object, library, options);
}

// Adds the materials in list order, then the mesh if there is one. ZDRGeometryCopyPropertyList
// asks the library for the IDs of these same objects, so whatever it writes as an ID has to be
// added here too.
void ZDRGeometryFillLibraryForSerialization(
    HBObject* object, ZDRLibrary* library, HBDictionary* options)
{
    auto geometry = static_cast<ZDRGeometry*>(object);
    for (HBObject* material : *geometry->materials)
        addToLibrary(material, library, options);
    if (ZDRMesh* mesh = ZDRGeometryGetMesh(geometry))
        addToLibrary(mesh, library, options);
}

HBRef<HBObject> ZDRGeometryCopyPropertyList(
    HBObject* object, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>* error)
{
    auto geometry = static_cast<ZDRGeometry*>(object);
    auto list = ZDREntityCopyPropertyList(geometry, library, options);
    ZDRMesh* mesh = ZDRGeometryGetMesh(geometry);
    // An ID of 0 stands for no mesh or no entry. The key is then left out, which readMesh accepts
    // as a geometry without a mesh.
    if (int64_t meshID = mesh ? ZDRLibraryGetEntryID(library, mesh) : 0)
        list->set(kMeshKey, HBNumberCreate(meshID));

    auto materials = HBMutableArrayCreate();
    auto bindInfos = HBMutableArrayCreate();
    for (int64_t i = 0; i < geometry->materials->count(); i++) {
        int64_t entryID = ZDRLibraryGetEntryID(library, geometry->materials->at(i));
        // Material IDs are written as decimal text, while the mesh ID is a number. The reader
        // parses the text back and skips 0.
        materials->append(HBStringCreateWithFormat("%ld", entryID));
        HBRef<ZDREffectCommonProfileBindInfo> bindInfo = ZDRGeometryGetBindInfoAtIndex(geometry, i);
        if (!bindInfo) // appended without one; readers expect one for each material
            bindInfo = ZDREffectCommonProfileBindInfoCreate();
        bindInfos->append(ZDRCopyPropertyList(bindInfo, library, options, error));
    }
    list->set(kMaterialsKey, materials);
    list->set(kBindInfosKey, bindInfos);
    return list;
}

// Restores only the entity part. The mesh and the materials are references to other entries, so
// they wait for ZDRGeometryFinalizeDeserialization. A value that is no dictionary fails here.
bool ZDRGeometryInitWithPropertyList(
    HBObject* object, HBObject* value, HBDictionary*, HBRef<HBError>*)
{
    auto list = HBCast<HBDictionary>(value);
    return list && ZDREntityInitWithPropertyList(static_cast<ZDRGeometry*>(object), list);
}

// Once all entries of the archive exist

template <class T> static T* findEntry(ZDRLibrary* library, int64_t archivedID)
{
    uint32_t typeID = ZDRTypeRegister(T::kClass);
    // The entry may have another ID in this library than it had in the archive, so the archived
    // one is translated for the type before the lookup.
    int64_t entryID = ZDRLibraryGetRemappedID(library, archivedID, typeID);
    // An entry of another type comes out as null, which the callers report as malformed.
    return HBCast<T>(ZDRLibraryGetEntry(library, typeID, entryID));
}

// A missing ID is accepted and sets no mesh. One that is not a number, or that leads to no mesh,
// fails.
static bool readMesh(
    ZDRGeometry* geometry, ZDRLibrary* library, const HBDictionary* list, HBRef<HBError>* error)
{
    HBObject* archived = list->get(kMeshKey);
    if (!archived)
        return true;
    int64_t archivedID;
    if (!HBNumberGet(archived, &archivedID))
        return ZDRFailAsMalformed(error, "Geometry deserialization: cannot find the mesh ID");
    auto mesh = findEntry<ZDRMesh>(library, archivedID);
    if (!mesh)
        return ZDRFailAsMalformed(
            error, "Geometry deserialization: cannot find the specified mesh");
    ZDRGeometrySetMesh(geometry, mesh);
    return true;
}

static bool readMaterial(ZDRGeometry* geometry, ZDRLibrary* library, int64_t archivedID,
    const HBArray* bindInfos, int64_t index, HBRef<HBError>* error)
{
    auto material = findEntry<ZDRMaterial>(library, archivedID);
    if (!material)
        return ZDRFailAsMalformed(
            error, "Geometry deserialization: cannot find the specified material");
    // Keeps its defaults when the archive has no bind information at this index.
    auto bindInfo = ZDREffectCommonProfileBindInfoCreate();
    if (bindInfos && index < bindInfos->count()
        && !ZDRInitWithPropertyList(bindInfo, bindInfos->at(index), nullptr, error))
        return ZDRFailAsMalformed(
            error, "Geometry deserialization: cannot deserialize the bind information");
    // The index counts archived entries, not materials of the geometry. With the IDs "7", "0" and
    // "9", the last is read with the bind information at 2 but becomes the material at 1, because
    // the zero was skipped.
    ZDRGeometryAppendMaterialWithBindInfo(geometry, material, bindInfo);
    return true;
}

// Links the geometry to its mesh and then to its materials. The first failure ends the work, and
// what was linked before it stays.
bool ZDRGeometryFinalizeDeserialization(
    HBObject* object, ZDRLibrary* library, HBObject* value, HBRef<HBError>* error)
{
    auto geometry = static_cast<ZDRGeometry*>(object);
    auto list = HBCast<HBDictionary>(value);
    if (!list)
        return true;
    if (!readMesh(geometry, library, list, error))
        return false;
    auto materials = list->get<HBArray>(kMaterialsKey);
    auto bindInfos = list->get<HBArray>(kBindInfosKey);
    for (int64_t i = 0; materials && i < materials->count(); i++) {
        auto text = materials->at<HBString>(i);
        // An entry that is not a string counts as 0 and is skipped, without an error.
        int64_t archivedID = text ? HBParseInteger(text->text()) : 0;
        if (archivedID && !readMaterial(geometry, library, archivedID, bindInfos, i, error))
            return false;
    }
    return true;
}
