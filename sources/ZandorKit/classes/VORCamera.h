#pragma once

#include "ZandorKit/classes/VOREntity.h"

struct ZDRCamera;

extern VORClass kVORCameraClass;

// Makes its node a point of view, which looks along the node's -Z axis.
struct VORCamera : VOREntity {
    static constexpr VORClass& kClass = kVORCameraClass;

    static HBRef<VORCamera> camera();
    static HBRef<VORCamera> cameraWithCameraRef(ZDRCamera* camera); // the one that stands for it
    HBRef<ZDRCamera> cameraRef() const;
    HBRef<VORCamera> presentationCamera() const;
    HBRef<VORCamera> copy() const { return VORCopy(this); } // without a custom projection

    // Full angles in degrees. 0 lets the other one decide, and two zeros stand for 60 vertically.
    double xFov() const;
    void setXFov(double degrees);
    double yFov() const;
    void setYFov(double degrees);

    double zNear() const;
    void setZNear(double distance); // 0 is refused
    double zFar() const;            // at first 100
    void setZFar(double distance);
    // Fits both to what is in view. The near one never comes nearer than it is set: to 1 at first,
    // which is too far for a cup in metres. Other programs get both as they are set.
    bool automaticallyAdjustsZRange() const;
    void setAutomaticallyAdjustsZRange(bool adjusts);

    bool usesOrthographicProjection() const;
    void setUsesOrthographicProjection(bool isOrthographic);
    double orthographicScale() const; // half of what is visible on the shorter side
    void setOrthographicScale(double scale);

    // For a square picture. One that is set holds until one of the values above is set.
    HCTransform3D projectionTransform() const;
    void setProjectionTransform(const HCTransform3D& transform);

    // Depth of field, which is on unless the blur radius is 0. That one counts pixels, so a larger
    // print needs a larger one. Pictures with depth of field are opaque.
    double focalDistance() const;
    void setFocalDistance(double distance);
    double focalSize() const;
    void setFocalSize(double size);
    double focalBlurRadius() const;
    void setFocalBlurRadius(double radius);
    double aperture() const;
    void setAperture(double aperture);

protected:
    VORCamera();

    void syncPeerModel() override;

private:
    template <auto field, class T> void setProjectionValue(T value);
    template <auto field> void setFov(double degrees);
};
