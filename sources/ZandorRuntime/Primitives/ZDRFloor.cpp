/*
 * Implements the floor, a geometry with a plane as its mesh and five reflection values. Setters
 * store a value and, for all but the blur, tell geometry and scene when it changes between zero
 * and not zero. The functions in the protocols table give the runtime access by address, by path
 * and through archives, and build on those of the geometry. ZDRFloorCreate adds a material, which
 * plain initialization does not.
 */
#include "ZandorRuntime/Primitives/ZDRFloor.h"

#include "Host/Base/HBDictionary.h"
#include "ZandorRuntime/Core/ZDREffectSlot.h"
#include "ZandorRuntime/Core/ZDRGeometryInternal.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRSceneInternal.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/Primitives/ZDRPlaneMesh.h"

#include <algorithm>
#include <cstring>

// Values

using Value = float ZDRFloor::*;

// Only the step between zero and not zero has an effect beyond the stored number: 0 to 0.5 updates
// the shading and invalidates the scene's passes, while 0.2 to 0.5 just stores.
template <Value member> static void change(ZDRFloor* floor, float value)
{
    // Has to be read before the member is overwritten.
    bool wasZero = floor->*member == 0;
    floor->*member = value;
    if (wasZero == (value == 0))
        return;
    ZDRGeometryShadingDidUpdate(floor);
    ZDRSceneInvalidatePasses(ZDRGetScene(floor).get(), floor);
}

float ZDRFloorGetReflectivity(const ZDRFloor* floor)
{
    return floor->reflectivity;
}

float ZDRFloorGetReflectionBlur(const ZDRFloor* floor)
{
    return floor->reflectionBlur;
}

float ZDRFloorGetReflectionFallOffStart(const ZDRFloor* floor)
{
    return floor->reflectionFallOffStart;
}

float ZDRFloorGetReflectionFallOffEnd(const ZDRFloor* floor)
{
    return floor->reflectionFallOffEnd;
}

float ZDRFloorGetReflectionJittering(const ZDRFloor* floor)
{
    return floor->reflectionJittering;
}

void ZDRFloorSetReflectivity(ZDRFloor* floor, float reflectivity)
{
    change<&ZDRFloor::reflectivity>(floor, reflectivity);
}

// Stored without any notice, even when it becomes zero or stops being zero.
void ZDRFloorSetReflectionBlur(ZDRFloor* floor, float blur)
{
    floor->reflectionBlur = blur;
}

void ZDRFloorSetReflectionFallOffStart(ZDRFloor* floor, float distance)
{
    change<&ZDRFloor::reflectionFallOffStart>(floor, distance);
}

void ZDRFloorSetReflectionFallOffEnd(ZDRFloor* floor, float distance)
{
    change<&ZDRFloor::reflectionFallOffEnd>(floor, distance);
}

void ZDRFloorSetReflectionJittering(ZDRFloor* floor, float jittering)
{
    change<&ZDRFloor::reflectionJittering>(floor, jittering);
}

// The type

static HBRef<ZDRMaterial> createMaterial()
{
    auto material = ZDRMaterialCreate();
    ZDRMaterialSetDoubleSided(material, true);
    // Every effect slot gets a sampler of its own, all with the same options.
    for (int32_t property = 0; property < kZDREffectSlotCount; property++) {
        ZDREffectCommonProfileSetTextureSampler(ZDRMaterialGetCommonProfile(material), property,
            ZDRTextureSamplerCreateWithOptions(2, 2, 2, 2, 2, 2).get());
    }
    return material;
}

// Archives bring their own materials.
static void initialize(HBObject* object)
{
    auto floor = static_cast<ZDRFloor*>(object);
    // The geometry's part has to be set up before the mesh can be given to it.
    ZDRGeometryInit(floor);
    ZDRGeometrySetMesh(
        floor, ZDRMeshCreatePlane(kZDRMeshElementTriangles, 10, 10, 0, 2, -2, 0).get());
}

static HBRef<HBString> copyDescription(const HBObject*)
{
    return "<ZDRFloor>"_hb;
}

