/*
 * Turns COLLADA materials into ZDRMaterials and attaches them to geometries. A material is read
 * once, whether the material library or a bind_material asks for it first, and is then found again
 * by its unique id. Those with an effect are also gathered under it in import.materials.
 * ZDRIO_COLLADA_ShowMaterials corrects transparency across that whole map, so it has to run after
 * the materials have been read.
 */
#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorIO/ZDRLibrary.h"
#include "ZandorIO/ZDRSceneSourceOptions.h"
#include "ZandorIO/collada/ZDRIOColladaImportInternal.h"
#include "ZandorRuntime/Core/ZDREffectCommonProfile.h"
#include "ZandorRuntime/Core/ZDREffectCommonProfileBindInfo.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"

#include <algorithm>

using ZDRIOCollada::copyText;
using ZDRIOCollada::getAttribute;
using ZDRIOCollada::getChild;
using ZDRIOCollada::resolve;

// Gives null after a warning when the URL leads to no effect, so callers have to check.
static domEffect* findEffect(domInstance_effect* instance)
{
    auto effect = resolve<domEffect>(instance->getUrl());
    if (!effect)
        ZDRIOLogWarn("The instance_effect with URL %s does not reference an effect, skipping it",
            instance->getUrl().str());
    return effect;
}

// Whether a material without a diffuse colour has none: it only glows or shines. Where nothing else
// is said, it is white.
static bool beginsBlack(daeElement* shading)
{
    // A phong with only a specular child begins black, and one with no children stays white. A
    // constant element begins black whatever it holds.
    return std::string_view(shading->getElementName()) == "constant"
        || (!getChild(shading, "diffuse")
            && (getChild(shading, "emission") || getChild(shading, "specular")));
}

ZDRMaterial* ZDRIO_COLLADA_ReadMaterial(domMaterial* element, ZDRIOColladaImport& import)
{
    // Returning the known material lets geometries share it, and keeps it from being listed twice
    // under its effect.
    auto key = ZDRIO_COLLADA_CreateUniqueIDForEntity(element);
    if (auto known = ZDRLibraryGetEntryWithUniqueID(import.library, key))
        return HBCast<ZDRMaterial>(known);

    auto material = ZDRMaterialCreate();
    ZDRIO_COLLADA_ReadEntityID(element, material);
    if (auto name = copyText(getAttribute(element, "name")))
        ZDRMaterialSetName(material, name);
    auto instance = element->getInstance_effect().cast();
    if (auto effect = instance ? findEffect(instance) : nullptr) {
        auto shading = ZDRIO_COLLADA_GetUsedTechnique(effect);
        // Has to come before ZDRIO_COLLADA_ReadEffect, so that a diffuse colour read there can
        // still replace the black.
        if (shading && beginsBlack(shading)) {
            static constexpr ZDRColor4 kBlack{0, 0, 0, 1};
            ZDREffectCommonProfileSetColor(
                ZDRMaterialGetCommonProfile(material), kZDREffectPropertyDiffuse, &kBlack);
        }
        ZDRIO_COLLADA_ReadEffect(effect, instance, material, import);
        import.materials[effect].push_back(material);
    }
    // A material whose effect is missing is added as well, with its default look. It is not in
    // import.materials, so ZDRIO_COLLADA_ShowMaterials passes it over.
    ZDRLibraryAddEntryWithUniqueID(import.library, key, element->getId(), material);
    return material;
}

void ZDRIO_COLLADA_ReadMaterialLibrary(
    const domLibrary_materials_Array& libraries, ZDRIOColladaImport& import)
{
    for (size_t i = 0; i < libraries.getCount(); i++) {
        auto& materials = libraries[i]->getMaterial_array();
        for (size_t k = 0; k < materials.getCount(); k++)
            ZDRIO_COLLADA_ReadMaterial(materials[k], import);
    }
}

// A property without a colour hides nothing.
static bool hidesAll(const ZDREffectCommonProfile* profile, int32_t property)
{
    auto color = ZDREffectCommonProfileGetColor(profile, property);
    return color && color->a == 0;
}

// A diffuse alpha of 0 hides a material in any mode. Transparency and the alpha of the transparent
// colour count only in the A_ONE mode.
static bool isSeen(const ZDRMaterial* material)
{
    const ZDREffectCommonProfile* profile = ZDRMaterialGetCommonProfile(material);
    if (hidesAll(profile, kZDREffectPropertyDiffuse))
        return false;
    return profile->transparencyMode != kZDRTransparencyModeAOne
        || (profile->transparency != 0 && !hidesAll(profile, kZDREffectPropertyTransparent));
}

// Changes only the alpha, and leaves a property without a colour as it is.
static void setOpaque(ZDREffectCommonProfile* profile, int32_t property)
{
    if (auto known = ZDREffectCommonProfileGetColor(profile, property)) {
        ZDRColor4 color{known->r, known->g, known->b, 1};
        ZDREffectCommonProfileSetColor(profile, property, &color);
    }
}

// Undoes just what isSeen tests, so in other modes the transparent colour and the transparency
// stay untouched.
static void makeOpaque(ZDRMaterial* material)
{
    ZDREffectCommonProfile* profile = ZDRMaterialGetCommonProfile(material);
    setOpaque(profile, kZDREffectPropertyDiffuse);
    if (profile->transparencyMode != kZDRTransparencyModeAOne)
        return;
    setOpaque(profile, kZDREffectPropertyTransparent);
    ZDREffectCommonProfileSetFloatProperty(profile, kZDREffectPropertyTransparency, 1);
}

static bool isClear(const ZDRMaterial* material)
{
    const ZDREffectCommonProfile* profile = ZDRMaterialGetCommonProfile(material);
    return profile->transparency == 0 && profile->transparencyMode == kZDRTransparencyModeAOne;
}

