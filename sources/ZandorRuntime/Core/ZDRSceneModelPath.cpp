/*
 * Resolves a scene's part of a model path: "background" passes the rest of the path on to the
 * background map, any other word is logged as unknown.
 */
#include "ZandorRuntime/Core/ZDREffectSlot.h"
#include "ZandorRuntime/Core/ZDRSceneInternal.h"
#include "ZandorRuntime/Model/ZDRModelPath.h"

void ZDRSceneResolveModelPath(HBObject* object, ZDRModelPath path, ZDRModelInfo* result)
{
    if (path.isAtEnd())
        return;
    if (path.word() == "background") {
        auto scene = static_cast<ZDRScene*>(object);
        ZDRResolveModelPath(ZDRSceneGetBackgroundMap(scene, true), path.next(), result);
    } else {
        path.logUnknownWord("_ZDRModelPathResolveScene");
    }
}
