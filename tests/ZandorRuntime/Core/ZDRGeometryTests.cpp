/*
 * Exercises a geometry: its paired lists of materials and bind infos, the scene ID it hands on,
 * the news it gives to its nodes, and its archive. A node serves as the probe for news: its dirty
 * flags are cleared, something is changed, and the flag of the local box shows whether the change
 * arrived. In the archive tests a library holds the mesh and the materials, the list names them by
 * number, and finalizing looks them up. LogLines collects output where a call has to complain or
 * to stay quiet.
 */
#include "ZandorRuntime/Core/ZDRGeometry.h"

#include "FinalizeFromLibrary.h"
#include "LogLines.h"
#include "ZandorIO/ZDRLibrary.h"
#include "ZandorRuntime/Core/ZDREffectCommonProfileBindInfo.h"
#include "ZandorRuntime/Core/ZDREffectSlot.h"
#include "ZandorRuntime/Core/ZDRLOD.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Primitives/ZDRFloor.h"

#include <gtest/gtest.h>

static bool boxIsDirty(const ZDRNode* node)
{
    return node->flags & kZDRNodeLocalBoxDirty;
}

// Whether the node hears of a new mesh of the geometry.
static bool isToldOf(ZDRNode* node, ZDRGeometry* geometry)
{
    // The flags are cleared first, or the dirt of an earlier change would pass for news. The mesh
    // has to be a new one, since setting the present mesh again tells nobody. The geometry keeps
    // the new mesh afterwards.
    node->flags &= ~(kZDRNodeLocalBoxDirty | kZDRNodeSubtreeBoxDirty);
    ZDRGeometrySetMesh(geometry, HBCreate<ZDRMesh>().get());
    return boxIsDirty(node);
}

TEST(ZDRGeometry, RepeatsItsMaterialsOverTheElements)
{
    auto geometry = ZDRGeometryCreate();
    // An index cannot be wrapped around a count of 0, so a geometry without materials is a case of
    // its own and gives null.
    EXPECT_EQ(ZDRGeometryGetMaterialAtIndex(geometry, 0), nullptr);
    auto first = ZDRMaterialCreate(), second = ZDRMaterialCreate();
    ZDRGeometryAppendMaterial(geometry, second);
    // Goes in front of the material appended before, so the order is first, second, and the four
    // elements get first, second, first, second.
    ZDRGeometryInsertMaterialWithBindInfoAtIndex(geometry, first, nullptr, 0);
    for (int64_t element = 0; element < 4; element++) {
        EXPECT_EQ(ZDRGeometryGetMaterialAtIndex(geometry, element),
            element % 2 ? second.get() : first.get());
    }
    // A bind info was made for the material that came without one. Unlike materials, bind infos
    // are not repeated: index 2 lies past the end and gives null.
    EXPECT_NE(ZDRGeometryGetBindInfoAtIndex(geometry, 1), nullptr);
    EXPECT_EQ(ZDRGeometryGetBindInfoAtIndex(geometry, 2), nullptr);
    EXPECT_EQ(ZDRGeometryGetIndexOfMaterial(geometry, second), 1);
    EXPECT_EQ(ZDRGeometryGetIndexOfMaterial(geometry, ZDRMaterialGetDefault()), -1);
}

TEST(ZDRGeometry, KeepsBindInfosBesideTheirMaterials)
{
    LogLines log;
    auto geometry = ZDRGeometryCreate();
    auto bindInfo = ZDREffectCommonProfileBindInfoCreate();
    ZDRGeometryAppendMaterialWithBindInfo(geometry, ZDRMaterialCreate().get(), nullptr);
    ZDRGeometryAppendMaterialWithBindInfo(geometry, ZDRMaterialCreate().get(), bindInfo);
    EXPECT_EQ(ZDRGeometryGetBindInfoAtIndex(geometry, 1), bindInfo.get());
    // Both lists move up together, so the bind info from index 1 is now at 0, still beside its
    // material.
    ZDRGeometryRemoveMaterialAndBindInfoAtIndex(geometry, 0);
    EXPECT_EQ(ZDRGeometryGetBindInfoAtIndex(geometry, 0), bindInfo.get());
    EXPECT_TRUE(log.take().empty());

    // The old one belongs to the material that goes.
    ZDRGeometryReplaceMaterialAndBindInfoAtIndex(geometry, ZDRMaterialCreate().get(), nullptr, 0);
    // Null for the bind info asks for a fresh one, so there has to be one, and not the one of the
    // material that left.
    ASSERT_NE(ZDRGeometryGetBindInfoAtIndex(geometry, 0), nullptr);
    EXPECT_NE(ZDRGeometryGetBindInfoAtIndex(geometry, 0), bindInfo.get());

    // One material is left, so index 1 is just past the end and -1 lies before the start. Each of
    // the two calls is refused with one line in the log and changes nothing.
    ZDRGeometryRemoveMaterialAndBindInfoAtIndex(geometry, 1);
    ZDRGeometryReplaceMaterialAtIndex(geometry, ZDRMaterialCreate().get(), -1);
    EXPECT_EQ(log.take().size(), 2u);
    EXPECT_EQ(ZDRGeometryGetMaterialsAndBindInfoCount(geometry), 1);
}

