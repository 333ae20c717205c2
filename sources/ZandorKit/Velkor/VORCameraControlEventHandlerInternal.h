#pragma once

#include "ZandorKit/Velkor/VORCameraControlEventHandler.h"
#include "ZandorKit/Velkor/VOREventHandlerInternal.h"
#include "ZandorKit/classes/VORNode.h"
#include "ZandorRuntime/Math/ZDRMatrix4x4.h"

#include <optional>

enum class VORCameraGesture {
    None,
    Orbit, // around a target
    Look,  // around, from where the camera stands
    Pan,
};

// Turns a camera by half a degree for each point that the mouse has moved since it was pressed.
struct VORCameraTurn {
    HCTransform3D start; // of the camera when the mouse was pressed
    bool orbits = true;
    ZDRVector3 target;                // of an orbit
    std::optional<ZDRVector3> upAxis; // that keeps the horizon level
    int64_t stickyAxis = kVORStickyAxisNone;

    HCTransform3D transformAfterDrag(HGPoint drag) const;

private:
    HCTransform3D rotation(const ZDRVector3& front, HGPoint drag) const;
};

// A turn that goes on after the mouse has been released, in steps of 1/60 s.
struct VORCameraInertia {
    VORCameraTurn turn;
    HGPoint drag;     // up to now
    HGPoint velocity; // in points per step
    double friction = 0;
    double time = 0; // up to which the steps have been made

    void advanceTo(double now);
    bool hasEnded() const;
    HCTransform3D transform() const { return turn.transformAfterDrag(drag); }
};

struct VORCameraControlEventHandlerReserved : VOREventHandlerReserved {
    struct Lens {
        double xFov = 0, yFov = 0, orthographicScale = 1;
    };

    // Guarded by the mutex, under which nothing is called.
    bool enablesInertia = false;
    double friction = 0.05;
    bool locksGimbal = false;
    VORVector3 gimbalLockVector;
    int64_t stickyAxis = kVORStickyAxisNone;
    bool hasAutomaticTarget = true;
    VORVector3 target;
    HBRef<VORNode> freeCamera;
    HBWeak<VORNode> replacedCamera; // that of the application, which the free one has replaced
    Lens lens;                      // of the free camera when it was made, for factor 1
    double zoomFactor = 1;
    std::optional<ZDRSphere> viewedSphere;
    std::optional<bool> isViewingAnObject;
    // There until the free camera's node has been told where this has led.
    std::optional<VORCameraInertia> inertia;

    template <class T> T read(T VORCameraControlEventHandlerReserved::*field) const
    {
        std::lock_guard lock(mutex);
        return this->*field;
    }
    // What was there goes after the lock.
    template <class T> T exchange(T VORCameraControlEventHandlerReserved::*field, T value)
    {
        std::lock_guard lock(mutex);
        std::swap(this->*field, value);
        return value;
    }

    // Of the main thread: the gesture of the mouse.
    VORCameraGesture gesture = VORCameraGesture::None;
    bool isTurning() const
    {
        return gesture == VORCameraGesture::Orbit || gesture == VORCameraGesture::Look;
    }
    HGPoint pressedAt;
    HCTransform3D transformAtPress;
    VORVector3 grabbedPoint;  // of a pan, in the world
    bool choosesAxis = false; // the first movement does
    int64_t gestureAxis = kVORStickyAxisNone;
    HGPoint lastLocation;
    double lastTime = 0;
    HGPoint velocity; // in points per second
};
