/*
 * Writes the node tree of the scene as a <visual_scene> and then the <scene> that shows it.
 * writeVisualScene chooses the nodes to start from, and NodeWriter::write calls itself for the
 * children, with transforms, instances, child nodes and extras in the order that COLLADA requires.
 * The context must be filled beforehand: it tells how a transform is to be split, which
 * controllers and meshes exist and which values have an SID. A value with an SID is written even
 * at its default, since something else in the document may point at it.
 */
#include "Host/Base/HBFormat.h"
#include "Host/Base/HBNumber.h"
#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorIO/collada/ZDRIOColladaExportContextInternal.h"
#include "ZandorRuntime/Controllers/ZDRSkinner.h"
#include "ZandorRuntime/Core/ZDRCamera.h"
#include "ZandorRuntime/Core/ZDREffectCommonProfileBindInfo.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRLight.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"

#include <algorithm>
#include <numbers>

using ZDRIOCollada::Element;
using ZDRIOCollada::Extra;

namespace {

struct NodeWriter {
    ZDRIOColladaExportContext& context;
    ZDRNode* node;
    ZDRTransforms* transforms = ZDRNodeGetTransform(node);

    void writeJointAttributes() const;
    void writeParts() const;
    void writeTransform() const;
    void writeMaterials() const;
    void writeGeometry() const;
    void writeInstances() const;
    void writeLightmap() const;
    void writeExtras() const;
    void write() const;
};

} // namespace

// The scene stands for its root, unless that has something of its own.
static bool isOnlyRoot(const ZDRIOColladaExportContext& context, ZDRNode* root)
{
    // If this holds, the root gets no <node> and its children stand directly in the scene. An SID
    // on one of these values forbids that even at its default, because its target would be
    // missing.
    return ZDRTransformsIsIdentity(root->transforms)
        && !context.transformModes.contains(root->transforms.get()) && !root->geometry
        && !ZDRNodeGetCamera(root) && !ZDRNodeGetLight(root) && !root->hidden && root->opacity == 1
        && !context.sids.contains(&root->hidden) && !context.sids.contains(&root->opacity);
}

// Transforms

// A turn about an axis, or about its usual one where it has none.
static void writeRotation(
    ZDRIOColladaExportContext& context, const ZDRVector3& axis, double angle, const void* address)
{
    static constexpr double kDegrees = 180 / std::numbers::pi;
    Element rotation(context.text, "rotate");
    context.writeSIDAttribute(address);
    // A zero axis becomes (0, 0, 1), so a node without a turn gets 0 0 1 0. Angles come in
    // radians: pi / 2 is written as 90.
    bool hasAxis = !ZDRVector3IsZero(axis);
    for (double number : {axis.x, axis.y, hasAxis ? axis.z : 1, angle * kDegrees})
        context.text.number(number);
}

static void writeVector(ZDRIOColladaExportContext& context, const char* name,
    const ZDRVector3& vector, const void* address)
{
    Element element(context.text, name);
    context.writeSIDAttribute(address);
    for (double number : {vector.x, vector.y, vector.z})
        context.text.number(number);
}

