/*
 * Mirrors the projection and depth of field of a runtime camera. Setters store a value in the
 * companion and post a command that brings it to the runtime; getters return the stored value, or
 * ask the runtime object when called on a presentation instance. The angles, distances and
 * orthographic values compete with a custom matrix: setting one of them through setProjectionValue
 * ends the matrix, and setProjectionTransform puts one in force. hasCustomProjection records which
 * side holds.
 */
#include "ZandorKit/classes/VORCamera.h"

#include "ZandorKit/classes/VOREntityInternal.h"
#include "ZandorKit/classes/VORTransaction.h"
#include "ZandorKit/utils/VORLog.h"
#include "ZandorRuntime/Core/ZDRCamera.h"

#include <memory>

struct VORCameraReserved : VOREntityReserved {
    double xFov, yFov;
    double zNear, zFar;
    bool adjustsZRange;
    bool isOrthographic;
    double orthographicScale;
    // Has no row in the member table, so the setters and syncPeerModel keep it right by hand.
    // While it is false, customProjection may hold an old matrix and isn't read.
    bool hasCustomProjection = false;
    HCTransform3D customProjection;
    // Floats behind accessors that take doubles. set rounds before it compares, so setting an
    // aperture of 0.1 twice posts no second command, and aperture() then gives about 0.1000000015.
    float focalDistance, focalSize, focalBlurRadius, aperture;
};

// The runtime's functions for projections, as functions for cameras.
template <auto function, class... Value>
static auto projection(ZDRCamera* camera, const Value&... value)
{
    // The pack is empty for a getter and holds one value for a setter. Rows for setters spell out
    // its type, as in projection<ZDRProjectionInfosSetXFov, double>, because nothing can deduce it
    // where a function is a template argument.
    return function(ZDRCameraGetProjectionInfosPtr(camera), value...);
}

// Computed in a copy: two threads may look at a camera that is in no scene and has no lock.
static HCTransform3D projectionMatrix(const ZDRCamera* camera)
{
    ZDRProjectionInfos infos = camera->projectionInfos;
    return ZDRProjectionInfosGetMatrix(&infos, nullptr);
}

static bool adjustsZRange(ZDRCamera* camera)
{
    return camera->projectionInfos.flags & kZDRProjectionAutomaticZRange;
}

static void setAdjustsZRange(ZDRCamera* camera, bool adjusts)
{
    uint8_t& flags = camera->projectionInfos.flags;
    // Clears the bit and then sets it if asked, so the other flags, such as the one for a custom
    // matrix, survive. The operators work in int, hence the cast back.
    flags = uint8_t(
        (flags & ~kZDRProjectionAutomaticZRange) | (adjusts ? kZDRProjectionAutomaticZRange : 0));
}

// A command carries the number of its row, so no two rows may share one. The numbers don't follow
// the order of the rows: yFov has 1, zNear 4 and orthographicScale 2.
static constexpr VORMember kMembers[] = {
    VORInherited("name"_hb),
    VORValue<&VORCamera::xFov, &VORCamera::setXFov, &VORCameraReserved::xFov,
        projection<ZDRProjectionInfosGetXFov>, projection<ZDRProjectionInfosSetXFov, double>>(
        "xFov"_hb, 0),
    VORValue<&VORCamera::yFov, &VORCamera::setYFov, &VORCameraReserved::yFov,
        projection<ZDRProjectionInfosGetYFov>, projection<ZDRProjectionInfosSetYFov, double>>(
        "yFov"_hb, 1),
    VORValue<&VORCamera::zNear, &VORCamera::setZNear, &VORCameraReserved::zNear,
        projection<ZDRProjectionInfosGetZNear>, projection<ZDRProjectionInfosSetZNear, double>>(
        "zNear"_hb, 4),
    VORValue<&VORCamera::zFar, &VORCamera::setZFar, &VORCameraReserved::zFar,
        projection<ZDRProjectionInfosGetZFar>, projection<ZDRProjectionInfosSetZFar, double>>(
        "zFar"_hb, 5),
    VORValue<&VORCamera::orthographicScale, &VORCamera::setOrthographicScale,
        &VORCameraReserved::orthographicScale, projection<ZDRProjectionInfosGetOrthographicScale>,
        projection<ZDRProjectionInfosSetOrthographicScale, double>>("orthographicScale"_hb, 2),
    VORValue<&VORCamera::usesOrthographicProjection, &VORCamera::setUsesOrthographicProjection,
        &VORCameraReserved::isOrthographic, projection<ZDRProjectionInfosGetOrtho>,
        projection<ZDRProjectionInfosSetOrtho, bool>>("usesOrthographicProjection"_hb, 10, nullptr),
    VORValue<&VORCamera::projectionTransform, &VORCamera::setProjectionTransform,
        &VORCameraReserved::customProjection, projectionMatrix,
        projection<ZDRProjectionInfosSetMatrix, HCTransform3D>>("projectionTransform"_hb, 12,
        "projectionTransform"_hb, kVORMemberNotCopied | kVORMemberReadOnlyForScripts),
    VORValue<&VORCamera::focalDistance, &VORCamera::setFocalDistance,
        &VORCameraReserved::focalDistance, ZDRCameraGetFocalDistance, ZDRCameraSetFocalDistance>(
        "focalDistance"_hb, 6),
    VORValue<&VORCamera::aperture, &VORCamera::setAperture, &VORCameraReserved::aperture,
        ZDRCameraGetAperture, ZDRCameraSetAperture>("aperture"_hb, 9),
    VORProperty<&VORCamera::presentationCamera>("presentationCamera"_hb),

    VORValue<&VORCamera::automaticallyAdjustsZRange, &VORCamera::setAutomaticallyAdjustsZRange,
        &VORCameraReserved::adjustsZRange, adjustsZRange, setAdjustsZRange>(
        "automaticallyAdjustsZRange"_hb, 11, nullptr, kVORMemberHidden),
    VORValue<&VORCamera::focalBlurRadius, &VORCamera::setFocalBlurRadius,
        &VORCameraReserved::focalBlurRadius, ZDRCameraGetFocalBlurRadius,
        ZDRCameraSetFocalBlurRadius>(
        "focalBlurRadius"_hb, 7, "focalBlurRadius"_hb, kVORMemberHidden),
    VORValue<&VORCamera::focalSize, &VORCamera::setFocalSize, &VORCameraReserved::focalSize,
        ZDRCameraGetFocalSize, ZDRCameraSetFocalSize>(
        "focalSize"_hb, 8, "focalSize"_hb, kVORMemberHidden),
};

