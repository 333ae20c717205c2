#pragma once

#include "ZandorIO/collada/ZDRIOColladaDocumentsInternal.h"
#include "ZandorRuntime/Controllers/ZDRMorph.h"
#include "ZandorRuntime/Controllers/ZDRSkin.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRMeshSource.h"

#include <functional>
#include <map>
#include <optional>
#include <unordered_map>
#include <unordered_set>

struct HBMutableDictionary;
struct ZDRCamera;
struct ZDREffectCommonProfileBindInfo;
struct ZDREntity;
struct ZDRFXCLKernel;
struct ZDRFXCLProfile;
struct ZDRGenericSource;
struct ZDRImage;
struct ZDRLibrary;
struct ZDRLight;
struct ZDRMaterial;
struct ZDRNode;
struct ZDRScene;
struct ZDRTextureSampler;
struct ZDRTransformsArray;

// The readers of COLLADA documents. Each files what it makes in the library, under the unique ID of
// its element, and looks there first. What they return is borrowed from the library.

// What belongs to one element of a mesh: the name under which instances give it a material, and
// where the mesh has the texture coordinates that its document calls set 0, 1 and so on.
struct ZDRIOColladaGroup {
    std::string material; // empty: none
    std::map<uint64_t, int64_t> inputSets;
};
using ZDRIOColladaGroups = std::vector<ZDRIOColladaGroup>;

// What a controller does to a geometry, for all its instances.
struct ZDRIOColladaDeformer {
    HBRef<ZDRGeometry> base{};         // null: there is nothing to show
    HBRef<ZDRSkin> skin{};             // or null
    std::vector<std::string> joints{}; // of the skin, in its order
    bool jointsAreIDs = false;         // else they are SIDs, or names
    HBRef<ZDRMorph> morph{};           // or null
    domSource* weights = nullptr;      // of the morph
};

// A node whose joints are looked for once all nodes are there.
struct ZDRIOColladaSkinnedNode {
    ZDRNode* node;
    const ZDRIOColladaDeformer* deformer;
    std::vector<domNode*> skeletons; // null for the whole scene
};

// Where an address of a document leads, such as "wheel/turn.ANGLE".
struct ZDRIOColladaTarget {
    daeElement* object = nullptr;     // what has a counterpart in the scene: a node, an effect, ...
    std::vector<std::string> words{}; // of the key path that begins there
    std::string sid{};                // the first one that led to an element
    std::function<double(double)> convert{}; // from the document's numbers, where they are others

    // For nodes, in place of words.
    daeElement* transformation = nullptr;
    int component = -1; // one of its numbers, in the runtime's order; -1 for all of them
};

struct ZDRIOColladaClip {
    std::string id, name;
    double start, end;
    std::vector<daeElement*> animations;
};

namespace ZDRIOCollada {

// Elements by their names, wherever the schema has them. Null and empty for what is missing.
std::vector<daeElement*> getChildren(daeElement* element);
daeElement* getChild(daeElement* element, std::string_view name);
std::string getAttribute(daeElement* element, const char* name);
std::string getText(daeElement* element); // without the blanks at its ends
std::vector<double> getNumbers(daeElement* element);
HBRef<HBString> copyText(std::string_view text); // null for an empty one

daeElement* findElementWithID(daeElement* inDocumentOf, const std::string& identifier);
// "a/b" leads to the nearest element at or below `top` with the SID "a", and from there to "b". "a"
// may also be an ID, in "./a/b" it isn't. The model's own function trusts what stands in the text:
// it follows circles and reads beyond lists.
daeElement* findAtPath(daeElement* top, std::string_view path);

// Some tools give the same identifier to things of several kinds. Null when none has that type.
daeElement* findNamesake(daeElement* element, daeInt type);

// The element if it is a T, else one with its identifier that is.
template <class T> T* getAs(daeElement* element)
{
    if (element && element->typeID() != T::ID())
        element = findNamesake(element, T::ID());
    return static_cast<T*>(element);
}

// What a reference leads to.
template <class T> T* resolve(const daeURI& uri)
{
    return uri.originalStr().empty() ? nullptr : getAs<T>(uri.getElement().cast());
}

} // namespace ZDRIOCollada

// One load. The document that was asked for is the first of `documents`.
struct ZDRIOColladaImport {
    ZDRIOCollada::Documents& documents;
    ZDRLibrary* library;
    HBMutableDictionary* context; // the options, and what is known of the authoring tool

    // By geometry as it was first read; one for each element of its mesh.
    std::unordered_map<const ZDRGeometry*, ZDRIOColladaGroups> groups{};
    std::unordered_map<domCOLLADA*, std::unordered_map<std::string, domMaterial*>>
        materialsByName{}; // of each document, once it is needed

