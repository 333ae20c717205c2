/*
 * Keeps a camera's projection and focus values, and lets animations and archives reach them by
 * address or by key. Reads and writes of the projection go through getValue and setValue, which
 * compute the matrix on demand and switch a flag between a computed matrix and a written one. The
 * shape of the picture comes from the matrix stored for the current frame, so a read before that
 * is set uses the default. Small tables of keys and fields drive both reading and writing of
 * archives, and the focus table serves copying as well. A change that turns blur on or off is
 * posted to the scene.
 */
#include "ZandorRuntime/Core/ZDRCamera.h"

#include "Host/Base/HBNumber.h"
#include "ZandorRuntime/Core/ZDRCameraInternal.h"
#include "ZandorRuntime/Core/ZDRNotificationCenter.h"
#include "ZandorRuntime/Model/ZDRModelPath.h"

#include <cmath>
#include <cstring>

// The matrix is computed for each view. Animations go on from what was last seen: an uncomputed one
// would leave the picture empty.
static void updateMatrix(ZDRCamera* camera)
{
    const double* shown = camera->currentFrameProjectionMatrix.m;
    // Only the proportion counts here. In a perspective matrix element 0 is element 5 divided by
    // width over height, so the two swapped give it back: 1 and 1.5 make an area 1.5 wide and 1
    // high. The absolute values keep a mirrored matrix from giving a negative size.
    ZDRVector4 sameShape{0, 0, std::abs(shown[5]), std::abs(shown[0])}; // square before any frame
    ZDRProjectionInfosGetMatrix(&camera->projectionInfos, &sameShape);
}

static bool hasCustomMatrix(const ZDRCamera* camera)
{
    return camera->projectionInfos.flags & kZDRProjectionCustomMatrix;
}

static void getValue(HBObject* object, const void* address, void* bytes, int64_t length)
{
    auto camera = static_cast<ZDRCamera*>(object);
    // A custom matrix is handed out as it stands; computing would replace what was written.
    if (ZDRMemberHolds(camera->projectionInfos.matrix, address) && !hasCustomMatrix(camera)) {
        updateMatrix(camera);
        // The whole matrix is remembered, even if one element was asked for, so that setValue can
        // tell a value written back from a new one.
        camera->readMatrix = camera->projectionInfos.matrix;
    }
    std::memcpy(bytes, address, size_t(length));
}

// An animated projection value brings back the computed matrix, an animated matrix takes its place
// until that one is written back.
static void setValue(HBObject* object, void* address, const void* bytes, int64_t length)
{
    auto camera = static_cast<ZDRCamera*>(object);
    // Goes through the setter, as a plain copy of the bytes would not post the notification when
    // blur starts or ends.
    if (address == &camera->focalBlurRadius && length == sizeof(float)) {
        float radius;
        std::memcpy(&radius, bytes, sizeof radius);
        ZDRCameraSetFocalBlurRadius(camera, radius);
        return;
    }
    ZDRProjectionInfos& infos = camera->projectionInfos;
    bool isMatrix = ZDRMemberHolds(infos.matrix, address);
    // The elements that are not written must be current, or the comparison with readMatrix below
    // would find a difference that nobody made.
    if (isMatrix && !hasCustomMatrix(camera))
        updateMatrix(camera); // a part of it may be written
    std::memcpy(address, bytes, size_t(length));
    // Compared after the write. Equal to what was last read means that an animation has put the
    // old value back: the second branch then clears the flag, since the matrix lies within infos,
    // too. The focus values lie outside and leave the flag alone.
    if (isMatrix && infos.matrix != camera->readMatrix)
        infos.flags |= kZDRProjectionCustomMatrix;
    else if (ZDRMemberHolds(infos, address))
        infos.flags &= uint8_t(~kZDRProjectionCustomMatrix);
}

static HBRef<HBArray> copyInstanceVariables(HBObject* object)
{
    auto camera = static_cast<ZDRCamera*>(object);
    ZDRProjectionInfos& infos = camera->projectionInfos;
    return ZDRInstanceVariablesCreate({
        {"aspectRatio"_hb, kZDRBaseTypeDouble, &infos.aspectRatio},
        {"xfov"_hb, kZDRBaseTypeDouble, &infos.xFov},
        {"yfov"_hb, kZDRBaseTypeDouble, &infos.yFov},
        {"orthoScale"_hb, kZDRBaseTypeDouble, &infos.orthographicScale},
        {"zfar"_hb, kZDRBaseTypeDouble, &infos.zFar},
        {"znear"_hb, kZDRBaseTypeDouble, &infos.zNear},
        {"matrix"_hb, kZDRBaseTypeMatrix4x4, &infos.matrix},
        {"focalDistance"_hb, kZDRBaseTypeFloat, &camera->focalDistance},
        {"focalSize"_hb, kZDRBaseTypeFloat, &camera->focalSize},
        {"aperture"_hb, kZDRBaseTypeFloat, &camera->aperture},
        {"focalBlurRadius"_hb, kZDRBaseTypeFloat, &camera->focalBlurRadius},
    });
}

