/*
 * Makes small scenes for tests, writes them to disk, loads them back and looks at what came out.
 * Both ways of loading end in load, which gathers the reports of a scene source in one Load, and
 * save holds the scene's lock while it writes. Scenes are built from nodes that are known by their
 * names, and the lookups after a load go by those names too. A test that needs movement calls
 * animate on a node and then asks xAt for its place at a chosen time.
 */
#pragma once

#include "TemporaryFolder.h"

#include "Host/Base/HBFile.h"
#include "Host/Base/HBNumber.h"
#include "ZandorIO/ZDRLibrary.h"
#include "ZandorIO/ZDRSceneArchive.h"
#include "ZandorRuntime/Animation/ZDRAnimationChannel.h"
#include "ZandorRuntime/Animation/ZDRAnimationManager.h"
#include "ZandorRuntime/Animation/ZDRKeyframeController.h"
#include "ZandorRuntime/Animation/ZDRKeyframedAnimation.h"
#include "ZandorRuntime/Core/MeshFixtures.h"
#include "ZandorRuntime/Core/ZDRCamera.h"
#include "ZandorRuntime/Core/ZDREffectCommonProfile.h"
#include "ZandorRuntime/Core/ZDREffectSlot.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRLight.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Model/ZDRModelValueStorage.h"

// What a load has told.
struct LoadReport {
    float progress;
    int64_t status;
    int64_t code; // of the error, 0 without one
    bool operator==(const LoadReport&) const = default;
};

struct Load {
    HBRef<ZDRSceneSource> source;
    HBRef<ZDRScene> scene;
    std::vector<LoadReport> reports;
    std::string error; // the last one's recovery suggestion, else its description
};

// The callback asks for an end as soon as the progress is stopAt or more. With the default of 2, a
// progress that goes no further than 1 never asks for it, while 0 asks at the first report.
inline Load load(HBRef<ZDRSceneSource> source, HBDictionary* options = nullptr, float stopAt = 2)
{
    Load result{source, nullptr, {}, {}};
    result.scene = ZDRSceneSourceCreateSceneAtIndex(source, 0, options,
        [&](float progress, ZDRSceneSourceStatus status, HBError* error, bool* stop) {
            result.reports.push_back({progress, status, error ? error->code : 0});
            if (error) {
                auto reason = error->userInfo->get<HBString>(kHBErrorRecoverySuggestionKey);
                result.error = reason ? reason->text() : "";
            }
            *stop = progress >= stopAt;
        });
    return result;
}

inline HBRef<HBURL> urlOf(const std::string& path)
{
    return HBURLCreateWithFileSystemPath(path, false);
}

inline Load loadFile(const std::string& path, HBDictionary* options = nullptr, float stopAt = 2)
{
    return load(ZDRSceneSourceCreateWithURL(urlOf(path).get()), options, stopAt);
}

inline bool save(ZDRScene* scene, const std::string& path, HBDictionary* options = nullptr)
{
    // The lock lives until the function returns, so it covers the whole write.
    ZDREntityLockScene lock(scene);
    return ZDRIOWriteSceneToURL(urlOf(path).get(), scene, options, nullptr);
}

inline HBRef<ZDRNode> makeNode(ZDRNode* parent, const char* name, double x = 0)
{
    auto node = ZDRNodeCreate();
    ZDRNodeSetName(node, HBStringCreate(name).get());
    ZDRTransformsSetPosition(ZDRNodeGetTransform(node), {x, 0, 0});
    // Without a parent the node stays loose, which is how a root is made.
    if (parent)
        ZDRNodeAddChildNode(parent, node);
    return node;
}

// "root(a(b) c)": every node by its name.
inline std::string describeTree(ZDRNode* node)
{
    HBString* name = ZDRNodeGetName(node);
    std::string text(name ? name->text() : "?");
    if (!ZDRNodeHasChildren(node))
        return text;
    text += "(";
    // Each child leaves a space behind it, and the last of these becomes the closing parenthesis:
    // "root(a(b) c " turns into "root(a(b) c)". A node without children has returned before, so
    // there is always such a space to overwrite.
    ZDRNodeApplyChildren(node, [&](ZDRNode* child) { text += describeTree(child) + " "; });
    text.back() = ')';
    return text;
}

inline ZDRNode* findNode(ZDRScene* scene, const char* name)
{
    return ZDRNodeGetNodeWithName(ZDRSceneGetRootNode(scene), HBStringCreate(name).get());
}

