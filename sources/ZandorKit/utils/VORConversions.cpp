/*
 * Translates timing functions, calculation modes and colours between host and runtime, takes key
 * paths apart and tests nodes against a plane. The path functions work in layers:
 * VORKitSplitIndexedKey reads the number out of what VORKitSplitSpecialKey finds between the
 * signs. The plane test carries the plane down the node tree, from each parent's space into that
 * of the child, and stops at the first vertex that is not in front.
 */
#include "ZandorKit/utils/VORConversions.h"

#include "Host/Base/HBPreferences.h"
#include "Host/Compositor/HCAnimation.h"
#include "ZandorRuntime/Animation/ZDRTimingFunction.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRVertexReader.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"
#include "ZandorRuntime/Transactions/ZDRTransaction.h"

#include <charconv>

HBRef<ZDRTimingFunction> VORTimingFunctionFromHCMediaTimingFunction(
    const HCMediaTimingFunction* function)
{
    if (!function)
        return nullptr;
    return ZDRTimingFunctionCreateWithControlPoints(
        function->c1x, function->c1y, function->c2x, function->c2y);
}

HBRef<HCMediaTimingFunction> HCMediaTimingFunctionFromVORTimingFunction(
    const ZDRTimingFunction* function)
{
    if (!function)
        return nullptr;
    // Four numbers, in the order c1x, c1y, c2x, c2y. The host takes floats, so digits beyond that
    // precision are lost.
    const double* points = ZDRTimingFunctionGetControlPoints(function);
    return HCMediaTimingFunctionCreate(
        float(points[0]), float(points[1]), float(points[2]), float(points[3]));
}

HBRef<HCMediaTimingFunction> VORKitGetImplicitAnimationTimingFunction()
{
    ZDRTimingFunction* function = ZDRTransactionGetTimingFunction();
    // Tested here because the conversion would pass null through, and the default would never be
    // used.
    return function ? HCMediaTimingFunctionFromVORTimingFunction(function)
                    : HCMediaTimingFunctionCreateWithName("default"_hb);
}

ZDRKeyframeInterpolationMode VORInterpolationModeFromHCCalculationMode(const HBString* mode)
{
    if (HBEqual(mode, kHCCalculationModeDiscrete))
        return kZDRKeyframeInterpolationDiscrete;
    // The paced form of cubic keeps its curve but not its pacing. Modes not named here become
    // linear.
    if (HBEqual(mode, kHCCalculationModeCubic) || HBEqual(mode, kHCCalculationModeCubicPaced))
        return kZDRKeyframeInterpolationCubic;
    return kZDRKeyframeInterpolationLinear;
}

HBRef<HGColor> HGColorCreateWithZDRColor4(const ZDRColor4& color)
{
    return HGColorCreate(color.r, color.g, color.b, color.a);
}

ZDRColor4 HGColorGetZDRColor4(const HGColor* color)
{
    return {color->red, color->green, color->blue, color->alpha};
}

HBRef<ZDRValue> ZDRValueFromColor(const HBObject* object)
{
    auto color = HBCast<HGColor>(object);
    if (!color)
        return nullptr;
    auto value = ZDRValueCreate(kZDRBaseTypeColor4, 1);
    ZDRColor4 components = HGColorGetZDRColor4(color);
    ZDRValueInitFrom(value, &components);
    return value;
}

bool VORKitSplitKVCPath(const HBString* path, HBRef<HBString>* head, HBRef<HBString>* rest)
{
    if (!path)
        return false;
    std::string_view text = path->text();
    // Dots inside the brackets belong to the name. In "nodeNamed(Arm.001).position" the search
    // starts at the bracket at 17, finds the dot at 18 and leaves "position" as the rest. Without
    // a closing bracket this is npos, no dot is found and the whole path becomes the head.
    size_t endOfName = text.starts_with("nodeNamed(") ? text.find(')') : 0;
    size_t dot = text.find('.', endOfName);
    bool hasDot = dot != text.npos;
    *head = HBStringCreate(text.substr(0, dot));
    *rest = hasDot ? HBStringCreate(text.substr(dot + 1)) : nullptr;
    return hasDot;
}