TEST(ZDRGeometry, TakesItsMaterialsIntoAndOutOfTheScene)
{
    auto geometry = ZDRGeometryCreate();
    auto before = ZDRMaterialCreate(), after = ZDRMaterialCreate(), shared = ZDRMaterialCreate();
    ZDRSetSceneID(shared, 7); // held by another geometry, too
    ZDRGeometryAppendMaterial(geometry, before);
    ZDRSetSceneID(geometry, 7);
    EXPECT_EQ(ZDRGetSceneID(before), 7u);
    // Replacing a material in the scene does two things: the old one loses a holder and drops to
    // 0, the new one gains a holder and takes on the 7.
    ZDRGeometryReplaceMaterialAtIndex(geometry, after, 0);
    EXPECT_EQ(ZDRGetSceneID(before), 0u);
    EXPECT_EQ(ZDRGetSceneID(after), 7u);

    auto copy = ZDRGeometryCreateCopy(geometry);
    // The copy refers to the same material, so after now has two holders in the scene.
    ZDRSetSceneID(copy, 7);
    ZDRGeometryAppendMaterial(geometry, shared);
    // Takes one holder from after and one from shared. Both had two, so both stay at 7.
    ZDRSetSceneID(geometry, 0);
    EXPECT_EQ(ZDRGetSceneID(after), 7u); // by the copy
    EXPECT_EQ(ZDRGetSceneID(shared), 7u);
    // The copy was the last holder, so now the ID goes back to 0.
    ZDRGeometryRemoveMaterialAndBindInfoAtIndex(copy, 0);
    EXPECT_EQ(ZDRGetSceneID(after), 0u);

    // Brings after into the scene once more, because the copy is still in it. Removing everything
    // at once does not take that holder away again, unlike the removal of a single material above,
    // and so the 7 stays.
    ZDRGeometryAppendMaterial(copy, after);
    ZDRGeometryRemoveAllMaterialsAndBindInfo(copy); // which says nothing to them
    EXPECT_EQ(ZDRGetSceneID(after), 7u);
}

TEST(ZDRGeometry, TellsItsNodesOfChanges)
{
    auto node = ZDRNodeCreate();
    auto geometry = ZDRGeometryCreate();
    ZDRNodeSetGeometry(node, geometry);
    EXPECT_TRUE(isToldOf(node, geometry));
    node->flags &= ~kZDRNodeLocalBoxDirty;
    // Setting the mesh that is already there is no change, and the node hears nothing.
    ZDRGeometrySetMesh(geometry, ZDRGeometryGetMesh(geometry));
    EXPECT_FALSE(boxIsDirty(node));
    ZDRGeometrySetMesh(geometry, nullptr);
    node->flags &= ~kZDRNodeLocalBoxDirty;
    // Null in place of null is no change either, as long as the geometry has no validation
    // callback.
    ZDRGeometrySetMesh(geometry, nullptr);
    EXPECT_FALSE(boxIsDirty(node));
    // With a callback the very same call counts as a change, because a missing mesh now means one
    // that is still to come.
    ZDRGeometrySetValidationCallBack(geometry, [](ZDRGeometry*) {});
    ZDRGeometrySetMesh(geometry, nullptr); // it will be built anew
    EXPECT_TRUE(boxIsDirty(node));
    ZDRNodeSetGeometry(node, nullptr);
    // A node that shows the geometry no longer must also have been struck from those that get its
    // news.
    EXPECT_FALSE(isToldOf(node, geometry));
}

