#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorIO/collada/ZDRIOColladaExportContextInternal.h"
#include "ZandorRuntime/Controllers/ZDRMorph.h"
#include "ZandorRuntime/Controllers/ZDRMorpher.h"
#include "ZandorRuntime/Controllers/ZDRSkin.h"
#include "ZandorRuntime/Controllers/ZDRSkinner.h"
#include "ZandorRuntime/Core/ZDRGenericSource.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

using ZDRIOCollada::Element;
using ZDRIOCollada::writeInput;
using ZDRIOCollada::writeWords;

namespace {

// What bends nodes. Those that are bent in the same way share a controller.
struct ControllerWriter {
    ZDRIOColladaExportContext& context;
    std::optional<Element> library{};                  // the schema wants a controller in it
    HBTable<std::string, std::string> known{};         // identifiers, by what they are made of
    HBTable<ZDRSkin*, HBRef<HBArray>> jointsOfSkins{}; // those of the first node

    ZDRMesh* writtenMesh(ZDRGeometry* geometry) const;
    std::string begin(ZDREntity* object); // an element with a new identifier

    // Answer the identifier, or an empty one after an error.
    std::string writeMorph(ZDRMorph* morph, ZDRMesh* base);
    std::string writeSkin(ZDRSkin* skin, HBArray* joints, ZDRMesh* base, const std::string& source);
    void writeSkinSources(
        ZDRSkin* skin, const std::vector<std::string>& joints, const std::string& identifier);
    void writeVertexWeights(ZDRSkin* skin, ZDRMesh* base, const std::string& identifier);
    std::vector<std::string> nameJoints(ZDRSkin* skin, HBArray* joints);
    void writeNode(ZDRNode* node);
};

} // namespace

ZDRMesh* ControllerWriter::writtenMesh(ZDRGeometry* geometry) const
{
    ZDRMesh* mesh = geometry ? ZDRGeometryGetMesh(geometry) : nullptr;
    return mesh && context.written.contains(mesh) ? mesh : nullptr;
}

static int64_t countVertices(const ZDRMesh* mesh)
{
    return ZDRMeshSourceGetCount(ZDRMeshGetVertices(mesh));
}

// Animations move the first one that is made of an object.
std::string ControllerWriter::begin(ZDREntity* object)
{
    if (!library)
        library.emplace(context.text, "library_controllers");
    context.text.open("controller");
    if (!context.written.contains(object)) {
        context.written.set(object);
        context.writeEntryIDAndNameAttributes(object);
        return context.copyIDForEntity(object);
    }
    auto identifier = context.takeFreeID(context.copyIDForEntity(object));
    context.text.attribute("id", identifier);
    return identifier;
}

// Morphs

std::string ControllerWriter::writeMorph(ZDRMorph* morph, ZDRMesh* base)
{
    ZDRGenericSource* weights = ZDRMorphGetWeightsSource(morph);
    std::vector<std::string> targets;
    for (ZDRGeometry* target : HBEach<ZDRGeometry>(morph->targets)) {
        ZDRMesh* mesh = writtenMesh(target);
        if (mesh && base && countVertices(mesh) != countVertices(base)) {
            context.ZDRIOError("can't write a morph whose shapes have other numbers of vertices");
            return "";
        }
        if (mesh)
            targets.push_back(context.copyID(mesh));
    }
    if (!base || !weights || targets.empty()
        || int64_t(targets.size()) != morph->targets->count()) {
        ZDRLogWarn("failed to find source of morph");
        return "";
    }
    auto& controller = known[context.copyIDForEntity(morph) + " " + context.copyID(base)];
    if (!controller.empty())
        return controller;
    bool isFirst = !context.written.contains(morph);
    auto identifier = controller = begin(morph);
    auto weightsID = isFirst ? context.copyIDForEntity(weights) : identifier + "-weights";
    {
        Element element(context.text, "morph");
        context.text.attribute("source", "#" + context.copyID(base));
        context.text.attribute("method", morph->calculationMode ? "RELATIVE" : "NORMALIZED");
        auto targetsID = identifier + "-targets";
        writeWords(context, targetsID, "IDREF_array", targets, "MORPH_TARGET", "IDREF");
        std::vector<double> numbers;
        for (int64_t i = 0; i < morph->targets->count(); i++)
            numbers.push_back(double(ZDRMorphGetWeightAtIndex(morph, i)));
        static constexpr const char* kNames[] = {"A"};
        ZDRIOCollada::writeSource(context, weightsID, kNames, "float", numbers);
        Element inputs(context.text, "targets");
        writeInput(context, "MORPH_TARGET", targetsID);
        writeInput(context, "MORPH_WEIGHT", weightsID);
    }
    context.text.close();
    return identifier;
}

// Skins

