#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorIO/ZDRLibrary.h"
#include "ZandorIO/ZDRSceneSourceOptions.h"
#include "ZandorIO/collada/ZDRIOColladaImportInternal.h"
#include "ZandorIO/conditioners/ConditionerBaseInternal.h"
#include "ZandorRuntime/Controllers/ZDRMorpher.h"
#include "ZandorRuntime/Controllers/ZDRSkinner.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRNode.h"

#include <cmath>
#include <ranges>

using ZDRIOCollada::getAttribute;
using ZDRIOCollada::resolve;

// The last input of that kind, or null.
template <class Inputs> static auto findInput(const Inputs& inputs, std::string_view semantic)
{
    decltype(inputs[0].cast()) found = nullptr;
    for (size_t i = 0; i < inputs.getCount(); i++) {
        if (getAttribute(inputs[i], "semantic") == semantic)
            found = inputs[i];
    }
    return found;
}

template <class Input> static domSource* findSource(const Input* input)
{
    return input ? resolve<domSource>(input->getSource()) : nullptr;
}

static domAccessor* findAccessor(domSource* source)
{
    auto technique = source->getTechnique_common();
    return technique ? technique->getAccessor().cast() : nullptr;
}

// Skins

// The readers of its parts answer why the skin can't be used, or null.
struct SkinReader {
    domSkin* element;
    ZDRIOColladaDeformer& deformer;
    bool isOurs; // the weights are as they are meant to be
    HBRef<ZDRSkin> skin{};

    const char* readJoints(domSource* source);
    const char* readBindMatrices(domSource* source);
    const char* readWeights(domSource* joints);
    void readInfluences(const domSkin::domVertex_weights* element, uint64_t jointOffset,
        uint64_t weightOffset, domSource* weights);
    const char* read();
};

const char* SkinReader::readJoints(domSource* source)
{
    deformer.joints.clear();
    if (auto names = source->getName_array()) {
        for (size_t i = 0; i < names->getValue().getCount(); i++)
            deformer.joints.push_back(names->getValue()[i]);
    } else if (auto references = source->getIDREF_array()) {
        for (size_t i = 0; i < references->getValue().getCount(); i++)
            deformer.joints.push_back(references->getValue()[i].getID());
        deformer.jointsAreIDs = true;
    }
    if (deformer.joints.empty())
        return "a joints source should have either a name array or an IDREF array";
    return deformer.joints.size() > INT16_MAX ? "it has too many joints" : nullptr;
}

const char* SkinReader::readBindMatrices(domSource* source)
{
    auto accessor = findAccessor(source);
    if (!accessor || accessor->getStride() != 16)
        return "inv bind matrices need to be 4x4 matrices. Please ensure the document has been "
               "checked for consistency";
    auto& params = accessor->getParam_array();
    if (params.getCount() != 1)
        return "a inv bind matrix accessor should have only one param";
    if (getAttribute(params[0], "type") != "float4x4")
        return "a inv bind matrix should be a float4x4";
    auto floats = resolve<domFloat_array>(accessor->getSource());
    if (!floats || floats->getValue().getCount() != 16 * deformer.joints.size())
        return "the number of floats describing the inverse bind matrices should be 16 * number of "
               "joints";
    ZDRIO_COLLADA_FillZDRMatrices4x4WithListOfFloats(ZDRSkinGetInverseBindMatricesPtr(skin),
        int64_t(deformer.joints.size()), floats->getValue());
    return nullptr;
}

// Weights of a vertex add up to 1. One that nothing moves follows the first joint: without any it
// would fall to the node's origin.
void SkinReader::readInfluences(const domSkin::domVertex_weights* vertexWeights,
    uint64_t jointOffset, uint64_t weightOffset, domSource* weights)
{
    static const domListOfUInts kNoCounts;
    static const domListOfInts kNoValues;
    const auto& counts =
        vertexWeights->getVcount() ? vertexWeights->getVcount()->getValue() : kNoCounts;
    const auto& values = vertexWeights->getV() ? vertexWeights->getV()->getValue() : kNoValues;
    const auto& floats = weights->getFloat_array()->getValue();
    uint64_t lastOffset = ZDRIOCollada::getMaxOffset(vertexWeights->getInput_array());
    size_t next = 0, vertexCount = skin->starts.size() - 1;
    bool isWhole = counts.getCount() >= vertexCount;
    for (size_t vertex = 0; vertex < vertexCount; vertex++) {
        size_t first = skin->weights.size();
        skin->starts[vertex] = int64_t(first);
        double sum = 0;
        uint64_t rest = vertex < counts.getCount() ? counts[vertex] : 0;
        for (; rest && lastOffset < values.getCount() - next; rest--, next += lastOffset + 1) {
            int64_t joint =
                std::max<int64_t>(values[next + jointOffset], 0); // -1: the shape itself
            auto index = uint64_t(values[next + weightOffset]);
            if (joint >= ZDRSkinGetJointsCount(skin) || index >= floats.getCount()) {
                isWhole = false;
                continue;
            }
            auto weight = float(floats[size_t(index)]);
            if (!std::isfinite(weight) || (!isOurs && !(weight > 1e-6f)))
                continue;
            skin->joints.push_back(int16_t(joint));
            skin->weights.push_back(weight);
            sum += weight;
        }
        isWhole = isWhole && !rest;
        if (isOurs)
            continue;
        for (size_t i = first; i < skin->weights.size(); i++)
            skin->weights[i] = float(skin->weights[i] / sum);
        if (first == skin->weights.size()) {
            skin->joints.push_back(0);
            skin->weights.push_back(1);
        }
    }
    skin->starts[vertexCount] = int64_t(skin->weights.size());
    if (!isWhole)
        ZDRIOLogWarn("The skin with source %s lacks some weights or joints, leaving them out",
            element->getSource().str());
    if (ZDRSkinGetMaxInfluencesPerVertex(skin) > 4)
        ZDRIOLogWarn("Spotted a vertex with more than 4 non-zero influences, you will not be able "
                     "to skin this mesh on the GPU");
}