TEST(ZDRGeometry, TellsItsNodesOfChangesOfItsCustomSlots)
{
    LogLines log;
    auto node = ZDRNodeCreate();
    auto geometry = ZDRGeometryCreate();
    ZDRNodeSetGeometry(node, geometry);
    // The two slots differ in their owner alone. A change of the node's slot leaves its box as it
    // is, while a change of the geometry's slot travels through the geometry to the node.
    auto slot = ZDREffectSlotCreate(geometry, kZDREffectSlotCustom);
    auto slotOfNode = ZDREffectSlotCreate(node, kZDREffectSlotCustom);
    node->flags &= ~kZDRNodeLocalBoxDirty;
    ZDREffectSlotSetColor(slotOfNode, nullptr);
    EXPECT_FALSE(boxIsDirty(node));
    ZDREffectSlotSetColor(slot, nullptr);
    EXPECT_TRUE(boxIsDirty(node));
    EXPECT_TRUE(log.take().empty());
}

TEST(ZDRGeometry, TellsItsNodesOfChangesOfTheLevelsOfDetail)
{
    auto node = ZDRNodeCreate();
    auto geometry = ZDRGeometryCreate(), level = ZDRGeometryCreate();
    // The second level has no geometry, so setting and dropping the levels has to cope with null
    // there.
    auto levels = HBArrayCreate({ZDRLODCreate(level, kZDRLODWorldSpaceDistance, 10).get(),
        ZDRLODCreate(nullptr, kZDRLODWorldSpaceDistance, 20).get()});
    ZDRNodeSetGeometry(node, geometry);
    ZDRGeometrySetLOD(geometry, levels);
    // The mesh changes in the level, not in the geometry the node was given, so the news has to
    // pass from the level to that node.
    EXPECT_TRUE(isToldOf(node, level));

    // The level becomes the geometry that the node shows.
    ZDRNodeSetGeometry(node, level);
    EXPECT_TRUE(isToldOf(node, level));
    // The level still belongs to the geometry, but that link must not keep the node listening to a
    // geometry it has left.
    EXPECT_FALSE(isToldOf(node, geometry));
    ZDRNodeSetGeometry(node, geometry);
    // Dropping the levels has to cut the way from the level to the node, which still shows the
    // geometry.
    ZDRGeometrySetLOD(geometry, nullptr);
    EXPECT_FALSE(isToldOf(node, level));
}

TEST(ZDRGeometry, RefusesToBeALevelOfItself)
{
    LogLines log;
    auto geometry = ZDRGeometryCreate(), level = ZDRGeometryCreate();
    auto lod = [](ZDRGeometry* other) {
        return HBArrayCreate({ZDRLODCreate(other, kZDRLODWorldSpaceDistance, 10).get()});
    };
    ZDRGeometrySetLOD(geometry, lod(level).get());
    // The level is already below the geometry, so the reverse link would close a ring. The list is
    // refused as a whole: the level is left without levels, and one line is logged.
    ZDRGeometrySetLOD(level, lod(geometry).get());
    EXPECT_EQ(ZDRGeometryGetLOD(level), nullptr);
    EXPECT_EQ(log.take().size(), 1u);
}

TEST(ZDRGeometry, AnswersItsOwnBoxFirst)
{
    auto geometry = ZDRGeometryCreate();
    ZDRVector3 minimum, maximum;
    EXPECT_FALSE(ZDRGetBoundingBox(geometry, false, &minimum, &maximum));
    // The centre is {1, 1, 1} and {1, 2, 3} are half the sizes, so the box reaches from {1-1, 1-2,
    // 1-3} = {0, -1, -2} to {1+1, 1+2, 1+3} = {2, 3, 4}.
    ZDRAABB box{{1, 1, 1}, {1, 2, 3}};
    ZDRGeometrySetBoundingBox(geometry, &box);
    EXPECT_TRUE(ZDRGetBoundingBox(geometry, false, &minimum, &maximum));
    EXPECT_EQ(minimum, (ZDRVector3{0, -1, -2}));
    EXPECT_EQ(maximum, (ZDRVector3{2, 3, 4}));
    ZDRSphere sphere;
    // The box that was set does not serve to work out a sphere, and there is no mesh to ask.
    EXPECT_FALSE(ZDRGetBoundingSphere(geometry, false, &sphere));
}

