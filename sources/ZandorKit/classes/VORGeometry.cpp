/*
 * Connects the public geometry with the runtime's ZDRGeometry. Materials, levels of detail, a
 * fixed box and edge antialiasing are kept in VORGeometryReserved: a change is made there first
 * and then posted as a command, which apply() carries out on the runtime's object. The mesh and
 * computed bounds aren't kept. They are read from the runtime under the scene's lock, and
 * setPrimitiveType() writes there without a command. Presentation instances read materials from
 * the runtime and pass changes of them on to their model. Key paths that begin with an indexed
 * material continue in that material.
 */
#include "ZandorKit/classes/VORGeometryInternal.h"

#include "Host/Base/HBException.h"
#include "Host/Base/HBFormat.h"
#include "ZandorKit/classes/VORBoundingBox.h"
#include "ZandorKit/classes/VORBoundingSphere.h"
#include "ZandorKit/classes/VORFloor.h"
#include "ZandorKit/classes/VORLevelOfDetail.h"
#include "ZandorKit/utils/VORLog.h"
#include "ZandorRuntime/Core/ZDREffectCommonProfileBindInfo.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRMeshInternal.h"
#include "ZandorRuntime/Core/ZDRMeshUtils.h"
#include "ZandorRuntime/Math/ZDRSphere.h"
#include "ZandorRuntime/Primitives/ZDRFloor.h"

#include <algorithm>

// What the commands are numbered by. The first three are about materials: each index is right after
// the commands before it.
enum : uint32_t {
    kInsertMaterial = 0,
    kRemoveMaterial = 1,
    kReplaceMaterial = 2,
    kSetEdgeAntialiasing = 3,
    kSetBoundingBox = 4,
    kSetLevelsOfDetail = 5,
};

static bool apply(HBObject*, uint64_t, HBObject*, HBString*, double);

static constexpr VORMember kMembers[] = {
    VORInherited("name"_hb),
    VORProperty<&VORGeometry::materials, &VORGeometry::setMaterials>("materials"_hb),
    VORProperty<&VORGeometry::firstMaterial, &VORGeometry::setFirstMaterial>("firstMaterial"_hb),
    VORMessage<&VORGeometry::removeMaterial>("removeMaterial"_hb),
    VORMessage<&VORGeometry::insertMaterial>("insertMaterialAtIndex"_hb),
    VORMessage<&VORGeometry::materialWithName>("materialWithName"_hb),
    VORMessage<&VORGeometry::replaceMaterial>("replaceMaterial"_hb),
    VORMessage<&VORGeometry::geometryWithSources>("geometryWithSourcesAndElements"_hb),
    VORMessage<&VORGeometry::geometrySourcesForSemantic>("geometrySourcesForSemantic"_hb),
    VORMessage<&VORGeometry::geometryElementCount>("geometryElementCount"_hb),
    VORMessage<&VORGeometry::geometryElementAtIndex>("geometryElementAtIndex"_hb),
    VORMessage<&VORGeometry::getBoundingBox>("getBoundingBox"_hb),
    VORMessage<&VORGeometry::getBoundingSphere>("getBoundingSphere"_hb),
    VORProperty<&VORGeometry::levelsOfDetail, &VORGeometry::setLevelsOfDetail>(
        "levelsOfDetail"_hb, kVORMemberHidden),
};

// Floors know all of their values when they come from a file. Other shapes are plain geometries
// then.
static VORClass* classForGeometry(HBObject* geometry)
{
    // Null leaves the choice at VORGeometry.
    return HBCast<ZDRFloor>(geometry) ? &kVORFloorClass : nullptr;
}

constinit VORClass kVORGeometryClass{{
    .name = "VORGeometry",
    .base = &kVORShadableClass,
    .members = kMembers,
    .create = HBCreateInstance<VORGeometry>,
    .createCoreObject = VORCreateCoreObject<ZDRGeometryCreate>,
    .classForCoreObject = classForGeometry,
    .apply = apply,
    .applyName = "_ZDRCommandApplyFunc(geometry) -",
}};