    // What each <node> became: several nodes where it is instanced.
    std::unordered_map<const daeElement*, std::vector<ZDRNode*>> nodes{};
    // The transformation elements that animations move. Known before the first node is read.
    std::unordered_set<const daeElement*> drivenElements{};
    std::unordered_set<const daeElement*> openNodes{}; // the one being read, and those above it
    size_t instancedNodeCount = 0;

    std::unordered_map<const domController*, ZDRIOColladaDeformer> deformers{};
    std::vector<ZDRIOColladaSkinnedNode> skinnedNodes{};
    // By the <source> of a morph: the weights of each of its instances.
    std::unordered_map<const daeElement*, std::vector<ZDRGenericSource*>> weights{};

    std::unordered_map<const daeElement*, std::vector<ZDRMaterial*>> materials{}; // by <effect>

    std::unordered_map<const daeElement*, ZDRIOColladaTarget> targets{}; // by <channel>
    std::vector<ZDRIOColladaClip> clips{};
    // By <animation>, for those that clips refer to: which ones.
    std::unordered_map<const daeElement*, std::vector<size_t>> clipsOfAnimations{};
    size_t channelCount = 0;
    size_t sampleCount = 0; // of the matrices of all nodes that can't be moved by parts

    std::unordered_set<std::string_view> warnings{}; // that are given once for a load

    bool isOn(const HBString* option) const;
};

// Extras. A path such as "spec_level.float" names elements at any depth, each below the one before;
// null stands for the technique itself. The profile "*", or null, is any.
daeElement* ZDRIO_COLLADA_ExtraElementAtPath(
    const domExtra_Array& extras, const char* path, const char* profile);
// Without the blanks at its ends. Nothing when the element is missing or has no text.
std::optional<std::string> ZDRIO_COLLADA_CopyExtraContentCStringAtPath(
    const domExtra_Array& extras, const char* path, const char* profile);
HBRef<HBString> ZDRIO_COLLADA_CopyExtraContentStringAtPath(
    const domExtra_Array& extras, const char* path, const char* profile);
float ZDRIO_COLLADA_GetSpecularLevel(const domExtra_Array& extras); // 1 when absent
bool ZDRIO_COLLADA_HasDoubleSidedFlag(const domExtra_Array& extras);

// "<id>-<document>-<type>", and the extra text if there is one.
HBRef<HBString> ZDRIO_COLLADA_CreateUniqueIDForEntity(daeElement* element);
HBRef<HBString> ZDRIO_COLLADA_CreateUniqueIDForEntityWithExtraString(
    daeElement* element, const HBString* extra);
void ZDRIO_COLLADA_ReadEntityID(daeElement* element, ZDREntity* entity);

// Effects. Profile kinds are type IDs of elements.
daeElement* ZDRIO_COLLADA_GetProfileFromEffect(domEffect* effect, daeInt profileKind);
// The <constant>, <lambert>, <phong> or <blinn> of the common profile, or null.
daeElement* ZDRIO_COLLADA_GetUsedTechnique(domEffect* effect);
// Lets the textures whose coordinates have the name `semantic` use the given set of the mesh.
// Without a semantic the sets come from names such as "CHANNEL1".
void ZDRIO_COLLADA_UpdateBindInfosForTEXCOORD(domEffect* effect, const char* semantic,
    ZDREffectCommonProfileBindInfo* bindInfo, int64_t set, const ZDRIOColladaImport& import);
void ZDRIO_COLLADA_UpdateImplicitBindInfosForTEXCOORD(
    domEffect* effect, ZDREffectCommonProfileBindInfo* bindInfo, const ZDRIOColladaImport& import);

HBString* ZDRIO_COLLADA_GetSourceSemantic(const char* inputSemantic); // null when there is none
ZDRBaseType ZDRIO_COLLADA_AccessorType(daeElement* accessor); // none: not one that all params have
// Rows become columns. The list has 16 numbers for each matrix.
void ZDRIO_COLLADA_FillZDRMatrices4x4WithListOfFloats(
    ZDRMatrix4x4* matrices, int64_t count, const domListOfFloats& floats);

// Images and materials

void ZDRIO_COLLADA_ReadImageLibrary(
    const domLibrary_images_Array& libraries, ZDRIOColladaImport& import);
ZDRImage* ZDRIO_COLLADA_ReadImage(domImage* image, ZDRIOColladaImport& import); // or null

// Any <sampler...> element.
HBRef<ZDRTextureSampler> ZDRIO_COLLADA_CreateTextureSampler(daeElement* sampler);
// The value that a <newparam> or <bind> holds, as a ZDRValue, ZDRFXSampler or ZDRImage; null when
// it is none of these.
HBRef<HBObject> ZDRIO_COLLADA_CopyGLSLParameterValue(
    daeElement* value, daeElement* profile, ZDRIOColladaImport& import);

// Fills the material. The instance, which may be null, has values for the effect's parameters.
void ZDRIO_COLLADA_ReadEffect(domEffect* effect, domInstance_effect* instance,
    ZDRMaterial* material, ZDRIOColladaImport& import);