TEST(ZDRGeometry, SharesItsPartsWithCopies)
{
    auto geometry = ZDRGeometryCreate();
    ZDRGeometrySetMesh(geometry, HBCreate<ZDRMesh>().get());
    ZDRGeometrySetName(geometry, "name"_hb);
    ZDRGeometryAppendMaterial(geometry, ZDRMaterialCreate().get());
    ZDRGeometrySetOverrideMaterial(geometry, ZDRMaterialCreate().get());
    auto copy = ZDRGeometryCreateCopy(geometry);
    EXPECT_EQ(ZDRGeometryGetMesh(copy), ZDRGeometryGetMesh(geometry));
    EXPECT_TRUE(HBEqual(ZDRGeometryGetName(copy), "name"_hb));
    EXPECT_EQ(ZDRGeometryGetMaterialAtIndex(copy, 0), ZDRGeometryGetMaterialAtIndex(geometry, 0));
    EXPECT_EQ(ZDRGeometryGetBindInfoAtIndex(copy, 0), ZDRGeometryGetBindInfoAtIndex(geometry, 0));
    // The override material is the one part of these that the copy does not take over.
    EXPECT_EQ(ZDRGeometryGetOverrideMaterial(copy), nullptr);
    // The materials are shared but the lists are not, so emptying the copy leaves the original its
    // one material.
    ZDRGeometryRemoveAllMaterialsAndBindInfo(copy);
    EXPECT_EQ(ZDRGeometryGetMaterialsAndBindInfoCount(geometry), 1);
}

TEST(ZDRGeometry, IsAlwaysRenderedWithAProgramOfTheApplication)
{
    auto geometry = ZDRGeometryCreate();
    auto material = ZDRMaterialCreate();
    ZDRGeometryAppendMaterial(geometry, ZDRMaterialCreate().get());
    ZDRGeometrySetOverrideMaterial(geometry, material);
    EXPECT_FALSE(ZDRGeometryIsAlwaysRendered(geometry));
    // True creates the missing profile. Its presence on the override material is enough to make
    // the geometry always rendered, without any program being set.
    ZDRMaterialGetProfile(material, kZDREffectProfileGLSL, true);
    EXPECT_TRUE(ZDRGeometryIsAlwaysRendered(geometry));
    // What remains is the ordinary material, which has no such profile.
    ZDRGeometrySetOverrideMaterial(geometry, nullptr);
    EXPECT_FALSE(ZDRGeometryIsAlwaysRendered(geometry));
}

TEST(ZDRGeometry, KnowsItsDerivedTypes)
{
    EXPECT_TRUE(HBTypeIsZDRGeometry(ZDRGeometryGetTypeID()));
    // The floor is recognized through the class it derives from. The 0 at the end stands for no
    // type and has to give false.
    EXPECT_TRUE(HBTypeIsZDRGeometry(ZDRTypeRegister(kZDRFloorContextClass)));
    EXPECT_FALSE(HBTypeIsZDRGeometry(ZDRMaterialGetTypeID()));
    EXPECT_FALSE(HBTypeIsZDRGeometry(0));
}

TEST(ZDRGeometryAlone, SaysOnceThatACallIsDeprecated)
{
    LogLines log;
    auto geometry = ZDRGeometryCreate();
    ZDRGeometryAppendMaterial(geometry, ZDRMaterialCreate().get());
    EXPECT_EQ(ZDRGeometryGetMaterialsCount(geometry), 1);
    EXPECT_EQ(ZDRGeometryGetMaterialsCount(geometry), 1);
    auto lines = log.take();
    // The second call must stay silent, so two calls leave one line. The test stops here if there
    // is none, as the next check reads the first line.
    ASSERT_EQ(lines.size(), 1u);
    EXPECT_NE(lines[0].find("ZDRGeometryGetMaterialsCount is deprecated please use "
                            "ZDRGeometryGetMaterialsAndBindInfoCount instead"),
        std::string::npos);
}

// Archives

