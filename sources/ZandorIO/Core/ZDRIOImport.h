#pragma once

#include "ZandorIO/ZDRSceneSource.h"

struct ZDRSceneExportDelegate;

// The readers and writers of other documents than the scene archive, and what every load ends with.

HBRef<ZDRScene> ZDRIO_COLLADA_LoadScene(HBURL* url, HBData* data, ZDRLibrary* library,
    HBDictionary* options, const ZDRSceneSourceStatusBlock& block, HBMutableDictionary* properties);
void ZDRIO_COLLADA_PerformConsistencyCheck(
    HBURL* url, HBData* data, const ZDRSceneSourceStatusBlock& block);
bool ZDRIO_COLLADA_WriteScene(ZDRScene* scene, HBURL* url, ZDRLibrary* library,
    HBDictionary* options, ZDRSceneExportDelegate* delegate,
    const ZDRSceneExportProgressBlock& block);
// False when a material has a program of its own, which such documents can't hold.
bool ZDRIO_COLLADA_CanWriteSceneLossLess(ZDRLibrary* library);

HBRef<ZDRScene> ZDRIO_OBJ_LoadScene(HBURL* url, HBData* data, ZDRLibrary* library,
    HBDictionary* options, const ZDRSceneSourceStatusBlock& block, HBMutableDictionary* properties);

// Does to a scene that was read what the options ask for.
void ZDRIOFinalizeLoadScene(
    ZDRScene* scene, ZDRLibrary* library, HBDictionary* options, HBMutableDictionary* properties);
