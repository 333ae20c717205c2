/*
 * Finds the address and type behind a key path into transforms, so that the value can be reached
 * in place. The first word picks the matrix or one of its elements, the position inside it, the
 * scale, the rotation or the pivot, and what is left of the path is resolved within that value.
 * Looking something up can change the transforms: parts and pivot are made when a path leads to
 * them, and stay.
 */
#include "ZandorRuntime/Core/ZDRTransformsInternal.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Model/ZDRModelPath.h"

#include <algorithm>

// A component without a form is one of axis and angle. The rotation as such has no form: it is
// found, but there is nothing to read or write.
static void resolveRotation(ZDRTransforms* transforms, ZDRModelPath path, ZDRModelInfo* result)
{
    // For one of these the path is passed on with the word still in it, since the word itself
    // picks the component. After the name of a form it goes on from the next word.
    static constexpr std::string_view kComponents[] = {
        "x", "y", "z", "w", "(0)", "(1)", "(2)", "(3)"};
    auto resolve = [&](auto* value, ZDRBaseType type, ZDRTypeSemantic semantic, ZDRModelPath rest) {
        ZDRResolveValuePath(value, type, semantic, rest, result);
    };
    ZDRTransforms::Parts* parts = ZDRTransformsGetParts(transforms);
    std::string_view word = path.word();
    if (path.isAtEnd())
        result->address = transforms;
    else if (word == "euler")
        resolve(&parts->euler, kZDRBaseTypeVector3, kZDRTypeSemanticPlain, path.next());
    else if (word == "axisAngle")
        resolve(&parts->axisAngle, kZDRBaseTypeVector4, kZDRTypeSemanticAxisAngle, path.next());
    else if (word == "quaternion")
        resolve(&parts->quaternion, kZDRBaseTypeVector4, kZDRTypeSemanticQuaternion, path.next());
    else if (std::ranges::find(kComponents, word) != std::end(kComponents))
        resolve(&parts->axisAngle, kZDRBaseTypeVector4, kZDRTypeSemanticPlain, path);
    else
        ZDRLogErr("_ZDRModelPathResolveRotation unknown path %s", word);
}

static void* positionOf(HBObject* transforms)
{
    return ZDRTransformGetPositionVirtualAddress(static_cast<ZDRTransforms*>(transforms), 0);
}

static void* scaleOf(HBObject* transforms)
{
    return &ZDRTransformsGetParts(static_cast<ZDRTransforms*>(transforms))->scale;
}

void ZDRTransformsResolveModelPath(HBObject* object, ZDRModelPath path, ZDRModelInfo* result)
{
    static constexpr ZDRModelWord kWords[] = {
        {"matrix", kZDRBaseTypeMatrix4x4, ZDRMember<&ZDRTransforms::matrix>},
        {"translation", kZDRBaseTypeVector3, positionOf},
        {"position", kZDRBaseTypeVector3, positionOf},
        {"scale", kZDRBaseTypeVector3, scaleOf},
    };
    auto transforms = static_cast<ZDRTransforms*>(object);
    std::string_view word = path.word();
    // Row and column run from 1 to 4: "m42" is an element, "m05" and "m4" are not and go on to the
    // words below.
    bool isElement = word.size() == 3 && word[0] == 'm' && word[1] >= '1' && word[1] <= '4'
        && word[2] >= '1' && word[2] <= '4';
    if (path.isAtEnd() || isElement) {
        ZDRResolveValuePath(
            &transforms->matrix, kZDRBaseTypeMatrix4x4, kZDRTypeSemanticPlain, path, result);
    } else if (word == "rotation") {
        resolveRotation(transforms, path.next(), result);
    } else if (word == "pivot") {
        ZDRTransforms* pivot = ZDRTransformsSetupPivotIfNeeded(transforms);
        // The address found lies inside the pivot, not in these transforms, so the pivot has to be
        // named as its owner.
        result->owner = pivot;
        ZDRResolveValuePath(
            &pivot->matrix, kZDRBaseTypeMatrix4x4, kZDRTypeSemanticPlain, path.next(), result);
    } else if (!ZDRResolveMemberPath(kWords, transforms, path, result)) {
        path.logUnknownWord("_ZDRModelPathResolveTransform");
    }
}
