/*
 * Keeps a blended copy of a node's geometry in step with its morph. The base comes in through
 * ZDRMorpherInputGeometryDidChange, makeMorphedGeometry builds the copy when the base mesh is
 * another one, and ZDRMorpherUpdateIfNeeded has the shapes blended into it when takeOverChanges
 * finds a difference. The morpher remembers the base, shapes, mode and weights of the last blend,
 * so that a frame without changes ends after a few comparisons. A changeCount of 0 means that
 * nothing has been blended yet with the present base or morph. The functions below these register
 * the type and hand scenes, searches, model paths and archiving on to the morph.
 */
#include "ZandorRuntime/Controllers/ZDRMorpher.h"

#include "Host/Base/HBNumber.h"
#include "ZandorRuntime/Controllers/ZDRMeshBending.h"
#include "ZandorRuntime/Controllers/ZDRMorph.h"
#include "ZandorRuntime/Core/ZDRGeometryInternal.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRMeshNormals.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRSceneInternal.h"
#include "ZandorRuntime/Foundation/ZDRArchiveLibrary.h"
#include "ZandorRuntime/Foundation/ZDRError.h"

#include <utility>

// True when what the nodes show is another mesh now.
static bool makeMorphedGeometry(ZDRMorpher* morpher)
{
    ZDRMesh* base = morpher->baseGeometry ? ZDRGeometryGetMesh(morpher->baseGeometry) : nullptr;
    if (morpher->base.areAllOf(base))
        return false;
    morpher->base = ZDRMeshParts(base);
    // A morph counts its changes from 1, so 0 makes takeOverChanges report a change. The new copy
    // is then blended even if morph and weights are the same as before.
    morpher->changeCount = 0;
    morpher->morphedGeometry = nullptr;
    morpher->sharers.clear();
    if (!base)
        return true;
    morpher->sharers = ZDRMorphFindSharedNormals(base);
    // A plain one, whatever the node shows: shapes answer from their parameters, not from the mesh.
    auto morphed = ZDRGeometryCreate();
    ZDRGeometryCopy(morpher->baseGeometry, morphed);
    ZDRGeometrySetValidationCallBack(morphed, nullptr);
    // ZDRMorphUpdate writes into this mesh in place, so it must not be the one that the base
    // geometry holds.
    ZDRGeometrySetMesh(morphed, ZDRMeshCreateWorkingCopy(base).get());
    morpher->morphedGeometry = morphed;
    return true;
}

// An animation that holds its value counts as a change of the morph in each frame, and as none
// here.
static bool takeOverChanges(ZDRMorpher* morpher)
{
    ZDRMorph* morph = morpher->morph;
    // Mutable sources can get other contents while the mesh stays the same object, so such a base
    // counts as new in each frame.
    bool isNew = !morpher->changeCount || ZDRMeshHasMutableSources(morpher->base.mesh);
    // ZDRMorphUpdateShapes has to stand first: it also refills the list of shapes, and after a
    // true operand it would be skipped.
    bool hasChanged = ZDRMorphUpdateShapes(morph, &morpher->shapes) || isNew
        || morpher->calculationMode != morph->calculationMode;
    if (!hasChanged && morpher->changeCount == morph->changeCount)
        return false;
    // Remembered even if the weights turn out equal, so that the next frame can leave at the test
    // above. With a held weight of 0.5 the count may go from 7 to 8: the loop finds 0.5 again and
    // nothing is blended.
    morpher->changeCount = morph->changeCount;
    morpher->calculationMode = morph->calculationMode;
    morpher->weights.resize(morpher->shapes.size());
    for (size_t i = 0; i < morpher->weights.size(); i++) {
        float weight = ZDRMorphGetWeightAtIndex(morph, int64_t(i));
        // The assignment with |= evaluates its right side in any case, so the remaining weights
        // are stored too once one has differed.
        hasChanged |= std::exchange(morpher->weights[i], weight) != weight;
    }
    return hasChanged;
}