VORGeometry::VORGeometry()
    : VORGeometry(std::make_unique<VORGeometryReserved>())
{
}

VORGeometry::VORGeometry(std::unique_ptr<VORObjectReserved> reserved)
    : VORShadable(std::move(reserved))
{
}

HBRef<VORGeometry> VORGeometry::geometry()
{
    return VORCreate<VORGeometry>();
}

HBRef<VORGeometry> VORGeometry::geometryWithSources(
    const HBArrayOf<VORGeometrySource>& sources, const HBArrayOf<VORGeometryElement>& elements)
{
    std::vector<HBRef<HBObject>> meshSources, meshElements;
    // No entry of the two lists may be null, since each is asked for its runtime object right
    // away.
    for (VORGeometrySource* source : sources)
        meshSources.push_back(source->meshSource());
    for (VORGeometryElement* element : elements)
        meshElements.push_back(element->meshElement());
    auto sourceList = HBArrayCreateWithVector(std::move(meshSources));
    auto elementList = HBArrayCreateWithVector(std::move(meshElements));
    auto core = ZDRGeometryCreate();
    auto mesh = ZDRMeshCreateWithMeshSourcesAndMeshElements(sourceList, elementList);
    ZDRGeometrySetMesh(core, mesh);
    return geometryWithGeometryRef(core);
}

HBRef<VORGeometry> VORGeometry::geometryWithGeometryRef(ZDRGeometry* geometry)
{
    return VORWithCoreObject<VORGeometry>(geometry);
}

HBRef<ZDRGeometry> VORGeometry::geometryRef() const
{
    return HBCast<ZDRGeometry>(coreObject());
}

HBRef<VORGeometry> VORGeometry::presentationGeometry() const
{
    return HBCast<VORGeometry>(presentationInstance());
}

std::string VORGeometry::geometryDescription() const
{
    std::string text = HBFormat("%s: %p", objectClass()->name, this);
    if (auto name = this->name(); name && !name->isEmpty())
        text += HBFormat(" '%@'", name);
    // A single element isn't worth a mention. With three, a geometry named Box reads like
    // "VORGeometry: 0x1000 'Box' | 3 elements".
    int64_t count = geometryElementCount();
    if (count > 1)
        text += HBFormat(" | %d elements", count);
    return text;
}

HBRef<HBString> VORGeometry::description() const
{
    return HBStringCreateWithFormat("<%s>", geometryDescription());
}

// Takes the box and the levels of detail over from the runtime's object. Materials and edge
// antialiasing are left out, as materialList() and edgeAntialiasing() fetch them when they are
// first needed.
void VORGeometry::syncPeerModel()
{
    VORShadable::syncPeerModel();
    auto& own = state<VORGeometryReserved>();
    auto geometry = geometryRef();
    own.fixedBox = nullptr;
    // The runtime has a centre and half extents, this side two corners: centre (1, 2, 3) with half
    // extents (1, 1, 1) becomes (0, 1, 2) and (2, 3, 4).
    if (const ZDRAABB* box = geometry->explicitBox.get())
        own.fixedBox = std::make_unique<VORGeometryReserved::Box>(VORGeometryReserved::Box{
            box->center - box->halfExtents, box->center + box->halfExtents});
    std::vector<HBRef<VORLevelOfDetail>> levels;
    if (const HBArray* known = ZDRGeometryGetLOD(geometry)) {
        for (ZDRLOD* level : HBEach<ZDRLOD>(known))
            levels.push_back(VORLevelOfDetail::levelOfDetailWithLODRef(level));
    }
    own.levelsOfDetail =
        levels.empty() ? HBArrayOf<VORLevelOfDetail>() : HBArrayOf<VORLevelOfDetail>(levels);
}

// Materials

