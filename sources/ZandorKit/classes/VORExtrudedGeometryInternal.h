/*
 * Holds the fields behind VORExtrudedGeometry, and tells VORStored how a path is kept, compared
 * and handed to the runtime.
 */
#pragma once

#include "ZandorKit/classes/VORExtrudedGeometry.h"
#include "ZandorKit/classes/VORGeometryInternal.h"
#include "ZandorRuntime/Math/ZDRSphere.h"
#include "ZandorRuntime/Primitives/ZDRTextGeometry.h"

struct VORExtrudedGeometryReserved : VORGeometryReserved {
    float extrusionDepth, chamferRadius, maxLength;
    HBRef<HGPath> chamferProfile;
    VORGeometryPrimitiveType primitiveType;
};

// Paths can be changed by whoever has them, so each side has its own.
template <> struct VORStored<HBRef<HGPath>> {
    using Path = HBRef<HGPath>;
    // Null stays null, which stands for the quarter circle.
    static Path kept(const Path& path) { return path ? HGPathCreateCopy(path) : nullptr; }
    // Compares the objects, not their outlines. A copy from chamferProfile() therefore counts as a
    // different path when it is set again.
    static bool areEqual(const Path& a, const Path& b) { return a == b; }
    static bool canApply(const Path&) { return true; }
    static HBRef<HBObject> arguments(const Path& path) { return path; }
    static Path fromArguments(HBObject* path) { return static_cast<HGPath*>(path); }
    static Path fromRuntime(HGPath* path) { return path; }
    static HGPath* toRuntime(const Path& path) { return path; }
};