// The joints of a copied character have the names of the first one's, so that one controller is
// enough for both.
std::vector<std::string> ControllerWriter::nameJoints(ZDRSkin* skin, HBArray* joints)
{
    auto& first = jointsOfSkins[skin];
    if (!first)
        first = joints;
    std::vector<std::string> names;
    for (int64_t i = 0; i < joints->count(); i++) {
        HBObject *joint = joints->at(i), *model = first->at(i);
        auto name = context.copySIDForAddress(model, model);
        if (!context.sids.contains(static_cast<const void*>(joint)))
            context.sids.set(static_cast<const void*>(joint), {name});
        names.push_back(context.copySIDForAddress(joint, joint));
    }
    return names;
}

void ControllerWriter::writeSkinSources(
    ZDRSkin* skin, const std::vector<std::string>& joints, const std::string& identifier)
{
    writeWords(context, identifier + "-joints", "Name_array", joints, "JOINT", "name");
    auto& text = context.text;
    auto writeNumbers = [&](const std::string& source, int64_t stride, int64_t count,
                            const char* name, const char* type, auto&& write) {
        Element element(text, "source");
        text.attribute("id", source);
        {
            Element array(text, "float_array");
            text.attribute("id", source + "-array");
            text.attribute("count", stride * count);
            write();
        }
        const char* const names[] = {name};
        ZDRIOCollada::writeAccessor(context, source + "-array", count, stride, names, type);
    };
    writeNumbers(
        identifier + "-matrices", 16, ZDRSkinGetJointsCount(skin), "TRANSFORM", "float4x4", [&] {
            for (const auto& matrix : skin->inverseBindMatrices)
                context.writeMatrix(matrix);
        });
    writeNumbers(identifier + "-weights", 1, ZDRSkinGetWeightsCount(skin), "WEIGHT", "float", [&] {
        for (float weight : skin->weights)
            text.number(weight);
    });
}

void ControllerWriter::writeVertexWeights(
    ZDRSkin* skin, ZDRMesh* base, const std::string& identifier)
{
    auto& text = context.text;
    auto count = size_t(countVertices(base));
    Element weights(text, "vertex_weights");
    text.attribute("count", int64_t(count));
    writeInput(context, "JOINT", identifier + "-joints", 0);
    writeInput(context, "WEIGHT", identifier + "-weights", 1);
    {
        Element counts(text, "vcount");
        for (size_t i = 0; i < count; i++)
            text.number(skin->starts[i + 1] - skin->starts[i]);
    }
    Element values(text, "v");
    for (int64_t i = skin->starts[0]; i < skin->starts[count]; i++) {
        text.number(int(skin->joints[size_t(i)]));
        text.number(i);
    }
}

std::string ControllerWriter::writeSkin(
    ZDRSkin* skin, HBArray* joints, ZDRMesh* base, const std::string& source)
{
    if (!base || !ZDRSkinFitsMesh(skin, base) || joints->count() != ZDRSkinGetJointsCount(skin)) {
        context.ZDRIOError("can't write a skin without the geometry and the joints that it needs");
        return "";
    }
    auto names = nameJoints(skin, joints);
    auto parts = context.copyIDForEntity(skin) + " " + source;
    for (const auto& name : names)
        parts += " " + name;
    auto& controller = known[parts];
    if (!controller.empty())
        return controller;
    auto identifier = controller = begin(skin);
    {
        Element element(context.text, "skin");
        context.text.attribute("source", "#" + source);
        {
            Element shape(context.text, "bind_shape_matrix");
            context.writeMatrix(*ZDRSkinGetDefaultShapeMatrix(skin));
        }
        writeSkinSources(skin, names, identifier);
        {
            Element inputs(context.text, "joints");
            writeInput(context, "JOINT", identifier + "-joints");
            writeInput(context, "INV_BIND_MATRIX", identifier + "-matrices");
        }
        writeVertexWeights(skin, base, identifier);
    }
    context.text.close();
    return identifier;
}

// Nodes

void ControllerWriter::writeNode(ZDRNode* node)
{
    ZDRSkinner* skinner = ZDRNodeGetSkinner(node);
    ZDRMorpher* morpher = ZDRNodeGetMorpher(node);
    ZDRSkin* skin = skinner ? skinner->skin.get() : nullptr;
    ZDRMorph* morph = morpher ? morpher->morph.get() : nullptr;
    ZDRMesh* base = writtenMesh(skin ? ZDRSkinGetBaseGeometry(skin) : node->geometry.get());
    std::string shape = morph ? writeMorph(morph, base) : "", bent;
    auto joints = skin ? ZDRSkinnerGetJoints(skinner) : nullptr;
    if (joints)
        bent = writeSkin(skin, joints, base, shape.empty() && base ? context.copyID(base) : shape);
    if (!shape.empty() || !bent.empty())
        context.controllers.set(node, {bent.empty() ? shape : bent, !bent.empty()});
}

void ZDRIOCollada::writeControllers(ZDRIOColladaExportContext& context)
{
    ControllerWriter writer{context};
    ZDRNodeApplyHierarchy(ZDRSceneGetRootNode(context.scene), [&](ZDRNode* node) {
        if (ZDRNodeIsGizmo(node))
            return kZDRNodeWalkSkipChildren;
        if (ZDRNodeGetSkinner(node) || ZDRNodeGetMorpher(node))
            writer.writeNode(node);
        return kZDRNodeWalkOn;
    });
}