static std::vector<HBRef<VORMaterial>> materialsOf(const HBRef<ZDRGeometry>& geometry)
{
    std::vector<HBRef<VORMaterial>> materials;
    // One lock for the count and the entries, or a removal in between could leave an index past
    // the end.
    ZDREntityLockScene lock(geometry);
    int64_t count = ZDRGeometryGetMaterialsAndBindInfoCount(geometry);
    for (int64_t i = 0; i < count; i++)
        materials.push_back(
            VORMaterial::materialWithMaterialRef(ZDRGeometryGetMaterialAtIndex(geometry, i)));
    return materials;
}

// Loads the list from the runtime on first use and hands out the list itself, not a copy. Edits
// start here, so that an index is checked against the materials that a loaded geometry already
// has.
std::vector<HBRef<VORMaterial>>& VORGeometry::materialList() const
{
    auto& list = state<VORGeometryReserved>().materials;
    if (!list)
        list = materialsOf(geometryRef());
    return *list;
}

HBArrayOf<VORMaterial> VORGeometry::materials() const
{
    auto& known = state<VORGeometryReserved>().materials;
    // The kept list goes before the runtime's, since it has changes whose commands haven't been
    // applied yet. A presentation instance looks at the runtime each time.
    if (known && !isPresentationInstance())
        return HBArrayOf<VORMaterial>(*known);
    auto shown = materialsOf(geometryRef());
    if (isPresentationInstance()) {
        // The runtime's list leads to model materials, so each is exchanged for its presentation.
        for (auto& material : shown)
            material = material->presentationMaterial();
    } else if (!shown.empty()) { // a flush may still fill that of a flattened clone
        known = shown;
    }
    return HBArrayOf<VORMaterial>(shown);
}

static void throwUnlessInRange(const VORGeometry* geometry, int64_t index, int64_t end)
{
    // One comparison covers both ends, because a negative index turns into a huge unsigned one.
    // With an end of 3, both -1 and 3 throw, and 2 passes.
    if (uint64_t(index) >= uint64_t(end))
        throw HBException("index out of range"_hb,
            HBStringCreateWithFormat("%@ has no place %d among its materials", geometry, index));
}

static HBRef<HBArray> materialAndIndex(const HBRef<VORMaterial>& material, int64_t index)
{
    // The runtime's material comes first and the index second, which is how applyMaterialCommand()
    // takes them out again.
    auto core = material->materialRef();
    auto number = HBNumberCreate(index);
    return HBArrayCreateWithVector({core, number});
}

void VORGeometry::insertMaterial(const HBRef<VORMaterial>& material, int64_t index)
{
    if (isPresentationInstance())
        return model<VORGeometry>()->insertMaterial(material, index);
    if (!material)
        return VORKitLogErr("attempt to insert a null material in %@", this);
    auto& list = materialList();
    // An insertion may also go behind the last one: with two materials, 0, 1 and 2 are allowed.
    // The check comes before the change, so an exception leaves the list and the runtime as they
    // were.
    throwUnlessInRange(this, index, int64_t(list.size()) + 1);
    list.insert(list.begin() + index, material);
    post<VORGeometry>(kInsertMaterial, materialAndIndex(material, index).get());
    didChangeValueForKey("materials"_hb);
}

void VORGeometry::removeMaterialAtIndex(int64_t index)
{
    if (isPresentationInstance())
        return model<VORGeometry>()->removeMaterialAtIndex(index);
    auto& list = materialList();
    // Here the end is the size itself, so an empty list throws for every index.
    throwUnlessInRange(this, index, int64_t(list.size()));
    list.erase(list.begin() + index);
    post<VORGeometry>(kRemoveMaterial, HBNumberCreate(index).get());
    didChangeValueForKey("materials"_hb);
}

void VORGeometry::replaceMaterialAtIndex(int64_t index, const HBRef<VORMaterial>& material)
{
    if (isPresentationInstance())
        return model<VORGeometry>()->replaceMaterialAtIndex(index, material);
    if (!material)
        return VORKitLogErr("attempt to replace a material of %@ by a null one", this);
    auto& list = materialList();
    throwUnlessInRange(this, index, int64_t(list.size()));
    list[size_t(index)] = material;
    // Takes the same pair as an insertion; the command number alone tells them apart.
    post<VORGeometry>(kReplaceMaterial, materialAndIndex(material, index).get());
    didChangeValueForKey("materials"_hb);
}