void ZDRMorpherUpdateIfNeeded(ZDRMorpher* morpher, ZDRNode* node)
{
    if (!morpher->morph || !morpher->baseGeometry)
        return;
    // Made later, they would be those of some pose.
    ZDRGeometryCreateTextureTangentsIfNeeded(morpher->baseGeometry);
    // The node hears of the new geometry before the blend, and of its new bounds after it. The
    // pointer to an earlier morphed geometry may be dangling from here on.
    if (makeMorphedGeometry(morpher))
        ZDRNodeGeometryDidUpdate(node);
    // There is no morphed geometry when the base has no mesh.
    if (!morpher->morphedGeometry || !takeOverChanges(morpher))
        return;
    ZDRMorphUpdate(morpher->morph, morpher->shapes, morpher->base.mesh,
        morpher->morphedGeometry->mesh, morpher->sharers);
    morpher->blendCount++;
    ZDRNodeBoundingBoxDidUpdate(node);
}

// Just stores the geometry. The next update or getter call compares its mesh with the remembered
// one and rebuilds the copy if needed.
void ZDRMorpherInputGeometryDidChange(ZDRMorpher* morpher, ZDRGeometry* geometry)
{
    morpher->baseGeometry = geometry;
}

// Builds the copy if the base has changed, but doesn't blend: the weights take effect with the
// next ZDRMorpherUpdateIfNeeded. The morpher keeps the ownership.
ZDRGeometry* ZDRMorpherGetMorphedGeometry(ZDRMorpher* morpher)
{
    makeMorphedGeometry(morpher);
    return morpher->morphedGeometry;
}

ZDRMesh* ZDRMorpherGetMorphedMesh(ZDRMorpher* morpher)
{
    ZDRGeometry* geometry = ZDRMorpherGetMorphedGeometry(morpher);
    return geometry ? geometry->mesh.get() : nullptr;
}

// The morph

ZDRMorph* ZDRMorpherGetMorph(const ZDRMorpher* morpher)
{
    return morpher->morph;
}

void ZDRMorpherSetMorph(ZDRMorpher* morpher, ZDRMorph* morph)
{
    // The old morph is held until the end of the function, as it still has to leave the scenes
    // after the morpher has let go of it.
    HBRef<ZDRMorph> old = std::exchange(morpher->morph, morph);
    ZDRSetIsInScenesOf(morpher, old, false);
    ZDRSetIsInScenesOf(morpher, morph, true);
    // The new morph may have the same count as the old one, which would hide the change.
    morpher->changeCount = 0;
}

// The type

static HBRef<HBString> copyDescription(const HBObject*)
{
    return "<ZDRMorpher>"_hb;
}

static void setSceneID(HBObject* object, uint64_t sceneID, bool isIn)
{
    if (ZDRMorph* morph = static_cast<ZDRMorpher*>(object)->morph)
        ZDRSetIsInScene(morph, sceneID, isIn);
}

// The morpher's own identifier wins over those found in the morph.
static HBObject* searchByID(HBObject* object, HBObject* identifier)
{
    auto morpher = static_cast<ZDRMorpher*>(object);
    if (ZDREqual(morpher->identifier, identifier))
        return morpher;
    return morpher->morph ? ZDRSearchByID(morpher->morph, identifier) : nullptr;
}

static void resolveModelPath(HBObject* object, ZDRModelPath path, ZDRModelInfo* result)
{
    if (ZDRMorph* morph = static_cast<ZDRMorpher*>(object)->morph)
        ZDRResolveModelPath(morph, path, result);
}

// The morph is written as an ID, and fillLibrary puts the morph itself into the library. Null is
// returned without setting an error.
static HBRef<HBObject> copyPropertyList(
    HBObject* object, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>*)
{
    auto morpher = static_cast<ZDRMorpher*>(object);
    if (!morpher->morph || !morpher->morph->targets || !morpher->morph->targets->count())
        return nullptr; // readers take no morph without targets
    auto list = ZDREntityCopyPropertyList(morpher, library, options);
    if (!list)
        list = HBMutableDictionaryCreate();
    list->set("morphID"_hb, HBNumberCreate(ZDRLibraryGetEntryID(library, morpher->morph)));
    return list;
}