void NodeWriter::writeParts() const
{
    // COLLADA multiplies transforms in the order of the document, so translate, rotate, scale
    // means that a point is scaled first and moved last. Another order would give another result.
    ZDRVector3 position;
    ZDRTransformsGetPosition(transforms, &position);
    const void* place = ZDRTransformGetPositionVirtualAddress(transforms, 0);
    if (!ZDRVector3IsZero(position) || context.sids.contains(place))
        writeVector(context, "translate", position, place);
    ZDRTransforms::Parts* parts = ZDRTransformsGetParts(transforms);
    if (context.rotationModes.get(transforms) == ZDRIOColladaExportContext::kEuler) {
        auto angles = ZDRTransformsGetEulerRotation(transforms);
        // The turn about X comes last in the text and so acts first. Each angle has its own
        // address and can have its own SID; all three are written even at zero.
        writeRotation(context, {0, 0, 1}, angles.z, &parts->euler.z);
        writeRotation(context, {0, 1, 0}, angles.y, &parts->euler.y);
        writeRotation(context, {1, 0, 0}, angles.x, &parts->euler.x);
    } else {
        auto rotation = ZDRTransformsGetAxisAngleRotation(transforms);
        if (auto axis = context.rotationAxes.find(transforms)) {
            // The angle has to be meant about the fixed axis. A turn of 30 degrees about (0, 0,
            // -1), with (0, 0, 1) as the fixed axis, has a negative dot product and becomes -30.
            // Subtracting from 0 instead of negating keeps a zero angle from becoming -0.
            bool isOpposite =
                ZDRVector3Dot({rotation.x, rotation.y, rotation.z}, {axis->x, axis->y, axis->z})
                < 0;
            rotation = {axis->x, axis->y, axis->z, isOpposite ? 0 - rotation.w : rotation.w};
        }
        writeRotation(context, {rotation.x, rotation.y, rotation.z}, rotation.w, &parts->axisAngle);
    }
    auto scale = ZDRTransformsGetScale(transforms);
    if (scale != ZDRVector3{1, 1, 1} || context.sids.contains(static_cast<void*>(&parts->scale)))
        writeVector(context, "scale", scale, &parts->scale);
}

void NodeWriter::writeTransform() const
{
    auto mode = context.transformModes.get(transforms);
    if (mode == ZDRIOColladaExportContext::kParts)
        return writeParts();
    const ZDRMatrix4x4& matrix = ZDRTransformsGetTransformMatrix(transforms);
    // An identity matrix changes nothing, but it is dropped only in kAny. In the remaining modes
    // it is written all the same, which gives its SID an element to stand on.
    if (mode == ZDRIOColladaExportContext::kAny && ZDRMatrix4x4IsIdentity(matrix))
        return;
    Element element(context.text, "matrix");
    context.writeSIDAttribute(&transforms->matrix);
    context.writeMatrix(matrix);
}

// Instances

// Materials repeat when there are fewer than elements.
void NodeWriter::writeMaterials() const
{
    ZDRGeometry* geometry = node->geometry;
    int64_t count = geometry ? ZDRGeometryGetMaterialsAndBindInfoCount(geometry) : 0;
    ZDRMesh* mesh = geometry ? ZDRGeometryGetMesh(geometry) : nullptr;
    if (!count || !mesh || !mesh->elements->count())
        return;
    auto& text = context.text;
    Element binding(text, {"bind_material", "technique_common"});
    for (int64_t i = 0; i < mesh->elements->count(); i++) {
        auto element = mesh->elements->at<ZDRMeshElement>(i);
        ZDRMaterial* material = ZDRGeometryGetMaterialAtIndex(geometry, i);
        auto profile = ZDRMaterialGetCommonProfile(material);
        // `count` can't be zero here, so the remainder is defined: with 2 materials, element 3
        // takes the bind info at index 1.
        auto bindInfo = ZDRGeometryGetBindInfoAtIndex(geometry, i % count);
        Element instance(text, "instance_material");
        text.attribute("symbol", context.copyIDForEntity(element));
        text.attribute("target", "#" + context.copyIDForEntity(material));
        for (int32_t property = 0; profile && property < kZDREffectSlotCount; property++) {
            if (!ZDREffectCommonProfileGetImage(profile, property))
                continue;
            // The profile decides first, then the bind info of the geometry, then 0. A set that is
            // still negative is raised to 0 below. The result refers to the `set` numbers from
            // writeMeshInputs.
            int64_t set = ZDREffectCommonProfileGetUVSet(profile, property);
            if (set < 0)
                set =
                    bindInfo ? ZDREffectCommonProfileBindInfoGetPropertyUV(bindInfo, property) : 0;
            Element input(text, "bind_vertex_input");
            text.attribute("semantic", HBFormat("CHANNEL%d", property));
            text.attribute("input_semantic", "TEXCOORD");
            text.attribute("input_set", std::max<int64_t>(set, 0));
        }
    }
}