// Finds the first of several: in {A, B, A}, A is at 0, so removing it once leaves {B, A}. -1 means
// that it isn't there, and the callers then do nothing.
static int64_t indexOf(const HBArrayOf<VORMaterial>& materials, const HBRef<VORMaterial>& material)
{
    for (int64_t i = 0; i < materials.count(); i++) {
        if (materials.at(i) == material)
            return i;
    }
    return -1;
}

void VORGeometry::removeMaterial(const HBRef<VORMaterial>& material)
{
    if (int64_t index = indexOf(materials(), material); index >= 0)
        removeMaterialAtIndex(index);
}

void VORGeometry::replaceMaterial(
    const HBRef<VORMaterial>& material, const HBRef<VORMaterial>& replacement)
{
    if (int64_t index = indexOf(materials(), material); index >= 0)
        replaceMaterialAtIndex(index, replacement);
}

void VORGeometry::removeAllMaterials()
{
    // The first one is removed as often as there were materials at the start. Counting an index
    // upwards would skip every second one, as the rest moves down each time.
    for (int64_t count = materials().count(); count; count--)
        removeMaterialAtIndex(0);
}

void VORGeometry::setMaterials(const HBArrayOf<VORMaterial>& materials)
{
    auto kept = materials; // it may be this very list
    // There is no comparison with the old list. Going from {A, B} to {C} posts two removals and
    // one insertion, and observers hear of three changes.
    removeAllMaterials();
    int64_t index = 0;
    for (VORMaterial* material : kept)
        insertMaterial(material, index++);
}

HBRef<VORMaterial> VORGeometry::firstMaterial() const
{
    return materials().at(0);
}

// Null removes the first material, so {A, B} becomes {B} and B is the first one then. On an empty
// list a material is inserted, and null does nothing.
void VORGeometry::setFirstMaterial(const HBRef<VORMaterial>& material)
{
    bool isEmpty = materials().isEmpty();
    if (material)
        isEmpty ? insertMaterial(material, 0) : replaceMaterialAtIndex(0, material);
    else if (!isEmpty)
        removeMaterialAtIndex(0);
}

HBRef<VORMaterial> VORGeometry::materialWithName(const HBRef<HBString>& name) const
{
    for (VORMaterial* material : materials()) {
        // Materials without a name are passed over whatever is asked for, and the first match
        // wins.
        if (auto known = material->name(); known && HBEqual(known, name))
            return material;
    }
    return nullptr;
}

static void applyMaterialCommand(ZDRGeometry* geometry, uint64_t commandID, HBObject* arguments)
{
    // A removal carries a bare number, the other two an array, so this has to be settled before
    // the cast below.
    if (commandID == kRemoveMaterial)
        return ZDRGeometryRemoveMaterialAndBindInfoAtIndex(
            geometry, static_cast<HBNumber*>(arguments)->integer());
    auto list = static_cast<HBArray*>(arguments);
    auto material = list->at<ZDRMaterial>(0);
    int64_t index = list->at<HBNumber>(1)->integer();
    if (commandID == kReplaceMaterial)
        return ZDRGeometryReplaceMaterialAtIndex(geometry, material, index);
    // A new place needs a bind info of its own, whereas a replacement passes none.
    auto bindInfo = ZDREffectCommonProfileBindInfoCreate();
    ZDRGeometryInsertMaterialWithBindInfoAtIndex(geometry, material, bindInfo, index);
}

// The mesh

HBArrayOf<VORGeometrySource> VORGeometry::geometrySourcesForSemantic(
    const HBRef<HBString>& semantic) const
{
    auto geometry = geometryRef();
    // Held to the end, since the loop below still walks through a list that isn't retained here.
    ZDREntityLockScene lock(geometry);
    const ZDRMesh* mesh = ZDRGeometryGetMesh(geometry);
    const HBArray* known = mesh ? ZDRMeshGetSourcesForSemantic(
                               mesh, VORGeometrySourceSemanticToMeshSourceSemantic(semantic))
                                : nullptr;
    // No mesh and no matching source give the same answer.
    if (!known || !known->count())
        return nullptr;
    std::vector<HBRef<VORGeometrySource>> sources;
    for (ZDRMeshSource* source : HBEach<ZDRMeshSource>(known))
        sources.push_back(VORGeometrySource::geometrySourceWithMeshSource(source));
    return HBArrayOf<VORGeometrySource>(sources);
}

