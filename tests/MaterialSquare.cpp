/*
 * Draws a square with one material and returns the pixel in its middle. The setters fill the
 * material's profile and the list of light nodes, and the first draw() turns these and the public
 * fields into a mesh, a scene and a renderer. Later draws keep all three, so lights, normals,
 * tangent and coordinates must be set before the first one. Background and time are taken anew at
 * each draw.
 */
#include "MaterialSquare.h"

#include "PictureFiles.h"
#include "ZandorRuntime/Core/MeshFixtures.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Engine/ZDRRendererElementState.h"

HBRef<ZDRImage> makePixel(const Pixel& color)
{
    auto file = encodePicture("png", 1, 1, 4, std::vector<uint8_t>(color.begin(), color.end()));
    return ZDRImageCreateWithData(HBDataCreate(file.data(), int64_t(file.size())).get());
}

// Turned so that it looks from there to the origin.
static void lookFrom(ZDRNode* node, const ZDRVector3& z)
{
    // The x axis stays fixed and y is z cross x: a place of (0, 0, 1) gives y = (0, 1, 0), so no
    // turn at all. A place along x would leave y zero.
    ZDRVector3 x{1, 0, 0}, y;
    ZDRVector3CrossProduct(z, x, &y);
    ZDRMatrix4x4 matrix;
    // The rows are the axes, then the position. The node looks along its own -z, hence from z to
    // the origin.
    ZDRMatrix4x4Make(
        &matrix, x.x, x.y, x.z, 0, y.x, y.y, y.z, 0, z.x, z.y, z.z, 0, z.x, z.y, z.z, 1);
    ZDRTransformsSetTransformMatrix(ZDRNodeGetTransform(node), matrix);
}

ZDRLight* MaterialSquare::addLight(ZDRLightType type, const ZDRVector3& place)
{
    HBRef<ZDRNode>& light = lights.emplace_back(makeLight(type));
    if (type == kZDRLightTypeDirectional)
        lookFrom(light, place);
    else
        moveTo(light, place);
    return ZDRNodeGetLight(light);
}

void MaterialSquare::setColor(ZDREffectProperty property, const ZDRColor4& color)
{
    ZDREffectCommonProfileSetColor(profile, property, &color);
}

void MaterialSquare::setPixel(ZDREffectProperty property, const Pixel& pixel)
{
    ZDREffectCommonProfileSetImage(profile, property, makePixel(pixel).get());
}

HBRef<ZDRMesh> MaterialSquare::makeMesh() const
{
    std::vector<float> normals, tangents;
    for (int i = 0; i < 4; i++) {
        for (double number : {normal.x, normal.y, normal.z})
            normals.push_back(float(number));
        for (double number : {tangent.x, tangent.y, tangent.z, tangent.w})
            tangents.push_back(float(number));
    }
    // The :: is needed, as the member of the same name hides the function. Both triangles run
    // counterclockwise and share the diagonal from corner 0 to corner 2.
    auto mesh = ::makeMesh(
        {makeSource(kZDRMeshSemanticVertex, 3, {-3, -3, -5, 3, -3, -5, 3, 3, -5, -3, 3, -5}),
            makeSource(kZDRMeshSemanticTexTangent, 4, tangents)},
        {makeElement(kZDRMeshElementTriangles, {0, 1, 2, 0, 2, 3})});
    if (hasNormals)
        ZDRMeshAddSource(mesh, makeSource(kZDRMeshSemanticNormal, 3, normals).get());
    if (!coordinates.empty())
        ZDRMeshAddSource(mesh, makeSource(kZDRMeshSemanticTexcoord, 2, coordinates).get());
    return mesh;
}

Pixel MaterialSquare::draw(const ZDRColor4& background)
{
    if (!renderer) {
        ZDRGeometrySetMesh(geometry, makeMesh().get());
        ZDRGeometryAppendMaterial(geometry, material);
        ZDRNodeSetGeometry(node, geometry);
        auto scene = makeScene({node});
        // makeScene() adds its camera before the given nodes, so the first child is the camera. It
        // moves from (0, 0, 4) to the origin.
        moveTo(ZDRSceneGetRootNode(scene)->firstChild, {0, 0, 0});
        for (const HBRef<ZDRNode>& light : lights)
            ZDRNodeAddChildNode(ZDRSceneGetRootNode(scene), light);
        renderer = std::make_unique<SceneRenderer>(glProfile, scene);
        // An odd size has a true middle: pixel 32 has 32 others on either side.
        renderer->width = renderer->height = 65;
    }
    renderer->background = background;
    renderer->context->systemTime = ZDRRendererElementStateGetFirstTime(0) + time;
    renderer->frame();
    return renderer->at(32, 32);
}