void NodeWriter::writeGeometry() const
{
    auto controller = context.controllers.find(node);
    ZDRMesh* mesh = node->geometry ? ZDRGeometryGetMesh(node->geometry) : nullptr;
    // An instance of a mesh that writeMeshes left out would point at nothing. A controller brings
    // its own identifier, so it passes without this check.
    if (!controller && (!mesh || !context.written.contains(mesh)))
        return;
    Element instance(context.text, controller ? "instance_controller" : "instance_geometry");
    context.text.attribute(
        "url", "#" + (controller ? controller->identifier : context.copyID(mesh)));
    const HBString* name = node->geometry ? ZDRGeometryGetName(node->geometry) : nullptr;
    auto text = ZDRIOCollada::createXSNameStringFromString(name ? name->text() : "", false);
    if (!text.empty())
        context.text.attribute("name", text);
    auto skeleton = controller && controller->hasJoints
        ? ZDRSkinnerGetSkeleton(ZDRNodeGetSkinner(node))
        : nullptr;
    if (skeleton) {
        // This has to agree with writeVisualScene: a root that is left out there has no element in
        // the document, so the skeleton points at the ID of the scene instead.
        bool isScene =
            skeleton == ZDRSceneGetRootNode(context.scene) && isOnlyRoot(context, skeleton);
        Element element(context.text, "skeleton");
        context.text.write("#"
            + context.copyIDForEntity(isScene ? static_cast<ZDREntity*>(context.scene) : skeleton));
    }
    // COLLADA wants <bind_material> after the skeleton, so this has to stay last.
    writeMaterials();
}

void NodeWriter::writeInstances() const
{
    if (ZDRCamera* camera = ZDRNodeGetCamera(node))
        context.writeNodeAttribute("instance_camera", context.copyIDForEntity(camera));
    writeGeometry();
    if (ZDRLight* light = ZDRNodeGetLight(node))
        context.writeNodeAttribute("instance_light", context.copyIDForEntity(light));
}

// Extras

void NodeWriter::writeLightmap() const
{
    const HBDictionary* info = ZDRNodeGetLightmapInfo(node);
    if (!info)
        return;
    auto image = info->get<ZDRImage>("image"_hb);
    HBURL* url = image ? ZDRImageGetURL(image) : nullptr;
    auto path = url ? url->copyFileSystemPath() : nullptr;
    if (!path) {
        ZDRIOLogWarn("invalid light map info - not exported");
        return;
    }
    int32_t set = 0;
    HBNumberGet(info->get("uv_set"_hb), &set);
    Extra extra(context.text);
    Element properties(context.text, "user_properties");
    // createLightmapInfo in ZDRIOColladaNodes.cpp looks for the same two keys, so they have to
    // change together. It reads by lines, and a path with a line break would be cut there.
    context.text.write(HBFormat("lightmap_path=%@\nuv_set=%d", path, set));
}

void NodeWriter::writeExtras() const
{
    writeLightmap();
    auto isDriven = [&](const void* address) { return context.sids.contains(address); };
    bool hidesOrShows = node->hidden || isDriven(&node->hidden);
    bool hasOpacity = node->opacity != 1 || isDriven(&node->opacity);
    int64_t priority = ZDRNodeGetRenderingPriority(node);
    if (!hidesOrShows && !hasOpacity && !priority)
        return;
    Extra extra(context.text);
    if (hidesOrShows) {
        Element visibility(context.text, "visibility");
        context.writeSIDAttribute(&node->hidden);
        context.text.number(int(!node->hidden));
    }
    if (hasOpacity)
        context.writeValue("opacity", node->opacity);
    if (priority)
        context.writeValue("renderingOrder", priority);
}

// Nodes

void NodeWriter::writeJointAttributes() const
{
    // These are attributes, so this has to be called while the <node> has no content yet.
    context.writeSIDAttribute(node);
    if (ZDRNodeIsJoint(node))
        context.text.attribute("type", "JOINT");
}