constinit VORClass kVORCameraClass{{
    .name = "VORCamera",
    .base = &kVOREntityClass,
    .members = kMembers,
    .create = HBCreateInstance<VORCamera>,
    .createCoreObject = VORCreateCoreObject<ZDRCameraCreate>,
    .applyName = "_ZDRCameraCommandApplyFunc(camera) -",
}};

VORCamera::VORCamera()
    : VOREntity(std::make_unique<VORCameraReserved>())
{
}

HBRef<VORCamera> VORCamera::camera()
{
    return VORCreate<VORCamera>();
}

HBRef<VORCamera> VORCamera::cameraWithCameraRef(ZDRCamera* camera)
{
    return VORWithCoreObject<VORCamera>(camera);
}

HBRef<ZDRCamera> VORCamera::cameraRef() const
{
    return HBCast<ZDRCamera>(coreObject());
}

HBRef<VORCamera> VORCamera::presentationCamera() const
{
    return HBCast<VORCamera>(presentationInstance());
}

void VORCamera::syncPeerModel()
{
    VOREntity::syncPeerModel();
    // Without this, a matrix that a tool has put into the runtime camera would go unnoticed, and
    // projectionTransform would still compute one from the angles and distances.
    state<VORCameraReserved>().hasCustomProjection =
        cameraRef()->projectionInfos.flags & kZDRProjectionCustomMatrix;
}

// The projection

// A new value takes the place of a custom projection, also when it is the one from before.
template <auto field, class T> void VORCamera::setProjectionValue(T value)
{
    // set would forward to the model too, but the flag cleared below would then be this instance's
    // and not the model's.
    if (isPresentationInstance())
        return model<VORCamera>()->template setProjectionValue<field>(value);
    bool& hasCustom = state<VORCameraReserved>().hasCustomProjection;
    // exchange clears the flag and passes its old value as evenIfEqual. Say yFov is 60, a matrix
    // is set, and then yFov is set to 60 again: the field is equal, yet the command has to go out
    // for the angle to replace the matrix.
    set<field>(value, std::exchange(hasCustom, false));
}

// Where both angles are 0, a smooth change begins at the 60 degrees that are seen.
template <auto field> void VORCamera::setFov(double degrees)
{
    const auto& own = state<VORCameraReserved>();
    // Smooth means that the change would really be animated: there is a duration, actions are
    // enabled and the runtime's transaction isn't immediate.
    bool isSmooth = degrees != 0 && VORTransaction::animationDuration() > 0
        && !VORTransaction::disableActions()
        && !ZDRTransactionIsImmediate(ZDRTransactionGetCurrent());
    // From 0 and 0 to 30, the field is first set to 60 at once and then to 30 smoothly; otherwise
    // the animation would start at 0. When the goal is 60 itself, the second call finds it stored
    // and posts nothing.
    if (isSmooth && own.xFov == 0 && own.yFov == 0 && !isPresentationInstance()) {
        VORTransactionScope scope;
        // Must hold for this scope alone, or the change after it would jump too.
        VORTransaction::setDisableActions(true);
        setProjectionValue<field>(60.0);
    }
    setProjectionValue<field>(degrees);
}

