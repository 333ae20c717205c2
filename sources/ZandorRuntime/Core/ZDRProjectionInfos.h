#pragma once

#include "ZandorRuntime/Math/ZDRMatrix4x4.h"
#include "ZandorRuntime/Math/ZDRPlane.h"
#include "ZandorRuntime/Math/ZDRVector2.h"

struct ZDRNode;
struct ZDRScene;

enum ZDRProjectionFlag : uint8_t {
    kZDRProjectionOrthographic = 0x1,
    kZDRProjectionAutomaticZRange = 0x2,
    kZDRProjectionCustomMatrix = 0x4, // the stored matrix holds, whatever the other values say
};

// What a projection matrix is made from. Cameras contain one and animations write it by address.
// Fields of view are full angles in degrees; 0 means not given.
struct ZDRProjectionInfos {
    uint8_t flags = 0;
    double zNear = 1;
    double zFar = 100;
    double orthographicScale = 1; // half of what is visible on the viewport's shorter side
    double xFov = 0;
    double yFov = 0;
    double aspectRatio = 1; // kept and archived; the viewport's own shape decides
    ZDRMatrix4x4 matrix;    // the last one that was computed, or the custom one
};

double ZDRProjectionInfosGetXFov(const ZDRProjectionInfos* infos);
double ZDRProjectionInfosGetYFov(const ZDRProjectionInfos* infos);
double ZDRProjectionInfosGetZNear(const ZDRProjectionInfos* infos);
double ZDRProjectionInfosGetZFar(const ZDRProjectionInfos* infos);
double ZDRProjectionInfosGetOrthographicScale(const ZDRProjectionInfos* infos);
double ZDRProjectionInfosGetAspectRatio(const ZDRProjectionInfos* infos);
bool ZDRProjectionInfosGetOrtho(const ZDRProjectionInfos* infos);

// All but the aspect ratio bring back the computed matrix.
void ZDRProjectionInfosSetXFov(ZDRProjectionInfos* infos, double degrees);
void ZDRProjectionInfosSetYFov(ZDRProjectionInfos* infos, double degrees);
void ZDRProjectionInfosSetZNear(ZDRProjectionInfos* infos, double distance);
void ZDRProjectionInfosSetZFar(ZDRProjectionInfos* infos, double distance);
void ZDRProjectionInfosSetOrthographicScale(ZDRProjectionInfos* infos, double scale);
void ZDRProjectionInfosSetAspectRatio(ZDRProjectionInfos* infos, double ratio);
void ZDRProjectionInfosSetOrtho(ZDRProjectionInfos* infos, bool orthographic);

// For a viewport (x, y, width, height), or a square one when it is null.
const ZDRMatrix4x4& ZDRProjectionInfosGetMatrix(
    ZDRProjectionInfos* infos, const ZDRVector4* viewport);
void ZDRProjectionInfosSetMatrix(ZDRProjectionInfos* infos, const ZDRMatrix4x4& matrix);

// A place to change the matrix for a viewport of this size. Does nothing and answers false.
bool ZDRProjectionInfosApplyAspectRatioOnProjectionMatrix(
    const ZDRProjectionInfos* infos, const ZDRVector2& viewportSize, ZDRMatrix4x4* matrix);

// Fits the planes to what the scene holds in front of the node. The near plane never comes closer.
void ZDRAdjustZRangeOfProjectionInfos(ZDRProjectionInfos* infos, ZDRNode* node, ZDRScene* scene);

// Puts a plane in view space in place of the near plane. What lies behind it is clipped.
void ModifyProjectionMatrix(ZDRMatrix4x4* matrix, const ZDRPlane& clipPlane);