// Where most materials are as clear as air, the tool has written how much light they let through.
// Those at 1 may have no number in the document.
static void turnTransparencyOver(const ZDRIOColladaImport& import)
{
    // Counts effects rather than materials, and an effect counts only when all its materials are
    // clear. With 5 effects, 3 clear ones are enough (6 > 5); with 4, 2 are not (4 <= 4).
    size_t clearCount = 0;
    for (const auto& [effect, materials] : import.materials)
        clearCount += std::ranges::all_of(materials, isClear);
    if (2 * clearCount <= import.materials.size())
        return;
    for (const auto& [effect, materials] : import.materials) {
        for (auto material : materials) {
            ZDREffectCommonProfile* profile = ZDRMaterialGetCommonProfile(material);
            // Turns 0 into 1 and 0.25 into 0.75. A material at 1 is left alone, as turning it over
            // would make it vanish.
            if (profile->transparencyMode == kZDRTransparencyModeAOne && profile->transparency < 1)
                ZDREffectCommonProfileSetFloatProperty(
                    profile, kZDREffectPropertyTransparency, 1 - profile->transparency);
        }
    }
}

// Keeps a scene from coming out wholly invisible. One visible material anywhere is enough to keep
// the transparencies, apart from turning them over where most effects are clear. Only when none
// can be seen is every gathered material made opaque.
void ZDRIO_COLLADA_ShowMaterials(const ZDRIOColladaImport& import)
{
    auto hasSeenOnes = [](const auto& entry) { return std::ranges::any_of(entry.second, isSeen); };
    if (import.isOn(kZDRIOSceneSourceWasExportedByVorlane))
        return;
    if (std::ranges::any_of(import.materials, hasSeenOnes))
        return turnTransparencyOver(import);
    for (auto& [effect, materials] : import.materials)
        std::ranges::for_each(materials, makeOpaque);
}

// Materials of geometries

static int64_t findFirstSet(const ZDRIOColladaGroup& group)
{
    // The lowest set of the group, or 0 when it has no inputs. The large start value is used only
    // when the loop is sure to replace it.
    int64_t first = group.inputSets.empty() ? 0 : INT64_MAX;
    for (auto [number, set] : group.inputSets)
        first = std::min(first, set);
    return first;
}

HBRef<ZDREffectCommonProfileBindInfo> ZDRIO_COLLADA_CreateBindInfo(const ZDRIOColladaGroup& group)
{
    auto bindInfo = ZDREffectCommonProfileBindInfoCreate();
    // Entries at 0 are moved to the group's first set: if that is 2, {0, 1} becomes {2, 1}.
    std::ranges::replace(bindInfo->uvSets, 0, findFirstSet(group));
    return bindInfo;
}

static void bindTexcoords(domInstance_material* instance, domMaterial* material,
    const ZDRIOColladaGroup& group, ZDREffectCommonProfileBindInfo* bindInfo,
    const ZDRIOColladaImport& import)
{
    const auto& inputs = instance->getBind_vertex_input_array();
    auto effectInstance = material->getInstance_effect().cast();
    if (!inputs.getCount() || !effectInstance)
        return;
    auto effect = findEffect(effectInstance);
    // The effect is tested in the loop condition, so one that was not found ends the loop before
    // its first step.
    for (size_t i = 0; effect && i < inputs.getCount(); i++) {
        if (getAttribute(inputs[i], "input_semantic") != "TEXCOORD")
            continue;
        auto set = group.inputSets.find(inputs[i]->getInput_set());
        // The document's set number is looked up to get the set used in the geometry. A number the
        // group does not know falls back to its first set.
        ZDRIO_COLLADA_UpdateBindInfosForTEXCOORD(effect, inputs[i]->getSemantic(), bindInfo,
            set != group.inputSets.end() ? set->second : findFirstSet(group), import);
    }
}

void ZDRIO_COLLADA_ReadBindMaterial(domBind_material* bindMaterial, ZDRGeometry* geometry,
    const ZDRIOColladaGroups& groups, ZDRIOColladaImport& import)
{
    auto technique = bindMaterial->getTechnique_common();
    if (!technique)
        return;
    const auto& all = technique->getInstance_material_array();
    // The first of each symbol. Groups without one have none.
    std::unordered_map<std::string, domInstance_material*> instances{{"", nullptr}};
    // An insert does not overwrite, which keeps the first instance of a symbol and the null under
    // the empty one.
    for (size_t i = 0; i < all.getCount(); i++)
        instances.insert({getAttribute(all[i], "symbol"), all[i]});
    // Every group appends exactly one material, so materials stay in step with the groups. That is
    // why a group whose symbol, target or material cannot be found gets a default one instead of
    // being skipped.
    for (const auto& group : groups) {
        auto bindInfo = ZDRIO_COLLADA_CreateBindInfo(group);
        auto found = instances.find(group.material);
        auto instance = found != instances.end() ? found->second : nullptr;
        auto element = instance ? resolve<domMaterial>(instance->getTarget()) : nullptr;
        auto material = element ? ZDRIO_COLLADA_ReadMaterial(element, import) : nullptr;
        if (material) {
            // Must come before the append, so that the bind info is complete when it is handed
            // over.
            bindTexcoords(instance, element, group, bindInfo, import);
            ZDRGeometryAppendMaterialWithBindInfo(geometry, material, bindInfo);
        } else {
            ZDRIOLogWarn("Found an invalid material, reverting to a default material");
            ZDRGeometryAppendMaterialWithBindInfo(geometry, ZDRMaterialCreate().get(), bindInfo);
        }
    }
}