inline ZDREffectSlot* diffuseOf(ZDRMaterial* material)
{
    return ZDREffectCommonProfileGetEffectSlot(ZDRMaterialGetCommonProfile(material), 2, true);
}

inline HBRef<ZDRGeometry> makeGeometry()
{
    auto geometry = ZDRGeometryCreate();
    ZDRGeometrySetMesh(geometry, makeQuad().get());
    auto material = ZDRMaterialCreate();
    ZDRColor4 color{1, 0.5f, 0.25f, 1};
    ZDREffectSlotSetColor(diffuseOf(material), &color);
    ZDRGeometryAppendMaterial(geometry, material);
    return geometry;
}

// root: a (hidden, with b), "é" and c, which share a geometry; a camera, a light, and a gizmo.
inline HBRef<ZDRScene> makeFullScene()
{
    auto scene = ZDRSceneCreate();
    auto root = makeNode(nullptr, "root");
    auto a = makeNode(root, "a", 1);
    makeNode(a, "b", 2);
    ZDRNodeSetHidden(a, true);
    auto geometry = makeGeometry();
    ZDRNodeSetGeometry(makeNode(root, "\u00e9", 3).get(), geometry);
    // This node and the one before it get the very same geometry object, so a test can see whether
    // sharing outlives a save.
    auto c = makeNode(root, "c");
    ZDRNodeSetGeometry(c, geometry);
    ZDRNodeSetAlpha(c, 0.5f);
    ZDRNodeSetRenderingPriority(c, 2);
    auto gizmo = makeNode(root, "gizmo");
    ZDRNodeSetIsGizmo(gizmo, true);
    makeNode(gizmo, "below the gizmo");

    auto camera = ZDRCameraCreate();
    ZDRProjectionInfosSetYFov(&camera->projectionInfos, 50);
    ZDRNodeSetCamera(makeNode(root, "camera").get(), camera);
    auto light = ZDRLightCreate();
    ZDRLightSetType(light, kZDRLightTypeSpot);
    ZDRNodeSetLight(makeNode(root, "light").get(), light);
    ZDRSceneSetRootNode(scene, root);
    return scene;
}

// The component of the position goes 0, 10, 0 in a second of the scene's time.
inline void animate(ZDRNode* node, HBString* path = "position.x"_hb)
{
    auto controller =
        ZDRKeyframeControllerCreateWithCapacity(3, kZDRBaseTypeDouble, false, false, false, false);
    double values[] = {0, 10, 0};
    // The keys stand at 0, 0.5 and 1, which fills the duration of 1 set below. Between them the
    // value is linear, so 0.25 gives 5. The repeat count of 2.5 ends the movement at 2.5 seconds,
    // in the middle of the third run, where the value is 10 and not 0.
    for (int i = 0; i < 3; i++)
        ZDRKeyframeControllerSetKeyframeAtIndex(controller, i, &values[i],
            kZDRKeyframeInterpolationLinear, nullptr, nullptr, nullptr, i * 0.5, 0, 0, 0);
    auto animation = ZDRKeyframedAnimationCreate();
    ZDRKeyframedAnimationSetController(animation, controller);
    ZDRAnimationSetDuration(animation, 1);
    ZDRAnimationSetRepeatCount(animation, 2.5f);
    ZDRAnimationSetIsSceneTimeBased(animation, true);
    auto channel = ZDRCreateAnimationChannelWithObjectAndPath(node, path);
    // A fatal assertion needs a function that returns void. It leaves only this function, so the
    // calling test goes on, but without an animation.
    ASSERT_TRUE(channel);
    ZDRAnimationChannelSetAnimation(channel, animation);
    ZDREntityAddAnimationForKey(node, animation, channel, "move"_hb);
}

inline double xAt(ZDRScene* scene, const char* name, double sceneTime)
{
    ZDRModelValueStoragePrepareNextFrame(ZDRSceneGetModelValueStorage(scene));
    // The scene's time goes in apart from the 0 before it; what animate adds follows the scene's
    // time because it is marked so. The x is then read from the node's matrix, where element 12 is
    // the x of the translation, so the name must belong to a node of the scene.
    ZDRAnimationManagerApply(ZDRSceneGetAnimationManager(scene), 0, sceneTime);
    return findNode(scene, name)->transforms->matrix.m[12];
}