int64_t VORGeometry::geometryElementCount() const
{
    auto geometry = geometryRef();
    ZDREntityLockScene lock(geometry);
    const ZDRMesh* mesh = ZDRGeometryGetMesh(geometry);
    return mesh ? ZDRMeshGetElementsCount(mesh) : 0;
}

HBRef<VORGeometryElement> VORGeometry::geometryElementAtIndex(int64_t index) const
{
    auto geometry = geometryRef();
    ZDREntityLockScene lock(geometry);
    const ZDRMesh* mesh = ZDRGeometryGetMesh(geometry);
    return VORGeometryElement::geometryElementWithMeshElement(
        mesh ? ZDRMeshGetElementAtIndex(mesh, index) : nullptr);
}

VORGeometryPrimitiveType VORGeometry::primitiveType() const
{
    // The first element speaks for all of them. Without one the answer is triangles.
    auto element = geometryElementAtIndex(0);
    return element ? element->primitiveType() : VORGeometryPrimitiveTypeTriangles;
}

// A mesh that this geometry alone shows. Copies share the data.
static ZDRMesh* ownMesh(ZDRGeometry* geometry)
{
    ZDRMesh* mesh = ZDRGeometryGetMesh(geometry);
    if (!mesh)
        return nullptr;
    // Whatever is written to a shared mesh would show in the other geometries that use it, so this
    // one gets a copy first.
    if (ZDRMeshIsShared(mesh))
        ZDRGeometrySetMesh(geometry, ZDRMeshCreateCopy(mesh).get());
    // Read again, because `mesh` may still point to the shared one that has just been replaced.
    return geometry->mesh;
}

// Changes the runtime's mesh at once, outside of any transaction. Without a mesh the type is
// dropped.
void VORGeometry::setPrimitiveType(VORGeometryPrimitiveType type)
{
    auto geometry = geometryRef();
    ZDREntityLockScene lock(geometry);
    if (ZDRMesh* mesh = ownMesh(geometry)) {
        ZDRMeshSetElementType(mesh, ZDRMeshElementType(type));
        // The mesh was changed in place, so the geometry has to be told.
        ZDRNotifyGeometryDidChange(geometry);
    }
}

// Bounding volumes

static void write(const VORVector3& value, VORVector3* result)
{
    if (result)
        *result = value;
}

bool VORGeometry::getBoundingBoxMin(VORVector3* minimum, VORVector3* maximum) const
{
    VORGeometryReserved::Box box;
    // Needs neither the runtime nor a mesh, so a box that has been set is returned even while its
    // command is on its way.
    if (auto* fixed = state<VORGeometryReserved>().fixedBox.get()) {
        box = *fixed;
    } else {
        auto geometry = geometryRef();
        ZDREntityLockScene lock(geometry);
        // Without bounds neither result is written, so the caller's vectors keep their values.
        if (!ZDRGetBoundingBox(geometry, true, &box.minimum, &box.maximum))
            return false;
    }
    write(box.minimum, minimum);
    write(box.maximum, maximum);
    return true;
}