static HBObject* searchByID(HBObject* object, HBObject* identifier)
{
    return ZDREqual(static_cast<ZDRCamera*>(object)->identifier, identifier) ? object : nullptr;
}

static constexpr struct {
    HBString* key;
    ZDRProjectionFlag flag;
} kFlags[] = {
    {"ortho"_hb, kZDRProjectionOrthographic},
    {"autoZRange"_hb, kZDRProjectionAutomaticZRange},
    {"customProj"_hb, kZDRProjectionCustomMatrix},
};

static constexpr struct {
    HBString* key;
    double ZDRProjectionInfos::*field;
    // A field of view of zero is left out of the archive; the reader sets both to zero first, so a
    // missing key comes back as zero.
    bool isOmittedWhenZero;
} kDistances[] = {
    {"xfov"_hb, &ZDRProjectionInfos::xFov, true},
    {"yfov"_hb, &ZDRProjectionInfos::yFov, true},
    {"xMag"_hb, &ZDRProjectionInfos::orthographicScale, false},
    {"znear"_hb, &ZDRProjectionInfos::zNear, false},
    {"zfar"_hb, &ZDRProjectionInfos::zFar, false},
    {"aspectRatio"_hb, &ZDRProjectionInfos::aspectRatio, false},
};

// Used for reading, writing and copying: a focus value added here takes part in all three.
static constexpr struct {
    HBString* key;
    float ZDRCamera::*field;
} kFocus[] = {
    {"focalDistance"_hb, &ZDRCamera::focalDistance},
    {"focalSize"_hb, &ZDRCamera::focalSize},
    {"aperture"_hb, &ZDRCamera::aperture},
    {"focalBlurRadius"_hb, &ZDRCamera::focalBlurRadius},
};

static bool initWithPropertyList(
    HBObject* object, HBObject* archived, HBDictionary*, HBRef<HBError>*)
{
    auto camera = static_cast<ZDRCamera*>(object);
    auto list = HBCast<HBDictionary>(archived);
    if (!list)
        return false;
    ZDREntityInitWithPropertyList(camera, list);
    ZDRProjectionInfos& infos = camera->projectionInfos;
    // A new camera's own angles must not survive for a key that the archive omits. With only yfov
    // at 60 stored, xFov has to end as 0.
    infos.xFov = infos.yFov = 0;
    for (auto [key, flag] : kFlags) {
        int32_t value;
        // Just the lowest bit of the number counts, and a flag whose key gives no number keeps its
        // default.
        if (HBNumberGet(list->get(key), &value))
            infos.flags = uint8_t((infos.flags & ~flag) | (value & 1 ? flag : 0));
    }
    infos.flags &= uint8_t(~kZDRProjectionCustomMatrix); // its matrix is not archived
    for (auto [key, field, isOmittedWhenZero] : kDistances)
        HBNumberGet(list->get(key), &(infos.*field));
    for (auto [key, field] : kFocus)
        HBNumberGet(list->get(key), &(camera->*field));
    return true;
}

static HBRef<HBObject> copyPropertyList(
    HBObject* object, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>*)
{
    auto camera = static_cast<ZDRCamera*>(object);
    const ZDRProjectionInfos& infos = camera->projectionInfos;
    auto list = ZDREntityCopyPropertyList(camera, library, options);
    for (auto [key, flag] : kFlags)
        list->set(key, HBNumberCreate(int32_t(infos.flags & flag ? 1 : 0)));
    for (auto [key, field, isOmittedWhenZero] : kDistances) {
        if (infos.*field != 0 || !isOmittedWhenZero)
            list->set(key, HBNumberCreate(infos.*field));
    }
    // A sharp camera keeps them, too: an animation may blur it.
    auto usual = ZDRCameraCreate();
    // With a blur radius of 2 all four are written. With 0, only those that differ from a new
    // camera's, such as a changed aperture.
    for (auto [key, field] : kFocus) {
        if (ZDRCameraHasDepthOfField(camera) || camera->*field != usual->*field)
            list->set(key, HBNumberCreate(camera->*field));
    }
    return list;
}

