#pragma once

#include "ZandorRuntime/Foundation/ZDRError.h"

#include <functional>

enum ZDRSceneSourceStatus : int64_t {
    ZDRSceneSourceStatusError = -1,
    ZDRSceneSourceStatusParsing = 4,
    ZDRSceneSourceStatusValidating = 8,
    ZDRSceneSourceStatusProcessing = 12,
    ZDRSceneSourceStatusComplete = 16,
};

// Called on the loading thread, under the lock that lets one scene load at a time: loading another
// scene from here never ends. Progress goes from 0 to 1; the error comes with the status -1.
// Setting *stop to true abandons the load.
using ZDRSceneSourceStatusBlock =
    std::function<void(float progress, ZDRSceneSourceStatus status, HBError* error, bool* stop)>;

// The same while a scene is saved.
using ZDRSceneExportProgressBlock = std::function<void(float progress, HBError* error, bool* stop)>;

// Tells the block, which may be empty. False when the load is to be abandoned.
bool ZDRSceneSourceReport(
    const ZDRSceneSourceStatusBlock& block, float progress, ZDRSceneSourceStatus status);
void ZDRSceneSourceReportError(
    const ZDRSceneSourceStatusBlock& block, float progress, HBError* error);

enum : int64_t {
    kZDRErrorParsing = -1,
    kZDRErrorNothingToLoad = -2,
    kZDRErrorNoAccess = -4,
    kZDRErrorUnknownFormat = -6,
    kZDRErrorUnsupportedVersion = 1,
};

// With the common title. The reason may be null.
HBRef<HBError> ZDRSceneSourceCreateError(int64_t code, HBString* reason);