void VORGeometry::setBoundingBoxMin(const VORVector3* minimum, const VORVector3* maximum)
{
    if (isPresentationInstance())
        return model<VORGeometry>()->setBoundingBoxMin(minimum, maximum);
    auto& fixed = state<VORGeometryReserved>().fixedBox;
    // One missing corner is enough to give up the fixed box. A command is posted only if there was
    // one.
    if (!minimum || !maximum) {
        if (fixed)
            post<VORGeometry>(kSetBoundingBox, nullptr);
        fixed = nullptr;
        return;
    }
    if (fixed && fixed->minimum == *minimum && fixed->maximum == *maximum)
        return;
    fixed =
        std::make_unique<VORGeometryReserved::Box>(VORGeometryReserved::Box{*minimum, *maximum});
    // Both corners travel as one value. It is filled straight from the Box, which therefore has to
    // begin with its two vectors, minimum first.
    auto corners = ZDRValueCreate(kZDRBaseTypeVector3, 2);
    ZDRValueInitFrom(corners, fixed.get());
    post<VORGeometry>(kSetBoundingBox, corners);
}

static void applyBoundingBox(ZDRGeometry* geometry, HBObject* arguments)
{
    // Null comes from setBoundingBoxMin() without corners and takes the runtime's box away.
    if (!arguments)
        return ZDRGeometrySetBoundingBox(geometry, nullptr);
    auto corners =
        static_cast<const ZDRVector3*>(ZDRValueGetBytes(static_cast<ZDRValue*>(arguments)));
    ZDRAABB box;
    // Turns the corners into the centre and half extents that syncPeerModel() reads back.
    ZDRAABBCreateFromExtrema(&box, corners[0], corners[1]);
    ZDRGeometrySetBoundingBox(geometry, &box);
}

// Asks the runtime's geometry and not fixedBox, so a box whose command is still waiting can't have
// an influence yet.
bool VORGeometry::getBoundingSphereCenter(VORVector3* center, double* radius) const
{
    auto geometry = geometryRef();
    ZDREntityLockScene lock(geometry);
    ZDRSphere sphere;
    if (!ZDRGetBoundingSphere(geometry, true, &sphere))
        return false;
    write(sphere.center, center);
    if (radius)
        *radius = sphere.radius;
    return true;
}

HBRef<VORBoundingBox> VORGeometry::getBoundingBox() const
{
    return VORBoundingBox::boundingBoxOf(this);
}

HBRef<VORBoundingSphere> VORGeometry::getBoundingSphere() const
{
    return VORBoundingSphere::boundingSphereOf(this);
}

// Levels of detail

HBArrayOf<VORLevelOfDetail> VORGeometry::levelsOfDetail() const
{
    if (isPresentationInstance())
        return model<VORGeometry>()->levelsOfDetail();
    return state<VORGeometryReserved>().levelsOfDetail;
}

// The engine takes the last level that applies: near before far, large before small.
static int compareLevels(HBObject* first, HBObject* second)
{
    // Distances go up and the other thresholds go down: distances 50 and 10 become 10, 50, while
    // sizes 10 and 100 become 100, 10. The first level's type decides for both.
    auto a = static_cast<ZDRLOD*>(first), b = static_cast<ZDRLOD*>(second);
    bool isInOrder = ZDRLODGetThresholdType(a) == kZDRLODWorldSpaceDistance
        ? ZDRLODGetThreshold(b) > ZDRLODGetThreshold(a)
        : ZDRLODGetThreshold(a) > ZDRLODGetThreshold(b);
    return isInOrder ? -1 : 1;
}

void VORGeometry::setLevelsOfDetail(const HBArrayOf<VORLevelOfDetail>& levels)
{
    if (isPresentationInstance())
        return model<VORGeometry>()->setLevelsOfDetail(levels);
    auto& own = state<VORGeometryReserved>().levelsOfDetail;
    // Only the very same list is skipped; an equal one in another object is posted again.
    if (levels.get() == own.get())
        return;
    own = levels;
    // The runtime gets a sorted list of its own, so levelsOfDetail() still returns the order that
    // was given.
    auto sorted = HBMutableArrayCreate();
    for (VORLevelOfDetail* level : levels)
        sorted->append(level->coreObject());
    sorted->sort(compareLevels);
    // An empty list is sent as null, which apply() passes on to the runtime as it is.
    post<VORGeometry>(kSetLevelsOfDetail, levels.isEmpty() ? nullptr : sorted.get());
    didChangeValueForKey("levelsOfDetail"_hb);
}

// Edge antialiasing

