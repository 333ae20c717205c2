#pragma once

#include "Host/Compositor/HCMediaTimingFunction.h"
#include "Host/Graphics/HGColor.h"
#include "ZandorRuntime/Animation/ZDRKeyFrameInterpolator.h"
#include "ZandorRuntime/Math/ZDRColor4.h"

struct ZDRNode;
struct ZDRTimingFunction;
struct ZDRValue;
struct ZDRVector3;

// Between the forms of the host and those of the runtime. Null becomes null.

HBRef<ZDRTimingFunction> VORTimingFunctionFromHCMediaTimingFunction(
    const HCMediaTimingFunction* function);
HBRef<HCMediaTimingFunction> HCMediaTimingFunctionFromVORTimingFunction(
    const ZDRTimingFunction* function);
// That of the current transaction, or the default one.
HBRef<HCMediaTimingFunction> VORKitGetImplicitAnimationTimingFunction();
ZDRKeyframeInterpolationMode VORInterpolationModeFromHCCalculationMode(const HBString* mode);

HBRef<HGColor> HGColorCreateWithZDRColor4(const ZDRColor4& color);
ZDRColor4 HGColorGetZDRColor4(const HGColor* color);
HBRef<ZDRValue> ZDRValueFromColor(const HBObject* color); // null for what is no colour

// At the first dot outside of a name, as in "nodeNamed(Arm.001).position". False, with all in
// `head`, when there is none.
bool VORKitSplitKVCPath(const HBString* path, HBRef<HBString>* head, HBRef<HBString>* rest);

// What a path names between its beginning and the closing sign, as in "children[2].name", and what
// follows behind the dot. False for another beginning.
bool VORKitSplitSpecialKey(std::string_view path, std::string_view beginning, char end,
    std::string_view* name, HBRef<HBString>* rest);
// The number in brackets, after a beginning such as "children[". 0 for what is no number.
bool VORKitSplitIndexedKey(
    std::string_view path, std::string_view beginning, int64_t* index, HBRef<HBString>* rest);

// Samples of each pixel in views and layers: a preference of the application, 4 unless set.
int64_t VORMultisamplingDefaultSampleCount();

// Whether all vertices below the node lie on that side of a plane to which its normal points. The
// plane is given in the space of the node's parent.
bool VORNodeIsInFrontOfPlane(ZDRNode* node, const ZDRVector3& normal, const ZDRVector3& point);
