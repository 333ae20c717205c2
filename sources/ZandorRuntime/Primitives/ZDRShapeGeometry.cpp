/*
 * A geometry that holds the parameters of a shape and makes its mesh when it is needed. A change
 * drops the mesh, and the validation callback builds a new one. Questions about the bounds may
 * come earlier, or with other parameters; their mesh is kept as pending, together with its
 * parameters, and validation takes it over if these still fit. How parameters are completed and a
 * mesh is made comes from a table of words, so that another type can reuse the rest.
 */
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRMeshUtils.h"
#include "ZandorRuntime/Primitives/ZDRShape.h"
#include "ZandorRuntime/Primitives/ZDRShapeGeometryInternal.h"

#include <cstring>
#include <utility>

// The mesh

// Nodes are told when a parameter changes, and not again when the mesh is there.
static void ZDRShapeGeometryValidate(ZDRGeometry* object)
{
    auto geometry = static_cast<ZDRShapeGeometry*>(object);
    // A mesh and a pending one can exist together, after bounds were asked for with other
    // parameters. Then we go on, to release the pending one.
    if (geometry->mesh && !geometry->pendingMesh)
        return;
    // Taken out in any case, so that nothing pending outlives a validation, whether it is used or
    // not.
    auto pending = std::exchange(geometry->pendingMesh, nullptr);
    auto pendingParameters = std::exchange(geometry->pendingParameters, {});
    if (geometry->mesh)
        return;
    auto parameters = ZDRShapeGeometryGetZDRKitParameters(geometry);
    // The pending mesh may have been built for other parameters than the geometry has now.
    if (!pending || pendingParameters != parameters)
        pending = geometry->words->createMesh(geometry, parameters);
    ZDRGeometryExchangeMesh(geometry, pending);
}

// Finds a mesh for the given parameters without making it the geometry's own. There is room for
// one pending mesh: asking again with the same parameters costs nothing more, while going back and
// forth between two sets builds each time.
static HBRef<ZDRMesh> ZDRShapeGeometryMeshForBoundingBox(
    ZDRShapeGeometry* geometry, const ZDRTextParameters& parameters)
{
    if (geometry->mesh && ZDRShapeGeometryGetZDRKitParameters(geometry) == parameters)
        return geometry->mesh;
    if (!geometry->pendingMesh || geometry->pendingParameters != parameters) {
        geometry->pendingMesh = geometry->words->createMesh(geometry, parameters);
        geometry->pendingParameters = parameters;
    }
    return geometry->pendingMesh;
}

// False when there is no mesh or it has no positions; minimum and maximum are not touched then.
bool ZDRShapeGeometryGetBoundingBox(ZDRShapeGeometry* geometry, const ZDRTextParameters& parameters,
    ZDRVector3* minimum, ZDRVector3* maximum)
{
    auto mesh = ZDRShapeGeometryMeshForBoundingBox(geometry, parameters);
    return mesh && ZDRMeshHasPositions(mesh) && ZDRGetBoundingBox(mesh, false, minimum, maximum);
}

// Uses the same pending mesh as the box, so asking for both builds it once.
bool ZDRShapeGeometryGetBoundingSphere(
    ZDRShapeGeometry* geometry, const ZDRTextParameters& parameters, ZDRSphere* sphere)
{
    auto mesh = ZDRShapeGeometryMeshForBoundingBox(geometry, parameters);
    return mesh && ZDRMeshHasPositions(mesh) && ZDRGetBoundingSphere(mesh, false, sphere);
}

// The type

void ZDRShapeGeometryInit(ZDRShapeGeometry* geometry, const ZDRShapeGeometryWords& words)
{
    ZDRGeometryInit(geometry);
    ZDRGeometryAppendMaterial(geometry, ZDRMaterialCreate().get());
    ZDRGeometrySetValidationCallBack(geometry, ZDRShapeGeometryValidate);
    // Only the address is kept, so the words have to live as long as the geometry, as a static
    // table does.
    geometry->words = &words;
}

// A plain shape has nothing to add to the parameters, which already contain its own. The ZDRShape
// is temporary and lives until the mesh is made.
static constexpr ZDRShapeGeometryWords kWords{
    .getParameters = [](const ZDRShapeGeometry*, ZDRTextParameters*) {},
    .createMesh =
        [](ZDRShapeGeometry*, const ZDRTextParameters& parameters) {
            return ZDRMeshCreateShape(ZDRShapeCreate(parameters).get(), parameters);
        },
};

static void initialize(HBObject* object)
{
    ZDRShapeGeometryInit(static_cast<ZDRShapeGeometry*>(object), kWords);
}

// Copies raw bytes, which suits plain numbers such as the floats in the table below, but not a
// path, whose references would not be counted. The length has to be the size of the member at that
// address.
void ZDRShapeGeometrySetValue(HBObject* object, void* address, const void* bytes, int64_t length)
{
    std::memcpy(address, bytes, size_t(length));
    ZDRShapeGeometryInvalidate(static_cast<ZDRShapeGeometry*>(object));
}

// Makes one function for each member, since the table needs a plain function that finds the
// address in a given object.
template <float ZDRShapeParameters::*member> static void* parameter(HBObject* object)
{
    return &(static_cast<ZDRShapeGeometry*>(object)->shape.*member);
}

void ZDRShapeGeometryResolveModelPath(HBObject* object, ZDRModelPath path, ZDRModelInfo* result)
{
    static constexpr ZDRModelWord kModelWords[] = {
        {"chamferRadius", kZDRBaseTypeFloat, parameter<&ZDRShapeParameters::chamferRadius>},
        {"extrusionDepth", kZDRBaseTypeFloat, parameter<&ZDRShapeParameters::extrusionDepth>},
        {"flatness", kZDRBaseTypeFloat, parameter<&ZDRShapeParameters::flatness>},
    };
    // Our own names come first; what is not among them is left to the base type.
    if (!ZDRResolveMemberPath(kModelWords, object, path, result))
        ZDRGeometryResolveModelPath(object, path, result);
}

