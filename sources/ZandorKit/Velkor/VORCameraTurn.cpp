/*
 * Computes where a camera stands and looks after a drag, and lets the drag run on after the
 * release. Each result comes from the transform at the press and the whole drag since then, so
 * rounding errors don't pile up. The turn itself is built around the line of sight, and the
 * camera's place is set separately. Inertia only lengthens the drag with a shrinking velocity and
 * goes through the same computation.
 */
#include "ZandorKit/Velkor/VORCameraControlEventHandlerInternal.h"

#include <cmath>
#include <numbers>

static constexpr double kRadiansPerPoint = std::numbers::pi / 360;
static constexpr double kStep = 1.0 / 60;       // seconds
static constexpr double kLeastVelocity = 0.001; // squared, in points per step

static ZDRVector3 normalizedCross(const ZDRVector3& a, const ZDRVector3& b)
{
    ZDRVector3 result;
    ZDRVector3CrossProduct(a, b, &result);
    ZDRVector3Normalize(&result);
    return result;
}

// ZDRMatrix4x4MakeAxisAngleRotation turns by minus the angle. The scene follows the hand with that.
HCTransform3D VORCameraTurn::rotation(const ZDRVector3& front, HGPoint drag) const
{
    ZDRVector3 up;
    ZDRVector3Rotate({0, 1, 0}, start, &up);
    ZDRVector3 right = normalizedCross(front, up);
    if (stickyAxis == kVORStickyAxisVertical)
        drag.x = 0;
    if (stickyAxis == kVORStickyAxisHorizontal)
        drag.y = 0;
    HCTransform3D result;
    if (!upAxis) {
        ZDRVector3 way = right * drag.x - normalizedCross(front, right) * drag.y;
        double angle = std::hypot(drag.x, drag.y) * kRadiansPerPoint;
        // One turn around a single axis, across the direction of the drag: 30 by 40 points are 50,
        // and so 25 degrees.
        ZDRMatrix4x4MakeAxisAngleRotation(&result, normalizedCross(way, front), angle);
        return result;
    }
    // The axis points down as the camera sees it.
    ZDRVector3 down = *upAxis;
    ZDRVector3Normalize(&down);
    // Without this, a drag sideways would turn the scene the other way once the camera is upside
    // down.
    if (ZDRVector3Dot(up, down) > 0)
        down = -down;
    HCTransform3D upwards, sideways;
    ZDRMatrix4x4MakeAxisAngleRotation(&upwards, right, -drag.y * kRadiansPerPoint);
    ZDRMatrix4x4MakeAxisAngleRotation(&sideways, down, -drag.x * kRadiansPerPoint);
    // Up and down comes first. The turn around the fixed axis then can't tilt the horizon.
    ZDRMatrix4x4Mult(upwards, sideways, &result);
    return result;
}

HCTransform3D VORCameraTurn::transformAfterDrag(HGPoint drag) const
{
    ZDRVector3 place, front;
    ZDRMatrix4x4GetTranslation(start, &place);
    if (orbits) {
        front = target - place;
    } else {
        ZDRVector3Rotate({0, 0, -1}, start, &front);
        drag = {-drag.x, -drag.y};
    }
    HCTransform3D turn = rotation(front, drag), result;
    ZDRMatrix4x4Mult(start, turn, &result);
    if (orbits) {
        ZDRVector3MultMatrix4x4(place - target, turn, &place);
        place = place + target;
    }
    // The product has also swung the translation around the world's origin. It is replaced by the
    // place on the orbit, or by the old one when the camera only looks around.
    result.m[12] = place.x;
    result.m[13] = place.y;
    result.m[14] = place.z;
    return result;
}

void VORCameraInertia::advanceTo(double now)
{
    // Whole steps only; the rest stays for the next call. After 0.04 s two steps are made, and a
    // velocity of 10 with friction 0.05 adds 9.5 and 9.025.
    for (auto steps = int64_t((now - time) / kStep); steps > 0 && !hasEnded(); steps--) {
        velocity = {velocity.x * (1 - friction), velocity.y * (1 - friction)};
        drag = {drag.x + velocity.x, drag.y + velocity.y};
        time += kStep;
    }
}

bool VORCameraInertia::hasEnded() const
{
    return velocity.x * velocity.x + velocity.y * velocity.y < kLeastVelocity;
}