// Checks the kind of list and no more. The morph is another entry of the library, so it is looked
// up in finalizeDeserialization.
static bool initWithPropertyList(HBObject*, HBObject* list, HBDictionary*, HBRef<HBError>*)
{
    return HBCast<HBDictionary>(list) != nullptr;
}

static bool finalizeDeserialization(
    HBObject* object, ZDRLibrary* library, HBObject* value, HBRef<HBError>* error)
{
    auto list = HBCast<HBDictionary>(value);
    HBObject* number = list ? list->get("morphID"_hb) : nullptr;
    int32_t archivedID = 0;
    // Neither message ends the loading. Without a number the lookup goes on with 0, and it fails
    // if no morph is found there.
    if (!number)
        ZDRLogErr("ZDRMorpher deserialization: lib entry not found");
    else if (!HBNumberGet(number, &archivedID))
        ZDRLogErr("ZDRMorpher deserialization: Could not get a valid number value");
    uint32_t type = HBClassGetTypeID(kZDRMorphContextClass);
    int64_t entryID = ZDRLibraryGetRemappedID(library, archivedID, type);
    auto morph = HBCast<ZDRMorph>(ZDRLibraryGetEntry(library, type, entryID));
    if (!morph)
        return ZDRFailAsMalformed(error, "Morpher deserialization: cannot find the morph");
    ZDRMorpherSetMorph(static_cast<ZDRMorpher*>(object), morph);
    return true;
}

// Adds the entries that the morpher refers to, and lets each add its own in turn. Either may be
// missing.
static void fillLibrary(HBObject* object, ZDRLibrary* library, HBDictionary* options)
{
    auto morpher = static_cast<ZDRMorpher*>(object);
    for (HBObject* entry : {static_cast<HBObject*>(morpher->morph.get()),
             static_cast<HBObject*>(morpher->baseGeometry.get())}) {
        if (!entry)
            continue;
        ZDRLibraryAddEntry(library, entry);
        ZDRFillLibraryForSerialization(entry, library, options);
    }
}

static constexpr ZDRProtocolWords protocols{
    .resolveModelPath = resolveModelPath,
    .setSceneID = setSceneID,
    .searchByID = searchByID,
    .initWithPropertyList = initWithPropertyList,
    .copyPropertyList = copyPropertyList,
    .finalizeDeserialization = finalizeDeserialization,
    .fillLibraryForSerialization = fillLibrary,
};

constinit HBClass kZDRMorpherContextClass{
    .name = "ZDRMorpher",
    .base = &kZDREntityContextClass,
    .create = HBCreateInstance<ZDRMorpher>,
    .copyDescription = copyDescription,
    .protocols = &protocols,
};

uint32_t ZDRMorpherGetTypeID()
{
    return ZDRTypeRegister(kZDRMorpherContextClass);
}

HBRef<ZDRMorpher> ZDRMorpherCreate()
{
    return ZDRMorpherCreateWith(ZDRMorphCreate().get());
}

HBRef<ZDRMorpher> ZDRMorpherCreateWith(ZDRMorph* morph)
{
    auto morpher = HBCreate<ZDRMorpher>();
    ZDRMorpherSetMorph(morpher, morph);
    return morpher;
}

// The copy starts without a base and a morphed geometry. It gets them once a node hands in its
// geometry, and its weights can then change independently.
HBRef<ZDRMorpher> ZDRMorpherCreateCopy(ZDRMorpher* morpher)
{
    auto morph = morpher->morph ? ZDRMorphCreateCopy(morpher->morph) : ZDRMorphCreate();
    auto copy = ZDRMorpherCreateWith(morph);
    ZDREntityCopyTo(morpher, copy);
    return copy;
}