void NodeWriter::write() const
{
    // This returns before the children are visited, so the whole tree below a gizmo is left out.
    if (ZDRNodeIsGizmo(node))
        return;
    Element element(context.text, "node");
    context.writeEntryIDAndNameAttributes(node);
    // With a pivot there are two nodes, and the SID and joint type go on the inner one, which
    // holds the contents.
    bool hasInnerNode = context.hasInnerNode(node);
    if (!hasInnerNode)
        writeJointAttributes();
    writeTransform();
    // Declared out here so that the inner node stays open to the end of the function: instances,
    // children and extras land in it. It is destroyed before `element` and so closes first, as the
    // nesting needs.
    std::optional<Element> inner;
    if (hasInnerNode) {
        inner.emplace(context.text, "node");
        context.text.attribute("id", context.copyIDOfInnerNode(node));
        context.text.attribute("name", "pivot");
        writeJointAttributes();
        // The contents undergo the inverse of the pivot first and the transform of the outer node
        // after it. With a pivot moved by (0, 2, 0), a point at (0, 2, 0) comes to the origin
        // before the node turns or scales it.
        ZDRMatrix4x4 inverse = kZDRMatrix4x4Identity;
        ZDRMatrix4x4Invert(*ZDRTransformsGetPivotMatrix(transforms), &inverse);
        Element matrix(context.text, "matrix");
        context.writeMatrix(inverse);
    }
    writeInstances();
    ZDRNodeApplyChildren(node, [&](ZDRNode* child) { NodeWriter{context, child}.write(); });
    writeExtras();
}

// The joints of a character may stand outside of the scene. They are written with the nodes that
// place them.
static std::vector<ZDRNode*> findRootsOutside(ZDRNode* root)
{
    std::vector<ZDRNode*> roots;
    ZDRNodeApplyHierarchy(root, [&](ZDRNode* node) {
        ZDRSkinner* skinner = ZDRNodeGetSkinner(node);
        auto joints = skinner ? ZDRSkinnerGetJoints(skinner) : nullptr;
        // Climbs from each joint to the top of its tree. If a hip has no parent and holds a knee,
        // both lead to the hip, which is listed once; a joint inside the scene leads to `root` and
        // is passed over.
        for (ZDRNode* joint : HBEach<ZDRNode>(joints)) {
            while (joint->parent)
                joint = joint->parent;
            if (joint != root && std::ranges::find(roots, joint) == roots.end())
                roots.push_back(joint);
        }
        return kZDRNodeWalkOn;
    });
    return roots;
}

void ZDRIOCollada::writeVisualScene(ZDRIOColladaExportContext& context)
{
    auto identifier = context.copyIDForEntity(context.scene);
    {
        Element scene(context.text, {"library_visual_scenes", "visual_scene"});
        context.text.attribute("id", identifier);
        if (ZDRNode* root = ZDRSceneGetRootNode(context.scene)) {
            if (isOnlyRoot(context, root))
                ZDRNodeApplyChildren(root, [&](ZDRNode* child) {
                    NodeWriter{context, child}.write();
                });
            else
                NodeWriter{context, root}.write();
            for (ZDRNode* other : findRootsOutside(root))
                NodeWriter{context, other}.write();
        }
        // Where readers look for them.
        auto write = [&](const char* profile, std::initializer_list<const char*> names,
                         std::initializer_list<double> numbers) {
            // Names and numbers are paired by position, so both lists need the same length.
            Element extra(context.text, {"extra", "technique"});
            context.text.attribute("profile", profile);
            for (size_t i = 0; i < names.size(); i++)
                context.writeValue(names.begin()[i], numbers.begin()[i]);
        };
        write("FCOLLADA", {"start_time", "end_time"},
            {ZDRSceneGetStartTime(context.scene), ZDRSceneGetEndTime(context.scene)});
        write("MAX3D", {"frame_rate"}, {ZDRSceneGetFrameRate(context.scene)});
    }
    // The block above has ended and closed the library; <scene> must stand beside it, not in it.
    Element scene(context.text, "scene");
    context.writeNodeAttribute("instance_visual_scene", identifier);
}
