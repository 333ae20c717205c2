/*
 * Turns a word of a model path into the address and type of a value in a camera, so that it can be
 * read or written without a getter or setter. The words of the entity are tried first, then the
 * table here.
 */
#include "ZandorRuntime/Core/ZDRCameraInternal.h"
#include "ZandorRuntime/Core/ZDREntityModelPath.h"

// The member is a template argument because the table holds plain functions, which can't carry it
// along.
template <auto member> static void* projection(HBObject* camera)
{
    return &(static_cast<ZDRCamera*>(camera)->projectionInfos.*member);
}

void ZDRCameraResolveModelPath(HBObject* object, ZDRModelPath path, ZDRModelInfo* result)
{
    static constexpr ZDRModelWord kWords[] = {
        {"zNear", kZDRBaseTypeDouble, projection<&ZDRProjectionInfos::zNear>},
        {"zFar", kZDRBaseTypeDouble, projection<&ZDRProjectionInfos::zFar>},
        {"orthographicScale", kZDRBaseTypeDouble,
            projection<&ZDRProjectionInfos::orthographicScale>},
        {"xFov", kZDRBaseTypeDouble, projection<&ZDRProjectionInfos::xFov>},
        {"yFov", kZDRBaseTypeDouble, projection<&ZDRProjectionInfos::yFov>},
        {"projectionTransform", kZDRBaseTypeMatrix4x4, projection<&ZDRProjectionInfos::matrix>},
        {"focalDistance", kZDRBaseTypeFloat, ZDRMember<&ZDRCamera::focalDistance>},
        {"focalSize", kZDRBaseTypeFloat, ZDRMember<&ZDRCamera::focalSize>},
        {"aperture", kZDRBaseTypeFloat, ZDRMember<&ZDRCamera::aperture>},
        {"focalBlurRadius", kZDRBaseTypeFloat, ZDRMember<&ZDRCamera::focalBlurRadius>},
    };
    auto camera = static_cast<ZDRCamera*>(object);
    // A path that ends at the camera leaves the result as it was. A word that neither the entity
    // nor the table has is logged.
    if (!path.isAtEnd() && !ZDRResolveEntityPath(camera, path, result)
        && !ZDRResolveMemberPath(kWords, camera, path, result))
        path.logUnknownWord("_ZDRModelPathResolveCamera");
}