// The address tells which member is meant. Reflectivity and the end of the fall-off go through
// their setters, so that a change from or to zero is noticed. For any other address the bytes are
// copied as they are, so length must fit what lies there.
static void setValue(HBObject* object, void* address, const void* bytes, int64_t length)
{
    auto floor = static_cast<ZDRFloor*>(object);
    float value = 0;
    // Copies no more than a float holds. With fewer bytes the rest of the value stays zero.
    std::memcpy(&value, bytes, std::min(sizeof value, size_t(length)));
    if (address == &floor->reflectivity)
        ZDRFloorSetReflectivity(floor, value);
    else if (address == &floor->reflectionFallOffEnd)
        ZDRFloorSetReflectionFallOffEnd(floor, value);
    else
        std::memcpy(address, bytes, size_t(length));
}

static void resolveModelPath(HBObject* object, ZDRModelPath path, ZDRModelInfo* result)
{
    // Paths write Falloff with a small o, while the instance variables and the archive keys have
    // FallOff. The names are matched as text, so they cannot be exchanged between the tables.
    static constexpr ZDRModelWord kWords[] = {
        {"reflectivity", kZDRBaseTypeFloat, ZDRMember<&ZDRFloor::reflectivity>},
        {"reflectionBlur", kZDRBaseTypeFloat, ZDRMember<&ZDRFloor::reflectionBlur>},
        {"reflectionJittering", kZDRBaseTypeFloat, ZDRMember<&ZDRFloor::reflectionJittering>},
        {"reflectionFalloffStart", kZDRBaseTypeFloat, ZDRMember<&ZDRFloor::reflectionFallOffStart>},
        {"reflectionFalloffEnd", kZDRBaseTypeFloat, ZDRMember<&ZDRFloor::reflectionFallOffEnd>},
    };
    // The floor's own words come first, and what they do not resolve goes to the geometry.
    if (!ZDRResolveMemberPath(kWords, object, path, result))
        ZDRGeometryResolveModelPath(object, path, result);
}

// The entries hold addresses inside this floor, so they are of use only as long as it lives. The
// geometry's variables follow the floor's own.
static HBRef<HBArray> copyInstanceVariables(HBObject* object)
{
    auto floor = static_cast<ZDRFloor*>(object);
    auto variables = HBArrayCreateMutableCopy(ZDRInstanceVariablesCreate(
        {
            {"reflectivity"_hb, kZDRBaseTypeFloat, &floor->reflectivity},
            {"reflectionBlur"_hb, kZDRBaseTypeFloat, &floor->reflectionBlur},
            {"reflectionJittering"_hb, kZDRBaseTypeFloat, &floor->reflectionJittering},
            {"reflectionFallOffStart"_hb, kZDRBaseTypeFloat, &floor->reflectionFallOffStart},
            {"reflectionFallOffEnd"_hb, kZDRBaseTypeFloat, &floor->reflectionFallOffEnd},
        })
                                                  .get());
    variables->appendArray(ZDRGeometryCopyInstanceVariables(object).get());
    return variables;
}

// The box is flat along the up axis and reaches as far as the extent on both sides of the other
// two. With y up and an extent of 5 it goes from (-5, 0, -5) to (5, 0.00001, 5).
bool ZDRFloorGetBoundingBoxWithExtent(
    ZDRFloor* floor, ZDRVector3* minimum, ZDRVector3* maximum, double extent)
{
    static constexpr double kThickness = 1e-5;
    // Stays in use when the floor is in no scene.
    ZDRVector3 up{0, 1, 0};
    if (auto scene = ZDRGetScene(floor))
        ZDRSceneGetUpAxis(scene, &up);
    *minimum = {-extent, -extent, -extent};
    *maximum = -*minimum;
    // Picks the first axis with a part in up, in the order y, z, x. For a tilted up axis the box
    // is therefore flat along y.
    double ZDRVector3::*across = up.y ? &ZDRVector3::y : up.z ? &ZDRVector3::z : &ZDRVector3::x;
    minimum->*across = 0;
    // A little above zero, so that the box has a volume.
    maximum->*across = kThickness;
    return true;
}

// The mesh plays no part here: the floor counts as reaching 1e9 each way, which is large but still
// finite.
static bool getBoundingBox(HBObject* object, bool, ZDRVector3* minimum, ZDRVector3* maximum)
{
    return ZDRFloorGetBoundingBoxWithExtent(static_cast<ZDRFloor*>(object), minimum, maximum, 1e9);
}

