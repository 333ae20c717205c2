/*
 * Ties a geometry to the threshold at which it replaces another, and plugs that pair into the
 * entity system. The tables hand the class its creation, its inspection and its scene changes; the
 * functions after them are plain access.
 */
#include "ZandorRuntime/Core/ZDRLOD.h"

#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRSceneInternal.h"

static HBRef<HBArray> copyInstanceVariables(HBObject* object)
{
    auto lod = static_cast<ZDRLOD*>(object);
    // The entries point into the object itself, so they show and change its live values.
    return ZDRInstanceVariablesCreate({
        {"LOD"_hb, kZDRBaseTypePtr, &lod->geometry, kZDRTypeSemanticObjectSlot},
        {"threshold"_hb, kZDRBaseTypeHGFloat, &lod->threshold},
        {"thresholdType"_hb, kZDRBaseTypeInt, &lod->thresholdType},
        {"SceneID"_hb, kZDRBaseTypeInt, &lod->sceneID},
    });
}

// The geometry joins and leaves scenes together with the one that it stands in for.
static void setSceneID(HBObject* object, uint64_t sceneID, bool isIn)
{
    // A level may have no geometry, and then there is nothing to pass on.
    if (ZDRGeometry* geometry = static_cast<ZDRLOD*>(object)->geometry)
        ZDRSetIsInScene(geometry, sceneID, isIn);
}

static constexpr ZDRProtocolWords protocols{
    .copyInstanceVariables = copyInstanceVariables, .setSceneID = setSceneID};

constinit HBClass kZDRLODContextClass{
    .name = "ZDRLOD",
    .base = &kZDREntityContextClass,
    .create = HBCreateInstance<ZDRLOD>,
    .protocols = &protocols,
};

uint32_t ZDRLODGetTypeID()
{
    return ZDRTypeRegister(kZDRLODContextClass);
}

HBRef<ZDRLOD> ZDRLODCreate(ZDRGeometry* geometry, ZDRLODThresholdType type, double threshold)
{
    auto lod = HBCreate<ZDRLOD>();
    // The level holds a reference of its own, so the caller may let go of the geometry.
    lod->geometry = geometry;
    lod->threshold = threshold;
    lod->thresholdType = type;
    return lod;
}

ZDRGeometry* ZDRLODGetEntity(const ZDRLOD* lod)
{
    return lod->geometry;
}

double ZDRLODGetThreshold(const ZDRLOD* lod)
{
    return lod->threshold;
}

ZDRLODThresholdType ZDRLODGetThresholdType(const ZDRLOD* lod)
{
    return lod->thresholdType;
}