HBRef<VOREdgeAntialiasingOptions> VORGeometry::edgeAntialiasing() const
{
    // Made on first use and kept, so callers get the same object each time and can change it in
    // place.
    auto& options = state<VORGeometryReserved>().edgeAntialiasing;
    if (options)
        return options;
    auto made = VOREdgeAntialiasingOptions::options();
    // Stands unless the mesh has settings, which then replace it below.
    made->setTrimFactor(1);
    {
        auto geometry = geometryRef();
        ZDREntityLockScene lock(geometry);
        ZDRMesh* mesh = ZDRGeometryGetMesh(geometry);
        // With false there may be no settings, hence the test. applyEdgeAntialiasing() passes true
        // and writes to the result at once.
        if (auto settings = mesh ? ZDRMeshGetEdgeAntialiasingSettings(mesh, false) : nullptr) {
            made->setEnabled(settings->enabled);
            made->setTrimFactor(settings->trimFactor);
            made->setMinimumEdgeAngle(settings->minimumEdgeAngle);
            made->setMinimumEdgeLength(settings->minimumEdgeLength);
            made->setMinimumTriangleArea(settings->minimumTriangleArea);
        }
    }
    // The parent comes after the values, so that filling them in can't reach this geometry as a
    // change.
    made->setParent(const_cast<VORGeometry*>(this));
    options = made;
    return options;
}

void VORGeometry::edgeAntialiasingDidChange()
{
    // The command takes a copy, so changes made to the options before it is applied don't alter
    // it.
    post<VORGeometry>(kSetEdgeAntialiasing, edgeAntialiasing()->copy().get());
}

static void applyEdgeAntialiasing(ZDRGeometry* geometry, const VOREdgeAntialiasingOptions* options)
{
    // The settings belong to the mesh, so they may only be written to one that this geometry
    // doesn't share.
    ZDRMesh* mesh = ownMesh(geometry);
    if (!mesh)
        return;
    *ZDRMeshGetEdgeAntialiasingSettings(mesh, true) = {
        .enabled = options->isEnabled(),
        .trimFactor = float(options->trimFactor()),
        .minimumEdgeLength = float(options->minimumEdgeLength()),
        .minimumEdgeAngle = float(options->minimumEdgeAngle()),
        .minimumTriangleArea = float(options->minimumTriangleArea()),
        .debugMode = options->debugMode(),
    };
    // Comes after the settings have been written, as it makes the geometry take them over.
    ZDRGeometryUpdateEdgeAntialiasingSettings(geometry);
}

// Each case has to cast the arguments to what its post() packed: a number or a pair for materials,
// options, corners or null, and a list or null. A new command needs a number, a post() and a case
// here.
static bool apply(HBObject* object, uint64_t commandID, HBObject* arguments, HBString*, double)
{
    auto geometry = static_cast<VORGeometry*>(object)->geometryRef();
    switch (commandID) {
    case kInsertMaterial:
    case kRemoveMaterial:
    case kReplaceMaterial:
        applyMaterialCommand(geometry, commandID, arguments);
        return true;
    case kSetEdgeAntialiasing:
        applyEdgeAntialiasing(geometry, static_cast<VOREdgeAntialiasingOptions*>(arguments));
        return true;
    case kSetBoundingBox:
        applyBoundingBox(geometry, arguments);
        return true;
    case kSetLevelsOfDetail:
        ZDRGeometrySetLOD(geometry, static_cast<HBArray*>(arguments));
        return true;
    }
    // The number belongs to none of this class's commands.
    return false;
}

// Key paths

HBRef<VORMaterial> VORGeometry::materialAtSpecialKey(
    const HBRef<HBString>& keyPath, HBRef<HBString>* rest) const
{
    // Takes "materials[1].name" apart into the index 1 and the rest "name". Other keys give null,
    // and the callers then turn to VORShadable.
    int64_t index = 0;
    if (!keyPath || !VORKitSplitIndexedKey(keyPath->text(), "materials[", &index, rest))
        return nullptr;
    return materials().at(index);
}