// Compares only the floor's own identifier and does not look into its mesh or materials.
static HBObject* searchByID(HBObject* object, HBObject* identifier)
{
    return ZDREqual(static_cast<ZDRFloor*>(object)->identifier, identifier) ? object : nullptr;
}

// Archives

struct ArchivedValue {
    HBString* key;
    Value member;
};
// Both reading and writing go through this table, so an entry added here works in both directions.
// The first entry also serves to recognize a floor, so it has to stay first and its key must not
// appear in lists of other geometries.
static constexpr ArchivedValue kArchivedValues[] = {
    {"reflectivity"_hb, &ZDRFloor::reflectivity},
    {"reflectionFallOffStart"_hb, &ZDRFloor::reflectionFallOffStart},
    {"reflectionFallOffEnd"_hb, &ZDRFloor::reflectionFallOffEnd},
};

// Writing stores every key of the table, even for a value of zero, so the presence of the first
// one is enough. Anything but a dictionary gives false.
bool ZDRFloorIsInPropertyList(HBObject* list)
{
    auto dictionary = HBCast<HBDictionary>(list);
    return dictionary && dictionary->get(kArchivedValues[0].key);
}

static bool initWithPropertyList(
    HBObject* object, HBObject* list, HBDictionary* options, HBRef<HBError>* error)
{
    auto floor = static_cast<ZDRFloor*>(object);
    // The geometry reads its part first. If that fails, none of the floor's values are touched.
    if (!ZDRGeometryInitWithPropertyList(object, list, options, error))
        return false;
    auto dictionary = HBCast<HBDictionary>(list);
    for (auto [key, member] : kArchivedValues) {
        // An entry that gives no number leaves the member as it was. Numbers go straight into the
        // members, without the notices that the setters send.
        if (float number; HBNumberGet(dictionary->get(key), &number))
            floor->*member = number;
    }
    return true;
}

static HBRef<HBObject> copyPropertyList(
    HBObject* object, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>* error)
{
    auto floor = static_cast<ZDRFloor*>(object);
    auto list = ZDRGeometryCopyPropertyList(object, library, options, error);
    if (!list)
        return nullptr;
    // The geometry's list is copied, so that the floor's keys can be added without changing the
    // original.
    auto full = HBDictionaryCreateMutableCopy(static_cast<HBDictionary*>(list.get()));
    for (auto [key, member] : kArchivedValues)
        full->set(key, HBNumberCreate(floor->*member));
    return full;
}

// Bounding sphere, scene ID, the end of reading and the library are left to the geometry's
// functions. The class keeps a pointer to this table, so it has to be static.
static constexpr ZDRProtocolWords protocols{
    .setValue = setValue,
    .resolveModelPath = resolveModelPath,
    .copyInstanceVariables = copyInstanceVariables,
    .getBoundingBox = getBoundingBox,
    .getBoundingSphere = ZDRGeometryGetBoundingSphere,
    .setSceneID = ZDRGeometrySetSceneID,
    .searchByID = searchByID,
    .initWithPropertyList = initWithPropertyList,
    .copyPropertyList = copyPropertyList,
    .finalizeDeserialization = ZDRGeometryFinalizeDeserialization,
    .fillLibraryForSerialization = ZDRGeometryFillLibraryForSerialization,
};

constinit HBClass kZDRFloorContextClass{
    .name = "ZDRFloor",
    .base = &kZDRGeometryContextClass,
    .create = HBCreateInstance<ZDRFloor>,
    .init = initialize,
    .copyDescription = copyDescription,
    .protocols = &protocols,
};

uint32_t ZDRFloorGetTypeID()
{
    return ZDRTypeRegister(kZDRFloorContextClass);
}

HBRef<ZDRFloor> ZDRFloorCreate()
{
    auto floor = HBCreate<ZDRFloor>();
    // Done here and not in initialize, so that a floor read from an archive does not end up with
    // this material as well as its own.
    ZDRGeometryAppendMaterial(floor, createMaterial().get());
    return floor;
}