const char* SkinReader::readWeights(domSource* joints)
{
    auto vertexWeights = element->getVertex_weights().cast();
    if (!vertexWeights)
        return "vertex weights source not found";
    auto& inputs = vertexWeights->getInput_array();
    auto joint = findInput(inputs, "JOINT"), weight = findInput(inputs, "WEIGHT");
    if (findSource(joint) != joints)
        return "found two different sources for the bones";
    auto source = findSource(weight);
    if (!source)
        return "vertex weights source not found";
    auto accessor = findAccessor(source);
    auto floats = source->getFloat_array().cast();
    if (!accessor || !floats || resolve<domFloat_array>(accessor->getSource()) != floats)
        return "vertex weights source accessor does not reference the source's float array";
    readInfluences(vertexWeights, joint->getOffset(), weight->getOffset(), source);
    return nullptr;
}

const char* SkinReader::read()
{
    if (deformer.skin)
        return "it is not a geometry, or it is an invalid geometry";
    auto inputs = element->getJoints() ? &element->getJoints()->getInput_array() : nullptr;
    auto joints = inputs ? findSource(findInput(*inputs, "JOINT")) : nullptr;
    auto matrices = inputs ? findSource(findInput(*inputs, "INV_BIND_MATRIX")) : nullptr;
    if (!joints || !matrices)
        return "we only support joints elements with joints and inverse bind matrices";
    if (auto reason = readJoints(joints))
        return reason;
    skin = ZDRSkinCreateWith(deformer.base, int16_t(deformer.joints.size()), 0);
    if (auto reason = readBindMatrices(matrices))
        return reason;
    auto shape = element->getBind_shape_matrix();
    if (shape && shape->getValue().getCount() == 16) {
        ZDRMatrix4x4 matrix;
        ZDRIO_COLLADA_FillZDRMatrices4x4WithListOfFloats(&matrix, 1, shape->getValue());
        ZDRSkinSetDefaultShapeMatrix(skin, matrix);
    }
    return readWeights(joints);
}

static void readSkin(domSkin* element, ZDRIOColladaDeformer& deformer, ZDRIOColladaImport& import)
{
    SkinReader reader{element, deformer, import.isOn(kZDRIOSceneSourceWasExportedByVorlane)};
    if (auto reason = reader.read()) {
        ZDRIOLogErr("Skipping the skin with source %s: %s", element->getSource().str(), reason);
        return;
    }
    deformer.skin = reader.skin;
    ZDRLibraryAddEntry(import.library, reader.skin);
}

// Morphs

static HBRef<HBArray> readTargets(domMorph* element, ZDRIOColladaImport& import)
{
    std::vector<domGeometry*> geometries;
    if (!ZDRIOCollada::getMorphTargets(element, geometries) || geometries.empty())
        return nullptr;
    auto targets = HBMutableArrayCreate();
    for (auto geometry : geometries) {
        auto target = ZDRIO_COLLADA_ReadGeometry(geometry, true, import);
        if (!target) {
            ZDRIOLogWarn("Unable to read the geometry of one of the targets, ignoring the morph");
            return nullptr;
        }
        targets->append(target);
    }
    return targets;
}

static domSource* findWeights(domMorph* element)
{
    auto targets = element->getTargets();
    auto input = targets ? findInput(targets->getInput_array(), "MORPH_WEIGHT") : nullptr;
    auto source = findSource(input);
    if (!input)
        ZDRIOLogWarn("Weights input missing in a <morph> element, ignoring the morph");
    else if (!source)
        ZDRIOLogWarn("Invalid <input> in a <morph> element, ignoring the morph");
    return source && source->getFloat_array() ? source : nullptr;
}

