#pragma once

#include "ZandorRuntime/Core/ZDREntity.h"
#include "ZandorRuntime/Core/ZDRProjectionInfos.h"

extern HBClass kZDRCameraContextClass;

// Makes its node a point of view: the projection, and what is in focus.
struct ZDRCamera : ZDREntity {
    static constexpr HBClass& kClass = kZDRCameraContextClass;

    ZDRProjectionInfos projectionInfos;
    float focalDistance = 10;
    float focalSize = 0;
    float aperture = 0.125f;
    float focalBlurRadius = 0; // depth of field is on unless it is 0

    ZDRMatrix4x4 currentFrameProjectionMatrix; // stored by the engine for the effect passes
    ZDRMatrix4x4 readMatrix;                   // the computed one, as it was last read by address
};

uint32_t ZDRCameraGetTypeID();
HBRef<ZDRCamera> ZDRCameraCreate();
HBRef<ZDRCamera> ZDRCameraCreateCopy(ZDRCamera* camera);

ZDRProjectionInfos* ZDRCameraGetProjectionInfosPtr(ZDRCamera* camera);

float ZDRCameraGetFocalDistance(const ZDRCamera* camera);
float ZDRCameraGetFocalSize(const ZDRCamera* camera);
float ZDRCameraGetAperture(const ZDRCamera* camera);
float ZDRCameraGetFocalBlurRadius(const ZDRCamera* camera);
void ZDRCameraSetFocalDistance(ZDRCamera* camera, float distance);
void ZDRCameraSetFocalSize(ZDRCamera* camera, float size);
void ZDRCameraSetAperture(ZDRCamera* camera, float aperture);
// The effect passes are made anew when this switches depth of field on or off.
void ZDRCameraSetFocalBlurRadius(ZDRCamera* camera, float radius);
bool ZDRCameraHasDepthOfField(const ZDRCamera* camera);

// The same for all cameras, in the node's space.
ZDRVector3 ZDRCameraGetUpDirection(const ZDRCamera* camera);
ZDRVector3 ZDRCameraGetFrontDirection(const ZDRCamera* camera);

const ZDRMatrix4x4& ZDRCameraGetCurrentFrameProjectionMatrix(const ZDRCamera* camera);
void ZDRCameraSetCurrentFrameProjectionMatrix(ZDRCamera* camera, const ZDRMatrix4x4& matrix);
