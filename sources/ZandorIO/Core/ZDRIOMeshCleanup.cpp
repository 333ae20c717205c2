/*
 * Finds out for each mesh in a scene's tree who depends on it, then drops its unused texture
 * coordinates and joins its equal vertices. Both steps change numbers that others hold: bind infos
 * and light maps name sets, and skins list their influences by vertex. So findUses gathers all
 * geometries, nodes and skins of a mesh before the first change, and each step rewrites them
 * together with the mesh. Where one of them can't be rewritten, that step leaves the mesh alone.
 */
#include "Host/Base/HBNumber.h"
#include "ZandorIO/Core/ZDRIOFinalizing.h"
#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorIO/ZDRLibrary.h"
#include "ZandorRuntime/Controllers/ZDRMorph.h"
#include "ZandorRuntime/Controllers/ZDRMorpher.h"
#include "ZandorRuntime/Controllers/ZDRSkin.h"
#include "ZandorRuntime/Controllers/ZDRSkinner.h"
#include "ZandorRuntime/Core/ZDREffectCommonProfileBindInfo.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Core/ZDRVertexReader.h"
#include "ZandorRuntime/Primitives/ZDRFloor.h"
#include "ZandorRuntime/Primitives/ZDRParametricGeometry.h"
#include "ZandorRuntime/Utils/ZDRMeshWeld.h"

#include <string>