static HBRef<HBObject> createCopy(HBObject* object)
{
    auto source = static_cast<ZDRShapeGeometry*>(object);
    auto copy = ZDRShapeGeometryCreate();
    ZDRGeometryCopy(source, copy);
    // Assigned directly and not through the setters, so this step drops no mesh. A pending mesh
    // stays with the source, which at worst costs the copy a build of its own.
    copy->shape = source->shape;
    return copy;
}

static constexpr ZDRProtocolWords protocols = ZDRShapeGeometryMakeProtocolWords(createCopy);

constinit HBClass kZDRShapeGeometryContextClass{
    .name = "ZDRShapeGeometry",
    .base = &kZDRGeometryContextClass,
    .create = HBCreateInstance<ZDRShapeGeometry>,
    .init = initialize,
    .protocols = &protocols,
};

uint32_t ZDRShapeGeometryGetTypeID()
{
    return ZDRTypeRegister(kZDRShapeGeometryContextClass);
}

HBRef<ZDRShapeGeometry> ZDRShapeGeometryCreate()
{
    return HBCreate<ZDRShapeGeometry>();
}

// Parameters

ZDRTextParameters ZDRShapeGeometryGetZDRKitParameters(const ZDRShapeGeometry* geometry)
{
    // The shape is copied and the words then fill in the rest. Meshes are reused when two of these
    // results are equal, so whatever influences the mesh has to be in here.
    ZDRTextParameters parameters{geometry->shape, {}, false};
    geometry->words->getParameters(geometry, &parameters);
    return parameters;
}

int32_t ZDRShapeGeometryGetPrimitiveType(const ZDRShapeGeometry* geometry)
{
    return geometry->shape.primitiveType;
}

double ZDRShapeGeometryGetFlatness(const ZDRShapeGeometry* geometry)
{
    return geometry->shape.flatness;
}

double ZDRShapeGeometryGetExtrusionDepth(const ZDRShapeGeometry* geometry)
{
    return geometry->shape.extrusionDepth;
}

double ZDRShapeGeometryGetChamferRadius(const ZDRShapeGeometry* geometry)
{
    return geometry->shape.chamferRadius;
}

int32_t ZDRShapeGeometryGetChamferMode(const ZDRShapeGeometry* geometry)
{
    return geometry->shape.chamferMode;
}

double ZDRShapeGeometryGetMaxDiscretizedStraightLineLength(const ZDRShapeGeometry* geometry)
{
    return geometry->shape.maxDiscretizedStraightLineLength;
}

// The pointer is borrowed: a caller that keeps it beyond the next change of path needs a reference
// of its own.
HGPath* ZDRShapeGeometryGetPeerPath(const ZDRShapeGeometry* geometry)
{
    return geometry->shape.path;
}

HGPath* ZDRShapeGeometryGetPeerChamferProfile(const ZDRShapeGeometry* geometry)
{
    return geometry->shape.chamferProfile;
}

// The pending mesh can stay, because its parameters are compared before it is used.
void ZDRShapeGeometryInvalidate(ZDRShapeGeometry* geometry)
{
    ZDRGeometrySetMesh(geometry, nullptr);
}

void ZDRShapeGeometrySetPrimitiveType(ZDRShapeGeometry* geometry, int32_t type)
{
    ZDRShapeGeometryChange(geometry, geometry->shape.primitiveType, type);
}

// Kept as a float, like the other lengths here: after setting 0.1 the getter returns about
// 0.1000000015.
void ZDRShapeGeometrySetFlatness(ZDRShapeGeometry* geometry, double flatness)
{
    ZDRShapeGeometryChange(geometry, geometry->shape.flatness, float(flatness));
}

void ZDRShapeGeometrySetExtrusionDepth(ZDRShapeGeometry* geometry, double depth)
{
    ZDRShapeGeometryChange(geometry, geometry->shape.extrusionDepth, float(depth));
}

void ZDRShapeGeometrySetChamferRadius(ZDRShapeGeometry* geometry, double radius)
{
    ZDRShapeGeometryChange(geometry, geometry->shape.chamferRadius, float(radius));
}

void ZDRShapeGeometrySetChamferMode(ZDRShapeGeometry* geometry, int32_t mode)
{
    ZDRShapeGeometryChange(geometry, geometry->shape.chamferMode, mode);
}

void ZDRShapeGeometrySetMaxDiscretizedStraightLineLength(ZDRShapeGeometry* geometry, double length)
{
    ZDRShapeGeometryChange(
        geometry, geometry->shape.maxDiscretizedStraightLineLength, float(length));
}

void ZDRShapeGeometrySetPeerPath(ZDRShapeGeometry* geometry, HGPath* path)
{
    // Returns before the flatness is touched, so a value set since then survives setting the same
    // path again.
    if (path == geometry->shape.path)
        return;
    // A new path brings its own flatness, and no path means 0. A flatness of one's own must
    // therefore be set after the path.
    geometry->shape.flatness = path ? float(path->flatness) : 0;
    ZDRShapeGeometryChange(geometry, geometry->shape.path, path);
}

void ZDRShapeGeometrySetPeerChamferProfile(ZDRShapeGeometry* geometry, HGPath* profile)
{
    ZDRShapeGeometryChange(geometry, geometry->shape.chamferProfile, profile);
}