// For "children[2].name" with "children[" and ']', "2].name" remains, the name is "2" and the rest
// starts 2 places behind it, past the bracket and the dot. With nothing there the rest is null.
// The name is only a view into the path and must not outlive its text.
bool VORKitSplitSpecialKey(std::string_view path, std::string_view beginning, char end,
    std::string_view* name, HBRef<HBString>* rest)
{
    if (!path.starts_with(beginning))
        return false;
    path.remove_prefix(beginning.size());
    size_t length = path.find(end);
    if (length == path.npos)
        return false;
    *name = path.substr(0, length);
    *rest = path.size() > length + 2 ? HBStringCreate(path.substr(length + 2)) : nullptr;
    return true;
}

bool VORKitSplitIndexedKey(
    std::string_view path, std::string_view beginning, int64_t* index, HBRef<HBString>* rest)
{
    std::string_view digits;
    if (!VORKitSplitSpecialKey(path, beginning, ']', &digits, rest))
        return false;
    *index = 0;
    // Stops at the first sign that is no digit, so "2x" gives 2. On failure or overflow from_chars
    // leaves its target alone, which is why it is set to 0 before. A minus is accepted, so callers
    // have to check the range.
    std::from_chars(digits.data(), digits.data() + digits.size(), *index);
    return true;
}

int64_t VORMultisamplingDefaultSampleCount()
{
    return HBPreferenceGetInteger("VORMultisamplingDefaultSampleCount").value_or(4);
}

// In front are the points p with p * normal > distance.
static bool isInFront(ZDRNode* node, ZDRVector3 normal, double distance)
{
    const ZDRMatrix4x4& matrix = ZDRTransformsGetMatrix(ZDRNodeGetTransform(node));
    ZDRVector3 x, y, z, translation;
    ZDRMatrix4x4GetAxis(matrix, &x, &y, &z);
    ZDRMatrix4x4GetTranslation(matrix, &translation);
    // Moves the plane into the node's own space without inverting the matrix: for a local p, (p.x
    // * x + p.y * y + p.z * z + translation) * normal > distance is the same as p * (x * normal, y
    // * normal, z * normal) > distance - translation * normal. With normal (0, 1, 0), distance 2,
    // a scale of 2 and a shift of 5 upwards, these become (0, 2, 0) and -3. The distance must be
    // changed first, as it needs the old normal.
    distance -= ZDRVector3Dot(translation, normal);
    normal = {ZDRVector3Dot(x, normal), ZDRVector3Dot(y, normal), ZDRVector3Dot(z, normal)};

    ZDRGeometry* geometry = ZDRNodeGetGeometry(node);
    ZDRMesh* mesh = geometry ? ZDRGeometryGetMesh(geometry) : nullptr;
    ZDRVertexReader vertices(mesh ? ZDRMeshGetVertices(mesh) : nullptr);
    for (int64_t i = 0; i < vertices.count(); i++) {
        // A vertex on the plane itself is not in front, and neither is one with NaN.
        if (!(ZDRVector3Dot(vertices.vector3(i), normal) > distance))
            return false;
    }
    // The children's transforms are relative to this node, so they get the plane as converted
    // above.
    return !ZDRNodeApplyChildrenInterruptible(
        node, [&](ZDRNode* child, bool* stop) { *stop = !isInFront(child, normal, distance); });
}

bool VORNodeIsInFrontOfPlane(ZDRNode* node, const ZDRVector3& normal, const ZDRVector3& point)
{
    // Held for the whole walk, since isInFront takes no lock itself.
    ZDREntityLockScene lock(node);
    return isInFront(node, normal, ZDRVector3Dot(point, normal));
}