void ZDRIO_COLLADA_ReadMaterialLibrary(
    const domLibrary_materials_Array& libraries, ZDRIOColladaImport& import);
ZDRMaterial* ZDRIO_COLLADA_ReadMaterial(domMaterial* material, ZDRIOColladaImport& import);
// Some tools write 0 for the opacity of all that is opaque. Where nothing could be seen at all, it
// is.
void ZDRIO_COLLADA_ShowMaterials(const ZDRIOColladaImport& import);

// Geometries

void ZDRIO_COLLADA_ReadGeometryLibrary(
    const domLibrary_geometries_Array& libraries, ZDRIOColladaImport& import);
// Null when it has no mesh with positions.
ZDRGeometry* ZDRIO_COLLADA_ReadGeometry(
    domGeometry* geometry, bool expectCached, ZDRIOColladaImport& import);
void ZDRIO_COLLADA_ReadGeometryInstance(
    domInstance_geometry* instance, ZDRNode* node, ZDRIOColladaImport& import);
// Textures use the first coordinates of the group until a binding gives them others.
HBRef<ZDREffectCommonProfileBindInfo> ZDRIO_COLLADA_CreateBindInfo(const ZDRIOColladaGroup& group);
// Appends a material for each group to a geometry that has none.
void ZDRIO_COLLADA_ReadBindMaterial(domBind_material* bindMaterial, ZDRGeometry* geometry,
    const ZDRIOColladaGroups& groups, ZDRIOColladaImport& import);

// OpenCL kernels, from the extras of nodes

ZDRFXCLKernel* ZDRIO_COLLADA_ReadKernel(daeElement* kernel, ZDRIOColladaImport& import);
HBRef<ZDRFXCLProfile> ZDRIO_COLLADA_CreateInstanceKernel(
    daeElement* instance, ZDRIOColladaImport& import);
void ZDRIO_COLLADA_ReadOverrideInput(
    daeElement* overrideInput, ZDRNode* node, ZDRIOColladaImport& import);

// Cameras and lights. Null when there is none, and for what is only looked up and wasn't read yet.

void ZDRIO_COLLADA_ReadCameraLibrary(
    const domLibrary_cameras_Array& libraries, ZDRIOColladaImport& import);
ZDRCamera* ZDRIO_COLLADA_ReadCamera(domCamera* camera, bool lookUpOnly, ZDRIOColladaImport& import);
// An <xmag> is half of the width that is seen, and a <ymag> half of the height. Times this it is
// half of the shorter side. Our own documents have that already.
double ZDRIO_COLLADA_GetScaleOfMagnification(
    daeElement* magnification, const ZDRIOColladaImport& import);
void ZDRIO_COLLADA_ReadLightLibrary(
    const domLibrary_lights_Array& libraries, ZDRIOColladaImport& import);
ZDRLight* ZDRIO_COLLADA_ReadLight(domLight* light, bool lookUpOnly, ZDRIOColladaImport& import);

// Nodes

// The new node, which its parent and the library hold. Null, after a warning, for one that the tree
// has no room for.
ZDRNode* ZDRIO_COLLADA_ReadNode(domNode* element, ZDRNode* parent, ZDRIOColladaImport& import);
void ZDRIO_COLLADA_ReadNodeTransforms(
    domNode* element, ZDRNode* node, const ZDRIOColladaImport& import);
// All transformation elements. `isDecomposable`, if given, tells whether one translation, rotation
// and scale can stand for them, also while animations move them.
HBRef<ZDRTransformsArray> ZDRIO_COLLADA_CreateTransformsArray(
    domNode* element, const ZDRIOColladaImport& import, bool* isDecomposable = nullptr);

// Skins and morphs

// Gives the node a copy of what the controller deforms, also when it can't be deformed.
void ZDRIO_COLLADA_ReadInstanceController(
    domInstance_controller* instance, ZDRNode* node, ZDRIOColladaImport& import);
// Reads the skeletons that the scene itself doesn't show into the root.
void ZDRIO_COLLADA_ReadMissingSkeletons(ZDRNode* root, ZDRIOColladaImport& import);
// Finds the joints of all skins.
void ZDRIO_COLLADA_FinalizeSkinners(ZDRNode* root, ZDRIOColladaImport& import);

// Animations

// Finds what the channels of all documents drive. Nodes are read in the light of it.
void ZDRIO_COLLADA_FindAnimationTargets(ZDRIOColladaImport& import);
// All clips are read before the animations.
void ReadAnimationClipLibrary(domLibrary_animation_clips* clipLibrary, ZDRIOColladaImport& import);
// Of all documents together: several may drive one node or play in one clip.
void ReadAnimationLibraries(const std::vector<domLibrary_animations*>& libraries, ZDRScene* scene,
    ZDRIOColladaImport& import);
