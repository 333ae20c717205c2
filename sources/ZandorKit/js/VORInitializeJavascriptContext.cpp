/*
 * Fills the global object of a script context with classes, numbers and keys, in one pass over two
 * tables and a few single values. Everything is set as a constant under the name that scripts use.
 * A marker among those constants tells a later call that the context has been served.
 */
#include "ZandorKit/js/VORInitializeJavascriptContext.h"

#include "ZandorKit/Vorlane.h"
#include "ZandorKit/js/VORHKColor.h"
#include "ZandorKit/js/VORJSAnimation.h"
#include "ZandorKit/js/VORJSImage.h"
#include "ZandorKit/js/VORJSLayer.h"
#include "ZandorKit/js/VORJSTimingFunction.h"
#include "ZandorKit/js/VORMatrix4x4Object.h"
#include "ZandorKit/js/VORVectorObject.h"
#include "ZandorRuntime/Core/ZDREntity.h"

// Scripts make objects of these with new, under the names of the classes.
static constexpr VORClass* kConstructibleClasses[] = {&kVORNodeClass, &kVORPlaneClass,
    &kVORBoxClass, &kVORPyramidClass, &kVORSphereClass, &kVORCylinderClass, &kVORConeClass,
    &kVORTubeClass, &kVORCapsuleClass, &kVORTorusClass, &kVORFloorClass, &kVORLightClass,
    &kVORCameraClass, &kVORMorpherClass, &kVORSceneClass, &kVORMaterialClass, &kVORBoundingBoxClass,
    &kVORBoundingSphereClass, &kVORHKColorClass, &kVORVector2ObjectClass, &kVORVector3ObjectClass,
    &kVORVector4ObjectClass, &kVORMatrix4x4ObjectClass, &kVORJSTimingFunctionClass,
    &kVORJSAnimationClass, &kVORJSAnimationGroupClass, &kVORJSKeyframeAnimationClass,
    &kVORJSLayerClass, &kVORJSImageClass};

static constexpr std::pair<HBString*, int> kNumbers[] = {{"VORFilterModeNone"_hb, 0},
    {"VORFilterModeNearest"_hb, 1}, {"VORFilterModeLinear"_hb, 2}, {"VORWrapModeClamp"_hb, 1},
    {"VORWrapModeRepeat"_hb, 2}, {"VORWrapModeClampToBorder"_hb, 3}, {"VORWrapModeMirror"_hb, 4}};

static constexpr HBString* kIsLoaded = "VorlaneIsLoaded"_hb;

void VORInitializeJavascriptContext(const HBRef<VORJSBGlobalContext>& context, const void* reserved)
{
    auto global = context && !reserved ? context->globalValue() : nullptr;
    // The marker sits in the global object itself, so another context with its own global object
    // still gets its own pass.
    if (!global || global->hasValueForKey(kIsLoaded))
        return;
    // The name comes from the table of the class, not from the C++ type: kVORHKColorClass appears
    // as VORColor.
    for (VORClass* type : kConstructibleClasses)
        global->setConstantValue(context->valueWithClass(*type), HBStringCreate(type->name));
    for (auto [name, number] : kNumbers)
        global->setConstantValue(number, name);
    // An object rather than a class: scripts call its methods directly and make none with new.
    global->setConstantValue(VORTransaction::jsInstance(), "VORTransaction"_hb);
    global->setConstantValue(kZDRGeometryKey, "kVORGeometryAttribute"_hb);
    global->setConstantValue(kZDRCameraKey, "kVORCameraAttribute"_hb);
    // Has to be the key that the test at the top looks for, or a second call would set the
    // constants again.
    global->setConstantValue(1, kIsLoaded);
}