static constexpr ZDRProtocolWords protocols{
    .setValue = setValue,
    .getValue = getValue,
    .resolveModelPath = ZDRCameraResolveModelPath,
    .copyInstanceVariables = copyInstanceVariables,
    .searchByID = searchByID,
    .initWithPropertyList = initWithPropertyList,
    .copyPropertyList = copyPropertyList,
    .finalizeDeserialization = ZDRFinalizeNothing,
};

constinit HBClass kZDRCameraContextClass{
    .name = "ZDRCamera",
    .base = &kZDREntityContextClass,
    .create = HBCreateInstance<ZDRCamera>,
    .protocols = &protocols,
};

uint32_t ZDRCameraGetTypeID()
{
    return ZDRTypeRegister(kZDRCameraContextClass);
}

HBRef<ZDRCamera> ZDRCameraCreate()
{
    return HBCreate<ZDRCamera>();
}

HBRef<ZDRCamera> ZDRCameraCreateCopy(ZDRCamera* camera)
{
    auto copy = ZDRCameraCreate();
    // Takes a custom matrix and its flag along. The current frame's matrix is not copied here.
    copy->projectionInfos = camera->projectionInfos;
    for (auto [key, field] : kFocus)
        copy->*field = camera->*field;
    ZDREntityCopyTo(camera, copy);
    return copy;
}

// Points into the camera, so it is valid only as long as the camera is. Writes through it bypass
// setValue: they don't clear the custom matrix flag.
ZDRProjectionInfos* ZDRCameraGetProjectionInfosPtr(ZDRCamera* camera)
{
    return &camera->projectionInfos;
}

float ZDRCameraGetFocalDistance(const ZDRCamera* camera)
{
    return camera->focalDistance;
}

float ZDRCameraGetFocalSize(const ZDRCamera* camera)
{
    return camera->focalSize;
}

float ZDRCameraGetAperture(const ZDRCamera* camera)
{
    return camera->aperture;
}

float ZDRCameraGetFocalBlurRadius(const ZDRCamera* camera)
{
    return camera->focalBlurRadius;
}

void ZDRCameraSetFocalDistance(ZDRCamera* camera, float distance)
{
    camera->focalDistance = distance;
}

void ZDRCameraSetFocalSize(ZDRCamera* camera, float size)
{
    camera->focalSize = size;
}

void ZDRCameraSetAperture(ZDRCamera* camera, float aperture)
{
    camera->aperture = aperture;
}

void ZDRCameraSetFocalBlurRadius(ZDRCamera* camera, float radius)
{
    bool hadDepthOfField = ZDRCameraHasDepthOfField(camera);
    camera->focalBlurRadius = radius;
    // Only crossing zero matters to the passes: 0 to 2 posts, 2 to 5 doesn't. The new radius is
    // already stored when observers are called.
    if (hadDepthOfField == ZDRCameraHasDepthOfField(camera))
        return;
    auto scene = ZDRGetScene(camera);
    auto payload = HBDictionaryCreate({{kZDRCameraKey, camera}});
    ZDRNotificationCenterPostNotification(ZDRNotificationCenterGetSharedInstance(),
        kZDRNotificationEngineContextInvalidatePasses, scene.get(), payload);
}

bool ZDRCameraHasDepthOfField(const ZDRCamera* camera)
{
    return camera->focalBlurRadius != 0;
}

// A constant, like the front direction below: the camera's placement doesn't enter into it, so a
// caller has to turn it into another space.
ZDRVector3 ZDRCameraGetUpDirection(const ZDRCamera*)
{
    return {0, 1, 0};
}

ZDRVector3 ZDRCameraGetFrontDirection(const ZDRCamera*)
{
    return {0, 0, -1};
}

const ZDRMatrix4x4& ZDRCameraGetCurrentFrameProjectionMatrix(const ZDRCamera* camera)
{
    return camera->currentFrameProjectionMatrix;
}

// Also decides the proportions that updateMatrix uses for the next read or partial write of the
// projection matrix.
void ZDRCameraSetCurrentFrameProjectionMatrix(ZDRCamera* camera, const ZDRMatrix4x4& matrix)
{
    camera->currentFrameProjectionMatrix = matrix;
}