namespace {

// All that show one mesh: what one of them needs stays.
struct Use {
    // Nodes of the tree only. They are kept beside the geometries because a light map belongs to
    // the node.
    std::vector<ZDRNode*> nodes;
    HBTable<ZDRGeometry*> geometries; // also levels of detail, and those that wait in the library
    HBTable<ZDRSkin*> skins;
    bool isMorphed = false; // vertex i belongs to vertex i of other meshes
};

using Uses = HBTable<ZDRMesh*, Use>;

// Texture coordinates

constexpr HBString* kUVSetKey = "uv_set"_hb;

// A program or a slot that names its set by itself can't be told of another number.
bool namesItsSets(const ZDREntity* entity)
{
    return ZDREntityGetShaderModifiers(entity) != nullptr;
}

// A material whose preferred profile isn't the common one counts as naming its sets, since its
// slots can't be looked through here. A slot with a negative uvSet names none, and goes by the
// bind info.
bool namesItsSets(const ZDRMaterial* material)
{
    auto profile = HBCast<ZDREffectCommonProfile>(ZDRMaterialGetPreferredProfile(material));
    if (!profile || namesItsSets(static_cast<const ZDREntity*>(material)))
        return true;
    for (const ZDREffectSlot* slot : profile->slots) {
        if (slot && slot->uvSet >= 0)
            return true;
    }
    return false;
}

// The set of a light map as the renderer reads it: for a set that there isn't, the last one.
int64_t getLightmapSet(const HBDictionary* info, int64_t count)
{
    // Without an entry the set is 1. With three sets a 7 gives 1, and with a single set the 1
    // itself gives 0. The count has to be at least 1, or the result would be no index;
    // removeUnusedSets returns early for 0.
    int32_t set = 1;
    HBNumberGet(info->get(kUVSetKey), &set);
    if (set >= 0 && set < count)
        return set;
    ZDRIOLogWarn("light_map uv_set:%d is pointing to an invalid uv_set(no corresponding source) "
                 "and was reset to 1",
        set);
    return std::min<int64_t>(1, count - 1);
}

// False when all must stay.
bool findUsedSets(const Use& use, std::vector<bool>& used)
{
    auto count = int64_t(used.size());
    for (auto [geometry, nothing] : use.geometries) {
        // An override material is drawn in place of those that are looked at below, so nothing is
        // known about its sets.
        if (namesItsSets(static_cast<const ZDREntity*>(geometry))
            || ZDRGeometryGetOverrideMaterial(geometry))
            return false;
        for (int64_t i = 0; i < ZDRGeometryGetMaterialsAndBindInfoCount(geometry); i++) {
            const ZDRMaterial* material = ZDRGeometryGetMaterialAtIndex(geometry, i);
            const auto* info = ZDRGeometryGetBindInfoAtIndex(geometry, i);
            if (!info || (material && namesItsSets(material)))
                return false;
            for (int64_t set : info->uvSets) {
                // A number without a source keeps nothing alive, and renumberSets passes it on
                // unchanged.
                if (set >= 0 && set < count)
                    used[size_t(set)] = true;
            }
        }
    }
    for (const ZDRNode* node : use.nodes) {
        if (const HBDictionary* info = ZDRNodeGetLightmapInfo(node))
            used[size_t(getLightmapSet(info, count))] = true;
    }
    return true;
}

void renumberSets(const Use& use, const std::vector<int64_t>& newSets)
{
    auto count = int64_t(newSets.size());
    for (auto [geometry, nothing] : use.geometries) {
        for (int64_t i = 0; i < ZDRGeometryGetMaterialsAndBindInfoCount(geometry); i++) {
            // A copy, because an info that two geometries share would be renumbered twice if it
            // were changed in place.
            auto info = ZDREffectCommonProfileBindInfoCreateCopy(
                ZDRGeometryGetBindInfoAtIndex(geometry, i));
            for (int64_t& set : info->uvSets)
                set = set >= 0 && set < count ? newSets[size_t(set)] : set;
            // Held here, since replacing the entry may let go of the geometry's own reference.
            HBRef<ZDRMaterial> material = ZDRGeometryGetMaterialAtIndex(geometry, i);
            ZDRGeometryReplaceMaterialAndBindInfoAtIndex(geometry, material, info, i);
        }
    }
    for (ZDRNode* node : use.nodes) {
        const HBDictionary* info = ZDRNodeGetLightmapInfo(node);
        if (!info)
            continue;
        auto changed = HBDictionaryCreateMutableCopy(info);
        // The number is looked up among the old sets and written out even where there was no
        // entry. If only set 1 of three is kept, it becomes set 0, and a light map that relied on
        // the default of 1 has to say so.
        int64_t set = newSets[size_t(getLightmapSet(info, count))];
        changed->set(kUVSetKey, HBNumberCreate(int32_t(set)));
        ZDRNodeSetLightmapInfo(node, changed);
    }
}

void removeUnusedSets(ZDRMesh* mesh, const Use& use)
{
    int64_t count = ZDRMeshGetSourcesCountForSemantic(mesh, kZDRMeshSemanticTexcoord);
    std::vector<bool> used(size_t(count), false);
    if (!count || !findUsedSets(use, used))
        return;
    std::vector<int64_t> newSets;
    // Kept sets move up in their old order: of four sets with 0 and 2 in use, the new numbers are
    // 0, -1, 1, -1.
    int64_t kept = 0;
    for (bool isUsed : used)
        newSets.push_back(isUsed ? kept++ : -1);
    if (kept == count)
        return;
    renumberSets(use, newSets);
    // From the last to the first, so that a removal doesn't shift the sets that are still to be
    // looked at.
    for (int64_t set = count - 1; set >= 0; set--) {
        if (used[size_t(set)])
            continue;
        // Tangents go with the coordinates that they were made from.
        for (auto semantic : {kZDRMeshSemanticTexcoord, kZDRMeshSemanticTexTangent}) {
            // There may be fewer tangents than texture coordinates.
            if (set < ZDRMeshGetSourcesCountForSemantic(mesh, semantic))
                ZDRMeshRemoveSourceWithSemanticAndInputSet(mesh, semantic, set);
        }
    }
}

// Vertices

// A number for each vertex: the same for those that the joints move in the same way.
HBRef<ZDRMeshSource> createInfluenceNumbers(const ZDRSkin* skin)
{
    // The key is the bytes of all joints and weights of a vertex, in their order. Keys A, B, A
    // give the numbers 0, 1, 0. The same influences in another order count as different, which
    // only keeps two vertices apart.
    HBTable<std::string, double> numbers;
    std::vector<double> ofVertices;
    std::string influences;
    for (size_t vertex = 0; vertex + 1 < skin->starts.size(); vertex++) {
        influences.clear();
        for (auto i = size_t(skin->starts[vertex]); i < size_t(skin->starts[vertex + 1]); i++) {
            influences.append(reinterpret_cast<const char*>(&skin->joints[i]), 2);
            influences.append(reinterpret_cast<const char*>(&skin->weights[i]), 4);
        }
        if (!numbers.contains(influences))
            numbers.set(influences, double(numbers.size()));
        ofVertices.push_back(numbers.get(influences));
    }
    auto count = int64_t(ofVertices.size());
    auto data = HBDataCreate(ofVertices.data(), count * int64_t(sizeof(double)));
    return ZDRMeshSourceCreate(data, kZDRMeshSemanticWeights, count, 1, kHBNumberTypeDouble);
}

// Entry i of oldFromNew is the old vertex that new vertex i stands for. With starts 0, 2, 3, 5 and
// the old vertices 0 and 2 kept, the new starts are 0, 2, 4. There is always one start more than
// there are vertices.
void keepInfluences(ZDRSkin* skin, const std::vector<uint32_t>& oldFromNew)
{
    std::vector<int64_t> starts{0};
    std::vector<int16_t> joints;
    std::vector<float> weights;
    for (uint32_t old : oldFromNew) {
        auto first = skin->starts[old], end = skin->starts[old + 1];
        joints.insert(joints.end(), skin->joints.begin() + first, skin->joints.begin() + end);
        weights.insert(weights.end(), skin->weights.begin() + first, skin->weights.begin() + end);
        starts.push_back(int64_t(weights.size()));
    }
    skin->starts = std::move(starts);
    skin->joints = std::move(joints);
    skin->weights = std::move(weights);
    // The vertices have other numbers now, so nothing prepared for the old ones may be used again.
    skin->prepared = nullptr;
    skin->changeCount++;
}

void weld(ZDRMesh* mesh, const Use& use)
{
    auto count = size_t(ZDRVertexReader(ZDRMeshGetVertices(mesh)).count());
    // All skins are checked before the mesh is touched. One that doesn't have a start for each
    // vertex and one for the end couldn't be cut down with the mesh.
    for (auto [skin, nothing] : use.skins) {
        if (skin->starts.size() != count + 1)
            return;
    }
    int64_t ownSources = ZDRMeshGetSourcesCountForSemantic(mesh, kZDRMeshSemanticWeights);
    // For the time of the weld, the numbers are one more source of the mesh, so vertices that look
    // equal but follow different joints stay apart.
    for (auto [skin, nothing] : use.skins)
        ZDRMeshAddSource(mesh, createInfluenceNumbers(skin).get());
    auto maps = ZDRMeshWeldVertices(mesh);
    // The mesh's own weights come first and stay. With one of its own and two added, index 1 is
    // removed twice, since the last source moves down.
    while (ZDRMeshGetSourcesCountForSemantic(mesh, kZDRMeshSemanticWeights) > ownSources)
        ZDRMeshRemoveSourceWithSemanticAndInputSet(mesh, kZDRMeshSemanticWeights, ownSources);
    // Without a map no vertex has got a new number, and the skins stay valid as they are.
    if (maps.oldFromNew.empty())
        return;
    for (auto [skin, nothing] : use.skins)
        keepInfluences(skin, maps.oldFromNew);
    // Also those outside the tree, since they show the same mesh.
    for (auto [geometry, nothing] : use.geometries)
        ZDRNotifyGeometryDidChange(geometry);
}

// Who shows what

ZDRMesh* meshOf(ZDRGeometry* geometry)
{
    // These build their meshes, or share them with other scenes.
    bool isGiven =
        geometry && !HBCast<ZDRParametricGeometry>(geometry) && !HBCast<ZDRFloor>(geometry);
    return isGiven ? ZDRGeometryGetMesh(geometry) : nullptr;
}

// Only looks meshes up and doesn't enter them, so a skin whose mesh no node of the tree shows is
// passed over.
void addSkin(Uses& uses, ZDRSkin* skin)
{
    ZDRMesh* mesh = skin ? meshOf(ZDRSkinGetBaseGeometry(skin)) : nullptr;
    if (Use* use = mesh ? uses.find(mesh) : nullptr)
        use->skins.set(skin);
}

// Marks the targets. The mesh that they change is marked through its node's morpher, in the first
// walk of findUses.
void addMorph(Uses& uses, const ZDRMorph* morph)
{
    const HBArray* targets = morph ? ZDRMorphGetTargets(morph) : nullptr;
    for (ZDRGeometry* target : HBEach<ZDRGeometry>(targets)) {
        ZDRMesh* mesh = meshOf(target);
        if (Use* use = mesh ? uses.find(mesh) : nullptr)
            use->isMorphed = true;
    }
}

Uses findUses(ZDRNode* root, ZDRLibrary* library)
{
    Uses uses;
    ZDRNodeApplyHierarchy(root, [&](ZDRNode* node) {
        if (ZDRMesh* mesh = meshOf(node->geometry)) {
            Use& use = uses[mesh];
            if (use.nodes.empty())
                use.geometries = mesh->geometries;
            use.nodes.push_back(node);
            use.isMorphed |= ZDRNodeGetMorpher(node) != nullptr;
        }
        return kZDRNodeWalkOn;
    });
    // A second walk, because a skin or a morph may refer to the mesh of a node that comes later,
    // and would miss it while the table is being filled.
    ZDRNodeApplyHierarchy(root, [&](ZDRNode* node) {
        if (const ZDRSkinner* skinner = ZDRNodeGetSkinner(node))
            addSkin(uses, ZDRSkinnerGetSkin(skinner));
        if (const ZDRMorpher* morpher = ZDRNodeGetMorpher(node))
            addMorph(uses, ZDRMorpherGetMorph(morpher));
        return kZDRNodeWalkOn;
    });
    if (!library)
        return uses;
    // Skins and morphs in the library may not hang on a node yet, but they count on the same
    // vertices.
    auto skins = ZDRLibraryCopyEntriesWithKind(library, ZDRSkinGetTypeID());
    for (ZDRSkin* skin : HBEach<ZDRSkin>(skins))
        addSkin(uses, skin);
    auto morphs = ZDRLibraryCopyEntriesWithKind(library, ZDRMorphGetTypeID());
    for (ZDRMorph* morph : HBEach<ZDRMorph>(morphs))
        addMorph(uses, morph);
    return uses;
}

} // namespace

void ZDRIOCleanUpMeshes(ZDRScene* scene, ZDRLibrary* library)
{
    for (auto [mesh, use] : findUses(ZDRSceneGetRootNode(scene), library)) {
        // Sets go first: vertices that differ only in an unused set are equal afterwards. A
        // morphed mesh loses its unused sets, too, but keeps all its vertices.
        removeUnusedSets(mesh, use);
        if (!use.isMorphed && ZDRMeshGetVertices(mesh))
            weld(mesh, use);
    }
}