TEST(ZDRGeometryArchive, BringsBackMeshAndMaterials)
{
    auto geometry = ZDRGeometryCreate();
    auto mesh = HBCreate<ZDRMesh>();
    auto first = ZDRMaterialCreate(), second = ZDRMaterialCreate();
    auto bindInfo = ZDREffectCommonProfileBindInfoCreate();
    // Makes the bind info differ from a fresh one, so that losing it on the way would show.
    ZDREffectCommonProfileBindInfoSetPropertyUV(bindInfo, kZDREffectPropertyNormal, 4);
    ZDRGeometrySetMesh(geometry, mesh);
    ZDRGeometryAppendMaterialWithBindInfo(geometry, first, bindInfo);
    ZDRGeometryAppendMaterialWithBindInfo(geometry, second, nullptr);

    auto library = ZDRLibraryCreate();
    ZDRFillLibraryForSerialization(geometry, library, nullptr);
    auto list = HBCast<HBDictionary>(ZDRCopyPropertyList(geometry, library, nullptr, nullptr));
    // The materials are numbered from 1 in the order in which they were added, and the list holds
    // the numbers as text.
    EXPECT_TRUE(HBEqual(list->get("materialsID"_hb), HBArrayCreate({"1"_hb, "2"_hb}).get()));

    auto read = ZDRGeometryCreate();
    ASSERT_TRUE(ZDRInitWithPropertyList(read, list, nullptr, nullptr));
    // The second pass turns the numbers into objects of the same library. That is why mesh and
    // materials are compared as pointers below, while the bind infos, which are read from the
    // list, are compared by content.
    ASSERT_TRUE(finalizeFromLibrary(read, library, list, nullptr));
    EXPECT_EQ(ZDRGeometryGetMesh(read), mesh.get());
    EXPECT_EQ(ZDRGeometryGetMaterialAtIndex(read, 0), first.get());
    EXPECT_EQ(ZDRGeometryGetMaterialAtIndex(read, 1), second.get());
    EXPECT_TRUE(HBEqual(ZDRGeometryGetBindInfoAtIndex(read, 0), bindInfo));
    // The material appended without a bind info comes back with a fresh one.
    EXPECT_TRUE(HBEqual(
        ZDRGeometryGetBindInfoAtIndex(read, 1), ZDREffectCommonProfileBindInfoCreate().get()));
}

namespace {

// A list to finalize, whether that should succeed, and how many materials the geometry has
// afterwards. The list is given as a function, so its objects are made when the test runs and not
// while the static values are set up.
struct GeometryListCase {
    const char* name;
    bool isRead;
    int64_t materials;
    HBRef<HBDictionary> (*list)();
};

class GeometryList : public testing::TestWithParam<GeometryListCase> { };

} // namespace

TEST_P(GeometryList, FailsAtAnEntryThatIsNotThere)
{
    LogLines log;
    auto library = ZDRLibraryCreate();
    // The only entry of the library. It gets number 1, so 0 and 2 name no material, and there is
    // no mesh to be found.
    ZDRLibraryAddEntry(library, ZDRMaterialCreate().get());
    auto geometry = ZDRGeometryCreate();
    HBRef<HBError> error;
    EXPECT_EQ(
        finalizeFromLibrary(geometry, library, GetParam().list().get(), &error), GetParam().isRead);
    // An error has to be there exactly when finalizing fails.
    EXPECT_EQ(!error, GetParam().isRead);
    EXPECT_EQ(ZDRGeometryGetMaterialsAndBindInfoCount(geometry), GetParam().materials);
}

static HBRef<HBDictionary> withMaterials(
    std::initializer_list<HBRef<HBObject>> materials, HBObject* bindInfos = nullptr)
{
    return HBDictionaryCreate(
        {{"materialsID"_hb, HBArrayCreate(materials).get()}, {"bindInfos"_hb, bindInfos}});
}

// Among the materials, 0 and text that is no number are skipped, so {0, 1, text} gives one
// material and succeeds. An unknown number stops the reading: {1, 2, 1} fails at the 2 with the
// first material already in place. Two materials with a single bind info are fine. A mesh is
// treated more strictly: an unknown number fails, and so does text.
INSTANTIATE_TEST_SUITE_P(ZDRGeometryArchive, GeometryList,
    testing::Values(GeometryListCase{"NoMaterial0", true, 1,
                        [] {
                            return withMaterials({"0"_hb, "1"_hb, "text"_hb});
                        }},
        GeometryListCase{"UnknownMaterial", false, 1,
            [] {
                return withMaterials({"1"_hb, "2"_hb, "1"_hb});
            }},
        GeometryListCase{"TooFewBindInfos", true, 2,
            [] {
                return withMaterials(
                    {"1"_hb, "1"_hb}, HBArrayCreate({HBDictionaryCreate().get()}).get());
            }},
        GeometryListCase{"UnknownMesh", false, 0,
            [] {
                return HBDictionaryCreate({{"geometryID"_hb, HBNumberCreate(3).get()}});
            }},
        GeometryListCase{"MeshIsNoNumber", false, 0,
            [] {
                return HBDictionaryCreate({{"geometryID"_hb, "text"_hb}});
            }}),
    [](const auto& info) { return info.param.name; });