static void readMorph(domMorph* element, ZDRIOColladaDeformer& deformer, ZDRIOColladaImport& import)
{
    if (deformer.skin || deformer.morph) {
        ZDRIOLogWarn("The morph base geometry does not exist or is not a geometry, ignoring the "
                     "morph");
        return;
    }
    auto targets = readTargets(element, import);
    auto weights = targets ? findWeights(element) : nullptr;
    if (!weights)
        return;
    deformer.morph = ZDRMorphCreate();
    ZDRMorphSetCalculationMode(deformer.morph,
        getAttribute(element, "method") == "RELATIVE" ? kZDRMorphAdditive : kZDRMorphNormalized);
    ZDRMorphSetTargets(deformer.morph, targets);
    const auto& values = weights->getFloat_array()->getValue();
    for (size_t i = 0; i < values.getCount() && i < size_t(targets->count()); i++)
        ZDRMorphSetWeightAtIndex(deformer.morph, int64_t(i), float(values[i]));
    deformer.weights = weights;
}

// Controllers

static const daeURI* sourceOf(domController* controller)
{
    if (auto skin = controller->getSkin().cast())
        return &skin->getSource();
    auto morph = controller->getMorph().cast();
    return morph ? &morph->getSource() : nullptr;
}

// What can't be read leaves its source as it is.
static const ZDRIOColladaDeformer& readController(
    domController* controller, ZDRIOColladaImport& import)
{
    auto [entry, isNew] = import.deformers.try_emplace(controller);
    auto& deformer = entry->second;
    if (!isNew)
        return deformer;

    // A skin of a morph has two. Longer ones are damaged, and may lead back to themselves.
    static constexpr size_t kLongestChain = 8;
    std::vector<domController*> chain;
    domGeometry* geometry = nullptr;
    for (auto next = controller; next && chain.size() < kLongestChain;) {
        chain.push_back(next);
        auto source = sourceOf(next);
        geometry = source ? resolve<domGeometry>(*source) : nullptr;
        next = source ? resolve<domController>(*source) : nullptr;
    }
    deformer.base = geometry ? ZDRIO_COLLADA_ReadGeometry(geometry, true, import) : nullptr;
    if (!deformer.base) {
        ZDRIOLogWarn("Skipping the controller %s: its source is not a geometry, or it is an "
                     "invalid geometry",
            getAttribute(controller, "id"));
        return deformer;
    }
    for (auto element : std::views::reverse(chain)) {
        if (auto skin = element->getSkin().cast())
            readSkin(skin, deformer, import);
        else
            readMorph(element->getMorph().cast(), deformer, import);
    }
    return deformer;
}

// Instances

static std::vector<domNode*> findSkeletons(domInstance_controller* instance)
{
    std::vector<domNode*> found;
    auto& skeletons = instance->getSkeleton_array();
    for (size_t i = 0; i < skeletons.getCount(); i++) {
        const auto& uri = skeletons[i]->getValue();
        auto node = resolve<domNode>(uri);
        if (node || resolve<domVisual_scene>(uri))
            found.push_back(node);
        else if (uri.getElement())
            ZDRIOLogWarn("Could not find a skeleton for the URI %s", uri.str());
        else
            ZDRIOLogWarn("Could not find a node for the skeleton with the URI %s", uri.str());
    }
    return found;
}

// Each instance has weights of its own.
static void attachMorpher(
    ZDRNode* node, const ZDRIOColladaDeformer& deformer, ZDRIOColladaImport& import)
{
    auto morph = ZDRMorphCreateCopy(deformer.morph);
    auto weights = ZDRMorphGetWeightsSource(morph);
    ZDRIO_COLLADA_ReadEntityID(deformer.weights, weights);
    import.weights[deformer.weights].push_back(weights);
    ZDRLibraryAddEntry(import.library, morph);
    ZDRLibraryAddEntryWithUniqueID(import.library,
        ZDRIO_COLLADA_CreateUniqueIDForEntity(deformer.weights).get(),
        getAttribute(deformer.weights, "id").c_str(), weights);
    ZDRNodeSetMorpher(node, ZDRMorpherCreateWith(morph).get());
}

void ZDRIO_COLLADA_ReadInstanceController(
    domInstance_controller* instance, ZDRNode* node, ZDRIOColladaImport& import)
{
    auto controller = resolve<domController>(instance->getUrl());
    if (!controller) {
        ZDRIOLogWarn("Could not get the controller referenced by the URL %s. Please ensure the "
                     "document has been checked for consistency",
            instance->getUrl().str());
        return;
    }
    const auto& deformer = readController(controller, import);
    if (!deformer.base)
        return;
    auto geometry = ZDRGeometryCreateCopy(deformer.base);
    ZDRGeometryRemoveAllMaterialsAndBindInfo(geometry);
    if (auto binding = instance->getBind_material().cast())
        ZDRIO_COLLADA_ReadBindMaterial(
            binding, geometry, import.groups[deformer.base.get()], import);
    if (auto name = ZDRIOCollada::copyText(getAttribute(instance, "name")))
        ZDRGeometrySetName(geometry, name);
    ZDRNodeSetGeometry(node, geometry);
    if (deformer.skin) {
        ZDRNodeSetSkinner(node, ZDRSkinnerCreateWith(deformer.skin).get());
        import.skinnedNodes.push_back({node, &deformer, findSkeletons(instance)});
    }
    if (deformer.morph)
        attachMorpher(node, deformer, import);
}
