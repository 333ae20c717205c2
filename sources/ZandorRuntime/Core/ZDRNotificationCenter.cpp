/*
 * Passes observers and posts on to the notification center of the process, and defines the names
 * under which the runtime posts. The center object holds no state and the functions ignore it, so
 * an observer added through one center hears what is posted through another. An ordinary post
 * hands over the object's pointer as it is, while the post for dying resources wraps the address
 * in a number that the observer has to unwrap.
 */
#include "ZandorRuntime/Core/ZDRNotificationCenter.h"

#include "Host/Base/HBFormat.h"
#include "Host/Base/HBNumber.h"
#include "ZandorRuntime/Foundation/ZDRType.h"

// The text can differ from the name of its constant: this one has no ZDR in it. Post and observe
// through the constants, not through a text typed by hand.
HBString* const kZDRNotificationEntityAttributeDidChange =
    "kNotificationEntityAttributeDidChange"_hb;
HBString* const kZDRNotificationEngineContextInvalidatePasses =
    "kZDRNotificationEngineContextInvalidatePasses"_hb;
HBString* const kZDRNotificationNodeWillDie = "kNotificationNodeWillDie"_hb;
HBString* const kZDRNotificationGeometryWillDie = "kNotificationGeometryWillDie"_hb;
HBString* const kZDRNotificationProfileWillDie = "kNotificationProfileWillDie"_hb;
HBString* const kZDRNotificationProfileDidDie = "kNotificationProfileDidDie"_hb;
HBString* const kZDRNotificationRenderPassWillDie = "kNotificationRenderPassWillDie"_hb;
HBString* const kZDRNotificationRendererElementWillDie = "kNotificationRendererElementWillDie"_hb;
HBString* const kZDRNotificationMeshWillDie = "kNotificationMeshWillDie"_hb;
HBString* const kZDRNotificationMeshSourceWillDie = "kNotificationMeshSourceWillDie"_hb;
HBString* const kZDRNotificationMeshElementWillDie = "kNotificationMeshElementWillDie"_hb;
HBString* const kZDRNotificationImageWillDie = "kNotificationImageWillDie"_hb;
HBString* const kZDRNotificationImageProxyWillDie = "kNotificationImageProxyWillDie"_hb;
HBString* const kZDRNotificationTextureSamplerWillDie = "kNotificationTextureSamplerWillDie"_hb;
HBString* const kZDRNotificationProgramWillDie = "kNotificationProgramWillDie"_hb;
HBString* const kZDRSceneDidUpdateNotification = "kZDRSceneDidUpdateNotification"_hb;
HBString* const kZDRSystemTimeBasedAnimationStarted = "systemTimeBasedAnimationStarted"_hb;

static HBRef<HBString> copyDescription(const HBObject* center)
{
    return HBStringCreateWithFormat("<ZDRNotificationCenter %p>", static_cast<const void*>(center));
}

constinit HBClass kZDRNotificationCenterContextClass{
    .name = "ZDRNotificationCenter", .copyDescription = copyDescription};

uint32_t ZDRNotificationCenterGetTypeID()
{
    return ZDRTypeRegister(kZDRNotificationCenterContextClass);
}

HBRef<ZDRNotificationCenter> ZDRNotificationCenterCreate()
{
    return HBCreate<ZDRNotificationCenter>();
}

ZDRNotificationCenter* ZDRNotificationCenterGetSharedInstance()
{
    // Made on the first call, which C++ guards when threads race for it. The leaked reference
    // keeps the center alive until the process ends, so callers have nothing to release.
    static ZDRNotificationCenter* center = ZDRNotificationCenterCreate().leak();
    return center;
}

void ZDRNotificationCenterAddObserver(ZDRNotificationCenter*, HBObject* observer,
    HBNotificationCallback callback, HBString* name, const void* object)
{
    HBNotificationAddObserver(observer, callback, name, object);
}

void ZDRNotificationCenterRemoveObserver(
    ZDRNotificationCenter*, HBObject* observer, HBString* name, const void* object)
{
    HBNotificationRemoveObserver(observer, name, object);
}

void ZDRNotificationCenterPostNotification(
    ZDRNotificationCenter*, HBString* name, const void* object, HBObject* payload)
{
    HBNotificationPost(name, object, payload);
}

void ZDRNotificationCenterPostWillDie(HBString* name, const void* dying)
{
    // The number holds no reference, so an observer learns the address of an object that is being
    // finalized without retaining it. It is released when this function returns: an observer that
    // needs the address later copies it out.
    auto address = HBNumberCreate(int64_t(reinterpret_cast<uintptr_t>(dying)));
    HBNotificationPost(name, address.get());
}