double VORCamera::xFov() const
{
    return get<&VORCameraReserved::xFov>();
}

void VORCamera::setXFov(double degrees)
{
    setFov<&VORCameraReserved::xFov>(degrees);
}

double VORCamera::yFov() const
{
    return get<&VORCameraReserved::yFov>();
}

void VORCamera::setYFov(double degrees)
{
    setFov<&VORCameraReserved::yFov>(degrees);
}

double VORCamera::zNear() const
{
    return get<&VORCameraReserved::zNear>();
}

void VORCamera::setZNear(double distance)
{
    // Returns before anything is touched, so a refused 0 leaves the old distance and also a custom
    // projection in force.
    if (distance == 0)
        return VORKitLogErr("0 is not a valid zNear value");
    setProjectionValue<&VORCameraReserved::zNear>(distance);
}

double VORCamera::zFar() const
{
    return get<&VORCameraReserved::zFar>();
}

void VORCamera::setZFar(double distance)
{
    setProjectionValue<&VORCameraReserved::zFar>(distance);
}

bool VORCamera::automaticallyAdjustsZRange() const
{
    return get<&VORCameraReserved::adjustsZRange>();
}

void VORCamera::setAutomaticallyAdjustsZRange(bool adjusts)
{
    set<&VORCameraReserved::adjustsZRange>(adjusts);
}

bool VORCamera::usesOrthographicProjection() const
{
    return get<&VORCameraReserved::isOrthographic>();
}

void VORCamera::setUsesOrthographicProjection(bool isOrthographic)
{
    setProjectionValue<&VORCameraReserved::isOrthographic>(isOrthographic);
}

double VORCamera::orthographicScale() const
{
    return get<&VORCameraReserved::orthographicScale>();
}

void VORCamera::setOrthographicScale(double scale)
{
    setProjectionValue<&VORCameraReserved::orthographicScale>(scale);
}

HCTransform3D VORCamera::projectionTransform() const
{
    // For a presentation instance, get asks the runtime through projectionMatrix, whether the
    // matrix is custom or not. For others the stored matrix counts only while the flag is set.
    if (isPresentationInstance() || state<VORCameraReserved>().hasCustomProjection)
        return get<&VORCameraReserved::customProjection>();
    HCTransform3D result;
    if (usesOrthographicProjection()) {
        double scale = orthographicScale();
        // The scale is half of the extent: 5 shows from -5 to 5 in both directions.
        ZDRMatrix4x4MakeOrtho(&result, -scale, scale, -scale, scale, zNear(), zFar());
    } else {
        double x = xFov(), y = yFov();
        // Angles of 0 and 0 go in as 0 and 60, while 40 and 0 stay as they are and leave the
        // vertical one to the horizontal one.
        ZDRMatrix4x4MakePerspective(&result, x, x == 0 && y == 0 ? 60 : y, zNear(), zFar());
    }
    return result;
}

void VORCamera::setProjectionTransform(const HCTransform3D& transform)
{
    // Forwarded before the flag is raised, since it is the model's flag that has to change.
    if (isPresentationInstance())
        return model<VORCamera>()->setProjectionTransform(transform);
    // Raised before set, which announces the change: whoever reads the transform in answer should
    // get the new matrix.
    state<VORCameraReserved>().hasCustomProjection = true;
    // Posted even if equal. After a matrix, a new zFar and the same matrix again, the field still
    // holds that matrix, but the runtime has left it.
    set<&VORCameraReserved::customProjection>(transform, true);
}

// Depth of field

double VORCamera::focalDistance() const
{
    return get<&VORCameraReserved::focalDistance>();
}

void VORCamera::setFocalDistance(double distance)
{
    set<&VORCameraReserved::focalDistance>(distance);
}

double VORCamera::focalSize() const
{
    return get<&VORCameraReserved::focalSize>();
}

void VORCamera::setFocalSize(double size)
{
    set<&VORCameraReserved::focalSize>(size);
}

double VORCamera::focalBlurRadius() const
{
    return get<&VORCameraReserved::focalBlurRadius>();
}

void VORCamera::setFocalBlurRadius(double radius)
{
    set<&VORCameraReserved::focalBlurRadius>(radius);
}

double VORCamera::aperture() const
{
    return get<&VORCameraReserved::aperture>();
}

void VORCamera::setAperture(double aperture)
{
    set<&VORCameraReserved::aperture>(aperture);
}