HBRef<HBObject> VORGeometry::valueForUndefinedKey(const HBRef<HBString>& key) const
{
    HBRef<HBString> rest;
    // Here the rest doesn't matter: "materials[0]" as a single key gives the material itself.
    if (auto material = materialAtSpecialKey(key, &rest))
        return material;
    return VORShadable::valueForUndefinedKey(key);
}

HBRef<HBObject> VORGeometry::valueForKeyPath(const HBRef<HBString>& keyPath) const
{
    HBRef<HBString> rest;
    auto material = materialAtSpecialKey(keyPath, &rest);
    // Only a path that goes on behind the bracket is handed to the material. Without a rest the
    // base class takes over.
    return material && rest ? material->valueForKeyPath(rest)
                            : VORShadable::valueForKeyPath(keyPath);
}

void VORGeometry::setValueForKeyPath(const VORBoxed& value, const HBRef<HBString>& keyPath)
{
    HBRef<HBString> rest;
    auto material = materialAtSpecialKey(keyPath, &rest);
    // A path that ends at the bracket would replace a whole material, which isn't done here but
    // left to the base class.
    if (material && rest)
        material->setValueForKeyPath(value, rest);
    else
        VORShadable::setValueForKeyPath(value, keyPath);
}

VORAnimationTarget VORGeometry::animationTargetForKeyPath(const HBRef<HBString>& keyPath) const
{
    HBRef<HBString> rest;
    auto material = materialAtSpecialKey(keyPath, &rest);
    // The material finds the target, so an animation added to the geometry can drive a value of
    // one of its materials.
    return material && rest ? material->animationTargetForKeyPath(rest)
                            : VORShadable::animationTargetForKeyPath(keyPath);
}

// Copies

// The copy begins with a copy of the runtime's geometry, and has its mesh and texture coordinates.
HBRef<VORObject> VORGeometry::createCopy() const
{
    HBRef<ZDRGeometry> core;
    {
        auto geometry = geometryRef();
        // The lock covers only the copying of the runtime's geometry, and is gone before the
        // public copy is made and changed.
        ZDREntityLockScene lock(geometry);
        core = ZDRGeometryCreateCopy(geometry);
        // Otherwise the values of shader modifiers would remain shared between the copy and this
        // geometry.
        ZDREntityStopSharingShaderModifierUniforms(core);
    }
    auto copy = withCoreObject(publicClass(), core);
    // What copyTo() posts belongs to this transaction and not to the one that the caller may be
    // in.
    VORImmediateTransactionScope scope;
    copyTo(copy);
    copyAnimationsTo(copy);
    return copy;
}

// What is still on its way to the runtime counts, too. The other materials stay, since each has the
// texture coordinates that it was loaded with.
void VORGeometry::copyTo(VORAnimatable* copy) const
{
    VORShadable::copyTo(copy);
    auto geometry = static_cast<VORGeometry*>(copy);
    auto wanted = materials();
    // A reference to the copy's own list: each edit below changes it, so its size has to be read
    // anew every time.
    auto& known = geometry->materialList();
    // Cuts off the surplus at the end: with four known and two wanted, index 2 is removed twice.
    while (int64_t(known.size()) > wanted.count())
        geometry->removeMaterialAtIndex(wanted.count());
    // Touches only places that differ. If the copy has {A, B} and {A, C, D} is wanted, A stays, C
    // replaces B, and D is inserted at 2.
    for (int64_t i = 0; i < wanted.count(); i++) {
        HBRef<VORMaterial> material = wanted.at(i);
        if (i == int64_t(known.size()))
            geometry->insertMaterial(material, i);
        else if (known[size_t(i)] != material)
            geometry->replaceMaterialAtIndex(i, material);
    }
    geometry->setLevelsOfDetail(levelsOfDetail());
    auto* box = state<VORGeometryReserved>().fixedBox.get();
    // Without a fixed box here, null corners drop one that the copy has taken over from the
    // runtime.
    geometry->setBoundingBoxMin(box ? &box->minimum : nullptr, box ? &box->maximum : nullptr);
}
